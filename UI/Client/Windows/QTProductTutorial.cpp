/*
 * Builds the Quick Setup palette and lets the program show, hide and query it. The panel mirrors
 * state that lives elsewhere: its controls run commands or set an option, and `follow()` reads the
 * unit, the mouse mode and the availability of the commands back into them. That happens when the
 * panel appears, when `CommandWatch` reports a change, and after a change of the mouse option. The
 * static methods at the end work on the palette's area in the active arrangement and allow for its
 * absence.
 */
#include "UI/Client/Windows/QTProductTutorial.h"

#include "Platform/Base/OptionGroups.h"
#include "UI/Client/Framework/CommandContext.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Framework/MousePresets.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Layout/Arrangement.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Support/ClientText.h"
#include "UI/Client/Toolbars/CommandWatch.h"
#include "UI/Client/Windows/WorkspaceWindow.h"

#include <QtWidgets/QComboBox>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QScrollArea>
#include <QtWidgets/QVBoxLayout>

namespace Ku {

namespace {

constexpr wchar_t changeUnitsCommand[] = L"VeltraChangeActiveUnitsInternalCommand";

// Null if there is no active arrangement or if its layout has no such area.
Area* activeArea() {
    const Arrangement* const arrangement = WorkspaceWindow::activeArrangement();
    return arrangement ? arrangement->layout()->childByName(Ks::UniqueString::find("QuickSetup", true))
                       : nullptr;
}

// Sets the option first, so that the choice counts even if the present layout has no palette. The
// area's parent is switched too, since an area in a hidden parent would not be seen.
void show(bool visible) {
    UIBaseOptionGroup::get()->gettingStartedPaletteVisible(visible);
    if (Area* const area = activeArea()) {
        area->setVisible(visible);
        area->parent()->setVisible(visible);
    }
}

CommandDefinition* command(const wchar_t* id) {
    return CommandDefinitionMgr::get()->findCommandDefinitionById(id);
}

// False also for an id without a definition, so the button of such a command is merely disabled.
bool isAvailable(const wchar_t* id) {
    return command(id) && command(id)->isAvailable(CommandContext::activeContext(CommandContext::click));
}

class QuickSetupPanel : public QWidget, private Ks::OptionEventSite {
public:
    explicit QuickSetupPanel(QWidget* parent) : QWidget(parent), column_(new QVBoxLayout(this)) {
        setObjectName("quickSetup");
        column_->setContentsMargins(12, 4, 12, 12);
        column_->setSpacing(6);

        units_ = addChoice("quickSetupUnits", clientText("QuickSetupUnits", "Units of this design"));
        // These texts are also keys: `changeUnits()` passes the chosen one to
        // `UnitSystem::find()`, and `follow()` selects the one that equals the unit's
        // abbreviation. They must therefore not be translated.
        units_->addItems({"mm", "cm", "m", "in", "ft"});
        // `activated` comes only from a choice by the user. With `currentIndexChanged`, the
        // `setCurrentText()` in `follow()` would run the command again.
        connect(units_, &QComboBox::activated, this, &QuickSetupPanel::changeUnits);

        mouse_ = addChoice("quickSetupMouse", clientText("PreferencesMouse", "Mouse works as in"));
        // An item's index is used as the mouse mode, so the presets must be in the order of
        // `eMouseNavigationMode`. Choosing the third item stores mode 2.
        for (const MousePreset& preset : mousePresets)
            mouse_->addItem(preset.name);
        connect(mouse_, &QComboBox::activated, this, [](int mode) {
            UIBaseOptionGroup::get()->mouseNavigationMode(UIBaseOptionGroup::eMouseNavigationMode(mode));
        });
        buttons_ = new QLabel(this);
        buttons_->setProperty("look", "caption");
        buttons_->setWordWrap(true);
        column_->addWidget(buttons_);

        addHeading(clientText("QuickSetupSteps", "First steps"));
        addStep(L"OpenDesignCommand", clientText("QuickSetupOpen", "Open a Design"));
        addStep(L"VeltraImportCommand", clientText("QuickSetupInsert", "Insert a Design"));
        addStep(L"CyclonSaveCommand", clientText("QuickSetupSave", "Save to a Project"));
        addStep(L"PreferencesCommand", clientText("QuickSetupPreferences", "All Preferences"));
        column_->addStretch();

        connect(CommandWatch::get(), &CommandWatch::changed, this, &QuickSetupPanel::follow);
        Ks::OptionEventSource::get()->subscribe(this);
    }

private:
    QLabel* addHeading(const QString& text) {
        auto* const label = new QLabel("<b>" + text.toHtmlEscaped() + "</b>", this);
        column_->addSpacing(8);
        column_->addWidget(label);
        return label;
    }

    QComboBox* addChoice(const char* name, const QString& heading) {
        auto* const box = new QComboBox(this);
        box->setObjectName(name);
        addHeading(heading)->setBuddy(box);
        column_->addWidget(box);
        return box;
    }

    // The button's handler and `steps_` keep the pointer `id`, so pass a string literal. The
    // handler looks the command up at each click and relies on `follow()` to have disabled the
    // button if there is none.
    void addStep(const wchar_t* id, const QString& text) {
        auto* const button = new QPushButton(text, this);
        column_->addWidget(button);
        connect(button, &QPushButton::clicked, this, [id] { command(id)->onClicked(); });
        steps_.emplace_back(id, button);
    }

    void changeUnits() {
        CommandContext context = CommandContext::activeContext(CommandContext::click);
        const auto* const system = Ks::Units::UnitSystem::find(units_->currentText().toStdWString());
        context.addArgument("Units", Ks::ToIString(system->id()));
        command(changeUnitsCommand)->executeCommand(context);
    }

    void follow() {
        // Changes are skipped while the panel is hidden; `showEvent()` catches up.
        if (!isVisible())
            return;
        units_->setCurrentText(Ks::toQString(ActiveAssetUtils::findSimpleLengthUnit()->abbreviation()));
        units_->setEnabled(isAvailable(changeUnitsCommand));
        mouse_->setCurrentIndex(int(UIBaseOptionGroup::get()->mouseNavigationMode()));
        // An option value without an item, such as -1, leaves the box at index -1. The text is
        // then that of preset 0.
        buttons_->setText(mousePresets[std::max(mouse_->currentIndex(), 0)].explanation());
        for (const auto& [id, button] : steps_)
            button->setEnabled(isAvailable(id));
    }

    void showEvent(QShowEvent*) override { follow(); }
    // Before the change the option still has its old value, so only the later event counts. This
    // also updates the explanation after a choice in `mouse_`, whose handler only sets the option.
    void optionValueChanged(Ks::OptionEvent& event) override {
        if (event.timing() == Ks::Event::after &&
            event.option() == &UIBaseOptionGroup::get()->mouseNavigationMode)
            follow();
    }

    QVBoxLayout* const column_;
    QComboBox* units_;
    QComboBox* mouse_;
    QLabel* buttons_;
    std::vector<std::pair<const wchar_t*, QPushButton*>> steps_;
};

const AreaContents quickSetup{"QuickSetup", [](Area*, QWidget* parent) {
                                  // The palette scrolls, since other panels at this side of the window may
                                  // leave too little room for it.
                                  auto* const scrolled = new QScrollArea(parent);
                                  scrolled->setFrameShape(QFrame::NoFrame);
                                  // Lets the panel take the width of the view, so that the
                                  // explanation wraps instead of being cut off.
                                  scrolled->setWidgetResizable(true);
                                  scrolled->setFocusPolicy(Qt::NoFocus);
                                  scrolled->setWidget(new QuickSetupPanel(scrolled));
                                  return scrolled;
                              }};

}  // namespace

void QTProductTutorial::ShowLearningPanel() {
    show(true);
}

void QTProductTutorial::HideLearningPanel() {
    show(false);
}

// Asks the areas and not the option, which may be true while the layout has no palette.
bool QTProductTutorial::LearningPanelVisible() {
    const Area* const area = activeArea();
    return area && area->visible() && area->parent()->visible();
}

bool QTProductTutorial::IsLearningPaletteCommandUnavailable() {
    return !activeArea();
}

}  // namespace Ku
