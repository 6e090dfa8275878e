// Validations of the application's state: connection, notices, log, dialogs, cache, alerts and home tab.

#include "Platform/Base/Json.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Dialogs/AlertMessage.h"
#include "UI/Client/Dialogs/MessageBoxDetails.h"
#include "UI/Client/Dialogs/QtDialogEvents.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Testing/Validators/XMLValidator.h"

#include <QtCore/QRegularExpression>

#include <set>

namespace fs = std::filesystem;

namespace Ku {
namespace {

using Commands::withArguments;
using Ks::HString;
using Ks::IString;
using Ks::Status;
using Ks::XMLNode;

// ---- online or offline

struct OnlineStatusValidator : XMLValidator {
    explicit OnlineStatusValidator(const Parameters& parameters) : XMLValidator("OnlineStatus", parameters) {}
    bool record(const XMLNode& root, Status&) override {
        // The number selects the name: 0 gives "Unknown", 1 "Offline" and 2 "Online". A state
        // outside this range is written as "Error", so a new state shows up as a difference and
        // not as a wrong name.
        const int state = int(Ks::OnlineStatusController::get()->state());
        root.text(nameOf(state, {"Unknown", "Offline", "Online"}, "Error"));
        return true;
    }
};

const ValidationDef onlineStatus("OnlineStatus", "CloudWorkflow", "Validate online/offline status.",
                                 runValidator<OnlineStatusValidator>, {}, {nameParameter()},
                                 ValidationDef::acceptAll);

// ---- notices. They are removed, so that the next validation only finds new ones.

struct NewNotificationValidator : XMLValidator {
    explicit NewNotificationValidator(const Parameters& parameters)
        : XMLValidator("NotificationCenter", parameters, "Notifications") {}
    bool record(const XMLNode& root, Status&) override {
        for (const Ks::NotificationInfo& notice : Ks::NotificationStore::get()->getNotifications()) {
            const XMLNode node = addElement(root, "NotificationInfo");
            // A presentation without a name leaves the attribute out, because nameOf then returns
            // null. An unknown type is handled differently: it is written as "unknown".
            if (const char* form =
                    nameOf(notice.presentation, {"Flyout", "StickyToast", "UnstickyToast"}, nullptr))
                node["NotificationPresentation"] = form;
            node["NotificationType"] =
                nameOf(notice.type, {"primary", "warning", "error", "success"}, "unknown");
            node["Heading"] = notice.heading;
            node["Message"] = notice.message;
            node["Category"] = notice.category;
            node["LinkText"] = notice.linkText;
            node["LinkUrl"] = notice.linkUrl;
            node["SecondaryLinkText"] = notice.secondaryLinkText;
            node["SecondaryLinkUrl"] = notice.secondaryLinkUrl;
        }
        // Clearing comes after the loop, since a notice that is cleared before it is written would
        // be missing from the result.
        Ks::NotificationStore::get()->clearNotifications();
        return true;
    }
};

// Does the same for the older notification center, which is a separate source with its own
// validation name. Clearing one of them does not touch what the other validator reads.
struct NotificationValidator : XMLValidator {
    explicit NotificationValidator(const Parameters& parameters) : XMLValidator("Notification", parameters) {}
    bool record(const XMLNode& root, Status&) override {
        std::vector<Ks::Notification*> notices;
        Ks::OldNotificationCenter::get()->notifications(notices);
        for (const Ks::Notification* notice : notices) {
            const XMLNode node = addElement(root, "NotificationType");
            // The kinds are counted from 1 while nameOf counts from 0. Kind 1 therefore becomes
            // index 0, "Started", and kind 5 becomes "Failed". Kind 0 gives index -1, which nameOf
            // turns into "Unknown".
            node["NotificationType"] = nameOf(
                notice->type().kind() - 1,
                {"Started", "Progressing", "Finished", "FinishedWithWarningOrError", "Failed"}, "Unknown");
            node["Title"] = notice->title();
            node["Subtitle"] = notice->subTitle();
            node["InformativeText"] = notice->informativeText();
        }
        // The vector holds plain pointers obtained from the center, so they must not be used after
        // this call. The loop above has copied the texts into the XML by then.
        Ks::OldNotificationCenter::get()->removeAll();
        return true;
    }
};

const ValidationDef notificationCenter("NotificationCenter", "Veltra", "Validate notification.",
                                       runValidator<NewNotificationValidator>, {}, {nameParameter()});
const ValidationDef notification("Notification", "Veltra", "Validate notification.",
                                 runValidator<NotificationValidator>, {}, {nameParameter()});

// ---- errors in the log

/// Removes the parts of a line that differ from run to run.
QString reduced(QString line) {
    // Matches the start of an error line: digits, T, digits, the letter E and a number that may
    // begin with a point. For example, "1T2 E .3 Load failed" is reduced to "Load failed".
    static const QRegularExpression prefix(R"(^\d+T\d+\s+E\s+\.?\d+\s)");
    static const QRegularExpression identifier("[[:xdigit:]]{8}-([[:xdigit:]]{4}-){3}[[:xdigit:]]{12}");
    static const QRegularExpression request(R"(requestId:[\w-]+ dt=\d+(\.\d+)?)");
    static const QRegularExpression number(R"(\d+)");
    const auto match = prefix.match(line);
    // A line without the expected start is replaced as a whole. Several such lines end up as a
    // single entry, because the caller collects the results in a set.
    if (!match.hasMatch())
        return "PARSE ERROR";
    line.remove(0, match.capturedEnd());
    // Identifiers are masked first. The request pattern still matches afterwards, since the x
    // characters and hyphens of the mask fit its character class; "requestId:ab-1 dt=0.25" becomes
    // "requestId:* dt=*.**".
    line.replace(identifier, "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx").replace(request, "requestId:* dt=*.**");
    // Numbers are masked just in these two kinds of lines, where "Workflow[12]" becomes
    // "Workflow[*]". In other lines a changed number, such as an error code, remains a difference.
    if (line.contains("Analytics: Workflow[") || line.contains("KORVANE_ASSERT:"))
        line.replace(number, "*");
    return line;
}

struct HealthStatusValidator : XMLValidator {
    explicit HealthStatusValidator(const Parameters& parameters)
        : XMLValidator("HealthStatusValidator", parameters) {}
    bool record(const XMLNode& root, Status&) override {
        static const QRegularExpression failedRequest(R"((GET|PUT|POST|DELETE)\s+\d+\s+http)");
        // The set does two jobs. Lines that are equal after reduction are written once, and the
        // sorted order makes the result independent of the order in which the errors were logged.
        std::set<QString> lines;
        for (const IString& line : Ks::AppLogMgr::get()->recentErrors())
            lines.insert(reduced(Ks::toQString(line)));
        // Drops lines about HTTP requests, recognized by a method, a number and an address, as in
        // "GET 404 http". Such failures therefore do not appear in the result.
        std::erase_if(lines, [](const QString& line) { return line.contains(failedRequest); });
        const XMLNode errors = addElement(addElement(root, "HealthStatus"), "errors");
        int index = 0;
        // The elements are named error0, error1 and so on in sorted order. One additional line can
        // therefore shift the numbers of those after it.
        for (const QString& line : lines)
            addElement(errors, "error" + std::to_string(index++))["text"] = line.toStdString();
        return true;
    }
};

const ValidationDef healthStatus("HealthStatusValidator", "HealthStatus", "Health Status Validator",
                                 runValidator<HealthStatusValidator>, {}, {nameParameter()});

// ---- the dialogs for copying

/// Keeps the details of the last dialog of each kind.
struct CacheDialogBoxDetails : QtDialogEventSite {
    // The one instance is a global object, so it listens from static initialization on. It has to
    // exist before a dialog opens, because the validator runs later and can only read what was
    // collected here.
    CacheDialogBoxDetails() { QtDialogEventSource::get()->subscribe(this); }
    // Details are stored under the dialog type, so a second event of the same type replaces the
    // first, while other types keep their entries.
    void onDialogEvent(QtDialogEvent& event) override { dialogDetails[event.dialogType] = event.details; }
    Ks::JSONNode dialogDetails;
} dialogCache;

// Writes what dialogCache has collected since the last validation. It does not open or query a
// dialog itself, so the script must have shown the dialog beforehand.
struct CopyWithDrawingsValidator : XMLValidator {
    explicit CopyWithDrawingsValidator(const Parameters& parameters)
        : XMLValidator("CopyWithDrawingsValidator", parameters, "DialogsInfo") {}
    bool record(const XMLNode& root, Status&) override {
        const auto textOf = [](const Ks::JSONRef& value) { return value.asHString(value.stringify()); };
        for (const Ks::JSONRef& details : dialogCache.dialogDetails.children()) {
            const XMLNode dialog = addElement(root, "Dialog");
            dialog["Type"] = details.name();
            for (const Ks::JSONRef& member : details.children()) {
                // Objects and arrays get an element without text, and their entries follow as
                // children. A simple value is written directly as the text of its element.
                const bool isList = member.isObject() || member.isArray();
                const XMLNode node = addElement(dialog, member.name(), isList ? "" : textOf(member));
                // Goes down one level. An array such as [1, 2] gives two elements called "item",
                // whereas the entries of an object keep their names. Anything nested deeper is
                // written as text by textOf and not as further elements.
                for (const Ks::JSONRef& entry : member.children())
                    addElement(node, member.isArray() ? "item" : entry.name(), textOf(entry));
            }
        }
        // Starts afresh, so that the next validation does not report a dialog that was already
        // written here.
        dialogCache.dialogDetails.reset();
        return true;
    }
};

const ValidationDef copyWithDrawings("CopyWithDrawingsValidator", "Veltra",
                                     "Copy With Drawings dialog validator.",
                                     runValidator<CopyWithDrawingsValidator>, {}, {nameParameter()});

// ---- the file cache

class CloudFileCacheValidator : public XMLValidator {
public:
    explicit CloudFileCacheValidator(const Parameters& parameters)
        : XMLValidator("CloudFileCache", parameters) {}

private:
    bool record(const XMLNode& root, Status& status) override {
        const fs::path cache = Ks::CloudService::CloudFileStore::get()->cacheDirectory();
        try {
            // While nobody is signed in, there is no cache. The user may also have deleted its folder.
            if (!fs::exists(cache))
                return true;
            for (const fs::directory_entry& entry : fs::recursive_directory_iterator(cache)) {
                // Folders are skipped, so an empty folder makes no difference to the result. The
                // paths are relative to the cache and use forward slashes, which keeps baselines
                // independent of the machine and its path separator.
                if (entry.is_regular_file())
                    addElement(root, "File")["path"] =
                        entry.path().lexically_relative(cache).generic_string();
            }
        } catch (const fs::filesystem_error& error) {
            // The iterator throws if, for example, a folder cannot be read. The message goes into
            // the status, and the return value below then prevents a partial list from being
            // written as a result.
            status.addError(Ks::ToIString(error.what()));
        }
        return status.isOk();
    }

    // Compares the two lists without regard to their order. First the counts are compared, then
    // the lists are searched in both directions, so one run can add up to three errors.
    void onCompare(const Ks::Test::TestContext&, const fs::path& result, const fs::path& baseline,
                   Status& status) override {
        const auto theirs = pathsIn(baseline, status);
        // The result is read only if the baseline could be read. A failure of either file leaves
        // `ours` empty, and pathsIn has already added the error by then.
        const auto ours = theirs ? pathsIn(result, status) : std::nullopt;
        if (!ours)
            return;
        // The count is needed in addition to the search, because masked paths can coincide. With
        // two files "a/<uuid>" in the baseline and one in the result, nothing is missing in either
        // direction, but 2 and 1 differ.
        if (theirs->size() != ours->size())
            status.addError(
                withArguments(L"Error: num of files does not equal. baseline '%1%' : result '%2%'",
                              {std::to_wstring(theirs->size()), std::to_wstring(ours->size())}));
        reportFirstMissing(*theirs, *ours, L"Error: baseline '%1%' not found in result", status);
        reportFirstMissing(*ours, *theirs, L"Error: result '%1%' not found in baseline", status);
    }

    // Returns no value if the file cannot be loaded, which differs from an empty vector: a valid
    // file without elements stands for an empty cache.
    std::optional<std::vector<HString>> pathsIn(const fs::path& file, Status& status) const {
        Ks::XMLDocument document;
        // The status of the load is dropped in favor of the message below, which names the
        // validator type and the file.
        if (Status ignored; !document.load(file, ignored)) {
            status.addError(withArguments(L"Error: %1%: No valid XML file - '%2%'",
                                          {Ks::ToIString(GetStrType()), Ks::ToIString(file)}));
            return {};
        }
        std::vector<HString> paths;
        for (const XMLNode& node : document.root().getChildren())
            paths.push_back(node["path"]);
        return paths;
    }

    // Replaces lowercase identifiers, which differ from run to run, with a fixed word. "a/"
    // followed by an identifier and ".bin" becomes "a/<uuid>.bin", so files that differ only in
    // the identifier count as the same.
    static QString masked(const HString& path) {
        static const QRegularExpression identifier("[a-f0-9]{8}(-[a-f0-9]{4}){3}-[a-f0-9]{12}");
        return Ks::toQString(path).replace(identifier, "<uuid>");
    }

    static void reportFirstMissing(const std::vector<HString>& paths, const std::vector<HString>& others,
                                   const IString& message, Status& status) {
        // The other list is masked once and kept in a set, so each path needs just one lookup.
        std::set<QString> known;
        std::ranges::transform(others, std::inserter(known, known.end()), masked);
        for (const HString& path : paths) {
            if (!known.contains(masked(path)))
                return status.addError(withArguments(message, {Ks::ToIString(path)}));
        }
    }
};

const ValidationDef cloudFileCache("CloudFileCache", "CloudWorkflow", "Validate local file cache.",
                                   runValidator<CloudFileCacheValidator>, {}, {nameParameter()},
                                   ValidationDef::acceptAll);

// ---- alerts and message boxes

struct MsgBoxListenerForAlertValidator : MessageBoxEventSite {
    MsgBoxListenerForAlertValidator() { MessageBoxEventSource::get()->subscribe(this); }
    void messageBoxShown(MessageBoxEvent& event) override {
        const auto* const shown = dynamic_cast<MessageBoxShowEvent*>(&event);
        const auto* const transcripts = Ks::TranscriptMgr::get();
        // Other message box events are ignored. So are boxes shown while neither a test runs nor a
        // transcript is recorded, which keeps the list from growing in normal use.
        if (!shown || (!Ks::Test::TestMgr::testing() && !transcripts->recording()))
            return;
        // Boxes are kept only while alerts are being validated. A box shown outside of that
        // empties the list, so that stale boxes do not get into a later result.
        if (transcripts->willValidateUIAlerts())
            boxes.push_back(shown->getDetails());
        else
            boxes.clear();
    }
    std::vector<MessageBoxDetails> boxes;
} boxListener;

// Writes the current alerts twice: as a flat list of AlertType elements and as a tree of details
// with the nested codes. Message boxes from boxListener are added on request. Recording also
// clears the alerts, so a second validation does not see them again.
class AlertValidator : public XMLValidator {
public:
    explicit AlertValidator(const Parameters& parameters) : XMLValidator("UserAlert", parameters, "Alert") {
        sortNodes(parameters.hasFlag("NoOrder"));
    }

private:
    bool record(const XMLNode& root, Status& status) override {
        const CommandMgr* const manager = CommandMgr::getActiveCommandManager(-1);
        // Without an active command manager there is no session to ask for alerts, and returning
        // false means that no result file is written.
        if (!manager)
            return false;
        const Status alerts = AlertMessage::alertsToStatus(manager->assetSession());
        for (const Ks::StatusCode& code : alerts.codes()) {
            const XMLNode node = addElement(root, "AlertType");
            node["AlertType"] = typeOf(code);
            node["tooltip"] = code.message();
            node["longMsg"] = code.longMessage();
        }
        if (!alerts.codes().empty())
            addDetails(addElement(root, "AlertDetails"), alerts.codes());

        const bool withBoxes = parameters.hasFlag("includeMsgBox");
        if (withBoxes)
            dumpMessageBoxDetails(root);
        AlertMessage::clearAllAlerts(manager->assetSession());
        // The boxes are dropped once they are written, or if no validation of alerts is going on.
        // Otherwise they stay, so that a later validation with includeMsgBox can still write them.
        if (withBoxes || !Ks::TranscriptMgr::get()->willValidateUIAlerts())
            boxListener.boxes.clear();
        // An empty result is suspicious unless the caller asked for message boxes or passed
        // NoAllerts. The check uses the status collected above, as the alerts themselves have just
        // been cleared. The result is still written, since the method returns true.
        if (alerts.codes().empty() && !withBoxes && !parameters.hasFlag("NoAllerts"))
            status.addError(
                L"Alert controller is not aware of any warnings or failure messages - if they are expected, "
                L"perhaps they were cleared in the meantime with clearAllAlerts().");
        return true;
    }

    // Both sides are sorted by the same key, so that a different order of alerts is no difference.
    // The sort is stable: nodes with equal messages keep their relative order.
    void onSortNodes(std::vector<XMLNode>& result, std::vector<XMLNode>& baseline) const override {
        const auto message = [](const XMLNode& node) { return node["Message"].value(); };
        std::ranges::stable_sort(result, {}, message);
        std::ranges::stable_sort(baseline, {}, message);
    }

    static const char* typeOf(const Ks::StatusCode& code) {
        using Type = Ks::StatusCode::StatusCodeType;
        const Type type = code.statusCodeType();
        return type == Type::error ? "Error" : type == Type::warning ? "Warning" : "None";
    }

    // Calls itself for the child codes, so the XML has the same nesting as the status. The
    // recursion ends at codes without children.
    static void addDetails(const XMLNode& parent, const std::vector<Ks::StatusCode>& codes) {
        for (const Ks::StatusCode& code : codes) {
            const XMLNode node = addElement(parent, "Details");
            node["AlertType"] = typeOf(code);
            node["Message"] = code.message();
            addDetails(node, code.getChildStatusCodes());
        }
    }

    static void dumpMessageBoxDetails(const XMLNode& root) {
        for (const MessageBoxDetails& box : boxListener.boxes) {
            // A box with neither title nor text would give an element without useful content, so
            // it is left out.
            if (!box.title.empty() || !box.text.empty())
                describe(box, addElement(root, "MessageBox"));
        }
    }

    static void describe(const MessageBoxDetails& box, const XMLNode& node) {
        node["MessageIcon"] =
            nameOf(box.icon, {"NoIcon", "Question", "Information", "Warning", "Critical"}, "true");
        node["hasCloseButton"] = box.hasCloseButton;
        if (!box.title.empty())
            addElement(node, "MessageTitle", Ks::ToHString(box.title));
        if (!box.text.empty())
            addElement(node, "MessageText", Ks::ToHString(box.text));
        const XMLNode buttons = addElement(node, "MessageButtons");
        for (const MessageBoxDetails::Button& button : box.buttons) {
            const XMLNode each = addElement(buttons, "MessageButton");
            // The attribute name tells the two kinds of buttons apart: a standard button is
            // written as standardBtn, one with its own label as Text. IsDefault is written just
            // for default buttons, so its absence means no.
            each[button.isStandard ? "standardBtn" : "Text"] = button.label;
            if (button.isDefault)
                each["IsDefault"] = 1;
        }
        if (!box.checkBoxText.empty()) {
            const XMLNode checkBox = addElement(node, "MessageCheckBox");
            checkBox["CheckBoxText"] = box.checkBoxText;
            checkBox["isChecked"] = box.isChecked;
        }
    }
};

/// Returns the text command. The parameter contains only the command, or the form
/// CommandToValidate='command'. The double quotes of the script have already been removed.
IString commandToValidate(const IString& parameter) {
    const std::wstring_view start = L"CommandToValidate='";
    // The size check ensures that the closing quote is not the opening one. The start has 19
    // characters, so for CommandToValidate='A.B 1', with 25, the command is the 5 characters from
    // index 19. With nothing between the quotes the result is empty.
    const bool isNamed =
        parameter.size() > start.size() && parameter.starts_with(start) && parameter.back() == L'\'';
    return isNamed ? parameter.substr(start.size(), parameter.size() - start.size() - 1) : parameter;
}

// Optionally runs a command first and then validates the alerts it left behind. Without a command,
// the alerts that already exist are validated.
void validateAlerts(const Parameters& parameters, Status& status) {
    if (const IString line = commandToValidate(parameters[1]); !line.empty()) {
        auto* const transcripts = Ks::TranscriptMgr::get();
        // The earlier setting is saved because a surrounding script may have switched validation
        // on itself. It is switched on here so that boxListener keeps the boxes shown by the
        // command.
        const bool wasValidating = transcripts->willValidateUIAlerts();
        transcripts->validateUIAlerts(true);
        AlertMessage::keepAlerts(!parameters.hasFlag("EnableClearAllAlerts"));
        // If the command fails, its alerts are validated too, so the failure is only a warning.
        const auto result = Ks::TranscriptMgr::runStep(line);
        // This must happen before the validation below, which clears the alerts after writing
        // them. Both settings are restored even if the command reported a failure.
        AlertMessage::keepAlerts(false);
        transcripts->validateUIAlerts(wasValidating);
        if (result.code != 0)
            status.addWarning(result.message);
    }
    AlertValidator(parameters).validate(status);
}

// The flag names must be spelled exactly as in the calls of hasFlag above, including NoAllerts.
// The command is the second parameter, after the name, and is read as parameters[1].
const ValidationDef userAlert(
    "UserAlert", "Veltra", "Validate Veltra alert.", validateAlerts,
    {{"NoAllerts", "The command that returns no alerts is valid"},
     {"NoOrder", "The order of alerts does not matter"},
     {"includeMsgBox", "Include Message Box Details"},
     {"EnableClearAllAlerts",
      "Do not disable AlertMessage::clearAllAlerts() while running the Command To Validate."}},
    {nameParameter(),
     {"Command to validate", R"x(CommandToValidate='"Some.Command param1 ..."'))x",
      R"(CommandToValidate='""')"}});

// ---- starting without a design

void validateZeroDoc(const Parameters& parameters, Status& status) {
    bool isNumber = false;
    const int count = Ks::toQString(parameters[2]).toInt(&isNumber);
    if (parameters.parameters() != 3 || !isNumber)
        return status.addError(
            L"ZeroDoc validator requires 3 parameters: HomeEnabled (true/false), HomeShown (true/false), "
            L"DocumentCount (integer).");

    IString differences;
    // Differences are gathered in one text, so a single error names every fact that is wrong. If
    // the home tab is disabled but "true" was given, it adds "Expected homeTabEnabled=true, but
    // actual=false. ".
    const auto expect = [&differences](const wchar_t* fact, const IString& expected, const IString& actual) {
        if (expected != actual)
            differences += withArguments(L"Expected %1%=%2%, but actual=%3%. ", {fact, expected, actual});
    };
    const auto word = [](bool value) { return value ? L"true" : L"false"; };
    using HomeTab = Commands::HomeTabSelectionUtility;
    // Anything but the exact word "true" counts as false, including "True". The count is converted
    // from the parsed number, so "007" and 7 documents are equal.
    expect(L"homeTabEnabled", word(parameters[0] == L"true"), word(HomeTab::isHomeTabEnabled()));
    expect(L"homeTabShown", word(parameters[1] == L"true"), word(HomeTab::isHomeTabShown()));
    expect(L"documentCount", std::to_wstring(count), std::to_wstring(Ks::DocumentMgr::get()->documents()));
    if (!differences.empty())
        status.addError(differences);
}

const ValidationDef zeroDoc("ZeroDoc", "ZeroDocWorkflow",
                            "Validate current document/presentation state of Veltra.", validateZeroDoc, {},
                            {{"HomeEnabled", "Expected home enabled state (true/false)."},
                             {"HomeShown", "Expected home shown state (true/false)."},
                             {"DocumentCount", "Expected document count."}},
                            ValidationDef::acceptAll);

}  // namespace
}  // namespace Ku
