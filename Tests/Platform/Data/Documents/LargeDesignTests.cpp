/*
 * Checks that big meshes survive joining, storing, cancelled work and background copies. A
 * generated cube gives joinTriangles input whose result can be counted by hand, a STEP part gives
 * faces and normals that follow from its measures, and a finely divided ring goes through
 * DesignFile and AutoSaveController. The ring tests take their document, plate and file from
 * LargeDesigns, which is set up anew for each test. The backup test also works on the recovery
 * folder that the controller shares with AutoSaveOptionsGroup.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/MeshFile.h"
#include "Platform/Data/Documents/Translator.h"
#include "Platform/Data/Documents/Triangles.h"
#include "Tests/Support/Designs.h"
#include "Tests/Support/Solids.h"
#include "Tests/Support/TestSupport.h"

#include <random>

using namespace Ks;

namespace {

/// A cube whose sides are divided into squares. Its triangles are shuffled, some coordinates are negative
/// zeros, and one triangle has no area.
Triangles shuffledCube(int cuts) {
    using Point = std::array<float, 3>;
    std::vector<std::array<Point, 3>> triangles{{Point{1, 1, 1}, Point{2, 2, 2}, Point{2, 2, 2}}};
    for (std::size_t axis = 0; axis < 3; ++axis) {
        // The lower side lies at -0.0, while the sides around it reach the same level as +0.0 from
        // float(0). Both must count as one value, or the corners along these edges wouldn't meet.
        for (const float level : {-0.0F, float(cuts)}) {
            const auto at = [&](int u, int v) {
                Point point;
                point[axis] = level;
                // Swapping u and v on the lower side turns its triangles round, so they face
                // outwards like those of the upper side.
                point[(axis + 1) % 3] = float(level > 0 ? u : v);
                point[(axis + 2) % 3] = float(level > 0 ? v : u);
                return point;
            };
            for (int u = 0; u < cuts; ++u)
                for (int v = 0; v < cuts; ++v)
                    triangles.insert(triangles.end(), {{at(u, v), at(u + 1, v), at(u + 1, v + 1)},
                                                       {at(u, v), at(u + 1, v + 1), at(u, v + 1)}});
        }
    }
    // A default-constructed generator has a fixed seed, so two calls with the same cuts give the
    // same order.
    std::shuffle(triangles.begin(), triangles.end(), std::mt19937());
    Triangles solid;
    for (const auto& triangle : triangles)
        solid.corners.insert(solid.corners.end(), triangle.begin(), triangle.end());
    return solid;
}

struct LargeDesigns : testing::Test, Tests::Design {
    LargeDesigns() { plate->mesh(Tests::SolidMaker().ring(5, 1, 160, 160).mesh()); }
    const IString file = ToIString((Tests::newFolder() / "Ring.v3d").string());
};

}  // namespace

// 6 sides of 45 * 45 squares give 24300 triangles; the one without area is dropped. A side keeps
// its own 46 * 46 points, 12696 in all, and the 12 edges have 45 pieces each, 540 in all. The
// input is the same both times, so the last check fails if the result depends on how the work was
// shared out.
TEST(JoinedTriangles, AreTheSameHoweverThreadsShareThem) {
    constexpr unsigned cuts = 45;
    const auto mesh = joinTriangles(shuffledCube(cuts));
    ASSERT_TRUE(mesh && mesh->isSound());
    EXPECT_EQ(mesh->faces.size(), 6u);
    EXPECT_EQ(mesh->triangles.size(), 12 * cuts * cuts);
    EXPECT_EQ(mesh->points.size(), 6 * (cuts + 1) * (cuts + 1));
    EXPECT_EQ(mesh->edges.size(), 12 * cuts);
    EXPECT_TRUE(*mesh == *joinTriangles(shuffledCube(cuts)));
}

TEST(JoinedTriangles, AreThereOnceEvenIfTheFileRepeatsThem) {
    const Triangles cube = shuffledCube(2);
    Triangles repeated;
    for (std::size_t turn = 0; turn < 3; ++turn) {
        for (std::size_t corner = 0; corner < cube.corners.size(); ++corner) {
            // A triangle remains the same one if the file begins it at another corner.
            const std::size_t first = corner / 3 * 3;
            // Turn 1 changes the corners 3, 4, 5 to 4, 5, 3: the triangle starts elsewhere but
            // keeps its direction.
            repeated.corners.push_back(cube.corners[first + (corner + turn) % 3]);
        }
    }
    const auto mesh = joinTriangles(cube);
    EXPECT_TRUE(*joinTriangles(repeated) == *mesh);

    // The same cube turned inside out has other triangles.
    Triangles both = cube;
    // Going backwards also reverses the corners within a triangle, so 48 triangles facing inwards
    // join the 48 that face outwards.
    both.corners.insert(both.corners.end(), cube.corners.rbegin(), cube.corners.rend());
    EXPECT_EQ(joinTriangles(both)->triangles.size(), 2 * mesh->triangles.size());
}

TEST(ExactSolids, KeepTheirTangentFacesAndTheNormalsOfTheirSurfaces) {
    const Translator* const translator = TranslatorFileRecognizer().translator(L"Knob.step");
    if (!translator)
        GTEST_SKIP() << "this program was built without the library for exact geometry";
    TranslatorOptions options;
    options.fileName(ToIString((Tests::sourceFolder() / "Tests/Platform/Data/Documents/Knob.step").string()));
    Status status;
    const Document* const knob = translator->open(options, {}, status);
    ASSERT_TRUE(knob) << ToHString(status.toString());
    const auto* const root =
        query<Comp::ComponentAssetAdapter>(knob->activeAsset()->adapter())->rootComponent();
    const auto mesh = root->bodies().at(0)->mesh();
    ASSERT_EQ(mesh->faces.size(), 4u) << "the faces are the bottom, the side, the fillet and the top";

    // The part is 2 cm high and wide, with a fillet of 0.4 cm around its top.
    std::set<long> heights;
    // This is the mean height of an edge in thousandths of a cm, so one at 1.6 gives 1600. A seam
    // up the side from 0 to 1.6 would add 800 or other values in between.
    for (const auto& [a, b] : mesh->edges)
        heights.insert(std::lround((mesh->points[a][2] + mesh->points[b][2]) * 500));
    EXPECT_EQ(heights, (std::set<long>{0, 1600, 2000}))
        << "there must be three round edges, and no edge where the round faces meet themselves";
    ASSERT_EQ(mesh->normals.size(), mesh->points.size());
    for (std::size_t i = 0; i < mesh->points.size(); ++i) {
        // The fillet curves around a centre at height 1.6, so its normal rises from 0 there to 1
        // at the top; at 1.8 it is 0.5. Heights up to 1 are left out because the normals of the
        // bottom point down.
        if (const float height = mesh->points[i][2]; height > 1)
            ASSERT_NEAR(mesh->normals[i][2], std::max(0.0, (height - 1.6) / 0.4), 1e-4);
    }
}

TEST(StoredMeshes, AreStillReadAsTheyWereWrittenBeforeTheyHadNormals) {
    HString bytes = "KMESH001";
    // Appends the raw bytes of its arguments without gaps, so the type of a literal sets its
    // width: 3ULL takes 8 bytes, 1U takes 4 and 'T' takes 1.
    const auto put = [&bytes](auto... numbers) {
        (bytes.append(reinterpret_cast<const char*>(&numbers), sizeof numbers), ...);
    };
    put(3ULL, 0.F, 0.F, 0.F, 1.F, 0.F, 0.F, 0.F, 2.F, 0.F);
    put(1ULL, 0U, 1U, 2U);
    // In the bytes the edges come before the faces, the other way round than in Mesh.
    put(1ULL, 1U, 2U);
    put(1ULL, 0U, 1U, 3ULL, 'T', 'o', 'p');
    const Mesh expected{{{0, 0, 0}, {1, 0, 0}, {0, 2, 0}}, {{0, 1, 2}}, {{L"Top", 0, 1}}, {{1, 2}}, {}};
    const auto mesh = MeshFile::read(bytes);
    EXPECT_TRUE(mesh && *mesh == expected);
    EXPECT_EQ(MeshFile::write(expected), bytes);
}

TEST_F(LargeDesigns, ComeBackWithTheirNormalsAndNoticeAFlippedBit) {
    Status status;
    ASSERT_TRUE(DesignFile::write(*document, file, status));
    const auto again = DesignFile::read(file, status);
    ASSERT_TRUE(again) << ToHString(status.toString());
    EXPECT_TRUE(*query<Geometry::Body>(again->activeAsset()->entity(plate->id()))->mesh() == *plate->mesh());

    HString bytes = *FileUtil::readTextFile(ToHString(file));
    const auto& normal = plate->mesh()->normals.at(9999);
    // The search needs the normal to lie uncompressed in the file; if it weren't found, at() would
    // throw. One flipped bit still leaves a number that can be read, and yet the file must be
    // refused.
    bytes.at(bytes.find({reinterpret_cast<const char*>(&normal), sizeof normal})) ^= 1;
    FileUtil::writeFile(ToHString(file), bytes);
    EXPECT_FALSE(DesignFile::read(file, status));
}

TEST_F(LargeDesigns, StayAsTheyWereWhenTheUserCancels) {
    Status status;
    ASSERT_TRUE(DesignFile::write(*document, file, status));
    const auto before = FileUtil::readTextFile(ToHString(file));
    // Makes the package differ from the file, so a save that went through in spite of the
    // cancelling would show in the comparison below.
    plate->name(L"Changed");
    const auto package = DesignFile::pack(*document, file);
    Status saving, opening;
    LongWork::run(L"Cancelled", [&](Progress& progress) {
        progress.cancel();
        EXPECT_FALSE(DesignFile::save(*package, saving));
        EXPECT_FALSE(DesignFile::read(file, opening));
    });
    for (const Status& each : {saving, opening})
        EXPECT_TRUE(each.matchingError("CANCELLED") && each.reported()) << ToHString(each.toString());
    EXPECT_TRUE(FileUtil::readTextFile(ToHString(file)) == before);
    // A single entry means that the cancelled save left no half-written file in the folder.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(package->path().parent_path()), {}), 1);
}

TEST_F(LargeDesigns, AreBackedUpWhileTheUserGoesOn) {
    auto* const controller = AutoSaveController::get();
    const auto leftByAKill = AutoSaveOptionsGroup::get()->crashRecoveryLocation() / ".0-1.new";
    FileUtil::writeFile(leftByAKill, "half a copy");
    plate->name(L"Before");
    controller->backUpInBackground(document.get());
    // The rename comes after the call, so the copy must hold the name from the moment of the call,
    // and the document must still need a backup for the new one.
    plate->name(L"After");
    Tests::waitUntil([&] { return !controller->getAutoSavedFile(document.get()).empty(); });
    Status status;
    const auto copy = DesignFile::read(controller->getAutoSavedFile(document.get()), status);
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->activeAsset()->entity(plate->id())->name(), L"Before");
    EXPECT_TRUE(document->needsAutoSave());
    EXPECT_FALSE(exists(leftByAKill));

    // This backup may still be under way when the document closes, and even then nothing of it may
    // remain.
    controller->backUpInBackground(document.get());
    document->close();
    EXPECT_TRUE(std::filesystem::is_empty(AutoSaveOptionsGroup::get()->crashRecoveryLocation()));
}
