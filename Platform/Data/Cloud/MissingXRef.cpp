/*
 * Tells why a design is unavailable and which links of an open document lack their target. A
 * reason is looked up among the registered mocks first and only then in DesignStates; both are
 * asked by lineage, so that the versions of a design share one answer. The functions that go
 * through links use different tests: `missingLinks` goes by the status of a link,
 * `buComputeNeeded` by whether its document is there.
 */
#include "Platform/Data/Cloud/MissingXRef.h"

#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/LocalService.h"

namespace Ks::MissingXRefUtil {

namespace {

// Created on first use and never deleted, so it remains usable while other static objects are
// destroyed at exit. Whoever touches the map has to hold the mutex.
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
    Mocks::get().byLineage[Store::lineageOf(urn)] = data;
}

std::optional<MissingLinkData> MissingXRefMockHelper::find(const HString& urn) {
    const std::lock_guard lock(Mocks::get().mutex);
    const auto found = Mocks::get().byLineage.find(Store::lineageOf(urn));
    return found == Mocks::get().byLineage.end() ? std::nullopt : std::optional(found->second);
}

void MissingXRefMockHelper::clear() {
    const std::lock_guard lock(Mocks::get().mutex);
    Mocks::get().byLineage.clear();
}

bool isInTrash(const Store::Item& item) {
    // Designs still show a configuration whose row was deleted, but not one whose configured design is in the
    // trash.
    if (Store::isConfigurationFolder(item.folderId)) {
        const auto design = LocalService::get()->item(Store::designOfConfigurations(item.folderId));
        // A configured design that isn't found counts as not being in the trash.
        return design && design->trashed;
    }
    return item.trashed;
}

std::optional<MissingLinkData> whyMissing(const HString& urn) {
    if (const auto mocked = MissingXRefMockHelper::find(urn))
        return mocked;
    return DesignStates::get()->ask(Store::lineageOf(urn)).whyMissing();
}

std::vector<std::shared_ptr<LinkInfo>> missingLinks(const Document& document, bool withComponents) {
    std::vector<std::shared_ptr<LinkInfo>> missing;
    if (withComponents) {
        // The nested call leaves `withComponents` at false, so each listed component adds just its
        // own links. They precede those of the document itself.
        for (const Document* each :
             Utility::getTopologicallySortedChildren(const_cast<Document*>(&document), false))
            std::ranges::move(missingLinks(*each), std::back_inserter(missing));
    }
    for (const auto& [name, link] : document.linkMgr()->allLinkInfos()) {
        const bool needed = link->linkType() == LinkInfo::reference || link->linkType() == LinkInfo::optional;
        if (needed && link->status() != LinkInfo::resolved)
            missing.push_back(link);
    }
    return missing;
}

IString missingReasonAndActionUIString(const MissingLinkData& link) {
    return DesignState(link).reason();
}

bool buComputeNeeded(const Document* document) {
    std::set<const Document*> seen;
    const std::function<bool(const Document*)> waits = [&](const Document* design) {
        // Ends cycles and repeated visits. Returning false loses nothing, since a hit stops the
        // whole search at once through `any_of`.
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
