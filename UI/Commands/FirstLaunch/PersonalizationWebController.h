#pragma once

#include "UI/Commands/FirstLaunch/PageWindowController.h"

namespace Ku {

class SingleTabBrowser;

/// The form for new users, and its short version, which only asks for the intent: the user's field of work.
class PersonalizationWebController : public PageWindowController {
public:
    static PersonalizationWebController* get();

    /// Both functions return at once. The window opens as soon as no other dialog is open.
    void launchPersonalization() { launch(Mode::personalization); }
    void launchIntentSelector() { launch(Mode::intentSelector); }
    void closeDialog();
    bool isIntentSelectorMode() const { return mode_ == Mode::intentSelector; }
    /// Null while the window is closed.
    SingleTabBrowser* getWebBrowser() const { return viewer_ ? viewer_->getWebBrowser() : nullptr; }

    static bool isFeatureEnabled();
    /// Whether the environment variable FIRST_LAUNCH_PERSONALIZATION is "yes". The form is then also shown in
    /// automated runs.
    static bool isAskedForByEnvironment();
    static bool isIndustryFieldEnabled();
    /// Whether the form asks for the user's industry: "yes" or "no". If this is empty, the environment
    /// variable FIRST_LAUNCH_PERSONALIZATION_INDUSTRY_FIELD decides, and without that the flag.
    static inline Ks::IString industryFieldOverride;

private:
    enum class Mode { personalization, intentSelector };

    PersonalizationWebController();
    void launch(Mode mode);
    void showModalDialog(Mode mode);
    Ks::HString dialogName() const;

    Ks::HString handleCommand(const Ks::JSONNode& request);
    Ks::HString handleChangeIntent(const Ks::JSONRef& data);
    void handlePersonalizationData(const Ks::JSONRef& data);

    void onGetInputData(const Ks::JSONNode& json) override;
    QTCDEWebViewer* createWebViewer() override;
    void onClosed() override;

    Mode mode_ = Mode::personalization;
    /// The launch that waits until other dialogs are closed.
    std::optional<Mode> pending_;
    bool intentSubmitted_ = false;
};

}  // namespace Ku
