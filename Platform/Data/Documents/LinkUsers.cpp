#include "Platform/Data/Documents/LinkUsers.h"

#include "Platform/Data/Documents/Links.h"

namespace Ks::LinkUsers {

static bool isUsed(const Document& document, const HString& name) {
    for (int i = 0; i < document.assets(); ++i) {
        for (const auto& [id, entity] : document.asset(i)->entities()) {
            for (const char* key : properties) {
                if (entity->get<HString>(key) == name)
                    return true;
            }
        }
    }
    return false;
}

bool isKeptForItsChanges(const Document& document, const LinkInfo& link) {
    const Document* const target = link.toDocument();
    return target && target->isOnDisk() && target->isDirty() && !isUsed(document, ToHString(link.name()));
}

void removeUnusedLinks(const Document& document, const std::set<HString>& names) {
    // A drawing belongs to its design even without views.
    if (document.findAsset(drawingAssetType))
        return;
    for (const HString& name : names) {
        const auto link = document.linkMgr()->linkInfo(ToIString(name));
        if (link && !isUsed(document, name) && !isKeptForItsChanges(document, *link))
            document.linkMgr()->removeLink(link->name());
    }
}

}  // namespace Ks::LinkUsers
