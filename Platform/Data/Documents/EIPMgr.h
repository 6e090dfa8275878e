#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Documents/Selection.h"

namespace Ks {

class Document;
class LinkInfo;

namespace Comp {
class ComponentInstance;
}

/// Editing in place: a component that is a design of its own is changed while its assembly stays on the
/// screen.
class EIPMgr {
public:
    static EIPMgr* get();

    /// Whether the path leads to an instance of another design, and the user can save that design. A design
    /// that is missing from its project, for example because it is in the trash, has to be restored first.
    static bool canEditInPlace(const ObjectPath& instance);
    /// Starts to edit an instance of an external design. If another one is being edited, that ends first.
    void startEditInPlace(Document* document, const ObjectPath& instance, Status& status);
    void endEditInPlace(Document* document);
    /// Has to be called when objects were changed or removed. If the edited component, or one that contains
    /// it, was removed or replaced, its editing ends, also if an undo brings it back later.
    void forgetRemoved();
    /// Hides the notice about editing in place until the design is activated again.
    static void hideNotice(const Document* document);
    /// The id of notices that tell the user why a shortcut has no effect, for example because he has to
    /// finish editing in place first. `hideNotice` hides them too.
    static constexpr const wchar_t* waitingNotice = L"editInPlaceWaiting";

    bool isEditInPlaceSessionActive(const Document* document) const { return editingAsset(document); }
    /// The design that is being edited inside this one, or null.
    Asset* editingAsset(const Document* document) const;
    /// The path of the instance that is being edited inside this design. Empty if there is none.
    ObjectPath editedPath(const Document* document) const;
    /// The design into which components are inserted while `shown` is the design of the tab: the one that is
    /// edited in place, or else `shown` itself, which may be null.
    Asset* editedAsset(Asset* shown) const;
    /// Whether the object belongs to what is being edited inside this design.
    bool isEdited(const Document* document, const ObjectPath& path) const;
    /// Whether a component of this design has unsaved changes and was edited in place, here or in another
    /// open design.
    static bool hasUnsavedCtxChanges(Document* document);

private:
    struct Session {
        PassiveRef<Document> document;
        /// The edited instance, after those that contain it.
        std::vector<PassiveRef<Entity>> path;
        /// The edited instance has another link once it shows another design, or a version chosen by the
        /// user.
        std::shared_ptr<const LinkInfo> link;
        /// The edited instance. Null if the design no longer shows the edited component in this place.
        const Comp::ComponentInstance* instance() const;
    };
    EIPMgr() = default;
    const Session* session(const Document* document) const;
    const Comp::ComponentInstance* editedInstance(const Document* document) const;

    std::vector<Session> sessions_;
};

}  // namespace Ks
