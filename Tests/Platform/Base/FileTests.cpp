#include "Platform/Base/Files.h"
#include "Tests/Support/TestSupport.h"

namespace {

namespace fs = std::filesystem;

TEST(Files, AReplacedFileStaysWhereItsLinkLeadsAndAsPrivateAsItWas) {
    const fs::path folder = Tests::newFolder(), file = folder / "Lamp.v3d", link = folder / "shortcut.v3d";
    ASSERT_TRUE(Ks::FileUtil::writeFile(file, "first").isOk());
    fs::create_symlink(file.filename(), link);
    for (const fs::perms wanted : {fs::perms(0600), fs::perms(0664)}) {
        fs::permissions(file, wanted);
        const std::string content = std::to_string(int(wanted));
        ASSERT_TRUE(Ks::FileUtil::writeFile(link, content).isOk());
        EXPECT_TRUE(fs::is_symlink(link));
        EXPECT_EQ(Ks::FileUtil::readTextFile(file), content);
        EXPECT_EQ(fs::status(file).permissions(), wanted);
    }
}

}  // namespace
