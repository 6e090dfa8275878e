#pragma once

#include "Platform/Base/Text.h"

#include <memory>
#include <vector>

namespace Ku {

/// One hub of the hub document.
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

/// The user's hubs, as the service's hub document lists them. Selections are null when there is none.
class HubsData {
public:
    using Item = std::shared_ptr<const HubItem>;

    /// Broken or other documents give an empty list.
    explicit HubsData(const Ks::HString& json);

    const std::vector<Item>& items() const { return items_; }
    Item personalHub() const;
    Item firstActiveBusinessHub() const;
    /// The personal hub, else the first team that is active.
    Item primaryHub() const;
    /// The first one that the service is still setting up.
    Item firstInSetup() const;
    /// The first one that the signed-in user has made.
    Item oldestOwnHub() const;

private:
    std::vector<Item> items_;
};

/// Afterwards the browser holds the fresh list of hubs or, if the service is slow, still the former one.
void refreshHubs();

}  // namespace Ku
