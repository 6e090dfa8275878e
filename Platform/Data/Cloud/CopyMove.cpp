#include "Platform/Data/Cloud/CopyMove.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/AddInFileEvents.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/CopySummary.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/FileKinds.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/LostVersions.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Cloud/QueuedFiles.h"
#include "Platform/Data/Cloud/RelationshipGraph.h"
#include "Platform/Data/Cloud/Rows.h"
#include "Platform/Data/Cloud/StoredDesign.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/LinkedGeometry.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Documents/ProductData.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/LocalServiceData.h"

#include <boost/uuid/random_generator.hpp>

#include <ranges>

namespace Ks {

CopyJobsOutageDetector* CopyJobsOutageDetector::get() {
    static auto* const instance = new CopyJobsOutageDetector;
    return instance;
}

void CopyJobsOutageDetector::record(bool answered) {
    failures_ = answered ? 0 : failures_ + 1;
}

namespace CloudBrowser {

namespace {

using namespace Store;
using CloudService::CloudFileStore;

LocalService& service() {
    return *LocalService::get();
}

IString text(const char* key, const char* otherwise) {
    return StringTable::getLocalizedString("KsData", key, otherwise);
}

Status gone() {
    return StatusCode::makeError(
        text("CopySourceGone", "A file or folder no longer exists, or you can't access it."), "NOT_FOUND");
}

/// Returns the path at which a file will arrive, such as "Gears > Frame > Bolt.stl".
HString destinationOf(const CloudService::QueueItem& upload) {
    QStringList path = toQString(upload.arguments["subfolders"].asHString()).split('/', Qt::SkipEmptyParts) +
                       QStringList(toQString(upload.fileName()));
    path.removeAll(".");
    for (auto folder = service().folder(upload.parentFolderUrn); folder;
         folder = service().folder(folder->parentId))
        path.prepend(toQString(folder->name));
    return path.join(" > ").toStdString();
}

/// Returns the properties by which the next upload of an assembly from another program recognises its parts.
HString uploadProperties(const Version& version) {
    const JSONNode all(version.properties), kept("{}");
    for (const char* name : {"source", "sourceHash"}) {
        if (all.exists(name))
            kept[name] = all[name];
    }
    return kept.stringify();
}

/// Copies in three steps: it lists the items to copy, writes the new files to temporary places, and stores
/// them in one transaction. If it fails or is cancelled before the end, no copy remains.
class Copier {
public:
    /// Index of the destination in the list of the copy's folders.
    static constexpr std::size_t destination = 0;

    /// `unsaved` has the designs with changes that only this computer has.
    Copier(const HString& folderId, bool keepsPartNumbers, std::set<HString> unsaved = {})
        : folders_{{folderId, {}, destination}},
          keepsPartNumbers_(keepsPartNumbers),
          unsaved_(std::move(unsaved)) {}

    /// Each item is copied only once, even if it is added several times. With an empty `name` the copy has
    /// the item's name. `shown` says why another copied design shows this one. If it is shown in several
    /// versions, these become versions of the same copy.
    void addItem(const HString& versionUrn, std::size_t folder, const HString& name = {},
                 const HString& requestId = {},
                 const std::optional<EarlierVersions::ShownDesign>& shown = {}) {
        // Asked before the item is read. If the last save arrived in between, the copy would lack it without
        // a warning.
        const bool isInProject = !CloudFileStore::get()->isBeingConverted(lineageOfVersion(versionUrn)) &&
                                 CloudService::lastSaveOf(versionUrn).isInProject();
        const auto item = service().item(lineageOfVersion(versionUrn));
        const auto version = service().version(versionUrn);
        if (!item || !version || MissingXRefUtil::isInTrash(*item) ||
            service().role(item->folderId) == Role::none) {
            status_ = gone();
            return;
        }
        const HString lineage = lineageOfCopy(item->id);
        const auto sibling = successors_.contains(item->id) ? findCopy(lineage) : copies_.end();
        if (successors_.contains(item->id) && (!shown || copiesByUrn_.contains(versionUrn)))
            return;
        addSuccessor(versionUrn, lineage);
        if ((!isInProject || unsaved_.contains(item->id) || changesElsewhere_.isLackedBy(versionUrn)) &&
            version->number == item->tipVersion)
            withoutLastSave_.insert(item->name);
        NewVersion copy;
        copy.itemId = lineage;
        // A configuration has another name than the design had before it was converted.
        copy.name = sibling != copies_.end()                ? sibling->version.name
                    : !name.empty()                         ? name
                    : isConfigurationFolder(item->folderId) ? version->name
                                                            : item->name;
        copy.extension = item->extension;
        copy.mimeType = item->mimeType;
        copy.description = version->description;
        copy.properties = uploadProperties(*version);
        copy.file = service().content(versionUrn);
        copy.shareFile = true;
        copy.thumbnail = service().thumbnail(versionUrn);
        copy.references = service().references(versionUrn);
        copy.requestId = requestId;
        std::map<HString, HString> members;
        for (const auto& [row, member] : configurationsIn(versionUrn)) {
            members[row] = lineageOfCopy(member.itemId);
            addSuccessor(member.id, members[row]);
        }
        copies_.push_back({*item, versionUrn, sibling != copies_.end() ? sibling->folder : folder,
                           std::move(copy), shown ? shown->below : EarlierVersions::compositionOf(versionUrn),
                           std::move(members)});
    }

    void addFolder(const HString& id, std::size_t parent) {
        const auto folder = service().folder(id);
        if (!folder || service().role(id) == Role::none) {
            status_ = gone();
            return;
        }
        const std::size_t own = folders_.size();
        folders_.push_back({{}, folder->name, parent});
        // Asked before the items are read, since a file may arrive in between.
        const auto uploads = uploadsOfNewFiles(id, true);
        for (const Item& item : service().items(id))
            addItem(item.tipVersionId(), own);
        for (const CloudService::QueueItem& arriving : uploads) {
            if (!successors_.contains(arriving.lineageUrn))
                notArrived_.insert(destinationOf(arriving));
        }
        for (const Store::Folder& inner : service().folders(id)) {
            if (service().role(inner.id) == Role::none)
                closedFolders_.insert(inner.name);
            else
                addFolder(inner.id, own);
        }
    }

    /// Adds the components and drawings of the designs that were added before. For a drawing, its design
    /// counts as a component.
    void addRelated(bool components, bool drawings) {
        for (const Copy& design : std::vector(copies_)) {
            if (!CloudFileUtility::isNativeFile(design.item.mimeType) ||
                design.item.subType == CloudFileUtility::ConfiguredDesignSubType)
                continue;
            CopySummary summary(design.versionUrn);
            if (components)
                summary.generateDesignCopySummaryData();
            if (drawings)
                summary.generateDrawingCopySummaryData();
            if (!summary.hasValidChildComponents())
                status_ = gone();
            if (!Utility::selworthCopyDrawingsEnabled())
                summary.outOfDateDrawingUrns.clear();
            for (std::size_t i = 0; i < summary.validXrefUrns.size(); ++i)
                addItem(summary.validXrefUrns[i], design.folder, {}, {}, summary.shownXrefs[i]);
            for (const auto* list : {&summary.validDrawingUrns, &summary.outOfDateDrawingUrns}) {
                for (const HString& version : *list)
                    addItem(version, design.folder);
            }
        }
    }

    /// Adds the other versions in which the copied designs show each other, for example where the user has
    /// chosen one, and the configurations that have left the tables of copied designs. Without them, copies
    /// would still refer to originals.
    void addShownVersions() {
        std::vector<EarlierVersions::ShownDesign> designs;
        for (const Copy& copy : copies_)
            designs.push_back({.urn = copy.versionUrn, .below = copy.composition});
        EarlierVersions::visitShown(designs, [&](const Reference& reference, const auto& shown) {
            const bool isComponent = reference.kind == "XREF";
            const auto item = service().item(reference.toItemId);
            if (!item || (!copiedDesignOf(*item) && !(isComponent && successors_.contains(item->id))))
                return HString();
            // Drawings and derived designs can use the newest version instead, see `successor`.
            const auto needed = isComponent || copiesByUrn_.contains(shown.urn)
                                    ? shown
                                    : EarlierVersions::ShownDesign{.urn = item->id};
            const HString version = CopySummary::copiedVersion(needed.urn);
            if (!service().version(version))
                return HString();
            if (!copiesByUrn_.contains(version))
                addItem(version, destination, {}, {}, needed);
            return isComponent ? version : HString();
        });
    }

    /// Makes the copies refer to this existing version instead of the item.
    void redirect(const HString& itemId, const HString& versionUrn) {
        successors_[itemId] = {{versionUrn, versionUrn}};
        copiesByUrn_[itemId] = lineageOfVersion(versionUrn);
    }

    Status run() {
        std::list<DesignVersion> versions;
        placeFormerVersions();
        chooseNames();
        for (const auto& [item, versions] : successors_)
            newest_[lineageOfVersion(versions.back().versionUrn)] =
                numberOfVersion(versions.back().versionUrn);
        // The versions of a design are stored in their order, and the last ones of all designs together.
        std::ranges::stable_sort(copies_, std::greater(),
                                 [this](const Copy& copy) { return laterVersions(copy); });
        for (Copy& copy : copies_) {
            if (Progress::current().isCancelled())
                return LongWork::cancelled();
            // Reading and writing a design report their own progress, which is a small part of the whole.
            const double share = 0.5 / double(copies_.size()), done = double(versions.size()) * share;
            const Progress::Step step(done, done + share);
            Progress::current().report(0);
            std::list<TemporaryFile> file;
            if (status_.isOk())
                status_ = rewrite(copy, file.emplace_back(copy.version.extension).path());
            if (status_.isOk())
                status_ = versions.emplace_back(copy.version, std::move(file), copy.members).prepare();
            // If the user may not save there, the first copy is refused, and no others are written.
            if (status_.isOk() && versions.size() == 1)
                status_ = versions.front().takeFiles(folders_[destination].id);
        }
        if (status_.isOk()) {
            const Progress::Step step(0.5, 1);
            status_ = DesignVersion::takeFiles(versions, folders_[destination].id);
        }
        return status_.isOk() ? service().atomically([&] { return store(versions); }) : status_;
    }

    /// The names of copied designs with changes that had not arrived in the project, so that the copies lack
    /// them.
    const std::set<HString>& withoutLastSave() const { return withoutLastSave_; }
    /// The paths of files that were not copied, since they were still on their way to the copied folders.
    const std::set<HString>& notArrived() const { return notArrived_; }
    /// The names of components that the copies share with the originals.
    const std::set<HString>& usedOriginals() const { return usedOriginals_; }
    /// The names of folders that were left out, since the user has no access to them.
    const std::set<HString>& closedFolders() const { return closedFolders_; }
    /// The new names of files and folders whose own names were taken.
    const std::set<HString>& renamed() const { return renamed_; }
    /// The versions of components that the originals had shown, but that were deleted since.
    std::vector<HString> notShown() const { return {notShown_.begin(), notShown_.end()}; }

private:
    HString lineageOfCopy(const HString& itemId) const {
        const auto found = successors_.find(itemId);
        return found == successors_.end() ? newLineageId()
                                          : lineageOfVersion(found->second.back().versionUrn);
    }

    /// The copy's versions have the order of the original's, but not always their numbers.
    void addSuccessor(const HString& versionUrn, const HString& lineage) {
        const HString former = lineageOfVersion(versionUrn);
        std::vector<Successor>& versions = successors_[former];
        versions.push_back({{}, versionUrn, !EarlierVersions::isEarlier(versionUrn)});
        std::ranges::sort(versions, {},
                          [](const Successor& each) { return numberOfVersion(each.contentUrn); });
        copiesByUrn_[former] = lineage;
        for (int number = 0; Successor & version : versions)
            copiesByUrn_[version.contentUrn] = version.versionUrn = versionId(lineage, ++number);
    }

    struct Copy {
        Item item;
        HString versionUrn;
        std::size_t folder;
        NewVersion version;
        /// The components that the original shows.
        Composition composition;
        /// The lineages for the rows of a configured design, by their keys.
        std::map<HString, HString> members;
    };
    struct NewFolder {
        HString id, name;
        std::size_t parent;
    };
    /// `versionUrn` is the version that copies refer to instead of an item. It may be a copy that isn't
    /// stored yet, so `contentUrn` is a stored version with the same content.
    struct Successor {
        HString versionUrn, contentUrn;
        bool isNewest = true;
    };

    /// Returns the copied versions of the configured design that has this configuration. Null if it isn't
    /// copied, and for any other design.
    const std::vector<Successor>* copiedDesignOf(const Item& item) const {
        const auto design = successors_.find(designOfConfigurations(item.folderId));
        return design == successors_.end() ? nullptr : &design->second;
    }

    /// If a design was converted into a configured one, its former versions are those of a configuration. So
    /// are their copies, unless the configured design isn't copied.
    void placeFormerVersions() {
        for (Copy& copy : copies_) {
            const auto* const design = copiedDesignOf(copy.item);
            if (!design)
                continue;
            const HString lineage = lineageOfVersion(design->back().versionUrn);
            copy.folder = folders_.size();
            copy.version.name = copy.item.name;
            folders_.push_back({configurationFolderId(lineage), {}, findCopy(lineage)->folder});
        }
    }

    /// Chooses free names for the copies. The service would do the same when it stores them, but the copied
    /// assemblies contain the names of their components, so these are needed earlier.
    void chooseNames() {
        std::map<std::size_t, std::set<std::pair<HString, HString>>> taken;
        std::map<HString, HString> byLineage;
        for (const Item& item : service().items(folders_[destination].id))
            taken[destination].emplace(item.name, item.extension);
        for (Copy& copy : copies_) {
            auto& names = taken[copy.folder];
            const auto [chosen, isFirstVersion] = byLineage.try_emplace(copy.version.itemId);
            if (isFirstVersion)
                chosen->second = freeName(copy.version.name, [&](const HString& name) {
                    return names.contains({name, copy.version.extension});
                });
            if (copy.version.name != chosen->second)
                renamed_.insert(chosen->second);
            copy.version.name = chosen->second;
            names.emplace(copy.version.name, copy.version.extension);
        }
    }

    /// Returns the copy to which a link of a copied design has to lead, or null if it still leads to the
    /// original. If a drawing shows a version that isn't copied, it gets new views for the newest copied one,
    /// and derived components can be updated to that.
    const Successor* successor(const LinkInfo& link, const Composition& composition) const {
        const auto found =
            successors_.find(ToHString(link.lineageUrn().empty() ? link.lineageId() : link.lineageUrn()));
        if (found == successors_.end())
            return nullptr;
        const HString shown = EarlierVersions::shownThrough(link, composition).urn;
        for (const Successor& copy : found->second) {
            if (isVersionId(shown) ? shown == copy.contentUrn : copy.isNewest)
                return &copy;
        }
        return link.keepsGeometry() ? &found->second.back() : nullptr;
    }

    /// Makes a link follow the copied component. If that or a component below it has been copied in later
    /// versions too, the link is fixed where the user has chosen a version, and in earlier versions of
    /// designs.
    void followOrPin(const Copy& holder, LinkInfo& link, const EarlierVersions::ShownDesign& shown) const {
        const bool isFixed = EarlierVersions::isPinned(link) || EarlierVersions::isEarlier(holder.versionUrn);
        std::vector<HString> versions =
            isFixed ? EarlierVersions::followedFrom(shown.urn, shown.below) : std::vector<HString>();
        const bool hasLater = std::ranges::any_of(versions, [&](const HString& version) {
            const auto copies = successors_.find(lineageOf(version));
            return isVersionId(version) && copies != successors_.end() &&
                   numberOfVersion(copies->second.back().contentUrn) > numberOfVersion(version);
        });
        if (hasLater)
            EarlierVersions::pin(link, ToHString(link.versionUrn()),
                                 versions.size() > 1 ? std::move(versions) : std::vector<HString>());
        else if (EarlierVersions::isPinned(link))
            EarlierVersions::unpin(link, link.versionUrn());
    }

    /// A copy of an earlier version must show the components as they were then. So its links to originals are
    /// fixed to those versions.
    void pinWhatStays(const Document& document, const Composition& composition) const {
        for (const auto& [name, link] : document.linkMgr()->allLinkInfos()) {
            if (!successor(*link, composition))
                EarlierVersions::pinAsSaved(*link, EarlierVersions::shownThrough(*link, composition));
        }
    }

    /// A drawing or derived component whose source is copied in an earlier version isn't out of date because
    /// of the components that `pinWhatStays` fixes.
    void leaveOutWhatStays(LinkInfo& link, const Composition& composition) const {
        std::vector<HString> kept = link.keptVersions();
        std::erase_if(kept, [&](const HString& version) {
            const HString lineage = lineageOfVersion(version);
            return !composition.isNewest() && !successors_.contains(lineage) &&
                   EarlierVersions::isEarlier(version) && version == composition.shown(lineage);
        });
        link.keptVersions(std::move(kept));
    }

    /// Gives the copy its own identity and makes it refer to the other copies.
    Status rewrite(Copy& copy, const std::filesystem::path& file) {
        NewVersion& version = copy.version;
        Status status;
        StrongRef<Document> document;
        if (CloudFileUtility::isNativeFile(copy.item.mimeType))
            document = DesignFile::read(ToIString(version.file), status);
        if (document)
            pinWhatStays(*document, copy.composition);
        for (const HString& deleted : EarlierVersions::deletedComponents(copy.versionUrn, copy.composition))
            notShown_.insert(deleted);
        for (Reference& reference : version.references) {
            const auto link = document ? document->linkMgr()->linkTo(ToIString(reference.toItemId)) : nullptr;
            const auto copied = successors_.find(reference.toItemId);
            const Successor* const next = link                          ? successor(*link, copy.composition)
                                          : copied != successors_.end() ? &copied->second.back()
                                                                        : nullptr;
            if (next) {
                reference.toItemId = lineageOfVersion(next->versionUrn);
                reference.toVersion = numberOfVersion(next->versionUrn);
            } else if (link && reference.kind == "XREF") {
                // For the newest version this is 0, so that the copy refers to the one that is newest now.
                reference.toVersion =
                    EarlierVersions::isPinned(*link) ? numberOfVersion(ToHString(link->versionUrn())) : 0;
                if (const auto original = service().item(reference.toItemId))
                    usedOriginals_.insert(original->name);
            }
        }
        // Damaged designs and files of other types are copied unchanged. With any other error, such as a
        // design of a newer program version, nothing is copied.
        if (!document)
            return status.matchingError("DAMAGED") ? Status() : status;
        document->identifier(boost::uuids::random_generator()());
        document->lineageId(ToIString(version.itemId));
        document->setDocumentNameSilently(ToIString(version.name));
        if (!keepsPartNumbers_) {
            PartNumbers::set(*document, PartNumbers::next());
            ProductData::Numbering(*document).remove();
        }
        for (const auto& [name, link] : LinkInfos(document->linkMgr()->allLinkInfos()))
            status += relink(*document, link, copy);
        if (document->isConfiguredDesign())
            version.subType = CloudFileUtility::ConfiguredDesignSubType;
        const JSONNode properties(version.properties), own(PartNumbers::versionProperties(*document));
        for (const JSONRef& each : own.children())
            properties[each.name()] = each;
        version.properties = properties.stringify();
        EarlierVersions::showNewest(version, newest_);
        if (laterVersions(copy))
            noteShownThen(copy);
        version.file = file;
        if (status.isOk())
            DesignFile::write(*document, ToIString(version.file), status);
        return status;
    }

    /// Notes which components an earlier version shows at all levels. Their copies can be stored after it, so
    /// the time wouldn't tell.
    void noteShownThen(Copy& copy) const {
        const JSONNode properties(copy.version.properties);
        for (const HString& component : EarlierVersions::followedFrom(copy.versionUrn, copy.composition)) {
            const auto copied = copiesByUrn_.find(component);
            if (component != copy.versionUrn && copied != copiesByUrn_.end())
                properties["shown"][lineageOfVersion(copied->second)] = copied->second;
        }
        copy.version.properties = properties.stringify();
    }

    Status relink(Document& document, const std::shared_ptr<LinkInfo>& link, Copy& copy) const {
        const HString former = ToHString(link->versionUrn());
        const auto shown = EarlierVersions::shownThrough(*link, copy.composition);
        const auto* next = successor(*link, copy.composition);
        if (!next)
            return {};
        const IString lineage = ToIString(lineageOfVersion(next->versionUrn));
        link->lineageId(lineage);
        link->lineageUrn(lineage);
        link->versionUrn(ToIString(next->versionUrn));
        if (!link->keepsGeometry())
            followOrPin(copy, *link, shown);
        link->toPath({});
        document.linkMgr()->updateLinkName(link, lineage);
        renameInstances(document, lineage);
        if (link->keepsGeometry() && link->keptVersions().empty() && former != next->contentUrn)
            link->keptVersions({former});
        if (link->keepsGeometry())
            leaveOutWhatStays(*link, EarlierVersions::compositionOf(next->contentUrn));
        link->keepCopies(copiesByUrn_);
        LinkedGeometry::keepCopies(document, *link, copiesByUrn_);
        if (!document.findAsset(drawingAssetType) ||
            (former == next->contentUrn && !link->keptVersions().empty() &&
             std::ranges::all_of(link->keptVersions(), isVersionId)))
            return {};
        // The views don't show what the copies contain, so they are drawn again.
        StoredDesign design;
        const Status status = design.load(next->contentUrn);
        if (status.isOk()) {
            LinkedGeometry::showViews(document, lineage, LinkedGeometry::drawViews(design.document()));
            link->keptVersions(design.link(LinkInfo::reference)->keptVersions());
            link->keepCopies(copiesByUrn_);
            // The stored pictures show the former views. Without its path, the drawing doesn't find the one
            // in its file, and a new one is drawn when a list shows the copy.
            copy.version.thumbnail.clear();
            document.clearPath();
        } else {
            // Nobody can draw the design now, for example because a component is in the trash. So the views
            // stay, and the drawing is out of date.
            link->keptVersions({ToHString(lineage)});
        }
        return LongWork::wasCancelled(status) ? status : Status();
    }

    /// How many later versions of the same design are copied, too. Those of a configured design are later
    /// than the versions from before it was converted.
    std::size_t laterVersions(const Copy& copy) const {
        const auto* const design = copiedDesignOf(copy.item);
        return successors_.at(copy.item.id).size() - numberOfVersion(copiesByUrn_.at(copy.versionUrn)) +
               (design ? design->size() : 0);
    }

    /// Returns the first version of a copy.
    std::vector<Copy>::const_iterator findCopy(const HString& lineage) const {
        return std::ranges::find(copies_, lineage,
                                 [](const Copy& each) -> const HString& { return each.version.itemId; });
    }

    /// The names of instances begin with the name of their component, so they change with it.
    void renameInstances(Document& document, const IString& lineage) const {
        const auto copy = findCopy(ToHString(lineage));
        if (copy == copies_.end())
            return;
        const IString former = ToIString(copy->item.name) + L":", name = ToIString(copy->version.name);
        for (int i = 0; i < document.assets(); ++i) {
            for (const auto& [id, entity] : document.asset(i)->entities()) {
                auto* const instance = query<Comp::ComponentInstance>(entity.get());
                const IString shown =
                    instance && instance->xAssetLinkName() == lineage ? instance->name() : IString();
                if (shown.starts_with(former))
                    instance->name(name + shown.substr(former.size() - 1));
            }
        }
    }

    Status store(std::list<DesignVersion>& versions) {
        Status status;
        for (NewFolder& folder : folders_ | std::views::drop(1)) {
            if (status.isOk())
                status = create(folder);
        }
        for (auto copy = copies_.begin(); DesignVersion & version : versions) {
            Version created;
            if (copy != copies_.begin() && laterVersions(*copy) != laterVersions(*std::prev(copy)))
                Store::makeChange([](Store::Change& change) { change.passTime(); });
            if (status.isOk())
                status = Progress::current().isCancelled()
                             ? LongWork::cancelled()
                             : version.store(folders_[copy++->folder].id, created);
        }
        return status;
    }

    Status create(NewFolder& folder) {
        const HString& parent = folders_[folder.parent].id;
        if (isConfigurationFolder(folder.id))
            return service().keepConfigurationsIn(designOfConfigurations(folder.id), parent);
        Store::Folder made;
        Status status = service().createFolder(parent, folder.name, made);
        for (int number = 2; status.matchingError("NAME_TAKEN"); ++number)
            status = service().createFolder(parent, folder.name + " (" + std::to_string(number) + ")", made);
        if (status.isOk() && made.name != folder.name)
            renamed_.insert(made.name);
        folder.id = made.id;
        return status;
    }

    std::vector<NewFolder> folders_;
    const bool keepsPartNumbers_;
    const std::set<HString> unsaved_;
    const CloudService::ChangesElsewhere changesElsewhere_;
    std::vector<Copy> copies_;
    /// The copied versions of each design, and those of configurations, in their order.
    std::map<HString, std::vector<Successor>> successors_;
    /// For `LinkInfo::keepCopies`.
    std::map<HString, HString> copiesByUrn_;
    /// The numbers of the last versions that the copies get, by their lineages.
    std::map<HString, int> newest_;
    std::set<HString> withoutLastSave_, notArrived_;
    std::set<HString> notShown_, usedOriginals_, closedFolders_, renamed_;
    Status status_;
};

bool includes(const JSONRef& items, std::string_view what) {
    return std::ranges::any_of(items[0]["includes"].children(),
                               [&](const JSONRef& each) { return each.asHString() == what; });
}

/// Returns the text with these names, or at least the first ones.
IString withNames(const IString& what, const std::set<HString>& all) {
    IString names;
    constexpr std::size_t mostTold = 10;
    for (const HString& name : all | std::views::take(mostTold))
        names += (names.empty() ? L"" : L", ") + Strings::sanitizeName(ToIString(name));
    return what + L" " + names + (all.size() > mostTold ? L", …" : L"");
}

/// Tells the user what wasn't copied, if there is anything. The message has all names, since he would lose
/// what it doesn't name if he deleted the originals.
void tell(const IString& what, const std::set<HString>& all, const IString& title) {
    IString names;
    for (const HString& name : all)
        names += (names.empty() ? L" " : L",\n") + Strings::sanitizeName(ToIString(name));
    if (!all.empty())
        CloudFileStore::fireErrorMessage(what + names, false, title);
}

/// Tells the user something about these files that is no error.
void mention(const IString& what, const std::set<HString>& all, const IString& title) {
    if (!all.empty())
        CloudService::tellOfCopies({.presentation = NotificationInfo::unstickyToast,
                                    .heading = title,
                                    .message = withNames(what, all)});
}

void mentionRenamed(const std::set<HString>& all, const IString& title) {
    mention(text("RenamedInFolder", "The folder had the same names already, so these have new ones:"), all,
            title);
}

Status copy(const JSONRef& items, const HString& folderId, const std::set<HString>& unsaved) {
    const bool components = includes(items, "XREFS"), drawings = includes(items, "DRAWINGS");
    const Status answer = service().answer("copy");
    if ((components || drawings) && !LongWork::wasCancelled(answer))
        CopyJobsOutageDetector::get()->record(answer.isOk());
    if (answer.isError())
        return answer;
    Copier copier(folderId, includes(items, "PART_NUMBERS"), unsaved);
    for (const JSONRef& entry : items.children()) {
        const HString id = entry["id"].asHString(), version = entry["versionUrn"].asHString();
        const auto item = service().item(id);
        if (isFolderId(id))
            copier.addFolder(id, Copier::destination);
        else
            copier.addItem(item && lineageOfVersion(version) != id ? item->tipVersionId() : version,
                           Copier::destination);
    }
    copier.addRelated(components, drawings);
    copier.addShownVersions();
    const Status status = copier.run();
    if (status.isOk()) {
        tell(text("CopiedWithoutLastSave",
                  "Copied without the last changes, which have not reached the project yet:"),
             copier.withoutLastSave(), CloudFileStore::defaultErrorTitle());
        tell(text("CopiedWithoutArriving",
                  "These files were not copied, since they have not reached the project yet. Copy them when "
                  "their uploads are done:"),
             copier.notArrived(), text("Copied", "Copied"));
        // For a single design, the user has chosen this in a dialog.
        if (items.size() > 1 || isFolderId(items[0]["id"].asHString()))
            mention(text("CopiesUseOriginals",
                         "The copies still use these designs, which were not copied with them:"),
                    copier.usedOriginals(), text("Copied", "Copied"));
        tell(text("ClosedFoldersLeftOut", "These folders were not copied, since you have no access to them:"),
             copier.closedFolders(), text("Copied", "Copied"));
        mentionRenamed(copier.renamed(), text("Copied", "Copied"));
        EarlierVersions::tellNotShown(copier.notShown());
    }
    return status;
}

/// Returns the name of a file or folder. Empty if there is none.
HString nameOf(const HString& id) {
    if (isFolderId(id))
        return service().folder(id).value_or(Store::Folder()).name;
    return service().item(id).value_or(Item()).name;
}

/// Moves items. References stay valid, since they use the lineage.
Status move(const JSONRef& items, const HString& folderId) {
    Status status = service().answer("move");
    if (status.isError())
        return status;
    if (Progress::current().isCancelled())
        return LongWork::cancelled();
    std::set<HString> renamed;
    status = service().atomically([&] {
        for (const JSONRef& entry : items.children()) {
            const HString id = entry["id"].asHString(), former = nameOf(id);
            const auto item = service().item(id);
            // Moving an item in the trash would only put it into the trash of another project.
            if (item && item->trashed)
                status = gone();
            if (item && isConfigurationFolder(item->folderId))
                status.addError(
                    text("MoveConfiguration", "A configuration stays with its configured design."));
            if (status.isOk())
                status =
                    isFolderId(id) ? service().moveFolder(id, folderId) : service().moveItem(id, folderId);
            if (const HString name = nameOf(id); name != former)
                renamed.insert(name);
        }
        return status;
    });
    if (status.isOk())
        mentionRenamed(renamed, text("Moved", "Moved"));
    return status;
}

/// Updates the folder and the project in open designs.
void followMove() {
    for (Document* const document : DocumentMgr::get()->openDocuments()) {
        if (const auto item = service().item(ToHString(document->lineageUrl()))) {
            document->parentFolderUrn(ToIString(item->folderId));
            document->projectId(ToIString(item->projectId));
        }
    }
}

/// Returns the name for a copied drawing: for the design "Holder", copied from "Bracket", the drawing
/// "Bracket sheet 1" becomes "Holder sheet 1".
HString nameOfCopy(const HString& drawing, const HString& original, const HString& design) {
    return drawing.starts_with(original) ? design + drawing.substr(original.size()) : design + " " + drawing;
}

/// Adds the drawings that are copied when a version is saved under a new name. Repeating this with the same
/// `requestId` creates no second copies.
void addDrawings(Copier& copier, const HString& versionUrn, const HString& formerName, const HString& newName,
                 const HString& requestId, std::optional<bool> wasNewest = {}) {
    CopySummary summary(versionUrn);
    summary.generateDrawingCopySummaryData(wasNewest);
    if (!Utility::selworthSaveasIncludeOutdatedDrawingEnabled())
        summary.outOfDateDrawingUrns.clear();
    for (const auto* list : {&summary.validDrawingUrns, &summary.outOfDateDrawingUrns}) {
        for (const HString& version : *list) {
            const Item drawing = service().item(lineageOfVersion(version)).value_or(Item());
            copier.addItem(version, Copier::destination, nameOfCopy(drawing.name, formerName, newName),
                           requestId + "/" + drawing.id);
        }
    }
}

}  // namespace

Status Browser::doCopyMove(bool moves, const HString& itemsJson, const IString& destinationJson) {
    const JSONNode destination(ToHString(destinationJson)), items(itemsJson);
    std::vector<HString> ids;
    for (const JSONRef& item : items.children())
        ids.push_back(item["id"].asHString());
    const FileOperation operation(moves ? FileOperation::move : FileOperation::copy, ids);
    const auto showSpinners = [&](bool show) {
        for (const HString& id : ids)
            Aggregator::get()->getUIHelperInterface()->showSpinnerOnFileOrFolder(show, id);
    };
    if (destination["canceled"].asBool()) {
        showSpinners(false);
        operation.cancel();
        return {};
    }
    operation.begin();
    const HString folderId = destination["rootFolder"]["fd"].asHString();
    Status status;
    if (isOnline()) {
        showSpinners(true);
        std::set<HString> unsaved;
        for (const Document* const design : DocumentMgr::get()->openDocuments()) {
            if (design->isDirty())
                unsaved.insert(ToHString(design->lineageId()));
        }
        // What a project has lost, as after an older backup was put back, isn't copied either.
        unsaved.merge(CloudService::recoverableDesigns());
        LongWork::run(moves ? text("Moving", "Moving") : text("Copying", "Copying"), [&](Progress&) {
            status = moves ? move(items, folderId) : copy(items, folderId, unsaved);
        });
        showSpinners(false);
    } else {
        status.addError(text("CopyOffline", "You are working offline. Go online, then try again."),
                        Network::EC::eOfflineState);
    }
    if (status.isError())
        status.addError(moves ? text("NothingMoved", "Nothing was moved.")
                              : text("NothingCopied", "Nothing was copied."));
    else if (moves)
        followMove();
    LongWork::wasCancelled(status) ? operation.cancel() : operation.end(status);
    return status;
}

void awaitDrawings(const HString& urn, Status& status) {
    const HString lineage = lineageOf(urn);
    const auto* const store = CloudFileStore::get();
    const auto await = [&](const HString& design) {
        if (status.isOk() && store->isLineageUploading(design))
            CloudService::awaitLastSave(design, status);
    };
    // A design that was never saved has no drawings.
    if (lineage.empty())
        return;
    if (!service().item(lineage))
        await(lineage);
    std::set<HString> shown{lineage}, drawings;
    for (const auto& [row, configuration] : configurationsOf(lineage))
        shown.insert(configuration.id);
    for (const CloudService::QueueItem& save : store->queuedSaves()) {
        for (const Reference& reference : CloudService::QueuedFiles::references(save)) {
            if (reference.kind == "DRAWING" && shown.contains(reference.toItemId))
                drawings.insert(save.lineageUrn);
        }
    }
    std::ranges::for_each(drawings, await);
}

Status copyDrawings(const HString& originalVersionUrn, bool wasNewest, const HString& newVersionUrn) {
    const auto original = service().item(lineageOfVersion(originalVersionUrn));
    const auto design = service().item(lineageOfVersion(newVersionUrn));
    if (!original || !design)
        return gone();
    // If the design only now got configurations, its drawings keep showing the one that is active now.
    std::map<HString, HString> successors{{originalVersionUrn, shownConfiguration(newVersionUrn)}};
    const auto members = configurationsIn(newVersionUrn);
    for (const auto& [row, member] : configurationsIn(originalVersionUrn)) {
        if (members.contains(row))
            successors[member.id] = members.at(row).id;
    }
    Copier copier(design->folderId, false);
    for (const auto& [former, next] : successors) {
        copier.redirect(lineageOfVersion(former), next);
        addDrawings(copier, former, original->name, design->name, design->id, wasNewest);
    }
    return copier.run();
}

Status copyConfiguration(const HString& memberVersionUrn, const HString& folderId, const HString& name,
                         bool withDrawings) {
    if (const Status answer = service().answer("copy"); answer.isError())
        return answer;
    const auto member = service().item(lineageOfVersion(memberVersionUrn));
    if (!member)
        return gone();
    Copier copier(folderId, false);
    copier.addItem(memberVersionUrn, Copier::destination, name);
    if (withDrawings)
        addDrawings(copier, memberVersionUrn, member->name, name, newId());
    return copier.run();
}

}  // namespace CloudBrowser
}  // namespace Ks
