#pragma once

#include "UI/Commands/CDE/CDEWebController.h"

namespace Ku {

/// A page in a window of its own, over the middle of the main window. The browser lives only while the window
/// is open, and a page that can't be loaded closes it, so that nobody is locked out.
class PageWindowController : public CDEWebController {
public:
    using CDEWebController::CDEWebController;

protected:
    /// Gives a new viewer its size, as far as the screen allows, and builds it.
    QTCDEWebViewer* build(QTCDEWebViewer* viewer, QSize size);
    /// Shows the page that `showDialog` has loaded, and returns when its window is closed. The user may also
    /// close the main window behind it.
    void showModal();
    /// The window was closed, in whatever way.
    virtual void onClosed() {}
    void loadFinished(bool succeeded) override;

    /// Pan, orbit and zoom of each mouse preset, by its name.
    static Ks::JSONNode describeMousePresets();

private:
    /// Ends the connections to a viewer that outlives the controller.
    QObject connections_;
};

}  // namespace Ku
