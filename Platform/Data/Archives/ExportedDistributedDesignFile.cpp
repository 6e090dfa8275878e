#include "Platform/Data/Archives/ExportedDistributedDesignFile.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Archives/ArchiveImport.h"
#include "Platform/Data/Cloud/BlockedReferences.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/FileKinds.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Triangles.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/LocalService.h"

#include <QtCore/QRegularExpression>

#include <list>

namespace fs = std::filesystem;

namespace Ks {

namespace {

using CloudService::CloudFileStore;

IString text(const char* key, const char* otherwise) {
    return StringTable::getLocalizedString("KsData", key, otherwise);
}

LocalService& service() {
    return *LocalService::get();
}

/// Whether the file is stored in the service. This is always true for earlier versions.
bool hasArrived(const CloudService::CloudFile& cached) {
    return EarlierVersions::isBesideWorkingCopy(cached.localPath) ||
           CloudService::lastSaveOf(cached.lineageUrn).isInProject();
}

/// Knows which components of an open design an export contains.
class ExportedComponents {
public:
    ExportedComponents() = default;
    explicit ExportedComponents(Document& design) : keepsAll_(mustKeepAll(design)) {
        // Looks at components before the designs that contain them.
        for (const Document* const each : Utility::getTopologicallySortedChildren(&design)) {
            const auto showsChange = [this](const auto& link) {
                return !link.second->keepsGeometry() && isChanged(link.second->toDocument());
            };
            if (each->isDirty() || (!each->isConfigMember() &&
                                    std::ranges::any_of(each->linkMgr()->allLinkInfos(), showsChange)))
                changed_.insert(each);
        }
    }

    /// Whether the component has unsaved changes, also in its own components. It is added to an archive
    /// besides its stored version, which configured designs can refer to.
    bool isChanged(const Document* component) const { return changed_.contains(component); }
    /// Whether the component is left out, since the user may no longer open it and hasn't changed it.
    bool isClosed(const Document& component) const {
        return !keepsAll_ && !isChanged(&component) && isClosedToUser(component);
    }

    static bool isClosedToUser(const Document& design) {
        const auto cached = CloudFileStore::get()->fileByPath(toPath(design.path()));
        return cached && CloudBrowser::whyClosed(*cached, true).isMissing();
    }

private:
    static bool mustKeepAll(const Document& design) {
        const auto cached = CloudFileStore::get()->fileByPath(toPath(design.path()));
        if (!cached || isClosedToUser(design))
            return cached != nullptr;
        const bool isStored = cached->isReady() && !design.isDirty() && hasArrived(*cached);
        const DesignState state = DesignStates::get()->ask(cached->lineageUrn);
        return !isStored && (state.isMissing() || state.isReadOnly());
    }

    std::set<const Document*> changed_;
    /// Whether the export also contains components that the user may no longer open. This is so if he has
    /// lost the exported design itself while it was open, or if its project doesn't take his changes: then
    /// only an archive can keep them.
    bool keepsAll_ = false;
};

/// Collects a design and everything that it refers to, in the versions that it shows.
class Collector {
public:
    explicit Collector(const ExportedDistributedDesignFile::Options& options) : options_(options) {}

    Status collect(Document& design) {
        components_ = ExportedComponents(design);
        map_.rootId = addOpen(design, true);
        if (status_.isOk() && options_.activeConfiguration && design.isConfiguredDesign())
            reduceToActiveRow(map_.root());
        return status_;
    }

    Status collectStored(const HString& urn) {
        isService_ = true;
        map_.rootId = addStored(urn, EarlierVersions::compositionOf(urn));
        if (!map_.rootId)
            status_.addError(text("ArchiveDesignMissing", "The design can't be had now."));
        return status_;
    }

    Status write(const fs::path& file) {
        HString description = map_.description().stringify(true);
        if (map_.nodes.size() > V3z::mostDesigns || description.size() > V3z::largestDescription)
            return StatusCode::makeError(
                text(
                    "ArchiveBeyondLimits",
                    "The archive was not written, because it would hold more designs and references than can "
                    "be read again. Export components of the design by themselves."),
                "LIMIT");
        const auto package = ZipPackage::create(file);
        ZipFolder& root = *package->getRoot();
        root.addPart(V3z::designDescription, std::move(description));
        bool hasConfiguredDesign = false;
        for (auto& [id, node] : map_.nodes) {
            fixComponents(node);
            makeReadyForOthers(node);
            if (status_.isError())
                return status_;
            root.addFile(node.downloadAs, node.localPath, false);  // it is compressed already
            hasConfiguredDesign |= node.subTypes == CloudFileUtility::ConfiguredDesignSubType;
        }
        if (hasConfiguredDesign) {
            const auto inner = ZipPackage::create(files_.emplace_back("zip").path());
            inner->getRoot()->addPart(V3z::pimManifest, map_.pimManifest().stringify(true));
            inner->save(status_);
            root.addFile(V3z::pimZip, inner->path());
        }
        if (status_.isOk())
            package->save(status_);
        return status_;
    }

private:
    /// Returns a design, followed by its components at all levels that have no chosen version.
    std::vector<const V3zNode*> followedFrom(int id) const {
        std::vector<const V3zNode*> designs{&map_.nodes.at(id)};
        std::set<int> seen{id};
        for (std::size_t next = 0; next < designs.size(); ++next) {
            for (const auto& [target, relationship] : designs[next]->relationships) {
                if (target && relationship.type == "XREF" && !relationship.isChosen &&
                    seen.insert(target).second)
                    designs.push_back(&map_.nodes.at(target));
            }
        }
        return designs;
    }

    /// Whether the archive also has a later version of the design. Each version of a configured design has
    /// all its configurations.
    bool hasLater(const V3zNode& node) const {
        const V3zNode& stored = node.configuredDesign ? map_.nodes.at(node.configuredDesign) : node;
        return newest_.at(stored.lineage) > stored.version;
    }

    /// In a project, designs follow the newest versions of their components. If the archive has later ones
    /// than a design shows, the links are fixed that must not follow these: the ones of the exported design,
    /// those of earlier versions, and those for which the user has chosen a version.
    void fixComponents(V3zNode& node) {
        if (node.contentType == "v2d" || !DocumentMgr::get()->documentType(node.contentType))
            return;
        // If other designs show this version with other components, these say with which.
        const bool isFixed =
            (node.id == map_.rootId || EarlierVersions::isEarlier(node.about)) && places_.at(node.about) == 1;
        std::map<HString, std::vector<HString>> shown;
        for (const auto& [target, relationship] : node.relationships) {
            if (!target || relationship.type != "XREF" || !(relationship.isChosen || isFixed))
                continue;
            const auto designs = followedFrom(target);
            if (std::ranges::any_of(designs, [this](const V3zNode* each) { return hasLater(*each); }))
                std::ranges::transform(designs, std::back_inserter(shown[relationship.role]),
                                       [](const V3zNode* each) { return each->about; });
        }
        Status damaged;  // `makeReadyForOthers` reports this
        const StrongRef<Document> design =
            shown.empty() ? nullptr : DesignFile::read(ToIString(node.localPath), damaged);
        if (!design)
            return;
        for (const auto& [name, versions] : shown) {
            if (const auto link = design->linkMgr()->linkInfo(ToIString(name)))
                EarlierVersions::pin(*link, versions.front(), versions);
        }
        const TemporaryFile& fixed = files_.emplace_back(node.contentType);
        if (DesignFile::write(*design, ToIString(fixed.path()), status_))
            node.localPath = fixed.path();
    }

    /// If the file names folders of this computer or has no picture, the archive gets a corrected copy.
    /// Samples and translated files have no picture until they are saved again, so the service's thumbnail is
    /// added. Files of workspaces that aren't installed stay unchanged, since nothing here can read them.
    void makeReadyForOthers(V3zNode& node) {
        if (!DocumentMgr::get()->documentType(node.contentType))
            return;
        const TemporaryFile& copy = files_.emplace_back(node.contentType);
        Status own;
        if (DesignFile::copyForOthers(ToIString(node.localPath), service().thumbnail(node.about),
                                      ToIString(copy.path()), own))
            node.localPath = copy.path();
        if (own.matchingError("DAMAGED"))
            own =
                StatusCode::makeError(text("ArchiveDesignDamaged",
                                           "The archive was not written, because the file of this design is "
                                           "damaged: ") +
                                          ToIString(node.friendlyName),
                                      "DAMAGED");
        status_ += own;
    }

    /// Returns the key of a version in `ids_`. One that is shown with earlier components has a place for each
    /// set of them, since an archive that is opened without a project needs a file for each.
    static HString placeOf(const HString& versionUrn, const Store::Composition& composition) {
        if (composition.isNewest())
            return versionUrn;
        auto components = EarlierVersions::followedFrom(versionUrn, composition);
        components.erase(components.begin());
        if (std::ranges::none_of(components,
                                 [](const HString& each) { return EarlierVersions::isEarlier(each); }))
            return versionUrn;
        std::ranges::sort(components);
        HString place = versionUrn;
        for (const HString& component : components)
            place += " " + component;
        return place;
    }

    /// Returns 0 if the design has yet to be added.
    int idOf(const HString& place) const {
        const auto found = ids_.find(place);
        return found == ids_.end() ? 0 : found->second;
    }

    V3zNode& add(const HString& place, const HString& lineage, int version, const HString& name,
                 const HString& extension) {
        const int id = int(map_.nodes.size()) + 1;
        static const QRegularExpression harmful(R"([\x00-\x1f/\\:*?"<>|]|^\.)");
        const HString stem = toQString(name).left(60).replace(harmful, "_").toStdString();
        HString fileName = stem + "." + extension;
        for (int number = 2; !fileNames_.insert(toQString(fileName).toLower()).second; ++number)
            fileName = stem + " (" + std::to_string(number) + ")." + extension;
        const HString about = Store::versionId(lineage, version);
        ids_[place] = id;
        ++places_[about];
        newest_[lineage] = std::max(newest_[lineage], version);
        return map_.nodes[id] = {.id = id,
                                 .downloadAs = fileName,
                                 .displayName = name + "." + extension,
                                 .friendlyName = name,
                                 .contentType = extension,
                                 .lineage = lineage,
                                 .about = about,
                                 .version = version};
    }

    /// A copied file has the lineage of its original, which can be another file or a design in a project. But
    /// it is another design, so it gets a new one.
    HString lineageOf(const Document& document) {
        const HString own = ToHString(document.lineageId());
        if (!Utility::isPlainFile(document))
            return own;
        HString& lineage = lineages_[&document];
        if (lineage.empty())
            lineage = !service().item(own) && fileLineages_.insert(own).second ? own : Store::newLineageId();
        return lineage;
    }

    /// Returns 0 for a component that the user may no longer open, unless it has unsaved changes of his.
    int addOpen(Document& document, bool isRoot = false) {
        const HString lineage = lineageOf(document);
        const auto cached = CloudFileStore::get()->fileByPath(toPath(document.path()));
        const bool isChanged = document.isDirty() || components_.isChanged(&document);
        const bool isStored = cached && cached->isReady() && !isChanged && hasArrived(*cached);
        // False if the cache already has a colleague's version that the open design doesn't show yet.
        const bool isAsCached =
            !cached || document.url().empty() || document.url() == ToIString(cached->versionUrn);
        const auto item = service().item(lineage);
        // `addUnpacked` may add the design as it was in the opened archive, as version 1.
        const int first = isChanged && ArchiveImport::isUnpacked(toPath(document.path())) ? 2 : 1;
        // A design that is not stored yet gets the number of its next version.
        const int version = isStored && isAsCached ? cached->versionNumber
                            : isStored             ? Store::numberOfVersion(ToHString(document.url()))
                            : item                 ? item->tipVersion + 1
                                                   : first;
        const auto shown = EarlierVersions::compositionIn(document);
        const HString place = placeOf(Store::versionId(lineage, version), shown);
        if (const int id = idOf(place))
            return id;
        if (!isRoot && components_.isClosed(document))
            return 0;
        const IString& name = cached ? cached->name : document.documentName();
        V3zNode& node = add(place, lineage, version, ToHString(name.empty() ? document.displayName() : name),
                            ToHString(document.documentType()->extension().substr(1)));
        if (document.isConfiguredDesign())
            node.subTypes = CloudFileUtility::ConfiguredDesignSubType;
        node.localPath = toPath(document.path());
        describeStored(node, isRoot, shown);
        const auto composition = EarlierVersions::compositionOf(ToHString(document.url()));
        for (const auto& [linkName, link] : LinkInfos(document.linkMgr()->allLinkInfos()))
            follow(node, *link, composition);
        // Another program may have replaced or deleted the file since it was opened.
        const bool isAsOpened = DesignFile::contentOf(document.path()) == document.base();
        if (isRoot || !document.isOnDisk() || document.isDirty() || !isAsCached || !isAsOpened) {
            node.localPath = files_.emplace_back(node.contentType).path();
            document.saveCopyAs(ToIString(node.localPath), status_);
        }
        return node.id;
    }

    /// Adds a stored design with these components; returns 0 when that isn't possible.
    int addStored(const HString& urn, const Store::Composition& composition = {}) {
        const bool exact = Store::isVersionId(urn);
        const auto item = service().item(exact ? Store::lineageOfVersion(urn) : urn);
        if (!item || !CloudFileUtility::isNativeFile(item->mimeType) || MissingXRefUtil::whyMissing(urn))
            return 0;
        const HString version = exact ? urn : item->tipVersionId();
        const HString place = placeOf(version, composition);
        if (const int id = idOf(place))
            return id;
        const fs::path content = contentOf(version);
        if (content.empty())
            return 0;
        V3zNode& node = add(place, item->id, Store::numberOfVersion(version), item->name, item->extension);
        node.localPath = content;
        if (item->subType == CloudFileUtility::ConfiguredDesignSubType)
            node.subTypes = item->subType;
        describeStored(node, isService_ && node.id == 1, composition);
        for (const auto& link : LinkMgr::readLinksFromDisk(ToIString(content)))
            follow(node, *link, composition);
        return node.id;
    }

    /// Adds a design from an archive that the user has opened, such as the source of a derived design, which
    /// isn't open itself.
    int addUnpacked(const LinkInfo& link) {
        const HString lineage = ToHString(link.lineageId()), place = Store::versionId(lineage, 1);
        const fs::path file = toPath(link.toPath());
        std::error_code ignored;
        if (const int id = idOf(place); id || !file.has_extension() || !fs::is_regular_file(file, ignored))
            return id;
        V3zNode& node =
            add(place, lineage, 1, ToHString(link.attributeValue(LinkUtility::DocDisplayNameAttribute)),
                file.extension().string().substr(1));
        node.localPath = file;
        for (const auto& component : LinkMgr::readLinksFromDisk(ToIString(file)))
            follow(node, *component, {});
        return node.id;
    }

    /// The file of a version. Offline, only cached files are available.
    fs::path contentOf(const HString& versionUrn) const {
        const CloudFileStore& store = *CloudFileStore::get();
        if (isService_ || !store.isOffline())
            return service().content(versionUrn);
        const auto cached = store.fileById(versionUrn);
        return cached && hasArrived(*cached) ? cached->localPath : fs::path();
    }

    /// `composition` has the components that the design shows.
    void describeStored(V3zNode& node, bool isRoot, const Store::Composition& composition) {
        const auto version = service().version(node.about);
        if (!version)
            return;
        const JSONNode properties(version->properties);
        for (const char* key : V3z::contextKeys) {
            if (properties.exists(key))
                node.metadata[key] = properties[key].asHString();
        }
        if (isRoot || !options_.configuredComponents)
            return;
        // The archive gets the table with which this version of the configuration was stored. Its row may
        // have changed or left the table since.
        if (const HString design = Store::configuredVersionOf(node.about); !design.empty()) {
            node.row = properties["row"].asHString();
            node.configuredDesign = addStored(design, composition);
        } else if (const auto item = service().item(version->itemId);
                   item && Store::isConfigurationFolder(item->folderId)) {
            // The design was converted since, and had another name before.
            node.friendlyName = version->name;
            node.displayName = version->name + "." + node.contentType;
        }
    }

    void follow(V3zNode& host, const LinkInfo& link, const Store::Composition& composition) {
        const bool derived = link.linkType() == LinkInfo::derived;
        if (!derived && link.linkType() != LinkInfo::reference)
            return;
        Document* const open = link.toDocument();
        int id = 0;
        if (!open || link.keepsGeometry()) {
            // Looks at the host, since a link that was read from a file doesn't tell what it belongs to.
            const bool isDrawing = host.contentType == "v2d" && !link.versionUrn().empty();
            const HString drawn = isDrawing ? ToHString(link.versionUrn()) : HString();
            const auto shown = EarlierVersions::shownThrough(link, composition);
            id = isDrawing ? addStored(drawn, EarlierVersions::compositionOf(drawn))
                           : addStored(shown.urn, shown.below);
        }
        if (!id && open && (!link.keepsGeometry() || !open->isCloud()))
            id = addOpen(*open);
        if (!id && !open && !isService_ && ArchiveImport::isUnpacked(toPath(link.toPath())))
            id = addUnpacked(link);
        // Derived geometry may lack its source, since the design contains a copy of the geometry. What an
        // opened archive lacks is missing in the new one too, which says so when it is opened.
        if (!id && !derived && !ArchiveImport::isUnpacked(host.localPath))
            status_.addError(text("ArchiveReferenceMissing",
                                  "The archive was not written, because this design can't be had now: ") +
                             link.attributeValue(LinkUtility::DocDisplayNameAttribute) + L". " +
                             DesignStates::get()->of(link).reason());
        const char* const workflow = !derived ? "" : id ? V3z::PushPullDerive : V3z::Manyform;
        host.relationships.insert({id,
                                   {.role = ToHString(link.name()),
                                    .type = derived ? "DERIVED" : "XREF",
                                    .workflow = workflow,
                                    .isChosen = EarlierVersions::isPinned(link)}});
    }

    void reduceToActiveRow(V3zNode& node) {
        const StrongRef<Document> copy = DesignFile::load(ToIString(node.localPath), false, status_);
        const StrongRef<ConfigurationTable> table = ConfigurationTable::of(copy.get());
        if (!table || !table->activeRow())
            return;
        node.friendlyName = ToHString(table->activeRow()->name());
        node.displayName = node.friendlyName + "." + node.contentType;
        node.subTypes.clear();
        table->reduceTo(table->activeRow());
        DesignFile::write(*copy, ToIString(node.localPath), status_);
    }

    const ExportedDistributedDesignFile::Options options_;
    V3zNodeMap map_;
    std::map<HString, int> ids_;
    /// How many places each version has.
    std::map<HString, int> places_;
    /// The latest version of each lineage in the archive.
    std::map<HString, int> newest_;
    ExportedComponents components_;
    /// Of files that are in no project.
    std::map<const Document*, HString> lineages_;
    std::set<HString> fileLineages_;
    std::set<QString> fileNames_;
    std::list<TemporaryFile> files_;
    Status status_;
    bool isService_ = false;
};

}  // namespace

IString ExportedDistributedDesignFile::description() {
    return text("ArchiveFiles", "Varnholt Veltra Archive Files");
}

bool ExportedDistributedDesignFile::isValid() const {
    return Strings::equalIgnoringCase(ToIString(file_.extension()), extension());
}

Status ExportedDistributedDesignFile::write(Document& design, const Options& options) const {
    const IString title = text("ExportingArchive", "Exporting ") + design.displayName();
    const LongWork::Series series(title);
    Collector collector(options);
    Status status = collector.collect(design);
    if (status.isOk())
        LongWork::run(title, [&](Progress&) { status = collector.write(file_); });
    return status;
}

Status ExportedDistributedDesignFile::writeStored(const HString& urn) const {
    Collector collector({});
    const Status status = collector.collectStored(urn);
    return status.isOk() ? collector.write(file_) : status;
}

Status ExportedDistributedDesignFile::checkAccess(Document& design) {
    const ExportedComponents exported(design);
    std::vector<Document*> closed = Utility::getTopologicallySortedChildren(&design, false);
    std::erase_if(closed, [&](const Document* component) { return !exported.isClosed(*component); });
    if (closed.empty())
        return {};
    // A component that the user may open can also be in one that he has hidden.
    std::set<const Document*> shown;
    for (const PlacedBody& body : visibleBodies(design.activeAsset())) {
        for (const Comp::Component* const component : body.components)
            shown.insert(component->asset()->document());
    }
    IString reasons;
    for (const Document* const each : closed) {
        if (shown.contains(each))
            reasons += L" " + DesignStates::get()->shownName(*each) + L": " +
                       DesignStates::get()->of(*each).reason();
    }
    if (reasons.empty())
        return {};
    return StatusCode::makeError(
        text("ExportClosedComponents",
             "Nothing was exported, because you may no longer open all components.") +
        reasons);
}

bool ExportedDistributedDesignFile::isBetterThanCopy(Document& design) {
    const auto isClosed = [](const Document* each) { return ExportedComponents::isClosedToUser(*each); };
    // An archive isn't possible if other components are missing.
    return isClosed(&design) &&
           std::ranges::any_of(Utility::getTopologicallySortedChildren(&design, false), isClosed) &&
           Collector({}).collect(design).isOk();
}

IString ExportedDistributedDesignFile::getRootAssemblyPath(Status& status) const {
    auto archive = std::make_unique<ArchiveImport>();
    Status own;
    LongWork::run(text("OpeningArchive", "Opening ") + ToIString(file_.filename()), [&](Progress&) {
        own = archive->unpack(file_);
        if (own.isOk())
            own += archive->prepareAsFiles();
    });
    status += own;
    status.reported(own.reported());
    if (own.isError())
        return {};
    // Never destroyed, since the user works with the unpacked files. A later start of the program deletes
    // them (`ArchiveImport::removeTemporaryFiles`).
    static auto* const unpacked = new std::vector<std::unique_ptr<ArchiveImport>>;
    return ToIString(unpacked->emplace_back(std::move(archive))->root().localPath);
}

}  // namespace Ks
