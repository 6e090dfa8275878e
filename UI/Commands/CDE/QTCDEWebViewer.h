#pragma once

#include "Platform/Base/Text.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

class QLabel;

namespace Ku {

class CDEWebController;
class SingleTabBrowser;

/// `dialog` has a header and is centred over the main window. `dropDown` has a fixed place in the main
/// window, and closes when the user clicks elsewhere.
enum class QTCDEWebViewerStyle { dialog = 0, dropDown = 1 };

/// The window of a page that isn't in a panel. Set its properties, then call `createDialog`.
class QTCDEWebViewer : public QTFrameWindow {
    Q_OBJECT
public:
    /// Makes a window above the active main window.
    static QTCDEWebViewer* createViewer(CDEWebController* controller, const Ks::IString& title);
    QTCDEWebViewer(CDEWebController* controller, const Ks::IString& title, QWidget* parent,
                   bool transparent = false);
    ~QTCDEWebViewer() override;

    // These have to be called before `createDialog`.
    void viewerStyle(QTCDEWebViewerStyle style) { style_ = style; }
    void setCDEDialogSize(int width, int height) { size_ = {width, height}; }
    void setMinCDEDialogSize(int width, int height) { minimumSize_ = {width, height}; }
    void setMargin(int left, int top, int right, int bottom) { margins_ = {left, top, right, bottom}; }
    void needSupportResize(bool value) { resizable_ = value; }
    bool needSupportResize() const { return resizable_; }
    void showScrollBar(bool value) { hasScrollBar_ = value; }
    void removeHeader() { hasHeader_ = false; }
    void removeHeaderCloseButton() { hasHeaderCloseButton_ = false; }
    void setDropShadowDisabled(bool value) { hasShadow_ = !value; }
    void createDialog();

    void setEscIsEnabled(bool value) { escapeCloses_ = value; }
    void updateTitle(const Ks::IString& title);
    /// The position of a drop-down, from the top left corner of the main window.
    void positionOffsets(const Ks::Point2& offsets) { offsets_ = offsets; }
    void updatePosAndSize();

    /// Unless `modeless` is true, returns when the viewer is closed, and dims the main window until then.
    void showViewer(bool modeless);
    /// Shows the window as a modal one. With `noLoop` it returns immediately.
    void showModal(bool noLoop);
    void closeUI();

    /// Null before `createDialog` and after `retire`.
    SingleTabBrowser* getWebBrowser() const { return browser_.get(); }

    /// Destroys the page now, and the window when none of its functions is running.
    void retire();

    /// Called for Escape and for the header's close button. `setEscIsEnabled(false)` disables both.
    void reject() override;

protected:
    void closeEvent(QCloseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    QWidget* getQWidget() override;
    /// Gets all events of the application. Closes a drop-down when the user clicks elsewhere, or when a modal
    /// dialog opens.
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QWidget* makeHeader();
    void updateStyle();

    CDEWebController* controller_;
    std::unique_ptr<SingleTabBrowser> browser_;
    QLabel* title_ = nullptr;
    QTCDEWebViewerStyle style_ = QTCDEWebViewerStyle::dialog;
    Ks::Point2 offsets_;
    QSize size_{840, 630};
    QSize minimumSize_;
    QMargins margins_;
    const bool transparent_;
    bool resizable_ = true;
    bool hasHeader_ = true;
    bool hasHeaderCloseButton_ = true;
    bool hasScrollBar_ = false;
    bool hasShadow_ = true;
    bool escapeCloses_ = true;
};

struct CDEWebViewerRetirer {
    void operator()(QTCDEWebViewer* viewer) const { viewer->retire(); }
};
using CDEWebViewerPtr = std::unique_ptr<QTCDEWebViewer, CDEWebViewerRetirer>;

}  // namespace Ku
