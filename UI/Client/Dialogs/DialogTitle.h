#pragma once

class QDialog;
class QHBoxLayout;

namespace Ku {

/// The first row of a dialog: the title of its window, and a cross that rejects it. If `crossName` is null,
/// there is no cross, for questions that need an answer.
QHBoxLayout* makeDialogTitle(QDialog* dialog, const char* labelName = "titleLabel",
                             const char* crossName = "CloseButton");

}  // namespace Ku
