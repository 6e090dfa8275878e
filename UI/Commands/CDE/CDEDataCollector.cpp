/*
 * Keeps the state of pages for tests, by component id. HTML arrives in onGetHtmlContent with the
 * name of a script object, which registerCDEInfo has linked to an id; storing it also marks the
 * component as loaded, and that ends waitDataLoadFinish. A test that loads a page again has to
 * call resetLoadStatus before, or the wait ends at once with the old content.
 */
#include "UI/Commands/CDE/CDEDataCollector.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/OperationContext.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Commands/CDE/CDEWebController.h"
#include "UI/Commands/CDE/KTestWebLifeCycleController.h"

#include <QtCore/QRegularExpression>
#include <QtWidgets/QApplication>
#include <QtWidgets/QDialog>

namespace Ku {

namespace {
// Gives false or an empty text for a missing key, and unlike operator[] doesn't insert it, so
// const functions can use it.
template <class Map>
typename Map::mapped_type find(const Map& map, const typename Map::key_type& key) {
    const auto found = map.find(key);
    return found != map.end() ? found->second : typename Map::mapped_type();
}
}  // namespace

CDEDataCollector* CDEDataCollector::get() {
    static CDEDataCollector collector;
    return &collector;
}

bool CDEDataCollector::getCDEDataLoadStatus(const Ks::IString& cdeId) const {
    return find(loaded_, cdeId);
}

// The registered script objects and pages stay, so components needn't register again between
// tests.
void CDEDataCollector::resetLoadStatus() {
    loaded_.clear();
    html_.clear();
    testResults_.clear();
}

void CDEDataCollector::setLoadedHtmlContents(const Ks::IString& cdeId, const Ks::IString& html) {
    html_[cdeId] = html;
    loaded_[cdeId] = true;
}

Ks::IString CDEDataCollector::getLoadedHtmlContents(const Ks::IString& cdeId) const {
    return find(html_, cdeId);
}

std::vector<Ks::IString> CDEDataCollector::getParsedLoadedHtmlContents(
    const Ks::IString& cdeId, const QRegularExpression* pattern) const {
    // The second group excludes angle brackets, so a div with other elements inside doesn't match,
    // but a div nested within it can.
    static const QRegularExpression plainDiv(R"(<(div)[^>]*>([^<>]+?)<\/(div)>)");
    std::vector<Ks::IString> texts;
    auto matches = (pattern ? *pattern : plainDiv).globalMatch(Ks::toQString(getLoadedHtmlContents(cdeId)));
    while (matches.hasNext()) {
        const auto match = matches.next();
        if (match.regularExpression().captureCount() == 3)
            texts.push_back(match.captured(2).toStdWString());
    }
    return texts;
}

// Also marks the component as loaded, so waitDataLoadFinish works for pages that send only a test
// result.
void CDEDataCollector::setInterfaceTestResult(const Ks::IString& cdeId, const Ks::HString& result) {
    testResults_[cdeId] = result;
    loaded_[cdeId] = true;
}

Ks::HString CDEDataCollector::getInterfaceTestResult(const Ks::IString& cdeId) const {
    return find(testResults_, cdeId);
}

// HTML from an unregistered script object is reported and kept under a substitute id. It doesn't
// end the wait for the real component.
void CDEDataCollector::onGetHtmlContent(const Ks::HString& jsObject, const Ks::IString& html) {
    const Ks::IString cdeId = find(components_, jsObject);
    if (cdeId.empty())
        KS_BUG("Unknown CDE component when collect data for tests.");
    setLoadedHtmlContents(cdeId.empty() ? L"Unknown cde component" : cdeId, html);
}

bool CDEDataCollector::waitForCdeData(const std::function<bool()>& done) const {
    return Ks::waitUnlessClosing(done, 50'000);
}

// An empty id fails at once instead of using up the whole waiting time.
bool CDEDataCollector::waitDataLoadFinish(const Ks::IString& cdeId) const {
    return !cdeId.empty() && waitForCdeData([&] { return getCDEDataLoadStatus(cdeId); });
}

// Any visible top-level dialog ends the wait, whichever page it belongs to, except the progress
// window, which can be open before the expected dialog.
void CDEDataCollector::waitForDialogShow() const {
    const auto isShown = [](const QWidget* window) {
        return window->isVisible() && qobject_cast<const QDialog*>(window) &&
               window->objectName() != "LongWorkProgress";
    };
    Ks::waitUnlessClosing([&] { return std::ranges::any_of(QApplication::topLevelWidgets(), isShown); },
                          30'000);
}

// The results of both waits are ignored. After a timeout the caller gets whatever is stored,
// possibly an empty text.
Ks::IString CDEDataCollector::waitForLoadedContent(const Ks::IString& cdeId) const {
    waitDataLoadFinish(cdeId);
    waitForDialogShow();
    return getLoadedHtmlContents(cdeId);
}

Ks::HString CDEDataCollector::sendEventAppHomeAndGetResult(const Ks::IString& target,
                                                           const Ks::HString& event,
                                                           const Ks::HString& json) {
    const auto found = pages_.find(target);
    // Calling the stored function shows the page, so this has an effect even if no browser is
    // found afterwards.
    const CDEWebController* const page = found != pages_.end() ? found->second() : nullptr;
    SingleTabBrowser* const browser = page && page->webBrowser() ? page->webBrowser()->currentTab() : nullptr;
    if (!browser)
        return {};
    browser->toHtml(this);
    // The JSON goes before the event name here, the reverse of this function's own order. Both are
    // texts, so the compiler wouldn't notice a swap.
    return KTestWebLifeCycleController::get()->sendEventToBrowserAndGetResult(browser, json, event);
}

}  // namespace Ku
