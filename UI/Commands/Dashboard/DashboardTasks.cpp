/*
 * Holds the work that is put into the application's task queues and done later, from the page's
 * dialogs to the switch to online work at the start. A task's onExecute() returns true when it is
 * finished and false to be tried again, which is how tasks wait for a sign-in or for a dialog to
 * close. Tasks for the page get their data as JSON and send their answers through
 * DataPanel::send(), since the message that queued them has long returned. Messages about updates
 * are guarded by atomic flags, which keep the same message from being queued twice.
 */
#include "UI/Commands/Dashboard/DashboardTasks.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Support/UIApplication.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Projects/ProjectWorkflows.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Widgets/QTCoachMarks.h"

#include <QtWidgets/QApplication>
#include <QtWidgets/QDialog>

namespace Ku::Commands {

using Ks::HString;
using Ks::IString;
using Ks::JSONNode;
using Ks::Strings::sanitizeName;

// ---- tasks for the page

namespace {

// The tests of the page can't press a button, so they mark their messages with the text "true" and
// no box is opened for them.
bool isPageTest(const JSONNode& json) {
    return json["unittest"].asHString() == "true";
}

bool ask(const JSONNode& json) {
    MessageBox box;
    box.title(json["title"].asIString());
    box.text(sanitizeName(json["text"].asIString()));
    box.icon(MessageBox::question);
    const int yes = box.addButton(MessageBox::yes, true);
    box.addButton(MessageBox::no);
    // show() returns the button that ended the box. Whatever isn't the yes button counts as no, so
    // closing the box can't confirm anything.
    return box.show() == yes;
}

}  // namespace

void showPageWarning(const IString& title, const IString& text) {
    MessageBox::warning(sanitizeName(text), title);
}

// Data that isn't an object is dropped, but the task still counts as done. Returning false would
// repeat it with the same data again and again.
bool PageMessageTask::onExecute() {
    if (json_.isObject())
        run(json_);
    return true;
}

void CreateQuestionTask::run(const JSONNode& json) {
    JSONNode answer;
    // The test mark is checked first, so a page test gets the answer yes without a box. The event
    // is sent after a no as well, so the page isn't left waiting.
    answer["answerYes"] = isPageTest(json) || ask(json);
    DataPanel::send("deleteDesign", answer.stringify());
}

void CreateWarningTask::run(const JSONNode& json) {
    if (!isPageTest(json))
        showPageWarning(json["title"].asIString(), json["text"].asIString());
}

// A refusal sends {"accepted": false} alone. After an acceptance, the page also gets the project
// and whether it is to be left, so it needn't remember what it asked about.
void ProjectConfirmationTask::run(const JSONNode& json) {
    const HString projectId = json["projectId"].asHString();
    const bool accepted = ProjectWorkflows::confirm(json);
    JSONNode answer;
    answer["accepted"] = accepted;
    if (accepted) {
        answer["projectId"] = projectId;
        answer["leave"] = json["leave"].asBool();
    }
    DataPanel::send("confirmationAnswer", answer.stringify());
}

void DocumentFullyOpenedTask::run(const JSONNode& json) {
    DataPanel::send("documentFullyOpened", json.stringify());
}

CoachMarkTask::CoachMarkTask(QTCoachMarkContainer* container) : container_(container) {}
CoachMarkTask::~CoachMarkTask() = default;

bool CoachMarkTask::onExecute() {
    // The hint is modal, so the user couldn't continue in an open dialog. The task is repeated until no
    // dialog is open.
    const auto isOpenDialog = [](const QWidget* window) {
        return window->isVisible() && qobject_cast<const QDialog*>(window);
    };
    // Looks at visible windows only, since Qt also lists top-level dialogs that exist but are
    // hidden. One of those would otherwise hold the hint back for as long as it exists.
    if (std::ranges::any_of(QApplication::topLevelWidgets(), isOpenDialog))
        return false;
    if (container_)
        container_->showCoachMarks(true);
    return true;
}

// ---- going online, and updates that prevent it

namespace {

IString productName() {
    return Ks::ToIString(Ks::Services::ApplicationEditionService::get()->productName());
}

// Decides once after the start whether to work online. It stays in the queue until the user is
// signed in, so it may be queued before that.
class SwitchToOnlineTask : public Ks::Task {
    KS_INTERFACE("SwitchToOnlineTask", SwitchToOnlineTask, Ks::Task)
    bool onExecute() override {
        if (!Ks::BaseAuth::isGlobalInstanceAuthenticated())
            return false;
        const Ks::ClockPerfLog clock("SwitchToOnlineTask");
        // Set before the check starts, so that the option already applies while the check runs.
        if (UIApplication::isMajorUpdateAvailable())
            Ks::NetworkOptionGroup::get()->workInOfflineModeOnUpdatePending(true);
        // Asynchronous, since the check sends a request to the service.
        if (isUndecided())
            Ks::OnlineStatusController::get()->goOnlineAsync(reason, &finish);
        return true;
    }

    static constexpr auto reason = Ks::OnlineStateChangeReason::eStartup;
    // A state that is already online or offline was decided elsewhere, and the task leaves it
    // alone.
    static bool isUndecided() {
        return Ks::OnlineStatusController::get()->state() == Ks::OnlineState::eUnknown;
    }
    // Static, because the answer can arrive after the task has returned true and is gone. It logs
    // 1 or 0.
    static void finish(const Ks::OnlineStatusController::ResultInfo& result) {
        Ks::AppLog::appPerfLog(L"\t\tPERF: SwitchToOnlineTask - bCanGoOnline = " +
                               std::to_wstring(result.success()));
    }
};

// True while the message is queued, so that it isn't queued twice.
std::atomic<bool> updatePendingQueued = false;
std::atomic<bool> productReleaseQueued = false;

class UpdatePendingDialogShowingTask : public Ks::Task {
    KS_INTERFACE("UpdatePendingDialogShowingTask", UpdatePendingDialogShowingTask, Ks::Task)
    bool onExecute() override {
        // The title has the placeholder %s and the body %1%, and translations must keep them. The
        // title is filled in here: for a product named "Example", "%s Update" becomes "Example
        // Update".
        const QString title = localizedQString("WorkOffline-UpdatePendingTitle", "%s Update");
        MessageBox::warning(
            localizedString(
                "WorkOffline-UpdatePendingBody",
                "<p><b>The %1% Team released an update while you were offline.</b></p><p>Please save "
                "all open files before restarting so you don't lose any work that you have in "
                "progress.</p><p>When you restart %1%, files that you saved will automatically upload "
                "into your Data Panel.</p>",
                productName()),
            QString(title).replace("%s", Ks::toQString(productName())).toStdWString());
        // Reset after the call that shows the message, so requests made until then add no second
        // one.
        updatePendingQueued = false;
        return true;
    }
};

class ProductReleaseDialogShowingTask : public Ks::Task {
    KS_INTERFACE("ProductReleaseDialogShowingTask", ProductReleaseDialogShowingTask, Ks::Task)
    bool onExecute() override {
        // Reset before the message is shown, so a release announced from now on queues a message
        // of its own.
        productReleaseQueued = false;
        MessageBox::warning(localizedString(
            "WorkOffline-UpdatePendingBody2",
            "<p><b>The %1% Team is releasing an update.</b></p><p>During the release, %1% will run in "
            "offline mode.</p><p>Before going back online, please save all open files so you don't lose any "
            "work that you have in progress.</p> <p>When you restart %1%, files that you saved will "
            "automatically upload into your Data Panel.</p><p> To learn more about the update, see the <a "
            "href=\"%2%\">Update Preview</a> in our Halvenmoor blog.</p>",
            productName(),
            sanitizeName(Ks::Services::ApplicationEditionService::get()->productWhatsNewURL())));
        return true;
    }
};

// exchange() sets the flag and returns its old value in one step. If two threads call this
// together, just one of them gets false and adds the task.
void checkProductReleaseShowingTask() {
    if (!productReleaseQueued.exchange(true))
        Ks::Application::get()->tasks()->add(new ProductReleaseDialogShowingTask);
}

const Ks::TextCommandFunction release(
    "Service", "Release",
    "An update is released. With a higher first number it ends online work until a restart.",
    "Service.Release <version>", [](const Ks::TextCommandParameters& parameters) -> Ks::TextCommandResult {
        if (parameters[0].empty())
            return {1, L"Name the version, such as 3.0.0."};
        JSONNode version;
        version["text"] = parameters[0];
        // The override comes before the check below, which is meant to see the new version. With
        // 2.x running, "Service.Release 3.0.0" ends online work and queues the message, while a
        // release with the same first number changes nothing but the option.
        Ks::Settings::get()->override("options", "availableVersion", version["text"]);
        if (UIApplication::isMajorUpdateAvailable()) {
            Ks::OnlineStatusController::get()->goOffline(Ks::OnlineStateChangeReason::eHdsMaintenance);
            checkProductReleaseShowingTask();
        }
        return {};
    });

// Built when the program is loaded, which registers the tasks' ids before any of them is queued. A
// new task class in this file needs its entry here.
const Ks::InterfaceRegister registrations[] = {
    Ks::InterfaceRegister(CreateQuestionTask::interfaceId()),
    Ks::InterfaceRegister(CreateWarningTask::interfaceId()),
    Ks::InterfaceRegister(ProjectConfirmationTask::interfaceId()),
    Ks::InterfaceRegister(DocumentFullyOpenedTask::interfaceId()),
    Ks::InterfaceRegister(CoachMarkTask::interfaceId()),
    Ks::InterfaceRegister(SwitchToOnlineTask::interfaceId()),
    Ks::InterfaceRegister(UpdatePendingDialogShowingTask::interfaceId()),
    Ks::InterfaceRegister(ProductReleaseDialogShowingTask::interfaceId())};

}  // namespace

void DataPanel::startSwitchToOnlineIfAvailable() {
    Ks::Application::get()->tasks()->add(new SwitchToOnlineTask);
}

// Also true while the task waits for the sign-in, because it remains in the queue until it returns
// true.
bool DataPanel::isSwitchToOnlineQueued() {
    return !Ks::Application::get()->tasks()->tasks(SwitchToOnlineTask::interfaceId()).empty();
}

// Returns at once. Further calls do nothing while the first message is still waiting to be shown.
void DataPanel::displayUpdatePendingMsg() {
    if (!updatePendingQueued.exchange(true))
        Ks::Application::get()->tasks()->add(new UpdatePendingDialogShowingTask);
}

}  // namespace Ku::Commands
