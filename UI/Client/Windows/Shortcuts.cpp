/*
 * Turns the shortcuts of the command definitions into `QShortcut` objects of one window and keeps
 * them up to date. `follow()` compares the wanted keys with the present ones whenever
 * `CommandWatch` reports a change. A key press must first pass the checks for a design that is
 * just closing and for the focus. Only then is a command sought, so keys are not tied to one
 * command in advance. If none is available, a `ShortcutEvent` passes the keys to the subscribers.
 */
#include "UI/Client/Windows/Shortcuts.h"

#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Toolbars/CommandWatch.h"
#include "UI/Client/Windows/Typing.h"

#include <QtCore/QTimer>
#include <QtGui/QShortcut>
#include <QtWidgets/QApplication>
#include <QtWidgets/QWidget>

namespace Ku {

ShortcutEventSource* ShortcutEventSource::get() {
    static auto* instance = new ShortcutEventSource;
    return instance;
}

/// Whether these keys run a command now. Those that change the design may be meant for the focused widget.
static bool isForDesign(const Ks::HString& keys) {
    if (keys == "Ctrl+Z" || keys == "Ctrl+Y")
        return !Shortcuts::isTypingInPage();
    // Ctrl+S, for example, passes whatever has the focus, while Del needs the focus on the design.
    return (keys != "Del" && keys != "Ctrl+X" && keys != "Ctrl+V") || Shortcuts::isDesignFocused();
}

namespace {

/// Knows whether the window still shows a design that has just been closed. Closing takes a moment, and the
/// keys that the user presses meanwhile must not change the design that takes its place.
class ClosedDesign : private SessionEventSite {
public:
    ClosedDesign() { SessionEventSource::get()->subscribe(this); }
    bool isSeen() const { return isSeen_; }

private:
    void sessionDeactivateForAsset(SessionEvent& event) override {
        // A mere switch to another design blocks no keys.
        if (!event.assetSession()->isClosing())
            return;
        isSeen_ = true;
        // The first timer ends after the closing, and Qt draws the next design 5 ms later.
        QTimer::singleShot(0, qApp, [this] {
            // Counted from the end of the first timer, so 20 ms leave a margin over the 5 ms.
            constexpr int untilDrawn = 20;
            QTimer::singleShot(untilDrawn, qApp, [this] { isSeen_ = false; });
        });
    }

    bool isSeen_ = false;
};
// Never deleted, since the event source and pending timers refer to it.
const auto* const closedDesign = new ClosedDesign;

}  // namespace

/// A command can have several shortcuts, as in "Ctrl+/; F1".
static QList<QKeySequence> shortcutsOf(const CommandDefinition& definition) {
    return QKeySequence::listFromString(QString::fromStdString(definition.info()->shortcut()));
}

Shortcuts::Shortcuts(QWidget* window) : QObject(window), window_(window) {
    connect(CommandWatch::get(), &CommandWatch::changed, this, &Shortcuts::follow);
    follow();
}

CommandDefinition* Shortcuts::commandFor(const Ks::HString& keys) {
    const CommandContext context = CommandContext::activeContext(CommandContext::shortcut);
    const QKeySequence wanted(QString::fromStdString(keys));
    for (CommandDefinition* definition : CommandDefinitionMgr::get()->commandDefinitions()) {
        // Commands may share keys: unavailable ones are passed over, and the first available one
        // wins.
        if (shortcutsOf(*definition).contains(wanted) && definition->isAvailable(context))
            return definition;
    }
    return nullptr;
}

bool Shortcuts::isPageFocused() {
    const QWidget* const focus = QApplication::focusWidget();
    // A web view gives the focus to a child widget of its own, so the parent is what tells.
    return focus && focus->parentWidget() && focus->parentWidget()->inherits("QWebEngineView");
}

bool Shortcuts::isTypingInPage() {
    return isPageFocused() && QApplication::focusWidget()->inputMethodQuery(Qt::ImEnabled).toBool();
}

// Goes up from the focused widget until a panel or the floating toolbar decides. Of the panels,
// only one that contains the component browser counts as the design. Without any focus the loop is
// skipped and the result is true.
bool Shortcuts::isDesignFocused() {
    for (const QWidget* widget = QApplication::focusWidget(); widget; widget = widget->parentWidget()) {
        if (qobject_cast<const PanelWindow*>(widget))
            return widget->findChild<QWidget*>("componentBrowser") != nullptr;
        if (widget->objectName() == "floatingToolbar")
            return false;
    }
    return !isPageFocused();
}

void Shortcuts::follow() {
    std::set<Ks::HString> wanted;
    for (const CommandDefinition* definition : CommandDefinitionMgr::get()->commandDefinitions()) {
        // Equal keys of several commands become one entry. Qt treats two shortcuts with the same
        // keys as ambiguous and would emit `activated` for neither.
        for (const QKeySequence& keys : shortcutsOf(*definition))
            wanted.insert(keys.toString(QKeySequence::PortableText).toStdString());
    }
    std::erase_if(keys_, [&](const auto& entry) {
        if (wanted.contains(entry.first))
            return false;
        delete entry.second;
        return true;
    });
    for (const Ks::HString& keys : wanted) {
        // Keys that already have a shortcut keep it, because its handler looks for the command
        // only when they are pressed.
        if (keys.empty() || keys_.contains(keys))
            continue;
        auto* shortcut = new QShortcut(QKeySequence(QString::fromStdString(keys)), window_);
        connect(shortcut, &QShortcut::activated, this, [keys] {
            // Blocked keys end here, without a `ShortcutEvent`.
            if (closedDesign->isSeen() || !isForDesign(keys))
                return;
            Typing::take();
            if (CommandDefinition* definition = commandFor(keys)) {
                definition->executeCommand(CommandContext::activeContext(CommandContext::shortcut));
                return;
            }
            ShortcutEvent event(keys);
            ShortcutEventSource::get()->fireUnavailable(event);
        });
        keys_[keys] = shortcut;
    }
}

}  // namespace Ku
