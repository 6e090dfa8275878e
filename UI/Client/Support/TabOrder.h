#pragma once

#include <QtCore/QList>

class QWidget;

namespace Ku {

/// Makes the Tab key go through these widgets, and the widgets inside them, in reading order. By default, Qt
/// uses the order in which they were created.
void orderTabStops(const QList<QWidget*>& widgets);

/// Moves the focus to the next or previous stop of the Tab key in the window. Returns false if there is no
/// other.
bool moveFocus(QWidget* window, bool next);

}  // namespace Ku
