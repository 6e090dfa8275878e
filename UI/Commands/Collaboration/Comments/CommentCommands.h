#pragma once

#include "Platform/Data/Documents/Selection.h"

#include <filesystem>

namespace Ks {
class Asset;
class Document;
}  // namespace Ks

namespace Ku::Commands {

/// Commands that connect a comment with the canvas. Only one of them can run at a time.
namespace CommentCommands {
/// Restores the view for which a comment was written, and marks the comment's object or point while the
/// command runs. A click ends it. The argument "id" is the comment's id. With "switchWorkspace" as "action",
/// first activates the comment's workspace.
inline constexpr wchar_t view[] = L"ViewCommentCmd";
/// Lets the user click the object or the point that a new comment is about. "cmdContext" is "object" or
/// "point".
inline constexpr wchar_t pick[] = L"CommentInteractiveCmd";

/// Ends the running command if it has this id. An empty id means either command.
void end(std::wstring_view id = {});
/// Paints the marker of the running command into a picture of the active view.
void addMarkerTo(const std::filesystem::path& picture);
/// Marks an object, or a point in its coordinates, in a picture of the active view.
void addMarkerTo(const std::filesystem::path& picture, const Ks::ObjectPath& object,
                 const std::optional<DrGePoint3d>& point);
}  // namespace CommentCommands

/// A viewable is a design in one of its workspaces. Its id is JSON with the ids of both, and with the
/// workspace's name as "type".
namespace Viewables {
/// Returns an empty text while no design is shown.
Ks::HString getActiveViewableID();
/// Activates the viewable and returns its asset. Returns null if the viewable isn't part of this document, or
/// can't be activated.
Ks::Asset* setActiveViewableID(Ks::Document& document, const Ks::HString& id);
/// Returns the name of the viewable's workspace, or an empty text if that workspace is active or unknown.
Ks::HString otherWorkspace(const Ks::HString& id);
}  // namespace Viewables

}  // namespace Ku::Commands
