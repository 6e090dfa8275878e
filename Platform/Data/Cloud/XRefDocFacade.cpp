/*
 * Tells which version of a referenced design is in use, pages through its versions and switches to
 * another one. A facade is made from a component by `of` and remembers only the referring
 * document, the name of the link and the lineage. Whatever concerns the present use finds the link
 * again through `link()`, while the list of versions needs just the lineage.
 */
#include "Platform/Data/Cloud/XRefDocFacade.h"
#include "Platform/Data/Cloud/LastSave.h"

#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LinkedDesigns.h"
#include "Platform/Data/Cloud/Milestones.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Service/LocalService.h"

namespace Ks::Comp {

namespace {

using Record = XRefDocFacade::xRefDocVersionData;

Record recordOf(const Store::Version& version) {
    const auto author = LocalService::get()->user(version.createdBy).value_or(Store::User());
    return {.versionNumber = version.number,
            .versionUrn = version.id,
            .description = ToIString(version.description),
            .authorName = ToIString(author.name()),
            .createdTime = version.created};
}

// The milestone's description replaces that of the version. Any category but "revision" counts as
// an ordinary milestone.
Record milestoneOf(const Store::Version& version) {
    Record record = recordOf(version);
    record.name = ToIString(version.milestone);
    record.description = ToIString(version.milestoneDescription);
    record.milestoneKind = milestoneCategory(version) == "revision" ? Record::revision : Record::milestone;
    return record;
}

}  // namespace

std::shared_ptr<XRefDocFacade> XRefDocFacade::of(const Entity* object) {
    const auto* const instance = query<ComponentInstance>(const_cast<Entity*>(object));
    if (!instance || !instance->asset())
        return nullptr;
    const auto link = LinkUsers::linkOf(*instance);
    // A link whose lineage the service can't find gives null as well.
    return link && LocalService::get()->item(ToHString(link->lineageId()))
               ? std::make_shared<XRefDocFacade>(instance->asset()->document(), *link)
               : nullptr;
}

XRefDocFacade::XRefDocFacade(Document* holder, const LinkInfo& link)
    : holder_(holder), linkName_(link.name()), lineage_(ToHString(link.lineageId())) {}

// The link is looked up by name at each call rather than stored, so it can be gone by then.
// Callers must test for null.
std::shared_ptr<LinkInfo> XRefDocFacade::link() const {
    return holder_ ? holder_->linkMgr()->linkInfo(linkName_) : nullptr;
}

int XRefDocFacade::getxRefDocCurrentVersion() const {
    const auto used = link();
    if (!used)
        return -1;
    // A component that couldn't be opened shows no version, so the user can choose any.
    const Document* const shown = used->toDocument();
    // A link that keeps its geometry names the version itself; otherwise the URL of the opened
    // document tells it.
    const IString version = used->keepsGeometry() ? used->versionUrn() : shown ? shown->url() : IString();
    // Nor does one with changes that haven't arrived in its project, although its URL names the version
    // before.
    const bool isNewer = !used->keepsGeometry() && shown &&
                         (shown->isDirty() || (!CloudService::lastSaveOf(lineage_).isInProject() &&
                                               !EarlierVersions::isBesideWorkingCopy(toPath(shown->path()))));
    const int number = isNewer ? 0 : Store::numberOfVersion(ToHString(version));
    // The design will show the newest version when it is opened again, unless the user chooses to keep this
    // one. If the newest one was chosen before the later ones were lost, choosing it again ends that.
    const bool isNewest = number >= EarlierVersions::newestVersion(lineage_);
    // Say the newest version is 5 and the geometry isn't kept. Version 3 is reported if it is
    // pinned; if not, the result is -1, since opening again moves on to 5. Version 5 is reported
    // if it isn't pinned, but gives -1 while a pin remains.
    const bool isKept = used->keepsGeometry() || EarlierVersions::isPinned(*used) != isNewest;
    return number > 0 && isKept ? number : -1;
}

bool XRefDocFacade::isUpdatedAnyway() const {
    const auto used = link();
    return used && used->nonVeltraCADFile();
}

// The offset counts versions, not records, so a page can get up to twice `pageSize` records. With
// 25 versions, a page of 10 at offset 20 ends at 25 and has no next one. Records are appended to
// those already in `page`, and an error leaves it untouched.
Status XRefDocFacade::getxRefDocVersionsData(bool milestonesOnly, int pageSize, int offset,
                                             Page& page) const {
    if (const auto missing = MissingXRefUtil::whyMissing(lineage_))
        return StatusCode::makeError(MissingXRefUtil::missingReasonAndActionUIString(*missing));
    const auto all = milestonesOnly ? MilestoneDataCache::getAllMilestoneVersions(lineage_)
                                    : LocalService::get()->versions(lineage_);
    const int end = std::min(offset + pageSize, int(all.size()));
    for (int index = offset; index < end; ++index) {
        const Store::Version& version = all[std::size_t(index)];
        if (!version.milestone.empty() && CloudBrowser::MilestoneCloudUtil::enabled())
            page.records.push_back(milestoneOf(version));
        if (!milestonesOnly)
            page.records.push_back(recordOf(version));
    }
    page.hasNext = end < int(all.size());
    page.offset = end;
    return {};
}

// `holder_` can be dereferenced in the later branches, since `link()` returns null without a
// holder.
void XRefDocFacade::changeToVersion(int versionNumber, Status& status) const {
    const auto used = link();
    const HString versionUrn = Store::versionId(lineage_, versionNumber);
    if (!used)
        status.addError(StringTable::getLocalizedString("KsData", "ComponentGone",
                                                        "The component is no longer a part of the design."));
    else if (used->linkType() == LinkInfo::derived)
        status += LinkedDesigns::derive(*holder_.get(), versionUrn);
    else
        status += EarlierVersions::show(*holder_.get(), *used, versionUrn);
}

}  // namespace Ks::Comp
