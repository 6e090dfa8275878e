/*
 * Changes query variables of an address and converts between plain and percent-encoded text, using
 * Qt for both.
 */
#include "Platform/Base/Uri.h"

#include "Platform/Base/Base64.h"

namespace Ks {

namespace {

HString encoded(std::string_view text, const char* except) {
    return QByteArray(text.data(), qsizetype(text.size())).toPercentEncoding(except).toStdString();
}

}  // namespace

// Replaces all values that the variable had. The new one goes to the end of the query.
void Uri::SetQueryVariable(std::string_view name, std::string_view value) {
    QUrlQuery query(url_);
    query.removeAllQueryItems(toQString(name));
    query.addQueryItem(toQString(name), toQString(encode_ ? urlencode(value) : HString(value)));
    url_.setQuery(query);
}

HString Uri::ToString() const {
    return isValid() ? url_.toEncoded().toStdString() : HString();
}

HString Uri::urlencode(std::string_view text) {
    return encoded(text, "");
}

HString Uri::UriDecode(std::string_view text) {
    return QByteArray::fromPercentEncoding(QByteArray(text.data(), qsizetype(text.size()))).toStdString();
}

// "/home/a b" becomes "home/a%20b".
HString Uri::localPathEncode(std::string_view path) {
    while (path.starts_with('/'))
        path.remove_prefix(1);
    return encoded(path, "/:");
}

// Decodes Base64, not percent signs, and passes the text on unchanged.
HString Uri::base64_decode(std::string_view text) {
    return Base64::fromBase64(text);
}

}  // namespace Ks
