#include "Platform/Data/Cloud/OvertakenSaves.h"

#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/LocalService.h"

#include <QtCore/QUuid>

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

}  // namespace

PassedVersions passedVersions(const QueueItem& save, const HString& lineageUrn, int base, int end) {
    PassedVersions passed;
    if (base == 0 || base + 1 >= end)
        return passed;
    const HString user = service().currentUserId();
    for (const Store::Version& version : service().versions(lineageUrn)) {
        const bool isOwn = version.createdBy == user;
        // With Save As Latest, the user has replaced his own versions knowingly, and those of others about
        // which he was asked. After a crash, the newest version can be this save itself.
        const int replaced = save.arguments[isOwn ? "replaces" : "replacesOthers"].asInt();
        if (version.number <= std::max(base, replaced) || version.number >= end ||
            version.content == save.content)
            continue;
        passed.newest = std::max(passed.newest, version.number);
        passed.areOwn &= isOwn;
    }
    return passed;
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
    ConfigurationTable::markConfigured(*design, true);
    renew(*design, lineage);
    if (!DesignFile::write(*design, ToIString(file.path()), status))
        return status;
    Store::DesignVersion whole({.itemId = lineage,
                                .name = item.name,
                                .extension = item.extension,
                                .subType = CloudFileUtility::ConfiguredDesignSubType,
                                .properties = PartNumbers::versionProperties(*design),
                                .file = file.path(),
                                .thumbnail = service().thumbnail(item.tipVersionId()),
                                .references = service().references(item.tipVersionId())},
                               item.id);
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
    const QUuid id = QUuid::createUuidV5(QUuid(), toQString(save.lineageUrn + service().currentUserId()));
    save.lineageUrn.replace(save.lineageUrn.rfind(':') + 1, HString::npos,
                            id.toString(QUuid::WithoutBraces).toStdString());
    save.target = QueueItem::Target::newItem;
    // The cached file and the open design still belong to the former item, which is a configuration now. So
    // the copy must not use them.
    save.localPath = save.uploadPath;
    save.arguments = save.arguments.duplicate();
    save.arguments["isSeparateCopy"] = true;
    return save;
}

void makeOwnDesign(Store::NewVersion& version, const std::filesystem::path& file) {
    Status status;
    const StrongRef<Document> design = DesignFile::read(ToIString(version.file), status);
    if (!design)
        return;
    renew(*design, version.itemId);
    const auto first = service().version(Store::versionId(version.itemId, 1));
    PartNumbers::set(*design,
                     first ? JSONNode(first->properties)["partNumber"].asIString() : PartNumbers::next());
    if (!DesignFile::write(*design, ToIString(file), status))
        return;
    version.file = file;
    version.properties = PartNumbers::versionProperties(*design);
}

}  // namespace Ks::CloudService
