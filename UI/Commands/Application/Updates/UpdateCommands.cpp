/*
 * Offers the manual side of updating: a menu entry that checks at once, a command that logs which
 * updates are waiting, and text commands that fire update events by hand. The list of waiting
 * updates is kept up to date by the same events that the service sends, so a fired test event
 * changes it just as a real one does. Test events also reach the other subscribers, such as the
 * handlers in CheckUpdatesCommand.cpp, and have their real effects there.
 */
#include "Platform/Base/Log.h"
#include "Platform/Base/ThreadName.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "Platform/Data/Updates/LiveUpdate.h"
#include "UI/Client/Support/LiveUpdateAnalytics.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <condition_variable>
#include <list>

namespace Ku::Commands {

using Ks::IString;
using Ks::LiveUpdateEvent;
using Ks::LiveUpdateMgr;

namespace {

// Passes true to the service to tell a check that the user asked for from the automatic ones,
// which pass nothing.
void checkNow() {
    LiveUpdateAnalytics::track(LiveUpdateAnalytics::checkForUpdates, LiveUpdateAnalytics::helpMenu);
    Ks::appLog(Ks::LogType::information, "Live-update|Check update triggered from \"Help menu\"");
    Ks::LiveUpdateBase::get()->updateIfAvailable(true);
}

/// The menu entry Check for Updates. It is only visible if updates can be postponed. Otherwise the program
/// checks for updates every ten minutes.
struct UpdateNowCmdDef : SimpleCommand, private Ks::OnlineStatusEventSite {
    UpdateNowCmdDef()
        : SimpleCommand({.id = "UpdateNowCommand",
                         .name = localizedString("UpdateNowCommand", "Check for Updates"),
                         .visible = LiveUpdateMgr::snoozeFeatureEnabled,
                         .applies =
                             [] {
                                 // The entry stays visible but disabled while offline. Visibility
                                 // depends on the snooze feature alone.
                                 return LiveUpdateMgr::snoozeFeatureEnabled() &&
                                        Ks::OnlineStatusController::get()->isOnline();
                             },
                         .run = checkNow}) {
        Ks::OnlineStatusEventSource::get()->subscribe(this);
    }
    // Whether the command applies depends on the connection, so its state has to be determined
    // again after each change.
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent&) override { invalidate(); }
};
KU_ADDIN_MEMBER(UpdateNowCmdDef);

/// Stores the names of the waiting updates. The command is always disabled for users, so only text commands
/// run it. It logs the names on a new thread, which then sleeps for about two minutes. Nothing depends on
/// this sleep.
class SubscriptionCmdDef : public SimpleCommand, private Ks::LiveUpdateEventSite {
public:
    // The thread gets its own copy of the list, since std::jthread copies its arguments. Later
    // events can therefore change updates_ while the thread is still logging the names.
    SubscriptionCmdDef()
        : SimpleCommand({.id = "SubscriptionCommand",
                         .name = localizedString("SubscriptionCommand", "Subscription"),
                         .icon = Resources::Subscription(),
                         .textCommand = {"SubscriptionCmd", "Subscription."},
                         .undisturbing = true,
                         .applies = [] { return false; },
                         .run = [this] { threads_.emplace_back(watch, updates_); }}) {
        Ks::LiveUpdateEventSource::get()->subscribe(this);
    }

    void addUpdate(const IString& name) { updates_.push_back(name); }
    // Replaces the whole list, whereas addUpdate appends to it.
    void addUpdates(std::vector<IString> names) { updates_ = std::move(names); }
    // Removes the first match and ignores an unknown name. One match is enough as long as names
    // are cleared before they are added again, as majorUpdateRequested does.
    void clearUpdate(const IString& name) {
        if (const auto found = std::ranges::find(updates_, name); found != updates_.end())
            updates_.erase(found);
    }
    void clearAllUpdates() { updates_.clear(); }

private:
    // std::jthread passes its own stop token as the first argument, so the caller supplies only
    // the list.
    static void watch(const std::stop_token& stop, const std::vector<IString>& updates) {
        const Ks::ThreadName name("SubscriptionCmd::onExecute");
        for (const IString& name : updates)
            Ks::appLog(Ks::LogType::information, L"Live-update|Waiting: " + name);
        std::mutex mutex;
        std::unique_lock lock(mutex);
        // The predicate is never true and nobody notifies, so the wait ends after 125 seconds or
        // when a stop is requested. Without the token, the join in the destructor could block for
        // the rest of that time.
        std::condition_variable_any().wait_for(lock, stop, std::chrono::seconds(125), [] { return false; });
    }

    // A minor update replaces everything that was waiting, so the list has one entry afterwards.
    void minorUpdateRequested(LiveUpdateEvent& event) override { addUpdates({event.info}); }
    void majorUpdateRequested(LiveUpdateEvent& event) override {
        // Removed first, so that the name isn't listed twice. With A and B waiting, a major update
        // A leaves B, A.
        clearUpdate(event.info);
        addUpdate(event.info);
    }
    void updateDownloadCompleted(LiveUpdateEvent& event) override { clearUpdate(event.info); }
    void updateNoAction(LiveUpdateEvent&) override { clearAllUpdates(); }

    std::vector<IString> updates_;
    /// The destructor stops and joins these threads.
    std::list<std::jthread> threads_;
};
KU_ADDIN_MEMBER(SubscriptionCmdDef);

// ---- text commands that fire single events, to test how the program reacts

using Site = Ks::LiveUpdateEventSite;

// The returned function runs long after this call, so it holds copies of the handler and the text.
Ks::TextCommandFunction::Body fires(void (Site::*handler)(LiveUpdateEvent&), const IString& info = {}) {
    return [handler, info](const Ks::TextCommandParameters&) {
        Ks::LiveUpdateEventSource::get()->fire(handler, LiveUpdateEvent(info));
        return Ks::TextCommandResult();
    };
}

// The number is passed on as given, without a check of its range. A missing parameter gives error
// code 1 and fires nothing.
Ks::TextCommandResult fireProgress(const Ks::TextCommandParameters& parameters) {
    if (parameters.parameters() == 0)
        return {1, L"No update value parameter setting"};
    Ks::LiveUpdateEventSource::get()->fire(&Site::updateProgress,
                                           LiveUpdateEvent({}, parameters.parameterAsDouble(0)));
    return {};
}

// MinorUpdate and UpdateComplete send the same default text, so the second removes the entry that
// the first has put into the list. UpdateComplete can also end the program: if the service has a
// major update, CheckUpdatesCmdDef asks for a restart. DownloadError makes it query the server for
// a block while online.
const Ks::TextCommandFunction debugCommands[] = {
    {"DebugCommands", "DownloadError", "Shows update download error for test purpose", "",
     fires(&Site::updateDownloadError, L"logs/live-update.log")},
    {"DebugCommands", "MinorUpdate", "Trigger minor update for test purpose", "",
     fires(&Site::minorUpdateRequested)},
    {"DebugCommands", "UpdateComplete", "Shows update complete for test purpose", "",
     fires(&Site::updateDownloadCompleted)},
    {"DebugCommands", "UpdateNoaction", "Test for live update no acton event process", "",
     fires(&Site::updateNoAction)},
    {"DebugCommands", "UpdateProgress", "Shows update progress for test purpose", "<progress>",
     fireProgress}};

}  // namespace
}  // namespace Ku::Commands
