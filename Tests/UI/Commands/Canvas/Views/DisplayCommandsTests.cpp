/*
 * Drives the display commands against a live canvas and checks what the view ends up with: its
 * render parameters, its camera or the picture it paints. Commands are reached as text lines
 * through Tests::run, by choosing items in list controls, and by sending mouse and key events, and
 * the routes are expected to agree. Within a test each step starts from the state the step before
 * left behind, so lines cannot be reordered freely. Where a command asks the user something, the
 * answer has to be queued beforehand.
 */
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Python.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "Tests/UI/Commands/Canvas/Views/ViewsOnCanvas.h"
#include "UI/Client/Canvas/SplitViewMgr.h"
#include "UI/Client/Commands/CommandSearch.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/FunctionCommand.h"

#include <QtCore/QTimer>
#include <QtGui/QMouseEvent>
#include <QtTest/QTest>
#include <QtWidgets/QApplication>
#include <QtWidgets/QDialog>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QListWidget>

using Ks::IString;

using DisplayCommands = Tests::ViewsOnCanvas;

TEST_F(DisplayCommands, ListsChangeWhatTheViewShowsAndFollowIt) {
    auto* const styles = control<Ku::ListControl>(L"ViewVisualStyleCommand");
    // Fatal on purpose, because the loop below indexes six items and a shorter list would be read
    // past its end.
    ASSERT_EQ(styles->items().size(), 6u);
    // The position in the list doubles as the style number: choosing items()[3] has to give
    // visualStyle() 3.
    for (int style = 0; style < 6; ++style) {
        styles->choose(styles->items()[std::size_t(style)]);
        EXPECT_EQ(shown().visualStyle(), style);
    }
    // The loop leaves style 5 chosen, so the list has to move its selection to item 0 after a
    // change that did not go through it. onPrepareList() is called by hand to make it catch up.
    Tests::run(L"KuCommands.ViewVisualStyleCmd ViewVisualStyleShaded");
    styles->handler()->onPrepareList();
    EXPECT_EQ(styles->selectedItem(), styles->items()[0]);
    Tests::run(L"Commands.Start ViewVisualStyleShadedWithEdgesHLR");
    EXPECT_EQ(shown().visualStyle(), 2) << "the command must do the same as its shortcut";

    // The style is 2 at this point, so a script that did nothing cannot pass the check for 4. The
    // status text then tells why it failed.
    Ks::Status status;
    Ks::PythonManager::get()->runScript(
        "import kvn\nkvn.KuCommands.ViewVisualStyleCmd(id='ViewVisualStyleWireframeHL')", status);
    EXPECT_EQ(shown().visualStyle(), 4) << Ks::ToHString(status.toString());

    // The tolerance is relative: a pixel size of 0.05 may come back as anything from 0.0495 to
    // 0.0505.
    const double size = canvas->view()->getPixelSize();
    Tests::run(L"KuCommands.ViewCameraCmd ViewCameraPerspCommand");
    EXPECT_EQ(camera().projection(), Ks::Scene::EProjection::perspective);
    EXPECT_NEAR(canvas->view()->getPixelSize(), size, size * 0.01)
        << "the design must keep its size when the projection changes";
    Tests::run(L"KuCommands.ViewCameraCmd ViewCameraOrthoCommand");
}

TEST_F(DisplayCommands, SurfaceNormalsMakeWayForVisibleEdgesAndComeBack) {
    // A reference to the option and not a copy of its value, so each normals() below reads the
    // current state.
    const auto& normals = Ks::Scene::GraphicsOptionGroup::get()->enableSurfaceNormalDisplay;
    Tests::run(L"Commands.Start ViewVisualStyleShaded");
    const QImage plain = canvas->picture();
    Tests::run(L"Graphics.SurfaceNormals");
    EXPECT_NE(canvas->picture(), plain);
    // The second run finds the normals already off. If that state were then remembered as the one
    // to bring back, the wireframe check at the end would fail.
    for (int i = 0; i < 2; ++i)
        Tests::run(L"Commands.Start ViewVisualStyleShadedWithEdgesHLR");
    EXPECT_FALSE(normals());
    Tests::run(L"Commands.Start ViewVisualStyleWireframe");
    EXPECT_TRUE(normals());
}

TEST_F(DisplayCommands, MenusHoldTheSwitches) {
    using Params = Ks::Scene::IRenderParams;
    // Pairs each menu item with a pointer to the parameter it switches, so one loop can compare
    // the menu with the view.
    const std::pair<const wchar_t*, Params::Setting<bool> Params::*> effects[] = {
        {L"ViewGroundPlaneCommand", &Params::groundPlaneEnabled},
        {L"ViewGroundShadowCommand", &Params::groundShadowEnabled},
        {L"ViewGroundReflectionCommand", &Params::groundReflectionEnabled},
        {L"ViewObjectShadowCommand", &Params::objectShadowEnabled},
        {L"ViewAmbientOcclusionCommand", &Params::ambientOcclusionEnabled},
        {L"ViewMSAACommand", &Params::antiAliasing}};
    // Reads the settings in the order of the table, so position i in the result belongs to
    // effects[i].
    const auto states = [&] {
        std::vector<bool> now;
        for (const auto& [id, setting] : effects)
            now.push_back((shown().*setting)());
        return now;
    };
    // Compares all six settings after each switch, which also catches a switch that changes a
    // neighbour. For i = 1 only the ground shadow may differ from before, and the second toggle
    // has to restore the full set.
    for (std::size_t i = 0; i < std::size(effects); ++i) {
        const auto before = states();
        EXPECT_EQ(entry(L"ViewEffectCommand", effects[i].first)->selected, before[i]);
        toggle(L"ViewEffectCommand", effects[i].first);
        auto expected = before;
        expected[i] = !expected[i];
        EXPECT_EQ(states(), expected) << i;
        toggle(L"ViewEffectCommand", effects[i].first);
        EXPECT_EQ(states(), before) << i;
    }
    Tests::run(L"KuCommands.ViewLayoutGridOnCmd ViewLayoutGridOffCommand");
    EXPECT_FALSE(shown().layoutGrid());
    // Drops the value stored in the option without running a command, so the grid can only come
    // back if the view listens to the option itself.
    Ks::Scene::GridOptionsGroup::get()->showLayoutGrid.reset();
    EXPECT_TRUE(shown().layoutGrid()) << "the view must follow the option";
}

TEST_F(DisplayCommands, PresetsKeepTheCustomEffectsUntilOneIsChanged) {
    // Reads 1 while the Quality preset is selected and 2 once the custom effects are in force.
    auto& preset = Ks::Scene::GraphicsOptionGroup::get()->graphicsPresetOption;
    // Switches ambient occlusion off among the custom effects. Quality turns it on, so finding it
    // off again under Custom proves that the presets did not overwrite the user's own choice.
    toggle(L"ViewEffectCommand", L"ViewAmbientOcclusionCommand");
    Tests::run(L"KuCommands.ViewGraphicsPresetCmd ViewGraphicsPresetQuality");
    EXPECT_TRUE(shown().ambientOcclusionEnabled() && shown().groundReflectionEnabled());
    Tests::run(L"KuCommands.ViewGraphicsPresetCmd ViewGraphicsPresetPerformance");
    EXPECT_FALSE(shown().antiAliasing());
    EXPECT_FALSE(entry(L"ViewEffectCommand", L"ViewGroundShadowCommand")->enabled)
        << "without a ground there is no shadow on it";
    Tests::run(L"KuCommands.ViewGraphicsPresetCmd ViewGraphicsPresetCustom");
    EXPECT_TRUE(shown().antiAliasing() && !shown().ambientOcclusionEnabled());

    Tests::run(L"KuCommands.ViewGraphicsPresetCmd ViewGraphicsPresetQuality");
    // Cancel comes first because it leaves the preset at 1 and anti-aliasing on, which is the
    // starting point the OK round needs. OK then lets the switch through: anti-aliasing goes off
    // and the preset becomes 2. The answer is queued before the toggle, since the question comes
    // up while the toggle runs.
    for (const bool goesOn : {false, true}) {
        Ku::ScriptedAnswers::get()->add(goesOn ? L"OK" : L"Cancel");
        toggle(L"ViewEffectCommand", L"ViewMSAACommand");
        EXPECT_EQ(shown().antiAliasing(), !goesOn);
        EXPECT_EQ(preset(), goesOn ? 2 : 1);
    }
    Tests::run(L"KuCommands.ViewGraphicsPresetCmd ViewGraphicsPresetQuality");
    auto* const selectionEffects = control<Ku::ListControl>(L"ViewSelectionEffectCommand");
    Ku::ScriptedAnswers::get()->add(L"Cancel");
    selectionEffects->choose(selectionEffects->items().back());
    EXPECT_EQ(preset(), 1) << "the user must be asked whichever list he uses";
    Tests::run(L"KuCommands.ViewDomeCmd ViewDomeOnCommand");
    EXPECT_EQ(preset(), 1) << "the dome was already on, so the preset must stay selected";
    // This one is a real change, so unlike the step before it the preset gives way and reads 2.
    Tests::run(L"KuCommands.ViewDomeCmd ViewDomeOffCommand");
    EXPECT_EQ(preset(), 2);
    Tests::run(L"KuCommands.ViewGraphicsPresetCmd ViewGraphicsPresetQuality");
    Tests::run(L"Commands.Start ViewDomeCommand CmdId string::ViewDomeOffCommand");
    EXPECT_EQ(preset(), 2) << "the command must accept the argument that recordings contain";
}

TEST_F(DisplayCommands, AThrottledEffectIsHeldBackButStaysChosen) {
    // The parameter and the menu item are checked apart: the parameter tells what is in effect,
    // while the item keeps the user's choice and is merely greyed out. Lifting the throttle must
    // bring the effect back without choosing it again.
    Tests::run(L"Graphics.ThrottleEffect AmbientOcclusion");
    EXPECT_FALSE(shown().ambientOcclusionEnabled());
    const Ku::MenuItem* const item = entry(L"ViewEffectCommand", L"ViewAmbientOcclusionCommand");
    EXPECT_TRUE(item->selected && !item->enabled);
    Tests::run(L"Graphics.ThrottleEffect AmbientOcclusion /off");
    EXPECT_TRUE(shown().ambientOcclusionEnabled());
}

TEST_F(DisplayCommands, EachOfTheseGivesAnotherPicture) {
    Tests::run(L"NamedView.RestoreCamera HOME");
    // Ends any camera movement first. A picture caught halfway would differ from the later ones
    // for the wrong reason.
    Ku::TransitionMgr::get()->finish();
    // The selection effects further down can only change the picture while something is selected.
    select(Ks::ObjectPath(design->plate));
    std::vector<QImage> pictures{canvas->picture()};
    // Adds the current picture and counts how often it occurs in the whole series, itself
    // included. A picture equal to one taken earlier gives 2 and fails, even if it differs from
    // the one just before.
    const auto isNew = [&] {
        pictures.push_back(canvas->picture());
        return std::ranges::count(pictures, pictures.back()) == 1;
    };
    for (const wchar_t* name : {L"Night", L"Grey", L"Studio", L"Blue", L"Horizon", L"Field"}) {
        Tests::run(L"KuCommands.ViewEnvironmentCmd ViewEnv" + IString(name) + L"Command");
        EXPECT_TRUE(isNew()) << Ks::ToHString(name);
    }
    // Back to the starting environment, so this picture has to be a repeat of the first one and
    // isNew() would be the wrong check.
    Tests::run(L"KuCommands.ViewEnvironmentCmd ViewEnvThemeCommand");
    EXPECT_EQ(canvas->picture(), pictures.front());
    // These settings are not taken back in between. Each one has to show on top of those before
    // it.
    for (const wchar_t* line :
         {L"ViewDomeCmd ViewDomeOnCommand", L"ViewSelectionEffectCmd ViewSelectionEffectFastCommand",
          L"ViewSelectionEffectCmd ViewSelectionEffectSimplifiedCommand",
          L"ViewSelectionEffectCmd ViewSelectionEffectNoCommand", L"ViewColorCyclingOnCmd"}) {
        Tests::run(L"KuCommands." + IString(line));
        EXPECT_TRUE(isNew()) << Ks::ToHString(line);
    }
    toggle(L"VisibilityOverrideCommand", L"WorkPlanes");
    EXPECT_TRUE(isNew());
    Ks::Scene::GridOptionsGroup::get()->showGridRefNumbers(true);
    EXPECT_TRUE(isNew());
}

TEST_F(DisplayCommands, HiddenKindsAreKeptWithTheDesign) {
    constexpr wchar_t menu[] = L"VisibilityOverrideCommand";
    toggle(menu, L"allWorkfeatures");
    toggle(menu, L"Sketches");
    toggle(menu, L"Sketches");
    // Undo must leave these switches alone. Had it taken back the last toggle, Sketches would be
    // hidden again and would turn up in the list checked below.
    Tests::run(L"Commands.Start UndoCommand");
    const auto document = reopen();
    EXPECT_THAT(shown().hiddenCategories(), testing::UnorderedElementsAre("WorkPlanes", "JointOrigins"));
    EXPECT_TRUE(entry(menu, L"Sketches")->selected);
    EXPECT_FALSE(entry(menu, L"allWorkfeatures")->selected);
    document->close();
}

TEST_F(DisplayCommands, WithOrthoFacesOnlyAViewAlongAnAxisIsOrthographic) {
    using enum Ks::Scene::EProjection;
    Tests::run(L"KuCommands.ViewCameraCmd ViewCameraPerspWithOrthoFacesCommand");
    EXPECT_EQ(camera().projection(), orthographic);
    // Orbits away from the axis, which has to bring perspective. The standard view chosen next
    // looks along an axis again and has to end it.
    drag(at(0, 0), at(1, 2), Qt::MiddleButton, Qt::ShiftModifier);
    EXPECT_EQ(camera().projection(), perspective);
    Tests::run(L"Commands.Start ViewsCommand int32 int::6");
    EXPECT_EQ(camera().projection(), orthographic);
}

TEST_F(DisplayCommands, ADrawingLeavesLaterDesignsInPerspective) {
    using enum Ks::Scene::EProjection;
    // Keeps both documents until the end, so the design is created while the drawing is still
    // open. The drawing has to come first, as its orthographic camera is what must not carry over.
    std::vector<Ks::StrongRef<Ks::Document>> documents;
    for (const auto& [kind, projection] :
         {std::pair(L"VeltraDrawingAssetType", orthographic), {L"VeltraAssetType", perspective}}) {
        Tests::run(Ks::IString(L"SplitView.NewDoc ") + kind);
        documents.emplace_back(Ku::SessionMgr::get()->activeAssetSession()->asset()->document());
        EXPECT_EQ(Ku::SceneUtilities::getActiveAssetGraphicView()->camera()->projection(), projection);
    }
    for (const auto& document : documents)
        document->close();
}

TEST_F(DisplayCommands, ADrawingIsASheetOfPaperThatCanOnlyBeMoved) {
    Tests::run(L"SplitView.NewDoc VeltraDrawingAssetType");
    const Ks::StrongRef<Ks::Document> document =
        Ku::SessionMgr::get()->activeAssetSession()->asset()->document();
    // Hides the fixture's member of the same name, so the checks on canvas below look at the
    // drawing.
    auto* const canvas = Ku::SceneUtilities::getActiveGraphicsCanvas();
    const auto corner = [&] { return canvas->picture().pixelColor(5, 5); };
    EXPECT_EQ(corner(), QColor(Qt::white));
    Ks::BootstrapOptionGroup::get()->theme(L"loomis-dark-gray");
    EXPECT_EQ(corner(), QColor(Qt::white)) << "paper must be white in every theme";
    Ks::BootstrapOptionGroup::get()->theme.reset();
    EXPECT_TRUE(canvas->findChild<QWidget*>("orientationCube")->isHidden());
    EXPECT_FALSE(isOffered(L"FreeOrbitCommand"));

    // The camera is a reference and follows the view, whereas sight and target are copies that
    // hold the state before the drag.
    const auto& camera = *canvas->view()->camera();
    const DrGeVector3d sight = camera.direction();
    const DrGePoint3d target = camera.parameters().target;
    // The same drag orbits a design. On paper it has to pan: the direction stays and only the
    // target moves.
    drag(at(0, 0), at(1, 2), Qt::MiddleButton, Qt::ShiftModifier);
    EXPECT_LT(camera.direction().angleTo(sight), 1e-9) << "turned";
    EXPECT_GT(camera.parameters().target.distanceTo(target), 0);
    // A roll keeps the direction and turns only the right vector, so both angles are needed.
    // Neither can be negative, so their sum is below the limit only if both are.
    const DrGeVector3d right = camera.right();
    for (const auto* use : {L"Move 0 0 0 350 350 350", L"Press RollCW", L"Press Front"}) {
        Tests::run(L"SpaceMouse." + Ks::IString(use));
        // Lets queued work run first. Otherwise the check could pass merely because the input had
        // not been handled yet.
        Ks::Application::get()->runPending();
        EXPECT_LT(camera.direction().angleTo(sight) + camera.right().angleTo(right), 1e-9)
            << Ks::ToHString(use);
    }
    document->close();
}

TEST_F(DisplayCommands, TheCanvasIsDividedAndMadeOneAgain) {
    auto* const button = control<Ku::ListControl>(L"SplitViewCommand");
    const auto own = camera().parameters();
    button->choose(button->info());
    auto canvases = Ku::GraphicsCanvas::allCanvases();
    ASSERT_EQ(canvases.size(), 4u);
    // The directions expected in canvas order: straight down, the camera of the former single
    // view, along +Y and along -X. Canvas 1 is the one that keeps its camera.
    const DrGeVector3d sights[] = {-DrGeVector3d::kZAxis, own.direction(), DrGeVector3d::kYAxis,
                                   -DrGeVector3d::kXAxis};
    for (std::size_t i = 0; i < 4; ++i)
        EXPECT_LT(canvases[i]->view()->camera()->direction().angleTo(sights[i]), 1e-6) << i;
    EXPECT_FALSE(isOffered(L"MultiViewCmd"));

    // The active canvas takes the style command and is also the one that must survive when the
    // view is made single again.
    Ku::SplitViewMgr::get()->activeCanvas(canvases[2]);
    const auto front = canvases[2]->view()->camera()->parameters();
    Tests::run(L"KuCommands.ViewVisualStyleCmd ViewVisualStyleWireframe");
    EXPECT_EQ(canvases[2]->view()->modelFragment()->renderParams()->visualStyle(), 3);
    EXPECT_NE(canvases[1]->view()->modelFragment()->renderParams()->visualStyle(), 3)
        << "each canvas must have its own visual style";
    // Clears the shared option, so the style 3 read at the end has to come from the remaining
    // canvas itself.
    Ks::Scene::GraphicsOptionGroup::get()->visualStyle.reset();
    Tests::run(L"Commands.Start SingleViewCmd");
    canvases = Ku::GraphicsCanvas::allCanvases();
    ASSERT_EQ(canvases.size(), 1u);
    // The single view is expected in perspective, so the camera noted earlier is converted before
    // the two are compared.
    EXPECT_EQ(canvases[0]->view()->camera()->parameters(), front.in(Ks::Scene::EProjection::perspective))
        << "the active canvas must remain, with its camera";
    EXPECT_EQ(shown().visualStyle(), 3);
}

TEST_F(DisplayCommands, TheCubeLooksFromTheSideThatIsClicked) {
    auto* const cube = canvas->findChild<QWidget*>("orientationCube");
    ASSERT_TRUE(cube);
    // Sends press and release straight to the cube in its own coordinates, then finishes the turn
    // so the camera can be read at once.
    const auto click = [cube](QPointF at) {
        for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
            QMouseEvent event(type, at, cube->mapToGlobal(at), Qt::LeftButton, Qt::NoButton, Qt::NoModifier);
            QApplication::sendEvent(cube, &event);
        }
        Ku::TransitionMgr::get()->finish();
    };
    // Compares angles, so the direction passed in need not have unit length, as with {0, 1, -1}.
    const auto sees = [this](const DrGeVector3d& direction) {
        EXPECT_LT(camera().direction().angleTo(direction), 1e-6);
    };
    const QPointF middle(cube->width() / 2.0, cube->height() / 2.0);
    click(middle + QPointF(0, 22));
    sees({0, 1, -1});  // the edge between the visible top and the front
    // The first click has turned the cube, so a point 20 pixels below the middle now lies on the
    // front face.
    click(middle + QPointF(0, 20));
    sees({0, 1, 0});
    const auto before = camera().parameters();
    // Near the lower left corner, inside the widget but outside the cube drawn in it.
    click({1, cube->height() - 2.0});
    EXPECT_EQ(camera().parameters(), before) << "a click beside the cube must not turn the view";
    Tests::run(L"Commands.Start HideOrientixCommand");
    EXPECT_TRUE(cube->isHidden());
    Tests::run(L"Commands.Start ShowOrientixCommand");

    // Removes and restores the view, as when the user opens the home tab and returns.
    const Ks::StrongRef<Ku::GraphicsView> view = canvas->view();
    // The strong reference above keeps the view alive while the canvas lets go of it.
    canvas->view(nullptr);
    canvas->hide();
    canvas->show();
    canvas->view(view.get());
    EXPECT_FALSE(cube->isHidden());
}

TEST_F(DisplayCommands, TheSearchFindsFitWhereThereIsAView) {
    // Collects the offered commands afresh on each call, so the answer reflects the documents open
    // at that moment.
    const auto finds = [] {
        Ku::SearchItemEvent event;
        Ku::SearchItemEventSource::get()->fireWantToAddToSearchItems(event);
        return std::any_of(event.commands().begin(), event.commands().end(),
                           [](const Ku::Info* info) { return info->key() == L"FitCommand"; });
    };
    EXPECT_TRUE(finds());
    design->document->close();
    // Lets the work that follows closing finish before the search is asked again.
    Ks::Application::get()->runPending();
    EXPECT_FALSE(finds());
}

// Returns null if no widget has the name, so callers must check. The cast relies on that name
// being used for a line edit only.
static QLineEdit* openSearch() {
    Tests::run(L"Commands.Start SearchCommandsCommand");
    QLineEdit* field = nullptr;
    for (QWidget* const widget : QApplication::allWidgets())
        field = widget->objectName() == "commandSearchField" ? static_cast<QLineEdit*>(widget) : field;
    return field;
}

TEST_F(DisplayCommands, TheSearchFindsTheViewsOfTheCube) {
    QLineEdit* const field = openSearch();
    ASSERT_TRUE(field);
    field->setText("views: back");
    QTest::keyClick(field, Qt::Key_Return);
    const auto isBehind = [this] { return camera().direction().angleTo({0, -1, 0}) < 1e-6; };
    // The camera may still be turning after the key press. Checking again after the wait turns a
    // view that never arrives into a failure.
    Tests::waitUntil(isBehind);
    EXPECT_TRUE(isBehind());
}

TEST_F(DisplayCommands, TheSearchEndsWellWhenItsCommandShowsADialog) {
    // Static because the local struct Offer uses it, and a local class cannot use its function's
    // automatic variables.
    static Ku::Info info{L"AskSomethingCommand", L"Ask Something"};
    int dialogs = 0;
    const Ku::FunctionCommandDefinition command(&info, nullptr, [&](const auto&, Ks::Status&) {
        QDialog dialog;
        // exec() blocks in its own event loop, so the rejection has to be scheduled beforehand.
        // The comparison then adds 1 for a dialog that ran and was closed this way.
        QTimer::singleShot(50, &dialog, &QDialog::reject);
        dialogs += dialog.exec() == QDialog::Rejected;
    });
    // Has to be subscribed before the search collects its commands, or "ask some" would find
    // nothing.
    struct Offer : Ku::SearchItemEventSite {
        Offer() { Ku::SearchItemEventSource::get()->subscribe(this); }
        void wantToAddToSearchItems(Ku::SearchItemEvent& event) override { event.addCommand(&info); }
    } const offer;
    QLineEdit* const field = openSearch();
    ASSERT_TRUE(field);
    const auto* const list = field->parentWidget()->findChild<QListWidget*>();
    // Matches no command, so Return must run nothing and leave the search open with its message in
    // the first row.
    field->setText("xyzzy");
    QTest::keyClick(field, Qt::Key_Return);
    EXPECT_TRUE(field->isVisible());
    EXPECT_EQ(list->item(0)->text(), "No command available");
    // Part of the name in lower case has to be enough to find "Ask Something".
    field->setText("ask some");
    QTest::keyClick(field, Qt::Key_Return);
    Tests::waitUntil([&] { return dialogs == 1; });
    EXPECT_EQ(dialogs, 1);
}
