#include "UI/Client/Cloud/SignIn.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Service/ServiceServer.h"
#include "Platform/Data/Session/Accounts.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Client/Windows/QTMainWindow.h"
#include "UI/Client/Windows/WorkspaceWindow.h"

#include <QtWidgets/QVBoxLayout>

namespace Ku {

void StandardAuth::initializeGlobalInstance(const Ks::NimboConfiguration& configuration) {
    Ks::BaseAuth::globalInstance()->setUp(Ks::BaseAuth::Form::page, configuration, [] {
        auto* window = WorkspaceWindow::activeWorkspaceWindow();
        return SignInDialog(window ? window->mainWindow1() : nullptr).ask();
    });
}

void BearerAuth::initializeGlobalInstance(const Ks::NimboConfiguration& configuration) {
    const Ks::HString token = Ks::ToHString(Ks::ApplicationOptions::tryGet(L"bearer"));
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

/// The service hands out the page; the address opens it once.
Ks::IString pageAddress() {
    auto* server = Ks::ServiceServer::get();
    const Ks::HString page = server->pageAddress("sign-in/index.html");
    FrameworkJavaScriptHandler::get()->addAllowListedPageUrl(Ks::ToIString(page));
    return Ks::ToIString(server->signedAddress(page));
}

}  // namespace

SignInDialog::SignInDialog(QWidget* parent) : QDialog(parent), IJavaScriptHandler(signInPage()) {
    setObjectName("SignInDialog");
    setWindowTitle(Ks::toQString(Ks::StringTable::getLocalizedString("KuClient", "SignIn", "Sign In")));
    setFixedSize(420, 560);
    WebBrowserSettings settings(signInPage());
    settings.privateCookieStorage = true;
    browser_ = std::make_unique<SingleTabBrowser>(&settings, this);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(browser_->getQWidget());
    browser_->load(pageAddress());
}

SignInDialog::~SignInDialog() = default;

Ks::HString SignInDialog::ask() {
    DialogScript::get()->run(*this);
    return token_;
}

bool SignInDialog::handle(const Ks::HString& message, const Ks::HString& text, Ks::HString& answer,
                          Ks::HString*&) {
    auto* accounts = Ks::Accounts::get();
    const Ks::JSONNode arguments(text);
    Ks::JSONNode reply;
    Ks::Status status;
    if (message == "getState") {
        reply["product"] = Ks::Services::ApplicationEditionService::get()->frontFacingProductName();
        reply["hasAccount"] = accounts->any();
        reply["lastUser"] = accounts->lastUser();
    } else if (message == "signIn") {
        status = accounts->signIn(arguments["name"].asIString(), arguments["password"].asIString(), token_);
    } else if (message == "createAccount") {
        status = accounts->create(arguments["firstName"].asIString(), arguments["lastName"].asIString(),
                                  arguments["email"].asIString(), arguments["password"].asIString(), token_);
    } else {
        return false;
    }
    reply["error"] = status.toString();
    answer = reply.stringify();
    // The page gets its answer before its window goes.
    if (!token_.empty())
        QMetaObject::invokeMethod(this, &QDialog::accept, Qt::QueuedConnection);
    return true;
}

}  // namespace Ku
