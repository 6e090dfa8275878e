/*
 * Listens for designs that are created or half opened while a replay runs, and notes the number of
 * that run for each. The question about unsaved changes looks a design up there, so that one from
 * the running replay can be answered without showing the box.
 */
#include "UI/Commands/Documents/Save/ReplayedDesigns.h"

#include "Platform/Base/ReplayAnswers.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Dialogs/RecordedAnswers.h"

#include <map>

namespace Ku::Commands {

namespace {

class ReplayedDesigns : Ks::DocumentEventSite {
public:
    ReplayedDesigns() { Ks::DocumentEventSource::get()->subscribe(this); }

    bool contains(const Ks::Document& document) const {
        const auto found = replays_.find(document.sessionWideID());
        const auto* const transcripts = Ks::TranscriptMgr::get();
        // The entry outlives its replay, so the number is compared too: a design noted in run 3
        // doesn't count in run 4.
        return transcripts->replaying() && found != replays_.end() &&
               found->second == transcripts->runNumber();
    }

private:
    void documentCreated(Ks::DocumentEvent& event) override {
        if (const auto* const transcripts = Ks::TranscriptMgr::get(); transcripts->replaying())
            replays_[event.document()->sessionWideID()] = transcripts->runNumber();
    }
    void documentHalfOpened(Ks::DocumentEvent& event) override { documentCreated(event); }

    /// The numbers of the designs and of the replays that have opened them.
    std::map<std::uint32_t, int> replays_;
};

const ReplayedDesigns replayedDesigns;

}  // namespace

bool isOpenedByReplay(const Ks::Document& document) {
    return replayedDesigns.contains(document);
}

int askAboutChanges(MessageBox& box, const Ks::Document& document, int dontSave) {
    if (isOpenedByReplay(document) && !Ks::saveReplayedDesign.answer)
        return dontSave;
    // Declared outside the condition, so that it lives until the box has been answered. Without a
    // replay it stays empty.
    std::optional<WithoutRecordedAnswers> byUser;
    if (Ks::TranscriptMgr::get()->replaying())
        byUser.emplace();
    return box.show();
}

}  // namespace Ku::Commands
