#pragma once

#include "Platform/Base/Text.h"

#include <vector>

namespace Ks {

/// An address taken apart. Query variables are kept as they stand in the address: `urldecode` reads one,
/// and with `SetEncode` a variable that is set gets encoded.
class Uri {
public:
    using QueryList = std::vector<std::pair<HString, HString>>;

    explicit Uri(std::string_view address = {});

    bool isValid() const { return !scheme_.empty(); }
    const HString& GetScheme() const { return scheme_; }
    /// Small letters; empty for files.
    const HString& GetHost() const { return host_; }
    const HString& GetPort() const { return port_; }
    const HString& GetPath() const { return path_; }
    const HString& GetFragment() const { return fragment_; }
    void SetPath(std::string_view path) { path_ = path; }

    HString GetQueryVariable(std::string_view name) const;
    bool HasQueryVariable(std::string_view name) const;
    void SetQueryVariable(std::string_view name, std::string_view value);
    void RemoveQueryVariable(std::string_view name);
    const QueryList& GetQueryList() const { return query_; }
    void SetEncode(bool encode) { encode_ = encode; }

    HString ToString() const;

    /// Escapes everything but letters, digits and "-._~".
    static HString urlencode(std::string_view text);
    static HString UriEncode(std::string_view text) { return urlencode(text); }
    /// A plus sign stays one, as in paths.
    static HString UriDecode(std::string_view text);
    /// As in query variables, where a plus sign stands for a blank.
    static HString urldecode(std::string_view text);
    /// Escapes a path for an address and leaves its slashes. A leading slash goes, so that "file:///" can be
    /// put in front of any path.
    static HString localPathEncode(std::string_view path);
    static HString base64_decode(std::string_view text);

private:
    HString scheme_, user_, host_, port_, path_, fragment_;
    QueryList query_;
    bool encode_ = false;
};

}  // namespace Ks
