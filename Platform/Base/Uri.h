#pragma once

#include "Platform/Base/Text.h"

#include <QtCore/QUrl>

namespace Ks {

/// An address taken apart. Query variables are kept as they stand in the address: `urldecode` reads one,
/// and with `SetEncode` a variable that is set gets encoded.
class Uri {
public:
    explicit Uri(std::string_view address = {}) : url_(toQString(address)) {}

    bool isValid() const { return url_.isValid() && !url_.isRelative(); }
    /// Small letters; empty for files.
    HString GetHost() const { return url_.host().toStdString(); }

    HString GetQueryVariable(std::string_view name) const;
    void SetQueryVariable(std::string_view name, std::string_view value);
    void SetEncode(bool encode) { encode_ = encode; }

    HString ToString() const;

    /// Escapes everything but letters, digits and "-._~".
    static HString urlencode(std::string_view text);
    /// A plus sign stays one, as in paths.
    static HString UriDecode(std::string_view text);
    /// As in query variables, where a plus sign stands for a blank.
    static HString urldecode(std::string_view text);
    /// Escapes a path for an address and leaves its slashes. A leading slash goes, so that "file:///" can be
    /// put in front of any path.
    static HString localPathEncode(std::string_view path);
    static HString base64_decode(std::string_view text);

private:
    QUrl url_;
    bool encode_ = false;
};

}  // namespace Ks
