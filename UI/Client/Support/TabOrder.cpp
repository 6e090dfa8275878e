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

/// Qt moves panels that are behind another tab out of the window. The user couldn't see the focus there.
bool isBeyondEdge(const QWidget* widget) {
    while (widget && !widget->isWindow() && widget->geometry().right() >= 0)
        widget = widget->parentWidget();
    return widget && !widget->isWindow();
}

}  // namespace

void orderTabStops(const QList<QWidget*>& widgets) {
    QList<QWidget*> stops;
    for (QWidget* widget : widgets)
        collect(widget, stops);
    for (qsizetype i = 1; i < stops.size(); ++i)
        QWidget::setTabOrder(stops[i - 1], stops[i]);
}

bool moveFocus(QWidget* window, bool next) {
    // Qt's own function also stops at widgets that pass the focus on to one inside, which `orderTabStops`
    // leaves where they are. From there it would go on behind the inner one, and skip all between them.
    const auto isStop = [window](const QWidget* widget) {
        return !widget->focusProxy() && widget->focusPolicy() & Qt::TabFocus && widget->isEnabled() &&
               widget->isVisibleTo(window) && !isBeyondEdge(widget);
    };
    QWidget* const from = window->focusWidget() ? window->focusWidget() : window;
    QWidget* to = from;
    do
        to = next ? to->nextInFocusChain() : to->previousInFocusChain();
    while (to != from && !isStop(to));
    if (to != from)
        to->setFocus(next ? Qt::TabFocusReason : Qt::BacktabFocusReason);
    return to != from;
}

}  // namespace Ku
