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
/// Why a referenced design is missing. The numbers are flags, but only one reason is given at a time.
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
    /// Whether the user has the right to restore the design.
    bool mayRestore = true;
};

/// Whether the item is in the trash. Deleted configurations don't count, since they can't be restored
/// separately. Designs that show one continue to do so.
bool isInTrash(const Store::Item& item);
/// Returns the reason why a design, given by its version or lineage, isn't available for the user; nothing
/// when it is available. Can be called on any thread.
std::optional<MissingLinkData> whyMissing(const HString& urn);

/// Simulates missing designs, in all their versions. Can be used on any thread.
namespace MissingXRefMockHelper {
void registerMissingXRefMock(const HString& urn, const MissingLinkData& data);
std::optional<MissingLinkData> find(const HString& urn);
void clear();
}  // namespace MissingXRefMockHelper

/// Returns the links to missing designs, except sources of derived geometry; with `withComponents` also those
/// of the components.
std::vector<std::shared_ptr<LinkInfo>> missingLinks(const Document& document, bool withComponents = false);

/// Explains what has happened and what the user can do.
IString missingReasonAndActionUIString(const MissingLinkData& link);
/// Whether the design or one of its components refers to a design that isn't open, so that the command Find
/// References has to look for it. Sources of derived geometry don't count.
bool buComputeNeeded(const Document* document);

}  // namespace MissingXRefUtil
}  // namespace Ks
