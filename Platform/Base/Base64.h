#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

/// Text that is not valid decodes to nothing.
class Base64 {
public:
    static HString toBase64(std::string_view bytes);
    static HString fromBase64(std::string_view text);
    /// The alphabet that needs no escaping in addresses, without padding.
    static HString encodeURLSafeBase64(std::string_view bytes);
    static HString decodeURLSafeBase64(std::string_view text);
};

/// Random identifiers, written as "xxxxxxxx-xxxx-4xxx-xxxx-xxxxxxxxxxxx".
class UuidGenerator {
public:
    static HString generateRandomUuid();
};

}  // namespace Ks
