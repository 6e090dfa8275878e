#pragma once

#include "Platform/Base/Object.h"
#include "Platform/Base/Ref.h"
#include "Platform/Base/Text.h"

#include <functional>
#include <memory>
#include <vector>

namespace Ks {

class Asset;
class Entity;

/// What another library adds to every design, such as the scene that shows it. There is one for each asset,
/// made when it is first used, and found as an interface of the asset's adapter:
///     Ks::query<Ks::Scene::SceneAssetAdapter>(asset->adapter())
class AssetExtension : public Object {
    KS_INTERFACE("Ks::AssetExtension", AssetExtension)
public:
    /// Writes a picture of the design as PNG. Returns false if this extension can't draw.
    virtual bool saveThumbnail(const IString& /*path*/, int /*width*/, int /*height*/) { return false; }

    using Make = std::function<std::unique_ptr<AssetExtension>(Asset*)>;
    /// Registers an extension while its library loads:
    ///     static const Ks::AssetExtension::Registration scene{SceneAssetAdapter::interfaceId(), make};
    class Registration {
    public:
        Registration(const UniqueString* interfaceId, Make make);
        ~Registration();
        Registration(const Registration&) = delete;
        Registration& operator=(const Registration&) = delete;

    private:
        const UniqueString* const id_;
    };
};

/// Finds the registered extensions of an asset by their interfaces.
class AssetExtensions : public Object {
public:
    explicit AssetExtensions(Asset* asset) : asset_(asset) {}
    ~AssetExtensions() override;
    void* queryInterface(const UniqueString* id) override;

protected:
    std::vector<AssetExtension*> extensions();
    Asset* const asset_;

private:
    std::vector<std::pair<const UniqueString*, std::unique_ptr<AssetExtension>>> made_;
};

/// The object through which the other libraries get a design's settings, thumbnail and extensions.
class AssetAdapter : public AssetExtensions, public RefCounted {
    KS_INTERFACE("Ks::AssetAdapter", AssetAdapter, AssetExtensions)
public:
    using AssetExtensions::AssetExtensions;

    Asset* asset() const { return asset_; }
    /// The settings that are saved with the design (CommonData::CommonDataAssetSettings).
    virtual Entity* assetSettings() const { return nullptr; }
    /// Writes a picture of the design as PNG: 256 pixels, or 1024 with `large`.
    bool saveThumbnail(const IString& path, bool large);
};

}  // namespace Ks
