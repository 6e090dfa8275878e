/*
 * Drives the sign-in page of a SignInDialog from C++ and checks which account its token belongs
 * to. Each test shows a dialog, waits until its browser has loaded, and injects JavaScript that
 * fills in and submits the form. The scripts run on timers inside the page, so the injecting calls
 * return before anything is submitted, and the tests then wait for the effect: the dialog is
 * hidden after a successful sign-in, or the page's title changes.
 */
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/Accounts.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Cloud/SignIn.h"
#include "UI/Client/Web/SingleTabBrowser.h"

namespace {

/// Fills in the page's form as soon as it is visible, and submits it.
void fill(Ku::SignInDialog& dialog, const std::string& fields) {
    // A failed ASSERT_TRUE leaves just this helper, not the test that called it.
    auto* page = dialog.browser()->jsObject();
    ASSERT_TRUE(page);
    // `fields` is pasted in as a JavaScript object literal whose keys are the names of form
    // elements, so a key that the form lacks throws in the page. The check repeats after 20 ms
    // because the form can still be missing or hidden when the script arrives.
    page->ExecuteJavaScript(Ks::ToIString(
        "(() => { const timer = setInterval(() => { const form = document.querySelector('form');"
        "if (!form || form.hidden) return; clearInterval(timer);"
        "for (const [name, value] of Object.entries(" +
        fields + ")) form.elements[name].value = value; form.requestSubmit(); }, 20); })();"));
}

std::string userOf(const Ku::SignInDialog& dialog) {
    return Ks::Accounts::get()->userOf(dialog.token());
}

TEST(SignInPage, TakesANewPasswordForAForgottenOne) {
    Ks::HString token;
    ASSERT_TRUE(
        Ks::Accounts::get()->create(L"Ada", L"", L"ada@example.com", L"long forgotten", token).isOk());
    Ku::SignInDialog dialog;
    dialog.show();
    Tests::waitUntil([&] { return dialog.browser()->loaded(); });
    // The element `other` exists before it has a text, so the click waits for the text.
    dialog.browser()->jsObject()->ExecuteJavaScript(
        L"(() => { const timer = setInterval(() => { const other = document.getElementById('other');"
        L"if (!other.textContent) return; clearInterval(timer); other.click(); }, 20); })();");
    fill(dialog, R"({password: 'well remembered'})");
    Tests::waitUntil([&] { return !dialog.isVisible(); });
    EXPECT_FALSE(userOf(dialog).empty());
    EXPECT_TRUE(Ks::Accounts::get()->signIn(L"Ada", L"well remembered", token).isOk());
}

TEST(SignInPage, LetsTheOwnerOfARestoredBackupSignIn) {
    auto* const service = Ks::LocalService::get();
    const Ks::HString user = service->localUserId();
    ASSERT_TRUE(service->saveUser({user, "Ada", "Miller", "ada@example.com"}).isOk());
    Ks::HString token;
    // Eve shares neither name nor address with Ada. The saved local user alone is enough for the
    // refusal.
    EXPECT_TRUE(Ks::Accounts::get()
                    ->create(L"Eve", L"", L"eve@example.com", L"takes it over", token)
                    .matchingError("EXISTS"));
    Ku::SignInDialog dialog;
    dialog.show();
    Tests::waitUntil([&] { return dialog.browser()->loaded(); });
    fill(dialog, R"({password: 'long enough'})");
    Tests::waitUntil([&] { return !dialog.isVisible(); });
    EXPECT_EQ(userOf(dialog), user);
    EXPECT_EQ(service->user(user)->name(), "Ada Miller");
}

TEST(SignInPage, MakesAnAccountAndTakesItsPasswordLater) {
    {
        Ku::SignInDialog dialog;
        dialog.show();
        Tests::waitUntil([&] { return dialog.browser()->loaded(); });
        fill(dialog, R"({firstName: 'Ada', email: 'ada@example.com', password: 'long enough'})");
        Tests::waitUntil([&] { return !dialog.isVisible(); });
        EXPECT_FALSE(userOf(dialog).empty());
    }
    Ku::SignInDialog dialog;
    dialog.show();
    Tests::waitUntil([&] { return dialog.browser()->loaded(); });
    fill(dialog, R"({name: 'Ada', password: 'wrong'})");
    // The page reports a refusal in its own text, which C++ can't observe here. This script turns
    // it into a title change, which the observer below receives.
    dialog.browser()->jsObject()->ExecuteJavaScript(
        L"(() => { const timer = setInterval(() => { if (!document.getElementById('error').textContent) "
        L"return;"
        L"clearInterval(timer); document.title = 'refused'; }, 20); })();");
    struct Title : Ku::IWebBrowserObserver {
        void titleChanged(const Ks::IString& title) override { text = title; }
        Ks::IString text;
    } title;
    dialog.browser()->subscribe(&title);
    Tests::waitUntil([&] { return title.text == L"refused"; });
    EXPECT_TRUE(dialog.isVisible());
    fill(dialog, R"({name: 'ada@example.com', password: 'long enough'})");
    Tests::waitUntil([&] { return !dialog.isVisible(); });
    EXPECT_FALSE(userOf(dialog).empty());
    // `title` is destroyed before `dialog`, so the browser must drop its pointer first.
    dialog.browser()->unsubscribe(&title);
}

}  // namespace
