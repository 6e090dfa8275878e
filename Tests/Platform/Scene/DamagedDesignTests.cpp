/*
 * Writes designs that are too deep, too numerous, too large or randomly damaged, and opens them as
 * a user would. `Draft` builds such a design and saves it past the usual checks, and `refusalOf`
 * opens the file, draws it and returns the message if it was refused. The limit tests expect a
 * certain message. The damage tests accept a design or a message, but no third outcome.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Shapes.h"
#include "Platform/Data/Documents/Translator.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "Tests/Support/Damage.h"
#include "Tests/Support/MeshFormats.h"

using namespace Ks;
using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

/// A design that isn't open, with a block in a component.
struct Draft {
    // The members below are initialized before this body runs, so `asset` and `part` can already
    // be used.
    Draft() { asset->create<Geometry::Body>(part, L"Block")->mesh(Shapes::box({0, 0, 0}, {1, 2, 3})); }

    /// Wraps the part in `levels` components, each with `copies` instances of the next.
    Draft& nest(int levels, int copies, const DrGeMatrix3d& place = {}) {
        // The last level is the root component, which ties the nest to the design. The number of
        // blocks is `copies` to the power of `levels`: nest(2, 2) shows 4 blocks with only 4
        // instances stored.
        for (int level = 1; level <= levels; ++level) {
            Comp::Component* const outer =
                level == levels ? adapter->rootComponent() : adapter->newComponent(L"Level");
            for (int i = 0; i < copies; ++i)
                adapter->insert(part, outer, place);
            // The next level wraps what was just built. At the end `part` is the root, so content
            // for the innermost component must be inserted before the call.
            part = outer;
        }
        return *this;
    }
    /// Saves without the checks that `DesignFile::write` makes.
    fs::path save(const std::string& name, const fs::path& folder = Tests::newFolder()) const {
        const fs::path file = folder / name;
        Status status;
        // The file name's extension decides: a translator writes foreign formats, and without one
        // the design is packed in its own format.
        const Translator* translator = TranslatorFileRecognizer().translator(ToIString(file));
        EXPECT_TRUE(translator ? translator->save(asset, ToIString(file), status)
                               : DesignFile::save(*DesignFile::pack(*document, ToIString(file)), status));
        return file;
    }

    // The order of these members matters, since each initializer but the first uses a member above
    // it. `document` holds the reference; the plain pointers after it lead into that document.
    AssetType* const type = AssetTypeMgr::get()->assetType(veltraAssetType);
    const StrongRef<Document> document =
        DesignFile::makeNew(DocumentMgr::get()->documentType(type->defaultDocType()), type);
    Asset* const asset = document->activeAsset();
    const Comp::ComponentAssetAdapter* const adapter = query<Comp::ComponentAssetAdapter>(asset->adapter());
    Comp::Component* part = adapter->newComponent(L"Part");
};

/// Opens a file and draws it. Returns the reason if it was refused, else an empty text.
HString refusalOf(const fs::path& file) {
    Status status;
    TranslatorOptions options;
    options.fileName(ToIString(file));
    const Translator* translator = TranslatorFileRecognizer().translator(ToIString(file));
    Document* const document = translator ? translator->open(options, {}, status)
                                          : DocumentMgr::get()->open(ToIString(file), false, false, status);
    // A missing document and an error must come together. A refusal without a reason, or an error
    // beside an open document, is a failure.
    EXPECT_EQ(document == nullptr, status.isError()) << file;
    // Some faults only show when the design is drawn, so opening alone isn't enough.
    if (auto* const scene = document ? Scene::SceneAssetAdapter::of(document->activeAsset()) : nullptr)
        scene->saveThumbnail(ToIString(file) + L".png", 32, 32);
    if (document)
        document->close();
    // Also after a refusal, no half-opened document may stay behind.
    EXPECT_EQ(DocumentMgr::get()->documents(), 0);
    // The document is closed by now, so the pointer is only compared with null.
    return document ? "" : ToHString(status.toString());
}

TEST(DesignLimits, RefuseWhatCouldNotBeShownAndNothingElse) {
    EXPECT_THAT(refusalOf(Draft().nest(3000, 1).save("deep.v3d")), HasSubstr("nested too deeply"));
    // Thirty levels of 2 make 2^30, about 1.07 thousand million blocks, from only 60 stored
    // instances. The size of the file says nothing about it.
    EXPECT_THAT(refusalOf(Draft().nest(30, 2).save("doubled.v3d")), HasSubstr("a million objects"));
    // One level enlarges only by 1e5, which is within bounds. The product of five, 1e25, is not,
    // so the limit must be applied to the combined placement.
    EXPECT_THAT(refusalOf(Draft().nest(5, 1, DrGeMatrix3d::scaling(1e5)).save("grown.v3d")),
                HasSubstr("10,000 km"));
    for (const std::string& extension : Tests::meshFormats())
        EXPECT_THAT(refusalOf(Draft().nest(1, 1, DrGeMatrix3d::scaling(1e25)).save("far" + extension)),
                    HasSubstr("10,000 km"));
    // Sixty turns in a row must be accepted: they don't enlarge anything, and their rounding
    // errors must not be taken for growth.
    EXPECT_EQ(refusalOf(Draft().nest(60, 1, DrGeMatrix3d::rotation(0.8, {1, 1, 1})).save("turned.v3d")), "");
}

TEST(DesignLimits, CountWhatReferencedDesignsAdd) {
    Status status;
    const fs::path folder = Tests::newFolder();
    // Each design has 2^12 = 4096 blocks of its own and would be accepted alone. Together they
    // make 4096 * 4096, about 16.8 million.
    Document* const inner = DocumentMgr::get()->open(ToIString(Draft().nest(12, 2).save("inner.v3d", folder)),
                                                     true, true, status);
    ASSERT_TRUE(inner);
    Draft outer;
    // Inserted into the innermost part before `nest` is called, so that the reference is
    // multiplied as well.
    outer.adapter->insert(inner, outer.part, {});
    const fs::path file = outer.nest(12, 2).save("outer.v3d", folder);
    // Must come before `refusalOf`, which expects that no document remains open.
    inner->close();
    EXPECT_THAT(refusalOf(file), HasSubstr("a million objects"));
}

// The names carry their folders, as in "a/b/name", so that each part can be found again from the
// root.
void listParts(const ZipFolder& folder, const HString& prefix, std::vector<HString>& names) {
    for (const ZipPart* part : folder.parts())
        names.push_back(prefix + part->getName());
    for (std::uint32_t i = 0; i < folder.folders(); ++i)
        listParts(*folder.folder(i), prefix + folder.folder(i)->getName() + "/", names);
}

/// Most faults are made in a part of the package, since checksums reveal faults in the package itself.
void damage(const fs::path& sound, const fs::path& target, unsigned seed) {
    Status status;
    // Seeds divisible by 4 damage the bytes of the file itself. So do the others if the file isn't
    // a package and can't be opened as one.
    const auto package = seed % 4 ? ZipPackage::open(sound, status) : nullptr;
    if (!package)
        return void(FileUtil::writeFile(target, Tests::damaged(*FileUtil::readTextFile(sound), seed)));
    std::vector<HString> names;
    listParts(*package->getRoot(), "", names);
    // With `onlyNumbers`, damages the largest part, which contains the objects. It remains readable, so that
    // the design is also drawn.
    const auto size = [&](const HString& name) {
        // The factor is 0 for pictures, so that a large preview isn't chosen instead of the
        // objects.
        return package->getRoot()->getPart(name)->size() * !name.ends_with(".png");
    };
    const bool onlyNumbers = seed % 4 == 1;
    // Seeds 2 and 3 take the first part, 6 and 7 the second, and so on, starting again after the
    // last. There must be at least one part, or the remainder would divide by zero.
    const HString name = onlyNumbers ? std::ranges::max(names, {}, size) : names[seed / 4 % names.size()];
    package->getRoot()->addPart(
        name, Tests::damaged(package->getRoot()->getPart(name)->read(status), seed, onlyNumbers));
    package->saveAs(target, status);
}

class RandomDamage : public testing::TestWithParam<std::string> {};

TEST_P(RandomDamage, EndsInADesignOrAMessage) {
    fs::path sound = Tests::sourceFolder() / "Tests/Files" / GetParam();
    // These files need a translator that some builds lack. They are skipped there, as a refusal
    // would say nothing about damage.
    const bool isExact = sound.stem() == "Sector";
    if (isExact && !TranslatorFileRecognizer().translator(ToIString(sound)))
        GTEST_SKIP() << "this program was built without the library for exact geometry";
    // Formats without a stored sample get a freshly written one with four blocks.
    if (!fs::exists(sound))
        sound = Draft().nest(2, 2, DrGeMatrix3d::translation({4, 0, 0})).save(GetParam());
    const fs::path file = Tests::newFolder() / GetParam();
    fs::copy_file(sound, file);
    // If the undamaged copy were refused, the refusals below would prove nothing.
    ASSERT_EQ(refusalOf(file), "");
    int refused = 0;
    const int rounds = Tests::damageRounds(isExact ? 6 : 40);
    for (int seed = 0; seed < rounds; ++seed) {
        SCOPED_TRACE(seed);
        // Starts from the sound file each time, so faults don't pile up and the seed alone is
        // enough to repeat a failure.
        damage(sound, file, seed);
        // Only counted and printed, since damage may leave a design readable. The real checks are
        // those in `refusalOf`.
        refused += !refusalOf(file).empty();
    }
    std::cout << refused << " of " << rounds << " refused" << std::endl;
}

std::vector<std::string> soundFiles() {
    std::vector<std::string> names{"Blocks.v3d", "Wedge.stl", "Sector.step", "Sector.igs"};
    for (const std::string& extension : Tests::meshFormats())
        names.push_back("Blocks" + extension);
    return names;
}

// Test names may not contain dots, so "Blocks.stl" becomes "Blocks_stl".
INSTANTIATE_TEST_SUITE_P(Formats, RandomDamage, testing::ValuesIn(soundFiles()), [](const auto& info) {
    return toQString(info.param).replace('.', '_').toStdString();
});

}  // namespace
