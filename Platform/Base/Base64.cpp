/*
 * Wraps Qt's Base64 and UUID functions for the program's own strings; both decoders share one
 * strict helper.
 */
#include "Platform/Base/Base64.h"

namespace Ks {

namespace {

// Without the abort option, Qt would skip invalid characters and return the rest. The empty result
// for an error looks the same as that for an empty text.
HString decoded(std::string_view text, QByteArray::Base64Options options) {
    const auto result = QByteArray::fromBase64Encoding(QByteArray(text.data(), qsizetype(text.size())),
                                                       options | QByteArray::AbortOnBase64DecodingErrors);
    return result ? (*result).toStdString() : HString();
}

// The array doesn't copy the bytes, so they must outlive it.
QByteArray view(std::string_view bytes) {
    return QByteArray::fromRawData(bytes.data(), qsizetype(bytes.size()));
}

}  // namespace

HString Base64::toBase64(std::string_view bytes) {
    return view(bytes).toBase64().toStdString();
}

HString Base64::fromBase64(std::string_view text) {
    return decoded(text, QByteArray::Base64Encoding);
}

HString Base64::encodeURLSafeBase64(std::string_view bytes) {
    return view(bytes).toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals).toStdString();
}

HString Base64::decodeURLSafeBase64(std::string_view text) {
    return decoded(text, QByteArray::Base64UrlEncoding);
}

HString UuidGenerator::generateRandomUuid() {
    return QUuid::createUuid().toString(QUuid::WithoutBraces).toStdString();
}

}  // namespace Ks
