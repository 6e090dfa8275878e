#pragma once

#include "UI/Client/Framework/CommandDefinition.h"

namespace Ks::Analytics {
class Report;
class ReportV2;
}  // namespace Ks::Analytics

namespace Ku {

class CommandMgr;

/// One run of a command, owned by the command manager. It may end itself at any time, even in its own
/// handlers. Then it is deactivated immediately, and deleted after the handlers have returned.
class CommandBase : public Ks::Object, public Ks::RefCounted {
    KS_INTERFACE("Ku::CommandBase", CommandBase)
public:
    enum ETerminationReason { completed = 0, cancelled = 1, otherwiseEnded = 2 };
    /// An undisturbing command leaves a running interactive command as it is. An ordinary one may pause or
    /// end it.
    enum ECommandType { ordinary = 0, undisturbing = 1 };
    /// What happens to running interactive commands when this one starts. `pausesOthers` still ends those of
    /// the same `StackingCategory`. `endsOthers` has no effect if this command is read-only and not
    /// interactive.
    enum EStackingBehavior { pausesOthers = 0, endsOthers = 1 };

    CommandBase(CommandDefinition* definition, const CommandContext& context)
        : definition_(definition), context_(context) {}

    CommandDefinition* commandDefinition() const { return definition_; }
    const CommandContext& commandContext() const { return context_; }
    CommandContext& commandContext() { return context_; }
    AssetSession* assetSession() const { return context_.assetSession(); }
    Ks::Asset* asset() const { return context_.asset(); }
    bool hasValidAsset() const { return asset() != nullptr; }
    CommandMgr* commandManager() const { return manager_; }

    ECommandType commandType() const { return onCommandType(); }
    /// Whether the command goes on after its start, until it is ended.
    virtual bool isInteractive() const { return false; }
    bool isEnded() const { return ended_; }
    void endCommand(ETerminationReason reason);
    void destroy(ETerminationReason reason) { endCommand(reason); }
    void cancelAndEndCommand() { endCommand(cancelled); }

    void repeatable(bool value) { repeatable_ = value; }
    bool repeatable() const { return repeatable_; }
    void reportable(bool value) { reportable_ = value; }
    bool reportable() const { return reportable_; }
    void isReportV2(bool value) { reportV2_ = value; }
    bool isReportV2() const { return reportV2_; }
    void domainIntent(const Ks::IString& value) { domainIntent_ = value; }
    const Ks::IString& domainIntent() const { return domainIntent_; }

protected:
    friend class CommandMgr;
    virtual void onBegin() {}
    virtual void onActivate() {}
    virtual void onDeactivate() {}
    virtual void onExecute(Ks::Status&) {}
    virtual void onPostExecute() {}
    virtual void onEnd(ETerminationReason) {}
    /// Adds details about this run to its usage report. If `isReportV2` returns true, only the first of these
    /// functions is called, otherwise only the second one.
    virtual void onPrepareAnalyticsReportV2(Ks::Analytics::ReportV2&, ETerminationReason) {}
    virtual void onPrepareAnalyticsReport(Ks::Analytics::Report&, ETerminationReason) {}
    virtual ECommandType onCommandType() const { return ordinary; }
    virtual EStackingBehavior onStackingBehavior() const { return endsOthers; }

private:
    CommandDefinition* const definition_;
    CommandContext context_;
    CommandMgr* manager_ = nullptr;
    bool active_ = false;
    bool ended_ = false;
    bool repeatable_ = true;
    bool reportable_ = true;
    bool reportV2_ = false;
    Ks::IString domainIntent_;
};

/// A command that does its work in `onExecute` and is then over. The Repeat command ignores it unless
/// `repeatable(true)` was called.
class Command : public CommandBase {
public:
    Command(CommandDefinition* definition, const CommandContext& context) : CommandBase(definition, context) {
        repeatable(false);
    }
};

/// A command that goes on after its start, until it is ended.
class StackingCommand : public CommandBase {
public:
    using CommandBase::CommandBase;
    bool isInteractive() const override { return true; }
};

}  // namespace Ku
