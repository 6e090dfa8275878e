#include "Platform/Data/Cloud/NewerWork.h"

#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Service/LocalService.h"

namespace Ks {

namespace {

using Link = std::shared_ptr<LinkInfo>;

class Search {
public:
    Search(const Document& open, bool isForAll) : open_(open), isForAll_(isForAll) {}

    std::vector<NewerWork> run() {
        way_ = {open_.displayName()};
        lookAt(open_);
        return std::move(found_);
    }

private:
    void lookAt(const Document& holder) {
        if (!seen_.insert(&holder).second)
            return;
        for (const auto& [name, link] : holder.linkMgr()->allLinkInfos()) {
            if (link->keepsGeometry())
                lookAtGeometry(link, &holder == &open_);
            else if (const Document* const component = link->toDocument())
                lookAtComponent(link, *component);
        }
    }

    void lookAtComponent(const Link& link, const Document& component) {
        const HString lineage = ToHString(component.lineageId());
        const bool isRow = Store::isConfigurationFolder(ToHString(component.parentFolderUrn()));
        const bool isOlder = !component.isCloudTipVersion();
        way_.push_back(component.displayName());
        // This runs after each change, so the state of a component is only determined if it can be outdated.
        if (isOlder || isRow) {
            const DesignState state = DesignStates::get()->of(*link);
            if (state.has(DesignState::newerVersion) && !state.isMissing())
                add(NewerWork::update, link, lineage);
            else if (isForAll_ && isOlder)
                add(NewerWork::none, link, lineage);
        }
        if (isForAll_ && isRow && !EarlierVersions::isPinned(*link))
            lookAtSource(link, lineage);
        lookAt(component);
        way_.pop_back();
    }

    /// `isOwn` tells whether the open design itself keeps the geometry.
    void lookAtGeometry(const Link& link, bool isOwn) {
        if (!isForAll_ && (!isOwn || open_.isReadOnly()))
            return;
        const HString source = ToHString(link->lineageId());
        const IString holder = way_.back();
        way_.push_back(DesignStates::get()->shownName(*link));
        const auto newer = DesignStates::get()->newerSources(*link);
        for (const HString& lineage : newer) {
            add(isOwn ? NewerWork::update : NewerWork::updateBetween, link, lineage);
            if (lineage != source)
                found_.back().way.push_back(found_.back().name);
            if (!isOwn)
                found_.back().name = holder;
        }
        if (isForAll_) {
            lookAtSource(link, source);
            for (const HString& version : link->keptVersions()) {
                if (const HString lineage = Store::lineageOf(version); lineage != source)
                    lookForDeleted(link, lineage);
                // If the source itself is newer, it may have been updated meanwhile.
                if (newer.empty())
                    lookInside(version, source);
            }
        }
        way_.pop_back();
    }

    /// Looks for derived geometry in a stored version that needn't be open.
    void lookInside(const HString& version, const HString& source) {
        const auto* const service = LocalService::get();
        if (!std::ranges::count(service->references(version), "DERIVED", &Store::Reference::kind) ||
            !seenVersions_.insert(version).second)
            return;
        const HString lineage = Store::lineageOf(version);
        if (lineage != source)
            way_.push_back(DesignStates::get()->ask(lineage).name);
        for (const Link& link : LinkMgr::readLinksFromDisk(ToIString(service->content(version)))) {
            if (link->linkType() == LinkInfo::derived)
                lookAtGeometry(link, false);
        }
        if (lineage != source)
            way_.pop_back();
    }

    /// Looks for work that can't be shown, since the service doesn't have it or never will.
    void lookAtSource(const Link& link, const HString& lineage) {
        if (const IString lacking = CloudService::whatProjectLacks(lineage); !lacking.empty())
            add(NewerWork::store, link, lineage, lacking);
        lookForDeleted(link, lineage);
    }
    void lookForDeleted(const Link& link, const HString& lineage) {
        const DesignState state = DesignStates::get()->of(lineage);
        if (state.has(DesignState::deletedConfiguration))
            add(NewerWork::replace, link, lineage, state.reason());
    }

    void add(NewerWork::Remedy remedy, const Link& link, const HString& lineage, const IString& reason = {}) {
        const DesignState state = DesignStates::get()->of(lineage);
        // What waits for its upload becomes the next version.
        const int version = state.latestVersion + int(state.has(DesignState::waitingForUpload));
        found_.push_back({remedy, link, Store::versionId(lineage, version), state.name, reason, way_});
    }

    const Document& open_;
    const bool isForAll_;
    std::vector<IString> way_;
    std::set<const Document*> seen_;
    std::set<HString> seenVersions_;
    std::vector<NewerWork> found_;
};

}  // namespace

std::vector<NewerWork> NewerWork::toUpdate(const Document& open) {
    return Search(open, false).run();
}

std::vector<NewerWork> NewerWork::all(const Document& open) {
    return Search(open, true).run();
}

}  // namespace Ks
