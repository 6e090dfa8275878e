#include "Platform/Base/Application.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/NewerWork.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Service/Records.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Dialogs/MissingXRefDIUtil.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Documents/Save/SaveRefusals.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

namespace {

/// Tells the user that components of an open design, or the sources of a drawing, have newer versions or are
/// deleted configurations. After the user has closed a notice, it returns only for another newer version.
class NewerVersionNotices : public Ks::DocumentEventSite,
                            public Ks::DesignStateEventSite,
                            public Ks::AssetEventSite {
public:
    NewerVersionNotices() {
        Ks::DocumentEventSource::get()->subscribe(this);
        Ks::DesignStateEventSource::get()->subscribe(this);
        Ks::AssetEventSource::get()->subscribe(this);
    }

private:
    /// What helps, the newest versions, and the names of designs.
    using Newer = std::set<std::tuple<Ks::NewerWork::Remedy, Ks::HString, Ks::IString>>;

    void documentFullyOpened(Ks::DocumentEvent& event) override { check(event.document()); }
    void documentSaved(Ks::DocumentEvent&) override { updateNames(); }  // Save As gives a new name
    void documentRenamed(Ks::DocumentEvent&) override { updateNames(); }
    void topLevelDocumentClosed(Ks::DocumentEvent&) override { updateNames(); }
    /// A notice contains the name of its design, and what tells this from other open designs with the same
    /// name.
    void updateNames() {
        const auto shown = Ks::NotificationStore::get()->getNotifications();
        for (const auto& session : SessionMgr::documentSessions()) {
            Ks::Document* const open = session->document();
            const auto former =
                open ? std::ranges::find(shown, idOf(open), &Ks::NotificationInfo::id) : shown.end();
            if (former == shown.end())
                continue;
            const Ks::NotificationInfo notice = noticeOf(open, told_[idOf(open)]);
            if (notice.message != former->message)
                Ks::NotificationStore::get()->createNotification(notice);
        }
    }
    void documentClosing(Ks::DocumentEvent& event) override {
        if (told_.erase(idOf(event.document())))
            Ks::NotificationStore::get()->deleteNotification(idOf(event.document()));
    }
    /// Checks all notices again, since the user may have updated a component or undone its update, which also
    /// changes the other open assemblies that show the component. An update of many components causes an
    /// event for each, and the task runs after the last one.
    void entitiesChanged(Ks::EntitiesChangedEvent&) override {
        if (told_.empty() || std::exchange(waiting_, true))
            return;
        Ks::Application::get()->tasks()->add(
            [this] {
                waiting_ = false;
                checkOpen([this](const Ks::Document& open) { return told_.contains(idOf(&open)); });
            },
            "Notices about newer versions");
    }
    void designStatesChanged(Ks::DesignStateEvent&) override {
        checkOpen([](const Ks::Document&) { return true; });
    }
    void checkOpen(const std::function<bool(const Ks::Document&)>& concerns) {
        for (const auto& session : SessionMgr::documentSessions()) {
            if (Ks::Document* const open = session->document(); open && concerns(*open))
                check(open);
        }
    }

    static Ks::IString idOf(const Ks::Document* document) {
        return L"outOfDate" + std::to_wstring(document->sessionWideID());
    }

    static bool isShown(const Ks::IString& id) {
        return std::ranges::count(Ks::NotificationStore::get()->getNotifications(), id,
                                  &Ks::NotificationInfo::id) > 0;
    }
    void check(Ks::Document* document) {
        if (document->openedForReference())
            return;
        auto* const store = Ks::NotificationStore::get();
        const Ks::IString id = idOf(document);
        const bool isOffline = Ks::CloudService::CloudFileStore::get()->isOffline();
        Newer newer;
        for (const Ks::NewerWork& each : Ks::NewerWork::forNotice(*document)) {
            // Offline, the user needs to know only that his own saves aren't shown yet.
            if (!isOffline || !Ks::CloudService::missingSave(each.urn).empty())
                newer.emplace(each.remedy, each.urn, each.name);
        }
        // The notice returns when the program is online, unless the user has closed it.
        if (isOffline && newer.empty()) {
            if (store->deleteNotification(id))
                told_.erase(id);
            return;
        }
        if (newer.empty() && !told_.contains(id))
            return;
        const auto before = std::exchange(told_[id], newer);
        if (before == newer)
            return;
        const bool isNews = !std::includes(before.begin(), before.end(), newer.begin(), newer.end());
        if (newer.empty())
            store->deleteNotification(id);
        else if (isNews || isShown(id))
            store->createNotification(noticeOf(document, newer));
    }

    static Ks::NotificationInfo noticeOf(Ks::Document* document, const Newer& newer) {
        std::map<Ks::NewerWork::Remedy, std::vector<Ks::IString>> names;
        for (const auto& [remedy, version, name] : newer) {
            auto& alike = names[remedy];
            if (const Ks::IString safe = Ks::Strings::sanitizeName(name); !std::ranges::count(alike, safe))
                alike.push_back(safe);
        }
        Ks::NotificationInfo notice;
        notice.type = Ks::NotificationInfo::warning;
        notice.presentation = Ks::NotificationInfo::stickyToast;
        notice.id = idOf(document);
        // A design that names no version may show one that the project has lost. Then all others can be
        // older.
        const auto namesNone = [](const Ks::NewerWork& each) {
            return each.remedy == Ks::NewerWork::update &&
                   std::ranges::count(each.link->keptVersions(), Ks::Store::lineageOfVersion(each.urn)) > 0;
        };
        const Ks::IString update =
            std::ranges::any_of(Ks::NewerWork::forNotice(*document), namesNone)
                ? localizedString("LinkToOtherState",
                                  "<b>%1%</b> shows another state of <b>%2%</b> than the project has.")
                : localizedString("LinkOutOfDate",
                                  "<b>%1%</b> is out of date: there are newer changes to <b>%2%</b>.");
        const std::pair<Ks::NewerWork::Remedy, Ks::IString> texts[] = {
            {Ks::NewerWork::update, update},
            {Ks::NewerWork::updateBetween,
             localizedString("LinkOutOfDateBetween",
                             "<b>%1%</b> is out of date. To get the newer changes, open <b>%2%</b>, choose "
                             "Update References there, and save it.")},
            {Ks::NewerWork::replace,
             localizedString("LinkToDeletedConfiguration",
                             "<b>%1%</b> shows <b>%2%</b>, which was deleted from its design and no longer "
                             "changes. To see newer changes, use another configuration.")}};
        for (const auto& [remedy, text] : texts) {
            if (names.contains(remedy))
                notice.message += (notice.message.empty() ? L"" : L"<br>") +
                                  withArguments(text, {Utils::shownName(document),
                                                       MissingXRefDIUtil::listOf(names[remedy], L", ")});
        }
        if (!names.contains(Ks::NewerWork::update))
            return notice;
        notice.linkText = localizedString("UpdateLinks", "Update");
        notice.linkAction = [document = Ks::PassiveRef<Ks::Document>(document)] {
            if (DocumentSession* const session =
                    document ? SessionMgr::documentSession(document.get()) : nullptr) {
                CommandTranscript::activate(*session);
                CommandDefinitionMgr::get()->executeCommand(
                    L"XRefsBUComputeCmd", CommandContext::activeContext(CommandContext::click));
            }
        };
        return notice;
    }

    /// By the id of a design's notice: the newer versions of its components and sources with their names.
    /// Empty for a design that is up to date again.
    std::map<Ks::IString, Newer> told_;
    bool waiting_ = false;
};
NewerVersionNotices notices;

}  // namespace
}  // namespace Ku::Commands
