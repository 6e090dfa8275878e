#pragma once

#include "Platform/Data/Documents/Asset.h"

namespace Ku {

class CommandMgr;
class DocumentSession;

/// A design that is shown to the user: its commands, selection and place in a window.
class AssetSession : public Ks::Object, public Ks::RefCounted {
    KS_INTERFACE("Ku::AssetSession", AssetSession)
public:
    AssetSession(Ks::Asset* asset, DocumentSession* documentSession);
    ~AssetSession() override;

    Ks::Asset* asset() const { return asset_.get(); }
    DocumentSession* documentSession() const { return documentSession_; }
    CommandMgr* commandManager() const { return commandManager_.get(); }
    /// Whether the design can be modelled, unlike a drawing.
    bool isModelingAsset() const { return true; }

private:
    Ks::StrongRef<Ks::Asset> asset_;
    DocumentSession* documentSession_;
    std::unique_ptr<CommandMgr> commandManager_;
};

}  // namespace Ku
