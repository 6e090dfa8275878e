#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Status.h"
#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Framework/CommandContext.h"

namespace Ku::Commands {

/// An event about a run of the open command. A copy of the event, which may be delivered later, has its own
/// copy of the command's context.
class OpenAttachmentEvent : public Ks::Event {
public:
    explicit OpenAttachmentEvent(CommandContext& context) : context_(&context) {}
    OpenAttachmentEvent(const OpenAttachmentEvent& other)
        : Event(other), copy_(std::make_shared<CommandContext>(*other.context_)), context_(copy_.get()) {}
    OpenAttachmentEvent& operator=(const OpenAttachmentEvent&) = delete;
    const CommandContext& context() const { return *context_; }

protected:
    std::shared_ptr<CommandContext> copy_;
    CommandContext* const context_;
};

/// Asks whether "Open" is offered for a component that shows this design. Any listener can forbid it.
class OpenAttachmentAllowEvent : public Ks::Event {
public:
    explicit OpenAttachmentAllowEvent(Ks::Document& document) : document_(&document) {}
    const Ks::Document& document() const { return *document_; }
    bool allow() const { return allow_; }
    void allow(bool value) { allow_ = value; }

private:
    Ks::StrongRef<Ks::Document> document_;
    bool allow_ = true;
};

/// A design is about to be opened. An error in `status` stops that.
class OpenAttachmentPreOpenEvent : public OpenAttachmentEvent {
public:
    OpenAttachmentPreOpenEvent(CommandContext& context, bool openVersion, Ks::IString pathOrUrl)
        : OpenAttachmentEvent(context), openVersion_(openVersion), pathOrUrl_(std::move(pathOrUrl)) {}
    CommandContext& context() const { return *context_; }
    bool openVersion() const { return openVersion_; }
    bool readOnly() const { return readOnly_; }
    void setReadOnly() { readOnly_ = true; }
    const Ks::IString& pathOrUrl() const { return pathOrUrl_; }
    void setPathOrUrl(const Ks::IString& value) { pathOrUrl_ = value; }
    Ks::Status& status() { return status_; }

private:
    const bool openVersion_;
    bool readOnly_ = false;
    Ks::IString pathOrUrl_;
    Ks::Status status_;
};

/// A design was opened.
class OpenAttachmentPostOpenEvent : public OpenAttachmentEvent {
public:
    using OpenAttachmentEvent::OpenAttachmentEvent;
    /// Returns the graph of the design and all that it refers to. Null if the design was opened without a
    /// graph.
    std::shared_ptr<Ks::RelationshipGraph> getCurrentRG() const { return graph_; }
    void setRelationshipGraph(std::shared_ptr<Ks::RelationshipGraph> graph) { graph_ = std::move(graph); }

private:
    std::shared_ptr<Ks::RelationshipGraph> graph_;
};

class OpenAttachmentEventSite : public Ks::EventSite {
public:
    virtual void openAllow(OpenAttachmentAllowEvent&) {}
    virtual void preOpen(OpenAttachmentPreOpenEvent&) {}
    virtual void postOpen(OpenAttachmentPostOpenEvent&) {}
};

class OpenAttachmentEventSource : public Ks::EventSource<OpenAttachmentEventSite> {
public:
    static OpenAttachmentEventSource* get();
    void fireOpenAttachmentAllowEvent(OpenAttachmentAllowEvent& event) {
        fire(&OpenAttachmentEventSite::openAllow, event);
    }
    void fireOpenAttachmentPreOpenEvent(OpenAttachmentPreOpenEvent& event) {
        fire(&OpenAttachmentEventSite::preOpen, event);
    }
    void fireOpenAttachmentPostOpenEvent(OpenAttachmentPostOpenEvent& event) {
        fire(&OpenAttachmentEventSite::postOpen, event);
    }
};

}  // namespace Ku::Commands
