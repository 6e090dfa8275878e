/*
 * Replaces one query variable and compares the whole address: the new value is encoded and moves
 * to the end, the host becomes lower case.
 */
#include "Platform/Base/Uri.h"
#include "Tests/Support/TestSupport.h"

TEST(Uri, ReplacesAVariableAndKeepsTheRest) {
    Ks::Uri address("https://User@Example.ORG:8080/a%20b?locale=en&q=1%2B1#top");
    address.SetEncode(true);
    address.SetQueryVariable("locale", "a&b=100%");
    EXPECT_EQ(address.ToString(), "https://User@example.org:8080/a%20b?q=1%2B1&locale=a%26b%3D100%25#top");
    EXPECT_EQ(Ks::Uri("no/scheme").ToString(), "");
}
