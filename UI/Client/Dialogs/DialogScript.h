#pragma once

#include "Platform/Base/Text.h"

#include <QtCore/QPointer>
#include <QtWidgets/QDialog>

#include <deque>

namespace Ku {

/// What an automated run does in dialogs, given beforehand, as `Test.Dialog nameEdit "Bracket"` and
/// `Test.Dialog saveButton click`. A dialog waits for each widget to appear and to be enabled. One that
/// nobody answers is refused and logged.
class DialogScript {
public:
    static DialogScript* get();

    /// In a widget with this object name: "click" presses it, other texts are typed, chosen or selected.
    /// `twice` double-clicks an entry. A dialog that stands open without waiting is served at once.
    void add(const Ks::IString& objectName, const Ks::IString& value, bool twice = false);
    void clear() { steps_.clear(); }

    /// Runs a dialog until it is closed, by a person or by the script, and answers its result.
    int run(QDialog& dialog);
    /// The same for a dialog that covers the whole window. The window can still be closed, which ends the
    /// dialog too.
    int runOverWindow(QDialog& dialog);
    /// What the user has to answer before anything else: the modal window in front, else the dialog over the
    /// whole window.
    QWidget* current() const;

private:
    struct Step {
        QString widget, value;
        bool twice;
    };
    static bool perform(QWidget& window, const Step& step);

    std::deque<Step> steps_;
    QPointer<QDialog> overWindow_;
};

}  // namespace Ku
