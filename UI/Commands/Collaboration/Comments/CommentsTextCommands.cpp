#include "Platform/Base/Paths.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Commands/Collaboration/Comments/ActivityFeedController.h"
#include "UI/Commands/Collaboration/Comments/CommentCommands.h"
#include "UI/Commands/Collaboration/Comments/CommentsHandler.h"

namespace Ku::Commands {

namespace {

using Result = Ks::TextCommandResult;
using Parameters = const Ks::TextCommandParameters&;

Result clearOssCache(Parameters) {
    const auto folder = ActivityFeedController::commentImagesFolder();
    if (folder.empty())
        return {0, L"No cache at all"};
    std::error_code error;
    remove_all(folder, error);
    return error ? Result(1, Ks::ToIString(error.message())) : Result();
}

Result ossCacheLocation(Parameters) {
    return {0, Ks::ToIString(ActivityFeedController::commentImagesFolder())};
}

Result switchVersion(Parameters) {
    ActivityFeedController& panel = *ActivityFeedController::get();
    const int former = panel.commentVersion();
    panel.setCommentVersion(former < 2 ? 2 : 1);
    panel.load(true);
    return {0, L"switch from version " + std::to_wstring(former) + L" to version " +
                   std::to_wstring(panel.commentVersion())};
}

template <bool supported>
Result supportObjectPoint(Parameters) {
    CommentsHandler::instance().isObjectPointLinkSupported(supported);
    return {};
}

Result screenShot(Parameters) {
    Ks::Status ignored;
    const Ks::IString path = SceneUtilities::takeScreenshot(Ks::JSONNode(), ignored);
    return path.empty() ? Result(1, L"Failed") : Result(0, L"Screenshot file is located at: " + path);
}

/// Converts the selected objects to ids and back, and selects the objects that were found.
Result testExternalId(Parameters) {
    Ks::IString report;
    const Ks::Document* const document = Ks::Utility::getDefaultDocument(report);
    Ks::SelectionSet* const selection = SelectionMgr::activeSessionSelectionSet();
    if (!document || !selection)
        return {1, document ? L"no active asset" : report};
    std::vector<Ks::StrongRef<Ks::Selection>> found;
    for (const Ks::ObjectPath& object : selection->paths()) {
        const Ks::HString id = Comments::Utilities::externalIdOf(object);
        if (const auto again = Comments::Utilities::objectWithId(document->activeAsset(), id);
            !again.isEmpty())
            found.push_back(Ks::LogicalSelection::make(again));
        report += Ks::ToIString(id) + L"\n\n";
    }
    const bool isComplete = found.size() == selection->size();
    selection->set(found);
    return {isComplete ? 0 : 1, report};
}

Result testQvwViewable(Parameters) {
    const Ks::Asset* const asset = ActiveAssetUtils::asset();
    if (!asset)
        return {1, L"no active asset"};
    const Ks::HString id = Viewables::getActiveViewableID();
    if (id.empty())
        return {1, L"Viewable ID failed"};
    const Ks::Asset* found = nullptr;
    for (int i = 0; !found && i < Ks::DocumentMgr::get()->documents(); ++i)
        found = Viewables::setActiveViewableID(*Ks::DocumentMgr::get()->document(i), id);
    return found == asset ? Result(0, L"retrieve Viewable ID succeeded")
                          : Result(1, L"retrieve Viewable ID failed");
}

const Ks::TextCommandFunction commands[] = {
    {"Comments", "ClearOssCache", "Clear local comments OSS cache", "", clearOssCache},
    {"Comments", "OssCacheLocation", "Get local comments OSS cache directory", "", ossCacheLocation},
    {"Comments", "SwitchVersion", "Switch the comments page between versions 1 and 2", "", switchVersion},
    {"Comments", "disableObjectPoint", "disable Object & Point commenting ", "", supportObjectPoint<false>},
    {"Comments", "enableObjectPoint", "enable Object & Point commenting ", "", supportObjectPoint<true>},
    {"Comments", "screenShot", "Test capture the screen image", "", screenShot},
    {"Comments", "testExternalId", "test QVW external ID", "", testExternalId},
    {"Comments", "testQvwViewable", "Test Qvw viewable", "", testQvwViewable}};

}  // namespace
}  // namespace Ku::Commands
