/*
 * Moves projects from the current hub to a team hub through wizard pages. The hub page puts the
 * chosen or newly created team into the wizard's targetHub, and the project page reads it to
 * filter projects, fill its texts and start the moves. Unsaved work is saved first, then one
 * service job runs per project, and a timer polls the jobs until no selected project is running.
 * The result decides whether Next leads on or tries the remaining projects again. Callbacks hold
 * the page in a QPointer, because it may be gone when a reply arrives.
 */
#include "UI/Commands/Cloud/Teams/Transfer/TransferPages.h"

#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/ProjectTransfers.h"
#include "UI/Commands/Documents/Save/DocumentUtils.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Widgets/WizardControls.h"

#include <QtCore/QPointer>
#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QLabel>

namespace Ku {

using Commands::localizedQString;
using Ks::HString;
using Ks::CloudBrowser::Browser;
using Ks::CloudBrowser::Tenant;
using enum QTWizardDialog::WizardButtons;

namespace {

// The address is a mere placeholder: the pages handle linkActivated themselves and ignore the
// address that it passes.
QString link(const QString& text) {
    return "<a href=\"/link\">" + text + "</a>";
}

QString tryAgain() {
    return localizedQString("QTWizardDialogTryAgainStr", "Try Again");
}

// Two kinds of error count as a lost connection. Any other error is treated as a refusal by the
// service, which leads to different messages and states.
bool isUnreachable(const Ks::Status& status) {
    return status.matchingError("CB_RTO") || status.matchingError(Ks::Network::EC::eOfflineState);
}

// The distinction matters at the end of a run, where a single unreachable project outranks the
// messages about failed ones.
int stateAfter(const Ks::Status& status) {
    return isUnreachable(status) ? QTProjectItem::unreachable : QTProjectItem::failed;
}

}  // namespace

// Returns strong references in a list of its own, so callers can save or close documents while
// they walk through it without depending on the manager's list. No ids give an empty list.
std::vector<Ks::StrongRef<Ks::Document>> documentsOfProjects(const std::vector<HString>& projectIds) {
    std::vector<Ks::StrongRef<Ks::Document>> found;
    for (Ks::Document* const document : Ks::DocumentMgr::get()->openDocuments()) {
        if (std::ranges::count(projectIds, Ks::ToHString(document->projectId())) > 0)
            found.emplace_back(document);
    }
    return found;
}

// ---- choosing the team

QTChooseHubPage::QTChooseHubPage(QTTransferProjectsWizard* wizard)
    : QTWizardPage(wizard, "ChooseHubPage"),
      transfer_(wizard),
      hubSelector_(new QTHubSelector([this] { onSelectionDone(); })) {
    const QLabel* const header = addText(
        "link_label",
        localizedQString("selectTeamHub", "Select one of Team Hubs you want to transfer to project to.") +
            "<br>" + link(localizedQString("chooseHubToMoveToLearnMore", "Learn more about Team Hubs.")));
    column_->addWidget(hubSelector_);
    messageLabel_ = addText("chooseHubPageHubCreated");
    column_->addStretch(1);
    connect(header, &QLabel::linkActivated, this, [wizard] {
        wizard->browseHelp(L"HELP-CHOOSE-TEAM", L"QTChooseHubPage - Learn more link activated");
    });
    connect(messageLabel_, &QLabel::linkActivated, this, [wizard] {
        wizard->browseHelp(L"HELP-TEAM-ERRORS", L"QTChooseHubPage - Check the Help after error");
    });
}

// Puts teams that the user owns before the others. With the teams A (a colleague's), B (the
// user's) and C (a colleague's), the result is B, A, C. If the user owned none of them, it would
// be the create entry, A, B, C.
QList<HubEntry> QTChooseHubPage::listHubs() const {
    const auto user = Browser::get()->getCurrentUserAsync();
    QList<HubEntry> hubs;
    for (const auto& hub : Browser::get()->getTenants()) {
        if (hub->type() != Tenant::team)
            continue;
        // A read-only hub is reported as contributionDisabled and not as expired, even if its
        // status isn't Active. The check of newHub_ comes first because it is null until a hub has
        // been created here.
        const HubEntry entry{.id = Ks::toQString(hub->id()),
                             .name = Ks::toQString(hub->name()),
                             .url = Ks::toQString(hub->hubUrl()),
                             .ownedByUser = user && hub->ownerId() == user->id(),
                             .isNewHub = newHub_ && hub->id() == newHub_->id(),
                             .expired = hub->status() != "Active" && !hub->isReadOnly(),
                             .contributor = !hub->isAdmin() && hub->role() != "EDITOR",
                             .canManageHub = hub->isAdmin(),
                             .contributionDisabled = hub->isReadOnly()};
        // Each owned hub goes to the very front, so several owned hubs end up in reverse order,
        // while the others keep theirs.
        hubs.insert(entry.ownedByUser ? 0 : hubs.size(), entry);
    }
    // The create entry needs a known user, whose name it shows, and appears only while the list
    // has no team of his. Its id belongs to no tenant, so it must be replaced by a real one before
    // the target hub is looked up.
    if (user && std::ranges::none_of(hubs, &HubEntry::ownedByUser))
        hubs.prepend({.id = "CreateHUBId",
                      .name = localizedQString("transferWizardCreateHubItem", "Create %1's Team")
                                  .arg(Ks::toQString(user->displayName())),
                      .isCreateItem = true});
    return hubs;
}

void QTChooseHubPage::labelNext(const char* key, const char* text) {
    wizard_->setButtonText(Next, localizedQString(key, text), this);
}

// Runs at each activation and builds the list anew, so the earlier choice has to be restored
// through selectedHubId_.
void QTChooseHubPage::onPageActivated() {
    const QList<HubEntry> hubs = listHubs();
    // Used after a failed creation, when the list starts with the create entry. Two entries then
    // mean that there is one existing team to choose instead, and the message offers that.
    hasOtherHubs_ = hubs.size() > 1;
    messageLabel_->hide();
    hubSelector_->setHubs(hubs);
    hubSelector_->selectHub(selectedHubId_);
    const QTHubItem* const selected = hubSelector_->selectedItem();
    wizard_->setButtonVisible(Back, false, this);
    wizard_->setButtonEnabled(Next, selected != nullptr, this);
    // Takes the id back from the selector, so that selectedHubId_ names the entry that is really
    // selected in the new list.
    if (selected)
        selectedHubId_ = selected->entry.id;
    selected && selected->entry.isCreateItem ? labelNext("chooseHubPageCreate", "Create")
                                             : labelNext("QTWizardDialogNextStr", "Next");
}

// Called by the selector once an entry is selected, so selectedItem() is used without a null check
// here.
void QTChooseHubPage::onSelectionDone() {
    const HubEntry& hub = hubSelector_->selectedItem()->entry;
    selectedHubId_ = hub.id;
    wizard_->setButtonEnabled(Next, true, this);
    // Choosing an existing hub makes an earlier creation error irrelevant, so the strip goes away.
    // Coming back to the create entry then finds no strip and restores the Create label.
    if (!hub.isCreateItem) {
        labelNext("chooseHubPageSelect", "Select");
        errorStrip()->hideStrip();
    } else if (!errorStrip()->isShown()) {
        labelNext("chooseHubPageCreate", "Create");
    }
    if (!hub.isNewHub)
        wizard_->trackAnalytics(L"QTChooseHubPage - existing hub selection");
}

// With the create entry selected, the first Next creates the hub and stays on this page. After
// success newHub_ is set, so the second Next falls through, stores the target and lets the base
// class go on.
void QTChooseHubPage::onWizardButton(QTWizardDialog::WizardButtons button) {
    if (button == Next) {
        errorStrip()->hideStrip();
        if (hubSelector_->selectedItem()->entry.isCreateItem && !newHub_)
            return createHub();
        // The next page reads targetHub when it is activated, so it must be set before the base
        // class handles the button.
        transfer_->targetHub = Browser::get()->getTenantByHubId(selectedHubId_.toStdString());
    }
    QTWizardPage::onWizardButton(button);
}

// Runs asynchronously. The selector and the buttons are locked so that the create entry is still
// the selected one when the reply arrives, as both handlers set the status on the selected item.
void QTChooseHubPage::createHub() {
    hubSelector_->selectedItem()->statusControl->setInProgress();
    hubSelector_->setLocked(true);
    messageLabel_->hide();
    enableButtons(false);
    Browser::get()->createHub(
        false, "My First Team",
        [page = QPointer(this)](const Ks::Status& status, std::shared_ptr<Tenant> hub) {
            // The wizard may have been closed while the service was working, and then there is
            // nothing left to update.
            if (!page)
                return;
            page->enableButtons(true);
            page->messageLabel_->show();
            // Must be set before the handler runs, which reads the id of the new hub. After a
            // failure it is null again, so the next press of Next makes another attempt.
            page->newHub_ = hub;
            // The hub itself decides about success. The status is consulted only to tell a lost
            // connection from other failures.
            hub ? page->onNewHubDiscovered()
                : page->onNewHubError(status.matchingError(Ks::Network::EC::eOfflineState));
        });
}

// Leaves the selector locked and its list unchanged: the create entry stays selected and now
// stands for the new hub.
void QTChooseHubPage::onNewHubDiscovered() {
    wizard_->trackAnalytics(L"QTChooseHubPage - new HUB created");
    hubSelector_->selectedItem()->statusControl->setDone();
    messageLabel_->setText("<b>" +
                           localizedQString("chooseHubToMoveHubCreatedStr",
                                            "Great! Your new Team Hub has been successfully created.") +
                           "</b>");
    labelNext("QTWizardDialogNextStr", "Next");
    // Replaces the id of the create entry by that of the real hub, which the next press of Next
    // looks up.
    selectedHubId_ = Ks::toQString(newHub_->id());
    Ks::CloudBrowser::BrowserNotificationEvent event;
    Ks::CloudBrowser::BrowserEventSource::get()->fireHubCreateFinished(event);
}

// Unlocks the selector, so that the user can take another hub instead. Offline, the entry is
// paused and the strip has neither an action nor a close button; otherwise the entry is failed and
// both the strip and Next offer another attempt.
void QTChooseHubPage::onNewHubError(bool offline) {
    wizard_->trackAnalytics(L"QTChooseHubPage - creation of new HUB failed");
    hubSelector_->setLocked(false);
    QTStatusControl* const status = hubSelector_->selectedItem()->statusControl;
    if (offline) {
        status->setPaused();
        labelNext("chooseHubPageCreate", "Create");
        messageLabel_->setText(
            QStringLiteral("<b>%1</b><br>%2<br>%3")
                .arg(localizedQString("chooseHubNewHubOffline1",
                                      "It looks like you lost internet connection."),
                     localizedQString("chooseHubNewHubOffline2",
                                      "Before we continue we have to create new Team Hub. "),
                     localizedQString("chooseHubNewHubOffline3",
                                      "In order to do that we have to be in online mode.")));
        errorStrip()->setMessage(localizedQString("chooseHubNewHubOffline4",
                                                  "We are unable to create new Team Hub in offline mode."));
    } else {
        status->setFailed();
        wizard_->setButtonText(Next, tryAgain(), this);
        // The localized sentence marks its link with LINK markers, which are turned into an anchor
        // below. Without that, messageLabel_ would never emit linkActivated for it. Each
        // translation has to keep both markers.
        QString advice =
            hasOtherHubs_
                ? localizedQString(
                      "chooseHubNewHubCreationFailed3",
                      "Please try it again or select different Team Hub or <LINK>check the help page</LINK>.")
                : localizedQString("chooseHubNewHubCreationFailed4",
                                   "Please try it again or <LINK>check the help page</LINK>.");
        messageLabel_->setText(
            "<b>" +
            localizedQString("chooseHubNewHubCreationFailed1", "Oops! Your new Team Hub was not created.") +
            "</b><br>" + advice.replace("<LINK>", "<a href=\"/link\">").replace("</LINK>", "</a>"));
        errorStrip()->setMessage(localizedQString("chooseHubNewHubCreationFailed5",
                                                  "We are currently unable to create new Team Hub"));
    }
    // The action takes the same way as the Next button, which hides the strip and calls
    // createHub() again. That works because selecting an existing hub hides the strip, so the
    // create entry is selected whenever the action can be clicked.
    errorStrip()->setAction(offline ? QString() : tryAgain(), [this] { onWizardButton(Next); });
    errorStrip()->setCloseButtonVisible(!offline);
    errorStrip()->showStrip();
}

// ---- choosing the projects

QTTransferProjectsPage::QTTransferProjectsPage(QTTransferProjectsWizard* wizard, const QString& objectName)
    : QTWizardPage(wizard, objectName),
      infoLabel_(addText("link_label")),
      projectSelector_(new QTProjectSelector([this] { onSelectionChanged(); })),
      transfer_(wizard) {
    column_->addWidget(projectSelector_);
    peopleLabel_ = addText("peopleLabel");
    resultLabel_ = addText("resultLabel");
    resultLabel_->hide();
    column_->addStretch(1);
    connect(infoLabel_, &QLabel::linkActivated, this, [wizard] {
        wizard->browseHelp(L"HELP-TRANSFER-PROJECTS", L"QTTransferProjectsPage - Learn more link activated");
    });
    connect(resultLabel_, &QLabel::linkActivated, this, [wizard] {
        wizard->browseHelp(L"HELP-TEAM-ERRORS", L"QTTransferProjectsPage - Transfer error link activated");
    });
    // The connection lasts as long as the page, but the timer runs only between startTransfer()
    // and onProjectsTransferProcessDone().
    connect(&progressTimer_, &QTimer::timeout, this, &QTTransferProjectsPage::onTimerUpdate);
}

// Hub names are free text that is inserted into rich text labels, so they must be escaped. Without
// a target hub the name is empty.
QString QTTransferProjectsPage::hubName() const {
    return transfer_->targetHub ? Ks::toQString(transfer_->targetHub->name()).toHtmlEscaped() : QString();
}

// Unites the members of all selected projects and then removes those of the target hub. If two
// projects have the members A, B and B, C, and the hub has B, the result is A and C, each listed
// once.
QStringList QTTransferProjectsPage::peopleLeftBehind() const {
    if (!transfer_->targetHub)
        return {};
    const Ks::LocalService& service = *Ks::LocalService::get();
    const auto membersOf = [&](const HString& place) {
        std::set<HString> ids;
        for (const Ks::Store::Member& member : service.members(place)) {
            // Someone without a role or with a status other than ACTIVE doesn't count. In the
            // target hub this means that a member who isn't active yet is still listed as losing
            // access.
            if (member.role != Ks::Store::Role::none && member.status == "ACTIVE")
                ids.insert(member.userId);
        }
        return ids;
    };
    std::set<HString> people;
    for (const QTProjectItem* project : projectSelector_->selectedProjects())
        people.merge(membersOf(project->info.id));
    for (const HString& member : membersOf(transfer_->targetHub->id()))
        people.erase(member);
    QStringList names;
    // A person whom the local service can't find gets the name of a default User instead of being
    // dropped. The names follow the order of the user ids.
    for (const HString& person : people)
        names << Ks::toQString(service.user(person).value_or(Ks::Store::User()).name()).toHtmlEscaped();
    return names;
}

// Next needs both a target hub and a selected project. Without a target hub peopleLeftBehind() is
// empty, so the warning is hidden as well.
void QTTransferProjectsPage::onSelectionChanged() {
    wizard_->setButtonEnabled(Next, transfer_->targetHub && !projectSelector_->selectedProjects().empty(),
                              this);
    const QStringList names = peopleLeftBehind();
    peopleLabel_->setVisible(!names.isEmpty());
    peopleLabel_->setText(localizedQString("transferProjectsPagePeople",
                                           "These people aren't in the <b>%1</b> Hub and will lose access to "
                                           "the projects, unless you invite them to it: %2")
                              .arg(hubName(), names.join(", ")));
}

QString QTTransferProjectsPage::learnMoreLink() {
    return link(localizedQString("transferProjectsPageLearnMore", "Learn more."));
}

void QTTransferProjectsPage::onPageActivated() {
    loadProjects({});
    if (transfer_->targetHub)
        projectSelector_->setDescription(localizedQString("transferProjectsPageSelectorDescription",
                                                          "Transfer all my projects to <b>%1</b> Hub.")
                                             .arg(hubName()));
    infoLabel_->setText(
        localizedQString(
            "transferProjectsPageInfo",
            "Here is the place where you can transfer your projects to the <b>%1</b> Hub.<br>Please "
            "note that currently we don't support transferring projects back to Personal Hub.<br>Btw. "
            "all unsaved documents from the projects will be automatically saved before "
            "transfer.<br><b>Note:</b> There are several prerequisites for successful project "
            "transfer. %2")
            .arg(hubName(), learnMoreLink()));
    wizard_->setButtonText(Next, localizedQString("transferProjectsPage", "Transfer"), this);
}

// Differs from the base page in that the given projects are required, and in that Back is shown,
// because the page for choosing the hub comes before this one.
void QTTransferOnSidePanelPage::onPageActivated() {
    loadProjects(projectIds_);
    projectSelector_->setDescription(localizedQString("projectSelectorHeader", "Name"));
    infoLabel_->setText(
        localizedQString("transferProjectsPageInfo1",
                         "Select the projects you would like to transfer to <b>%1</b> Hub. Please note that "
                         "currently we don't support transferring projects back to Personal Hub.<br>Btw. all "
                         "unsaved documents from the projects will be automatically saved before "
                         "transfer.<br><b>Note:</b> There are several prerequisites for successful project "
                         "transfer. %2")
            .arg(hubName(), learnMoreLink()));
    wizard_->setButtonVisible(Back, true, this);
    wizard_->setButtonText(Next, localizedQString("transferLinkedProjectsPageTransfer", "Transfer"), this);
}

void QTTransferProjectsPage::loadProjects(const std::vector<HString>& required) {
    auto* const browser = Browser::get();
    // The required ids come first, so an index below required.size() identifies them in the loop
    // below. Ids that are already there aren't added a second time.
    std::vector<HString> ids = required;
    // Archived projects can be transferred too, and must not stay behind in a hub that ends.
    for (const Ks::Store::Project& project : Ks::Store::transferableProjects(browser->currentHubId())) {
        if (std::ranges::count(ids, project.id) == 0)
            ids.push_back(project.id);
    }
    std::vector<ProjectInfo> projects;
    // The index counts ids and not the accepted projects, because skipped entries would otherwise
    // shift the border between required and other projects.
    for (std::size_t i = 0; i < ids.size(); ++i) {
        const auto group = browser->getGroupByIdAsync(ids[i]);
        // Required projects pass through the same filter, so even they can be missing from the
        // list.
        if (!group || group->tenant() == transfer_->targetHub ||
            Ks::LocalService::get()->role(ids[i], true) != Ks::Store::Role::administrator)
            continue;
        const QString name = Ks::toQString(group->name());
        // The last two flags depend on the position. With two required ids and three others, the
        // first two get false and true, the rest true and false. With no required ids, every
        // project gets true and true.
        projects.push_back({group->id(),
                            group->isArchived()
                                ? localizedQString("transferProjectsPageArchived", "%1 (archived)").arg(name)
                                : name,
                            i >= required.size(), required.empty() || i < required.size()});
    }
    projectSelector_->setProjects(projects);
}

// Also valid after a partly failed run, when it returns just the projects that have arrived. The
// wizard uses it to close their documents and to refresh the data panel.
std::vector<HString> QTTransferProjectsPage::transferredProjects() const {
    std::vector<HString> ids;
    for (const QTProjectItem* project : projectSelector_->selectedProjects()) {
        if (project->transferState() == QTProjectItem::transferred)
            ids.push_back(project->info.id);
    }
    return ids;
}

// ---- moving the projects

void QTTransferProjectsPage::onWizardButton(QTWizardDialog::WizardButtons button) {
    // Until everything has been transferred, Next starts or repeats the transfer. After that it
    // goes to the base class, like the other buttons at any time.
    button == Next && !allTransferred_ ? startTransfer() : QTWizardPage::onWizardButton(button);
}

// Serves the first attempt and each repetition. The selection is frozen, because the end of the
// run is recognized by looking at the selected projects.
void QTTransferProjectsPage::startTransfer() {
    errorStrip()->hideStrip();
    resultLabel_->hide();
    isAnyUnknown_ = false;
    projectSelector_->disableSelection();
    enableButtons(false);
    wizard_->setButtonText(Next, localizedQString("QTWizardDialogNextStr", "Next"), this);
    wizard_->setButtonVisible(Back, false, this);

    // On a repetition, projects that have already arrived must not be moved again. With three
    // selected and one transferred, two are waiting.
    std::vector<QTProjectItem*> waiting = projectSelector_->selectedProjects();
    std::erase_if(waiting,
                  [](const auto* each) { return each->transferState() == QTProjectItem::transferred; });
    // Marks all projects as running before the first transfer begins. Otherwise, if it failed at once after
    // Try Again, the page would report that all transfers have ended.
    for (QTProjectItem* project : waiting)
        project->setTransferState(0);
    // The timer has to start before the moves. If all of them fail at once, the last end() stops
    // it; started afterwards, it would go on ticking with nothing to poll.
    progressTimer_.start(1000);
    for (QTProjectItem* project : waiting)
        move(project);
}

// Stops at the first document that can't be saved; those saved before it stay saved. A project
// without open documents passes, as do documents opened for reference or without unsaved work.
bool QTTransferProjectsPage::saveDocumentsBeforeTransfer(const HString& projectId) {
    return std::ranges::all_of(documentsOfProjects({projectId}), [](const auto& document) {
        if (document->openedForReference() || Ks::UnsavedWork(document.get()).isEmpty())
            return true;
        Ks::Status status;
        const auto description = Commands::localizedString("QTWizardDialogSaveDescriptionBeforeTransfer",
                                                           "Automatic save before project transfer");
        return Commands::Utils::DocumentUtils::saveDocument(
                   document.get(), status, {.description = description}) == Ks::IDocMgmtHandler::done;
    });
}

/// Starts the transfer of a project. If one of its designs can't be saved, the project isn't transferred.
void QTTransferProjectsPage::move(QTProjectItem* project) {
    const auto group = Browser::get()->getGroupByIdAsync(project->info.id);
    if (!group || !saveDocumentsBeforeTransfer(project->info.id))
        return end(project, QTProjectItem::failed);
    // An accepted move is only a job that has begun, so it is recorded and polled from the next
    // tick on. The item is held as a plain pointer and must therefore live as long as the page.
    group->move(transfer_->targetHub,
                [page = QPointer(this), project](const Ks::Status& status, const HString& jobId) {
                    if (page && status.isOk())
                        page->moves_[project] = {jobId};
                    else if (page)
                        page->end(project, stateAfter(status));
                });
}

void QTTransferProjectsPage::onTimerUpdate() {
    for (auto& [project, move] : moves_) {
        // Skips a job whose last request is still unanswered, so slow replies don't pile up. If a
        // request sent at second 1 is answered at 3.5, the ticks at 2 and 3 do nothing and the one
        // at 4 asks again.
        if (std::exchange(move.isPolling, true))
            continue;
        Browser::get()->getJobStatus(move.jobId, [page = QPointer(this), project = project](
                                                     const Ks::Status& status, const HString& state,
                                                     const HString& progress, const HString&) {
            if (page)
                page->updateProgress(project, status, state, Ks::toQString(progress).toInt());
        });
    }
}

void QTTransferProjectsPage::updateProgress(QTProjectItem* project, const Ks::Status& status,
                                            const HString& jobStatus, int percentage) {
    // A single failed request doesn't end the transfer, because its job may still be running in the service.
    constexpr int mostFailedPolls = 3;
    Move& move = moves_[project];
    move.isPolling = false;
    // Counts failures in a row: failed, failed, answered, failed gives 1, 2, 0, 1.
    move.failedPolls = status.isOk() ? 0 : move.failedPolls + 1;
    // Gives up watching, not the job itself. isAnyUnknown_ makes the final message say that the
    // transfer may go on.
    if (move.failedPolls == mostFailedPolls) {
        isAnyUnknown_ = true;
        return end(project, QTProjectItem::unreachable);
    }
    if (status.isError())
        return;
    if (jobStatus == "FAILED")
        return end(project, QTProjectItem::failed);
    // Holds a running job between 0 and 99. A reported 100 becomes 99 until the status is
    // FINISHED, and text that isn't a number counts as 0.
    if (jobStatus != "FINISHED")
        return project->setTransferState(std::clamp(percentage, 0, 99));
    // Reached only for a finished job, since the other cases have returned above.
    Browser::get()->deleteGroupById(project->info.id);
    end(project, QTProjectItem::transferred);
}

// Every transfer ends here, also one that never got a job, for which erase() does nothing. The
// state must be set before the check, or this project would still count as running. With the
// states transferred, failed and 40, the run goes on.
void QTTransferProjectsPage::end(QTProjectItem* project, int state) {
    moves_.erase(project);
    project->setTransferState(state);
    if (std::ranges::none_of(projectSelector_->selectedProjects(), &QTProjectItem::isRunning))
        onProjectsTransferProcessDone();
}

void QTTransferProjectsPage::onProjectsTransferProcessDone() {
    progressTimer_.stop();
    enableButtons(true);
    // Afterwards holds the projects that didn't arrive. With three selected and one transferred,
    // two are left, and the analytics report 1 of 3.
    std::vector<QTProjectItem*> left = projectSelector_->selectedProjects();
    const std::size_t selected = left.size();
    std::erase_if(left, [](const auto* each) { return each->transferState() == QTProjectItem::transferred; });
    allTransferred_ = left.empty();
    const bool noneTransferred = left.size() == selected;
    wizard_->trackAnalytics(allTransferred_   ? L"QTTransferProjectsPage - all projects transferred"
                            : noneTransferred ? L"QTTransferProjectsPage - no projects transferred"
                                              : QStringLiteral("QTTransferProjectsPage - %1 of %2 projects "
                                                               "were transferred")
                                                    .arg(selected - left.size())
                                                    .arg(selected)
                                                    .toStdWString());

    // Names the last remaining project and counts the others: with three left, the third name and
    // 2. The cast keeps the subtraction signed, as it gives -1 when none is left; that text is
    // built but not chosen.
    const QString hub = hubName(), name = left.empty() ? QString() : left.back()->info.name.toHtmlEscaped(),
                  more = QString::number(int(left.size()) - 1);
    // The user is told only the first outcome that holds: `onPage` on the page, and `error` in the strip
    // above it.
    const struct {
        // The order of the entries matters, since later conditions assume that the earlier ones
        // don't hold. A lost connection, for instance, is reported even if no project was
        // transferred.
        bool holds;
        QString onPage, error;
    } outcomes[] = {
        {allTransferred_ && !Ks::Store::transferableProjects(Browser::get()->currentHubId()).empty(),
         localizedQString("transferProjectsPageSelectedDone",
                          "<b>Perfect! The selected projects have been successfully transferred "
                          "to %1 Hub.</b><br>Just one step to go:)")
             .arg(hub),
         {}},
        {allTransferred_,
         localizedQString("transferProjectsPageDone",
                          "<b>Perfect! All projects have been successfully transferred "
                          "to %1 Hub.</b><br>Just one step to go:)")
             .arg(hub),
         {}},
        {std::ranges::count(left, int(QTProjectItem::unreachable), &QTProjectItem::transferState) > 0,
         localizedQString("transferProjectsPageOfflineErrorRM",
                          "<b>It looks like you lost internet connection.</b>.") +
             (isAnyUnknown_ ? ' ' + localizedQString("transferProjectsPageGoesOn",
                                                     "A transfer that has begun goes on, also if you cancel "
                                                     "here. Job Status shows when it ends.")
                            : QString()),
         localizedQString("transferProjectsPageOfflineError",
                          "We are unable to transfer projects to <b>%1</b> Hub in offline mode.")
             .arg(hub)},
        {noneTransferred,
         localizedQString("transferProjectsPageAllProjErrorRM",
                          "<b>Oops! None of the projects were transferred to %1 Hub.</b><br>")
             .arg(hub),
         localizedQString("transferProjectsPageAllProjError",
                          "We are currently unable to transfer projects to <b>%1</b> Hub")
             .arg(hub)},
        {left.size() == 1,
         localizedQString("transferProjectsPageProjErrorRM1",
                          "<b>Oops! %1 project was not transferred to %2 Hub.</b>")
             .arg(name, hub),
         localizedQString("transferProjectsPageProjError1",
                          "We are currently unable to transfer <b>%1</b> to <b>%2</b> Hub")
             .arg(name, hub)},
        {true,
         localizedQString("transferProjectsPageProjErrorRM2",
                          "<b>Oops! %1 project and %2 more were not transferred to %3 Hub.</b>")
             .arg(name, more, hub),
         localizedQString("transferProjectsPageProjError2",
                          "We are currently unable to transfer <b>%1</b> and %2 more to <b>%3</b> Hub")
             .arg(name, more, hub)}};
    // The last entry always holds, so the search finds one and can be dereferenced.
    const auto& outcome = *std::ranges::find_if(outcomes, [](const auto& each) { return each.holds; });
    resultLabel_->setText(allTransferred_ ? outcome.onPage : outcome.onPage + ' ' + learnMoreLink());
    resultLabel_->show();
    // Next keeps the label that startTransfer() gave it, and allTransferred_ now lets it lead to
    // the following page.
    if (allTransferred_)
        return;
    errorStrip()->setMessage(outcome.error);
    // Calls the same method that Next reaches through onWizardButton(), so both ways repeat just
    // the projects that are left.
    errorStrip()->setAction(tryAgain(), [this] { startTransfer(); });
    errorStrip()->showStrip();
    wizard_->setButtonText(Next, tryAgain(), this);
}

}  // namespace Ku
