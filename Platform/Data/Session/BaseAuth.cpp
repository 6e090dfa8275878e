#include "Platform/Data/Session/BaseAuth.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/OS.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/ServiceServer.h"
#include "Platform/Data/Session/Accounts.h"
#include "Platform/Data/Session/AutologinData.h"

namespace Ks {

struct BaseAuth::Data {
    mutable std::mutex mutex;
    Form form = Form::none;
    NimboConfiguration configuration;
    Page page;
    HString givenToken;
    HString token;
    HString userId;
    std::atomic<bool> loggingIn{false};
    std::atomic<bool> cancelled{false};
    std::atomic<bool> canShowPage{true};

    std::optional<Store::User> user() const {
        HString id;
        {
            std::lock_guard lock(mutex);
            id = userId;
        }
        return id.empty() ? std::nullopt : LocalService::get()->user(id);
    }
};

namespace {

template <class Field>
bool read(const std::optional<Store::User>& user, IString& text, const Field& field) {
    text = user ? ToIString(std::invoke(field, *user)) : IString();
    return !text.empty();
}

}  // namespace

PulsaroEventSource* PulsaroEventSource::get() {
    static auto* instance = new PulsaroEventSource;
    return instance;
}

NimboEventSource* NimboEventSource::get() {
    static auto* instance = new NimboEventSource;
    return instance;
}

AutologinData* AutologinData::get() {
    static auto* instance = new AutologinData;
    return instance;
}

BaseAuth::BaseAuth() : data_(new Data) {}

BaseAuth* BaseAuth::globalInstance() {
    static auto* instance = new BaseAuth;
    return instance;
}

bool BaseAuth::isGlobalInstanceInitialized() {
    return globalInstance()->form() != Form::none;
}

bool BaseAuth::isGlobalInstanceAuthenticated() {
    const Data* data = globalInstance()->data_;
    std::lock_guard lock(data->mutex);
    return !data->userId.empty();
}

void BaseAuth::setUp(Form form, const NimboConfiguration& configuration, Page page, HString token) {
    std::lock_guard lock(data_->mutex);
    data_->form = form;
    data_->configuration = configuration;
    data_->page = std::move(page);
    data_->givenToken = std::move(token);
}

NimboConfiguration BaseAuth::configuration() const {
    std::lock_guard lock(data_->mutex);
    return data_->configuration;
}

BaseAuth::Form BaseAuth::form() const {
    std::lock_guard lock(data_->mutex);
    return data_->form;
}

bool BaseAuth::isLoggingIn() const {
    return data_->loggingIn;
}

bool BaseAuth::isLoginCancelled() const {
    return data_->cancelled;
}

bool BaseAuth::hasSession() const {
    if (isGlobalInstanceAuthenticated() || form() == Form::mock)
        return true;
    HString token = Accounts::get()->keptToken();
    if (form() == Form::token) {
        std::lock_guard lock(data_->mutex);
        token = data_->givenToken;
    }
    return !Accounts::get()->userOf(token).empty();
}

bool BaseAuth::canShowLoginPage() const {
    return data_->canShowPage && form() == Form::page;
}

void BaseAuth::canShowLoginPage(bool value) {
    data_->canShowPage = value;
}

void BaseAuth::login(bool pageAllowed) {
    if (isGlobalInstanceAuthenticated() || data_->loggingIn.exchange(true))
        return;
    data_->cancelled = false;
    Page page;
    HString token;
    {
        std::lock_guard lock(data_->mutex);
        page = data_->page;
        token = data_->givenToken;
    }
    auto* accounts = Accounts::get();
    const Form how = form();
    if (const auto given = AutologinData::get()->take()) {
        token.clear();
        accounts->signIn(given->username, given->password, token);
    } else if (how == Form::mock) {
        token = accounts->signInLocally();
    } else if (how == Form::page) {
        token = accounts->keptToken();
        if (accounts->userOf(token).empty() && pageAllowed && page) {
            token = page();
            data_->cancelled = token.empty();
            data_->canShowPage = !token.empty();
        }
    }
    const HString userId = accounts->userOf(token);
    data_->loggingIn = false;
    if (userId.empty()) {
        if (!data_->cancelled)
            appLog(LogType::warning, "Nobody could be signed in.");
        return;
    }

    if (how == Form::page) {
        if (const Status status = accounts->keepToken(token); status.isError())
            appLog(LogType::warning, L"The next start will ask for the password: " + status.toString());
    }
    {
        std::lock_guard lock(data_->mutex);
        data_->token = token;
        data_->userId = userId;
    }
    LocalService::get()->signIn(userId);

    PulsaroEvent signedIn(PulsaroEvent::signedIn);
    PulsaroEventSource::get()->firePulsaroNotificationEvent(signedIn);
    AuthenticationEvent authenticated(ToIString(userId));
    PulsaroEventSource::get()->fireAuthenticated(authenticated);
    LoggedInEvent loggedIn(true);
    NimboEventSource::get()->fireLoggedInEvent(loggedIn);
    CloudFileStoreEvent userAuthenticated;
    CloudFileStoreEventSource::get()->fireUserAuthenticated(userAuthenticated);
}

bool BaseAuth::logOut() {
    if (!isGlobalInstanceAuthenticated())
        return true;
    HString token, userId;
    getAccessToken(token);
    PulsaroEvent signingOut(PulsaroEvent::signingOut);
    PulsaroEventSource::get()->firePulsaroNotificationEvent(signingOut);
    {
        std::lock_guard lock(data_->mutex);
        // Handlers of the event may have taken long. If another session has begun meanwhile, it stays.
        if (data_->token != token)
            return true;
        data_->token.clear();
        userId = std::exchange(data_->userId, {});
    }
    Accounts::get()->revoke(token);
    Accounts::get()->keepToken({});
    LocalService::get()->signOut();
    data_->canShowPage = true;

    PulsaroEvent signedOut(PulsaroEvent::signedOut);
    PulsaroEventSource::get()->firePulsaroNotificationEvent(signedOut);
    AuthenticationEvent left(ToIString(userId));
    PulsaroEventSource::get()->fireLoggedOut(left);
    LoggedInEvent loggedIn(false);
    NimboEventSource::get()->fireLoggedInEvent(loggedIn);
    CloudFileStoreEvent signOut;
    CloudFileStoreEventSource::get()->fireSignOut(signOut);
    return true;
}

bool BaseAuth::getUserId(IString& id) const {
    return read(data_->user(), id, &Store::User::id);
}

bool BaseAuth::getUserName(IString& name) const {
    return read(data_->user(), name, &Store::User::name);
}

bool BaseAuth::getFirstName(IString& name) const {
    return read(data_->user(), name, &Store::User::firstName);
}

bool BaseAuth::getEmail(IString& address) const {
    return read(data_->user(), address, &Store::User::email);
}

bool BaseAuth::getAccessToken(HString& token) const {
    std::lock_guard lock(data_->mutex);
    token = data_->token;
    return !token.empty();
}

bool BaseAuth::signUrl(const IString& address, IString& signedAddress) const {
    signedAddress = isGlobalInstanceAuthenticated()
                        ? ToIString(ServiceServer::get()->signedAddress(ToHString(address)))
                        : IString();
    return !signedAddress.empty();
}

bool BaseAuth::openOnWeb(const IString& address) const {
    IString signedAddress;
    return !address.empty() &&
           OS::platformShellOpen(signUrl(address, signedAddress) ? signedAddress : address);
}

}  // namespace Ks
