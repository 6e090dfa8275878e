#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

/// Converts bytes to Base64 and back. A text that isn't valid Base64 gives an empty result.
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
