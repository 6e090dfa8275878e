#pragma once

#include "Platform/Base/Text.h"

#include <memory>
#include <vector>

namespace Ks {

/// What belongs to one wish of the user on its way through the program: from the command through the save or the
/// open to the requests it causes, and what these had to say.
class NWReqInfo {
public:
    /// `workflow` names the wish ("saveas", "open"). The other ids are made here when they are not given.
    explicit NWReqInfo(HString workflow, bool = true);
    NWReqInfo(HString workflow, HString request, HString unique, bool = true)
        : workflowId(std::move(workflow)), requestId(std::move(request)), uniqueId(std::move(unique)) {}

    HString workflowId;
    HString requestId;
    HString uniqueId;

    // For saves.
    IString sourceVersionUrn;
    IString sourceLineageUrn;
    IString newRootPartNumber;
    bool isSaveAsNew = false;
    bool isSaveAsLatest = false;

    // What the service answered.
    void rateLimited(bool value, double waitSeconds) {
        rateLimited_ = value;
        waitSeconds_ = waitSeconds;
    }
    bool rateLimited() const { return rateLimited_; }
    double waitSeconds() const { return waitSeconds_; }
    void setResponseInfo(IString message) { responseMsg = std::move(message); }
    IString responseMsg;
    void setBadResponseCodes(std::vector<int> codes) { badResponseCodes = std::move(codes); }
    std::vector<int> badResponseCodes;

private:
    bool rateLimited_ = false;
    double waitSeconds_ = 0;
};

}  // namespace Ks
