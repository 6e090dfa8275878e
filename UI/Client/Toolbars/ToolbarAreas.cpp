#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Toolbars/CommandWatch.h"
#include "UI/Client/Toolbars/ToolbarWidget.h"

#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QScrollArea>
#include <QtWidgets/QScrollBar>

namespace Ku {

namespace {

/// The toolbar for the workspace of the active design.
class CommandToolbarArea : public QScrollArea {
public:
    explicit CommandToolbarArea(QWidget* parent) : QScrollArea(parent) {
        setFocusPolicy(Qt::ClickFocus);
        setObjectName("commandToolbarArea");
        setFrameShape(QFrame::NoFrame);
        setWidgetResizable(true);
        setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        setFixedHeight(66);
        toolbar_ = new ToolbarWidget(nullptr, ToolbarWidget::largeIcons, this);
        setWidget(toolbar_);
        connect(CommandWatch::get(), &CommandWatch::changed, this, &CommandToolbarArea::follow);
        follow();
    }

private:
    /// A click on the toolbar ends the input in a field and moves the focus to the design.
    void focusInEvent(QFocusEvent*) override {
        if (GraphicsCanvas* const canvas = SceneUtilities::getActiveGraphicsCanvas())
            canvas->setFocus();
    }

    /// While no design is active, the former toolbar stays, so that the canvas below keeps its size.
    void follow() {
        Toolbar* const toolbar = ToolbarManager::get()->commandToolbar();
        if (toolbar)
            toolbar_->toolbar(toolbar);
        setVisible(toolbar_->toolbar());
    }
    ToolbarWidget* toolbar_;
};

/// Makes a toolbar that is centred in its area.
QWidget* makeToolbar(Area* area, QWidget* parent) {
    auto* strip = new QWidget(parent);
    strip->setObjectName("toolbarStrip");
    auto* row = new QHBoxLayout(strip);
    row->setContentsMargins(0, 2, 0, 2);
    Toolbar* const toolbar = ToolbarManager::get()->add(Ks::ToHString(area->parameter(L"Id")));
    row->addStretch(1);
    row->addWidget(new ToolbarWidget(toolbar, ToolbarWidget::smallIcons, strip));
    row->addStretch(1);
    return strip;
}

const AreaContents toolbarContents{"Toolbar", makeToolbar};
const AreaContents commandToolbarContents{
    "CommandToolbar", [](Area*, QWidget* parent) { return new CommandToolbarArea(parent); }};

}  // namespace

}  // namespace Ku
