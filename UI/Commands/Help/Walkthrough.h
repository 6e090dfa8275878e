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
    /// Whether the page's panel is shown.
    virtual bool isAvailable() const = 0;
};

class IKorvaneWebWalkthroughJSIntegration {
public:
    virtual ~IKorvaneWebWalkthroughJSIntegration() = default;
    virtual bool isReady() const = 0;
    virtual void send(const Ks::HString& event, const Ks::HString& payload) = 0;
};

/// A web page that takes part in walkthroughs, as long as this object lives: steps can point at it by its
/// name, it can start one with the message "startWalkthrough", and it gets the events "walkthroughStarted"
/// and "walkthroughEnded".
class KorvaneWebWalkthroughClient {
public:
    KorvaneWebWalkthroughClient(Ks::HString name, IKorvaneWebWalkthroughViewIntegration& view,
                                IKorvaneWebWalkthroughJSIntegration& script);
    ~KorvaneWebWalkthroughClient();
    KorvaneWebWalkthroughClient(const KorvaneWebWalkthroughClient&) = delete;
    KorvaneWebWalkthroughClient& operator=(const KorvaneWebWalkthroughClient&) = delete;

    /// Returns whether the page's message was for the walkthrough.
    bool handle(const Ks::HString& message) const;

private:
    friend class WalkthroughMgr;
    const Ks::HString name_;
    IKorvaneWebWalkthroughViewIntegration& view_;
    IKorvaneWebWalkthroughJSIntegration& script_;
};

/// Leads through the window with hints that point at its controls. A walkthrough is a file in
/// Resources/Walkthrough/Configs, named after its workspace:
///     {"steps": [{"text": "Save", "widget": "CyclonSaveCommand"}, {"text": "Guide", "page": "VeltraGuide"}]}
/// "widget" is an object name, which for a toolbar button is the id of its command. "text" is a key of
/// Strings/<language>/resources.json. Steps whose control is not on the screen are left out.
class WalkthroughMgr {
public:
    static WalkthroughMgr* get();

    /// Whether the user can start walkthroughs; without `manual`, whether they start by themselves.
    static bool isFeatureEnabled(bool manual);
    static bool hasLanguage(const Ks::IString& language);
    /// Nothing when there is no walkthrough of this name.
    static std::optional<Ks::HString> configuration(const Ks::IString& name);

    bool canBeManuallyStartedInEnv(const Ks::IString& environment);
    /// An empty id stands for the active workspace. Unless `manual`, each walkthrough is shown only once.
    void startForEnvironment(const Ks::IString& environment, bool manual, const Ks::IString& language);
    void prepare(const Ks::HString& configuration, const Ks::IString& language);
    /// Shows what was prepared. Returns false when no step has anything to point at.
    bool start();
    void stop();
    /// Forgets which workspaces have a walkthrough, and what was prepared.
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
