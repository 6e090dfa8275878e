#pragma once

#include <QtCore/QList>

class QWidget;

namespace Ku {

/// Has the Tab key go through these widgets, and all that they hold, as one reads them. Left to Qt, it would
/// follow the order in which they were made.
void orderTabStops(const QList<QWidget*>& widgets);

}  // namespace Ku
