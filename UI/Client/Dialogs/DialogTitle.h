#pragma once

class QDialog;
class QHBoxLayout;

namespace Ku {

/// The first row of a dialog: the title of its window, and a cross that rejects it. Questions that need an
/// answer pass no name for the cross, and have none.
QHBoxLayout* makeDialogTitle(QDialog* dialog, const char* labelName = "titleLabel",
                             const char* crossName = "CloseButton");

}  // namespace Ku
