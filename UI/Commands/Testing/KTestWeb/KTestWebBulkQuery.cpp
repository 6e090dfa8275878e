// Records what a panel's page answers to a query, such as "items" for the names in its lists. The queries are
// in `Pages/common/automation.js`.

#include "UI/Commands/CDE/KTestWebLifeCycleController.h"
#include "UI/Commands/Testing/KTestWeb/KTestWebPanels.h"
#include "UI/Commands/Testing/Validators/XMLValidator.h"

namespace Ku {
namespace {

using Ks::HString;

// Sends one query to the page and converts the JSON answer to XML below the root of the result.
class KTestWebBulkQueryValidator : public XMLValidator {
public:
    // The browser must not be null. The definition below ensures this before it creates a
    // validator.
    KTestWebBulkQueryValidator(const HString& type, const Parameters& parameters, SingleTabBrowser* browser)
        : XMLValidator(type, parameters, "BulkQuery"), browser_(browser) {}

private:
    bool record(const Ks::XMLNode& root, Ks::Status& status) override {
        const Ks::JSONNode request;
        // Parameter 0 is the name of the test, parameter 1 that of the query.
        request["bulkQueryName"] = parameters[1];
        const Ks::JSONNode answer(KTestWebLifeCycleController::get()->sendEventToBrowserAndGetResult(
            browser_, request.stringify(), "BulkQuery"));
        // Without this error, a missing answer could become the baseline, and the test would always pass.
        if (!answer.exists("result"))
            status.addError(L"Failed, '" + answer["error"].asIString(L"The page has not answered") + L"'.");
        // Runs after an error too. The failure is reported by the status alone, not by the return
        // value.
        jsonToXmlNode(answer["result"], root, "result");
        return true;
    }

    /// Only texts are recorded. Numbers and booleans are ignored.
    static void jsonToXmlNode(const Ks::JSONRef& value, const Ks::XMLNode& parent, const HString& name) {
        // For example, {"items": ["A", "B"]} becomes a `result` element with an `items` element,
        // which contains two `item` elements with the values A and B.
        if (value.isString()) {
            addElement(parent, name)["value"] = value.asHString();
        } else if (value.isArray() || value.isObject()) {
            // Added before its entries are visited, so an empty list still leaves an element in
            // the result.
            const Ks::XMLNode node = addElement(parent, name);
            // Entries of an array have no names of their own, hence the fixed `item`.
            for (const Ks::JSONRef& entry : value.children())
                jsonToXmlNode(entry, node, value.isArray() ? "item" : entry.name());
        }
    }

    // Used for a single run only, since the validator is a temporary object.
    SingleTabBrowser* const browser_;
};

// Takes a function instead of a browser, because these definitions are static objects and the page
// may open, close or change between runs.
struct KTestWebBulkQueryDef : ValidationDef {
    KTestWebBulkQueryDef(const HString& name, const HString& panel, SingleTabBrowser* (*getBrowser)())
        : ValidationDef(name, "Veltra", "Validate " + panel + " with Bulk Query",
                        [name, getBrowser](const Parameters& parameters, Ks::Status& status) {
                            // If there is no browser, `require` has already added the error, and
                            // no validator is created.
                            if (auto* const browser = getBrowser(); KTestWebPanels::require(browser, status))
                                KTestWebBulkQueryValidator(name, parameters, browser).validate(status);
                        },
                        {},
                        {nameParameter(), {"Bulk Query Name", "Bulk Query to execute", "Bulk Query Name"}}) {}
};

// A further panel needs one more entry here and a function that returns its browser.
const KTestWebBulkQueryDef bulkQueries[] = {
    {"DataPanelBulkQuery", "Data Panel component", KTestWebPanels::dataPanel},
    {"ExtensionManagerBulkQuery", "Extension Manager", KTestWebPanels::extensionManager},
    {"ContentPanelBulkQuery", "Content Panel component", KTestWebPanels::contentPanel},
    {"SidePanelBulkQuery", "Side Panel component", KTestWebPanels::sidePanel},
    {"PersonalizationScreenBulkQuery", "Personalization Screen", KTestWebPanels::personalizationScreen},
    {"HomeTabBulkQuery", "HomeTab component", KTestWebPanels::homeTab},
};

}  // namespace
}  // namespace Ku
