#pragma once

#include <string>
#include <string_view>

class QString;

namespace Ks {

/// Texts for users, and most paths that are passed as texts, are wide texts. Texts for files and pages, and
/// keys, are UTF-8.
using IString = std::wstring;
using HString = std::string;

IString ToIString(std::string_view utf8);
HString ToHString(std::wstring_view wide);
QString toQString(std::wstring_view wide);
QString toQString(std::string_view utf8);

namespace Strings {

/// Escapes a text, so that rich text or HTML can contain it.
IString sanitizeName(std::wstring_view text);

/// Puts quotes around a word and escapes it, so that a text command reads the same word.
IString quote(std::wstring_view word);

IString trimmed(std::wstring_view text);
bool equalIgnoringCase(std::wstring_view a, std::wstring_view b);

}  // namespace Strings
}  // namespace Ks
