#pragma once

#include "UI/Client/Framework/CommandDefinition.h"

#include <QtCore/QObject>

class QShortcut;
class QWidget;

namespace Ku {

/// Runs commands for the keys of one window. Several commands may have the same keys; the first that can be
/// used runs.
class Shortcuts : public QObject {
    Q_OBJECT
public:
    explicit Shortcuts(QWidget* window);
    /// The first command with these keys that can be used now, or null.
    static CommandDefinition* commandFor(const Ks::HString& keys);
    /// Whether a web page has the focus.
    static bool isPageFocused();
    /// Whether a text field of the page has the focus.
    static bool isTypingInPage();
    /// Whether keys apply to the selection in the design. They don't in pages, in panels other than the tree
    /// of components, and in the fields of a heads-up display.
    static bool isDesignFocused();

private:
    void follow();
    QWidget* const window_;
    std::map<Ks::HString, QShortcut*> keys_;
};

class ShortcutEvent : public Ks::Event {
public:
    explicit ShortcutEvent(Ks::HString keys) : keys(std::move(keys)) {}
    Ks::HString keys;
};

class ShortcutEventSite : public Ks::EventSite {
public:
    /// None of the commands for these keys can be used now. A site that knows the reason may show it.
    virtual void shortcutUnavailable(ShortcutEvent&) {}
};

class ShortcutEventSource : public Ks::EventSource<ShortcutEventSite> {
public:
    static ShortcutEventSource* get();
    void fireUnavailable(ShortcutEvent& event) { fire(&ShortcutEventSite::shortcutUnavailable, event); }
};

}  // namespace Ku
