#pragma once

namespace Ks {
class Document;
}

/// What other features ask of the exit.
namespace Ku::Commands {

/// Leaves without a question, as when a session can't go on. Only when unsaved work can't be put into
/// recovery copies, the user is asked about it, and may stay.
void leaveApplication();

/// Whether the user is just asked about what the exit would end. The program may be gone soon.
bool isAskingBeforeExit();

/// Whether the drawing is made by the program itself, and can't be saved before it is complete.
bool isAutomatedDrawing(const Ks::Document* document);

}  // namespace Ku::Commands

namespace Ku::Utility::UI {

enum class AfterExit { nothing, restart, restartWithEmptyCaches };

/// Leaves as the user would, once the calls that run now have returned: unsaved work is asked about, and the
/// user may stay.
void exitApplication(AfterExit then = AfterExit::nothing);

}  // namespace Ku::Utility::UI
