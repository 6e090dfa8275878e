/*
 * Runs guided tours: a configuration lists the steps, and each step with a visible control becomes
 * a bubble of a QTCoachMarkContainer. Commands, activated workspaces and web pages enter through
 * startForEnvironment(), which reads the configuration, calls prepare() and start(), and then
 * records the tour as shown. One shared WalkthroughMgr holds the prepared steps and texts, the
 * running tour and the registered web pages. start() works on what prepare() has stored, so
 * prepare() has to run first.
 */
#include "UI/Commands/Help/Walkthrough.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/OptionGroups.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Web/WebBrowser.h"
#include "UI/Client/Windows/Shell.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"
#include "UI/Commands/Widgets/QTCoachMarks.h"

namespace Ku {

namespace {

/// Reads a file of the configuration. Names may come from text commands, so they must not lead to another
/// folder.
std::optional<Ks::HString> readConfig(const char* folder, const Ks::IString& name, const char* rest) {
    // The name becomes part of a path: en-US leads to Strings/en-US/resources.json, while a name
    // with a dot is turned down. An empty name, which activeEnvironmentId() returns when no
    // workspace is active, gives no result either.
    if (name.empty() || name.find_first_of(L"/.") != Ks::IString::npos)
        return std::nullopt;
    return Ks::FileUtil::readTextFile(Commands::Resources::folder() / "Walkthrough/Configs" /
                                      (folder + Ks::ToHString(name) + rest));
}

std::optional<Ks::HString> textsIn(const Ks::IString& language) {
    return readConfig("Strings/", language, "/resources.json");
}

Ks::IString userLanguage() {
    return Ks::BootstrapOptionGroup::get()->userLanguage();
}

Ks::IString activeEnvironmentId() {
    const EnvironmentDefinition* environment = EnvironmentDefinitionMgr::activeEnvironment();
    return environment ? environment->id() : Ks::IString();
}

Ks::Option<Ks::HString>& shownWalkthroughs() {
    return UIInternalOptionGroup::get()->option<Ks::HString>("ShownWalkthroughs", "{}");
}

QRect onScreen(const QWidget* widget) {
    return {widget->mapToGlobal(QPoint()), widget->size()};
}

/// Places a bubble below its target, or above it if there isn't enough room, and always inside the window.
CoachMarkStep stepAt(const QWidget* widget, const QRect& window) {
    constexpr QSize size(340, 190);
    constexpr int edge = 16, panelHeight = 120;
    CoachMarkStep step{.target = onScreen(widget), .size = size};
    // For a high panel, the bubble points at its upper part.
    step.target.setHeight(std::min(step.target.height(), panelHeight));
    // The height is cut before this test, so that a high panel can still have its bubble below.
    // With the window's bottom at 899, a panel from 100 to 799 is cut to 219, and 219 + 190 = 409
    // fits.
    if (step.target.bottom() + size.height() > window.bottom()) {
        step.direction = CoachMarkStep::bottom;
        step.target.setBottom(step.target.top());
    }
    // The bubble is centred on the target and then pushed back into the window; the offset is the
    // target's centre as seen from the bubble's left edge. In a window from 0 to 1000, a centre at
    // 980 gives left = min(810, 660) = 660 and offset 320. A centre at 5 gives left = 0, and the
    // offset is raised from 5 to 16.
    const int x = step.target.center().x();
    const int left = std::max(window.left(), std::min(x - size.width() / 2, window.right() - size.width()));
    step.offset = {std::clamp(x - left, edge, size.width() - edge), 0};
    return step;
}

}  // namespace

KorvaneWebWalkthroughClient::KorvaneWebWalkthroughClient(Ks::HString name,
                                                         IKorvaneWebWalkthroughViewIntegration& view,
                                                         IKorvaneWebWalkthroughJSIntegration& script)
    : name_(std::move(name)), view_(view), script_(script) {
    // The manager keeps a bare pointer, which the destructor removes. The view and the script are
    // held by reference and must outlive the client.
    WalkthroughMgr::get()->clients_.push_back(this);
}

KorvaneWebWalkthroughClient::~KorvaneWebWalkthroughClient() {
    std::erase(WalkthroughMgr::get()->clients_, this);
}

bool KorvaneWebWalkthroughClient::handle(const Ks::HString& message) const {
    if (message != "startWalkthrough")
        return false;
    // Counts as a manual start, so the tour runs even if it was shown before. The result is true
    // even if no tour starts.
    WalkthroughMgr::get()->startForEnvironment({}, true, userLanguage());
    return true;
}

WalkthroughMgr* WalkthroughMgr::get() {
    static WalkthroughMgr instance;
    return &instance;
}

bool WalkthroughMgr::isFeatureEnabled(bool manual) {
    const auto* flags = Ks::FlagsManager::get();
    return flags->isOn("veltra-walkthrough") &&
           (manual || flags->isOn("veltra-walkthrough-automatic", false));
}

bool WalkthroughMgr::hasLanguage(const Ks::IString& language) {
    return textsIn(language).has_value();
}

std::optional<Ks::HString> WalkthroughMgr::configuration(const Ks::IString& name) {
    return readConfig("", name, ".json");
}

bool WalkthroughMgr::canBeManuallyStartedInEnv(const Ks::IString& environment) {
    // Looks for the file only at the first call for a name, and remembers a missing one too. A
    // file that is added later is found only after clearCache().
    const auto [entry, isNew] = known_.try_emplace(environment);
    if (isNew)
        entry->second = configuration(environment).has_value();
    return entry->second;
}

void WalkthroughMgr::startForEnvironment(const Ks::IString& environment, bool manual,
                                         const Ks::IString& language) {
    const Ks::IString id = environment.empty() ? activeEnvironmentId() : environment;
    const Ks::JSONNode shown(shownWalkthroughs()());
    const auto steps = configuration(id);
    if (!steps || (!manual && shown.exists(Ks::ToHString(id))))
        return;
    prepare(*steps, language);
    if (!start())
        return;
    // Recorded only after a successful start, so a tour without visible controls gets another
    // chance. One that was started by hand is recorded as well and no longer comes up
    // automatically.
    shown[Ks::ToHString(id)] = true;
    shownWalkthroughs()(shown.stringify());
}

void WalkthroughMgr::prepare(const Ks::HString& configuration, const Ks::IString& language) {
    steps_ = Ks::JSONNode(Ks::JSONNode(configuration)["steps"]);
    // Falls back to English and, if those texts are missing too, to an empty object.
    texts_.reset(textsIn(hasLanguage(language) ? language : L"en-US").value_or("{}"));
}

QWidget* WalkthroughMgr::targetOf(const Ks::JSONRef& step) const {
    // A matching page takes precedence over a widget. A client whose panel is hidden or has no
    // browser is passed over, and the step can still name a widget.
    for (const KorvaneWebWalkthroughClient* client : clients_) {
        const WebBrowser* const page = client->view_.webBrowser();
        if (client->name_ == step["page"].asHString() && client->view_.isAvailable() && page)
            return page->getQWidget();
    }
    const QString name = Ks::toQString(step["widget"].asHString());
    // findChildren() would take a null name as a match for every widget.
    if (name.isEmpty())
        return nullptr;
    const auto widgets = Utility::UI::topLevelWidget()->findChildren<QWidget*>(name);
    const auto shown = std::ranges::find_if(widgets, &QWidget::isVisible);
    return shown != widgets.end() ? *shown : nullptr;
}

bool WalkthroughMgr::start() {
    QWidget* const window = Utility::UI::topLevelWidget();
    if (!window)
        return false;
    // The unique_ptr deletes the tour if no step is usable. Its signals aren't connected by then,
    // so the pages hear nothing and a running tour goes on.
    auto tour = std::make_unique<QTCoachMarkContainer>(window);
    bool hasSteps = false;
    for (const Ks::JSONRef& entry : steps_.children()) {
        const QWidget* const target = targetOf(entry);
        // targetOf() doesn't check whether the widget of a web page is visible, hence the second
        // test.
        if (!target || !target->isVisible())
            continue;
        CoachMarkStep step = stepAt(target, onScreen(window));
        const Ks::JSONRef text = texts_[entry["text"].asHString()];
        step.title = Ks::toQString(text["title"].asHString());
        step.content = Ks::toQString(text["text"].asHString());
        tour->addCoachMark(std::move(step));
        hasSteps = true;
    }
    if (!hasSteps)
        return false;
    // Ends the earlier tour first, so that the pages get its walkthroughEnded before the new
    // walkthroughStarted.
    stop();
    // From here the tour deletes itself after it is finished. The pages are told by its
    // destruction, so they also hear of a tour that stop() ends.
    QObject::connect(tour.get(), &QDialog::finished, tour.get(), &QObject::deleteLater);
    QObject::connect(tour.get(), &QObject::destroyed, [this] { tellPages("walkthroughEnded"); });
    tour->showCoachMarks(false);
    tour->activateWindow();
    running_ = tour.release();
    tellPages("walkthroughStarted");
    return true;
}

void WalkthroughMgr::tellPages(const Ks::HString& event) const {
    for (const KorvaneWebWalkthroughClient* client : clients_) {
        if (client->script_.isReady())
            client->script_.send(event, "{}");
    }
}

void WalkthroughMgr::stop() {
    // The QPointer is null once the tour has been deleted, so a call without a running tour does
    // nothing.
    delete running_;
}

void WalkthroughMgr::clearCache() {
    known_.clear();
    // Without steps, start() returns false until prepare() has run again.
    steps_.reset("[]");
}

void WalkthroughMgr::clearShownWalkthroughs() {
    shownWalkthroughs().reset();
}

namespace Commands {

class WalkthroughCmdDef : public SimpleCommand, EnvironmentEventSite, ShellEventSite {
public:
    WalkthroughCmdDef()
        : SimpleCommand(
              {.id = "WalkthroughCommand",
               .name = localizedString("WalkthroughCommand", "Take a Tour"),
               .undisturbing = true,
               .visible = [] { return WalkthroughMgr::isFeatureEnabled(true); },
               .applies = canStart,
               .run = [] { WalkthroughMgr::get()->startForEnvironment({}, true, userLanguage()); }}) {
        EnvironmentEventSource::get()->subscribe(this);
        ShellEventSource::get()->subscribe(this);
    }

private:
    static bool canStart() {
        return WalkthroughMgr::isFeatureEnabled(true) &&
               WalkthroughMgr::get()->canBeManuallyStartedInEnv(activeEnvironmentId());
    }
    // The queued task asks for the active workspace only when it runs, so after a quick second
    // switch it starts the tour of the newer workspace.
    void environmentActivated(EnvironmentEvent& event) override {
        // Delayed, since the controls of the workspace get their positions only with the next layout.
        if (event.timing() != Ks::Event::before && WalkthroughMgr::isFeatureEnabled(false))
            Ks::Application::get()->idleTasks()->add(
                [] { WalkthroughMgr::get()->startForEnvironment({}, false, userLanguage()); }, "Walkthrough");
    }
    // Ends the walkthrough, because its hints may point at controls that are no longer shown.
    void environmentDeactivated(EnvironmentEvent&) override { WalkthroughMgr::get()->stop(); }
    void shellDeactivated(ShellEvent&) override { WalkthroughMgr::get()->stop(); }
};
KU_ADDIN_MEMBER(WalkthroughCmdDef);

/// Shows what is new in this version.
struct ProductTourGuideCmdDef : SimpleCommand {
    // The fixed name takes the place of a workspace id, so the same tour is used in every
    // workspace; one only has to be active.
    ProductTourGuideCmdDef()
        : SimpleCommand(
              {.id = "ProductTourGuideCommand",
               .name = localizedString("ProductTourGuideCommand", "What's New"),
               .icon = Resources::TourGuide(),
               .textCommand = {"ProductTourGuideCmd", "Show the tour guide."},
               .undisturbing = true,
               .applies = [] { return EnvironmentDefinitionMgr::activeEnvironment(); },
               .run =
                   [] { WalkthroughMgr::get()->startForEnvironment(L"WhatsNew", true, userLanguage()); }}) {}
};
KU_ADDIN_MEMBER(ProductTourGuideCmdDef);

}  // namespace Commands
}  // namespace Ku
