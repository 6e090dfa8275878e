#pragma once

#include "Platform/Base/Text.h"

#include <QtCore/QString>

namespace Ku {

class QTStyleSheetMgr {
public:
    /// Fills the theme's values into a style sheet: `designToken(surface, #FFFFFF)` becomes the colour of
    /// that name, or the given one where the theme has none. `id` names the sheet in the log.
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
