/*
 * Decides whether a save stores a design as standard or configured, and whether it has to be
 * converted first. querySaveConfiguration takes the state from the design or from a
 * ConfigSaveState argument, adjusts it for a copy and asks only where the state leaves a question.
 * The answer goes back into the command's arguments, so that a replay can do without the question.
 * A conversion needs a connection: offline it is either not offered or refused with an error.
 */
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Documents/ConfigMembers.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands::Utils {

namespace {

using State = ConfigurationState;

// Says nothing useful about the state, so callers look at the action first, as
// querySaveConfiguration does.
const SaveConfiguration cancelled{{}, SaveAction::cancel};

/// A question with some of the answers Configured, Standard, OK, Don't Save and Cancel.
class Question {
public:
    Question(const Ks::IString& title, const Ks::IString& text, int icon = MessageBox::informationIcon) {
        box_.title(title);
        box_.text(text);
        box_.icon(icon);
    }
    // The id that addButton returns is the key under which ask() later finds the answer. `{state}`
    // sets only the state and leaves the action at its default.
    void configured(State state) {
        answers_[box_.addButton(localizedString("SaveConfigured", "Configured"), true)] = {state};
    }
    void standard(bool isDefault) {
        answers_[box_.addButton(localizedString("SaveStandard", "Standard"), isDefault)] = {State::standard};
    }
    void ok(SaveConfiguration answer) { answers_[box_.addButton(MessageBox::ok, true)] = answer; }
    void dontShowAgain(const char* key) { box_.doNotShowAgainKey(key); }
    // Don't Save and Cancel come last, after the buttons that the caller has added. Cancel gets no
    // entry in answers_, so its id, like any other id without an entry, ends in `cancelled`.
    SaveConfiguration ask(bool offerDontSave) {
        if (offerDontSave)
            answers_[box_.addButton(localizedString("DontSaveDirtyDocument", "Don't Save"))] = {
                {}, SaveAction::dontSave};
        box_.addButton(MessageBox::cancel);
        const auto answer = answers_.find(box_.show());
        return answer == answers_.end() ? cancelled : answer->second;
    }

private:
    MessageBox box_;
    std::map<int, SaveConfiguration> answers_;
};

/// Follows the question before a conversion.
Ks::IString whatBecomesOfHistory() {
    return localizedString(
        "ConvertKeepsHistory",
        "<br><br>A conversion moves the comments to the Configured Design. Earlier versions "
        "stay in the history of the default configuration.");
}

// The message box gets the sanitized name, since texts in these boxes can contain markup. The text
// command and the returned status get the name as it is.
SaveConfiguration refuseOffline(const Ks::Document& document) {
    const auto reason = [](const Ks::IString& name) {
        return localizedString(
            "CannotConvertOffline",
            "%1% can't be converted to a Configured Design offline. Go online, then save it again.", name);
    };
    MessageBox::error(reason(Ks::Strings::sanitizeName(document.documentName())),
                      localizedString("CDConvertBlocked", "Cannot convert while offline"));
    // A script may have answered the message beforehand, but its line fails all the same. One that closes the
    // design doesn't get the status.
    Ks::TextCommandMgr::get()->fail(reason(document.documentName()));
    SaveConfiguration refused = cancelled;
    refused.refusal.addError(reason(document.documentName()), "CANCELLED");
    // The box has already told the user, so the status is marked as reported before it travels on.
    refused.refusal.reported(true);
    return refused;
}

// choose offers both kinds of design, and mayConvert a conversion or a standard design. Any other
// state is taken as a conversion that needs consent, and only that question has a "don't show
// again" key.
SaveConfiguration ask(Ks::Document* document, State state, bool offerDontSave) {
    const Ks::IString name = Ks::Strings::sanitizeName(document->documentName());
    const Ks::IString noColumns = localizedString("SaveNoColumnsTitle", "No configured columns");
    if (state == State::choose) {
        Question question(
            noColumns,
            localizedString("SaveNewNoColumns",
                            "There are no configured columns in the configuration table.<br><br>Do you "
                            "want to save this design as a <b>Configured Design</b> or a <b>Standard "
                            "Design</b>?"));
        question.configured(State::configured);
        question.standard(false);
        return question.ask(offerDontSave);
    }
    if (state == State::mayConvert) {
        Question question(
            noColumns,
            isOffline()
                ? localizedString(
                      "SaveStandardOffline",
                      "There are no configured columns in the configuration table.<br><br>Cannot "
                      "convert <b>%1%</b> to a <b>Configured Design</b> while offline.<br><br>Do you "
                      "want to save this design as a <b>Standard Design</b>?",
                      name)
                : localizedString(
                      "ConvertOptionNoColumns",
                      "There are no configured columns in the configuration table.<br><br>If you save "
                      "<b>%1%</b> as a <b>Configured Design</b>, the original design:<br>• Becomes the "
                      "default configuration (Row 1)<br>• Points referencing designs and drawings to "
                      "the default configuration<br><br>Do you want to save <b>%1%</b> as a "
                      "<b>Configured Design</b> or a <b>Standard Design</b>?",
                      name) +
                      whatBecomesOfHistory());
        // Online, Configured is the default button and answers convert, because the original
        // design has to become the default configuration. Offline that button is missing and
        // Standard is the default.
        if (!isOffline())
            question.configured(State::convert);
        question.standard(isOffline());
        return question.ask(offerDontSave);
    }
    // Without the conversion this case has nothing else to save, so the refusal comes before any
    // question.
    if (isOffline())
        return refuseOffline(*document);
    Question question(
        localizedString("ConvertToCDTitle", "Convert to configured design"),
        localizedString(
            "ConvertToCDText",
            "If you continue, <b>%1%</b> will be converted to a <b>Configured Design</b>.<br><br>The "
            "original design:<br>• Becomes the default configuration (Row 1)<br>• Points referencing "
            "designs and drawings to the default configuration",
            name) +
            whatBecomesOfHistory());
    question.ok({State::convert});
    question.dontShowAgain("ConvertToConfiguredDesign");
    return question.ask(offerDontSave);
}

}  // namespace

// Also true for mayConvert, where the user can still decide against the conversion. choose doesn't
// count, since its answers are configured and standard, without a conversion.
bool isConfigurationPending(Ks::Document* document) {
    const auto state = State(Ks::IConfigMemberUtil::get()->saveState(document, false));
    return state == State::convert || state == State::mustConvert || state == State::mayConvert;
}

// Relies on the order of the enumerators: states that need a question have to come after convert.
bool asksAboutConfigurations(Ks::Document* document) {
    return State(Ks::IConfigMemberUtil::get()->saveState(document, false)) > State::convert;
}

// A design in the state configured that isn't new is reported as convert. A new one stays
// configured, and the other states pass unchanged.
std::int64_t answerAboutConfigurations(Ks::Document* saved, bool isNew) {
    const auto state = State(Ks::IConfigMemberUtil::get()->saveState(saved, false));
    return std::int64_t(state == State::configured && !isNew ? State::convert : state);
}

// Settles the initial state, asks if it is open, then checks and records the answer. For example,
// a copy of a mayConvert design becomes choose; if the user picks Configured, the answer differs
// from the initial mayConvert and is written to ConfigSaveState.
SaveConfiguration querySaveConfiguration(Ks::Document* document, bool saveAs, bool offerDontSave,
                                         bool promptsAllowed, CommandContext* context) {
    const auto* const name = argumentName("ConfigSaveState");
    const bool apiMode = context && context->runAPIMode();
    const auto own = State(Ks::IConfigMemberUtil::get()->saveState(document, apiMode));
    int given = 0;
    const bool isGiven = context && context->argument(name, CommandContext::intType, given);
    // A replay may find a design that has no table, or that an earlier replay has converted.
    const bool isOpen = own != State::standard && !document->isConfiguredDesign();
    // A recorded convert is ignored once the design is a configured one, so a replay doesn't
    // convert it twice.
    const auto initial = isGiven && isOpen ? State(given) : own;

    SaveConfiguration answer{initial};
    // A copy leaves the original alone and needs no conversion: a due one becomes a plain
    // configured save, an optional one the choice between both kinds.
    if (saveAs && (initial == State::convert || initial == State::mustConvert))
        answer.state = State::configured;
    else if (saveAs && initial == State::mayConvert)
        answer.state = State::choose;
    // A range check, so the states that ask() handles have to lie together from choose to
    // mayConvert.
    const bool isQuestion = answer.state >= State::choose && answer.state <= State::mayConvert;
    // A script may have given the answer beforehand. If nobody can be asked, the rows of the table are kept.
    if (isQuestion && (promptsAllowed || ScriptedAnswers::get()->automated()))
        answer = ask(document, answer.state, offerDontSave);
    else if (isQuestion)
        answer = answer.state == State::choose ? SaveConfiguration{State::configured} : cancelled;
    // Cancel and Don't Save leave before the argument is written, so they aren't recorded as a
    // configuration state.
    if (answer.action != SaveAction::save)
        return answer;
    // Scripts and recordings come here without the question.
    if (answer.state == State::convert && isOffline())
        return refuseOffline(*document);
    if (context && (answer.state != initial || (apiMode && !isGiven)))
        context->addArgument(name, int(answer.state));
    return answer;
}

}  // namespace Ku::Commands::Utils
