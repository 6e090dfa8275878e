#include "Platform/Data/Cloud/NewerWork.h"

#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/LostVersions.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Service/LocalService.h"

#include <boost/format.hpp>

namespace Ks {

namespace {

using Link = std::shared_ptr<LinkInfo>;

IString text(const char* key, const char* english) {
    return StringTable::getLocalizedString("KsData", key, english);
}

class Search {
public:
    Search(const Document& open, bool isForAll)
        : open_(open), isForAll_(isForAll), isFixed_(EarlierVersions::isEarlierVersion(open)) {
        if (isForAll)
            lost_ = CloudService::recoverableDesigns();
        if (isFixed_)
            whyFixed_ = text("ShownAsThen", "An earlier version shows its components as they were then.");
    }

    std::vector<NewerWork> run() {
        way_ = {isForAll_ ? DesignStates::get()->shownName(open_) : IString()};
        lookAt(open_);
        return std::move(found_);
    }

private:
    void lookAt(const Document& holder) {
        if (!seen_.insert(&holder).second)
            return;
        for (const auto& [name, link] : holder.linkMgr()->allLinkInfos()) {
            if (isForAll_)
                lookUp(*link);
            if (link->keepsGeometry()) {
                way_.back() = DesignStates::get()->shownName(holder);
                if (&holder == &open_)
                    lookAtGeometry(link, {});
                else
                    lookAtGeometry(link, toSave(DesignStates::get()->of(holder)));
            } else if (const Document* const component = link->toDocument()) {
                lookAtComponent(link, holder, *component);
            } else if (isForAll_ && link->linkType() != LinkInfo::own) {
                way_.push_back(DesignStates::get()->shownName(*link));
                add(NewerWork::none, link, ToHString(link->lineageId()),
                    DesignStates::get()->of(*link).reason());
                way_.pop_back();
            }
        }
    }

    /// A slow service would report only later that there is newer work.
    static void lookUp(const LinkInfo& link) {
        DesignStates::get()->ask(ToHString(link.lineageId()));
        for (const HString& version : link.keptVersions())
            DesignStates::get()->ask(Store::lineageOf(version));
    }

    /// Whether the newest version of one of the holders refers to the design.
    static bool isUsedBy(const std::vector<HString>& holders, const HString& design) {
        return std::ranges::any_of(
            LocalService::get()->usedBy(design), [&](const Store::Reference& reference) {
                return std::ranges::count(holders, Store::lineageOf(reference.fromVersionId),
                                          &Store::lineageOf) > 0;
            });
    }

    /// Returns the name of the separate copy with the user's changes that an update shows in place of a
    /// component, since a colleague has converted that. Empty if there is none. Inside another component, an
    /// update shows it only if the newest version of that one does.
    IString copyToShow(const Document& holder, const Document& component) const {
        const HString copy = Store::lineageOf(EarlierVersions::separateCopyOf(component));
        if (copy.empty() || (&holder != &open_ && !isUsedBy({ToHString(holder.lineageId())}, copy)))
            return {};
        return (isForAll_ ? DesignStates::get()->ask(copy) : DesignStates::get()->of(copy)).name;
    }

    void lookAtComponent(const Link& link, const Document& holder, const Document& component) {
        const bool isRow = Store::isConfigurationFolder(ToHString(component.parentFolderUrn()));
        const bool isOlder = !CloudService::hasNewestWork(component);
        way_.push_back(isForAll_ ? DesignStates::get()->shownName(component) : IString());
        // This runs after each change, so the state of a component is only determined if it can be outdated.
        if (isOlder || isRow) {
            const HString version = Store::versionId(ToHString(component.lineageId()),
                                                     Store::numberOfVersion(ToHString(component.url())));
            const DesignState state = DesignStates::get()->of(*link);
            if (state.has(DesignState::newerVersion) && !state.isMissing()) {
                add(NewerWork::update, link, version);
                if (const IString copy = copyToShow(holder, component); !copy.empty())
                    found_.back().name = found_.back().way.back() = copy;
            } else if (isForAll_ && state.latestVersion > Store::numberOfVersion(version)) {
                const bool isChosen = isFixed_ || !state.has(DesignState::newerVersion);
                add(whileMissing(state, isChosen), link, version, isChosen ? IString() : state.reason());
            }
            if (isRow && !EarlierVersions::isPinned(*link))
                lookAtSource(link, version);
        }
        const HString lineage = ToHString(component.lineageId());
        const bool isLost = lost_.contains(lineage) && !component.isRecoveredFile();
        if (!isRow && (isLost || (isForAll_ && !isFixed_ && CloudService::isRenewedByFile(lineage))) &&
            !EarlierVersions::isPinned(*link) &&
            !EarlierVersions::isBesideWorkingCopy(toPath(component.path())))
            lookAtSource(link, lineage);
        // Another program can change a file of this computer.
        if (isForAll_ && Utility::isPlainFile(component) && component.isOvertaken()) {
            add(NewerWork::update, link, ToHString(component.lineageId()));
            found_.back().name = way_.back();
        }
        const bool isPinned = EarlierVersions::isPinned(*link);
        const bool wasFixed = std::exchange(isFixed_, isFixed_ || isOlder || isPinned);
        const IString whyFixed = whyFixed_;
        if (isPinned)
            whyFixed_ = (boost::wformat(text("StaysInChosenVersion",
                                             "It stays as it was in the version that was chosen for %1%.")) %
                         way_.back())
                            .str();
        lookAt(component);
        whyFixed_ = whyFixed;
        isFixed_ = wasFixed;
        way_.pop_back();
    }

    /// `between` is the state of the design that has to be saved with newer geometry before the open one can
    /// show that. Empty if the open one keeps the geometry itself.
    void lookAtGeometry(const Link& link, const std::optional<DesignState>& between) {
        const HString source = ToHString(link->lineageId());
        const DesignState state = DesignStates::get()->of(source);
        const bool isSavable =
            between ? !between->isMissing() && !between->isReadOnly() : !open_.isReadOnly();
        // Notices only ask for what the user can do.
        if (!isForAll_ && (isFixed_ || !isSavable || state.isMissing()))
            return;
        const bool isShownFixed = isFixed_ || (between && between->has(DesignState::deletedConfiguration));
        const bool wasFixed = std::exchange(isFixed_, isShownFixed || state.isMissing());
        const IString holder = way_.back();
        way_.push_back(DesignStates::get()->shownName(*link));
        auto overtaken = DesignStates::get()->overtakenVersions(*link, isForAll_);
        // An update doesn't show parts that newer versions of assemblies have removed or replaced.
        std::set<HString> parts;
        for (const HString& version : overtaken) {
            for (const Store::Reference& reference : LocalService::get()->references(version))
                parts.insert(reference.toItemId);
        }
        std::erase_if(overtaken, [&](const HString& version) {
            const HString part = Store::lineageOf(version);
            return parts.contains(part) && !isUsedBy(link->keptVersions(), part);
        });
        // A missing source is reported once, and not for each of its parts that have newer versions.
        if (state.isMissing() && !overtaken.empty())
            overtaken = {source};
        // While a component of the source is missing, the other ones can't be updated either.
        const HString missing =
            isForAll_ && !between && !overtaken.empty() ? CloudService::missingComponent(source) : HString();
        const IString whyNot =
            missing.empty() ? IString()
                            : nameOfPart(*link, missing) + L": " + DesignStates::get()->of(missing).reason();
        bool canBeUpdated = false;
        for (const HString& version : overtaken) {
            const DesignState lacking =
                state.isMissing() ? state : DesignStates::get()->of(Store::lineageOf(version));
            const auto remedy = lacking.isMissing() ? whileMissing(lacking, isShownFixed)
                                : !between          ? NewerWork::update
                                : isFixed_          ? NewerWork::none
                                                    : NewerWork::updateBetween;
            canBeUpdated |= !lacking.isMissing();
            add(remedy, link, version, lacking.isMissing() ? lacking.reason() : whyNot);
            if (lacking.isMissing())
                found_.back().name = nameOfPart(*link, version);
            else if (between)
                found_.back().name = between->name.empty() ? holder : between->name;
        }
        lookAtSource(link, source);
        const bool answersAtOnce = LocalService::get()->answersAtOnce("collaboration");
        for (const HString& version : link->keptVersions()) {
            if (Store::lineageOf(version) != source)
                lookForDeleted(link, version);
            // An update may bring newer versions of these, which can be up to date.
            if (!canBeUpdated && (isForAll_ || answersAtOnce))
                lookInside(version, source);
        }
        isFixed_ = wasFixed;
        way_.pop_back();
    }

    /// The remedy for newer work on a missing design. `isFixed` says that the older state is shown anyway.
    static NewerWork::Remedy whileMissing(const DesignState& state, bool isFixed) {
        return isFixed || state.isDeleted() ? NewerWork::none : NewerWork::restore;
    }

    /// Returns the state of the design that has to be saved to change this one. A configuration changes with
    /// its configured design, until it is deleted.
    static DesignState toSave(const DesignState& shown) {
        return shown.configuredDesignUrn.empty() || shown.has(DesignState::deletedConfiguration)
                   ? shown
                   : DesignStates::get()->of(shown.configuredDesignUrn);
    }

    /// The user may never have seen the name of a part that is closed to him. Then this returns the name that
    /// is stored with the design that contains it.
    static IString nameOfPart(const LinkInfo& link, const HString& version) {
        const HString part = Store::lineageOf(version);
        IString name = DesignStates::get()->of(part).name;
        for (const HString& kept : name.empty() ? link.keptVersions() : std::vector<HString>()) {
            for (const Store::Reference& reference : LocalService::get()->references(kept)) {
                if (reference.toItemId == part)
                    name = ToIString(reference.name);
            }
        }
        return name;
    }

    /// Looks for derived geometry in a stored version that needn't be open.
    void lookInside(const HString& version, const HString& source) {
        const auto* const service = LocalService::get();
        if (!std::ranges::count(service->references(version), "DERIVED", &Store::Reference::kind) ||
            !seenVersions_.emplace(version, isFixed_).second)
            return;
        const HString lineage = Store::lineageOf(version);
        const DesignState state = DesignStates::get()->ask(lineage);
        if (lineage != source)
            way_.push_back(state.name);
        for (const Link& link : LinkMgr::readLinksFromDisk(ToIString(service->content(version)))) {
            if (link->linkType() == LinkInfo::derived)
                lookAtGeometry(link, toSave(state));
        }
        if (lineage != source)
            way_.pop_back();
    }

    /// Looks for work that can't be shown, since the service doesn't have it or never will.
    void lookAtSource(const Link& link, const HString& urn) {
        if (const IString lacking = isForAll_ ? CloudService::whatProjectLacks(urn) : IString();
            !lacking.empty())
            add(showsLost(*link) ? NewerWork::recover : NewerWork::store, link, urn, lacking);
        lookForDeleted(link, urn);
    }
    /// Geometry from a version that the service has lost names only the lineage.
    static bool showsLost(const LinkInfo& link) {
        return std::ranges::any_of(link.keptVersions(), [](const HString& kept) {
            return !Store::isVersionId(kept) && CloudService::canRecoverNewest(kept);
        });
    }
    void lookForDeleted(const Link& link, const HString& urn) {
        // Nobody can put another configuration into a read-only design.
        if (!isForAll_ && (open_.isReadOnly() || isFixed_))
            return;
        const HString design = Store::lineageOf(urn);
        const DesignState state = DesignStates::get()->of(design);
        // An update may remove the configuration from the geometry.
        const auto isLeft = [&] {
            return !link->keepsGeometry() || design == ToHString(link->lineageId()) ||
                   isUsedBy(link->keptVersions(), design);
        };
        if (state.has(DesignState::deletedConfiguration) && isLeft())
            add(isFixed_ ? NewerWork::none : NewerWork::replace, link, urn, state.reason());
    }

    /// `urn` is the version that is shown, or the lineage.
    void add(NewerWork::Remedy remedy, const Link& link, const HString& urn, const IString& reason = {}) {
        const HString lineage = Store::lineageOf(urn);
        const DesignState state = DesignStates::get()->of(lineage);
        // What waits for its upload becomes the next version.
        const int newest = std::max(state.latestVersion, Store::numberOfVersion(urn) + 1);
        found_.push_back({remedy, link, Store::versionId(lineage, newest), state.name, reason, way_});
        if (remedy == NewerWork::none)
            found_.back().whyFixed =
                EarlierVersions::isPinned(*link)
                    ? text("StaysAtChosenVersion", "It stays at the version that was chosen for it.")
                    : whyFixed_;
        if (link->keepsGeometry() && lineage != ToHString(link->lineageId()))
            found_.back().way.push_back(nameOfPart(*link, urn));
    }

    const Document& open_;
    const bool isForAll_;
    /// Whether the open design wouldn't show what is updated or replaced here, since it is an earlier
    /// version, or a design that leads here is missing, a deleted configuration, or shown in an older
    /// version.
    bool isFixed_;
    /// What `NewerWork::whyFixed` is here.
    IString whyFixed_;
    std::set<HString> lost_;
    std::vector<IString> way_;
    std::set<const Document*> seen_;
    /// Versions with the value of `isFixed_`.
    std::set<std::pair<HString, bool>> seenVersions_;
    std::vector<NewerWork> found_;
};

}  // namespace

std::vector<NewerWork> NewerWork::forNotice(const Document& open) {
    return Search(open, false).run();
}

std::vector<NewerWork> NewerWork::all(const Document& open) {
    return Search(open, true).run();
}

}  // namespace Ks
