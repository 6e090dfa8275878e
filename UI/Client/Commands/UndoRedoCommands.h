#pragma once

#include "Platform/Base/Event.h"
#include "UI/Client/Framework/Companion.h"

namespace Ks {
class Transaction;
class TransactionMgr;
}  // namespace Ks

namespace Ku::Commands {

/// A step was undone or redone. Names the command that had made it.
class UndoRedoEvent : public Ks::Event {
public:
    UndoRedoEvent(AssetSession* session, bool isUndo, Ks::IString commandId)
        : Event(after), assetSession(session), isUndo(isUndo), commandId(std::move(commandId)) {}
    AssetSession* assetSession;
    bool isUndo;
    Ks::IString commandId;
};

class UndoRedoEventSite : public Ks::EventSite {
public:
    virtual void stepUndoneOrRedone(UndoRedoEvent&) {}
};

class UndoRedoEventSource : public Ks::EventSource<UndoRedoEventSite> {
public:
    static UndoRedoEventSource* get();
    void fireStep(UndoRedoEvent& event) { fire(&UndoRedoEventSite::stepUndoneOrRedone, event); }
};

/// Undoes the last step, or redoes it. The steps of components that were edited in place count too.
class UndoRedoCmdDef : public CommandDefinition {
public:
    explicit UndoRedoCmdDef(bool isUndo);
    static Info* info(bool isUndo);
    /// The steps that were made or undone in the design's tab, the next one first. Undo and Redo refuse one
    /// that later steps from another tab hold back, and leave it out when they are chosen again.
    static std::vector<Ks::Transaction*> steps(const AssetSession* session, bool isUndo);

protected:
    bool onIsApplicable(const CommandContext* context) const override;
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;

private:
    const bool isUndo_;
};

/// Undoes or redoes several steps, up to the one that an argument names. `UndoRedoList` shows the steps.
class UndoRedoDropDownCommandDef : public CompanionedCommandDefinition<UndoRedoDropDownCommandDef> {
public:
    explicit UndoRedoDropDownCommandDef(bool isUndo);
    static Info* info(bool isUndo);
    bool isUndo() const { return isUndo_; }
    /// The heading above consecutive steps of similar commands in the list of steps, such as "Named Views".
    /// Empty for a command without such a heading.
    static Ks::IString group(const Ks::IString& commandId);
    /// The position of the last step to undo or redo, from 0.
    static const Ks::UniqueString* txnIndexArgumentName();

protected:
    bool onIsApplicable(const CommandContext* context) const override;
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;

private:
    const bool isUndo_;
};

}  // namespace Ku::Commands
