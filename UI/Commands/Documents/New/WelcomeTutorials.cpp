/*
 * Shows the learning panel through a task in the application's urgent queue. The queueing function
 * keeps a second copy of the task out, and the task itself checks the user, the preference and a
 * possible shutdown when it runs, since these can change while it waits. Once the panel is shown,
 * the visit is recorded for the active environment, if there is one.
 */
#include "UI/Commands/Documents/New/WelcomeTutorials.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/QTProductTutorial.h"

namespace Ku::Commands {

namespace {

class ShowTutorialsTask : public Ks::Task {
    KS_INTERFACE("ShowTutorialsTask", ShowTutorialsTask, Ks::Task)
protected:
    bool onExecute() override;
};

void rememberFirstDisplay() {
    const AssetSession* const session = SessionMgr::get(-1, true)->currentAssetSession();
    const EnvironmentDefinition* const environment = session ? session->activeEnvironment() : nullptr;
    if (!environment)
        return;
    UIBaseOptionGroup::get()->environmentVisited(environment->id());
    UIBaseOptionGroup::get()->addEnvironmentKey(environment->id(), "firstDisplay", "1");
}

bool ShowTutorialsTask::onExecute() {
    using Ks::OperationContext;
    if (OperationContext::isOperationActive(OperationContext::eApplicationExit) ||
        OperationContext::isOperationActive(OperationContext::eUserLoggingOut))
        return false;

    static Ks::IString lastUser;
    Ks::IString user;
    Ks::BaseAuth::globalInstance()->getUserId(user);
    if (Ks::Test::TestMgr::testing() || QTProductTutorial::IsLearningPaletteCommandUnavailable() ||
        user == lastUser || !UIBaseOptionGroup::get()->gettingStartedPaletteVisible())
        return true;

    // Set just before the panel is shown, not on the early returns, so a user whose preference
    // hides the panel now can still get it from a later task. If A, A and B sign in, the second
    // run for A does nothing.
    lastUser = user;
    // Asked before the panel is shown, since afterwards the event would be lost.
    if (!QTProductTutorial::LearningPanelVisible())
        Ks::Analytics::trackEvent(
            Ks::Analytics::Report(L"Show", {}, L"GettingStarted", L"Preference Value/New User"));
    QTProductTutorial::ShowLearningPanel();
    rememberFirstDisplay();
    return true;
}

}  // namespace

void queueWelcomeTutorials() {
    Ks::Tasks* const tasks = Ks::Application::get()->urgentTasks();
    if (!Ks::Utility::isBuildMachine() && !Ks::Test::TestMgr::testing() &&
        tasks->tasks(ShowTutorialsTask::interfaceId()).empty())
        tasks->add(std::make_unique<ShowTutorialsTask>());
}

}  // namespace Ku::Commands
