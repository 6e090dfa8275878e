#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Transcript.h"
#include "UI/Client/Canvas/MouseScript.h"
#include "UI/Client/Commands/SelectCommand.h"
#include "UI/Client/Framework/CommandMgr.h"

namespace Ku::Commands {

namespace {

/// Records mouse events on the canvas while the select command is active, if the text command below has
/// switched this on.
class SelectRecorder : public MouseEventSite {
public:
    /// Subscribes before the select command does, so that a click is recorded before the selection that it
    /// makes. In the other order, a replayed click could change the recorded selection.
    SelectRecorder() { MouseEventSource::get()->subscribe(this); }

    bool records = false;

    void mouseDown(MouseEvent& event) override { write(MouseScript::down, event); }
    void mouseUp(MouseEvent& event) override { write(MouseScript::up, event); }
    void mouseMove(MouseEvent& event) override { write(MouseScript::move, event); }

private:
    void write(MouseScript::Action action, const MouseEvent& event) {
        if (records && dynamic_cast<SelectCmd*>(CommandMgr::getActiveCommandManager(-1)->activeCommand()))
            Ks::TranscriptMgr::get()->write(
                MouseScript::line(action, event.logicalPosition(), event.button(), event.modifierMask()));
    }
};
SelectRecorder recorder;

const Ks::TextCommandFunction recordText{
    "Transcripting", "RecordSelectMouseEvent",
    "[/on][/off] Record the mouse event while the selcet command is activated.", "",
    [](const Ks::TextCommandParameters& parameters) -> Ks::TextCommandResult {
        recorder.records = parameters.hasFlag("On");
        return {0, recorder.records ? L"Record mouse events of select command."
                                    : L"Not record mouse events of select command."};
    }};

}  // namespace
}  // namespace Ku::Commands
