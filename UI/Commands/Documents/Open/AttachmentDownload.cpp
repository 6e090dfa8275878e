/*
 * Finds the file for a design that is about to be opened, through a relationship graph or directly
 * through the cloud file store. The constructor settles which item is meant, whether it is an
 * earlier version and whether it is read-only, and the two prepare methods rely on that. They
 * leave their result in `path` and `graph`, errors in `status`, and details for a later message in
 * `requestInfo`. If the service is too busy, both fall back to the cached copy. A status marked as
 * reported means that the user has been told, so `fetch` adds no second message.
 */
#include "Platform/Base/Flags.h"
#include "Platform/Base/Http.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Product.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/BlockedReferences.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Documents/Open/AttachmentOpening.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/VersionTexts.h"

namespace Ku::Commands {

using Ks::eDownloadStatus;
using Ks::CloudService::CloudFileStore;

// Gives the time in UTC with milliseconds, so it doesn't depend on the time zone of this computer.
// A creation time of 1000 becomes "1970-01-01T00:00:01.000Z".
Ks::HString timeOf(const Ks::CloudBrowser::FileVersion& version) {
    const QDateTime time = QDateTime::fromMSecsSinceEpoch(version.creationTime()).toUTC();
    return time.toString(Qt::ISODateWithMs).toStdString();
}

/// Returns the version that `uri` names if the design has later work, or unsaved changes to an older version.
static std::shared_ptr<Ks::CloudBrowser::FileVersion> earlierVersion(const Ks::CloudBrowser::File* file,
                                                                     const Ks::IString& uri) {
    if (!file || !Ks::LinkUtility::isVersionURI(uri))
        return nullptr;
    const Ks::HString version = Ks::ToHString(uri);
    // A version URI alone doesn't make a version an earlier one. If neither condition holds, the
    // result is null and the design is opened like its newest version.
    return Ks::EarlierVersions::hasLaterWork(version) || Ks::EarlierVersions::isBesideOlderWork(version)
               ? file->versions().find(version)
               : nullptr;
}

// Members are initialized in the order of their declaration in the class, and many of these build
// on others: `itemId` needs `uri` and `arguments`, `file` needs `itemId`, `earlier` needs `file`,
// and `readOnly` and `requestInfo` need `earlier`. Keep the declarations in that order.
// `this->uri` is the member, since the parameter of the same name has been moved from.
AttachmentOpening::AttachmentOpening(Ks::IString uri, const Ks::JSONNode& arguments, CommandContext* context,
                                     Ks::Status& status)
    : uri(std::move(uri)),
      arguments(arguments),
      context(context),
      status(status),
      itemId(arguments["extUrn"].asHString(Ks::ToHString(this->uri))),
      file(Ks::CloudBrowser::Browser::get()->getCachedFileById(itemId)),
      earlier(earlierVersion(file.get(), this->uri)),
      readOnly(isSet("readOnly") || earlier),
      hideVersionInfo(isSet("hideVersionInfo")),
      isNewDesign(isSet("newDesignFromLocalWithCloud")),
      requestInfo(std::make_shared<Ks::NWReqInfo>(earlier ? "openv" : "open")) {
    // If the user can't change the design, its name is shown without the version. A
    // configuration keeps it, since nobody can change one.
    if (file && file->isReadOnly()) {
        readOnly = true;
        hideVersionInfo = hideVersionInfo || file->subType() != Ks::CloudFileUtility::ConfigurationSubType;
    }
}

// The value has to be exactly "true". "True" or "1" counts as not set.
bool AttachmentOpening::isSet(const char* argument) const {
    return arguments[argument].asHString() == "true";
}

// Looks for a local file first, then for the wanted version or the newest one in the cache. The
// path is empty if nothing is found, which callers have to check.
std::filesystem::path AttachmentOpening::cachedPath() {
    std::error_code error;
    // With an error code, this check returns false instead of throwing when `uri` is a URN and not
    // a usable path.
    if (std::filesystem::is_regular_file(Ks::toPath(uri), error))
        return Ks::toPath(uri);
    const auto* store = CloudFileStore::get();
    const auto pathOf = [store](const Ks::HString& urn) {
        const auto cached = urn.empty() ? nullptr : store->fileById(urn);
        return cached ? cached->localPath : std::filesystem::path();
    };
    const Ks::HString wanted = Ks::ToHString(uri);
    // A version that was asked for by its URN isn't replaced by another one, even if that means an
    // empty path.
    if (Ks::LinkUtility::isVersionURI(wanted))
        return pathOf(wanted);
    // There may be a separate copy of the newest version beside a save that isn't in the project.
    const bool isInProject = file && Ks::CloudService::lastSaveOf(wanted).isInProject();
    // If version 5 is the tip and the last save is in the project, the cache is searched for
    // version 5 first, then for the entry of `wanted`. A save that isn't in the project yet is
    // newer than the tip, so `wanted` itself is looked up.
    const auto newest = pathOf(isInProject ? file->tipVersionUrn() : wanted);
    return newest.empty() ? pathOf(wanted) : newest;
}

// Tries the project, then the cache, then the file name without its extension, so "bolt.v2d" gives
// "bolt".
Ks::IString AttachmentOpening::name() const {
    if (file)
        return Ks::ToIString(file->name());
    const auto cached = CloudFileStore::get()->fileById(Ks::ToHString(uri));
    return cached ? cached->name : Ks::ToIString(Ks::toPath(uri).stem());
}

Ks::IString AttachmentOpening::nameForPeople() const {
    return Ks::Strings::sanitizeName(name());
}

// Creates the graph, lets the user settle missing references or a missing newest version, and then
// derives `path` from the outcome. A result that allows opening can still come with an empty path,
// for instance when the service is busy and nothing is cached.
eDownloadStatus AttachmentOpening::prepareForOpenWithRG() {
    Ks::appLog(Ks::LogType::information, L"[RG] Open document using RG started: " + uri);
    // Here the question comes before the request, so nothing is downloaded if the user declines.
    // It concerns the newest version, so it is skipped for an earlier one, and offline.
    if (!earlier && !CloudFileStore::get()->isOffline() && Ks::CloudService::isRenewedByFile(itemId) &&
        !askLatestNotYetAvailable())
        return eDownloadStatus::refused;
    static const auto* const timestamp = Ks::UniqueString::find("timestamp");
    Ks::RelationshipGraphParams params;
    // A value other than "latest" selects the composition as saved.
    params.composition = arguments["composition"].asHString() == "latest" ? Ks::eComposition::latest
                                                                          : Ks::eComposition::asSaved;
    params.timeStamp = context ? Ks::ToHString(context->argumentAsString(timestamp)) : "";
    // A time stamp from the caller takes precedence. Without one, an earlier version uses the time
    // at which it was created.
    if (params.timeStamp.empty() && earlier)
        params.timeStamp = timeOf(*earlier);
    params.openAsLatest = Ks::Utility::openAsLatestEnabled();

    auto [created, response] = Ks::RelationshipGraphMgr::get()->create(Ks::ToHString(uri), params);
    graph = created;
    if (response.status.reported() && Ks::LongWork::wasCancelled(response.status)) {
        // `fetch` recognizes a cancellation by this status. The returned code alone would look
        // like a refusal.
        status += response.status;
        return eDownloadStatus::refused;
    }
    eDownloadStatus result = response.downloadStatus;
    // Kept for `explainMissingFile`, which chooses its message by these details if there is no
    // file in the end.
    requestInfo->rateLimited(result == eDownloadStatus::rateLimited);
    requestInfo->setResponseInfo(response.responseText);
    bool isRestored = false;
    // After a design has been restored, everything starts again, because this graph was created
    // while the design was still missing. The next pass may find another missing design and ask
    // about that one.
    if (isBlockedDrawing(isRestored))
        return isRestored ? prepareForOpenWithRG() : eDownloadStatus::refused;
    if (isBlockedDesign())
        return eDownloadStatus::refused;
    if (result == eDownloadStatus::latestNotYetAvailable && !earlier)
        result = retryLatestNotYetAvailable(params);

    Ks::appLog(Ks::LogType::information,
               L"[RG] " + uri + L": " + Ks::ToIString(Ks::downloadStatusToString(result)));
    // A graph comes first, whatever the result is, since its root node has the path. After a
    // refused or failed retry there is no matching case, and `path` stays as it was.
    if (graph) {
        path = graph->getRootNode()->filePath();
    } else if (result == eDownloadStatus::alreadyOpen && response.documentAlreadyOpened) {
        path = Ks::toPath(response.documentAlreadyOpened->path());
    } else if (result == eDownloadStatus::ready) {
        path = cachedPath();
    } else if (result == eDownloadStatus::rateLimited) {
        // The result stays `rateLimited`, with which the caller goes on. Whether the design can be
        // opened then depends on `path`.
        useCachedDesign();
    } else if (result == eDownloadStatus::cloudError) {
        const Ks::IString kind = file ? Ks::ToIString(file->extension()) : L"";
        const Ks::IString failure =
            kind == L"v2d"   ? localizedString("OpenDrawingFailed", "Failed to open a drawing.")
            : kind == L"v2t" ? localizedString("OpenTemplateFailed", "Failed to open a template.")
                             : localizedString("OpenDesignFailed", "Failed to open a design.");
        // Not marked as reported, since nothing is shown here. The next case shows a message box
        // itself and therefore marks its error.
        status.addError(failure + L" " + response.status.toString());
    } else if (result == eDownloadStatus::referenceNotFound) {
        const Ks::IString message = localizedString(
            "ErrorResolving",
            "The referenced design can't be found at this time. \nIf this problem persists, please "
            "contact %1% support.",
            Ks::ToIString(Ks::Services::ApplicationEditionService::get()->productNameWithVersion()));
        MessageBox::error(message);
        status.addError(message);
        status.reported(true);
    }
    return result;
}

/// Whether a drawing can't be opened because its design is missing. If so, tells the user, who may restore
/// it.
bool AttachmentOpening::isBlockedDrawing(bool& isRestored) const {
    // The first relationship that blocks the drawing decides, and later ones aren't examined in
    // this pass. `isRestored` is written only if the dialog is shown, so the caller has to set it
    // to false beforehand.
    const auto root = graph ? graph->getRootNode() : nullptr;
    if (!root || root->fileType() != L"v2d")
        return false;
    for (const auto& relationship : root->relationships()) {
        const auto reason = Ks::MissingXRefUtil::whyMissing(relationship.getToUrn());
        if (!relationship.isMissingXRef() &&
            !Ks::MissingXRefUtil::MissingXRefMockHelper::find(relationship.getToUrn()))
            continue;
        // The drawing has its views, so it can be read without a design that the user can't get back.
        const Ks::DesignState state = reason ? Ks::DesignState(*reason) : Ks::DesignState();
        // A design in the trash still blocks the drawing if the user may restore it, since the
        // dialog can bring it back. An archived project doesn't let the drawing through either,
        // unlike in `isBlockedDesign`.
        if (state.isDeleted() || (state.isInTrash() && !state.mayRestore))
            continue;
        const Ks::IString design = Ks::ToIString(relationship.attributeValue("toDocDisplayName"));
        isRestored = Ks::CloudBrowser::Aggregator::get()->getUIHelperInterface()->showBlockDialogForDrawing(
            1, design, reason.value_or(Ks::MissingXRefUtil::MissingLinkData()), uri, relationship.getToUrn());
        if (!isRestored) {
            status.addError(localizedString("OpenDrawingFailed", "Failed to open a drawing."));
            status.reported(true);
        }
        // Also true after restoring. The caller tells the two outcomes apart by `isRestored`.
        return true;
    }
    return false;
}

/// Whether a design can't be opened because it refers to designs that aren't accessible. If so, tells the
/// user what is missing and how to get it. Without what was deleted, the design opens: nobody can get back
/// what was deleted for good, and what is in the trash or in an archived project can be restored later.
bool AttachmentOpening::isBlockedDesign() const {
    const auto root = graph ? graph->getRootNode() : nullptr;
    // Drawings follow other rules, which `isBlockedDrawing` has applied before.
    if (root && root->fileType() == L"v2d")
        return false;
    std::vector<Ks::HString> unreachable;
    for (const auto& relationship : root ? root->relationships() : std::vector<Ks::VDX::Relationship>()) {
        if (!relationship.isMissingXRef())
            continue;
        const auto reason = Ks::MissingXRefUtil::whyMissing(relationship.getToUrn());
        const Ks::DesignState state = reason ? Ks::DesignState(*reason) : Ks::DesignState();
        // If one missing design is deleted, one is in the trash and one can't be accessed, this
        // collects the third alone.
        if (!state.isDeleted() && !state.isInTrash() && state.main() != Ks::DesignState::archivedProject)
            unreachable.push_back(relationship.getToUrn());
    }
    // Without a graph the list is empty and the method ends here, so `root` isn't null below.
    if (unreachable.empty())
        return false;
    Ks::CloudBrowser::BlockedReferences blocked;
    const Ks::Status answer = Ks::CloudBrowser::BlockedReferences::find(Ks::ToHString(uri), blocked);
    if (Ks::LongWork::wasCancelled(answer)) {
        status += answer;
        // Stops the opening, although nothing is known to be blocked. The added status makes it
        // count as cancelled.
        return true;
    }
    // If the service can't answer, or there is nothing to regain, a dialog wouldn't help, so the
    // design is opened without these references.
    if (answer.isError() || !blocked.anyToRegain())
        return false;
    constexpr int openDesign = 1;
    // The count covers all relationships, not just the missing ones: with 5 relationships of which
    // 2 are unreachable, the dialog gets 5 and the two URNs.
    Ks::CloudBrowser::Aggregator::get()->getUIHelperInterface()->showAccessBlockedDialog(
        openDesign, nameForPeople(), Ks::ToHString(uri), int(root->relationships().size()), unreachable, {},
        "ACTUAL");
    status.addError(localizedString("OpenDesignFailed", "Failed to open a design."));
    status.reported(true);
    return true;
}

// Asks the user, then repeats the request with the same parameters except that the previous
// version is wanted. The new graph replaces the one from the first attempt.
eDownloadStatus AttachmentOpening::retryLatestNotYetAvailable(const Ks::RelationshipGraphParams& params) {
    if (!askLatestNotYetAvailable())
        return eDownloadStatus::refused;
    Ks::RelationshipGraphParams previous = params;
    previous.previousVersion = true;
    const auto [created, response] = Ks::RelationshipGraphMgr::get()->create(Ks::ToHString(uri), previous);
    graph = created;
    if (response.status.reported() && Ks::LongWork::wasCancelled(response.status)) {
        status += response.status;
        return eDownloadStatus::refused;
    }
    if (graph && graph->getRootNode()->getDownloadError() == eDownloadStatus::rootFileOnDisk)
        return eDownloadStatus::rootFileOnDisk;
    // A graph left here would make `prepareForOpenWithRG` take its path from it, although the root
    // file isn't on disk.
    graph.reset();
    return eDownloadStatus::noContent;
}

/// Tells the user that the newest version isn't available yet. Returns true when he wants the previous one.
bool AttachmentOpening::askLatestNotYetAvailable() const {
    struct Question {
        const wchar_t* operation;
        const char *key, *text, *changeKey, *changeText;
    };
    // The rows are picked by index below, and the last one is recognized as the offer to open the
    // previous version, so their order matters. Each has one text that speaks of versions and one
    // that speaks of changes.
    static constexpr Question questions[] = {
        {L"ReloadAll", "ReloadAll_CNA",
         "Cannot open the latest version of <b>%1%</b> because it is not yet "
         "available.<br></br><br></br>Continue with updating external references?<br></br><br></br><a "
         "href='%2%'>Learn more</a>",
         "ReloadAll_CNA_ccy_1",
         "Cannot open the latest change to <b>%1%</b> because it is not yet "
         "available.<br></br><br></br>Continue with updating external references?<br></br><br></br><a "
         "href='%2%'>Learn more</a>"},
        {L"Reload", "Reload_CNA",
         "Cannot open the latest version of <b>%1%</b> because it is not yet available.<br></br><br></br><a "
         "href = '%2%'>Learn more</a>",
         "Reload_CNA_ccy_1",
         "Cannot open the latest change to <b>%1%</b> because it is not yet available.<br></br><br></br><a "
         "href='%2%'>Learn more</a>"},
        {L"", "Open_CNA",
         "Cannot open the latest version of <b>%1%</b> because it is not yet "
         "available.<br></br><br></br>Open previous version instead?<br></br><br></br><a href = '%2%'>Learn "
         "more</a>",
         "Open_CNA_ccy_1",
         "Cannot open the latest change to <b>%1%</b> because it is not yet available.<br></br><br></br>Open "
         "previous change instead?<br></br><br></br><a href='%2%'>Learn more</a>"}};
    static const auto* const operationName = Ks::UniqueString::find("operation");
    const Ks::IString operation = context ? context->argumentAsString(operationName) : L"";
    // Without a context, or with another operation, the question for opening applies. "ReloadAll"
    // takes the first row, and its text is "ReloadAll_CNA_ccy_1" if the wording speaks of changes.
    const auto& question = operation == L"ReloadAll" ? questions[0]
                           : operation == L"Reload"  ? questions[1]
                                                     : questions[2];
    const bool offersPrevious = &question == &questions[2];
    const bool changes = Ks::Utility::isVersionRebrandingEnabled();

    const Ks::IString help = Ks::Services::ApplicationEditionService::get()->productWikiHelpURL(
        {.lookupKind = "Query", .contextId = L"ASM-DESIGN-NOT-YET-AVAILABLE"});
    MessageBox box;
    box.icon(MessageBox::errorIcon);
    box.title(worded("OpenPreviousVersion", "Cannot open latest version", "Cannot open latest change"));
    box.text(localizedString(changes ? question.changeKey : question.key,
                             changes ? question.changeText : question.text, nameForPeople(), help));
    box.forceCloseButton(true);
    // The button that agrees has to be added first, since an answer of 0 is read as consent below.
    if (offersPrevious)
        box.addButton(localizedString("OpenBtnStr", "Open Previous"), true);
    else
        box.addButton(MessageBox::ok, true);
    // A plain reload has nothing to choose, so OK is its sole button.
    if (operation != L"Reload")
        box.addButton(MessageBox::cancel);
    const int answer = box.show();
    if (offersPrevious && answer == 0)
        return true;
    // Lets the caller distinguish a cancelled "ReloadAll" from one that goes on with updating the
    // references. Both return false, because neither opens the previous version.
    if (operation == L"ReloadAll" && answer != 0)
        status.addError(L"CancelOperation", "CancelOperation");
    status.addError(localizedString("OpenPreviousVersion", "Cannot open latest version"));
    status.reported(true);
    return false;
}

/// Uses the copy on this computer, since the service is too busy. Tells the user about it.
void AttachmentOpening::useCachedDesign() {
    path = cachedPath();
    // No notice is shown without a copy. The caller finds the path empty and explains the heavy
    // load instead.
    if (path.empty())
        return;
    // This is the version that couldn't be downloaded, and the cached copy may be another one. If
    // it isn't known, its place in the message stays empty.
    const auto version = earlier ? earlier : file ? file->latestVersion() : nullptr;
    Ks::IString which;
    if (version && Ks::Utility::isVersionRebrandingEnabled())
        which = Ks::timeText(QDateTime::fromMSecsSinceEpoch(version->creationTime()));
    else if (version)
        which = std::to_wstring(version->number());
    Ks::NotificationInfo notice;
    notice.id = L"OpeningCachedDesign";
    notice.type = Ks::NotificationInfo::warning;
    notice.presentation = Ks::NotificationInfo::unstickyToast;
    notice.heading = localizedString("OpeningCachedDesign", "Opening cached design");
    notice.message =
        withArguments(worded("OpeningCachedDesignMsg",
                             "Could not download version %1% of the document %2% due to heavy system "
                             "load. Opening a cached version of it instead\n\n",
                             "Could not download change committed at %1% to document %2% due to "
                             "heavy system load. Opening a cached document instead\n\n"),
                      {which, nameForPeople()});
    Ks::NotificationStore::get()->createNotification(notice);
    // No error is added, so the opening goes on with the cached copy.
    status.reported(true);
}

// Downloads without a graph: an earlier version by its own URN, otherwise the newest one by its
// lineage. The store reports the outcome through `content`, which starts as `contentReady`.
eDownloadStatus AttachmentOpening::prepareForLegacyOpen() {
    auto* store = CloudFileStore::get();
    auto content = CloudFileStore::contentReady;
    const Ks::HString wanted = Ks::ToHString(uri);
    const Ks::HString lineage = Ks::Store::lineageOf(wanted);
    try {
        Ks::appLog(
            Ks::LogType::information,
            (earlier ? L"Opening specific version " : L"Opening latest version of the document ") + uri);
        if (earlier) {
            path = store->downloadVersion(wanted, content);
        } else {
            path = store->downloadLatest(lineage, content);
            if (content == CloudFileStore::latestNotYetAvailable && askLatestNotYetAvailable())
                path = store->downloadPrevious(lineage, content = CloudFileStore::contentReady);
        }
    } catch (const Ks::CloudService::MissingReferencesException& thrown) {
        status.addError(Ks::ToIString(thrown.what()));
        content = CloudFileStore::missingReferences;
    } catch (const Ks::CloudService::RateLimitedException&) {
        // The flag has to be set even if a copy is found or not, since `explainMissingFile` checks
        // it before other reasons.
        requestInfo->rateLimited(true);
        useCachedDesign();
    }
    // The cast carries the number over unchanged, so the values of both enumerations have to
    // correspond. A new value in one needs its counterpart in the other.
    return eDownloadStatus(content);
}

}  // namespace Ku::Commands
