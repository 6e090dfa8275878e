#pragma once

#include <QtGui/QIcon>

#include <string_view>

namespace Ks {
class ImageSetResource;
}

namespace Ku::Icons {

/// One of the window's own pictures, or of the theme's that `Resources/icons.json` names, in the colours of
/// the theme, also after it changes.
QIcon named(std::string_view name);
/// The picture of a command, in the same way. Null and missing pictures give an empty icon.
QIcon of(const Ks::ImageSetResource* images);
/// The picture in a file; a vector picture in the same way.
QIcon fromFile(const QString& path);

}  // namespace Ku::Icons
