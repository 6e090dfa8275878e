#pragma once

#include "Platform/Base/Text.h"

#include <optional>

namespace Ku {

class BaseRightPanelWidget;
class QTDocumentTypeSelectorDialog;

/// Writes what the user does in the selector into the recording. The lines stand before the one that opens
/// the selector, so that a replay finds the answers ready.
namespace DocumentTypeRecording {
/// `chosenId` is -1 when the user has cancelled.
void recordDialogInteraction(int chosenId, const BaseRightPanelWidget* panel);
}  // namespace DocumentTypeRecording

/// New was chosen while recording: its own line is written after those of the selector.
namespace DeferredNewDocCmdRecording {
void setDeferredRecording(bool fromPlusButton, bool fromFileMenuHotkey);
bool hasDeferredRecording();
void clearDeferredRecording();
void recordDeferredCommand();
}  // namespace DeferredNewDocCmdRecording

/// Answers for the next selector that opens during a replay.
namespace DocumentTypeReplay {
enum class DialogAction { Accept = 1, Cancel = 2 };

std::optional<int>& documentTypeChangeState();
/// Settings of the panel, as a JSON object.
std::optional<Ks::HString>& uiDataJsonState();
std::optional<DialogAction>& dialogActionState();
void clear();

/// Has the dialog take the answers, one after the other, once it is shown.
void setupDialogReplayTimer(QTDocumentTypeSelectorDialog* dialog);
}  // namespace DocumentTypeReplay

}  // namespace Ku
