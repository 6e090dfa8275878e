#include "Platform/Data/Cloud/LastSave.h"

#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Thread.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LostVersions.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Cloud/QueuedFiles.h"
#include "Platform/Data/Cloud/QueuedImport.h"
#include "Platform/Data/Cloud/RefusedSaves.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/JobManager.h"

#include <boost/format.hpp>

namespace Ks::CloudService {

static IString text(const char* key, const char* english) {
    return StringTable::getLocalizedString("KsData", key, english);
}

static IString lostReason() {
    return text(
        "LastSaveLost",
        "Its project has lost the last save, as after a backup was put back. Choose Recover Documents "
        "in the File menu, and save the design again.");
}

IString LastSave::reason() const {
    switch (place) {
        case inProject:
            return {};
        case onItsWay:
            return CloudFileStore::get()->isOffline()
                       ? text("LastSaveOffline", "The last save waits for its upload. Go online to send it.")
                       : text("LastSaveOnItsWay",
                              "The last save is still on its way to the project. Wait until it has arrived.");
        case refused:
            return text("LastSaveRefused",
                        "The project has refused the last save, which is only on this computer. Open the "
                        "design, and save it again or elsewhere.");
        case notSent:
            return text("LastSaveNotSent",
                        "The last save is only on this computer, since it was not uploaded. Open the design, "
                        "and save it again.");
    }
    return {};
}

/// Whether the user's file is in the project already. That is so a moment before its upload leaves the queue.
static bool hasArrived(const QueueItem& upload) {
    return isImport(upload) && LocalService::get()->version(upload.id);
}

LastSave lastSaveOf(const HString& urn) {
    using State = QueueItem::State;
    const HString lineage = Store::lineageOf(urn);
    const auto* const store = CloudFileStore::get();
    LastSave save;
    // The queue is asked before the version is read. Otherwise a save that arrives in between would count as
    // arrived, but the version would be the one before it.
    auto waiting = store->queuedFiles(lineage);
    std::erase_if(waiting, hasArrived);
    if (std::ranges::any_of(store->files(lineage), neverArrived))
        save.place = LastSave::notSent;
    else if (!waiting.empty())
        save.place = waiting.back().state == State::failed || waiting.back().state == State::asking
                         ? LastSave::refused
                         : LastSave::onItsWay;
    if (const int newest = EarlierVersions::newestVersion(lineage))
        save.versionUrn = Store::versionId(lineage, newest);
    return save;
}

static IString waitingForUpload() {
    return text("WaitingForUpload", "Waiting for the upload");
}

LastSave awaitLastSave(const HString& urn, Status& status) {
    const HString lineage = Store::lineageOf(urn);
    const auto isUploading = [&] { return CloudFileStore::get()->isLineageUploading(lineage); };
    const bool goesOn = LongWork::run(waitingForUpload(), [&](const Progress& progress) {
        waitFor([&] { return progress.isCancelled() || !isUploading(); }, 10'000);
    });
    if (!goesOn)
        status += LongWork::cancelled();
    return lastSaveOf(lineage);
}

IString troubleOf(const QueueItem& upload) {
    const auto job = JobManager::Manager::get()->getJob(ToIString(upload.id));
    if (!job)
        return {};
    const JSONNode description = job->description();
    return description[description.exists("waitReason") ? "waitReason" : "trouble"].asIString();
}

HString savedWith(const HString& lineage) {
    // The queue is asked first, since a conversion that arrives in between makes the design a configuration.
    const auto* const store = CloudFileStore::get();
    if (store->isBeingConverted(lineage)) {
        for (const QueueItem& save : store->queuedSaves()) {
            if (save.arguments["converts"].asHString() == lineage)
                return save.lineageUrn;
        }
    }
    const auto item = LocalService::get()->item(lineage);
    return item && Store::isConfigurationFolder(item->folderId)
               ? Store::designOfConfigurations(item->folderId)
               : lineage;
}

/// Whether this upload makes a new version of a design from a file.
static bool renews(const QueueItem& item) {
    return isImport(item) && item.target == QueueItem::Target::newVersion;
}

/// Whether the upload will leave out a save of a closed design, since it has no changes and others have saved
/// meanwhile. The newest work is theirs then.
static bool isLeftOut(const QueueItem& save) {
    const auto cached = CloudFileStore::get()->fileById(save.lineageUrn);
    return cached && isNeedless(save, baseOf(save, cached->versionNumber)) &&
           !openWorkingCopy(save.lineageUrn);
}

/// Returns the designs whose newest work is a file or by others. The user may have saved over files since.
static std::set<HString> renewedElsewhere() {
    std::set<HString> renewed;
    for (const QueueItem& item : CloudFileStore::get()->getAllQueuedFiles()) {
        if ((renews(item) && !hasArrived(item)) || isLeftOut(item))
            renewed.insert(item.lineageUrn);
        else
            renewed.erase(item.lineageUrn);
    }
    return renewed;
}

/// Returns the components with which the design was last saved, also while that save waits for its upload.
/// Where the user has chosen a version, it isn't needed that a later one arrives.
static std::set<HString> followedComponents(const HString& lineage) {
    auto saves = CloudFileStore::get()->queuedFiles(lineage);
    std::erase_if(saves, isImport);
    const auto item = LocalService::get()->item(lineage);
    if (saves.empty() && !item)
        return {};
    const auto references = saves.empty() ? LocalService::get()->references(item->tipVersionId())
                                          : QueuedFiles::references(saves.back());
    std::set<HString> components;
    for (const Store::Reference& reference : references) {
        if (reference.kind == "XREF")
            components.insert(reference.toItemId);
    }
    if (components.empty())
        return {};
    for (const auto& link : LinkMgr::readLinksFromDisk(ToIString(
             saves.empty() ? LocalService::get()->content(item->tipVersionId()) : saves.back().uploadPath))) {
        if (EarlierVersions::isPinned(*link))
            components.erase(ToHString(link->lineageId()));
    }
    return components;
}

/// Returns the first component of the saved design, at any depth, for which `find` returns something, and
/// that.
static HString findComponent(const HString& lineage, const std::function<HString(const HString&)>& find) {
    std::set<HString> seen{lineage};
    for (std::vector<HString> next{lineage}; !next.empty();) {
        const auto components = followedComponents(next.back());
        next.pop_back();
        for (const HString& component : components) {
            if (!seen.insert(component).second)
                continue;
            if (const HString found = find(component); !found.empty())
                return found;
            next.push_back(component);
        }
    }
    return {};
}

/// Returns a component of the saved design, at any depth, that is one of the `absent` designs; empty if there
/// is none.
static HString componentAmong(const std::set<HString>& absent, const HString& lineage) {
    return absent.empty() ? HString() : findComponent(lineage, [&](const HString& component) {
        const HString saved = savedWith(component);
        return absent.contains(saved) ? saved : HString();
    });
}

HString missingComponent(const HString& lineage) {
    // The next version may have other components.
    if (!lastSaveOf(lineage).isInProject())
        return {};
    const auto versionOf = [](const HString& urn) {
        const auto item = Store::isVersionId(urn) ? std::nullopt : LocalService::get()->item(urn);
        return item ? item->tipVersionId() : urn;
    };
    HString missing;
    const auto visit = [&](const Store::Reference& reference, const EarlierVersions::ShownDesign& shown) {
        if (reference.kind != "XREF" || !missing.empty())
            return HString();
        if (DesignStates::get()->ask(reference.toItemId).isMissing())
            missing = reference.toItemId;
        return versionOf(shown.urn);
    };
    EarlierVersions::visitShown({{.urn = versionOf(lineage)}}, visit);
    return missing;
}

bool ChangesElsewhere::isLackedBy(const HString& versionUrn) const {
    if (isEmpty())
        return false;
    const HString team = teamOf(Store::lineageOfVersion(versionUrn));
    const auto saved = Store::Composition::savedIn(versionUrn);
    return std::ranges::any_of(LocalService::get()->references(versionUrn), [&](const auto& reference) {
        return findFollowed(moved_, saved.awaited(reference.toItemId), team, reference.toItemId);
    });
}

/// Returns the stored design or a component of it that has to be saved again, so that it shows changes to its
/// own components; empty if there is none.
static HString designWithoutChanges(const HString& lineage) {
    const ChangesElsewhere changes;
    const auto find = [&](const HString& design) {
        const auto item = LocalService::get()->item(design);
        return item && changes.isLackedBy(item->tipVersionId()) ? design : HString();
    };
    if (changes.isEmpty())
        return {};
    const HString own = find(lineage);
    return own.empty() ? findComponent(lineage, find) : own;
}

/// Returns the designs whose newest work their projects have lost, unless it is open again.
static std::set<HString> lostDesigns() {
    std::set<HString> lost = recoverableDesigns();
    std::erase_if(lost, [](const HString& design) {
        const Document* const open = openWorkingCopy(design);
        return open && open->isRecoveredFile();
    });
    return lost;
}

/// Returns a component of the stored design whose last save isn't in its project; empty if there is none.
static HString componentOnItsWay(const HString& lineage) {
    const auto* const store = CloudFileStore::get();
    std::set<HString> absent = renewedElsewhere();
    absent.merge(lostDesigns());
    for (const QueueItem& save : store->queuedSaves())
        absent.insert(save.lineageUrn);
    for (const CloudFile& cached : store->files()) {
        if (neverArrived(cached))
            absent.insert(cached.lineageUrn);
    }
    return componentAmong(absent, lineage);
}

static IString nameBeforeReason(const HString& design) {
    return DesignStates::get()->ask(design).name + L": ";
}

bool isRenewedByFile(const HString& lineage) {
    const auto waiting = CloudFileStore::get()->queuedFiles(lineage);
    return !waiting.empty() && renews(waiting.back());
}

void awaitNewerWork(const HString& urn, Status& status, bool isAskedLater) {
    const HString lineage = Store::lineageOf(urn);
    const auto* const store = CloudFileStore::get();
    const bool isScript = TextCommandMgr::get()->runningTextCmds();
    std::set<HString> renewed = renewedElsewhere();
    while (status.isOk()) {
        const HString next = renewed.contains(lineage) ? lineage : componentAmong(renewed, lineage);
        if (next.empty())
            return;
        if (!isScript)
            awaitLastSave(next, status);
        else if (!LongWork::wait(waitingForUpload(), [&] { return !store->canDocumentArrive(next); }))
            status += LongWork::cancelled();
        else if (!store->isOffline() && !TranscriptMgr::get()->replaying() && isRenewedByFile(next) &&
                 !(isAskedLater && next == lineage))
            status.addError(nameBeforeReason(next) + lastSaveOf(next).reason());
        renewed.erase(next);
    }
}

Document* openWorkingCopy(const HString& urn) {
    const auto open = DocumentMgr::get()->documentsByLineage(ToIString(Store::lineageOf(urn)));
    const auto working = std::ranges::find_if(open, [](const Document* design) {
        return !EarlierVersions::isBesideWorkingCopy(toPath(design->path()));
    });
    return working == open.end() ? nullptr : *working;
}

IString missingSave(const HString& urn) {
    const HString lineage = Store::lineageOf(urn);
    const auto reasonOf = [lost = lostDesigns()](const HString& design) {
        const LastSave last = lastSaveOf(design);
        return last.isInProject() && lost.contains(design) ? lostReason() : last.reason();
    };
    if (const IString own = reasonOf(savedWith(lineage)); !own.empty())
        return own;
    if (const HString component = componentOnItsWay(lineage); !component.empty())
        return nameBeforeReason(component) + reasonOf(component);
    const HString incomplete = designWithoutChanges(lineage);
    if (incomplete.empty())
        return {};
    return (incomplete == lineage ? IString() : nameBeforeReason(incomplete)) +
           text("LacksMovedChanges",
                "It lacks changes to its components that were saved elsewhere. Open the design, and save it. "
                "If it is read-only, use Save As.");
}

IString lostWork(const HString& urn) {
    const HString lineage = Store::lineageOf(urn);
    const std::set<HString> lost = lostDesigns();
    if (lost.contains(savedWith(lineage)))
        return lostReason();
    const HString component = componentAmong(lost, lineage);
    return component.empty() ? IString() : nameBeforeReason(component) + lostReason();
}

void awaitMissingSaves(const HString& urn, Status& status) {
    const HString lineage = Store::lineageOf(urn);
    std::set<HString> awaited;
    for (HString next = savedWith(lineage); !next.empty() && status.isOk() && awaited.insert(next).second;
         next = componentOnItsWay(lineage))
        awaitLastSave(next, status);
}

/// Returns which design has the user's last save, if somebody had converted the open one, so that the upload
/// has made a separate copy. Empty if there is none.
static IString nameOfSeparateCopy(const HString& lineage) {
    Document* const open = openWorkingCopy(lineage);
    const HString copy =
        open && EarlierVersions::isInWork(*open) ? EarlierVersions::separateCopyOf(*open) : HString();
    const auto item = copy.empty() ? std::nullopt : LocalService::get()->item(Store::lineageOf(copy));
    return item ? ToIString(item->name) : IString();
}

IString whatProjectLacks(const HString& urn, bool hiddenToo) {
    const HString lineage = Store::lineageOf(urn);
    if (const IString copy = nameOfSeparateCopy(lineage); !copy.empty())
        return (boost::wformat(text("SavedInCopy",
                                    "It was converted to a configured design, and what you had saved is in "
                                    "\"%1%\" now. Open that one instead.")) %
                copy)
            .str();
    const IString unsaved = text("ChangesUnsaved", "There are unsaved changes. Save the design first.");
    const auto isChanged = [hiddenToo](const HString& design) {
        Document* const open = openWorkingCopy(design);
        return open && (hiddenToo ? !UnsavedWork(open).isEmpty() : !UnsavedWork(open).isOnlyViewed());
    };
    if (isChanged(savedWith(lineage)))
        return unsaved;
    // The user may have changed a component in its own tab or in another assembly.
    std::set<HString> changed;
    for (const Document* const design : DocumentMgr::get()->dirtyDocuments())
        changed.insert(ToHString(design->lineageId()));
    std::erase_if(changed, std::not_fn(isChanged));
    const HString component = componentAmong(changed, lineage);
    return component.empty() ? missingSave(urn) : nameBeforeReason(component) + unsaved;
}

}  // namespace Ks::CloudService
