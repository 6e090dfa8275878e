/*
 * Offers a team hub to project administrators who upload certain part files, and explains the
 * offer once. The offer checks the files, the browser, the tenants and the user's role, and only
 * then starts the animation. The end of the animation leads to explain, which reports the display
 * and, the first time, adds a coach mark.
 */
#include "UI/Commands/Projects/Upload/UploadTeamInvitation.h"

#include "Platform/Base/Application.h"
#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Widgets/QTCoachMarks.h"

namespace Ku {

using Ks::CloudBrowser::Browser;
using Ks::CloudBrowser::Tenant;

UploadTeamInvitation::UploadTeamInvitation() {
    connect(this, &QTHubOnboardingWidget::animationDone, this, &UploadTeamInvitation::explain);
    connect(this, &QTHubOnboardingWidget::click, this, &TeamIntroductionDlgTask::queueOnce);
}

void UploadTeamInvitation::offer(const UploadFiles& files, const Ks::HString& projectId) {
    const bool hasForeignParts = std::ranges::any_of(
        files, [](const auto& file) { return file.fileType == L"zpt" || file.fileType == L"sldprt"; });
    auto* const browser = Browser::get();
    if (!hasForeignParts || !browser->supportsTeamHubOnboarding())
        return;
    const bool hasTeamHub = std::ranges::count(browser->getTenants(), int(Tenant::team), &Tenant::type) > 0;
    // The project is looked up even if the user has a team, since the initializer runs before the
    // condition. A null project means no invitation.
    if (const auto project = browser->getGroupByIdAsync(projectId);
        !hasTeamHub && project && project->role() == "ADMIN")
        showAnimated();
}

void UploadTeamInvitation::explain() {
    // The widget may have been hidden while the animation ran. Then there is nothing to report or
    // to point at.
    if (!isVisible())
        return;
    AnalyticsMgr::get()->track(Ks::Analytics::Report(L"THO button display",
                                                     Ks::ToIString(Ks::Application::get()->name()),
                                                     L"QTUploadFileOptions", L"Upload"));
    auto& isDue = UIInternalOptionGroup::get()->option<bool>("UploadDisplayCoachMarkOpt", true);
    if (!isDue())
        return;
    // Cleared before the mark is built, so that later displays are still reported but not
    // explained again.
    isDue(false);
    auto* const coachMarks = new QTCoachMarkContainer(window());
    coachMarks->addCoachMark(
        {.target = {mapToGlobal(QPoint()), size()},
         .title = Commands::localizedQString("TeamHubOnboardingCoachMarkTitle", "Ready for Team!"),
         .content = teamHubOnboardingMessage(),
         .size = {380, 180},
         .offset = {0, 165},
         .direction = CoachMarkStep::left,
         .corner = CoachMarkStep::rightEdge});
    coachMarks->showCoachMarks(true);
}

}  // namespace Ku
