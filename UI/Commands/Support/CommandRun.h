#pragma once

#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Framework/CommandContext.h"

namespace Ku::Commands {

/// One run of a command, for callers such as text commands, which need its results. The command's errors
/// aren't shown to the user, but it may still ask him questions.
class CommandRun {
public:
    explicit CommandRun(std::wstring_view command, CommandContext context = CommandContext::emptyContext());

    const Ks::Status& status() const { return status_; }
    /// The document that the command has opened or made; null if there is none.
    Ks::Document* document() const;
    /// The status of the command as a result with an exit code.
    Ks::TextCommandResult result(const Ks::IString& message = {}) const;
    /// The document's `sessionWideID`, or an error made of `failure` and the reason.
    Ks::TextCommandResult documentResult(const Ks::IString& failure) const;

private:
    Ks::Status status_;
    Ks::StrongRef<Ks::RefCounted> result_;
};

Ks::TextCommandResult documentResult(Ks::Document* document);

/// The document that a text command means when it names none. Null if the user doesn't see that one, as after
/// a script has opened it without showing it.
Ks::Document* activeDocument();
/// Whether a command that is given no design may use the one of its context, which the user sees. It may not
/// if a text command has started it and means another one.
bool meansShownDesign(const CommandContext& context);

}  // namespace Ku::Commands
