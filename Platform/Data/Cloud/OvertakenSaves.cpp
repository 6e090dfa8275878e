#include "Platform/Data/Cloud/OvertakenSaves.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Archives/FileOnDiskBatchUpdater.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/QueuedFiles.h"
#include "Platform/Data/Cloud/RefusedSaves.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/LocalServiceData.h"

#include <boost/uuid/random_generator.hpp>

namespace Ks::CloudService {

namespace {

LocalService& service() {
    return *LocalService::get();
}

void renew(Document& design, const HString& lineage) {
    design.identifier(boost::uuids::random_generator()());
    design.lineageId(ToIString(lineage));
}

/// The lineage of the design that gets the user's changes to a converted one.
HString separateCopyOf(const HString& lineageUrn) {
    return Store::derivedLineageId(lineageUrn, service().currentUserId());
}

/// A separate copy has versions of its own, while the base of its save is a version of the original.
bool isSeparateCopy(const QueueItem& save) {
    return save.arguments.exists("copyOf");
}

/// Whether the save has work that the project lacks: changes, or the version that it was made from, if that
/// was lost when an older backup was put back. `base` is what `baseOf` returns.
bool isNeeded(const QueueItem& save, int base) {
    return hasChanges(save) ||
           (!isSeparateCopy(save) && (base == 0 || base < save.arguments["base"].asInt()));
}

/// Returns the separate copies that components have become after they were saved together with an assembly,
/// by the former lineages of the components. `shown` comes from the assembly's save.
std::map<HString, Store::Item> separateCopies(const JSONRef& shown) {
    std::map<HString, Store::Item> copies;
    for (const JSONRef& component : shown.children()) {
        const HString shownVersion = component.asHString();
        if (Store::lineageOf(shownVersion) == component.name())
            continue;
        const auto stored = service().version(shownVersion);
        const auto copy =
            stored && stored->itemId != component.name() ? service().item(stored->itemId) : std::nullopt;
        if (copy)
            copies[component.name()] = *copy;
    }
    return copies;
}

/// Returns the designs that have the changes to components with which an assembly was saved, by the former
/// lineages of the components: their separate copies, and what the user has saved elsewhere, since their
/// projects have refused it. `shown` comes from the save of the assembly, which is in this team.
std::map<HString, Store::Reference> designsWithChanges(const JSONRef& shown, const HString& team) {
    std::map<HString, Store::Reference> designs;
    for (const auto& [component, copy] : separateCopies(shown))
        designs[component] = {.toItemId = copy.id, .name = copy.name};
    const auto moved = movedDesigns();
    for (const JSONRef& component : shown.children()) {
        const auto* const design = findFollowed(moved, component.asHString(), team, component.name());
        const auto item = design ? service().item(design->file.lineageUrn) : std::nullopt;
        if (item)
            designs[component.name()] = {
                .toItemId = item->id, .toVersion = design->number, .name = item->name};
    }
    return designs;
}

/// Whether a component's save was refused, so that the user is asked to save it elsewhere.
bool isRefusedSave(const HString& component, const HString& save) {
    return std::ranges::any_of(CloudFileStore::get()->queuedFiles(component), [&](const QueueItem& each) {
        return each.id == save &&
               (each.state == QueueItem::State::asking || each.state == QueueItem::State::failed);
    });
}

/// Whether a refused save is in another design that has arrived or will. The user may have cancelled that.
bool isSavedElsewhere(const HString& save) {
    HString former;
    for (;;) {
        const auto moved = movedDesigns();
        const auto design = moved.find(save);
        if (design == moved.end())
            return false;
        // Asked in this order, since the design can arrive in between.
        const HString lineage = design->second.file.lineageUrn;
        if (CloudFileStore::get()->isLineageQueued(lineage) || service().item(lineage))
            return true;
        // The user may just have saved it elsewhere again, where it is found next time.
        if (std::exchange(former, lineage) == lineage)
            return false;
    }
}

/// Whether the design was saved together with changes to a component that only another design gets. No other
/// version of the design shows these.
bool showsChangesElsewhere(const QueueItem& save) {
    const JSONRef shown = save.arguments["properties"]["shown"];
    const auto isAny = [references = QueuedFiles::references(save)](const auto& condition) {
        return std::ranges::any_of(references, condition, &Store::Reference::toItemId);
    };
    // Asked in this order, since the user can save the changes elsewhere and they can arrive in between.
    if (isAny(
            [&](const HString& component) { return isRefusedSave(component, shown[component].asHString()); }))
        return true;
    const auto moved = movedDesigns();
    const HString team = teamOf(save.lineageUrn, save.parentFolderUrn);
    if (isAny([&](const HString& component) {
            const HString shownSave = shown[component].asHString();
            return findFollowed(moved, shownSave, team, component) && isSavedElsewhere(shownSave);
        }))
        return true;
    const auto copies = separateCopies(shown);
    return isAny([&](const HString& component) { return copies.contains(component); });
}

}  // namespace

PassedVersions passedVersions(const QueueItem& save, const HString& lineageUrn, int base, int end) {
    PassedVersions passed;
    // After a crash, the save may have arrived already. Then it replaces nothing that came later.
    if (const auto arrived = service().version(save.id))
        end = std::min(end, arrived->number);
    if (base + 1 >= end)
        return passed;
    const HString user = service().currentUserId();
    for (const Store::Version& version : service().versions(lineageUrn)) {
        const bool isOwn = version.createdBy == user;
        // With Save As Latest, the user has replaced his own versions knowingly, and those of others about
        // which he was asked.
        const int replaced = save.arguments[isOwn ? "replaces" : "replacesOthers"].asInt();
        if (version.number <= std::max(base, replaced) || version.number >= end)
            continue;
        passed.newest = std::max(passed.newest, version.number);
        passed.areOwn &= isOwn;
    }
    return passed;
}

void describeBase(const JSONRef& data, const std::vector<QueueItem>& waiting, int version) {
    data["base"] = version;
    for (const QueueItem& earlier : waiting) {
        data["contains"][earlier.id] = hasChanges(earlier);
        // The user isn't asked again about versions that he has replaced with an earlier save.
        for (const char* const replaced : {"replaces", "replacesOthers"}) {
            if (earlier.arguments[replaced].asInt() > data[replaced].asInt())
                data[replaced] = earlier.arguments[replaced].asInt();
        }
    }
}

int baseOf(const QueueItem& save, int cached) {
    if (!save.arguments.exists("base"))
        return cached;
    // Of the versions of a separate copy, the save contains only the user's earlier saves.
    int base = isSeparateCopy(save) ? 0 : std::min(save.arguments["base"].asInt(), cached);
    for (const JSONRef& earlier : save.arguments["contains"].children()) {
        if (const auto arrived = service().version(earlier.name());
            arrived && arrived->itemId == save.lineageUrn)
            base = std::max(base, arrived->number);
    }
    return base;
}

bool hasChanges(const QueueItem& save) {
    return !save.arguments["isSavedAlong"].asBool() ||
           std::ranges::any_of(save.arguments["contains"].children(), [](const JSONRef& earlier) {
               return earlier.asBool() && !service().version(earlier.name());
           });
}

bool isNeedless(const QueueItem& save, int base) {
    const auto item = isNeeded(save, base) ? std::nullopt : service().item(save.lineageUrn);
    if (!item)
        return false;
    // If the earlier changes that the save contains became a separate copy, assemblies find it by their last
    // save.
    if (!converterOf(save).empty())
        return std::ranges::none_of(save.arguments["contains"].children(), [&](const JSONRef& earlier) {
            const auto arrived = earlier.asBool() ? service().version(earlier.name()) : std::nullopt;
            return arrived && arrived->itemId != save.lineageUrn;
        });
    return item->trashed ||
           (!isSeparateCopy(save) && passedVersions(save, save.lineageUrn, base).newest > 0 &&
            !showsChangesElsewhere(save));
}

bool isNeedless(const QueueItem& save, int base, const Status& refusal) {
    const auto isMissing = [](const JSONRef& component) {
        return !Store::isVersionId(component.asHString()) && !service().version(component.asHString());
    };
    // The name of a version waits, for example until others have released the design.
    return !isNeeded(save, base) && save.arguments["milestoneName"].asHString().empty() &&
           service().item(save.lineageUrn) &&
           (refusal.matchingError("RESERVED") ||
            (refusal.matchingError("NO_PERMISSION") &&
             std::ranges::none_of(save.arguments["properties"]["shown"].children(), isMissing))) &&
           !showsChangesElsewhere(save);
}

void replaceByBase(const QueueItem& save, int base) {
    // Changes from the user's other computer may have become a separate copy.
    const auto copy =
        converterOf(save).empty() ? std::nullopt : service().item(separateCopyOf(save.lineageUrn));
    const HString version = copy ? copy->tipVersionId() : Store::versionId(save.lineageUrn, base);
    Store::makeChange([&](Store::Change& change) {
        change.db.run("INSERT OR IGNORE INTO requests VALUES(?, ?)", save.id, version);
    });
}

Status convertToConfiguredDesign(const Store::Item& item) {
    if (item.extension != "v3d" || !item.subType.empty())
        return StatusCode::makeError(L"Only a standard design can be converted.");
    const TemporaryFile stored("v3d"), file("v3d");
    Status status = service().fetch(item.tipVersionId(), stored.path());
    const StrongRef<Document> design =
        status.isOk() ? DesignFile::read(ToIString(stored.path()), status) : nullptr;
    ConfigurationTable* const table = design ? ConfigurationTable::make(design.get()) : nullptr;
    if (!table)
        return status += StatusCode::makeError(L"The design could not be converted.");
    const HString lineage = Store::newLineageId();
    table->addRow(L"Configuration 1");
    table->makeFirst(ConfigurationTable::keyOf(table->activeRow()));
    ConfigurationTable::markConfigured(*design, true);
    renew(*design, lineage);
    if (!DesignFile::write(*design, ToIString(file.path()), status))
        return status;
    Store::NewVersion version{.itemId = lineage,
                              .name = item.name,
                              .extension = item.extension,
                              .subType = CloudFileUtility::ConfiguredDesignSubType,
                              .properties = PartNumbers::versionProperties(*design),
                              .file = file.path(),
                              .thumbnail = service().thumbnail(item.tipVersionId()),
                              .references = service().references(item.tipVersionId())};
    EarlierVersions::showNewest(version);
    Store::DesignVersion whole(version, item.id);
    Store::Version created;
    status = whole.prepare();
    return status.isError() ? status : whole.store(item.folderId, created);
}

IString converterOf(const QueueItem& save) {
    const auto known = service().item(save.lineageUrn);
    // If the service doesn't know the item, the save may create it by converting another design, which
    // "converts" names. Another user may have converted that design first.
    const auto item = known ? known : service().item(save.arguments["converts"].asHString());
    if (!item || !Store::isConfigurationFolder(item->folderId) ||
        Store::isConfigurationFolder(save.parentFolderUrn))
        return {};
    const HString userId = service().folder(item->folderId).value_or(Store::Folder()).createdBy;
    const auto user = service().user(userId.empty() ? item->modifiedBy : userId);
    return ToIString(user ? user->name() : item->modifiedBy);
}

QueueItem asSeparateCopy(QueueItem save) {
    // The save creates a new item, so it needs no other identity.
    if (!service().item(save.lineageUrn))
        return save;
    const HString original = save.lineageUrn;
    // An earlier copy may have been converted, too.
    do
        save.lineageUrn = separateCopyOf(save.lineageUrn);
    while (service().item(save.lineageUrn) && !converterOf(save).empty());
    if (const auto copy = service().item(save.lineageUrn))
        save.name = ToIString(copy->name);
    save.target = QueueItem::Target::newItem;
    // The cached file and the open design still belong to the former item, which is a configuration now. So
    // the copy must not use them.
    save.localPath = save.uploadPath;
    save.arguments = save.arguments.duplicate();
    save.arguments["copyOf"] = original;
    return save;
}

void makeOwnDesign(Store::NewVersion& version, const HString& original, const std::filesystem::path& file) {
    Status status;
    const StrongRef<Document> design = DesignFile::read(ToIString(version.file), status);
    if (!design)
        return;
    renew(*design, version.itemId);
    // A part number that the user has entered stays.
    if (PartNumbers::isStored(PartNumbers::of(*design), original)) {
        const auto first = service().version(Store::versionId(version.itemId, 1));
        PartNumbers::set(*design,
                         first ? JSONNode(first->properties)["partNumber"].asIString() : PartNumbers::next());
    }
    if (!DesignFile::write(*design, ToIString(file), status))
        return;
    version.file = file;
    const JSONNode properties(version.properties), own(PartNumbers::versionProperties(*design));
    for (const JSONRef& each : own.children())
        properties[each.name()] = each;
    version.properties = properties.stringify();
}

DesignsWithoutCopy designsWithoutCopy(const HString& original) {
    const auto getsCopy = [&](const HString& assembly) {
        const auto waiting = CloudFileStore::get()->queuedFiles(assembly);
        const HString shown =
            waiting.empty() ? "" : waiting.back().arguments["properties"]["shown"][original].asHString();
        return !shown.empty() && !Store::isVersionId(shown);
    };
    const auto follows = [&](const HString& versionUrn) {
        return std::ranges::any_of(EarlierVersions::shownBy(versionUrn, {}), [&](const auto& component) {
            return component.first.kind == "XREF" && component.first.toItemId == original &&
                   component.second.reason != EarlierVersions::ShownDesign::chosen;
        });
    };
    DesignsWithoutCopy designs;
    // New drawings and derived designs can wait behind the save.
    for (const QueueItem& save : CloudFileStore::get()->queuedSaves()) {
        const auto references = QueuedFiles::references(save);
        if (!service().item(save.lineageUrn) && std::ranges::any_of(references, [&](const auto& reference) {
                return reference.kind != "XREF" && reference.toItemId == original;
            }))
            designs.madeFromOriginal.insert(save.name);
    }
    for (const Store::Reference& reference : service().usedBy(original)) {
        // The queue is asked before the version, since an upload can end in between.
        const HString lineage = Store::lineageOfVersion(reference.fromVersionId);
        const bool isComponent = reference.kind == "XREF";
        if (isComponent && getsCopy(lineage))
            continue;
        const auto holder = service().item(lineage);
        if (!holder || Store::isConfigurationFolder(holder->folderId) ||
            service().role(holder->folderId) == Store::Role::none)
            continue;
        if (!isComponent)
            designs.madeFromOriginal.insert(ToIString(holder->name));
        else if (follows(holder->tipVersionId()))
            designs.assemblies.insert(ToIString(holder->name));
    }
    return designs;
}

/// Whether the link always shows the newest state of its component.
static bool followsComponent(const LinkInfo& link) {
    return !link.keepsGeometry() && !EarlierVersions::isPinned(link);
}

/// Returns the newest version of an assembly if that is the save from which the document was made, and the
/// upload has only led links elsewhere.
static std::optional<Store::Version> versionWithOtherLinks(const Document& document) {
    const auto file = CloudFileStore::get()->fileByPath(toPath(document.path()));
    const bool isIt = file && !document.base().empty() &&
                      file->openArguments["relinked"][file->versionUrn].asHString() == document.base() &&
                      file->versionNumber >= EarlierVersions::newestVersion(file->lineageUrn);
    return isIt ? service().version(file->versionUrn) : std::nullopt;
}

std::set<IString> changesInOtherTeams(const QueueItem& save) {
    const auto moved = movedDesigns();
    const HString team = teamOf(save.lineageUrn, save.parentFolderUrn);
    std::set<IString> designs;
    for (const JSONRef& component : save.arguments["properties"]["shown"].children()) {
        const auto design = moved.find(component.asHString());
        if (design == moved.end() || mayFollow(team, component.name(), design->second.file))
            continue;
        const CloudFile& file = design->second.file;
        const auto hub = service().hub(teamOf(file));
        designs.insert(file.name + L" (" + ToIString(hub ? hub->name : file.hubId) + L")");
    }
    return designs;
}

bool followSeparateCopies(Document& opened) {
    const auto waiting = CloudFileStore::get()->queuedFiles(toPath(opened.path()));
    const auto arrived = waiting.empty() ? versionWithOtherLinks(opened) : std::nullopt;
    if (waiting.empty() && !arrived)
        return false;
    const JSONNode properties(arrived ? JSONNode(arrived->properties)
                                      : JSONNode(waiting.back().arguments["properties"]));
    const bool hadChanges = opened.isDirty();
    bool isLed = false;
    const auto copies = separateCopies(properties["shown"]);
    for (const auto& [name, link] : LinkInfos(opened.linkMgr()->allLinkInfos())) {
        const auto copy = copies.find(ToHString(link->lineageId()));
        // A component that was recovered with the assembly has later changes.
        const bool isRecovered = link->toDocument() && link->toDocument()->isRecoveredFile();
        if (copy == copies.end() || !followsComponent(*link) || isRecovered)
            continue;
        isLed = true;
        const IString lineage = ToIString(copy->second.id);
        link->lineageId(lineage);
        link->lineageUrn(lineage);
        link->attributeValue(LinkUtility::DocDisplayNameAttribute, ToIString(copy->second.name));
        opened.linkMgr()->updateLinkName(link, lineage);
        if (link->toDocument())
            link->resolveToDocument(nullptr);
    }
    // The user has changed nothing.
    if (!hadChanges)
        opened.clearChange();
    return isLed;
}

/// Returns the links of an open assembly that lead elsewhere in this version of it, each with the design that
/// has the changes to its component there.
static std::vector<std::pair<std::shared_ptr<LinkInfo>, HString>> formerLinks(const Document& open,
                                                                              const Store::Version& version) {
    const JSONNode properties(version.properties);
    const auto designs = designsWithChanges(properties["shown"], teamOf(version.itemId));
    std::vector<std::pair<std::shared_ptr<LinkInfo>, HString>> links;
    for (const auto& [name, link] : open.linkMgr()->allLinkInfos()) {
        const auto design = designs.find(ToHString(link->lineageId()));
        if (design != designs.end() && followsComponent(*link))
            links.emplace_back(link, design->second.toItemId);
    }
    return links;
}

bool showsVersion(const Document& open, const HString& versionUrn) {
    const auto file = EarlierVersions::openVersion(open);
    const auto version = service().version(versionUrn);
    if (!file || !version || file->versionUrn != versionUrn)
        return false;
    return !open.replacesOtherWork() || formerLinks(open, *version).empty();
}

bool lacksOnlyLinks(const Document& open) {
    const auto version = versionWithOtherLinks(open);
    return version && std::ranges::all_of(formerLinks(open, *version), [](const auto& former) {
               const Document* const component = former.first->toDocument();
               return component &&
                      Store::lineageOf(EarlierVersions::separateCopyOf(*component)) == former.second;
           });
}

bool hasNewestWork(const Document& open) {
    return open.isCloudTipVersion() || lacksOnlyLinks(open);
}

bool isArriving(const HString& versionUrn, const std::vector<QueueItem>& saves) {
    return std::ranges::any_of(saves, [&](const QueueItem& save) {
        const auto arrived = service().version(save.id);
        return arrived && arrived->id == versionUrn;
    });
}

void followArrival(const std::filesystem::path& file) {
    // Files that the upload queue has imported are not in the cache.
    const auto saved = CloudFileStore::get()->fileByPath(file);
    Document* const document = saved ? DocumentMgr::get()->document(file) : nullptr;
    // A design that is being saved to a file of this computer is leaving its project.
    if (!document || !document->isCloud() || document->url() == ToIString(saved->versionUrn))
        return;
    if (document->replacesOtherWork()) {
        // A file that was uploaded to the design has replaced the cached one. The open document isn't that
        // version.
        if (!showsVersion(*document, saved->versionUrn))
            return;
        document->base(DesignFile::contentOf(document->path()));
    }
    document->url(ToIString(saved->versionUrn));
    document->lineageUrl(ToIString(saved->lineageUrn));
    document->isCloudTipVersion(true);
    document->replaceableVersion(saved->versionNumber);
}

bool followSeparateCopies(Store::NewVersion& version, const std::filesystem::path& file) {
    const JSONNode properties(version.properties);
    auto copies = designsWithChanges(properties["shown"], teamOf(version.itemId, version.folderId));
    if (copies.empty())
        return false;
    const auto links = LinkMgr::readLinksFromDisk(ToIString(version.file));
    for (const auto& link : links) {
        if (EarlierVersions::isPinned(*link))
            copies.erase(ToHString(link->lineageId()));
    }
    if (copies.empty() || FileUtil::copy(version.file, file).isError())
        return false;
    FileOnDiskBatchUpdater updater;
    for (const auto& link : links) {
        if (const auto copy = copies.find(ToHString(link->lineageId())); copy != copies.end())
            updater.updateLinkInfoOnDisk(file, {.name = link->name(),
                                                .lineageUrn = ToIString(copy->second.toItemId),
                                                .displayName = ToIString(copy->second.name)});
    }
    if (updater.files.empty() || !updater.saveAllToDisk())
        return false;
    for (Store::Reference& reference : version.references) {
        if (const auto copy = copies.find(reference.toItemId); copy != copies.end())
            reference = {.toItemId = copy->second.toItemId,
                         .toVersion = copy->second.toVersion,
                         .kind = reference.kind,
                         .name = copy->second.name};
    }
    version.file = file;
    return true;
}

}  // namespace Ks::CloudService
