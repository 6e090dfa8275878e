/*
 * Builds the table of preferences and the editors that need more than a plain check box, choice or
 * text field. Each row gives a page, an id, a label and a function that makes the editor, some
 * also a note. An editor is a widget together with a function that writes its value to the option,
 * so changes in the widget alone don't touch the options. The graphics rows also work together:
 * choosing a preset updates the effects shown, and changing an effect selects the custom preset.
 * For this, the preset's editor must be made before those of the effects.
 */
#include "Platform/Base/OptionGroups.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "Platform/Scene/RenderParams.h"
#include "UI/Client/Dialogs/Preference.h"
#include "UI/Client/Framework/MousePresets.h"
#include "UI/Client/Framework/UIOptionGroups.h"

// The preferences for the platform's own options. Features add theirs beside their code.

namespace Ku {

namespace {

using P = Preference;
using Ks::Scene::GraphicsOptionGroup;

// Fetched at each use, so that building the static table doesn't need the option groups yet.
UIBaseOptionGroup& ui() {
    return *UIBaseOptionGroup::get();
}
GraphicsOptionGroup& graphics() {
    return *GraphicsOptionGroup::get();
}
Ks::AutoSaveOptionsGroup& autoSave() {
    return *Ks::AutoSaveOptionsGroup::get();
}

/// The mouse modes, with a description of the chosen one below.
P::Editor mouseEditor() {
    // The position in this list is used both as the mode's number and as the index into
    // `mousePresets`, so the order of the presets must match the modes.
    std::vector<const char*> names;
    for (const MousePreset& preset : mousePresets)
        names.push_back(preset.name);
    // A stored mode outside the list shows the nearest entry: with 5 presets, 9 becomes 4 and -1
    // becomes 0. This needs at least one preset.
    P::Editor editor =
        P::choice(names, std::clamp(int(ui().mouseNavigationMode()), 0, int(names.size()) - 1),
                  [](int mode) { ui().mouseNavigationMode(UIBaseOptionGroup::eMouseNavigationMode(mode)); });
    // The cast isn't checked. It relies on `P::choice` making a `QComboBox`, as do the casts in
    // the other editors below.
    auto* const box = static_cast<QComboBox*>(editor.widget);
    box->setObjectName("mouse");
    auto* const explanation = new QLabel;
    explanation->setProperty("look", "caption");
    const auto explain = [explanation](int mode) { explanation->setText(mousePresets[mode].explanation()); };
    QObject::connect(box, &QComboBox::currentIndexChanged, explanation, explain);
    // The signal reports later changes only, so the first text is set here.
    explain(box->currentIndex());

    // The box and its explanation go into a new widget, which takes the place of the box in the
    // editor. `editor.apply` stays as `P::choice` made it. The focus proxy passes the focus on to
    // the box.
    editor.widget = new QWidget;
    editor.widget->setFocusProxy(box);
    auto* const column = new QVBoxLayout(editor.widget);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(box);
    column->addWidget(explanation);
    return editor;
}

/// The list of presets in the dialog that is being made. The rows of effects, which are made later, use it.
QComboBox* presets = nullptr;

P::Editor presetEditor() {
    // The positions are the numbers of the presets.
    P::Editor editor = P::choice({"Performance", "Quality", "Custom"}, graphics().graphicsPresetOption(),
                                 [](int preset) { graphics().applyGraphicsPreset(preset); });
    // Replaced each time the editor is made, so it belongs to the latest dialog. `followPresets`
    // uses it without a check, so this row has to come before the effects in the table.
    presets = static_cast<QComboBox*>(editor.widget);
    return editor;
}

/// Shows the effect as the chosen preset has it. The two fixed presets can't be changed, so changing an
/// effect selects the custom one.
template <class Widget, class Changed, class Show>
void followPresets(Widget* effect, Changed changed, Show show) {
    // `activated` is sent only when the user picks an entry, and `changed` has to be such a signal
    // too. So selecting the custom preset from code doesn't reset the effects, and showing a
    // preset's effects doesn't select the custom one. If the user picks "Quality" and then clears
    // "Ground plane", the preset becomes "Custom" and the other effects stay as shown.
    QObject::connect(presets, &QComboBox::activated, effect, show);
    // Captures the pointer's present value, since `presets` will point to another box when the
    // dialog is made again.
    QObject::connect(effect, changed, presets,
                     [box = presets] { box->setCurrentIndex(Ks::Scene::customPreset); });
}

// A check box for an option where `T()` means off. `on` is the value to store when the box gets
// checked, for options with more than two values.
template <class T>
P::Editor effect(Ks::Option<T>& option, T on = true) {
    auto* const box = new QCheckBox;
    box->setChecked(option() != T());
    followPresets(box, &QCheckBox::clicked,
                  [=, &option](int preset) { box->setChecked(graphics().inPreset(preset, option) != T()); });
    // Written only if the box differs from whether the option is on, which keeps values that the
    // box can't show. With `on` = 3, a stored 2 is shown as checked and stays 2 if the box is
    // still checked. Unchecking stores 0, and checking it again later stores 3.
    return {box, [=, &option] {
                if (box->isChecked() != (option() != T()))
                    option(box->isChecked() ? on : T());
            }};
}

P::Editor selectionEditor() {
    using namespace Ks::Scene;
    auto& option = graphics().selectionEffectOption;
    // The four entries stand for four consecutive values from `normalSelection` on, in this order.
    // `normalSelection + 2` is shown as "Outlined", and applying adds `normalSelection` to
    // position 2 again. Values outside are shown as the first or last entry.
    const auto position = [](int effect) { return std::clamp(effect - normalSelection, 0, 3); };
    P::Editor editor =
        P::choice({"Tinted and outlined", "Tinted", "Outlined", "Simple"}, position(option()), nullptr);
    auto* const box = static_cast<QComboBox*>(editor.widget);
    followPresets(box, &QComboBox::activated, [=, &option](int preset) {
        box->setCurrentIndex(position(graphics().inPreset(preset, option)));
    });
    // Set only now, since it needs the box that `P::choice` has made. The null function passed
    // there is replaced.
    editor.apply = [=, &option] { option(normalSelection + box->currentIndex()); };
    return editor;
}

P::Editor proxyPasswordEditor() {
    auto* const options = Ks::NetworkOptionGroup::get();
    P::Editor editor =
        P::text(options->proxyPassword(), [options](const auto& typed) { options->proxyPassword(typed); });
    static_cast<QLineEdit*>(editor.widget)->setEchoMode(QLineEdit::Password);
    return editor;
}

// The functions run when an editor is wanted, not when the table is built, so each editor starts
// with the option's value at that time.
const Preference rows[] = {
    {P::general, "theme", "Look",
     [] {
         // The first part of each pair is the option's value, the second the text that the user
         // sees.
         return P::choice(Ks::BootstrapOptionGroup::get()->theme, {{L"loomis-light-gray", "Light"},
                                                                   {L"loomis-dark-gray", "Dark"},
                                                                   {L"loomis-dark-blue", "Dark Blue"}});
     }},
    {P::general, "startup", "Start with",
     [] {
         return P::choice(Ks::GeneralOptionGroup::get()->defaultVeltraStartup,
                          {{0, "The home tab"}, {1, "A new design"}});
     }},
    {P::general, "units", "Units of new designs",
     [] {
         return P::choice(Ks::GeneralOptionGroup::get()->generalUnit,
                          {{L"mm", "mm"}, {L"cm", "cm"}, {L"m", "m"}, {L"in", "in"}, {L"ft", "ft"}});
     }},

    {P::navigation, "mouse", "Mouse works as in", mouseEditor},
    {P::navigation, "orbit", "Orbit",
     [] {
         return P::choice(ui().useContrainedOrbit, {{true, "Constrained"}, {false, "Free"}});
     }},
    {P::navigation, "reverseZoom", "Reverse the direction of zooming",
     [] { return P::checkBox(ui().reverseZoomDirection); }},
    {P::navigation, "touchpad", "Scrolling moves the view, as on a touchpad",
     [] { return P::checkBox(UIInputDeviceOptionGroup::get()->useWindowsTouchpadForGestures); }},
    {P::navigation, "pivot", "Orbit about the point under the mouse",
     [] { return P::checkBox(ui().cameraPivotEnabled); }},
    {P::navigation, "animated", "Animate Look At and named views",
     [] { return P::checkBox(graphics().orientixTransitionOption); }},

    {P::graphics, "preset", "Preset", presetEditor},
    {P::graphics, "selectionStyle", "Selection display style", selectionEditor},
    {P::graphics, "transparency", "Transparency effect",
     [] {
         return P::choice(graphics().transparencyOption,
                          {{Ks::Scene::betterDisplay, "Better Display"},
                           {Ks::Scene::betterPerformance, "Better Performance"}});
     }},
    {P::graphics, "dome", "Environment dome", [] { return effect(graphics().displayDome); }},
    {P::graphics, "groundPlane", "Ground plane", [] { return effect(graphics().displayGroundPlane); }},
    {P::graphics, "groundShadow", "Ground shadow", [] { return effect(graphics().groundShadowEnabled); }},
    {P::graphics, "groundReflection", "Ground reflection",
     [] { return effect(graphics().groundReflectionEnabled); }},
    {P::graphics, "objectShadow", "Object shadow", [] { return effect(graphics().objectShadowType, 3); }},
    {P::graphics, "ambientOcclusion", "Ambient occlusion",
     [] { return effect(graphics().ambientOccludedEnabled); }},
    {P::graphics, "antiAliasing", "Anti-aliasing",
     [] { return effect(Ks::Scene::DisplayOptionGroup::get()->MSAA); }},
    {P::graphics, "dynamic", "Dynamic", [] { return P::checkBox(graphics().dynamicEffects); },
     "Effects are held back while this computer can't keep up with them."},

    {P::saving, "backupInterval", "Recovery backup every",
     [] { return P::number(autoSave().crashRecoveryTime, 1, 120, "min"); }},
    {P::saving, "backups", "Keep recovery backups of unsaved work",
     [] { return P::checkBox(autoSave().performCrashRecovery); }},
    {P::saving, "saveOnClose", "Automatic save on close",
     [] { return P::checkBox(autoSave().performAutoSaveOnClose); },
     "For designs in projects. Before a file on this computer is replaced, Veltra still asks."},
    {P::saving, "drawingCopyWarning", "Warn when a copy has too many drawings",
     [] { return P::checkBox(Ks::GeneralOptionGroup::get()->warnDrawingCopyLimitExceeded); }},

    {P::network, "proxyUser", "Proxy user name",
     [] {
         // The option itself serves as the function that takes the typed text. `std::ref` makes
         // sure that this option is set and not a copy of it.
         auto& user = Ks::NetworkOptionGroup::get()->proxyUser;
         return P::text(user(), std::ref(user));
     }},
    {P::network, "proxyPassword", "Proxy password", proxyPasswordEditor,
     "For the check for updates. The password is kept only until the program ends."},

    {P::privacy, "usageNotes", "Note which commands I use and how long they take",
     [] { return P::checkBox(Ks::ProductUsageDataGroup::get()->dapEnabled); },
     "The notes stay on this computer and are never sent."},
};

}  // namespace
}  // namespace Ku
