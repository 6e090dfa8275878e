#include "UI/Client/Support/TabOrder.h"

#include <QtWidgets/QLayout>
#include <QtWidgets/QWidget>

namespace Ku {

namespace {

void collect(QWidget* widget, QList<QWidget*>& stops);

void collect(QLayoutItem* item, QList<QWidget*>& stops) {
    if (item->widget())
        collect(item->widget(), stops);
    for (int i = 0; item->layout() && i < item->layout()->count(); ++i)
        collect(item->layout()->itemAt(i), stops);
}

void collect(QWidget* widget, QList<QWidget*>& stops) {
    // Some widgets, such as the views of web pages, pass the focus on to a widget inside, which is a stop of
    // its own. Moving the outer one would damage Qt's list if the inner one isn't directly behind it.
    if (!widget->focusProxy() && widget->focusPolicy() & Qt::TabFocus)
        stops << widget;
    if (widget->layout())
        return collect(static_cast<QLayoutItem*>(widget->layout()), stops);
    for (QWidget* child : widget->findChildren<QWidget*>(Qt::FindDirectChildrenOnly)) {
        if (!child->isWindow())
            collect(child, stops);
    }
}

}  // namespace

void orderTabStops(const QList<QWidget*>& widgets) {
    QList<QWidget*> stops;
    for (QWidget* widget : widgets)
        collect(widget, stops);
    for (qsizetype i = 1; i < stops.size(); ++i)
        QWidget::setTabOrder(stops[i - 1], stops[i]);
}

}  // namespace Ku
