/*
 * Links a design to other saved designs, as the source of a drawing, as derived geometry or as a
 * new component, and brings such links up to date. A source goes through `fetch`, which loads it
 * as long work that the user can cancel, and drawings go through `fetchViews`, which can also
 * restore a missing source. `derive` and `update` change the open document in one transaction,
 * which starts only after the sources are loaded, so that a failed or cancelled load leaves it as
 * it was. `savedVersion` and `checkIsStored` find out first whether the project has the user's
 * newest work. Both may wait for uploads and need the user-interface thread.
 */
#include "Platform/Data/Cloud/LinkedDesigns.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Cloud/StoredDesign.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/LocalService.h"

#include <boost/format.hpp>

namespace Ks::LinkedDesigns {

namespace {

/// The workflows, as numbered by the dialogs that explain why a design can't be used.
enum Workflow { insertDesign = 2, createDrawing = 3 };

IString text(const char* key, const char* otherwise) {
    return StringTable::getLocalizedString("KsData", key, otherwise);
}

CloudBrowser::AggregatorUIHelperInterface& user() {
    return *CloudBrowser::Aggregator::get()->getUIHelperInterface();
}

/// If a drawing can't show its source because that one or its components are missing, tells the user, and
/// offers to restore the source or to open it. Returns whether the source has been restored.
bool isRestored(const HString& urn, const StoredDesign& source, Status& status) {
    // Stays empty on success and for other errors, such as a cancelled or offline load, which ends
    // the loop in `fetchViews`. With INCOMPLETE the source itself was found but not all it refers
    // to, so there is no need to ask why it is missing.
    std::optional<MissingXRefUtil::MissingLinkData> missing;
    if (status.matchingError("INCOMPLETE"))
        missing = {LinkMgmtType::unresolvedReferences};
    else if (status.matchingError("NOT_FOUND"))
        missing = MissingXRefUtil::whyMissing(urn);
    // For a deleted source no dialog opens here. The error stays unreported and goes back to the
    // caller.
    if (!missing || DesignState(*missing).isDeleted())
        return false;
    // The dialog explains the error, so it is marked as reported for the callers that get this
    // status back.
    status.reported(true);
    return user().showBlockDialogForDrawing(createDrawing, source.name(), *missing, ToIString(urn), urn);
}

/// Loads the design whose geometry is needed. If `views` isn't null, also draws its views. A new drawing or
/// derived component takes the configuration that a configured design shows, and keeps to it when another row
/// is activated.
Status fetch(const HString& urn, StoredDesign& source, std::vector<LinkedGeometry::View>* views,
             bool isNew = true, const Store::Composition& shown = {}) {
    // Checked before the long work starts. `update` recognizes this code and stops, as each
    // further source would fail in the same way.
    if (!CloudBrowser::Browser::get()->isOnline())
        return StatusCode::makeError(
            text("SourceOffline", "You are working offline. Go online, then try again."),
            Network::EC::eOfflineState);
    Status status;
    const bool finished = LongWork::run(text("FetchingSource", "Reading the design"), [&](Progress&) {
        status = LocalService::get()->answer("download");
        // An existing link passes its own urn and so keeps its configuration. Only a new one asks
        // which configuration is shown now.
        if (status.isOk())
            status = source.load(isNew ? Store::shownConfiguration(urn) : urn, shown);
        if (status.isOk() && views)
            *views = LinkedGeometry::drawViews(source.document());
    });
    // An error that was found before the user cancelled matters more than the cancellation, so it
    // is returned instead.
    if (!finished && status.isOk())
        return LongWork::cancelled();
    return status;
}

/// Does the same for a drawing, and goes on after the user has restored a missing source.
Status fetchViews(const HString& urn, StoredDesign& source, std::vector<LinkedGeometry::View>& views,
                  bool isNew, const Store::Composition& shown = {}) {
    Status status = fetch(urn, source, &views, isNew, shown);
    // Each round starts with an empty source, so that nothing of the failed load remains. The
    // views need no reset, since `fetch` fills them only after a successful load.
    while (isRestored(urn, source, status)) {
        source = {};
        status = fetch(urn, source, &views, isNew, shown);
    }
    return status;
}

/// Says which component an open assembly still shows with the user's changes, although the assembly in the
/// project shows the configuration to which a colleague has converted it. Empty if there is none.
IString convertedComponent(Document& assembly) {
    // The assembly is added to its children, so that its own links are searched as well as those
    // of its subassemblies.
    auto holders = Utility::getTopologicallySortedChildren(&assembly);
    holders.push_back(&assembly);
    for (const Document* const holder : holders) {
        for (const auto& [name, link] : holder->linkMgr()->allLinkInfos()) {
            // Links that keep geometry, as derived ones and drawings do, don't show the
            // component's document itself, so they are passed over, as are components without a
            // document.
            const Document* const component = link->keepsGeometry() ? nullptr : link->toDocument();
            const HString copy = component ? EarlierVersions::separateCopyOf(*component) : HString();
            if (!copy.empty() && !CloudService::lacksOnlyLinks(*holder))
                return (boost::wformat(
                            text("ComponentInCopy",
                                 "A component was converted to a configured design, and your "
                                 "changes to it are in \"%1%\" now. Choose Update References, then "
                                 "save.")) %
                        DesignStates::get()->ask(Store::lineageOf(copy)).name)
                    .str();
        }
    }
    return {};
}

}  // namespace

// Returns the version in the project that the open design shows, or an empty string if its last
// save hasn't arrived there. `problem` can be null if the caller doesn't need the reason.
HString savedVersion(const Document& design, Status* problem) {
    const HString lineage = ToHString(design.lineageId());
    // This blocks the window, so that the user can't start the same command again meanwhile.
    Status wait;
    const auto last = CloudService::awaitLastSave(lineage, wait);
    // The open version counts only if the last save is in the project. Otherwise it would stand
    // for older work than the user has saved.
    const auto file = last.isInProject() ? EarlierVersions::openVersion(design) : nullptr;
    const HString version = file ? file->versionUrn : HString();
    // An error of the wait, such as the user's cancellation, explains the empty result by itself.
    // It is dropped if a version was found anyway.
    if (problem && version.empty() && wait.isError()) {
        *problem += wait;
    } else if (problem && version.empty()) {
        const IString message = text("NotArrived", "%1% has not arrived in its project yet. %2%");
        // The state says who or what holds an upload back.
        const bool isOnlyHere = !last.isInProject() && last.place != CloudService::LastSave::onItsWay;
        // A refused or unsent save is only on this computer, and `LastSave` knows what helps. A
        // save on its way, or one that has arrived without a version to show for it, is explained
        // by the design's state.
        const IString reason = isOnlyHere ? last.reason() : DesignStates::get()->of(lineage).reason();
        problem->addError((boost::wformat(message) % DesignStates::get()->shownName(design) % reason).str());
    }
    return version;
}

// Fills `drawing.views` during the load, but sets `drawing.link` only if there is something to
// draw. A design without views is an error, so a drawing with a link has at least one view.
Status draw(const HString& sourceUrn, Drawing& drawing, const Store::Composition& shown) {
    StoredDesign source;
    Status status = fetchViews(sourceUrn, source, drawing.views, true, shown);
    if (status.isOk() && drawing.views.empty())
        status.addError(text("NothingToDraw", "The design has no visible bodies to draw."));
    if (status.isOk())
        drawing.link = source.link(LinkInfo::reference);
    return status;
}

// Waits first, so that an upload that is about to end isn't reported as lacking. Each check runs
// only if the one before has found nothing, so the user gets one reason at a time, and a cancelled
// wait returns just its own error.
Status checkIsStored(const HString& lineage) {
    Status status;
    CloudService::awaitMissingSaves(lineage, status);
    IString lacking = status.isOk() ? CloudService::whatProjectLacks(lineage) : IString();
    if (Document* const open = CloudService::openWorkingCopy(lineage);
        open && status.isOk() && lacking.empty())
        lacking = convertedComponent(*open);
    if (!lacking.empty())
        status.addError(DesignStates::get()->ask(lineage).name + L": " + lacking);
    return status;
}

// Walks down the references with a stack instead of recursion. A design counts as made of itself,
// and items that the local service doesn't know are passed over.
bool isMadeOf(const HString& urn, const HString& lineageUrn) {
    // Nothing can contain a design that hasn't reached its project yet.
    if (lineageUrn.empty())
        return false;
    const auto* const service = LocalService::get();
    std::set<HString> seen;
    for (std::vector<HString> next{urn}; !next.empty();) {
        const HString design = next.back();
        next.pop_back();
        const auto item = service->item(Store::lineageOf(design));
        // Each item is looked into once, which also ends the walk if references form a circle. If
        // A uses B and C, and both use D, then D is put on the stack twice, but the second time
        // `insert` fails and it is skipped.
        if (!item || !seen.insert(item->id).second)
            continue;
        // A configuration is an item of its own, and its folder leads to its configured design. So
        // using one row of a design counts as using the design.
        if (item->id == lineageUrn || Store::designOfConfigurations(item->folderId) == lineageUrn)
            return true;
        // References belong to versions. An urn of a lineage therefore stands for its newest
        // version, while a given version is followed as it is.
        const HString version = Store::isVersionId(design) ? design : item->tipVersionId();
        for (const Store::Reference& reference : service->references(version))
            next.push_back(reference.toItemId);
    }
    return false;
}

Status derive(Document& design, const HString& sourceUrn, const Store::Composition& shown) {
    // Keeps the document alive during the waits and dialogs below, in which it could be closed.
    const StrongRef<Document> kept = &design;
    // A given version is already in the project, so there is nothing to wait for. Offline the
    // check is left out too, since `fetch` then refuses at once with the proper message.
    if (!Store::isVersionId(sourceUrn) && CloudBrowser::Browser::get()->isOnline()) {
        if (const Status status = checkIsStored(sourceUrn); status.isError())
            return status;
    }
    StoredDesign source;
    Status status = fetch(sourceUrn, source, nullptr, true, shown);
    if (status.matchingError("UNKNOWN_FORMAT")) {
        user().showManyformBlockDialog(insertDesign);
        status.reported(true);
    }
    if (status.isError())
        return status;
    const auto link = source.link(LinkInfo::derived);
    const auto former = design.linkMgr()->linkTo(link->lineageId());
    // A source that is already derived here may be derived again, but one that is linked in
    // another way, such as an inserted component, may not.
    if (link->lineageId() == design.lineageId() || (former && former->linkType() != LinkInfo::derived))
        return StatusCode::makeError(
            text("DeriveItself", "A design can't be derived from itself or from one of its components."));
    if (isMadeOf(ToHString(link->versionUrn()), ToHString(design.lineageId())))
        return StatusCode::makeError(text(
            "DeriveCircle", "This design contains parts of the open one, which can't be derived from it."));
    // Deriving the same source again keeps the name of its link. A new link must not take the name
    // of another one: if "Plate" and "Plate+" exist, it becomes "Plate++".
    if (former)
        link->name(former->name());
    while (!former && design.linkMgr()->linkInfo(link->name()))
        link->name(link->name() + L"+");
    TransactionScope step(design.transactionMgr(), text("Derive", "Derive"));
    LinkedGeometry::derive(design, link, source.document(), true);
    step.commit();
    if (source.isForeign())
        user().showManyformPreviewMessage(false);
    return status;
}

/// Whether the source has components, but nobody knows in which versions they were used.
static bool isUncertain(const LinkInfo& link) {
    // A source without components has nothing to be uncertain about, so missing kept versions
    // matter only if its version has references of the kind "XREF".
    return link.keptVersions().empty() &&
           std::ranges::any_of(LocalService::get()->references(ToHString(link.versionUrn())),
                               [](const Store::Reference& reference) { return reference.kind == "XREF"; });
}

std::vector<std::shared_ptr<LinkInfo>> outOfDateLinks(const Document& document, bool evenUncertain) {
    std::vector<std::shared_ptr<LinkInfo>> found;
    for (const auto& [name, link] : document.linkMgr()->allLinkInfos()) {
        if (link->keepsGeometry() && (DesignStates::get()->of(*link).has(DesignState::newerVersion) ||
                                      (evenUncertain && isUncertain(*link))))
            found.push_back(link);
    }
    return found;
}

/// Returns the errors with the name of the source that can't be read. Some have it already, but a missing
/// component can have the same name.
static Status withName(const LinkInfo& source, const Status& error) {
    const IString name = DesignStates::get()->shownName(source) + L": ";
    Status named;
    for (const StatusCode& code : error.codes()) {
        // For a source "Frame", the message "Frame: can't be read" stays as it is. With INCOMPLETE
        // that prefix may name the component, so the source's name is put before it again.
        const bool hasName = code.code() != "INCOMPLETE" && code.message().starts_with(name);
        named.addError(hasName ? code.message() : name + code.message());
    }
    // The new status starts without this mark, and an error that a dialog has already explained
    // would count as unreported.
    named.reported(error.reported());
    return named;
}

// Works in three steps: asks about foreign sources, loads all sources, then replaces the links in
// one transaction. Returned errors don't mean that nothing has changed, since sources that could
// be read are updated although others failed.
Status update(Document& document, bool evenUncertain) {
    const StrongRef<Document> kept = &document;
    const auto links = outOfDateLinks(document, evenUncertain);
    std::set<IString> foreign;
    for (const auto& link : links) {
        if (link->nonVeltraCADFile())
            foreign.insert(link->attributeValue(LinkUtility::DocDisplayNameAttribute));
    }
    if (!foreign.empty()) {
        bool learnMore = false;
        const bool confirmed = user().confirmManyformRecompute(foreign, learnMore);
        Analytics::Report report(L"ManyformRecompute");
        report.addAttribute(L"updated", confirmed ? L"true" : L"false");
        report.addAttribute(L"learnMore", learnMore ? L"true" : L"false");
        Analytics::trackEvent(report);
        // Declining leaves all links as they are, also those to other sources, and isn't an error.
        if (!confirmed)
            return {};
    }
    struct Newer {
        std::shared_ptr<LinkInfo> former;
        StoredDesign source;
        std::vector<LinkedGeometry::View> views;
    };
    std::vector<Newer> fetched;
    Status problems;
    for (const auto& link : links) {
        Newer newer{.former = link};
        const HString urn = ToHString(link->lineageId());
        const Status status = link->linkType() == LinkInfo::derived
                                  ? fetch(urn, newer.source, nullptr, false)
                                  : fetchViews(urn, newer.source, newer.views, false);
        // Ends the whole update before the document is changed. Other errors concern one source
        // only, so they are collected and the loop goes on.
        if (LongWork::wasCancelled(status) || status.matchingError(Network::EC::eOfflineState))
            return status;
        if (status.isOk())
            fetched.push_back(std::move(newer));
        else
            problems += withName(*link, status);
    }
    TransactionScope step(document.transactionMgr(), text("UpdateReferences", "Update References"));
    for (const auto& [former, source, views] : fetched) {
        const auto link = source.link(former->linkType());
        // The newer work may not have arrived yet.
        if (link->keptVersions() == former->keptVersions())
            continue;
        // The new link takes over the former name, under which the document knows it, even if the
        // source has been renamed since.
        link->name(former->name());
        if (link->linkType() == LinkInfo::derived) {
            LinkedGeometry::derive(document, link, source.document(), false);
        } else {
            // The link comes first, because `showViews` gets only its name.
            document.linkMgr()->addLink(link);
            LinkedGeometry::showViews(document, link->name(), views);
        }
    }
    step.commit();
    return problems;
}

// Creates an empty document of the same type and inserts it into the active asset. The returned
// pointer doesn't own the document.
Document* createInPlace(Document& design, const IString& name, const IString& folderUrn) {
    Asset* const asset = design.activeAsset();
    const StrongRef<Document> component = DesignFile::makeNew(design.documentType(), asset->assetType());
    component->setDocumentNameSilently(name);
    component->isNoUI(true);
    component->openedForReference(true);
    component->parentFolderUrn(folderUrn);
    component->contextDocumentForRWOpen(Utility::topLevelOf(&design));
    // Comes after the setters, so that the new component doesn't count as changed because of them.
    component->markDirty(false);
    DocumentMgr::get()->addNew(component);
    TransactionScope step(design.transactionMgr(), text("NewComponent", "New Component"));
    query<Comp::ComponentAssetAdapter>(asset->adapter())
        ->insert(component.get(), Comp::rootComponentOf(asset), {});
    step.commit();
    return component.get();
}

}  // namespace Ks::LinkedDesigns
