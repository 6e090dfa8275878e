#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Object.h"
#include "Platform/Base/TextCommand.h"

#include <map>

namespace Ks {

/// A text command has ended, or a long one reports how far it is.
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

/// The objects that text commands work with: the current one of each kind, and all existing ones by a number
/// that stays the same during the run. The number of a destroyed object is never used again.
class TextCommandsContext {
public:
    static TextCommandsContext* get();

    /// Gives an object its number; the same one when it has one already.
    int add(const UniqueString* kind, void* object);
    void remove(const void* object);
    /// The object with this number and its kind; false when there is none.
    bool getQualifiedPointer(int id, const UniqueString*& kind, void*& object) const;
    template <class T>
    T* find(int id, const UniqueString* kind) const {
        const UniqueString* found = nullptr;
        void* object = nullptr;
        return getQualifiedPointer(id, found, object) && found == kind ? static_cast<T*>(object) : nullptr;
    }
    /// 0 for an object without a number.
    int id(const void* object) const;

private:
    struct Entry {
        const UniqueString* kind;
        void* object;
    };
    mutable std::mutex mutex_;
    std::map<int, Entry> objects_;
    int lastId_ = 0;
};

/// Turns objects into text and back, for scripts: "session:3".
class SerializableObjectFactory {
public:
    explicit SerializableObjectFactory(HString name);
    virtual ~SerializableObjectFactory();
    SerializableObjectFactory(const SerializableObjectFactory&) = delete;
    SerializableObjectFactory& operator=(const SerializableObjectFactory&) = delete;

    virtual IString serialize(Object* object) const = 0;
    /// Null for a text that stands for nothing that lives.
    virtual Object* deserialize(const IString& text) const = 0;

    const HString& name() const { return name_; }
    static const SerializableObjectFactory* findFactory(std::string_view name);

private:
    const HString name_;
};

}  // namespace Ks
