/*
 * Checks whether the HTML of an open page contains a text or matches a regular expression. Each
 * run of a validation creates a validator, which polls the page, writes its HTML to an XML result,
 * then loads that result and searches it. The page delivers its HTML through a shared collector,
 * from which each answer is taken once. The two definitions at the end differ in their names and
 * in the function that finds the browser.
 */
#include "UI/Commands/Testing/KTestWeb/KTestHtmlContentValidator.h"

#include "Platform/Base/Thread.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Commands/Help/Guide/GuideWindows.h"
#include "UI/Commands/Help/Guide/VeltraGuideController.h"

#include <QtCore/QDeadlineTimer>
#include <QtCore/QRegularExpression>

namespace Ku {

namespace fs = std::filesystem;
using Ks::HString;
using Ks::IString;
using Ks::Test::Validation::ValidationDef;
using Parameters = Ks::TextCommandParameters;

namespace {

/// Stores the HTML that browsers deliver, by the name of their script object.
class KTestWebDataCollector : public IWebBrowserDataCollector {
public:
    static KTestWebDataCollector& get() {
        static KTestWebDataCollector collector;
        return collector;
    }
    // A newer answer under the same name replaces one that wasn't fetched.
    void onGetHtmlContent(const HString& key, const IString& html) override { html_[key] = html; }
    /// Returns the HTML and removes it from the collector.
    IString getHtmlContent(const HString& key) { return std::exchange(html_[key], {}); }

private:
    std::map<HString, IString> html_;
};

/// Returns the page's HTML; empty when the page isn't loaded or doesn't answer in time.
IString currentHtml(SingleTabBrowser* browser) {
    if (!browser || !browser->jsObject() || !browser->loaded())
        return {};
    auto& collector = KTestWebDataCollector::get();
    // The answer is stored under this name, so the request and the wait below must use the same
    // one.
    const HString key = browser->jsObject()->identifier()->name();
    // Removes a late answer to an earlier request, which contains an old state of the page.
    collector.getHtmlContent(key);
    browser->toHtml(&collector);
    IString html;
    // The test of `html` comes first because fetching removes the text from the collector. If the
    // condition were evaluated again after a success, a second fetch would overwrite the HTML with
    // an empty text.
    Ks::waitFor([&] { return !html.empty() || !(html = collector.getHtmlContent(key)).empty(); }, 5'000);
    return html;
}

// The default check runs first and its failure is returned unchanged. A malformed pattern is
// rejected here with the reason, before any waiting for a page.
std::pair<bool, IString> checkParameters(const ValidationDef& definition, const Parameters& parameters) {
    const auto verdict = ValidationDef::defaultValidationFunc()(definition, parameters);
    if (!verdict.first)
        return verdict;
    if (!parameters.hasFlag("useRegex")) {
        // Name and pattern are the first two parameters. A third one is the expected value, which
        // is compared with captured texts and so needs a regular expression.
        if (parameters.parameters() > 2)
            return {false, L"Can't test for expected value if not a regex"};
    } else if (const QRegularExpression pattern(Ks::toQString(parameters[1])); !pattern.isValid()) {
        return {false, L"Invalid regex pattern '" + parameters[1] + L"'. Raised exception '" +
                           pattern.errorString().toStdWString() + L"'."};
    }
    return verdict;
}

}  // namespace

// The provider is only stored here and copied into each validator, so the browser is looked up
// when the validation runs.
ValidationDef KTestHtmlContentValidator::createValidator(HString name, HString group, HString description,
                                                         BrowserProvider provider) {
    return ValidationDef(
        std::move(name), std::move(group), std::move(description),
        [provider](const Parameters& parameters, Ks::Status& status) {
            KTestHtmlContentValidator(parameters, provider).validate(status);
        },
        {{"waitForContent", "True if validator should wait until the content requirements are met"},
         {"useRegex", "True if pattern to match is regex"}},
        {{"Name", "Name is used to distinguish between the different instances of validator", "v0"},
         {"Pattern", "pattern to be matched in html content (regex if /useRegex flag is set)."},
         {"Expected", "Expected value of matched regex (can be used only with /useRegex flag)", {}, true}},
        checkParameters);
}

KTestHtmlContentValidator::KTestHtmlContentValidator(const Parameters& parameters, BrowserProvider provider)
    : TestValidator("HtmlContentValidator", Ks::ToHString(parameters[0]), ".xml"),
      provider_(std::move(provider)),
      pattern_(parameters[1]),
      expected_(parameters[2]),
      useRegex_(parameters.hasFlag("useRegex")),
      waitForContent_(parameters.hasFlag("waitForContent")) {}

// Used twice: while waiting, to see if the content has arrived, and when comparing, on the
// recorded HTML.
bool KTestHtmlContentValidator::validateContent(const IString& html) const {
    if (!useRegex_)
        return html.find(pattern_) != IString::npos;
    // std::regex isn't used, since it recurses for each character and a page would cause a stack overflow.
    const QRegularExpression pattern(Ks::toQString(pattern_));
    for (const QRegularExpressionMatch& match : pattern.globalMatch(Ks::toQString(html))) {
        // The captured texts are the whole match followed by its groups, and one of them must
        // equal the expected value completely. With the pattern `v(\d+)` and the expected value
        // 12, "v12" passes through its group, but "v123" doesn't, as it captures 123. Without an
        // expected value, any match is enough.
        if (expected_.empty() || match.capturedTexts().contains(Ks::toQString(expected_)))
            return true;
    }
    return false;
}

IString KTestHtmlContentValidator::waitForPageToBeLoaded() const {
    // The condition in the loop's last part is never true, so it just waits between two attempts.
    // The time limit of 20 seconds is checked before an attempt, and an attempt that has begun may
    // exceed it.
    for (const QDeadlineTimer end(20'000); !end.hasExpired(); Ks::waitFor([] { return false; }, 100)) {
        // The browser is requested again each time, since the page may be closed while waiting.
        const IString html = currentHtml(provider_());
        if (!html.empty() && (!waitForContent_ || validateContent(html)))
            return html;
    }
    // If the awaited content never appears, the result is empty, even if the page had delivered
    // other HTML.
    return {};
}

void KTestHtmlContentValidator::onGenerateResult(const Ks::Test::TestContext&, const fs::path& result,
                                                 Ks::Status& status) {
    Ks::XMLDocument document;
    document.setRoot(document.createNode("results"));
    // The view refers to a temporary text, which lives until the end of this statement. Don't move
    // the view into a variable.
    document.root()["htmlContent"] = std::wstring_view(waitForPageToBeLoaded());
    document.save(result, status);
}

void KTestHtmlContentValidator::onCompare(const Ks::Test::TestContext&, const fs::path& result,
                                          const fs::path&, Ks::Status& status) {
    Ks::XMLDocument document;
    // The document is read only if it could be loaded. A load failure is left to the status that
    // `load` received, without adding a message about the pattern.
    if (!document.load(result, status) ||
        validateContent(Ks::ToIString(document.root()["htmlContent"].value())))
        return;
    status.addError(expected_.empty()
                        ? L"Failed to find pattern '" + pattern_ + L"'."
                        : L"Failed to find '" + expected_ + L"' in matches of pattern '" + pattern_ + L"'.");
}

namespace Commands {
namespace {

// The controller is requested inside the function, so initializing this static object doesn't
// touch it.
const ValidationDef guide = KTestHtmlContentValidator::createValidator(
    "veltraGuideHtmlContentValidator", "Veltra", "Validate html content of VeltraGuide.",
    [] { return VeltraGuideController::get()->getWebBrowser(); });

const ValidationDef survey = KTestHtmlContentValidator::createValidator(
    "feedbackSurveyHtmlContentValidator", "Veltra", "Validate html content of FeedbackSurvey.",
    [] { return FeedbackSurvey::get()->browser(); });

}  // namespace
}  // namespace Commands
}  // namespace Ku
