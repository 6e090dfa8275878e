#pragma once

#include "Platform/Base/Geometry.h"
#include "Platform/Base/Resource.h"

#include <QtCore/QObject>
#include <QtGui/QColor>

/// The look of single parts of the window, for code that draws or dresses widgets by itself.
namespace ToolbarFramework {

/// What a colour is for. Other numbers give the caller's own colour.
enum ETokenRole { backgroundRole = 0, borderRole = 2, textRole = 18 };

namespace Utility {

bool isDarkTheme();

QColor queryColor(int component, int toolbarStyle, int tokenRole, int state, const QColor& otherwise);
inline QColor queryComponentColor(int component, int dialogType, int tokenRole, int state,
                                  const QColor& otherwise) {
    return queryColor(component, dialogType, tokenRole, state, otherwise);
}
Ks::Color toColor(const QColor& color);
/// As CSS reads it: "rgba(11, 101, 184, 1)".
QString toRgbaString(const QColor& color);

/// The picture for the current theme: in the dark one `<name>-dark.<ending>`, where there is one.
QString convertIconThemePath(const QString& path);

/// Tells when the look has changed, after the application has its new style sheet.
class UIRefreshNotifier : public QObject {
    Q_OBJECT
public:
    static UIRefreshNotifier* get();

Q_SIGNALS:
    void uiRefreshed();
};

}  // namespace Utility

}  // namespace ToolbarFramework
