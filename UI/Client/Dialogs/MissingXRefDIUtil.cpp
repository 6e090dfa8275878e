#include "UI/Client/Dialogs/MissingXRefDIUtil.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/BlockedReferences.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Documents/DistinctNames.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SessionMgr.h"

#include <boost/format.hpp>

#include <map>

namespace Ku::MissingXRefDIUtil {

using ClientCommands::text;

namespace {

struct Linked {
    std::shared_ptr<Ks::LinkInfo> link;
    Ks::DesignState state;

    Ks::HString lineage() const { return Ks::ToHString(link->lineageId()); }
    /// Whether the user sees it nevertheless: a component of which this computer has a copy, or the source of
    /// a drawing view or derived component, which keep their geometry.
    bool isShown() const { return link->keepsGeometry() || link->toDocument(); }
};

/// Whether a project can't provide the design. What is only not on this computer while offline doesn't count.
bool isGone(const Ks::DesignState& state) {
    return state.main() < Ks::DesignState::notHere;
}

/// The designs that are missing in this design or in its components.
std::vector<Linked> missingOf(const Ks::Document& document) {
    std::vector<Linked> missing;
    std::set<Ks::IString> known;
    for (const auto& link : Ks::MissingXRefUtil::missingLinks(document, true)) {
        if (known.insert(link->name()).second)
            missing.push_back({link, Ks::DesignStates::get()->of(*link)});
    }
    return missing;
}

/// The other designs that this one or its components show, each only once.
std::vector<Linked> othersIn(const Ks::Document& document, const std::vector<Linked>& missing) {
    std::set<Ks::IString> seen;
    for (const Linked& each : missing)
        seen.insert(each.link->lineageId());
    std::vector<Linked> others;
    auto holders = Ks::Utility::getTopologicallySortedChildren(const_cast<Ks::Document*>(&document), false);
    holders.push_back(const_cast<Ks::Document*>(&document));
    for (const Ks::Document* const holder : holders) {
        for (const auto& [name, link] : holder->linkMgr()->allLinkInfos()) {
            if (seen.insert(link->lineageId()).second)
                others.push_back({link, Ks::DesignStates::get()->of(*link)});
        }
    }
    return others;
}

/// The names of missing designs, as rich text. If `document` shows others with the same name, it is followed
/// by what tells them apart.
std::vector<Ks::IString> namesOf(const std::vector<Linked>& missing, const Ks::Document& document) {
    std::vector<Linked> all = missing;
    std::ranges::move(othersIn(document, missing), std::back_inserter(all));
    std::vector<Ks::IString> names;
    std::vector<Ks::DesignState> states;
    for (const Linked& each : all) {
        names.push_back(Ks::DesignStates::get()->shownName(*each.link));
        states.push_back(each.state);
    }
    names = Ks::distinctNames(states, names);
    names.resize(missing.size());
    for (Ks::IString& name : names)
        name = L"<b>" + Ks::Strings::sanitizeName(name) + L"</b>";
    return names;
}

std::vector<Ks::HString> restorable(const std::vector<Linked>& missing) {
    std::vector<Ks::HString> lineages;
    for (const Linked& each : missing) {
        if (each.state.isHelpedBy(Ks::DesignState::Remedy::restore))
            lineages.push_back(each.lineage());
    }
    return lineages;
}

/// Looks again for the missing components of the design, which may no longer be the active one.
void findReferences(const Ks::Document* document) {
    DocumentSession* const session = document ? SessionMgr::documentSession(document) : nullptr;
    if (!session)
        return;
    CommandTranscript::activate(*session);
    CommandDefinitionMgr::get()->executeCommand(L"VeltraComputeUnresolvedCommand",
                                                CommandContext::activeContext(CommandContext::menu));
}

}  // namespace

Ks::Status restore(const Ks::Document* document, const std::vector<Ks::HString>& lineages) {
    const Ks::StrongRef<Ks::Document> kept = const_cast<Ks::Document*>(document);
    Ks::Status status;
    if (!lineages.empty() && !Ks::CloudBrowser::Browser::get()->isOnline()) {
        status.addError(text("RestoreOffline", "You are working offline. Go online, then try again."),
                        Ks::Network::EC::eOfflineState);
        return status;
    }
    const Ks::JSONNode request;
    for (const Ks::HString& lineage : lineages) {
        const Ks::JSONNode item;
        item["id"] = lineage;
        request["items"].push_back(item);
    }
    const Ks::IString line = CommandTranscript::workflow("restore_items", request);
    if (!lineages.empty())
        Ks::LongWork::run(text("RestoringReferences", "Restoring designs"),
                          [&](const Ks::Progress& progress) {
                              for (const Ks::HString& lineage : lineages) {
                                  const Ks::Status answer = Ks::LocalService::get()->answer("restore");
                                  if (progress.isCancelled()) {
                                      status += Ks::LongWork::cancelled();
                                      return;
                                  }
                                  status += answer.isOk() ? Ks::DesignStates::restore(lineage) : answer;
                              }
                          });
    if (!lineages.empty() && status.isOk())
        CommandTranscript::write(line);
    findReferences(document);
    return status;
}

bool restoreAndTell(const Ks::Document* document, const std::vector<Ks::HString>& lineages) {
    const Ks::Status status = restore(document, lineages);
    if (status.isError() && !status.reported())
        MessageBox::error(Ks::Strings::sanitizeName(status.toString()));
    return !status.isError();
}

void restoreLater(const Ks::Document* document, const std::vector<Ks::HString>& lineages,
                  const std::function<void()>& then) {
    Ks::Application::get()->tasks()->add(
        [lineages, then, design = Ks::PassiveRef<Ks::Document>(const_cast<Ks::Document*>(document))] {
            if (restoreAndTell(design.get(), lineages) && then)
                then();
        },
        "Find References");
}

/// Offers to restore missing designs that are in the trash or in archived projects.
static void offerToRestore(const Ks::Document* document, const std::vector<Linked>& missing) {
    std::vector<Linked> inTrash = missing;
    std::erase_if(
        inTrash, [](const Linked& each) { return !each.state.isHelpedBy(Ks::DesignState::Remedy::restore); });
    MessageBox box;
    box.icon(MessageBox::question);
    box.title(text("RestorableReferencesTitle", "Missing Designs"));
    box.text((boost::wformat(text("RestorableReferences",
                                  "<b>%1%</b> shows designs that are in the trash or in an archived project: "
                                  "%2%.<br><br>Do you want to restore them, or to work without them?")) %
              Ks::Strings::sanitizeName(Ks::DesignStates::get()->shownName(*document)) %
              listOf(namesOf(inTrash, *document), L", "))
                 .str());
    const int restored = box.addButton(text("Restore", "Restore"), true);
    box.refusingButton(box.addButton(text("OpenWithoutThem", "Open Without Them")));
    if (box.show() == restored && document->isOpen())
        restoreAndTell(document, restorable(missing));
}

void showMissingXRefDialogs(const Ks::Document* document) {
    using namespace Ks::CloudBrowser;
    if (Ks::Test::TestMgr::testing() || !Browser::get()->isOnline())
        return;
    constexpr int resolveMissingXRef = 6;
    auto* const questions = Aggregator::get()->getUIHelperInterface();
    const Ks::StrongRef<Ks::Document> kept = const_cast<Ks::Document*>(document);
    const auto missing = missingOf(*document);
    std::vector<Ks::HString> unreachable;
    for (const Linked& each : missing) {
        if (each.state.main() == Ks::DesignState::noFolderAccess) {
            questions->showResolveComponentsDialog(resolveMissingXRef);
            return;
        }
        if (each.state.main() == Ks::DesignState::noProjectAccess)
            unreachable.push_back(each.lineage());
    }
    const Ks::HString lineage = Ks::ToHString(document->lineageId());
    if (BlockedReferences blocked; !unreachable.empty() && BlockedReferences::find(lineage, blocked).isOk() &&
                                   document->isOpen() && blocked.any())
        questions->showAccessBlockedDialog(resolveMissingXRef, Ks::DesignStates::get()->shownName(*document),
                                           lineage, document->linkMgr()->numLinks(), unreachable, {},
                                           "ACTUAL");
    else if (!restorable(missing).empty())
        offerToRestore(document, missing);
}

/// All designs that are missing or that a project can't provide, whether they are shown or not.
static std::vector<Linked> unavailableIn(const Ks::Document& document) {
    std::vector<Linked> all = missingOf(document);
    for (Linked& other : othersIn(document, all)) {
        if (other.isShown() && isGone(other.state))
            all.push_back(std::move(other));
    }
    return all;
}

/// An earlier version and the newest one can be open together, and each has its own notice.
static Ks::IString noticeIdOf(const Ks::Document& document) {
    return L"missingReferences" + std::to_wstring(document.sessionWideID());
}

/// Describes the missing designs. Without them, the notice has no message.
static Ks::NotificationInfo noticeOf(const Ks::Document* document, const std::vector<Linked>& missing) {
    Ks::NotificationInfo notice;
    notice.id = noticeIdOf(*document);
    if (missing.empty())
        return notice;
    const auto message =
        missing.size() == 1
            ? text("MissingReference", "%2% shows a design that can't be fetched.")
            : text("MissingReferences", "%1% of the designs that %2% shows can't be fetched.");
    notice.type = Ks::NotificationInfo::warning;
    notice.presentation = Ks::NotificationInfo::stickyToast;
    notice.message =
        (boost::wformat(message) % missing.size() % Ks::Strings::sanitizeName(Ks::distinctName(*document)))
            .str();
    std::vector<Ks::IString> reasons = namesOf(missing, *document);
    for (std::size_t i = 0; i < missing.size(); ++i)
        reasons[i] += L": " + missing[i].state.reason();
    notice.message += L"<br>" + listOf(reasons, L"<br>");
    const auto inTrash = restorable(missing);
    // Looking again can't find what was deleted for good, and needn't find what is shown.
    const auto canBeFound = [](const Linked& each) { return !each.isShown() && !each.state.isDeleted(); };
    if (inTrash.empty() && std::ranges::none_of(missing, canBeFound))
        return notice;
    notice.linkText = inTrash.empty() ? text("VeltraComputeUnresolvedCommand", "Find References")
                                      : text("Restore", "Restore");
    notice.linkAction = [inTrash,
                         design = Ks::PassiveRef<Ks::Document>(const_cast<Ks::Document*>(document))] {
        restoreLater(design.get(), inTrash);
    };
    return notice;
}

/// What a notice has told last. The user may have closed it since.
struct Told {
    Ks::IString message;
    std::set<Ks::HString> gone;
};
/// By the ids of the notices.
static std::map<Ks::IString, Told> told;

void showWarningForMissingXRefs(const Ks::Document* document) {
    // The user may have signed out or closed the design while it was opened.
    if (!document->isOpen())
        return;
    const auto missing = unavailableIn(*document);
    const auto notice = noticeOf(document, missing);
    Told& now = told[notice.id] = {notice.message, {}};
    for (const Linked& each : missing) {
        if (isGone(each.state))
            now.gone.insert(each.lineage());
    }
    if (notice.message.empty())
        Ks::NotificationStore::get()->deleteNotification(notice.id);
    else
        Ks::NotificationStore::get()->createNotification(notice);
}

namespace {

/// Updates the notices about missing components until the user closes them. Shows a new one when another
/// design becomes unavailable, or when the active design gets a component that lacks something.
class MissingReferenceNotices : Ks::DesignStateEventSite, Ks::AssetEventSite, Ks::DocumentEventSite {
public:
    MissingReferenceNotices() {
        Ks::DesignStateEventSource::get()->subscribe(this);
        Ks::AssetEventSource::get()->subscribe(this);
        Ks::DocumentEventSource::get()->subscribe(this);
    }

private:
    void designStatesChanged(Ks::DesignStateEvent& event) override {
        const auto isStillGone = [](const Ks::HString& lineage) {
            return isGone(Ks::DesignStates::get()->of(lineage));
        };
        // A design that was restored is news when it goes to the trash again.
        for (auto& [id, last] : told)
            std::erase_if(last.gone, std::not_fn(isStillGone));
        renew(nullptr, event.lineages.empty() || std::ranges::any_of(event.lineages, isStillGone));
    }
    void assetRefAdded(Ks::AssetEvent&) override { renew(ActiveAssetUtils::getActiveDocument()); }
    void assetRefDeleted(Ks::AssetEvent&) override { renew(ActiveAssetUtils::getActiveDocument()); }
    void documentClosing(Ks::DocumentEvent& event) override {
        if (event.document()->openedForReference())
            return;
        const Ks::IString id = noticeIdOf(*event.document());
        Ks::NotificationStore::get()->deleteNotification(id);
        told.erase(id);
    }

    /// Updates the notices that are shown, and that of `changed` even if the user has closed it. With
    /// `anyGone`, also looks in all open designs for what can't be had any more. This takes long in
    /// large assemblies.
    static void renew(const Ks::Document* changed, bool anyGone = false) {
        const auto shown = Ks::NotificationStore::get()->getNotifications();
        for (const auto& session : SessionMgr::documentSessions()) {
            const Ks::Document* const open = session->document();
            if (!open)
                continue;
            const Ks::IString id = noticeIdOf(*open);
            const bool isFollowed =
                open == changed || std::ranges::count(shown, id, &Ks::NotificationInfo::id) > 0;
            if (!isFollowed && !anyGone)
                continue;
            const auto missing = unavailableIn(*open);
            const Told& last = told[id];
            const auto isNew = [&last](const Linked& each) {
                return isGone(each.state) && !last.gone.contains(each.lineage());
            };
            if ((isFollowed && noticeOf(open, missing).message != last.message) ||
                std::ranges::any_of(missing, isNew))
                showWarningForMissingXRefs(open);
        }
    }
};
MissingReferenceNotices notices;

}  // namespace

void requestAccess(const Ks::CloudBrowser::AccessRequest& request) {
    if (request.people.empty())
        MessageBox::information(text("NobodyToAsk", "Ask an administrator of your team for access."));
    else if (!Ks::OS::platformShellOpen(request.mail))
        MessageBox::information(
            (boost::wformat(text("AskForAccess", "No e-mail program was found. To get access, ask %1%.")) %
             Ks::Strings::sanitizeName(request.people))
                .str());
}

}  // namespace Ku::MissingXRefDIUtil
