#pragma once

#include "Platform/Data/Cloud/Aggregator.h"

namespace Ks::CloudBrowser {

/// Adds the tickets for projects, folders, files and invitations.
void registerStoreTickets(Aggregator& aggregator);
/// Adds the workflow "cacheItems", which makes files, folders and projects available offline.
void registerOfflineItems(Aggregator& aggregator);

/// Returns the sample projects. If `CloudOptionGroup` names a hub and a root folder for samples, returns the
/// project with that folder instead.
std::vector<Store::Project> samples();

/// Returns the id in a request. Pages use several names for it.
HString idIn(const JSONRef& args);
/// Returns the objects in {"items": […]} or in a list, or else the request itself.
std::vector<JSONRef> itemsIn(const JSONRef& args);

/// Returns an error if a folder has gone or is closed to the user.
Status checkFolder(const HString& id);
/// Returns an error while the user works offline.
Status requireOnline();
/// Makes a ticket fail offline. For tickets that change something or need the present data.
Aggregator::Ticket onlineOnly(Aggregator::Ticket ticket);

/// Makes pages update a file after a change that is not one of the stored file itself, for example when its
/// upload is queued or it is locked.
void announceFile(const HString& id, const HString& folderUrn);

}  // namespace Ks::CloudBrowser
