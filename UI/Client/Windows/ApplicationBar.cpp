/*
 * Draws the row of document tabs and turns clicks and keys on it into calls of each tab's handler.
 * The strip only emits signals: a press on a tab doesn't select it, but reaches the handler
 * through the bar, and the tab is marked when `currentIndex` is called afterwards. The strip keeps
 * its own list of tab data beside Qt's tabs, with the same indexes, so each insertion, move and
 * removal must change both. The list is changed first, because Qt asks for tab sizes while it
 * changes its own.
 */
#include "UI/Client/Windows/ApplicationBar.h"

#include "Platform/Base/Resource.h"
#include "Platform/Data/Documents/DistinctNames.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/ClientText.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Toolbars/Menus.h"
#include "UI/Client/Toolbars/ToolbarWidget.h"
#include "UI/Client/Windows/ApplicationBarWidget.h"
#include "UI/Client/Windows/Workspace.h"

#include <QtGui/QHelpEvent>
#include <QtGui/QPainter>
#include <QtGui/QPainterPath>
#include <QtGui/QPointingDevice>
#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QMenu>

namespace Ku {

TabStrip::TabStrip(QWidget* parent) : QTabBar(parent) {
    setObjectName("documentTabs");
    setExpanding(false);
    setDrawBase(false);
    setElideMode(Qt::ElideMiddle);
    setUsesScrollButtons(true);
    setMouseTracking(true);
    setAccessibleName(clientText("OpenDesigns", "Open designs"));
}

// Sets the selection that is drawn. With -1, Qt's own current tab stays as it was and remains the
// starting point for the keyboard. This overload hides `QWidget::show()` for callers of a
// `TabStrip`.
void TabStrip::show(int index) {
    current = index;
    if (index >= 0)
        setCurrentIndex(index);
    update();
}

void TabStrip::refresh(int index) {
    // Sets the text even if it is the same, since Qt computes the sizes of the tabs only then.
    setTabText(index, tabText(index));
    update();
}

// Collects the documents whose tabs have the same text, in tab order, and remembers the place of
// this tab's document among them. With tabs A, B, A and index 2, `alike` holds the documents of
// tabs 0 and 2, `own` is 1, and the second distinct name is shown.
QString TabStrip::shownText(int index) const {
    std::vector<const Ks::Document*> alike;
    std::size_t own = 0;
    for (int i = 0; i < count(); ++i) {
        const Ks::Document* const document = tabs[std::size_t(i)].handler->document();
        if (!document || tabText(i) != tabText(index))
            continue;
        if (i == index)
            own = alike.size();
        alike.push_back(document);
    }
    return alike.size() < 2 ? tabText(index) : Ks::toQString(Ks::distinctNames(alike)[own]);
}

// Must agree with the positions in `paintEvent`. A closable tab with an icon, two pictures and a
// text of 100 pixels gets 12 + 24 + 108 + 44 + 28 = 216, and drawing then leaves 104 pixels for
// the text. A text of 300 pixels counts as 188 for the preferred size and as 104 for the minimum.
QSize TabStrip::sizeFor(int index, int longestText) const {
    const Tab& tab = tabs[std::size_t(index)];
    const int icon = tab.icon ? 24 : 0;
    const int width = fontMetrics().horizontalAdvance(shownText(index));
    const int text = width ? std::min(longestText, width) + 8 : 0;
    const int persons = int(std::min<std::size_t>(3, tab.persons.size())) * 22;
    return {12 + icon + text + persons + (tab.closable ? 28 : 8), 36};
}

// The square starts 27 pixels before the tab's last one and is 20 wide, so 8 pixels remain to its
// right. The empty rectangle of other tabs contains no point, so hit tests on it fail.
QRect TabStrip::closeRect(int index) const {
    const QRect tab = tabRect(index);
    return tabs[std::size_t(index)].closable ? QRect(tab.right() - 27, tab.center().y() - 9, 20, 20)
                                             : QRect();
}

/// Restores the scroll position. Qt has just scrolled to the first tab and would then go to the current one,
/// so a clicked tab would move away. Sends an event of a touchpad, since other wheel events don't scroll by
/// pixels.
void TabStrip::tabLayoutChange() {
    setFocusPolicy(count() > 0 ? Qt::TabFocus : Qt::NoFocus);
    // Compares the present scroll position with the one last drawn. If 120 pixels were scrolled
    // then and Qt is now at 0, `delta` is -120, and the wheel event scrolls forward by 120 again.
    const int delta = -tabRect(0).left() - scrolled_;
    if (delta == 0)
        return;
    static const QPointingDevice touchpad({}, 0, QInputDevice::DeviceType::TouchPad,
                                          QPointingDevice::PointerType::Finger,
                                          QInputDevice::Capability::PixelScroll, 1, 0);
    QWheelEvent back({}, {}, {delta, 0}, {delta, 0}, Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase, false,
                     Qt::MouseEventNotSynthesized, &touchpad);
    wheelEvent(&back);
}

void TabStrip::paintEvent(QPaintEvent*) {
    scrolled_ = -tabRect(0).left();
    const Theme& theme = *Theme::get();
    QPainter painter(this);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    for (int i = 0; i < count(); ++i) {
        const Tab& tab = tabs[std::size_t(i)];
        const QRect rect = tabRect(i);
        const bool selected = i == current;
        if (selected || i == hovered_) {
            QPainterPath shape;
            shape.addRoundedRect(QRectF(rect).adjusted(1, 4, -1, 8), 6, 6);
            painter.setClipRect(rect);
            painter.fillPath(shape, theme.color(selected ? "surface" : "hover"));
            if (selected)
                painter.fillRect(QRectF(rect.left() + 8, rect.bottom() - 1, rect.width() - 16, 2),
                                 theme.color("accent"));
        } else if (i + 1 < count() && i + 1 != current && i + 1 != hovered_) {
            // A separator stands only between two plain tabs, not beside a selected or hovered
            // one.
            painter.fillRect(QRect(rect.right(), rect.top() + 12, 1, 14), theme.color("line"));
        }
        int x = rect.left() + 12;
        if (tab.icon) {
            Icons::of(tab.icon).paint(&painter, QRect(x, rect.center().y() - 7, 16, 16));
            x += 24;
        }
        int right = tab.closable ? closeRect(i).left() - 4 : rect.right() - 8;
        // Goes from right to left, so the first picture is the rightmost. What remains between `x`
        // and `right` is for the text.
        for (std::size_t p = 0; p < std::min<std::size_t>(3, tab.persons.size()); ++p) {
            right -= 22;
            painter.drawImage(QRect(right + 2, rect.center().y() - 9, 20, 20), tab.persons[p]);
        }
        painter.setPen(theme.color(selected ? "text" : "quiet"));
        painter.drawText(QRect(x, rect.top() + 2, right - x, rect.height() - 2),
                         Qt::AlignVCenter | Qt::AlignLeft,
                         fontMetrics().elidedText(shownText(i), Qt::ElideMiddle, right - x));
        if (tab.closable) {
            const QRect close = closeRect(i);
            const bool over = i == hovered_ && close.contains(mapFromGlobal(QCursor::pos()));
            if (over) {
                painter.setPen(Qt::NoPen);
                painter.setBrush(theme.color("pressed"));
                painter.drawRoundedRect(close, 4, 4);
            }
            // The dot of unsaved changes takes the place of the cross until the mouse is over it,
            // also in the selected tab.
            if (tab.dirty && !over) {
                painter.setPen(Qt::NoPen);
                painter.setBrush(theme.color("accent"));
                painter.drawEllipse(QRectF(close.center().x() - 2.5, close.center().y() - 2.5, 7, 7));
            } else if (selected || i == hovered_) {
                Icons::named("close").paint(&painter, close.adjusted(2, 2, -2, -2));
            }
        }
        // The frame follows Qt's current tab rather than `current`, because the arrow keys start
        // from there.
        if (hasFocus() && i == currentIndex()) {
            painter.setPen(QPen(theme.color("accent"), 1));
            painter.setBrush(Qt::NoBrush);
            painter.drawRoundedRect(QRectF(rect).adjusted(3.5, 6.5, -3.5, -3.5), 4, 4);
        }
        painter.setClipping(false);
    }
}

// Doesn't call the base class, which would select the tab before its handler has run. A left press
// activates at once, while closing only begins here and needs the release.
void TabStrip::mousePressEvent(QMouseEvent* event) {
    const int index = tabAt(event->pos());
    closing_ = -1;
    if (index < 0)
        return;
    Q_EMIT toolTipAsked(index, false);
    if (event->button() == Qt::MiddleButton || closeRect(index).contains(event->pos()))
        closing_ = index;
    else if (event->button() == Qt::LeftButton)
        Q_EMIT tabChosen(index);
}

void TabStrip::mouseReleaseEvent(QMouseEvent* event) {
    // Cleared before the signal, so one press closes one tab at most. Releasing over another tab,
    // or over one that can't be closed, does nothing.
    const int index = std::exchange(closing_, -1);
    if (index >= 0 && index == tabAt(event->pos()) && tabs[std::size_t(index)].closable)
        Q_EMIT closeAsked(index);
}

void TabStrip::mouseMoveEvent(QMouseEvent* event) {
    const int index = tabAt(event->pos());
    // Asks to hide the tip of the tab that the mouse has left. The index is reset first, so the
    // request is made once per tip.
    if (tipped_ >= 0 && index != tipped_)
        Q_EMIT toolTipAsked(std::exchange(tipped_, -1), false);
    hovered_ = index;
    update();
}

void TabStrip::leaveEvent(QEvent*) {
    if (tipped_ >= 0)
        Q_EMIT toolTipAsked(std::exchange(tipped_, -1), false);
    hovered_ = -1;
    update();
}

// Arrow keys don't wrap round: with three tabs and the last one current, Right gives index 3,
// which fails the check, and the event is ignored so that the parent gets it.
void TabStrip::keyPressEvent(QKeyEvent* event) {
    const int step = event->key() == Qt::Key_Left ? -1 : event->key() == Qt::Key_Right ? 1 : 0;
    const int index = currentIndex() + step;
    if (step && index >= 0 && index < count())
        Q_EMIT tabChosen(index);
    else if (event->key() == Qt::Key_Space || event->key() == Qt::Key_Return)
        Q_EMIT tabChosen(currentIndex());
    else if (event->key() == Qt::Key_Delete && currentIndex() >= 0 &&
             tabs[std::size_t(currentIndex())].closable)
        Q_EMIT closeAsked(currentIndex());
    else
        event->ignore();
}

/// Activates the tab first, since the commands of the menu apply to the active design.
void TabStrip::contextMenuEvent(QContextMenuEvent* event) {
    const int index = event->reason() == QContextMenuEvent::Mouse ? tabAt(event->pos()) : current;
    if (index < 0 || !tabs[std::size_t(index)].handler->isDocument())
        return;
    // The connected slot runs before this returns, so afterwards `current` tells whether the
    // design was really activated. If it wasn't, no menu opens, because its commands would apply
    // to another design.
    Q_EMIT tabChosen(index);
    QMenu menu;  // not a child of the bar, which the chosen command may destroy
    Menus::fill(&menu, ToolbarManager::get()->add("DocumentTabMenu")->items());
    if (current == index && !menu.isEmpty())
        menu.exec(event->globalPos());
}

bool TabStrip::event(QEvent* event) {
    // Delete closes the tab here. It must not also delete the selected objects of the design.
    if (event->type() == QEvent::ShortcutOverride && static_cast<QKeyEvent*>(event)->key() == Qt::Key_Delete)
        event->accept();
    if (event->type() != QEvent::ToolTip)
        return QTabBar::event(event);
    tipped_ = tabAt(static_cast<QHelpEvent*>(event)->pos());
    if (tipped_ >= 0)
        Q_EMIT toolTipAsked(tipped_, true);
    return true;
}

ApplicationBarWidget::ApplicationBarWidget(QWidget* parent) : QWidget(parent), strip(new TabStrip(this)) {
    setObjectName("applicationBar");
    setFixedHeight(40);
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(4, 0, 4, 0);
    row->setSpacing(4);
    row->addWidget(new ToolbarWidget(ToolbarManager::get()->add("QAT"), ToolbarWidget::smallIcons, this));
    // The tabs shrink before the buttons do, but stay readable.
    strip->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    strip->setMinimumWidth(180);
    row->addWidget(strip, 1, Qt::AlignBottom);
    auto* const right =
        new ToolbarWidget(ToolbarManager::get()->add("QATRight"), ToolbarWidget::smallIcons, this);
    right->givesWayAt(Qt::LeftEdge);
    row->addWidget(right);
}

int ApplicationBar::TabEventHandlerBase::workspaceWndIndex() const {
    return SessionMgr::activeSessionMgrIndex();
}

// An index without a workspace, such as -1, leads to the active window, so a caller with an
// outdated index gets that window's bar and not null.
ApplicationBar* ApplicationBar::get(int window) {
    if (const Workspace* workspace = WorkspaceMgr::get()->findByIndex(window))
        return workspace->window()->applicationBar();
    WorkspaceWindow* const only = WorkspaceWindow::activeWorkspaceWindow();
    return only ? only->applicationBar() : nullptr;
}

ApplicationBar::ApplicationBar(QWidget* parent)
    : area_(std::make_unique<Area>(Ks::UniqueString::find("ApplicationBar", true), "ApplicationBar")),
      widget_(new ApplicationBarWidget(parent)) {
    area_->widget(widget_);
    TabStrip* const strip = widget_->strip;
    QObject::connect(strip, &TabStrip::tabChosen, strip, [this](int index) { requestTabActivate(index); });
    QObject::connect(strip, &TabStrip::closeAsked, strip, [this](int index) { requestTabClose(index); });
    QObject::connect(strip, &TabStrip::toolTipAsked, strip, [strip](int index, bool show) {
        // The index may be out of date, since removing a tab doesn't reset the one whose tip is
        // shown.
        if (index < 0 || index >= strip->count())
            return;
        const QRect tab = strip->tabRect(index);
        const auto handler = strip->tabs[std::size_t(index)].handler;
        handler->onToolTipRequested(QRect(strip->mapToGlobal(tab.topLeft()), tab.size()), show);
    });
}

ApplicationBar::~ApplicationBar() = default;

// Looks for an equal handler first. If there is one, only the text of its tab changes; the icon,
// the handler and whether it can be closed stay as they were. The handler is cloned, so the caller
// keeps its own. A new tab isn't marked as current.
int ApplicationBar::addTab(Ks::ImageSetResource* icon, const Ks::IString& text,
                           const TabEventHandlerBase* handler, bool closable) {
    if (const int existing = indexOf(handler); existing >= 0) {
        tabText(existing, text);
        return existing;
    }
    TabStrip* const strip = widget_->strip;
    // Added before the tab, since Qt asks for the tab's size immediately.
    strip->tabs.push_back(
        {std::shared_ptr<TabEventHandlerBase>(handler->clone()), icon, closable, false, {}});
    return strip->addTab(Ks::toQString(text));
}

void ApplicationBar::removeTab(int index) {
    TabStrip* const strip = widget_->strip;
    if (index < 0 || index >= strip->count())
        return;
    // A copy, since this may be called by the handler itself.
    const auto handler = strip->tabs[std::size_t(index)].handler;
    const int current = strip->current;
    strip->tabs.erase(strip->tabs.begin() + index);
    strip->removeTab(index);
    // Keeps the same tab selected although its index may change: with tab 3 current, removing tab
    // 1 selects 2, and removing tab 3 itself selects none.
    strip->show(index == current ? -1 : index < current ? current - 1 : current);
}

// `to` must be the index of an existing tab. Moving tab 4 to 1 shifts tabs 1 to 3 one place right,
// so a current tab 2 becomes 3, a current tab 0 stays, and a current tab 4 becomes 1.
void ApplicationBar::moveLastTab(int to) {
    TabStrip* const strip = widget_->strip;
    const int last = tabs() - 1, current = strip->current;
    // Moved before the tab, since Qt asks for the sizes of the tabs immediately.
    std::rotate(strip->tabs.begin() + to, strip->tabs.end() - 1, strip->tabs.end());
    strip->moveTab(last, to);
    strip->show(current == last ? to : current < to ? current : current + 1);
}

int ApplicationBar::count(bool all) const {
    const auto& tabs = widget_->strip->tabs;
    return int(std::count_if(tabs.begin(), tabs.end(),
                             [all](const TabStrip::Tab& tab) { return all || tab.handler->isDocument(); }));
}

int ApplicationBar::tabs() const {
    return widget_->strip->count();
}

int ApplicationBar::currentIndex() const {
    return widget_->strip->current;
}

void ApplicationBar::currentIndex(int index) {
    widget_->strip->show(index < tabs() ? index : -1);
}

ApplicationBar::TabEventHandlerBase* ApplicationBar::eventHandlerAt(int index) const {
    return index >= 0 && index < tabs() ? widget_->strip->tabs[std::size_t(index)].handler.get() : nullptr;
}

int ApplicationBar::indexOf(const DocumentSession* session) const {
    for (int i = 0; i < tabs(); ++i) {
        if (eventHandlerAt(i)->hasDocument(session))
            return i;
    }
    return -1;
}

int ApplicationBar::indexOf(const TabEventHandlerBase* handler) const {
    for (int i = 0; i < tabs(); ++i) {
        if (eventHandlerAt(i)->isEqual(handler))
            return i;
    }
    return -1;
}

Ks::IString ApplicationBar::tabText(int index) const {
    return widget_->strip->tabText(index < 0 ? currentIndex() : index).toStdWString();
}

void ApplicationBar::tabText(int index, const Ks::IString& text) {
    widget_->strip->setTabText(index, Ks::toQString(text));
}

void ApplicationBar::tabIcon(int index, Ks::ImageSetResource* icon) {
    if (!eventHandlerAt(index))
        return;
    widget_->strip->tabs[std::size_t(index)].icon = icon;
    // An icon adds 24 pixels to the width, so the sizes must be computed again.
    widget_->strip->refresh(index);
}

void ApplicationBar::tabDirty(int index, bool dirty) {
    if (!eventHandlerAt(index))
        return;
    widget_->strip->tabs[std::size_t(index)].dirty = dirty;
    // Redrawing is enough, since the dot uses the place of the cross and no size changes.
    widget_->strip->update();
}

void ApplicationBar::setAvatarImages(int index, const std::vector<Ks::IString>& paths) {
    if (!eventHandlerAt(index))
        return;
    std::vector<QImage> persons;
    for (const Ks::IString& path : paths)
        persons.emplace_back(Ks::toQString(path));
    // Only after a change, since a refresh computes the sizes of all tabs.
    if (auto& shown = widget_->strip->tabs[std::size_t(index)].persons; shown != persons) {
        shown = std::move(persons);
        widget_->strip->refresh(index);
    }
}

// Doesn't mark the tab itself; that is left to what the handler sets off.
void ApplicationBar::requestTabActivate(int index) {
    if (!eventHandlerAt(index))
        return;
    // A copy, since the call may close the tab.
    const auto handler = widget_->strip->tabs[std::size_t(index)].handler;
    handler->onActivate();
}

void ApplicationBar::requestTabClose(int index) {
    if (!eventHandlerAt(index))
        return;
    const auto handler = widget_->strip->tabs[std::size_t(index)].handler;
    // Searched again, because the handler may have added or removed tabs. If the tab is already
    // gone, the index is -1 and `removeTab` ignores it.
    if (handler->onCloseRequested())
        removeTab(indexOf(handler.get()));
}

// Prefers the tab of the current document session and otherwise takes the first tab with a design.
// Without such tabs nothing happens.
void ApplicationBar::switchToCanvasTab() {
    const SessionMgr* sessions = SessionMgr::get();
    const int index = indexOf(sessions->currentDocumentSession());
    if (index >= 0)
        return requestTabActivate(index);
    for (int i = 0; i < tabs(); ++i) {
        if (eventHandlerAt(i)->isDocument())
            return requestTabActivate(i);
    }
}

void ApplicationBar::setStyle(int style) {
    style_ = style;
}

}  // namespace Ku
