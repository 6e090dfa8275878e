#pragma once

#include "UI/Client/Sessions/AssetSession.h"

namespace Ku {

/// The designs open in one window, and which of them is the active one.
class SessionMgr {
public:
    /// The manager of a window; -1 stands for the active window. With `create`, never null.
    static SessionMgr* get(int window = -1, bool create = true);

    AssetSession* activeAssetSession() const { return active_.get(); }
    void activeAssetSession(AssetSession* session) { active_ = session; }

private:
    Ks::PassiveRef<AssetSession> active_;
};

}  // namespace Ku
