#pragma once

#include "Platform/Base/Json.h"

#include <deque>
#include <map>

namespace Ks {

/// The names inside an archive.
namespace V3z {
inline constexpr char designDescription[] = "DesignDescription.json";
/// Comes with configured designs, and holds their manifest.
inline constexpr char pimZip[] = "pim.zip";
inline constexpr char pimManifest[] = "manifest.pim.json";
inline constexpr char PIM_MANIFEST_VERSION[] = "1.0";
/// More designs are refused: the recursive sorter could overflow the stack if they form a long chain.
inline constexpr std::size_t mostDesigns = 5000;
/// In bytes. Larger descriptions and manifests are refused, since they are read into memory as a whole.
inline constexpr std::uint64_t largestDescription = 16 << 20;
/// The keys of information about a design that was edited inside another one. This program neither creates
/// nor uses it. An import stores it with the version, and an export writes it into the archive again.
inline constexpr const char* contextKeys[] = {"EIPContext", "EIPDerivedContextToAssemblyLinks"};

// Values of `workflow` for derived geometry: the first if the archive contains its source, else the second.
inline constexpr char PushPullDerive[] = "PushPullDerive";
inline constexpr char Manyform[] = "Manyform";
}  // namespace V3z

/// One version of one design in an archive.
struct V3zNode {
    struct Relationship {
        /// The name of the link.
        HString role;
        HString type, workflow;
        /// Whether the user has chosen the version that the link shows. Only set by an export.
        bool isChosen = false;
    };

    int id = 0;
    /// Its file in the archive.
    HString downloadAs;
    HString displayName, friendlyName, contentType;
    /// Its lineage and the URN of its version in the project from which the archive was made.
    HString lineage, about;
    int version = 0;
    HString subTypes;
    std::map<HString, HString> metadata;
    /// By the id of the target. Several links may lead to the same target.
    std::multimap<int, Relationship> relationships;
    /// For a configuration: the node of its configured design, and the id of its row there.
    int configuredDesign = 0;
    HString row;

    /// The file on this computer: the one that is exported, or the unpacked one. Empty if an import leaves it
    /// out, for example because the archive lacks it.
    std::filesystem::path localPath;

    // The following members are only set by an import.
    HString newLineage;
    /// The number of the new version. 0 if it isn't known yet, because the item already has versions, or if
    /// the designs aren't stored in a project.
    int newVersion = 0;
    int referenceCount = 0;

    /// Each once, ascending.
    std::vector<int> getRelatedNodeIds() const;
    /// In small letters, without the dot.
    HString extension() const;
};

/// The designs of an archive, as its description lists them.
struct V3zNodeMap {
    /// Adds a node. Ignores an incomplete one, and a second one with the same id.
    void operator<<(V3zNode node);
    V3zNode* find(int id);
    V3zNode& root() { return nodes.at(rootId); }

    /// Reads the description. Returns false if it has no usable root or too many designs.
    bool read(const JSONRef& description);
    JSONNode description() const;
    /// Reads which designs are configurations. Returns false when the manifest doesn't fit the designs.
    bool readPIMManifest(const JSONRef& manifest);
    JSONNode pimManifest() const;

    int rootId = 0;
    std::map<int, V3zNode> nodes;
};

namespace V3zNodeSorter {
/// Returns the ids of the designs that the root needs, each once. A design comes after those that it refers
/// to and after its own older versions, so the root is the last one. If designs refer to each other in a
/// circle, one of these references is ignored.
std::deque<int> sort(const V3zNodeMap& map);
}  // namespace V3zNodeSorter

bool isNativeDesignMimeType(std::string_view type);
/// Returns the asset type for a MIME type. For designs and unknown types, sets `type` to the usual MIME type
/// of designs.
HString assetTypeForMimeType(HString& type);

}  // namespace Ks
