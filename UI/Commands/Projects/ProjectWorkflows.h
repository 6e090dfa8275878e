#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"

#include <functional>

/// Functions to leave and to archive projects, for all pages that offer this.
namespace Ku::Commands::ProjectWorkflows {

/// Called once, asynchronously, on the user-interface thread.
using Completion = std::function<void(const Ks::Status&)>;

/// The number of open documents that are in the project. While there are any, `confirm` doesn't let the user
/// leave or archive it.
int countOpenDocuments(const Ks::HString& projectId);

/// Asks the user about a page's request: {"leave", "projectId", "projectName", "projectType"}. If "leave" is
/// true, he wants to leave the project, otherwise to archive it. Returns true if he agrees and no document of
/// the project is open. "automationIsRunning" skips the question, but only in a test run.
bool confirm(const Ks::JSONRef& request);

/// Ends the user's membership in the project.
void leave(const Ks::HString& projectId, const Completion& completion);
/// Archives the project for all its members.
void archive(const Ks::HString& projectId, const Completion& completion);

}  // namespace Ku::Commands::ProjectWorkflows
