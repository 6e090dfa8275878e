#pragma once

#include "Platform/Base/Status.h"

namespace Ks {
class Asset;
class Document;
class OptionGroup;
}  // namespace Ks

namespace Ku {
class AssetSession;
class EnvironmentState;
class IAssetShell;
}  // namespace Ku

namespace Ku::Commands {

/// Steps that many commands share.
class SharedWorkflows {
public:
    /// The shell that shows a design in the window with this index; -1 means the active window. May be null.
    static IAssetShell* activeAssetShell(Ks::Asset* asset, int workspaceIndex);
    static IAssetShell* activeAssetShell(const EnvironmentState* state);

    /// Returns null on failure, with the reason in the status. An unknown type also returns null, but without
    /// an error.
    static Ks::Document* createNewDocument(Ks::Status& status, std::string_view assetType,
                                           std::string_view subType, Ks::IString name);
    static Ks::Document* createNewDocument(Ks::Status& status, std::string_view assetType, Ks::IString name) {
        return createNewDocument(status, assetType, {}, std::move(name));
    }

    /// Shows a design in the window to which its session belongs.
    static void setCurrentAssetSessionForWorkspace(AssetSession* session);
};

}  // namespace Ku::Commands
