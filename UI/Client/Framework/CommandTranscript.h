#pragma once

#include "UI/Client/Framework/CommandContext.h"

namespace Ks {
class Selection;
}

namespace Ku {

class CommandInputEvent;

/// While a recording runs, each scriptable command becomes a line with its arguments, and so does what the
/// user selects and enters into a command's dialog. Without a recording these functions write nothing.
namespace CommandTranscript {

/// The execution behaviour of a run that is left out, since another line brings it about.
constexpr int unrecorded = 4;

/// Adds the user's answer to the line of the command that runs, so that a replay has nothing to ask.
void addArgument(ArgumentName name, const Ks::IString& value);
/// The command that runs has done nothing, and gets no line.
void drop();
/// Leaving the program closes its designs, which is no step of the user's unless they stay after all: from
/// `hold` on, the lines of commands wait for `release`.
void hold();
void release();
/// Writes a step that the user takes without a command, unless it is part of one that is recorded.
void write(const Ks::IString& line);
/// The line that has the cloud browser do a piece of work again; empty while nothing is recorded. Make it
/// before the work renames or removes what its arguments name.
Ks::IString workflow(const Ks::HString& name, const Ks::JSONRef& arguments);
/// An argument as `Commands.Start` takes it: "int::3". Empty for what can't be written down.
Ks::IString typed(const CommandContext::Argument& value);
/// Has a replay make the project or folder that the user has just made in a dialog.
void noteNewPlace(const Ks::IString& path);

void inputChanged(const CommandInputEvent& event);

/// The paths of objects, with blanks between them.
Ks::IString textOf(const std::vector<Ks::StrongRef<Ks::Selection>>& selections);
/// Selects the objects of such a text. False when the design lacks one.
bool select(AssetSession* session, const Ks::IString& text);

}  // namespace CommandTranscript
}  // namespace Ku
