#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

/// Returns an empty result for a text that isn't valid.
class Base64 {
public:
    static HString toBase64(std::string_view bytes);
    static HString fromBase64(std::string_view text);
    /// Uses the alphabet for URLs, without padding, so that nothing has to be escaped.
    static HString encodeURLSafeBase64(std::string_view bytes);
    static HString decodeURLSafeBase64(std::string_view text);
};

/// Random identifiers, written as "xxxxxxxx-xxxx-4xxx-xxxx-xxxxxxxxxxxx".
class UuidGenerator {
public:
    static HString generateRandomUuid();
};

}  // namespace Ks
