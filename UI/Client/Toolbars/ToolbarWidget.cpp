#include "UI/Client/Toolbars/ToolbarWidget.h"

#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/Session.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/ClientText.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Support/Picture.h"
#include "UI/Client/Toolbars/CommandWatch.h"
#include "UI/Client/Toolbars/Menus.h"
#include "UI/Client/Windows/Typing.h"

#include <QtCore/QThread>
#include <QtGui/QHelpEvent>
#include <QtGui/QPainter>
#include <QtGui/QShortcut>
#include <QtGui/QTextDocument>
#include <QtWidgets/QApplication>
#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QMenu>
#include <QtWidgets/QToolTip>
#include <QtWidgets/QWidgetAction>

namespace Ku {

namespace {

std::vector<ToolbarWidget*>& shownToolbars() {
    static auto& instance = *new std::vector<ToolbarWidget*>;
    return instance;
}

/// Tells context help which command is under the pointer; an empty id means none. Returns whether that
/// command has a help page and can be used now.
bool pointAt(const QString& commandId) {
    const CommandDefinition* help =
        CommandDefinitionMgr::get()->findCommandDefinitionById(L"MoreHelpCommand");
    CommandContext context = CommandContext::activeContext(CommandContext::menu);
    context.addArgument("ToolTipCommandId", commandId.toStdWString());
    return help && help->isApplicable(&context);
}

/// A button that can show a dot for news.
class ItemButton : public QToolButton {
public:
    using QToolButton::QToolButton;
    void badge(bool value) {
        if (std::exchange(badge_, value) != value)
            update();
    }

private:
    bool event(QEvent* event) override {
        if (event->type() == QEvent::Enter || event->type() == QEvent::Leave)
            pointAt(event->type() == QEvent::Enter ? objectName() : QString());
        if (event->type() != QEvent::ToolTip || !pointAt(objectName()))
            return QToolButton::event(event);
        const QString hint = Ks::toQString(clientString("MoreHelpHint", "Press Ctrl+/ for more help."));
        QToolTip::showText(static_cast<QHelpEvent*>(event)->globalPos(),
                           toolTip() + (Qt::mightBeRichText(toolTip()) ? "<br>" : "\n") + hint, this);
        return true;
    }
    void paintEvent(QPaintEvent* event) override {
        QToolButton::paintEvent(event);
        if (!badge_)
            return;
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(QPen(Theme::get()->color("window"), 1.5));
        painter.setBrush(Theme::get()->color("accent"));
        painter.drawEllipse(QPointF(width() - 8, 8), 4, 4);
    }
    bool badge_ = false;
};

/// Makes a label with the item's picture and text, which is shortened if the item has a fixed width.
QWidget* makeLabel(const ToolbarItem& item, QWidget* parent) {
    auto* whole = new QWidget(parent);
    whole->setObjectName("toolbarLabel");
    auto* row = new QHBoxLayout(whole);
    constexpr int labelMargin = ToolbarWidget::labelMargin;
    row->setContentsMargins(0, 0, labelMargin, 0);
    if (!item.icon.empty()) {
        row->addWidget(new Picture(Icons::named(Ks::ToHString(item.icon)), 16, whole));
        row->setContentsMargins(labelMargin, 0, 0, 0);
    }
    const QString text = Ks::toQString(item.text());
    auto* label = new QLabel(text, whole);
    label->setTextFormat(Qt::PlainText);
    row->addWidget(label);
    if (item.width() >= 0) {
        label->ensurePolished();
        label->setText(label->fontMetrics().elidedText(text, Qt::ElideRight, item.width() - labelMargin));
        label->setToolTip(text);
        whole->setFixedWidth(item.width());
    }
    return whole;
}

/// Whether the command is interactive and running.
bool isRunning(const CommandDefinition& definition) {
    const auto running = CommandMgr::getActiveCommandManager(-1)->interactiveCommands();
    return std::ranges::any_of(
        running, [&](const CommandBase* command) { return command->commandDefinition() == &definition; });
}

/// The item's text. A list shows its selected entry instead.
Ks::IString textOf(const ToolbarItem& item, InputControl* control) {
    const auto* const list = dynamic_cast<ListControl*>(control);
    return list && list->selectedItem() && item.showsText() ? list->selectedItem()->name() : item.text();
}

QString toolTipOf(const ToolbarItem& item, InputControl* control) {
    QString tip = Ks::toQString(item.toolTip());
    if (const auto* list = dynamic_cast<ListControl*>(control); list && list->handler())
        if (const Ks::IString more = list->handler()->onUpdateTooltip(list->info()); !more.empty())
            tip += '\n' + Ks::toQString(more);
    const CommandDefinition* const command = item.definition();
    if (const Ks::IString why = command ? command->whyItWaits() : Ks::IString(); !why.empty())
        tip += '\n' + Ks::toQString(why);
    // The name of a person may look like markup, but is plain text.
    return Qt::mightBeRichText(tip) ? Qt::convertFromPlainText(tip) : tip;
}

/// A style sheet with the item's own colours; empty if it has none.
QString colorsOf(const ToolbarItem& item) {
    QString colors;
    if (item.backgroundColor().isValid())
        colors += "background-color: " + item.backgroundColor().name() + ";";
    if (item.textColor().isValid())
        colors += "color: " + item.textColor().name() + ";";
    // Only for the button itself. Its tooltip, which would inherit the colours, keeps those of the theme.
    return colors.isEmpty() ? colors : "QToolButton {" + colors + '}';
}

}  // namespace

ToolbarWidget::ToolbarWidget(Toolbar* toolbar, Look look, QWidget* parent)
    : QWidget(parent), toolbar_(toolbar), look_(look) {
    setObjectName(look == largeIcons ? "commandToolbar" : "toolbar");
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(4, 0, 4, 0);
    row->setSpacing(look == largeIcons ? 4 : 2);
    shownToolbars().push_back(this);
    connect(this, &QObject::destroyed, [this] { std::erase(shownToolbars(), this); });
    connect(CommandWatch::get(), &CommandWatch::changed, this, &ToolbarWidget::refresh);
    refresh();
}

void ToolbarWidget::toolbar(Toolbar* toolbar) {
    if (std::exchange(toolbar_, toolbar) == toolbar)
        return;
    shown_ = -1;
    refresh();
}

void ToolbarWidget::refresh() {
    // Commands may be added and removed with their modules, without a change of the toolbar.
    const auto isStale = [](const Entry& entry) {
        const bool known = entry.control != nullptr;
        return entry.item->type() == ToolbarItem::button && known != (entry.item->definition() != nullptr);
    };
    const QToolButton* focused = nullptr;
    // The revision is compared first: `isStale` uses the items, which may be gone after a change.
    if (!toolbar_ || shown_ != toolbar_->revision() || std::ranges::any_of(entries_, isStale)) {
        focused = qobject_cast<QToolButton*>(QApplication::focusWidget());
        if (!isAncestorOf(focused))
            focused = nullptr;
        build();
    }
    // Replaced buttons are deleted only when no dialog is open and no click is being handled, since the
    // running command may have been started with one of them.
    if (QThread::currentThread()->loopLevel() <= 1 && Menus::Click::running == 0) {
        for (QWidget* widget : std::exchange(former_, {}))
            widget->deleteLater();
    }
    for (Entry& entry : entries_)
        follow(entry);
    // Separators are only shown between visible items.
    Entry* line = nullptr;
    bool begun = false;
    for (Entry& entry : entries_) {
        if (entry.item->type() == ToolbarItem::separator) {
            entry.isWanted = false;
            line = begun ? &entry : nullptr;
        } else if (entry.isWanted) {
            begun = true;
            if (line)
                std::exchange(line, nullptr)->isWanted = true;
        }
    }
    shrinkToFit();
    // The new button gets the focus that the former one had.
    for (QToolButton* button :
         focused ? findChildren<QToolButton*>(focused->objectName()) : QList<QToolButton*>()) {
        if (button->isVisible() && button->text() == focused->text())
            button->setFocus();
    }
}

void ToolbarWidget::givesWayAt(Qt::Edge edge) {
    givesWayAt_ = edge;
    build();
    refresh();
}

QSize ToolbarWidget::minimumSizeHint() const {
    return {more_ ? more_->sizeHint().width() + 8 : 0, whole_.height()};
}

/// Hides buttons for which there is no room. They are in the menu of their group, or of the button "»".
void ToolbarWidget::shrinkToFit() {
    // Toolbars are refreshed very often and arranging them takes long, so this ends early if neither the
    // width nor a button has changed.
    Fitted now{isVisible() ? width() : -1, {}};
    for (const Entry& entry : entries_) {
        // Doesn't use the item, which may be destroyed if the toolbar is shown before it is refreshed.
        const bool counts = entry.isWanted && !entry.isGroup;
        now.sizes.emplace_back(
            entry.isWanted,
            counts ? entry.widget->sizeHint().expandedTo(entry.widget->minimumSize()) : QSize());
    }
    if (std::exchange(fitted_, now) == now)
        return;
    for (const Entry& entry : entries_)
        entry.widget->setVisible(entry.isWanted);
    const auto measure = [this] {
        for (const QWidget* group : findChildren<QWidget*>("toolbarGroup", Qt::FindDirectChildrenOnly))
            group->layout()->activate();
        layout()->invalidate();
        return layout()->sizeHint();
    };
    QSize whole = measure();
    // The button "»" isn't hidden even for a moment, since it would lose the focus.
    if (more_ && !more_->isHidden())
        whole.rwidth() -= more_->sizeHint().width() + layout()->spacing();
    if (std::exchange(whole_, whole) != whole)
        updateGeometry();
    const bool hasRoom = !isVisible() || whole.width() <= width();
    if (more_)
        more_->setVisible(!hasRoom);
    while (!hasRoom && measure().width() > width()) {
        QWidget* const last = nextToGiveWay();
        if (!last)
            return;
        last->hide();
    }
}

/// The next button to hide: the one nearest to the edge `givesWayAt_`. If the toolbar has large icons, the
/// button is taken from the widest group, and each group keeps at least one.
QWidget* ToolbarWidget::nextToGiveWay() const {
    std::map<QWidget*, std::vector<QWidget*>> groups;
    for (const Entry& entry : entries_) {
        if (!entry.isGroup && !entry.widget->isHidden())
            groups[entry.widget->parentWidget()].push_back(entry.widget);
    }
    QWidget* last = nullptr;
    int widest = 0;
    for (const auto& [group, widgets] : groups) {
        const bool isLarge = look_ == largeIcons;
        if ((isLarge && (group == this || widgets.size() < 2)) || group->sizeHint().width() <= widest)
            continue;
        widest = group->sizeHint().width();
        last = givesWayAt_ == Qt::RightEdge ? widgets.back() : widgets.front();
    }
    return last;
}

/// A menu that opens beside its button if there is no room below it, but never over it. If the user opens it
/// with the keyboard, its first enabled entry is selected.
class ButtonMenu : public QMenu {
public:
    using QMenu::QMenu;

private:
    void showEvent(QShowEvent*) override {
        const QList<QAction*> all = actions();
        const auto first = std::ranges::find_if(
            all, [](const QAction* entry) { return entry->isEnabled() && !entry->isSeparator(); });
        if (QGuiApplication::mouseButtons() == Qt::NoButton && first != all.end())
            setActiveAction(*first);
        const QRect button(parentWidget()->mapToGlobal(QPoint()), parentWidget()->size());
        // Qt lets a menu above its button overlap the button's edge.
        if (!geometry().intersects(button.adjusted(1, 1, -1, -1)))
            return;
        const bool fitsRight = button.right() + width() <= screen()->availableGeometry().right();
        move(fitsRight ? button.right() + 1 : button.left() - width(), y());
    }
};

static QMenu* addMenu(QToolButton* button) {
    auto* const menu = new ButtonMenu(button);
    button->setMenu(menu);
    // Qt doesn't tell the button that the mouse has left it while the menu was open.
    QObject::connect(menu, &QMenu::aboutToHide, button, [button] {
        button->setAttribute(Qt::WA_UnderMouse, false);
        button->update();
    });
    return menu;
}

void ToolbarWidget::build() {
    entries_.clear();
    fitted_.reset();
    more_ = nullptr;
    while (QLayoutItem* place = layout()->takeAt(0)) {
        if (QWidget* widget = place->widget()) {
            widget->hide();
            former_.push_back(widget);
        }
        delete place;
    }
    shown_ = toolbar_ ? toolbar_->revision() : -1;
    if (!toolbar_)
        return;
    auto* row = static_cast<QBoxLayout*>(layout());
    for (const auto& item : toolbar_->items())
        add(*item, row);
    if (look_ == largeIcons)
        return row->addStretch(1);
    more_ = new QToolButton(this);
    more_->setObjectName("moreButtons");
    more_->setText("\u00BB");
    more_->setToolTip(Ks::toQString(clientString("MoreButtons", "More")));
    more_->setAccessibleName(more_->toolTip());
    more_->setPopupMode(QToolButton::InstantPopup);
    more_->setFocusPolicy(Qt::TabFocus);
    QMenu* const menu = addMenu(more_);
    connect(menu, &QMenu::aboutToShow, this, [this, menu] {
        menu->clear();
        for (const Entry& entry : entries_) {
            if (entry.isWanted && entry.widget->isHidden())
                Menus::add(menu, *entry.item);
        }
    });
    row->insertWidget(givesWayAt_ == Qt::RightEdge ? -1 : 0, more_, 0, Qt::AlignVCenter);
}

void ToolbarWidget::add(ToolbarItem& item, QBoxLayout* row) {
    if (item.type() == ToolbarItem::stretch)
        return row->addStretch(1);
    if (item.type() == ToolbarItem::group)
        return addGroup(item, row);
    QWidget* const widget = makeWidget(item);
    row->addWidget(widget, 0, Qt::AlignVCenter);
    CommandDefinition* const command = item.definition();
    entries_.push_back({&item, widget, command ? CmdDefUIUtility::inputControl(command) : nullptr});
}

void ToolbarWidget::addGroup(ToolbarItem& item, QBoxLayout* row) {
    auto* group = new QWidget(this);
    group->setObjectName("toolbarGroup");
    auto* column = new QVBoxLayout(group);
    column->setContentsMargins(8, 4, 8, 2);
    column->setSpacing(0);
    auto* icons = new QHBoxLayout;
    icons->setSpacing(2);
    column->addLayout(icons);
    for (const auto& below : item.items)
        add(*below, icons);
    auto* caption = new QToolButton(group);
    caption->setObjectName("toolbarGroupCaption");
    caption->setText(Ks::toQString(item.text()) + " \u25BE");
    caption->setPopupMode(QToolButton::InstantPopup);
    QMenu* const menu = addMenu(caption);
    connect(menu, &QMenu::aboutToShow, this, [menu, &item] {
        menu->clear();
        Menus::fill(menu, item.items);
    });
    column->addWidget(caption, 0, Qt::AlignHCenter);
    row->addWidget(group);
    entries_.push_back({&item, group, nullptr, true});
}

QWidget* ToolbarWidget::makeWidget(ToolbarItem& item) {
    if (item.type() == ToolbarItem::separator) {
        auto* line = new QFrame(this);
        line->setObjectName("toolbarSeparator");
        line->setFixedSize(1, look_ == largeIcons ? 32 : 20);
        return line;
    }
    if (item.type() == ToolbarItem::label)
        return makeLabel(item, this);

    CommandDefinition* const command = item.definition();
    InputControl* const control = command ? CmdDefUIUtility::inputControl(command) : nullptr;
    if (auto* own = dynamic_cast<WidgetControl*>(control))
        return own->makeWidget(this);

    auto* button = new ItemButton(this);
    const int icon = look_ == largeIcons ? 24 : 20;
    button->setIconSize(QSize(icon, icon));
    button->setFocusPolicy(Qt::TabFocus);
    button->setObjectName(Ks::toQString(item.commandId().empty() ? item.text() : item.commandId()));
    const auto* const list = dynamic_cast<ListControl*>(control);
    const bool isMenu = item.type() == ToolbarItem::menu || dynamic_cast<MenuControl*>(control);
    if (list || isMenu) {
        QMenu* const menu = addMenu(button);
        const bool divided = list && !list->onlyOpens() && !item.showsText();
        button->setPopupMode(divided ? QToolButton::MenuButtonPopup : QToolButton::InstantPopup);
        connect(menu, &QMenu::aboutToShow, this, [menu, control, &item] {
            menu->clear();
            if (item.items.empty())
                Menus::fill(menu, control);
            else
                Menus::fill(menu, item.items);
        });
        for (const QKeySequence& keys : QKeySequence::listFromString(QString::fromStdString(item.keys)))
            connect(new QShortcut(keys, button), &QShortcut::activated, button, [button = QPointer(button)] {
                Typing::take();
                if (button)
                    button->showMenu();
            });
    }
    connect(button, &QToolButton::clicked, this, [&item, control] {
        const Menus::Click click;
        CommandDefinition* const definition = item.definition();
        if (auto* list = dynamic_cast<ListControl*>(control))
            list->choose(list->info());
        else if (auto* box = dynamic_cast<CheckboxControl*>(control))
            box->toggle();
        else if (definition)
            definition->onClicked();
    });
    return button;
}

void ToolbarWidget::follow(Entry& entry) const {
    ToolbarItem& item = *entry.item;
    const CommandContext context = CommandContext::activeContext(CommandContext::menu);
    if (item.type() == ToolbarItem::menu || item.type() == ToolbarItem::group)
        entry.isWanted = Menus::hasVisible(item.items, context);
    if (item.type() == ToolbarItem::label)
        entry.isWanted = true;
    CommandDefinition* const command = item.definition();
    if (item.type() == ToolbarItem::button) {
        const bool fits = !item.designSubType || !toolbar_->designSubType() ||
                          item.designSubType == toolbar_->designSubType();
        entry.isWanted = fits && command && command->isVisible(&context) && entry.control->visible();
    }
    if (command)
        entry.widget->setEnabled(command->isApplicable(&context) && entry.control->enabled() &&
                                 item.enabled());
    auto* button = qobject_cast<QToolButton*>(entry.widget);
    if (!button)
        return;
    QIcon icon = item.icon.empty() ? Icons::of(item.info()->icon()) : Icons::named(Ks::ToHString(item.icon));
    if (!toolbar_->avatarImage().empty() && item.info()->key() == L"UserDisplayNameCommand")
        icon = QIcon(QPixmap(Ks::toQString(toolbar_->avatarImage())));  // without it, the text is shown
    if (!item.showsIcon)
        icon = {};
    if (icon.cacheKey() != button->icon().cacheKey())
        button->setIcon(icon);
    const Ks::IString text = textOf(item, entry.control);
    const bool dropsDown = button->menu() && item.showsText();
    button->setText(Menus::withAmpersands(text) + (dropsDown ? " \u25BE" : ""));
    if (const QString tip = toolTipOf(item, entry.control); button->toolTip() != tip)
        button->setToolTip(tip);
    button->setAccessibleName(Ks::toQString(text));
    const bool withText = item.showsText() || icon.isNull();
    button->setToolButtonStyle(!withText       ? Qt::ToolButtonIconOnly
                               : icon.isNull() ? Qt::ToolButtonTextOnly
                                               : Qt::ToolButtonTextBesideIcon);
    const auto* box = dynamic_cast<CheckboxControl*>(entry.control);
    const bool pressed = item.selected() || (entry.control && entry.control->active()) ||
                         (box && box->value()) || (command && isRunning(*command));
    // Qt repaints a button after `setChecked` only if it is checkable.
    button->setCheckable(true);
    button->setChecked(pressed);
    button->setCheckable(pressed);
    if (item.width() > 0)
        button->setFixedWidth(item.width());
    static_cast<ItemButton*>(button)->badge(item.badgeStatus() != 0);
    if (const QString colors = colorsOf(item); button->styleSheet() != colors)
        button->setStyleSheet(colors);
}

QWidget* ToolbarWidget::widgetOf(const ToolbarItem* item) {
    for (const ToolbarWidget* widget : shownToolbars()) {
        for (const Entry& entry : widget->entries_) {
            if (entry.item == item && entry.widget->isVisible())
                return entry.widget;
        }
    }
    return nullptr;
}

QRect ToolbarWidget::boundsOf(const ToolbarItem* item) {
    const QWidget* const widget = widgetOf(item);
    return widget ? QRect(widget->mapToGlobal(QPoint()), widget->size()) : QRect();
}

QRect ToolbarWidget::boundsOf(const Toolbar* toolbar) {
    for (const ToolbarWidget* widget : shownToolbars()) {
        if (widget->toolbar_ == toolbar && widget->isVisible())
            return {widget->mapToGlobal(QPoint()), widget->size()};
    }
    return {};
}

}  // namespace Ku
