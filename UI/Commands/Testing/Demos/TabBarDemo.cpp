/*
 * Builds a dialog of seven tabs from a table of rows and brings it to life with a timer and a few
 * buttons. The constructor first makes an input for each row and then looks the inputs up by name
 * to give them values, looks and actions. Later, onInputChanged runs the action stored for the
 * changed input, and the timer writes new positions while the simulation runs. Inputs that need a
 * Qt widget get it from onMakeQtWidget, and onCommandInputEvent adapts such widgets to the space
 * and the screen.
 */
#include "UI/Client/Framework/CommandInputBaseUI.h"
#include "UI/Client/Framework/SelectionCommandInput.h"
#include "UI/Commands/Testing/Demos/DemoCommand.h"

#include <QtGui/QPainter>
#include <QtWidgets/QLabel>
#include <QtWidgets/QTextEdit>

namespace Ku::Commands {

namespace {

// The first three kinds are containers, which createInputs handles itself. The others are passed
// to makeInput, where "number" has no case of its own and is covered by the default.
enum Kind { tab, group, subgroup, button, dropDown, number, checkBox, slider, selection, textArea, widget };

// The rows of the layout are written as plain lists of values, so the order of these fields
// matters, and new ones should go to the end with a default.
struct Row {
    Kind kind;
    int id;
    // Serves as the id of the description, by which input() finds the input again. It must be
    // unique.
    const char* name;
    const char* text;
    // If this is null, the key is made from the text by keyOf.
    const char* key = nullptr;
    // An index for Resources::CAMDemo; a negative number means no icon.
    int icon = -1;
};

/// Each input belongs to the last tab, group or subgroup before it.
constexpr Row layout[] = {
#include "UI/Commands/Testing/Demos/TabBarDemoInputs.inc"
};

/// Returns the key for a text, such as "LeadInFeedrate" for "Lead-in feedrate".
Ks::HString keyOf(const char* text) {
    // Static, so that the expression is compiled only once.
    static const QRegularExpression between("[^A-Za-z0-9]");
    QString key;
    // Skipping empty parts guarantees that word[0] exists, even where two separators meet or the
    // text starts with one. The rest of a word keeps its case: "Very fast" becomes "VeryFast". A
    // text without letters or digits gives an empty key.
    for (const QString& word : QString(text).split(between, Qt::SkipEmptyParts))
        key += word[0].toUpper() + word.mid(1);
    return key.toStdString();
}

// Logs when the dialog shows or hides the picture, for example to follow what happens to a widget
// when its group is collapsed.
class QTLibToolImage : public QLabel {
    void showEvent(QShowEvent*) override { qDebug() << "SHOW EVENT"; }
    void hideEvent(QHideEvent*) override { qDebug() << "HIDE EVENT"; }
};

/// Shows a picture in the resolution of the screen.
class QTBSFImage : public QWidget {
public:
    // Repaints only if the factor differs from the last one: going from 1 to 2 triggers an update,
    // a second 2 doesn't.
    void backingScaleFactor(double factor) {
        if (std::exchange(factor_, factor) != factor)
            update();
    }
    QSize sizeHint() const override { return {32, 32}; }

private:
    void paintEvent(QPaintEvent*) override {
        // The size is in logical units and the factor adds the resolution: at factor 2 the icon is
        // asked for 64 by 64 pixels, which still cover 32 by 32 units.
        QPainter(this).drawPixmap(0, 0, icon_.pixmap(sizeHint(), factor_));
    }

    const QIcon icon_ = Icons::fromFile(QString::fromStdString(Resources::Download()->localPath().string()));
    double factor_ = 1;
};

/// Seven tabs with many kinds of inputs, as in a module for machining.
class TestTabBarCmd : public DemoCommand,
                      private IWidgetCommandInputQtWidgetFactory,
                      private CommandInputEventSite {
public:
    // createInputs must come first, since the other functions look inputs up by name. The events
    // are subscribed to last, when the inputs are complete.
    TestTabBarCmd(CommandDefinition* definition, const CommandContext& context)
        : DemoCommand(definition, context) {
        CommandUIData& ui = *getCmdUIData();
        // Adds 100 to the width and keeps the height, for the normal and the minimum size alike.
        const auto wider = [](Ks::Size2 size) { return Ks::Size2{size.width + 100, size.height}; };
        ui.setCmdDialogCategory(Ks::UniqueString::find("TestTabBarCategory", true), wider(ui.size()),
                                wider(ui.minimumSize()));
        createInputs();
        setUpToolTab();
        setUpCuttingTabs();
        setUpSimulationTab();
        setUpButtonTab();
        CommandInputEventSource::get()->subscribe(this);
    }

private:
    // The cast isn't checked. The name must belong to an existing input, and the type must be the
    // one that makeInput or createInputs has made for its kind.
    template <class Input = CommandInputBase>
    Input* input(const char* name) const {
        return static_cast<Input*>(commandInputSet()->find(Ks::ToIString(name)));
    }
    // Without a key, one is derived from the text, so "Shaft" is its own key.
    Info* item(const Ks::HString& id, const char* text, const char* key = nullptr) {
        return describe(id, key ? key : keyOf(text), text);
    }
    /// Fills a list with the descriptions of other inputs.
    void offer(const char* list, std::initializer_list<const char*> names) {
        std::vector<Info*> items;
        // The entries use the same description objects as the inputs, including text and icon, so
        // these inputs must exist already.
        for (const char* name : names)
            items.push_back(input(name)->info());
        input<DropDownValueCommandInput>(list)->items(items);
    }

    CommandInputBase* makeInput(const Row& row, Info* info) {
        switch (row.kind) {
            case button:
                return make<ButtonCommandInput>(row.id, info);
            case dropDown:
                return make<DropDownValueCommandInput>(row.id, info);
            case checkBox:
                return make<BoolValueCommandInput>(row.id, info);
            case slider:
                return make<RangeCommandIntInput>(row.id, info);
            case selection:
                return make<SelectionCommandInput>(row.id, info);
            case textArea:
                return make<TextAreaCommandInput>(row.id, info);
            case widget:
                // Doesn't go through make(), because the factory is passed as well; hence the cast
                // of the id. The widget itself comes from onMakeQtWidget.
                return WidgetCommandInput::make(commandInputSet(), std::uint8_t(row.id), info, this);
            default:
                return make<RealValueCommandInput>(row.id, info);
        }
    }
    // Turns the flat table into a tree with two pointers: page is the current tab, and parent is
    // the container that receives the next input.
    void createInputs() {
        auto* const bar = make<TabBarCommandInput>(1, item("infoTabBar", "TabBar"));
        CommandInputGroup *page = nullptr, *parent = nullptr;
        // The first row must be a tab, because both pointers are null until then.
        for (const Row& row : layout) {
            Info* const info = item(row.name, row.text, row.key);
            // Set for each row, as item() can't take an icon.
            info->icon(row.icon < 0 ? nullptr : Resources::CAMDemo(row.icon));
            // A tab resets both pointers. A group always goes directly under the tab, whereas a
            // subgroup goes under the current parent, so two subgroups in a row are nested. The
            // way back up is a new group or tab.
            if (row.kind == tab)
                parent = page = bar->addTab(std::uint8_t(row.id), info);
            else if (row.kind == group || row.kind == subgroup)
                parent = (row.kind == group ? page : parent)
                             ->makeSubgroup(std::uint8_t(row.id), info,
                                            CommandInputGroup::collapsible | CommandInputGroup::selectable);
            else
                parent->addGroupItem(makeInput(row, info));
        }
    }

    void setUpToolTab() {
        offer("infoGroupToolType",
              {"infoGroupToolLib", "infoGroupToolOriToolOriZAxis", "infoGroupToolOriToolOriXAxis",
               "infoGroupGeometryPocketSel", "infoButtonBegin", "infoButtonPrev"});
        offer("infoGroupToolCoolant", {"infoTabGeometry", "infoGroupGeometryPocketSel", "infoTabHeights",
                                       "infoTabPasses", "infoTabLinking", "infoTabSimulation"});
        input("infoGroupToolCoolant")->ui().presentationStyle = CommandInputUI::textOnly;
        auto* const diameter = input<RealValueCommandInput>("infoGroupToolDiameter");
        // Has more decimals than the precision of 2 set below, so that the effect of the precision
        // can be seen.
        diameter->value(123.345678, false);
        diameter->unit(ActiveAssetUtils::makeLengthUnit());
        diameter->precision(2);
        input("infoGroupToolHolderLibrary2")->ui().resizable = true;
        // Stays disabled until any input changes; onInputChanged then enables it.
        input("infoGroupToolHolderLibrary2")->disable();
        input<CommandInputGroup>("infoGroupFeedAndSpeed")->isGroupCollapsed(true);
        input<CommandInputGroup>("infoGroupFeedAndSpeed")->isGroupSelected(false);
    }
    void setUpCuttingTabs() {
        input<RangeCommandIntInput>("infoGroupClearanceHeightSliderClearanceHeight")->range(0, 100);
        input("infoGroupSmoothingRVECSmoothingTolerance")->widthString(L"This is a long string");
        // Changes only the look. Unlike the options in DemoControls2Cmd, these remain independent
        // check boxes.
        for (const char* name :
             {"infoGroupLinkingCheckBoxAllowPlunging", "infoGroupLinkingCheckBoxAllowHelicalRamps",
              "infoGroupLinkingCheckBoxAllowContourRamps"})
            input(name)->ui().presentationStyle = CommandInputUI::radioLook;
        input<BoolValueCommandInput>("infoGroupLinkingCheckBoxAllowPlunging")->value(true, false);
        // Replaces the flags from createInputs, so these two groups can still be collapsed but no
        // longer be selected.
        for (const char* name : {"infoGroupGeometry", "infoGroupToolOri"})
            input<CommandInputGroup>(name)->behaviour = CommandInputGroup::collapsible;
        input<CommandInputGroup>("infoGroupGeometry")->isGroupCollapsed(true);
        input("infoGroupGeometryMachineCav")->widthString(L"This is max");
    }
    void setUpSimulationTab() {
        // The user can't edit these four, since simulateStep writes to them. Reading their values
        // back is still possible, and simulateStep depends on it.
        for (const char* name : {"infoPosX", "infoPosY", "infoPosZ", "infoGroupToolMyString"})
            input(name)->readOnly(true);
        input<RealValueCommandInput>("infoRVECSpeed")->value(10, false);
        auto* const area = input<TextAreaCommandInput>("infoGroupToolMyString");
        // An introduction that the first step of the simulation replaces with speed and position.
        area->value(
            L"<b>Veltra CAM</b> plans the paths of a milling tool right in the design, so that they follow "
            L"each change of its shape.<br>Press Start to have <b>Veltra CAM</b> move the tool, and read "
            L"its position here until you press Stop.",
            false);
        area->ui().numRows = 4;
        area->ui().presentationStyle = input("infoButtonEdit")->ui().presentationStyle =
            CommandInputUI::fullWidth;
        input<DropDownValueCommandInput>("infoDropDownTool")->items({item("infoDropDownToolShaft", "Shaft")});

        // Fills a list with entries that aren't inputs. The id joins the list's name and the key
        // of the text, as in "infoDropDownStockQualityVeryFast", so equal texts in different lists
        // don't collide. A null key makes item() derive it from the text.
        const auto fill = [this](const char* list,
                                 std::initializer_list<std::pair<const char*, const char*>> texts) {
            std::vector<Info*> items;
            for (const auto& [text, key] : texts)
                items.push_back(item(list + keyOf(text), text, key));
            input<DropDownValueCommandInput>(list)->items(items);
        };
        fill("infoDropDownStockColoration", {{"Disabled", nullptr},
                                             {"Operation", "TestOperation"},
                                             {"Tool", "TestTool"},
                                             {"Movement", nullptr},
                                             {"Feedrate", "TestFeedrate"},
                                             {"Slope", "TestSlope"},
                                             {"Direction", nullptr},
                                             {"Type", "TestType"},
                                             {"Flow", nullptr}});
        fill("infoDropDownStockQuality", {{"Very fast", nullptr},
                                          {"Fast", nullptr},
                                          {"Normal", nullptr},
                                          {"Good", nullptr},
                                          {"Very good", nullptr},
                                          {"Too good", nullptr}});
        auto* const coloration = input<DropDownValueCommandInput>("infoDropDownStockColoration");
        // Index 1 is "Operation", the second entry filled in above.
        coloration->selectedItem(coloration->items()[1], false);

        // Ten steps per second. The timer is a member, so its callback can't outlive the command
        // that it captures. Stopping keeps step_ and the positions, and the next start goes on
        // from there.
        timer_.setInterval(100);
        timer_.callOnTimeout([this] { simulateStep(); });
        onPress("infoButtonStart", {}, [this] { timer_.start(); });
        onPress("infoButtonStop", {}, [this] { timer_.stop(); });
    }
    void setUpButtonTab() {
        input("infoTabButtonGroupTest")->info()->icon(Resources::watermelon());
        // Looks the tab up once, when the action is made, and then switches the visibility of this
        // tab at each press.
        const auto toggle = [this](const char* name) {
            return [tab = input(name)] { tab->visible(!tab->visible()); };
        };
        onPress("infoButtonToggleGeoTabVis", L"Toggle Visiblity", toggle("infoTabGeometry"));
        onPress("infoGroupToggleHeightsTabVis", L"Toggle Visiblity", toggle("infoTabHeights"));
        input("infoButtonNormalButton")->ui().text = input("infoIconTextButton")->ui().text = L"New Text";
        input("infoNoLabelButton")->ui().presentationStyle = CommandInputUI::iconOnly;
        input("infoIconTextButton")->ui().presentationStyle = CommandInputUI::iconAndText;

        auto* const blank = input<CommandInputGroup>("infoGroupBlank");
        // The description is made once and captured, so that repeated presses don't create more of
        // them. The counter only grows: after adding item 1 and removing it, the next one is item
        // 2.
        const auto add = [this, blank, info = item("DynamicGroupItem", "Dynamic Group Item")] {
            auto* const added = make<StringCommandInput>(118, info);
            added->value(L"GroupItemId: " + std::to_wstring(dynamicItems_++), false);
            added->readOnly(true);
            blank->addGroupItem(added);
        };
        // Called directly, so that the group starts with "GroupItemId: 0"; the same function then
        // serves the button.
        add();
        onPress("infoAddGroupItemButton", L"Add", add);
        // Removes the newest item. With an empty group nothing happens, as back() needs at least
        // one item.
        onPress("infoRemoveGroupItemButton", L"Remove", [blank] {
            if (!blank->groupItems().empty())
                blank->removeGroupItem(blank->groupItems().back());
        });
        // Asks for the items again in each round, since every removal changes them.
        onPress("infoRemoveGroupButton", L"Clear", [blank] {
            while (!blank->groupItems().empty())
                blank->removeGroupItem(blank->groupItems().front());
        });
    }
    // Sets the label and stores the action under the input's address, where onInputChanged finds
    // it. A second call for the same input replaces both.
    void onPress(const char* name, const Ks::IString& text, std::function<void()> action) {
        input(name)->ui().text = text;
        actions_[input(name)] = std::move(action);
    }

    // Adds one row of moves to the positions and rewrites the text. The five rows form a cycle of
    // half a second, in which X gains 0.006 + 0 + 0.011 + 0.005 + 0.005 = 0.027, Y 0.025 and Z
    // 0.031. The speed is displayed but has no influence on the moves.
    void simulateStep() {
        constexpr double moves[5][3] = {{0.006, 0.007, 0},
                                        {0, 0.008, 0.009},
                                        {0.011, 0, 0.012},
                                        {0.005, 0.005, 0.005},
                                        {0.005, 0.005, 0.005}};
        QString text = "<b>Speed:</b> " +
                       QString::number(input<RealValueCommandInput>("infoRVECSpeed")->value(), 'f', 2);
        for (const int axis : {0, 1, 2}) {
            // X, Y and Z follow one another in the character set, so axis 1 gives "infoPosY".
            const char letter = char('X' + axis);
            auto* const position = input<RealValueCommandInput>((Ks::HString("infoPos") + letter).c_str());
            // The position is kept in the input itself and not in a member, so each step adds to
            // what the input holds.
            position->value(position->value() + moves[step_][axis], false);
            text += QString("<br><b>%1 Position:</b> %2").arg(letter).arg(position->value(), 0, 'f', 3);
        }
        input<TextAreaCommandInput>("infoGroupToolMyString")->value(text.toStdWString(), false);
        // After step 4 comes step 0 again.
        step_ = (step_ + 1) % 5;
    }

    // Any change enables the input that setUpToolTab has disabled. Inputs without a stored action
    // need nothing more.
    void onInputChanged(CommandInputEvent& event) override {
        input("infoGroupToolHolderLibrary2")->enable();
        if (const auto action = actions_.find(event.commandInput()); action != actions_.end())
            action->second();
    }
    // No further step may write to the inputs once the command has ended.
    void onEnd(ETerminationReason) override { timer_.stop(); }

    // Called for each input of the kind "widget". Two are recognized by their address; any other
    // gets the text field, so a new widget row works without a change here.
    QWidget* onMakeQtWidget(const CommandInputBase& wanted) override {
        if (&wanted == input("infoGroupToolHolderLibrary")) {
            auto* const image = new QTLibToolImage;
            image->setPixmap(pictureOf(Resources::toolingImage(), 64));
            return image;
        }
        if (&wanted == input("infoGroupToolTesingRetina"))
            return new QTBSFImage;
        // Makes the editor look like a field of one line: no scroll bars, no margin and a fixed
        // height. With setTabChangesFocus, the Tab key moves on to the next input instead of
        // inserting a tab.
        auto* const line = new QTextEdit;
        line->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        line->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        line->setTabChangesFocus(true);
        line->document()->setDocumentMargin(0);
        line->setFixedHeight(19);
        // The background is white in both themes, so the text is always black.
        line->setStyleSheet(
            "QTextEdit {background-color  : rgb(255,255,255);} QTextEdit {color: black; padding: 0;}");
        line->setHtml("Hello <b><font color=#FF0000>world</b>");
        return line;
    }
    void onCommandInputEvent(CommandInputEvent& event) override {
        constexpr int least = 50;
        // The events differ only in their type, so the casts find out which one it is; other
        // events are ignored.
        if (const auto* size = dynamic_cast<WidgetCommandInputAdjustWidgetSizeEvent*>(&event)) {
            size->qtWidget->resize(size->maxWidth, least);
        } else if (const auto* room = dynamic_cast<WidgetCommandInputAdjustWidgetHeightEvent*>(&event)) {
            QWidget* const widget = room->qtWidget;
            // The remaining height may be negative, and the result never falls below 50. A widget
            // of 80 with 30 left grows to 110; with -40 it gets 50 instead of 40.
            widget->resize(widget->width(), std::max(least, widget->height() + room->remainingHeight));
        } else if (const auto* scale = dynamic_cast<WidgetCommandInputBackingScaleFactorEvent*>(&event)) {
            // The event can concern a widget of another class, and only this one can use the
            // factor.
            if (auto* const image = dynamic_cast<QTBSFImage*>(scale->qtWidget))
                image->backingScaleFactor(scale->backingScaleFactor);
        }
    }

    // Filled by onPress while the command is constructed; the keys are compared by address and
    // don't own the inputs.
    std::map<const CommandInputBase*, std::function<void()>> actions_;
    QTimer timer_;
    int step_ = 0;
    unsigned dynamicItems_ = 0;
};

}  // namespace

struct TestTabBarCmdDef : DemoDefinition<TestTabBarCmd> {
    TestTabBarCmdDef()
        : DemoDefinition("TestTabBarCommand", "TestTabBarCommand", "Test TabBar", Resources::Tabbar()) {}
};
KU_ADDIN_MEMBER(TestTabBarCmdDef);

}  // namespace Ku::Commands
