#pragma once

#include "Platform/Base/Json.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Web/WebBrowser.h"

#include <QtCore/QPointer>
#include <QtTest/QTest>
#include <QtWebEngineWidgets/QWebEngineView>

namespace Tests {

/// Uses a page in a real browser view, as a user does. Expressions are JavaScript with these functions:
/// `all(selector)` lists the visible elements, `texts(selector)` joins their texts with "|", and
/// `find(selector, text)` returns the first one that contains the text. An exception that the page doesn't
/// catch fails the test.
class PageDriver : private Ku::IWebBrowserObserver {
public:
    explicit PageDriver(Ku::WebBrowser* browser)
        : browser_(browser), view_(qobject_cast<QWebEngineView*>(browser->getQWidget())) {
        browser_->subscribe(this);
    }
    ~PageDriver() override {
        if (browser_ && view_ && view_->isVisible() && !::testing::Test::HasFailure())
            expect(cutOff, "");
        if (browser_)
            browser_->unsubscribe(this);
    }

    /// The expression's value as text, or its exception.
    std::string value(const std::string& expression) const {
        static const std::string helpers = R"(
            const all = (selector) => [...document.querySelectorAll(selector)].filter((e) => e.getClientRects().length);
            const texts = (selector) => all(selector).map((e) => e.textContent).join("|");
            const find = (selector, text = "") => all(selector).find((e) => e.textContent.includes(text));)";
        if (!view_ || !view_->page())
            return "no page";
        const auto result = std::make_shared<std::optional<std::string>>();
        view_->page()->runJavaScript(
            QString::fromStdString("(() => {" + helpers + "try { return String(" + expression +
                                   "); } catch (error) { return String(error); } })()"),
            [result](const QVariant& answer) { *result = answer.toString().toStdString(); });
        Ks::waitFor([&] { return result->has_value(); }, patience);
        return result->value_or("no answer");
    }

    using Place = std::source_location;

    /// Waits until the expression has this value. If the test has already failed, it waits only briefly.
    bool expect(const std::string& expression, const std::string& wanted = "true",
                const Place& place = Place::current()) const {
        // Counts tries instead of seconds, so that a test doesn't fail when the computer stops for a while.
        for (int tries = ::testing::Test::HasFailure() ? 50 : 1000;; --tries) {
            const std::string last = value(expression);
            if (last == wanted)
                return true;
            if (tries == 0) {
                ADD_FAILURE_AT(place.file_name(), int(place.line()))
                    << expression << "\n  is " << last << "\n  not " << wanted
                    << "\nThe page shows: " << value("document.body.innerText.replace(/\\s+/g, ' ')");
                return false;
            }
            Ks::waitFor([] { return false; }, 20);
        }
    }

    /// Waits until an element contains the text.
    bool see(const std::string& selector, const std::string& text = {},
             const Place& place = Place::current()) const {
        return expect("Boolean(" + element(selector, text) + ")", "true", place);
    }

    /// Waits for an element, focuses it and sends it a mouse event, such as "dblclick" or "mouseenter". The
    /// expression returns an empty text, since that is also the answer of a page that the event closes.
    void click(const std::string& selector, const std::string& text = {}, const std::string& event = "click",
               const Place& place = Place::current()) const {
        expect("((e) => (e.focus(), e.dispatchEvent(new MouseEvent('" + event +
                   "', {bubbles: true, cancelable: true, clientX: 300, clientY: 100})), ''))(" +
                   element(selector, text) + ")",
               "", place);
    }

    /// Sends a real key to the element with the focus.
    void press(Qt::Key key, Qt::KeyboardModifiers modifiers = {}) const {
        QTest::keyClick(view_->focusProxy(), key, modifiers);
    }
    void type(const QString& text) const { QTest::keyClicks(view_->focusProxy(), text); }

    /// Converts a text to a JavaScript literal.
    static std::string literal(const std::string& text) {
        Ks::JSONNode list("[]");
        list.push_back(text);
        return list[0].stringify();
    }

private:
    void browserDeleted() override { browser_ = nullptr; }
    void javascriptConsoleMessage(QWebEnginePage::JavaScriptConsoleMessageLevel, const Ks::IString& message,
                                  int line, const Ks::IString& source) override {
        if (message.starts_with(L"Uncaught"))
            ADD_FAILURE() << Ks::ToHString(source) << ":" << line << ": " << Ks::ToHString(message);
    }
    static std::string element(const std::string& selector, const std::string& text) {
        return "find(" + literal(selector) + ", " + literal(text) + ")";
    }
    /// The names of the buttons that extend beyond the page's right edge.
    static constexpr char cutOff[] =
        "all('button').filter((e) => e.getBoundingClientRect().right > innerWidth + 1)"
        ".map((e) => e.textContent || e.title).join()";
    static constexpr int patience = 60000;
    Ku::WebBrowser* browser_;
    QPointer<QWebEngineView> view_;
};

}  // namespace Tests
