#pragma once

#include "Platform/Data/Cloud/Aggregator.h"

namespace Ks::CloudBrowser {

/// The requests that the local service answers.
void registerStoreTickets(Aggregator& aggregator);
/// "cacheItems": makes files, folders and projects available offline.
void registerOfflineItems(Aggregator& aggregator);

/// The hub's own samples, unless the options name the top folder of other ones.
std::vector<Store::Project> samples();

/// The id that a request names, under one of the names that pages use.
HString idIn(const JSONRef& args);
/// The objects in {"items": […]}, in a list, or the request itself.
std::vector<JSONRef> itemsIn(const JSONRef& args);

/// An error while the user works offline.
Status requireOnline();
/// For tickets that change something. Those that only read also answer offline.
Aggregator::Ticket onlineOnly(Aggregator::Ticket ticket);

/// Has pages show a file anew, after a change that only this computer knows of.
void announceFile(const HString& id, const HString& folderUrn);

}  // namespace Ks::CloudBrowser
