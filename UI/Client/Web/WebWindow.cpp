/*
 * Opens web pages in a window of the client itself. An address reaches the static function that
 * `everySite` is given, which reuses the one existing window or replaces it if another widget has
 * to be its parent. The window loads the address in its embedded browser, which calls back with
 * titles, finished loads and downloads. A sign-out event closes the window, and closing deletes
 * it.
 */
#include "Platform/Base/LocalSite.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Support/ClientText.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Web/PageDialog.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Client/Windows/TopLevelWidget.h"

#include <QtGui/QScreen>
#include <QtWidgets/QToolButton>
#include <QtWidgets/QVBoxLayout>

namespace Ku {

namespace {

/// Shows web pages if the computer has no browser for them. It closes when the user signs out, so that the
/// next user doesn't see them.
class WebWindow : public PageDialog, private IWebBrowserObserver, private Ks::PulsaroEventSite {
public:
    static void showPage(const QUrl& address) {
        // Turns null when the window is deleted, be it by closing or with its parent, so no dead
        // window is reused.
        static QPointer<WebWindow> window;
        // While a dialog is modal, only its own windows can be used.
        QWidget* const modal = DialogScript::get()->question();
        QWidget* const parent = modal ? modal : Utility::UI::topLevelWidget();
        // Another parent requires a new window. Deleting the old one clears the pointer, so the
        // next check creates its successor.
        if (window && window->parentWidget() != parent)
            delete window;
        if (!window)
            window = new WebWindow(parent);
        window->browser_.load(address.toString(QUrl::FullyEncoded).toStdWString());
        window->show();
        window->raise();
        window->activateWindow();
        window->browser_.setFocus();
    }

private:
    explicit WebWindow(QWidget* parent) : PageDialog(parent), back_(new QToolButton(this)) {
        setObjectName("webWindow");
        WebWindow::titleChanged({});
        setAttribute(Qt::WA_DeleteOnClose);
        // Leaves a margin on small screens: with 1024 x 600 pixels available, the window becomes
        // 900 x 540.
        resize(QSize(900, 640).boundedTo(screen()->availableSize() - QSize(40, 60)));
        back_->setIcon(Icons::named("Previous"));
        back_->setIconSize({22, 22});
        back_->setToolTip(clientText("WebBack", "Back"));
        back_->setAccessibleName(back_->toolTip());
        back_->setShortcut(QKeySequence::Back);
        // Stays disabled until a finished load shows that there is a page to go back to.
        back_->setEnabled(false);
        connect(back_, &QToolButton::clicked, this, [this] { browser_.back(); });
        auto* const column = new QVBoxLayout(this);
        column->setContentsMargins(0, 0, 0, 0);
        column->setSpacing(0);
        column->addWidget(back_);
        column->addWidget(browser_.getQWidget(), 1);
        browser_.subscribe(this);
        Ks::PulsaroEventSource::get()->subscribe(this);
    }

    void onLoggedOut(Ks::AuthenticationEvent&) override { close(); }

    void titleChanged(const Ks::IString& title) override {
        setWindowTitle(title.empty() ? clientText("WebPage", "Web Page") : Ks::toQString(title));
    }
    void loadFinished(bool) override { back_->setEnabled(browser_.canGoBack()); }
    bool getSuggestedDownloadDestination(const Ks::IString& name, Ks::IString& path) override {
        Ks::IString chosen = name;
        // After a cancel, `path` stays as it came, and the result is true all the same.
        if (FileDialog::getFilenameForSave(clientString("AllFiles", "All files") + L" (*)", chosen))
            path = chosen;
        return true;
    }

    QToolButton* const back_;
    SingleTabBrowser browser_{nullptr, this};
};

const Ks::LocalSite everySite(Ks::LocalSite::withoutBrowser, WebWindow::showPage);

}  // namespace
}  // namespace Ku
