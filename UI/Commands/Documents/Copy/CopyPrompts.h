#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"

#include <QtCore/QString>

/// What the ways of copying share.
namespace Ku::Commands {

/// Whether the services that copy components and drawings are away, by the request's first item.
bool isCopyBlocked(const Ks::JSONRef& design);
/// Tells the cloud browser that nothing comes of the request.
void cancelCopy(const Ks::JSONRef& request);
/// Says why nothing came of a copy or a move. What the user cancelled is not shown as an error.
void reportCopyMove(const Ks::Status& status);
/// Writes the line that gives the same answer in a dialog again, after one that has it copy to the same
/// folder.
void recordCopy(const Ks::HString& folderId, const Ks::IString& answerLine);
QString drawingLimitText();

// Samples.
void showSampleCopyUnsupportedMessage(const Ks::HString& designName);
void showSampleCopyServiceDownMessage();
/// True for Continue alone.
bool confirmSampleCopy(int externalDesigns);

}  // namespace Ku::Commands
