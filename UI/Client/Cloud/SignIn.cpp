/*
 * Sets up the one global sign-in object in one of three forms and supplies the dialog for the page
 * form. That form gets a callback, which builds a SignInDialog and blocks in ask() until the
 * window closes. The page in it fetches its state, then sends its forms through named handlers to
 * Ks::Accounts, along with token_. reply() returns the outcome to the page and closes the window
 * once token_ is filled.
 */
#include "UI/Client/Cloud/SignIn.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Product.h"
#include "Platform/Data/Service/ServiceServer.h"
#include "Platform/Data/Session/Accounts.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Support/ClientText.h"
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Client/Windows/QTMainWindow.h"
#include "UI/Client/Windows/WorkspaceWindow.h"

#include <QtWidgets/QVBoxLayout>

namespace Ku {

void StandardAuth::initializeGlobalInstance(const Ks::NimboConfiguration& configuration) {
    Ks::BaseAuth::globalInstance()->setUp(Ks::BaseAuth::Form::page, configuration, [] {
        // Looked up when the callback runs, not at set-up. Without an active window, the dialog
        // has no parent.
        auto* window = WorkspaceWindow::activeWorkspaceWindow();
        return SignInDialog(window ? window->mainWindow1() : nullptr).ask();
    });
}

void BearerAuth::initializeGlobalInstance(const Ks::NimboConfiguration& configuration) {
    const Ks::HString token = Ks::ToHString(Ks::ApplicationOptions::tryGet(L"bearer"));
    // Comes before setUp, so that the log knows what to hide before the token is put to use.
    Ks::AppLogMgr::get()->hide(token);
    Ks::BaseAuth::globalInstance()->setUp(Ks::BaseAuth::Form::token, configuration, {}, token);
}

void MockAuth::initializeGlobalInstance(const Ks::NimboConfiguration& configuration) {
    Ks::BaseAuth::globalInstance()->setUp(Ks::BaseAuth::Form::mock, configuration);
}

namespace {

const Ks::UniqueString* signInPage() {
    return Ks::UniqueString::find("SignInPage");
}

Ks::JSONNode pageState() {
    const Ks::JSONNode json;
    json["product"] = Ks::Services::ApplicationEditionService::get()->frontFacingProductName();
    json["hasAccount"] = Ks::Accounts::get()->any();
    json["lastUser"] = Ks::Accounts::get()->lastUser();
    const auto owner = Ks::Accounts::get()->projectOwner();
    json["owner"] = owner ? owner->name() + " (" + owner->email + ")" : "";
    json["error"] = "";
    return json;
}

/// The address of the sign-in page, with a key that is valid only for one visit.
Ks::IString pageAddress() {
    auto* server = Ks::ServiceServer::get();
    const Ks::HString page = server->pageAddress("sign-in/index.html");
    // The list gets the address without its key, while the signed one is only returned for
    // loading.
    FrameworkJavaScriptHandler::get()->addAllowListedPageUrl(Ks::ToIString(page));
    return Ks::ToIString(server->signedAddress(page));
}

}  // namespace

SignInDialog::SignInDialog(QWidget* parent) : QDialog(parent), IJavaScriptHandler(signInPage()) {
    setObjectName("SignInDialog");
    setWindowTitle(clientText("SignIn", "Sign In"));
    setFixedSize(420, 560);
    on("getState", [this] {
        // Takes the focus from the home tab, which may still have it while it is closed after signing out. A
        // page that got the focus before it was loaded takes no keys until it gets it again.
        browser_->getQWidget()->clearFocus();
        browser_->setFocus();
        return pageState();
    });
    // This handler and the next two pass token_ along to be filled. The call to Accounts ends
    // before reply() starts, so reply() can tell from token_ whether a session exists.
    on("signIn", [this](const Ks::JSONNode& form) {
        return reply(
            Ks::Accounts::get()->signIn(form["name"].asIString(), form["password"].asIString(), token_));
    });
    on("createAccount", [this](const Ks::JSONNode& form) {
        return reply(Ks::Accounts::get()->create(form["firstName"].asIString(), form["lastName"].asIString(),
                                                 form["email"].asIString(), form["password"].asIString(),
                                                 token_));
    });
    on("replacePassword", [this](const Ks::JSONNode& form) {
        return reply(Ks::Accounts::get()->replacePassword(form["password"].asIString(), token_));
    });

    WebBrowserSettings settings(signInPage());
    settings.privateCookieStorage = true;
    browser_ = std::make_unique<SingleTabBrowser>(&settings, this);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(browser_->getQWidget());
    // Loaded last, since the page can ask for its state as soon as it runs, and the handlers must
    // exist by then.
    browser_->load(pageAddress());
}

// Defined here because the header only declares SingleTabBrowser, and unique_ptr needs the
// complete type to delete it.
SignInDialog::~SignInDialog() = default;

Ks::HString SignInDialog::ask() {
    DialogScript::get()->runOverWindow(*this);
    return token_;
}

// Closing depends on token_ and not on `status`: a call that yields no token leaves the window
// open, and the page can show the error.
Ks::JSONNode SignInDialog::reply(const Ks::Status& status) {
    const Ks::JSONNode json;
    json["error"] = status.toString();
    // Delayed, so that the page gets its answer before the window is closed.
    if (!token_.empty())
        QMetaObject::invokeMethod(this, &QDialog::accept, Qt::QueuedConnection);
    return json;
}

}  // namespace Ku
