/*
 * Sets up a check box from its arguments and shows the application's tooltip when the mouse enters
 * it. Leaving, pressing or hiding the box takes the tooltip away.
 */
#include "UI/Commands/Widgets/QTCheckBox.h"

#include "UI/Client/Dialogs/ToolTip.h"

namespace Ku {

QTCheckBox::QTCheckBox(bool enabled, bool visible, const Ks::IString& text, const Ks::IString& objectName,
                       const Ks::IString& tooltip, bool checked, QWidget* parent)
    : QCheckBox(parent), tooltip_(tooltip) {
    setText(Ks::toQString(text));
    setEnabled(enabled);
    setVisible(visible);
    setObjectName(Ks::toQString(objectName));
    QSizePolicy policy(QSizePolicy::Fixed, QSizePolicy::Minimum);
    policy.setHorizontalStretch(3);
    setSizePolicy(policy);
    // Needs the text set above, since the size hint is computed from it.
    setFixedHeight(minimumSizeHint().height());
    setChecked(checked);
    setMouseTracking(true);
    setAttribute(Qt::WA_Hover);
    setLayoutDirection(Qt::RightToLeft);
}

void QTCheckBox::enterEvent(QEnterEvent*) {
    // The tooltip gets the box in screen coordinates: at (100, 200) with a size of 80 x 20, the
    // corners are (100, 200) and (180, 220).
    const QPoint corner = mapToGlobal(QPoint());
    ToolTip::get()->show(tooltip_, {{corner.x(), corner.y()}, {corner.x() + width(), corner.y() + height()}},
                         {{ToolTip::position, 1}});
}

void QTCheckBox::leaveEvent(QEvent* event) {
    ToolTip::get()->hide();
    QCheckBox::leaveEvent(event);
}

/// Also hides the tooltip, which would otherwise stay when the user closes the dialog with the keyboard.
void QTCheckBox::hideEvent(QHideEvent* event) {
    ToolTip::get()->hide();
    QCheckBox::hideEvent(event);
}

void QTCheckBox::mousePressEvent(QMouseEvent* event) {
    ToolTip::get()->hide();
    QCheckBox::mousePressEvent(event);
}

}  // namespace Ku
