/*
 * Tells sites what happens to commands and to the command manager. A caller builds an event object
 * and hands it to one of the fire methods of CommandEventSource, which passes it to the base class
 * together with a pointer to the matching method of CommandEventSite. The events travel by
 * non-const reference, so a site can answer by writing into one, as with `nextCommand`. The rest
 * of their data is set in the constructor and read through getters.
 */
#pragma once

#include "Platform/Base/Event.h"
#include "UI/Client/Framework/CommandContext.h"

namespace Ku {

class AssetSession;
class CommandBase;
class CommandDefinition;
class CommandMgr;

// Shared by three notifications: the manager's activation, the choice of the next command, and the
// reset to the default layout. Both command pointers start as null, so whoever fires the event has
// to fill in `defaultCommand` first if sites are to see it.
class CommandManagerEvent : public Ks::Event {
public:
    explicit CommandManagerEvent(CommandMgr* manager) : manager_(manager) {}
    CommandMgr* commandManager() const { return manager_; }
    /// Set by sites when no interactive command is running any more: the command that starts next, and the
    /// one that starts if no site has set `nextCommand`.
    CommandDefinition* nextCommand = nullptr;
    CommandDefinition* defaultCommand = nullptr;

private:
    CommandMgr* manager_;
};

class CommandEvent : public Ks::Event {
public:
    // The reason defaults to 0 for events that are fired while the command hasn't ended, so a 0
    // there tells a site nothing.
    CommandEvent(CommandDefinition* definition, CommandBase* command, int reason = 0)
        : definition_(definition), command_(command), reason_(reason) {}
    CommandDefinition* commandDefinition() const { return definition_; }
    CommandBase* command() const { return command_; }
    /// Why the command ended, as a `CommandBase::ETerminationReason`. Only set when it has ended.
    int reason() const { return reason_; }

private:
    CommandDefinition* definition_;
    CommandBase* command_;
    int reason_;
};

/// Fired when a new document is requested, and before and after it is made, even if that fails. The context
/// has the arguments of the command that makes it.
class NewDocumentCommandEvent : public Ks::Event {
public:
    explicit NewDocumentCommandEvent(const CommandContext& context) : context_(context) {}
    const CommandContext& context() const { return context_; }

private:
    // Held by value and const, so the event keeps the context it was made with, and sites can't
    // replace it.
    const CommandContext context_;
};

// The bodies are empty so that a site overrides just the methods it needs. A further notification
// takes a method here and a fire method in CommandEventSource with the same event type.
class CommandEventSite : public Ks::EventSite {
public:
    virtual void commandManagerActivated(CommandManagerEvent&) {}
    virtual void commandManagerNextCommand(CommandManagerEvent&) {}
    virtual void commandCreated(CommandEvent&) {}
    virtual void commandDefinitionPreExecute(CommandEvent&) {}
    virtual void newDocumentCommandSelected(NewDocumentCommandEvent&) {}
    virtual void newDocumentCommandPreCreate(NewDocumentCommandEvent&) {}
    virtual void newDocumentCommandPostCreate(NewDocumentCommandEvent&) {}
    virtual void commandPreBegin(CommandEvent&) {}
    virtual void commandBegin(CommandEvent&) {}
    virtual void commandPostEnd(CommandEvent&) {}
    virtual void commandEnd(CommandEvent&) {}
    virtual void commandResetToDefaultLayout(CommandManagerEvent&) {}
};

class CommandEventSource : public Ks::EventSource<CommandEventSite> {
public:
    static CommandEventSource* get();
    void fireCommandManagerActivated(CommandManagerEvent& event) {
        fire(&CommandEventSite::commandManagerActivated, event);
    }
    // The caller has to keep its event and read `nextCommand` after this returns, since sites give
    // their answer in that object.
    void fireNextCommand(CommandManagerEvent& event) {
        fire(&CommandEventSite::commandManagerNextCommand, event);
    }
    void fireCommandCreated(CommandEvent& event) { fire(&CommandEventSite::commandCreated, event); }
    void firePreExecute(CommandEvent& event) { fire(&CommandEventSite::commandDefinitionPreExecute, event); }
    void fireNewDocumentCommandSelected(NewDocumentCommandEvent& event) {
        fire(&CommandEventSite::newDocumentCommandSelected, event);
    }
    void fireNewDocumentCommandPreCreate(NewDocumentCommandEvent& event) {
        fire(&CommandEventSite::newDocumentCommandPreCreate, event);
    }
    void fireNewDocumentCommandPostCreate(NewDocumentCommandEvent& event) {
        fire(&CommandEventSite::newDocumentCommandPostCreate, event);
    }
    void firePreBegin(CommandEvent& event) { fire(&CommandEventSite::commandPreBegin, event); }
    void fireBegin(CommandEvent& event) { fire(&CommandEventSite::commandBegin, event); }
    void firePostEnd(CommandEvent& event) { fire(&CommandEventSite::commandPostEnd, event); }
    void fireEnd(CommandEvent& event) { fire(&CommandEventSite::commandEnd, event); }
    void fireResetToDefaultLayout(CommandManagerEvent& event) {
        fire(&CommandEventSite::commandResetToDefaultLayout, event);
    }
};

}  // namespace Ku
