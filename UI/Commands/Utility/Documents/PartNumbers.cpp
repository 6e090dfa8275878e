/*
 * Reads the part number that a component has in a stored version of its document. Both public
 * lookups find a component, one from the active design and one from a path, and pass it to
 * partNumberOf, which gets the version's file through the local service and reads the number from
 * it. A missing component, identifier, file or number gives an empty optional.
 */
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Commands/Utility/Documents/DocumentUtils.h"

namespace Ku::Commands::Utils {

bool DocumentUtils::isEnableSPN(const Ks::Document* document) {
    return !document->isConfiguredDesign(true) && Ks::CloudBrowser::Browser::get()->isOnline() &&
           Ks::Utility::isBrightwaterOptInEnabledHub();
}

/// As it stands in the stored version: the open design may have been changed since.
static std::optional<Ks::IString> partNumberOf(const Ks::Document* document, const Ks::Comp::Component* component,
                                               bool atTip) {
    const Ks::HString id = component ? component->persistentIdentifier() : Ks::HString();
    const Ks::HString lineage = Ks::ToHString(document->lineageId());
    if (id.empty() || lineage.empty())
        return {};
    // An empty version means that the tip has to be looked up in the task below. A document
    // already at its tip goes that way too; otherwise its own URL names the version.
    Ks::HString version = atTip || document->isTipVersion() ? Ks::HString() : Ks::ToHString(document->url());
    return Ks::TaskInvoker("DocumentUtils::getProperties").invoke<std::optional<Ks::IString>>([&] {
        const auto* service = Ks::LocalService::get();
        if (const auto item = version.empty() ? service->item(lineage) : std::nullopt)
            version = item->tipVersionId();
        const auto file = service->content(version);
        const Ks::HString number =
            file.empty() ? Ks::HString() : Ks::DesignFile::readPartNumber(file.wstring(), id);
        // A missing number is reported as no value, not as empty text.
        return number.empty() ? std::nullopt : std::optional(Ks::ToIString(number));
    });
}

std::optional<Ks::IString> DocumentUtils::getSharedPartNumber(const Ks::Document* document, bool atTip) {
    const Ks::Asset* design = document ? document->activeAsset() : nullptr;
    const auto* adapter = design ? Ks::query<Ks::Comp::ComponentAssetAdapter>(design->adapter()) : nullptr;
    return adapter ? partNumberOf(document, adapter->rootComponent(), atTip) : std::nullopt;
}

std::optional<Ks::IString> DocumentUtils::getSharedPartNumber(const Ks::ObjectPath& path, bool atTip) {
    const auto* instance = Ks::query<Ks::Comp::ComponentInstance>(path.leaf());
    const auto* component = instance ? instance->targetComponent() : nullptr;
    // Uses the document of the component itself, which can be another one than the document that
    // holds the instance.
    return component ? partNumberOf(component->asset()->document(), component, atTip) : std::nullopt;
}

}  // namespace Ku::Commands::Utils
