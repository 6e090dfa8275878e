/*
 * Picks the note that the save dialog shows below the file types for an export. The base class
 * keeps a guarded pointer to the dialog and passes notes on to it, while the derived class decides
 * what to say. A new file type or a changed state of the design leads to `onFileFilterChanged`,
 * which sorts the type into one of three groups: cloud translation, USDZ appearances or nothing to
 * say. Each path ends by showing or hiding the note, so that no text from an earlier type stays
 * behind. The dialog has to be set first, since notes are dropped without it.
 */
#include "UI/Commands/Documents/Save/QTSaveFileOptionsCallback.h"

#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "UI/Client/Dialogs/AlertMessage.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/DocumentSession.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Documents/Save/DocumentUtility.h"
#include "UI/Commands/Documents/Save/QTSaveFileOptions.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/VersionTexts.h"

namespace Ku {

using Commands::localizedString;
using Commands::worded;

void QTSaveFileOptionsCallback::setQTSaveFileOptions(QTSaveFileOptions* panel) {
    panel_ = panel;
}

QTSaveFileOptions* QTSaveFileOptionsCallback::getQTSaveFileOptions() const {
    return panel_;
}

void QTSaveFileOptionsCallback::showFileFilterStatus(StatusKind kind, const Ks::IString& richText,
                                                     bool block) {
    // `QPointer` becomes null when the dialog is destroyed, so a late call does nothing instead of
    // reaching a deleted widget.
    if (panel_)
        panel_->showFileFilterStatus(kind, richText, block);
}

void QTSaveFileOptionsCallback::hideFileFilterStatus() {
    if (panel_)
        panel_->hideFileFilterStatus();
}

void FileExportOptionsCallback::context(eCallbackContext context) {
    // The new state is stored before the note is chosen, because `commentOnTranslation` reads
    // `context_`. Without a dialog it is still stored and counts for the next file type. An
    // unchanged state triggers nothing, which also avoids pushing the alert about appearances
    // again.
    if (std::exchange(context_, context) != context && getQTSaveFileOptions())
        onFileFilterChanged(getQTSaveFileOptions()->getFileType().toStdWString());
}

void FileExportOptionsCallback::onFileFilterChanged(const Ks::IString& fileType) {
    // Looks for the extension anywhere in the text of the combo box, so "DWG Files (*.dwg)"
    // matches `.dwg`. The search is case-sensitive: a filter written as "*.DWG" would not match.
    const auto is = [&](const wchar_t* extension) { return fileType.find(extension) != Ks::IString::npos; };
    if (is(L".v3z") || is(L".zpt") || is(L".dwg") || is(L".dxf") || is(L".fbx") || is(L".skp"))
        commentOnTranslation();
    else if (is(L".usdz"))
        commentOnAppearances();
    else
        hideFileFilterStatus();
}

void FileExportOptionsCallback::commentOnTranslation() {
    // With a single file type, the texts must not advise choosing another one.
    const bool hasOtherTypes = getQTSaveFileOptions() && getQTSaveFileOptions()->hasSeveralFileTypes();
    // The connection is checked before the state of the design. An offline user with pending
    // changes therefore sees the blocking error and not the promise that the changes will be
    // saved.
    if (Ks::OfflineFileCache::get()->isOffline())
        return showFileFilterStatus(
            error,
            hasOtherTypes
                ? localizedString("dlgSaveFileOptions_StatusCloudOffline",
                                  "This file type requires cloud translation, but there is no internet "
                                  "connection.<br>Please connect to the internet and try again, or choose "
                                  "another file type.")
                : localizedString("dlgSaveFileOptions_StatusCloudOfflineOnlyType",
                                  "This file type requires cloud translation, but there is no internet "
                                  "connection.<br>Please connect to the internet and try again."),
            true);
    // Every state returns from its own case. A new enumerator needs a case here, or the note of
    // the previous file type would stay visible.
    switch (context_) {
        case savedDesign:
            return showFileFilterStatus(
                note,
                localizedString("dlgSaveFileOptions_StatusCloud",
                                "This file type requires cloud translation, which may take a few minutes."),
                false);
        case pendingChanges:
            return showFileFilterStatus(
                note,
                worded("dlgSaveFileOptions_StatusCloudDirty",
                       "This file type requires cloud translation, which may take a few minutes.<br>The "
                       "design has pending changes.  A new version will be saved before exporting.",
                       "This file type requires cloud translation, which may take a few minutes.<br>The "
                       "design has pending changes.  A new change will be saved before exporting."),
                false);
        // Blocks saving, unlike the two states above.
        case neverSaved:
            return showFileFilterStatus(
                error,
                hasOtherTypes
                    ? localizedString("dlgSaveFileOptions_StatusCloudUnsaved",
                                      "This file type requires cloud translation, but the design has not "
                                      "been saved to the cloud.<br>Please save the design and try again, or "
                                      "choose another file type.")
                    : localizedString("dlgSaveFileOptions_StatusCloudUnsavedOnlyType",
                                      "This file type requires cloud translation, but the design has not "
                                      "been saved to the cloud.<br>Please save the design and try again."),
                true);
    }
}

void FileExportOptionsCallback::commentOnAppearances() {
    const auto* session = SessionMgr::get()->activeDocumentSession();
    std::vector<Ks::IString> names;
    // The call fills `names` as well as answering the question. Without an active session there is
    // no document to look at, and any earlier note is removed.
    if (!session || !Commands::Utils::DocumentUtility::hasUnsupportedAppearanceForMaterialX(
                        session->document(), names, true))
        return hideFileFilterStatus();

    // Shared ending of both notes, which is why it starts with a line break of its own.
    const Ks::IString replacement =
        L"<br>" + localizedString("dlgSaveFileOptions_StatusDefaultAppearanceForUSDz",
                                  "Unsupported appearances will be replaced with the appearance: <i><b>Steel "
                                  "Satin</b></i>.");
    // A single name fits into the note itself. It is sanitized because the note is rich text,
    // where characters such as "<" in a name would be read as markup.
    if (names.size() == 1)
        return showFileFilterStatus(
            warning,
            localizedString("dlgSaveFileOptions_StatusSingleUnsupportedAppearanceForUSDz",
                            "The design contains the following unsupported appearance: ") +
                L"<i><b>" + Ks::Strings::sanitizeName(names[0]) + L"</b></i>." + replacement,
            false);
    showFileFilterStatus(
        warning,
        localizedString("dlgSaveFileOptions_StatusMultipleUnsupportedAppearanceForUSDz",
                        "The design contains unsupported appearances. See complete list in warning dialog.") +
            replacement,
        false);

    // Several names go to an alert, and the note above only points to it. The list is built with
    // "\n" instead of "<br>", so three appearances give three lines below the heading.
    Ks::IString list = localizedString("dlgSaveFileOptions_AlertSingleUnsupportedAppearanceForUSDz",
                                       "The design contains the following unsupported appearances:");
    for (const Ks::IString& name : names)
        list += L"\n" + name;
    Ks::Status alert;
    alert.addWarning(
        list + L"\n" +
        localizedString("dlgSaveFileOptions_AlertDefaultAppearanceForUSDz",
                        "Unsupported appearances will be replaced with the appearance: Steel Satin."));
    // Old alerts are cleared before the new one is pushed. This code runs again when the user
    // presses Save, and the same list would otherwise pile up. Without an active command manager,
    // the note in the dialog is all that the user gets.
    if (const auto* commands = CommandMgr::getActiveCommandManager(-1)) {
        AlertMessage::clearAllAlerts(commands->assetSession());
        AlertMessage::enabled(commands->assetSession(), true);
        AlertMessage::pushAlert(commands->assetSession(), alert);
    }
}

}  // namespace Ku
