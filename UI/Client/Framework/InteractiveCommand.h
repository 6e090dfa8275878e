#pragma once

#include "Platform/Base/Geometry.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Client/Framework/CommandInputs.h"

#include <QtGui/QCursor>

namespace Ks {
class CursorResource;
}

namespace Ku {

class SelectionMgr;

/// The appearance of a command's dialog.
class CommandUIData {
public:
    /// Dialogs of one category have the same width: at first that of `size`, later the one that the user has
    /// chosen.
    void setCmdDialogCategory(const Ks::UniqueString* category, Ks::Size2 size, Ks::Size2 minimum) {
        category_ = category, size_ = size, minimum_ = minimum;
    }
    const Ks::UniqueString* category() const { return category_; }
    Ks::Size2 size() const { return size_; }
    Ks::Size2 minimumSize() const { return minimum_; }

    bool hasCmdDialog() const { return hasDialog_; }
    void hasCmdDialog(bool value) { hasDialog_ = value; }
    bool cmdDialogShown() const { return shown_; }
    void showCmdDialog(bool value);
    void onShow(std::function<void(bool)> listener) { listener_ = std::move(listener); }
    /// Applies a text that the user is still entering in the dialog.
    std::function<void()> takeTyped = [] {};

    void setCursor(const QCursor& cursor) { cursor_ = cursor; }
    const std::optional<QCursor>& cursor() const { return cursor_; }

    /// The buttons that close the dialog.
    enum OkCancelStyle { okAndCancel = 0, closeOnly = 1 };
    int okCancelStyle = okAndCancel;
    Ks::IString okText;
    Ks::IString closeText;

private:
    const Ks::UniqueString* category_ = nullptr;
    Ks::Size2 size_{320, 400}, minimum_{260, 120};
    bool hasDialog_ = false, shown_ = true;
    std::optional<QCursor> cursor_;
    std::function<void(bool)> listener_;
};

/// A command that runs until it is ended, and may have a dialog with inputs.
class InteractiveCommandBase : public StackingCommand {
    KS_INTERFACE("Ku::InteractiveCommandBase", InteractiveCommandBase, CommandBase)
public:
    InteractiveCommandBase(CommandDefinition* definition, const CommandContext& context);
    ~InteractiveCommandBase() override;

    CommandInputSet* commandInputSet() const { return inputs_.get(); }
    void commandInputSet(CommandInputSet* set) { inputs_ = set; }
    CommandUIData* getCmdUIData() { return &uiData_; }
    void usesCommandDialog(bool value) { usesDialog_ = value; }
    bool hasDialog() const { return usesDialog_ && inputs_; }
    /// Whether the user has entered something in the dialog or with a manipulator.
    bool hasEnteredValues() const { return enteredValues_ > 0; }
    /// How often he has done so.
    int enteredValues() const { return enteredValues_; }
    /// The mouse cursor over the canvases while the command is active.
    void cursor(const Ks::CursorResource* cursor);
    /// The selection of the command's design, or null.
    SelectionMgr* selectionManager() const;
    bool areInputsValidForCommit() const;
    /// Does what the dialog's OK button does: completes the command if its inputs are valid.
    bool commit();

protected:
    void onBegin() override;
    void onActivate() override;
    void onDeactivate() override;
    void onEnd(ETerminationReason reason) override;
    friend class CommandInputBase;
    virtual void onInputChanged(CommandInputEvent&) {}
    virtual bool inputsAreValid() const { return !inputs_ || inputs_->valid(); }

private:
    Ks::StrongRef<CommandInputSet> inputs_;
    CommandUIData uiData_;
    bool usesDialog_ = true;
    int enteredValues_ = 0;
    bool showsCursor_ = false;
};

/// An interactive command that makes its own inputs and gets their changes. Derived classes call
/// `createCommandInputs` at the end of their constructor.
class InteractiveCommand : public InteractiveCommandBase {
    KS_INTERFACE("Ku::InteractiveCommand", InteractiveCommand, InteractiveCommandBase)
public:
    struct CommandInputStatus {
        bool valid = true;
        Ks::IString message;
    };
    using InteractiveCommandBase::InteractiveCommandBase;

protected:
    void createCommandInputs() { commandInputSet(onCreateCommandInputs()); }
    virtual CommandInputSet* onCreateCommandInputs() = 0;
    virtual void onCommandInputEventSink(CommandInputEvent&) {}
    /// Whether the command could be completed now. Overrides can ignore the status, since its message
    /// is never shown.
    virtual bool onValidateInputs(CommandInputStatus&) const { return true; }
    /// Does the command's work. Called when the command is completed, unless the derived class has done the
    /// work before with `executeCommandRequest`. `preview` is only true if the derived class asks for that.
    virtual void onExecuteRequest(bool /*preview*/, Ks::Status&) {}
    void executeCommandRequest(bool preview, Ks::Status& status);

    void onInputChanged(CommandInputEvent& event) override { onCommandInputEventSink(event); }
    bool inputsAreValid() const override;
    void onEnd(ETerminationReason reason) override;

private:
    bool executed_ = false;
};

namespace InteractiveCommandBaseUtil {
InteractiveCommandBase* activeInteractiveCommand();
}

}  // namespace Ku
