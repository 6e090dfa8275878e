#pragma once

#include "UI/Client/Support/ClientText.h"

namespace Ku {

/// The mouse buttons for a way of navigating, named after the program that uses them.
struct MousePreset {
    const char* name;
    const char* pan;
    const char* orbit;
    const char* zoom;

    QString explanation() const {
        return clientText("MouseButtons", "Pan: %1\nOrbit: %2\nZoom: %3").arg(pan, orbit, zoom);
    }
};

/// In the order of `UIBaseOptionGroup::eMouseNavigationMode`.
inline constexpr MousePreset mousePresets[] = {
    {"Veltra", "middle button", "Shift + middle button", "Ctrl + Shift + middle button, or the wheel"},
    {"Contoura", "Alt + Shift + middle button", "Alt + Shift + left button",
     "Alt + Shift + right button, or the wheel"},
    {"Artifex", "F2 + left button", "F4 + left button", "F3 + left button, or the wheel"},
    {"SOLIDWORKS", "Ctrl + middle button", "middle button", "Shift + middle button, or the wheel"},
    {"Buildlet", "middle button", "right button", "Ctrl + Shift + middle button, or the wheel"},
    {"Grindel", "Shift + right button", "middle button", "Ctrl + right button, or the wheel"},
};

}  // namespace Ku
