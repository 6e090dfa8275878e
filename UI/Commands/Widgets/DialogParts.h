#pragma once

#include <QtCore/QString>

class QDialog;
class QHBoxLayout;
class QLabel;
class QPlainTextEdit;
class QPushButton;
class QVBoxLayout;
class QWidget;

/// The parts of small dialogs, which make them all look alike.
namespace Ku::DialogParts {

/// Adds a title and returns the column for the contents. The dialog gets the size of its contents.
QVBoxLayout* addHeader(QDialog* dialog, const QString& title, int width,
                       const char* closeButtonName = "CloseButton");
/// Makes a header with its own margins, for a dialog whose layout has none.
QWidget* makeHeader(QDialog* dialog, const char* labelName, const char* closeButtonName);
/// Adds rich text, which is wrapped at the end of a line. Names have to be escaped with
/// Strings::sanitizeName.
QLabel* addText(QVBoxLayout* column, const QString& text);
/// Adds the last row, for buttons at its right end.
QHBoxLayout* addButtonRow(QVBoxLayout* column);
QPushButton* addButton(QHBoxLayout* row, const char* objectName, const QString& text, bool isDefault = false);
/// Adds the last row with "cancel" and "okButton", which reject and accept the dialog. Returns the latter.
QPushButton* addOkAndCancel(QVBoxLayout* column, const QString& okText);
void enableWhileFilled(QPushButton* button, QPlainTextEdit* text);
/// Presses the button with this object name for a script.
void replayClick(const QDialog* dialog, const QString& objectName);
/// Runs a dialog for a script. `click` is called when the dialog is ready, or after 30 seconds in any case.
/// If the dialog is still open five seconds later, it is rejected. Returns the result of the dialog.
int replay(QDialog& dialog, const std::function<bool()>& isReady, const std::function<void()>& click);

}  // namespace Ku::DialogParts
