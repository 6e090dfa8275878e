#pragma once

class QWidget;

namespace Ku {

/// Creates a widget for the Job Status window that shows the state of the program's update and offers the
/// possible actions. It is hidden when there is no update.
QWidget* makeUpdateStatus(QWidget* parent);

}  // namespace Ku
