#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"

#include <functional>

namespace Ks {

/// The cloud environment that the application names to pages and tools. It selects nothing: there is only the
/// local service.
struct NimboConfiguration {
    enum ServerTarget { development = 0, staging = 1, integration = 2, production = 3 };
    int serverTarget = production;
};

/// The signed-in user. There is one account service in the process, and all ways of signing in use it.
class BaseAuth {
public:
    static BaseAuth* globalInstance();
    static bool isGlobalInstanceInitialized();
    static bool isGlobalInstanceAuthenticated();

    enum class Form { none, page, token, mock };
    /// Asks the user to sign in and returns the token of the session; empty when he has closed the page.
    /// Timers and paint events go on meanwhile.
    using Page = std::function<HString()>;
    /// Sets how users sign in: with a page, with a given token, or automatically as
    /// `LocalService::localUserId`. A signed-in user stays signed in.
    void setUp(Form form, const NimboConfiguration& configuration, Page page = {}, HString token = {});

    NimboConfiguration configuration() const;
    int targetType() const { return configuration().serverTarget; }
    Form form() const;

    bool isLoggingIn() const;
    bool isLoginCancelled() const;
    /// Whether a user is signed in, or can be without being asked.
    bool hasSession() const;
    /// Returns when the sign-in has ended, or at once if another one is running.
    /// isGlobalInstanceAuthenticated tells the result.
    void login(bool pageAllowed);
    /// Whether users sign in with the page. False after the user has closed it, until he asks for it again.
    bool canShowLoginPage() const;
    void canShowLoginPage(bool value);
    /// Fires `PulsaroEvent::signingOut` first, while the user is still signed in. Always returns true.
    bool logOut();

    // ---- data of the signed-in user. The functions return false and an empty text when there is none.
    bool getUserId(IString& id) const;
    bool getUserName(IString& name) const;
    bool getFirstName(IString& name) const;
    bool getEmail(IString& address) const;
    /// Never write it anywhere.
    bool getAccessToken(HString& token) const;
    /// An address that the web browser may open as this user. Never write it anywhere.
    bool signUrl(const IString& address, IString& signedAddress) const;
    /// Opens the address in the web browser. If a user is signed in, the page is opened for this user.
    /// Returns false if there is no browser or no address.
    bool openOnWeb(const IString& address) const;

private:
    BaseAuth();
    struct Data;
    Data* const data_;
};

/// Events of the sign-in service.
class PulsaroEvent : public Event {
public:
    enum MessageType { signedIn = 0, signingOut = 1, signedOut = 2, newToken = 6 };
    explicit PulsaroEvent(int messageType, int timing = plain) : Event(timing), messageType_(messageType) {}
    int messageType() const { return messageType_; }

private:
    int messageType_;
};

class AuthenticationEvent : public Event {
public:
    explicit AuthenticationEvent(IString userId) : userId(std::move(userId)) {}
    IString userId;
};

class PulsaroEventSite : public EventSite {
public:
    virtual void onPulsaroNotificationEvent(PulsaroEvent&) {}
    virtual void onAuthenticated(AuthenticationEvent&) {}
    virtual void onLoggedOut(AuthenticationEvent&) {}
};

class PulsaroEventSource : public EventSource<PulsaroEventSite> {
public:
    static PulsaroEventSource* get();
    void firePulsaroNotificationEvent(PulsaroEvent& event) {
        fire(&PulsaroEventSite::onPulsaroNotificationEvent, event);
    }
    void fireAuthenticated(AuthenticationEvent& event) { fire(&PulsaroEventSite::onAuthenticated, event); }
    void fireLoggedOut(AuthenticationEvent& event) { fire(&PulsaroEventSite::onLoggedOut, event); }
};

/// Fired after each sign-in and sign-out, for sites that only need to know whether somebody is signed in.
class LoggedInEvent : public Event {
public:
    explicit LoggedInEvent(bool loggedIn) : loggedIn_(loggedIn) {}
    bool loggedIn() const { return loggedIn_; }

private:
    bool loggedIn_;
};

class NimboEventSite : public EventSite {
public:
    virtual void onLoggedInEvent(LoggedInEvent&) {}
};

class NimboEventSource : public EventSource<NimboEventSite> {
public:
    static NimboEventSource* get();
    void fireLoggedInEvent(LoggedInEvent& event) { fire(&NimboEventSite::onLoggedInEvent, event); }
};

}  // namespace Ks
