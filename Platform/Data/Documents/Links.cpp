#include "Platform/Data/Documents/Links.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Archives/ArchiveImport.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Cloud/RelationshipGraph.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Documents/StepOrder.h"

namespace fs = std::filesystem;

namespace Ks {

IString LinkInfo::attributeValue(const IString& key) const {
    const auto found = attributes_.find(key);
    return found == attributes_.end() ? IString() : found->second;
}

void LinkInfo::attributeValue(const IString& key, const IString& value) {
    attributes_[key] = value;
}

bool LinkInfo::keepsGeometry() const {
    return linkType() == derived || (manager_ && manager_->document()->findAsset(drawingAssetType));
}

void LinkInfo::keepCopies(const std::map<HString, HString>& copies) {
    std::vector<HString> kept = keptVersions();
    for (HString& urn : kept) {
        auto copy = copies.find(urn);
        if (copy == copies.end())
            copy = copies.find(Store::lineageOfVersion(urn));
        if (copy != copies.end())
            urn = copy->second;
    }
    keptVersions(std::move(kept));
}

Document* LinkInfo::toDocument() const {
    return document_.get();
}

void LinkInfo::resolveToDocument(Document* document) {
    document_ = document;
    status(document ? resolved : missing);
    if (!document)
        return;
    resolvedToPath(document->path());
    // A file of this computer can be replaced by another design. The link follows it.
    if (Utility::isPlainFile(*document))
        lineageId(document->lineageId());
}

std::shared_ptr<LinkInfo> LinkMgr::linkInfo(const IString& name) const {
    const auto found = links_.find(name);
    return found == links_.end() ? nullptr : found->second;
}

std::shared_ptr<LinkInfo> LinkMgr::linkTo(const IString& lineage) const {
    // Nearly all links are found by their name, which is the lineage to which they have led first.
    if (const auto named = linkInfo(lineage); named && named->lineageId() == lineage)
        return named;
    const auto found =
        std::ranges::find_if(links_, [&](const auto& link) { return link.second->lineageId() == lineage; });
    return found == links_.end() ? nullptr : found->second;
}

IString LinkMgr::getLinkName(const Document* target) {
    return target->lineageId();
}

std::shared_ptr<LinkInfo> LinkMgr::addLink(Document* target, int linkType) {
    IString name = getLinkName(target);
    // A copied file has the lineage of its original, but is another design. And a link may lead to a copy by
    // now that has taken the place of the design, also if nobody can open that copy.
    const auto leadsToOther = [&](const auto& link) {
        const Document* const other = link ? link->toDocument() : nullptr;
        return link && other != target &&
               (link->lineageId() != target->lineageId() ||
                (other && (Utility::isPlainFile(*target) || Utility::isPlainFile(*other))));
    };
    while (leadsToOther(linkInfo(name)))
        name += L"+";
    if (auto existing = linkInfo(name)) {
        // If the target was missing until now, the objects that use the link now show it.
        if (!existing->toDocument() && !existing->keepsGeometry() && !EarlierVersions::isPinned(*existing))
            LinkUsers::relink(*existing, target);
        return existing;
    }
    auto link = std::make_shared<LinkInfo>();
    link->name(name);
    link->linkType(linkType);
    link->fromPath(document_->path());
    link->toPath(target->path());
    // A design that is still being uploaded has no URL yet, but it is in a project already.
    link->lineageUrn(target->isCloud() ? target->lineageId() : target->lineageUrl());
    link->lineageId(target->lineageId());
    link->versionUrn(target->url());
    link->attributeValue(LinkUtility::DocDisplayNameAttribute, EarlierVersions::designName(*target));
    link->resolveToDocument(target);
    addLink(link);
    return link;
}

void LinkMgr::addLink(const std::shared_ptr<LinkInfo>& link) {
    link->manager_ = this;
    change(link->name(), link);
}

void LinkMgr::change(const IString& name, const std::shared_ptr<LinkInfo>& link) {
    const Asset* const asset = document_->activeAsset();
    const auto* const adapter = asset ? query<Comp::ComponentAssetAdapter>(asset->adapter()) : nullptr;
    Entity* const root = adapter ? adapter->rootComponentInstance() : nullptr;
    if (root && document_->transactionMgr()->currentTransaction()) {
        changes_.push_back({linkInfo(name), link});
        // The transaction records this number, with which Undo finds the change. It is removed at once, so
        // that the design doesn't store it.
        root->set(changeProperty, std::int64_t(changes_.size() - 1));
        root->set(changeProperty, {});
    } else {
        document_->markDirty(false);
    }
    place(name, link);
    // Inside a transaction, the end of the transaction fires one event for all changes.
    if (document_->isOpen() && !document_->transactionMgr()->currentTransaction())
        announce({name});
}

void LinkMgr::place(const IString& name, const std::shared_ptr<LinkInfo>& link) {
    if (link) {
        links_[name] = link;
        return;
    }
    const auto going = links_.extract(name);
    if (!going || going.mapped()->keepsGeometry() || !going.mapped()->toDocument())
        return;
    Document* const target = going.mapped()->toDocument();
    std::vector<Document*> removed = Utility::getTopologicallySortedChildren(target);
    removed.push_back(target);
    for (Document* const component : removed) {
        // A component that was made in place has no file yet. It is worth saving if the user has changed it,
        // or if another design contains it.
        if (component->isDirty() &&
            (component != target || component->isOnDisk() || component->transactionMgr()->canUndo()))
            removed_.emplace_back(component, component->contextDocumentForRWOpen());
    }
}

std::vector<Document*> LinkMgr::removedComponents() const {
    std::vector<Document*> components;
    for (const auto& [component, context] : removed_) {
        // If the user edits it in another design later, it is saved and closed with that one.
        if (component && component->isOpen() && component->isDirty() && component->openedForReference() &&
            component->contextDocumentForRWOpen().get() == context.get())
            components.push_back(component.get());
    }
    return components;
}

void LinkMgr::announce(const std::set<IString>& names) const {
    // One event of each kind is enough, since handlers look at all links.
    const auto there = std::size_t(
        std::ranges::count_if(names, [this](const IString& name) { return links_.contains(name); }));
    AssetEvent event(document_->activeAsset(), Event::after);
    if (there > 0)
        AssetEventSource::get()->fireAssetRefAdded(event);
    if (there < names.size())
        AssetEventSource::get()->fireAssetRefDeleted(event);
}

IString LinkMgr::nameOfChanged(std::int64_t changeNumber) const {
    const auto& [before, after] = changes_.at(std::size_t(changeNumber));
    return (after ? after : before)->name();
}

void LinkMgr::replay(std::int64_t changeNumber, bool forward) {
    const auto& [before, after] = changes_.at(std::size_t(changeNumber));
    const auto& coming = forward ? after : before;
    place(nameOfChanged(changeNumber), coming);
    const Document* const target = coming ? coming->toDocument() : nullptr;
    if (target && target->lineageId() != coming->lineageId())
        coming->resolveToDocument(nullptr);
}

bool LinkMgr::updateLink(const IString& name, const IString& path, int linkType) {
    const auto link = linkInfo(name);
    if (!link)
        return false;
    link->toPath(path);
    link->linkType(linkType);
    agreed_.insert(ToIString(toPath(path).lexically_normal()));
    link->resolveToDocument(DocumentMgr::get()->document(path));
    document_->markDirty(false);
    return true;
}

void LinkMgr::updateLinkName(const std::shared_ptr<LinkInfo>& link, const IString& name) {
    if (!link || link->name() == name || links_.contains(name))
        return;
    const IString before = link->name();
    link->name(name);
    // A removed link, which Undo can bring back, isn't there.
    if (auto present = links_.extract(before)) {
        present.key() = name;
        present.mapped()->name(name);
        links_.insert(std::move(present));
    }
    for (const LinkChange& change : changes_) {
        for (const auto& known : {change.before, change.after}) {
            if (known && known->name() == before)
                known->name(name);
        }
    }
    document_->transactionMgr()->renameLink(ToHString(before), ToHString(name));
    // The design shows the same as before.
    StepOrder::keepState(*document_, [&] {
        for (int i = 0; i < document_->assets(); ++i) {
            for (const auto& [id, entity] : document_->asset(i)->entities()) {
                for (const char* key : LinkUsers::properties) {
                    if (entity->get<HString>(key) == ToHString(before))
                        entity->set(key, ToHString(name));
                }
            }
        }
    });
}

void LinkMgr::followFirstSave(const Document& component) {
    std::vector<std::shared_ptr<LinkInfo>> leading;
    const auto add = [&](const std::shared_ptr<LinkInfo>& link) {
        if (link && link->toDocument() == &component)
            leading.push_back(link);
    };
    for (const auto& [name, link] : links_)
        add(link);
    for (const LinkChange& change : changes_) {
        add(change.before);
        add(change.after);
    }
    for (const auto& link : leading) {
        link->lineageId(component.lineageId());
        link->toPath(component.path());
        updateLinkName(link, getLinkName(&component));
    }
}

bool LinkMgr::removeLink(const IString& name) {
    if (!links_.contains(name))
        return false;
    change(name, nullptr);
    return true;
}

void LinkMgr::removeWithComponents(const std::set<IString>& names) {
    for (int i = 0; i < document_->assets(); ++i) {
        const auto entities = document_->asset(i)->entities();
        for (const auto& [id, entity] : entities) {
            const auto* const instance = query<Comp::ComponentInstance>(entity.get());
            if (instance && names.contains(instance->xAssetLinkName()))
                entity->asset()->remove(entity.get());
        }
    }
    for (const IString& name : names)
        removeLink(name);
}

/// Whether the link's path leads into the cache of another data folder, from which this one was copied. The
/// cache has a folder for each design, with the end of its lineage as name.
static bool isCachedElsewhere(const LinkInfo& link, const fs::path& file) {
    return link.lineageUrn().ends_with(L":" + ToIString(file.parent_path().stem())) &&
           !FileUtil::isBelow(file, PathInfo::cloudCacheDirectory());
}

fs::path LinkUtility::fileOf(const LinkInfo& link) {
    if (link.toPath().empty())
        return {};
    const fs::path named = toPath(link.toPath());
    const fs::path holder = toPath(link.linkMgr() ? link.linkMgr()->document()->path() : link.fromPath());
    const fs::path cache = PathInfo::cloudCacheDirectory();
    // Designs in projects find each other by lineage. The path in the link may come from another computer, so
    // it counts only if it leads into the cache.
    const bool isInProject = !link.lineageUrn().empty() && FileUtil::isBelow(holder, cache);
    std::error_code ignored;
    for (const fs::path& candidate :
         {named, holder.parent_path() / named, holder.parent_path() / named.filename()}) {
        const fs::path file = candidate.lexically_normal();
        if (file.is_absolute() && fs::is_regular_file(file, ignored) &&
            (!isInProject || FileUtil::isBelow(file, cache)) && !isCachedElsewhere(link, file) &&
            (candidate == named || DesignFile::readLineage(ToIString(file)) == ToHString(link.lineageId())))
            return file;
    }
    return {};
}

/// Whether the design may show the file without asking the user. This holds for files in the design's folder
/// or below it, for files in the cache, for all files of a recovery copy, and within an unpacked archive.
static bool belongsTo(const fs::path& design, const fs::path& file) {
    std::error_code ignored;
    return FileUtil::isBelow(fs::canonical(file, ignored),
                             fs::weakly_canonical(design, ignored).parent_path()) ||
           FileUtil::isBelow(file, PathInfo::cloudCacheDirectory()) ||
           FileUtil::isBelow(design, PathInfo::crashRecoveryDirectory()) ||
           (ArchiveImport::isUnpacked(design) && ArchiveImport::isUnpacked(file));
}

static LinkMgr::FilesElsewhereQuestion filesElsewhereQuestion = nullptr;

void LinkMgr::askAboutFilesElsewhere(FilesElsewhereQuestion question) {
    filesElsewhereQuestion = question;
}

/// False for links that have a document already, and for those of types that need none.
static bool isToBeOpened(const LinkInfo& link) {
    return !link.toDocument() && link.linkType() != LinkInfo::own && link.linkType() != LinkInfo::derived;
}

bool LinkMgr::mayShow(const IString& file) {
    const fs::path design = toPath(document_->path());
    if (agreed_.contains(file) || belongsTo(design, toPath(file)))
        return true;
    std::set<IString> files{file};
    for (const auto& [name, link] : links_) {
        if (const fs::path each = LinkUtility::fileOf(*link);
            isToBeOpened(*link) && !each.empty() && !belongsTo(design, each))
            files.insert(ToIString(each));
    }
    if (!filesElsewhereQuestion || !filesElsewhereQuestion(*document_, {files.begin(), files.end()}))
        return false;
    agreed_.merge(files);
    return true;
}

/// Whether the link may show an open design that was exported from its project to a file. Designs in projects
/// may not refer to such a file, since changes of it never reach the project.
static bool mayLeadToCopies(const LinkInfo& link) {
    const LinkMgr* const manager = link.linkMgr();
    return !manager || !manager->document()->isOnDisk() || Utility::isPlainFile(*manager->document());
}

bool LinkUtility::namesOtherFile(const LinkInfo& link, const IString& path) {
    const fs::path cache = PathInfo::cloudCacheDirectory(), other = toPath(path);
    const bool isCached = FileUtil::isBelow(other, cache);
    // A link to a design in a project can have a path from another computer.
    if (!link.lineageUrn().empty() && isCached)
        return false;
    const fs::path file = fileOf(link);
    std::error_code ignored;
    if (!file.empty())
        return !FileUtil::isBelow(file, cache) && !fs::equivalent(other, file, ignored);
    // A missing file isn't replaced by its copy from another folder. The path is empty for a component that
    // never had a file.
    return link.lineageUrn().empty() && !link.toPath().empty() && !path.empty() && !isCached &&
           fs::weakly_canonical(other, ignored) != fs::weakly_canonical(toPath(link.toPath()), ignored);
}

namespace {

/// Finds the documents that are open already for the links of an assembly.
class OpenDocuments {
public:
    /// Makes the link use an open document. Returns false when there is none.
    bool leadTo(LinkInfo& link);

private:
    bool mayHave(const IString& lineage);

    /// The lineages of the first documents, up to `last_`. Looking at all documents for each of 10,000 links
    /// would take seconds.
    std::unordered_set<IString> lineages_;
    int known_ = 0;
    const Document* last_ = nullptr;
};

bool OpenDocuments::leadTo(LinkInfo& link) {
    if (!mayHave(link.lineageId()))
        return false;
    // An earlier version shows its components as they were then, not the open ones.
    const auto& then = ContextRGNodeForDocumentOpen::current();
    const bool isFixed = then && then->node(ToHString(link.lineageId()));
    for (const auto& open : DocumentMgr::get()->documentsByLineage(link.lineageId(), mayLeadToCopies(link))) {
        // Skips documents that show an earlier version, or a component of one.
        if (isFixed || EarlierVersions::isEarlierVersion(*open) ||
            EarlierVersions::isBesideWorkingCopy(toPath(open->path())))
            continue;
        const IString file = open->isCloud() || Utility::isPlainFile(*open)
                                 ? open->path()
                                 : AutoSaveController::get()->originalFile(*open);
        if (!file.empty() && LinkUtility::namesOtherFile(link, file))
            continue;
        link.resolveToDocument(open);
        return true;
    }
    return false;
}

bool OpenDocuments::mayHave(const IString& lineage) {
    const auto* const documents = DocumentMgr::get();
    // New documents come last, so only these are added. If one was closed, all are looked at again.
    if (documents->document(known_ - 1) != last_)
        known_ = 0;
    for (; known_ < documents->documents(); ++known_) {
        last_ = documents->document(known_);
        lineages_.insert({last_->lineageId(), last_->lineageUrl()});
    }
    return lineages_.contains(lineage);
}

}  // namespace

/// The file that has to be opened for a link. Empty when there is none, or when the link has a document now.
static IString fileToOpen(const std::shared_ptr<LinkInfo>& link, OpenDocuments& open) {
    const bool looksMissing =
        bool(MissingXRefUtil::MissingXRefMockHelper::find(ToHString(link->lineageId())));
    IString path;
    if (!looksMissing && EarlierVersions::isPinned(*link)) {
        Status gap;  // not needed, since a link without a document gets the status `missing`
        link->resolveToDocument(EarlierVersions::openPinned(*link, gap));
    } else if (looksMissing || !(open.leadTo(*link) || LinkResolverMgr::get()->fullPath(link, path))) {
        // A new drawing has taken its views straight from the project, so this computer may have no file of
        // the design.
        const bool needsNoFile = link->keepsGeometry() && link->status() == LinkInfo::resolved;
        if (looksMissing || !needsNoFile)
            link->status(LinkInfo::missing);
    }
    return link->toDocument() ? IString() : path;
}

using LinkedFiles = std::vector<std::pair<std::shared_ptr<LinkInfo>, IString>>;

/// Reads the files together, then opens them as documents one after the other. Returns false if the user has
/// cancelled that.
static bool openForReference(const LinkedFiles& files, const Document& holder, OpenDocuments& open,
                             const LongWork::Series& series, Status& status) {
    // Without files, the thread for reading them isn't started. Most components refer to no files.
    if (files.empty())
        return !series.isCancelled();
    auto* const documents = DocumentMgr::get();
    std::vector<IString> closed;
    for (const auto& [link, path] : files) {
        if (!documents->document(path))
            closed.push_back(path);
    }
    const DesignFile::ReadAhead together(closed, !holder.isNoGraphics());
    for (const auto& [link, path] : files) {
        // An earlier file may have opened this one as its own component.
        if (series.isCancelled() || open.leadTo(*link))
            continue;
        const bool wasOpen = documents->document(path) != nullptr;
        Status own;
        Document* const target = documents->open(path, true, holder.isNoGraphics(), own);
        // The user may have opened it in a tab while its components were fetched.
        if (target && !wasOpen && target->isNoUI())
            target->openedForReference(true);
        link->resolveToDocument(target);
        // The user may have refused to show a file of this component.
        if (LongWork::wasCancelled(own))
            return false;
        if (!target)
            status.addWarning(own.toString());
    }
    return !series.isCancelled();
}

void LinkMgr::resolve(Status& status) {
    const LongWork::Series series(StringTable::getLocalizedString("Platform", "OpeningDesign", "Opening ") +
                                  document_->displayName());
    // Files are opened in groups of this size. Between the groups, the window is painted.
    constexpr std::size_t atOnce = 64;
    OpenDocuments open;
    LinkedFiles files;
    bool isWanted = true;
    for (const auto& [name, link] : LinkInfos(links_)) {
        const IString path =
            isWanted && !series.isCancelled() && isToBeOpened(*link) ? fileToOpen(link, open) : IString();
        if (path.empty())
            continue;
        // If the user refuses to show the file, the design isn't opened. A script that opens it goes on.
        isWanted = mayShow(path);
        files.emplace_back(link, path);
        if (isWanted && files.size() == atOnce)
            isWanted = openForReference(std::exchange(files, {}), *document_, open, series, status);
    }
    if (!isWanted || !openForReference(files, *document_, open, series, status))
        status += LongWork::cancelled();
}

std::vector<std::shared_ptr<LinkInfo>> LinkMgr::readLinksFromDisk(const IString& path) {
    return DesignFile::readLinks(path);
}

LinkResolverBase::~LinkResolverBase() {
    LinkResolverMgr::get()->remove(this);
}

bool LocalPathLinkResolver::onGetFullPath(const std::shared_ptr<LinkInfo>& link, IString& path) {
    const fs::path file = LinkUtility::fileOf(*link);
    if (!file.empty())
        path = ToIString(file);
    return !file.empty();
}

LinkResolverMgr* LinkResolverMgr::get() {
    static auto* instance = new LinkResolverMgr;
    return instance;
}

void LinkResolverMgr::setHighestPriorityLinkResolver(LinkResolverBase* resolver) {
    remove(resolver);
    resolvers_.push_back(resolver);
}

void LinkResolverMgr::remove(LinkResolverBase* resolver) {
    std::erase(resolvers_, resolver);
}

bool LinkResolverMgr::fullPath(const std::shared_ptr<LinkInfo>& link, IString& path) const {
    const auto resolvers = resolvers_;
    if (std::any_of(resolvers.rbegin(), resolvers.rend(),
                    [&](LinkResolverBase* resolver) { return resolver->onGetFullPath(link, path); }))
        return true;
    static auto* last = new LocalPathLinkResolver;
    return last->onGetFullPath(link, path);
}

namespace LinkUtility {

// urn:varn.local:file:vf.<id>?version=<n> and urn:varn.local:lineage:<id>
static constexpr std::wstring_view versionStart = L"urn:varn.local:file:vf.";
static constexpr std::wstring_view versionNumber = L"?version=";
static constexpr std::wstring_view lineageStart = L"urn:varn.local:lineage:";

struct Version {
    std::wstring_view id;
    int number;
};

static std::optional<Version> parse(std::wstring_view text) {
    const auto mark = text.find(versionNumber);
    if (!text.starts_with(versionStart) || mark == text.npos || mark == versionStart.size())
        return {};
    const auto digits = text.substr(mark + versionNumber.size());
    const bool sound =
        !digits.empty() && digits.size() < 10 &&
        std::all_of(digits.begin(), digits.end(), [](wchar_t c) { return c >= L'0' && c <= L'9'; });
    if (!sound)
        return {};
    return Version{text.substr(versionStart.size(), mark - versionStart.size()), std::stoi(IString(digits))};
}

bool isVersionURI(std::wstring_view text) {
    return parse(text).has_value();
}

bool isLineageURI(std::wstring_view text) {
    return text.starts_with(lineageStart) && text.size() > lineageStart.size();
}

IString versionURItoLineageURI(std::wstring_view version) {
    const auto parsed = parse(version);
    return parsed ? IString(lineageStart) + IString(parsed->id) : IString();
}

IString lineageURItoVersionURI(std::wstring_view lineage, int version) {
    if (!isLineageURI(lineage))
        return {};
    return IString(versionStart) + IString(lineage.substr(lineageStart.size())) + IString(versionNumber) +
           std::to_wstring(version);
}

int versionNumFromVersionURI(std::wstring_view version) {
    const auto parsed = parse(version);
    return parsed ? parsed->number : 0;
}

HString versionURItoLineageURI(std::string_view version) {
    return ToHString(versionURItoLineageURI(ToIString(version)));
}

HString lineageURItoVersionURI(std::string_view lineage, int version) {
    return ToHString(lineageURItoVersionURI(ToIString(lineage), version));
}

int versionNumFromVersionURI(std::string_view version) {
    return versionNumFromVersionURI(ToIString(version));
}

// A file in …/XRefs/<folder of the top-level design>/ is only a copy of a referenced design and must not be
// taken for the design itself. The program creates no such copies, but the user can open one that he has put
// there.
IString getContextFolderFilePath(const IString& path) {
    const fs::path folder = toPath(path).parent_path();
    return folder.parent_path().filename() == toPath(xRefFolderName) ? ToIString(folder) : IString();
}

bool isReferencedFilePath(const IString& path) {
    return !getContextFolderFilePath(path).empty();
}

bool isSourceDocDirectlyOOD(const std::shared_ptr<LinkInfo>& link) {
    if (link && link->keepsGeometry()) {
        const int used = versionNumFromVersionURI(std::wstring_view(link->versionUrn()));
        return used && DesignStates::get()->of(ToHString(link->lineageId())).latestVersion > used;
    }
    const Document* target = link ? link->toDocument() : nullptr;
    return target && !target->isCloudTipVersion();
}

}  // namespace LinkUtility
}  // namespace Ks
