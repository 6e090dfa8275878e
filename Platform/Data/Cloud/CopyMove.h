#pragma once

#include "Platform/Base/Status.h"

#include <atomic>

/// Copying and moving start with `Browser::doCopyMove`.
namespace Ks {

/// Stops offering copies with drawings and components after several have found the service away. A restart
/// offers them again, and so does a copy that succeeds.
class CopyJobsOutageDetector {
public:
    static CopyJobsOutageDetector* get();
    bool isCopyWorkerDown() const { return failures_ >= 3; }
    void record(bool answered);

private:
    std::atomic<int> failures_{0};
};

namespace CloudBrowser {

/// Gives a design that was saved under a new name its own copies of the original's drawings, all or none.
/// Doing it again changes nothing. From any thread.
Status copyDrawings(const HString& originalVersionUrn, const HString& newVersionUrn);
/// Makes a standard design of one member of a configured design, all or nothing. From any thread.
Status copyConfiguration(const HString& memberVersionUrn, const HString& folderId, const HString& name,
                         bool withDrawings);

}  // namespace CloudBrowser
}  // namespace Ks
