/*
 * Keeps files in one private folder of the user's data and answers with HTTP codes. Upload and
 * download are the same copy in opposite directions. The name of a stored file follows from
 * namespace and key alone, so no index has to be kept in step with the folder.
 */
#include "Platform/Data/Service/OSSService.h"

#include "Platform/Base/Files.h"
#include "Platform/Data/Service/LocalService.h"

#include <QtCore/QCryptographicHash>

namespace Ks {

namespace fs = std::filesystem;

namespace {

/// The file stored under a key. Keys come from other people, so they are hashed and never used as a path.
fs::path fileOf(const HString& nameSpace, const HString& key) {
    return FileUtil::makePrivateFolder(PathInfo::userDataDirectory() / "service" / "objects") /
           QCryptographicHash::hash(QByteArray::fromStdString(nameSpace + "/" + key),
                                    QCryptographicHash::Sha256)
               .toHex()
               .toStdString();
}

HTTPResponse transfer(const fs::path& from, const fs::path& to) {
    // Asked before anything is read, so a refusal leaves the target as it is. After that, an
    // unreadable source gives 404 and a failed write 507.
    if (const Status status = LocalService::get()->answer("images"); status.isError())
        return {503, ToHString(status.toString())};
    const auto bytes = FileUtil::readTextFile(from);
    if (!bytes)
        return {404, {}};
    const Status written = FileUtil::writeFile(to, *bytes);
    return {written.isOk() ? 200 : 507, ToHString(written.toString())};
}

}  // namespace

const OSSService* OSSService::getGlobalInstance() {
    static const OSSService instance;
    return LocalService::get()->currentUserId().empty() ? nullptr : &instance;
}

HTTPResponse OSSService::upload(const HString& nameSpace, const HString& key, const fs::path& file) const {
    return transfer(file, fileOf(nameSpace, key));
}

HTTPResponse OSSService::download(const HString& nameSpace, const HString& key,
                                  const fs::path& target) const {
    return transfer(fileOf(nameSpace, key), target);
}

HTTPResponse OSSService::query(const HString& nameSpace, const HString& key) const {
    std::error_code error;
    const JSONNode answer;
    // On an error file_size gives no usable size, so this value is sent only if `error` stays
    // empty.
    answer["size"] = std::int64_t(fs::file_size(fileOf(nameSpace, key), error));
    return error ? HTTPResponse(404, {}) : HTTPResponse(200, answer.stringify());
}

void OSSService::remove(const HString& nameSpace, const HString& key) const {
    // A missing file counts as removed, and callers don't learn of other failures.
    std::error_code ignored;
    fs::remove(fileOf(nameSpace, key), ignored);
}

}  // namespace Ks
