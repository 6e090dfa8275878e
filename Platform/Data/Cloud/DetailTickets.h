#pragma once

namespace Ks::CloudBrowser {

class Aggregator;

/// Adds the tickets for data that pages show beside their lists, such as thumbnails, details, versions and
/// members, and for changes of these data.
void registerDetailTickets(Aggregator& aggregator);

}  // namespace Ks::CloudBrowser
