#pragma once

namespace Ks {
class Document;
}

/// Functions of the exit for other features.
namespace Ku::Commands {

/// Exits without a question, for example when a session can't continue. The user is only asked if there is
/// unsaved work that can't be stored in recovery copies. Then he may stay.
void leaveApplication();

/// Whether the program is asking the user before an exit, for example about unsaved work. It may exit soon.
bool isAskingBeforeExit();

/// Whether the program itself is still creating this drawing.
bool isAutomatedDrawing(const Ks::Document* document);

}  // namespace Ku::Commands

namespace Ku::Utility::UI {

enum class AfterExit {
    nothing,
    restart,
    restartWithEmptyCaches,
    /// Also removes the copies of designs that can be downloaded again.
    restartWithoutCopies
};

/// Exits after the current calls have returned. As with a user's exit, the user is asked about unsaved work
/// and may stay. `isRequested` is false if the program can't go on, although nobody wants to leave it.
void exitApplication(AfterExit then = AfterExit::nothing, bool isRequested = true);

}  // namespace Ku::Utility::UI
