#include "UI/Commands/Collaboration/Presence/DocumentModeToolbar.h"

#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Toolbars/CommandWatch.h"

#include <QtCore/QEvent>
#include <QtCore/QTimer>

namespace Ku {

namespace {

using Definition = DocumentModeToolbar::ToolbarDefinition;

/// Sorted by rising priority, and with equal priority in the order of pushing. The last one is shown.
std::vector<Definition*> definitionsByPriority;

/// Each layout has a widget of this class. This is the one in the visible layout; null if there is none.
DocumentModeToolbar* shownHost = nullptr;

Toolbar* topToolbar() {
    const Definition* const top = DocumentModeToolbar::topDefinition();
    return top ? top->toolbar() : nullptr;
}

const AreaContents DocumentModeToolbarFactory{
    "DocumentModeToolbar", [](Area* area, QWidget* parent) { return new DocumentModeToolbar(area, parent); }};

}  // namespace

Definition::~ToolbarDefinition() {
    std::erase(definitionsByPriority, this);
}

Toolbar* Definition::toolbar() const {
    return ToolbarManager::get()->toolbarById(toolbarId_->name());
}

void Definition::updateToolbarAppearanceAndContent() {
    if (!toolbar())
        return;
    onUpdateToolbarAppearanceAndContent();
    if (this == topDefinition())
        showTopToolbar();
}

void Definition::adjustToolbarWidthForPositioning(int x, int toolbarWidth, int right) const {
    ToolbarItem* const item = toolbar()->item(elidedItemIndex());
    const int shownWidth = item ? item->bounds().width() : 0;
    if (shownWidth == 0)
        return;
    const int overflow = x + toolbarWidth - (right - reservedWidth());
    if (overflow <= 0 && !item->IsTextClipped())
        return item->width(-1);
    // In a narrow canvas the item may become smaller than its minimum, so that the banner doesn't cover the
    // title of the panel beside it.
    const int fitting = std::max(shownWidth + right - x - toolbarWidth, 1);
    const int width = std::max(shownWidth - overflow, std::min(minimumItemWidth(), fitting));
    item->width(width >= item->textWidth() ? -1 : width);
}

Definition* DocumentModeToolbar::topDefinition() {
    return definitionsByPriority.empty() ? nullptr : definitionsByPriority.back();
}

void DocumentModeToolbar::pushToolbarDefinition(ToolbarDefinition& definition) {
    auto& all = definitionsByPriority;
    if (std::ranges::find(all, &definition) == all.end()) {
        const auto place = std::ranges::upper_bound(all, definition.priority(), {}, &Definition::priority);
        if (place == all.end())
            hideTopToolbar();
        all.insert(place, &definition);
    }
    if (&definition == topDefinition())
        refreshTopDefinition();
}

void DocumentModeToolbar::removeToolbarDefinition(ToolbarDefinition& definition) {
    const bool wasTop = &definition == topDefinition();
    if (wasTop)
        hideTopToolbar();
    std::erase(definitionsByPriority, &definition);
    if (wasTop)
        refreshTopDefinition();
}

void DocumentModeToolbar::refreshTopDefinition() {
    if (topDefinition() && shownHost)
        topDefinition()->updateToolbarAppearanceAndContent();
}

void DocumentModeToolbar::showTopToolbar() {
    if (!shownHost || !topToolbar())
        return;
    const QPoint position = shownHost->computeToolbarPosition(*topDefinition());
    ToolbarManager::get()->showToolbar(topToolbar(), position.x(), position.y(),
                                       shownHost->area_->workspaceIndex());
    // Reserves a strip above the canvases, so that the banner covers none of them.
    shownHost->setFixedHeight(topToolbar()->size().height() + 2 * Theme::get()->size("gap"));
    // The toolbar's width is known only after it is shown. This makes `follow` run, which moves the toolbar
    // to its final position.
    CommandWatch::get()->touch();
}

void DocumentModeToolbar::hideTopToolbar() {
    ToolbarManager::get()->hideToolbar(topToolbar());
    if (shownHost)
        shownHost->setFixedHeight(0);
}

DocumentModeToolbar::DocumentModeToolbar(Area* area, QWidget* parent) : QWidget(parent), area_(area) {
    setFixedHeight(0);
    SplitViewEventSource::get()->subscribe(this);
    SessionEventSource::get()->subscribe(this);
    // Delayed until the toolbar's widget has its new size.
    connect(CommandWatch::get(), &CommandWatch::changed, this,
            [this] { QTimer::singleShot(0, this, &DocumentModeToolbar::follow); });
}

DocumentModeToolbar::~DocumentModeToolbar() {
    if (shownHost == this) {
        hideTopToolbar();
        shownHost = nullptr;
    }
}

bool DocumentModeToolbar::event(QEvent* event) {
    if (event->type() == QEvent::Show) {
        shownHost = this;
        refreshTopDefinition();
    } else if (event->type() == QEvent::Hide && shownHost == this) {
        hideTopToolbar();
        shownHost = nullptr;
    } else if (event->type() == QEvent::Resize) {
        CommandWatch::get()->touch();
    }
    return QWidget::event(event);
}

void DocumentModeToolbar::follow() {
    Toolbar* const toolbar = topToolbar();
    if (shownHost != this || !toolbar || !ToolbarManager::get()->visible(toolbar->id()))
        return;
    const QPoint position = computeToolbarPosition(*topDefinition());
    ToolbarManager::get()->moveToolbar(toolbar, position.x(), position.y(), area_->workspaceIndex());
}

QPoint DocumentModeToolbar::computeToolbarPosition(const ToolbarDefinition& definition) const {
    const QPoint origin = mapToGlobal(QPoint());
    const int toolbarWidth = definition.toolbar()->size().width();
    // Never negative, so that the banner doesn't cover the panels at the left.
    const int middle = std::max(0, width() / 2 - toolbarWidth / 2);
    definition.adjustToolbarWidthForPositioning(origin.x() + middle, toolbarWidth, origin.x() + width());
    // If the banner can't become narrower, it moves left, so that the space at the right stays free.
    const int x = std::clamp(width() - definition.reservedWidth() - toolbarWidth, 0, middle);
    return {origin.x() + x, origin.y() + Theme::get()->size("gap") / 2};
}

}  // namespace Ku
