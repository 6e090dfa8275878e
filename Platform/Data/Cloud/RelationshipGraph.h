#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"
#include "Platform/Data/Service/Composition.h"

#include <memory>
#include <utility>

namespace Ks {

class Document;

/// The result of downloading a design. `ready` is the value before there is a result.
enum class eDownloadStatus {
    ready = 0,
    latestNotYetAvailable = 1,
    noContent = 2,
    /// The user has cancelled, or has already been told why the design isn't opened.
    refused = 3,
    /// The service has too many requests, so the cached copy is used.
    rateLimited = 4,
    badVersionUrn = 5,
    referenceNotFound = 6,
    cloudError = 7,
    alreadyOpen = 8,
    /// The usual result: the design's file is on this computer.
    rootFileOnDisk = 9
};

HString downloadStatusToString(eDownloadStatus status);

/// Which versions of references are downloaded: those with which the design was saved, or the newest ones.
enum class eComposition { asSaved = 0, latest = 1 };

struct RelationshipGraphParams {
    eComposition composition = eComposition::asSaved;
    /// References are shown in the versions that were the newest at this time ("2026-03-01T12:00:00.000Z");
    /// empty for the present versions.
    HString timeStamp;
    /// The versions in which references are shown; takes the place of `timeStamp`.
    Store::Composition shown;
    bool download = true;
    bool openAsLatest = false;
    /// Whether to open the version before the newest one.
    bool previousVersion = false;
};

namespace VDX {

/// A design's reference to another one.
class Relationship {
public:
    Relationship(Store::Reference reference, HString toUrn, bool missing)
        : reference_(std::move(reference)), toUrn_(std::move(toUrn)), missing_(missing) {}

    /// The version on this computer or, if there is none, the newest one in the project. If that isn't known
    /// either, the version that the reference asks for, or the lineage if it asks for the newest.
    const HString& getToUrn() const { return toUrn_; }
    const Store::Reference& reference() const { return reference_; }
    bool isMissingXRef() const { return missing_; }
    /// `name` is "toDocDisplayName", "type" (the kind of the reference) or the attribute below. The value of
    /// that attribute is "not found" for a missing reference, otherwise empty.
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
    /// The extension, such as "v3d".
    const IString& fileType() const { return type; }
    const std::vector<VDX::Relationship>& relationships() const { return links; }
    eDownloadStatus getDownloadError() const { return status; }

    std::filesystem::path path;
    HString versionUrn;
    IString type;
    std::vector<VDX::Relationship> links;
    eDownloadStatus status = eDownloadStatus::ready;
};

/// A design and all its direct and indirect references, with their paths on this computer.
class RelationshipGraph {
public:
    std::shared_ptr<DocumentNode> getRootNode() const { return nodes.empty() ? nullptr : nodes.front(); }
    /// `urn` is a version or a lineage.
    std::shared_ptr<DocumentNode> node(std::string_view urn) const;

    std::vector<std::shared_ptr<DocumentNode>> nodes;
};

/// While an object of this class exists, opened designs find their references in its graph.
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

struct OperationResponseInfo {
    eDownloadStatus downloadStatus = eDownloadStatus::ready;
    Status status;
    HString responseText;
    Document* documentAlreadyOpened = nullptr;
};

class RelationshipGraphMgr {
public:
    static RelationshipGraphMgr* get();

    /// Downloads a design, given by its lineage or version, and its references. The window stays responsive
    /// meanwhile. The graph is null when the design itself isn't available, for example because the user has
    /// cancelled. If he cancels later, there can be a graph whose references are missing or outdated.
    std::pair<std::shared_ptr<RelationshipGraph>, OperationResponseInfo> create(
        const HString& urn, const RelationshipGraphParams& params);
};

}  // namespace Ks
