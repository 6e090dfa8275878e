/*
 * Tries out HUDs in two ways: a text command that switches one HUD on and off, and a dialog that
 * shares sliders and inputs with a HUD. The text command ends in toggleHUD, which chooses an id
 * and hands it to ShowHUDCommand; its function showHUD notes the id in shownHUD for the next
 * toggle. The dialog command copies slider settings from its HUD while it is constructed, puts
 * three inputs on the HUD in onBegin and undoes this in onEnd. Meanwhile a task can move another
 * slider of that HUD.
 */
#include "Platform/Base/Application.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Toolbars/HUD.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Testing/Demos/DemoCommand.h"

namespace Ku::Commands {

namespace {

// ---- HUDs for trying out

Ks::IString shownHUD;

// Without an id in the context or without a top-level window, nothing is shown and shownHUD stays
// as it was. After a call through toggleHUD that means empty, since toggleHUD clears it first.
void showHUD(const CommandContext& context) {
    const Ks::IString id = context.argumentAsString("hudId");
    const QWidget* const window = Utility::UI::topLevelWidget();
    if (id.empty() || !window)
        return;
    // The centre is found in the window's own coordinates and then converted to those of the
    // screen. A window area of 801 by 601 that starts at (100, 50) gives (500, 350).
    const QPoint centre = window->mapToGlobal(window->rect().center());
    HUDManager::get()->showHUD(Ks::ToHString(id), centre.x(), centre.y());
    shownHUD = id;
}

// Flags go before a parameter, and a parameter must be the id of an existing HUD. An empty result
// means that there is nothing to show, so toggleHUD then just hides the HUD that it showed before.
Ks::IString requestedHUD(const Ks::TextCommandParameters& parameters) {
    constexpr std::pair<const char*, const wchar_t*> displays[] = {
        {"small", L"KorvaneDebugHUDSmall"},   {"qat", L"KorvaneDebugHUDQAT"},
        {"hud", L"KorvaneDebugHUD"},          {"dyn", L"KorvaneDebugHUDDyn"},
        {"slider", L"KorvaneDebugHUDSlider"}, {"large", L"KorvaneDebugHUDLarge"}};
    // The order of the table decides if several flags are given: /small together with /large gives
    // the id of the small one.
    for (const auto& [flag, id] : displays) {
        if (parameters.hasFlag(flag))
            return id;
    }
    if (parameters.parameters() == 0)
        return L"KorvaneDebugHUD";
    return HUDManager::get()->hudById(Ks::ToHString(parameters[0])) ? parameters[0] : Ks::IString();
}

// The same request twice shows a HUD and hides it again; a different request swaps them. For
// example, /small shows the small one, /large replaces it, and a second /large leaves none.
Ks::TextCommandResult toggleHUD(const Ks::TextCommandParameters& parameters) {
    // The old id is taken out of shownHUD at once, because showHUD fills it again only when it
    // really shows something. The comparison below therefore needs the copy in "before".
    const Ks::IString wanted = requestedHUD(parameters), before = std::exchange(shownHUD, {});
    HUDManager::get()->hideHUD(Ks::ToHString(before));
    if (wanted.empty() || wanted == before)
        return {0, before.empty() ? L"" : L"Hidding HUD: " + before};
    // The id travels as a named argument: "hudId" must be the name that showHUD reads, and the
    // command id below must be the one in ShowHUDCmdDef.
    CommandContext context(CommandContext::debugDisplay);
    context.addArgument("hudId", wanted);
    CommandDefinitionMgr::get()->executeCommand(L"ShowHUDCommand", context);
    return {0, L"Showing HUD: " + wanted};
}

const Ks::TextCommandFunction showText{"Debug", "showHUD", " [{hudId}] [/small] [/large] [/qat] [/slider]",
                                       "[/hud] [/dyn]", toggleHUD};

// ---- sliders in a dialog and on a HUD

constexpr char toolkitHUD[] = "TestToolkitCommand";

/// Moves a slider of the HUD by one step each time the task queue runs the task again.
class MyAnimTask : public Ks::Task {
    KS_INTERFACE("MyAnimTask", MyAnimTask, Ks::Task)
public:
    // Starts the animation, or stops it if it isn't wanted. Waiting tasks of this class are
    // removed in both cases, so calling run(true) twice leaves one task; two would both advance
    // the shared frame and double the speed.
    static void run(bool wanted) {
        Ks::Tasks* const tasks = Ks::Application::get()->urgentTasks();
        for (Ks::Task* waiting : tasks->tasks(interfaceId()))
            tasks->remove(waiting);
        if (wanted)
            tasks->add(std::make_unique<MyAnimTask>());
    }
    // Looks the slider up anew at each call, so that no pointer into the HUD is kept between two
    // steps. Null means that the HUD or its slider is missing; the dialog uses this to decide
    // whether the animation starts switched on.
    static ToolbarSlider* slider() {
        HUD* const display = HUDManager::get()->hudById(toolkitHUD);
        return display ? display->item(L"Slider6") : nullptr;
    }

private:
    // The result tells whether the task is finished. It is as soon as the slider can't be found;
    // otherwise the task goes on until run() removes it.
    bool onExecute() override {
        constexpr int frames = 11;
        // Static, so that the next animation continues where this one has stopped.
        static int frame = 0;
        if (!slider())
            return true;
        slider()->value(0, frame);
        // Runs through 0 to 10 and starts over: after 10, (10 + 1) % 11 is 0.
        frame = (frame + 1) % frames;
        return false;
    }
};

class TestToolkitCmd : public DemoCommand {
public:
    // The ids must fit into eight bits, since make() casts them to that size. In use are 1 to 5
    // and 7 for sliders, 81 to 84 for tabs, 91 for the bar, 101 to 105 for number fields, and 201
    // and 202 for check boxes.
    TestToolkitCmd(CommandDefinition* definition, const CommandContext& context)
        : DemoCommand(definition, context) {
        getCmdUIData()->setCmdDialogCategory(Ks::UniqueString::find("TestToolkitCategory", true), {500, 400},
                                             getCmdUIData()->minimumSize());
        auto* const bar = make<TabBarCommandInput>(91, describe("TabBar"));
        // The number of tabs made so far gives both key and id: the first gets "Tab1" and 81, the
        // last "Tab4" and 84. The functions below need tabs_ to be complete, as they refer to tabs
        // by index.
        for (const char* text : {"Play Animation", "Tab2", "Tab(abc)3", "Tab(abcdef)4"}) {
            const Ks::HString key = "Tab" + std::to_string(tabs_.size() + 1);
            tabs_.push_back(
                bar->addTab(std::uint8_t(81 + tabs_.size()), describe(key, key, text, Resources::Unknown())));
        }
        makeOwnSliders();
        if (display_)
            makeSlidersOfDisplay();
        makeValues();
        plays_ =
            add(3, make<BoolValueCommandInput>(201, describe("CheckBox1", "CheckBox1", "Play Animation")));
        thicker_ =
            add(3, make<BoolValueCommandInput>(202, describe("CheckBox2", "CheckBox2", "Change Appearance")));
        plays_->value(MyAnimTask::slider() != nullptr, false);
        bar->currentTab(2);
    }

private:
    // Puts the input on the tab with this index, counted from 0, and returns it with its own type,
    // so that creating and storing it fit into one expression.
    template <class Input>
    Input* add(std::size_t tab, Input* input) {
        tabs_[tab]->addGroupItem(input);
        return input;
    }
    // The range comes by value: the length unit is set on a copy, and the caller can go on using
    // its own range.
    RangeCommandFloatInput* addSlider(std::size_t tab, int number, SliderRange range,
                                      const SliderControlAppearance& appearance = {}) {
        auto* const slider =
            make<RangeCommandFloatInput>(number, describe("Slider" + std::to_string(number)));
        range.unit = ActiveAssetUtils::makeLengthUnit();
        slider->range(range);
        slider->ui().slider = appearance;
        return add(tab, slider);
    }
    void makeOwnSliders() {
        SliderRange range = SliderRange::between(3, 40.123456, 2);
        range.texts = {L"Hello", L"World"};
        slider1_ = addSlider(
            0, 1, range,
            {.trackHeight = 6, .decimals = 2, .valueWidth = 80, .trackWidth = 110, .showsTicks = false});
        slider1_->notifyOnHandleMoved = false;
        // Replaces the whole range, so the two texts of the first slider don't carry over. Both
        // handles start on values of the list.
        range = SliderRange::of({-2, -1, 3, 4, 10}, 2);
        range.handles = {-2, 4};
        addSlider(0, 2, range);
    }
    /// Returns null unless the HUD has a slider with this key and of this kind.
    const ToolbarSlider* model(const wchar_t* key, bool wholeNumbers, bool withList) const {
        const ToolbarSlider* const slider = display_->item(key);
        // The list test compares two opposite statements: with withList true, empty() must be
        // false, and the other way round.
        return slider && slider->range.wholeNumbers == wholeNumbers &&
                       slider->range.valueList.empty() != withList
                   ? slider
                   : nullptr;
    }
    void makeSlidersOfDisplay() {
        if (const ToolbarSlider* const three = model(L"Slider3", false, true))
            addSlider(0, 3, three->range, three->appearance);
        if (const ToolbarSlider* const four = model(L"Slider4", false, false)) {
            // Works on a copy, so that the new step applies to the dialog and leaves the slider on
            // the HUD as it is.
            SliderRange range = four->range;
            range.spinStep = 0.5;
            slider4_ = addSlider(1, 4, range, four->appearance);
            slider4_->ui().slider.valueWidth = 100;
        }
        if (const ToolbarSlider* const seven = model(L"Slider7", false, false)) {
            SliderRange range = seven->range;
            range.limits = {{20, 8}};
            addSlider(1, 7, range, seven->appearance);
        }
        // Needs an input of its own type, which addSlider doesn't make. The limits can be
        // converted to int because model() has made sure that the range is one of whole numbers.
        if (const ToolbarSlider* const five = model(L"Slider5", true, true)) {
            auto* const slider = add(1, make<RangeCommandIntInput>(5, describe("Slider5")));
            slider->range(int(five->range.minimum), int(five->range.maximum));
            slider->valueList = five->range.valueList;
            slider->unit = ActiveAssetUtils::makeLengthUnit();
            slider->ui().slider = five->appearance;
            slider->value(slider->minimum, false);
        }
    }
    void makeValues() {
        left_ = add(1, makeLength(101, describe("Textbox1", "Textbox1", "Slider1 Left:")));
        add(1, makeLength(105, describe("Textbox5")))->spin({false, 1, 10, 7, 0.5});
        // The other three inputs are also placed on the HUD by onBegin, so they are made only if
        // there is one.
        if (!display_)
            return;
        right_ = add(2, makeLength(102, describe("Textbox2")));
        right_->spin({false, 1, 100, 50, 5});
        lower_ = add(2, make<RealValueCommandInput>(103, describe("Textbox3")));
        upper_ = add(2, make<RealValueCommandInput>(104, describe("Textbox4")));
    }

    /// The HUD is shown only here and not in the constructor, since an older run that this one replaces hides
    /// the HUD at its end.
    void onBegin() override {
        if (!display_)
            return;
        // The first element spells out std::pair so that the type of the list can be deduced from
        // it; braces alone wouldn't tell. An input with spin settings asks for 150 instead of 90.
        for (const auto& [input, label] : {std::pair(right_, L"Slider1 Right:"),
                                           {lower_, L"Change Lower Limit:"},
                                           {upper_, L"Change Upper Limit:"}})
            display_->addItemOnDynamicControls("firstSetOfControls", input, label, input->spin() ? 150 : 90);
        HUDManager::get()->associateInputs(toolkitHUD, commandInputSet());
        // The place is (200, 200) within the canvas, converted to screen coordinates, or a fixed
        // point of the screen if no canvas is active.
        const QWidget* const canvas = SceneUtilities::getActiveGraphicsCanvas();
        const QPoint place = canvas ? canvas->mapToGlobal(QPoint(200, 200)) : QPoint(300, 300);
        HUDManager::get()->showHUD(toolkitHUD, place.x(), place.y());
        MyAnimTask::run(plays_->value());
    }
    // Takes back what onBegin has done, beginning with the animation, whose task would otherwise
    // stay in the queue after the command.
    void onEnd(ETerminationReason) override {
        MyAnimTask::run(false);
        HUDManager::get()->hideHUD(toolkitHUD);
        HUDManager::get()->removeInputs(toolkitHUD, commandInputSet());
        if (display_)
            display_->clearAllDynamicControls();
    }

    /// Whether this demo uses the value as a limit. It ignores numbers that aren't exact in single
    /// precision, such as 0.1, although the slider would take them.
    static bool isLimit(double value) {
        // The size is tested first, since converting a double beyond the range of float is
        // undefined. NaN and infinity fail there too. 0.5 survives the way to float and back; 0.1
        // comes back as about 0.1000000015 and is refused.
        return std::abs(value) <= std::numeric_limits<float>::max() && double(float(value)) == value;
    }
    // A left value that the slider refuses falls through to the later branches, where nothing
    // matches it, so it has no effect.
    void onInputChanged(CommandInputEvent& event) override {
        const CommandInputBase* const input = event.commandInput();
        if (input == left_ && slider1_->checkValue(0, left_->value()))
            slider1_->value(0, left_->value());
        else if (input == right_)
            slider1_->enabled(!slider1_->enabled());
        else if (input == plays_)
            MyAnimTask::run(plays_->value());
        else if (slider4_)
            changeSlider4(input);
    }
    // Needs slider4_ to exist. A new limit must stay strictly on its side of the other one, so the
    // order of entries matters: to get from 1 to 5 to a range of 10 to 20, enter the upper limit
    // first, as 10 is refused while the maximum is 5.
    void changeSlider4(const CommandInputBase* input) {
        if (input == lower_ && isLimit(lower_->value()) && lower_->value() < slider4_->range().maximum) {
            slider4_->setMin(lower_->value());
        } else if (input == upper_ && isLimit(upper_->value()) &&
                   upper_->value() > slider4_->range().minimum) {
            slider4_->setMax(upper_->value());
        } else if (input == thicker_) {
            // Checking and unchecking the box add and subtract the same 3, so the track returns to
            // its first height. The appearance is changed directly, hence the call of updated().
            slider4_->ui().slider.trackHeight += thicker_->value() ? 3 : -3;
            slider4_->updated();
        }
    }

    // Initialized before the body of the constructor runs, which already tests it. If it is null,
    // the dialog does without the sliders 3, 4, 5 and 7 and without right_, lower_ and upper_.
    HUD* const display_ = HUDManager::get()->hudById(toolkitHUD);
    std::vector<CommandInputGroup*> tabs_;
    // slider4_ also stays null if the HUD exists but has no matching Slider4.
    RangeCommandFloatInput *slider1_ = nullptr, *slider4_ = nullptr;
    RealValueCommandInput *left_ = nullptr, *right_ = nullptr, *lower_ = nullptr, *upper_ = nullptr;
    BoolValueCommandInput *plays_ = nullptr, *thicker_ = nullptr;
};

}  // namespace

struct ShowHUDCmdDef : DebugCommand {
    ShowHUDCmdDef()
        : DebugCommand({.id = "ShowHUDCommand",
                        .name = localizedString("ShowHUDCommand", "Show HUD"),
                        .run = showHUD}) {}
};
KU_ADDIN_MEMBER(ShowHUDCmdDef);

// The command has the same id as the HUD in toolkitHUD.
struct TestToolkitCmdDef : DemoDefinition<TestToolkitCmd> {
    TestToolkitCmdDef()
        : DemoDefinition("TestToolkitCommand", "TestToolkitCommand", "Test Toolkit", Resources::Slider()) {}
};
KU_ADDIN_MEMBER(TestToolkitCmdDef);

}  // namespace Ku::Commands
