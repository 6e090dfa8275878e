#pragma once

#include "Platform/Base/Object.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/ApplicationBar.h"

namespace Ks {
struct NWReqInfo;
}

namespace Ku {

/// A shell that shows designs: the open designs of its window, one of which is current, with a tab for each.
class IAssetShell : public Ks::Object {
    KS_INTERFACE("Ku::IAssetShell", IAssetShell)
public:
    const std::vector<Ks::StrongRef<AssetSession>>& assetSessions() const { return sessions_; }
    /// Adds a design with its tab.
    virtual void add(AssetSession* session);
    virtual void remove(AssetSession* session, bool activateDefaultShell) = 0;
    bool has(const AssetSession* session) const;
    /// Whether a design of this document is in this window.
    bool hasAssetSession(const Ks::Document* document) const;

    AssetSession* currentAssetSession() const { return current_.get(); }
    /// Null means no design. Returns false if a `SessionMgr::BlockSwitch` prevents the change.
    virtual bool setCurrentAssetSession(AssetSession* session,
                                        const std::shared_ptr<Ks::NWReqInfo>& request = {}) = 0;
    /// Shows the design of `state` in the workspace of `state`.
    virtual bool seamlessActivate(EnvironmentState* state) = 0;
    /// Goes back to the workspace that was shown before `state`. Returns false if there is none.
    bool seamlessReturn(EnvironmentState* state);
    AssetSession* nextAssetSession() const;

    /// Makes the handler of the actions on a design's tab. The caller owns it.
    virtual ApplicationBar::TabEventHandlerBase* docTabEventHandler(Ks::Document* document, int window) = 0;
    virtual Ks::ImageSetResource* documentIcon(const Ks::Document* document) const;
    virtual Ks::IString documentName(const Ks::Document* document) const;
    static Ks::IString documentToolTipText(const Ks::Document* document, bool readOnly);
    void removeTab(const Ks::Document* document);
    /// Updates a design's tab after a change of its name or state.
    void updateTab(const Ks::Document* document);

protected:
    ApplicationBar* bar() const;
    std::vector<Ks::StrongRef<AssetSession>> sessions_;
    Ks::PassiveRef<AssetSession> current_;
};

}  // namespace Ku
