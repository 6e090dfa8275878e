#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

/// How texts are written into addresses, and read from them.
class Uri {
public:
    /// Escapes everything but letters, digits and "-._~".
    static HString urlencode(std::string_view text);
    /// A plus sign stays one, as in paths.
    static HString UriDecode(std::string_view text);
    /// Escapes a path for an address and leaves its slashes. A leading slash goes, so that "file:///" can be
    /// put in front of any path.
    static HString localPathEncode(std::string_view path);
    static HString base64_decode(std::string_view text);
};

}  // namespace Ks
