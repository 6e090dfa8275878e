#include "Platform/Data/Cloud/EarlierVersions.h"

#include "Platform/Base/LongWork.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/FileCache.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Cloud/QueuedFiles.h"
#include "Platform/Data/Cloud/RefusedSaves.h"
#include "Platform/Data/Cloud/RelationshipGraph.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Documents/StepOrder.h"
#include "Platform/Data/Service/LocalService.h"

#include <boost/format.hpp>

#include <span>

namespace fs = std::filesystem;

namespace Ks::EarlierVersions {

namespace {

using CloudService::CloudFile;
using CloudService::CloudFileStore;
using LinkUsers::linksTo;
using LinkUsers::relink;

constexpr wchar_t pinnedAttribute[] = L"Pinned";

IString text(const char* key, const char* english) {
    return StringTable::getLocalizedString("KsData", key, english);
}

std::unique_ptr<CloudFile> recordOf(const Document& document) {
    return CloudFileStore::get()->fileByPath(toPath(document.path()));
}

bool hasFile(const CloudFile& file) {
    std::error_code error;
    return fs::exists(file.localPath, error);
}

/// Returns the record of the design's working copy. If there is none, returns the record that it would have.
CloudFile workingCopyOf(CloudFile file) {
    if (const auto known = CloudFileStore::get()->fileById(file.lineageUrn);
        known && known->isWorkingCopy() && hasFile(*known))
        return *known;
    file.localPath = file.localPath.parent_path().replace_extension() / file.localPath.filename();
    return file;
}

/// Whether the document contains any version of the design, directly or in one of its components.
bool contains(Document& document, const IString& lineageId) {
    return std::ranges::any_of(Utility::getTopologicallySortedChildren(&document),
                               [&](const Document* inner) { return inner->lineageId() == lineageId; });
}

/// Whether the newest versions of the components contain this design. After saving, the document shows those
/// versions.
bool willContainItself(const Document& document) {
    const auto* const service = LocalService::get();
    std::vector<HString> next;
    for (const auto& [name, link] : document.linkMgr()->allLinkInfos()) {
        if (link->linkType() != LinkInfo::own && link->linkType() != LinkInfo::derived && !isPinned(*link))
            next.push_back(ToHString(link->lineageId()));
    }
    std::set<HString> seen(next.begin(), next.end());
    while (!next.empty()) {
        const auto item = service->item(next.back());
        next.pop_back();
        for (const auto& reference :
             item ? service->references(item->tipVersionId()) : std::vector<Store::Reference>()) {
            if (reference.kind != "DERIVED" && seen.insert(reference.toItemId).second)
                next.push_back(reference.toItemId);
        }
    }
    return seen.contains(ToHString(document.lineageId()));
}

/// Returns the folder for a copy beside the working copy. An assembly that is a component of another earlier
/// version may have other components there than its own version, and gets a folder for them.
fs::path folderBeside(const CloudFile& file, const HString& versionUrn,
                      const Store::Composition& composition) {
    fs::path folder = file.localPath.parent_path().replace_extension();
    folder += ".v" + std::to_string(Store::numberOfVersion(versionUrn));
    if (composition.isNewest() || composition.id() == versionUrn ||
        std::ranges::none_of(LocalService::get()->references(versionUrn),
                             [](const Store::Reference& reference) { return reference.kind == "XREF"; }))
        return folder;
    std::ostringstream variant;
    variant << std::hex << std::hash<HString>()(composition.id());
    return folder += "-" + variant.str();
}

/// Returns a copy of the version in this folder. `file` is the record of any copy of the design.
fs::path setAside(CloudFile file, const HString& versionUrn, const fs::path& folder, Status& status) {
    CloudFileStore& store = *CloudFileStore::get();
    file.versionUrn = versionUrn;
    file.versionNumber = Store::numberOfVersion(versionUrn);
    file.content = LocalService::get()->version(versionUrn).value_or(Store::Version()).content;
    for (const CloudFile& known : store.files(file.lineageUrn)) {
        if (known.versionUrn == file.versionUrn && known.localPath.parent_path() == folder && hasFile(known))
            return known.localPath;
    }
    file.localPath = folder / file.localPath.filename();
    file.keepOffline = false;
    // The content comes from the service, since the working copy may contain a save that waits for its
    // upload.
    Status copied = CloudService::copyFile(LocalService::get()->content(file.versionUrn), file.localPath);
    // The copy is read-only, since saves go to the working copy.
    OS::platformMakeReadOnly(file.localPath);
    if (copied.isOk())
        copied = store.update(file);
    status += copied;
    return copied.isOk() ? file.localPath : fs::path();
}

/// Returns the file of exactly this version with these components; empty, with an error, when it isn't
/// available.
fs::path fetch(const HString& versionUrn, const Store::Composition& composition, Status& status) {
    CloudFileStore& store = *CloudFileStore::get();
    const auto apart = [&](const CloudFile& file) {
        const bool isNewest = composition.isNewest() && CloudService::lastSaveOf(versionUrn).isInProject();
        return apartFromWorkingCopy(file.localPath, status, isNewest ? HString() : versionUrn, composition);
    };
    if (const auto cached = store.fileById(versionUrn); cached && hasFile(*cached))
        return apart(*cached);
    try {
        auto downloaded = CloudFileStore::cloudError;
        const auto file = store.fileByPath(store.downloadVersion(versionUrn, downloaded));
        if (file && file->versionUrn == versionUrn)
            return apart(*file);
    } catch (const std::runtime_error&) {
        // The reason is added below.
    }
    status += CloudFileStore::notDownloaded(text("VersionDownload", "This version can't be downloaded now."));
    return {};
}

/// Returns the open document whose file would be replaced by opening this version. This is the design's
/// working copy, if it is open in an older version and `versionUrn` is the newest one. Otherwise returns
/// null.
StrongRef<Document> overtakenBy(const HString& versionUrn) {
    const HString lineage = Store::lineageOfVersion(versionUrn);
    const auto working = CloudFileStore::get()->fileById(lineage);
    if (!working || !working->isWorkingCopy() || Store::numberOfVersion(versionUrn) < newestVersion(lineage))
        return {};
    Document* const open = DocumentMgr::get()->document(working->localPath);
    const auto waiting = CloudFileStore::get()->queuedFiles(lineage);
    return open && open->url() != ToIString(versionUrn) && !CloudService::isArriving(versionUrn, waiting)
               ? open
               : nullptr;
}

IString olderStateOpen() {
    return text("OlderStateOpen",
                "An older state of this design is open for editing. Save or close it first.");
}

/// Returns false, with an error, while the user works on the outdated design or on one of its components. If
/// the newest version doesn't contain that component any more, its changes would be lost.
bool mayClose(Document* stale, Status& status) {
    if (!stale || !isInWork(*stale))
        return true;
    status.addError(olderStateOpen());
    return false;
}

/// Knows whether the user has closed a design since this object was made, for example during a download. If
/// other designs show the closed one, it is still open, but without a tab.
class Closing {
public:
    explicit Closing(Document& design) : design_(&design), hadTab_(!design.openedForReference()) {}
    bool hasHappened() const { return !design_->isOpen() || (hadTab_ && design_->openedForReference()); }

private:
    const StrongRef<Document> design_;
    const bool hadTab_;
};

/// Opens a version as a component of a design. If the user closes the design meanwhile, this returns null,
/// and a component that nobody else needs is closed too.
Document* openFor(const Closing& closing, const HString& versionUrn, Status& status) {
    Document* const component = openForReference(versionUrn, status);
    if (!closing.hasHappened())
        return component;
    if (component && component->openedForReference() && linksTo(component).empty())
        component->close();
    return nullptr;
}

/// Tells the user how to go on if a component, or one inside it, has unsaved changes. Saving the design that
/// shows the component may be impossible, or not include these changes.
Status changesOf(Document& component) {
    const auto inside = Utility::getTopologicallySortedChildren(&component);
    const auto changed = std::ranges::find_if(
        inside, [](const Document* each) { return each->isDirty() && each->openedForReference(); });
    if (component.isDirty() || changed == inside.end())
        return StatusCode::makeError(
            text("ComponentHasChanges", "It has unsaved changes. Open it, then save or close it."));
    const IString message = text("InnerComponentHasChanges",
                                 "Its component %1% has unsaved changes. Open that, then save or close it.");
    return StatusCode::makeError((boost::wformat(message) % designName(**changed)).str());
}

Status latestHasChanges() {
    return StatusCode::makeError(
        text("LatestHasChanges",
             "The latest state of this design is open with unsaved changes. Save or close it first."),
        "LATEST_CHANGED");
}

/// Whether the link shows a read-only copy of a component, which doesn't change with the component's working
/// copy, although the link isn't fixed to one version.
bool showsCopy(const LinkInfo& link) {
    const Document* const component = link.toDocument();
    return component && !link.keepsGeometry() && !isPinned(link) &&
           isBesideWorkingCopy(toPath(component->path()));
}

/// Makes the links that `showsCopy` finds show the working copies of their components, and thus the newest
/// versions. Returns these links with their former components.
std::vector<std::pair<std::shared_ptr<LinkInfo>, StrongRef<Document>>> followComponents(Document& document,
                                                                                        Status& status) {
    std::vector<std::pair<std::shared_ptr<LinkInfo>, StrongRef<Document>>> then;
    for (const auto& [name, link] : document.linkMgr()->allLinkInfos()) {
        if (showsCopy(*link))
            then.emplace_back(link, link->toDocument());
    }
    for (const auto& [link, shown] : then)
        link->resolveToDocument(nullptr);
    Status gaps;
    document.linkMgr()->resolve(gaps);
    for (const auto& [link, component] : then)
        relink(*link, link->toDocument() ? link->toDocument() : component.get());
    if (LongWork::wasCancelled(gaps))
        status += gaps;
    return then;
}

/// Makes sure that there is a working copy. If there is none, the earlier version is copied.
Status provideWorkingCopy(const CloudFile& earlier, const CloudFile& working) {
    if (hasFile(working) && CloudFileStore::get()->isCloudFile(working.localPath))
        return {};
    // The file is copied first, since `update` stores a record only if its file exists.
    Status status = CloudService::copyFile(earlier.localPath, working.localPath);
    if (status.isOk())
        status += CloudFileStore::get()->update(working);
    return status;
}

}  // namespace

int newestVersion(const HString& lineageUrn) {
    const LastKnownData whileOffline;
    return LocalService::get()->item(lineageUrn).value_or(Store::Item()).tipVersion;
}

std::unique_ptr<CloudFile> openVersion(const Document& document) {
    return openVersion(document.path(), document.url(), document.base());
}

std::unique_ptr<CloudFile> openVersion(const IString& path, const IString& url, const HString& base) {
    auto file = CloudFileStore::get()->fileByPath(toPath(path));
    const HString open = ToHString(url);
    if (!file || !Store::isVersionId(open) || file->versionNumber <= Store::numberOfVersion(open))
        return file;
    // The record names a newer version than the document. If that is the user's own save, whose upload has
    // just ended, the document gets the number a moment later. If another version has replaced the file, the
    // document doesn't show it yet, unless that differs from the document only in its links.
    const HString content = DesignFile::contentOf(path);
    if (!content.empty() && content != base &&
        base != file->openArguments["relinked"][file->versionUrn].asHString()) {
        file->versionUrn = open;
        file->versionNumber = Store::numberOfVersion(open);
    }
    return file;
}

bool hasLaterWork(const HString& versionUrn) {
    const auto last = CloudService::lastSaveOf(versionUrn);
    Document* const open = CloudService::openWorkingCopy(versionUrn);
    return !last.isInProject() || last.versionUrn != versionUrn || hasNewerComponents(versionUrn) ||
           (open && !isOutdated(*open) && !UnsavedWork(open).isEmpty());
}

bool isBesideOlderWork(const HString& versionUrn) {
    Document* const open = CloudService::openWorkingCopy(versionUrn);
    return open && isOutdated(*open) && !UnsavedWork(open).isEmpty() && !hasLaterWork(versionUrn);
}

bool isForComparison(const Document& document) {
    return !document.openedForReference() && isBesideWorkingCopy(toPath(document.path())) &&
           !hasLaterWork(ToHString(document.url()));
}

bool isEarlier(const CloudFile& file) {
    // A save that waits for its upload becomes the newest version.
    return !file.isWorkingCopy() || (file.versionNumber < newestVersion(file.lineageUrn) &&
                                     CloudFileStore::get()->queuedFiles(file.localPath).empty());
}

bool isEarlier(const HString& versionUrn) {
    return Store::isVersionId(versionUrn) &&
           Store::numberOfVersion(versionUrn) < newestVersion(Store::lineageOfVersion(versionUrn));
}

bool isEarlierVersion(const Document& document) {
    const auto file = document.isReadOnlyOnDisk() ? recordOf(document) : nullptr;
    return file && isEarlier(*file);
}

bool isLatest(const Document& document) {
    // The queue is asked before the versions are read, since an upload can end in between.
    const bool isQueued = !CloudFileStore::get()->queuedFiles(toPath(document.path())).empty();
    const auto cached = recordOf(document);
    const int newest = cached ? newestVersion(cached->lineageUrn) : 0;
    if (!newest)
        return true;
    // A recovered design can lack the save that waits.
    if (isQueued)
        return !document.replacesOtherWork();
    const HString open = ToHString(document.url());
    return (open.empty() ? cached->versionNumber : LinkUtility::versionNumFromVersionURI(open)) >= newest &&
           !isEarlier(*cached);
}

IString designName(const Document& document) {
    const DesignState state = DesignStates::get()->of(document);
    // The open design gets a new name later than `DesignStates`.
    if (!state.name.empty())
        return state.name;
    const auto file = isEarlierVersion(document)
                          ? CloudFileStore::get()->fileById(ToHString(document.lineageId()))
                          : nullptr;
    return state.shownName(file ? file->name : document.displayName());
}

bool isBesideWorkingCopy(const fs::path& path) {
    const auto file = CloudFileStore::get()->fileByPath(path);
    return file && !file->isWorkingCopy();
}

bool isOutdated(const Document& document) {
    return document.isCloud() && !document.isCloudTipVersion() &&
           !isBesideWorkingCopy(toPath(document.path()));
}

bool isInWork(Document& document) {
    return !document.openedForReference() || !UnsavedWork(&document).changed.empty();
}

fs::path apartFromWorkingCopy(const fs::path& cached, Status& status, const HString& versionUrn,
                              const Store::Composition& composition) {
    const auto file = CloudFileStore::get()->fileByPath(cached);
    if (!file || !file->isReady())
        return cached;
    const bool isWorking = file->isWorkingCopy();
    if (isWorking && versionUrn.empty() && file->versionNumber >= newestVersion(file->lineageUrn))
        return cached;
    const HString version = isWorking && !versionUrn.empty() ? versionUrn : file->versionUrn;
    const fs::path folder = folderBeside(*file, version, composition);
    return folder == file->localPath.parent_path() ? cached : setAside(*file, version, folder, status);
}

fs::path workingCopy(const fs::path& cached) {
    const auto file = CloudFileStore::get()->fileByPath(cached);
    if (!file || file->isWorkingCopy())
        return cached;
    const CloudFile working = workingCopyOf(*file);
    return provideWorkingCopy(*file, working).isOk() ? working.localPath : fs::path();
}

Status checkCanBecomeLatest(Document& document) {
    if (contains(document, document.lineageId()) || willContainItself(document))
        return StatusCode::makeError(
            text("LatestCircle",
                 "A component of this state contains the design by now, so each would contain the other. Use "
                 "Save As to keep this state as a design of its own."),
            "LATEST_CIRCLE");
    const auto file = recordOf(document);
    Document* const open = file ? DocumentMgr::get()->document(workingCopyOf(*file).localPath) : nullptr;
    if (!open || open == &document || UnsavedWork(open).changed.empty())
        return {};
    return isOutdated(*open) ? StatusCode::makeError(olderStateOpen(), "LATEST_CHANGED") : latestHasChanges();
}

bool saveAsLatest(Document& document, Status& status, const std::function<bool()>& save) {
    const auto earlier = recordOf(document);
    if (!earlier)
        return save();
    const CloudFile working = workingCopyOf(*earlier);
    status += checkCanBecomeLatest(document);
    if (status.isOk())
        status += provideWorkingCopy(*earlier, working);
    if (status.isError())
        return false;

    const StrongRef<Document> replaced = DocumentMgr::get()->document(working.localPath);
    const IString path = document.path(), name = document.documentName();
    std::vector<std::pair<std::shared_ptr<LinkInfo>, IString>> following;
    for (const auto& [linkName, link] : document.linkMgr()->allLinkInfos()) {
        if (!isPinned(*link))
            following.emplace_back(link, link->versionUrn());
    }
    pinEarlierComponents(document);
    OS::platformRemoveReadOnly(working.localPath);
    document.path(ToIString(working.localPath));
    document.setDocumentNameSilently(working.name);
    const auto then = followComponents(document, status);
    // The user may have changed the former working copy while the components were opened.
    if (replaced && replaced.get() != &document && replaced->isOpen() &&
        !UnsavedWork(replaced.get()).changed.empty())
        status += latestHasChanges();
    // Changed components are saved together with the document. If one of them isn't the newest version, its
    // save would hide newer changes. If `followComponents` has replaced no component, this isn't checked,
    // since the user was already asked about newer versions before the save.
    for (const Document* saved :
         then.empty() ? std::vector<Document*>() : Utility::getSavableDocuments(&document, true)) {
        if (saved != &document && saved->isCloud() && !saved->isCloudTipVersion())
            status.addError(DesignStates::get()->shownName(*saved) + L": " + olderStateOpen());
    }
    if (status.isError() || !save()) {
        document.path(path);
        document.setDocumentNameSilently(name);
        for (const auto& [link, component] : then)
            relink(*link, component.get());
        for (const auto& [link, versionUrn] : following) {
            if (isPinned(*link))
                unpin(*link, versionUrn);
        }
        return false;
    }
    DocumentMgr::get()->documentTimestamp(&document, {});
    const auto shownThen = linksTo(&document);
    if (replaced && replaced.get() != &document) {
        for (const auto& link : linksTo(replaced.get()))
            relink(*link, &document);
        replaced->close();
    }
    // Links that are fixed to the earlier version show it again. While that version is downloaded, the user
    // can close designs. So the steps above come first, and `holders` keeps the designs with these links in
    // memory.
    std::vector<StrongRef<Document>> holders;
    for (const auto& link : shownThen)
        holders.emplace_back(link->linkMgr()->document());
    for (const auto& link : shownThen) {
        if (Status gap; isPinned(*link) && link->linkMgr()->document()->isOpen())
            relink(*link, openPinned(*link, gap));
    }
    DocumentEvent renamed(&document, Event::after);
    DocumentEventSource::get()->fireDocumentRenamed(renamed);
    return true;
}

bool isPinned(const LinkInfo& link) {
    return !link.attributeValue(pinnedAttribute).empty() && !link.versionUrn().empty();
}

void pin(LinkInfo& link, const HString& versionUrn, std::vector<HString> shown) {
    link.attributeValue(pinnedAttribute, L"true");
    link.versionUrn(ToIString(versionUrn));
    link.keptVersions(std::move(shown));
}

void unpin(LinkInfo& link, const IString& formerVersionUrn) {
    link.attributeValue(pinnedAttribute, L"");
    link.versionUrn(formerVersionUrn);
    link.keptVersions({});
}

HString separateCopyOf(const Document& component) {
    const auto file = openVersion(component);
    // A read-only copy of a version comes from the project, and never had the changes.
    return file && file->isWorkingCopy() ? file->openArguments["copied"][file->versionUrn].asHString() : "";
}

void followedSeparateCopies(Document& document) {
    const auto file = openVersion(document);
    if (!file || file->versionUrn == ToHString(document.url()) || !document.replacesOtherWork())
        return;
    document.url(ToIString(file->versionUrn));
    document.base(DesignFile::contentOf(document.path()));
    document.isCloudTipVersion(isLatest(document));
}

/// Whether the link leads to a component that couldn't be opened.
static bool isMissing(const LinkInfo& link) {
    return !link.toDocument() && !link.keepsGeometry() && !isPinned(link) &&
           (link.linkType() == LinkInfo::reference || link.linkType() == LinkInfo::optional);
}

/// Does the same as `shownNow`, and adds the missing components in the versions that they have in `then`.
static std::map<HString, HString> shownWith(const Document& document, const Store::Composition& then) {
    std::map<HString, HString> shown;
    const std::function<void(const Document&)> visit = [&](const Document& holder) {
        for (const auto& [name, link] : holder.linkMgr()->allLinkInfos()) {
            const Document* const component = link->toDocument();
            if (const ShownDesign missing = isMissing(*link) ? shownThrough(*link, then) : ShownDesign();
                missing.reason == ShownDesign::asSaved && Store::isVersionId(missing.urn)) {
                for (const HString& version : followedFrom(missing.urn, missing.below))
                    shown.emplace(Store::lineageOfVersion(version), version);
            }
            if (!component || !component->isCloud() || link->keepsGeometry() || isPinned(*link) ||
                shown.contains(ToHString(component->lineageId())))
                continue;
            const auto file = openVersion(*component);
            const auto waiting = file && file->isWorkingCopy()
                                     ? CloudFileStore::get()->queuedFiles(file->localPath)
                                     : std::vector<CloudService::QueueItem>();
            const HString copy = separateCopyOf(*component);
            shown[ToHString(component->lineageId())] = !waiting.empty() ? waiting.back().id
                                                       : !copy.empty()  ? copy
                                                       : file           ? file->versionUrn
                                                                        : ToHString(component->url());
            visit(*component);
        }
    };
    visit(document);
    // A component whose first upload was cancelled is in no version yet.
    std::erase_if(shown, [](const auto& component) { return component.second.empty(); });
    return shown;
}

std::map<HString, HString> shownNow(const Document& document) {
    return shownWith(document, {});
}

/// Returns the version of an open earlier version, followed by those of its components. `then` tells the
/// versions of missing ones.
static std::vector<HString> versionsIn(const Document& document, const Store::Composition& then = {}) {
    std::vector<HString> versions{ToHString(document.url())};
    for (const auto& [lineage, version] : shownWith(document, then))
        versions.push_back(version);
    return versions;
}

std::vector<HString> followedFrom(const HString& versionUrn, const Store::Composition& composition) {
    std::vector<HString> versions{versionUrn};
    std::set<HString> seen{versionUrn};
    for (std::size_t next = 0; next < versions.size(); ++next) {
        for (const auto& [reference, component] : shownBy(versions[next], composition)) {
            if (reference.kind == "XREF" && component.reason != ShownDesign::chosen &&
                Store::isVersionId(component.urn) && seen.insert(component.urn).second)
                versions.push_back(component.urn);
        }
    }
    return versions;
}

/// `shown` are the versions of the component and of those below it.
static void pinIfEarlier(LinkInfo& link, const std::vector<HString>& shown) {
    if (std::ranges::any_of(shown, [](const HString& version) { return isEarlier(version); }))
        pin(link, shown.front(), shown.size() > 1 ? shown : std::vector<HString>());
}

void pinAsSaved(LinkInfo& link, const ShownDesign& component) {
    if (component.reason != ShownDesign::asSaved || !Store::isVersionId(component.urn))
        return;
    pinIfEarlier(link, followedFrom(component.urn, component.below));
}

void pinEarlierComponents(const Document& document) {
    const auto file = openVersion(document);
    const auto then =
        file && !file->isWorkingCopy() ? Store::Composition::savedIn(file->versionUrn) : Store::Composition();
    for (const auto& [name, link] : document.linkMgr()->allLinkInfos()) {
        if (showsCopy(*link))
            pinIfEarlier(*link, versionsIn(*link->toDocument(), then));
        else if (isMissing(*link))
            pinAsSaved(*link, shownThrough(*link, then));
    }
}

void followNewestComponents(Document& copy) {
    if (std::ranges::any_of(copy.linkMgr()->allLinkInfos(),
                            [](const auto& entry) { return showsCopy(*entry.second); })) {
        Status ignored;
        followComponents(copy, ignored);
    }
}

bool isShownHere(const HString& versionUrn) {
    const auto isShown = [&](Document* open) {
        return ToHString(open->url()) == versionUrn && !linksTo(open).empty();
    };
    // The component may have arrived with another upload than the save. If its project has refused it, it may
    // be a version of another design.
    const auto hasBecome = [&](const JSONRef& component) {
        const HString upload = component.asHString();
        if (Store::isVersionId(upload))
            return upload == versionUrn;
        if (const auto arrived = LocalService::get()->version(upload))
            return arrived->id == versionUrn;
        const auto moved = CloudService::movedDesigns();
        const auto design = moved.find(upload);
        return design != moved.end() && design->second.versionUrn() == versionUrn;
    };
    const auto names = [&](const CloudService::QueueItem& save) {
        const auto refers = [&](const Store::Reference& reference) {
            return versionUrn == Store::versionId(reference.toItemId, reference.toVersion);
        };
        return std::ranges::any_of(CloudService::QueuedFiles::references(save), refers) ||
               std::ranges::any_of(save.arguments["properties"]["shown"].children(), hasBecome) ||
               save.arguments.stringify().find(versionUrn) != HString::npos;
    };
    return std::ranges::any_of(DocumentMgr::get()->openDocuments(), isShown) ||
           std::ranges::any_of(CloudFileStore::get()->queuedSaves(), names);
}

void showNewest(Store::NewVersion& version, const std::map<HString, int>& together) {
    const JSONNode properties(version.properties.empty() ? "{}" : version.properties);
    properties.detachChild("shown");
    for (const Store::Reference& reference : version.references) {
        if (reference.kind != "XREF" || !reference.toVersion)
            continue;
        if (const auto newest = together.find(reference.toItemId); newest != together.end())
            properties["shown"][reference.toItemId] = Store::versionId(reference.toItemId, newest->second);
        else if (const auto item = LocalService::get()->item(reference.toItemId))
            properties["shown"][reference.toItemId] = item->tipVersionId();
    }
    version.properties = properties.stringify();
}

Store::Composition compositionOf(const HString& versionUrn) {
    return isEarlier(versionUrn) ? Store::Composition::savedIn(versionUrn) : Store::Composition();
}

Store::Composition compositionIn(const Document& document) {
    if (!isBesideWorkingCopy(toPath(document.path())))
        return {};
    const auto saved = Store::Composition::savedIn(ToHString(document.url()));
    return Store::Composition::of(versionsIn(document, saved));
}

/// Returns the version of a component that a design with this composition shows. This is the newest one if
/// the version of that time was deleted.
static HString shownIn(const Store::Composition& composition, const HString& lineage) {
    const auto& service = *LocalService::get();
    const HString version = composition.shown(lineage);
    const auto item =
        Store::isVersionId(version) && !service.version(version) ? service.item(lineage) : std::nullopt;
    return item ? item->tipVersionId() : version;
}

ShownDesign shownThrough(const LinkInfo& link, const Store::Composition& composition) {
    const HString version = ToHString(link.versionUrn()), lineage = ToHString(link.lineageId());
    // A chosen version can be the newest one again, if a backup without the later ones was put back. It still
    // stays apart from the design, which gets other work then.
    if (isPinned(link))
        return {ShownDesign::chosen, version,
                link.keptVersions().empty() ? Store::Composition::savedIn(version)
                                            : Store::Composition::of(link.keptVersions())};
    if (link.keepsGeometry())
        return {ShownDesign::chosen, version.empty() ? lineage : version, compositionOf(version)};
    return {composition.isNewest() ? ShownDesign::newest : ShownDesign::asSaved,
            shownIn(composition, lineage), composition};
}

std::vector<std::pair<Store::Reference, ShownDesign>> shownBy(const HString& versionUrn,
                                                              const Store::Composition& composition) {
    const auto references = LocalService::get()->references(versionUrn);
    // Only the design's file tells for which components the user has chosen a version.
    std::map<HString, std::shared_ptr<LinkInfo>> links;
    if (!references.empty()) {
        for (const auto& link :
             LinkMgr::readLinksFromDisk(ToIString(LocalService::get()->content(versionUrn))))
            links.emplace(ToHString(link->lineageId()), link);
    }
    std::vector<std::pair<Store::Reference, ShownDesign>> shown;
    for (const Store::Reference& reference : references) {
        const auto link = links.find(reference.toItemId);
        const HString version = Store::versionId(reference.toItemId, reference.toVersion);
        if (reference.kind != "XREF" && reference.toVersion)
            shown.push_back({reference, {.urn = version, .below = compositionOf(version)}});
        else if (link != links.end())
            shown.push_back({reference, shownThrough(*link->second, composition)});
        else
            shown.push_back(
                {reference, {.urn = shownIn(composition, reference.toItemId), .below = composition}});
    }
    return shown;
}

void visitShown(std::vector<ShownDesign> designs,
                const std::function<HString(const Store::Reference&, const ShownDesign&)>& visit) {
    std::set<std::tuple<HString, HString, Store::Composition>> seen;
    for (const ShownDesign& design : designs)
        seen.emplace("", design.urn, design.below);
    for (std::size_t next = 0; next < designs.size(); ++next) {
        for (const auto& [reference, shown] : shownBy(designs[next].urn, designs[next].below)) {
            if (!seen.emplace(reference.kind, shown.urn, shown.below).second)
                continue;
            const HString version = visit(reference, shown);
            if (!version.empty() && seen.emplace("", version, shown.below).second)
                designs.push_back({shown.reason, version, shown.below});
        }
    }
}

/// Returns the versions of all components that have no chosen one, even if they were deleted since.
static std::vector<HString> componentsIn(const HString& versionUrn, const Store::Composition& composition) {
    auto versions = followedFrom(versionUrn, composition);
    versions.erase(versions.begin());
    for (HString& version : versions)
        version = composition.shown(Store::lineageOf(version));
    return versions;
}

bool hasNewerComponents(const HString& versionUrn) {
    return std::ranges::any_of(componentsIn(versionUrn, Store::Composition::savedIn(versionUrn)),
                               [](const HString& version) { return isEarlier(version); });
}

/// Whether a component contains a save with which the design was saved, and which was refused since.
static bool hasRefusedSave(const HString& component, const Store::Composition& saved) {
    const auto file = CloudFileStore::get()->fileById(component);
    return file && std::ranges::any_of(file->openArguments[CloudService::movedSaves].children(),
                                       [&](const JSONRef& save) { return saved.awaits(save.asHString()); });
}

/// `andAwaited` adds the components whose save with the design hasn't arrived, and perhaps never will.
static std::vector<HString> versionsNotShown(const Document& document, bool andAwaited) {
    const auto file = openVersion(document);
    const auto saved = Store::Composition::savedIn(file ? file->versionUrn : ToHString(document.url()));
    std::vector<HString> versions;
    if (saved.isNewest())
        return versions;
    for (const auto& [lineage, version] : shownNow(document)) {
        if (hasRefusedSave(lineage, saved))
            continue;
        const HString then = saved.shown(lineage), awaited = saved.awaited(lineage);
        if (version != then && version != awaited)
            versions.push_back(then);
        else if (andAwaited && version != awaited && !awaited.empty())
            versions.push_back(lineage);
    }
    return versions;
}

std::vector<HString> versionsNotShown(const Document& document) {
    return versionsNotShown(document, isEarlierVersion(document));
}

std::vector<HString> newerVersionsNotShown(Document& document, const std::set<IString>& except) {
    std::vector<HString> versions;
    for (Document* const component : Utility::getTopologicallySortedChildren(&document, false)) {
        const HString lineage = ToHString(component->lineageId());
        if (!isOutdated(*component) || isInWork(*component) || except.contains(component->lineageId()) ||
            MissingXRefUtil::whyMissing(lineage))
            continue;
        if (const auto last = CloudService::lastSaveOf(lineage); last.isInProject())
            versions.push_back(last.versionUrn);
    }
    return versions;
}

std::vector<HString> deletedComponents(const HString& versionUrn, const Store::Composition& composition) {
    if (composition.isNewest())
        return {};
    auto versions = componentsIn(versionUrn, composition);
    for (HString& version : versions) {
        if (const HString lineage = Store::lineageOf(version); !composition.awaited(lineage).empty())
            version = lineage;
    }
    std::erase_if(versions, [](const HString& version) { return LocalService::get()->version(version); });
    return versions;
}

void tellNotShown(const std::vector<HString>& versions) {
    if (versions.empty())
        return;
    constexpr std::size_t mostNamed = 8;
    IString names;
    for (const HString& version : std::span(versions).first(std::min(versions.size(), mostNamed))) {
        const int number = Store::numberOfVersion(version);
        const HString lineage = Store::lineageOf(version);
        const DesignState state = DesignStates::get()->ask(lineage);
        // The service doesn't name a design that the user may not open, but its copy on this computer does.
        const auto file = state.name.empty() ? CloudFileStore::get()->fileById(lineage) : nullptr;
        const bool isHere = file && !file->localPath.empty();
        names += L"<br>" + Strings::sanitizeName(isHere ? state.shownName(file->name) : state.name) +
                 (number > 0 ? L" v" + std::to_wstring(number) : L"");
    }
    if (versions.size() > mostNamed)
        names += L"<br>...";
    CloudFileStore::fireErrorMessage(
        text("ComponentVersionsGone",
             "These versions of components aren't available. Others are shown in their place:") +
            names,
        false, text("ComponentVersionsGoneTitle", "Other Versions of Components"));
}

bool showsOtherComponents(const Document& document) {
    const auto isGone = [](const HString& version) {
        return Store::isVersionId(version) && !LocalService::get()->version(version);
    };
    const bool isEarlier = isEarlierVersion(document);
    return std::ranges::any_of(versionsNotShown(document, false),
                               [&](const HString& version) { return !isEarlier || !isGone(version); });
}

std::shared_ptr<RelationshipGraph> componentsOfThen(const HString& versionUrn,
                                                    const Store::Composition& composition, Status& status) {
    if (composition.isNewest())
        return nullptr;
    const auto [graph, response] = RelationshipGraphMgr::get()->create(versionUrn, {.shown = composition});
    if (LongWork::wasCancelled(response.status))
        status += response.status;
    return graph;
}

std::shared_ptr<RelationshipGraph> componentsOfThen(const HString& versionUrn, Status& status) {
    return componentsOfThen(versionUrn, Store::Composition::savedIn(versionUrn), status);
}

/// Opens a version with these components, see `openForReference`.
static Document* openWith(const HString& versionUrn, const Store::Composition& composition, Status& status) {
    const StrongRef<Document> stale =
        composition.isNewest() ? overtakenBy(versionUrn) : StrongRef<Document>();
    if (!mayClose(stale.get(), status))
        return nullptr;
    const fs::path path = fetch(versionUrn, composition, status);
    if (path.empty())
        return nullptr;
    auto* const documents = DocumentMgr::get();
    const auto then = documents->document(path) ? nullptr : componentsOfThen(versionUrn, composition, status);
    if (LongWork::wasCancelled(status))
        return nullptr;
    // The user may have started to change the outdated design meanwhile.
    if (!mayClose(stale.get(), status))
        return nullptr;
    const auto followers = stale ? linksTo(stale.get()) : std::vector<std::shared_ptr<LinkInfo>>();
    // Closing the outdated design may also close designs that show it, if no tab uses them, and its own
    // components. They stay in memory, since `relink` below still changes the former, and the window may be
    // painted with the latter until then.
    std::vector<StrongRef<Document>> kept;
    for (const auto& link : followers)
        kept.emplace_back(link->linkMgr()->document());
    if (stale) {
        const auto components = Utility::getTopologicallySortedChildren(stale.get());
        kept.insert(kept.end(), components.begin(), components.end());
        stale->close();
    }
    if (Document* const open = documents->document(path))
        return open;
    const ContextRGNodeForDocumentOpen components(then);
    Document* const document = documents->open(ToIString(path), true, false, status);
    // If the newest version can't be opened, the other designs keep the older one.
    if (stale && !document)
        documents->addNew(stale);
    for (const auto& link : followers)
        relink(*link, document ? document : stale.get());
    if (!document)
        return nullptr;
    if (document->isNoUI())  // the user may have opened it in a tab meanwhile
        document->openedForReference(true);
    // Earlier versions are read-only, since saving changes to them would undo the later versions.
    if (!composition.isNewest()) {
        document->isCloudTipVersion(false);
        OS::platformMakeReadOnly(path);
        for (const Document* component : Utility::getTopologicallySortedChildren(document)) {
            if (isBesideWorkingCopy(toPath(component->path())))
                OS::platformMakeReadOnly(toPath(component->path()));
        }
    }
    return document;
}

Document* openForReference(const HString& versionUrn, Status& status) {
    return openWith(versionUrn, compositionOf(versionUrn), status);
}

Document* openPinned(const LinkInfo& link, Status& status) {
    const ShownDesign shown = shownThrough(link, {});
    return openWith(shown.urn, shown.below, status);
}

Status fetchComponentsOf(const Document& file) {
    std::set<HString> components;
    for (const auto& [name, link] : file.linkMgr()->allLinkInfos()) {
        if (!link->lineageUrn().empty() && link->linkType() != LinkInfo::derived && !isPinned(*link))
            components.insert(ToHString(link->lineageUrn()));
    }
    Status status;
    std::vector<HString> newest;
    for (const HString& component : components) {
        CloudService::awaitNewerWork(component, status);
        if (const auto item = LocalService::get()->item(component))
            newest.push_back(item->tipVersionId());
    }
    if (status.isOk() && !newest.empty())
        status = CloudFileStore::get()->downloadVersions(newest);
    return status;
}

bool fetchNewerComponents(Document& design) {
    const Closing closing(design);
    std::vector<HString> newer;
    for (Document* const component : Utility::getTopologicallySortedChildren(&design)) {
        const auto item = isOutdated(*component) && UnsavedWork(component).changed.empty()
                              ? LocalService::get()->item(ToHString(component->lineageId()))
                              : std::nullopt;
        if (item && !MissingXRefUtil::isInTrash(*item))
            newer.push_back(item->tipVersionId());
    }
    // The user can cancel between the groups.
    constexpr std::ptrdiff_t atOnce = 32;
    const LongWork::InSteps steps(text("FetchingComponents", "Downloading components"));
    for (auto next = newer.begin(); next != newer.end() && !steps.isCancelled() && !closing.hasHappened();
         steps.goOn()) {
        const auto end = next + std::min(atOnce, newer.end() - next);
        // An error means that the user has cancelled. Other problems are reported when a component is opened.
        if (CloudFileStore::get()->downloadVersions({next, end}).isError())
            return false;
        next = end;
    }
    return !steps.isCancelled();
}

/// Tells the user in which separate copies his changes are. `copies` has them by the lineages of the
/// components that a colleague has converted, and that the design shows without these changes now.
static void tellCopies(Document& design, const std::map<IString, HString>& copies) {
    IString names;
    for (const auto& [component, copy] : copies) {
        if (contains(design, component))
            names += L"<br>" + Strings::sanitizeName(DesignStates::get()->ask(copy).name);
    }
    if (!names.empty())
        CloudFileStore::fireErrorMessage(
            text("ChangesInCopies",
                 "Components were converted to configured designs, which are shown now. Your changes are in "
                 "these separate designs. To show them, select the component and choose Replace Component.") +
                names,
            false, text("ChangesInCopiesTitle", "Converted Components"));
}

bool renewComponents(Document& design, Status& status, std::set<IString> except) {
    const Closing closing(design);
    bool anyNews = false;
    std::map<IString, HString> copies;
    const auto next = [&]() -> Document* {
        const auto components = Utility::getTopologicallySortedChildren(&design);
        const auto found = std::ranges::find_if(components, [&](const Document* component) {
            return isOutdated(*component) && !except.contains(component->lineageId());
        });
        return found == components.end() ? nullptr : *found;
    };
    // The newer version of a component may have other components, so the list is determined again after each
    // step.
    for (const Document* component = next(); component && !closing.hasHappened(); component = next()) {
        const IString name = DesignStates::get()->shownName(*component), lineage = component->lineageId();
        except.insert(lineage);
        const auto item = LocalService::get()->item(ToHString(lineage));
        Status outcome;
        if (!item || MissingXRefUtil::isInTrash(*item))
            continue;
        anyNews = true;
        const HString copy = Store::lineageOf(separateCopyOf(*component));
        openFor(closing, item->tipVersionId(), outcome);
        if (LongWork::wasCancelled(outcome)) {
            status += outcome;
            break;
        }
        if (outcome.isError())
            status.addError(name + L": " + outcome.toString());
        else if (!copy.empty())
            copies[lineage] = copy;
    }
    // The newer versions may have other components, or lack some.
    if (anyNews && design.isOpen()) {
        tellCopies(design, copies);
        AssetEvent event(design.activeAsset(), Event::after);
        AssetEventSource::get()->fireAssetRefAdded(event);
    }
    return anyNews;
}

std::shared_ptr<LinkInfo> linkTo(Document& holder, const LinkInfo& link, const HString& versionUrn,
                                 Status& status) {
    const Closing closing(holder);
    auto chosen = std::make_shared<LinkInfo>(link);
    const auto replacesChanges = [&](const Document* by) {
        const auto now = holder.linkMgr()->linkInfo(link.name());
        Document* const replaced = now ? now->toDocument() : nullptr;
        if (!replaced || replaced == by || UnsavedWork(replaced).changed.empty())
            return false;
        status += changesOf(*replaced);
        return true;
    };
    if (replacesChanges(nullptr))
        return nullptr;
    if (const auto missing = MissingXRefUtil::whyMissing(versionUrn)) {
        status.addError(MissingXRefUtil::missingReasonAndActionUIString(*missing));
        return nullptr;
    }
    Document* const component = openFor(closing, versionUrn, status);
    if (!component)
        return nullptr;
    // The user may have changed the present component during the download.
    if (replacesChanges(component))
        return nullptr;
    // In an earlier version, the component may have contained this design.
    if (contains(*component, holder.lineageId())) {
        status.addError(
            text("VersionCircle", "This version contains the open design, and can't be a part of it."));
        return nullptr;
    }
    const HString lineage = Store::lineageOfVersion(versionUrn);
    const bool isNewest = Store::numberOfVersion(versionUrn) >= newestVersion(lineage) &&
                          CloudService::lastSaveOf(lineage).isInProject();
    chosen->attributeValue(pinnedAttribute, isNewest ? L"" : L"true");
    chosen->versionUrn(ToIString(versionUrn));
    chosen->keptVersions({});
    chosen->lineageId(component->lineageId());
    chosen->lineageUrn(component->lineageId());
    chosen->attributeValue(LinkUtility::DocDisplayNameAttribute, designName(*component));
    chosen->toPath(component->path());
    chosen->resolveToDocument(component);
    return chosen;
}

Status show(Document& holder, const LinkInfo& link, const HString& versionUrn) {
    const Closing closing(holder);
    const IString name = DesignStates::get()->shownName(link);
    Status status;
    // The user may have deleted the component during the download.
    if (const auto chosen = linkTo(holder, link, versionUrn, status);
        chosen && holder.linkMgr()->linkInfo(chosen->name())) {
        // Ends editing in place: an earlier version can't be edited, and the change of the link belongs to
        // the history of `holder`.
        EIPMgr::get()->endEditInPlace(&holder);
        TransactionScope step(holder.transactionMgr(), text("ChooseVersion", "Choose Version"));
        holder.linkMgr()->addLink(chosen);
        step.commit();
        if (!isPinned(link) && !isPinned(*chosen))
            StepOrder::end(holder);
        if (isEarlier(versionUrn))
            tellNotShown(versionsNotShown(*chosen->toDocument()));
    }
    if (closing.hasHappened())
        return {};
    if (status.isError() && !LongWork::wasCancelled(status))
        return StatusCode::makeError(name + L": " + status.toString());
    return status;
}

}  // namespace Ks::EarlierVersions
