#include "UI/Client/Framework/CommandTranscript.h"

#include "Platform/Base/Base64.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/TextCommandEvents.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/TranscriptObject.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Documents/RecordedObjects.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Windows/Typing.h"

#include <sstream>

namespace Ku {

namespace {

using Ks::Strings::quote;

/// The buttons that the user has pressed in message boxes.
using BoxAnswers = std::vector<Ks::IString>;

/// The lines since the exit began, only written if the user cancels it. Unset at other times.
std::optional<std::vector<std::pair<Ks::IString, BoxAnswers>>> held;

/// Writes the answers. They are recorded before the line whose command shows the boxes.
void writeAnswers(const BoxAnswers& answers) {
    for (const Ks::IString& button : answers)
        Ks::TranscriptMgr::get()->write(L"Transcripting.Answer " + quote(button));
}

/// Writes the answers, and returns true if the line has to be written, too. During an exit, holds both.
bool isDue(const Ks::IString& line, const BoxAnswers& answers) {
    if (held)
        return held->emplace_back(line, answers), false;
    writeAnswers(answers);
    return true;
}

class Line : public Ks::TranscriptTrigger {
public:
    explicit Line(Ks::IString text, BoxAnswers answers = {})
        : text_(std::move(text)), answers_(std::move(answers)) {
        writeTranscriptEntry();
    }

private:
    bool onCreateTextCommandTranscriptEntry(Ks::IString& line) override {
        line = text_;
        return !line.empty() && isDue(line, answers_);
    }
    const Ks::IString text_;
    const BoxAnswers answers_;
};

Ks::IString lineOf(const CommandInputBase& input) {
    return L"Commands.SetInput " + quote(input.info()->key()) + L" " + quote(input.valueText());
}

/// Records the run of a command as a line that runs it again.
class CommandTrigger : public Ks::TranscriptTrigger {
public:
    explicit CommandTrigger(const CommandBase& command) : command(command), lackedDesign_(lacksDesign()) {
        // While an interactive command is open, the user can start others, which get lines of their own. An
        // ordinary command starts others itself, also in a replay, so these get none.
        setIgnoreNestedTrigger(!command.isInteractive());
        // Stored now, since the command may close or rename the objects in its arguments.
        for (const auto& [name, value] : command.commandContext().argumentMap())
            atBegin_[name] = {value, CommandTranscript::typed(value)};
    }

    const CommandBase& command;
    /// Inputs that were changed by dragging in the canvas. Only their final values are recorded.
    std::vector<Ks::StrongRef<const CommandInputBase>> draggedInputs;
    CommandContext::ArgumentMap answers;
    BoxAnswers boxAnswers;
    bool dropped = false;

    /// Adds a line about what the user does in this dialog. If he has opened it himself, the line is also
    /// written when a script, a replay or another command ends the dialog and takes what he was still typing:
    /// a replay of theirs can't know that.
    void writeStep(const Ks::IString& line, const BoxAnswers& boxes = {}) const {
        std::optional<Ks::StepsOfUser> own;
        if (isWritten_)
            own.emplace();
        Line(line, boxes);
    }

private:
    bool onCreateTextCommandTranscriptEntry(Ks::IString& line) override {
        const CommandContext& context = command.commandContext();
        CommandContext::ArgumentMap arguments = answers;
        arguments.insert(context.argumentMap().begin(), context.argumentMap().end());
        line = L"Commands.Start " + quote(command.commandDefinition()->id());
        for (const auto& [name, value] : arguments) {
            const auto& [first, firstText] = atBegin_[name];
            const Ks::IString text = first == value ? firstText : CommandTranscript::typed(value);
            if (!text.empty() && context.argumentTranscriptSupport(name))
                line += L" " + quote(Ks::ToIString(name->name())) + L" " + quote(text);
        }
        const bool recorded = !dropped && !(lackedDesign_ && lacksDesign()) &&
                              context.executionBehavior() != CommandTranscript::unrecorded;
        return isWritten_ = recorded && isDue(line, boxAnswers);
    }

    /// Without an open design, a command like Undo does nothing. In a replay, it would change a design of the
    /// user.
    bool lacksDesign() const {
        const CommandContext& context = command.commandContext();
        return !ActiveAssetUtils::assetSession() && !command.isInteractive() &&
               context.argumentMap().empty() && !command.commandDefinition()->isApplicable(&context);
    }

    /// What applied before the command ran counts, too: Full Screen doesn't any more when it is done.
    const bool lackedDesign_;
    bool isWritten_ = false;
    std::map<const Ks::UniqueString*, std::pair<CommandContext::Argument, Ks::IString>> atBegin_;
};

/// Records commands, and the selections that they use.
class CommandRecorder : public CommandEventSite,
                        public Ks::SelectionSetEventSite,
                        public MessageBoxEventSite {
public:
    CommandRecorder() {
        CommandEventSource::get()->subscribe(this);
        Ks::SelectionSetEventSource::get()->subscribe(this);
        MessageBoxEventSource::get()->subscribe(this);
    }

    CommandTrigger* innermost() const { return running_.empty() ? nullptr : running_.back().get(); }
    CommandTrigger* of(const CommandBase* command) const {
        const auto found = find(command);
        return found != running_.end() ? found->get() : nullptr;
    }

private:
    using Triggers = std::vector<std::unique_ptr<CommandTrigger>>;
    Triggers::const_iterator find(const CommandBase* command) const {
        return std::ranges::find(running_, command, [](const auto& trigger) { return &trigger->command; });
    }
    static bool hasDialog(const CommandBase* command) {
        const auto* const interactive = dynamic_cast<const InteractiveCommandBase*>(command);
        return interactive && interactive->hasDialog();
    }

    void commandBegin(CommandEvent& event) override {
        const bool dialog = hasDialog(event.command());
        // If every session is recorded, the recording begins when a design is opened. The command that opens
        // the design begins before, but belongs to the recording.
        const bool mayBegin = !dialog && Ks::GeneralOptionGroup::get()->autoRecordScript();
        if (!event.commandDefinition()->scriptable() || !(Ks::TranscriptMgr::get()->recording() || mayBegin))
            return;
        running_.push_back(std::make_unique<CommandTrigger>(*event.command()));
        if (dialog)
            running_.back()->writeTranscriptEntry();
    }
    void commandEnd(CommandEvent& event) override {
        const auto found = find(event.command());
        if (found == running_.end())
            return;
        const bool completed = event.reason() == CommandBase::completed;
        for (const auto& input : (*found)->draggedInputs)
            if (completed && input->enabled())
                (*found)->writeStep(lineOf(*input));
        if (hasDialog(event.command()))
            (*found)->writeStep(completed ? L"Commands.Start CommitCommand" : L"Commands.Start CancelCommand",
                                (*found)->boxAnswers);
        else if (completed)
            (*found)->writeTranscriptEntry();
        running_.erase(found);
    }
    void selectionSetChanged(Ks::SelectionSetEvent& event) override {
        if (Ks::TranscriptMgr::get()->recording() &&
            event.selectionSet == SelectionMgr::activeSessionSelectionSet())
            Line(L"Selections.Set " + quote(CommandTranscript::textOf(event.selectionSet->selections())));
    }
    void messageBoxShown(MessageBoxEvent& event) override {
        if (running_.empty() || event.timing() != Ks::Event::after || event.result == MessageBox::dismissed)
            return;
        // The line of the outermost ordinary command gets the answer, since commands that it has started have
        // no line.
        const auto outer = std::ranges::find_if(
            running_, [](const auto& trigger) { return !trigger->command.isInteractive(); });
        auto& trigger = outer != running_.end() ? *outer : running_.back();
        trigger->boxAnswers.push_back(event.box->buttons()[std::size_t(event.result)]);
    }

    Triggers running_;
};

auto* const recorder = new CommandRecorder;

const Ks::TextCommandFunction setSelection{
    "Selections", "Set", "[\"<path> ...\"] Selects objects of the active design, or nothing.", "%s",
    [](const Ks::TextCommandParameters& parameters) {
        return Ks::TextCommandResult(
            CommandTranscript::select(ActiveAssetUtils::assetSession(), parameters[0]));
    }};

/// The selected objects may be missing in a replay that doesn't need them, so that is no error.
const Ks::TextCommandFunction restoreState{
    "Transcripting", "Restore",
    "[component] [\"<path> ...\"] Edits this component of the active design in place, or none, and selects "
    "the objects, or nothing if one of them is missing.",
    "%s%s", [](const Ks::TextCommandParameters& parameters) -> Ks::TextCommandResult {
        AssetSession* const session = ActiveAssetUtils::assetSession();
        if (!session)
            return {1, L"No design is open."};
        const auto run = [](const Ks::IString& line) {
            return Ks::TextCommandMgr::get()->executeCommand(L"Commands.Start " + line);
        };
        const Ks::IString& component = parameters[0];
        Ks::Status missing;
        const Ks::ObjectPath recorded = component.empty()
                                            ? Ks::ObjectPath()
                                            : Ks::RecordedObjects::find(session->asset(), component, missing);
        if (missing.isError())
            return Ks::TextCommandResult(missing);
        if (!(Ks::EIPMgr::get()->editedPath(session->asset()->document()) == recorded)) {
            Ks::TextCommandResult result = run(L"EndEditInPlaceCmd");
            if (result.code == 0 && !component.empty())
                result = Ks::TextCommandResult(CommandTranscript::select(session, component));
            if (result.code == 0 && !component.empty())
                result = run(L"EditInPlaceCmd");
            if (result.code != 0)
                return result;
        }
        if (CommandTranscript::select(session, parameters[1]).isError())
            CommandTranscript::select(session, {});
        return {};
    }};

/// Finds an input of the topmost dialog. A command that only turns the view may be above it.
CommandInputBase* findInput(const Ks::IString& key) {
    CommandInputBase* input = nullptr;
    for (CommandBase* running : CommandMgr::getActiveCommandManager(-1)->interactiveCommands()) {
        const auto* const command = dynamic_cast<InteractiveCommandBase*>(running);
        if (command && command->commandInputSet())
            input = command->commandInputSet()->find(key);
    }
    return input;
}

/// The input into which a text command enters a value. If a script has called it, a replay of the script does
/// the same.
const CommandInputBase* entered = nullptr;

const Ks::TextCommandFunction setInput{
    "Commands", "SetInput", "<input> [value] Enters a value into the dialog of the running command.", "%s%s",
    [](const Ks::TextCommandParameters& parameters) -> Ks::TextCommandResult {
        CommandInputBase* const input = findInput(parameters[0]);
        if (!input || !input->enabled() || input->readOnly())
            return {1, L"No running command takes the input \"" + parameters[0] + L"\"."};
        const auto ended = qScopeGuard([outer = std::exchange(entered, input)] { entered = outer; });
        if (!input->enter(parameters[1]))
            return {1, L"That is no value for \"" + parameters[0] + L"\"."};
        return {};
    }};

}  // namespace

void CommandTranscript::addArgument(ArgumentName name, const Ks::IString& value) {
    if (CommandTrigger* const trigger = recorder->innermost())
        trigger->answers[name] = value;
}

void CommandTranscript::dropAnswers() {
    // If another command has started this one, that one's line gets the answers, and its replay asks again.
    if (CommandTrigger* const trigger = recorder->innermost())
        trigger->boxAnswers.clear();
}

void CommandTranscript::drop() {
    if (CommandTrigger* const trigger = recorder->innermost())
        trigger->dropped = true;
}

void CommandTranscript::hold() {
    held.emplace();
}

void CommandTranscript::writeHeld() {
    if (!held)
        return;
    for (const auto& [line, answers] : std::exchange(*held, {})) {
        writeAnswers(answers);
        Ks::TranscriptMgr::get()->write(line);
    }
}

void CommandTranscript::release(bool isCancelled) {
    if (isCancelled)
        writeHeld();
    held.reset();
}

void CommandTranscript::write(const Ks::IString& line) {
    Line{line};
}

bool CommandTranscript::activate(DocumentSession& session) {
    if (session.isActive() || !Ks::TranscriptMgr::get()->recording())
        return session.activateDocument();
    // What the user is typing belongs to the design that he leaves, so its line has to come first.
    Typing::take();
    write(L"Transcripting.Activate " + quote(typed(static_cast<Ks::Object*>(&session))));
    const bool isShown = session.activateDocument();
    write(stateOfDesign());
    return isShown;
}

Ks::IString CommandTranscript::stateOfDesign() {
    const AssetSession* const session = ActiveAssetUtils::assetSession();
    if (!session)
        return {};
    const Ks::ObjectPath edited = Ks::EIPMgr::get()->editedPath(session->asset()->document());
    return L"Transcripting.Restore " + quote(Ks::RecordedObjects::toText(edited)) + L" " +
           quote(textOf(session->selectionManager()->selectionSet()->selections()));
}

Ks::IString CommandTranscript::workflow(const Ks::HString& name, const Ks::JSONRef& arguments) {
    if (!Ks::TranscriptMgr::get()->recording())
        return {};
    const Ks::JSONNode copy(arguments);
    Ks::CloudBrowser::Transcript::Object::toPaths(copy);
    return Ks::ToIString("CloudBrowser.Workflow " + name +
                         " B64:ARGS=" + Ks::Base64::toBase64(copy.stringify()));
}

Ks::IString CommandTranscript::typed(const CommandContext::Argument& value) {
    if (const auto* const text = std::get_if<Ks::IString>(&value)) {
        // In a replay, projects have other ids, so the path is recorded.
        const Ks::IString place = Ks::CloudBrowser::Transcript::Object::toPath(*text);
        return place.empty() ? L"string::" + *text : L"item::" + place;
    }
    if (const auto* const whole = std::get_if<std::int64_t>(&value))
        return L"int::" + std::to_wstring(*whole);
    if (const auto* const number = std::get_if<double>(&value))
        return L"double::" + QString::number(*number, 'g', QLocale::FloatingPointShortest).toStdWString();
    Ks::Object* const* const object = std::get_if<Ks::Object*>(&value);
    for (const char* kind : {"AssetSession", "DocumentSession"}) {
        const auto* const objects = object ? Ks::SerializableObjectFactory::findFactory(kind) : nullptr;
        const Ks::IString name = objects ? objects->serialize(*object) : Ks::IString();
        if (!name.empty())
            return Ks::ToIString(kind) + L"::" + name;
    }
    return {};
}

void CommandTranscript::noteNewPlace(const Ks::IString& path) {
    // Written before the line of the command whose dialog has created the folder.
    if (!path.empty() && !Ks::TranscriptMgr::get()->replaying())
        Ks::TranscriptMgr::get()->write(L"Transcripting.CreateFolder " + quote(path));
}

void CommandTranscript::inputChanged(const CommandInputEvent& event) {
    const CommandInputBase& input = *event.commandInput();
    CommandTrigger* const trigger =
        input.recorded() ? recorder->of(input.commandInputSet()->command()) : nullptr;
    if (!trigger)
        return;
    const int kind = event.changeKind();
    auto& dragged = trigger->draggedInputs;
    if (kind == CommandInputEvent::inCanvas && !std::ranges::count(dragged, &input))
        dragged.push_back(&input);
    if (kind != CommandInputEvent::inDialog && kind != CommandInputEvent::toolbarOfTable)
        return;
    if (&input == entered)
        Line{lineOf(input)};
    else
        trigger->writeStep(lineOf(input));
}

Ks::IString CommandTranscript::textOf(const std::vector<Ks::StrongRef<Ks::Selection>>& selections) {
    Ks::IString text;
    for (const auto& selection : selections) {
        if (const auto* object = Ks::query<Ks::LogicalSelection>(selection.get()))
            text += (text.empty() ? L"" : L" ") + Ks::RecordedObjects::toText(object->logicalPath());
    }
    return text;
}

Ks::Status CommandTranscript::select(AssetSession* session, const Ks::IString& text) {
    std::vector<Ks::StrongRef<Ks::Selection>> named;
    Ks::Status status;
    std::wistringstream words(text);
    for (Ks::IString word; words >> word;) {
        const auto path = Ks::RecordedObjects::find(session ? session->asset() : nullptr, word, status);
        if (status.isError())
            return status;
        named.push_back(Ks::LogicalSelection::make(path));
    }
    if (session)
        session->selectionManager()->selectionSet()->set(std::move(named));
    return status;
}

}  // namespace Ku
