#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"

#include <functional>

/// Leaving and archiving projects, for every page that offers it.
namespace Ku::Commands::ProjectWorkflows {

/// Called once, later, on the user-interface thread.
using Completion = std::function<void(const Ks::Status&)>;

/// A project with open documents can be neither left nor archived.
int countOpenDocuments(const Ks::HString& projectId);

/// Asks the user about a page's request: {"leave", "projectId", "projectName", "projectType"}. Returns true
/// when the work may go ahead. "automationIsRunning" skips the question, but only in a test run.
bool confirm(const Ks::JSONRef& request);

/// Ends the user's membership.
void leave(const Ks::HString& projectId, const Completion& completion);
/// Archives the project for all its members.
void archive(const Ks::HString& projectId, const Completion& completion);

}  // namespace Ku::Commands::ProjectWorkflows
