#pragma once

#include "UI/Client/Windows/WorkspaceWindow.h"

#include <QtWidgets/QWidget>

namespace Ku::Utility::UI {

/// The parent window for dialogs. If there is no window yet, the first one is made. Null only without a user
/// interface, and when the program ends.
inline QWidget* topLevelWidget() {
    return qobject_cast<QWidget*>(qObject(WorkspaceWindow::activeWorkspaceWindow()));
}

}  // namespace Ku::Utility::UI
