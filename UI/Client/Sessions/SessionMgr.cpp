/*
 * Tracks the open documents and designs and the active design of each window, and sends the events
 * about them. One shared record holds the managers by window and the sessions; document events
 * reach open() and close(), which fill and empty it. To show a design, currentAssetSession()
 * stores the choice, then postActivate() finds it a workspace, makes it active and tells
 * observers. Handlers may switch or close designs meanwhile, so references are held and the state
 * is checked again after events.
 */
#include "UI/Client/Sessions/SessionMgr.h"

#include "Platform/Base/Replays.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Sessions/Clipboard.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Windows/IAssetShell.h"
#include "UI/Client/Windows/Typing.h"
#include "UI/Client/Windows/Workspace.h"

namespace Ku {

namespace {

struct Sessions {
    std::map<int, std::unique_ptr<SessionMgr>> managers;
    int activeWindow = 0;
    std::vector<Ks::StrongRef<DocumentSession>> documents;
    std::vector<Ks::StrongRef<AssetSession>> assets;
};

Sessions& all() {
    static auto& instance = *new Sessions;
    return instance;
}

}  // namespace

SessionEventSource* SessionEventSource::get() {
    static auto* instance = new SessionEventSource;
    return instance;
}

SessionMgr* SessionMgr::get(int window, bool create) {
    // Any negative window stands for the active one. Indexing adds an empty entry for an unknown
    // window, so without `create` the result is null until a manager is made.
    auto& manager = all().managers[window < 0 ? all().activeWindow : window];
    if (!manager && create)
        manager.reset(new SessionMgr(window < 0 ? all().activeWindow : window));
    return manager.get();
}

int SessionMgr::activeSessionMgrIndex() {
    return all().activeWindow;
}

void SessionMgr::activate(int window) {
    // The exchange stores the new index before handlers run, so get() with -1 already gives them
    // the new window's manager. From window 0, activate(1) goes on, but a second activate(1)
    // returns without an event.
    if (window < 0 || std::exchange(all().activeWindow, window) == window)
        return;
    WorkspaceShellEvent event(WorkspaceMgr::get()->findByIndex(window));
    WorkspaceEventSource::get()->fireActiveWindowChanged(event);
    CommandDefinitionMgr::get()->invalidate();
}

void SessionMgr::activeAssetSession(AssetSession* session) {
    if (active_.get() == session)
        return;
    // Handlers may drop the last other reference, and the pointer is still used after they have
    // run.
    const Ks::StrongRef<AssetSession> kept = session;
    Typing::take();
    if (const Ks::StrongRef<AssetSession> old = active_.get()) {
        old->active_ = false;
        old->commandManager()->rest(true);
        if (DocumentSession* document = old->documentSession())
            document->active_ = false;
        SessionEvent left(old.get(), old->documentSession());
        // Cleared before the event, so a handler can choose another design from an empty state. If
        // A gives way to B and a handler activates C, the nested call enters C at once; the outer
        // call then finds active_ set and leaves C in place.
        active_ = {};
        SessionEventSource::get()->fireDeactivateForAsset(left);
    }
    // A handler may have asked the user, who may have closed the design or chosen another one.
    if (!session || session->isClosing() || active_)
        return;
    active_ = session;
    session->active_ = true;
    session->commandManager()->rest(false);
    if (DocumentSession* document = session->documentSession()) {
        document->active_ = true;
        Ks::DocumentMgr::get()->currentDocument(document->document());
    }
    SessionEvent entered(session, session->documentSession());
    SessionEventSource::get()->fireActivateForAsset(entered);
    // A handler has switched again, so this session's command manager must not be announced after
    // that of its successor.
    if (active_.get() != session)
        return;
    CommandManagerEvent activated(session->commandManager());
    CommandEventSource::get()->fireCommandManagerActivated(activated);
}

DocumentSession* SessionMgr::activeDocumentSession() const {
    const AssetSession* session = activeAssetSession();
    return session ? session->documentSession() : nullptr;
}

// Only records the choice; the design becomes active when activate() takes it over. False means
// that a switch to another design is blocked.
bool SessionMgr::currentAssetSession(AssetSession* session) {
    if (session == current_.get())
        return true;
    // Null is accepted even while switching is blocked, since the design may be closed.
    if (blocked_ && session)
        return false;
    current_ = session;
    return true;
}

DocumentSession* SessionMgr::currentDocumentSession() const {
    const AssetSession* session = currentAssetSession();
    return session ? session->documentSession() : nullptr;
}

Ks::IString SessionMgr::activeWorkspaceName() const {
    const AssetSession* session = activeAssetSession();
    const EnvironmentDefinition* environment = session ? session->activeEnvironment() : nullptr;
    return environment ? environment->info()->name() : Ks::IString();
}

void SessionMgr::preActivate() {
    const Ks::StrongRef<AssetSession> session = currentAssetSession();
    if (!session)
        return;
    // Tried in sorted order: if the first is refused, activeEnvironment() is still null and the
    // second follows. A design that has a workspace keeps it.
    for (EnvironmentDefinition* environment : EnvironmentDefinitionMgr::get()->environments()) {
        // Stops at the first workspace that is possible, or at one that a handler has activated.
        if (!session->activeEnvironment())
            session->activateEnvironment(environment);
    }
}

void SessionMgr::activate() {
    activeAssetSession(currentAssetSession());
}

// The design needs its workspace before it becomes active, and observers hear that commands may
// run only after both. The session is read back afterwards, since a handler may have replaced the
// chosen design.
void SessionMgr::postActivate(const std::shared_ptr<Ks::NWReqInfo>& request) {
    preActivate();
    activate();
    const Ks::StrongRef<AssetSession> session = activeAssetSession();
    if (!session)
        return;
    SessionEvent event(session.get(), session->documentSession(), Ks::Event::after);
    SessionEventSource::get()->firePostActivateForAsset(event);
    // A handler may have closed the design or chosen another one.
    if (active_.get() != session.get())
        return;
    Ks::DocumentEvent shown(session->asset()->document(), Ks::Event::after, request);
    Ks::DocumentEventSource::get()->fireDocumentPostActivate(shown);
}

void SessionMgr::deactivate() {
    activeAssetSession(nullptr);
}

AssetSession* SessionMgr::assetSession(const Ks::Asset* asset) {
    for (const auto& session : all().assets) {
        if (asset && session->asset() == asset)
            return session.get();
    }
    return nullptr;
}

DocumentSession* SessionMgr::documentSession(const Ks::Document* document) {
    for (const auto& session : all().documents) {
        // Without the null test, a null argument would match a session whose document was
        // destroyed, as its document() is null too.
        if (document && session->document() == document)
            return session.get();
    }
    return nullptr;
}

DocumentSession* SessionMgr::documentSession(const Ks::IString& path) {
    return path.empty() ? nullptr : documentSession(Ks::DocumentMgr::get()->document(path));
}

// Returns a copy that holds references, so callers can loop over it while sessions are opened or
// closed.
std::vector<Ks::StrongRef<DocumentSession>> SessionMgr::documentSessions() {
    return all().documents;
}

std::vector<Ks::StrongRef<AssetSession>> SessionMgr::assetSessions() {
    return all().assets;
}

Clipboard* SessionMgr::globalClipboard() {
    static auto* instance = new Clipboard;
    return instance;
}

AssetSession* SessionMgr::open(Ks::Document* document) {
    if (!document)
        return nullptr;
    // Several document events lead here for the same document, so a repeated call makes no second
    // session.
    if (documentSession(document))
        return assetSession(document->activeAsset());
    const auto session = Ks::makeRef<DocumentSession>(document);
    session->workspaceIndex(activeSessionMgrIndex());
    // Each session is listed before its event is sent, so that handlers can find it. The document
    // comes first, because its designs' sessions refer to it.
    all().documents.push_back(session);
    SessionEvent begun(nullptr, session.get());
    SessionEventSource::get()->fireBeginForDocument(begun);
    for (int i = 0; i < document->assets(); ++i) {
        const auto design = Ks::makeRef<AssetSession>(document->asset(i), session.get());
        all().assets.push_back(design);
        SessionEvent designBegun(design.get(), session.get());
        SessionEventSource::get()->fireBeginForAsset(designBegun);
    }
    return assetSession(document->activeAsset());
}

void SessionMgr::close(Ks::Document* document) {
    const Ks::StrongRef<DocumentSession> session(documentSession(document));
    if (!session)
        return;
    std::vector<Ks::StrongRef<AssetSession>> designs;
    // Unlisted before any handler runs, so assetSession() no longer finds these designs, while
    // `designs` keeps them alive. With designs of X, Y and X listed, closing X leaves only that of
    // Y.
    std::erase_if(all().assets, [&](const auto& design) {
        if (design->documentSession() != session.get())
            return false;
        designs.push_back(design);
        return true;
    });
    for (const auto& design : designs) {
        // Must come before the tab is removed: from here on, activeAssetSession() refuses this
        // design, even if a handler asks for it.
        design->setClosing(true);
        if (auto* shell = Ks::query<IAssetShell>(WorkspaceMgr::get()->shell(design.get())))
            shell->remove(design.get(), true);
        SessionMgr* const manager = get(design->workspaceIndex());
        if (manager->activeAssetSession() == design.get())
            manager->activeAssetSession(nullptr);
        design->commandManager()->cancelAll();
        SessionEvent ended(design.get(), session.get());
        SessionEventSource::get()->fireEndForAsset(ended);
    }
    // The document session stays listed until its last design has ended, so handlers of those
    // events can still find it. The local reference keeps it alive for the final event.
    std::erase(all().documents, session);
    SessionEvent ended(nullptr, session.get());
    SessionEventSource::get()->fireEndForDocument(ended);
}

namespace {

/// Makes a session and a tab for each document that the user opens, and removes them when it is closed.
class DocumentWatch : public Ks::DocumentEventSite {
public:
    DocumentWatch() {
        Ks::DocumentEventSource::get()->subscribe(this);
        Ks::Utility::activeDocumentProvider([] {
            const DocumentSession* const session = SessionMgr::get()->activeDocumentSession();
            return session ? session->document() : nullptr;
        });
    }

private:
    static void open(Ks::Document* document) {
        // Documents without a user interface or opened for reference get no session. A reference
        // gets one on promotion, if openedForReference() is false by then.
        if (!document || document->isNoUI() || document->openedForReference())
            return;
        AssetSession* const session = SessionMgr::open(document);
        Workspace* const workspace = WorkspaceMgr::get()->workspace(session);
        auto* shells = workspace ? workspace->shellManager() : nullptr;
        if (auto* shell = Ks::query<IAssetShell>(shells ? shells->defaultAssetShellForAsset(session->asset())
                                                        : nullptr))
            shell->add(session);
    }
    void documentCreated(Ks::DocumentEvent& event) override { open(event.document()); }
    void documentFullyOpened(Ks::DocumentEvent& event) override { open(event.document()); }
    void documentPromotedForReadWrite(Ks::DocumentEvent& event) override { open(event.document()); }
    /// Keeps what the user has entered into a running command. Otherwise he could still cancel it, although
    /// it is saved, or it would be missing in the file.
    void documentPreSave(Ks::DocumentEvent& event) override {
        for (int i = 0; i < event.document()->assets(); ++i) {
            if (CommandMgr* const commands =
                    CommandMgr::find(SessionMgr::assetSession(event.document()->asset(i))))
                commands->finishSteps();
        }
    }
    void documentClosed(Ks::DocumentEvent& event) override { SessionMgr::close(event.document()); }
};
DocumentWatch documentWatch;

/// What the user has entered when a replay begins becomes a step of his own, which the replay can't undo.
class InputBeforeReplays {
public:
    InputBeforeReplays() {
        Ks::addReplayObserver([this](bool begins) { begins ? finish() : noteLeft(); });
    }

private:
    void finish() const {
        Typing::take();
        for (const auto& session : SessionMgr::assetSessions()) {
            // Input is left alone only if a design looks just as the last replay left it. Say that
            // was a dialog with 2 entered values at change count 40: a third value or a count of
            // 41 shows that the user has continued, and finishSteps() runs. Before the first
            // replay has ended, the list is empty and each design is finished.
            if (!std::ranges::count(left_, Left(*session)))
                session->commandManager()->finishSteps();
            // Otherwise, what was recorded for an assembly would go into the component. Not every script says
            // what was edited in place.
            Ks::EIPMgr::get()->endEditInPlace(session->asset()->document());
        }
    }
    void noteLeft() {
        left_.clear();
        for (const auto& session : SessionMgr::assetSessions())
            left_.emplace_back(*session);
    }

    /// A dialog that the last replay has left open, perhaps because it has failed. The next one may drop it,
    /// unless the user has continued: then he has entered something or, by dragging, changed the design.
    struct Left {
        explicit Left(const AssetSession& session)
            : command(session.commandManager()->activeCommand()),
              changes(session.asset()->document()->changeCount()) {
            if (const auto* const dialog = dynamic_cast<const InteractiveCommandBase*>(command.get()))
                enteredValues = dialog->enteredValues();
        }
        bool operator==(const Left& other) const {
            return command.get() == other.command.get() && enteredValues == other.enteredValues &&
                   changes == other.changes;
        }
        // Doesn't keep the dialog alive and becomes null when it is destroyed, so a new command at
        // the same address can't be taken for the old one.
        Ks::PassiveRef<CommandBase> command;
        std::uint64_t changes;
        int enteredValues = 0;
    };
    std::vector<Left> left_;
};
const InputBeforeReplays inputBeforeReplays;

/// A recording has no line that opens the dialogs of before. A replay could enter nothing into them.
struct DialogsBeforeRecordings {
    DialogsBeforeRecordings() {
        // Covers each open design, not only the active one, since a dialog may be waiting in a
        // design that is not shown.
        Ks::addRecordingObserver([] {
            CommandMgr::get()->endDialogs();
            for (const auto& session : SessionMgr::assetSessions())
                session->commandManager()->endDialogs();
        });
    }
};
const DialogsBeforeRecordings dialogsBeforeRecordings;

}  // namespace

}  // namespace Ku
