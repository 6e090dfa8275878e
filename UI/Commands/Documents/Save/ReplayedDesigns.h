#pragma once

#include "Platform/Data/Documents/Document.h"

namespace Ku {
class MessageBox;
}

namespace Ku::Commands {

/// Whether the running replay has created or opened this design, so that its unsaved changes come from the
/// recording, and not from the user.
bool isOpenedByReplay(const Ks::Document& document);

/// Asks what to do with unsaved changes, and returns the button. A replay leaves the changes of its own
/// designs unsaved, as `saveReplayedDesign` says. The user is asked about his, and no recorded answer counts
/// for them.
int askAboutChanges(MessageBox& box, const Ks::Document& document, int dontSave);

}  // namespace Ku::Commands
