#pragma once

#include "Platform/Base/StringTable.h"

#include <QtCore/QString>

namespace Ku {

/// A text of this library in the user's language.
inline Ks::IString clientString(const Ks::HString& key, const Ks::HString& english) {
    return Ks::StringTable::getLocalizedString("KuClient", key, english);
}

/// Returns the same text as a QString, for widgets.
inline QString clientText(const Ks::HString& key, const Ks::HString& english) {
    return Ks::toQString(clientString(key, english));
}

}  // namespace Ku
