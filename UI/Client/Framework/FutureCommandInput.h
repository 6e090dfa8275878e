#pragma once

#include "UI/Client/Framework/CommandInputs.h"

namespace Ku {

/// A text that takes long to compute. One button starts the computation, another one removes the text. The
/// dialog can be used meanwhile.
class FutureCommandInput : public CommandInput<Ks::IString> {
    KS_INTERFACE("Ku::FutureCommandInput", FutureCommandInput, CommandInputBase)
public:
    struct FutureValue {
        Ks::Status status;
        /// The text of the button.
        Ks::IString text;
        /// The new value of the input, if it is to change.
        std::optional<Ks::IString> payload;
    };

    const Ks::IString& text() const { return text_; }
    bool showsRemoveButton() const { return showsRemoveButton_; }
    Ks::IString valueText() const override { return value(); }
    /// Presses the button.
    bool valueFromText(const Ks::IString&) override { return onValueChanged(), true; }

    /// Called when the user has pressed the button. Derived inputs start the computation here.
    virtual void onValueChanged() = 0;
    /// Called when the user has pressed the remove button. Derived inputs remove the text, and then call this
    /// function, which reports the change.
    virtual void onExtraButtonClicked() { fireChanged(CommandInputEvent::inDialog); }

protected:
    using CommandInput::CommandInput;

    void showText(const Ks::IString& text, bool withRemoveButton);
    /// Runs the computation on a worker thread. It must not use the input, which may be destroyed before the
    /// computation ends. In that case, the result is ignored.
    void launchThreadToAssignFutureValue(std::function<FutureValue()> computation);
    /// Called on the user-interface thread with the result. Derived inputs show its text and take the new
    /// value.
    virtual void onFutureValueAssigned(const FutureValue& future) = 0;

private:
    Ks::IString text_;
    bool showsRemoveButton_ = false;
};

}  // namespace Ku
