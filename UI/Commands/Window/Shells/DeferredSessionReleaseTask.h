#pragma once

#include "Platform/Base/Task.h"
#include "UI/Client/Sessions/AssetSession.h"

namespace Ku::Commands {

/// Releases a closed design when the program is idle, since functions that use it may still be running. At
/// the exit, these tasks are run explicitly.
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
