#pragma once

#include "Platform/Base/Text.h"
#include "UI/Client/Sessions/AssetSession.h"

namespace Ks {
struct NWReqInfo;
}

namespace Ku {

class Clipboard;

/// The open designs of a window, one of which is active. Documents that the user opens or creates have a
/// session until they are closed. Those that are only shown as components of others have none.
class SessionMgr {
public:
    /// The manager of a window; -1 stands for the active window. With `create`, never null.
    static SessionMgr* get(int window = -1, bool create = true);
    static int activeSessionMgrIndex();
    /// Makes a window the active one.
    static void activate(int window);
    static bool primarySessionMgrActive() { return activeSessionMgrIndex() == 0; }

    /// The design that receives commands; null while a page or the home tab is shown.
    AssetSession* activeAssetSession() const { return active_.get(); }
    void activeAssetSession(AssetSession* session);
    DocumentSession* activeDocumentSession() const;
    /// The design that is shown, or that will be shown when the window shows designs again.
    AssetSession* currentAssetSession() const { return current_.get(); }
    /// While a `BlockSwitch` exists, only null is accepted. For another design this returns false, and the
    /// former design stays.
    bool currentAssetSession(AssetSession* session);
    DocumentSession* currentDocumentSession() const;
    Ks::IString activeWorkspaceName() const;

    // ---- the steps for showing the current design, which its shell calls
    void preActivate();
    void activate();
    void postActivate(const std::shared_ptr<Ks::NWReqInfo>& request = {});
    void deactivate();

    // ---- sessions of all windows
    static AssetSession* assetSession(const Ks::Asset* asset);
    static DocumentSession* documentSession(const Ks::Document* document);
    static DocumentSession* documentSession(const Ks::IString& path);
    static std::vector<Ks::StrongRef<DocumentSession>> documentSessions();
    static std::vector<Ks::StrongRef<AssetSession>> assetSessions();
    /// One for all windows.
    static Clipboard* globalClipboard();
    /// The session of a document's design. The first call makes it.
    static AssetSession* open(Ks::Document* document);
    static void close(Ks::Document* document);
    /// While an object of this class exists, windows don't change to another design.
    class BlockSwitch {
    public:
        BlockSwitch() { ++blocked_; }
        ~BlockSwitch() { --blocked_; }
        BlockSwitch(const BlockSwitch&) = delete;
        BlockSwitch& operator=(const BlockSwitch&) = delete;
    };

private:
    explicit SessionMgr(int window) : window_(window) {}
    const int window_;
    Ks::PassiveRef<AssetSession> active_;
    Ks::PassiveRef<AssetSession> current_;
    static inline int blocked_ = 0;
};

}  // namespace Ku
