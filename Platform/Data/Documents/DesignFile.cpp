#include "Platform/Data/Documents/DesignFile.h"

#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/Components.h"

namespace Ks {

StrongRef<Document> DesignFile::makeNew(const DocumentType* type, AssetType* assetType,
                                        const HString& subType) {
    StrongRef<Document> document = new Document(type);
    Asset* const asset = document->addAsset(assetType, subType);
    auto* settings = asset->create<CommonData::CommonDataAssetSettings>(nullptr, L"Settings");
    // By name, since the classes of named views are known only where there are scenes.
    Entity* const home = asset->create("NamedView", asset->create("NamedViews", settings, L"Named Views"), L"HOME");
    home->set("fixed", true);
    home->set("modifiable", false);
    if (assetType->identifier() == veltraAssetType) {
        const auto* adapter = query<Comp::ComponentAssetAdapter>(asset->adapter());
        auto* component = adapter->newComponent(L"(Unsaved)");
        auto* instance = asset->create<Comp::ComponentInstance>(nullptr, L"Root");
        instance->set("root", true);
        instance->target(component);
    }
    document->clearChange();
    return document;
}

// TODO(documents): designs as files
bool DesignFile::write(Document&, const IString&, Status& status) {
    status.addError(L"Designs can't be written yet.");
    return false;
}

StrongRef<Document> DesignFile::read(const IString&, Status& status) {
    status.addError(L"Designs can't be read yet.");
    return {};
}

JSONNode DesignFile::readManifest(const IString&, Status&) {
    return JSONNode();
}

HString DesignFile::readProperties(const IString&, Status&) {
    return {};
}

std::vector<std::shared_ptr<LinkInfo>> DesignFile::readLinks(const IString&) {
    return {};
}

HString DesignFile::readPreview(const IString&, bool) {
    return {};
}

}  // namespace Ks
