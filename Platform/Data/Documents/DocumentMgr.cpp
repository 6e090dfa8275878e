#include "Platform/Data/Documents/DocumentMgr.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Archives/ArchiveImport.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/BestMatch.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DesignLimits.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentNames.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Documents/LinkedGeometry.h"
#include "Platform/Data/Documents/RecordedObjects.h"

#include <QtCore/QString>

#include <boost/uuid/random_generator.hpp>

namespace fs = std::filesystem;

namespace Ks {

DocumentMgr* DocumentMgr::get() {
    static auto* instance = new DocumentMgr;
    return instance;
}

Document* DocumentMgr::document(int index) const {
    return index >= 0 && index < documents() ? documents_[std::size_t(index)].get() : nullptr;
}

template <class Test>
static std::vector<Document*> select(const std::vector<StrongRef<Document>>& documents, const Test& test) {
    std::vector<Document*> found;
    for (const auto& document : documents) {
        if (test(*document))
            found.push_back(document.get());
    }
    return found;
}

std::vector<Document*> DocumentMgr::openDocuments() const {
    return select(documents_, [](const Document&) { return true; });
}

static Document* first(const std::vector<Document*>& documents) {
    return documents.empty() ? nullptr : documents.front();
}

static IString realPath(const IString& path) {
    return ToIString(FileUtil::realPath(toPath(path)));
}

/// The beginning of the keys of all files whose paths differ only in upper and lower case. The path itself
/// follows.
static IString keyIgnoringCase(const IString& file) {
    return toQString(file).toCaseFolded().toStdWString() + L'\0';
}

/// Whether the folder lists the file by this very name. Also true if the folder can't be read.
static bool isListed(const fs::path& file) {
    std::error_code error;
    for (fs::directory_iterator entry(file.parent_path(), error), end; !error && entry != end;
         entry.increment(error)) {
        if (entry->path().filename() == file.filename())
            return true;
    }
    return bool(error);
}

/// Whether two paths that differ only in upper and lower case lead to the same file. A disk that ignores case
/// lists only one of the names. The numbers of the files don't tell, since hard links share one, and some
/// network disks give each name its own.
static bool isSameFile(fs::path a, fs::path b) {
    std::error_code ignored;
    if (!fs::exists(a, ignored) || !fs::exists(b, ignored))
        return false;
    for (; a != b; a = a.parent_path(), b = b.parent_path()) {
        if (a.filename() != b.filename() && isListed(a) && isListed(b))
            return false;
    }
    return true;
}

void DocumentMgr::noteFile(Document* document) {
    const IString path = realPath(document->path());
    const auto file = byFile_.emplace(keyIgnoringCase(path) + path, document);
    if (const auto [known, isNew] = files_.try_emplace(document, file); !isNew)
        byFile_.erase(std::exchange(known->second, file));
}

Document* DocumentMgr::document(const IString& path) const {
    const IString file = realPath(path);
    if (file.empty())
        return nullptr;
    const IString key = keyIgnoringCase(file);
    if (const auto found = byFile_.lower_bound(key + file);
        found != byFile_.end() && found->first == key + file)
        return found->second;
    for (auto other = byFile_.lower_bound(key); other != byFile_.end() && other->first.starts_with(key);
         ++other) {
        if (isSameFile(toPath(other->first.substr(key.size())), toPath(file)))
            return other->second;
    }
    return nullptr;
}

int DocumentMgr::documents(const boost::uuids::uuid& identifier) const {
    return int(select(documents_, [&](const Document& document) {
                   return document.identifier() == identifier;
               }).size());
}

Document* DocumentMgr::document(const boost::uuids::uuid& identifier, int index) const {
    const auto found =
        select(documents_, [&](const Document& document) { return document.identifier() == identifier; });
    return index >= 0 && index < int(found.size()) ? found[std::size_t(index)] : nullptr;
}

Document* DocumentMgr::documentBySessionWideId(std::uint32_t id) const {
    return first(
        select(documents_, [id](const Document& document) { return document.sessionWideID() == id; }));
}

std::vector<Document*> DocumentMgr::documentsByUrl(const IString& url) const {
    return select(documents_,
                  [&](const Document& document) { return !url.empty() && document.url() == url; });
}

/// Compares from the end, where lineages differ, since a large assembly needs millions of comparisons.
static bool isSameLineage(const IString& a, const IString& b) {
    return a.size() == b.size() && std::equal(a.rbegin(), a.rend(), b.rbegin());
}

std::vector<Document*> DocumentMgr::documentsByLineage(const IString& lineage,
                                                       bool withExportedCopies) const {
    return select(documents_, [&](const Document& document) {
        return !lineage.empty() &&
               (isSameLineage(document.lineageId(), lineage) ||
                isSameLineage(document.lineageUrl(), lineage)) &&
               (withExportedCopies || !Utility::isPlainFile(document));
    });
}

int DocumentMgr::documentsByLineage(const IString& lineage, std::vector<Document*>& found) const {
    found = documentsByLineage(lineage);
    return int(found.size());
}

Document* DocumentMgr::bestDocument(const IString& text) const {
    if (Document* byPath = document(text))
        return byPath;
    if (const std::vector<Document*> meant = DocumentNames::documentsMeant(text); !meant.empty())
        return meant.front();
    // Designs on tabs come before their components.
    std::vector<Document*> open = openDocuments();
    std::ranges::stable_partition(open, [](const Document* document) { return !document->isNoUI(); });
    return Strings::bestMatch(open, text, DocumentNames::namesOf);
}

std::vector<Document*> DocumentMgr::dirtyDocuments() const {
    return select(documents_, [](const Document& document) { return document.isDirty(); });
}

bool DocumentMgr::isValid(const Document* document) const {
    return files_.contains(document);
}

Document* DocumentMgr::create(AssetType* type, Status& status, const IString& name) {
    return create(type, nullptr, status, name);
}

Document* DocumentMgr::create(AssetType* type, const AssetSubType* subType, Status& status,
                              const IString& name) {
    const DocumentType* documentType = type ? this->documentType(type->defaultDocType()) : nullptr;
    if (!documentType) {
        status.addError(L"There is no such kind of design.");
        return nullptr;
    }
    StrongRef<Document> document =
        DesignFile::makeNew(documentType, type, subType ? subType->identifier() : HString());
    document->setDocumentNameSilently(name.empty() ? IString(L"Untitled") : name);
    return addNew(document);
}

static Document* announceNew(Document* document) {
    for (int i = 0; i < document->assets(); ++i) {
        AssetEvent event(document->asset(i), Event::after);
        AssetEventSource::get()->fireAssetCreated(event);
    }
    DocumentEvent event(document, Event::after);
    DocumentEventSource::get()->fireDocumentCreated(event);
    return document;
}

Document* DocumentMgr::addNew(const StrongRef<Document>& document) {
    return announceNew(add(document));
}

static bool openReferences(Document& document, const IString& path, Status& status) {
    Status references;
    document.linkMgr()->resolve(references);
    // Each file was within the limits when it was read, but together with all its components the design may
    // be too large.
    if (references.isOk() && document.linkMgr()->numLinks() > 0 &&
        !LongWork::run(
            StringTable::getLocalizedString("Platform", "OpeningDesign", "Opening ") + document.displayName(),
            [&](Progress&) { references += DesignLimits::check(*document.activeAsset(), path); }))
        references += LongWork::cancelled();
    status += references;
    return !references.isError();
}

Document* DocumentMgr::create(const IString& templatePath, Status& status) {
    StrongRef<Document> document = DesignFile::load(templatePath, true, status);
    if (!document)
        return nullptr;
    document->renewIdentity();
    document->lastSavedSoftwareVersion(0);
    document->setDocumentNameSilently(L"Untitled");
    document->markDirty(false);
    Document* const created = add(document);
    if (!openReferences(*created, templatePath, status)) {
        remove(created);
        return nullptr;
    }
    // The path is removed only now, since references are also looked for beside the template.
    created->clearPath();
    return announceNew(created);
}

StrongRef<Document> DocumentMgr::loadOrFetchAgain(const IString& path, bool toBeShown, Status& status) {
    Status first;
    StrongRef<Document> document = DesignFile::load(path, toBeShown, first);
    if (first.matchingError("DAMAGED") && CloudService::CloudFileStore::get()->fetchAgain(toPath(path)))
        return DesignFile::load(path, toBeShown, status);
    status += first;
    return document;
}

Document* DocumentMgr::open(const IString& file, bool noUI, bool noGraphics, Status& status,
                            const std::shared_ptr<RelationshipGraph>& graph) {
    // An absolute path, since assemblies and recovery copies store it.
    const IString path = ToIString(FileUtil::fullPath(file));
    if (Document* already = document(path)) {
        if (!noUI)
            current_ = already;
        return already;
    }
    const ClockPerfLog time("Read " + ToHString(path));
    const StrongRef<Document> document = loadOrFetchAgain(path, !noGraphics, status);
    return document ? openLoaded(document, noUI, noGraphics, status, graph) : nullptr;
}

Document* DocumentMgr::openLoaded(const StrongRef<Document>& document, bool noUI, bool noGraphics,
                                  Status& status, const std::shared_ptr<RelationshipGraph>& graph) {
    const IString path = document->path();
    if (Document* meanwhile = this->document(path))
        return meanwhile;
    // It may come from a copy of this file.
    document->savedPath_ = path;
    document->isNoUI(noUI);
    document->isNoGraphics(noGraphics);
    // The user may have renamed the file in another program.
    if (Utility::isPlainFile(*document) && !ArchiveImport::isUnpacked(toPath(path)))
        document->setDocumentNameSilently(ToIString(toPath(path).stem()));
    Document* const opened = add(document);
    DocumentEvent half(opened, Event::after);
    half.relationshipGraph(graph);
    DocumentEventSource::get()->fireDocumentHalfOpened(half);
    // Most components of a large assembly have none of their own.
    const bool isFileWithLinks =
        opened->linkMgr()->hasLinks() && !CloudService::CloudFileStore::get()->isCloudFile(toPath(path));
    const Status fetched = isFileWithLinks ? EarlierVersions::fetchComponentsOf(*opened) : Status();
    status += fetched;
    if (!LongWork::wasCancelled(fetched) && openReferences(*opened, path, status) && opened->isOpen())
        return opened;
    // `close` fails if the user has already closed the design while a damaged reference was fetched again.
    if (!opened->close()) {
        closeUnusedReferences();
        status += LongWork::cancelled();
    }
    return nullptr;
}

Document* DocumentMgr::add(StrongRef<Document> document) {
    document->open_ = true;
    document->closing_ = false;
    documents_.push_back(document);
    noteFile(document.get());
    if (!document->isNoUI())
        current_ = document.get();
    return document.get();
}

static void addWithReferences(const Document& document, DocumentSet& documents) {
    if (!documents.insert(&document).second)
        return;
    for (const auto& [name, link] : document.linkMgr()->allLinkInfos()) {
        if (const Document* target = link->toDocument())
            addWithReferences(*target, documents);
    }
    for (const Document* removed : document.linkMgr()->removedComponents())
        addWithReferences(*removed, documents);
}

/// The designs that were not only opened as references, and all designs that they refer to.
DocumentSet DocumentMgr::documentsInUse() const {
    DocumentSet used;
    for (const auto& document : documents_) {
        if (!document->openedForReference())
            addWithReferences(*document, used);
    }
    return used;
}

/// If a newer version by another user has replaced the cached file since, returns the version with which it
/// was open. Null if the file still has it.
static StrongRef<Document> loadReplacedVersion(const IString& path, const IString& url, const HString& base,
                                               bool noGraphics) {
    const auto cached = CloudService::CloudFileStore::get()->fileByPath(toPath(path));
    const auto shown = EarlierVersions::openVersion(path, url, base);
    if (!cached || shown->versionUrn == cached->versionUrn)
        return {};
    Status ignored;
    const auto copy = EarlierVersions::apartFromWorkingCopy(cached->localPath, ignored, shown->versionUrn);
    StrongRef<Document> version = DesignFile::load(ToIString(copy), !noGraphics, ignored);
    if (version) {
        version->path(path);
        version->url(url);
    }
    return version;
}

Document* DocumentMgr::openStored(const IString& path, const IString& url, const HString& base,
                                  bool noGraphics) {
    Status ignored;
    const StrongRef<Document> replaced = loadReplacedVersion(path, url, base, noGraphics);
    Document* const stored =
        replaced ? openLoaded(replaced, true, noGraphics, ignored) : open(path, true, noGraphics, ignored);
    if (stored && stored->isNoUI())
        stored->openedForReference(true);
    return stored;
}

/// Opens a closed design again, since other designs still show it. If the user has given up its changes, it
/// returns to its stored state. A component that was never saved has none and stays as it is.
void DocumentMgr::keepForReference(Document* closed) {
    if (!closed->isDirty() || !closed->isOnDisk() || Utility::keepsChanges(*closed)) {
        closed->isNoUI(true);
        closed->openedForReference(true);
        add(closed);
        return;
    }
    // If the file can't be opened, `stored` is null, and the other designs show the component as missing.
    Document* const stored = openStored(closed->path(), closed->isRecoveredFile() ? IString() : closed->url(),
                                        closed->base(), closed->isNoGraphics());
    for (const auto& link : LinkUsers::linksTo(closed))
        LinkUsers::relink(*link, stored);
}

/// Changed designs stay with their components while a design is open, since undo may need them, unless the
/// user has `decided` about their changes.
static void addChanged(const std::vector<StrongRef<Document>>& documents, const DocumentSet& decided,
                       DocumentSet& used) {
    const bool isAnyOpen = !used.empty();
    for (const auto& document : documents) {
        if (isAnyOpen && document->isDirty() && !decided.contains(document.get()))
            addWithReferences(*document, used);
    }
}

/// Components that were changed inside the closed design return to their stored state, also in other designs
/// that show them.
void DocumentMgr::closeChangedInside(Document* closed) {
    std::vector<StrongRef<Document>> changed;
    for (Document* const component : Utility::getTopologicallySortedChildren(closed)) {
        if (component->isDirty() && component->openedForReference() && component->isOnDisk() &&
            !component->isClosing() && component->contextDocumentForRWOpen().get() == closed)
            changed.emplace_back(component);
    }
    for (const auto& component : changed) {
        // A handler of an earlier event may have closed it.
        if (!component->isClosing())
            takeOut(component);
    }
    if (changed.empty())
        return;
    DocumentSet decided, used = documentsInUse();
    addWithReferences(*closed, decided);
    addChanged(documents_, decided, used);
    for (const auto& component : changed) {
        if (used.contains(component.get()))
            keepForReference(component.get());
    }
}

void DocumentMgr::takeOut(const StrongRef<Document>& document) {
    const bool topLevel = !document->openedForReference();
    document->closing_ = true;
    DocumentEvent event(document.get(), Event::before);
    event.timeStamp(documentTimestamp(document.get()));
    DocumentEventSource::get()->fireDocumentPreClose(event);
    DocumentEventSource::get()->fireDocumentClosing(event);
    for (int i = 0; i < document->assets(); ++i) {
        AssetEvent assetEvent(document->asset(i), Event::before);
        AssetEventSource::get()->fireAssetClosing(assetEvent);
    }
    if (current_.get() == document.get())
        current_ = {};
    std::erase(documents_, document);
    timestamps_.erase(document->sessionWideID());
    byFile_.erase(files_.extract(document.get()).mapped());
    document->open_ = false;
    DocumentEvent closed(document.get(), Event::after);
    DocumentEventSource::get()->fireDocumentClosed(closed);
    if (topLevel)
        DocumentEventSource::get()->fireTopLevelDocumentClosed(closed);
}

void DocumentMgr::remove(Document* document) {
    const StrongRef<Document> kept = document;
    const bool topLevel = !document->openedForReference();
    const std::vector<Document*> lost = topLevel ? Utility::lostWith(document) : std::vector<Document*>();
    takeOut(kept);
    // `closeChangedInside` discards the changes that belong to the design. Those that are lost with it were
    // perhaps not made inside it, and those that were can stay in another tab.
    for (Document* const component :
         topLevel ? Utility::getTopologicallySortedChildren(document) : std::vector<Document*>()) {
        if (std::ranges::count(lost, component) > 0)
            component->contextDocumentForRWOpen(document);
        else if (component->contextDocumentForRWOpen().get() == document)
            component->contextDocumentForRWOpen(nullptr);
    }
    DocumentSet decided, used = documentsInUse();
    addWithReferences(*document, decided);
    addChanged(documents_, decided, used);
    if (topLevel && used.contains(document))
        keepForReference(document);
    // The user's decision to close a design without saving also applies to its changed references.
    if (topLevel)
        closeChangedInside(document);
    closeUnusedReferences(decided);
}

/// Closes documents that were only opened as references when no open design refers to them any more.
void DocumentMgr::closeUnusedReferences(const DocumentSet& decided) {
    for (bool goesOn = true; std::exchange(goesOn, false);) {
        DocumentSet used = documentsInUse();
        addChanged(documents_, decided, used);
        // A copy of the list, since handlers may open and close documents.
        for (const auto& document : std::vector(documents_)) {
            if (document->isOpen() && !document->isClosing() && document->openedForReference() &&
                !used.contains(document.get())) {
                takeOut(document);
                goesOn = true;
            }
        }
    }
}

HString DocumentMgr::documentTimestamp(const Document* document) const {
    const auto found = isValid(document) ? timestamps_.find(document->sessionWideID()) : timestamps_.end();
    return found == timestamps_.end() ? HString() : found->second;
}

void DocumentMgr::documentTimestamp(const Document* document, const HString& time) {
    timestamps_[document->sessionWideID()] = time;
}

void DocumentMgr::remap(const IString& oldPath, const IString& newPath) {
    for (const auto& document : documents_) {
        for (const auto& [name, link] : document->linkMgr()->allLinkInfos()) {
            if (link->toPath() == oldPath)
                link->toPath(newPath);
            if (link->resolvedToPath() == oldPath)
                link->resolvedToPath(newPath);
        }
    }
}

/// An update that names no link changes the lineage and the name of the design itself.
bool DocumentMgr::updateLinkInfoOnDisk(const IString& path, const std::set<IString>& unrepairedNames,
                                       const std::set<UpdateLinkInfo>& updates, bool placedInCache,
                                       const std::optional<HString>& properties) {
    Status status;
    const StrongRef<Document> document = DesignFile::read(path, status);
    if (!document)
        return false;
    if (placedInCache)
        document->identifier(boost::uuids::random_generator()());
    for (const UpdateLinkInfo& update : updates) {
        if (update.name.empty()) {
            document->lineageId(update.lineageUrn);
            document->setDocumentNameSilently(update.displayName);
        }
        const auto link = document->linkMgr()->linkInfo(update.name);
        if (!link || unrepairedNames.contains(update.name))
            continue;
        link->toPath(update.path);
        link->lineageId(update.lineageUrn);
        link->lineageUrn(update.lineageUrn);
        // A link without a version always follows the newest one.
        if (!link->versionUrn().empty())
            link->versionUrn(update.versionUrn);
        std::map<HString, HString> copies;
        for (std::size_t i = 0; i < std::min(link->keptVersions().size(), update.keptVersions.size()); ++i)
            copies[Store::lineageOf(link->keptVersions()[i])] = Store::lineageOf(update.keptVersions[i]);
        LinkedGeometry::keepCopies(*document, *link, copies);
        link->keptVersions(update.keptVersions);
        if (update.unpins)
            EarlierVersions::unpin(*link, update.versionUrn);
        link->attributeValue(LinkUtility::DocDisplayNameAttribute, update.displayName);
        document->linkMgr()->updateLinkName(link, update.lineageUrn);
    }
    const auto package = DesignFile::pack(*document, path);
    if (properties)
        package->getRoot()->addPart("properties.json", *properties);
    const bool saved = DesignFile::save(*package, status);
    if (saved)
        RecordedObjects::noteWritten(*document, path);
    return saved;
}

IString DocumentMgr::getContextFolderName(const Document* document) const {
    const IString& lineage = document->lineageId();
    return lineage.substr(lineage.rfind(L':') + 1);
}

std::vector<Asset*> DocumentMgr::getAssetsInMemory() const {
    std::vector<Asset*> assets;
    for (const auto& document : documents_) {
        for (int i = 0; i < document->assets(); ++i)
            assets.push_back(document->asset(i));
    }
    return assets;
}

}  // namespace Ks
