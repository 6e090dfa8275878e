#include "UI/Client/Toolbars/ToolbarWidget.h"

#include "UI/Client/Toolbars/CommandWatch.h"
#include "UI/Client/Windows/QTMainWindow.h"
#include "UI/Client/Windows/Workspace.h"

#include <QtWidgets/QFrame>
#include <QtWidgets/QHBoxLayout>

namespace Ku {

namespace {

/// A frame that has the size of its items. When the size changes, `CommandWatch` emits its signal, so that
/// the frame can be placed again.
class FloatingFrame : public QFrame {
public:
    using QFrame::QFrame;

private:
    void resizeEvent(QResizeEvent*) override { CommandWatch::get()->touch(); }
};

/// The toolbars that float over a window, by their ids.
std::map<Ks::HString, QPointer<QWidget>>& floating() {
    static auto& instance = *new std::map<Ks::HString, QPointer<QWidget>>;
    return instance;
}

void show(Toolbar* toolbar, QPoint position, int window) {
    const Workspace* workspace = WorkspaceMgr::get()->findByIndex(window);
    if (!toolbar || !workspace)
        return;
    auto& frame = floating()[toolbar->id()];
    if (!frame) {
        frame = new FloatingFrame(workspace->window()->mainWindow1());
        frame->setObjectName("floatingToolbar");
        auto* row = new QHBoxLayout(frame);
        row->setContentsMargins(4, 4, 4, 4);
        row->setSizeConstraint(QLayout::SetFixedSize);
        row->addWidget(new ToolbarWidget(toolbar, ToolbarWidget::smallIcons, frame));
    }
    if (QWidget* const main = workspace->window()->mainWindow1(); frame->parentWidget() != main)
        frame->setParent(main);
    frame->adjustSize();
    frame->move(frame->parentWidget()->mapFromGlobal(position));
    // Only raised when it appears. Later it may have to stay below the `Shade` that darkens the window during
    // a modal dialog.
    if (!frame->isVisible())
        frame->raise();
    frame->show();
}

void hide(const Ks::HString& id) {
    if (const auto found = floating().find(id); found != floating().end() && found->second)
        found->second->hide();
}

}  // namespace

bool ToolbarManager::visible(const Ks::HString& id) const {
    const auto found = floating().find(id);
    return found != floating().end() && found->second && found->second->isVisible();
}

void ToolbarManager::showToolbar(Toolbar* toolbar, int x, int y, int window) {
    show(toolbar, {x, y}, window);
}

void ToolbarManager::hideToolbar(Toolbar* toolbar) {
    if (toolbar)
        hide(toolbar->id());
}

void ToolbarManager::moveToolbar(Toolbar* toolbar, int x, int y, int window) {
    if (toolbar && visible(toolbar->id()))
        show(toolbar, {x, y}, window);
}

}  // namespace Ku
