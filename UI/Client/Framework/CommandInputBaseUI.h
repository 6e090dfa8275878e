#pragma once

#include "UI/Client/Framework/CommandInputs.h"
#include "UI/Client/Framework/Companion.h"

namespace Ku {

/// A widget for an input, which shows its value and applies the user's changes.
struct InputField {
    /// Keeps the input alive as long as the widget, whose handlers use it.
    Ks::StrongRef<CommandInputBase> input;
    QWidget* widget = nullptr;
    /// Shows the input's present value. May be empty.
    std::function<void()> showValue;

    /// Shows the value, and whether the input is visible and enabled.
    void follow() const;
};

/// The user-interface side of an input.
class CommandInputBaseUI : public ScCompanionBase {
    KS_INTERFACE("Ku::CommandInputBaseUI", CommandInputBaseUI, ScCompanionBase)
public:
    explicit CommandInputBaseUI(CommandInputBase* input) : input_(input) {}

    /// Registers a creator that gives each input such a companion (see `ScCompanionBase`). Returns 1, so that
    /// a static variable can call it.
    static int registerCompanionCreator();
    /// The input's companion. The first call makes it.
    static CommandInputBaseUI* of(CommandInputBase* input);

    CommandInputBase* notifier() const { return input_.get(); }
    /// Makes a new field, for a dialog or a heads-up display. Inputs that contain others have no widget.
    InputField inputControl() const;

private:
    void onPostCreationCompanion() override { input_->companions.push_back(this); }
    Ks::PassiveRef<CommandInputBase> input_;
};

// Events about the widget of a `WidgetCommandInput`. Each `CommandInputEventSite` gets them, but the
// command's `onInputChanged` isn't called.

class WidgetCommandInputEvent : public CommandInputEvent {
public:
    WidgetCommandInputEvent(CommandInputBase* input, QWidget* widget)
        : CommandInputEvent(input, none), qtWidget(widget) {}
    QWidget* qtWidget;
};

/// A resizable widget was given the width `maxWidth`. Sites can now set the height that it needs.
struct WidgetCommandInputAdjustWidgetSizeEvent : WidgetCommandInputEvent {
    using WidgetCommandInputEvent::WidgetCommandInputEvent;
    int maxWidth = 0;
};

/// Follows each `WidgetCommandInputAdjustWidgetSizeEvent` with the height that is free below the widget.
/// Sites can enlarge the widget by it.
struct WidgetCommandInputAdjustWidgetHeightEvent : WidgetCommandInputEvent {
    using WidgetCommandInputEvent::WidgetCommandInputEvent;
    int remainingHeight = 0;
};

/// The widget is shown on a screen with this many pixels to a point.
struct WidgetCommandInputBackingScaleFactorEvent : WidgetCommandInputEvent {
    using WidgetCommandInputEvent::WidgetCommandInputEvent;
    double backingScaleFactor = 0;
};

}  // namespace Ku
