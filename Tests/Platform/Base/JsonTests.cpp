/*
 * Checks that JSON survives reading and writing unchanged, that broken text stays contained, and
 * that copied nodes are independent of their origin. The last test fills a tree and a direct text
 * writer with the same values and expects equal output.
 */
#include "Platform/Base/JsonText.h"

#include <gtest/gtest.h>

using Ks::HString;
using Ks::JSONNode;

TEST(Json, IsWrittenAsItWasRead) {
    // The texts are already in the compact form and have their members out of alphabetical order,
    // so comparing them also proves that the order is kept.
    for (const HString text : {R"({"b":1,"a":[true,null,-2.5,"",{}],"":[]})",
                               R"(["a \"quote\"","back\\slash","line\nend\u0001","Größe 📐"])",
                               R"([0.1,1e+300,9223372036854775807])", R"("alone")"}) {
        EXPECT_EQ(JSONNode(text).stringify(), text);
        EXPECT_EQ(JSONNode(JSONNode(text).stringify(true)).stringify(), text);
    }
}

TEST(Json, BrokenTextCannotBreakTheWhole) {
    JSONNode node;
    // The byte FF can't occur in UTF-8. It becomes the replacement character EF BF BD, and the
    // quote after it is still escaped.
    node["name"] = "\xff\"";
    EXPECT_EQ(node.stringify(), "{\"name\":\"\xEF\xBF\xBD\\\"\"}");
    EXPECT_EQ(JSONNode("{broken").stringify(), "");
}

TEST(Json, MembersHaveTheNameOfTheirPlace) {
    const JSONNode node(R"({"a":{"b":1},"list":[]})");
    node["copy"] = node["a"];
    node["list"].push_back(node["a"]);
    // The two copies made before must keep the object with "b", although "a" is now a number. "a"
    // also keeps its place as the first member.
    node["a"] = 2;
    HString names;
    for (const auto& member : node.children())
        names += member.name() + ' ';
    EXPECT_EQ(names, "a list copy ");
    EXPECT_EQ(node["copy"]["b"].name(), "b");
    EXPECT_EQ(node["list"][0].name(), "");
    EXPECT_EQ(JSONNode(node["copy"]).name(), "");
    EXPECT_EQ(node.stringify(), R"({"a":2,"list":[{"b":1}],"copy":{"b":1}})");
}

TEST(JSONText, IsTheSameAsThatOfATree) {
    const JSONNode tree, printed, list("[1, 2]");
    const auto fill = [&](const auto& row) {
        row["name"] = HString("A \"big\" one\n");
        row["type"] = "File";
        row["place"] = Ks::IString(L"T\u00FCr");
        row["size"] = std::int64_t(5'000'000'000);
        row["isCached"] = true;
        row["users"] = list;
    };
    fill(tree["row"]);
    HString text;
    // The writer is a temporary that is gone after this statement, before the text is used.
    fill(Ks::JSONObjectText(text));
    printed["row"] = Ks::PrintedJSON(text);
    EXPECT_EQ(printed.stringify(), tree.stringify());
    EXPECT_EQ(printed.stringify(true), tree.stringify(true));
}
