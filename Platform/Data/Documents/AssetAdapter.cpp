/*
 * Connects designs with extensions that register a maker under an interface id. `queryInterface`
 * makes an extension at the first request and keeps it in `made_` for later ones.
 */
#include "Platform/Data/Documents/AssetAdapter.h"

#include <map>

namespace Ks {

static std::map<const UniqueString*, AssetExtension::Make>& registered() {
    // Never destroyed, so that static registrations can still remove themselves while the program
    // ends.
    static auto* makers = new std::map<const UniqueString*, AssetExtension::Make>;
    return *makers;
}

AssetExtension::Registration::Registration(const UniqueString* interfaceId, Make make) : id_(interfaceId) {
    registered()[id_] = std::move(make);
}

AssetExtension::Registration::~Registration() {
    registered().erase(id_);
}

AssetExtensions::~AssetExtensions() = default;

void* AssetExtensions::queryInterface(const UniqueString* id) {
    for (const auto& [made, extension] : made_) {
        if (made == id)
            return extension->queryInterface(id);
    }
    const auto known = registered().find(id);
    if (known == registered().end())
        return nullptr;
    auto extension = known->second(asset_);
    // A refusal isn't remembered, so the next query asks the maker again.
    if (!extension)
        return nullptr;
    made_.emplace_back(id, std::move(extension));
    return made_.back().second->queryInterface(id);
}

std::vector<AssetExtension*> AssetExtensions::extensions() {
    // Loops over a copy, so a maker may change the registry meanwhile. Each query makes the
    // extension if it is missing.
    for (const auto& [id, make] : std::map(registered()))
        queryInterface(id);
    std::vector<AssetExtension*> all;
    for (const auto& [id, extension] : made_)
        all.push_back(extension.get());
    return all;
}

bool AssetAdapter::saveThumbnail(const IString& path, bool large) {
    const int size = large ? 1024 : 256;
    const auto all = extensions();
    // Stops at the first extension that reports success.
    return std::any_of(all.begin(), all.end(),
                       [&](AssetExtension* extension) { return extension->saveThumbnail(path, size, size); });
}

}  // namespace Ks
