#pragma once

#include "UI/Commands/Canvas/Views/ViewCommand.h"

namespace Ku::Commands {

/// One way in which designs can be shown.
struct DisplayChoice {
    const wchar_t* id;
    const char* nameKey;
    const char* name;
    int value;
    Ks::ImageSetResource* (*icon)() = nullptr;
    const char* shortcut = "";
};

/// A setting of the view with all its choices: the visual style, the projection, shadows …
struct DisplaySetting {
    /// The definition's name in the list of the add-in's members.
    const char* member;
    const wchar_t* command;
    const char* nameKey;
    const char* name;
    Ks::ImageSetResource* (*icon)();
    const char* textCommand;
    const char* help;
    int (*value)(const Ks::Scene::IViewFragmentNode& model);
    void (*apply)(int value);
    std::vector<DisplayChoice> choices;

    bool isSwitch() const { return choices.size() == 2 && choices[0].value == 1 && choices[1].value == 0; }
};

const std::vector<DisplaySetting>& displaySettings();

}  // namespace Ku::Commands
