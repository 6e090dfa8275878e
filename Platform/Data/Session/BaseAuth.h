#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Status.h"

#include <functional>

namespace Ks {

/// Which service the application works with.
struct NimboConfiguration {
    enum ServerTarget { development = 0, staging = 1, integration = 2, production = 3 };
    int serverTarget = production;
};

/// Who is signed in. There is one account service in the process; all forms of signing in end here.
class BaseAuth {
public:
    static BaseAuth* globalInstance();
    static bool isGlobalInstanceInitialized();
    static bool isGlobalInstanceAuthenticated();
    static bool isCircuitBreakerEnabled();
    static bool cloudDisabled();
    static void cloudDisabled(bool value);

    /// Signs in somehow: shows a page, takes a token, plays a user. Answers when that has ended; empty means
    /// that nobody is signed in.
    struct Credentials {
        IString name;
        IString password;
        HString token;
        bool cancelled = false;
    };
    enum class Form { none, page, token, mock };
    /// How to ask a person. `message` is what went wrong before, empty at first. Answers false when the page
    /// was closed. `check` tries a name and a password.
    using Check = std::function<Status(const IString& name, const IString& password)>;
    using Page = std::function<bool(const Check& check)>;
    void setUp(Form form, const NimboConfiguration& configuration, Page page = {}, HString token = {});

    const NimboConfiguration& configuration() const;
    int targetType() const { return configuration().serverTarget; }
    Form form() const;

    bool isLoggingIn() const;
    bool isLoginCancelled() const;
    /// Whether an earlier session can go on without asking.
    bool hasSession() const;
    /// Returns when it is settled; isGlobalInstanceAuthenticated tells the outcome.
    void login(bool pageAllowed);
    bool canShowLoginPage() const;
    void canShowLoginPage(bool value);
    bool logOut(bool forget);

    // The signed-in user. False and an empty text when there is none.
    bool getUserId(IString& id) const;
    bool getUserName(IString& name) const;
    bool getFirstName(IString& name) const;
    bool getLastName(IString& name) const;
    bool getEmail(IString& address) const;
    /// Never write it anywhere.
    bool getAccessToken(HString& token) const;
    /// An address that the web browser may open as this user. Never write it anywhere.
    bool signUrl(const IString& address, IString& signedAddress, bool = true) const;

private:
    BaseAuth();
    struct Data;
    Data* const data_;
};

/// The sign-in service's news.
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

/// The same news, for those who only want to know whether somebody is signed in.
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
