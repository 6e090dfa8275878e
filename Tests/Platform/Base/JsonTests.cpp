#include "Platform/Base/Json.h"

#include <gtest/gtest.h>

using Ks::HString;
using Ks::JSONNode;

TEST(Json, IsWrittenAsItWasRead) {
    for (const HString text : {R"({"b":1,"a":[true,null,-2.5,"",{}],"":[]})",
                               R"(["a \"quote\"","back\\slash","line\nend\u0001","Größe 📐"])",
                               R"([0.1,1e+300,9223372036854775807])", R"("alone")"}) {
        EXPECT_EQ(JSONNode(text).stringify(), text);
        EXPECT_EQ(JSONNode(JSONNode(text).stringify(true)).stringify(), text);
    }
}

TEST(Json, BrokenTextCannotBreakTheWhole) {
    JSONNode node;
    node["name"] = "\xff\"";
    EXPECT_EQ(node.stringify(), "{\"name\":\"\xEF\xBF\xBD\\\"\"}");
    EXPECT_EQ(JSONNode("{broken").stringify(), "");
}
