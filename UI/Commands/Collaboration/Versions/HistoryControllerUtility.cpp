/*
 * Decides whether the newest version of a design can get a name now, and words the reason if it
 * can't. The check by lineage rules out unsupported designs first, then runs the check for an open
 * document, and finally compares with what has arrived in the project. Its result is a short code,
 * where an empty one means yes. `whyNoVersion` turns that code into text by asking the same
 * sources again, so a change to the conditions on one side has to be followed on the other. The
 * remaining functions are small lookups and an alert for the history's dialog and panel.
 */
#include "UI/Commands/Collaboration/Versions/HistoryControllerUtility.h"

#include "Platform/Base/Paths.h"
#include "Platform/Base/Product.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/Milestones.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Dialogs/AlertMessage.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Commands/Documents/Open/AttachmentOpening.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

/// Returns the document in which the user works on the newest version of a design, or null.
static Ks::Document* documentInWork(const Ks::HString& lineage) {
    // A document that is open but fails `isInWork` counts as not open. The callers then fall back
    // on what is known about the design by its lineage.
    Ks::Document* const open = Ks::CloudService::openWorkingCopy(lineage);
    return open && Ks::EarlierVersions::isInWork(*open) ? open : nullptr;
}

// The result is empty if the file isn't cached. It then matches none of the configured subtypes,
// and the design is treated as an ordinary one.
static Ks::HString subTypeOf(const Ks::HString& lineage) {
    const auto file = Ks::CloudBrowser::Browser::get()->getCachedFileById(lineage);
    return file ? file->subType() : Ks::HString();
}

/// Returns why the design can have no named versions, whatever its last save is.
static Ks::IString whyUnsupported(const Ks::HString& lineage) {
    const Ks::Document* const document = documentInWork(lineage);
    return Ks::whyNoMilestone(subTypeOf(lineage), document ? Ks::DesignStates::get()->of(*document)
                                                           : Ks::DesignStates::get()->ask(lineage));
}

/// Whether the user sees newer components than those that a name of the newest version would stand for.
static bool hasNewerComponents(const Ks::HString& lineage) {
    // An open document is asked what it shows now. Otherwise the version of the last save is
    // examined.
    const Ks::Document* const document = documentInWork(lineage);
    return document
               ? Ks::EarlierVersions::showsOtherComponents(*document)
               : Ks::EarlierVersions::hasNewerComponents(Ks::CloudService::lastSaveOf(lineage).versionUrn);
}

// The first condition that applies decides, so the order sets which reason wins. A read-only
// document with unsaved changes yields "CV_UNSUPPORTED" and not "CV_NEEDSAVE", because the advice
// to save wouldn't help there.
Ks::HString HistoryControllerUtility::getCurrentVersionState(const Ks::Document* document,
                                                             bool isGrandXrefDocument, bool isDirty,
                                                             const Ks::HString& subType) {
    // A configuration is accepted before the document is looked at, so neither unsaved changes nor
    // a running upload count here. The overload for a lineage adds a check of its own for this
    // case.
    if (subType == Ks::CloudFileUtility::ConfigurationSubType && !isGrandXrefDocument)
        return {};
    if (subType == Ks::CloudFileUtility::ConfiguredDesignSubType)
        return "CV_UNSUPPORTED";
    // Must come before the first use of `document`, which may be null. A design that isn't open
    // gets an empty code here, and the overload for a lineage then checks its last save.
    if (!Ks::DocumentMgr::get()->isValid(document))
        return {};
    if (document->isReadOnly() || isGrandXrefDocument)
        return "CV_UNSUPPORTED";
    if (!document->isCloud() || isDirty)
        return "CV_NEEDSAVE";
    // Only a cloud document without unsaved changes gets this far, so the upload asked about is
    // that of its last save.
    if (Ks::CloudService::CloudFileStore::get()->isDocumentUploading(Ks::toPath(document->path())))
        return "CV_UPLOADING";
    return Ks::CloudService::hasNewestWork(*document) ? "" : "CV_HISTORICAL";
}

Ks::HString HistoryControllerUtility::getCurrentVersionState(const Ks::HString& lineage) {
    // The reasons that no save can remove come first, so that the user isn't told to save in vain.
    if (lineage.empty() || !whyUnsupported(lineage).empty())
        return "CV_UNSUPPORTED";
    Ks::Document* const document = documentInWork(lineage);
    // Work for which `isOnlyViewed` is true doesn't count as a change, so merely looking at a
    // design doesn't demand a save.
    const bool hasChanges = document && !Ks::UnsavedWork(document).isOnlyViewed();
    const Ks::HString code = getCurrentVersionState(document, false, hasChanges, subTypeOf(lineage));
    // The check above accepts every configuration. If somebody else has made it from the design that the user
    // has open for editing, he hasn't seen its newest version.
    if (code.empty() && document && !document->isReadOnlyOnDisk() &&
        !Ks::CloudService::hasNewestWork(*document))
        return "CV_HISTORICAL";
    // An older state would get the name.
    if (!code.empty() ||
        (Ks::CloudService::whatProjectLacks(lineage, false).empty() && !hasNewerComponents(lineage)))
        return code;
    // Reached only with an empty code, when the project lacks something or the components are
    // newer. A closed design whose save is on its way yields "CV_UPLOADING". One that has arrived
    // but has newer components yields "CV_NEEDSAVE".
    const auto last = Ks::CloudService::lastSaveOf(lineage);
    return last.place == Ks::CloudService::LastSave::onItsWay ? "CV_UPLOADING" : "CV_NEEDSAVE";
}

Ks::IString HistoryControllerUtility::whyNoVersion(const Ks::HString& state, const Ks::HString& lineage) {
    if (state.empty())
        return {};
    if (state == "CV_NEEDSAVE") {
        // "CV_NEEDSAVE" has several causes, so the state is examined again to find the matching
        // text. What the save or the project lacks is named first. Without such a text, a design
        // with no changes but newer components gets the advice to open it, and the others are told
        // to save.
        Ks::Document* const document = documentInWork(lineage);
        const bool hasChanges = document && !Ks::UnsavedWork(document).isOnlyViewed();
        const Ks::IString missing = hasChanges ? Ks::CloudService::missingSave(lineage)
                                               : Ks::CloudService::whatProjectLacks(lineage, false);
        if (!missing.empty())
            return missing;
        return hasChanges || !hasNewerComponents(lineage)
                   ? localizedString("History_CV_NEEDSAVE", "Save the design first.")
                   : localizedString("History_NewerComponents",
                                     "Its components were changed since it was saved. Open the design, and "
                                     "choose Create Version in the File menu.");
    }
    if (state == "CV_UPLOADING")
        return localizedString("History_CV_UPLOADING",
                               "The design is still being uploaded. Try again when it is done.");
    if (state == "CV_HISTORICAL")
        return localizedString("History_CV_HISTORICAL",
                               "An earlier state of the design is open. Close it, then try again.");
    // Takes "CV_UNSUPPORTED" and also codes not handled above. The reason can be empty, for
    // instance when the code came from a read-only document, and the general sentence is used
    // then.
    const Ks::IString reason = whyUnsupported(lineage);
    return reason.empty() ? localizedString("History_CV_UNSUPPORTED", "This is not possible for this design.")
                          : reason;
}

Ks::HString HistoryControllerUtility::getMaterializedTime(const Ks::HString& versionUrn) {
    const auto version = Ks::LocalService::get()->version(versionUrn);
    return version ? timeOf(Ks::CloudBrowser::FileVersion(*version)) : Ks::HString();
}

bool HistoryControllerUtility::isWorkingOffline() {
    return Ks::OnlineStatusController::get()->state() == Ks::OnlineState::eOffline;
}

Ks::Comp::ComponentInstance* HistoryControllerUtility::selectedInstance() {
    // Further selected objects are ignored, whereas the commands for the history insist on a
    // single one. The test for an empty selection protects `front()`.
    const Ks::SelectionSet* const selection = SelectionMgr::activeSessionSelectionSet();
    const auto* const selected =
        selection && !selection->isEmpty()
            ? Ks::query<Ks::Comp::ComponentInstanceSelection>(selection->selections().front().get())
            : nullptr;
    return selected ? selected->componentInstance() : nullptr;
}

// A type other than the two named ones is called a "change". The time is converted from UTC, so
// 12:00 UTC appears as 13:00 where local time is one hour ahead.
void HistoryControllerUtility::showCouldNotOpenAlert(const Ks::HString& utcTime,
                                                     const Ks::HString& changeType) {
    const Ks::IString kind =
        changeType == "VersionCreatedHistoryChange"    ? localizedString("Version", "version")
        : changeType == "RevisionCreatedHistoryChange" ? localizedString("Revision", "revision")
                                                       : localizedString("Change", "change");
    Ks::Status status;
    status.addError(
        localizedString("History_CouldNotOpen", "Unable to open the %1% dated %2%. Please try again later.",
                        kind, Ks::ToIString(Ks::Iso8601DateTime::localTimeStringFromUTCString(utcTime))));
    AlertMessage::pushAlert(ActiveAssetUtils::assetSession(), status);
}

}  // namespace Ku::Commands
