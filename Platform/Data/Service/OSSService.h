#pragma once

#include "Platform/Base/Http.h"

#include <filesystem>

namespace Ks {

/// The service's storage for files that belong to no item, such as the pictures of comments. A request waits
/// as the service does ("images"), so it is made off the user-interface thread. 200 is success.
class OSSService {
public:
    /// Null while nobody is signed in.
    static const OSSService* getGlobalInstance();

    HTTPResponse upload(const HString& nameSpace, const HString& key,
                        const std::filesystem::path& file) const;
    /// The target appears whole or not at all.
    HTTPResponse download(const HString& nameSpace, const HString& key,
                          const std::filesystem::path& target) const;
    /// Answers {"size": bytes}.
    HTTPResponse query(const HString& nameSpace, const HString& key) const;
    /// Waits for no answer, so it also works while the service gives none.
    void remove(const HString& nameSpace, const HString& key) const;
};

}  // namespace Ks
