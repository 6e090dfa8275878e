#pragma once

#include "Platform/Base/Text.h"

#include <memory>
#include <optional>
#include <vector>

namespace Ks {

class Document;
class LinkInfo;
namespace Store {
struct Item;
}

namespace LinkMgmtType {
/// Why a referenced design can't be had. Flags, though mostly one is set.
enum EMissingLinkReason {
    unknown = 1,
    unresolvedReferences = 2,
    archivedProject = 4,
    projectPermission = 8,
    softDeleted = 16,
    contentNotAvailable = 32,
    accessRequested = 64,
    insufficientData = 128,
    deleted = 256,
    folderPermission = 512,
    deletedProject = 1024,
    inactiveFolder = 2048,
    configurationNotAvailable = 8192
};
}  // namespace LinkMgmtType

namespace MissingXRefUtil {

struct MissingLinkData {
    LinkMgmtType::EMissingLinkReason getReason() const { return reason; }
    LinkMgmtType::EMissingLinkReason reason = LinkMgmtType::unknown;
    /// Whether the user has the right to bring it back.
    bool mayRestore = true;
};

/// Configurations that were taken out of their table can't be restored by themselves: whoever shows one goes
/// on doing so.
bool isInTrash(const Store::Item& item);
/// Why the user can't have a design, by its version or lineage; nothing when they can. From any thread.
std::optional<MissingLinkData> whyMissing(const HString& urn);

/// Lets designs look missing, in all their versions, to try out what happens then. From any thread.
namespace MissingXRefMockHelper {
void registerMissingXRefMock(const HString& urn, const MissingLinkData& data);
std::optional<MissingLinkData> find(const HString& urn);
void clear();
}  // namespace MissingXRefMockHelper

/// The links to designs that this one needs, and doesn't have; also those of its components, if wanted.
std::vector<std::shared_ptr<LinkInfo>> missingLinks(const Document& document, bool withComponents = false);

/// What happened, and what to do now.
IString missingReasonAndActionUIString(const MissingLinkData& link);
/// Whether references of the design, or of one that it shows, still lead nowhere.
bool buComputeNeeded(const Document* document);

}  // namespace MissingXRefUtil
}  // namespace Ks
