#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"

namespace Ks::CloudBrowser {

/// A message for pages. "AGG_RESPONSE" reports a new name or thumbnail of a file, "AGG_EVENT" everything
/// else.
class AggregatorEvent : public Event {
public:
    AggregatorEvent(HString commandId, HString jsonArgs)
        : commandId_(std::move(commandId)), jsonArgs_(std::move(jsonArgs)) {}
    const HString& commandId() const { return commandId_; }
    const HString& jsonArgs() const { return jsonArgs_; }

private:
    HString commandId_;
    HString jsonArgs_;
};

/// An event in the format in which pages receive it: a JSON object with these members. `complete` is false if
/// more answers to the same request follow, and after a failure. `partial` is always false.
struct AggregatorEventPackage {
    /// `data` is JSON or plain text. Plain text is sent as a JSON string.
    AggregatorEventPackage(HString event, HString data, bool complete = true, bool partial = false,
                           bool failed = false)
        : event(std::move(event)),
          data(std::move(data)),
          complete(complete),
          partial(partial),
          failed(failed) {}
    HString serialize() const;
    /// Serializes a package whose data are known to be JSON. A long list is neither read nor copied.
    static HString serializeJson(const HString& event, HString json, bool complete, bool partial,
                                 bool failed);

    HString event;
    HString data;
    /// After a result that is neither complete nor failed, the page waits for another one. `partial` is
    /// always false, and pages don't read it.
    bool complete, partial, failed;
};

/// An event for C++ code, not for pages. Its id is a name, such as "folder_created". Derived classes also
/// contain the file, folder or project.
class AggregatorBaseEvent : public Event {
public:
    explicit AggregatorBaseEvent(HString id) : id_(std::move(id)) {}
    const HString& id() const { return id_; }

private:
    HString id_;
};

class AggregatorEventSite : public EventSite {
public:
    virtual void onAggregatorEvent(AggregatorEvent&) {}
    virtual void onEvent(AggregatorBaseEvent&) {}
};

class AggregatorEventSource : public EventSource<AggregatorEventSite> {
public:
    static AggregatorEventSource* get();
    void fireAggregatorEvent(AggregatorEvent& event) { fire(&AggregatorEventSite::onAggregatorEvent, event); }
    template <class E>
    void fireEvent(E& event) {
        fire(&AggregatorEventSite::onEvent, event);
    }
};

}  // namespace Ks::CloudBrowser
