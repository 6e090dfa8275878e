#include "Tests/Support/TestSupport.h"

namespace {

TEST(WidePaths, HoldEveryLetter) {
    const std::filesystem::path path(L"/tmp/Geh\u00e4use \U0001F527.v3d");
    EXPECT_EQ(path.string(), "/tmp/Geh\xc3\xa4use \xf0\x9f\x94\xa7.v3d");
    EXPECT_EQ(path.wstring(), L"/tmp/Geh\u00e4use \U0001F527.v3d");
}

}  // namespace
