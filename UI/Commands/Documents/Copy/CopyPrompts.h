#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"

#include <QtCore/QString>

/// Functions that the different ways of copying have in common.
namespace Ku::Commands {

/// Whether services for copying components and drawings are unavailable. The copy command has stored this in
/// `design`, the first item of its request.
bool isCopyBlocked(const Ks::JSONRef& design);
/// Tells the cloud browser that the request was cancelled.
void cancelCopy(const Ks::JSONRef& request);
/// Tells the user why a copy or a move has failed. If he has cancelled it, this isn't shown as an error.
void reportCopyMove(const Ks::Status& status);
/// If a script is being recorded, adds two lines to it: one that chooses this folder for the next copy, and
/// `answerLine`, which repeats the user's answer in the dialog.
void recordCopy(const Ks::HString& folderId, const Ks::IString& answerLine);
QString drawingLimitText();

// ---- samples
void showSampleCopyUnsupportedMessage(const Ks::HString& designName);
void showSampleCopyServiceDownMessage();
/// Returns true only when the user has chosen Continue.
bool confirmSampleCopy(int externalDesigns);

}  // namespace Ku::Commands
