/*
 * Runs the dialogs for the grid, the ground offset and snapping, and compares what the view shows
 * with what the settings keep. Input shows in the view at once, but reaches the settings only when
 * the dialog is accepted. Lengths typed without a unit are millimetres here, while the values read
 * back are centimetres.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "Tests/UI/Commands/Canvas/Views/ViewsOnCanvas.h"
#include "UI/Client/Canvas/GroundMarks.h"
#include "UI/Client/Canvas/SnapAndGridManager.h"
#include "UI/Client/Framework/CommandMgr.h"

#include <QtGui/QPainter>

using Tests::run;

class GridAndGround : public Tests::ViewsOnCanvas {
protected:
    // Leaves the dialog open, so the caller decides whether to commit or cancel.
    static void fixTheGrid(const wchar_t* spacing) {
        run(L"KuCommands.DefineGridCmd");
        enter(L"FixedInput", L"true");
        enter(L"GridSpacingInput", spacing);
        enter(L"GridsubdivisionsInput", L"4");
    }
    /// Pulls the arrow up by this many centimetres, seen from the front. Cancels the dialog of the last call.
    double pullGround(double by) {
        Ku::CommandMgr::getActiveCommandManager(-1)->cancelAll();
        run(L"Camera.Set 0,-50,0 0,0,0 0,0,1 0.1 1000 20 20 1");
        run(L"Commands.Start GroundPlaneOffsetCommand");
        run(L"Commands.SetInput GroundPlaneOffsetAdaptiveInput false");
        const QPoint grip = Ku::GroundManipulator::arrow(*canvas).center().toPoint();
        // The difference of the two at() points turns centimetres into pixels, so the drag may
        // start wherever the arrow stands. The dialog stays open afterwards.
        drag(grip, grip + at(0, by) - at(0, 0), Qt::LeftButton);
        return shown().groundPlaneOffset();
    }
};

TEST_F(GridAndGround, GridSettingsShowAtOnceAndCancelTakesThemBack) {
    fixTheGrid(L"2 in");
    EXPECT_DOUBLE_EQ(shown().gridSpacing(), 5.08);
    // A spacing of zero is refused: the commit fails and the last valid value, 2 in = 5.08 cm,
    // stays in the view.
    enter(L"GridSpacingInput", L"0");
    EXPECT_FALSE(dialog()->commit());
    EXPECT_DOUBLE_EQ(shown().gridSpacing(), 5.08);
    enter(L"ReferenceNumbers", L"true");
    EXPECT_TRUE(shown().gridNumbers());
    dialog()->cancelAndEndCommand();
    EXPECT_EQ(shown().gridSpacing(), 0);
    EXPECT_FALSE(shown().gridNumbers());

    fixTheGrid(L"30");
    ASSERT_TRUE(dialog()->commit());
    EXPECT_DOUBLE_EQ(shown().gridSpacing(), 3);
    // In inches the spacing is 2.54 and not the 3 just set, which stays with the metric units.
    settings().activeUnitSystem(L"in");
    EXPECT_DOUBLE_EQ(shown().gridSpacing(), 2.54) << "each unit system must have its own grid spacing";
}

TEST_F(GridAndGround, FromTheSideOnlyTheAxisAcrossHasNumbers) {
    run(L"KuCommands.DefineGridCmd");
    enter(L"ReferenceNumbers", L"true");
    // Paints only the numbers on a white image, so differences in the model or background cannot
    // affect the comparison.
    const auto numbersFrom = [&](const std::wstring& eye) {
        run(L"Camera.Set " + eye + L" 0,0,0 0,0,1 0.1 1000 200 200 1");
        QImage numbers(canvas->size(), QImage::Format_RGB32);
        numbers.fill(Qt::white);
        QPainter painter(&numbers);
        Ku::paintGridNumbers(painter, *canvas);
        painter.end();
        return numbers;
    };
    const QImage front = numbersFrom(L"0,-50,0");
    EXPECT_EQ(numbersFrom(L"50,0,0"), front);
    EXPECT_NE(numbersFrom(L"50,-50,50"), front);
}

TEST_F(GridAndGround, TheGroundIsDraggedAndOnlyKeptWhenAccepted) {
    EXPECT_NEAR(pullGround(3), 3, 0.1);
    EXPECT_EQ(settings().groundPlaneOffset(), 0);
    // The camera command runs on top of the open ground dialog, and starting the grid dialog then
    // has to accept the offset.
    run(L"Commands.Start PanCommand");
    run(L"KuCommands.DefineGridCmd");
    EXPECT_NEAR(settings().groundPlaneOffset(), 3, 0.1)
        << "another dialog must keep the value, even while a camera command runs";
    settings().groundPlaneOffset(0);

    const auto recording = Tests::newFolder() / "ground.txt";
    ASSERT_TRUE(Ks::TranscriptMgr::get()->startRecording(recording).isOk());
    pullGround(3);
    dialog()->commit();
    Ks::TranscriptMgr::get()->endRecording();
    const double recorded = settings().groundPlaneOffset();
    // Back to zero, so the offset found after the replay can only come from the recording.
    settings().groundPlaneOffset(0);
    Ks::Status status;
    Ks::TranscriptMgr::get()->replay(recording, status);
    EXPECT_NEAR(settings().groundPlaneOffset(), recorded, 1e-6) << *Ks::FileUtil::readTextFile(recording);
    // The accepted 3 plus a pull of 2 gives 5. Cancelling then returns to 3.
    EXPECT_NEAR(pullGround(2), 5, 0.1) << "the arrow must start at the current offset";
    dialog()->cancelAndEndCommand();
    EXPECT_NEAR(shown().groundPlaneOffset(), 3, 0.1);
    run(L"Commands.Start GroundPlaneOffsetCommand");
    enter(L"GroundPlaneOffsetAdaptiveInput", L"true");
    dialog()->commit();
    EXPECT_EQ(settings().groundPlaneOffset(), 0);
    run(L"Commands.Start UndoCommand");
    EXPECT_NEAR(shown().groundPlaneOffset(), 3, 0.1);
}

TEST_F(GridAndGround, DraggingKeepsToIncrementsAndToTheGrid) {
    run(L"KuCommands.SetSnapValueCmd");
    enter(L"SnapFixedInput", L"true");
    enter(L"LinearSnapValueInput", L"20");
    enter(L"RotationalSnapValueInput", L"-1");
    ASSERT_TRUE(dialog()->commit());
    EXPECT_EQ(Ku::Inference::SnapAndGridManager::get()->angleSnapIncrement(), 5)
        << "the invalid value must be ignored";
    // The increment is set but not switched on yet, so the drag stays free.
    EXPECT_NEAR(pullGround(3.4), 3.4, 0.1);

    auto* const box = control<Ku::CheckboxControl>(L"ToggleIncrementalMoveCmd");
    run(L"KuCommands.EnableAdaptiveSnapCmd");
    EXPECT_EQ(box->value(), 1);
    EXPECT_EQ(runningId(), L"GroundPlaneOffsetCommand");
    // The increment is 20 mm = 2 cm: 3.4 / 2 = 1.7 rounds to 2 steps, which is 4 cm.
    EXPECT_EQ(pullGround(3.4), 4);
    dialog()->cancelAndEndCommand();

    fixTheGrid(L"120");
    dialog()->commit();
    toggle(L"ViewLayoutGridCommand", L"ToggleGridSnapCommand");
    EXPECT_EQ(pullGround(3.4), 3);
}
