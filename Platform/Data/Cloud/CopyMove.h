#pragma once

#include "Platform/Base/Status.h"

#include <atomic>

/// The commands Copy and Move use `Browser::doCopyMove`. Save As uses the functions below.
namespace Ks {

/// Remembers whether the service answers requests for copies with drawings or components. After three
/// failures in a row, dialogs no longer offer such copies of a single design until the program is restarted
/// or the service has answered again.
class CopyJobsOutageDetector {
public:
    static CopyJobsOutageDetector* get();
    bool isCopyWorkerDown() const { return failures_ >= 3; }
    void record(bool answered);

private:
    std::atomic<int> failures_{0};
};

namespace CloudBrowser {

/// Waits up to ten seconds for each running upload without which the project doesn't know all drawings of a
/// design: the first one of the design, and those of drawings that show it or one of its configurations. If
/// the user cancels the wait, `status` gets an error. Must be called on the user-interface thread.
void awaitDrawings(const HString& urn, Status& status);
/// Copies the original's drawings, and those of its configurations, for a design that was saved under a new
/// name. `wasNewest` says whether the original was the newest version then. Either all are copied or none,
/// and calling this again has no effect. Can be called on any thread.
Status copyDrawings(const HString& originalVersionUrn, bool wasNewest, const HString& newVersionUrn);
/// Creates a standard design from one member of a configured design. Can be called on any thread.
Status copyConfiguration(const HString& memberVersionUrn, const HString& folderId, const HString& name,
                         bool withDrawings);

}  // namespace CloudBrowser
}  // namespace Ks
