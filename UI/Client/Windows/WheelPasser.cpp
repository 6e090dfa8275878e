#include <QtCore/QCoreApplication>
#include <QtCore/QEvent>
#include <QtWidgets/QAbstractSpinBox>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QScrollBar>
#include <QtWidgets/QTabBar>

namespace Ku {

namespace {

/// Passes wheel events over a field on to its panel or dialog, which scrolls. Otherwise the wheel would
/// change the value under the mouse.
class WheelPasser : public QObject {
    bool eventFilter(QObject* watched, QEvent* event) override {
        const bool isWheel = event->type() == QEvent::Wheel;
        auto* const field =
            isWheel || event->type() == QEvent::Polish ? qobject_cast<QWidget*>(watched) : nullptr;
        if (!field || !hasValue(field))
            return false;
        // The wheel must not take the focus from another field either.
        if (field->focusPolicy() == Qt::WheelFocus)
            field->setFocusPolicy(Qt::StrongFocus);
        if (isWheel)
            event->ignore();
        return isWheel;
    }

    static bool hasValue(const QWidget* field) {
        return qobject_cast<const QComboBox*>(field) || qobject_cast<const QAbstractSpinBox*>(field) ||
               qobject_cast<const QTabBar*>(field) ||
               (qobject_cast<const QAbstractSlider*>(field) && !qobject_cast<const QScrollBar*>(field));
    }
};

void passWheelOn() {
    static auto* const instance = new WheelPasser;
    QCoreApplication::instance()->installEventFilter(instance);
}
Q_COREAPP_STARTUP_FUNCTION(passWheelOn)

}  // namespace
}  // namespace Ku
