/*
 * Photographs small scenes with the path tracer and compares chosen pixels with values that can be
 * worked out by hand, then sends whole jobs through the batch renderer. The tracing tests start
 * from ballOf, change the shot and read the picture through lightAt or its alpha. The batch tests
 * share one manager that works in the background, so they wait for a status before they look at
 * results. Their fixture shuts the manager down after each test, while the design is still open.
 */
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Scene/BatchRender/SceneFile.h"
#include "Platform/Scene/Photo/PathTracer.h"
#include "Tests/Support/Designs.h"
#include "Tests/Support/RenderJobs.h"

#include <QtCore/QTemporaryFile>
#include <QtGui/QImageReader>

using namespace Ks;
using namespace Ks::Scene;
using namespace Ks::BatchRender;
using namespace Tests;

namespace {

/// A ball of radius 1 above the origin, seen from the front, with equal light from all sides.
Shot ballOf(const Appearance& appearance) {
    // Half a circle as pairs of radius and height, from (0, 0) over (1, 1) at i = 8 to (0, 2). The
    // ends get a radius of exactly 0, because the computed sine of pi is a tiny number instead.
    std::vector<std::array<double, 2>> outline;
    for (int i = 0; i <= 16; ++i)
        outline.push_back(
            {i % 16 ? std::sin(i * std::numbers::pi / 16) : 0, 1 - std::cos(i * std::numbers::pi / 16)});
    Progress progress;
    Shot shot = SceneFile{{{Shapes::revolved(outline, 32), {}, appearance}}}.stage(progress);
    shot.ground.reset();
    // 24 pixels show 3 units, so the ball is about 16 pixels wide and pixel (12, 12) lies at its
    // middle.
    shot.camera = {.position = {0, -9, 1}, .target = {0, 0, 1}, .up = {0, 0, 1}, .extentsWidth = 3};
    shot.size = {24, 24};
    const Vec even(0.5f, 0.5f, 0.5f);
    shot.sky = {even, even, even, {}, even, even};
    return shot;
}

QImage photographOf(const Shot& shot, int samples, float noiseReduction = 0) {
    return PathTracer::photograph(shot, samples, noiseReduction, Progress(), [](double) {});
}

double lightAt(const QImage& picture, int x, int y) {
    return linearOf({float(picture.pixelColor(x, y).redF()), 0, 0}).x;
}

TEST(PathTracing, WhatSwallowsNoLightDisappearsUnderEvenLight) {
    // The numbers are tolerances: mirrors and coats are approximations, and lose some light at the outline.
    const std::pair<Appearance, double> cases[] = {{{Appearance::diffuse}, 0.01},
                                                   {{Appearance::metal, 0.05f}, 0.04},
                                                   {{Appearance::glass}, 0.04},
                                                   {{Appearance::glossy, 0.2f}, 0.1}};
    for (const auto& [appearance, tolerance] : cases) {
        const QImage picture = photographOf(ballOf(appearance), 128);
        // Pixels beside the ball show the sky's 0.5 directly. A ball that returns the whole light
        // shows 0.5 too, so the ratio is 1 in both places.
        for (int i = 0; i < 24 * 24; ++i)
            ASSERT_NEAR(lightAt(picture, i % 24, i / 24) / 0.5, 1, tolerance)
                << appearance.kind << " at " << i;
    }
    EXPECT_NEAR(lightAt(photographOf(ballOf({Appearance::diffuse, 1, {0.5f, 0, 0}}), 4), 12, 12), 0.25,
                0.005);
}

TEST(PathTracing, ALampGivesItsLightOnceHoweverItIsFound) {
    Shot shot = ballOf({});
    // The lamp is straight in front, with a half-angle of 0.6 and a brightness of 2, which gives 2
    // x 0.319 = 0.638. Counted both when aimed at and when hit by chance, it would give about
    // 1.28.
    shot.sky = {.lamps = {{{0, -1, 0}, std::cos(0.6f), {2, 2, 2}}}};
    EXPECT_NEAR(lightAt(photographOf(shot, 256), 12, 12), 2 * std::pow(std::sin(0.6), 2), 0.02);
}

TEST(PathTracing, TheGroundShowsNothingButASoftShadow) {
    Shot shot = ballOf({Appearance::diffuse, 1, {}});
    shot.ground = 0;
    // The lamp stands 45 degrees high on the left, so the shadow on the ground reaches from about
    // x = -0.4 to 2.4, with a soft edge.
    shot.sky.lamps = {{Vec(-1, 0, 1).unit(), std::cos(0.3f), {20, 20, 20}}};
    shot.camera = {.position = {0, 0, 9}, .up = {0, 1, 0}, .extentsWidth = 12};
    shot.size = {48, 48};
    shot.transparentBackground = true;
    const QImage picture = photographOf(shot, 64, 1);
    // 48 pixels show 12 units, so a unit is 4 pixels: x = 1.5 is column 30, inside the shadow, and
    // x = 2.6 is column 34, at its soft edge.
    const auto covered = [&](double x) { return qAlpha(picture.pixel(24 + int(x * 4), 24)); };
    EXPECT_EQ(covered(0), 255);
    EXPECT_GT(covered(1.5), 80);
    EXPECT_LT(covered(2.6), covered(1.5) - 20);
    EXPECT_GT(covered(2.6), covered(-2.6) + 2);
    EXPECT_LT(covered(-5.5), 4);
}

TEST(PathTracing, APictureIsTheSameInStepsInBandsAndAtOnce) {
    Shot shot = ballOf({Appearance::glossy, 0.3f, {0.8f, 0.2f, 0.1f}});
    shot.sky = Sky::of(L"Studio", {0, 0, 1}, shot.camera);
    shot.size = {24, 80};
    PathTracer steps(shot), band(shot, 20, 60);
    steps.expose(1);
    steps.expose(4);
    band.expose(5);
    EXPECT_EQ(steps.picture(1), photographOf(shot, 5, 1));
    // Row n of the band is row 20 + n of the whole picture. The first Film::reach rows are left
    // out, because the band lacks the neighbouring rows above them.
    EXPECT_EQ(band.picture(1).copy(0, Film::reach, 24, 8), steps.picture(1).copy(0, 20 + Film::reach, 24, 8));
    // Without this, the comparisons above would also pass if noise reduction did nothing.
    EXPECT_NE(steps.picture(1), steps.picture(0));
}

class BatchRendering : public testing::Test {
protected:
    ~BatchRendering() override { manager().shutDown(); }
    static BatchRenderManager& manager() { return *BatchRenderManager::get(); }
    HString finished(const JSONNode& job) {
        const HString id = dispatchRender(job, status);
        waitUntil([&] { return renderStatus(id) == "Complete"; });
        return id;
    }

    Design design;
    Status status;
};

TEST_F(BatchRendering, EachFormatComesOutAtTheAskedSizeAndTheSameJobGivesTheSamePicture) {
    for (const HString format : {"PNG", "JPEG", "TIFF", "PNG_ALPHA", "TIFF_ALPHA"}) {
        const HString id = finished(renderJob(40, 30, format.c_str()));
        const auto file = newFolder() / ("saved" + manager().imageFileExtension(id));
        ASSERT_TRUE(manager().saveImageToFile(id, file).isOk()) << format;
        QImageReader reader(toQString(file.string()));
        // The content decides instead of the extension, so a file in the wrong format can't pass
        // by its name.
        reader.setDecideFormatFromContent(true);
        EXPECT_TRUE(format.starts_with(reader.format().toUpper().toStdString())) << format;
        const QImage image = reader.read();
        EXPECT_EQ(image.size(), QSize(40, 30)) << format;
        EXPECT_EQ(qAlpha(image.pixel(0, 0)) < 9, format.ends_with("_ALPHA")) << format;
        const QColor knob = image.pixelColor(24, 13);
        EXPECT_GT(knob.red(), knob.blue() + 40) << format;
        EXPECT_EQ(QImage(manager().saveImageToTempFile(id)->fileName()).size(), image.size());
    }
    const HString first = JSONNode(manager().list("knobs"))[4]["JobInfo"]["JobId"].asHString();
    EXPECT_EQ(FileUtil::readTextFile(manager().imageFile(first)),
              FileUtil::readTextFile(manager().imageFile(finished(renderJob(40, 30)))));
    EXPECT_EQ(manager().list("another design"), "[]");
    {
        const LocalServiceActor somebodyElse("somebody else");
        EXPECT_EQ(manager().list("knobs"), "[]")
            << "local renderings are only listed for the user who made them";
    }
    // Nobody can create folders in /proc, not even root, so this save must fail.
    EXPECT_TRUE(manager().saveImageToFile(first, "/proc/nowhere/image.png").isError());
}

TEST_F(BatchRendering, AbsurdAndIncompleteJobsAreRefusedWithAReason) {
    const std::pair<JSONNode, const wchar_t*> cases[] = {{renderJob(100000, 30), L"100000 x 30"},
                                                         {renderJob(40, 0), L"40 x 0"},
                                                         {renderJob(40, 30, "GIF"), L"image format"},
                                                         {JSONNode(), L"lacks"}};
    for (const auto& [job, reason] : cases) {
        // The reason of the previous case could otherwise satisfy the next search.
        status.clear();
        EXPECT_EQ(dispatchRender(job, status), "");
        EXPECT_NE(status.toString().find(reason), IString::npos) << ToHString(status.toString());
    }
    auto damaged = std::make_unique<TemporaryFile>("spd");
    FileUtil::writeFile(damaged->path(), "no scene");
    // The job description is valid, so dispatching works, and the bad scene shows only later, as a
    // failed rendering.
    const HString id = manager().dispatch(std::move(damaged), renderJob(8, 8).stringify(), status = {});
    waitUntil([&] { return renderStatus(id) == "Failed"; });
}

TEST_F(BatchRendering, ACancelledOrDeletedJobMakesWayForTheNext) {
    const HString first = dispatchRender(renderJob(900, 4000), status);
    const HString second = dispatchRender(renderJob(900, 4000), status);
    waitUntil([&] { return renderStatus(first) == "Rendering"; });
    EXPECT_EQ(renderStatus(second), "Queued");
    EXPECT_TRUE(manager().stop(first));
    waitUntil([&] { return renderStatus(second) == "Rendering"; });
    manager().remove(second);
    // The small job can only finish if the removed one no longer blocks the queue. Stopping a job
    // that is already complete returns false.
    EXPECT_FALSE(manager().stop(finished(renderJob(8, 8))));
    EXPECT_EQ(renderStatus(first), "Canceled");
    EXPECT_EQ(manager().saveImageToTempFile(first), nullptr);
    EXPECT_FALSE(manager().exists(second) || std::filesystem::exists(manager().folder() / second));
}

TEST_F(BatchRendering, JobsThatAKillInterruptedFailOrGoOn) {
    const auto leave = [](const HString& id, const HString& more, int attempts) {
        std::filesystem::create_directories(BatchRenderManager::folder() / id);
        FileUtil::writeFile(BatchRenderManager::folder() / id / "job.json",
                            "{" + more + R"("JobInfo": {"JobStatus": "Rendering", "JobId": ")" + id +
                                R"(", "Attempts": )" + std::to_string(attempts) + "}}");
    };
    leave("local", "", 1);
    leave("cloud", R"("StoredVersion": "gone",)", 1);
    leave("fatal", R"("StoredVersion": "gone",)", 3);
    // An interrupted job without a StoredVersion fails. With one it is queued again, unless it has
    // already had three attempts. The status shows this before resume is called.
    EXPECT_EQ(renderStatus("local"), "Failed");
    EXPECT_EQ(renderStatus("fatal"), "Failed");
    EXPECT_EQ(renderStatus("cloud"), "Queued");
    manager().resume();
    waitUntil([&] { return renderStatus("cloud") == "Failed"; });
}

}  // namespace
