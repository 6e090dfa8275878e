/*
 * Shows the messages and questions that copying needs, and writes the script lines that repeat a
 * copy. The three sample boxes are built by `prompt` and differ in icon, text and buttons. No
 * state is kept between calls: what `isCopyBlocked` reads must already be in the request, where
 * the copy command puts it before its dialogs.
 */
#include "UI/Commands/Documents/Copy/CopyPrompts.h"

#include "Platform/Base/LongWork.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/TranscriptObject.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

// One flag is enough to block. The services aren't asked again, so the answer is as old as the
// flags.
bool isCopyBlocked(const Ks::JSONRef& design) {
    return design["isCopyWorkerDown"].asBool() || design["areDependentServicesDown"].asBool() ||
           design["isVDMCicruitBreakerOpen"].asBool();
}

void cancelCopy(const Ks::JSONRef& request) {
    Ks::CloudBrowser::Browser::get()->doCopyMove(false, request.stringify(),
                                                 LR"({"move":false,"canceled":true})");
}

void reportCopyMove(const Ks::Status& status) {
    const Ks::IString text = Ks::Strings::sanitizeName(status.toString());
    // Cancellation is tested first, so that a cancelled status which also counts as an error isn't
    // shown as one. A successful status shows nothing.
    if (Ks::LongWork::wasCancelled(status))
        MessageBox::information(text);
    else if (status.isError())
        MessageBox::error(text);
}

void recordCopy(const Ks::HString& folderId, const Ks::IString& answerLine) {
    using Ks::CloudBrowser::Transcript::Object;
    // The folder has to come first: in a replay, the dialog that the second line opens takes the
    // folder chosen before it, and uses it up.
    CommandTranscript::write(L"Transcripting.CopyTo " +
                             Ks::Strings::quote(Object::toPath(folderId, Object::folder, true)));
    CommandTranscript::write(answerLine);
}

// The limit is written into the text, unlike the count in `confirmSampleCopy`, so another limit
// needs another text.
QString drawingLimitText() {
    return localizedQString("RelatedDrawings_body3",
                            "You can only include drawings if the design has 20 or fewer related drawings.");
}

static MessageBox prompt(int icon, const Ks::IString& title, const Ks::IString& text) {
    MessageBox box;
    box.title(title);
    box.icon(icon);
    box.text(text);
    // Cancel gets the flag only in error boxes, where it is the sole button. `confirmSampleCopy`
    // gives it to Continue instead.
    box.addButton(MessageBox::cancel, icon == MessageBox::errorIcon);
    box.forceCloseButton(true);
    return box;
}

void showSampleCopyUnsupportedMessage(const Ks::HString& designName) {
    prompt(MessageBox::errorIcon, localizedString("Samples_CopyBlocked_Title", "Cannot copy"),
           localizedString(
               "Samples_CopyDisabled_Unsupported",
               "Copy cannot be conducted on some sample designs. Copy is currently not available for "
               "<b>%1%</b> .",
               Ks::Strings::sanitizeName(Ks::ToIString(designName))))
        .show();
}

void showSampleCopyServiceDownMessage() {
    prompt(MessageBox::errorIcon,
           localizedString("Samples_CopyDisabled_Title", "Cannot copy sample assembly"),
           localizedString("Samples_CopyBlocked_ServiceDown",
                           "Copy of sample assembly is temporarily unavailable. Try again later."))
        .show();
}

// The count 1 selects the singular text, and 3 gives "contains 3 externally referenced designs".
// The copy command doesn't ask when the count is 0.
bool confirmSampleCopy(int externalDesigns) {
    const Ks::IString body =
        externalDesigns < 2
            ? localizedString(
                  "Samples_ContainsXref",
                  "The design you are copying contains 1 externally referenced design as component. That "
                  "design will also be copied to the location you choose.")
            : localizedString(
                  "Samples_ContainsXrefs",
                  "The design you are copying contains %1% externally referenced designs as components. "
                  "Those designs will also be copied to the location you choose.",
                  externalDesigns);
    MessageBox box =
        prompt(MessageBox::informationIcon, localizedString("CopySamplesDialogTitle", "Copy"),
               L"<b>" + localizedString("MultipleDesignsCopied", "Multiple designs will be copied.") +
                   L"</b><br /><br />" + body);
    const int proceed = box.addButton(localizedString("ContinueCopy", "Continue"), true);
    // Compares with the number that `addButton` returned, so any other way of leaving the box
    // means no.
    return box.show() == proceed;
}

}  // namespace Ku::Commands
