#include "UI/Client/Dialogs/MissingXRefDIUtil.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/BlockedReferences.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"

#include <boost/format.hpp>

namespace Ku::MissingXRefDIUtil {

using Ks::MissingXRefUtil::missingLinks;
using Ks::Strings::sanitizeName;

static std::optional<Ks::MissingXRefUtil::MissingLinkData> whyMissing(const Ks::LinkInfo& link) {
    const auto why = Ks::MissingXRefUtil::whyMissing(Ks::ToHString(link.lineageId()));
    // The service knows nothing of files on this computer.
    const bool isLocal = link.lineageUrn().empty() && why && why->getReason() == Ks::LinkMgmtType::unknown;
    return isLocal ? std::nullopt : why;
}

/// Links keep the name that their design had at first.
static Ks::IString presentName(const Ks::LinkInfo& link) {
    const auto& service = *Ks::LocalService::get();
    const auto item = service.item(Ks::ToHString(link.lineageId()));
    const bool isVisible = item && service.role(item->folderId) != Ks::Store::Role::none;
    return isVisible ? Ks::ToIString(item->name)
                     : link.attributeValue(Ks::LinkUtility::DocDisplayNameAttribute);
}

void showMissingXRefDialogs(const Ks::Document* document) {
    using namespace Ks::CloudBrowser;
    if (Ks::Test::TestMgr::testing() || !Browser::get()->isOnline())
        return;
    constexpr int resolveMissingXRef = 6;
    auto* const questions = Aggregator::get()->getUIHelperInterface();
    std::vector<Ks::HString> unreachable;
    bool inTrash = false;
    for (const auto& link : missingLinks(*document)) {
        const auto reason = whyMissing(*link).value_or(Ks::MissingXRefUtil::MissingLinkData()).getReason();
        if (reason == Ks::LinkMgmtType::folderPermission) {
            questions->showResolveComponentsDialog(resolveMissingXRef);
            return;
        }
        inTrash = inTrash || reason == Ks::LinkMgmtType::softDeleted;
        if (reason == Ks::LinkMgmtType::projectPermission || reason == Ks::LinkMgmtType::softDeleted)
            unreachable.push_back(Ks::ToHString(link->lineageId()));
    }
    const Ks::HString lineage = Ks::ToHString(document->lineageId());
    if (BlockedReferences blocked; !unreachable.empty() && BlockedReferences::find(lineage, blocked).isOk() &&
                                   document->isOpen() && (blocked.any() || inTrash))
        questions->showAccessBlockedDialog(resolveMissingXRef, document->displayName(), lineage,
                                           document->linkMgr()->numLinks(), unreachable, {}, "ACTUAL");
}

/// The user may have turned to another design since the notice came.
static void findReferences(const Ks::Document* document) {
    DocumentSession* const session = document ? SessionMgr::documentSession(document) : nullptr;
    if (!session)
        return;
    session->activateDocument();
    CommandDefinitionMgr::get()->executeCommand(L"VeltraComputeUnresolvedCommand",
                                                CommandContext::activeContext(CommandContext::menu));
}

void showWarningForMissingXRefs(const Ks::Document* document) {
    const auto missing = missingLinks(*document);
    Ks::NotificationInfo notice;
    notice.id = L"missingReferences" + document->lineageId();
    if (missing.empty()) {
        Ks::NotificationStore::get()->deleteNotification(notice.id);
        return;
    }
    const auto text =
        ClientCommands::text("MissingReferences", "%1% of the designs that %2% shows could not be found.");
    notice.type = Ks::NotificationInfo::warning;
    notice.presentation = Ks::NotificationInfo::unstickyToast;
    notice.message = (boost::wformat(text) % missing.size() % sanitizeName(document->displayName())).str();
    for (const auto& link : missing) {
        if (const auto reason = whyMissing(*link))
            notice.message += L"<br><b>" + sanitizeName(presentName(*link)) + L"</b>: " +
                              Ks::MissingXRefUtil::missingReasonAndActionUIString(*reason);
    }
    notice.linkText = ClientCommands::text("VeltraComputeUnresolvedCommand", "Find References");
    notice.linkAction = [design = Ks::PassiveRef<Ks::Document>(const_cast<Ks::Document*>(document))] {
        // The search may take away the notice whose button is being clicked.
        Ks::Application::get()->tasks()->add([design] { findReferences(design.get()); }, "Find References");
    };
    Ks::NotificationStore::get()->createNotification(notice);
}

}  // namespace Ku::MissingXRefDIUtil
