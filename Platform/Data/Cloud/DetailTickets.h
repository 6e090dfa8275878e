#pragma once

namespace Ks::CloudBrowser {

class Aggregator;

/// Adds the tickets for data that pages show beside their lists: thumbnails, details, history and members.
void registerDetailTickets(Aggregator& aggregator);

}  // namespace Ks::CloudBrowser
