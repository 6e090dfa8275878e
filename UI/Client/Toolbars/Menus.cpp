/*
 * Fills Qt menus from toolbar items, from commands, and from the controls of commands. The `add`
 * and `fill` functions call each other for menus inside menus, while lists and drop-down menus are
 * filled each time they open. `fillContextMenu` collects the commands that fit a context, sorts
 * them into sections and adds them in the same way. A chosen entry is looked up again at the click
 * where commands or entries may have been replaced while the menu was open.
 */
#include "UI/Client/Toolbars/Menus.h"

#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/Session.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Toolbars/ContextMenuEntry.h"

#include <QtWidgets/QApplication>
#include <QtWidgets/QMenu>
#include <QtWidgets/QToolButton>
#include <QtWidgets/QWidgetAction>

namespace Ku {

QString Menus::withAmpersands(const Ks::IString& text) {
    // Qt takes a single ampersand as the mark of an access key. "Cut & Paste" has to be passed as
    // "Cut && Paste" to be shown unchanged.
    return Ks::toQString(text).replace('&', "&&");
}

/// Menus have room for one shortcut.
static QString keysOf(const Info& info) {
    // "Ctrl+Z; Alt+Backspace" gives "Ctrl+Z". Without a shortcut, `value(0)` is an empty sequence
    // and the result an empty text.
    return QKeySequence::listFromString(QString::fromStdString(info.shortcut())).value(0).toString();
}

bool Menus::hasVisible(const std::vector<std::unique_ptr<ToolbarItem>>& items,
                       const CommandContext& context) {
    // Looks into menus at any depth. An entry with neither a command nor items of its own doesn't
    // count, so a menu of such entries is regarded as empty.
    return std::any_of(items.begin(), items.end(), [&](const auto& item) {
        const CommandDefinition* command = item->definition();
        return item->items.empty() ? command && command->isVisible(&context)
                                   : hasVisible(item->items, context);
    });
}

void Menus::add(QMenu* menu, CommandDefinition* definition, const Ks::IString& text,
                const Ks::IString& icon) {
    const CommandContext context = CommandContext::activeContext(CommandContext::menu);
    InputControl* const control = definition ? CmdDefUIUtility::inputControl(definition) : nullptr;
    // Adds nothing for a missing or invisible command. Callers can't rely on a new action in the
    // menu afterwards.
    if (!control || !definition->isVisible(&context) || !control->visible())
        return;
    const Info* info = control->info();
    const QString name = withAmpersands(text.empty() ? info->name() : text);
    const QIcon picture = icon.empty() ? Icons::of(info->icon()) : Icons::named(Ks::ToHString(icon));
    // A command that is visible but can't be used now stays in the menu, greyed out.
    const bool applicable = definition->isApplicable(&context) && control->enabled();
    if (dynamic_cast<ListControl*>(control) || dynamic_cast<MenuControl*>(control)) {
        QMenu* below = menu->addMenu(picture, name);
        below->setEnabled(applicable);
        // The entries are made when the submenu opens, so they are up to date. `below` is also the
        // context of the connection, which ends with the submenu.
        QObject::connect(below, &QMenu::aboutToShow, below, [below, control] {
            // Removes the entries of the previous opening, which would otherwise appear again.
            below->clear();
            fill(below, control);
        });
        return;
    }
    if (const auto* own = dynamic_cast<WidgetControl*>(control)) {
        auto* action = new QWidgetAction(menu);
        // The action takes ownership of the widget, which is why it is made without a parent.
        action->setDefaultWidget(own->makeWidget(nullptr));
        return menu->addAction(action);
    }
    QAction* action = menu->addAction(picture, name);
    // `fillContextMenu` finds the action by this name to give it a tooltip.
    action->setObjectName(Ks::toQString(info->key()));
    action->setEnabled(applicable);
    // The menu only shows the keys. The window's shortcuts handle them.
    if (!info->shortcut().empty())
        action->setText(name + '\t' + keysOf(*info));
    if (auto* box = dynamic_cast<CheckboxControl*>(control)) {
        action->setCheckable(true);
        action->setChecked(box->value());
        // An icon would hide the check mark.
        if (box->value())
            action->setIcon({});
        QObject::connect(action, &QAction::triggered, [box] {
            const Menus::Click click;
            box->toggle();
        });
        return;
    }
    // Captures the id and not the command. If the command is removed while the menu is open, the
    // lookup gives null and the click does nothing.
    QObject::connect(action, &QAction::triggered, [id = definition->id()] {
        const Menus::Click click;
        if (CommandDefinition* command = CommandDefinitionMgr::get()->findCommandDefinitionById(id))
            command->onClicked();
    });
}

void Menus::add(QMenu* menu, ToolbarItem& item) {
    const CommandContext context = CommandContext::activeContext(CommandContext::menu);
    // True where a separator would be the first entry or follow another one. With the items A,
    // separator, invisible command, separator, B, the menu gets a single separator between A and
    // B.
    const bool ended = menu->actions().isEmpty() || menu->actions().last()->isSeparator();
    if (item.type() == ToolbarItem::separator) {
        if (!ended)
            menu->addSeparator();
    } else if (!item.items.empty()) {
        // A submenu without visible entries is left out altogether.
        if (hasVisible(item.items, context))
            fill(menu->addMenu(Icons::named(Ks::ToHString(item.icon)), Ks::toQString(item.text())),
                 item.items);
    } else {
        // Called before the name is read, since some commands update their name in this call.
        if (const CommandDefinition* command = item.definition())
            command->isApplicable(&context);
        add(menu, item.definition(), item.text(), item.icon);
    }
}

void Menus::fill(QMenu* menu, const std::vector<std::unique_ptr<ToolbarItem>>& items) {
    for (const auto& item : items)
        add(menu, *item);
    // A separator at the end remains when the items behind it were invisible. There is one at
    // most, since `add` doesn't put two in a row. Deleting the action also takes it out of the
    // menu.
    if (!menu->actions().isEmpty() && menu->actions().last()->isSeparator())
        delete menu->actions().last();
}

/// The position of a command in context menus: its section, and the place in it. Commands that aren't listed
/// here act on the selected object, and come first.
static std::pair<int, int> placeInContextMenu(const CommandDefinition* command) {
    static const std::vector<std::vector<std::wstring_view>> sections{
        {L"CutCommand", L"PasteCommand", L"RenameCommand", L"UpdateNamedViewNameCommand", L"DeleteCommand",
         L"RemoveNamedViewCommand"},
        {L"FindInBrowser", L"FindInWindow", L"LookAtCommand"},
        {L"RepeatCommand", L"PanCommand", L"ZoomCommand", L"OrbitCommand", L"FreeOrbitCommand",
         L"ConstrainedOrbitCommand", L"SetOrbitCenterCommand", L"ResetOrbitCenterCommand"},
    };
    // Sections count from 1, because 0 stands for commands that aren't listed. "FindInWindow"
    // gives {2, 1}, and "PanCommand" gives {3, 1}.
    for (std::size_t i = 0; i < sections.size(); ++i)
        if (const auto found = std::ranges::find(sections[i], command->id()); found != sections[i].end())
            return {int(i) + 1, int(found - sections[i].begin())};
    return {0, 0};
}

namespace {

/// Closes a menu when another design is activated. Its entries would otherwise apply to that design.
struct MenuCloser : SessionEventSite {
    // Runs during static initialization, so the event source must be usable before `main` starts.
    MenuCloser() { SessionEventSource::get()->subscribe(this); }
    void sessionDeactivateForAsset(SessionEvent&) override {
        // Submenus are popups of their own, so this repeats until no menu is open. It also ends at
        // a popup that isn't a `QMenu`.
        while (auto* const menu = qobject_cast<QMenu*>(QApplication::activePopupWidget()))
            menu->close();
    }
};
// Exists just for its subscription, and does so until the program ends.
const MenuCloser menuCloser;

}  // namespace

QAction* Menus::showBelowButton(QMenu* menu) {
    // The button under the mouse comes first. If the menu was opened with the keyboard, the
    // focused button is used, and without either the menu appears at the mouse.
    const auto* const button = qobject_cast<QToolButton*>(QApplication::widgetAt(QCursor::pos()));
    const auto* const focused = qobject_cast<QToolButton*>(QApplication::focusWidget());
    const QWidget* const above = button ? button : focused;
    // Aligns the right edges. For a button 30 wide and a menu 200 wide, x is -170 relative to the
    // button. The width comes from the entries, so the menu should be filled before. The call
    // returns when the menu closes, with null if nothing was chosen.
    return menu->exec(
        above ? above->mapToGlobal(QPoint(above->width() - menu->sizeHint().width(), above->height()))
              : QCursor::pos());
}

void Menus::fillContextMenu(QMenu* menu, const CommandContext& context) {
    std::vector<CommandDefinition*> commands;
    for (CommandDefinition* definition : CommandDefinitionMgr::get()->commandDefinitions(false)) {
        auto* const entry = dynamic_cast<IContextMenuEntry*>(definition);
        // A command that isn't an `IContextMenuEntry`, or that declines here, can still add itself
        // or others to the list in `addToContextMenu`.
        if (entry && entry->standsInContextMenu(context))
            commands.push_back(definition);
        else
            definition->addToContextMenu(context, commands);
    }
    // Unlisted commands all have the place {0, 0}. The stable sort keeps them in the order in
    // which they were collected.
    std::ranges::stable_sort(commands, {}, placeInContextMenu);
    int section = 0;
    for (CommandDefinition* definition : commands) {
        const int own = placeInContextMenu(definition).first;
        // `std::exchange` stores the new section and returns the former one. Sections 0, 0, 2, 3
        // give separators before the 2 and the 3. If the first command is in section 2, the menu
        // is still empty and gets none.
        if (std::exchange(section, own) != own && !menu->isEmpty())
            menu->addSeparator();
        // Comes before `add`, which reads the name, the icon and the state from the control.
        definition->updateInputControl(context);
        add(menu, definition);
        // Null if `add` left the command out.
        auto* const action = menu->findChild<QAction*>(Ks::toQString(definition->id()));
        if (action && dynamic_cast<IContextMenuEntry*>(definition)) {
            action->setToolTip(Ks::toQString(definition->info()->tooltip().description));
            // A `QMenu` doesn't show the tooltips of its actions by default.
            menu->setToolTipsVisible(true);
        }
    }
}

/// Chooses an entry when its action is triggered. The list may be replaced while the menu is open, and the
/// former entries deleted.
template <class Control, class Entry>
static void chooseWhenTriggered(QAction* action, Control* control, const Entry* entry) {
    // The position and copies of the key and the name are stored instead of `entry`, which may no
    // longer exist at the click.
    const auto place = std::ranges::find(control->items(), entry) - control->items().begin();
    QObject::connect(action, &QAction::triggered,
                     [control, place = std::size_t(place), key = entry->key(), name = entry->name()] {
                         const Menus::Click click;
                         const auto& items = control->items();
                         const auto isSame = [&](const Entry* item) {
                             return item->key() == key && item->name() == name;
                         };
                         // Steps to undo may have equal texts, so the position is tried first.
                         const auto found = place < items.size() && isSame(items[place])
                                                ? items.begin() + std::ptrdiff_t(place)
                                                : std::ranges::find_if(items, isSame);
                         // Does nothing if the entry is gone from the list.
                         if (found != items.end())
                             control->choose(*found);
                     });
}

void Menus::fill(QMenu* menu, InputControl* control) {
    if (auto* list = dynamic_cast<ListControl*>(control)) {
        // Called before the items are read, so that the handler can still change them.
        if (list->handler())
            list->handler()->onPrepareList();
        // Style rules that depend on a property are applied again only when the widget is polished
        // anew. The check limits this to the first opening, as the same menu is filled repeatedly.
        if (list->needCompact() && !menu->property("compact").toBool()) {
            menu->setProperty("compact", true);
            menu->style()->unpolish(menu);
            menu->style()->polish(menu);
        }
        // Goes through a copy, so that a change of the list in the meantime doesn't invalidate the
        // loop.
        for (Info* item : std::vector(list->items())) {
            if (item->key() == ListControl::separatorKey) {
                menu->addSeparator();
                continue;
            }
            const QString keys = keysOf(*item);
            const QString text = withAmpersands(item->name());
            // An icon would hide the check mark.
            const QIcon icon = item == list->selectedItem() ? QIcon() : Icons::of(item->icon());
            QAction* action = menu->addAction(icon, keys.isEmpty() ? text : text + '\t' + keys);
            // Only the selected entry is checkable, so the others don't look like check boxes.
            action->setCheckable(item == list->selectedItem());
            action->setChecked(item == list->selectedItem());
            chooseWhenTriggered(action, list, item);
        }
    } else if (auto* choices = dynamic_cast<MenuControl*>(control)) {
        if (choices->handler())
            choices->handler()->onDropDownStart();
        for (MenuItem* item : std::vector(choices->items())) {
            if (item->separator) {
                menu->addSeparator();
                continue;
            }
            QAction* action = menu->addAction(Icons::of(item->icon()), withAmpersands(item->name()));
            action->setEnabled(item->enabled);
            if (const Ks::IString& tip = item->tooltip().base; !tip.empty()) {
                action->setToolTip(Ks::toQString(tip));
                menu->setToolTipsVisible(true);
            }
            // Only a checkable action can have a check mark, so a selected entry is made checkable
            // even if it isn't marked as such.
            action->setCheckable(item->checkable || item->selected);
            action->setChecked(item->selected);
            chooseWhenTriggered(action, choices, item);
        }
    }
}

}  // namespace Ku
