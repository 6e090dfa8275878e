#include "Platform/Base/Uri.h"

#include "Platform/Base/Base64.h"

namespace Ks {

namespace {

HString lowered(std::string_view text) {
    return QString::fromUtf8(text.data(), qsizetype(text.size())).toLower().toStdString();
}

/// Takes what follows the first `mark` off the text.
HString takeAfter(std::string_view& text, char mark) {
    const auto at = text.find(mark);
    if (at == std::string_view::npos)
        return {};
    const HString rest(text.substr(at + 1));
    text = text.substr(0, at);
    return rest;
}

HString encoded(std::string_view text, const char* except) {
    return QByteArray(text.data(), qsizetype(text.size())).toPercentEncoding(except).toStdString();
}

}  // namespace

Uri::Uri(std::string_view address) {
    fragment_ = takeAfter(address, '#');
    const HString query = takeAfter(address, '?');
    const auto colon = address.find(':');
    if (colon == std::string_view::npos || address.find('/') < colon)
        return;
    scheme_ = lowered(address.substr(0, colon));
    address.remove_prefix(colon + 1);
    if (address.starts_with("//")) {
        address.remove_prefix(2);
        const auto slash = std::min(address.find('/'), address.size());
        std::string_view authority = address.substr(0, slash);
        address.remove_prefix(slash);
        if (const auto at = authority.rfind('@'); at != std::string_view::npos) {
            user_ = authority.substr(0, at);
            authority.remove_prefix(at + 1);
        }
        const auto portMark = authority.rfind(':');
        if (portMark != std::string_view::npos && authority.find(']', portMark) == std::string_view::npos) {
            port_ = authority.substr(portMark + 1);
            authority = authority.substr(0, portMark);
        }
        host_ = lowered(authority);
    }
    path_ = address;
    for (std::string_view rest = query; !rest.empty();) {
        const auto end = std::min(rest.find('&'), rest.size());
        std::string_view name = rest.substr(0, end);
        rest.remove_prefix(std::min(end + 1, rest.size()));
        if (name.empty())
            continue;
        const HString value = takeAfter(name, '=');
        query_.emplace_back(name, value);
    }
}

HString Uri::GetQueryVariable(std::string_view name) const {
    for (const auto& [key, value] : query_) {
        if (key == name)
            return value;
    }
    return {};
}

bool Uri::HasQueryVariable(std::string_view name) const {
    return std::any_of(query_.begin(), query_.end(),
                       [name](const auto& entry) { return entry.first == name; });
}

void Uri::SetQueryVariable(std::string_view name, std::string_view value) {
    const HString text = encode_ ? urlencode(value) : HString(value);
    const auto found =
        std::find_if(query_.begin(), query_.end(), [name](const auto& entry) { return entry.first == name; });
    if (found != query_.end())
        found->second = text;
    else
        query_.emplace_back(name, text);
}

void Uri::RemoveQueryVariable(std::string_view name) {
    std::erase_if(query_, [name](const auto& entry) { return entry.first == name; });
}

HString Uri::ToString() const {
    if (!isValid())
        return {};
    HString text = scheme_ + ":";
    if (!host_.empty() || scheme_ == "file")
        text += "//" + (user_.empty() ? "" : user_ + "@") + host_ + (port_.empty() ? "" : ":" + port_);
    text += path_;
    char separator = '?';
    for (const auto& [name, value] : query_) {
        text += separator + name + "=" + value;
        separator = '&';
    }
    return fragment_.empty() ? text : text + "#" + fragment_;
}

HString Uri::urlencode(std::string_view text) {
    return encoded(text, "");
}

HString Uri::UriDecode(std::string_view text) {
    return QByteArray::fromPercentEncoding(QByteArray(text.data(), qsizetype(text.size()))).toStdString();
}

HString Uri::urldecode(std::string_view text) {
    HString spaced(text);
    std::replace(spaced.begin(), spaced.end(), '+', ' ');
    return UriDecode(spaced);
}

HString Uri::localPathEncode(std::string_view path) {
    while (path.starts_with('/'))
        path.remove_prefix(1);
    return encoded(path, "/:");
}

HString Uri::base64_decode(std::string_view text) {
    return Base64::fromBase64(text);
}

}  // namespace Ks
