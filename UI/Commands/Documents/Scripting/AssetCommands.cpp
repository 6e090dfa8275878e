/*
 * Provides text commands that list, activate, mark and change assets, and a few that build test
 * data. The table at the end ties each command name to a handler, which takes the parsed
 * parameters and returns a code with a text: 1 with the reason on failure, otherwise 0 or an empty
 * result. Several handlers work on the active asset and look it up anew at each call. Two objects
 * keep state between calls: the list of closed documents that Asset.List reads, and the asset that
 * UseForTesting sets for AddFlatPattern.
 */
#include "Platform/Base/TextCommandEvents.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentNames.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/Shapes.h"
#include "Platform/Data/Documents/Triangles.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Support/CommandRun.h"
#include "UI/Commands/Support/CommandUtilities.h"
#include "UI/Commands/Support/SharedWorkflows.h"

#include <QtCore/QUuid>
#include <boost/uuid/uuid_io.hpp>

namespace Ku::Commands {

namespace {

using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;
using Text = Ks::TextCommandFunction;

Ks::Asset* activeAsset() {
    const AssetSession* const session = SessionMgr::get(-1, true)->activeAssetSession();
    return session ? session->asset() : nullptr;
}

/// Returns the document that the second parameter names by its path, its name or its session-wide id. Without
/// that parameter, returns the active document. Returns null, with the reason in `error`, if there is no such
/// document or if it has no tab.
Ks::Document* documentOf(const Parameters& parameters, Ks::IString& error) {
    if (parameters.parameters() < 2) {
        error = activeDocument() ? L"" : L"There is no active document displayed";
        return activeDocument();
    }
    error = Ks::DocumentNames::whyAmbiguous(parameters[1]);
    if (!error.empty())
        return nullptr;
    Ks::Document* document = Ks::DocumentMgr::get()->bestDocument(parameters[1]);
    if (!document)
        document = Ks::Utility::getDocumentFromSessionWideId(parameters, 1, error);
    // Drops whatever the lookup by id left in the text. From here on only the two checks below
    // decide, and the last line takes an empty text as success.
    error.clear();
    if (!document)
        error = L"No document matches the specified path or session index";
    else if (!SessionMgr::documentSession(document))
        error = L"There is no UI associated with the document";
    return error.empty() ? document : nullptr;
}

Result activate(const Parameters& parameters) {
    if (parameters.parameters() == 0)
        return {1,
                L"No parameters specifed; you need to specify the asset name and optionally a path or "
                L"filename (if you don't use another asset in the current document)"};
    Ks::IString error;
    Ks::Document* const document = documentOf(parameters, error);
    if (!document)
        return {1, error};
    Ks::Asset* const asset = document->bestAsset(parameters[0]);
    if (!asset)
        return {1,
                L"No asset inside the document matches the specified asset name; use DocumentMgt.List "
                L"/Assets for more info"};
    // An asset with a session is made current in the workspace. Without one there is nothing to
    // switch to, so only the document's own record of its active asset changes.
    if (AssetSession* const session = SessionMgr::assetSession(asset))
        SharedWorkflows::setCurrentAssetSessionForWorkspace(session);
    else
        document->activeAsset(asset);
    return {};
}

/// Remembers closed designs, to find those that are still in memory because something refers to them.
class LeakedAssets : public Ks::DocumentEventSite {
public:
    LeakedAssets() { Ks::DocumentEventSource::get()->subscribe(this); }

    // Adds the assets of documents that are closed but still exist. The loop condition tests the
    // reference, so destroyed documents and those that were opened again add nothing.
    void appendTo(std::vector<Ks::Asset*>& assets) const {
        for (const auto& document : closed_) {
            for (int i = 0; document && !document->isOpen() && i < document->assets(); ++i)
                assets.push_back(document->asset(i));
        }
    }

private:
    void documentClosed(Ks::DocumentEvent& event) override {
        // Looks for destroyed documents only when the list is full. Doing this at each closing would take too
        // long when ten thousand components close at once.
        if (closed_.size() == closed_.capacity())
            std::erase_if(closed_, [](const auto& document) { return !document; });
        // With 8 entries in a full list and 3 of them destroyed, 5 stay. This closing and the next
        // two fill the list again, and the one after that searches anew. If nothing was destroyed,
        // the vector grows instead.
        closed_.emplace_back(event.document());
    }

    // The references are passive because owning ones would keep the documents in memory, and the
    // list would cause the very leaks that it looks for.
    std::vector<Ks::PassiveRef<Ks::Document>> closed_;
};
// Built at start-up, so that documents closed before the first Asset.List are remembered too.
LeakedAssets leakedAssets;

/// Returns an id that is made from the document's identifier and the asset's name.
Ks::IString guidOf(const Ks::Asset& asset) {
    // A version 5 UUID depends only on its two inputs: the same document and name give the same id
    // each time, and renaming the asset changes it.
    const QUuid document(Ks::toQString(to_string(asset.document()->identifier())));
    return QUuid::createUuidV5(document, Ks::toQString(asset.name()))
        .toString(QUuid::WithoutBraces)
        .toStdWString();
}

Ks::IString describeReferences(const Ks::Asset& asset) {
    Ks::IString text;
    for (const auto& [name, link] : asset.document()->linkMgr()->allLinkInfos()) {
        if (link->linkType() == Ks::LinkInfo::own || link->linkType() == Ks::LinkInfo::derived)
            continue;
        // A document that isn't loaded can't tell its active asset, so the lineage id and the link
        // name stand in. That link name is what AssetMgt.RemoveReference expects.
        const Ks::Document* const target = link->toDocument();
        text += L" [Asset: " +
                (target ? target->activeAsset()->name() + L", Document: " + target->displayName()
                        : L"Not loaded. Asset GUID: " + link->lineageId() + L" , link name: " + name) +
                L"] ";
    }
    return text;
}

Ks::IString describe(const Ks::Asset& asset) {
    const Ks::Document* const document = asset.document();
    const auto* const subType = asset.assetSubType();
    // A closed document isn't asked for its display name, active asset or session, and its line
    // ends before the references.
    const bool isLeaked = !document->isOpen();
    const auto flag = [](bool isSet, const wchar_t* text) { return isSet ? text : L""; };
    Ks::IString line = L"\r\nAsset name: " + asset.name() + L", Type: " + asset.assetTypeName() +
                       L", Sub-type: " + (subType ? subType->name_ : Ks::IString()) + L", Document name: " +
                       (isLeaked ? Ks::IString() : document->displayName()) + L", AssetGuid: " +
                       guidOf(asset) + flag(!isLeaked && document->activeAsset() == &asset, L" [Active]") +
                       flag(asset.segments() > 0, L" [SegmentsLoaded]");
    // The parent shown is the document's first asset, and only for an asset that has a sub-type.
    if (!isLeaked && SessionMgr::assetSession(&asset))
        line += L" [Visible]";
    else
        line += L" [Hidden], Parent: " + (subType ? document->asset(0)->name() : L"*Unknown*");
    // Written as line = line + ... because flag returns plain character pointers. Two of those
    // can't be added to each other, so each has to join the string on its left.
    line = line + flag(asset.isDirty(), L" [Dirty]") + flag(document->isSmudge(), L" [Smudge]") +
           flag(!asset.adapter(), L" [AddInMissing]");
    if (isLeaked)
        return line + L" [Leaked]";
    return asset.refdAssets() > 0 ? line + L", " + std::to_wstring(asset.refdAssets()) + L" refdAssets: " +
                                        describeReferences(asset)
                                  : line;
}

Result list(const Parameters&) {
    // This is a copy, so the leaked assets are added to this list and not to the manager's.
    auto assets = Ks::DocumentMgr::get()->getAssetsInMemory();
    leakedAssets.appendTo(assets);
    if (assets.empty())
        return {1, L"There are no assets in memory."};
    Ks::IString text = L"Here are the assets in memory:";
    for (const Ks::Asset* asset : assets)
        text += describe(*asset);
    return {0, text};
}

Result listDirty(const Parameters&) {
    const Ks::Asset* const asset = activeAsset();
    if (!asset)
        return {1, L"There is no active asset to use"};
    // The dirty flag belongs to the asset, the smudge flag to its whole document. If both are set,
    // the answer is "dirty".
    return {0, asset->name() + L" is " +
                   (asset->isDirty()                ? L"dirty"
                    : asset->document()->isSmudge() ? L"smudged"
                                                    : L"clean")};
}

Result path(const Parameters&) {
    const Ks::Asset* const asset = activeAsset();
    if (!asset)
        return {};
    const Ks::Document* const document = asset->document();
    // Quotes keep spaces in the path apart from the asset name that follows. A document without a
    // path shows its bestPath bare.
    return {0, (document->path().empty() ? document->bestPath() : Ks::Strings::quote(document->bestPath())) +
                   L" " + asset->name()};
}

// Takes a bool instead of parameters so that MarkDirty and MarkSmudge can share it through the
// lambdas in the table.
Result mark(bool dirty) {
    Ks::Asset* const asset = activeAsset();
    if (!asset)
        return {1, L"There is no active asset to use"};
    dirty ? asset->markDirty(true) : asset->markSmudge();
    return {};
}

Result removeReference(const Parameters& parameters) {
    if (parameters.parameters() == 0)
        return {1, L"No link name specified as parameter"};
    const Ks::Asset* const asset = activeAsset();
    if (!asset)
        return {1, L"There is no active asset to close"};
    if (asset->refdAssets() == 0)
        return {1, L"The active asset does not reference any other Assets"};
    Ks::LinkMgr* const links = asset->document()->linkMgr();
    // The name has to match a key of the link map exactly. An unknown one ends here with a
    // message, before anything is removed.
    if (!links->allLinkInfos().contains(parameters[0]))
        return {1, L"The active asset has no link named \"" + parameters[0] + L"\""};
    links->removeWithComponents({parameters[0]});
    return {0, L"Removed the reference"};
}

Result listTypes(const Parameters&) {
    Ks::IString text;
    for (int i = 0; i < Ks::AssetTypeMgr::get()->assetTypes(); ++i) {
        const Ks::AssetType* const type = Ks::AssetTypeMgr::get()->assetType(i);
        text += (i > 0 ? L"\n" : L"") + Ks::ToIString(type->identifier()) + L"\t" + type->name();
    }
    return {0, text};
}

/// The asset that `AssetMgt.AddFlatPattern` uses instead of the active one.
Ks::PassiveRef<Ks::Asset> assetForTesting;

Result useForTesting(const Parameters& parameters) {
    const bool stops = parameters.hasFlag("Stop");
    if (!stops && !activeAsset())
        return {1, L"There is no active asset to use"};
    // The reference is passive, so choosing an asset doesn't keep it in memory. A new choice
    // replaces the former one, and /Stop works even without an active asset.
    assetForTesting = stops ? nullptr : activeAsset();
    return {};
}

Result addFlatPattern(const Parameters& parameters) {
    // Falls back to the active asset if none was chosen, if the chosen one is gone or if its
    // document has been closed.
    const Ks::Asset* const design =
        assetForTesting && assetForTesting->document()->isOpen() ? assetForTesting.get() : activeAsset();
    if (!design)
        return {1, L"There is no active asset to use"};
    // Comes before the search for bodies, so that a pattern can be removed even if the design
    // shows none. The name has to stay the same as in addAsset below.
    if (parameters.hasFlag("remove")) {
        CommandUtilities::removeVeltraAsset(design->document()->asset(L"Flat Pattern"));
        return {};
    }
    const auto bodies = Ks::visibleBodies(design);
    if (bodies.empty())
        return {1, L"The design has no visible body."};
    Ks::Asset* const pattern =
        design->document()->addAsset(design->assetType(), "FlatPatternAssetSubType", L"Flat Pattern");
    if (!parameters.hasFlag("damaged")) {
        // The box encloses the mesh of the first visible body, and its height is dropped: points
        // that span 4 by 2 by 3 give a plate of 4 by 2 by 0.1.
        Ks::BBox box;
        for (const auto& [x, y, z] : bodies.front().mesh->points)
            box.add({x, y, z});
        const auto size = box.size();
        pattern->create<Ks::Geometry::Body>(Ks::Comp::rootComponentOf(pattern), L"Plate")
            ->mesh(Ks::Shapes::box({0, 0, 0}, {size.x, size.y, 0.1}));
    }
    pattern->markDirty(true);
    return {};
}

// Stands last because objects in one source file are initialized in the order of their
// definitions: leakedAssets and assetForTesting are ready before the commands that use them.
const Text texts[] = {
    {"AssetMgt", "AssetTypes", "Lists the identifiers and names of the asset types", "", listTypes},
    {"AssetMgt", "UseForTesting",
     "[/Stop] Use (or stop using) the current asset for some simple test commands", "", useForTesting},
    {"AssetMgt", "AddFlatPattern",
     "[/damaged|/remove] For tests: adds a flat pattern, a plate as large as the first body's footprint, or "
     "takes it away. A damaged one lacks its geometry",
     "", addFlatPattern},
    {"Asset", "Activate",
     "<asset name> [<document path>] Activates the passed asset in the passed or current document", "",
     activate},
    {"Asset", "List", "List all names of asset in program", "", list},
    {"Asset", "ListDirty", "Lists the dirty/smudge flags on the current asset", "", listDirty},
    {"Asset", "Path", "Gets a path (<document path> <asset name>) for the active asset", "Asset.Path", path},
    {"AssetMgt", "MarkDirty", "Dirty the current asset", "", [](const Parameters&) { return mark(true); }},
    {"AssetMgt", "MarkSmudge", "Smudge the current asset", "", [](const Parameters&) { return mark(false); }},
    {"AssetMgt", "RemoveReference", "Remove the reference to a referenced Asset with the given link name",
     "<link name>", removeReference},
};

}  // namespace
}  // namespace Ku::Commands
