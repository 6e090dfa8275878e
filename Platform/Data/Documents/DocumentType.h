#pragma once

#include "Platform/Base/Object.h"
#include "Platform/Base/Text.h"

#include <vector>

namespace Ks {

class ImageSetResource;

/// A kind of file: its name, its extension and the content of a new one.
struct DocumentType {
    const HString& identifier() const { return identifier_; }
    const IString& name() const { return name_; }
    /// With its dot: ".v3d".
    const IString& extension() const { return extension_; }
    const HString& defaultAssetType() const { return assetType_; }
    /// Whether this program's own designs are of this type.
    bool isVeltraDocument() const { return native_; }
    ImageSetResource* icon() const { return icon_; }
    void icon(ImageSetResource* icon) const { icon_ = icon; }

    HString identifier_;
    IString name_;
    IString extension_;
    HString assetType_;
    bool native_ = true;
    mutable ImageSetResource* icon_ = nullptr;
};

/// A kind of design, such as an ordinary one, a drawing, or a file of another program.
class AssetType : public Object {
    KS_INTERFACE("Ks::AssetType", AssetType)
public:
    AssetType(HString identifier, IString name, HString documentType, bool builtIn);
    ~AssetType() override;
    AssetType(const AssetType&) = delete;
    AssetType& operator=(const AssetType&) = delete;

    const HString& identifier() const { return identifier_; }
    const IString& name() const { return name_; }
    /// The identifier of the document type that holds such a design.
    const HString& defaultDocType() const { return documentType_; }
    bool isBuiltIn() const { return builtIn_; }
    ImageSetResource* icon() const { return icon_; }
    void icon(ImageSetResource* icon) { icon_ = icon; }

private:
    const HString identifier_;
    const IString name_;
    const HString documentType_;
    const bool builtIn_;
    ImageSetResource* icon_ = nullptr;
};

/// The known kinds of design. Each `AssetType` adds itself when it is constructed.
class AssetTypeMgr {
public:
    static AssetTypeMgr* get();

    int assetTypes() const { return int(types_.size()); }
    AssetType* assetType(int index) const;
    AssetType* assetType(std::string_view identifier) const;
    AssetType* assetType(std::wstring_view identifier) const { return assetType(ToHString(identifier)); }
    /// The type whose identifier or name begins with `text`. Case doesn't matter.
    AssetType* bestAssetType(std::wstring_view text) const;

private:
    friend class AssetType;
    AssetTypeMgr() = default;
    std::vector<AssetType*> types_;
};

/// A finer distinction within an asset type. So far there is only the flat pattern, a kind of design.
struct AssetSubType {
    const HString& identifier() const { return identifier_; }
    HString identifier_;
    IString name_;
};

class AssetSubTypeMgr {
public:
    static AssetSubTypeMgr* get();
    const AssetSubType* assetSubType(std::string_view identifier) const;
};

namespace AssetSDK {
inline AssetType* assetType(std::string_view identifier) {
    return AssetTypeMgr::get()->assetType(identifier);
}
inline AssetType* bestAssetType(std::wstring_view text) {
    return AssetTypeMgr::get()->bestAssetType(text);
}
}  // namespace AssetSDK

inline constexpr char veltraAssetType[] = "VeltraAssetType";
inline constexpr char drawingAssetType[] = "VeltraDrawingAssetType";
inline constexpr char nonCadAssetType[] = "NonCadAssetType";

}  // namespace Ks
