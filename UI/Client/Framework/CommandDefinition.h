#pragma once

#include "Platform/Base/Event.h"
#include "UI/Client/Framework/CommandContext.h"
#include "UI/Client/Framework/Info.h"

#include <set>

namespace Ku {

class CommandBase;
class InputControl;

enum class CommandGroup {
    BaseGroup,
    DocumentGroup,
    DebugGroup,
    ShellGroup,
    WorkspaceGroup,
    CameraGroup,
    ModifyGroup,
    VisualizationGroup,
    MenuBarGroup
};

/// A command of the application. There is one object as long as its module is loaded. It tells when the
/// command can be used, and makes a command object for each run. The constructor registers it under the key
/// of its info.
class CommandDefinition : public Ks::Object {
    KS_INTERFACE("Ku::CommandDefinition", CommandDefinition)
public:
    explicit CommandDefinition(Info* info);
    ~CommandDefinition() override;
    CommandDefinition(const CommandDefinition&) = delete;
    CommandDefinition& operator=(const CommandDefinition&) = delete;

    Info* info() const { return info_; }
    const Ks::IString& id() const { return info_->key(); }

    // Used by menus, toolbars and shortcuts. Running a command by its id doesn't check these.
    bool isApplicable(const CommandContext* context = nullptr) const;
    bool isVisible(const CommandContext* context = nullptr) const;
    /// Tells the user that the command isn't available during Edit in Place, because it works on the outer
    /// design. Empty at other times, and for commands that are available.
    Ks::IString whyItWaits() const;
    bool isAvailable(const CommandContext& context) const {
        return isVisible(&context) && isApplicable(&context);
    }

    Ks::Status executeCommand(const CommandContext& context);
    /// Called for a click on the command's control. Runs the command, if it is available. Override this to
    /// pass arguments, or to do something else.
    virtual void onClicked();

    // The result of a run, for its caller. The next run clears it.
    void cacheCommandStatus(const Ks::Status& status) { cachedStatus_ = status; }
    void cacheCommandResult(Ks::RefCounted* result) { cachedResult_ = result; }
    const Ks::Status& cachedCommandStatus() const { return cachedStatus_; }
    Ks::Status extractAndClearCachedCommandStatus() { return std::exchange(cachedStatus_, {}); }
    Ks::StrongRef<Ks::RefCounted> extractAndClearCachedCommandResult() {
        return std::exchange(cachedResult_, {});
    }
    void clearCachedInfo();

    void joinCommandGroup(CommandGroup group) { groups_.insert(group); }
    bool isInCommandGroup(CommandGroup group) const { return groups_.contains(group); }
    /// Whether the command leaves the design unchanged.
    void readonly(bool value) { readonly_ = value; }
    bool readonly() const { return readonly_; }
    void scriptable(bool value) { scriptable_ = value; }
    bool scriptable() const { return scriptable_; }
    void requiresConnection(bool value) { requiresConnection_ = value; }
    bool requiresConnection() const { return requiresConnection_; }
    void setCmdInternal(bool value) { internal_ = value; }
    bool isCmdInternal() const { return internal_; }
    void block() { ++blocked_; }
    void unblock() { blocked_ = std::max(0, blocked_ - 1); }
    bool isBlocked() const { return blocked_ > 0; }

    void changeAppearance(const Ks::IString& name, Ks::ImageSetResource* icon = nullptr,
                          const Ks::IString& tooltip = {});
    void setTooltip(ToolTipInfo tooltip);
    void setTooltipDescription(const Ks::IString& description);
    /// Makes toolbars and menus read the state of the command again.
    void invalidate();
    void updateInputControl(const CommandContext& context);
    /// The control that `onInputControl` returns. Null if the definition has registered its control in
    /// `CmdDefUIUtility`, or has an ordinary button. `CmdDefUIUtility::inputControl` returns the control in
    /// all these cases.
    InputControl* ownInputControl();
    void addToContextMenu(const CommandContext& context, std::vector<CommandDefinition*>& menu) {
        if (onAddToContextMenu(&context) && isAvailable(context))
            menu.push_back(this);
    }

protected:
    friend class CommandMgr;
    virtual bool onIsApplicable(const CommandContext*) const { return true; }
    virtual bool onIsVisible(const CommandContext*) const { return true; }
    virtual bool onIsEIPSupported() const { return true; }
    virtual bool onAddToContextMenu(const CommandContext*) const { return false; }
    /// Makes the command object for one run. If it returns null, nothing runs, and the caller gets the status
    /// that was set with `cacheCommandStatus`.
    virtual std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) = 0;
    virtual void onUpdateInputControl(const CommandContext&) {}
    /// Override one of these two functions if the command needs another control than an ordinary button, such
    /// as a list. The first one registers it with `CmdDefUIUtility::setInputControlForCmdDefUI` and returns
    /// true, the second one returns it. Both are called repeatedly, so make the control only once.
    virtual bool isInputControlCreated() { return false; }
    virtual InputControl* onInputControl() { return nullptr; }

private:
    Info* const info_;
    std::set<CommandGroup> groups_;
    bool readonly_ = false;
    bool scriptable_ = true;
    bool requiresConnection_ = false;
    bool internal_ = false;
    int blocked_ = 0;
    Ks::Status cachedStatus_;
    Ks::StrongRef<Ks::RefCounted> cachedResult_;
};

/// The state or look of a command has changed, or the command was removed. Null stands for all commands.
class CommandDefinitionEvent : public Ks::Event {
public:
    explicit CommandDefinitionEvent(CommandDefinition* definition) : definition_(definition) {}
    CommandDefinition* definition() const { return definition_; }

private:
    CommandDefinition* definition_;
};

class CommandDefinitionEventSite : public Ks::EventSite {
public:
    virtual void commandDefinitionInvalidated(CommandDefinitionEvent&) {}
    virtual void commandDefinitionRemoved(CommandDefinitionEvent&) {}
};

class CommandDefinitionEventSource : public Ks::EventSource<CommandDefinitionEventSite> {
public:
    static CommandDefinitionEventSource* get();
    void fireInvalidated(CommandDefinitionEvent& event) {
        fire(&CommandDefinitionEventSite::commandDefinitionInvalidated, event);
    }
    void fireRemoved(CommandDefinitionEvent& event) {
        fire(&CommandDefinitionEventSite::commandDefinitionRemoved, event);
    }
};

/// All command definitions by their ids.
class CommandDefinitionMgr {
public:
    static CommandDefinitionMgr* get();

    CommandDefinition* findCommandDefinitionById(std::wstring_view id) const;
    std::vector<CommandDefinition*> commandDefinitions(bool withInternal = true) const;
    Ks::Status executeCommand(std::wstring_view id, const CommandContext& context);

    void invalidate();
    void invalidateOld() { invalidate(); }
    void invalidateById(std::wstring_view id);
    void updateInputControlById(std::wstring_view id);
    void updateInputControlsByIds(const std::vector<Ks::IString>& ids);

    /// Ends the running interactive command, accepting or dropping its work. Its inputs aren't checked.
    void executeCommitCommand();
    void executeCancelCommand();

private:
    friend class CommandDefinition;
    std::map<Ks::IString, CommandDefinition*, std::less<>> definitions_;
};

}  // namespace Ku
