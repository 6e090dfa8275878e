#include "Platform/Data/Documents/ChangesOfUser.h"

#include "Platform/Base/Paths.h"
#include "Platform/Base/Replays.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/StepOrder.h"
#include "Platform/Data/Documents/Transaction.h"

namespace Ks::ChangesOfUser {

namespace {

/// By the documents' ids in this session.
using States = std::map<std::uint32_t, StepOrder::State>;

class Replays {
public:
    Replays() {
        addReplayObserver([this](bool begins) { begins ? begin() : end(); });
    }
    bool isDecided = false;

    /// The document's state when the present replay began. No value if the user had changed nothing.
    std::optional<StepOrder::State> before(const Document& document) const {
        return TranscriptMgr::get()->replaying() && document.isDirty() && hasOfUser(document)
                   ? std::optional(ofUser_.at(document.sessionWideID()))
                   : std::nullopt;
    }
    bool isEarlier(const Transaction& step) const {
        return TranscriptMgr::get()->replaying() && step.id() <= lastStep_;
    }
    void noteSaved(const Document& document) { saved_.insert(document.sessionWideID()); }

private:
    /// What the replay has saved is no longer unsaved, unless the upload was refused or cancelled.
    bool hasOfUser(const Document& document) const {
        const std::uint32_t id = document.sessionWideID();
        return ofUser_.contains(id) &&
               (!saved_.contains(id) || CloudService::isOnlyHere(toPath(document.path())));
    }
    void begin() {
        lastStep_ = StepOrder::last();
        saved_.clear();
        ofUser_.clear();
        for (const Document* const each : DocumentMgr::get()->dirtyDocuments()) {
            const auto left = left_.find(each->sessionWideID());
            if (left == left_.end() || left->second != StepOrder::stateOf(*each))
                ofUser_[each->sessionWideID()] = StepOrder::stateOf(*each);
        }
    }
    void end() {
        left_.clear();
        for (const Document* const each : DocumentMgr::get()->dirtyDocuments()) {
            if (!hasOfUser(*each))
                left_[each->sessionWideID()] = StepOrder::stateOf(*each);
        }
    }

    /// Of the documents that the user had changed before the replay, and of those that only replays have
    /// changed.
    States ofUser_, left_;
    /// The documents that were saved since the replay began.
    std::set<std::uint32_t> saved_;
    /// The last step before the replay.
    int lastStep_ = 0;
};
auto& replays = *new Replays;

/// For `LeftOut`, by the documents' ids in this session.
auto& leftOut = *new std::set<std::uint32_t>;

}  // namespace

bool areIn(const Document& document) {
    return replays.before(document).has_value();
}

bool areLeftOut(const Document& document) {
    return leftOut.contains(document.sessionWideID()) ||
           (!replays.isDecided && replays.before(document) == StepOrder::stateOf(document));
}

bool isEarlier(const Transaction& step) {
    return replays.isEarlier(step);
}

void noteSaved(const Document& document) {
    replays.noteSaved(document);
}

Decision::Decision() : outer_(std::exchange(replays.isDecided, true)) {}

Decision::~Decision() {
    replays.isDecided = outer_;
}

LeftOut::LeftOut() : outer_(leftOut) {}

LeftOut::~LeftOut() {
    leftOut = outer_;
}

void LeftOut::add(const std::vector<Document*>& lost) {
    for (const Document* const each : lost)
        leftOut.insert(each->sessionWideID());
}

}  // namespace Ks::ChangesOfUser
