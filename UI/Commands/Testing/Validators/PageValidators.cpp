// Validations of what pages contain, and of the messages that they write to the console.

#include "Platform/Base/Files.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Commands/CDE/CDEDataCollector.h"
#include "UI/Commands/CDE/KTestsWebLogsCollector.h"
#include "UI/Commands/Help/Guide/VeltraGuideController.h"
#include "UI/Commands/HomeTab/HomeTabBaseController.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Testing/Components/ComponentPages.h"
#include "UI/Commands/Testing/KTestWeb/KTestWebPanels.h"
#include "UI/Commands/Testing/Validators/XMLValidator.h"

#include <QtCore/QRegularExpression>
#include <QtGui/QClipboard>
#include <QtGui/QGuiApplication>

namespace fs = std::filesystem;

namespace Ku {
namespace {

using Ks::HString;
using Ks::IString;
using Ks::JSONNode;
using Ks::Status;
using Ks::TextCommandResult;
using Ks::XMLNode;
using Ks::XMLString;
using Ks::Test::TestContext;

/// A validator without a baseline. It checks the recorded data itself.
class JudgingValidator : public XMLValidator {
protected:
    using XMLValidator::XMLValidator;
    // Receives the root of the result file after it was saved and read back, so attribute values
    // arrive as text.
    virtual void judge(const XMLNode& root, Status& status) const = 0;

private:
    // Without this, a test would need a baseline file that `onCompare` doesn't use.
    bool baselineFileMustExist() const override { return false; }
    // Loads the result and ignores the baseline's path. If loading fails, the error is in the
    // status and `judge` isn't called.
    void onCompare(const TestContext&, const fs::path& result, const fs::path&, Status& status) override {
        if (Ks::XMLDocument document; document.load(result, status))
            judge(document.root(), status);
    }
};

/// A validator for the component in the second parameter. The HTML of its page is saved beside the result,
/// for examining a failure.
class ComponentValidator : public XMLValidator {
protected:
    using XMLValidator::XMLValidator;
    // Parameter 0 is the instance name, so the component's id comes second. The definitions of
    // these validators must declare it in that place.
    const IString& cdeId() const { return parameters[1]; }

private:
    // The base class has to run first, since it calls for the recording, during which a derived
    // class may fetch the page's HTML again. What is saved here is then the state that was
    // recorded.
    void onGenerateResult(const TestContext& context, const fs::path& result, Status& status) override {
        XMLValidator::onGenerateResult(context, result, status);
        // Without a result file no HTML is saved either. For "history.xml" the page goes to
        // "history.page.html"; the path is copied because `replace_extension` changes it.
        if (fs::exists(result))
            Ks::FileUtil::writeFile(fs::path(result).replace_extension("page.html"),
                                    Ks::ToHString(CDEDataCollector::get()->getLoadedHtmlContents(cdeId())));
    }
};

// ---- console messages

struct KTestWebLogsValidator : JudgingValidator {
    explicit KTestWebLogsValidator(const Parameters& parameters)
        : JudgingValidator("WebLogsValidator", parameters, "consoleLogs") {}

    // The source must have been registered with the SpyOn command before. Otherwise an empty list
    // would look like a page without errors, so this is reported and nothing is recorded.
    bool record(const XMLNode& root, Status& status) override {
        const auto& collector = KTestsWebLogsCollector::get();
        const HString source = Ks::ToHString(parameters[1]);
        if (!collector.isRegistered(source)) {
            status.addError(L"jsObjectIdentifier '" + parameters[1] +
                            L"' is not registered in KTestsWebLogsCollector.");
            return false;
        }
        // Messages of other levels are skipped, so each child of the root stands for one error.
        // `judge` relies on that when it counts the children.
        for (const auto& [level, text] : collector.getLogs(source)) {
            if (level == QWebEnginePage::ErrorMessageLevel)
                addElement(root, "error", Ks::ToHString(text));
        }
        return true;
    }
    // One recorded error is enough to fail. The status contains just their number; the texts are
    // in the result file.
    void judge(const XMLNode& root, Status& status) const override {
        if (const auto count = root.getChildren().size(); count > 0)
            status.addError(
                L"Got '" + std::to_wstring(count) +
                L"' errors from browser's console. Error messages were recorded in the results file.");
    }
};

// The default check comes first, and its verdict is returned unchanged if it fails. The name is
// looked up only after it has passed.
std::pair<bool, IString> checkWebLogs(const ValidationDef& definition, const Parameters& parameters) {
    const auto verdict = ValidationDef::defaultValidationFunc()(definition, parameters);
    if (verdict.first && !Ks::UniqueString::find(Ks::ToHString(parameters[1]), false))
        return {false, L"Can't find object with name " + parameters[1] + L"."};
    return verdict;
}

const ValidationDef webLogs(
    "WebLogsValidator", "Veltra",
    "Validate console logs gathered from web browser.\n NOTE: You need to enable logs gathering with "
    "KTestWebLogsValidator.SpyOn command before using validator.",
    runValidator<KTestWebLogsValidator>, {},
    {nameParameter(), {"jsObjectIdentifier", "jsObjectIdentifier of the browser that is meant to be tested"}},
    checkWebLogs);

// Removes the registrations too, so a source has to be registered with SpyOn again before the next
// validation.
TextCommandResult clearAll(const Parameters&) {
    KTestsWebLogsCollector::get().unregisterAll();
    return {0, L"Ok"};
}

TextCommandResult filterLogLevel(const Parameters& parameters) {
    static const std::map<IString, KTestsWebLogsCollector::Level> levels{
        {L"ERROR", QWebEnginePage::ErrorMessageLevel},
        {L"WARNING", QWebEnginePage::WarningMessageLevel},
        {L"INFO", QWebEnginePage::InfoMessageLevel}};
    // The number of parameters is tested first, because `parameters[0]` is read right after it.
    // The test of the name guarantees that `at` finds an entry below.
    if (parameters.parameters() != 1 || !levels.contains(parameters[0]))
        return {1, L"Wrong parameter expected one of [ERROR, WARNING, INFO]"};
    KTestsWebLogsCollector::get().setFilterLevel(levels.at(parameters[0]));
    return {0, L"Ok"};
}

// Registers the source under the same identifier that the validator later takes as its second
// parameter.
TextCommandResult spyOn(const Parameters& parameters) {
    if (parameters.parameters() != 1)
        return {1, L"Expected one parameter - jsObjectIdentifier"};
    KTestsWebLogsCollector::get().registerSource(Ks::ToHString(parameters[0]));
    return {0, L"Ok"};
}

// Wraps a command so that it works only while tests are running. The function is a template
// argument, so each wrapper is an ordinary function with the signature that the table of commands
// needs.
template <TextCommandResult (*work)(const Parameters&)>
TextCommandResult inTests(const Parameters& parameters) {
    // Outside tests the command does nothing and returns the code 0 with a message, whereas wrong
    // parameters give the code 1.
    return Ks::Test::TestMgr::testing() ? work(parameters) : TextCommandResult(0, L"Command not available");
}

const Ks::TextCommandSubjectArea webLogsArea("KTestWebLogsValidator",
                                             "Utilities for validation web console logs validation");
const Ks::TextCommandFunction webLogsCommands[] = {
    {"KTestWebLogsValidator", "ClearAll", "clear all gathered logs", "", inTests<clearAll>},
    {"KTestWebLogsValidator", "FilterLogLevel", "filter log level [ERROR, WARNING, INFO]", "",
     inTests<filterLogLevel>},
    {"KTestWebLogsValidator", "SpyOn",
     "jsObjectIdentifier of browser to spy [i.e VeltraGuideAPIEntrypoint for VeltraGuide, or "
     "KorvaneAPIEntrypoint for LearningPanel]",
     "", inTests<spyOn>},
};

// ---- the guide

struct VeltraGuideVisibilityValidator : JudgingValidator {
    explicit VeltraGuideVisibilityValidator(const Parameters& parameters)
        : JudgingValidator("VeltraGuideVisibilityValidator", parameters, "PanelsVisibility") {}

    // Records both states whatever flags are set; `judge` selects among them. The attribute names
    // must be spelled exactly like the flags, since `judge` uses them to look up the flags.
    bool record(const XMLNode& root, Status&) override {
        const auto notices = Ks::NotificationStore::get()->getNotifications();
        root["VeltraGuide"] = Commands::VeltraGuideController::get()->visible();
        // Counts the notifications with this id and records whether there is at least one.
        root["NewInsigthsNotification"] =
            std::ranges::count(notices, L"NewInsights", &Ks::NotificationInfo::id) > 0;
        return true;
    }
    // An attribute is judged only if the flag with its name is set, and NotVisible reverses the
    // expectation for all of them. With NotVisible and VeltraGuide, a recorded "true" gives the
    // error "VeltraGuide should NOT be visible". Without a flag for a component nothing is judged.
    void judge(const XMLNode& root, Status& status) const override {
        const bool shouldBeVisible = !parameters.hasFlag("NotVisible");
        for (const auto& [name, value] : root.attributes()) {
            if (parameters.hasFlag(name) && (value == "true") != shouldBeVisible)
                status.addError(Ks::ToIString(name) + L" should" + (shouldBeVisible ? L"" : L" NOT") +
                                L" be visible");
        }
    }
};

const ValidationDef guideVisibility("VeltraGuideVisibilityValidator", "Veltra",
                                    "Validates visibility of VeltraGuide and other related dialogs.",
                                    runValidator<VeltraGuideVisibilityValidator>,
                                    {{"NotVisible", "True if should check if components are NOT visible"},
                                     {"VeltraGuide", "Test VeltraGuide visibility"},
                                     {"NewInsigthsNotification",
                                      "Test new insigths notification visibility"}},
                                    {nameParameter()});

// ---- the home tab

/// Returns the page's answer. Returns nothing and adds an error if the home tab doesn't have this page now or
/// isn't launched in time.
std::optional<JSONNode> askHomeTab(const IString& page, const HString& event, const JSONNode& question,
                                   Status& status) {
    // The home tab is either a single page or a side panel and a content panel. A page that
    // belongs to the other form can't answer, so it is refused before any waiting.
    const bool isInUse = Commands::HomeTabSelectionUtility::isOnSingleBrowser()
                             ? page == L"veltra-home-tab"
                             : page == L"veltra-side-panel" || page == L"veltra-content-panel";
    // Asks for the active home tab again at each call, because it may not exist yet when the
    // waiting begins.
    const auto isLaunched = [] {
        const auto* const homeTab = Commands::HomeTabSimpleFactory::getActiveHomeTab();
        return homeTab && homeTab->isLaunched();
    };
    constexpr int patience = 20'000;
    if (!isInUse)
        status.addError(L"Failed, ERROR: The home tab has no page '" + page + L"' in its present form.");
    else if (!Ks::waitUnlessClosing(isLaunched, patience))
        status.addError(L"Failed, ERROR: The home tab has not been launched.");
    else
        return JSONNode(
            CDEDataCollector::get()->sendEventAppHomeAndGetResult(page, event, question.stringify()));
    // Reached after an error was added, so callers can return without reporting anything
    // themselves.
    return {};
}

struct UDAComponentValidator : ComponentValidator {
    explicit UDAComponentValidator(const Parameters& parameters)
        : ComponentValidator("UDAComponent", parameters) {}

    bool record(const XMLNode& root, Status& status) override {
        // The question is fixed: it asks for the text of the element with this locator. The
        // parameter decides only which page is asked.
        const JSONNode question(R"({"locator": "new-folder-button-text", "action": "getValue"})");
        const auto answer = askHomeTab(cdeId(), "getLocatorData", question, status);
        // `askHomeTab` has already added the error.
        if (!answer)
            return false;
        root["cdeId"] = cdeId();
        // Just the member "data" of the answer is recorded, so that changes in the other members
        // don't affect the baseline.
        addElement(root, "DataElement")["value"] = (*answer)["data"].asHString();
        return true;
    }
};

const ValidationDef udaComponent(
    "UDAComponent", "Veltra", "Validate UDA Component.", runValidator<UDAComponentValidator>, {},
    {nameParameter(),
     {"CDE Id", "UDA componentid to validate Veltra side panel, Veltra Content panel etc.", "CDE Id"}});

// Runs without a validator class and writes no result file. The page evaluates the assertion, and
// this function translates its answer into the status.
void assertInHomeTab(const Parameters& parameters, Status& status) {
    const JSONNode question;
    question["locator"] = parameters[1];
    question["assertion"] = parameters[2];
    question["expectedValue"] = parameters[3];
    const auto answer = askHomeTab(parameters[0], "Assertion", question, status);
    // Ends in two cases: there is no answer, whose error is already in the status, or the
    // assertion has passed.
    if (!answer || (*answer)["isPassed"].asBool())
        return;
    // The page's own message is used only if the answer has both members. An answer without
    // "isPassed" or without "error" gets the general text.
    status.addError(answer->exists("isPassed") && answer->exists("error")
                        ? L"Failed, '" + (*answer)["error"].asIString() + L"'."
                        : L"Failed, ERROR: Some uncaught exception in panel.");
}

// The function above reads the parameters 0 to 3 without testing their number, so fewer than four
// must be refused here.
std::pair<bool, IString> checkAssertion(const ValidationDef& definition, const Parameters& parameters) {
    if (parameters.parameters() < 4)
        return {false, L"All parameters should be filled."};
    return ValidationDef::defaultValidationFunc()(definition, parameters);
}

// The first parameter is the panel and not an instance name, since no result is stored.
const ValidationDef appHomeTest(
    "AppHomeTest", "Veltra", "Validate ui commponent.", assertInHomeTab, {},
    {{"Panel", "UDA componentid id, Values: veltra-content-panel, veltra-side-panel ",
      "veltra-content-panel"},
     {"Locator", "App Home css locator key mapped in hostapp locator map.", "locator"},
     {"Assertion",
      "Type of assertion. Values: value, isSelected, isDisplayed, isReadonly, isChecked, contains", "value"},
     {"Expected Value", "Expected value for above assertion. Values: alphanumeric, numeric, true, false"}},
    checkAssertion);

// ---- the history

class CDEComponentValidator : public ComponentValidator {
public:
    explicit CDEComponentValidator(const Parameters& parameters)
        : ComponentValidator("CDEComponent", parameters) {}

private:
    // Fetches the page again, then makes sure that there is HTML, then reads the entries from it.
    // An empty text is an error here, because otherwise the result would contain nothing but the
    // id.
    bool record(const XMLNode& root, Status& status) override {
        collectHtml();
        if (CDEDataCollector::get()->getLoadedHtmlContents(cdeId()).empty()) {
            status.addError(L"The page \"" + cdeId() + L"\" is not open.");
            return false;
        }
        // Reads the hidden outline that the history's page writes for tests. The list itself only has
        // elements for the visible rows, whose number depends on the window's size.
        static const QRegularExpression outline(R"(<(div) class="outline">([^<>]+?)</(div)>)");
        root["cdeId"] = cdeId();
        // The collector returns the texts that match the outline. Their order matters, since the
        // entries are interpreted by position.
        generateHistoryResult(CDEDataCollector::get()->getParsedLoadedHtmlContents(cdeId(), &outline), root);
        return true;
    }

    /// Requests the HTML again, since the collector may contain an older state of the page.
    void collectHtml() const {
        // If the panel isn't found, the HTML that the collector already has is kept and used.
        SingleTabBrowser* const browser = KTestWebPanels::find(cdeId());
        if (!browser)
            return;
        CDEDataCollector& collector = *CDEDataCollector::get();
        // The old HTML and the loaded mark must be reset before `toHtml` is called. Otherwise the
        // wait below would end at once with the old state.
        collector.setLoadedHtmlContents(cdeId(), {});
        collector.setCDEDataLoadStatus(cdeId(), false);
        browser->toHtml(&collector);
        // Becomes null when the page's object is destroyed, so the wait also ends if the page is
        // closed in the meantime. The HTML is then still empty unless it arrived before, and
        // `record` reports that the page isn't open.
        const QPointer page(browser->jsObject());
        collector.waitForCdeData([&] { return !page || collector.getCDEDataLoadStatus(cdeId()); });
    }

    /// The entries are a heading and three values of the latest version, followed by dates and by three
    /// values for each version.
    static void generateHistoryResult(const std::vector<IString>& entries, const XMLNode& root) {
        // Matches a whole entry made of a month with three letters, a day with one or two digits,
        // a comma and a year with four digits.
        static const QRegularExpression date(R"(^[A-Z][a-z]{2}\s[0-9]{1,2},\s[0-9]{4}$)");
        // The latest version takes the entries 0 to 3, so with fewer than five there is no history
        // after it, and nothing is recorded.
        if (entries.size() < 5)
            return;
        const XMLNode latest = addElement(root, "DataItem");
        // Times and authors differ between recordings, so fixed words take their place, as
        // "GroupDate" does for dates below.
        latest["time"] = "ItemDate";
        latest["version"] = entries[1];
        latest["description"] = entries[2];
        latest["author"] = "ItemAuthor";
        bool isInGroup = false;
        // Entries before the first date are skipped, because they don't belong to a group yet.
        for (std::size_t i = 4; i < entries.size(); ++i) {
            if (Ks::toQString(entries[i]).contains(date)) {
                addElement(root, "DataItem")["group"] = "GroupDate";
                isInGroup = true;
            } else if (isInGroup) {
                // A version takes three entries: the description, the number and one that isn't
                // recorded. If the date is entry 4, the first version uses the entries 5 to 7.
                // Adding 2 here and 1 in the loop leads to entry 8, which is a date or the next
                // description.
                const XMLNode item = addElement(root, "DataItem");
                item["description"] = entries[i];
                item["version"] = i + 1 < entries.size() ? entries[i + 1] : IString();
                item["time"] = "ItemDate";
                i += 2;
            }
        }
    }

    // The author and the time of an item are accepted whatever the baseline contains. All other
    // attributes must be equal.
    bool compareAttriValue(const XMLString& baseline, const XMLString& result,
                           const AttributeKey& key) const override {
        return baseline == result || key.toString() == "DataItem.author" || key.toString() == "DataItem.time";
    }
};

const ValidationDef cdeComponent(
    "CDEComponent", "Veltra", "Validate CDE Component.", runValidator<CDEComponentValidator>, {},
    {nameParameter(),
     {"CDE Id", "CDE component Id to validate.\nUse example:\nhistory, properties, etc.", "history"}});

// ---- the parts list

struct CDEMaterializedBomValidator : XMLValidator {
    explicit CDEMaterializedBomValidator(const Parameters& parameters)
        : XMLValidator("CDEMaterializedBomValidator", parameters, "materialized-bom") {}

    // The flags choose what is recorded: Vcdr ends early with a single attribute, and Export takes
    // precedence over CadSelection if both are set.
    bool record(const XMLNode& root, Status&) override {
        const HString report = CDEDataCollector::get()->getInterfaceTestResult(L"materialized-bom");
        const XMLNode data = addElement(root, "data");
        if (parameters.hasFlag("Vcdr")) {
            // Records only whether there is a report, so its contents can change without affecting
            // the baseline.
            data["load_success"] = !report.empty();
            return true;
        }
        const JSONNode members(report);
        // Each member of the report becomes an attribute of the same element. `xmlName` is applied
        // because a JSON name needn't be a valid name in XML. A value that isn't text is written
        // as its JSON.
        for (const Ks::JSONRef& member : members.children())
            data[xmlName(member.name())] = member.asHString(member.stringify());
        if (parameters.hasFlag("Export")) {
            // The export has a report of its own, from which these three members are taken.
            const JSONNode job(CDEDataCollector::get()->getInterfaceTestResult(L"materialized-bom-export"));
            data["file_name"] = job["name"].asHString();
            data["export_status"] = job["status"].asHString();
            data["download_link"] = job["downloadLink"].asHString();
        } else if (parameters.hasFlag("CadSelection")) {
            const Ks::SelectionSet* const selection = SelectionMgr::activeSessionSelectionSet();
            // Having no selection set counts as 0 selected items.
            data["number_of_CAD_selections"] = selection ? int(selection->size()) : 0;
        }
        return true;
    }
    // The download link may differ from the baseline, but then it mustn't be empty.
    bool compareAttriValue(const XMLString& baseline, const XMLString& result,
                           const AttributeKey& key) const override {
        return baseline == result || (key.toString() == "data.download_link" && !result.empty());
    }
};

const ValidationDef partsList("CDEMaterializedBomValidator", "Veltra", "Validate BOM",
                              runValidator<CDEMaterializedBomValidator>,
                              {{"CadSelection", "Validate selected items in CAD."},
                               {"Export", "Validate export job."},
                               {"Vcdr", "Validate BOM VCDR load"}},
                              {nameParameter()});

// ---- properties, as copied to the clipboard by their page

struct CDEPropertiesValidator : XMLValidator {
    explicit CDEPropertiesValidator(const Parameters& parameters)
        : XMLValidator("CDEProperties", parameters) {}

    // Reads the clipboard as it is, so the page must have copied its properties before this
    // validator runs. The id is fixed here and isn't taken from a parameter.
    bool record(const XMLNode& root, Status&) override {
        root["cdeId"] = "properties";
        addElement(root, "propertiesDialog")["propertiesDialog"] =
            QGuiApplication::clipboard()->text().toStdString();
        return true;
    }

    /// The item number may differ from the baseline if it is the one that was just assigned. Everything else
    /// must be equal.
    bool compareAttriValue(const XMLString& baseline, const XMLString& result,
                           const AttributeKey&) const override {
        // If both flags are set, assignItemNumber wins. Without either of them no difference is
        // tolerated.
        const char* const action = parameters.hasFlag("assignItemNumber") ? "assignItemNumber"
                                   : parameters.hasFlag("quickRelease")   ? "quickRelease"
                                                                          : nullptr;
        const auto place = result.find("PN-");
        // Plain equality decides if there is no action, no item number in the result, or if the
        // baseline has its first number in another place.
        if (baseline == result || !action || place == result.npos || baseline.find("PN-") != place)
            return baseline == result;
        // The length of "PN-" and six more characters.
        constexpr std::size_t length = 9;
        const XMLString number = result.substr(place, length);
        // Puts the new number into a copy of the baseline and compares the whole text. With the
        // baseline "Item PN-000012 A" and the result "Item PN-000345 A", the place is 5 and the
        // texts become equal. The number must also be the last one assigned by this action, so
        // another number at that place fails.
        return XMLString(baseline).replace(place, length, number) == result &&
               number == ComponentPages::lastItemNumber(action);
    }
};

const ValidationDef properties("CDEProperties", "Veltra", "Validate CDE Properties.",
                               runValidator<CDEPropertiesValidator>,
                               {{"propertiesDialog", "Validate Properties Dialog."},
                                {"assignItemNumber", "Validate Assign Item Number."},
                                {"quickRelease", "Validate Quick Release."}},
                               {nameParameter()});

}  // namespace
}  // namespace Ku
