/*
 * Lets text lines run commands. Words in pairs, a name and a `type::value`, are parsed into a
 * `CommandContext`, which goes with the command's id to the manager of the active design. The text
 * command class, with its fixed id and hooks for derived classes, and the general `Start` command
 * share this parser and so accept the same types. An error in the arguments is returned before any
 * command starts.
 */
#include "UI/Client/Framework/CommandTextCommand.h"

#include "Platform/Base/TextCommandEvents.h"
#include "Platform/Data/Cloud/TranscriptObject.h"
#include "UI/Client/Framework/CommandMgr.h"

namespace Ku {

/// Adds an argument that names an item of a project by its path or its id, or an open design. An unknown name
/// is an error, since the command would use the active design instead.
static Ks::Status addNamed(ArgumentName name, const Ks::IString& type, const Ks::IString& value,
                           CommandContext& context) {
    if (const auto* const objects = Ks::SerializableObjectFactory::findFactory(Ks::ToHString(type))) {
        Ks::Object* const object = objects->deserialize(value);
        if (!object)
            return Ks::StatusCode::makeError(L"The design \"" + value + L"\" is not open.");
        context.addArgument(name, object);
        return {};
    }
    Ks::CloudBrowser::Transcript::Object item;
    // Only a known id has a path.
    if (!item.toPath(value).empty()) {
        context.addArgument(name, value);
        return {};
    }
    // The argument is added even if the lookup fails, so a caller must drop the context when it
    // gets an error.
    const Ks::Status status = item.toObject(Ks::ToHString(value), item.id, item.type);
    context.addArgument(name, Ks::ToIString(item.id));
    return status;
}

Ks::Status argumentsFromWords(const std::vector<Ks::IString>& words, CommandContext& context) {
    // Takes two words at a time. A last name without a partner gets an empty text, which has no
    // `::` and so ends in the error below.
    for (std::size_t i = 0; i < words.size(); i += 2) {
        const auto* name = Ks::UniqueString::find(Ks::ToHString(words[i]), true);
        const Ks::IString typed = i + 1 < words.size() ? words[i + 1] : L"";
        // Splits at the first `::`, so a value may contain more of them. `int::5` gives the type
        // `int` and the value `5`, while `string::a::b` gives the value `a::b`.
        const auto split = typed.find(L"::");
        const Ks::IString type = typed.substr(0, split);
        const Ks::IString value = split == Ks::IString::npos ? L"" : typed.substr(split + 2);
        // The number conversions overwrite this, so `int::5x` or a number out of range fails, too.
        // `string::` is fine and stands for an empty text.
        bool ok = split != Ks::IString::npos;
        if (type == L"string")
            context.addArgument(name, value);
        else if (type == L"int")
            context.addArgument(name, std::int64_t(Ks::toQString(value).toLongLong(&ok)));
        else if (type == L"double")
            context.addArgument(name, Ks::toQString(value).toDouble(&ok));
        else if (type != L"item" && !Ks::SerializableObjectFactory::findFactory(Ks::ToHString(type)))
            ok = false;
        else if (const Ks::Status status = addNamed(name, type, value, context); status.isError())
            return status;
        if (!ok)
            return Ks::StatusCode::makeError(
                L"The argument \"" + words[i] +
                L"\" has no value. Write: name string::value, or int::, double::");
    }
    return {};
}

Ks::TextCommandResult TranscriptedCommandTextCommand::execute(
    const Ks::TextCommandParameters& parameters) const {
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    Ks::Status status;
    // Without the flag, the parameters are left to `addCommandArguments` of a derived class, which
    // otherwise runs after the words have been set.
    if (parameters.hasFlag("o")) {
        std::vector<Ks::IString> words;
        for (int i = 0; i < parameters.parameters(); ++i)
            words.push_back(parameters[i]);
        status = argumentsFromWords(words, context);
    }
    if (status.isOk())
        status += addCommandArguments(parameters, context);
    if (status.isError())
        return Ks::TextCommandResult(status);

    const Ks::TextCommandResult result =
        makeResult(CommandMgr::getActiveCommandManager(-1)->executeCommand(commandId_, context));
    // The follow-up line runs only after a success. Its own answer is returned just when it fails,
    // otherwise the caller sees that of the command.
    if (result.code != 0 || followUp_.empty())
        return result;
    const Ks::TextCommandResult after = Ks::TextCommandMgr::get()->executeCommandWithoutOutput(followUp_);
    return after.code != 0 ? after : result;
}

namespace {

const Ks::TextCommandFunction startCommand{
    "Commands", "Start", "Run a command.", "Commands.Start ID [name type::value ...]",
    [](const Ks::TextCommandParameters& parameters) {
        CommandContext context = CommandContext::activeContext(CommandContext::programCode);
        std::vector<Ks::IString> words;
        // Starts at 1, since the first parameter is the id of the command.
        for (int i = 1; i < parameters.parameters(); ++i)
            words.push_back(parameters[i]);
        if (const Ks::Status status = argumentsFromWords(words, context); status.isError())
            return Ks::TextCommandResult(status);
        return Ks::TextCommandResult(
            CommandMgr::getActiveCommandManager(-1)->executeCommand(parameters[0], context));
    }};

const Ks::TextCommandFunction listCommands{
    "Commands", "List", "Lists the ids and names of all commands, or of those in one group.",
    "Commands.List [Base|Document|Debug|Shell|Workspace|Camera|Modify|Visualization|MenuBar]",
    [](const Ks::TextCommandParameters& parameters) {
        using enum CommandGroup;
        static const std::map<Ks::IString, CommandGroup> groups{
            {L"Base", BaseGroup},     {L"Document", DocumentGroup},           {L"Debug", DebugGroup},
            {L"Shell", ShellGroup},   {L"Workspace", WorkspaceGroup},         {L"Camera", CameraGroup},
            {L"Modify", ModifyGroup}, {L"Visualization", VisualizationGroup}, {L"MenuBar", MenuBarGroup}};
        // Without a parameter, nothing is found and `end()` means no filter in the loop below.
        // Only a name that is given but unknown is an error.
        const auto group = groups.find(parameters[0]);
        if (!parameters[0].empty() && group == groups.end())
            return Ks::TextCommandResult(1, L"There is no group \"" + parameters[0] + L"\"");
        QStringList lines;
        // Writes one line for each command, with a tab between id and name. `simplified` turns
        // line breaks in a name into spaces, which would otherwise split its line.
        for (const CommandDefinition* definition : CommandDefinitionMgr::get()->commandDefinitions()) {
            if (group == groups.end() || definition->isInCommandGroup(group->second))
                lines << Ks::toQString(definition->id()) + '\t' +
                             Ks::toQString(definition->info()->name()).simplified();
        }
        return Ks::TextCommandResult(0, lines.join('\n').toStdWString());
    }};

}  // namespace
}  // namespace Ku
