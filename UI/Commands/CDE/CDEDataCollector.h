#pragma once

#include "Platform/Base/Json.h"
#include "UI/Client/Web/IWebBrowserObserver.h"

#include <functional>
#include <map>
#include <vector>

class QRegularExpression;

namespace Ku {

class CDEWebController;

/// Collects information about pages for tests: whether a page has loaded its data, what it shows, and the
/// results of its own tests. The window still reacts while a function waits for a page.
class CDEDataCollector : public IWebBrowserDataCollector {
public:
    static CDEDataCollector* get();

    /// Stores which component has this script object.
    void registerCDEInfo(const Ks::IString& cdeId, const Ks::HString& jsObject) {
        components_[jsObject] = cdeId;
    }
    void setCDEDataLoadStatus(const Ks::IString& cdeId, bool loaded) { loaded_[cdeId] = loaded; }
    bool getCDEDataLoadStatus(const Ks::IString& cdeId) const;
    void resetLoadStatus();

    void setLoadedHtmlContents(const Ks::IString& cdeId, const Ks::IString& html);
    Ks::IString getLoadedHtmlContents(const Ks::IString& cdeId) const;
    /// Returns the text in the second group of each match. The pattern must have three groups, for example
    /// for the beginning, the text and the end of an element; otherwise nothing is returned. Without a
    /// pattern, returns the texts of all div elements that contain only text.
    std::vector<Ks::IString> getParsedLoadedHtmlContents(const Ks::IString& cdeId,
                                                         const QRegularExpression* pattern = nullptr) const;
    void setInterfaceTestResult(const Ks::IString& cdeId, const Ks::HString& result);
    Ks::HString getInterfaceTestResult(const Ks::IString& cdeId) const;
    void onGetHtmlContent(const Ks::HString& jsObject, const Ks::IString& html) override;

    bool waitForCdeData(const std::function<bool()>& done) const;
    bool waitDataLoadFinish(const Ks::IString& cdeId) const;
    void waitForDialogShow() const;
    Ks::IString waitForLoadedContent(const Ks::IString& cdeId) const;

    // ---- questions to the pages of the home tab
    /// `activate` shows the page and returns its controller, or null when the page is not in use.
    void registerPage(const Ks::IString& target, std::function<CDEWebController*()> activate) {
        pages_[target] = std::move(activate);
    }
    /// `target` is "veltra-home-tab", "veltra-side-panel" or "veltra-content-panel". Returns an empty text
    /// if the page doesn't answer.
    Ks::HString sendEventAppHomeAndGetResult(const Ks::IString& target, const Ks::HString& event,
                                             const Ks::HString& json);

private:
    CDEDataCollector() = default;

    std::map<Ks::IString, std::function<CDEWebController*()>> pages_;
    std::map<Ks::IString, Ks::IString> html_;
    std::map<Ks::IString, bool> loaded_;
    std::map<Ks::HString, Ks::IString> components_;
    std::map<Ks::IString, Ks::HString> testResults_;
};

}  // namespace Ku
