/*
 * Saves packages into new folders and checks what arrives on disk: parts given as text, as pieces
 * of memory, as a future or as a file must come back unchanged, and a failed save must leave the
 * folder empty. contentsOf is the way back for the successful saves, as it opens the written file
 * anew and doesn't rely on the package that wrote it. The failures come from a source that is
 * missing, from one that is lost during the save, and from contents far larger than the file that
 * holds them.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Zip.h"
#include "Tests/Support/TestSupport.h"

namespace {

using namespace Ks;

/// The contents of a package's parts, by their paths. Reading also checks sizes and checksums.
std::map<HString, HString> contentsOf(const std::filesystem::path& file) {
    std::map<HString, HString> contents;
    Status status;
    const auto package = ZipPackage::open(file, status);
    // The lambda calls itself for nested folders, so it needs a named std::function that it
    // captures by reference. Paths grow on the way down: the root starts with an empty one, and
    // main.json in the folder Settings becomes "Settings/main.json".
    const std::function<void(const ZipFolder&, const HString&)> read = [&](const ZipFolder& folder,
                                                                           const HString& path) {
        for (const ZipPart* part : folder.parts())
            contents[path + part->getName()] = part->read(status);
        for (std::uint32_t i = 0; i < folder.folders(); ++i)
            read(*folder.folder(i), path + folder.folder(i)->getName() + "/");
    };
    if (package)
        read(*package->getRoot(), {});
    // One status serves the opening and all reads. A file that can't be opened gives an empty map
    // and fails here with its message.
    EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
    return contents;
}

TEST(Zip, KeepsPartsOfEachKind) {
    const auto home = Tests::newFolder();
    const auto mesh = std::make_shared<const HString>(3'000'000, 'm');
    const HString text = "{\"name\": \"Träger\"}";
    ASSERT_TRUE(FileUtil::writeFile(home / "Source.step", text).isOk());
    std::promise<HString> picture;
    picture.set_value("drawn later");

    const auto package = ZipPackage::create(home / "First.zip");
    ZipFolder* const root = package->getRoot();
    root->addPart("Settings/main.json", text);
    root->addPart("Empty.json", HString());
    const std::string_view all = *mesh;
    // Four pieces make up this part, one of them empty: 1 + 0 + 2,000,000 + 999,999 = 3,000,000
    // letters. The pieces are only views, so the shared pointer goes with them to keep the text
    // alive until it is written.
    root->addPart("Body.mesh",
                  {{all.substr(0, 1), {}, all.substr(1, 2'000'000), all.substr(2'000'001)}, mesh}, false);
    root->addPart("Pictures/small.png", picture.get_future());
    root->addFile("Source.step", home / "Source.step");
    root->addFile("Copy.step", home / "Source.step", false);
    Status status;
    ASSERT_TRUE(package->save(status)) << ToHString(status.toString());
    std::map<HString, HString> expected{{"Settings/main.json", text}, {"Empty.json", ""},
                                        {"Body.mesh", *mesh},         {"Pictures/small.png", "drawn later"},
                                        {"Source.step", text},        {"Copy.step", text}};
    EXPECT_EQ(contentsOf(home / "First.zip"), expected);

    // The second file gets the new part in place of the former one, and all other parts of the first file.
    package->getRoot()->addPart("Settings/main.json", HString("{}"));
    expected["Settings/main.json"] = "{}";
    ASSERT_TRUE(package->saveAs(home / "Second.zip", status)) << ToHString(status.toString());
    EXPECT_EQ(contentsOf(home / "Second.zip"), expected);
}

TEST(Zip, RefusesASmallFileThatWouldFillTheMemory) {
    const auto file = Tests::newFolder() / "Package.zip";
    const auto package = ZipPackage::create(file);
    // Two parts of 40,000,000 equal characters shrink to a small file. Saving them must work; it
    // is the opening that has to be refused, with no package and an error in the status.
    for (const char* part : {"one", "two"})
        package->getRoot()->addPart(part, HString().assign(40'000'000, '0'));
    Status status;
    ASSERT_TRUE(package->save(status));
    EXPECT_FALSE(ZipPackage::open(file, status));
    EXPECT_TRUE(status.isError());
}

TEST(Zip, LeavesNothingWhenAPartCannotBeHad) {
    const auto file = Tests::newFolder() / "Package.zip";
    const auto package = ZipPackage::create(file);
    package->getRoot()->addFile("Source.step", file.parent_path() / "Missing.step");
    Status status;
    EXPECT_FALSE(package->save(status));
    EXPECT_TRUE(status.isError());
    EXPECT_TRUE(std::filesystem::is_empty(file.parent_path()));
}

TEST(Zip, LeavesNothingWhenAFileIsGoneOrCutShortMeanwhile) {
    const auto file = Tests::newFolder() / "Package.zip", source = Tests::newFolder() / "Source.v3d";
    using Loss = std::function<void()>;
    for (const bool compressed : {true, false}) {
        for (const Loss& lose : {Loss([&] { std::filesystem::resize_file(source, 1'000'000); }),
                                 Loss([&] { std::filesystem::remove(source); })}) {
            // The source is written in each round, because the round before has cut it short or
            // removed it.
            ASSERT_TRUE(FileUtil::writeFile(source, HString(3'000'000, 'v')).isOk());
            const auto package = ZipPackage::create(file);
            package->getRoot()->addPart("First.json", std::async(std::launch::deferred, [&lose] {
                                            // A deferred future runs its function in the thread
                                            // that first waits for it. The source is therefore
                                            // lost when the package fetches First.json, and
                                            // Source.v3d then has 1,000,000 of its 3,000,000 bytes
                                            // or is gone.
                                            lose();
                                            return HString();
                                        }));
            package->getRoot()->addFile("Source.v3d", source, compressed);
            Status status;
            EXPECT_FALSE(package->save(status));
            EXPECT_THAT(ToHString(status.toString()), testing::HasSubstr("Source.v3d"));
            EXPECT_TRUE(std::filesystem::is_empty(file.parent_path()));
        }
    }
}

}  // namespace
