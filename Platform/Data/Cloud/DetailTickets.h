#pragma once

namespace Ks::CloudBrowser {

class Aggregator;

/// The requests for what pages show beside their lists: pictures, details, history and members.
void registerDetailTickets(Aggregator& aggregator);

}  // namespace Ks::CloudBrowser
