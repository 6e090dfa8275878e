#pragma once

#include "Platform/Base/StringTable.h"

#include <boost/format.hpp>

namespace Ku::Commands {

/// The string table of this module.
inline Ks::HString stringTableName() {
    return "KuCommands";
}

/// The text for `key` in the user's language. `english` stands in while there is no translation.
inline Ks::IString localizedString(const Ks::HString& key, const Ks::HString& english) {
    return Ks::StringTable::getLocalizedString(stringTableName(), key, english, false);
}

/// The same with %1%, %2% … replaced by the arguments.
template <class... Arguments>
requires(sizeof...(Arguments) > 0) Ks::IString
    localizedString(const Ks::HString& key, const Ks::HString& english, const Arguments&... arguments) {
    boost::wformat format(localizedString(key, english));
    // A translation may leave something out.
    format.exceptions(boost::io::no_error_bits);
    return (format % ... % arguments).str();
}

}  // namespace Ku::Commands
