#pragma once

#include "UI/Client/Framework/CommandInputBaseUI.h"
#include "UI/Client/Framework/Slider.h"

#include <QtCore/QPointer>

#include <list>

class QFormLayout;

namespace Ku {

class HUDFrame;
class Toolbar;

/// A slider of a heads-up display. While the display shows the inputs of a command, an input with the same
/// key replaces the slider.
class ToolbarSlider {
public:
    Ks::IString key;
    SliderRange range;
    SliderControlAppearance appearance;

    void value(int handle, double value);

private:
    friend class HUD;
    QPointer<Slider> widget_;
};

/// A small panel that floats over the window. It has a row of commands, sliders, and fields of the running
/// command. The user can drag it by its title.
class HUD {
public:
    explicit HUD(Toolbar* toolbar) : toolbar_(toolbar) {}

    /// Null when the display has no slider with this key.
    ToolbarSlider* item(const Ks::IString& key);
    /// Adds a field for an input. `group` is the id of a `DynamicControls` element in the display's file, see
    /// `HUDPersister`. Returns false if there is none with this id.
    bool addItemOnDynamicControls(const Ks::HString& group, CommandInputBase* input, const Ks::IString& label,
                                  int width);
    void clearAllDynamicControls();
    /// Null before `showHUD` and after `hideHUD`.
    QWidget* widget() const;

private:
    friend class HUDManager;
    friend class HUDPersister;
    struct DynamicControl {
        Ks::PassiveRef<CommandInputBase> input;
        Ks::IString label;
        int width;
    };
    void show(QPoint position);
    void hide();
    /// Makes the display's widget again, if it has one.
    void refresh();
    void addSlider(ToolbarSlider& slider, QFormLayout* form);
    QWidget* addField(CommandInputBase* input, const Ks::IString& label, QFormLayout* form);
    void follow(const CommandInputBase* input) const;

    Toolbar* const toolbar_;
    std::list<ToolbarSlider> sliders_;
    std::map<Ks::HString, std::vector<DynamicControl>> dynamicControls_;
    Ks::PassiveRef<CommandInputSet> inputs_;
    QPointer<HUDFrame> frame_;
};

/// The heads-up displays, by id. Calls with an unknown id do nothing.
class HUDManager {
public:
    static HUDManager* get();

    HUD* hudById(const Ks::HString& id);
    /// Shows the display at a point of the screen, moved so that it is inside the active window.
    void showHUD(const Ks::HString& id, int x, int y);
    void hideHUD(const Ks::HString& id);
    /// Replaces each slider by the command's input with the same key, until the inputs are removed. Meanwhile
    /// the display is only visible while the command's design is active.
    void associateInputs(const Ks::HString& id, CommandInputSet* inputs);
    void removeInputs(const Ks::HString& id, CommandInputSet* inputs);

private:
    friend class HUDPersister;
    std::map<Ks::HString, HUD> displays_;
};

/// Reads displays from a file of toolbars, in which a toolbar may also have
///     <Slider key="Speed" min="0" max="10" handles="2"/>  or  values="1 2 5", and type="int"
///     <DynamicControls id="fields"/>
class HUDPersister {
public:
    static Ks::Status loadHUDs(const Ks::IString& path);
};

}  // namespace Ku
