/*
 * Takes the transfer wizard through its pages by pressing its buttons, while a local service is
 * told to fail, to be slow or to run out of space. The tests then compare what the wizard says
 * with what the service holds: which hub a project is in, how many jobs there are and which
 * versions were saved. A test that needs an existing team creates it on the service first, and
 * where the personal hub must be the current one it switches back before the wizard starts. The
 * last test covers the introduction that leads a user to a first team.
 */
#include "Platform/Base/OptionGroups.h"
#include "Platform/Data/Service/ProjectTransfers.h"
#include "Tests/UI/Commands/Dashboard/PanelSession.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Commands/Cloud/Teams/TeamIntroduction.h"
#include "UI/Commands/Cloud/Teams/TeamPickerMgr.h"
#include "UI/Commands/Cloud/Teams/Transfer/TransferWizard.h"
#include "UI/Commands/Documents/Open/OtherTeams.h"

#include <QtTest/QTest>
#include <QtWidgets/QApplication>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>

using namespace Ks;
using namespace Ku;
using testing::HasSubstr;
using Tests::run;
using Tests::waitUntil;

namespace {

/// The user has only a personal hub, with the projects "Gearbox <b>", "My First Project" and "Workshop".
class TransferWizard : public Tests::PanelSession {
protected:
    void SetUp() override {
        PanelSession::SetUp();
        run(L"Service.Hubs personal");
    }
    // The wizard goes first, while the session that it works with still exists.
    void TearDown() override {
        wizard.reset();
        PanelSession::TearDown();
    }

    // Replaces and destroys the wizard of an earlier call, so pointers to its pages and buttons
    // are invalid afterwards.
    void start(std::unique_ptr<QTTransferProjectsWizard> made) {
        wizard = std::move(made);
        wizard->createPages();
        wizard->show();
    }
    // The result of the search is used without a check, so the name must exist in the wizard.
    // Project and team buttons are named after what they stand for, with "(archived)" added where
    // it applies.
    QAbstractButton& button(const QString& name) const { return *wizard->findChild<QAbstractButton*>(name); }
    /// Presses the main button, which must have this text, and waits until it is enabled again.
    void next(const QString& text) const {
        EXPECT_EQ(button("proceed_btn").text(), text);
        button("proceed_btn").click();
        waitUntil([&] { return button("proceed_btn").isEnabled(); });
    }
    // Hidden labels are left out, so an error text counts only once it is shown. Labels give their
    // raw text, in which "<b>" in a project's name reads "&lt;b&gt;".
    HString shownText() const {
        QString text;
        for (const QLabel* label : wizard->currentPage()->findChildren<QLabel*>())
            text += label->isVisible() ? label->text() + '\n' : QString();
        return text.toStdString();
    }

    std::unique_ptr<QTTransferProjectsWizard> wizard;
};

TEST_F(TransferWizard, MakesATeamSavesMovesAndRetries) {
    Document* const design = open(bracket);
    design->markChange();
    start(std::make_unique<QTTransferProjectsWizard>(nullptr));
    EXPECT_FALSE(button("proceed_btn").isEnabled()) << "there is no team yet";
    EXPECT_THAT(shownText(), testing::Not(HasSubstr("will lose access")));
    EXPECT_EQ(wizard->focusWidget(), &button("allProjects"));
    // This kind of wizard can make the team itself and is opened for particular projects, here the
    // one with the changed design.
    start(std::make_unique<QTTransferProjectsOnSidePanelWizard>(std::vector{project.id}, nullptr));
    run(L"Store.Answers 503 0 createHub");
    next("Create");
    EXPECT_THAT(shownText(), HasSubstr("Oops! Your new Team Hub was not created."));
    run(L"Store.Answers good");
    next("Try Again");
    next("Next");
    // Going back after the team was made must show that team, not offer to make it once more.
    button("back_btn").click();
    EXPECT_THAT(shownText(), HasSubstr("My First Team"));
    next("Next");

    EXPECT_TRUE(button("Gearbox <b>").isChecked())
        << "this project must be selected, since the wizard was opened for it";
    EXPECT_FALSE(button("My First Project").isChecked()) << "projects can't be moved back";
    button("Workshop").click();
    run(L"Store.FailTransfer \"Gearbox <b>\"");
    // Not next(), which would wait for the end of the transfer. Escape has to arrive while it is
    // still running.
    button("proceed_btn").click();
    QTest::keyClick(wizard.get(), Qt::Key_Escape);
    EXPECT_TRUE(wizard->isVisible()) << "the wizard must not close while the transfer is running";
    waitUntil([&] { return button("proceed_btn").isEnabled(); });
    EXPECT_THAT(shownText(),
                HasSubstr("Oops! Gearbox &lt;b&gt; project was not transferred to My First Team Hub."));
    EXPECT_EQ(service.project(project.id)->hubId, project.hubId);

    // The scripted failure is used up, so the second try moves the project that had stayed behind.
    next("Try Again");
    next("Next");
    next("OK");
    EXPECT_EQ(wizard->result(), QDialog::Accepted);
    EXPECT_EQ(wizard->transferredProjects().size(), 2u);
    // One more than the two that were moved, because the team has a project of its own.
    EXPECT_EQ(service.projects("my-first-team").size(), 3u);
    EXPECT_TRUE(documents->documentsByLineage(ToIString(bracket)).empty());
    // The changed design was saved by the wizard before its project moved. The newest version
    // comes first in the list.
    waitUntil([&] { return service.versions(bracket).size() == 2; });
    EXPECT_EQ(service.versions(bracket).at(0).description, "Automatic save before project transfer");
}

TEST_F(TransferWizard, LeavesNoArchivedProjectBehind) {
    Store::Hub team;
    ASSERT_TRUE(service.createHub("Team", "business", team).isOk());
    CloudBrowser::Browser::get()->switchHub(CloudBrowser::Browser::get()->getTenantByHubId(project.hubId));
    ASSERT_TRUE(service.archiveProject(project.id).isOk());
    start(std::make_unique<QTTransferProjectsWizard>(nullptr));
    EXPECT_TRUE(button("Gearbox <b> (archived)").isChecked());
    // Everything is selected at the start, so this click leaves "Workshop" out. The first run then
    // speaks of the selected projects, and the second moves the rest and speaks of all.
    button("Workshop").click();
    next("Transfer");
    EXPECT_THAT(shownText(), HasSubstr("The selected projects have been successfully transferred"));
    start(std::make_unique<QTTransferProjectsWizard>(nullptr));
    next("Transfer");
    EXPECT_THAT(shownText(), HasSubstr("All projects have been successfully transferred"));
    EXPECT_TRUE(Store::transferableProjects(project.hubId).empty());
    EXPECT_EQ(service.project(project.id)->hubId, team.id);
    EXPECT_TRUE(service.project(project.id)->archived);
}

TEST_F(TransferWizard, NamesThePeopleWhoWillLoseTheProjects) {
    Store::Hub team;
    ASSERT_TRUE(service.createHub("Team", "business", team).isOk());
    CloudBrowser::Browser::get()->switchHub(CloudBrowser::Browser::get()->getTenantByHubId(project.hubId));
    // In the first round robin is in the project but not in the team and must be named. In the
    // second, being a reader in the team is enough to keep access.
    for (const bool isInTeam : {false, true}) {
        ASSERT_TRUE(service.saveUser({"robin", "Robin", "Berg", "robin.berg@varn.local"}).isOk());
        ASSERT_TRUE(service.setMember(project.id, {"robin", Store::Role::editor}).isOk());
        if (isInTeam)
            ASSERT_TRUE(service.setMember(team.id, {"robin", Store::Role::reader}).isOk());
        start(std::make_unique<QTTransferProjectsWizard>(nullptr));
        // Reads as: the name is missing exactly when robin is in the team.
        EXPECT_EQ(shownText().find("Robin Berg") == HString::npos, isInTeam);
    }
}

TEST_F(TransferWizard, SavesWhatWasChangedInsideAnAssembly) {
    Store::Hub team;
    ASSERT_TRUE(service.createHub("Team", "business", team).isOk());
    CloudBrowser::Browser::get()->switchHub(CloudBrowser::Browser::get()->getTenantByHubId(project.hubId));
    Document* const part = open(bracket);
    Document* const frame = newDesign(L"Frame");
    query<Comp::ComponentAssetAdapter>(frame->activeAsset()->adapter())
        ->insert(part, Comp::rootComponentOf(frame->activeAsset()), {});
    documents->currentDocument(frame);
    run(L"Dashboard.SaveCmd Saved Frame");
    waitUntil([&] { return store.numQueuedFiles() == 0; });
    // Closes the part's own document. The assembly still holds the part, so it can be found by its
    // lineage and changed there.
    part->close();
    change(documents->documentsByLineage(ToIString(bracket)).at(0));
    // The change must not show on the assembly, or saving the assembly would be enough to pass.
    // The wizard has to find the changed part itself.
    ASSERT_FALSE(frame->isDirty());
    start(std::make_unique<QTTransferProjectsWizard>(nullptr));
    next("Transfer");
    waitUntil([&] { return service.versions(bracket).size() == 2; });
}

TEST_F(TransferWizard, ATransferThatMetAFullDiskEndsOnceThereIsRoom) {
    Store::Hub team;
    ASSERT_TRUE(service.createHub("Team", "business", team).isOk());
    CloudBrowser::Browser::get()->switchHub(CloudBrowser::Browser::get()->getTenantByHubId(project.hubId));
    start(std::make_unique<QTTransferProjectsWizard>(nullptr));
    // Holds the transfers open until all three jobs exist, so that the disk can fill up in the
    // middle of them.
    run(L"Store.Answers slow 600000 transfer");
    // Atomic, because the log may be written by a thread other than the one that waits here.
    std::atomic<bool> failed{false};
    AppLogMgr::get()->listener([&failed](LogType, const std::string& line) {
        failed = failed || line.find("A project transfer failed") != HString::npos;
    });
    button("proceed_btn").click();
    waitUntil([] { return Store::transfers().size() == 3; });
    // The disk must be full before the service is let go, or the transfers could finish without
    // meeting the error.
    run(L"Store.Disk full");
    run(L"Store.Answers good");
    waitUntil([&] { return failed.load(); });
    // The listener refers to a local variable and has to be removed before that goes out of scope.
    AppLogMgr::get()->listener({});
    run(L"Store.Disk good");
    waitUntil([&] { return button("proceed_btn").isEnabled(); });
    EXPECT_EQ(wizard->transferredProjects().size(), 2u)
        << "the other projects must be transferred although one has failed";
}

TEST_F(TransferWizard, ALostConnectionOrAFailedSaveLosesNothing) {
    Store::Hub team;
    ASSERT_TRUE(service.createHub("Team", "business", team).isOk());
    CloudBrowser::Browser::get()->switchHub(CloudBrowser::Browser::get()->getTenantByHubId(project.hubId));
    Document* const design = open(bracket);
    // With the design locked by a colleague, the save before the transfer can't succeed.
    run(L"Store.Colleague lock \"Bracket <i>\"");
    design->markChange();
    start(std::make_unique<QTTransferProjectsWizard>(nullptr));
    // The first click clears the whole selection, which disables the main button. The second
    // selects everything again.
    button("allProjects").click();
    EXPECT_FALSE(button("proceed_btn").isEnabled());
    button("allProjects").click();

    // Requests about jobs fail from here on, so the wizard loses sight of transfers that it has
    // started.
    run(L"Store.Answers 503 0 jobs");
    next("Transfer");
    EXPECT_THAT(shownText(), testing::AllOf(HasSubstr("It looks like you lost internet connection."),
                                            HasSubstr("A transfer that has begun goes on")));
    const auto* const strip = wizard->currentPage()->findChild<QWidget*>("QTErrorStrip");
    // The error strip changes the layout a little later, so this waits until it lies above the
    // link and doesn't cover it.
    waitUntil([&] {
        return strip->geometry().bottom() < wizard->findChild<QWidget*>("link_label")->geometry().top();
    });
    run(L"Store.Answers good");
    next("Try Again");
    // Two jobs for three projects: the one with the unsaved design gets none, and Try Again must
    // not start the others a second time.
    EXPECT_EQ(Store::transfers().size(), 2u) << "each project must have only one job";
    EXPECT_EQ(service.project(project.id)->hubId, project.hubId)
        << "the design could not be saved, so its project must not be moved";
    button("cancel_btn").click();
    ASSERT_TRUE(documents->isValid(design));
    EXPECT_TRUE(design->isDirty());
}

TEST_F(TransferWizard, ADesignIsAtHomeInItsNewTeamWithItsCommentsAndReferences) {
    Store::Hub team;
    Store::Job job;
    ASSERT_TRUE(service.createHub("Team", "business", team).isOk());
    // The command can return before the team has changed, so the helper waits for the new hub to
    // be current.
    const auto switchTo = [](const HString& hub) {
        run(L"Commands.Start UserHubsCommand hub string::" + ToIString(hub));
        waitUntil([&] { return CloudBrowser::Browser::get()->currentHubId() == hub; });
    };
    Store::Comment comment;
    comment.itemId = bracket;
    comment.text = "Too thin";
    ASSERT_TRUE(service.saveComment(comment).isOk());
    // A second design that refers to the bracket is written straight to the service, to see
    // whether the reference survives the move.
    Store::Reference reference;
    reference.toItemId = bracket;
    Store::NewVersion version;
    version.folderId = project.rootFolderId;
    version.name = "Frame";
    version.extension = "v3d";
    version.file = service.content(sample.tipVersionId());
    version.references = {reference};
    Store::Version frame;
    ASSERT_TRUE(service.addVersion(version, frame).isOk());
    switchTo(project.hubId);
    // Opened in the old team first, so that the client has already seen the design there. The
    // transfer is then started on the service, without the wizard.
    open(bracket);
    ASSERT_TRUE(Store::startTransfer(project.id, team.id, job).isOk());
    waitUntil([&] { return service.project(project.id)->hubId == team.id; });
    switchTo(team.id);
    EXPECT_FALSE(Commands::isInOtherTeam(open(bracket)));
    ASSERT_EQ(service.comments(bracket).size(), 1u);
    EXPECT_EQ(service.comments(bracket)[0].text, comment.text);
    ASSERT_EQ(service.references(frame.id).size(), 1u);
    EXPECT_EQ(service.references(frame.id)[0].toItemId, bracket);
}

TEST_F(TransferWizard, TeamsThatCannotTakeProjectsCannotBeChosen) {
    Store::Hub team;
    ASSERT_TRUE(service.createHub("Old Team", "business", team).isOk());
    for (const auto& [state, badge] :
         {std::pair(L"READ_ONLY", "Contribution Disabled"), std::pair(L"Inactive", "Expired")}) {
        // Puts the team into a state in which it takes no projects. The wizard must show a badge
        // in place of a choice and keep its main button disabled.
        run(IString(L"Service.Hubs ") + state);
        start(std::make_unique<QTTransferProjectsOnSidePanelWizard>(std::vector{project.id}, nullptr));
        EXPECT_FALSE(button("proceed_btn").isEnabled());
        EXPECT_EQ(button("unusableHubButton_clickable").text(), badge);
    }
    button("unusableHubButton_clickable").click();
    EXPECT_THAT(opened.at(0), HasSubstr("/old-team/g/admin/manage/hub"));
    Store::Job job;
    // The service refuses the transfer as well, so the rule doesn't rest on the disabled button
    // alone.
    EXPECT_TRUE(Store::startTransfer(project.id, team.id, job).matchingError("NO_PERMISSION"));
}

TEST_F(TransferWizard, ADoubleClickConfirmsNoPageUnread) {
    Store::Hub team;
    ASSERT_TRUE(service.createHub("Team", "business", team).isOk());
    start(std::make_unique<QTTransferProjectsOnSidePanelWizard>(std::vector{project.id}, nullptr));
    button("Team").click();
    const QWidget* const first = wizard->currentPage();
    // Returns whether the page has turned, so that waitUntil can repeat the click until the first
    // page is left.
    const auto click = [&] {
        QTest::mouseClick(&button("proceed_btn"), Qt::LeftButton);
        return wizard->currentPage() != first;
    };
    waitUntil(click);
    const int interval = QApplication::doubleClickInterval();
    // With a minute as the limit, the next click counts as the second half of a double click
    // however slow the machine is. It must not confirm the page that has just appeared.
    QApplication::setDoubleClickInterval(60000);
    click();
    // The setting holds for the whole application, so it is put back before the checks.
    QApplication::setDoubleClickInterval(interval);
    EXPECT_EQ(button("proceed_btn").text(), "Transfer");
    EXPECT_TRUE(Store::transfers().empty());
}

TEST_F(TransferWizard, TheIntroductionEndsInTheOnlyTeamOfTheUser) {
    // The address of the last entered team is kept in the user's options and shows where the
    // introduction has led.
    const auto enteredTeam = [] { return UserMachineSpecificOptionGroup::get()->lastUserHubUrl(); };
    const IString personal = ToIString(service.hub(project.hubId)->url());
    // The first round makes the team. The second must find it and enter it, so the count stays at
    // two hubs, the personal one and the new one.
    for (const char* time : {"first", "second"}) {
        SCOPED_TRACE(time);
        // Scripts five presses of the main button in advance, before the introduction is queued
        // and its pages ask for them.
        for (int page = 0; page < 5; ++page)
            DialogScript::get()->add(L"proceed_btn", L"click");
        TeamIntroductionDlgTask::queueOnce();
        waitUntil([&] { return enteredTeam() == L"https://my-first-team.varn.local"; });
        EXPECT_EQ(service.projects("my-first-team").size(), 2u)
            << "the new team must have projects to begin with";
        EXPECT_EQ(service.hubs().size(), 2u);
        // Returns to the personal hub, or the wait in the second round would be satisfied at once
        // by the result of the first.
        TeamPickerMgr::switchToTeamHub(personal, false);
        waitUntil([&] { return enteredTeam() == personal; });
    }
}

}  // namespace
