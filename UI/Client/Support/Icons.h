#pragma once

#include <QtGui/QIcon>

#include <string_view>

namespace Ks {
class ImageSetResource;
}

namespace Ku::Icons {

/// A picture by its name: one of the drawings in `UI/Client/Icons/` or, if there is none, a picture from the
/// icon theme, see `UI/Client/Resources/icons.json`. It always has the colours of the current theme.
QIcon named(std::string_view name);
/// The picture of a command, also in the colours of the theme. Null and missing pictures give an empty icon.
QIcon of(const Ks::ImageSetResource* images);
/// The picture in a file. Vector pictures also get the colours of the theme.
QIcon fromFile(const QString& path);

}  // namespace Ku::Icons
