#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Object.h"
#include "Platform/Base/TextCommand.h"

#include <map>

namespace Ks {

/// Fired when a text command has ended, when a long command reports its progress, and before and after each
/// built-in test.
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

/// The objects that text commands work with. Each object has a number, which stays the same until the program
/// ends and is never used for another object.
class TextCommandsContext {
public:
    static TextCommandsContext* get();

    /// Returns the number of the object. A new object gets a new number.
    int add(const UniqueString* kind, void* object);
    void remove(const void* object);
    /// Finds the object with this number, and its kind. Returns false if there is none.
    bool getQualifiedPointer(int id, const UniqueString*& kind, void*& object) const;
    template <class T>
    T* find(int id, const UniqueString* kind) const {
        const UniqueString* found = nullptr;
        void* object = nullptr;
        return getQualifiedPointer(id, found, object) && found == kind ? static_cast<T*>(object) : nullptr;
    }
    /// Returns 0 if the object has no number.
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

/// Converts objects to text for scripts, such as "12" for an open document, and back.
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
