/*
 * Shows a counter of logged errors and warnings in the toolbar, and opens a list of recent errors
 * when it is clicked. While the counter is wanted, a timer polls the log every two seconds;
 * refresh compares the counts with the last ones, changes the label if they differ and sets the
 * colours. One option decides whether the counter is wanted. The preference and the text command
 * both write that option, and the command learns of the change through an option event.
 */
#include "Platform/Base/AddIn.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "UI/Client/Dialogs/OpenFile.h"
#include "UI/Client/Dialogs/Preference.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

using Options = UIBaseOptionGroup;
using Clock = std::chrono::steady_clock;

// Returns the option itself and not its value. A further call without an argument reads it, a call
// with one sets it, and its address identifies it in events.
auto& visibility() {
    return Options::get()->healthStatusVisibility;
}

// Any value other than show and hide leaves the decision to the kind of build: the counter is then
// on in internal builds only.
bool isWanted() {
    return visibility()() == Options::healthShow ||
           (visibility()() != Options::healthHide && Ks::AddInMgr::get()->isInternalBuild());
}

struct Counts {
    static Counts now() {
        Counts counts;
        Ks::AppLogMgr::get()->counts(counts.errors, counts.warnings);
        return counts;
    }
    bool operator==(const Counts&) const = default;
    // 3 errors alone give "3 E", 2 warnings alone "2 W", and both "3 E - 2 W". Without entries the
    // result is "0 E - 0 W", the same as the command's default name.
    Ks::IString label() const {
        const Ks::IString e = std::to_wstring(errors) + L" E", w = std::to_wstring(warnings) + L" W";
        return errors && !warnings ? e : warnings && !errors ? w : e + L" - " + w;
    }
    int errors = 0, warnings = 0;
};

/// Returns the background colour and a text colour that is readable on it.
std::pair<QColor, QColor> colors(const Counts& counts, Clock::duration sinceLastError) {
    // The cast drops part minutes, so 5 minutes and 59 seconds still count as 5. Red therefore
    // lasts until just before the sixth minute is over, and orange until just before the eleventh.
    const auto minutes = std::chrono::duration_cast<std::chrono::minutes>(sinceLastError).count();
    if (counts == Counts())
        return {QColor(49, 127, 67), Qt::white};
    if (counts.errors && minutes <= 5)
        return {QColor(160, 33, 40), Qt::white};
    // Two errors, the last of them 7 minutes ago, give orange. Older errors and warnings alone
    // give yellow.
    return {counts.errors && minutes <= 10 ? QColor(212, 101, 47) : QColor(247, 186, 11), Qt::black};
}

void showRecentErrors(const CommandContext&, Ks::Status& status) {
    // Each entry is put in front, which reverses the order of recentErrors.
    QStringList entries;
    for (const Ks::IString& entry : Ks::AppLogMgr::get()->recentErrors())
        entries.prepend(Ks::toQString(entry));
    // Uses the folder for this user's temporary files, since other users can write to that of the system.
    const auto file = Ks::TemporaryFile::generate({}, {}).replace_filename("healthStatus.txt");
    // The fixed file name means that each click replaces the previous list. If writing fails, the
    // status carries the error to the caller and no file is opened.
    status += Ks::FileUtil::writeFile(file, entries.join("\n\n").toStdString());
    if (status.isOk())
        openFile(file);
}

/// Shows on the toolbar how many errors and warnings the log contains. The colour tells how recent the last
/// error is.
class HealthStatusCmdDef : public SimpleCommand, private Ks::OptionEventSite {
public:
    // The lambdas use timer_ and last_, which don't exist yet while the base class is being
    // constructed. They may only be called after that.
    HealthStatusCmdDef()
        : SimpleCommand(
              {.id = "HealthStatusCommand",
               .name = localizedString("HealthStatusCommand", "0 E - 0 W"),
               .tooltip = {localizedString("HealthStatusTooltip",
                                           "Errors and warnings in the log. Click to see the errors.")},
               .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup},
               .undisturbing = true,
               .visible = [this] { return isShown(); },
               .applies = [this] { return isShown(); },
               .run = showRecentErrors}) {
        timer_.setInterval(2000);
        // The timer is a member, so the connection ends with this object and the lambda can't
        // outlive it.
        QObject::connect(&timer_, &QTimer::timeout, [this] { refresh(); });
        Ks::OptionEventSource::get()->subscribe(this);
    }

private:
    /// Also starts the counting, when it is called for the first time while the counter is enabled.
    bool isShown() {
        // Starts the timer even though the counter may stay hidden: without polling, last_ would
        // remain empty and the command would never appear.
        if (isWanted() && !timer_.isActive())
            timer_.start();
        return isWanted() && last_ != Counts();
    }

    void optionValueChanged(Ks::OptionEvent& event) override {
        // Called for every option, so the address picks out the one that matters here.
        if (event.option() != &visibility() || event.timing() == Ks::Event::before)
            return;
        refresh();
        invalidate();
    }

    void refresh() {
        if (!isWanted())
            return timer_.stop();
        const Counts counts = Counts::now();
        // Any change in the number of errors counts as a new error at this moment.
        if (counts.errors != last_.errors)
            lastError_ = Clock::now();
        if (std::exchange(last_, counts) != counts)
            changeAppearance(counts.label());
        const Toolbar* const toolbar = ToolbarManager::get()->QATRight();
        if (ToolbarItem* const item = toolbar ? toolbar->item(id()) : nullptr) {
            // Set on every tick and not only when the counts change, because the colour also
            // depends on the time that has passed.
            const auto [background, text] = colors(counts, Clock::now() - lastError_);
            item->backgroundColor(background);
            item->textColor(text);
        }
    }

    QTimer timer_;
    Counts last_;
    // Has no meaning until refresh sees an error, but colors ignores the time while there are
    // none.
    Clock::time_point lastError_;
};
KU_ADDIN_MEMBER(HealthStatusCmdDef);

// The check box writes show or hide, so using it replaces the default. The text command with
// /default brings that back.
const Preference counter{Preference::general, "healthStatus", "Count errors and warnings in the toolbar", [] {
                             return Preference::checkBox(isWanted(), [](bool on) {
                                 visibility()(on ? Options::healthShow : Options::healthHide);
                             });
                         }};

Ks::TextCommandResult chooseVisibility(const Ks::TextCommandParameters& parameters) {
    static constexpr std::tuple<const char*, Options::HealthStatusVisibilityEnum, const wchar_t*> choices[] =
        {{"show", Options::healthShow, L"HealthStatusVisibilityShow"},
         {"hide", Options::healthHide, L"HealthStatusVisibilityHide"},
         {"default", Options::healthDefault, L"HealthStatusVisibilityDefault"}};
    // The first flag in the order of the table wins if several are given. Without a flag nothing
    // is changed, and the command just reports the present setting.
    for (const auto& [flag, value, name] : choices) {
        if (parameters.hasFlag(flag)) {
            visibility()(value);
            break;
        }
    }
    for (const auto& [flag, value, name] : choices) {
        if (visibility()() == value)
            return {0, name};
    }
    return {};
}

// The returned function keeps only the pointer to the text, so the text must outlive it, as string
// literals do.
Ks::TextCommandFunction::Body logs(Ks::LogType type, const char* text) {
    return [type, text](const Ks::TextCommandParameters&) {
        Ks::appLog(type, text);
        return Ks::TextCommandResult();
    };
}

// The last two commands make it easy to try the counter: with an empty log, logError leads to "1
// E" on red at the next tick.
const Ks::TextCommandFunction textCommands[] = {
    {"Commands", "healthStatusVisibility", "Toggle visibility of health status command",
     "[/show|/hide|/default]", chooseVisibility},
    {"Commands", "logError", "Log an error entry", "", logs(Ks::LogType::error, "test error log entry")},
    {"Commands", "logWarning", "Log a warning entry", "",
     logs(Ks::LogType::warning, "test warning log entry")}};

}  // namespace
}  // namespace Ku::Commands
