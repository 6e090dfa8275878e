#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Object.h"
#include "Platform/Base/TextCommand.h"

namespace Ks {

/// Fired when a text command or a replay has ended, when a long command reports its progress, and before and
/// after each built-in test.
class TextCommandEvent : public Event {
public:
    TextCommandEvent(IString textCommand, TextCommandResult result, int timing = after)
        : Event(timing), textCommand_(std::move(textCommand)), textCommandResult_(std::move(result)) {}
    const IString& textCommand() const { return textCommand_; }
    const TextCommandResult& textCommandResult() const { return textCommandResult_; }

private:
    IString textCommand_;
    TextCommandResult textCommandResult_;
};

class TextCommandEventSite : public EventSite {
public:
    virtual void textCommandResultChanged(TextCommandEvent&) {}
    virtual void onTestStarting(TextCommandEvent&) {}
    virtual void onTestEnding(TextCommandEvent&) {}
};

class TextCommandEventSource : public EventSource<TextCommandEventSite> {
public:
    static TextCommandEventSource* get();
    void fireTextCommandResultChanged(TextCommandEvent& event) {
        fire(&TextCommandEventSite::textCommandResultChanged, event);
    }
    void fireTestStarting(TextCommandEvent& event) { fire(&TextCommandEventSite::onTestStarting, event); }
    void fireTestEnding(TextCommandEvent& event) { fire(&TextCommandEventSite::onTestEnding, event); }
};

/// Converts objects to the names that recordings use for them, such as "active" for the active document, and
/// back.
class SerializableObjectFactory {
public:
    explicit SerializableObjectFactory(HString name);
    virtual ~SerializableObjectFactory();
    SerializableObjectFactory(const SerializableObjectFactory&) = delete;
    SerializableObjectFactory& operator=(const SerializableObjectFactory&) = delete;

    virtual IString serialize(Object* object) const = 0;
    /// Returns null if the text is wrong or its object no longer exists.
    virtual Object* deserialize(const IString& text) const = 0;

    const HString& name() const { return name_; }
    static const SerializableObjectFactory* findFactory(std::string_view name);

private:
    const HString name_;
};

}  // namespace Ks
