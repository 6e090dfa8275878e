/*
 * Checks that texts are compared without regard to case in the same way under any C locale, and
 * that passwords are masked in lines before they are shown. Both meet in the first test, where a
 * secret is found by a word in other case.
 */
#include "Platform/Base/Text.h"

#include "Platform/Base/SecretLines.h"
#include "Tests/Support/TestSupport.h"

#include <clocale>

namespace {

/// The C library compares letters by the rules of the system's language. In this one, it knows only ASCII.
struct PlainLanguage {
    PlainLanguage() { std::setlocale(LC_CTYPE, "C"); }
    ~PlainLanguage() { std::setlocale(LC_CTYPE, former.c_str()); }
    // Initialized before the constructor's body runs, so it holds the locale that is about to be
    // replaced. It is a copy because later calls of setlocale may overwrite the returned text.
    const std::string former = std::setlocale(LC_CTYPE, nullptr);
};

TEST(Texts, AreComparedInTheSameWayInEveryLanguage) {
    const PlainLanguage plain;
    const std::tuple<const wchar_t*, const wchar_t*, bool> cases[] = {
        {L"B.IGES", L"b.iges", true}, {L"GRÖN", L"grön", true}, {L"ı", L"i", false}, {L"ab", L"abc", false}};
    for (const auto& [a, b, isEqual] : cases)
        EXPECT_EQ(Ks::Strings::equalIgnoringCase(a, b), isEqual) << Ks::ToHString(a);
    const Ks::SecretAfter word(L"Schlüssel");
    EXPECT_EQ(Ks::withoutSecrets(L"SCHLÜSSEL abc"), L"SCHLÜSSEL *****");
}

TEST(Texts, AreShownWithoutThePasswordsThatTestsTypeIntoPages) {
    // A semicolon inside quotes does not end the typed text. With two passwords in a line, one
    // mask covers everything from the first typed text to the last, including the step between
    // them.
    const std::pair<const wchar_t*, const wchar_t*> cases[] = {
        {L"\"When I click 'A'; And I type 'x; into y' into '[type=password]'; And I click 'B'\" /next",
         L"\"When I click 'A'; And I type ***** into '[type=password]'; And I click 'B'\" /next"},
        {L"When I type 'a' into 'Password'; And I type 'b' into 'New password'",
         L"When I type ***** into 'New password'"},
        {L"When I type 'Pin' into 'Name'; And I click 'Set Password'",
         L"When I type 'Pin' into 'Name'; And I click 'Set Password'"}};
    for (const auto& [line, shown] : cases)
        EXPECT_EQ(Ks::withoutSecrets(line), shown);
}

}  // namespace
