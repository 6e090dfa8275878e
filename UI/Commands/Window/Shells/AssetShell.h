#pragma once

#include "Platform/Data/Documents/DocumentEvents.h"
#include "UI/Client/Canvas/SplitViewMgr.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Windows/IAssetShell.h"
#include "UI/Client/Windows/ShellMgr.h"
#include "UI/Commands/Window/Shells/SceneBasedShell.h"

namespace Ku::Commands {

/// Shows the open designs of a window, one at a time, in one or several canvases.
class AssetShell : public IAssetShell,
                   public SceneBasedShell,
                   public ISplitViewArrangement,
                   public PreferredEnvironmentEventSite,
                   public Ks::AssetEventSite {
    KS_INTERFACE("Ku::Commands::AssetShell", AssetShell, SceneBasedShell, IAssetShell)
public:
    static AssetShell* make(ShellMgr* manager) { return new AssetShell(manager); }
    ~AssetShell() override;

    // ---- designs
    void remove(AssetSession* session, bool activateDefaultShell) override;
    bool setCurrentAssetSession(AssetSession* session,
                                const std::shared_ptr<Ks::NWReqInfo>& request = {}) override;
    bool seamlessActivate(EnvironmentState* state) override;
    ApplicationBar::TabEventHandlerBase* docTabEventHandler(Ks::Document* document, int window) override;

    // ---- layout
    const Ks::Resource* defaultLayout() const override;
    /// In the main window, the layout as the user has last arranged it, unless that is outdated or can't be
    /// read. Otherwise, and with the command-line option `canvasOnly`, the standard one.
    Layout* defaultShellLayout() const override;
    // These two are about how the space is divided into canvases. `arrangement()` has all widgets of the
    // shell.
    void updateArrangement(const Ks::IString& id) override;
    const Ks::IString& arrangementFilter() const override { return canvasSplitId_; }

    void onPreActivate(Shell* previous) override;
    void onPostActivate() override;
    void onPreDeactivate(Shell* next) override;

protected:
    GraphicsView* onView() const override { return onNextView(nullptr); }
    GraphicsView* onNextView(GraphicsView* after) const override;

private:
    explicit AssetShell(ShellMgr* manager);
    bool isShown() const { return shellManager()->activeShell() == this; }
    bool ownsLayoutFile() const;
    void splitCanvases(const Ks::IString& id);
    void storeLayout();

    void activatePreferredEnvironment(PreferredEnvironmentEvent& event) override;
    void assetClosing(Ks::AssetEvent& event) override;
    void assetDeleting(Ks::AssetEvent& event) override { assetClosing(event); }
    void assetActivated(Ks::AssetEvent& event) override;
    void assetActivatedInUndoRedo(Ks::AssetEvent& event) override;

    Ks::IString canvasSplitId_;
};

/// The shell that shows the designs of a window, or null.
inline AssetShell* findAssetShell(const ShellMgr* manager) {
    return manager ? manager->find<AssetShell>() : nullptr;
}

}  // namespace Ku::Commands
