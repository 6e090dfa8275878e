#pragma once

#include "UI/Client/Framework/CommandContext.h"

namespace Ks {
class Selection;
}

namespace Ku {

class CommandInputEvent;
class DocumentSession;

/// Writes recordings. Each scriptable command becomes a line with its arguments, and so does everything that
/// the user selects and enters into a command's dialog. Without a recording, nothing is written.
namespace CommandTranscript {

/// A value for `CommandContext::executionBehavior`: recordings get no line for this run, since a replay of
/// another line causes it.
constexpr int unrecorded = 4;

/// Adds the user's answer to the line of the running command, so that a replay needn't ask.
void addArgument(ArgumentName name, const Ks::IString& value);
/// Leaves out what the user has answered in message boxes of the running command so far, since its line has
/// an argument with which a replay doesn't ask.
void dropAnswers();
/// Leaves out the running command, usually because it has done nothing.
void drop();
/// Leaving the program closes its designs. That is recorded only if the user cancels the exit: from `hold` on
/// the lines are collected, and `release` writes them or drops them.
void hold();
void release(bool isCancelled);
/// Writes the lines that were collected so far. Has to be called before a line that also counts if the user
/// leaves, such as that of a save.
void writeHeld();
/// Records a step that isn't a command. Nothing is written if a recorded command causes the step, since its
/// line repeats it.
void write(const Ks::IString& line);
/// Shows the design, since the user has clicked on its tab, a notice or a link, and records this. Returns
/// false if it can't be shown now.
bool activate(DocumentSession& session);
/// The line that restores what is edited in place in the active design, and what is selected there. It has to
/// follow each line that shows another design: in a replay, the user may have left that in another state.
Ks::IString stateOfDesign();
/// Returns the line with which a replay repeats a change that the cloud browser makes, such as "move"; empty
/// while nothing is recorded. Call this before the change, which may rename or remove what the arguments
/// name.
Ks::IString workflow(const Ks::HString& name, const Ks::JSONRef& arguments);
/// An argument in the form of `Commands.Start`, such as "int::3". Empty when it has no text form.
Ks::IString typed(const CommandContext::Argument& value);
/// Records a project or folder that the user has just created in a dialog. `path` is the result of
/// `Transcript::Object::toPath`.
void noteNewPlace(const Ks::IString& path);

void inputChanged(const CommandInputEvent& event);

/// The objects as `Ks::RecordedObjects` writes them, with blanks between them.
Ks::IString textOf(const std::vector<Ks::StrongRef<Ks::Selection>>& selections);
/// Selects the objects in a text that `textOf` has made. Fails if one of them is missing or is another one.
Ks::Status select(AssetSession* session, const Ks::IString& text);

}  // namespace CommandTranscript
}  // namespace Ku
