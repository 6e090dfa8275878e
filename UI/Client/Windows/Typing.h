#pragma once

namespace Ku::Typing {

/// Applies the text in the focused field, as if the user had left the field. Keys, tabs and toolbars don't
/// take the focus, so call this before any command that they start.
void take();

}  // namespace Ku::Typing
