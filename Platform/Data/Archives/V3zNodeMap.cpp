#include "Platform/Data/Archives/V3zNodeMap.h"

#include "Platform/Base/Log.h"
#include "Platform/Data/Cloud/AssetTypeIdentifiers.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"

#include <ranges>
#include <set>

namespace Ks {

namespace {

constexpr char designMimeType[] = "application/vnd.varnholt.veltra";

const HString* nativeAssetType(std::string_view mimeType) {
    using namespace CloudFileUtility;
    static const std::map<std::string_view, const HString*> types{
        {designMimeType, &veltraAssetTypeIdentifier},
        {"application/vnd.varnholt.v3d", &veltraAssetTypeIdentifier},
        {"application/vnd.varnholt.veltradoc", &veltra2DDrawingsAssetTypeIdentifier},
        {"application/vnd.varnholt.veltradrawingtemplate", &veltra2DDrawingsAssetTypeIdentifier},
        {"application/vnd.varnholt.veltrasch", &veltraVoltariSchAssetTypeIdentifier},
        {"application/vnd.varnholt.veltrabrd", &veltraVoltariPcbAssetTypeIdentifier},
        {"application/vnd.varnholt.veltraprj", &veltraVoltariDesignAssetTypeIdentifier}};
    const auto found = types.find(mimeType);
    return found == types.end() ? nullptr : found->second;
}

constexpr std::pair<const char*, HString V3zNode::*> texts[] = {{"about", &V3zNode::about},
                                                                {"lineage", &V3zNode::lineage},
                                                                {"contentType", &V3zNode::contentType},
                                                                {"displayName", &V3zNode::displayName},
                                                                {"friendlyName", &V3zNode::friendlyName},
                                                                {"downloadAs", &V3zNode::downloadAs}};

V3zNode nodeOf(const JSONRef& object) {
    V3zNode node;
    node.id = object["id"].asInt();
    node.version = object["version"].asInt();
    for (const auto& [key, member] : texts)
        node.*member = object[key].asHString();
    if (const auto dot = node.displayName.rfind('.'); !object.exists("friendlyName") && dot != HString::npos)
        node.friendlyName = node.displayName.substr(0, dot);
    for (const JSONRef& reference : object["references"].children()) {
        for (const JSONRef& each : reference["relationships"].children()) {
            if (const JSONRef about = each["metadata"])
                node.relationships.insert({each["id"].asInt(),
                                           {about["korvaneRole"].asHString(), reference["type"].asHString(),
                                            about["workflow"].asHString()}});
        }
    }
    const JSONRef metadata = object["metadata"];
    node.subTypes = metadata["subTypes"].asHString();
    for (const char* key : V3z::contextKeys) {
        if (metadata.exists(key))
            node.metadata[key] = metadata[key].asHString();
    }
    return node;
}

JSONNode objectOf(const V3zNode& node) {
    const JSONNode object;
    object["id"] = node.id;
    object["version"] = node.version;
    for (const auto& [key, member] : texts)
        object[key] = node.*member;
    std::map<HString, JSONNode> byType;
    for (const auto& [id, relationship] : node.relationships) {
        const JSONNode each;
        each["id"] = id;
        each["metadata"]["korvaneRole"] = relationship.role;
        each["metadata"]["workflow"] = relationship.workflow;
        const JSONNode& reference = byType.try_emplace(relationship.type).first->second;
        reference["type"] = relationship.type;
        reference["relationships"].push_back(each);
    }
    object["references"].makeEmptyArray();
    for (const auto& [type, reference] : byType)
        object["references"].push_back(reference);
    object["metadata"]["subTypes"] = node.subTypes;
    for (const auto& [key, value] : node.metadata)
        object["metadata"][key] = value;
    return object;
}

/// Appends a design after all designs that `before` returns for it.
template <class Before>
void DFS(const V3zNodeMap& map, int id, const Before& before, std::set<int>& seen, std::deque<int>& order) {
    const auto found = map.nodes.find(id);
    if (found == map.nodes.end() || !seen.insert(id).second)
        return;
    for (const int other : before(found->second))
        DFS(map, other, before, seen, order);
    order.push_back(id);
}

std::vector<int> needs(const V3zNode& node) {
    std::vector<int> ids = node.getRelatedNodeIds();
    ids.push_back(node.configuredDesign);
    std::ranges::reverse(ids);
    return ids;
}

}  // namespace

std::vector<int> V3zNode::getRelatedNodeIds() const {
    std::vector<int> ids;
    for (const auto& [target, relationship] : relationships) {
        if (ids.empty() || ids.back() != target)
            ids.push_back(target);
    }
    return ids;
}

HString V3zNode::extension() const {
    return toQString(std::filesystem::path(downloadAs).extension().string()).mid(1).toLower().toStdString();
}

void V3zNodeMap::operator<<(V3zNode node) {
    if (node.id < 1 || node.downloadAs.empty() || node.friendlyName.empty() || node.lineage.empty() ||
        node.about.empty())
        return appLog(LogType::warning,
                      "The archive describes design " + std::to_string(node.id) + " in part.");
    nodes.try_emplace(node.id, std::move(node));
}

V3zNode* V3zNodeMap::find(int id) {
    const auto found = nodes.find(id);
    return found == nodes.end() ? nullptr : &found->second;
}

bool V3zNodeMap::read(const JSONRef& description) {
    const auto single = [](const JSONRef& list) { return list.isArray() && list.size() == 1; };
    const JSONRef graphs = description["designDescription"]["designGraphs"];
    const JSONRef objects = graphs[0]["designObjects"];
    if (!single(graphs) || !single(graphs[0]["rootIds"]) || !objects.isArray() ||
        objects.size() > V3z::mostDesigns)
        return false;
    rootId = graphs[0]["rootIds"][0].asInt();
    // Objects with "pim" are product data, which isn't imported. Relationships to them are left out too, so
    // that they aren't reported as missing designs.
    std::set<int> data;
    for (const JSONRef& object : objects.children()) {
        if (object["metadata"]["pim"].asBool())
            data.insert(object["id"].asInt());
        else
            *this << nodeOf(object);
    }
    for (auto& [id, node] : nodes)
        std::erase_if(node.relationships, [&](const auto& each) { return data.contains(each.first); });
    return nodes.contains(rootId);
}

JSONNode V3zNodeMap::description() const {
    const JSONNode graph, description;
    graph["rootIds"].push_back(rootId);
    for (const auto& [id, node] : nodes)
        graph["designObjects"].push_back(objectOf(node));
    description["designDescription"]["designGraphs"].push_back(graph);
    return description;
}

bool V3zNodeMap::readPIMManifest(const JSONRef& manifest) {
    for (const JSONRef& entry : manifest["configurations"].children()) {
        V3zNode* const member = find(entry["id"].asInt());
        const V3zNode* const design = find(entry["configuredDesign"].asInt());
        if (!member || !design || member->id == rootId ||
            member->subTypes == CloudFileUtility::ConfiguredDesignSubType ||
            design->subTypes != CloudFileUtility::ConfiguredDesignSubType)
            return false;
        member->configuredDesign = design->id;
        member->row = entry["row"].asHString();
    }
    return manifest["version"].isString();
}

JSONNode V3zNodeMap::pimManifest() const {
    const JSONNode manifest;
    manifest["version"] = V3z::PIM_MANIFEST_VERSION;
    for (const auto& [id, node] : nodes) {
        if (!node.configuredDesign)
            continue;
        const JSONNode entry;
        entry["id"] = id;
        entry["configuredDesign"] = node.configuredDesign;
        entry["row"] = node.row;
        manifest["configurations"].push_back(entry);
    }
    return manifest;
}

std::deque<int> V3zNodeSorter::sort(const V3zNodeMap& map) {
    std::set<int> needed, seen;
    std::deque<int> order;
    DFS(map, map.rootId, needs, needed, order);

    std::map<HString, std::multimap<int, int>> versions;
    for (const int id : std::exchange(order, {}))
        versions[map.nodes.at(id).lineage].emplace(map.nodes.at(id).version, id);
    const auto before = [&](const V3zNode& node) {
        std::vector<int> ids = needs(node);
        const auto& all = versions.at(node.lineage);
        if (const auto own = all.lower_bound(node.version); own != all.begin())
            ids.insert(ids.begin(), std::prev(own)->second);
        return ids;
    };
    DFS(map, map.rootId, before, seen, order);
    return order;
}

bool isNativeDesignMimeType(std::string_view type) {
    return nativeAssetType(type) != nullptr;
}

HString assetTypeForMimeType(HString& type) {
    const HString* const assetType = nativeAssetType(type);
    if (assetType && assetType != &CloudFileUtility::veltraAssetTypeIdentifier)
        return *assetType;
    type = designMimeType;
    return CloudFileUtility::veltraAssetTypeIdentifier;
}

}  // namespace Ks
