#include "Platform/Base/Text.h"

#include <algorithm>
#include <cwctype>

namespace Ks {

IString ToIString(std::string_view utf8) {
    // Most texts are ids and names in ASCII, which need no conversion.
    if (std::ranges::all_of(utf8, [](char c) { return static_cast<unsigned char>(c) < 0x80; }))
        return {utf8.begin(), utf8.end()};
    return QString::fromUtf8(utf8.data(), qsizetype(utf8.size())).toStdWString();
}

HString ToHString(std::wstring_view wide) {
    if (std::ranges::all_of(wide, [](wchar_t c) { return c >= 0 && c < 0x80; })) {
        HString text(wide.size(), '\0');
        std::ranges::transform(wide, text.begin(), [](wchar_t c) { return char(c); });
        return text;
    }
    return QString::fromWCharArray(wide.data(), qsizetype(wide.size())).toUtf8().toStdString();
}

QString toQString(std::wstring_view wide) {
    return QString::fromWCharArray(wide.data(), qsizetype(wide.size()));
}

QString toQString(std::string_view utf8) {
    return QString::fromUtf8(utf8.data(), qsizetype(utf8.size()));
}

namespace Strings {

IString sanitizeName(std::wstring_view text) {
    return QString::fromWCharArray(text.data(), qsizetype(text.size()))
        .toHtmlEscaped()
        .replace("  ", " \u00A0")  // rich text would show only one blank
        .toStdWString();
}

IString quote(std::wstring_view word) {
    IString quoted = L"\"";
    for (const wchar_t c : word) {
        if (c == L'"' || c == L'\\')
            quoted += L'\\';
        quoted += c;
    }
    return quoted + L'"';
}

IString trimmed(std::wstring_view text) {
    while (!text.empty() && std::iswspace(std::wint_t(text.front())))
        text.remove_prefix(1);
    while (!text.empty() && std::iswspace(std::wint_t(text.back())))
        text.remove_suffix(1);
    return IString(text);
}

bool equalIgnoringCase(std::wstring_view a, std::wstring_view b) {
    // The C library's functions follow the system's language. In Turkish, "I" and "i" are different letters.
    const auto folded = [](wchar_t letter) { return QChar::toCaseFolded(char32_t(letter)); };
    return std::ranges::equal(a, b, {}, folded, folded);
}

}  // namespace Strings
}  // namespace Ks
