#include "Platform/Base/Application.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/TextCommandEvents.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Documents/DesignExperience.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Client/Sessions/Environment.h"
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

Ks::Document* activeDesign() {
    const DocumentSession* const session = SessionMgr::get()->activeDocumentSession();
    return session ? session->document() : nullptr;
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

/// The line that goes to a design that has no file, and that was open before the recording.
Ks::IString lineByName(const Ks::Document& design) {
    return L"Document.Activate " + Ks::Strings::quote(design.displayName());
}

/// The line that brings the active design back in a replay, which may begin with another one.
Ks::IString firstLine(Ks::Document& design) {
    if (Ks::IString line = openingLine(design); !line.empty())
        return line;
    if (!design.isDirty()) {
        // Later lines may go back to the design by its identifier.
        SessionTranscriptingHelper::addUuidMapping(design.identifier(), design.identifier());
        return L"Commands.Start NewDocumentCommand assetType string::" +
               Ks::ToIString(design.activeAsset()->assetType()->identifier()) + L" uuid string::" +
               Ks::ToIString(to_string(design.identifier())) + kindOf(&design);
    }
    return lineByName(design);
}

/// Records how a replay gets to a design that a command has brought to the front, since the user may have
/// other designs open there, or the same one in another state.
class DesignInFront : CommandEventSite {
public:
    DesignInFront() { CommandEventSource::get()->subscribe(this); }

private:
    void commandBegin(CommandEvent& event) override {
        // The others have no lines of their own; the tab to which they lead writes them.
        if (event.commandDefinition()->scriptable())
            before_[event.command()] = activeDesign();
    }
    void commandEnd(CommandEvent& event) override {
        const auto before = before_.extract(event.command());
        const Ks::Document* const design = activeDesign();
        if (!TranscriptMgr::get()->recording() || before.empty() || !design || design == before.mapped())
            return;
        // The line of any other command names the design to which it leads. If the user cancels Close All, he
        // stays in the design about which he was asked.
        const Ks::IString& command = event.commandDefinition()->id();
        if (command == L"CloseDocumentCommand" || command == L"CloseAllDocumentTabsCommand") {
            Ks::IString line = openingLine(*design);
            const auto made = SessionTranscriptingHelper::findOldUuid(design->identifier());
            if (line.empty())
                line = made.is_nil() ? lineByName(*design)
                                     : L"Transcripting.Activate \"DocumentSession::" +
                                           Ks::ToIString(to_string(made)) + L'"';
            CommandTranscript::write(line);
        }
        CommandTranscript::write(CommandTranscript::stateOfDesign());
    }

    /// The designs that were in front when the running commands began. Only compared, since they may no
    /// longer exist.
    std::map<const CommandBase*, const Ks::Document*> before_;
};
DesignInFront designInFront;

void start(const CommandContext&, Ks::Status& status) {
    Ks::IString path;
    auto* const transcripts = TranscriptMgr::get();
    if (FileDialog::getFilenameForSave(L"Text Command Transcript (*.txt);;Python Transcript (*.py)", path) &&
        (status += transcripts->startRecording(Ks::toPath(path))).isOk()) {
        if (Ks::Document* const design = activeDesign()) {
            // A replay hasn't made what the script that starts the recording may have made before.
            const Ks::StepsOfUser own;
            transcripts->write(firstLine(*design));
            transcripts->write(CommandTranscript::stateOfDesign());
        }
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
        const bool isRecorded = TranscriptMgr::get()->recording();
        Ks::TextCommandEvent event(L"Finish running the case: " + path_, replay(path_), Ks::Event::plain);
        // The user goes on with the designs that the script has opened or changed.
        if (isRecorded)
            CommandTranscript::write(L"Transcripting.Replay " + Ks::Strings::quote(path_));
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
                        .run = chooseAndReplay}) {}
};
KU_ADDIN_MEMBER(ReplayTranscriptCmdDef);

}  // namespace Ku::Commands
