#pragma once

#include "Platform/Base/Text.h"

#include <QtCore/QPointer>
#include <QtWidgets/QDialog>

#include <deque>

namespace Ku {

/// Shows dialogs until they are closed. In an automated run, steps that were given beforehand take the place
/// of the user: `Test.Dialog nameEdit "Bracket"` and `Test.Dialog saveButton click`. A step waits until its
/// widget exists and is enabled. A dialog that the steps don't close is cancelled, and the script's line
/// fails.
class DialogScript {
public:
    static DialogScript* get();

    /// Adds a step for the widget with this object name: "click" presses it, "close" closes a dialog, other
    /// texts are typed, chosen or selected. `twice` double-clicks an entry. If no steps are waiting and a
    /// dialog with this widget is open, the step is done at once.
    void add(const Ks::IString& objectName, const Ks::IString& value, bool twice = false);
    /// Adds a step that is done when `act` returns true, such as the use of a page. `name` is the text by
    /// which messages call it.
    void add(const Ks::IString& name, std::function<bool()> act);
    void clear() { steps_.clear(); }
    /// The widgets of the steps that no dialog has used yet. Their values may be secret.
    std::vector<Ks::IString> waiting() const;

    /// Runs a dialog until it is closed, by a person or by the script, and returns its result.
    int run(QDialog& dialog);
    /// Runs a dialog that isn't modal, but disables its parent window. Closing the parent ends the dialog
    /// too.
    int runOverWindow(QDialog& dialog);
    /// The dialog that the user has to answer first: the modal window in front, or else the dialog of
    /// `runOverWindow`.
    QWidget* current() const;
    /// The same, but not the progress window of a script, which closes by itself and takes its child windows
    /// with it.
    QWidget* question() const;

private:
    struct Step {
        QString widget, value;
        bool twice = false;
        std::function<bool()> act = {};
    };
    static bool perform(QWidget& window, const Step& step);

    std::deque<Step> steps_;
    QPointer<QDialog> overWindow_;
};

}  // namespace Ku
