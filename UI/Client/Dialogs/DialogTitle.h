#pragma once

class QDialog;
class QHBoxLayout;

namespace Ku {

/// The first row of a dialog: its window's title, and a cross that rejects it. Questions pass no name for the
/// cross, since they want an answer.
QHBoxLayout* makeDialogTitle(QDialog* dialog, const char* labelName = "titleLabel",
                             const char* crossName = "CloseButton");

}  // namespace Ku
