#pragma once

#include "Platform/Base/Text.h"

#include <QtCore/QUrl>

namespace Ks {

/// An address whose query variables can be changed. After `SetEncode(true)`, new values are encoded.
class Uri {
public:
    explicit Uri(std::string_view address = {}) : url_(toQString(address)) {}

    bool isValid() const { return url_.isValid() && !url_.isRelative(); }
    void SetQueryVariable(std::string_view name, std::string_view value);
    void SetEncode(bool encode) { encode_ = encode; }

    HString ToString() const;

    /// Escapes all characters but letters, digits and "-._~".
    static HString urlencode(std::string_view text);
    /// Doesn't change plus signs, which stand for themselves in paths.
    static HString UriDecode(std::string_view text);
    /// Escapes a path but not its slashes and colons. Removes slashes at the beginning, so that the result
    /// can be appended to "file:///".
    static HString localPathEncode(std::string_view path);
    static HString base64_decode(std::string_view text);

private:
    QUrl url_;
    bool encode_ = false;
};

}  // namespace Ks
