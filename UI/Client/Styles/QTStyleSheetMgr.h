#pragma once

#include "Platform/Base/Text.h"

#include <QtCore/QString>

namespace Ku {

class QTStyleSheetMgr {
public:
    /// Inserts the theme's values into a style sheet. `designToken(surface, #FFFFFF)` becomes the colour with
    /// this name, or the given colour if the theme has none. `id` is the sheet's name in the log.
    static QString compile(const QString& sheet, const QString& id = {});
    static QString compile(std::string_view sheet, std::string_view id = {}) {
        return compile(QString::fromUtf8(sheet.data(), qsizetype(sheet.size())),
                       QString::fromUtf8(id.data(), qsizetype(id.size())));
    }
    static QString compile(const char* sheet, const char* id = "") {
        return compile(std::string_view(sheet), std::string_view(id));
    }
};

}  // namespace Ku
