#pragma once

#include "Platform/Base/Json.h"

#include <QtCore/QPointer>

#include <map>
#include <optional>

class QWidget;

namespace Ku {

class WebBrowser;

class IKorvaneWebWalkthroughViewIntegration {
public:
    virtual ~IKorvaneWebWalkthroughViewIntegration() = default;
    virtual WebBrowser* webBrowser() const = 0;
    /// Whether the panel with the page is visible.
    virtual bool isAvailable() const = 0;
};

class IKorvaneWebWalkthroughJSIntegration {
public:
    virtual ~IKorvaneWebWalkthroughJSIntegration() = default;
    virtual bool isReady() const = 0;
    virtual void send(const Ks::HString& event, const Ks::HString& payload) = 0;
};

/// Registers a web page for walkthroughs while this object exists. Steps can point at the page by its name.
/// The page can start a walkthrough with the message "startWalkthrough", and receives the events
/// "walkthroughStarted" and "walkthroughEnded".
class KorvaneWebWalkthroughClient {
public:
    KorvaneWebWalkthroughClient(Ks::HString name, IKorvaneWebWalkthroughViewIntegration& view,
                                IKorvaneWebWalkthroughJSIntegration& script);
    ~KorvaneWebWalkthroughClient();
    KorvaneWebWalkthroughClient(const KorvaneWebWalkthroughClient&) = delete;
    KorvaneWebWalkthroughClient& operator=(const KorvaneWebWalkthroughClient&) = delete;

    /// Handles a message of the page. Returns false if it isn't about walkthroughs.
    bool handle(const Ks::HString& message) const;

private:
    friend class WalkthroughMgr;
    const Ks::HString name_;
    IKorvaneWebWalkthroughViewIntegration& view_;
    IKorvaneWebWalkthroughJSIntegration& script_;
};

/// Guides the user through the window with hints that point at controls. Each walkthrough is a file in
/// Resources/Walkthrough/Configs. The one for a workspace has the workspace's id as its name; others, such as
/// WhatsNew, are started by commands. An example:
///     {"steps": [{"text": "Save", "widget": "CyclonSaveCommand"}, {"text": "Guide", "page": "VeltraGuide"}]}
/// "widget" is the object name of a control. For a toolbar button this is the id of its command. "text" is a
/// key in Strings/<language>/resources.json. Steps whose control isn't visible are skipped.
class WalkthroughMgr {
public:
    static WalkthroughMgr* get();

    /// Whether the user can start walkthroughs; with `manual` false, whether they start automatically.
    static bool isFeatureEnabled(bool manual);
    static bool hasLanguage(const Ks::IString& language);
    /// Returns nothing when there is no walkthrough with this name.
    static std::optional<Ks::HString> configuration(const Ks::IString& name);

    bool canBeManuallyStartedInEnv(const Ks::IString& environment);
    /// With an empty id, the active workspace is used. Unless `manual` is true, each walkthrough is shown
    /// only once.
    void startForEnvironment(const Ks::IString& environment, bool manual, const Ks::IString& language);
    void prepare(const Ks::HString& configuration, const Ks::IString& language);
    /// Shows the prepared walkthrough. Returns false if no step has a visible control.
    bool start();
    void stop();
    /// Clears the cached list of workspaces with walkthroughs, and the prepared walkthrough.
    void clearCache();
    void clearShownWalkthroughs();

private:
    friend class KorvaneWebWalkthroughClient;
    WalkthroughMgr() = default;
    QWidget* targetOf(const Ks::JSONRef& step) const;
    void tellPages(const Ks::HString& event) const;

    Ks::JSONNode steps_{"[]"}, texts_;
    std::map<Ks::IString, bool> known_;
    std::vector<const KorvaneWebWalkthroughClient*> clients_;
    QPointer<QObject> running_;
};

}  // namespace Ku
