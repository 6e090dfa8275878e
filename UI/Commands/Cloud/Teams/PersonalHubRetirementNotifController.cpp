/*
 * Checks once a minute after a sign-in whether to remind the user that his personal hub will end.
 * dueRetirement tells whether there is something to move, checkAndNotify applies the home tab and
 * flag conditions and picks the wording, and two options keep the time of the week's first notice
 * and its dismissal. A sign-in or the removal of a notice starts a new round of three; sign-out, a
 * dismissal or the third notice stops the timer. The initializer creates the instance, so that it
 * is subscribed without anyone asking for it.
 */
#include "UI/Commands/Cloud/Teams/PersonalHubRetirementNotifController.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Service/ProjectTransfers.h"
#include "Platform/Data/Service/Retirement.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Commands/Cloud/Teams/TeamPickerMgr.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QDateTime>

using namespace std::chrono_literals;

namespace Ku {

using Commands::localizedString;
using Ks::NotificationInfo;

namespace {

/// When the first notice of the current week was shown, in seconds since 1970.
Ks::Option<Ks::IString>& lastTime() {
    return UIBaseOptionGroup::get()->option<Ks::IString>("PersonalHubMigrationNotificationLastTime", L"");
}

Ks::Option<bool>& isDismissed() {
    return UIBaseOptionGroup::get()->option<bool>("IsDismissedPersonalHubMigrationNotification", false);
}

/// Returns the first day of the week that contains the date. Weeks begin on Sunday. On test servers, `days`
/// is 1 instead of 7, so that each day is a week of its own.
QDate periodOf(const QDate& date, int days) {
    // dayOfWeek() runs from 1 for Monday to 7 for Sunday. With 7 days, a Wednesday goes back 3 % 7
    // = 3 days to Sunday, and a Sunday 7 % 7 = 0 days. With 1 day the remainder is 0, so the date
    // stays.
    return date.addDays(-(date.dayOfWeek() % days));
}

/// Nothing if the user has no personal hub that will end, or no projects in it that he can move.
std::optional<Ks::Store::Retirement> dueRetirement() {
    const auto hub = Ks::CloudBrowser::Browser::get()->getPersonalHub();
    const auto retirement = hub && !hub->isReadOnly() ? Ks::Store::retirementOf(hub->id()) : std::nullopt;
    // A retirement implies a non-null hub, so hub->id() may be used here. The projects are looked
    // up only if a retirement was found.
    return retirement && !Ks::Store::transferableProjects(hub->id()).empty() ? retirement : std::nullopt;
}

NotificationInfo retirementNotice(bool isUrgent) {
    return {
        .type = isUrgent ? NotificationInfo::warning : NotificationInfo::primary,
        .id = TeamPickerMgr::retirementNoticeId,
        .heading =
            localizedString("PersonalHubRetirementWarningNotificationTitle", "Moving to fully featured hubs"),
        .message =
            isUrgent
                ? localizedString("PersonalHubRetirementNotificationMsg",
                                  "We're making changes to the way we manage cloud data to make sure your "
                                  "projects remain secure. You need to move your projects to a Veltra team "
                                  "now.")
                : localizedString("PersonalHubRetirementNotificationMsgInInfoPeriod",
                                  "We're making changes to the way we manage cloud data to make sure your "
                                  "projects remain secure. You will need to move your projects to a Veltra "
                                  "team soon."),
        .linkText = isUrgent
                        ? localizedString("PersonalHubRetirementNotificationStartButton", "Start")
                        : localizedString("PersonalHubRetirementNotificationLinkStartNowButton", "Start now"),
        .linkAction =
            [] {
                Ks::Application::get()->tasks()->add(
                    [] { TeamPickerMgr::get()->startPersonalHubRetirement(); },
                    "Ku::PersonalHubRetirementTask");
            },
        .expires = std::chrono::system_clock::now() + std::chrono::days(7)};
}

}  // namespace

PersonalHubRetirementNotifController* PersonalHubRetirementNotifController::get() {
    static PersonalHubRetirementNotifController instance;
    return &instance;
}

PersonalHubRetirementNotifController::PersonalHubRetirementNotifController() {
    Ks::NimboEventSource::get()->subscribe(this);
    Ks::NotificationsEventSource::get()->subscribe(this);
    Ks::LocalServiceEventSource::get()->subscribe(this);
    // Connected once here; startChecks only restarts the timer, so a timeout doesn't call
    // checkAndNotify twice.
    checkTimer_.callOnTimeout([this] { checkAndNotify(); });
}

void PersonalHubRetirementNotifController::onLoggedInEvent(Ks::LoggedInEvent& event) {
    event.loggedIn() ? startChecks() : checkTimer_.stop();
}

void PersonalHubRetirementNotifController::startChecks() {
    // A running timer is restarted, so the first check of a round comes a full minute after this
    // call.
    remainingNotices_ = 3;
    checkTimer_.start(1min);
}

void PersonalHubRetirementNotifController::onDeleteFlyoutNotification(Ks::NotificationEvent& event) {
    // Only a notice closed by the user counts as dismissed. checkAndNotify reads the option at a
    // later run and then stops the timer, unless a new week has begun.
    if (event.closedByUser && event.info.id == TeamPickerMgr::retirementNoticeId)
        isDismissed()(true);
}

void PersonalHubRetirementNotifController::serviceChanged(Ks::LocalServiceEvent& event) {
    using enum Ks::LocalServiceEvent::Kind;
    // The notice is deleted only if nothing is due any more, and only a successful deletion starts
    // a new round, so other events don't reset the count.
    const bool mayEnd = event.kind == hub || event.kind == member || event.kind == project;
    // The checks go on, since the hub may be read-only or empty only for a while.
    if (mayEnd && !dueRetirement() &&
        Ks::NotificationStore::get()->deleteNotification(TeamPickerMgr::retirementNoticeId))
        startChecks();
}

void PersonalHubRetirementNotifController::checkAndNotify() {
    const auto retirement = dueRetirement();
    // Users of a personal hub usually have no home tab. If there is one, the notice is shown only there.
    using Home = Commands::HomeTabSelectionUtility;
    // Returning here leaves the timer running and remainingNotices_ unchanged, so a condition that
    // changes later, such as a flag, is noticed by a later check.
    if (!retirement || (Home::isHomeTabEnabled() && !Home::isHomeTabShown()) ||
        !Ks::FlagsManager::get()->isOn("vt-retire-personal-hubs-headsup") ||
        Ks::FlagsManager::get()->isOn("vt-retire-personal-hubs-enforce-on-login"))
        return;

    const int days = Ks::ApplicationOptions::tryGet(L"serverType") == L"STAGING" ? 1 : 7;
    const QDateTime now = QDateTime::currentDateTime();
    const QDateTime last = QDateTime::fromSecsSinceEpoch(Ks::toQString(lastTime()()).toLongLong());
    // Three periods after the announcement the notice becomes a warning: after 21 days normally,
    // after 3 where `days` is 1.
    const bool isUrgent = QDateTime::fromMSecsSinceEpoch(retirement->announced).addDays(3 * days) < now;
    NotificationInfo notice = retirementNotice(isUrgent);
    // The first notice of a period is a toast and clears the dismissal of the period before. Later
    // ones in the same period keep the default presentation, and once the user has dismissed one,
    // the checks end.
    if (periodOf(last.date(), days) != periodOf(now.date(), days)) {
        lastTime()(std::to_wstring(now.toSecsSinceEpoch()));
        isDismissed()(false);
        notice.presentation = isUrgent ? NotificationInfo::stickyToast : NotificationInfo::unstickyToast;
    } else if (isDismissed()()) {
        return checkTimer_.stop();
    }
    // The count drops only if createNotification succeeds, so a failed attempt doesn't use up one
    // of the three and is repeated at the next timeout.
    if (Ks::NotificationStore::get()->createNotification(std::move(notice)) && --remainingNotices_ == 0)
        checkTimer_.stop();
}

static const Ks::Initializer initializer("PersonalHubRetirementNotifController",
                                         [] { PersonalHubRetirementNotifController::get(); });

}  // namespace Ku
