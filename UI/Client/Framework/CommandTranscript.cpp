#include "Platform/Base/TextCommandEvents.h"
#include "Platform/Base/Transcript.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Client/Framework/CommandEvents.h"

namespace Ku {

namespace {

/// "int::3"; empty for what can't be written down.
Ks::IString typed(const CommandContext::Argument& value, const Ks::IString& text) {
    if (std::holds_alternative<Ks::IString>(value))
        return L"string::" + text;
    if (std::holds_alternative<std::int64_t>(value))
        return L"int::" + text;
    if (std::holds_alternative<double>(value))
        return L"double::" + text;
    Ks::Object* const* const object = std::get_if<Ks::Object*>(&value);
    for (const char* kind : {"AssetSession", "DocumentSession"}) {
        const auto* const objects = object ? Ks::SerializableObjectFactory::findFactory(kind) : nullptr;
        const Ks::IString name = objects ? objects->serialize(*object) : Ks::IString();
        if (!name.empty())
            return Ks::ToIString(kind) + L"::" + name;
    }
    return {};
}

/// The run of a command as a line that runs it again.
class CommandTrigger : public Ks::TranscriptTrigger {
public:
    explicit CommandTrigger(const CommandBase& command) : command_(command) {
        // Whatever is done while a dialog stays open is a step of its own.
        setIgnoreNestedTrigger(!command.isInteractive());
    }

protected:
    bool onCreateTextCommandTranscriptEntry(Ks::IString& line) override {
        const CommandContext& context = command_.commandContext();
        line = L"Commands.Start " + Ks::Strings::quote(command_.commandDefinition()->id());
        for (const auto& [name, value] : context.argumentMap()) {
            const Ks::IString text = typed(value, context.argumentAsString(name));
            if (!text.empty() && context.argumentTranscriptSupport(name))
                line +=
                    L" " + Ks::Strings::quote(Ks::ToIString(name->name())) + L" " + Ks::Strings::quote(text);
        }
        return true;
    }

private:
    const CommandBase& command_;
};

/// Writes down the commands that run while a recording does.
class CommandRecorder : public CommandEventSite {
public:
    CommandRecorder() { CommandEventSource::get()->subscribe(this); }

private:
    void commandBegin(CommandEvent& event) override {
        if (Ks::TranscriptMgr::get()->recording() && event.commandDefinition()->scriptable())
            running_.emplace(event.command(), std::make_unique<CommandTrigger>(*event.command()));
    }
    void commandEnd(CommandEvent& event) override {
        const auto found = running_.find(event.command());
        if (found == running_.end())
            return;
        if (event.reason() != CommandBase::cancelled)
            found->second->writeTranscriptEntry();
        running_.erase(found);
    }

    std::map<CommandBase*, std::unique_ptr<CommandTrigger>> running_;
};

[[maybe_unused]] const auto* const recorder = new CommandRecorder;

}  // namespace
}  // namespace Ku
