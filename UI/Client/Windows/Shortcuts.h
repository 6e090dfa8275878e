#pragma once

#include "UI/Client/Framework/CommandDefinition.h"

#include <QtCore/QObject>

class QShortcut;
class QWidget;

namespace Ku {

/// Runs commands by their keys in one window. Several commands may share keys: the one that can be used runs.
class Shortcuts : public QObject {
    Q_OBJECT
public:
    explicit Shortcuts(QWidget* window);
    /// The command that these keys run now, or null.
    static CommandDefinition* commandFor(const Ks::HString& keys);
    /// Whether a page has the keyboard. It passes on the keys that it has no use for.
    static bool isPageFocused();
    /// Whether that is a text field of the page.
    static bool isTypingInPage();
    /// Whether keys can be meant for what is selected in the design. In a page, in panels other than the
    /// browser, and in the fields of a heads-up display, they are meant for what is there.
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
    /// The keys were pressed while none of their commands can be used. Whoever knows why may say so.
    virtual void shortcutUnavailable(ShortcutEvent&) {}
};

class ShortcutEventSource : public Ks::EventSource<ShortcutEventSite> {
public:
    static ShortcutEventSource* get();
    void fireUnavailable(ShortcutEvent& event) { fire(&ShortcutEventSite::shortcutUnavailable, event); }
};

}  // namespace Ku
