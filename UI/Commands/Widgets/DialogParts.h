#pragma once

#include <QtCore/QString>

class QDialog;
class QHBoxLayout;
class QLabel;
class QPlainTextEdit;
class QPushButton;
class QVBoxLayout;
class QWidget;

/// The parts that small dialogs are made of, so that they all look alike.
namespace Ku::DialogParts {

/// Gives a dialog its title and the column for its contents. The dialog takes the size of these.
QVBoxLayout* addHeader(QDialog* dialog, const QString& title, int width,
                       const char* closeButtonName = "CloseButton");
/// The first row of a dialog whose contents reach its edges.
QWidget* makeHeader(QDialog* dialog, const char* labelName, const char* closeButtonName);
/// Wrapped rich text: names go through Strings::sanitizeName first.
QLabel* addText(QVBoxLayout* column, const QString& text);
/// The last row; buttons stand at its right end.
QHBoxLayout* addButtonRow(QVBoxLayout* column);
QPushButton* addButton(QHBoxLayout* row, const char* objectName, const QString& text, bool isDefault = false);
/// The last row with "cancel" and "okButton", which reject and accept the dialog. Returns the second.
QPushButton* addOkAndCancel(QVBoxLayout* column, const QString& okText);
void enableWhileFilled(QPushButton* button, QPlainTextEdit* text);
/// Presses the button with this object name, for a transcript that is being replayed.
void replayClick(const QDialog* dialog, const QString& objectName);
/// Runs a dialog for a replay, where nobody else would close it: `click` is called as soon as it is ready,
/// and a dialog that is still open a while later is rejected. Returns its result.
int replay(QDialog& dialog, const std::function<bool()>& isReady, const std::function<void()>& click);

}  // namespace Ku::DialogParts
