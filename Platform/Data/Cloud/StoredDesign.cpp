/*
 * Resolves a URN to one stored version, reads it with the designs it references, and describes the
 * result as a link. load() has to come first: it sets the lineage, version and name that link()
 * uses. Native files go through loadComponent(), which calls itself for referenced designs and
 * records what it read in `documents_`; files of other programs go through translate() and leave
 * that map untouched. Errors are collected in a Status on the way, so one missing component
 * doesn't keep the others from loading.
 */
#include "Platform/Data/Cloud/StoredDesign.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/FileKinds.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DesignLimits.h"
#include "Platform/Data/Documents/Translator.h"
#include "Platform/Data/Service/LocalService.h"

namespace Ks {

namespace {

IString text(const char* key, const char* otherwise) {
    return StringTable::getLocalizedString("KsData", key, otherwise);
}

/// Returns the item and the version for a URN. If it isn't available, returns nothing and adds the reason to
/// `status`.
std::optional<std::pair<Store::Item, HString>> find(const HString& urn, Status& status) {
    const bool exact = Store::isVersionId(urn);
    const auto item = LocalService::get()->item(exact ? Store::lineageOfVersion(urn) : urn);
    const auto missing = MissingXRefUtil::whyMissing(urn);
    // Tested only for an item that is otherwise available, so that a deleted version gets its own
    // message instead of the one for a missing design.
    if (item && !missing && exact && !LocalService::get()->version(urn)) {
        status.addError(DesignStates::get()->ask(item->id).name + L" v" +
                            std::to_wstring(Store::numberOfVersion(urn)) + L": " +
                            text("VersionDeleted", "This version was deleted. Choose another one."),
                        "NOT_FOUND");
        return {};
    }
    // A lineage becomes its tip version here, so callers continue with a version id in both cases.
    if (item && !missing)
        return std::pair(*item, exact ? urn : item->tipVersionId());
    const DesignState state = item ? DesignStates::get()->ask(item->id) : DesignState();
    status.addError((item ? state.shownName(ToIString(item->name)) + L": " : IString()) +
                        MissingXRefUtil::missingReasonAndActionUIString(
                            missing.value_or(MissingXRefUtil::MissingLinkData())),
                    "NOT_FOUND");
    return {};
}

StrongRef<Document> translate(const Store::Item& item, const HString& version, Status& status) {
    // Translators are chosen by the file's extension, which stored contents don't have.
    const TemporaryFile file(item.extension);
    const IString path = ToIString(file.path());
    // The path alone decides, so nothing is fetched for a file that no translator can read.
    const Translator* const translator = TranslatorFileRecognizer().translator(path);
    if (translator)
        status += LocalService::get()->fetch(version, file.path());
    else
        status.addError(text("NoTranslator", "Files of this kind can't be read: ") + ToIString(item.name),
                        "UNKNOWN_FORMAT");
    // An OK status implies that there is a translator, since its absence was added as an error
    // above.
    return status.isOk() ? translator->toDesign(path, status) : StrongRef<Document>();
}

/// Says which component can't be loaded, and why. The error of `find` has no name if the service doesn't know
/// the design.
IString whyIncomplete(const LinkInfo& link, const Status& error) {
    // An "INCOMPLETE" error comes from a deeper level and already went through here. If A contains
    // B and B lacks C, the text made for C in B is passed on unchanged in A, without B's name in
    // front.
    if (error.matchingError("INCOMPLETE") || LocalService::get()->item(ToHString(link.lineageId())))
        return error.toString();
    return DesignStates::get()->shownName(link) + L": " +
           (link.lineageUrn().empty() ? text("ComponentInNoProject",
                                             "It is in no project. Choose Save As and Replace in its menu in "
                                             "the browser, then save the assembly.")
                                      : error.toString());
}

}  // namespace

Status StoredDesign::load(const HString& urn, const Store::Composition& shown) {
    Status status;
    const auto found = find(urn, status);
    if (!found)
        return status;
    lineage_ = found->first.id;
    version_ = found->second;
    name_ = DesignStates::get()->ask(found->first.id).name;
    isForeign_ = !CloudFileUtility::isNativeFile(found->first.mimeType);
    const auto saved = EarlierVersions::compositionOf(version_);
    const bool isNewest = saved.isNewest();
    // `shown` is ignored for an earlier version. `followed_` is then the default composition
    // instead of `saved`, so link() doesn't follow components that `saved` has fixed.
    followed_ = isNewest ? shown : Store::Composition();
    document_ = isForeign_ ? translate(found->first, version_, status)
                           : loadComponent(version_, isNewest ? shown : saved, status);
    // Each component was checked when it was loaded, but an assembly can use the same component many times,
    // so the whole can still be too large.
    if (document_ && !isForeign_)
        status += DesignLimits::check(*document_->activeAsset(), name_);
    return status;
}

Document* StoredDesign::loadComponent(const HString& urn, const Store::Composition& composition,
                                      Status& status) {
    const auto found = find(urn, status);
    if (!found)
        return nullptr;
    // The entry is made before the file is read and before the recursion. A component used ten
    // times with the same composition is read once, and a design that reaches itself again with
    // the same composition ends here. If reading failed, later uses get null without a second
    // error.
    const auto [known, isNew] = documents_.try_emplace({found->second, composition});
    if (!isNew)
        return known->second.get();
    known->second = DesignFile::read(ToIString(LocalService::get()->content(found->second)), status);
    Document* const document = known->second.get();
    for (const auto& [name, link] : document ? document->linkMgr()->allLinkInfos() : LinkInfos()) {
        if (link->linkType() != LinkInfo::reference)
            continue;
        // Collects the errors of this component alone, so that those already in `status` aren't
        // wrapped again.
        Status own;
        const auto shown = EarlierVersions::shownThrough(*link, composition);
        link->resolveToDocument(loadComponent(shown.urn, shown.below, own));
        // A cancellation is passed on as it is, since callers couldn't recognize it as an
        // "INCOMPLETE" error.
        if (LongWork::wasCancelled(own)) {
            status += own;
        } else if (own.isError()) {
            for (const StatusCode& code : own.codes())
                status.addError(whyIncomplete(*link, code), "INCOMPLETE");
        }
    }
    // Not null even if components failed: their links were resolved to null, and `status` has the
    // reasons.
    return document;
}

std::shared_ptr<LinkInfo> StoredDesign::link(int linkType) const {
    auto link = std::make_shared<LinkInfo>();
    link->name(ToIString(lineage_));
    link->lineageId(ToIString(lineage_));
    link->lineageUrn(ToIString(lineage_));
    link->versionUrn(ToIString(version_));
    link->linkType(linkType);
    link->nonVeltraCADFile(isForeign_);
    link->status(LinkInfo::resolved);
    link->attributeValue(LinkUtility::DocDisplayNameAttribute, name_);
    std::vector<HString> kept{version_};
    for (const auto& [shown, document] : documents_) {
        // The same version can be in the map under several compositions. Comparing with
        // `followed_` admits it at most once, and leaves out components that appear only below an
        // earlier version with a composition of its own. `version_` is already the first element.
        if (const auto& [version, composition] = shown; composition == followed_ && version != version_)
            kept.push_back(version);
    }
    link->keptVersions(std::move(kept));
    return link;
}

}  // namespace Ks
