#pragma once

#include "UI/Client/Windows/WorkspaceWindow.h"

#include <QtWidgets/QWidget>

namespace Ku::Utility::UI {

/// The parent window for dialogs; null before there is one.
inline QWidget* topLevelWidget() {
    return qobject_cast<QWidget*>(qObject(WorkspaceWindow::activeWorkspaceWindow()));
}

}  // namespace Ku::Utility::UI
