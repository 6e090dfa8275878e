#pragma once

#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Web/IJavaScriptHandler.h"

#include <QtWidgets/QDialog>

namespace Ku {

class SingleTabBrowser;

// ---- the ways to sign in. Each prepares Ks::BaseAuth, which then signs in.

/// The user enters a name and a password on a page. Later starts continue the session.
class StandardAuth {
public:
    static void initializeGlobalInstance(const Ks::NimboConfiguration& configuration);
};

/// The program was started with a token in the option "bearer".
class BearerAuth {
public:
    static void initializeGlobalInstance(const Ks::NimboConfiguration& configuration);
};

/// Signs in the user of this machine, see `LocalService::localUserId`, without a question. For automated runs
/// and tests.
class MockAuth {
public:
    static void initializeGlobalInstance(const Ks::NimboConfiguration& configuration);
};

/// The window with the sign-in page, where the first user of this machine creates an account.
class SignInDialog : public QDialog, private IJavaScriptHandler {
    Q_OBJECT
public:
    explicit SignInDialog(QWidget* parent = nullptr);
    ~SignInDialog() override;

    /// Shows the dialog. Returns the token of the new session, or an empty text if the user closes it.
    Ks::HString ask();
    const Ks::HString& token() const { return token_; }
    SingleTabBrowser* browser() const { return browser_.get(); }

private:
    Ks::JSONNode reply(const Ks::Status& status);

    std::unique_ptr<SingleTabBrowser> browser_;
    Ks::HString token_;
};

}  // namespace Ku
