#pragma once

class QWidget;

namespace Ku {

/// A strip for the Job Status window that tells how far the program's update is, and offers what can be done
/// about it. It is hidden while there is none.
QWidget* makeUpdateStatus(QWidget* parent);

}  // namespace Ku
