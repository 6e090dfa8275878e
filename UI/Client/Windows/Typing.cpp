#include "UI/Client/Windows/Typing.h"

#include "Platform/Data/Documents/DocMgmtHandler.h"
#include "UI/Client/Framework/ApplicationEvents.h"

#include <QtCore/QPointer>
#include <QtWidgets/QAbstractButton>
#include <QtWidgets/QApplication>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QLineEdit>

namespace Ku {

void Typing::take() {
    const QPointer<QWidget> field = QApplication::focusWidget();
    if (!qobject_cast<QLineEdit*>(field) && !qobject_cast<QComboBox*>(field))
        return;
    const QPointer<QWidget> around = field->parentWidget();
    field->clearFocus();
    // A tree closes its field for renaming when the field loses the focus. Then the tree gets the focus.
    if (QWidget* const next = field && field->isVisible() ? field : around)
        next->setFocus();
}

namespace {

/// Ends the input in a field when the user clicks a button that doesn't take the focus, as in toolbars, and
/// before designs are closed.
class EndOfTyping : public QObject, private ApplicationEventSite, private Ks::IDocMgmtHandler {
public:
    EndOfTyping() { ApplicationEventSource::get()->subscribe(this); }

private:
    void applicationReady(ApplicationEvent&) override { qApp->installEventFilter(this); }
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() != QEvent::MouseButtonPress)
            return false;
        // Only needed for buttons that don't take the focus, since losing it ends the input. A button in the
        // field belongs to the input.
        const auto* const button = qobject_cast<QAbstractButton*>(watched);
        const QWidget* const field = QApplication::focusWidget();
        if (button && !(button->focusPolicy() & Qt::ClickFocus) && field && !field->isAncestorOf(button))
            Typing::take();
        return false;
    }
    EDocMgmtOpCode onPreClosingDocuments(const std::set<Ks::Document*>&) override {
        Typing::take();
        return done;
    }
};

[[maybe_unused]] const auto* const endOfTyping = new EndOfTyping;

}  // namespace
}  // namespace Ku
