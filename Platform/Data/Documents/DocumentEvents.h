/*
 * Carries news about documents and assets from the code that fires it to the subscribers. The
 * firing code builds an event and hands it to a fire method of the matching source, which names
 * the site method that is to receive it. Handlers get the event by non-const reference, so they
 * can leave errors, messages or attributes in it for the firing code to read afterwards. An event
 * object may be fired more than once, as when DocumentMgr closes a document, and then still
 * carries what earlier handlers wrote. A new kind of news needs a virtual method in the site and a
 * fire method in the source.
 */
#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Status.h"
#include "Platform/Data/Documents/Document.h"

namespace Ks {

// Base of the events that concern an existing document. Its strong reference keeps document()
// usable even in documentClosed, when DocumentMgr has already dropped the document from its list.
class DocumentEvent : public Event {
public:
    // Without a request, requestInfo is null, so handlers must test it before use.
    DocumentEvent(Document* document, int timing, std::shared_ptr<NWReqInfo> request = {})
        : Event(timing), requestInfo(std::move(request)), document_(document) {}
    Document* document() const { return document_.get(); }
    /// Errors that subscribers report to the code that has fired the event.
    void addStatus(const Status& status) { status_ += status; }
    // Since addStatus appends, this holds the reports of several handlers together once the fire
    // method has returned.
    const Status& status() const { return status_; }

    std::shared_ptr<NWReqInfo> requestInfo;
    // DocumentMgr sets it for documentHalfOpened, to the graph that the caller of openLoaded has
    // passed.
    Attribute<std::shared_ptr<RelationshipGraph>> relationshipGraph;
    // DocumentMgr sets it for documentPreClose and documentClosing. For documentClosed it builds a
    // new event without it, and its own entry is erased by then, so a handler that needs the time
    // must take it earlier.
    Attribute<HString> timeStamp;

private:
    StrongRef<Document> document_;
    Status status_;
};

class DocumentChangeEvent : public DocumentEvent {
public:
    // The timing is fixed to `after`, also for documentDirtyFlagChanging, which takes the same
    // type of event.
    DocumentChangeEvent(Document* document, bool dirtyFlagChanged)
        : DocumentEvent(document, after), dirtyFlagChanged_(dirtyFlagChanged) {}
    /// Whether the document was unchanged before and is changed now, or the other way round.
    bool postDirtyFlagChanged() const { return dirtyFlagChanged_; }

private:
    bool dirtyFlagChanged_;
};

// Both moments of the dialog share the timing `plain`, so a handler must look at `type` to tell
// them apart.
class DocumentSaveAsEvent : public DocumentEvent {
public:
    /// The type is 0 before the dialog Save As opens, and 1 after the user has confirmed it.
    DocumentSaveAsEvent(Document* document, int type) : DocumentEvent(document, plain), type(type) {}
    int type;
    Attribute<IString> saveAsFileExt;
};

/// Fired before the question about unsaved changes is shown. Listeners can add messages to the question.
class DocumentSaveMsgEvent : public DocumentEvent {
public:
    using DocumentEvent::DocumentEvent;
    // Returns the list itself, not a copy. Handlers should append to it, since replacing it would
    // drop the messages of handlers called before.
    std::vector<IString>& getAdditionalMsgs() { return messages_; }
    /// The design and its components, as far as they lose changes if the user doesn't save.
    Attribute<std::vector<Document*>> lost;

private:
    std::vector<IString> messages_;
};

// Derives from Event directly, because a failed opening may leave no document to refer to. What
// handlers can know is in these attributes.
class DocumentOpenFailedEvent : public Event {
public:
    // The members have the names of the parameters; inside the parentheses of an initializer the
    // name means the parameter. The first three strings have the same type, so the compiler can't
    // notice swapped arguments.
    DocumentOpenFailedEvent(HString parentFolderUrn, HString lineageId, HString url, bool isRecoveredFile,
                            Status status, HString message)
        : parentFolderUrn(std::move(parentFolderUrn)),
          lineageId(std::move(lineageId)),
          url(std::move(url)),
          isRecoveredFile(isRecoveredFile),
          status(std::move(status)),
          message(std::move(message)) {}
    Attribute<HString> parentFolderUrn, lineageId, url;
    Attribute<bool> isRecoveredFile;
    Attribute<Status> status;
    Attribute<HString> message;
};

// Carries two strings and no Document, so handlers have neither document() nor addStatus here.
class NonVeltraCADDocumentEvent : public Event {
public:
    NonVeltraCADDocumentEvent(HString parentFolderUrn, HString lineageUrl)
        : parentFolderUrn(std::move(parentFolderUrn)), lineageUrl(std::move(lineageUrl)) {}
    Attribute<HString> parentFolderUrn, lineageUrl;
};

class DocumentOpenAtTimeEvent : public Event {
public:
    // All four strings have the same type, so only their order tells them apart: lineage, version,
    // timestamp, then the change in the history.
    DocumentOpenAtTimeEvent(HString lineage, HString version, HString timestamp, HString historyChangeId,
                            int timing)
        : Event(timing),
          lineage(std::move(lineage)),
          version(std::move(version)),
          timestamp(std::move(timestamp)),
          historyChangeId(std::move(historyChangeId)) {}
    Attribute<HString> lineage, version, timestamp, historyChangeId;
};

/// Asks for a file for a component that was created inside its assembly and was never saved. The subscriber
/// saves it as a design of its own.
class InPlaceCreatedXRefDocSaveEvent : public DocumentEvent {
public:
    using DocumentEvent::DocumentEvent;
};

// Interface for subscribers to document events. The empty bodies let a subscriber override just
// the methods it needs. Mark these with `override`, since a method with a slightly different
// signature would compile but never be called.
class DocumentEventSite : public EventSite {
public:
    // For a new document DocumentMgr fires assetCreated for each asset first, then this. A design
    // made from a template has its references resolved and its path cleared by then.
    virtual void documentCreated(DocumentEvent&) {}
    /// The file was read, but not yet its references.
    virtual void documentHalfOpened(DocumentEvent&) {}
    virtual void documentFullyOpened(DocumentEvent&) {}
    virtual void documentAlreadyOpen(DocumentEvent&) {}
    virtual void documentOpenedInBackground(DocumentEvent&) {}
    virtual void documentOpenFailed(DocumentOpenFailedEvent&) {}
    virtual void nonVeltraCADDocumentOpened(NonVeltraCADDocumentEvent&) {}
    virtual void openDocumentAtTime(DocumentOpenAtTimeEvent&) {}
    virtual void documentPostActivate(DocumentEvent&) {}
    virtual void documentBindView(DocumentEvent&) {}
    virtual void documentPromotedForReadWrite(DocumentEvent&) {}
    /// The user is about to edit this component in place. A site can replace it by another document of the
    /// same design. If it adds an error, the editing doesn't begin.
    virtual void documentPreEditInPlace(DocumentEvent&) {}
    virtual void documentDirtyFlagChanging(DocumentChangeEvent&) {}
    virtual void onDocumentChange(DocumentChangeEvent&) {}
    virtual void documentRenamed(DocumentEvent&) {}
    virtual void documentLineageIdChanged(DocumentEvent&) {}
    virtual void documentPreSave(DocumentEvent&) {}
    virtual void documentSaved(DocumentEvent&) {}
    virtual void documentSaveAs(DocumentSaveAsEvent&) {}
    virtual void documentSaveMsgGettingDisplayed(DocumentSaveMsgEvent&) {}
    virtual void saveInPlaceCreatedXRefDoc(InPlaceCreatedXRefDocSaveEvent&) {}
    // DocumentMgr::takeOut fires the closing events in a fixed order. For a design with two assets
    // that wasn't opened as a reference: documentPreClose, documentClosing, assetClosing twice,
    // documentClosed, topLevelDocumentClosed. The document is still in the manager's list up to
    // the last assetClosing.
    virtual void documentPreClose(DocumentEvent&) {}
    virtual void documentClosing(DocumentEvent&) {}
    // The manager no longer lists the document, so its isValid returns false for it. If other
    // designs still show it, the same object may be added again later, without documentCreated.
    virtual void documentClosed(DocumentEvent&) {}
    // Follows documentClosed with the same event object, but not for documents that were opened as
    // references.
    virtual void topLevelDocumentClosed(DocumentEvent&) {}
};

// Each method passes a pointer to a virtual method of the site, so a call through it reaches the
// subscriber's override.
class DocumentEventSource : public EventSource<DocumentEventSite> {
    using Site = DocumentEventSite;

public:
    static DocumentEventSource* get();

    void fireDocumentCreated(DocumentEvent& event) { fire(&Site::documentCreated, event); }
    // The document is already in the manager's list, so handlers can look it up. The opening can
    // still fail afterwards, for example if resolving the references gives an error, and the
    // document is then closed again.
    void fireDocumentHalfOpened(DocumentEvent& event) { fire(&Site::documentHalfOpened, event); }
    void fireDocumentFullyOpened(DocumentEvent& event) { fire(&Site::documentFullyOpened, event); }
    void fireDocumentAlreadyOpen(DocumentEvent& event) { fire(&Site::documentAlreadyOpen, event); }
    void fireDocumentOpenedInBackground(DocumentEvent& event) {
        fire(&Site::documentOpenedInBackground, event);
    }
    void fireDocumentOpenFailed(DocumentOpenFailedEvent& event) { fire(&Site::documentOpenFailed, event); }
    void fireNonVeltraCADDocumentOpened(NonVeltraCADDocumentEvent& event) {
        fire(&Site::nonVeltraCADDocumentOpened, event);
    }
    void fireOpenDocumentAtTime(DocumentOpenAtTimeEvent& event) { fire(&Site::openDocumentAtTime, event); }
    void fireDocumentPostActivate(DocumentEvent& event) { fire(&Site::documentPostActivate, event); }
    void fireDocumentBindView(DocumentEvent& event) { fire(&Site::documentBindView, event); }
    void fireDocumentPromotedForReadWrite(DocumentEvent& event) {
        fire(&Site::documentPromotedForReadWrite, event);
    }
    void fireDocumentPreEditInPlace(DocumentEvent& event) { fire(&Site::documentPreEditInPlace, event); }
    void fireDocumentDirtyFlagChanging(DocumentChangeEvent& event) {
        fire(&Site::documentDirtyFlagChanging, event);
    }
    // The site's method is called onDocumentChange, unlike the others, which repeat the name of
    // their fire method.
    void fireDocumentChange(DocumentChangeEvent& event) { fire(&Site::onDocumentChange, event); }
    void fireDocumentRenamed(DocumentEvent& event) { fire(&Site::documentRenamed, event); }
    void fireDocumentLineageIdChanged(DocumentEvent& event) { fire(&Site::documentLineageIdChanged, event); }
    void fireDocumentPreSave(DocumentEvent& event) { fire(&Site::documentPreSave, event); }
    void fireDocumentSaved(DocumentEvent& event) { fire(&Site::documentSaved, event); }
    void fireDocumentSaveAs(DocumentSaveAsEvent& event) { fire(&Site::documentSaveAs, event); }
    void fireDocumentSaveMsgGettingDisplayed(DocumentSaveMsgEvent& event) {
        fire(&Site::documentSaveMsgGettingDisplayed, event);
    }
    void fireSaveInPlaceCreatedXRefDoc(InPlaceCreatedXRefDocSaveEvent& event) {
        fire(&Site::saveInPlaceCreatedXRefDoc, event);
    }
    // DocumentMgr::takeOut doesn't read the status afterwards, so an error added here doesn't stop
    // the closing.
    void fireDocumentPreClose(DocumentEvent& event) { fire(&Site::documentPreClose, event); }
    void fireDocumentClosing(DocumentEvent& event) { fire(&Site::documentClosing, event); }
    void fireDocumentClosed(DocumentEvent& event) { fire(&Site::documentClosed, event); }
    void fireTopLevelDocumentClosed(DocumentEvent& event) { fire(&Site::topLevelDocumentClosed, event); }
};

class AssetEvent : public Event {
public:
    AssetEvent(Asset* asset, int timing) : Event(timing), asset_(asset) {}
    Asset* asset() const { return asset_.get(); }

private:
    // Keeps the asset alive while handlers run, even if its document lets go of it.
    StrongRef<Asset> asset_;
};

/// Objects of a design were changed, also by undo or redo, or only look different (`EntityChange`).
class EntitiesChangedEvent : public AssetEvent {
public:
    explicit EntitiesChangedEvent(Asset* asset) : AssetEvent(asset, after) {}
    // The constructor leaves the lists empty; the firing code fills them. Strong references keep
    // removed objects readable for the handlers.
    std::vector<StrongRef<Entity>> added, changed, removed;
};

class AssetEventSite : public EventSite {
public:
    virtual void assetCreated(AssetEvent&) {}
    virtual void assetFullyInitialized(AssetEvent&) {}
    // Fired once for each asset while the document is still in the manager's list, but already
    // marked as closing.
    virtual void assetClosing(AssetEvent&) {}
    virtual void assetDeleting(AssetEvent&) {}
    virtual void assetSaving(AssetEvent&) {}
    virtual void assetActivated(AssetEvent&) {}
    virtual void assetActivatedInUndoRedo(AssetEvent&) {}
    virtual void assetRefAdded(AssetEvent&) {}
    virtual void assetRefDeleted(AssetEvent&) {}
    virtual void entitiesChanged(EntitiesChangedEvent&) {}
};

class AssetEventSource : public EventSource<AssetEventSite> {
    using Site = AssetEventSite;

public:
    static AssetEventSource* get();

    void fireAssetCreated(AssetEvent& event) { fire(&Site::assetCreated, event); }
    void fireAssetFullyInitialized(AssetEvent& event) { fire(&Site::assetFullyInitialized, event); }
    void fireAssetClosing(AssetEvent& event) { fire(&Site::assetClosing, event); }
    void fireAssetDeleting(AssetEvent& event) { fire(&Site::assetDeleting, event); }
    void fireAssetSaving(AssetEvent& event) { fire(&Site::assetSaving, event); }
    void fireAssetActivated(AssetEvent& event) { fire(&Site::assetActivated, event); }
    void fireAssetActivatedInUndoRedo(AssetEvent& event) { fire(&Site::assetActivatedInUndoRedo, event); }
    void fireAssetRefAdded(AssetEvent& event) { fire(&Site::assetRefAdded, event); }
    void fireAssetRefDeleted(AssetEvent& event) { fire(&Site::assetRefDeleted, event); }
    // Handlers share the three lists, so one that alters them changes what later handlers see.
    void fireEntitiesChanged(EntitiesChangedEvent& event) { fire(&Site::entitiesChanged, event); }
};

}  // namespace Ks
