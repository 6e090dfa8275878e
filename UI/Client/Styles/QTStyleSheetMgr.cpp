/*
 * Replaces each `designToken(...)` in a sheet in one pass from front to back. Inserted values are
 * not searched again.
 */
#include "UI/Client/Styles/QTStyleSheetMgr.h"

#include "Platform/Base/Log.h"
#include "UI/Client/Styles/Theme.h"

namespace Ku {

QString QTStyleSheetMgr::compile(const QString& sheet, const QString& id) {
    // The first group is the name, the second the optional fallback, which may contain commas but
    // no parentheses.
    static const QRegularExpression token(R"(designToken\(\s*([^,()]+?)\s*(?:,\s*([^()]*?)\s*)?\))");
    QString result;
    qsizetype done = 0;
    for (auto found = token.globalMatch(sheet); found.hasNext();) {
        const auto match = found.next();
        const QString value = Theme::get()->text(match.captured(1).toStdString(), match.captured(2));
        if (value.isEmpty()) {
            Ks::appLog(Ks::LogType::warning, "Style sheet " + id.toStdString() +
                                                 " asks for the unknown value " +
                                                 match.captured(1).toStdString());
        }
        // `done` is the end of the text copied so far.
        result += sheet.mid(done, match.capturedStart() - done) + value;
        done = match.capturedEnd();
    }
    return result + sheet.mid(done);
}

}  // namespace Ku
