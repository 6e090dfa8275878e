#include "UI/Commands/Projects/Upload/QTUploadFileOptions.h"

#include "Platform/Base/Application.h"
#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Commands/Cloud/Teams/TeamIntroduction.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Widgets/QTCoachMarks.h"

namespace Ku {

using Ks::CloudBrowser::Browser;
using Ks::CloudBrowser::Tenant;

QWidget* QTUploadFileOptions::makeHubOnboardingWidget() {
    hubOnboardingWidget = new QTHubOnboardingWidget;
    connect(hubOnboardingWidget, &QTHubOnboardingWidget::animationDone, this,
            &QTUploadFileOptions::displayHubOnboardingCoachMark);
    connect(hubOnboardingWidget, &QTHubOnboardingWidget::click, this, [this] {
        TeamIntroductionDlgTask::queueOnce();
        done(Rejected);
    });
    return hubOnboardingWidget;
}

/// Only teams can refer to another program's parts, so whoever uploads some without a team is invited.
void QTUploadFileOptions::updateHubOnboardingWidget() {
    auto* const browser = Browser::get();
    if (!hasNonDestructivePart || !browser->supportsTeamHubOnboarding())
        return;
    const bool hasTeamHub = std::ranges::count(browser->getTenants(), int(Tenant::team), &Tenant::type) > 0;
    if (const auto project = browser->getGroupByIdAsync(projectId);
        !hasTeamHub && project && project->role() == "ADMIN")
        hubOnboardingWidget->showAnimated();
}

void QTUploadFileOptions::displayHubOnboardingCoachMark() {
    if (!isVisible())
        return;
    AnalyticsMgr::get()->track(Ks::Analytics::Report(L"THO button display",
                                                     Ks::ToIString(Ks::Application::get()->name()),
                                                     L"QTUploadFileOptions", L"Upload"));
    auto& isDue = UIInternalOptionGroup::get()->option<bool>("UploadDisplayCoachMarkOpt", true);
    if (!isDue())
        return;
    isDue(false);
    auto* const coachMarks = new QTCoachMarkContainer(this);
    coachMarks->addCoachMark(
        {.target = {hubOnboardingWidget->mapToGlobal(QPoint()), hubOnboardingWidget->size()},
         .title = Commands::localizedQString("TeamHubOnboardingCoachMarkTitle", "Ready for Team!"),
         .content = teamHubOnboardingMessage(),
         .size = {380, 180},
         .offset = {0, 165},
         .direction = CoachMarkStep::left,
         .corner = CoachMarkStep::rightEdge});
    coachMarks->showCoachMarks(true);
}

}  // namespace Ku
