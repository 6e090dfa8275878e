#pragma once

#include "Platform/Base/Text.h"

#include <QtCore/QUrl>

namespace Ks {

/// An address whose query variables can be changed. With `SetEncode`, a variable that is set gets encoded.
class Uri {
public:
    explicit Uri(std::string_view address = {}) : url_(toQString(address)) {}

    bool isValid() const { return url_.isValid() && !url_.isRelative(); }
    void SetQueryVariable(std::string_view name, std::string_view value);
    void SetEncode(bool encode) { encode_ = encode; }

    HString ToString() const;

    /// Escapes everything but letters, digits and "-._~".
    static HString urlencode(std::string_view text);
    /// A plus sign stays one, as in paths.
    static HString UriDecode(std::string_view text);
    /// Escapes a path for an address and leaves its slashes. A leading slash goes, so that "file:///" can be
    /// put in front of any path.
    static HString localPathEncode(std::string_view path);
    static HString base64_decode(std::string_view text);

private:
    QUrl url_;
    bool encode_ = false;
};

}  // namespace Ks
