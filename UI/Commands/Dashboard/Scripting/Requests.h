#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"

#include <functional>

/// Requests to the cloud browser and the service whose results text commands need. While these functions
/// wait, the window stays responsive. They wait for at most a minute, and stop when the program closes.
namespace Ku::Commands::Scripting {

Ks::Status awaitTicket(const Ks::HString& name, const Ks::JSONNode& arguments,
                       Ks::JSONNode* answer = nullptr);
/// Runs `work`, which calls the service, on the cloud browser's thread and waits for the result. `work` may
/// run after the wait has ended, so it must own the data that it uses.
Ks::Status awaitService(const Ks::HString& operation, std::function<Ks::Status()> work);

}  // namespace Ku::Commands::Scripting
