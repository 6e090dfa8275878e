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

void removeUnusedLinks(const Document& document, const std::set<HString>& names) {
    // A drawing belongs to its design even without views.
    if (document.findAsset(drawingAssetType))
        return;
    for (const HString& name : names) {
        const auto link = document.linkMgr()->linkInfo(ToIString(name));
        const Document* const target = link ? link->toDocument() : nullptr;
        // What was changed inside a component is saved together with the design that showed it.
        const bool hasChanges = target && target->isOnDisk() && target->isDirty();
        if (link && !hasChanges && !isUsed(document, name))
            document.linkMgr()->removeLink(link->name());
    }
}

}  // namespace Ks::LinkUsers
