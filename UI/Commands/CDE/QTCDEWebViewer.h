#pragma once

#include "Platform/Base/Text.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

class QLabel;

namespace Ku {

class CDEWebController;
class SingleTabBrowser;

/// `dialog` stands over the middle of the main window and has a header; `dropDown` hangs at a place in the
/// main window and closes when the user clicks elsewhere.
enum class QTCDEWebViewerStyle { dialog = 0, dropDown = 1 };

/// The window of a page that does not live in a panel. Set it up, then call `createDialog`.
class QTCDEWebViewer : public QTFrameWindow {
    Q_OBJECT
public:
    /// On the main window that the user works in.
    static QTCDEWebViewer* createViewer(CDEWebController* controller, const Ks::IString& title);
    QTCDEWebViewer(CDEWebController* controller, const Ks::IString& title, QWidget* parent,
                   bool transparent = false);
    ~QTCDEWebViewer() override;

    // Before the widgets are built.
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
    /// Where a drop-down hangs, from the main window's corner. It moves with the window.
    void positionOffsets(const Ks::Point2& offsets) { offsets_ = offsets; }
    void updatePosAndSize();

    /// A modal viewer returns when it is closed. The main window is dimmed meanwhile.
    void showViewer(bool modeless);
    /// Modal as well, but with `noLoop` it returns at once.
    void showModal(bool noLoop);
    void closeUI();

    /// Null once the viewer is on its way out.
    SingleTabBrowser* getWebBrowser() const { return browser_.get(); }

    /// Ends the page now and the window as soon as nothing inside it runs.
    void retire();

    /// Escape.
    void reject() override;

protected:
    void closeEvent(QCloseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    QWidget* getQWidget() override;
    /// Sees each press of the mouse in the application.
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
