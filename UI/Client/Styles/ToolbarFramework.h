#pragma once

#include "Platform/Base/Geometry.h"
#include "Platform/Base/Resource.h"

#include <QtCore/QObject>
#include <QtGui/QColor>

/// Colours and pictures of the window, for code that draws widgets itself.
namespace ToolbarFramework {

/// The purpose of a colour, for the parameter `tokenRole` of `queryColor`. For other numbers, that function
/// returns `otherwise`. It ignores `component`, `toolbarStyle` and `state`.
enum ETokenRole { backgroundRole = 0, borderRole = 2, textRole = 18 };

namespace Utility {

bool isDarkTheme();

QColor queryColor(int component, int toolbarStyle, int tokenRole, int state, const QColor& otherwise);
inline QColor queryComponentColor(int component, int dialogType, int tokenRole, int state,
                                  const QColor& otherwise) {
    return queryColor(component, dialogType, tokenRole, state, otherwise);
}
Ks::Color toColor(const QColor& color);
/// In the form of CSS: "rgba(11, 101, 184, 1)".
QString toRgbaString(const QColor& color);

/// The picture for the current theme. In dark themes this is `<name>-dark.<ending>` if it exists.
QString convertIconThemePath(const QString& path);

/// Emits a signal when the theme has changed, after the application has its new style sheet.
class UIRefreshNotifier : public QObject {
    Q_OBJECT
public:
    static UIRefreshNotifier* get();

Q_SIGNALS:
    void uiRefreshed();
};

}  // namespace Utility

}  // namespace ToolbarFramework
