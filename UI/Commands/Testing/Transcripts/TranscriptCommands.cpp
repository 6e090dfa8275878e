#include "Platform/Base/Application.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/TextCommandEvents.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Documents/DesignExperience.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Sessions/SessionTranscriptingHelper.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Testing/Debug/DebugCommand.h"

#include <boost/uuid/uuid_io.hpp>

namespace Ku::Commands {

namespace {

using Ks::TranscriptMgr;

void updateControls() {
    CommandDefinitionMgr::get()->updateInputControlsByIds(
        {L"StartTranscriptingCommand", L"StartPerfTranscriptingCommand", L"StopTranscriptingCommand"});
}

/// The arguments that give a new design the same kind, such as a sheet metal part.
Ks::IString kindOf(Ks::Document* design) {
    const auto experience = Ks::DesignExperience::find(design);
    if (!experience)
        return {};
    const bool isSheetMetal = experience->getSubType() == Ks::DesignExperience::sheetMetal;
    return L" designExperienceDocumentType int::1 documentStructureType int::" +
           std::to_wstring(int(experience->getDocumentStructureType())) +
           (isSheetMetal ? L" newDocCreationOptions " +
                               Ks::Strings::quote(LR"(string::{"part":{"type":"SheetMetal"}})")
                         : Ks::IString());
}

/// The line that opens a stored design, or goes to its tab. Empty for a design that has no file yet.
Ks::IString openingLine(const Ks::Document& design) {
    using Ks::Strings::quote;
    if (const Ks::IString urn = SessionTranscriptingHelper::urnOf(design); !urn.empty())
        return L"Commands.Start CyclonOpenAttachmentCommand fileUri " + quote(CommandTranscript::typed(urn));
    if (design.isOnDisk())
        return L"Commands.Start OpenDocumentCommand path " + quote(L"string::" + design.path());
    return {};
}

/// The line that brings the active design back in a replay, which may begin with another one. Empty if there
/// is no active design.
Ks::IString firstLine() {
    DocumentSession* const session = SessionMgr::get()->activeDocumentSession();
    if (!session)
        return {};
    const Ks::Document& design = *session->document();
    if (Ks::IString line = openingLine(design); !line.empty())
        return line;
    // Later lines may go back to the design by its identifier.
    if (!design.isDirty())
        return L"Commands.Start NewDocumentCommand assetType string::" +
               Ks::ToIString(design.activeAsset()->assetType()->identifier()) + L" uuid string::" +
               Ks::ToIString(to_string(design.identifier())) + kindOf(session->document());
    return L"Document.Activate " + Ks::Strings::quote(design.displayName());
}

void writeSelection(const Ks::IString& selected) {
    TranscriptMgr::get()->write(L"Selections.Set " + Ks::Strings::quote(selected));
}

/// Adds the lines that bring back what the user is editing in place and what is selected. Without them, his
/// next steps would change the assembly, or what is selected when the replay begins.
void writeContext() {
    const DocumentSession* const session = SessionMgr::get()->activeDocumentSession();
    if (!session)
        return;
    const Ks::ObjectPath edited = Ks::EIPMgr::get()->editedPath(session->document());
    if (!edited.isEmpty()) {
        writeSelection(CommandTranscript::textOf({Ks::LogicalSelection::make(edited)}));
        TranscriptMgr::get()->write(L"Commands.Start EditInPlaceCmd");
    }
    writeSelection(CommandTranscript::textOf(SelectionMgr::activeSessionSelectionSet()->selections()));
}

/// When a design is closed, the program shows another one. The recording names it, since a replay may have
/// other designs open, and the next steps must not change these.
class DesignBehindClosedOne : CommandEventSite {
public:
    DesignBehindClosedOne() { CommandEventSource::get()->subscribe(this); }

private:
    static const Ks::Document* active() {
        const DocumentSession* const session = SessionMgr::get()->activeDocumentSession();
        return session ? session->document() : nullptr;
    }
    static bool closes(const CommandEvent& event) {
        return TranscriptMgr::get()->recording() &&
               event.commandDefinition()->id() == L"CloseDocumentCommand";
    }
    void commandBegin(CommandEvent& event) override {
        if (closes(event))
            before_ = active();
    }
    void commandEnd(CommandEvent& event) override {
        const Ks::Document* const design = active();
        if (!closes(event) || !design || design == before_)
            return;
        Ks::IString line = openingLine(*design);
        if (line.empty())
            line = L"Transcripting.Activate " +
                   Ks::Strings::quote(CommandTranscript::typed(
                       static_cast<Ks::Object*>(SessionMgr::get()->activeDocumentSession())));
        CommandTranscript::write(line);
    }

    /// Only compared, since the design may no longer exist.
    const Ks::Document* before_ = nullptr;
};
DesignBehindClosedOne designBehindClosedOne;

void start(const CommandContext&, Ks::Status& status) {
    Ks::IString path;
    auto* const transcripts = TranscriptMgr::get();
    if (FileDialog::getFilenameForSave(L"Text Command Transcript (*.txt);;Python Transcript (*.py)", path) &&
        (status += transcripts->startRecording(Ks::toPath(path))).isOk()) {
        if (const Ks::IString line = firstLine(); !line.empty())
            transcripts->write(line);
        writeContext();
    }
    updateControls();
}

void stop(const CommandContext&, Ks::Status& status) {
    status += TranscriptMgr::get()->endRecording();
    updateControls();
}

/// The command can always be run, but its control is only enabled while a recording is running (for Stop) or
/// while none is running (for Start).
class TranscriptingCmdDef : public DebugCommand, private EnvironmentEventSite {
protected:
    TranscriptingCmdDef(const char* id, const char* name, bool stops)
        : DebugCommand({.id = id,
                        .name = localizedString(id, name),
                        .icon = stops ? Resources::StopTranscripting() : Resources::StartTranscripting(),
                        .groups = {CommandGroup::DebugGroup},
                        .undisturbing = true,
                        .run = stops ? stop : start}),
          stops_(stops) {
        follow();
        EnvironmentEventSource::get()->subscribe(this);
    }

private:
    void follow() {
        CmdDefUIUtility::inputControl(this)->enabled(TranscriptMgr::get()->recording() == stops_);
    }
    void onUpdateInputControl(const CommandContext&) override { follow(); }
    /// Also called after a design was opened. With the option `autoRecordScript`, that starts a recording.
    void environmentActivated(EnvironmentEvent&) override { follow(); }

    const bool stops_;
};

Ks::TextCommandResult replay(const Ks::IString& path) {
    const bool isPython = Ks::toQString(path).endsWith(".py", Qt::CaseInsensitive);
    Ks::Status status;
    TranscriptMgr::get()->replay(Ks::toPath(path), status,
                                 isPython ? TranscriptMgr::ePython : TranscriptMgr::eText);
    // Updates the toolbars, since some commands apply only during a replay.
    CommandDefinitionMgr::get()->invalidate();
    return {status.exitCode(), status.isError()     ? L"Fail: " + status.toString()
                               : status.isWarning() ? L"Warning: " + status.toString()
                                                    : L"Pass! "};
}

class ReplayTranscriptTask : public Ks::Task {
    KS_INTERFACE("ReplayTranscriptTask", ReplayTranscriptTask, Ks::Task)
public:
    explicit ReplayTranscriptTask(Ks::IString path) : path_(std::move(path)) {}

private:
    bool onExecute() override {
        Ks::TextCommandEvent event(L"Finish running the case: " + path_, replay(path_), Ks::Event::plain);
        Ks::TextCommandEventSource::get()->fireTextCommandResultChanged(event);
        const Ks::TextCommandResult& result = event.textCommandResult();
        const QString text = Ks::toQString(event.textCommand() + L'\n' + result.message).toHtmlEscaped();
        MessageManager::get()->addMessage(
            Message::make(QString(text).replace('\n', "<br>").toStdWString(), L"transcript_replayed",
                          result.code == 0 ? MessageBox::informationIcon : MessageBox::errorIcon));
        return true;
    }

    const Ks::IString path_;
};

void chooseAndReplay() {
    Ks::IString path;
    std::error_code ignored;
    if (FileDialog::getFilenameForOpen(L"Transcript File (*.py *.txt);;Python (*.py);;Text (*.txt)", path) &&
        std::filesystem::exists(Ks::toPath(path), ignored))
        Ks::Application::get()->tasks()->add(std::make_unique<ReplayTranscriptTask>(path));
}

const Ks::TextCommandFunction replayText{
    "Transcripting", "Replay", "<file> Replay a transcript. The first line that fails ends it.", "%s",
    [](const Ks::TextCommandParameters& parameters) { return replay(parameters[0]); }};

}  // namespace

struct StartTranscriptingCmdDef : TranscriptingCmdDef {
    StartTranscriptingCmdDef()
        : TranscriptingCmdDef("StartTranscriptingCommand", "Start Transcripting", false) {}
};
KU_ADDIN_MEMBER(StartTranscriptingCmdDef);

struct StartPerfTranscriptingCmdDef : TranscriptingCmdDef {
    StartPerfTranscriptingCmdDef()
        : TranscriptingCmdDef("StartPerfTranscriptingCommand", "Start Performance Transcripting", false) {}
};
KU_ADDIN_MEMBER(StartPerfTranscriptingCmdDef);

struct StopTranscriptingCmdDef : TranscriptingCmdDef {
    StopTranscriptingCmdDef() : TranscriptingCmdDef("StopTranscriptingCommand", "Stop Transcripting", true) {}
};
KU_ADDIN_MEMBER(StopTranscriptingCmdDef);

struct ReplayTranscriptCmdDef : DebugCommand {
    ReplayTranscriptCmdDef()
        : DebugCommand({.id = "ReplayTranscriptCommand",
                        .name = localizedString("ReplayTranscriptCommand", "Replay Transcript"),
                        .icon = Resources::ReplayTranscript(),
                        .groups = {CommandGroup::DebugGroup},
                        .readonly = false,
                        // What a recording does to the assembly would go into the edited component.
                        .whileEditingInPlace = false,
                        .run = chooseAndReplay}) {}
};
KU_ADDIN_MEMBER(ReplayTranscriptCmdDef);

}  // namespace Ku::Commands
