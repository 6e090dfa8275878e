#include "Platform/Data/Service/ConfiguredItems.h"

#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/LocalServiceData.h"

#include <QtCore/QScopedValueRollback>

#include <boost/uuid/random_generator.hpp>

namespace Ks::Store {

static LocalService& service() {
    return *LocalService::get();
}

static HString rowOf(const Item& member) {
    const auto version = service().version(member.tipVersionId());
    return version ? JSONNode(version->properties)["row"].asHString() : HString();
}

std::map<HString, Item> configurationsOf(const HString& designId) {
    std::map<HString, Item> members;
    for (const Item& member : service().items(configurationFolderId(designId)))
        members[rowOf(member)] = member;
    return members;
}

std::map<HString, Version> configurationsIn(const HString& designVersionUrn) {
    std::map<HString, Version> members;
    const auto design = service().version(designVersionUrn);
    if (!design)
        return members;
    for (const Version& member :
         service().versionsStoredAt(design->created, configurationFolderId(design->itemId)))
        members[JSONNode(member.properties)["row"].asHString()] = member;
    return members;
}

HString shownConfiguration(const HString& urn) {
    const auto newest = isVersionId(urn) ? std::nullopt : service().item(urn);
    const HString version = newest ? newest->tipVersionId() : urn;
    const auto members = configurationsIn(version);
    if (members.empty())
        return urn;
    Status unreadable;
    const StrongRef<Document> design = DesignFile::read(ToIString(service().content(version)), unreadable);
    const ConfigurationTable* const table = ConfigurationTable::of(design.get());
    const Entity* const row = table ? table->activeRow() : nullptr;
    const auto shown = row ? members.find(ConfigurationTable::keyOf(row)) : members.end();
    return shown == members.end() ? urn : shown->second.id;
}

HString configuredVersionOf(const HString& memberVersionUrn) {
    const auto member = service().version(memberVersionUrn);
    const auto item = member ? service().item(member->itemId) : std::nullopt;
    if (!item)
        return {};
    for (const Version& version : service().versions(configuredDesignOf(item->folderId))) {
        if (version.created == member->created)
            return version.id;
    }
    return {};
}

/// Returns the id for the configuration of a new row. If the row was deleted and is there again with the same
/// name, this is the id of its former configuration, which other designs may still show. So it is if an older
/// backup was put back, and the recovered design is saved again.
static HString memberOfNewRow(const HString& designId, const HString& rowId, const HString& name) {
    std::vector<Item> deleted;
    makeChange([&](Change& change) {
        deleted = change.db.all<Item>("WHERE folder = ? AND name = ? AND trashed = 1",
                                      configurationFolderId(designId), name);
    });
    const auto former = std::ranges::find(deleted, rowId, rowOf);
    if (former != deleted.end())
        return former->id;
    const HString id = derivedLineageId(designId, rowId + name);
    return service().item(id) ? newLineageId() : id;
}

HString configuredDesignOf(const HString& folderId) {
    const auto design =
        isConfigurationFolder(folderId) ? service().item(designOfConfigurations(folderId)) : std::nullopt;
    return design && !design->trashed ? design->id : HString();
}

bool DesignVersion::isOvertaken() const {
    const auto item = service().item(converts_);
    return item && isConfigurationFolder(item->folderId) &&
           item->folderId != configurationFolderId(version_.itemId);
}

Status DesignVersion::prepare() {
    if (version_.subType != CloudFileUtility::ConfiguredDesignSubType)
        return {};
    Status status;
    const StrongRef<Document> design = DesignFile::read(ToIString(version_.file), status);
    const StrongRef<ConfigurationTable> table = ConfigurationTable::of(design.get());
    if (!table)
        return status;
    // The members must not get the picture in the design's file, which shows only one of the rows. Without
    // its path, the design doesn't find that picture.
    design->clearPath();
    if (isOvertaken())
        converts_.clear();
    const auto known = configurationsOf(version_.itemId);
    const IString partNumber = PartNumbers::of(*design);
    int position = 0;
    for (const Entity* row : table->rows()) {
        const HString rowId = ConfigurationTable::keyOf(row);
        const bool isFirst = ++position == 1;
        NewVersion member = version_;
        member.itemId = known.contains(rowId)           ? known.at(rowId).id
                        : isFirst && !converts_.empty() ? converts_
                        : lineages_.contains(rowId) && !service().item(lineages_.at(rowId))
                            ? lineages_.at(rowId)
                            : memberOfNewRow(version_.itemId, rowId, ToHString(row->name()));
        member.folderId = configurationFolderId(version_.itemId);
        member.name = ToHString(row->name());
        member.subType = CloudFileUtility::ConfigurationSubType;
        member.file = files_.emplace_back("v3d").path();
        member.shareFile = true;
        if (row != table->activeRow())
            member.thumbnail.clear();
        if (!member.requestId.empty())
            member.requestId += "/" + rowId;

        // The transaction is never committed, so the next row starts from the unchanged design.
        const TransactionScope step(design->transactionMgr(), {});
        design->identifier(boost::uuids::random_generator()());
        design->lineageId(ToIString(member.itemId));
        design->setDocumentNameSilently(row->name());
        PartNumbers::set(*design, isFirst ? partNumber : partNumber + L"-" + std::to_wstring(position));
        table->reduceTo(row);
        if (!DesignFile::write(*design, ToIString(member.file), status))
            return status;
        const JSONNode properties(PartNumbers::versionProperties(*design));
        properties["row"] = rowId;
        if (const JSONNode all(version_.properties); all.exists("shown"))
            properties["shown"] = all["shown"];
        member.properties = properties.stringify();
        members_.push_back(std::move(member));
    }
    return status;
}

Status DesignVersion::takeFiles(const HString& folderId) {
    version_.folderId = folderId;
    Status status = service().takeFiles(version_);
    for (NewVersion& member : members_) {
        // `takeFiles` checks whether the user may save in the folder. For this check it gets the design's
        // folder, since the folder of the configurations may not exist yet.
        const QScopedValueRollback place(member.folderId, folderId);
        if (status.isOk())
            status = service().takeFiles(member);
    }
    if (status.isOk())
        files_.clear();
    return status;
}

Status DesignVersion::takeFiles(std::list<DesignVersion>& versions, const HString& folderId) {
    std::vector<DesignVersion*> all;
    for (DesignVersion& version : versions)
        all.push_back(&version);
    const HString user = service().currentUserId();
    Progress& progress = Progress::current();
    std::mutex mutex;
    std::size_t taken = 0;
    Status status;
    severalAtOnce(all.size(), [&](std::size_t number) {
        {
            const std::lock_guard lock(mutex);
            if (progress.isCancelled() && status.isOk())
                status = LongWork::cancelled();
            if (status.isError())
                return;
        }
        const LocalServiceActor actor(user);
        const Status own = all[number]->takeFiles(folderId);
        const std::lock_guard lock(mutex);
        if (status.isOk())
            status = own;
        progress.report(double(++taken) / double(all.size()));
    });
    return status;
}

Status DesignVersion::store(const HString& folderId, Version& created) {
    if (const Status status = takeFiles(folderId); status.isError())
        return status;
    if (members_.empty())
        return service().addVersion(version_, created);
    return service().atomically([&] { return storeWithMembers(created); });
}

Status DesignVersion::storeWithMembers(Version& created) {
    // Since `prepare` was called, somebody else has converted the same standard design, whose lineage now
    // belongs to a row of his configured design. But the file for our first row contains this lineage too. So
    // this upload fails, and its next attempt writes new files.
    if (isOvertaken())
        return StatusCode::makeError(L"The design was converted by somebody else meanwhile.", "CONVERTED");
    const auto design = service().item(version_.itemId);
    Status status =
        service().keepConfigurationsIn(version_.itemId, design ? design->folderId : version_.folderId);
    // The design that is converted is moved first, since the configured design may have the same name.
    if (status.isOk() && !design && service().item(converts_)) {
        status += service().moveItem(converts_, configurationFolderId(version_.itemId));
        // The configured design replaces this one, which is now its first row, in lists of recent designs and
        // behind the public link. A download would contain all configurations, so the user has to allow it
        // again.
        status += makeChange([&](Change& change) {
            change.db.run("UPDATE OR REPLACE recents SET item = ? WHERE item = ?", version_.itemId,
                          converts_);
            for (const HString columns : {"publicLinks SET downloadEnabled = 0,", "linkPasswords SET"})
                change.db.run("UPDATE " + columns + " version = ? WHERE version = ?",
                              versionId(version_.itemId, 1), versionId(converts_, 1));
            if (const auto link = service().publicLink(versionId(version_.itemId, 1)))
                change.announce(LocalServiceEvent::publicLink, LocalServiceEvent::added, link->id,
                                version_.itemId);
        });
    }
    if (status.isOk())
        status += service().addVersion(version_, created);
    for (const auto& [row, former] : configurationsOf(version_.itemId)) {
        const bool stays = std::ranges::count(members_, former.id, &NewVersion::itemId) > 0;
        if (status.isOk() && !stays)
            status += service().trashItem(former.id);
    }
    for (const NewVersion& member : members_) {
        Version made;
        if (status.isOk())
            status += service().addVersion(member, made);
    }
    return status;
}

}  // namespace Ks::Store
