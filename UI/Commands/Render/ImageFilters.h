#pragma once

#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

/// A file type for pictures and films.
struct ImageFileType {
    std::wstring_view extension;
    const char *key, *label;

    /// The filter for file dialogs.
    Ks::IString filter() const {
        return localizedString(key, label) + L" (*" + Ks::IString(extension) + L")";
    }
};

inline constexpr ImageFileType pngFiles{L".png", "SaveImageAsPNG", "PNG files"},
    jpgFiles{L".jpg", "SaveImageAsJPG", "JPG files"}, tiffFiles{L".tif", "SaveImageAsTIFF", "TIFF files"};

}  // namespace Ku::Commands
