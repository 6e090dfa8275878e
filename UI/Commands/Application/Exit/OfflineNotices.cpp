#include "Platform/Base/Log.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Session/NetworkMonitor.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Support/UIApplication.h"
#include "UI/Commands/Application/Exit/Exit.h"
#include "UI/Commands/Application/Sites.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/VersionTexts.h"

#include <QtCore/QScopedValueRollback>

namespace Ku::Commands {

using Ks::IString;
using Reason = Ks::OnlineStateChangeReason;

namespace {

bool isDebugBuild() {
    return Ks::Strings::equalIgnoringCase(Ks::OS::platformGetEnvironmentVariable("KORVANE_BUILD"), L"DEBUG");
}

IString reminderText(double days) {
    const double remaining = std::max(0.0, Ks::GeneralOptionGroup::get()->offlineExpiredPeriod() - days);
    const auto [suffix, unit, count] = remaining > 1 ? std::tuple("", "days", remaining)
                                       : remaining * 24 >= 1
                                           ? std::tuple("2", "hour(s)", remaining * 24)
                                           : std::tuple("3", "minutes", remaining * 24 * 60);
    const auto text = [unit](const char* benefit) {
        return Ks::HString(
                   "We noticed that it has been more than %1% days that you worked in offline mode.\n\n"
                   "We recommend working online. This helps you maintain ") +
               benefit + "\n\nAfter %2% " + unit + ", you will be asked to log back in.";
    };
    return withArguments(worded(Ks::HString("InOfflineExceedOneWeek-QuerySwitch") + suffix,
                                text("versions of your design and you will be able to keep in sync with your "
                                     "collaborators' work. "),
                                text("your design up to date and you will be able to keep in sync with your "
                                     "collaborators' work.")),
                         {std::to_wstring(int(days)), std::to_wstring(int(count))});
}

void remind(double days) {
    MessageBox box;
    box.icon(MessageBox::question);
    box.text(reminderText(days));
    box.addButton(localizedString("SwitchToOnline", "Switch to online"));
    const int stay = box.addButton(localizedString("KeepInOfflineMode", "Continue with offline mode"), true);
    if (box.show() == stay)
        return;
    // Without this argument, the command would go offline if the application is online again by now.
    CommandContext context(CommandContext::programCode);
    context.addArgument("goOffline", 0);
    CommandMgr::get()->executeCommand(L"WorkOfflineCommand", context);
}

/// Runs what can end the program. If the user is answering a dialog, waits for its end, so that he doesn't
/// lose what he has entered.
void whenFree(const std::function<void()>& end) {
    Ks::Application::get()->tasks()->add(Ks::LambdaTask::make(
        [end] {
            return Ks::Application::get()->isExiting() || (!DialogScript::get()->current() && (end(), true));
        },
        "OfflineNotices"));
}

void exitWith(const IString& text) {
    whenFree([text] {
        MessageBox::error(text);
        Ks::appLog(Ks::LogType::information, L"ExitApplicationCmdDef::onOfflineTimeExpired: " + text);
        Utility::UI::exitApplication(Utility::UI::AfterExit::nothing, false);
    });
}

IString whyOnline(const Ks::OfflineEvent& event) {
    if (event.cachedTimeInfoMissing)
        return localizedString(
            "OfflineWorkingTimeMissing",
            "Sufficient data not found to switch to Offline mode. Application will go online now.");
    if (event.noHubsOrProjects)
        return localizedString(
            "OfflineHubsOrProjectsMissing",
            "Sorry, Veltra was unable to save sufficient data for Offline mode and needs to go "
            "Online. Please make sure you have a working Internet connection to continue.");
    return localizedString(
        "OfflineWorkingTimeExpired",
        "You have been working in offline mode for more than the allowed period of 2 weeks. "
        "Application will go online now.");
}

void endOfflineWork(const Ks::OfflineEvent& event) {
    if (UIApplication::isMajorUpdateAvailable())
        return exitWith(localizedString(
            "OfflineMajorUpdateAvailable",
            "You've been working in offline mode for more than 2 weeks with an old version of the program. "
            "Please update to the latest version and log in again to continue."));
    if (event.HDSOutageOrMaintenanceAndLocalCacheMissing)
        return exitWith(
            localizedString("OfflineHDSDownAndLocalCacheMissing",
                            "Veltra is unable to launch due to an unexpected service issue that is impacting "
                            "key stages of the launch process. We are working on fixing the issue - see <a "
                            "href=\"%1%\">this support article </a> for more details.",
                            Ks::Strings::sanitizeName(
                                pageOfSite(L"shortLinkSite", L"/veltra_launch_issue", L"offline-time"))));

    MessageBox::error(whyOnline(event));
    auto* const controller = Ks::OnlineStatusController::get();
    controller->goOnlineAsync(Reason::eManual, [controller, noHubsOrProjects = event.noHubsOrProjects](
                                                   const Ks::OnlineStatusController::ResultInfo& result) {
        if (result.success())
            return;
        if (noHubsOrProjects || (!result[result.outage] && !result[result.maintenance]))
            return exitWith(localizedString("CannotGoOnlineExit",
                                            "Cannot switch to online mode either. Please check your internet "
                                            "connection. Application will exit now."));
        controller->goOffline(result[result.outage] ? Reason::eHdsOutage : Reason::eHdsMaintenance, result);
    });
}

/// If the user has chosen to work offline, reminds him after a week, as long as there is a network. Ends any
/// offline work after the allowed time, or if its beginning or the user's projects are unknown.
class OfflineNotices : public QObject, private Ks::OfflineEventSite, private Ks::OnlineStatusEventSite {
public:
    OfflineNotices() {
        Ks::OfflineEventSource::get()->subscribe(this);
        Ks::OnlineStatusEventSource::get()->subscribe(this);
        startTimer(std::chrono::hours(1));
    }

private:
    void timerEvent(QTimerEvent*) override { Ks::OfflineFileCache::get()->checkOfflineTime(); }
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) override {
        if (event.to() == Ks::OnlineState::eOffline)
            later([] { Ks::OfflineFileCache::get()->checkOfflineTime(); });
    }

    void onWorkInOfflineExceedOneWeek(Ks::OfflineEvent& event) override {
        if (isDebugBuild() || Ks::Test::TestMgr::testing() ||
            !Ks::NetworkOptionGroup::get()->workInManualOfflineMode() ||
            Ks::OS::NetworkMonitor::get()->getStatus() != Ks::OS::NetworkMonitor::connected ||
            UIApplication::isMajorUpdateAvailable())
            return;
        later([this, days = event.workInOfflineDays] {
            // If the user is away for days, he still gets only one reminder.
            if (reminding_)
                return;
            const QScopedValueRollback open(reminding_, true);
            remind(days);
        });
    }

    void onOfflineTimeExpired(Ks::OfflineEvent& event) override {
        if (!isDebugBuild() && !Ks::Test::TestMgr::testContext() && !std::exchange(hasExpired_, true))
            whenFree([event] { endOfflineWork(event); });
    }

    /// Runs `reaction` later, since an event may be fired during a switch between online and offline work,
    /// which has to end first.
    void later(std::function<void()> reaction) {
        Ks::Application::get()->tasks()->add(
            [alive = QPointer(this), reaction] {
                if (alive)
                    reaction();
            },
            "OfflineNotices");
    }

    bool reminding_ = false;
    bool hasExpired_ = false;
};
KU_ADDIN_MEMBER(OfflineNotices);

}  // namespace
}  // namespace Ku::Commands
