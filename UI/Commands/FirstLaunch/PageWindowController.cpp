#include "UI/Commands/FirstLaunch/PageWindowController.h"

#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Framework/MousePresets.h"
#include "UI/Client/Windows/Workspace.h"

#include <QtCore/QTimer>
#include <QtGui/QScreen>

namespace Ku {

QTCDEWebViewer* PageWindowController::build(QTCDEWebViewer* viewer, QSize size) {
    size = (size + QSize(2, 2)).boundedTo(viewer->screen()->availableGeometry().size());
    viewer->setCDEDialogSize(size.width(), size.height());
    viewer->needSupportResize(false);
    viewer->showScrollBar(true);
    viewer->createDialog();

    const auto closed = [this, viewer] {
        onClosed();
        // Deleted later, since the page may be waiting for the answer to the message that has closed the
        // window.
        QTimer::singleShot(0, &connections_, [this, gone = QPointer(viewer)] {
            if (gone && viewer_.get() == gone && !gone->isVisible())
                viewer_.reset();
        });
    };
    QObject::connect(viewer, &QDialog::finished, &connections_, closed, Qt::SingleShotConnection);
    // When the main window is deleted, it also deletes an open viewer.
    QObject::connect(viewer, &QObject::destroyed, &connections_, [this, viewer] {
        if (viewer_.get() == viewer)
            std::ignore = viewer_.release();
    });
    return viewer;
}

void PageWindowController::showModal() {
    if (!viewer_)
        return;
    WorkspaceMgr::get()->showOverlay(true);
    DialogScript::get()->runOverWindow(*viewer_);
    // `runOverWindow` also returns when the program is closing. The dialog is still visible then.
    if (isDialogVisible())
        hideDialog();
    WorkspaceMgr::get()->showOverlay(false);
}

void PageWindowController::loadFinished(bool succeeded) {
    CDEWebController::loadFinished(succeeded);
    if (succeeded)
        return;
    Ks::appLog(Ks::LogType::warning, cdeDef()->cdeId() + L": the page could not be loaded");
    hideDialog();
}

Ks::JSONNode PageWindowController::describeMousePresets() {
    const Ks::JSONNode presets;
    for (const MousePreset& preset : mousePresets) {
        presets[preset.name]["pan"] = preset.pan;
        presets[preset.name]["orbit"] = preset.orbit;
        presets[preset.name]["zoom"] = preset.zoom;
    }
    return presets;
}

}  // namespace Ku
