#pragma once

#include "UI/Commands/CDE/CDEWebController.h"

namespace Ku {

/// Shows a page in its own window over the centre of the main window. The browser exists only while the
/// window is open. If the page can't be loaded, the window closes, since the user might have no other way to
/// close it.
class PageWindowController : public CDEWebController {
public:
    using CDEWebController::CDEWebController;

protected:
    /// Sets the size of a new viewer, limited to the size of the screen, and creates its dialog.
    QTCDEWebViewer* build(QTCDEWebViewer* viewer, QSize size);
    /// Shows the page's window, which must exist already, for example after `showDialog(false)`. Returns when
    /// this or the main window is closed.
    void showModal();
    /// Called after the window was closed in any way.
    virtual void onClosed() {}
    void loadFinished(bool succeeded) override;

    /// Returns {name: {"pan", "orbit", "zoom"}, …}: which mouse buttons and keys each mouse preset uses.
    static Ks::JSONNode describeMousePresets();

private:
    /// The context of the connections to the viewer, which may live longer than this controller.
    QObject connections_;
};

}  // namespace Ku
