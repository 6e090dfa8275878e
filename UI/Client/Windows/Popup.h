#pragma once

class QWidget;

namespace Ku {

/// Shows a widget of the type `Qt::Popup` at the mouse, within its window, and deletes it when it closes. A
/// click beside it closes it and also goes on to what the user has clicked, so that the next key applies to
/// that.
void showPopup(QWidget* popup);

}  // namespace Ku
