#include "Platform/Data/Cloud/MissingXRef.h"

#include "Platform/Base/StringTable.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/LocalService.h"

namespace Ks::MissingXRefUtil {

namespace {

HString lineageOf(const HString& urn) {
    return Store::isVersionId(urn) ? Store::lineageOfVersion(urn) : urn;
}

struct Mocks {
    static Mocks& get() {
        static auto* const instance = new Mocks;
        return *instance;
    }
    std::mutex mutex;
    std::map<HString, MissingLinkData> byLineage;
};

}  // namespace

void MissingXRefMockHelper::registerMissingXRefMock(const HString& urn, const MissingLinkData& data) {
    const std::lock_guard lock(Mocks::get().mutex);
    Mocks::get().byLineage[lineageOf(urn)] = data;
}

std::optional<MissingLinkData> MissingXRefMockHelper::find(const HString& urn) {
    const std::lock_guard lock(Mocks::get().mutex);
    const auto found = Mocks::get().byLineage.find(lineageOf(urn));
    return found == Mocks::get().byLineage.end() ? std::nullopt : std::optional(found->second);
}

void MissingXRefMockHelper::clear() {
    const std::lock_guard lock(Mocks::get().mutex);
    Mocks::get().byLineage.clear();
}

bool isInTrash(const Store::Item& item) {
    return item.trashed && !Store::isConfigurationFolder(item.folderId);
}

std::optional<MissingLinkData> whyMissing(const HString& urn) {
    using namespace LinkMgmtType;
    if (const auto mocked = MissingXRefMockHelper::find(urn))
        return mocked;
    const LocalService& service = *LocalService::get();
    const auto item = service.item(lineageOf(urn));
    if (!item)
        return MissingLinkData{unknown};
    const auto project = service.project(item->projectId);
    if (!project)
        return MissingLinkData{deletedProject};
    if (project->archived)
        return MissingLinkData{archivedProject};
    if (isInTrash(*item))
        return MissingLinkData{softDeleted};
    if (service.role(item->folderId) == Store::Role::none)
        return MissingLinkData{service.role(project->id) == Store::Role::none ? projectPermission
                                                                              : folderPermission};
    return {};
}

std::vector<std::shared_ptr<LinkInfo>> missingLinks(const Document& document) {
    std::vector<std::shared_ptr<LinkInfo>> missing;
    for (const auto& [name, link] : document.linkMgr()->allLinkInfos()) {
        const bool needed = link->linkType() == LinkInfo::reference || link->linkType() == LinkInfo::optional;
        if (needed && link->status() != LinkInfo::resolved)
            missing.push_back(link);
    }
    return missing;
}

IString missingReasonAndActionUIString(const MissingLinkData& link) {
    struct Reason {
        int reason;
        const char* key;
        const char* text;
    };
    static constexpr Reason reasons[] = {
        {LinkMgmtType::archivedProject, "MissingArchived",
         "Its project is archived. Restore the project, then try again."},
        {LinkMgmtType::projectPermission, "MissingProjectAccess",
         "You are not a member of its project. Request access to the project."},
        {LinkMgmtType::softDeleted, "MissingInTrash", "It is in the trash. Restore it, then try again."},
        {LinkMgmtType::accessRequested, "MissingRequested",
         "You have requested access to it. Wait until the request is granted."},
        {LinkMgmtType::deleted, "MissingDeleted", "It was deleted. Choose another source design."},
        {LinkMgmtType::folderPermission, "MissingFolderAccess",
         "You have no access to its folder. Ask an administrator of the project for it."},
        {LinkMgmtType::deletedProject, "MissingDeletedProject",
         "Its project was deleted. Choose another source design."},
    };
    for (const Reason& each : reasons) {
        if (link.reason == each.reason)
            return StringTable::getLocalizedString("KsData", each.key, each.text);
    }
    return StringTable::getLocalizedString("KsData", "MissingUnknown",
                                           "It can't be loaded now. Try again later.");
}

bool buComputeNeeded(const Document* document) {
    std::set<const Document*> seen;
    const std::function<bool(const Document*)> waits = [&](const Document* design) {
        if (!seen.insert(design).second)
            return false;
        const LinkInfos& links = design->linkMgr()->allLinkInfos();
        return std::any_of(links.begin(), links.end(), [&](const auto& entry) {
            const LinkInfo& link = *entry.second;
            if (link.linkType() == LinkInfo::own || link.linkType() == LinkInfo::derived)
                return false;
            const Document* target = link.toDocument();
            return !target || waits(target);
        });
    };
    return document && waits(document);
}

}  // namespace Ks::MissingXRefUtil
