#pragma once

namespace Ks {
class Document;
}

/// What other features ask of the exit.
namespace Ku::Commands {

/// Leaves without a question, as when a session can't go on.
void leaveApplication();

/// Whether the drawing is made by the program itself, and can't be saved before it is complete.
bool isAutomatedDrawing(const Ks::Document* document);

}  // namespace Ku::Commands
