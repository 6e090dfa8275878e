#pragma once

#include "Platform/Base/Json.h"

#include <QtCore/QString>
#include <QtGui/QColor>
#include <QtGui/QPixmap>

namespace Ku {

/// The colours and sizes of the chosen theme, by the names in `light.json` and `dark.json`: "surface",
/// "quiet", "control-height" … Widgets take their colours from here, so that they change with the theme.
class Theme {
public:
    static Theme* get();

    bool isDark() const { return dark_; }
    /// These return `otherwise` if the theme has no value with this name.
    QColor color(std::string_view name, const QColor& otherwise = {}) const;
    int size(std::string_view name, int otherwise = 0) const;
    /// The value as it stands in the file.
    QString text(std::string_view name, const QString& otherwise = {}) const;

    /// One of the small pictures beside the theme files, in the theme's colours: "warning", "close" …
    QPixmap picture(const QString& name, int size) const;

    /// All colours and sizes as a style sheet for pages: `:root { --surface: #FFFFFF; … }`.
    Ks::HString cssVariables() const;

    /// Gives the application this look, now and whenever the theme option changes. Called at the start,
    /// before and after the modules are loaded.
    void apply();

private:
    Theme();
    void load();
    void dress() const;

    bool dark_ = false;
    Ks::JSONNode values_;
    const Ks::JSONNode names_;
};

}  // namespace Ku
