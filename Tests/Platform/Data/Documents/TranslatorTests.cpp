/*
 * Takes designs through the translators for OBJ, STL, 3MF and STEP files and checks the shapes,
 * places, names, colours and messages that come back. A test builds a design or writes a file by
 * hand, TranslatorFileRecognizer picks a translator by the file's name, and import() reads the
 * file so that bodiesOf() or visibleBodies() can show the result. Designs count in centimetres and
 * the mesh files in millimetres unless they name another unit, so 1 in a design is 10 in a file.
 * Tests that need STEP ask for its translator first and skip themselves without it.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/MeshReaders.h"
#include "Platform/Data/Documents/Shapes.h"
#include "Platform/Data/Documents/Translator.h"
#include "Platform/Data/Documents/Triangles.h"
#include "Tests/Support/EndedReaders.h"
#include "Tests/Support/FullDisk.h"
#include "Tests/Support/MeshFormats.h"
#include "Tests/Support/TestSupport.h"

using namespace Ks;

namespace {

// Opens a file with the translator that fits its name. The translator isn't tested for null here,
// so a test must know beforehand that there is one; the STEP tests find out with a name alone. The
// result is null if the file is refused, and status then tells why.
Document* import(const std::filesystem::path& file, Status& status) {
    const Translator* translator = TranslatorFileRecognizer().translator(ToIString(file));
    const auto options = translator->createOpenOptions();
    options->fileName(ToIString(file));
    return translator->open(*options, {}, status);
}

// Gives the bodies that lie directly in the root component. A body in a component of its own, such
// as one that was put at a far place, isn't among them; visibleBodies finds it together with its
// place.
std::vector<Geometry::Body*> bodiesOf(const Document* document) {
    return query<Comp::ComponentAssetAdapter>(document->activeAsset()->adapter())->rootComponent()->bodies();
}

// Carries the tests declared with TEST_P, which run once for each mesh format and get its
// extension, with the dot, from GetParam(). The tests declared with TEST share the name but don't
// use this class.
class Translators : public testing::TestWithParam<std::string> {
protected:
    // DocumentMgr outlives a test, and one of these tests counts the open documents, so whatever
    // is left gets closed here. The loop ends because closing takes a document off the list, which
    // is also why index 0 does for each turn.
    ~Translators() override {
        while (DocumentMgr::get()->documents() > 0)
            DocumentMgr::get()->document(0)->close();
    }
};

TEST_P(Translators, WriteWhatTheyReadBack) {
    Status status;
    Document* design = DocumentMgr::get()->create(AssetTypeMgr::get()->assetType(veltraAssetType), status);
    const auto* adapter = query<Comp::ComponentAssetAdapter>(design->activeAsset()->adapter());
    auto* part = adapter->newComponent(L"Part");
    design->activeAsset()->create<Geometry::Body>(part, L"Block")->mesh(Shapes::box({0, 0, 0}, {1, 2, 3}));
    // The part is placed twice: at x = 4 and, hidden, at the origin. The file must hold just the
    // visible one, so a single body comes back, reaching from 4, 0, 0 to 5, 2, 3.
    adapter->insert(part, adapter->rootComponent(), DrGeMatrix3d::translation({4, 0, 0}));
    adapter->insert(part, adapter->rootComponent(), {})->isVisible(false);

    const auto file = Tests::newFolder() / ("Größe" + GetParam());
    const Translator* translator = TranslatorFileRecognizer().translator(ToIString(file));
    ASSERT_TRUE(translator->save(design->activeAsset(), ToIString(file), status))
        << ToHString(status.toString());
    const Document* again = import(file, status);
    ASSERT_TRUE(again) << ToHString(status.toString());
    EXPECT_EQ(again->displayName(), L"Größe");
    // What was imported hasn't been stored as a design yet, so it has to count as changed.
    EXPECT_TRUE(again->isDirty());
    ASSERT_EQ(bodiesOf(again).size(), 1u);
    const auto mesh = bodiesOf(again)[0]->mesh();
    EXPECT_LT(bodiesOf(again)[0]->bounds().minPt().distanceTo({4, 0, 0}), 1e-5);
    EXPECT_LT(bodiesOf(again)[0]->bounds().maxPt().distanceTo({5, 2, 3}), 1e-5);
    // A box consists of 12 triangles, and a reader has to join them to the 6 flat sides and find
    // the 12 edges between those again.
    EXPECT_EQ(mesh->faces.size(), 6u);
    EXPECT_EQ(mesh->edges.size(), 12u);
    EXPECT_TRUE(mesh->isSound());
}

TEST_P(Translators, RefuseDamagedFilesAndLeaveNoDocument) {
    const std::string noise(5000, '\xA7');
    // This text is wrong in more than one format: it begins like an STL file, has an OBJ face
    // whose points 1, 2 and 99 don't exist, and a corner with letters in place of numbers.
    const std::string longText = "solid x\nf 1 2 99\nvertex a b c\n";
    for (const std::string& content : {std::string(), longText, noise}) {
        const auto file = Tests::newFolder() / ("bad" + GetParam());
        FileUtil::writeFile(file, content);
        Status status;
        EXPECT_FALSE(import(file, status));
        EXPECT_TRUE(status.isError());
    }
    // A reader that gives up halfway must also take back the document it has begun.
    EXPECT_EQ(DocumentMgr::get()->documents(), 0);
}

// GoogleTest allows letters, digits and underscores in these names but no dot, so ".3mf" becomes
// "3mf".
INSTANTIATE_TEST_SUITE_P(Formats, Translators, testing::ValuesIn(Tests::meshFormats()),
                         [](const auto& info) { return info.param.substr(1); });

TEST(Translators, RefuseAnStlFileInWhichAPartWouldLoseItsShape) {
    // 5e5 cm are 5e6 mm, where neighbouring 32-bit floats, the numbers of a binary STL file, are
    // 0.5 mm apart. The plate of 0.2 mm is thinner than such a step and must be refused there,
    // though it passes at the origin. The block of 50 mm is thick enough to pass at both.
    constexpr double fiveKilometres = 5e5;
    // At the first place the plate is thin along z, which the distance along x doesn't touch, and
    // it is refused all the same. In the slanted one the thickness also has a share in x, where
    // the steps are coarse.
    const DrGeMatrix3d there = DrGeMatrix3d::translation({fiveKilometres, 0, 0}),
                       slanted = there * DrGeMatrix3d::rotation(0.6, {1, 1, 1}, {});
    const struct {
        DrGePoint3d size;
        DrGeMatrix3d place;
        bool isRefused;
    } parts[] = {{{10, 10, 0.02}, {}, false},
                 {{10, 10, 0.02}, there, true},
                 {{10, 10, 0.02}, slanted, true},
                 {{10, 10, 5}, there, false}};
    for (const auto& [size, place, isRefused] : parts) {
        Status status;
        Document* design =
            DocumentMgr::get()->create(AssetTypeMgr::get()->assetType(veltraAssetType), status);
        const auto* adapter = query<Comp::ComponentAssetAdapter>(design->activeAsset()->adapter());
        auto* part = adapter->newComponent(L"Part");
        design->activeAsset()->create<Geometry::Body>(part, L"Block")->mesh(Shapes::box({0, 0, 0}, size));
        adapter->insert(part, adapter->rootComponent(), place);
        const auto file = Tests::newFolder() / "Part.stl";
        EXPECT_EQ(TranslatorFileRecognizer()
                      .translator(ToIString(file))
                      ->save(design->activeAsset(), ToIString(file), status),
                  !isRefused)
            << size.z;
    }
}

TEST(Translators, KeepNamesColorsAndFarPlaces) {
    // Both blocks have the same name, by which other programs would join them.
    const DrGePoint3d far{5e7, -3e7, 0};
    // 0.2 and 0.4 of 255 are 51 and 102, hence "#ff3366" below. The empty vector leaves the second
    // block without a colour, and it must come back without one instead of taking over the red.
    const std::vector<double> red{1, 0.2, 0.4}, none;
    for (const char* extension : {".obj", ".3mf"}) {
        SCOPED_TRACE(extension);
        Status status;
        Document* design =
            DocumentMgr::get()->create(AssetTypeMgr::get()->assetType(veltraAssetType), status);
        const auto* adapter = query<Comp::ComponentAssetAdapter>(design->activeAsset()->adapter());
        auto* part = adapter->newComponent(L"Part");
        for (const auto& color : {red, none}) {
            auto* body = design->activeAsset()->create<Geometry::Body>(part, L"Block");
            body->mesh(Shapes::box({0, 0, 0}, {0.1, 0.2, 0.3}));
            body->color(color);
        }
        adapter->insert(part, adapter->rootComponent(), DrGeMatrix3d::translation(far.asVector()));
        const auto file = Tests::newFolder() / (std::string("Site") + extension);
        ASSERT_TRUE(TranslatorFileRecognizer()
                        .translator(ToIString(file))
                        ->save(design->activeAsset(), ToIString(file), status));
        const Document* again = import(file, status);
        ASSERT_TRUE(again) << ToHString(status.toString());
        const auto bodies = visibleBodies(again->activeAsset());
        ASSERT_EQ(bodies.size(), 2u);
        EXPECT_EQ(bodies[0].name, L"Block");
        EXPECT_EQ(bodies[1].name, L"Block 2");
        ASSERT_TRUE(bodies[0].color);
        EXPECT_EQ(bodies[0].color->toHex(), "#ff3366");
        EXPECT_FALSE(bodies[1].color);
        // The points of a mesh are 32-bit floats, whose steps near 5e7 are 4 cm, far more than the
        // block measures. So the distance has to be kept in the place, and the two are combined
        // here before they are compared with far.
        const BBox box = bodies[0].body->bounds().transformedBy(bodies[0].place);
        EXPECT_LT(box.minPt().distanceTo(far), 1e-3);
        EXPECT_LT((box.size() - DrGeVector3d{0.1, 0.2, 0.3}).length(), 1e-3);
        // Its numbers aren't exact enough.
        const auto stl = Tests::newFolder() / "Site.stl";
        EXPECT_FALSE(TranslatorFileRecognizer()
                         .translator(ToIString(stl))
                         ->save(design->activeAsset(), ToIString(stl), status));
        // A refused export must not leave an empty or partial file behind.
        EXPECT_FALSE(std::filesystem::exists(stl));
    }
}

TEST(Translators, KeepTheShapeOfAPartBehindOneThatLiesFarAway) {
    Status status;
    Document* design = DocumentMgr::get()->create(AssetTypeMgr::get()->assetType(veltraAssetType), status);
    const auto* adapter = query<Comp::ComponentAssetAdapter>(design->activeAsset()->adapter());
    // The far part comes first, so anything that measured both bodies from it would spoil the near
    // one. Around 90000, 32-bit floats have steps of 1/128, and 0.03 would come back as 0.03125.
    auto* const far = adapter->newComponent(L"Far");
    adapter->insert(far, adapter->rootComponent(), DrGeMatrix3d::translation({9e4, 0, 0}));
    for (auto* const part : {far, adapter->rootComponent()})
        design->activeAsset()
            ->create<Geometry::Body>(part, L"Block")
            ->mesh(Shapes::box({0.03, 0, 0}, {0.18, 1, 1}));
    const auto folder = Tests::newFolder();
    for (const char* name : {"a.obj", "a.3mf"})
        ASSERT_TRUE(TranslatorFileRecognizer()
                        .translator(ToIString(folder / name))
                        ->save(design->activeAsset(), ToIString(folder / name), status));
    // The same situation in millimetres: the first solid lies at 900000, which is 9e4 cm, and the
    // second one from 0.3 to 1.8, the 0.03 to 0.18 cm that are checked below.
    FileUtil::writeFile(folder / "a.stl",
                        "solid\nvertex 900000 0 0\nvertex 900005 0 0\nvertex 900000 5 0\nendsolid\n"
                        "solid\nvertex 0.3 0 0\nvertex 1.8 0 0\nvertex 0.3 1 0\nendsolid\n");
    for (const char* name : {"a.obj", "a.3mf", "a.stl"}) {
        SCOPED_TRACE(name);
        const auto bodies = bodiesOf(import(folder / name, status));
        ASSERT_EQ(bodies.size(), 1u) << "the far one has a component at its place";
        EXPECT_FLOAT_EQ(float(bodies[0]->bounds().minPt().x), 0.03F);
        EXPECT_FLOAT_EQ(float(bodies[0]->bounds().maxPt().x), 0.18F);
    }
}

// One body has a triangle 5e5 cm away and two near the origin. Measured from the first triangle,
// the points would have steps of 1/32 cm and 0.18 would be lost. Measured from where two of the
// three lie, it must come out as exactly the float 0.18F.
TEST(Translators, ReadABodyExactlyAlthoughItsFirstTriangleLiesFarAway) {
    const auto folder = Tests::newFolder();
    // The first line has no "v " of its own because the text put before it ends with one. These
    // are the points 4 to 7 of the file, and the last two faces share 5 and 6.
    const std::string part = "0.3 0 0\nv 1.8 0 0\nv 0.3 1 0\nv 1.8 1 0\n";
    FileUtil::writeFile(folder / "a.obj", "v 5000000 0 0\nv 5000005 0 0\nv 5000000 5 0\nv " + part +
                                              "f 1 2 3\nf 4 5 6\nf 5 6 7\n");
    FileUtil::writeFile(folder / "a.stl",
                        "solid\nvertex 5000000 0 0\nvertex 5000005 0 0\nvertex 5000000 5 0\nendloop\n"
                        "vertex 0.3 0 0\nvertex 1.8 0 0\nvertex 0.3 1 0\nendloop\n"
                        "vertex 1.8 0 0\nvertex 0.3 1 0\nvertex 1.8 1 0\nendloop\nendsolid\n");
    for (const char* name : {"a.obj", "a.stl"}) {
        SCOPED_TRACE(name);
        Status status;
        const auto bodies = bodiesOf(import(folder / name, status));
        ASSERT_EQ(bodies.size(), 1u) << "its place is that of most triangles";
        EXPECT_THAT(bodies[0]->mesh()->points, testing::Contains(std::array<float, 3>{0.18F, 0.1F, 0}));
    }
}

TEST(Translators, WriteABodyExactlyAlthoughItsFirstTriangleLiesFarAway) {
    Status status;
    Document* design = DocumentMgr::get()->create(AssetTypeMgr::get()->assetType(veltraAssetType), status);
    const std::array<float, 3> a{0.03F, 0, 0}, b{0.18F, 0, 0}, c{0.03F, 1, 0};
    design->activeAsset()
        ->create<Geometry::Body>(Comp::rootComponentOf(design->activeAsset()), L"Scan")
        ->mesh(joinTriangles({.name = {}, .corners = {{1e6F, 0, 0}, {1e6F, 9, 0}, {1e6F, 0, 9}, a, b, c}}));
    const auto file = Tests::newFolder() / "Scan.obj";
    ASSERT_TRUE(TranslatorFileRecognizer()
                    .translator(ToIString(file))
                    ->save(design->activeAsset(), ToIString(file), status));
    // 0.03F is really 0.0299999993, and ten times that would read 0.299999993. The text must show
    // the short number that the float stands for, even though the same mesh has corners 1e6 cm
    // away.
    EXPECT_THAT(FileUtil::readTextFile(file).value_or(""), testing::HasSubstr("v 0.3 0 0\nv 1.8 0 0\n"));
}

// 101.6 cm, or 40 inches, is held as the float 101.5999985, and simply multiplied it would be
// written as 1015.999985. The file must say 1016, also after a place of 2e4 cm has been added:
// 200000 + 1016 = 201016.
TEST(Translators, WriteLengthsAsTheUserHasEnteredThem) {
    for (const auto& [place, corner] : {std::pair(0.0, "v 1016 0 0\n"), {2e4, "v 201016 0 0\n"}}) {
        Status status;
        Document* design =
            DocumentMgr::get()->create(AssetTypeMgr::get()->assetType(veltraAssetType), status);
        const auto* adapter = query<Comp::ComponentAssetAdapter>(design->activeAsset()->adapter());
        auto* part = adapter->newComponent(L"Part");
        design->activeAsset()
            ->create<Geometry::Body>(part, L"Block")
            ->mesh(Shapes::box({0, 0, 0}, {101.6, 1, 1}));
        adapter->insert(part, adapter->rootComponent(), DrGeMatrix3d::translation({place, 0, 0}));
        const auto file = Tests::newFolder() / "Part.obj";
        ASSERT_TRUE(TranslatorFileRecognizer()
                        .translator(ToIString(file))
                        ->save(design->activeAsset(), ToIString(file), status));
        EXPECT_THAT(FileUtil::readTextFile(file).value_or(""), testing::HasSubstr(corner));
    }
}

TEST(Translators, TellBodiesWithTheSameNameApartByTheirComponents) {
    Status status;
    Document* design = DocumentMgr::get()->create(AssetTypeMgr::get()->assetType(veltraAssetType), status);
    const auto* adapter = query<Comp::ComponentAssetAdapter>(design->activeAsset()->adapter());
    const auto add = [&](Comp::Component* to, const wchar_t* name) {
        design->activeAsset()->create<Geometry::Body>(to, name)->mesh(Shapes::box({0, 0, 0}, {1, 1, 1}));
    };
    add(adapter->rootComponent(), L"Body");
    auto *bolt = adapter->newComponent(L"Bolt"), *nut = adapter->newComponent(L"Nut");
    // The bolt stands twice in the list, but it gets its body just the first time, so one body is
    // seen through two instances. They must come back as "Body (Bolt)" and "Body (Bolt) 2", while
    // the body of the root component stays plain "Body".
    for (auto* part : {bolt, nut, bolt}) {
        if (part->bodies().empty())
            add(part, L"Body");
        adapter->insert(part, adapter->rootComponent(), {});
    }
    // No other body is called Ring, so this one must keep its name without the addition of its
    // component.
    add(nut, L"Ring");
    for (const char* extension : {".obj", ".3mf"}) {
        SCOPED_TRACE(extension);
        const auto file = Tests::newFolder() / (std::string("Joint") + extension);
        ASSERT_TRUE(TranslatorFileRecognizer()
                        .translator(ToIString(file))
                        ->save(design->activeAsset(), ToIString(file), status));
        std::vector<HString> names;
        for (const auto* body : bodiesOf(import(file, status)))
            names.push_back(ToHString(body->name()));
        EXPECT_THAT(names, testing::UnorderedElementsAre("Body", "Body (Bolt)", "Body (Bolt) 2", "Body (Nut)",
                                                         "Ring"));
    }
}

TEST(Translators, WriteEachNameInOneLine) {
    Status status;
    Document* design = DocumentMgr::get()->create(AssetTypeMgr::get()->assetType(veltraAssetType), status);
    for (const wchar_t* name : {L"Plate\r\nv 9 9 9", L"C:\\Parts\\"})
        design->activeAsset()
            ->create<Geometry::Body>(Comp::rootComponentOf(design->activeAsset()), name)
            ->mesh(Shapes::box({0, 0, 0}, {1, 1, 1}));
    const auto file = Tests::newFolder() / "names.obj";
    ASSERT_TRUE(TranslatorFileRecognizer()
                    .translator(ToIString(file))
                    ->save(design->activeAsset(), ToIString(file), status));
    // The characters \r and \n each turn into a space, hence the two spaces after Plate. With the
    // line break kept, the rest of the name would be read as another point, and faces after it
    // would refer to the wrong corners.
    EXPECT_THAT(
        FileUtil::readTextFile(file).value_or(""),
        testing::AllOf(testing::HasSubstr("o Plate  v 9 9 9\n"), testing::HasSubstr("o C:\\Parts\\ \n")))
        << "other programs join the next line to one that ends with a backslash";
}

TEST(Translators, LeaveTheColorsOfOtherDesignsAlone) {
    const auto folder = Tests::newFolder();
    FileUtil::writeFile(folder / "red.mtl", "newmtl red\nKd 1 0 0\n");
    FileUtil::writeFile(folder / "red.obj", "mtllib red.mtl\nusemtl red\nv 0 0 0\nv 1 0 0\nv 0 1 0\no " +
                                                HString(200, 'x') + "\nf 1 2 3\n");
    Status status;
    const Document* const design = import(folder / "red.obj", status);
    ASSERT_TRUE(design);
    // Writes the red design under the given name, reads it again and returns the colour of its
    // first body, which is empty if the file leads to none. A lost material file therefore shows
    // as a missing colour.
    const auto exported = [&](const char* name) {
        const auto file = folder / name;
        EXPECT_TRUE(TranslatorFileRecognizer()
                        .translator(ToIString(file))
                        ->save(design->activeAsset(), ToIString(file), status));
        return visibleBodies(import(file, status)->activeAsset()).at(0).color;
    };
    FileUtil::writeFile(folder / "chair.mtl", "newmtl oak\n");
    // The second turn meets the material files that the first one has written and must use them
    // again. That is why table.obj still has no further file table.obj.mtl, and why the oak in
    // chair.mtl stays as it was in both turns.
    for (int time = 0; time < 2; ++time) {
        EXPECT_TRUE(exported("chair.obj")) << time;
        EXPECT_EQ(FileUtil::readTextFile(folder / "chair.mtl"), "newmtl oak\n") << time;
        EXPECT_TRUE(exported("table.obj")) << time;
        EXPECT_FALSE(std::filesystem::exists(folder / "table.obj.mtl")) << time;
    }

    // Two files share their materials, and the user has painted "color_ff0000" and "none" green elsewhere.
    FileUtil::writeFile(folder / "a.mtl", "newmtl color_ff0000\nKd 0 1 0\nnewmtl none\nKd 0 1 0");
    for (const char* name : {"a.obj", "b.obj"})
        FileUtil::writeFile(folder / name,
                            "mtllib a.mtl\nusemtl color_ff0000\nv 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n");
    const auto colorIn = [&](const char* name) {
        return visibleBodies(import(folder / name, status)->activeAsset()).at(0).color->toHex();
    };
    {
        // The save has to fail and leave a.obj with its materials as they were, so it is still
        // green when read below. The block ends the shortage before that.
        const Tests::FullDisk disk(200);
        EXPECT_FALSE(TranslatorFileRecognizer()
                         .translator(ToIString(folder / "a.obj"))
                         ->save(design->activeAsset(), ToIString(folder / "a.obj"), status));
    }
    EXPECT_EQ(colorIn("a.obj"), "#00ff00");
    // a.obj must turn red although a.mtl already has a green entry called color_ff0000. That entry
    // can't simply be repainted, because b.obj relies on it and must remain green.
    for (int time = 0; time < 2; ++time)
        EXPECT_EQ(exported("a.obj")->toHex(), "#ff0000") << time;
    EXPECT_EQ(colorIn("b.obj"), "#00ff00");

    // Whoever opens the file itself, and not the link to it, also sees the colours.
    FileUtil::writeFile(folder / "real/linked.obj", "");
    // The target of the link is relative to the folder of the link. The materials have to be
    // placed and named so that real/linked.obj finds them from its own folder too.
    std::filesystem::create_symlink("real/linked.obj", folder / "link.obj");
    EXPECT_TRUE(exported("link.obj"));
    EXPECT_EQ(colorIn("real/linked.obj"), "#ff0000");

    // The body now has no colour, and the green entry "none" of a.mtl must not give it one when it
    // is read back.
    bodiesOf(design).at(0)->color({});
    EXPECT_FALSE(exported("a.obj"));
}

TEST(Translators, ReadExactSolids) {
    // A tetrahedron with legs of 20 mm is the solid #46. Beside it the shell #50 has two loose
    // faces, #49 and #52. The colour #60 reaches the solid through #67 and the face #52 through
    // #69, while #49 gets none. So three bodies are expected: the solid, an uncoloured surface and
    // a coloured one.
    const char* const wedge =
        R"(ISO-10303-21;HEADER;FILE_DESCRIPTION((''),'2;1');FILE_NAME('','',(''),(''),'','','');
FILE_SCHEMA(('AUTOMOTIVE_DESIGN'));ENDSEC;DATA;#1=APPLICATION_CONTEXT('mechanical design');
#2=PRODUCT_CONTEXT('',#1,'mechanical');#3=PRODUCT('Wedge','Wedge','',(#2));
#4=PRODUCT_DEFINITION_FORMATION('','',#3);#5=PRODUCT_DEFINITION_CONTEXT('part definition',#1,'design');
#6=PRODUCT_DEFINITION('','',#4,#5);#7=PRODUCT_DEFINITION_SHAPE('','',#6);#8=(LENGTH_UNIT()NAMED_UNIT(*)
SI_UNIT(.MILLI.,.METRE.));#9=(NAMED_UNIT(*)PLANE_ANGLE_UNIT()SI_UNIT($,.RADIAN.));#10=(NAMED_UNIT(*)
SI_UNIT($,.STERADIAN.)SOLID_ANGLE_UNIT());#11=UNCERTAINTY_MEASURE_WITH_UNIT(LENGTH_MEASURE(1.E-05),#8,
'','');#12=(GEOMETRIC_REPRESENTATION_CONTEXT(3)GLOBAL_UNCERTAINTY_ASSIGNED_CONTEXT((#11))
GLOBAL_UNIT_ASSIGNED_CONTEXT((#8,#9,#10))REPRESENTATION_CONTEXT('',''));#13=CARTESIAN_POINT('',(0.,0.,
0.));#14=CARTESIAN_POINT('',(20.,0.,0.));#15=CARTESIAN_POINT('',(0.,20.,0.));#16=CARTESIAN_POINT('',(0.,
0.,20.));#17=POLY_LOOP('',(#13,#15,#14));#18=FACE_OUTER_BOUND('',#17,.T.);#19=DIRECTION('',(0.,0.,-1.));
#20=DIRECTION('',(0.,1.,0.));#21=AXIS2_PLACEMENT_3D('',#13,#19,#20);#22=PLANE('',#21);
#23=FACE_SURFACE('',(#18),#22,.T.);#24=POLY_LOOP('',(#13,#14,#16));#25=FACE_OUTER_BOUND('',#24,.T.);
#26=DIRECTION('',(0.,-1.,0.));#27=DIRECTION('',(1.,0.,0.));#28=AXIS2_PLACEMENT_3D('',#13,#26,#27);
#29=PLANE('',#28);#30=FACE_SURFACE('',(#25),#29,.T.);#31=POLY_LOOP('',(#13,#16,#15));
#32=FACE_OUTER_BOUND('',#31,.T.);#33=DIRECTION('',(-1.,0.,0.));#34=DIRECTION('',(0.,0.,1.));
#35=AXIS2_PLACEMENT_3D('',#13,#33,#34);#36=PLANE('',#35);#37=FACE_SURFACE('',(#32),#36,.T.);
#38=POLY_LOOP('',(#14,#15,#16));#39=FACE_OUTER_BOUND('',#38,.T.);#40=DIRECTION('',(1.,1.,1.));
#41=DIRECTION('',(-1.,1.,0.));#42=AXIS2_PLACEMENT_3D('',#14,#40,#41);#43=PLANE('',#42);
#44=FACE_SURFACE('',(#39),#43,.T.);#45=CLOSED_SHELL('',(#23,#30,#37,#44));#46=FACETED_BREP('Gr\X2\00FC\X0\n',#45);
#47=SHAPE_REPRESENTATION('',(#46,#51),#12);#48=SHAPE_DEFINITION_REPRESENTATION(#7,#47);
#49=FACE_SURFACE('',(#25),#29,.T.);#50=OPEN_SHELL('',(#49,#52));#51=SHELL_BASED_SURFACE_MODEL('',(#50));
#52=FACE_SURFACE('',(#18),#22,.T.);#69=STYLED_ITEM('',(#66),#52);
#60=COLOUR_RGB('',1.,0.2,0.4);#61=FILL_AREA_STYLE_COLOUR('',#60);#62=FILL_AREA_STYLE('',(#61));
#63=SURFACE_STYLE_FILL_AREA(#62);#64=SURFACE_SIDE_STYLE('',(#63));#65=SURFACE_STYLE_USAGE(.BOTH.,#64);
#66=PRESENTATION_STYLE_ASSIGNMENT((#65));#67=STYLED_ITEM('',(#66),#46);
#68=MECHANICAL_DESIGN_GEOMETRIC_PRESENTATION_REPRESENTATION('',(#67,#69),#12);ENDSEC;
END-ISO-10303-21;)";
    const auto folder = Tests::newFolder();
    // The name is enough for this question; no such file has to exist. It must come before
    // import(), which would use the missing translator.
    if (!TranslatorFileRecognizer().translator(L"part.stp"))
        GTEST_SKIP() << "this program was built without the library for exact geometry";
    FileUtil::writeFile(folder / "Wedge.STEP", wedge);
    Status status;
    const Document* const design = import(folder / "Wedge.STEP", status);
    ASSERT_TRUE(design) << ToHString(status.toString());
    ASSERT_EQ(bodiesOf(design).size(), 3u);
    EXPECT_EQ(bodiesOf(design)[0]->mesh()->faces.size(), 4u);
    for (const std::size_t surface : {1, 2})
        EXPECT_EQ(bodiesOf(design)[surface]->mesh()->faces.size(), 1u)
            << "the surfaces that belong to no solid must become a body for each colour";
    EXPECT_LT(bodiesOf(design)[0]->bounds().maxPt().distanceTo({2, 2, 2}), 1e-5)
        << "the size must be 20 millimetres";
    EXPECT_EQ(bodiesOf(design)[0]->name(), L"Gr\u00FCn");
    EXPECT_EQ(bodiesOf(design)[1]->name(), L"Wedge") << "it has only the name of its part";
    // These are the solid and the second surface. Body 1 comes from the face without a style.
    for (const std::size_t colored : {0, 2})
        EXPECT_EQ(visibleBodies(design->activeAsset())[colored].color.value_or(Color()).toHex(), "#ff3366");
    for (const char* name : {"bad.step", "bad.igs"}) {
        FileUtil::writeFile(folder / name, "nonsense");
        Status refused;
        EXPECT_FALSE(import(folder / name, refused));
        EXPECT_TRUE(refused.isError());
    }
}

// visibleBodies tells the instances of a part apart. If the colour were looked up in the part
// alone, both balls would be blue; the one set on the instance must win, and for that instance
// alone.
TEST(Translators, KeepTheColorOfASingleInstance) {
    if (!TranslatorFileRecognizer().translator(L"part.stp"))
        GTEST_SKIP() << "this program was built without the library for exact geometry";
    Status status;
    // An assembly of a blue part, of which one instance is red.
    const Document* const design = import(Tests::sourceFolder() / "Tests/Files/Balls.step", status);
    ASSERT_TRUE(design) << ToHString(status.toString());
    std::vector<HString> colors;
    for (const PlacedBody& body : visibleBodies(design->activeAsset()))
        colors.push_back(body.color.value_or(Color()).toHex());
    EXPECT_THAT(colors, testing::UnorderedElementsAre("#0000ff", "#ff0000"));
}

TEST(Translators, ReadTextFilesOfOtherPrograms) {
    const auto folder = Tests::newFolder();
    // Numbers may have an exponent or a plus sign, so 1e1 and +10.0 are both 10, and the name
    // after "solid" may contain a space.
    const char* const stl = R"(solid Wedge 1
 facet normal 0 0 1
  outer loop
   vertex 0 0 0
   vertex 1e1 0 0
   vertex 0 +10.0 0
  endloop
 endfacet
endsolid)";
    // The lines end with \r\n, and the ä is a single Latin-1 byte. The face counts its points back
    // from the last one, so -4 to -1 mean the points 1 to 4. The numbers after the slashes refer
    // to texture points and normals that the file doesn't have, which must not matter. The square
    // becomes 2 triangles.
    const char* const obj =
        "v 0 0 0\r\nv 10 0 0\r\nv 10 10 0\r\nv 0 10 0\r\no Geh\xE4use\r\nf -4/1 -3/1/1 -2//1 -1\r\n";
    for (const auto& [name, content, size, body] :
         {std::tuple("a.stl", stl, 1u, L"Wedge 1"), std::tuple("a.OBJ", obj, 2u, L"Gehäuse")}) {
        FileUtil::writeFile(folder / name, content);
        Status status;
        const Document* document = import(folder / name, status);
        ASSERT_TRUE(document) << name;
        EXPECT_EQ(bodiesOf(document)[0]->name(), body);
        EXPECT_EQ(bodiesOf(document)[0]->mesh()->triangles.size(), size);
        EXPECT_EQ(bodiesOf(document)[0]->bounds().maxPt(), (DrGePoint3d{1, 1, 0}));  // 10 mm
    }
}

TEST(Translators, ReadWhatIsCertainAndSayWhatIsNot) {
    const std::string facet =
        "facet\nouter loop\nvertex 0 0 0\nvertex 10 0 0\nvertex 0 20 0\nendloop\nendfacet\n";
    // Two triangles, of which the second one consists of zeros.
    std::string binary(84 + 2 * 50, '\0');
    // A binary STL file has a header of 80 bytes, a count of 4 bytes and then 50 bytes for a
    // triangle: 12 for the normal, 36 for the corners and 2 more. Byte 80 is the lowest one of the
    // count.
    binary[80] = 2;
    // After the normal, 12 bytes lead to the x of the second corner and 28 to the y of the third.
    // So the first triangle is 0 0 0, 10 0 0, 0 20 0, like the one in facet, and has an area of 1
    // cm².
    for (const auto& [place, value] : {std::pair(84 + 12 + 12, 10.f), std::pair(84 + 12 + 28, 20.f)})
        std::memcpy(&binary[place], &value, sizeof value);
    // The count is 1 and one triangle follows, so the two extra bytes, and in noted another 2000,
    // must be passed over without a message.
    std::string longer = binary.substr(0, 84 + 50) + "\r\n";
    longer[80] = 1;
    const std::string noted = longer + std::string(1000, 'x') + std::string(1000, '\0');
    // The count says 1, yet two more whole triangles follow it. Count and content contradict each
    // other, so the file is refused instead of being read in part.
    const std::string uncounted = longer.substr(0, 84 + 50) + binary.substr(84, 50) + binary.substr(84, 50);
    std::string endless = binary;
    const float infinity = std::numeric_limits<float>::infinity();
    // This is the x of the first corner of the second triangle. It costs that triangle alone: the
    // first one is kept, and a message says that something may be missing.
    std::memcpy(&endless[84 + 50 + 12], &infinity, sizeof infinity);
    // An L of 20 by 20 mm without a square of 10 by 10 has 3 cm². Triangles that simply fan out
    // from point 1 would cover the notch too and add up to 4, so the area shows whether a concave
    // face is divided properly.
    const std::string shapeOfL = "v 20 10 0\nv 10 10 0\nv 10 20 0\nv 0 20 0\nv 0 0 0\nv 20 0 0\n";
    const struct {
        const char* name;
        std::string content;
        double area;  // 0 if the file is refused
        const char* message;
    } cases[] = {
        {"mark.stl", "\xEF\xBB\xBFsolid\n" + facet + "endsolid", 1, ""},
        {"commas.stl", "SOLID\nVERTEX 0 0 0\nVERTEX 1,5e1 0 0\nVERTEX 0 20,0 0\nENDSOLID\n", 1.5, ""},
        {"half.stl", "solid\n" + facet + "vertex 0 0 0\nvertex 50 0 0\nvertex 0 5 1", 1, "ends too early"},
        {"zeros.stl", binary, 1, "ends too early"},
        {"longer.stl", longer, 1, ""},
        {"noted.stl", noted, 1, ""},
        {"uncounted.stl", uncounted, 0, "nothing that can be read"},
        {"infinite.stl", endless, 1, "parts of the design may be missing"},
        {"gap.stl", "solid\nvertex 0 0 0\nendloop\n" + facet + "endsolid", 0, "line 3"},
        {"concave.obj", shapeOfL + "f 1 2 3 4 5 6\n", 3, ""},
        {"mark.obj", "\xEF\xBB\xBF" + shapeOfL + "f 6 5 4 \\\n 3 2 1 # turned over\n", 3, ""},
        {"word.obj", "v 0 0 0\nv 1O 0 0\nv 0 1 0\nf 1 2 3\n", 0, "line 2"},
    };
    for (const auto& [name, content, expected, message] : cases) {
        SCOPED_TRACE(name);
        const auto file = Tests::newFolder() / name;
        FileUtil::writeFile(file, content);
        Status status;
        // Stays 0 if import() returns nothing, which is what the refused cases expect.
        double area = 0;
        if (const Document* document = import(file, status)) {
            const auto mesh = bodiesOf(document).at(0)->mesh();
            const auto at = [&](auto i) {
                return DrGePoint3d{mesh->points[i][0], mesh->points[i][1], mesh->points[i][2]};
            };
            for (const auto& [a, b, c] : mesh->triangles)
                area += (at(b) - at(a)).crossProduct(at(c) - at(a)).length() / 2;
        }
        EXPECT_NEAR(area, expected, 1e-5);
        // This line proves that a case is silent, because an empty message is found in whatever
        // text the next check looks at.
        EXPECT_EQ(status.codes().empty(), !*message);
        EXPECT_THAT(ToHString(status.toString()), testing::HasSubstr(message));
    }
}

TEST(Translators, GiveEachColorOfAnObjectABodyButKeepSolidsWhole) {
    const auto folder = Tests::newFolder();
    FileUtil::writeFile(folder / "car.mtl", "newmtl red\nKd 1 0 0\nnewmtl blue\nKd 0 0 1\n");
    // Car has three sides of a tetrahedron and is open, so it is divided by colour. Wheel names no
    // material and keeps the red set before it. The first solid of Lamp is closed and stays one
    // body of 4 triangles; two are blue and two red, but the red ones cover more, about 1.37
    // against 1 mm².
    FileUtil::writeFile(folder / "car.obj",
                        "mtllib car.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nv 0 0 1\no Car\nusemtl red\nf 1 2 3\n"
                        "usemtl blue\nf 1 2 4\nusemtl red\nf 1 3 4\no Wheel\nf 2 3 4\n"
                        // a solid in two colours, and one of a third colour
                        "v 9 0 0\nv 9 9 0\nv 9 0 9\nv 0 9 9\no Lamp\nusemtl blue\nf 1 3 2\nf 1 2 4\n"
                        "usemtl red\nf 1 4 3\nf 2 3 4\nusemtl none\nf 5 7 6\nf 5 6 8\nf 5 8 7\nf 6 7 8\n");
    Status status;
    std::vector<std::tuple<IString, HString, std::size_t>> bodies;
    for (const PlacedBody& body : visibleBodies(import(folder / "car.obj", status)->activeAsset()))
        bodies.emplace_back(body.name, body.color.value_or(Color()).toHex(), body.mesh->triangles.size());
    // "#000000" comes from value_or and means no colour, since car.mtl has no entry "none". The
    // two solids of Lamp share a name but remain separate bodies.
    EXPECT_THAT(bodies, testing::UnorderedElementsAre(
                            std::tuple(L"Car", "#ff0000", 2u), std::tuple(L"Car", "#0000ff", 1u),
                            std::tuple(L"Wheel", "#ff0000", 1u), std::tuple(L"Lamp", "#ff0000", 4u),
                            std::tuple(L"Lamp", "#000000", 4u)));
}

TEST(Translators, DontCallAFileDamagedWhoseReaderTheSystemHasEnded) {
    if (!TranslatorFileRecognizer().translator(L"Balls.step"))
        GTEST_SKIP() << "this program was built without the library for exact geometry";
    Status status;
    {
        // Balls.step itself is sound, as another test reads it. The import has to fail here, but
        // the status must count as cancelled, so that the user isn't told that the file is at
        // fault.
        const Tests::EndedReaders system;
        EXPECT_FALSE(import(Tests::sourceFolder() / "Tests/Files/Balls.step", status));
    }
    EXPECT_TRUE(LongWork::wasCancelled(status)) << ToHString(status.toString());
}

TEST(Translators, FindTheColorsBesideAnObjFileHoweverItNamesThem) {
    const auto folder = Tests::newFolder();
    // The entry "odd" has a Kd without numbers. It must not keep the reader from the entry "red"
    // that follows it.
    FileUtil::writeFile(folder / "red.mtl", "newmtl odd\nKd spectral steel.rfl\nnewmtl red\nKd 1 0 0\n");
    // Has commas in its numbers and a second "red" that is in fact green. In the third case below
    // both files are known before the material is used, so the entry of the file named first must
    // win.
    FileUtil::writeFile(folder / "my blue.mtl", "newmtl blue\nKd 0,0 0,0 1,0\nnewmtl red\nKd 0 1 0\n");
    FileUtil::writeFile(folder / "blue.mtl", "newmtl blue\nKd 0 0 1\n");
    // The cases are a name with a space, two names in one line, quoted names, names in other
    // capitals, and paths from another computer. Of those paths just the last part can be found
    // here, after a backslash as well as after a slash.
    const struct {
        HString first, second;
    } cases[] = {{"mtllib red.mtl", "mtllib my blue.mtl"},
                 {"mtllib red.mtl blue.mtl", ""},
                 {"mtllib \"red.mtl\" \"my blue.mtl\"", ""},
                 {"mtllib RED.MTL", "mtllib My Blue.mtl"},
                 {"mtllib C:\\Old Disk\\red.mtl", "mtllib ..\\colors/blue.mtl"}};
    for (const auto& [first, second] : cases) {
        SCOPED_TRACE(first);
        FileUtil::writeFile(folder / "a.obj", first + "\nv 0 0 0\nv 1 0 0\nv 0 1 0\nusemtl red\nf 1 2 3\n" +
                                                  second + "\no B\nusemtl blue\nf 1 2 3\n");
        Status status;
        const Document* const design = import(folder / "a.obj", status);
        ASSERT_TRUE(design) << ToHString(status.toString());
        std::vector<HString> colors;
        for (const PlacedBody& body : visibleBodies(design->activeAsset()))
            colors.push_back(body.color.value_or(Color()).toHex());
        EXPECT_THAT(colors, testing::ElementsAre("#ff0000", "#0000ff"));
        EXPECT_GE(MeshReaders::materialFilesOf(folder / "a.obj").size(), 2u);
    }
}

TEST(Translators, GiveABodyOfA3mfItsMainColor) {
    // The object is red through pindex 0, and the first triangle, which names no colour, follows
    // it. The other three choose p1 = 1, blue, and cover about 1.87 against 0.5 mm². So the body
    // becomes blue although its own entry says red.
    const auto file = Tests::newFolder() / "colors.3mf";
    const auto package = ZipPackage::create(file);
    package->getRoot()->addPart("3D/3dmodel.model", R"(<model><resources><basematerials id="1">
        <base displaycolor="#FF0000"/><base displaycolor="#0000FF"/></basematerials>
        <object id="2" pid="1" pindex="0"><mesh><vertices>
        <vertex x="0" y="0" z="0"/><vertex x="1" y="0" z="0"/><vertex x="0" y="1" z="0"/>
        <vertex x="0" y="0" z="1"/></vertices><triangles><triangle v1="0" v2="2" v3="1"/>
        <triangle v1="0" v2="1" v3="3" pid="1" p1="1"/><triangle v1="0" v2="3" v3="2" pid="1" p1="1"/>
        <triangle v1="1" v2="2" v3="3" pid="1" p1="1"/></triangles></mesh></object></resources>
        <build><item objectid="2"/></build></model>)");
    Status status;
    ASSERT_TRUE(package->save(status));
    const Document* const design = import(file, status);
    ASSERT_TRUE(design) << ToHString(status.toString());
    EXPECT_EQ(visibleBodies(design->activeAsset()).at(0).color.value_or(Color()).toHex(), "#0000ff");
}

TEST(Translators, FindTheModelOfA3mfByItsRelations) {
    // The model isn't at its usual place, so it must be found through _rels/.rels, where %20
    // stands for the space in the name of the part. Its build item then points with p:path to an
    // object in a third part.
    const auto file = Tests::newFolder() / "other.3mf";
    const auto package = ZipPackage::create(file);
    package->getRoot()->addPart("_rels/.rels", R"(<Relationships><Relationship Target="/3D/My%20Part.model"
        Type="http://schemas.microsoft.com/3dmanufacturing/2013/01/3dmodel"/></Relationships>)");
    package->getRoot()->addPart("3D/My Part.model", R"(<model unit="inch" xmlns:p="p"><build>
        <item objectid="1" p:path="/3D/Objects/a.model"/></build></model>)");
    package->getRoot()->addPart("3D/Objects/a.model", R"(<model><resources><object id="1"><mesh><vertices>
        <vertex x="0" y="0" z="0"/><vertex x="1" y="0" z="0"/><vertex x="0" y="1" z="0"/></vertices>
        <triangles><triangle v1="0" v2="1" v3="2"/></triangles></mesh></object></resources></model>)");
    Status status;
    ASSERT_TRUE(package->save(status));
    const Document* document = import(file, status);
    ASSERT_TRUE(document) << ToHString(status.toString());
    // 1 inch is 2.54 cm. The unit stands in the model with the build item and not in the part that
    // holds the points, so it must be carried over to them; read as millimetres, x would be 0.1.
    EXPECT_NEAR(bodiesOf(document).at(0)->bounds().maxPt().x, 2.54, 1e-5);
}

TEST(Translators, SurviveStepFilesThatCrashTheirReader) {
    if (!TranslatorFileRecognizer().translator(L"part.stp"))
        GTEST_SKIP() << "this program was built without the library for exact geometry";
    const QByteArray sound =
        QByteArray::fromStdString(*FileUtil::readTextFile(Tests::sourceFolder() / "Tests/Files/Sector.step"));
    for (const char* entity : {"VERTEX_POINT", "CARTESIAN_POINT", "PLANE"}) {
        const auto file = Tests::newFolder() / "misspelt.step";
        // Replaces 3 bytes, for example "= V" by "= X", so the first VERTEX_POINT becomes
        // XERTEX_POINT and whatever refers to it meets an unknown entity. It works on a copy, so
        // sound stays whole for the next turn.
        FileUtil::writeFile(
            file,
            QByteArray(sound).replace(sound.indexOf(QByteArray("= ") + entity), 3, "= X").toStdString());
        Status status;
        import(file, status);
        // Whether a document comes back is left open. What counts is that the program goes on
        // running and that the user hears of a problem.
        EXPECT_TRUE(status.isError() || status.isWarning()) << entity;
    }
}

TEST(Translators, KnowTheUmlautsOfAStepFileInEachForm) {
    if (!TranslatorFileRecognizer().translator(L"part.stp"))
        GTEST_SKIP() << "this program was built without the library for exact geometry";
    const QByteArray file =
        QByteArray::fromStdString(*FileUtil::readTextFile(Tests::sourceFolder() / "Tests/Files/Sector.step"));
    for (const char* name : {"Geh\xE4use", "Geh\xC3\xA4use", "Geh\\X\\E4use"}) {
        const auto copy = Tests::newFolder() / "names.step";
        // Puts the name between two quotes that had nothing between them, so this relies on the
        // solid in Sector.step having an empty name.
        FileUtil::writeFile(
            copy,
            QByteArray(file).replace("SOLID_BREP(''", QByteArray("SOLID_BREP('") + name + "'").toStdString());
        Status status;
        const Document* const design = import(copy, status);
        ASSERT_TRUE(design) << ToHString(status.toString());
        EXPECT_EQ(bodiesOf(design).at(0)->name(), L"Gehäuse") << name;
    }
}

TEST(Translators, LeaveAStepFileWhenTheProgramEnds) {
    if (!TranslatorFileRecognizer().translator(L"part.stp"))
        GTEST_SKIP() << "this program was built without the library for exact geometry";
    // Has to live until the import is over, because it tells the code below that the program is
    // closing. The status must then say that the work was cancelled, not that the file was bad.
    const OperationContextSetter closing(OperationContext::eApplicationClosing, L"Exit");
    Status status;
    EXPECT_FALSE(import(Tests::sourceFolder() / "Tests/Files/Sector.step", status));
    EXPECT_TRUE(LongWork::wasCancelled(status)) << ToHString(status.toString());
}

}  // namespace
