/*
 * Keeps the tabs and window titles in step with the open designs. `TabWatch` receives the events
 * about documents, design states and sessions, and passes a changed document to the shells of all
 * workspaces; a shell with a session for it adds or updates its tab. Changes to components can
 * affect other designs, so some events update all open designs, mostly in a single later task.
 * While a `NotifyDocumentTabOnSave` object exists, documents are only collected, and they are
 * updated once the last such object is gone.
 */
#include "UI/Client/Windows/IAssetShell.h"

#include "Platform/Base/Application.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Windows/NotifyDocumentTabOnSave.h"
#include "UI/Client/Windows/Workspace.h"

namespace Ku {

bool IAssetShell::has(const AssetSession* session) const {
    return std::any_of(sessions_.begin(), sessions_.end(),
                       [&](const auto& own) { return own.get() == session; });
}

bool IAssetShell::hasAssetSession(const Ks::Document* document) const {
    return std::any_of(sessions_.begin(), sessions_.end(),
                       [&](const auto& own) { return own->asset()->document() == document; });
}

void IAssetShell::add(AssetSession* session) {
    if (!session || has(session))
        return;
    sessions_.emplace_back(session);
    // Comes after the insertion, since `updateTab` ignores documents without a session in this
    // shell.
    updateTab(session->asset()->document());
}

bool IAssetShell::seamlessReturn(EnvironmentState* state) {
    return state && state->returnState() && seamlessActivate(state->returnState());
}

// Goes round in a circle: with A, B and C, the one after C is A. A lone current session is its own
// successor. If the current session isn't in the list, the first is returned, or null if the list
// is empty.
AssetSession* IAssetShell::nextAssetSession() const {
    const auto found = std::find_if(sessions_.begin(), sessions_.end(),
                                    [&](const auto& own) { return own.get() == current_.get(); });
    if (found == sessions_.end())
        return sessions_.empty() ? nullptr : sessions_.front().get();
    const auto next = std::next(found);
    return (next == sessions_.end() ? sessions_.front() : *next).get();
}

// Null if the object isn't also a `Shell`, so callers must check it.
ApplicationBar* IAssetShell::bar() const {
    const auto* shell = dynamic_cast<const Shell*>(this);
    return shell ? shell->workspaceWindow()->applicationBar() : nullptr;
}

Ks::ImageSetResource* IAssetShell::documentIcon(const Ks::Document* document) const {
    return document->documentType() ? document->documentType()->icon() : nullptr;
}

Ks::IString IAssetShell::documentName(const Ks::Document* document) const {
    return Ks::DesignStates::get()->shownName(*document);
}

Ks::IString IAssetShell::documentToolTipText(const Ks::Document* document, bool readOnly) {
    const Ks::DesignState state = Ks::DesignStates::get()->of(*document);
    const Ks::IString reason = state.reason();
    // If a colleague has saved a newer version, the user can still save over it, so the design isn't called
    // read-only. But an earlier version is called so, if the user has opened one.
    const bool isOnlyOvertaken =
        state.main() == Ks::DesignState::newerVersion && !document->isReadOnlyOnDisk();
    return Ks::DesignStates::get()->shownName(*document) +
           (readOnly && !isOnlyOvertaken ? L" (read-only)" : L"") +
           (reason.empty() ? reason : L"\n" + reason);
}

// Creates the tab too, because `addTab` returns the existing one or adds it. The local handler
// serves for the comparison and is deleted at the end, as the bar stores a clone.
void IAssetShell::updateTab(const Ks::Document* document) {
    ApplicationBar* const tabs = bar();
    if (!tabs || !hasAssetSession(document))
        return;
    // The cast can't fail here, since `bar` has already found a `Shell`.
    auto* window = dynamic_cast<const Shell*>(this)->workspaceWindow();
    auto* open = const_cast<Ks::Document*>(document);
    const std::unique_ptr<ApplicationBar::TabEventHandlerBase> handler(
        docTabEventHandler(open, window->index()));
    const int tab = tabs->addTab(documentIcon(document), documentName(document), handler.get(), true);
    // Save As may have given the design another identifier.
    tabs->eventHandlerAt(tab)->updateDocIdentifier();
    // The mark of the design's state comes before the lock, which comes before the icon of the
    // document type.
    Ks::IString mark = Ks::ToIString(Ks::DesignStates::get()->of(*document).icon());
    if (mark.empty() && handler->documentIsReadOnly())
        mark = L"Lock";
    // Set even without a mark, so that an earlier mark disappears.
    tabs->tabIcon(tab, mark.empty() ? documentIcon(document) : ClientCommands::Resources::picture(mark));
    tabs->tabDirty(tab, open->isDirty() || !Ks::UnsavedWork(open).changed.empty());
    if (tab == tabs->currentIndex())
        window->updateTitle(documentName(document));
}

void IAssetShell::removeTab(const Ks::Document* document) {
    ApplicationBar* const tabs = bar();
    // Goes backwards, so that a removal doesn't shift the tabs still to be checked. Without a bar
    // the loop doesn't start.
    for (int i = tabs ? tabs->tabs() - 1 : -1; i >= 0; --i) {
        if (tabs->eventHandlerAt(i)->document() == document && tabs->eventHandlerAt(i)->isDocument())
            tabs->removeTab(i);
    }
}

namespace {

/// Updates the tabs when the name or state of a design changes, or another design is shown.
class TabWatch : public Ks::DocumentEventSite, public Ks::DesignStateEventSite, public SessionEventSite {
public:
    TabWatch() {
        Ks::DocumentEventSource::get()->subscribe(this);
        Ks::DesignStateEventSource::get()->subscribe(this);
        SessionEventSource::get()->subscribe(this);
    }

    void beginSave() { ++saves_; }
    // Takes the list out before updating. If another save is still running, `update` puts each
    // document back: with two saves, the first end only refills the list, and the second brings
    // the tabs up to date.
    void endSave() {
        --saves_;
        for (const auto& document : std::exchange(waiting_, {})) {
            if (document)
                update(document.get());
        }
    }

private:
    static void showTitle(const Workspace* workspace, const Ks::Document* document) {
        workspace->window()->updateTitle(document ? Ks::DesignStates::get()->shownName(*document)
                                                  : Ks::IString());
    }
    void update(Ks::Document* document) {
        if (saves_ > 0) {
            // A document waits once, however often it changes during the save.
            if (std::ranges::find(waiting_, document, &Ks::PassiveRef<Ks::Document>::get) == waiting_.end())
                waiting_.push_back(document);
            return;
        }
        for (const auto& workspace : WorkspaceMgr::get()->workspaces()) {
            for (Shell* shell : workspace->shellManager()->shells()) {
                if (auto* designs = Ks::query<IAssetShell>(shell))
                    designs->updateTab(document);
            }
            const AssetSession* const shown =
                SessionMgr::get(workspace->window()->index(), true)->activeAssetSession();
            // The title follows the active session of each window, while `updateTab` sets it only
            // for the current tab.
            if (shown && shown->asset()->document() == document)
                showTitle(workspace.get(), document);
        }
    }
    // If there is no session, or it has no tab, no tab is marked. Without a session the title is
    // emptied as well.
    static void showCurrent(int window, const DocumentSession* session) {
        const Workspace* const workspace = WorkspaceMgr::get()->findByIndex(window);
        if (!workspace)
            return;
        ApplicationBar* const tabs = workspace->window()->applicationBar();
        tabs->currentIndex(session ? tabs->indexOf(session) : -1);
        showTitle(workspace, session ? session->document() : nullptr);
    }

    void sessionPostActivateForAsset(SessionEvent& event) override {
        showCurrent(event.assetSession()->workspaceIndex(), event.documentSession());
    }
    void sessionDeactivateForAsset(SessionEvent& event) override {
        showCurrent(event.assetSession()->workspaceIndex(), nullptr);
    }
    void designStatesChanged(Ks::DesignStateEvent& event) override {
        for (const auto& session : SessionMgr::documentSessions()) {
            Ks::Document* const open = session->document();
            if (open && event.concerns(Ks::ToHString(open->lineageId())))
                update(open);
        }
    }
    void documentRenamed(Ks::DocumentEvent& event) override { update(event.document()); }
    void documentSaved(Ks::DocumentEvent& event) override { update(event.document()); }
    // A change in a document opened for reference may count for other designs too, so all tabs are
    // updated, in a later task.
    void documentDirtyFlagChanging(Ks::DocumentChangeEvent& event) override {
        event.document()->openedForReference() ? updateAllLater() : update(event.document());
    }
    void documentPromotedForReadWrite(Ks::DocumentEvent&) override { updateAll(); }
    /// The component's changes belong to the design inside which it was edited last.
    void documentPreEditInPlace(Ks::DocumentEvent&) override { updateAllLater(); }
    /// Assemblies may still show the closed design, and count as changed if it had unsaved changes or if its
    /// last save was never uploaded. It is only opened again after this event.
    void documentClosed(Ks::DocumentEvent&) override { updateAllLater(); }
    /// Many components of an assembly can change at once, so the tabs are updated after the last change.
    void updateAllLater() {
        if (!std::exchange(updatesLater_, true))
            Ks::Application::get()->tasks()->add(
                [this] {
                    // Reset before the update, so that a request made during it adds a new task
                    // instead of being lost.
                    updatesLater_ = false;
                    updateAll();
                },
                "Update Tabs");
    }
    /// Updates all tabs, since a design also counts as changed if one of its components is.
    void updateAll() {
        for (const auto& session : SessionMgr::documentSessions()) {
            if (Ks::Document* const open = session->document())
                update(open);
        }
    }

    // A count instead of a flag, since saves can overlap or be nested.
    int saves_ = 0;
    bool updatesLater_ = false;
    std::vector<Ks::PassiveRef<Ks::Document>> waiting_;
};
// Created during static initialisation, so its subscriptions need no call from elsewhere.
TabWatch tabWatch;

}  // namespace

NotifyDocumentTabOnSave::NotifyDocumentTabOnSave() {
    tabWatch.beginSave();
}

// Runs however the object's scope is left, also by an exception, so the count goes down again and
// the waiting updates aren't held up.
NotifyDocumentTabOnSave::~NotifyDocumentTabOnSave() {
    tabWatch.endSave();
}

}  // namespace Ku
