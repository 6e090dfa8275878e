#pragma once

#include <string>
#include <string_view>

class QString;

namespace Ks {

/// Texts for people and paths are wide, texts for files, pages and keys are UTF-8.
using IString = std::wstring;
using HString = std::string;

IString ToIString(std::string_view utf8);
HString ToHString(std::wstring_view wide);
QString toQString(std::wstring_view wide);
QString toQString(std::string_view utf8);

namespace Strings {

/// Makes a text safe to show inside rich text or HTML.
IString sanitizeName(std::wstring_view text);

/// Puts a word into quotes so that the text-command parser reads back exactly this word.
IString quote(std::wstring_view word);

/// Takes the quotes off again.
IString unquote(std::wstring_view text);

IString trimmed(std::wstring_view text);
bool equalIgnoringCase(std::wstring_view a, std::wstring_view b);

}  // namespace Strings
}  // namespace Ks
