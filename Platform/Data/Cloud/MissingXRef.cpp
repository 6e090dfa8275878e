#include "Platform/Data/Cloud/MissingXRef.h"

#include "Platform/Base/StringTable.h"
#include "Platform/Data/Documents/Links.h"

namespace Ks::MissingXRefUtil {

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
            if (link.linkType() == LinkInfo::own)
                return false;
            const Document* target = link.toDocument();
            return !target || waits(target);
        });
    };
    return document && waits(document);
}

}  // namespace Ks::MissingXRefUtil
