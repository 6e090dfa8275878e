#pragma once

#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Web/IJavaScriptHandler.h"

#include <QtWidgets/QDialog>

namespace Ku {

class SingleTabBrowser;

// The ways to sign in. Each prepares Ks::BaseAuth, which then does it.

/// A person types a name and a password on a page; later starts go on with the same session.
class StandardAuth {
public:
    static void initializeGlobalInstance(const Ks::NimboConfiguration& configuration);
};

/// The program was started with a token, in the option "bearer".
class BearerAuth {
public:
    static void initializeGlobalInstance(const Ks::NimboConfiguration& configuration);
};

/// The person at this machine, without a question.
class MockAuth {
public:
    static void initializeGlobalInstance(const Ks::NimboConfiguration& configuration);
};

/// The window with the sign-in page. The first person at this machine makes an account there.
class SignInDialog : public QDialog, private IJavaScriptHandler {
    Q_OBJECT
public:
    explicit SignInDialog(QWidget* parent = nullptr);
    ~SignInDialog() override;

    /// The token of the new session; empty when the dialog was closed.
    Ks::HString ask();
    const Ks::HString& token() const { return token_; }
    SingleTabBrowser* browser() const { return browser_.get(); }

private:
    Ks::JSONNode reply(const Ks::Status& status);

    std::unique_ptr<SingleTabBrowser> browser_;
    Ks::HString token_;
};

}  // namespace Ku
