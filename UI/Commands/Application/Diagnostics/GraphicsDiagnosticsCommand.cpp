/*
 * Shows the graphics device and the state of the display effects in a command dialog, and lets the
 * user copy them, look for a driver or choose the software renderer. Building the dialog fills
 * three stores: hardware rows, effect rows and a map from button inputs to actions. Input events
 * run the actions, option events refresh the effect rows, and the report is put together from both
 * lists of rows. The renderer choice is stored only when the command ends as completed, and a
 * restart is offered if it differs from the renderer in use.
 */
#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Scene/GraphicsCard.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/UIApplication.h"
#include "UI/Commands/Application/Exit/Exit.h"
#include "UI/Commands/Application/Sites.h"
#include "UI/Commands/Support/DialogCommand.h"
#include "UI/Commands/Support/Resources.h"

#include <QtGui/QClipboard>

namespace Ku::Commands {

using Ks::IString;
using Ks::Scene::GraphicsCard;
using Ks::Scene::GraphicsOptionGroup;
using Throttler = Ks::Scene::EffectsAutoThrottler;

namespace {

// A tag such as "zh-CN". It is compared as a whole, so "de-AT" would not match "de-DE" and would
// get the defaults.
IString userLanguage() {
    return Ks::BootstrapOptionGroup::get()->userLanguage();
}

/// The address for downloads of the graphics driver; empty for cards of other vendors.
IString driverDownloadUrl(int vendor) {
    // The first vendor has a site of its own for each language, so the table holds site names for
    // it. The other two have one site each, and the table holds the path for the language.
    struct Pages {
        std::wstring_view language;
        const wchar_t *nvidiaSite, *amdPath, *intelPath;
    };
    // The entry with the empty language has to stay last, because the search below falls back to
    // it.
    static constexpr Pages byLanguage[] = {{L"zh-CN", L"nvidiaSiteChina", L"/zh-cn/download", L"/zh-cn/"},
                                           {L"ja-JP", L"nvidiaSiteJapan", L"/ja-jp/download", L"/ja/"},
                                           {L"de-DE", L"nvidiaSiteGermany", L"/de-de/download", L"/de/"},
                                           {L"", L"nvidiaSite", L"/en-us/download", L"/"}};
    // The search ends one entry early. If no language matches, find_if returns that end, which is
    // still a valid entry: "fr-FR" is compared with three entries and gets the English pages. With
    // the real end, the dereference would be out of bounds.
    const Pages& pages = *std::find_if(std::begin(byLanguage), std::end(byLanguage) - 1,
                                       [](const Pages& each) { return each.language == userLanguage(); });
    switch (vendor) {
        case GraphicsCard::nvidia:
            return pageOfSite(pages.nvidiaSite, L"/drivers", L"graphics");
        case GraphicsCard::amd:
            return pageOfSite(L"amdSite", pages.amdPath, L"graphics");
        case GraphicsCard::intel:
            return pageOfSite(L"intelSite", pages.intelPath, L"graphics");
        default:
            return {};
    }
}

// Depends on the renderer in use, which addLearnMore passes, and not on the state of the check
// box.
IString articleUrl(bool isSoftwareRenderer) {
    return pageOfSite(
        L"supportSite",
        isSoftwareRenderer
            ? L"/support/article/The-software-renderer-is-being-used-it-could-be-due-to-that-the-"
              L"graphics-card-is-not-powerful-enough-or-its-driver-is-not-installed.html"
            : L"/support/article/How-to-update-graphics-driver-for-Veltra-in-Windows.html",
        L"graphics");
}

// When this is called, onEnd has already stored the new device type. "Not Now" therefore keeps the
// choice and only skips the restart.
void offerRestart() {
    MessageBox box;
    box.icon(MessageBox::informationIcon);
    box.title(localizedString("GraphicsDiagnosticsRendererChangedTitle", "<b>Restart required</b>"));
    box.text(
        localizedString("GraphicsDiagnosticsRendererChangedMessage",
                        "Graphics renderer device type changed. This change requires Veltra to restart."));
    box.addButton(localizedString("GraphicsDiagnosticsRendererChangeNotNow", "Not Now"), true);
    // The box returns the number of the button that was chosen. Any result other than this number
    // leaves the program running.
    const int restart = box.addButton(localizedString("GraphicsDiagnosticsRendererChangeRestart", "Restart"));
    if (box.show() == restart)
        Utility::UI::exitApplication(Utility::UI::AfterExit::restart);
}

/// Shows which device draws the designs, and which effects are currently active.
class GraphicsDiagnosticsCmd : public DialogCommand, private Ks::OptionEventSite {
public:
    GraphicsDiagnosticsCmd(CommandDefinition* definition, const CommandContext& context)
        : DialogCommand(definition, context) {
        getCmdUIData()->setCmdDialogCategory(
            Ks::UniqueString::find("GraphicsDiagnosticsDialogCategory", true), {360, 560}, {360, 250});
        // Called from this constructor because the members, card_ among them, are initialised by
        // now and virtual calls reach the overrides of this class. During the base constructor
        // neither would be true.
        createCommandInputs();
        // Comes after the inputs are made, so that optionValueChanged finds complete rows.
        Ks::OptionEventSource::get()->subscribe(this);
    }

protected:
    CommandInputSet* onCreateCommandInputs() override {
        // Must come first, since the helpers below make their inputs in this set.
        inputSet_ = CommandInputSet::make(this);
        // Comes before the rows are filled, because their first values already ask the throttler
        // which effects it holds back.
        Throttler::get()->CheckEffectPriority();
        loadHardwareInfoBlock();
        loadEffectSettingBlock();
        return inputSet_;
    }

    void onCommandInputEventSink(CommandInputEvent& event) override {
        // Inputs without an action, such as the notes and the check box, are not in the map and
        // are passed over. Running the action is the last step here, as one of the actions ends
        // the command.
        if (const auto action = actions_.find(event.commandInput());
            action != actions_.end() && event.isValueChange())
            action->second();
    }

    void onEnd(ETerminationReason reason) override {
        // The check box is null for a fallback card, and then the stored device type stays as it
        // is.
        if (reason == completed && rendererModeCheckBox_) {
            const bool wantsSoftware = rendererModeCheckBox_->value();
            GraphicsOptionGroup::get()->deviceType(wantsSoftware ? Ks::Scene::softwareDevice
                                                                 : Ks::Scene::hardwareDevice);
            // Compares with the renderer that is running, not with the option stored before. If
            // software was chosen earlier without a restart, clearing the box returns to the
            // running hardware renderer and needs no restart, while leaving it ticked offers one
            // again.
            if (wantsSoftware != card_.isSoftwareRenderer)
                offerRestart();
        }
        DialogCommand::onEnd(reason);
    }

private:
    // One line of the dialog. The value is kept as plain text for the report, while the note shows
    // it in a form that is fit for markup.
    struct Row {
        // For example, the label "GPU Driver API" and the value "X" give "GPU Driver API: X" and a
        // line break.
        IString text() const { return label + L": " + value + L"\n"; }
        IString label, value;
        TextAreaCommandInput* note;
    };
    // Adds the function that works out the value afresh, so that the row can be refreshed later.
    struct EffectRow : Row {
        std::function<IString()> current;
    };

    /// The user can change options in other windows, such as the preferences, while this dialog is open.
    void optionValueChanged(Ks::OptionEvent& event) override {
        // Events arrive before and after a change. Before it, the options still have their old
        // values, so there is nothing new to show.
        if (event.timing() == Ks::Event::before)
            return;
        // All rows are checked, whichever option has changed, because a row can depend on the
        // throttler as well as on its own option.
        for (EffectRow& row : effects_) {
            // The exchange stores the new value and hands back the old one for the comparison. A
            // row that goes from "On" to "Off" is written once, and rows that stay the same are
            // not touched.
            if (const IString value = row.current(); std::exchange(row.value, value) != value)
                row.note->value(Ks::Strings::sanitizeName(value), false);
        }
    }

    /// All rows as plain text.
    IString report() const {
        // Uses the stored values rather than the text of the notes, so no markup gets into the
        // copy. The effect values are current because optionValueChanged updates them together
        // with the notes.
        IString text = L"[" + localizedString("GPUInfo", "GPU Information") + L"]\n";
        for (const Row& row : hardware_)
            text += row.text();
        text += L"\n[" + localizedString("GraphicsEffectSettings", "Graphics Effects Settings") + L"]\n";
        for (const Row& row : effects_)
            text += row.text();
        return text + L"\n";
    }

    // Makes an input and puts it into the current group. A group must have been started with
    // addGroup before, as group_ is null until then.
    template <class Input>
    Input* add(Info* info) {
        auto* const input = Input::make(inputSet_, 0, info);
        group_->addGroupItem(input);
        return input;
    }
    // Later inputs go into this group until the next call.
    void addGroup(Info* info) { group_ = CommandInputGroup::makeGroup(inputSet_, 0, info, 5); }
    // The text is read as markup, which the red driver date and the bold attention message need.
    // Callers must therefore pass plain values through sanitizeName first.
    TextAreaCommandInput* addNote(Info* info, const IString& richText) {
        auto* const note = add<TextAreaCommandInput>(info);
        note->readOnly(true);
        note->setTextPlain(false);
        note->ui().presentationStyle = CommandInputUI::iconOnly;
        note->value(richText, false);
        return note;
    }
    // Stores the value unchanged for the report and shows a sanitized copy. An alarming value is
    // wrapped in a font tag, which must be added after sanitizing, or it would be treated as text
    // too.
    void addNameValue(Info* info, const IString& value, bool isAlarming = false) {
        const IString text = Ks::Strings::sanitizeName(value);
        // QColor::name gives the "#rrggbb" form, which fits into the colour attribute of the font
        // tag.
        const IString red = Theme::get()->color("error").name().toStdWString();
        hardware_.push_back(
            {info->name(), value,
             addNote(info, isAlarming ? L"<font color='" + red + L"'>" + text + L"</font>" : text)});
    }
    // Asks for the value once to fill the row, then keeps the function for later refreshes.
    // Whatever the function refers to must therefore live as long as this dialog.
    void addEffect(Info* info, const std::function<IString()>& current) {
        const IString value = current();
        effects_.push_back({{info->name(), value, addNote(info, Ks::Strings::sanitizeName(value))}, current});
    }
    // The pointer to the new input is the key by which onCommandInputEventSink finds the action
    // again.
    void addButton(Info* info, std::function<void()> action) {
        actions_[add<ButtonCommandInput>(info)] = std::move(action);
    }
    // The address is worked out when the dialog is built and copied into the action. If it is
    // empty, as for the driver of another vendor, a click does nothing.
    void addLink(Info* info, const IString& address) {
        addButton(info, [address] {
            if (!address.empty())
                Ks::OS::platformShellOpen(address);
        });
    }
    void addLearnMore() {
        addLink(named("LearnMore", "Learn More", "info_learnMore", Resources::UploadWarning()),
                articleUrl(card_.isSoftwareRenderer));
    }

    // The order of the calls is the order of the rows, in the dialog as well as in the report.
    void loadHardwareInfoBlock() {
        addGroup(named("GraphicsDiagCmdHardwareInfo", "Hardware Information", "info_hardwareInformation"));
        // Underscores become spaces in the note and in the report: "Some_Device" is shown as "Some
        // Device".
        addNameValue(named("GPUDevice", "GPU Device"),
                     Ks::toQString(card_.name).replace('_', ' ').toStdWString());
        // The rows for memory and driver are left out while the software renderer is in use.
        if (!card_.isSoftwareRenderer)
            addMemory();
        addNameValue(named("GPUDriverAPI", "GPU Driver API"), card_.api);
        if (!card_.isSoftwareRenderer)
            addDriver();
        // Returns before the check box is made. That keeps rendererModeCheckBox_ null, which onEnd
        // relies on.
        if (card_.isFallback)
            return addLearnMore();
        rendererModeCheckBox_ = add<BoolValueCommandInput>(
            named("GraphicsRendererMode", "Use Software Renderer", "info_rendererMode"));
        // Shows the stored choice, which can differ from the renderer in use while a restart is
        // still due.
        rendererModeCheckBox_->value(GraphicsOptionGroup::get()->deviceType() == Ks::Scene::softwareDevice,
                                     false);
    }

    // With 2048 dedicated megabytes on an integrated card, the default texts give "2048 MB
    // (Integrated card)".
    void addMemory() {
        const IString unit = localizedString("MegaByteUserName", " MB");
        addNameValue(
            named("GPUDedicatedRAM", "Dedicated GPU RAM"),
            std::to_wstring(card_.dedicatedMegabytes) + unit +
                (card_.isIntegrated ? localizedString("IntegratedCardUserName", " (Integrated card)") : L""));
        addNameValue(named("GPUSharedRAM", "Shared GPU RAM"), std::to_wstring(card_.sharedMegabytes) + unit);
    }

    void addDriver() {
        addNameValue(named("GPUDriverVersion", "GPU Driver Version"),
                     card_.driverVersion.empty() ? localizedString("GenralValueUnknown", "Unknown")
                                                 : card_.driverVersion);
        const QDate& date = card_.driverDate;
        // A driver without a valid date counts as outdated, and only a valid date gets as far as
        // isDriverTooOld. An unknown date is therefore shown in red, with the advice below.
        const bool isOutdated = !date.isValid() || card_.isDriverTooOld();
        Info* const row = named("GPUDriverDate", "GPU Driver Date");
        // 5 March 2024 becomes "2024.03.05" for "zh-CN" and "03/05/2024" for other languages.
        addNameValue(
            row,
            date.isValid()
                ? date.toString(userLanguage() == L"zh-CN" ? "yyyy.MM.dd" : "MM/dd/yyyy").toStdWString()
                : localizedString("DriverDateUnkownUserName", "Unknown"),
            isOutdated);
        if (isOutdated) {
            row->tooltip({localizedString("OutdatedDriverBase", "Graphics driver is out-of-date"),
                          localizedString("OutdatedDriverDescription",
                                          "Download the latest drivers for optimal performance. Click on "
                                          "\"Learn More\" for instructions to update drivers.")});
            addLearnMore();
        }
        // Offered for every hardware renderer, whether its driver is outdated or not.
        addLink(named("checkUpdateLinkText", "Check for GPU driver update", "info_updateDriver",
                      Resources::GetLatest()),
                driverDownloadUrl(card_.vendor));
    }

    void loadEffectSettingBlock() {
        addGroup(named("GraphicsDiagCmdEffectSettings", "Effect Settings", "info_effectSettings"));
        // The functions below keep references to this option group and its options, not to a local
        // copy. They stay valid after this method returns, as long as the group itself exists.
        const auto& options = *GraphicsOptionGroup::get();
        // The option's type is left open because the options are not all switches. The type of the
        // object shadow is tested as a truth value, so any value but zero counts as on.
        const auto addSwitch = [this](const char* key, const char* name, const auto& option,
                                      Throttler::PriotizedEffects effect) {
            addEffect(named(key, name), [&option, effect] {
                // An effect is on only if the user wants it and the throttler lets it run. With
                // the option on and the effect throttled, the row says "Off".
                return option() && !Throttler::get()->IsEffectThrottled(effect)
                           ? localizedString("TurnOnUserName", "On")
                           : localizedString("TurnOffUserName", "Off");
            });
        };
        addSwitch("AntiAliasingEffect", "Anti Aliasing", Ks::Scene::DisplayOptionGroup::get()->MSAA,
                  Throttler::MSAA);
        addSwitch("AOEffect", "Ambient Occlusion", options.ambientOccludedEnabled,
                  Throttler::ambientOcclusion);
        addSwitch("ObjectShadowEffect", "Object Shadow", options.objectShadowType, Throttler::objectShadow);
        addSwitch("GroundShadowEffect", "Ground Shadow", options.groundShadowEnabled,
                  Throttler::groundShadow);
        addSwitch("GroundReflectionEffect", "Ground Reflection", options.groundReflectionEnabled,
                  Throttler::groundReflection);
        // This row and the next name a style instead of a switch, and they don't ask the
        // throttler.
        addEffect(named("SelectionEffect", "Selection Display Style"), [&options] {
            constexpr int simpleSelection = 4;
            return options.selectionEffectOption() == simpleSelection
                       ? localizedString("SimpleSelectionEffectUserName", "Simple")
                       : localizedString("NormalSelectionEffectUserName", "Normal");
        });
        addEffect(named("TransparencyEffect", "Transparency Effect"), [&options] {
            return options.transparencyOption() == Ks::Scene::betterPerformance
                       ? localizedString("BetterPerformanceUserName", "Better Performance")
                       : localizedString("BetterDisplayUserName", "Better Display");
        });

        // The report is made at the click, so it contains changes that came in while the dialog
        // was open.
        addButton(named("GraphicsDiagCmdCopyToClipboard", "Copy to Clipboard", "info_copyToClipboard"),
                  [this] { QGuiApplication::clipboard()->setText(Ks::toQString(report())); });
        // Ends the command by cancelling, so a changed check box for the renderer is not stored on
        // this way out.
        addButton(named("GraphicsDiagCmdManageGraphicsSettings", "Manage Graphics Settings",
                        "info_manageGraphicsSettings"),
                  [this] {
                      // Queued, so that the modal preferences open only after this dialog has closed.
                      Ks::Application::get()->tasks()->add(
                          [] { UIApplication::showPreferences("GraphicsOptionGroup"); });
                      cancelAndEndCommand();
                  });
        // Decided once, while the dialog is built; later option events don't add or remove the
        // message.
        if (Throttler::get()->IsEffectThrottled(Throttler::lowMemory))
            addLowMemoryMessage();
    }

    // The name of this input is itself the message. It goes to addNote without sanitizing, since
    // its bold tag has to work, and it is not stored as a row, so the report doesn't contain it.
    void addLowMemoryMessage() {
        Info* const message = named(
            "GraphicsDiagCmdEffectSettingsInformation",
            "<b>Attention:</b> Some effects are disabled due to low GPU memory. You can enable these "
            "effects by clicking \"Manage Graphics Settings\" button and turning off \"Dynamic\" option.");
        // Adds the full width to the style that addNote has set, instead of replacing it.
        addNote(message, message->name())->ui().presentationStyle |= CommandInputUI::fullWidth;
    }

    // Taken once when the command is made. It describes the renderer in use, with which onEnd
    // compares the user's choice.
    const GraphicsCard card_ = GraphicsCard::current();
    CommandInputSet* inputSet_ = nullptr;
    /// The group to which new inputs are added.
    CommandInputGroup* group_ = nullptr;
    /// Null if there is no graphics card to choose.
    BoolValueCommandInput* rendererModeCheckBox_ = nullptr;
    // Filled by addButton only, so other inputs have no entry.
    std::map<CommandInputBase*, std::function<void()>> actions_;
    std::vector<Row> hardware_;
    std::vector<EffectRow> effects_;
};

struct GraphicsDiagnosticsCmdDef : DialogCommandDefinition<GraphicsDiagnosticsCmd> {
    GraphicsDiagnosticsCmdDef()
        : DialogCommandDefinition(
              {.id = "GraphicsDiagnosticsCommand",
               .name = localizedString("GraphicsDiagnosticsCommand", "Graphics Diagnostic")}) {}
};
KU_ADDIN_MEMBER(GraphicsDiagnosticsCmdDef);

}  // namespace
}  // namespace Ku::Commands
