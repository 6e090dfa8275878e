#pragma once

#include "Platform/Base/Text.h"

#include <optional>

namespace Ku {

class BaseRightPanelWidget;
class QTDocumentTypeSelectorDialog;

/// Records what the user does in the dialog for the kind of design. These lines come before the one that
/// opens the dialog, so that a replay already has the answers when the dialog opens.
namespace DocumentTypeRecording {
/// `chosenId` is -1 when the user has cancelled.
void recordDialogInteraction(int chosenId, const BaseRightPanelWidget* panel);
}  // namespace DocumentTypeRecording

/// The pending line of the New command, which is recorded after the lines of its dialog. The parameters say
/// how the command was started. The program has no plus button, so only scripts set `fromPlusButton`.
namespace DeferredNewDocCmdRecording {
void setDeferredRecording(bool fromPlusButton, bool fromFileMenuHotkey);
bool hasDeferredRecording();
void clearDeferredRecording();
void recordDeferredCommand();
}  // namespace DeferredNewDocCmdRecording

/// Answers that a script gives in advance. The next dialog for the kind of design uses them.
namespace DocumentTypeReplay {
enum class DialogAction { Accept = 1, Cancel = 2 };

/// The id of the kind to choose.
std::optional<int>& documentTypeChangeState();
/// The settings of the chosen kind, as a JSON object.
std::optional<Ks::HString>& uiDataJsonState();
std::optional<DialogAction>& dialogActionState();
void clear();

/// After the dialog is shown, applies the answers to it one after the other, if there are any.
void setupDialogReplayTimer(QTDocumentTypeSelectorDialog* dialog);
}  // namespace DocumentTypeReplay

}  // namespace Ku
