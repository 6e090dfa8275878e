#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Tests/Support/TestSupport.h"

namespace {

namespace fs = std::filesystem;

TEST(WidePaths, HoldEveryLetter) {
    const fs::path path = Ks::toPath(L"/tmp/Geh\u00e4use \U0001F527.v3d");
    EXPECT_EQ(path.string(), "/tmp/Geh\xc3\xa4use \xf0\x9f\x94\xa7.v3d");
    EXPECT_EQ(Ks::ToIString(path), L"/tmp/Geh\u00e4use \U0001F527.v3d");
}

/// The standard library's conversion throws an exception for letters that aren't ASCII. The compiler doesn't
/// warn about it, so the test searches the programs for its symbol.
TEST(WidePaths, AreNeverConvertedByTheStandardLibrary) {
    constexpr std::string_view converter = "_ZNSt7codecvtIwc11__mbstate_tEC";
    const fs::path build = Ks::PathInfo::coreAddInDirectory().parent_path();
    for (const char* name : {"lib/libKsBase.so", "lib/libKsData.so", "lib/libKsScene.so",
                             "lib/libKuClient.so", "addins/libKuCommands10.so", "bin/veltra"}) {
        QFile file(build / name);
        ASSERT_TRUE(file.open(QIODevice::ReadOnly)) << name;
        const std::string_view code(reinterpret_cast<char*>(file.map(0, file.size())), file.size());
        EXPECT_EQ(code.find(converter), code.npos) << name << " needs Ks::toPath or Ks::ToIString";
    }
}

}  // namespace
