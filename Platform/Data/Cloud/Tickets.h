#pragma once

#include "Platform/Data/Cloud/Aggregator.h"

namespace Ks::CloudBrowser {

/// The requests that the local service answers.
void registerStoreTickets(Aggregator& aggregator);

}  // namespace Ks::CloudBrowser
