#include "Platform/Data/Documents/EIPMgr.h"

#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Session/Notifications.h"

namespace Ks {

EIPMgr* EIPMgr::get() {
    static auto* const instance = new EIPMgr;
    return instance;
}

/// The other design that the instance at the end of the path shows; null if it shows none.
static Document* externalDesign(const ObjectPath& path) {
    const auto* const instance = query<Comp::ComponentInstance>(path.leaf());
    const Comp::Component* const target =
        instance && instance->isXDocumentRef() ? instance->targetComponent() : nullptr;
    return target ? target->asset()->document() : nullptr;
}

static constexpr std::wstring_view noticeKind = L"editInPlace";

static IString noticeOf(const Document* document) {
    return IString(noticeKind) + std::to_wstring(document->sessionWideID());
}

/// Shows a notice that says what is being edited, and how to end that.
static void showNotice(Document* document, const Document* edited) {
    const auto text = [](const char* key, const char* otherwise) {
        return StringTable::getLocalizedString("Platform", key, otherwise);
    };
    NotificationInfo notice;
    notice.id = noticeOf(document);
    notice.presentation = NotificationInfo::stickyToast;
    notice.heading = text("EditInPlace", "Edit in Place");
    notice.message = text("EditInPlaceOn", "Your changes go into") + L" <b>" +
                     Strings::sanitizeName(DesignStates::get()->shownName(*edited)) + L"</b>.";
    notice.linkText = text("EndEditInPlace", "Finish Edit in Place");
    notice.linkUrl = L"executeCommand/EndEditInPlaceCmd";
    notice.closable = false;
    NotificationStore::get()->createNotification(notice);
}

namespace {

/// Keeps the notice up to date, and ends the editing when the design is closed.
struct NoticeWatch : DocumentEventSite, AssetEventSite {
    NoticeWatch() {
        DocumentEventSource::get()->subscribe(this);
        AssetEventSource::get()->subscribe(this);
    }
    /// The notice belongs to one design, so it is hidden while another one is active.
    void documentPostActivate(DocumentEvent& event) override {
        auto* const store = NotificationStore::get();
        for (const NotificationInfo& notice : store->getNotifications()) {
            if (notice.id.starts_with(noticeKind) && notice.id != noticeOf(event.document()))
                store->deleteNotification(notice.id);
        }
        if (const Asset* const edited = EIPMgr::get()->editingAsset(event.document()))
            showNotice(event.document(), edited->document());
    }
    void documentRenamed(DocumentEvent& event) override {
        const auto shown = NotificationStore::get()->getNotifications();
        for (Document* const document : DocumentMgr::get()->openDocuments()) {
            const Asset* const edited = EIPMgr::get()->editingAsset(document);
            if (edited && edited->document() == event.document() &&
                std::ranges::count(shown, noticeOf(document), &NotificationInfo::id) > 0)
                showNotice(document, edited->document());
        }
    }
    /// Ends the editing inside the closed design. If the closed design is itself being edited inside another
    /// one, that goes on, since the other one still shows it.
    void documentClosing(DocumentEvent& event) override { EIPMgr::get()->endEditInPlace(event.document()); }
    void entitiesChanged(EntitiesChangedEvent&) override { EIPMgr::get()->forgetRemoved(); }
};

}  // namespace

void EIPMgr::hideNotice(const Document* document) {
    NotificationStore::get()->deleteNotification(noticeOf(document));
    NotificationStore::get()->deleteNotification(waitingNotice);
}

bool EIPMgr::canEditInPlace(const ObjectPath& instance) {
    const Document* const design = externalDesign(instance);
    return design && !DesignStates::get()->of(*design).isMissing() &&
           Utility::isDocumentSavable(design) == Utility::UnsavableReason::none;
}

void EIPMgr::startEditInPlace(Document* document, const ObjectPath& path, Status& status) {
    const StrongRef<Document> kept = document;
    if (canEditInPlace(path)) {
        DocumentEvent event(externalDesign(path), Event::before);
        DocumentEventSource::get()->fireDocumentPreEditInPlace(event);
        status += event.status();
        if (event.status().isError() || !document->isOpen())
            return;
    }
    if (!canEditInPlace(path)) {
        const Document* const refused = externalDesign(path);
        const DesignState state = refused ? DesignStates::get()->of(*refused) : DesignState();
        return status.addError(
            state.main() <= DesignState::newerVersion
                ? DesignStates::get()->shownName(*refused) + L": " + state.reason()
                : StringTable::getLocalizedString(
                      "Platform", "EditInPlaceTarget",
                      "Select a component that comes from another design and can be changed."));
    }
    Document* const edited = externalDesign(path);
    endEditInPlace(document);
    forgetRemoved();
    const EntityChange change(path.leaf());
    sessions_.push_back({document,
                         {path.entities().begin(), path.entities().end()},
                         query<Comp::ComponentInstance>(path.leaf())->linkInfo()});
    edited->contextDocumentForRWOpen(document);
    [[maybe_unused]] static const auto* const watch = new NoticeWatch;
    showNotice(document, edited);

    // The chain lists the designs from `document` down to the edited one. When one of them is saved, the next
    // one above it is marked as changed, so that the user can also save a version of it with the new content.
    std::vector<PassiveRef<Document>> chain{document};
    for (const auto& entity : path.entities()) {
        const auto* const step = query<Comp::ComponentInstance>(entity.get());
        if (step && step->isXDocumentRef() && step->targetComponent())
            chain.emplace_back(step->targetComponent()->asset()->document());
    }
    auto chains = document->refdRWDocChains();
    const auto isSame = [&chain](const auto& known) {
        return std::ranges::equal(known, chain, {}, &PassiveRef<Document>::get, &PassiveRef<Document>::get);
    };
    if (std::ranges::any_of(chains, isSame))
        return;
    chains.push_back(std::move(chain));
    document->refdRWDocChains(chains);
}

void EIPMgr::endEditInPlace(Document* document) {
    hideNotice(document);
    const Comp::ComponentInstance* const instance = editedInstance(document);
    if (!instance)
        return;
    const EntityChange change(const_cast<Comp::ComponentInstance*>(instance));
    const Asset* const edited = editingAsset(document);
    // The component keeps this design as its context, so that closing this design without saving also
    // discards the component's changes. If the component was opened again since the editing began, it has
    // lost its context. A context that another design has set stays.
    if (edited && edited->document()->isDirty() && !edited->document()->contextDocumentForRWOpen())
        edited->document()->contextDocumentForRWOpen(document);
    std::erase_if(sessions_, [document](const Session& session) {
        return !session.document || session.document.get() == document;
    });
}

const EIPMgr::Session* EIPMgr::session(const Document* document) const {
    const auto found = std::ranges::find_if(
        sessions_, [document](const Session& each) { return document && each.document.get() == document; });
    return found == sessions_.end() ? nullptr : &*found;
}

void EIPMgr::forgetRemoved() {
    std::vector<PassiveRef<Document>> left;
    std::erase_if(sessions_, [&left](const Session& each) {
        const bool isRemoved = !each.instance();
        if (isRemoved)
            left.push_back(each.document);
        return isRemoved;
    });
    for (const auto& document : left) {
        if (document)
            hideNotice(document.get());
    }
}

const Comp::ComponentInstance* EIPMgr::editedInstance(const Document* document) const {
    const Session* const current = session(document);
    return current ? current->instance() : nullptr;
}

const Comp::ComponentInstance* EIPMgr::Session::instance() const {
    const Comp::ComponentInstance* instance = nullptr;
    for (std::size_t i = 0; i < path.size(); ++i) {
        Entity* const entity = path[i].get();
        const Comp::Component* const around = instance ? instance->targetComponent() : nullptr;
        if (!entity || entity->isDeleted() || (i > 0 && !(around && around->asset() == entity->asset())))
            return nullptr;
        instance = query<Comp::ComponentInstance>(entity);
    }
    // While a link gets another name, its instances have none for a moment.
    const auto shown = instance ? instance->linkInfo() : nullptr;
    return !shown || shown == link ? instance : nullptr;
}

Asset* EIPMgr::editingAsset(const Document* document) const {
    const auto* const instance = editedInstance(document);
    const Comp::Component* const target = instance ? instance->targetComponent() : nullptr;
    return target ? target->asset() : nullptr;
}

ObjectPath EIPMgr::editedPath(const Document* document) const {
    std::vector<StrongRef<Entity>> entities;
    if (editedInstance(document))
        for (const auto& entity : session(document)->path)
            entities.emplace_back(entity.get());
    return ObjectPath(std::move(entities));
}

Asset* EIPMgr::editedAsset(Asset* shown) const {
    Asset* const inPlace = shown ? editingAsset(shown->document()) : nullptr;
    return inPlace ? inPlace : shown;
}

bool EIPMgr::isEdited(const Document* document, const ObjectPath& path) const {
    const Entity* const instance = editedInstance(document);
    return instance && std::any_of(path.entities().begin(), path.entities().end(),
                                   [instance](const auto& entity) { return entity.get() == instance; });
}

bool EIPMgr::hasUnsavedCtxChanges(Document* document) {
    const auto children = Utility::getTopologicallySortedChildren(document);
    return std::any_of(children.begin(), children.end(), [](const Document* child) {
        const Document* const context = child->contextDocumentForRWOpen().get();
        return context && context->isOpen() && child->isDirty();
    });
}

}  // namespace Ks
