/*
 * Holds the file types and design kinds that the program knows, and finds them by index,
 * identifier or extension. The asset types register themselves with `AssetTypeMgr` when they are
 * constructed, in the order of their definitions here, and leave it in their destructors. Document
 * types and subtypes are rows of constant tables. An index or identifier that fits nothing gives
 * null.
 */
#include "Platform/Data/Documents/DocumentType.h"

#include "Platform/Data/Documents/BestMatch.h"
#include "Platform/Data/Documents/DocumentMgr.h"

namespace Ks {

namespace {

const DocumentType documentTypeTable[] = {
    {"VeltraDocType", L"Design", L".v3d", veltraAssetType},
    {"VeltraDrawingDocType", L"Drawing", L".v2d", drawingAssetType},
    {"VeltraDrawingTemplateDocType", L"Drawing Template", L".v2t", drawingAssetType},
    {"GenericFileDocType", L"File", L"", nonCadAssetType, false},
};

const AssetSubType assetSubTypeTable[] = {
    {"FlatPatternAssetSubType", L"Flat Pattern"},
};

// Text commands list the types in this order. A new document has the first one if no type is named.
AssetType designType{veltraAssetType, L"Design", "VeltraDocType", false};
AssetType drawingType{drawingAssetType, L"Drawing", "VeltraDrawingDocType", false};
AssetType otherType{nonCadAssetType, L"File", "GenericFileDocType", true};

}  // namespace

AssetType::AssetType(HString identifier, IString name, HString documentType, bool builtIn)
    : identifier_(std::move(identifier)),
      name_(std::move(name)),
      documentType_(std::move(documentType)),
      builtIn_(builtIn) {
    AssetTypeMgr::get()->types_.push_back(this);
}

AssetType::~AssetType() {
    // Types behind the removed one move down a place, so an index taken earlier can then mean
    // another type.
    std::erase(AssetTypeMgr::get()->types_, this);
}

AssetTypeMgr* AssetTypeMgr::get() {
    // Created on first use, since types register during static initialization, and never deleted,
    // so that types destroyed at program exit can still remove themselves.
    static auto* instance = new AssetTypeMgr;
    return instance;
}

AssetType* AssetTypeMgr::assetType(int index) const {
    return index >= 0 && index < assetTypes() ? types_[std::size_t(index)] : nullptr;
}

AssetType* AssetTypeMgr::assetType(std::string_view identifier) const {
    const auto found = std::find_if(types_.begin(), types_.end(),
                                    [&](const AssetType* type) { return type->identifier() == identifier; });
    return found == types_.end() ? nullptr : *found;
}

AssetType* AssetTypeMgr::bestAssetType(std::wstring_view text) const {
    return Strings::bestMatch(types_, text, [](const AssetType* type) {
        return std::vector{ToIString(type->identifier()), type->name()};
    });
}

AssetSubTypeMgr* AssetSubTypeMgr::get() {
    static auto* instance = new AssetSubTypeMgr;
    return instance;
}

const AssetSubType* AssetSubTypeMgr::assetSubType(std::string_view identifier) const {
    for (const AssetSubType& type : assetSubTypeTable) {
        if (type.identifier() == identifier)
            return &type;
    }
    return nullptr;
}

int DocumentMgr::documentTypes() const {
    return int(std::size(documentTypeTable));
}

const DocumentType* DocumentMgr::documentType(int index) const {
    return index >= 0 && index < documentTypes() ? &documentTypeTable[index] : nullptr;
}

// The identifier has to match exactly, but an extension may differ in case and lack its dot: "V2D"
// fails on the first row and matches ".v2d" in the second.
const DocumentType* DocumentMgr::documentType(std::string_view key) const {
    const IString wide = ToIString(key);
    for (const DocumentType& type : documentTypeTable) {
        const IString& extension = type.extension();
        // The row without an extension is found only by its identifier. Without the test for
        // emptiness, `substr(1)` would throw on it.
        if (type.identifier() == key ||
            (!extension.empty() && (Strings::equalIgnoringCase(extension, wide) ||
                                    Strings::equalIgnoringCase(extension.substr(1), wide))))
            return &type;
    }
    return nullptr;
}

}  // namespace Ks
