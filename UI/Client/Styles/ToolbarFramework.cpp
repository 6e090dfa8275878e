/*
 * Gives code that draws widgets itself the colours and pictures of the current theme. Queries go
 * to `Theme` at each call, so callers should ask again after `uiRefreshed`.
 */
#include "UI/Client/Styles/ToolbarFramework.h"

#include "UI/Client/Styles/Theme.h"

namespace ToolbarFramework::Utility {

bool isDarkTheme() {
    return Ku::Theme::get()->isDark();
}

QColor queryColor(int, int, int tokenRole, int, const QColor& otherwise) {
    const char* const name = tokenRole == backgroundRole ? "surface"
                             : tokenRole == borderRole   ? "line"
                             : tokenRole == textRole     ? "text"
                                                         : "";
    return Ku::Theme::get()->color(name, otherwise);
}

Ks::Color toColor(const QColor& color) {
    return {float(color.redF()), float(color.greenF()), float(color.blueF()), float(color.alphaF())};
}

// Red, green and blue are whole numbers up to 255, but alpha runs from 0 to 1 with three
// significant digits: 128 becomes 0.502.
QString toRgbaString(const QColor& color) {
    return QStringLiteral("rgba(%1, %2, %3, %4)")
        .arg(color.red())
        .arg(color.green())
        .arg(color.blue())
        .arg(color.alphaF(), 0, 'g', 3);
}

QString convertIconThemePath(const QString& path) {
    const auto dot = path.lastIndexOf('.');
    // Paths without an ending are returned unchanged, as there is no place for "-dark".
    if (!isDarkTheme() || dot < 0)
        return path;
    const QString dark = path.left(dot) + "-dark" + path.mid(dot);
    return QFile::exists(dark) ? dark : path;
}

UIRefreshNotifier* UIRefreshNotifier::get() {
    static auto* instance = new UIRefreshNotifier;
    return instance;
}

}  // namespace ToolbarFramework::Utility
