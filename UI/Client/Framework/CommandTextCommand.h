#pragma once

#include "Platform/Base/TextCommand.h"
#include "UI/Client/Framework/CommandContext.h"

namespace Ku {

/// A text command that runs a command by its id. `/o name type::value …` sets any arguments. Besides string,
/// int and double, the types are item for a path in a project, such as "CBNP:1:L=Project/Design" (see
/// `Transcript::Object`), and DocumentSession and AssetSession for open designs. Derived classes can set
/// arguments from their parameters, and make the answer.
class TranscriptedCommandTextCommand : public Ks::TextCommand {
public:
    TranscriptedCommandTextCommand(Ks::HString area, Ks::HString name, Ks::HString help, Ks::HString format,
                                   Ks::IString commandId)
        : TextCommand(std::move(area), std::move(name), std::move(help), std::move(format)),
          commandId_(std::move(commandId)) {}

    Ks::TextCommandResult execute(const Ks::TextCommandParameters& parameters) const override;
    Ks::IString mistake(const Ks::TextCommandParameters& parameters) const override {
        return parameters.hasFlag("o") ? Ks::IString() : TextCommand::mistake(parameters);
    }
    /// Sets a line that runs after the command has succeeded, for example to wait for its page.
    void postTextCommand(const Ks::IString& line) { followUp_ = line; }

protected:
    virtual Ks::Status addCommandArguments(const Ks::TextCommandParameters&, CommandContext&) const {
        return {};
    }
    virtual Ks::TextCommandResult makeResult(const Ks::Status& status) const {
        return Ks::TextCommandResult(status);
    }

private:
    const Ks::IString commandId_;
    Ks::IString followUp_;
};

/// Fills a context from words of the form `name type::value`.
Ks::Status argumentsFromWords(const std::vector<Ks::IString>& words, CommandContext& context);

}  // namespace Ku
