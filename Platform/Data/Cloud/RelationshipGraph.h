#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"
#include "Platform/Data/Service/Records.h"

#include <memory>
#include <utility>

namespace Ks {

class Document;

/// How it went to bring a design onto this computer.
enum class eDownloadStatus {
    ready = 0,
    latestNotYetAvailable = 1,
    noContent = 2,
    /// The user has been told already.
    refused = 3,
    /// The service is busy; a cached copy serves.
    rateLimited = 4,
    badVersionUrn = 5,
    referenceNotFound = 6,
    cloudError = 7,
    alreadyOpen = 8,
    rootFileOnDisk = 9
};

HString downloadStatusToString(eDownloadStatus status);

/// Which versions of references are fetched: those that the design was saved with, or the newest ones.
enum class eComposition { asSaved = 0, latest = 1 };

struct RelationshipGraphParams {
    eComposition composition = eComposition::asSaved;
    HString workflowId;
    HString regionId;
    /// Shows what it refers to as it was at this moment ("2026-03-01T12:00:00.000Z"); empty for now.
    HString timeStamp;
    bool download = true;
    bool isNewDesign = false;
    bool pullDerive = false;
    bool deepDeriveUpdate = false;
    bool openAsLatest = false;
    /// The version before the newest one.
    bool previousVersion = false;
};

namespace VDX {

/// A design's reference to another one.
class Relationship {
public:
    Relationship(Store::Reference reference, HString toUrn, bool missing)
        : reference_(std::move(reference)), toUrn_(std::move(toUrn)), missing_(missing) {}

    /// The referenced version; its lineage while there is no version.
    const HString& getToUrn() const { return toUrn_; }
    const Store::Reference& reference() const { return reference_; }
    bool isMissingXRef() const { return missing_; }
    /// "toDocDisplayName", "type" or the name below.
    HString attributeValue(std::string_view name) const;
    static constexpr const char* unresolvedLinkReasonAndDetailsAttribute() { return "unresolvedLinkReason"; }

private:
    Store::Reference reference_;
    HString toUrn_;
    bool missing_;
};

}  // namespace VDX

/// One design of a graph.
class DocumentNode {
public:
    const std::filesystem::path& filePath() const { return path; }
    const HString& uniqueId() const { return versionUrn; }
    /// The extension: "v3d".
    const IString& fileType() const { return type; }
    const std::vector<VDX::Relationship>& relationships() const { return links; }
    eDownloadStatus getDownloadError() const { return status; }

    std::filesystem::path path;
    HString versionUrn;
    IString type;
    std::vector<VDX::Relationship> links;
    eDownloadStatus status = eDownloadStatus::ready;
};

/// A design with everything it refers to, directly or not, and where all of it lies on this computer.
class RelationshipGraph {
public:
    std::shared_ptr<DocumentNode> getRootNode() const { return nodes.empty() ? nullptr : nodes.front(); }
    /// By version or lineage.
    std::shared_ptr<DocumentNode> node(std::string_view urn) const;

    std::vector<std::shared_ptr<DocumentNode>> nodes;
};

/// While it lives, designs that are opened find what they refer to in this graph.
class ContextRGNodeForDocumentOpen {
public:
    explicit ContextRGNodeForDocumentOpen(std::shared_ptr<RelationshipGraph> graph)
        : former_(std::exchange(current_, std::move(graph))) {}
    ~ContextRGNodeForDocumentOpen() { current_ = former_; }
    ContextRGNodeForDocumentOpen(const ContextRGNodeForDocumentOpen&) = delete;
    ContextRGNodeForDocumentOpen& operator=(const ContextRGNodeForDocumentOpen&) = delete;
    static const std::shared_ptr<RelationshipGraph>& current() { return current_; }

private:
    static std::shared_ptr<RelationshipGraph> current_;
    const std::shared_ptr<RelationshipGraph> former_;
};

/// The version that was the newest one at a moment; the lineage when there was none yet. From any thread.
HString versionAt(const HString& lineageUrn, Store::Time time);

struct OperationResponseInfo {
    eDownloadStatus downloadStatus = eDownloadStatus::ready;
    Status status;
    HString responseText;
    std::vector<int> badResponseCodes;
    Document* documentAlreadyOpened = nullptr;
};

class RelationshipGraphMgr {
public:
    static RelationshipGraphMgr* get();

    /// Fetches a design and its references, given its lineage or version. Keeps the window alive meanwhile.
    /// There is no graph when the design itself can't be had.
    std::pair<std::shared_ptr<RelationshipGraph>, OperationResponseInfo> create(
        const HString& urn, const RelationshipGraphParams& params);
};

}  // namespace Ks
