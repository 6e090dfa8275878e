/*
 * Keeps the designs of a window and makes one of them current. `setCurrentAssetSession` changes
 * the session at once if the shell is shown; otherwise the remaining steps wait for
 * `onPostActivate`. Activation shows the widgets, activates the session and binds the view, and
 * `onPreDeactivate` undoes this and stores the layout. Events about assets and preferred
 * environments arrive for all windows, so the handlers first check that the session belongs to
 * this shell.
 */
#include "UI/Commands/Window/Shells/AssetShell.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Test/UnitTest.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Support/SharedWorkflows.h"
#include "UI/Commands/Support/StepLog.h"
#include "UI/Commands/Window/Shells/DeferredSessionReleaseTask.h"
#include "UI/Commands/Window/Tabs/DocumentTabEventHandler.h"

namespace Ku::Commands {

AssetShell::AssetShell(ShellMgr* manager) : SceneBasedShell(manager) {
    PreferredEnvironmentEventSource::get()->subscribe(this);
    Ks::AssetEventSource::get()->subscribe(this);
    SplitViewMgr::get(workspace()->windowIndex())->splitViewArrangement(this);
}

AssetShell::~AssetShell() {
    SplitViewMgr* const views = SplitViewMgr::get(workspace()->windowIndex());
    // Another shell may have registered itself for this window since then, and its registration
    // has to stay.
    if (views->getSplitViewArrangement() == this)
        views->splitViewArrangement(nullptr);
}

bool AssetShell::setCurrentAssetSession(AssetSession* session,
                                        const std::shared_ptr<Ks::NWReqInfo>& request) {
    if (session == current_.get())
        return true;
    SessionMgr* const sessions = SessionMgr::get(workspace()->windowIndex());
    // If the session manager refuses the session, `current_` and the view stay as they were.
    if (!sessions->currentAssetSession(session))
        return false;
    // Set before the view is bound, because `onNextView` takes the views from `current_`.
    current_ = session;
    if (isShown()) {
        if (!session)
            sessions->deactivate();
        unbindView(nullptr);
        if (arrangement())
            bindView();
        if (session)
            sessions->postActivate(request);
    }
    // Which commands apply can depend on the session, so this is needed even if the shell is
    // hidden.
    CommandDefinitionMgr::get()->invalidate();
    return true;
}

void AssetShell::remove(AssetSession* session, bool activateDefaultShell) {
    // Keeps the session alive after it has left `sessions_` and `current_`. The idle task below
    // takes over this reference, so the session isn't released in the middle of an event about its
    // closing.
    const Ks::StrongRef<AssetSession> removed(session);
    if (!has(session))
        return;
    session->setClosing(true);
    std::erase(sessions_, removed);
    const Ks::Document* const document = session->asset()->document();
    // A tab stands for a document, not for a session. If a document has two sessions, its tab
    // stays until the second is removed. The check therefore has to come after the removal from
    // `sessions_`.
    if (!hasAssetSession(document))
        removeTab(document);
    if (session == current_.get()) {
        // A hidden shell only forgets the session. The full change would also alter the session
        // manager, which may be serving another shell.
        if (isShown())
            setCurrentAssetSession(nullptr);
        else
            current_ = {};
    }
    // While unit tests run, the default shell is activated whatever the caller asks for.
    if (Ks::UnitTestMgr::runningTests() || (activateDefaultShell && isShown()))
        shellManager()->activateDefaultShell();
    Ks::Application::get()->addIdleTask(new DeferredSessionReleaseTask(removed));
}

bool AssetShell::seamlessActivate(EnvironmentState* state) {
    AssetSession* const session = state ? state->assetSession() : nullptr;
    if (!session)
        return false;
    EnvironmentDefinition* const environment = state->environmentDefinition();
    // The environment is changed first, then the session becomes current, and only then does the
    // shell come to the front. So the design doesn't appear in its former environment first. If
    // the session is refused, it still remains in this shell's list.
    if (session != current_.get()) {
        add(session);
        if (session->activeEnvironment() != environment)
            session->activateEnvironment(environment);
        if (!setCurrentAssetSession(session))
            return false;
        shellManager()->activeShell(this);
    }
    if (environment && session->activeEnvironment() != environment)
        session->activateEnvironment(environment);
    return true;
}

ApplicationBar::TabEventHandlerBase* AssetShell::docTabEventHandler(Ks::Document* document, int window) {
    return new DocumentTabEventHandler(document, window);
}

// Goes through the graphics views in order and skips views of other kinds. With the views A, a
// table and B, null gives A, A gives B, and B gives null.
GraphicsView* AssetShell::onNextView(GraphicsView* after) const {
    ViewMgr* const manager = current_ ? current_->viewManager() : nullptr;
    if (!manager)
        return nullptr;
    bool passed = !after;
    for (const auto& view : manager->views()) {
        auto* const graphics = Ks::query<GraphicsView>(view.get());
        if (passed && graphics)
            return graphics;
        // Updated after the check above, so that `after` itself is never returned.
        passed = passed || graphics == after;
    }
    return nullptr;
}

void AssetShell::onPreActivate(Shell* previous) {
    cacheName("ASHL");
    SceneBasedShell::onPreActivate(previous);
}

void AssetShell::onPostActivate() {
    StepLog log("\t\t\t\tPERF: AssetShell::onPostActivate() START",
                "\t\t\t\tPERF: AssetShell::onPostActivate() END %.5f");
    // If the program runs as part of a service, nobody looks at the designs, so no panels and views are
    // shown.
    const bool isWatched = !Ks::VASUtil::isVASContext();
    SessionMgr* const sessions = SessionMgr::get(workspace()->windowIndex());
    // The steps that `setCurrentAssetSession` leaves out for a hidden shell follow here. Between
    // them come the widgets and the view, so their order matters.
    sessions->currentAssetSession(current_.get());
    sessions->preActivate();
    log.step("\t\t\t\t\tPERF: AssetShell::onPostActivate() currentAssetSession %.5f");
    if (isWatched)
        showArrangement();
    log.step("\t\t\t\t\tPERF: AssetShell::onPostActivate() arrangement %.5f");
    SplitViewMgr::get(workspace()->windowIndex())->updateViewsSize();
    log.step("\t\t\t\t\tPERF: AssetShell::onPostActivate() SplitViewMgr::get()->updateViewsSize() %.5f");
    sessions->activate();
    log.step("\t\t\t\t\tPERF: AssetShell::onPostActivate() session activate %.5f");
    if (isWatched)
        bindView();
    log.step("\t\t\t\tPERF: AssetShell::onPostActivate() bindView %.5f");
    sessions->postActivate();
    log.step("\t\t\t\tPERF: AssetShell::onPostActivate() pSessionMgr->postActivate %.5f");
    SceneBasedShell::onPostActivate();
    // The home tab may have had the focus until now. Without this, a button of a panel would get it next.
    if (GraphicsCanvas* const canvas = SplitViewMgr::get(workspace()->windowIndex())->activeCanvas())
        canvas->setFocus();
    log.step("\t\t\t\tPERF: AssetShell::onPostActivate() SceneBasedShell::onPostActivate() %.5f");
}

void AssetShell::onPreDeactivate(Shell* next) {
    SceneBasedShell::onPreDeactivate(next);
    unbindView(nullptr);
    SessionMgr::get(workspace()->windowIndex())->deactivate();
    // Has to happen before the arrangement is removed, because `storeLayout` reads it. There may
    // be none, since a service doesn't show one.
    if (arrangement())
        storeLayout();
    workspaceWindow()->arrangementManager()->remove(arrangement());
}

void AssetShell::activatePreferredEnvironment(PreferredEnvironmentEvent& event) {
    AssetSession* const session = event.assetSession();
    if (!session || !event.environmentDefinition() ||
        SharedWorkflows::activeAssetShell(session->asset(), -1) != static_cast<IAssetShell*>(this))
        return;
    // The current session only needs its environment changed. Another one also has to become
    // current, and the shell has to come to the front.
    if (session == SessionMgr::get(workspace()->windowIndex())->currentAssetSession())
        session->activateEnvironment(event.environmentDefinition());
    else
        seamlessActivate(session->environmentState(event.environmentDefinition()));
}

void AssetShell::assetClosing(Ks::AssetEvent& event) {
    AssetSession* const session = SessionMgr::assetSession(event.asset());
    // Reacts before the asset closes, while its session can still be found. As `assetDeleting`
    // leads here too, `has` makes a second event for the same session harmless.
    if (event.timing() == Ks::Event::before && session && has(session))
        remove(session, false);
}

void AssetShell::assetActivated(Ks::AssetEvent& event) {
    AssetSession* const session = SessionMgr::assetSession(event.asset());
    if (session && has(session))
        setCurrentAssetSession(session);
}

/// Shows the changed design. A step in another document, such as a component's, leaves the window as it is.
void AssetShell::assetActivatedInUndoRedo(Ks::AssetEvent& event) {
    if (current_ && current_->asset()->document() == event.asset()->document())
        assetActivated(event);
}

}  // namespace Ku::Commands
