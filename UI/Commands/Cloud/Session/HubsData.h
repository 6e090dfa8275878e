#pragma once

#include "Platform/Base/Text.h"

#include <memory>
#include <vector>

namespace Ku {

/// A hub in the hub document, the JSON text in which the service lists the user's hubs.
struct HubItem {
    Ks::HString hubId;
    /// Milliseconds since 1970, as text.
    Ks::HString creationTime;
    Ks::HString creatorGuid;
    Ks::IString name;
    Ks::HString edition;
    Ks::HString product;
    Ks::HString status;
    Ks::HString href;
    Ks::HString phrOutcome;

    bool isReadOnly() const { return phrOutcome == "READ_ONLY"; }
};

/// The user's hubs, read from the hub document. The functions that select a hub return null if there is
/// none.
class HubsData {
public:
    using Item = std::shared_ptr<const HubItem>;

    /// If the text is no valid hub document, the list is empty.
    explicit HubsData(const Ks::HString& json);

    const std::vector<Item>& items() const { return items_; }
    Item personalHub() const;
    Item firstActiveBusinessHub() const;
    /// Returns the personal hub or, if there is none, the first active team.
    Item primaryHub() const;
    /// Returns the first hub that the service is still setting up.
    Item firstInSetup() const;
    /// Returns the oldest hub that was created by the signed-in user.
    Item oldestOwnHub() const;

private:
    std::vector<Item> items_;
};

/// Updates the cloud browser's list of hubs. If the service is slow, the previous list stays for now.
void refreshHubs();

}  // namespace Ku
