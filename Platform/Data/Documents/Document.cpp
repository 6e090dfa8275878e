#include "Platform/Data/Documents/Document.h"

#include "Platform/Base/Base64.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Archives/ArchiveImport.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Documents/BestMatch.h"
#include "Platform/Data/Documents/ChangesOfUser.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/ReadOnlyState.h"
#include "Platform/Data/Documents/SavedView.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/LocalServiceData.h"

#include <boost/uuid/random_generator.hpp>

#include <unistd.h>

namespace Ks {

static IString text(const char* key, const char* otherwise) {
    return StringTable::getLocalizedString("Platform", key, otherwise);
}

static std::uint32_t nextSessionWideId() {
    static std::atomic<std::uint32_t> last{0};
    return ++last;
}

Document::Document(const DocumentType* type)
    : type_(type),
      sessionWideId_(nextSessionWideId()),
      transactions_(std::make_unique<TransactionMgr>(this)),
      links_(std::make_unique<LinkMgr>(this)) {
    renewIdentity();
}

Document::~Document() = default;

void Document::renewIdentity() {
    identifier(boost::uuids::random_generator()());
    resetLineageId();
}

void Document::resetLineageId() {
    lineageId(L"urn:varn.local:lineage:" + ToIString(UuidGenerator::generateRandomUuid()));
    if (open_) {
        DocumentEvent event(this, Event::after);
        DocumentEventSource::get()->fireDocumentLineageIdChanged(event);
    }
}

void Document::path(const IString& path) {
    path_ = path;
    if (open_)
        DocumentMgr::get()->noteFile(this);
}

void Document::clearPath() {
    // A recovered design whose file is lost still knows the save that it contains.
    if (!path_.empty())
        base({});
    if (onDisk_)
        savedPath_ = path_;
    path({});
    onDisk_ = false;
}

bool Document::replacesOtherWork() const {
    const HString content = DesignFile::contentOf(path_);
    return !content.empty() && content != base();
}

bool Document::isOvertaken() const {
    return isCloud()
               ? !CloudService::hasNewestWork(*this) || CloudService::isRenewedByFile(ToHString(lineageId()))
               : onDisk_ && replacesOtherWork();
}

void Document::documentName(const IString& name) {
    if (name == documentName_)
        return;
    setDocumentNameSilently(name);
    markDirty(false);
    if (open_) {
        DocumentEvent event(this, Event::after);
        DocumentEventSource::get()->fireDocumentRenamed(event);
    }
}

void Document::setDocumentNameSilently(const IString& name) {
    const IString before = std::exchange(documentName_, name);
    const Asset* design = activeAsset();
    auto* adapter = design ? query<Comp::ComponentAssetAdapter>(design->adapter()) : nullptr;
    auto* root = adapter ? adapter->rootComponent() : nullptr;
    // The root component has the design's name, unless the file has another name for it.
    if (root && (root->name() == before || root->name() == L"(Unsaved)"))
        root->store("name", ToHString(name));
}

IString Document::displayName() const {
    if (!documentName_.empty())
        return documentName_;
    const IString stem = ToIString(toPath(path_).stem());
    return stem.empty() ? IString(L"Untitled") : stem;
}

IString Document::toString() const {
    return displayName() + L" [" + std::to_wstring(sessionWideId_) + L"]";
}

IString Document::defaultDescription() {
    return StringTable::getLocalizedString("KuCommands", "UserSavedDescription", "User Saved");
}

bool Document::isDirty() const {
    return dirty_ ||
           std::any_of(assets_.begin(), assets_.end(), [](const auto& asset) { return asset->isDirty(); });
}

void Document::markDirty(bool andAssets) {
    const bool wasDirty = isDirty();
    dirty_ = true;
    ++ownChanges_;
    if (andAssets) {
        for (const auto& asset : assets_)
            asset->markDirty(false);
    }
    tellDirty(wasDirty);
}

void Document::clearChange() {
    const bool wasDirty = isDirty();
    dirty_ = false;
    for (const auto& asset : assets_)
        asset->clearChange();
    SavedView::noteSaved(*this);
    tellDirty(wasDirty);
}

void Document::tellDirty(bool wasDirty) {
    const bool changed = isDirty() != wasDirty;
    if (!open_ || !changed)
        return;
    DocumentChangeEvent event(this, changed);
    DocumentEventSource::get()->fireDocumentDirtyFlagChanging(event);
    DocumentEventSource::get()->fireDocumentChange(event);
}

bool Document::isSmudge() const {
    return std::ranges::any_of(assets_, [](const auto& asset) { return asset->isSmudge(); }) ||
           std::ranges::any_of(Utility::getTopologicallySortedChildren(const_cast<Document*>(this)),
                               &Document::isDirty);
}

std::uint64_t Document::changeCount() const {
    std::uint64_t count = ownChanges_;
    for (const auto& asset : assets_)
        count += asset->changeCount();
    return count;
}

bool Document::isReadOnlyOnDisk() const {
    std::error_code error;
    const std::filesystem::path file(toPath(path_));
    const auto status = std::filesystem::status(file, error);
    const bool isProtected =
        (status.permissions() & std::filesystem::perms::owner_write) == std::filesystem::perms::none;
    // The file may also belong to somebody else.
    return std::filesystem::exists(status) &&
           (isProtected || (::access(file.c_str(), W_OK) != 0 && errno == EACCES));
}

void Document::readOnly(ROType kind, bool value) {
    const bool changed = value ? readOnly_.insert(int(kind)).second : readOnly_.erase(int(kind)) > 0;
    if (changed && open_) {
        DRSEvent event(this, kind);
        DRSEventSource::get()->fireReadOnlyStateChanged(event);
    }
}

HString Document::getCustomFlag(const HString& key) const {
    const auto found = customFlags_.find(key);
    return found == customFlags_.end() ? HString() : found->second;
}

void Document::setCustomFlag(const HString& key, const HString& value) {
    if (value.empty())
        customFlags_.erase(key);
    else
        customFlags_[key] = value;
}

Asset* Document::asset(int index) const {
    return index >= 0 && index < assets() ? assets_[std::size_t(index)].get() : nullptr;
}

Asset* Document::asset(std::wstring_view name) const {
    for (const auto& asset : assets_) {
        if (asset->name() == name)
            return asset.get();
    }
    return nullptr;
}

Asset* Document::bestAsset(std::wstring_view text) const {
    std::vector<Asset*> all;
    for (const auto& asset : assets_)
        all.push_back(asset.get());
    return Strings::bestMatch(all, text, [](const Asset* asset) {
        return std::vector{asset->name(), asset->assetTypeName(), ToIString(asset->assetTypeIdentifier())};
    });
}

Asset* Document::activeAsset() const {
    return activeAsset_ ? activeAsset_.get() : asset(0);
}

void Document::activeAsset(Asset* asset) {
    if (activeAsset_.get() == asset)
        return;
    activeAsset_ = asset;
    if (open_ && asset) {
        AssetEvent event(asset, Event::after);
        AssetEventSource::get()->fireAssetActivated(event);
    }
}

Asset* Document::findAsset(std::string_view type) const {
    const auto found = findAssets(type);
    return found.empty() ? nullptr : found.front();
}

std::vector<Asset*> Document::findAssets(std::string_view type, std::string_view subType) const {
    std::vector<Asset*> found;
    for (const auto& asset : assets_) {
        if (asset->assetTypeIdentifier() == type && (subType.empty() || asset->subType_ == subType))
            found.push_back(asset.get());
    }
    return found;
}

std::vector<Asset*> Document::findAssets(const std::vector<HString>& types) const {
    std::vector<Asset*> found;
    for (const auto& asset : assets_) {
        if (std::find(types.begin(), types.end(), asset->assetTypeIdentifier()) != types.end())
            found.push_back(asset.get());
    }
    return found;
}

Asset* Document::addAsset(AssetType* type, HString subType, IString name) {
    assets_.push_back(makeRef<Asset>(this, type, std::move(subType), std::move(name)));
    Asset* asset = assets_.back().get();
    if (open_) {
        markDirty(false);
        AssetEvent event(asset, Event::after);
        AssetEventSource::get()->fireAssetCreated(event);
    }
    return asset;
}

bool Document::save(Status& status, const std::shared_ptr<NWReqInfo>& request) {
    return saveWithReferences(status, request, false);
}

bool Document::saveAsLatest(Status& status, const std::shared_ptr<NWReqInfo>& request) {
    if (!EarlierVersions::saveAsLatest(*this, status,
                                       [&] { return saveWithReferences(status, request, true); }))
        return false;
    isCloudTipVersion(true);
    DRSEvent event(this, ROType::none);
    DRSEventSource::get()->fireReadOnlyStateChanged(event);
    return true;
}

/// Saves a component that was created in place to a new file beside its assembly, which is an ordinary file.
static void saveBeside(const Document& holder, Document* component, Status& status) {
    const auto fileNamed = [&](const HString& name) {
        return toPath(holder.path()).parent_path() /
               (name + ToHString(component->documentType()->extension()));
    };
    // The assembly may not have been written yet, and its disk may ignore case.
    const auto isTaken = [&](const HString& name) {
        const IString path = ToIString(fileNamed(name));
        std::error_code ignored;
        return std::filesystem::exists(toPath(path), ignored) ||
               std::ranges::any_of(DocumentMgr::get()->openDocuments(), [&](const Document* open) {
                   return Strings::equalIgnoringCase(open->path(), path);
               });
    };
    HString name = ToHString(component->displayName());
    std::ranges::replace(name, '/', '_');
    component->saveAs(ToIString(fileNamed(Store::freeName(name, isTaken))), status);
}

/// Returns an error if the folder of an ordinary file was renamed, or its disk was removed, or if the file
/// has gone and the user may not write it again.
static Status checkFolderOf(const Document& document) {
    const auto file = toPath(document.path());
    Status status = FileUtil::checkFolder(file);
    std::error_code error;
    if (status.isError() || std::filesystem::exists(file, error))
        return status;
    // What is saved in the place of a removed disk would be hidden when the disk is back.
    if (std::filesystem::is_empty(file.parent_path(), error))
        status.addError(text("FolderIsEmpty",
                             "The file has gone, and its folder is empty. If it was on a disk that was "
                             "removed, connect that again. Or use Save As: ") +
                        document.path());
    else if (::access(file.parent_path().c_str(), W_OK) != 0)
        status += FileUtil::failure(file, errno);
    return status;
}

/// Whether a component needs a file beside a new file of its assembly, since it has none yet, or its folder
/// has gone.
static bool lacksPlace(const Document& component, const Document& assembly) {
    return component.path().empty() ||
           (!assembly.isCloud() && Utility::isPlainFile(component) && checkFolderOf(component).isError());
}

/// Gives a component that was created in place, or whose folder has gone, a file in the folder of its
/// assembly, and makes the links of the designs that show it lead there.
static bool saveMadeInPlace(Document* component, const std::vector<Document*>& holders, Status& status) {
    const bool isMoved = component->isOnDisk();
    const auto showsIt = [component](const Document* holder) {
        return std::ranges::any_of(holder->linkMgr()->allLinkInfos(),
                                   [&](const auto& link) { return link.second->toDocument() == component; });
    };
    const auto isItsAssembly = [&](const Document* holder) {
        return !lacksPlace(*holder, *holders.back()) && showsIt(holder);
    };
    // The assembly may be a component without a place, too.
    const auto found = std::ranges::find_if(holders, isItsAssembly);
    const Document& assembly = found == holders.end() ? *holders.back() : **found;
    Status own;
    if (component->parentFolderUrn().empty() && !assembly.isCloud() && !assembly.path().empty()) {
        saveBeside(assembly, component, own);
    } else {
        if (component->parentFolderUrn().empty())
            component->parentFolderUrn(assembly.parentFolderUrn());
        InPlaceCreatedXRefDocSaveEvent event(component, Event::plain);
        DocumentEventSource::get()->fireSaveInPlaceCreatedXRefDoc(event);
        own = event.status();
    }
    std::error_code ignored;
    const bool isSaved = component->isOnDisk() && std::filesystem::exists(toPath(component->path()), ignored);
    // The save may have told another reason, such as a full disk.
    if (!isSaved && !own.isError())
        own.addError(text("ComponentNotSaved", "This component has no place to be saved in: ") +
                     component->displayName());
    status += own;
    if (!isSaved)
        return false;
    for (Document* const open : DocumentMgr::get()->openDocuments()) {
        open->linkMgr()->followFirstSave(*component);
        // The files of other designs still lead to the folder that has gone.
        if (isMoved && showsIt(open) && std::ranges::find(holders, open) == holders.end())
            open->markChange();
    }
    return true;
}

/// Makes the links of these designs follow the newest version of a component, since the version that is
/// being saved has no number yet that they could name.
static void followNewVersion(const Document* component, const std::vector<Document*>& holders) {
    for (const Document* holder : holders) {
        for (const auto& [name, link] : holder->linkMgr()->allLinkInfos()) {
            if (link->toDocument() == component && !link->keepsGeometry())
                link->versionUrn({});
        }
    }
}

/// Stores which versions of its components the design shows now, for those who open this version later. For
/// a component that is still being uploaded, the link names no version, since it has no number yet.
static void noteShownVersions(const Document& holder) {
    for (const auto& [name, link] : holder.linkMgr()->allLinkInfos()) {
        const Document* const shown = link->toDocument();
        if (!shown || shown->isDirty() || shown->lineageId() != link->lineageId() || link->keepsGeometry() ||
            EarlierVersions::isPinned(*link))
            continue;
        const bool isOnItsWay =
            CloudService::CloudFileStore::get()->isLineageQueued(ToHString(shown->lineageId()));
        link->versionUrn(isOnItsWay ? IString() : shown->url());
    }
}

/// Stores which saves of its components the design shows that are still on their way. If their project
/// refuses them, a file of this computer and a recovered design find them where the user saves them instead.
static void noteAwaitedSaves(const Document& holder) {
    const auto* const store = CloudService::CloudFileStore::get();
    for (const auto& [name, link] : holder.linkMgr()->allLinkInfos()) {
        const Document* const shown = link->toDocument();
        const auto waiting =
            shown && shown->isCloud() && store->isLineageQueued(ToHString(shown->lineageId()))
                ? store->queuedFiles(toPath(shown->path()))
                : std::vector<CloudService::QueueItem>();
        const IString save = waiting.empty() ? IString() : ToIString(waiting.back().id);
        if (shown && save != link->attributeValue(LinkUtility::AwaitedSaveAttribute))
            link->attributeValue(LinkUtility::AwaitedSaveAttribute, save);
    }
}

/// Makes the links name the lineages of components that were not yet in a project when they were inserted, as
/// those that are created in place.
static void noteLineages(const Document& holder) {
    for (const auto& [name, link] : holder.linkMgr()->allLinkInfos()) {
        const Document* const shown = link->toDocument();
        if (shown && shown->isCloud() && shown->lineageId() == link->lineageId())
            link->lineageUrn(link->lineageId());
    }
}

/// Refuses a design with components that were unpacked from an archive, and a drawing or derived design whose
/// source was, since the next start of the program deletes their files.
static bool keepsItsComponents(Document* document, Status& status) {
    const auto isUnpacked = [](const IString& file) { return ArchiveImport::isUnpacked(toPath(file)); };
    const auto isKept = [&](const Document* component) { return !isUnpacked(component->path()); };
    const auto leadsToKept = [&](const auto& link) {
        return !link.second->keepsGeometry() || !isUnpacked(link.second->toPath());
    };
    if (std::ranges::all_of(Utility::getTopologicallySortedChildren(document), isKept) &&
        std::ranges::all_of(document->linkMgr()->allLinkInfos(), leadsToKept))
        return true;
    status.addError(
        text("ComponentsInArchive",
             "What you save would lose the designs that it shows, which lie in an archive. To keep "
             "your changes, use Export Archive with the file type *.v3z. To work on them in a project, "
             "upload the archive."));
    return false;
}

/// Refuses to store designs in projects when they have got components that are in no project, but only files
/// of this computer, since nobody else could open these. This also holds while the files are away. A design
/// that was stored with such components can still be saved, and also be copied if their files are away, since
/// nobody can bring them along then. `original` is the file that the last of the designs had before Save As.
static bool hasComponentsInProjects(const std::vector<Document*>& saved, const IString& original,
                                    Status& status) {
    std::set<IString> outside, missing;
    for (const Document* holder : saved) {
        if (!holder->isCloud())
            continue;
        const IString& stored = holder->isOnDisk() ? holder->path() : original;
        const bool wasStored = FileUtil::isBelow(toPath(stored), PathInfo::cloudCacheDirectory());
        std::map<IString, const LinkInfo*> found;  // by the names of the links
        for (const auto& [name, link] : holder->linkMgr()->allLinkInfos()) {
            const Document* const shown = link->toDocument();
            // A design of a project only lacks what it lacked there, unless it was recovered with new
            // components.
            const bool mayLack = wasStored && link->attributeValue(LinkUtility::RecoveredAttribute).empty();
            const bool isOutside = shown ? Utility::isPlainFile(*shown) &&
                                               !LocalService::get()->item(ToHString(link->lineageUrn()))
                                         : !mayLack && link->lineageUrn().empty() && !link->toPath().empty();
            if (isOutside && !link->keepsGeometry())
                found.emplace(name, link.get());
        }
        if (wasStored && !found.empty()) {
            for (const auto& former : LinkMgr::readLinksFromDisk(stored)) {
                const auto same = found.find(former->name());
                if (same != found.end() && (holder->isOnDisk() || !same->second->toDocument()))
                    found.erase(same);
            }
        }
        for (const auto& [name, link] : found)
            (link->toDocument() ? outside : missing).insert(DesignStates::get()->shownName(*link));
    }
    const auto refuse = [&status](const std::set<IString>& components, const IString& reason) {
        IString names;
        for (const IString& name : components)
            names += (names.empty() ? L"" : L", ") + name;
        if (!names.empty())
            status.addError(reason + names);
    };
    refuse(outside, text("ComponentsOutsideProjects",
                         "Nobody else could open these components, which are in no project. Choose Save As "
                         "and Replace in their menus in the browser. If there are many, use Export Archive "
                         "and upload the archive, which makes a new design: "));
    refuse(missing, text("ComponentFilesMissing",
                         "The files of these components were not found, and nobody else could open them. "
                         "Delete the components, or put the files back and choose Find References. Then "
                         "choose Save As and Replace in the components' menus in the browser: "));
    return outside.empty() && missing.empty();
}

/// Refuses recovered work with a component that has got the design as a component since the work was done.
/// Save As makes another design of it, which that component doesn't contain.
static bool staysOutOfComponents(const std::vector<Document*>& saved, Status& status) {
    const auto leadsBack = [](Document* document) {
        return document->isRecoveredFile() && document->isOnDisk() && Utility::containsItself(document);
    };
    const auto found = std::ranges::find_if(saved, leadsBack);
    if (found != saved.end())
        status.addError(
            text("RecoveredCircle",
                 "A component of this recovered design contains the design by now, so each would contain the "
                 "other. Delete the component, or use Save As to keep your work as a design of its own: ") +
            DesignStates::get()->shownName(**found));
    return found == saved.end();
}

/// Components whose files have gone are only in the program now. So they count as changed, and a save of
/// their assembly doesn't lose them. If the folder of all was renamed, a new file finds them in it. A save to
/// the assembly's own file leaves those alone whose folder has gone too, since their disk may only be
/// removed.
static void markLostComponents(Document* assembly, const IString& path, bool isNewFile) {
    const auto folder = toPath(assembly->path()).parent_path();
    std::error_code ignored;
    for (Document* const component : Utility::getTopologicallySortedChildren(assembly)) {
        const auto file = toPath(component->path());
        if (!std::filesystem::exists(file, ignored) && Utility::isPlainFile(*component) &&
            (isNewFile || checkFolderOf(*component).isOk()) &&
            DesignFile::readLineage(
                ToIString(toPath(path).parent_path() / file.lexically_relative(folder))) !=
                ToHString(component->lineageId()))
            component->markChange();
    }
}

/// Refuses to replace ordinary files that were changed since they were opened, since they have no history.
/// The commands that save ask the user before. Also refuses to create the folder of a file again, after it
/// was renamed or its disk was removed, unless a new assembly keeps what was in it.
static bool mayReplaceFiles(const std::vector<Document*>& saved, bool byNewAssembly, Status& status) {
    Status own;
    for (const Document* document : saved) {
        if (!Utility::isPlainFile(*document))
            continue;
        if (!byNewAssembly)
            own += checkFolderOf(*document);
        if (!document->isCloud())
            own += DesignFile::checkContent(document->path(), document->base());
    }
    status += own;
    return !own.isError();
}

/// Refuses a path that another open document has, since the two would overwrite each other's work.
static bool belongsToOther(const IString& path, const Document* document, Status& status) {
    const auto file = toPath(path);
    std::error_code ignored;
    const Document* other = DocumentMgr::get()->document(path);
    // On a file system that ignores case, two names can mean the same file.
    const auto isSame = [&](const Document* open) {
        const auto its = toPath(open->path());
        return open != document &&
               Strings::equalIgnoringCase(ToIString(its.filename()), ToIString(file.filename())) &&
               std::filesystem::equivalent(its, file, ignored);
    };
    if ((!other || other == document) && std::filesystem::exists(file, ignored)) {
        const auto open = DocumentMgr::get()->openDocuments();
        const auto same = std::ranges::find_if(open, isSame);
        other = same == open.end() ? nullptr : *same;
    }
    if (!other || other == document)
        return false;
    status.addError(
        text("FileIsOpen",
             "This file belongs to another open design. Close that one or choose another name: ") +
        path);
    return true;
}

bool Document::saveWithReferences(Status& status, const std::shared_ptr<NWReqInfo>& request, bool asLatest) {
    if (path_.empty()) {
        status.addError(text("NoFileYet", "The design has no file yet."));
        return false;
    }
    if (!onDisk_ && belongsToOther(path_, this, status))
        return false;
    DesignFile::paintBetweenSteps(*this);
    const bool isNewFile = !onDisk_ && !isCloud();
    if (!isCloud())
        markLostComponents(this, path_, isNewFile);
    const auto savable = Utility::getSavableDocuments(this, asLatest);
    // Those who hear of the save can make a design refer to other components.
    const std::vector<StrongRef<Document>> kept(savable.begin(), savable.end());
    // If the design is unchanged and can't be saved, its components are saved without it.
    const bool savesItself = !savable.empty() && savable.back() == this;
    if (!savesItself && (savable.empty() || Utility::mustBeSaved(*this))) {
        status.addError(text("DesignReadOnly", "The design is read-only: ") +
                        DesignStates::get()->shownName(*this));
        return false;
    }
    if (!keepsItsComponents(this, status) || !staysOutOfComponents(savable, status) ||
        !hasComponentsInProjects(savable, savedPath_, status) || !mayReplaceFiles(savable, isNewFile, status))
        return false;
    for (const Document* document : savable)
        noteShownVersions(*document);
    const auto save = [&](Document* document) {
        followNewVersion(document, savable);
        if (lacksPlace(*document, *this))
            return saveMadeInPlace(document, savable, status);
        DocumentEvent before(document, Event::before, request);
        DocumentEventSource::get()->fireDocumentPreSave(before);
        status += before.status();
        if (before.status().isError())
            return false;
        noteLineages(*document);
        if (!document->write(document->path_, status))
            return false;
        document->saved(status, request);
        return true;
    };
    const auto failed = std::ranges::find_if_not(savable, save);
    // In the project, the designs that could not be saved still refer to the former versions of the saved
    // components. So they count as changed.
    if (failed != savable.begin())
        std::for_each(failed, savable.end(), [](Document* left) { left->markDirty(false); });
    return failed == savable.end();
}

void Document::saved(Status& status, const std::shared_ptr<NWReqInfo>& request) {
    onDisk_ = true;
    base(DesignFile::contentOf(path_));
    previousSavePath(std::exchange(savedPath_, path_));
    std::ranges::for_each(assets_, [](const auto& asset) { DesignFile::reserveIds(*asset); });
    clearChange();
    isRecoveredFile(false);
    lastSavedSoftwareVersion(SoftwareVersion::versionInfo().number());
    DocumentEvent event(this, Event::after, request);
    DocumentEventSource::get()->fireDocumentSaved(event);
    status += event.status();
    // The save becomes the latest version when its upload arrives. Until then, the document must not be
    // replaced by the version that the user has passed with Save As Latest.
    if (!event.status().isError()) {
        isCloudTipVersion(true);
        ChangesOfUser::noteSaved(*this);
    }
}

bool Document::saveAs(const IString& path, Status& status) {
    if (belongsToOther(path, this, status))
        return false;
    if (!keepsItsComponents(this, status))
        return false;
    DesignFile::paintBetweenSteps(*this);
    if (!isCloud())
        markLostComponents(this, path, true);
    DesignFile::paintBetweenSteps(*this);
    auto components = Utility::getSavableDocuments(this);
    std::erase(components, this);
    auto holders = components;
    holders.push_back(this);
    // Components that are new, or whose folder has gone, get their files beside the new one.
    const IString pathBefore = std::exchange(path_, path);
    const bool areSaved = std::ranges::all_of(components, [&](Document* component) {
        return lacksPlace(*component, *this) ? saveMadeInPlace(component, holders, status)
                                             : component->save(status);
    });
    path_ = pathBefore;
    if (!areSaved)
        return false;
    const IString nameBefore = documentName_;
    setDocumentNameSilently(ToIString(toPath(path).stem()));
    if (!write(path, status)) {
        setDocumentNameSilently(nameBefore);
        return false;
    }
    this->path(path);
    saved(status, {});
    return true;
}

bool Document::saveCopyAs(const IString& path, Status& status) {
    // A temporary copy is gone before the components of an opened archive are.
    return !belongsToOther(path, this, status) &&
           (FileUtil::isBelow(toPath(path), TemporaryFile::folder()) || keepsItsComponents(this, status)) &&
           write(path, status);
}

bool Document::write(const IString& path, Status& status) {
    // Another program may save the same file at the same time. For the cached file of a design in a project,
    // the service keeps both versions.
    std::optional<HString> replaced;
    if (!isCloud())
        replaced = path == path_ && Utility::isPlainFile(*this) ? base() : DesignFile::contentOf(path);
    documentSaving(true);
    for (const auto& asset : assets_) {
        AssetEvent event(asset.get(), Event::before);
        AssetEventSource::get()->fireAssetSaving(event);
    }
    noteAwaitedSaves(*this);
    const bool written = DesignFile::write(*this, path, status, replaced);
    documentSaving(false);
    return written;
}

bool Document::close() {
    if (!open_ || closing_)
        return false;
    DocumentMgr::get()->remove(this);
    return true;
}

}  // namespace Ks
