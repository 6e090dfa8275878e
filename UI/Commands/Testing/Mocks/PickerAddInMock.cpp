#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/Objects.h"
#include "UI/Commands/Documents/CloudBrowserUtilities.h"

namespace Ku::Commands {

namespace {

using namespace Ks::CloudBrowser;

/// Allows selecting only files of the same kind as the first one.
void findAlike(const Collection<File>& files, const std::shared_ptr<File>& first,
               std::set<Ks::HString>& ids) {
    for (const auto& file : files)
        if (file->extension() == first->extension())
            ids.insert(file->id());
}

/// Simulates another add-in that asks the user for files in his projects.
Ks::TextCommandResult play(const Ks::TextCommandParameters& parameters) {
    AggregatorUIHelperInterface& helper = *Aggregator::get()->getUIHelperInterface();
    if (parameters.hasFlag("leave"))
        return {0, helper.confirmDocumentDeactivation() ? L"The design may be left." : L"The design stays."};
    if (parameters.hasFlag("team")) {
        Ks::IString address, region;
        helper.getCurrentHubUrl(address);
        helper.getCurrentHubRegionId(region);
        return {0, address + L" " + region};
    }
    Ks::IString answer;
    const auto add = [&](const Ks::IString& line) { answer += (answer.empty() ? L"" : L"\n") + line; };
    if (parameters.hasFlag("insert")) {
        bool isLocal = false;
        std::vector<Ks::IString> paths;
        CloudBrowserUtilities::getFileNamesToInsert(L"Insert Designs", isLocal, true, true, nullptr,
                                                    L"Designs (*.v3d)", paths);
        std::ranges::for_each(paths, add);
        return {0, answer};
    }
    const auto name = [&](const std::shared_ptr<File>& file) {
        if (file)
            add(Ks::ToIString(file->name()));
    };
    if (parameters.hasFlag("kind")) {
        name(helper.selectFile(L"Select a File", Ks::ToHString(parameters[1]), {},
                               parameters.parameterAsInt(0)));
        return {0, answer};
    }
    const auto open = [&](int kind, const AggregatorUIHelperInterface::QTFolderBrowserInfo& folder,
                          int category) {
        bool isLocal = false;
        Ks::HString projectId;
        name(helper.selectFileInProject(kind, L"Open", "*", {}, isLocal, projectId, folder,
                                        AggregatorUIHelperInterface::DocumentCategory(category)));
        return Ks::TextCommandResult(0, answer);
    };
    if (parameters.hasFlag("category"))
        return open(0, {}, parameters.parameterAsInt(0));
    if (parameters.hasFlag("folder"))
        return open(2, {parameters[0], L"My Designs"}, 0);
    if (parameters.parameters() == 0) {
        bool isLocal = false, wantsCopy = false;
        name(helper.selectFileWithCopyOption(L"Select a File", "*", {}, isLocal, wantsCopy));
        return {0, answer + (isLocal ? L" (of this computer)" : L"") + (wantsCopy ? L" (as a copy)" : L"")};
    }
    const auto action = std::make_shared<AggregatorSelectDocumentCustomAction>();
    action->buttonText = parameters[0];
    action->findCompanions = findAlike;
    for (const auto& file : helper.selectFilesForAction(parameters[0], "*", action, {}, false, true))
        name(file);
    return {0, answer};
}

const Ks::TextCommandFunction addInText{
    "Store", "PickerAddIn",
    "[button] Plays another add-in that lets the user choose files for a button of its own, or else one file "
    "that it may copy. /insert brings the chosen designs to this computer. /kind asks for one file to open "
    "(0), an image (1), a document (4) or an item to insert (7), with the extensions that count; /category "
    "for a design of electronics (1) or mechanics (2); /folder for a file of this folder or of a project. "
    "/leave asks whether the active design may be left, /team for the address and region of the user's team.",
    "Store.PickerAddIn [button] | /kind <number> [extensions] | /category <number> | "
    "/folder <path> | /insert|/leave|/team",
    play};

}  // namespace
}  // namespace Ku::Commands
