/*
 * Tests pictures of the canvas from command to result: saving an image file, choosing its size in
 * the dialog, rendering in the canvas itself, and leaving the program during a rendering. The
 * fixtures build on a design on the canvas and subscribe to snapshot or progress events, whose
 * data they keep in members for the tests to read. Rendering goes on beside the test, so the tests
 * wait for reported iterations and the paused state before they compare. Render settings, options
 * and scripted answers are singletons reached through get().
 */
#include "Platform/Base/Base64.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Tests/Support/RenderJobs.h"
#include "Tests/UI/Commands/Support/DesignOnCanvas.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Commands/Application/Exit/ExitApplicationCommand.h"
#include "UI/Commands/Render/Capture/QTSaveAsImageOptionsDlg.h"
#include "UI/Commands/Render/Capture/SnapshotEvents.h"
#include "UI/Commands/Render/InCanvas/QtInCanvasRenderController.h"
#include "UI/Commands/Render/InCanvas/QtInCanvasRenderProgressIndicator.h"

#include <QtTest/QSignalSpy>
#include <QtTest/QTest>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QLineEdit>

using namespace Ks;
using namespace Ku;
using namespace Ku::Commands;
using namespace Tests;

namespace {

class CaptureImage : public DesignOnCanvas, protected SnapshotEventSite {
protected:
    // The options form one quoted argument and the path another, so blanks inside them don't split
    // them. If the file is an absolute path, the / operator drops the folder and uses that path
    // alone.
    TextCommandResult capture(const IString& options, const std::filesystem::path& file) {
        return TextCommandMgr::get()->executeCommand(L"KuCommands.SaveAsImageCmd \"" + options + L"\" " +
                                                     Strings::quote(ToIString(folder / file)));
    }
    QImage written(const char* name) const { return QImage(toQString((folder / name).string())); }
    void snapshotTaken(SnapshotEvent& event) override { snapshot.reset(event.payload); }

    const std::filesystem::path folder = newFolder();
    JSONNode snapshot;
};

TEST_F(CaptureImage, WritesTheAskedSizeFormatAndBackground) {
    const QSize view = canvas->size();
    EXPECT_EQ(capture(L"60 0 false true", "a.TIF").code, 0);
    // A height of 0 is derived from the shape of the view: a view of 800 x 600 would give 60 x 45.
    EXPECT_EQ(written("a.TIF").size(), QSize(60, view.height() * 60 / view.width()));
    EXPECT_EQ(qAlpha(written("a.TIF").pixel(0, 0)), 0);
    EXPECT_EQ(capture(L"40  30 true true", "b.jpg").code, 0);
    // JPEG is lossy, so a value close to 255 is enough for white.
    EXPECT_GT(qGray(written("b.jpg").pixel(0, 0)), 245)
        << "transparent areas must be white in a format without transparency";
    EXPECT_EQ(capture(L"40 30 false false", "c.jpeg").code, 0);
    // What follows the last dot, here "2" and below "C", is no image format. It stays part of the
    // name and .png is appended, whereas the gif ending below is refused.
    EXPECT_EQ(capture(L"40 30 false false", "Lamp 1.2").code, 0);
    EXPECT_EQ(capture(L"40 30 false false", "Lamp Rev.C").code, 0);
    for (const char* file : {"c.jpeg", "Lamp 1.2.png", "Lamp Rev.C.png"})
        EXPECT_EQ(qAlpha(written(file).pixel(0, 0)), 255) << file;
    EXPECT_EQ(capture(L"40 30 false false", "c.gif").code, 1) << "no picture can be written in this format";
    // The captures above passed false as their third option, yet the view must keep its own
    // anti-aliasing.
    EXPECT_TRUE(canvas->view()->modelFragment()->renderParams()->antiAliasing());

    // Refused are a missing fourth option, a width that isn't a number and a width that is too
    // large.
    for (const wchar_t* options : {L"40 30 true", L"wide 30 true true", L"90000 30 true true"})
        EXPECT_EQ(capture(options, "d.png").code, 1) << ToHString(options);
    EXPECT_FALSE(std::filesystem::exists(folder / "d.png"));
    // This absolute path replaces the test's folder. No directory can be created under /proc, so
    // the writing itself fails.
    EXPECT_EQ(capture(L"40 30 false false", "/proc/nowhere/e.png").code, 1);
}

TEST_F(CaptureImage, HandsASnapshotToAPage) {
    // The subscription comes first, because the snapshot arrives as an event and is read right
    // after the command returns.
    SnapshotEventSource::get()->subscribe(this);
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    context.argumentsFromJSON(JSONNode(
        R"({"CaptureImageOptions": "32 24 false false", "GetImageDataOnly": true, "SendBase64Image": true})"));
    EXPECT_TRUE(command(L"SaveAsImageCommand")->executeCommand(context).isOk());
    const HString prefix = "data:image/png;base64,", data = snapshot["imageData"].asHString();
    // The test must end here if the prefix is missing, since substr() throws when the text is
    // shorter than the prefix.
    ASSERT_TRUE(data.starts_with(prefix));
    EXPECT_EQ(
        QImage::fromData(QByteArray::fromStdString(Base64::fromBase64(data.substr(prefix.size())))).size(),
        QSize(32, 24));
    // remove() returns true only if the file existed, so this proves that a local file was written
    // and also deletes it.
    EXPECT_TRUE(std::filesystem::remove(snapshot["localFilePath"].asHString()));
}

TEST_F(CaptureImage, TheDialogConvertsInchesKeepsTheShapeAndRemembers) {
    // The canvas is twice as wide as it is high, and the custom sizes below must keep this shape.
    canvas->resize(1600, 800);
    // German numbers have a comma. The dialog must accept it as well as the dot.
    QLocale::setDefault(QLocale::German);
    const auto restore = qScopeGuard([] { QLocale::setDefault(QLocale::system()); });
    SaveAsImageOptions options;
    // The dialog writes each change into the options at once, so this can be read while it is
    // still open.
    const auto size = [&] { return QSize(options.width, options.height); };
    {
        const QTSaveAsImageOptionsDlg dialog(&options);
        const auto edit = [&](const char* name) { return dialog.findChild<QLineEdit*>(name); };
        const auto type = [&](const char* name, const char* text) {
            // Selecting the old text lets the typed text replace it. Real key clicks are needed
            // because setText() would bypass the field's validator.
            edit(name)->selectAll();
            QTest::keyClicks(edit(name), text);
        };
        EXPECT_EQ(size(), QSize(1600, 800));
        auto* const sizes = dialog.findChild<QComboBox*>("comboBoxSize");
        sizes->setCurrentText("1920 x 1080 (16:9)");
        EXPECT_EQ(size(), QSize(1920, 1080));
        EXPECT_FALSE(edit("lineEditWidth")->isEnabled());
        EXPECT_EQ(edit("lineEditWidth")->text() + "x" + edit("lineEditHeight")->text(), "1920x1080");
        sizes->setCurrentText("Custom...");
        type("lineEditWidth", "9999");
        EXPECT_EQ(edit("lineEditWidth")->text(), "999");
        type("lineEditWidth", "800");
        dialog.findChild<QComboBox*>("comboBoxWidthUnit")->setCurrentText("Inches");
        // The resolution is still 72 pixels per inch here: 800 / 72 = 11.11.
        EXPECT_EQ(edit("lineEditWidth")->text(), "11.11");
        type("lineEditReso", "300");
        type("lineEditWidth", "99");
        // At 300 pixels per inch, 9 inches are 2700 pixels, but 99 would be 29700, so the second
        // digit is refused.
        EXPECT_EQ(edit("lineEditWidth")->text(), "9")
            << "the dialog must refuse digits that make the image too large";
        // The height is half the width and is shown with a dot, whichever separator was typed. The
        // last pair leaves 2.5 x 1.25 inches for the check of the second dialog.
        for (const auto& [width, height] : {std::pair("3,5", "1.75"), std::pair("2.5", "1.25")}) {
            type("lineEditWidth", width);
            EXPECT_EQ(edit("lineEditHeight")->text(), height);
        }
        EXPECT_EQ(options.resolution, 300);
        dialog.findChild<QCheckBox*>("checkBoxTransBgd")->click();
    }
    // The options are reset, so the size below can come only from what the first dialog
    // remembered: 2.5 x 300 = 750 and 1.25 x 300 = 375.
    options = {};
    const QTSaveAsImageOptionsDlg again(&options);
    EXPECT_EQ(size(), QSize(750, 375));
    EXPECT_TRUE(options.transparentBackground);
}

class InCanvasRender : public DesignOnCanvas, protected LXTRenderingProgressEventSite {
protected:
    // Limits and subscription are set before the command starts, so the first picture is already
    // small and short and its iteration 0 is recorded.
    InCanvasRender() {
        Ks::Test::TestMgr::get()->testing(true);  // so the gallery of renderings isn't shown
        settings.resolutionLimit = 0.2f;
        settings.qualityLimit = 0.125f;
        LXTRenderingProgressEventSource::get()->subscribe(this);
        enter(L"VeltraRenderEnvironment");
        run(L"Commands.Start InCanvasRenderCommand");
    }
    static void enter(const wchar_t* workspace) {
        SessionMgr::get()->activeAssetSession()->activateEnvironment(
            EnvironmentDefinitionMgr::get()->find(workspace));
    }
    void renderingProgress(LXTRenderingProgressEvent& event) override {
        if (event.GetIterations() == 0)
            iterations.clear();  // the picture starts again, for example when the window gets its size
        iterations.push_back(event.GetIterations());
    }
    /// The iterations that are reported until the picture is finished.
    std::vector<int> finish() {
        // The paused state alone isn't enough, because it also holds before a new rendering has
        // reported anything.
        waitUntil([&] { return !iterations.empty() && settings.renderState == settings.paused; });
        // The condition is never true, so this just waits a little longer. Iterations beyond the
        // limit or an unwanted restart would then show up in the result.
        waitFor([] { return false; }, 100);
        // Emptying the list makes the next call wait for new iterations instead of returning the
        // old ones.
        return std::exchange(iterations, {});
    }

    Scene::LuxtraceSettings& settings = *Scene::LuxtraceSettings::get();
    std::vector<int> iterations;
    const std::vector<int> fromTheStart{0, 1, 2, 3, 4};
};

TEST_F(InCanvasRender, StopsAtTheChosenQualityAndStartsAgainOnlyForAnotherPicture) {
    EXPECT_EQ(finish(), fromTheStart);
    // The resolution limit scales the picture: a canvas 1000 wide gives a photo 200 wide.
    EXPECT_EQ(canvas->photo()->width(), int(canvas->width() * 0.2f));
    // On a finished picture this begins again at iteration 0 rather than adding to the old result.
    QtInCanvasRenderController::active()->togglePlayPause();
    EXPECT_EQ(finish(), fromTheStart) << "the user may ask for it again";
    // While the canvas is rendering, the dialog must neither take over this stored choice nor
    // overwrite it.
    auto& transparent =
        UIInternalOptionGroup::get()->option<bool>("QTSaveAsImageOptionsDlg_transBackgroundCheck", false);
    transparent(true);
    SaveAsImageOptions captured;
    { const QTSaveAsImageOptionsDlg dialog(&captured); }
    EXPECT_FALSE(captured.transparentBackground);
    EXPECT_TRUE(transparent()) << "the option for ordinary pictures must not change";
    EXPECT_FALSE(isOffered(L"GroundPlaneOffsetCommand"));
    click(at(4, 0));
    canvas->picture();
    EXPECT_EQ(settings.renderState, settings.paused) << "a selection must not restart the rendering";

    // This is a copy, so it keeps the old picture when the canvas replaces its photo.
    const QImage before = *canvas->photo();
    camera().orbit(40, 20);
    // Compared before finish(), because the view must change at once and not just when the new
    // rendering is complete.
    EXPECT_NE(*canvas->photo(), before);
    EXPECT_EQ(finish(), fromTheStart);
    run(L"Graphics.Appearance Plate \"Glass Clear\"");
    EXPECT_EQ(finish(), fromTheStart);

    // With the view locked, orbiting must leave the camera alone, and so there is no reason to
    // render again.
    settings.lockView = true;
    const auto locked = camera().parameters();
    camera().orbit(40, 20);
    canvas->picture();
    EXPECT_EQ(camera().parameters(), locked);
    EXPECT_EQ(settings.renderState, settings.paused);

    EXPECT_EQ(command(L"InCanvasRenderCommand")->info()->name(), L"In-canvas Render Stop");
    // Switching the workspace must end the rendering without the stop command: the command gets
    // its first name back and the photo is gone.
    enter(L"VeltraSolidEnvironment");
    EXPECT_EQ(command(L"InCanvasRenderCommand")->info()->name(), L"In-canvas Render");
    EXPECT_EQ(canvas->photo(), nullptr);
}

TEST_F(InCanvasRender, SettingsActAtOnceAndCancelPutsThemBack) {
    finish();
    run(L"Commands.Start InCanvasRenderSettingsCommand");
    auto* const dialog = InteractiveCommandBaseUtil::activeInteractiveCommand();
    dialog->commandInputSet()->find(L"infoPerformanceSwitch")->valueFromText(L"Fast");
    EXPECT_TRUE(dialog->commandInputSet()->find(L"infoPerformanceSwitchText")->visible());
    waitUntil([&] { return !iterations.empty() && iterations.back() > 4; });  // the fast mode has no limit
    QtInCanvasRenderController::active()->togglePlayPause();
    // Waits for the pause and discards the iterations of the fast mode.
    finish();
    // One late iteration is tolerated after the pause, but a second would mean that the rendering
    // still runs.
    EXPECT_FALSE(waitFor([&] { return iterations.size() > 1; }, 300));
    // Drops such a late iteration, so that finish() below waits for the rendering that the cancel
    // starts.
    iterations.clear();
    dialog->cancelAndEndCommand();
    EXPECT_EQ(settings.performanceMode, settings.advanced);
    EXPECT_EQ(finish().back(), 4);
}

TEST_F(InCanvasRender, EndsWithItsDesign) {
    // The rendering must really be under way before its design is closed.
    waitUntil([&] { return !iterations.empty(); });
    design.reset();
    EXPECT_FALSE(settings.isEnabled());
    EXPECT_EQ(QtInCanvasRenderController::active(), nullptr);
}

TEST(RenderQualityHandle, SnapsToTheMarks) {
    using Indicator = QtInCanvasRenderProgressIndicator;
    // At 171 the quality would be 171 / 240 = 0.7125, but it snaps to the mark 0.75 at 180. 245 is
    // past the end and is held at 1, while 251 is far enough to change the mode too.
    struct {
        // Position along the bar, which is 240 long and begins 4 pixels inside the widget. Quality
        // 0.5 lies at 120, hence the press at 124.
        int to;
        float quality;
        int modeChanges;
    } cases[] = {{100, 100 / 240.0f, 0}, {171, 0.75f, 0}, {245, 1, 0}, {251, 1, 1}, {-50, 0, 0}};
    QApplication::setFont(QFont("Noto Sans", 6));  // short labels, which don't make the bar longer
    for (const auto& [to, quality, modeChanges] : cases) {
        // A new indicator for each case makes every drag begin at 0.5.
        Indicator indicator(nullptr, 0.5f);
        const QSignalSpy chosen(&indicator, &Indicator::qualityLimitchanged),
            mode(&indicator, &Indicator::renderModeChanged);
        QTest::mousePress(&indicator, Qt::LeftButton, {}, {124, 36});
        // Built by hand so that the event reports the left button as held, which makes the move a
        // drag.
        QMouseEvent move(QEvent::MouseMove, QPointF(to + 4, 36), QPointF(), Qt::NoButton, Qt::LeftButton, {});
        QApplication::sendEvent(&indicator, &move);
        QTest::mouseRelease(&indicator, Qt::LeftButton, {}, {124, 36});
        EXPECT_FLOAT_EQ(chosen.value(0).value(0).toFloat(), quality) << to;
        EXPECT_EQ(mode.size(), modeChanges) << to;
    }
}

using LeavingWhileRendering = DesignOnCanvas;

TEST_F(LeavingWhileRendering, AsksBeforeAPictureIsLost) {
    ScriptedAnswers::get()->automated(true);
    Status status;
    // The picture is large so that it is still being rendered while the questions are asked.
    const HString id = dispatchRender(renderJob(4000, 4000), status);
    ScriptedAnswers::get()->add(L"Cancel");
    EXPECT_TRUE(ExitApplicationCmdDef::shouldCancelExitApplication());
    EXPECT_NE(renderStatus(id), "Canceled");
    ScriptedAnswers::get()->add(L"Quit");
    // Quit answers the question about the rendering, but the exit still fails at the next
    // question. The rendering must therefore go on until nothing else can stop the exit.
    EXPECT_TRUE(ExitApplicationCmdDef::shouldCancelExitApplication())
        << "the question about the unsaved design has no answer";
    EXPECT_NE(renderStatus(id), "Canceled");
    // Without the design, the question about the rendering is the only one left, so a single
    // answer lets the program exit and cancels the job.
    design.reset();
    ScriptedAnswers::get()->add(L"Quit");
    EXPECT_FALSE(ExitApplicationCmdDef::shouldCancelExitApplication());
    EXPECT_EQ(renderStatus(id), "Canceled");
}

}  // namespace
