/*
 * Connects the objects that use a link with the documents at its ends. Objects name their link in
 * a property; `linkOf` finds the `LinkInfo` of an instance, and `shownName` builds on it. Nothing
 * is stored here: the functions work on documents and links, and some announce the change through
 * an event or an `EntityChange`.
 */
#include "Platform/Data/Documents/LinkUsers.h"

#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"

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

void promote(Document& document) {
    document.isNoUI(false);
    document.isNoGraphics(false);
    document.openedForReference(false);
    // The flags are set before this, so that handlers of the event find the document in its new
    // state.
    DocumentEvent event(&document, Event::after);
    DocumentEventSource::get()->fireDocumentPromotedForReadWrite(event);
}

void showAsComponent(Document& document) {
    document.openedForReference(true);
    DocumentEvent event(&document, Event::after);
    DocumentEventSource::get()->fireDocumentOpenedInBackground(event);
}

void removeUnusedLinks(const Document& document, const std::set<HString>& names) {
    // A drawing keeps the link to its design even while it has no views.
    if (document.findAsset(drawingAssetType))
        return;
    for (const HString& name : names) {
        const auto link = document.linkMgr()->linkInfo(ToIString(name));
        // Looks for the link first, since `isUsed` may go through every entity of all assets.
        if (link && !isUsed(document, name))
            document.linkMgr()->removeLink(link->name());
    }
}

std::shared_ptr<LinkInfo> linkOf(const Comp::ComponentInstance& instance) {
    // Without an external reference, the instance must not be deleted, since its `asset()` would
    // be null.
    return instance.isXDocumentRef() ? instance.linkInfo()
                                     : instance.asset()->document()->linkMgr()->linkInfo(
                                           ToIString(instance.get<HString>("derivedFrom")));
}

std::vector<std::shared_ptr<LinkInfo>> linksTo(const Document* target) {
    std::vector<std::shared_ptr<LinkInfo>> found;
    for (const Document* const document : DocumentMgr::get()->openDocuments()) {
        for (const auto& [name, link] : document->linkMgr()->allLinkInfos()) {
            if (link->toDocument() == target)
                found.push_back(link);
        }
    }
    return found;
}

IString shownName(const Comp::ComponentInstance& instance) {
    const IString name = instance.name();
    // The last colon counts: "A:B:2" is the name "A:B" with the number ":2".
    const std::size_t number = name.rfind(L':');
    const bool isDerived = instance.get<bool>("derivedRoot");
    const auto link = isDerived || instance.isXDocumentRef() ? linkOf(instance) : nullptr;
    // If the link says "Bolt" and the design is now called "Screw", a derived "Bolt:2" is shown as
    // "Screw:2", but "Pin:2" was renamed and stays.
    const bool hasOwnName =
        isDerived && link &&
        name.substr(0, number) != link->attributeValue(LinkUtility::DocDisplayNameAttribute);
    const IString ofDesign =
        link && number != IString::npos && !hasOwnName ? DesignStates::get()->shownName(*link) : IString();
    // `number` isn't npos if `ofDesign` has text; otherwise `substr` would throw.
    return ofDesign.empty() ? name : ofDesign + name.substr(number);
}

void nameUnsaved(const Comp::ComponentInstance& instance) {
    const auto link = instance.isXDocumentRef() && !instance.isDeleted() ? instance.linkInfo() : nullptr;
    Document* const design = link ? link->toDocument() : nullptr;
    // An empty path means that the design was never saved. A name without a colon is taken whole.
    if (design && design->path().empty())
        design->documentName(instance.name().substr(0, instance.name().rfind(L':')));
}

void relink(LinkInfo& link, Document* to) {
    link.resolveToDocument(to);
    // Announces the change when the function ends, so after the link leads to the new document.
    // The component is the root of the document that contains the link, not of `to`.
    const EntityChange change(Comp::rootComponentOf(link.linkMgr()->document()->activeAsset()));
}

}  // namespace Ks::LinkUsers
