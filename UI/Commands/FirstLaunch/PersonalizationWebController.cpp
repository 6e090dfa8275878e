#include "UI/Commands/FirstLaunch/PersonalizationWebController.h"

#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Utility.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Framework/MousePresets.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/FirstLaunch/FirstLaunchMgr.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku {

using Options = Ks::GeneralOptionGroup;

namespace {

constexpr char missingParameters[] = "Missing params in request payload";
constexpr char success[] = R"({"success":true})";

CDEComponentDef* definition() {
    static CDEComponentDef personalization(L"first-launch-personalize");
    return &personalization;
}

const Ks::Initializer makeDefinition("PersonalizationDef initializer", [] { definition(); });

void log(const Ks::HString& text) {
    Ks::appLog(Ks::LogType::information, text);
}

Ks::JSONNode getFormStrings() {
    static constexpr struct {
        const char *name, *key, *english;
    } texts[] = {
#include "UI/Commands/FirstLaunch/PersonalizationTexts.inc"
    };
    const Ks::JSONNode locale;
    for (const auto& text : texts)
        locale[text.name] = Commands::localizedString(text.key, text.english);
    return locale;
}

// ---- applying the answers

/// The answers that the page has sent. An answer that is missing or has the wrong type changes nothing. Only
/// the short form reports an error if its one answer, the intent, is missing.
struct PersonalizationData {
    explicit PersonalizationData(const Ks::JSONRef& data)
        : intentId(data["intentSelectionData"]["intentId"]),
          defaultDocumentType(data["documentPreferenceData"]["defaultDocument"]["type"]),
          defaultDocumentOverride(data["documentPreferenceData"]["defaultDocument"]["override"]),
          units(data["documentPreferenceData"]["units"]),
          teamSize(data["marketoData"]["teamSize"]),
          previousCADExperience(data["marketoData"]["previousCADExperience"]),
          mousePreset(data["mousePresetData"]["mousePreset"]),
          industry(data["marketoData"]["industry"]) {}

    Ks::Analytics::Report report(const wchar_t* dialog, const wchar_t* action) const {
        Ks::Analytics::Report result(dialog, action);
        result.addAttribute(L"intentId", intentId.asIString());
        result.addAttribute(L"defaultDocument", defaultDocumentType.asIString());
        result.addAttribute(L"defaultDocumentOverridden",
                            defaultDocumentOverride.asBool() ? L"True" : L"False");
        return result;
    }

    const Ks::JSONRef intentId, defaultDocumentType, defaultDocumentOverride, units, teamSize,
        previousCADExperience, mousePreset, industry;
};

/// Reports to analytics how long it took to apply the answers of a form.
class SubmissionLag {
public:
    explicit SubmissionLag(const wchar_t* dialog) : report_(L"Personalization", dialog, L"SubmissionLag") {}
    ~SubmissionLag() {
        report_.addAttribute(L"milliseconds", std::int64_t(timer_.elapsed() * 1000));
        Ks::Analytics::trackEvent(report_);
    }

private:
    Ks::Analytics::Report report_;
    const Ks::Utility::timer timer_;
};

void setIntentFromValue(const Ks::HString& name) {
    const auto& offered = FirstLaunchMgr::offeredIntents;
    const auto found = std::ranges::find(offered, name, FirstLaunchMgr::userIntentName);
    const std::uint32_t intent = found != std::end(offered) ? *found : Options::eDesign;
    Options::get()->userIntent(intent);
    Options::get()->selectedUserIntent(intent);
}

void updateDefaultDocumentType(const PersonalizationData& answers) {
    using Types = std::map<Ks::HString, Options::DocumentTypes>;
    static const Types plain{{"Design", Options::veltraDesign},
                             {"Electronics Design", Options::electronicsDesign}};
    static const Types withAssemblies{{"Part Design", Options::partDesign},
                                      {"Assembly Design", Options::assemblyDesign},
                                      {"Hybrid Design", Options::veltraDesign},
                                      {"Electronics Design", Options::electronicsDesign},
                                      {"Electronics Library", Options::electronicsLibrary}};
    if (Ks::HString type; answers.defaultDocumentType.get(type)) {
        const bool hasAssemblies = Ks::AssemblyUtility::assemblyExperienceModeEnabled();
        const Types& types = hasAssemblies ? withAssemblies : plain;
        if (types.contains(type))
            Options::get()->defaultDocumentType(types.at(type));
        else
            Ks::appLog(Ks::LogType::warning,
                       Ks::HString("Invalid Default Document Type Detected (assembly experience mode ") +
                           (hasAssemblies ? "on" : "off") + "): '" + type + "'.");
    }
    if (bool overridden = false; answers.defaultDocumentOverride.get(overridden))
        Options::get()->defaultDocumentTypeOverriden(overridden);
}

void setUnits(const Ks::IString& unit) {
    const auto* const system = Ks::Units::UnitSystem::find(unit);
    if (!system) {
        log("PersonalizationWebController: Invalid units: " + Ks::ToHString(unit));
        throw std::runtime_error("Invalid units");
    }
    Options::get()->generalUnit(unit);
    if (!SessionMgr::get(-1, true)->activeAssetSession())
        return;
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument("Units", Ks::ToIString(system->id()));
    CommandDefinitionMgr::get()->executeCommand(L"VeltraChangeActiveUnitsInternalCommand", context);
}

void setMousePreset(const Ks::HString& name) {
    const auto preset =
        std::ranges::find_if(mousePresets, [&](const MousePreset& each) { return each.name == name; });
    if (preset == std::end(mousePresets)) {
        log("PersonalizationWebController::setMousePreset - invalid mouse preset: " + name);
        throw std::runtime_error("Invalid mouse preset");
    }
    UIBaseOptionGroup::get()->mouseNavigationMode(
        UIBaseOptionGroup::eMouseNavigationMode(preset - mousePresets));
}

void applyPreviousCADExperience(const Ks::HString& answer) {
    static const std::map<Ks::HString, int> solutions{{"CADExperienceArtifex", 1},
                                                      {"CADExperiencePTCCreo", 1},
                                                      {"CADExperienceSolidWorks", 1},
                                                      {"CADExperienceAltium", 2},
                                                      {"CADExperienceGrindel", 8}};
    UIBaseOptionGroup::get()->CADExperience(Ks::ToIString(answer));
    if (solutions.contains(answer))
        Options::get()->selectedSoftwareSolution(solutions.at(answer));
}

}  // namespace

PersonalizationWebController* PersonalizationWebController::get() {
    static PersonalizationWebController controller;
    return &controller;
}

PersonalizationWebController::PersonalizationWebController()
    : PageWindowController(definition(),
                           Ks::UniqueString::find("PersonalizationWebControllerIdentifier", true)) {
    on("personalizeScreenCommand", [this](const Ks::JSONNode& request) {
        try {
            return handleCommand(request);
        } catch (const std::exception& error) {
            log(Ks::HString("PersonalizationWebController: Error - ") + error.what());
            const Ks::JSONNode reply(R"({"success":false})");
            reply["error"] = error.what();
            return reply.stringify();
        }
    });
}

bool PersonalizationWebController::isFeatureEnabled() {
    return FirstLaunchUtils::isFeatureFlagEnabled(
        L"FirstLaunchPersonalization",
        Ks::Test::TestMgr::testContext()
            ? L"yes"
            : Ks::OS::platformGetEnvironmentVariable("FIRST_LAUNCH_PERSONALIZATION"));
}

bool PersonalizationWebController::isAskedForByEnvironment() {
    return Ks::OS::platformGetEnvironmentVariable("FIRST_LAUNCH_PERSONALIZATION") == L"yes";
}

bool PersonalizationWebController::isIndustryFieldEnabled() {
    return FirstLaunchUtils::isFeatureFlagEnabled(
        L"FirstLaunchPersonalizationIndustryField",
        industryFieldOverride.empty()
            ? Ks::OS::platformGetEnvironmentVariable("FIRST_LAUNCH_PERSONALIZATION_INDUSTRY_FIELD")
            : industryFieldOverride);
}

// ---- the window

void PersonalizationWebController::launch(Mode mode) {
    if (isDialogVisible())
        return log("PersonalizationWebController::showModalDialog - Skipping show modal. Viewer is visible.");
    if (std::exchange(pending_, mode))
        return;
    Ks::Application::get()->tasks()->add(Ks::LambdaTask::make([this] {
        if (pending_ && DialogScript::get()->question())
            return false;
        if (const auto due = std::exchange(pending_, std::nullopt))
            showModalDialog(*due);
        return true;
    }));
}

void PersonalizationWebController::showModalDialog(Mode mode) {
    mode_ = mode;
    intentSubmitted_ = false;
    const Ks::HString step = Ks::HString("FirstLaunch::PersonalizationWebController::launch") +
                             (isIntentSelectorMode() ? "IntentSelector" : "Personalization");
    log(step + " - show " + dialogName());
    // A script continues while the window is open, and controls the page itself.
    const bool isModal = FirstLaunchUtils::isAttended();
    if (!showDialog(!isModal))
        return;
    if (isModal) {
        if (isIntentSelectorMode())
            FirstLaunchMgr::get()->setIntentSelectorShown();
        showModal();
    }
    log(step + " - end " + dialogName());
    if (isIntentSelectorMode())
        FirstLaunchMgr::reportCanShowIntentSelector(L"True", L"Dialog shown");
    else
        FirstLaunchMgr::reportCanShowPersonalization(L"True", L"Dialog shown", false);
}

Ks::HString PersonalizationWebController::dialogName() const {
    return isIntentSelectorMode() ? "Intent Selector dialog" : "Personalization dialog";
}

QTCDEWebViewer* PersonalizationWebController::createWebViewer() {
    auto* const viewer = QTCDEWebViewer::createViewer(this, L"Personalization ...");
    viewer->removeHeader();
    viewer->setDropShadowDisabled(true);
    viewer->setEscIsEnabled(isIntentSelectorMode());
    return build(viewer, {1056, isIntentSelectorMode() ? 516 : 732});
}

void PersonalizationWebController::closeDialog() {
    log("FirstLaunch::PersonalizationWebController::closeDialog - close " + dialogName());
    pending_.reset();
    hideDialog();
}

void PersonalizationWebController::onClosed() {
    if (isIntentSelectorMode() && !intentSubmitted_)
        Ks::Analytics::trackEvent(Ks::Analytics::Report(L"IntentSelector", L"CloseDialog"));
}

// ---- the page

void PersonalizationWebController::onGetInputData(const Ks::JSONNode& json) {
    Ks::IString name;
    Ks::BaseAuth::globalInstance()->getUserName(name);
    json["industryFieldEnabled"] = isIndustryFieldEnabled();
    json["locale"] = getFormStrings();
    json["userName"] = name;
    if (isIntentSelectorMode())
        json["existingIntentId"] = FirstLaunchMgr::getFirstLaunchIntentAsStr();
    json["platform"] = "other";
    json["assemblyExperienceEnabled"] = Ks::AssemblyUtility::assemblyExperienceModeEnabled();
    json["intents"].makeEmptyArray();
    for (const std::uint32_t intent : FirstLaunchMgr::offeredIntents)
        json["intents"].push_back(FirstLaunchMgr::userIntentName(intent));
    json["mousePresets"] = describeMousePresets();
    json["mouseNavigationMode"] = int(UIBaseOptionGroup::get()->mouseNavigationMode());
    json["units"] = Options::get()->generalUnit();
    json["previousCADExperience"] = UIBaseOptionGroup::get()->CADExperience();
}

/// Answers a request of the page. If it fails, throws an exception with the error message for the page.
Ks::HString PersonalizationWebController::handleCommand(const Ks::JSONNode& request) {
    if (!request.isObject() || !request.exists("type"))
        throw std::runtime_error("Invalid request payload");
    if (!request["type"].isString())
        throw std::runtime_error(missingParameters);
    const auto data = [&] {
        return request.exists("data") ? request["data"] : throw std::runtime_error(missingParameters);
    };

    const Ks::HString type = request["type"].asHString();
    if (type == "GET_INPUT_DATA") {
        const Ks::JSONNode reply(success), input;
        onGetInputData(input);
        reply["data"] = input;
        return reply.stringify();
    }
    if (type == "POST_CHANGE_INTENT")
        return handleChangeIntent(data());
    if (type == "POST_PERSONALIZATION_DATA")
        handlePersonalizationData(data());
    else if (type == "POST_CLOSE_DIALOG")
        closeDialog();
    else
        throw std::runtime_error("Invalid type in request payload: " + type);
    return success;
}

/// Returns an empty text if the intent hasn't changed.
Ks::HString PersonalizationWebController::handleChangeIntent(const Ks::JSONRef& data) {
    const SubmissionLag lag(L"IntentSelector");
    const PersonalizationData answers(data);
    if (!answers.intentId.isString())
        throw std::runtime_error(missingParameters);
    const bool changes = answers.intentId.asHString() != FirstLaunchMgr::getFirstLaunchIntentAsStr();
    if (changes) {
        setIntentFromValue(answers.intentId.asHString());
        updateDefaultDocumentType(answers);
        Ks::Analytics::trackEvent(answers.report(L"IntentSelector", L"IntentChanged"));
    }
    intentSubmitted_ = true;
    closeDialog();
    return changes ? success : "";
}

void PersonalizationWebController::handlePersonalizationData(const Ks::JSONRef& data) {
    const SubmissionLag lag(L"FirstLaunchPersonalization");
    const PersonalizationData answers(data);
    updateDefaultDocumentType(answers);
    if (answers.intentId.isString())
        setIntentFromValue(answers.intentId.asHString());
    if (answers.units.isString())
        setUnits(answers.units.asIString());
    if (answers.mousePreset.isString())
        setMousePreset(answers.mousePreset.asHString());
    if (answers.previousCADExperience.isString())
        applyPreviousCADExperience(answers.previousCADExperience.asHString());
    // The answers are saved before the form is marked as completed, so that a crash between the two can't
    // lose them.
    Ks::OptionMgr::get()->save();
    FirstLaunchMgr::get()->setPersonalizationCompleted(true);
    closeDialog();

    auto report = answers.report(L"FirstLaunchPersonalization", L"PersonalizationComplete");
    report.addAttribute(L"units", answers.units.asIString());
    report.addAttribute(L"teamSize", answers.teamSize.asIString());
    report.addAttribute(L"previousCADExperience", answers.previousCADExperience.asIString());
    report.addAttribute(L"mousePreset", answers.mousePreset.asIString());
    report.addAttribute(L"industry", answers.industry.asIString());
    Ks::Analytics::trackEvent(report);
}

}  // namespace Ku
