#include "Platform/Data/Documents/ChangesOfUser.h"

#include "Platform/Base/Replays.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Documents/DocumentMgr.h"

namespace Ks::ChangesOfUser {

namespace {

/// Change counts by the documents' ids in this session.
using Counts = std::map<std::uint32_t, std::uint64_t>;

class Replays {
public:
    Replays() {
        setReplayObserver([this](bool begins) { begins ? begin() : end(); });
    }
    bool isDecided = false;

    /// What the document's change count was when the present replay began. No value if the user had changed
    /// nothing.
    std::optional<std::uint64_t> before(const Document& document) const {
        const auto found = ofUser_.find(document.sessionWideID());
        return !TranscriptMgr::get()->replaying() || !document.isDirty() || found == ofUser_.end()
                   ? std::nullopt
                   : std::optional(found->second);
    }

private:
    void begin() {
        ofUser_.clear();
        for (const Document* const each : DocumentMgr::get()->dirtyDocuments()) {
            const auto left = left_.find(each->sessionWideID());
            if (left == left_.end() || left->second != each->changeCount())
                ofUser_[each->sessionWideID()] = each->changeCount();
        }
    }
    void end() {
        left_.clear();
        for (const Document* const each : DocumentMgr::get()->dirtyDocuments()) {
            if (!ofUser_.contains(each->sessionWideID()))
                left_[each->sessionWideID()] = each->changeCount();
        }
    }

    /// Of the documents that the user had changed before the replay, and of those that only replays have
    /// changed.
    Counts ofUser_, left_;
};
auto& replays = *new Replays;

}  // namespace

bool areIn(const Document& document) {
    return replays.before(document).has_value();
}

bool areLeftOut(const Document& document) {
    return !replays.isDecided && replays.before(document) == document.changeCount();
}

Decision::Decision() : outer_(std::exchange(replays.isDecided, true)) {}

Decision::~Decision() {
    replays.isDecided = outer_;
}

}  // namespace Ks::ChangesOfUser
