#pragma once

#include "Platform/Base/Task.h"
#include "UI/Client/Sessions/AssetSession.h"

namespace Ku::Commands {

/// Releases a closed design when the program is idle, since functions that use it may still be running. If
/// the program ends before that, the task is deleted without being run, which releases the design too.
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
