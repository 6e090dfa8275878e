#include "UI/Commands/FirstLaunch/Surveys.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "Platform/Data/Updates/LiveUpdate.h"
#include "UI/Client/Cloud/OptionFiles.h"
#include "UI/Client/Dialogs/Preference.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Support/UIApplication.h"
#include "UI/Commands/FirstLaunch/FirstLaunchMgr.h"
#include "UI/Commands/FirstLaunch/PageWindowController.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Support/CommandUtilities.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <QtCore/QDateTime>
#include <QtCore/QTimer>
#include <QtCore/QUrlQuery>

namespace Ku::Commands {

using namespace std::chrono_literals;

namespace {

void log(const Ks::HString& text) {
    Ks::appLog(Ks::LogType::information, text);
}

bool isOnline() {
    return Ks::OnlineStatusController::get()->isOnline();
}

bool wantsSurveys() {
    return UIBaseOptionGroup::get()->userNotificationSettings() & UIBaseOptionGroup::shareYourThoughts;
}

void wantSurveys(bool wanted) {
    auto& settings = UIBaseOptionGroup::get()->userNotificationSettings;
    constexpr int bit = UIBaseOptionGroup::shareYourThoughts;
    settings(wanted ? settings() | bit : settings() & ~bit);
}

const Preference surveys{Preference::privacy, "surveys", "Ask for my opinion now and then",
                         [] { return Preference::checkBox(wantsSurveys(), wantSurveys); }};

bool isShareYourThoughtsEnabled() {
    constexpr Ks::Switch isVarnholtInternalUser{"isVarnholtInternalUser"};
    return !isVarnholtInternalUser() && wantsSurveys();
}

Ks::IString shareFeedbackTitle() {
    return localizedString("ShareFeedback", "Feedback");
}

// ---- the window

CDEComponentDef surveyPage(L"survey");

/// Shows a survey. The answers to the program's own survey are stored in a file on this computer.
class FeedbackSurveyController : public PageWindowController, private Ks::PulsaroEventSite {
public:
    static FeedbackSurveyController* get() {
        static FeedbackSurveyController controller;
        return &controller;
    }

    /// Returns the address of a survey, or an empty text if there is no setting. The setting is the address
    /// of a site, or "survey" for the program's own page. `type` tells the page which survey to show.
    static Ks::IString address(const Ks::IString& setting, const char* type) {
        if (setting.empty())
            return {};
        QUrl url(Ks::toQString(setting == L"survey" ? get()->cdeDef()->pageBaseUrl() : setting));
        QUrlQuery query(url);
        query.addQueryItem("version", Ks::toQString(Ks::SoftwareVersion::versionString()));
        query.addQueryItem("locale", Ks::toQString(Ks::BootstrapOptionGroup::get()->userLanguage()));
        query.addQueryItem("survey_type", type);
        url.setQuery(query);
        return url.toString(QUrl::FullyEncoded).toStdWString();
    }

    /// With `isModal`, returns after the window was closed, and tells whether the page could be loaded.
    /// Without it, returns at once, and the result means nothing.
    bool showSurvey(const Ks::IString& address, bool isModal) {
        // A survey that the user is filling in is not replaced by another one.
        if (!isDialogVisible()) {
            hasAppeared_ = false;
            viewer_.reset(createWebViewer());
            loadUrl(address);
        } else if (isModal) {
            viewer_->hide();
        }
        isModal ? showModal() : setWebBrowserVisible(true);
        return hasAppeared_;
    }

private:
    FeedbackSurveyController()
        : PageWindowController(&surveyPage, Ks::UniqueString::find("SurveyWebControllerIdentifier", true)) {
        on("submitSurvey", saveAnswers);
        on("stopSurveys", [] { wantSurveys(false); });
        Ks::PulsaroEventSource::get()->subscribe(this);
    }

    static Ks::JSONNode saveAnswers(const Ks::JSONNode& survey) {
        const auto folder = Ks::FileUtil::makePrivateFolder(Ks::PathInfo::userDataDirectory() / "Surveys");
        const auto file = folder / (formatCurrentTime("%Y-%m-%d_%H-%M-%S", true) + ".json");
        survey["version"] = Ks::SoftwareVersion::versionString();
        const Ks::Status status = Ks::FileUtil::writeFile(file, survey.stringify(true));
        const Ks::JSONNode reply;
        reply[status.isError() ? "error" : "file"] =
            status.isError() ? status.toString() : Ks::ToIString(file);
        return reply;
    }

    QTCDEWebViewer* createWebViewer() override {
        return build(QTCDEWebViewer::createViewer(this, shareFeedbackTitle()), {600, 460});
    }
    void onGetInputData(const Ks::JSONNode& json) override {
        json["asksUnprompted"] = isShareYourThoughtsEnabled();
    }
    void loadFinished(bool succeeded) override {
        hasAppeared_ = succeeded;
        PageWindowController::loadFinished(succeeded);
    }

    /// The next user must not see this user's answers.
    void onLoggedOut(Ks::AuthenticationEvent&) override { hideDialog(); }

    bool hasAppeared_ = false;
};

Ks::IString anytimeSurveySetting() {
    return Ks::ApplicationOptions::tryGet(L"anytimeSurveyUrl");
}

struct ShareFeedbackCmdDef : SimpleCommand {
    ShareFeedbackCmdDef()
        : SimpleCommand({.id = "ShareFeedbackCommand",
                         .name = localizedString("ShareFeedbackCommand", "Share Feedback"),
                         .applies =
                             [] {
                                 return isOnline() && Ks::FlagsManager::get()->isOn("anytime-survey") &&
                                        !anytimeSurveySetting().empty();
                             },
                         .run =
                             [] {
                                 const auto address =
                                     FeedbackSurveyController::address(anytimeSurveySetting(), "impromptu");
                                 if (!address.empty())
                                     FeedbackSurveyController::get()->showSurvey(address, false);
                             }}) {}
};

KU_ADDIN_MEMBER(ShareFeedbackCmdDef);

// ---- notices some minutes after the sign-in

struct SurveyKind {
    /// A part of the names, as in "Survey.ProfileStartupSurvey" and "ProfileSurveyNotification".
    Ks::HString name;
    const char* type;
    const char* heading;
    const char* flag;
    const wchar_t* addressOption;
    /// The number of days after which the survey is offered again.
    int pause;
    /// Whether the survey asks about an update. Such a survey always opens in a window of the program, and
    /// isn't offered where an administrator updates the program. If a text command has shown it without a
    /// delay, it is still offered after the next sign-in.
    bool followsUpdate;
};

bool canShowSurveyNotification() {
    const std::pair<bool, const char*> conditions[] = {
        {EnvironmentDefinitionMgr::activeEnvironment() && !HomeTabSelectionUtility::isHomeTabShown(),
         "by command toolbar not available yet"},
        {isOnline(), "by Veltra not online"},
        {!Ks::OptionMgr::get()->userFolderId().empty(), "as notification settings are not loaded yet"}};
    bool all = true;
    for (const auto& [holds, reason] : conditions) {
        if (!holds)
            log(Ks::HString("Survey notification blocked ") + reason);
        all = all && holds;
    }
    return all;
}

bool isManagedInstallation() {
    return Ks::Utility::isAppStreamMachine() || Ks::LiveUpdateBase::queryGlobal();
}

/// Offers one kind of survey after the sign-in. Its text commands show the survey, or make it due again.
class StartupSurvey : private Ks::NimboEventSite {
public:
    explicit StartupSurvey(SurveyKind kind)
        : kind_(std::move(kind)),
          recordKey_(Ks::ToIString(kind_.type) + L"StartupSurveyShownOnce"),
          showCommand_("Survey", kind_.name + "StartupSurvey",
                       "Show the " + kind_.name +
                           " Startup Survey. Optionally specify number of seconds to delay showing survey.",
                       "[seconds]",
                       [this](const Ks::TextCommandParameters& parameters) { return showAfter(parameters); }),
          clearCommand_(
              "Survey", kind_.name + "StartupSurveyClearSeenAlready",
              "For " + kind_.name + " Startup Survey, clear the setting for already seen survey.", "",
              [this](const Ks::TextCommandParameters&) {
                  return Ks::TextCommandResult(
                      0, recordKey_ + (clearRecord() ? L" has been successfully cleared."
                                                     : L" was NOT previously set so did not clear it."));
              }) {
        timer_.setSingleShot(true);
        timer_.callOnTimeout([this] { attempt(); });
        Ks::NimboEventSource::get()->subscribe(this);
    }

private:
    static constexpr auto basicTimeToShowSurvey = 5min;
    static constexpr auto retryTimeToShowSurvey = 10min;

    void onLoggedInEvent(Ks::LoggedInEvent& event) override {
        showRequested_ = false;
        event.loggedIn() ? timer_.start(basicTimeToShowSurvey) : timer_.stop();
    }

    void attempt() {
        // A new user isn't asked, since he has no opinion yet.
        if (!showRequested_ && (wasSeen() || UIApplication::firstLaunch() || !FirstLaunchUtils::isAttended()))
            return;
        if (!canShowSurveyNotification())
            return timer_.start(retryTimeToShowSurvey);
        showRequested_ = false;
        if (isSurveyEnabled() && showSurvey())
            writeRecord();
    }

    bool isSurveyEnabled() const {
        return Ks::FlagsManager::get()->isOn(kind_.flag) && isShareYourThoughtsEnabled() &&
               !(kind_.followsUpdate && isManagedInstallation());
    }

    /// Shows a notice that offers the survey. Returns false if there is no survey.
    bool showSurvey() const {
        const auto address = FeedbackSurveyController::address(
            Ks::ApplicationOptions::tryGet(kind_.addressOption), kind_.type);
        if (address.empty())
            return false;
        const Ks::HString id = kind_.name + "SurveyNotification";
        Ks::NotificationInfo notice{.presentation = Ks::NotificationInfo::unstickyToast,
                                    .id = Ks::ToIString(id),
                                    .heading = localizedString(id + "Heading", kind_.heading),
                                    .category = L"SHARE_YOUR_THOUGHTS",
                                    .linkText = localizedString(id + "LinkText", "Click here"),
                                    .linkUrl = kind_.followsUpdate ? L"updatesurveynotification?" +
                                                                         shareFeedbackTitle() + L"?" + address
                                                                   : address,
                                    .time = std::chrono::system_clock::now()};
        if (kind_.followsUpdate || address.starts_with(L"file:"))
            notice.linkAction = [address] { FeedbackSurveyController::get()->showSurvey(address, false); };
        return Ks::NotificationStore::get()->createNotification(std::move(notice));
    }

    Ks::TextCommandResult showAfter(const Ks::TextCommandParameters& parameters) {
        if (parameters.parameters() > 1)
            return {1, L"Specify the amount of time to delay showing survey in seconds."};
        const Ks::IString text = parameters.parameters() ? parameters[0] : L"0";
        wchar_t* end = nullptr;
        const long long seconds = std::wcstoll(text.c_str(), &end, 10);
        if (end == text.c_str() || seconds < INT_MIN || seconds > INT_MAX / 1000)
            return {1, L"Provide a reasonable number of seconds as an integer number."};
        if (seconds < 0)
            return {};
        if (!canShowSurveyNotification())
            return {1, L"A survey is only shown online and beside an open design."};
        showRequested_ = seconds > 0;
        if (showRequested_) {
            timer_.start(std::chrono::seconds(seconds));
            return {};
        }
        timer_.stop();
        if (!showSurvey())
            return {1, L"There is no survey to show."};
        if (!kind_.followsUpdate)
            writeRecord();
        return {};
    }

    // The record consists of the key and the day of the last offer. The month is always in English.
    std::optional<Ks::IString> findRecord() const {
        for (const Ks::IString& entry : UIBaseOptionGroup::get()->singleUseGlobalOptionsKeyVec()) {
            if (entry.starts_with(recordKey_))
                return entry;
        }
        return {};
    }

    bool clearRecord() const {
        const auto record = findRecord();
        if (record)
            UIBaseOptionGroup::get()->removeOldSingleUseGlobalOptionsKeysFromVec(*record);
        return record.has_value();
    }

    void writeRecord() const {
        clearRecord();
        UIBaseOptionGroup::get()->addSingleUseGlobalOptionsToVec(
            recordKey_ + QLocale::c().toString(QDate::currentDate(), u"yyyy-MMM-dd").toStdWString());
    }

    bool wasSeen() const {
        const auto record = findRecord();
        if (!record)
            return false;
        const QString text = Ks::toQString(record->substr(recordKey_.size()));
        for (const char* form : {"yyyy-MMM-d", "yyyy-MMMM-d", "yyyy-M-d"}) {
            const QDate day = QLocale::c().toDate(text, form);
            if (!day.isValid())
                continue;
            const qint64 days = day.daysTo(QDate::currentDate());
            const bool seen = (kind_.followsUpdate ? days : std::abs(days)) < kind_.pause;
            if (seen && !kind_.followsUpdate)
                log("Profile Survey notification blocked by already seen survey once");
            return seen;
        }
        log(kind_.name + " Survey exception for survey date: " + text.toStdString());
        return false;
    }

    const SurveyKind kind_;
    const Ks::IString recordKey_;
    const Ks::TextCommandFunction showCommand_, clearCommand_;
    QTimer timer_;
    bool showRequested_ = false;
};

struct UpdateStartupSurvey : StartupSurvey {
    UpdateStartupSurvey()
        : StartupSurvey({"Update", "update", "Share feedback about this update.", "update-user-survey",
                         L"anytimeSurveyUrl", 181, true}) {}
};

struct ProfileStartupSurvey : StartupSurvey {
    ProfileStartupSurvey()
        : StartupSurvey({"Profile", "profile", "Shape the future of Veltra: Take our annual survey",
                         "profile-user-survey", L"profileSurveyUrl", 365, false}) {}
};

KU_ADDIN_MEMBER(UpdateStartupSurvey);
KU_ADDIN_MEMBER(ProfileStartupSurvey);

// ---- at the exit

bool overrideShow = false;

const Ks::TextCommandSubjectArea surveyArea("Survey", "Commands to help with surveys");
const Ks::TextCommandFunction forceExitSurvey("Survey", "ExitSurvey",
                                              "Show the satisfaction survey at the next exit.", "",
                                              [](const Ks::TextCommandParameters&) {
                                                  overrideShow = true;
                                                  return Ks::TextCommandResult();
                                              });

bool isExitSurveyDue() {
    return Ks::FlagsManager::get()->isOn("veltra-nps-survey") && FirstLaunchUtils::isAttended() &&
           shouldShowNPSSurveyOnExit() && isShareYourThoughtsEnabled() && isOnline() &&
           Ks::BaseAuth::isGlobalInstanceAuthenticated() &&
           !Ks::OperationContext::isOperationActive(Ks::OperationContext::eUserLoggingOut);
}

}  // namespace

void showNPSSurveyIfNeeded() {
    if (!std::exchange(overrideShow, false) && !isExitSurveyDue())
        return;
    // All designs are closed now. This object prevents the program from creating a new one for the empty
    // window.
    const Ks::OperationContextSetter leaving(Ks::OperationContext::eApplicationExit, L"Survey");
    if (!FeedbackSurveyController::get()->showSurvey(FeedbackSurveyController::address(L"survey", "nps"),
                                                     true))
        return;
    UIBaseOptionGroup::get()->lastSurveyTime(std::to_wstring(QDateTime::currentSecsSinceEpoch()));
    Ks::OptionMgr::get()->save();
    OptionFileUtility::forceUploadFiles();
}

}  // namespace Ku::Commands
