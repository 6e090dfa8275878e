#pragma once

#include "Platform/Base/StringTable.h"

#include <QtCore/QString>

namespace Ku {

/// A text of this library in the user's language, for widgets.
inline QString clientText(const Ks::HString& key, const Ks::HString& english) {
    return Ks::toQString(Ks::StringTable::getLocalizedString("KuClient", key, english));
}

}  // namespace Ku
