#pragma once

#include "Platform/Base/StringTable.h"

#include <QtCore/QString>

#include <sstream>

namespace Ku::Commands {

/// The string table of this module.
inline Ks::HString stringTableName() {
    return "KuCommands";
}

/// The text for `key` in the user's language, or the English text if there is no translation.
inline Ks::IString localizedString(const Ks::HString& key, const Ks::HString& english) {
    return Ks::StringTable::getLocalizedString(stringTableName(), key, english);
}

/// Replaces %1%, %2% … in `text` by the arguments. A translation may leave some out.
Ks::IString withArguments(const Ks::IString& text, std::initializer_list<Ks::IString> arguments);

/// The translated text with its arguments, which are wide texts and numbers.
template <class... Arguments>
requires(sizeof...(Arguments) > 0) Ks::IString
    localizedString(const Ks::HString& key, const Ks::HString& english, const Arguments&... arguments) {
    return withArguments(localizedString(key, english), {(std::wostringstream() << arguments).str()...});
}

/// The same for widgets.
template <class... Arguments>
QString localizedQString(const Ks::HString& key, const Ks::HString& english, const Arguments&... arguments) {
    return Ks::toQString(localizedString(key, english, arguments...));
}

}  // namespace Ku::Commands
