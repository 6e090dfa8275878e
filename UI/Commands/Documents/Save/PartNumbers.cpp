/*
 * Reads a design's part number from its stored version rather than from the open document, and
 * tells whether shared part numbers can be used. Both lookups turn their argument into a document
 * and a component and pass these to one helper. The helper makes three requests in a fixed order,
 * because the later ones need the earlier answers: the newest version, the content of the wanted
 * version, and the number in it. An empty answer ends the chain without a value.
 */
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Commands/Documents/Save/DocumentUtils.h"

namespace Ku::Commands::Utils {

// The document must not be null here, unlike in getSharedPartNumber().
bool DocumentUtils::isEnableSPN(const Ks::Document* document) {
    return !document->isConfiguredDesign() && Ks::CloudBrowser::Browser::get()->isOnline() &&
           Ks::Utility::isBrightwaterOptInEnabledHub();
}

/// Asks the hub on another thread, so that the window stays alive. Returns an empty text when there is no
/// answer.
static Ks::HString ask(const char* question,
                       const std::function<Ks::HString(const Ks::LocalService&)>& answer) {
    // Capturing by reference works because invoke() returns the answer itself, so this frame
    // outlives the call.
    return Ks::TaskInvoker(question).invoke<Ks::HString>([&] { return answer(*Ks::LocalService::get()); });
}

/// Returns the part number from the stored version, since the open design may have been changed.
static std::optional<Ks::IString> partNumberOf(const Ks::Document* document,
                                               const Ks::Comp::Component* component, bool atTip) {
    const Ks::HString id = component ? component->persistentIdentifier() : Ks::HString();
    const Ks::HString lineage = Ks::ToHString(document->lineageId());
    if (id.empty() || lineage.empty())
        return {};
    const Ks::HString newest = ask("DocumentUtils::getModelId", [&](const Ks::LocalService& service) {
        const auto item = service.item(lineage);
        return item ? item->tipVersionId() : Ks::HString();
    });
    if (newest.empty())
        return {};
    // If the open version is older and atTip is false, the document's own url selects that older
    // version.
    const Ks::HString version = atTip || document->isTipVersion() ? newest : Ks::ToHString(document->url());
    const Ks::HString file = ask("DocumentUtils::getComponentId", [&](const Ks::LocalService& service) {
        return service.content(version).string();
    });
    if (file.empty())
        return {};
    const Ks::HString number = ask("DocumentUtils::getProperties", [&](const Ks::LocalService&) {
        return Ks::DesignFile::readPartNumber(Ks::ToIString(file), id);
    });
    return number.empty() ? std::nullopt : std::optional(Ks::ToIString(number));
}

std::optional<Ks::IString> DocumentUtils::getSharedPartNumber(const Ks::Document* document, bool atTip) {
    const Ks::Asset* design = document ? document->activeAsset() : nullptr;
    const auto* adapter = design ? Ks::query<Ks::Comp::ComponentAssetAdapter>(design->adapter()) : nullptr;
    return adapter ? partNumberOf(document, adapter->rootComponent(), atTip) : std::nullopt;
}

std::optional<Ks::IString> DocumentUtils::getSharedPartNumber(const Ks::ObjectPath& path, bool atTip) {
    const auto* instance = Ks::query<Ks::Comp::ComponentInstance>(path.leaf());
    const auto* component = instance ? instance->targetComponent() : nullptr;
    // The document is that of the component's asset, so an inserted component is looked up in the
    // design that owns it.
    return component ? partNumberOf(component->asset()->document(), component, atTip) : std::nullopt;
}

}  // namespace Ku::Commands::Utils
