#pragma once

#include "Platform/Base/Text.h"

#include <filesystem>

namespace Ks {
class Asset;
class Document;
}  // namespace Ks

namespace Ku::Commands {

/// The commands that connect a comment with the canvas. At most one of them runs.
namespace CommentCommands {
/// Shows the design as the comment "id" saw it; in its workspace if "action" is "switchWorkspace".
inline constexpr wchar_t view[] = L"ViewCommentCmd";
/// Lets the user click what a new comment is about: "cmdContext" is "object" or "point".
inline constexpr wchar_t pick[] = L"CommentInteractiveCmd";

/// Ends the one with this id, or whichever runs.
void end(std::wstring_view id = {});
/// Paints the marker of the running command into a picture of the active view.
void addMarkerTo(const std::filesystem::path& picture);
}  // namespace CommentCommands

/// A viewable is a design in one of its workspaces. Its id is JSON, in which "type" names the workspace.
namespace Viewables {
/// Empty while no design is shown.
Ks::HString getActiveViewableID();
/// Shows the viewable and returns its asset, if it is one of this document.
Ks::Asset* setActiveViewableID(Ks::Document& document, const Ks::HString& id);
/// The name of its workspace; empty when that is the active one.
Ks::HString otherWorkspace(const Ks::HString& id);
}  // namespace Viewables

}  // namespace Ku::Commands
