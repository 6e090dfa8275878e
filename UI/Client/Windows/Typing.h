#pragma once

namespace Ku::Typing {

/// Has the field with the keyboard hand over what was typed into it, as if the user had gone on to another
/// one. Keys, tabs and toolbars leave the keyboard where it is, so whatever they start calls this first.
void take();

}  // namespace Ku::Typing
