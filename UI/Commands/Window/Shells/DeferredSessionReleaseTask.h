#pragma once

#include "Platform/Base/Task.h"
#include "UI/Client/Sessions/AssetSession.h"

namespace Ku::Commands {

/// Lets go of a closed design when nothing else is to do: calls that still work with it may be running. The
/// exit runs these tasks itself.
class DeferredSessionReleaseTask : public Ks::Task {
    KS_INTERFACE("Ku::Commands::DeferredSessionReleaseTask", DeferredSessionReleaseTask, Ks::Task)
public:
    explicit DeferredSessionReleaseTask(Ks::StrongRef<AssetSession> session) : session_(std::move(session)) {}

protected:
    bool onExecute() override {
        session_ = {};
        return true;
    }

private:
    Ks::StrongRef<AssetSession> session_;
};

}  // namespace Ku::Commands
