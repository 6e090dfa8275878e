#include "Platform/Base/TextCommandEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Support/SharedWorkflows.h"

namespace Ku::Commands {

namespace {

using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;
using Text = Ks::TextCommandFunction;

Ks::Asset* activeAsset() {
    const AssetSession* const session = SessionMgr::get(-1, true)->activeAssetSession();
    return session ? session->asset() : nullptr;
}

/// The second parameter: a path, a name or a number. Null with the reason in `error`.
Ks::Document* documentOf(const Parameters& parameters, Ks::IString& error) {
    if (parameters.parameters() < 2) {
        const DocumentSession* const session = SessionMgr::get(-1, true)->activeDocumentSession();
        error = session ? L"" : L"There is no active document displayed";
        return session ? session->document() : nullptr;
    }
    Ks::Document* document = Ks::DocumentMgr::get()->bestDocument(parameters[1]);
    if (!document)
        document =
            Ks::DocumentMgr::get()->documentBySessionWideId(std::uint32_t(parameters.parameterAsInt(1)));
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
                L"filename (if "
                L"you don't use another asset in the current document)"};
    Ks::IString error;
    Ks::Document* const document = documentOf(parameters, error);
    if (!document)
        return {1, error};
    Ks::Asset* const asset = document->bestAsset(parameters[0]);
    if (!asset)
        return {1,
                L"No asset inside the document matches the specified asset name; use DocumentMgt.List "
                L"/Assets for "
                L"more info"};
    if (AssetSession* const session = SessionMgr::assetSession(asset))
        SharedWorkflows::setCurrentAssetSessionForWorkspace(session);
    else
        document->activeAsset(asset);
    return {};
}

Ks::IString describe(const Ks::Asset& asset) {
    const auto* const subType = asset.assetSubType();
    Ks::IString line = L"\r\nAsset name: " + asset.name() + L", Type: " + asset.assetTypeName() +
                       L", Sub-type: " + (subType ? subType->name_ : Ks::IString()) + L", Document name: " +
                       asset.document()->displayName();
    if (asset.document()->activeAsset() == &asset)
        line += L" [Active]";
    line += SessionMgr::assetSession(&asset) ? L" [Visible]" : L" [Hidden]";
    if (asset.isDirty())
        line += L" [Dirty]";
    if (asset.isSmudge())
        line += L" [Smudge]";
    if (asset.refdAssets() > 0)
        line += L", " + std::to_wstring(asset.refdAssets()) + L" refdAssets: ";
    for (int i = 0; i < asset.refdAssets(); ++i) {
        const Ks::Asset* const other = asset.refdAsset(i);
        line += L" [Asset: " +
                (other ? other->name() + L", Document: " + other->document()->displayName() : L"Not loaded") +
                L"] ";
    }
    return line;
}

Result list(const Parameters&) {
    const auto assets = Ks::DocumentMgr::get()->getAssetsInMemory();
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
    return {0, asset->name() + L" is " +
                   (asset->isDirty()    ? L"dirty"
                    : asset->isSmudge() ? L"smudged"
                                        : L"clean")};
}

Result path(const Parameters&) {
    const Ks::Asset* const asset = activeAsset();
    if (!asset)
        return {};
    const Ks::Document* const document = asset->document();
    return {0, (document->path().empty() ? document->bestPath() : Ks::Strings::quote(document->bestPath())) +
                   L" " + asset->name()};
}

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
    if (links->allLinkInfos().contains(parameters[0]) && !links->removeLink(parameters[0]))
        return {1, L"Could not remove the referenced Asset"};
    return {0, L"Removed the reference"};
}

const Text texts[] = {
    {"Asset", "Activate",
     "<asset name> [<document path>] Activates the passed asset in the passed or current document", "",
     activate},
    {"Asset", "List", "List all names of asset in program", "", list},
    {"Asset", "ListDirty", "Lists the dirty/smudge flags on the current asset", "", listDirty},
    {"Asset", "Path", "Gets a path (<document path> <asset name>) for the active asset", "", path},
    {"AssetMgt", "MarkDirty", "Dirty the current asset", "", [](const Parameters&) { return mark(true); }},
    {"AssetMgt", "MarkSmudge", "Smudge the current asset", "", [](const Parameters&) { return mark(false); }},
    {"AssetMgt", "RemoveReference", "Remove the reference to a referenced Asset with the given link name", "",
     removeReference},
};

}  // namespace
}  // namespace Ku::Commands
