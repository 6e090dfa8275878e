#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Documents/Selection.h"

namespace Ks {

class Document;

namespace Comp {
class ComponentInstance;
}

/// Editing in place: a design that another one shows is changed while the other one stays on the screen.
class EIPMgr {
public:
    static EIPMgr* get();

    /// Whether the path leads to a component of another design, which can be changed.
    static bool canEditInPlace(const ObjectPath& instance);
    /// Starts at an instance of an external design, in place of what was edited before.
    void startEditInPlace(Document* document, const ObjectPath& instance, Status& status);
    void endEditInPlace(Document* document);
    /// Takes away the notice that says so, until the design is activated again.
    static void hideNotice(const Document* document);

    bool isEditInPlaceSessionActive(const Document* document) const { return editingAsset(document); }
    /// The design that is being changed inside this one, or null.
    Asset* editingAsset(const Document* document) const;
    /// Whether the object is part of what is being changed inside this design.
    bool isEdited(const Document* document, const ObjectPath& path) const;
    /// Whether changes that were made inside this design are not saved yet.
    static bool hasUnsavedCtxChanges(Document* document);

private:
    struct Session {
        PassiveRef<Document> document;
        PassiveRef<Comp::ComponentInstance> instance;
    };
    EIPMgr() = default;
    const Comp::ComponentInstance* editedInstance(const Document* document) const;

    std::vector<Session> sessions_;
};

}  // namespace Ks
