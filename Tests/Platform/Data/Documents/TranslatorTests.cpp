#include "Platform/Base/Files.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Shapes.h"
#include "Platform/Data/Documents/Translator.h"
#include "Tests/Support/TestSupport.h"

using namespace Ks;

namespace {

Document* import(const std::filesystem::path& file, Status& status) {
    const Translator* translator = TranslatorFileRecognizer().translator(file.wstring());
    const auto options = translator->createOpenOptions();
    options->fileName(file.wstring());
    return translator->open(*options, {}, status);
}

std::vector<Geometry::Body*> bodiesOf(const Document* document) {
    return query<Comp::ComponentAssetAdapter>(document->activeAsset()->adapter())->rootComponent()->bodies();
}

class Translators : public testing::TestWithParam<const char*> {};

TEST_P(Translators, WriteWhatTheyReadBack) {
    Status status;
    Document* design = DocumentMgr::get()->create(AssetTypeMgr::get()->assetType(veltraAssetType), status);
    const auto* adapter = query<Comp::ComponentAssetAdapter>(design->activeAsset()->adapter());
    auto* part = adapter->newComponent(L"Part");
    design->activeAsset()->create<Geometry::Body>(part, L"Block")->mesh(Shapes::box({0, 0, 0}, {1, 2, 3}));
    adapter->insert(part, adapter->rootComponent(), DrGeMatrix3d::translation({4, 0, 0}));
    adapter->insert(part, adapter->rootComponent(), {})->isVisible(false);

    const auto file = Tests::newFolder() / (std::string("Größe") + GetParam());
    const Translator* translator = TranslatorFileRecognizer().translator(file.wstring());
    ASSERT_TRUE(translator->save(design->activeAsset(), file.wstring(), status)) << ToHString(status.toString());
    const Document* again = import(file, status);
    ASSERT_TRUE(again) << ToHString(status.toString());
    EXPECT_EQ(again->displayName(), L"Größe");
    EXPECT_TRUE(again->isDirty());
    ASSERT_EQ(bodiesOf(again).size(), 1u);
    const auto mesh = bodiesOf(again)[0]->mesh();
    EXPECT_LT(bodiesOf(again)[0]->bounds().minPt().distanceTo({4, 0, 0}), 1e-5);
    EXPECT_LT(bodiesOf(again)[0]->bounds().maxPt().distanceTo({5, 2, 3}), 1e-5);
    EXPECT_EQ(mesh->faces.size(), 6u);
    EXPECT_EQ(mesh->edges.size(), 12u);
    EXPECT_TRUE(mesh->isSound());
}

TEST_P(Translators, RefuseDamagedFilesAndLeaveNoDocument) {
    const std::string noise(5000, '\xA7');
    const std::string longText = "solid x\nf 1 2 99\nvertex a b c\n";
    for (const std::string& content : {std::string(), longText, noise}) {
        const auto file = Tests::newFolder() / (std::string("bad") + GetParam());
        FileUtil::writeFile(file, content);
        Status status;
        EXPECT_FALSE(import(file, status));
        EXPECT_TRUE(status.isError());
    }
    EXPECT_EQ(DocumentMgr::get()->documents(), 0);
}

INSTANTIATE_TEST_SUITE_P(Formats, Translators, testing::Values(".stl", ".obj", ".3mf"),
                         [](const auto& info) { return std::string(info.param + 1); });

TEST(Translators, ReadTextFilesOfOtherPrograms) {
    const auto folder = Tests::newFolder();
    const char* const stl = R"(solid Wedge 1
 facet normal 0 0 1
  outer loop
   vertex 0 0 0
   vertex 1e1 0 0
   vertex 0 +10.0 0
  endloop
 endfacet
endsolid)";
    const char* const obj = "v 0 0 0\r\nv 10 0 0\r\nv 10 10 0\r\nv 0 10 0\r\no Plate\r\nf -4/1 -3/1/1 -2//1 -1\r\n";
    for (const auto& [name, content, size] :
         {std::tuple("a.stl", stl, 1u), std::tuple("a.OBJ", obj, 2u)}) {
        FileUtil::writeFile(folder / name, content);
        Status status;
        const Document* document = import(folder / name, status);
        ASSERT_TRUE(document) << name;
        EXPECT_EQ(bodiesOf(document)[0]->mesh()->triangles.size(), size);
        EXPECT_EQ(bodiesOf(document)[0]->bounds().maxPt(), (DrGePoint3d{1, 1, 0}));  // millimetres
    }
}

}  // namespace
