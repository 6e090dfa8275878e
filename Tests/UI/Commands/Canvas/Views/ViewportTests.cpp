/*
 * Checks the four viewports of a design: which one is active, which cameras and scales are shared
 * or kept apart, and what becomes of the layout when designs, environments or commands change. The
 * fixture's constructor shows the window and then splits it, so a test begins with four viewports,
 * which it addresses by index. A typical test notes a camera's parameters or a pixel size, acts on
 * one viewport and compares both this one and a neighbour. Some tests point the inherited canvas
 * member at another viewport before they use the inherited helpers.
 */
#include "Platform/Base/Transcript.h"
#include "Tests/UI/Commands/Canvas/Views/ViewsOnCanvas.h"
#include "UI/Client/Canvas/SplitViewMgr.h"
#include "UI/Client/Sessions/Environment.h"

#include <QtCore/QTimer>
#include <QtGui/QContextMenuEvent>
#include <QtWidgets/QApplication>
#include <QtWidgets/QSplitter>

using Ku::GraphicsCanvas;
using Tests::run;

class Viewports : public Tests::ViewsOnCanvas {
protected:
    Viewports() {
        // Layouts are only computed for visible widgets.
        canvas->window()->show();
        run(L"Commands.Start MultiViewCmd");
    }
    // Looks the canvas up at each call, so the result follows changes of the layout. The index
    // must fit the number of canvases at that moment: after a change to a single view only 0 is
    // left.
    static Ku::GraphicsView& view(std::size_t index) {
        return *GraphicsCanvas::allCanvases().at(index)->view();
    }
    static std::size_t count() { return Ku::SplitViewMgr::get()->visibleViews().size(); }
    // Relies on the first canvas being a direct child of the splitter for its row; the cast
    // doesn't check this.
    static QSplitter& upperRow() { return *static_cast<QSplitter*>(view(0).canvas()->parentWidget()); }
    static void wheel(std::size_t index) {
        Ku::MouseScript::play(*view(index).canvas(), Ku::MouseScript::wheel, {40, 40}, 120);
    }
};

TEST_F(Viewports, TheWheelActivatesItsViewportAndSynchronizedOnesFollow) {
    const double before = view(0).getPixelSize();
    wheel(2);
    EXPECT_EQ(Ku::SplitViewMgr::get()->activeCanvas(), view(2).canvas());
    EXPECT_EQ(view(0).getPixelSize(), before);
    toggle(L"SplitViewWindowSyncCommand", L"SplitViewWindowSyncOnCommand");
    wheel(2);
    // Only the wheel step made while synchronized reaches viewport 0. Its pixel size therefore
    // grows by one factor of 1.1 and not by 1.21, although the wheel was turned twice over
    // viewport 2.
    EXPECT_NEAR(view(0).getPixelSize(), before * 1.1, 1e-9);
    toggle(L"SplitViewWindowSyncCommand", L"SplitViewWindowSyncOnCommand");
    EXPECT_FALSE(settings().syncWindow());
}

TEST_F(Viewports, ComeBackWithTheirDesign) {
    // The style command below works on the active viewport, so the last one is activated first.
    Ku::SplitViewMgr::get()->activeCanvas(view(3).canvas());
    EXPECT_FALSE(isOffered(L"ViewVisualStyleCommand"));
    run(L"Commands.Start ViewVisualStyleWireframe");
    view(3).camera()->orbit(30, 0);
    const auto turned = view(3).camera()->parameters();
    upperRow().setSizes({300, 900});
    // Qt emits this signal when a handle is dragged but not for setSizes(), so the test emits it
    // to make the new sizes count as the user's.
    Q_EMIT upperRow().splitterMoved(0, 1);

    // The new design shows a single view, and going back to the first design has to restore its
    // four viewports, the turned camera and the active one.
    run(L"SplitView.NewDoc VeltraAssetType");
    const Ks::StrongRef<Ks::Document> other(Ku::SessionMgr::get()->activeAssetSession()->asset()->document());
    EXPECT_EQ(run(L"SplitView.ViewCount"), "The number of visible views is 1\n");
    run(L"SplitView.NextAsset");
    ASSERT_EQ(count(), 4u);
    EXPECT_EQ(view(3).camera()->parameters(), turned);
    EXPECT_EQ(Ku::SplitViewMgr::get()->activeCanvas(), view(3).canvas());
    other->close();

    const auto document = reopen();
    ASSERT_EQ(count(), 4u);
    // The wireframe command was run for viewport 3 alone, so after reopening it has style 3 while
    // its neighbour still has 2. This shows that the style is saved for each viewport.
    EXPECT_EQ(view(3).modelFragment()->renderParams()->visualStyle(), 3);
    EXPECT_EQ(view(2).modelFragment()->renderParams()->visualStyle(), 2);
    // The sizes were set to 300 and 900, a ratio of 3. Asking for more than 2 leaves room for
    // rounding and for a window of another width.
    EXPECT_GT(upperRow().sizes()[1], 2 * upperRow().sizes()[0]);
    run(L"Commands.Start SplitViewResetCmd");
    EXPECT_NEAR(upperRow().sizes()[1], upperRow().sizes()[0], 2);
    EXPECT_LT(view(1).camera()->direction().angleTo({-1, 1, -1}), 1e-6);
    document->close();
}

TEST_F(Viewports, AMenuOverOneOfThemGoesWithItsDesign) {
    // Becomes true only if the timer fires while sendEvent() below is still running, that is, in
    // the event loop of the open menu. The design is then changed underneath this menu.
    bool wasOpen = false;
    // The new design has only one canvas.
    QTimer::singleShot(0, [&] {
        wasOpen = QApplication::activePopupWidget();
        run(L"SplitView.NewDoc VeltraAssetType");
        EXPECT_EQ(count(), 1u);
    });
    // The last canvas is chosen because it is one of those that go when a single one remains.
    GraphicsCanvas* const last = view(3).canvas();
    QContextMenuEvent asked(QContextMenuEvent::Keyboard, {40, 40}, last->mapToGlobal(QPoint(40, 40)));
    QApplication::sendEvent(last, &asked);
    EXPECT_TRUE(wasOpen);
    EXPECT_FALSE(QApplication::activePopupWidget());
}

TEST_F(Viewports, LookingIsNoChangeOfTheDesign) {
    // The constructor has already split the window, so the mark for changes is cleared first and
    // only the three steps below count.
    design->document->clearChange();
    toggle(L"SplitViewWindowSyncCommand", L"SplitViewWindowSyncOnCommand");
    run(L"KuCommands.ViewCameraCmd ViewCameraPerspCommand");
    run(L"Commands.Start SingleViewCmd");
    EXPECT_FALSE(design->document->isDirty());
}

TEST_F(Viewports, BelongToTheDesignWorkspace) {
    auto& session = *Ku::SessionMgr::get()->activeAssetSession();
    const auto own = view(1).camera()->parameters();
    // Makes viewport 0 the active one, while the camera that is compared belongs to viewport 1.
    wheel(0);
    session.activateEnvironment(Ku::EnvironmentDefinitionMgr::get()->find(L"VeltraRenderEnvironment"));
    ASSERT_EQ(count(), 1u);
    // The single view of the other environment shows the camera of viewport 1, even though
    // viewport 0 was active.
    EXPECT_EQ(view(0).camera()->parameters(), own);
    for (const wchar_t* id :
         {L"MultiViewCmd", L"SplitViewCommand", L"ViewEnvCommand", L"ViewVisualStyleCommand"})
        EXPECT_FALSE(isOffered(id));
    EXPECT_FALSE(entry(L"ViewEffectCommand", L"ViewDomeCommand"));
    session.activateEnvironment(Ku::EnvironmentDefinitionMgr::get()->find(L"VeltraSolidEnvironment"));
    ASSERT_EQ(count(), 4u);
    EXPECT_EQ(view(1).camera()->parameters(), own)
        << "the viewport must keep its own camera, even if another viewport was active";
}

TEST_F(Viewports, SynchronizingLinesThemUpAndKeepsTheOwnCamera) {
    const double fitted = view(2).getPixelSize();
    view(1).camera()->orbit(40, 10);
    const auto own = view(1).camera()->parameters();
    // Moves the scale of viewport 2 away from the fitted one. Switching the synchronization on
    // must bring it back to within 2 percent, and must not touch the turned camera of viewport 1.
    wheel(2);
    toggle(L"SplitViewWindowSyncCommand", L"SplitViewWindowSyncOnCommand");
    EXPECT_NEAR(view(2).getPixelSize(), fitted, fitted * 0.02);
    EXPECT_EQ(view(1).camera()->parameters(), own);
}

TEST_F(Viewports, TheListResetsOneOfThemAndItsButtonGoesBackAndForth) {
    const DrGeVector3d front = view(2).camera()->direction();
    view(0).camera()->orbit(40, 10);
    view(2).camera()->orbit(40, 10);
    const auto other = view(0).camera()->parameters();
    // The list works on the active viewport, so the wheel activates viewport 2. Viewport 0 was
    // turned too and has to stay turned, which shows that only one of them is reset.
    wheel(2);
    auto* const list = control<Ku::ListControl>(L"SplitViewCommand");
    // The handler prepares the list before its entries are read. The entry at index 1 gives the
    // active viewport its former direction back.
    list->handler()->onPrepareList();
    list->choose(list->items().at(1));
    EXPECT_LT(view(2).camera()->direction().angleTo(front), 1e-6);
    EXPECT_EQ(view(0).camera()->parameters(), other);

    // Without an argument the command goes from four viewports to one; with viewType it shows the
    // layout that is named there.
    run(L"Commands.Start SplitViewCommand");
    EXPECT_EQ(count(), 1u);
    run(L"Commands.Start SplitViewCommand viewType string::MultiViewCmd");
    EXPECT_EQ(count(), 4u);
}

TEST_F(Viewports, OpenAsSavedWhileAnotherDesignShowsFour) {
    run(L"KuCommands.ViewCameraCmd ViewCameraOrthoCommand");
    // Viewport 3 gets another projection than viewport 1, so that viewports which are mixed up on
    // opening are noticed.
    Ku::SplitViewMgr::get()->activeCanvas(view(3).canvas());
    run(L"KuCommands.ViewCameraCmd ViewCameraPerspCommand");
    const DrGeVector3d front = view(2).camera()->direction();
    run(L"SplitView.NewDoc VeltraAssetType");
    const Ks::StrongRef<Ks::Document> other(Ku::SessionMgr::get()->activeAssetSession()->asset()->document());
    run(L"Commands.Start MultiViewCmd");
    // The file is opened while the other design is showing four viewports of its own, and these
    // must not influence the layout that is read from the file.
    const auto document = reopen();
    ASSERT_EQ(count(), 4u);
    EXPECT_LT(view(2).camera()->direction().angleTo(front), 1e-6);
    EXPECT_EQ(view(1).camera()->projection(), Ks::Scene::EProjection::orthographic);
    EXPECT_EQ(view(3).camera()->projection(), Ks::Scene::EProjection::perspective);
    document->close();
    other->close();
}

TEST_F(Viewports, ScriptsCopyAndShareTheCamera) {
    run(L"SplitView.CopyCamera");
    EXPECT_EQ(view(3).camera()->parameters(), view(1).camera()->parameters());
    run(L"SplitView.ShareCamera");
    // The cameras are compared again after a turn, because parameters that were merely copied once
    // would now differ.
    view(1).camera()->orbit(20, 20);
    EXPECT_EQ(view(3).camera()->parameters(), view(1).camera()->parameters());
    run(L"Commands.Start SplitViewResetCmd");
    // This compares the camera objects and not their parameters: the reset must end the sharing,
    // even if both cameras should look alike.
    EXPECT_NE(view(3).camera(), view(1).camera());

    EXPECT_EQ(Ks::TextCommandMgr::get()->executeCommand(L"SplitView.ResetLayout 3x3").code, 1);
    const auto own = view(1).camera()->parameters();
    // The single view goes on with the camera of viewport 1, and the settings of the design must
    // no longer hold any viewports.
    run(L"SplitView.DefaultLayout");
    EXPECT_EQ(view(0).camera()->parameters(), own);
    EXPECT_TRUE(settings().diplayViewPorts().empty());
    EXPECT_TRUE(isOffered(L"MultiViewCmd"));
}

TEST_F(Viewports, ARecordingGoesToTheOneInWhichTheUserWorked) {
    const auto own = view(1).camera()->parameters();
    const auto file = Tests::newFolder() / "script.txt";
    Ks::TranscriptMgr::get()->startRecording(file);
    wheel(2);
    Ks::TranscriptMgr::get()->endRecording();
    const auto there = view(2).camera()->parameters();
    // Both the camera of viewport 2 and the active viewport are changed before the replay. A
    // recording that simply went to the active viewport would move viewport 1 and leave viewport 2
    // turned.
    view(2).camera()->orbit(50, 50);
    Ku::SplitViewMgr::get()->activeCanvas(view(1).canvas());
    Ks::Status status;
    Ks::TranscriptMgr::get()->replay(file, status);
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    EXPECT_EQ(view(2).camera()->parameters(), there);
    EXPECT_EQ(view(1).camera()->parameters(), own);
}

TEST_F(Viewports, TheDefaultLayoutStillShowsTheDesignAsItWasSeen) {
    // Searches from the window of canvas at each call, so canvas must point to an existing one.
    // That is why it is set again after the layout was reset.
    const auto browser = [this] { return canvas->window()->findChild<QWidget*>("BrowserPalette"); };
    canvas = view(1).canvas();
    const auto own = view(1).camera()->parameters();
    const int width = browser()->width();
    run(L"KuCommands.ResetToDefaultLayoutCommand");
    ASSERT_EQ(count(), 1);
    EXPECT_EQ(view(0).camera()->parameters(), own);
    canvas = view(0).canvas();
    EXPECT_NEAR(browser()->width(), width, 20);
    EXPECT_EQ(Ku::SplitViewMgr::get()->activeCanvas(), view(0).canvas());
}

TEST_F(Viewports, AChosenOrbitTurnsTheViewportUnderTheMouse) {
    run(L"Commands.Start FreeOrbitCommand");
    // From here on camera() is that of viewport 2, the one under the mouse, while viewport 1 is
    // watched for unwanted turns.
    canvas = view(2).canvas();
    const auto own = view(1).camera()->parameters(), front = camera().parameters();
    mouse(Ku::MouseScript::move, at(1, 1));
    drag(at(1, 1), at(4, 1), Qt::LeftButton);
    EXPECT_GT(camera().direction().angleTo(front.direction()), 0.1);
    EXPECT_EQ(view(1).camera()->parameters(), own);

    run(L"KuCommands.EnableAdaptiveSnapCmd");
    const DrGeVector3d up = camera().parameters().upright();
    // Seen from the origin of at(), the drag goes from 45 degrees to about 22 degrees at a nearly
    // constant distance of 6.7. It thus follows the ring by about 23 degrees, and the nearest
    // multiple of 5 is 25.
    const QPoint ring = at(4.714, 4.714);
    mouse(Ku::MouseScript::move, ring);
    drag(ring, at(6.2, 2.5), Qt::LeftButton);
    EXPECT_NEAR(camera().parameters().upright().angleTo(up), 25 * M_PI / 180, 1e-6)
        << "a drag by 23 degrees must turn the view by 25, since the steps are 5 degrees";
}

TEST_F(Viewports, EachCommandCanBeStartedWhileAnotherOneRuns) {
    // Each of these is started on top of each of the four commands below, which gives 52 pairs.
    constexpr const wchar_t* others[] = {L"SingleViewCmd",
                                         L"MultiViewCmd",
                                         L"SplitViewResetCmd",
                                         L"FindInWindow",
                                         L"FindInBrowser",
                                         L"RestoreCameraCommand NamedViewName string::HOME",
                                         L"ViewColorCyclingToggleCmd",
                                         L"ViewEnvCommand CmdId string::ViewEnvNightCommand",
                                         L"ViewVisualStyleWireframe",
                                         L"EnableAdaptiveSnapCmd",
                                         L"LookAtCommand",
                                         L"AddNamedViewCommand",
                                         L"SetSnapValueCmd"};
    auto* const manager = Ku::CommandMgr::getActiveCommandManager(-1);
    settings().groundPlaneOffset(1);
    for (const Ks::IString first :
         {L"GroundPlaneOffsetCommand", L"DefineGridCmd", L"FreeOrbitCommand", L"LookAtCommand"}) {
        for (const Ks::IString other : others) {
            SCOPED_TRACE(Ks::ToHString(first + L", " + other));
            // Clears what the previous pair has left running, so that the stack examined below
            // belongs to this pair alone.
            manager->cancelAll();
            run(L"Commands.Start " + first);
            const auto started = Ks::TextCommandMgr::get()->executeCommand(L"Commands.Start " + other);
            EXPECT_EQ(started.code, other.starts_with(L"Find") ? 1 : 0) << "nothing is selected";
            Ku::MouseScript::play(*view(0).canvas(), Ku::MouseScript::move, {30, 30});
            const bool isCamera = first.ends_with(L"OrbitCommand") || first == L"LookAtCommand";
            // Two commands end whichever command runs before them. The camera commands also give
            // way to a restored camera and to LookAtCommand: after FreeOrbitCommand, LookAtCommand
            // ends it, but after DefineGridCmd the grid command stays.
            const bool ends = other == L"AddNamedViewCommand" || other == L"SetSnapValueCmd" ||
                              (isCamera && (other.starts_with(L"Restore") || other == L"LookAtCommand"));
            const auto stack = manager->interactiveCommands();
            // Only the front of the stack is examined, so the first command counts as staying even
            // while the second one runs on top of it.
            const bool stays = !stack.empty() && stack.front()->commandDefinition()->id() == first;
            // With LookAtCommand twice, the former run ends but the new one has the same id, so
            // the front still matches. The second condition allows for this.
            EXPECT_EQ(stays, !ends || first == other);
            manager->cancelAll();
            // A command may suspend the selection while it runs, and cancelling has to give it
            // back.
            EXPECT_FALSE(Ku::SessionMgr::get()->activeAssetSession()->selectionManager()->isSuspended());
        }
    }
}
