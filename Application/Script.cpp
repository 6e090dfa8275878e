#include "Application/Script.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Framework/CommandDefinition.h"

#include <iostream>

namespace Veltra {

void Script::start() {
    QTimer::singleShot(0, [this] {
        // A person, too, finds the projects there before anything else happens.
        constexpr int patience = 10000;
        if (Ks::BaseAuth::isGlobalInstanceAuthenticated())
            Ks::waitFor(
                [] {
                    return Ks::OfflineFileCache::get()->offlineStatus() != Ks::OfflineFileCache::undecided;
                },
                patience);
        next();
    });
}

void Script::next() {
    if (done_ == lines_.size())
        return leave();
    run(lines_[done_++]);
    // What the line has put off belongs to it: the next one finds it done.
    Ks::waitFor([] { return Ks::Application::get()->tasks()->nextDue() != 0; }, 10000);
    start();
}

void Script::run(Ks::IString line) {
    const bool mayFail = line.starts_with(L'-');
    if (mayFail)
        line.erase(0, 1);
    const Ks::TextCommandResult result = Ks::TextCommandMgr::get()->executeCommand(line);
    if (result.code != 0 && !mayFail) {
        failed_ = true;
        std::cerr << Ks::ToHString(line) << ": " << Ks::ToHString(result.message) << std::endl;
    } else if (!result.message.empty()) {
        std::cout << Ks::ToHString(result.message) << std::endl;
    }
}

void Script::leave() {
    // What was saved last is still on its way to its project. It would go on at the next start, but scripts
    // look at once.
    if (const auto* store = Ks::CloudService::CloudFileStore::get())
        Ks::waitFor([store] { return !store->isUploading(); }, 60000);
    Ku::CommandContext context(Ku::CommandContext::programCode);
    context.addArgument("SkipExitChecks", 1);
    if (auto* exit = Ku::CommandDefinitionMgr::get()->findCommandDefinitionById(L"ExitApplicationCommand"))
        exit->executeCommand(context);
    Ks::Application::get()->exit();
}

}  // namespace Veltra
