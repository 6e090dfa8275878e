#include "Platform/Data/Service/Records.h"

#include <QtCore/QString>

#include <charconv>
#include <map>

namespace Ks::Store {

namespace {

constexpr std::string_view lineagePrefix = "urn:varn.local:lineage:";
constexpr std::string_view versionPrefix = "urn:varn.local:file:vf.";
constexpr std::string_view folderPrefix = "urn:varn.local:folder:co.";
constexpr std::string_view configurationsPrefix = "urn:varn.local:folder:co.configurations.";
constexpr std::string_view versionMark = "?version=";

}  // namespace

Time now() {
    return std::chrono::duration_cast<std::chrono::milliseconds>(
               std::chrono::system_clock::now().time_since_epoch())
        .count();
}

HString newId() {
    return QUuid::createUuid().toString(QUuid::Id128).toStdString();
}

HString newLineageId() {
    return HString(lineagePrefix) + QUuid::createUuid().toString(QUuid::WithoutBraces).toStdString();
}

HString derivedLineageId(const HString& lineageId, const HString& purpose) {
    const QUuid id = QUuid::createUuidV5(QUuid(), toQString(lineageId + purpose));
    return HString(lineagePrefix) + id.toString(QUuid::WithoutBraces).toStdString();
}

HString newFolderId() {
    return HString(folderPrefix) + newId();
}

HString derivedFolderId(const HString& parentId, const HString& purpose) {
    const QUuid id = QUuid::createUuidV5(QUuid(), toQString(parentId + purpose));
    return HString(folderPrefix) + id.toString(QUuid::Id128).toStdString();
}

HString versionId(std::string_view lineageId, int number) {
    if (!isLineageId(lineageId) || number < 1)
        return {};
    HString id(versionPrefix);
    return id.append(lineageId.substr(lineagePrefix.size()))
        .append(versionMark)
        .append(std::to_string(number));
}

HString lineageOfVersion(std::string_view versionId) {
    if (!isVersionId(versionId))
        return {};
    const auto end = versionId.rfind(versionMark);
    return HString(lineagePrefix) +
           HString(versionId.substr(versionPrefix.size(), end - versionPrefix.size()));
}

HString lineageOf(std::string_view urn) {
    return isVersionId(urn) ? lineageOfVersion(urn) : HString(urn);
}

int numberOfVersion(std::string_view versionId) {
    const auto mark = versionId.rfind(versionMark);
    if (!versionId.starts_with(versionPrefix) || mark == std::string_view::npos)
        return 0;
    const char* end = versionId.data() + versionId.size();
    int number = 0;
    const auto [stop, error] = std::from_chars(versionId.data() + mark + versionMark.size(), end, number);
    return error == std::errc() && stop == end ? number : 0;
}

bool isVersionId(std::string_view text) {
    return numberOfVersion(text) > 0;
}

bool isLineageId(std::string_view text) {
    return text.starts_with(lineagePrefix) && text.size() > lineagePrefix.size();
}

bool isFolderId(std::string_view text) {
    return text.starts_with(folderPrefix) && text.size() > folderPrefix.size();
}

HString configurationFolderId(std::string_view lineageId) {
    return isLineageId(lineageId)
               ? HString(configurationsPrefix) + HString(lineageId.substr(lineagePrefix.size()))
               : HString();
}

bool isConfigurationFolder(std::string_view folderId) {
    return folderId.starts_with(configurationsPrefix);
}

HString designOfConfigurations(std::string_view folderId) {
    return isConfigurationFolder(folderId)
               ? HString(lineagePrefix) + HString(folderId.substr(configurationsPrefix.size()))
               : HString();
}

HString Item::tipVersionId() const {
    return versionId(id, tipVersion);
}

HString mimeTypeOf(std::string_view extension) {
    static const std::map<std::string_view, const char*> types = {
        {"v3d", "application/vnd.varnholt.veltra"},
        {"vcam", "application/vnd.varnholt.vcam"},
        {"vsim", "application/vnd.varnholt.vsim"},
        {"v2d", "application/vnd.varnholt.veltradoc"},
        {"v2t", "application/vnd.varnholt.veltradrawingtemplate"},
        {"vbrd", "application/vnd.varnholt.veltrabrd"},
        {"vsch", "application/vnd.varnholt.veltrasch"},
        {"vprj", "application/vnd.varnholt.veltraprj"},
        {"vlbr", "application/vnd.varnholt.veltralbr"},
        {"pdf", "application/pdf"},
        {"xls", "application/xls"},
        {"xlsx", "application/xls"},
        {"doc", "application/doc"},
        {"docx", "application/doc"},
        {"png", "application/image"},
        {"jpg", "application/image"},
        {"jpeg", "application/image"},
        {"bmp", "application/image"},
        {"tif", "application/image"},
        {"tiff", "application/image"},
    };
    const HString lower =
        QString::fromUtf8(extension.data(), qsizetype(extension.size())).toLower().toStdString();
    const auto found = types.find(lower);
    return found == types.end() ? "application/octet-stream" : found->second;
}

}  // namespace Ks::Store
