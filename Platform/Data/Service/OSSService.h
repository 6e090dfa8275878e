#pragma once

#include "Platform/Base/Http.h"

#include <filesystem>

namespace Ks {

/// The service's storage for files that belong to no item, such as the pictures of comments. Call these
/// functions on a worker thread, since they may take long. `Store.Answers slow 5000 images` delays uploads
/// and downloads. The code 200 means success.
class OSSService {
public:
    /// Null while nobody is signed in.
    static const OSSService* getGlobalInstance();

    HTTPResponse upload(const HString& nameSpace, const HString& key,
                        const std::filesystem::path& file) const;
    /// The target is either written completely or not at all.
    HTTPResponse download(const HString& nameSpace, const HString& key,
                          const std::filesystem::path& target) const;
    /// Answers {"size": bytes}.
    HTTPResponse query(const HString& nameSpace, const HString& key) const;
    void remove(const HString& nameSpace, const HString& key) const;
};

}  // namespace Ks
