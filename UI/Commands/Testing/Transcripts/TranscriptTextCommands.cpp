#include "Platform/Base/LongWork.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/TextCommandEvents.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Cloud/TranscriptObject.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Documents/RecordedObjects.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Framework/CommandTextCommand.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Dashboard/MainDashboardController.h"

#include <QtCore/QDeadlineTimer>
#include <QtCore/QThread>

namespace Ku::Commands {

namespace {

using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;

// ---- delays in a script

/// Returns the delay. For a negative one it throws an exception, which ends the text command with code 1
/// and an error message.
int delay(const Parameters& parameters) {
    const int value = parameters.parameterAsInt(0);
    if (value < 0)
        throw std::invalid_argument("the delay " + std::to_string(value) + " is negative");
    return value;
}

int millisecondsToWait(const Parameters& parameters, int defaultSeconds) {
    const int seconds = parameters.parameters() ? delay(parameters) : defaultSeconds;
    return std::min(seconds, std::numeric_limits<int>::max() / 1000) * 1000;
}

/// Waits until `done` returns true, the time is over, or the user cancels the script. Returns the last result
/// of `done`.
bool waitFor(const std::function<bool()>& done, int milliseconds) {
    const QDeadlineTimer end(milliseconds);
    bool isDone = false;
    Ks::LongWork::wait({}, [&] { return (isDone = done()) || end.hasExpired(); });
    return isDone;
}

/// Lets the user work in the windows until `done` returns true or the time is over. He may go to another
/// design meanwhile. The next lines mean the former one, so it is shown again, as it was. If the script has
/// opened a design without showing it, they mean that one.
Result waitForUser(const std::function<bool()>& done, int milliseconds) {
    const Ks::StrongRef<DocumentSession> former = SessionMgr::get()->activeDocumentSession();
    const Ks::IString state = CommandTranscript::stateOfDesign();
    const Ks::PassiveRef<Ks::Document> current = Ks::DocumentMgr::get()->currentDocument();
    {
        const Ks::LongWork::TurnOfUser turn;
        waitFor(done, milliseconds);
    }
    Result result;
    if (former) {
        SessionMgr::activate(former->workspaceIndex());
        result = former->activateDocument() ? Ks::TextCommandMgr::get()->executeCommand(state)
                                            : Result(1, L"The design of the script was closed.");
    }
    if (current && current->isOpen())
        Ks::DocumentMgr::get()->currentDocument(current.get());
    return result;
}

Result sleep(const Parameters& parameters) {
    QThread::msleep(unsigned(delay(parameters)));
    return {0, L"Sleep " + parameters[0] + L" ms."};
}

Result fireEvent(const Parameters&) {
    Ks::DelayedEventMgr::get()->fireEvents();
    return {0, L"Fire the delayed events."};
}

Result wait(const Parameters& parameters) {
    sleep(parameters);
    fireEvent(parameters);
    return {0, L"Wait " + parameters[0] + L" ms."};
}

Result waitForDataPanel(const Parameters& parameters) {
    const int patience = millisecondsToWait(parameters, 60);
    if (!SessionMgr::get()->activeDocumentSession())
        return {0, L"No Active document"};
    const auto isReady = [] {
        return MainDashboardController::get()->isDashboardReady() && Ks::OfflineFileCache::get()->isOnline();
    };
    const QDeadlineTimer end(patience);
    if (patience > 0 && !Ks::BaseAuth::isGlobalInstanceAuthenticated()) {
        const Result result =
            waitForUser([&] { return isReady() || Ks::BaseAuth::isGlobalInstanceAuthenticated(); }, patience);
        if (result.code != 0)
            return result;
    }
    return patience > 0 && waitFor(isReady, int(end.remainingTime()))
               ? Result(0, L"Data panel is ready!")
               : Result(1, L"Data panel is not ready!");
}

Result waitForLogin(const Parameters& parameters) {
    const Result result =
        waitForUser(Ks::BaseAuth::isGlobalInstanceAuthenticated, millisecondsToWait(parameters, 60));
    return result.code != 0                                ? result
           : Ks::BaseAuth::isGlobalInstanceAuthenticated() ? Result(0, L"Account login is reday!")
                                                           : Result(1, L"Account is not login!");
}

Result waitWithEvents(const Parameters& parameters) {
    waitFor([] { return false; }, millisecondsToWait(parameters, 1));
    return {0, L"Done."};
}

// ---- user actions that aren't commands

Result activate(const Parameters& parameters) {
    CommandContext context;
    if (const Ks::Status status = argumentsFromWords({L"design", parameters[0]}, context); status.isError()) {
        // The tab may have been open before the recording. Designs in projects are named by their place.
        const Ks::IString place = parameters[0].substr(parameters[0].find(L"::") + 2);
        return Ks::CloudBrowser::Transcript::Object::isPath(place)
                   ? Ks::TextCommandMgr::get()->executeCommand(
                         L"Commands.Start CyclonOpenAttachmentCommand fileUri " +
                         Ks::Strings::quote(L"item::" + place))
                   : Result(status);
    }
    auto* const session = Ks::query<DocumentSession>(context.argument("design"));
    return session && session->activateDocument() ? Result() : Result(1, L"The document can't be shown now.");
}

Result show(const Parameters& parameters) {
    Ks::Asset* const asset = ActiveAssetUtils::asset();
    if (!asset)
        return {1, L"No Active document"};
    std::vector<Ks::DesignObject*> objects;
    for (int i = 1; i < parameters.parameters(); ++i) {
        Ks::Status status;
        const auto path = Ks::RecordedObjects::find(asset, parameters[i], status);
        if (status.isError())
            return Result(status);
        objects.push_back(Ks::query<Ks::DesignObject>(path.leaf()));
        if (!objects.back())
            return {1, L"The active design has no object " + parameters[i] + L"."};
    }
    if (objects.empty())
        return {};
    // As in the browser, what belongs to an inserted design changes in its own tab, or while that design is
    // edited in place.
    const Ks::Asset* const edited = Ks::EIPMgr::get()->editingAsset(asset->document());
    for (const Ks::DesignObject* object : objects) {
        if (object->asset() != asset && object->asset() != edited)
            return {1, object->name() + L" belongs to an inserted design. Edit that in place first."};
        if (object->asset() != objects.front()->asset())
            return {1, L"These objects belong to different designs. Use a line for each design."};
    }
    const bool visible = parameters[0] == L"true";
    Ks::TransactionScope step(objects.front()->asset()->transactionMgr(), visible ? L"Show" : L"Hide");
    for (Ks::DesignObject* object : objects)
        object->isVisible(visible);
    step.commit();
    return {};
}

/// Creates a folder, or a project with its root folder. Fails if there is one already, since the next lines
/// of a recording would change what the user has in it.
Result createFolder(const Parameters& parameters) {
    using namespace Ks::CloudBrowser;
    using Transcript::Object;
    const Ks::HString path = Ks::ToHString(parameters[0]);
    const std::size_t slash = path.rfind('/');
    const auto outcome = std::make_shared<std::optional<Ks::Status>>();
    const auto done = [outcome](const Ks::Status& status, const auto&) { *outcome = status; };
    if (slash == path.npos && Object::isPath(path)) {
        const auto hub = Browser::get()->currentTenant();
        if (!hub)
            return {1, L"No current tenant"};
        hub->createGroup(Object::lastName(path), done);
    } else {
        Object around;
        std::shared_ptr<Folder> parent;
        Ks::Status found = around.toObject(path.substr(0, slash), around.id, around.type);
        if (found.isOk())
            found = Browser::get()->getFolderById(around.id, parent);
        if (found.isError())
            return Result(found);
        parent->createFolder(Object::lastName(path), done);
    }
    constexpr int patience = 60000;
    return Ks::waitUnlessClosing([&] { return outcome->has_value(); }, patience)
               ? Result(**outcome)
               : Result(1, L"The service does not answer.");
}

const Ks::TextCommandFunction commands[] = {
    {"Sleeper", "Sleep", "<delay in milli seconds> Sleep for some time.", "%d", sleep},
    {"Transcripting", "FireEvent", "give the delayed event a chance to fire.", "%d", fireEvent},
    {"Transcripting", "Wait", "<delay in milli seconds> Wailt for some time.", "%d", wait},
    {"Transcripting", "WaitDataPanel", "<delay in seconds> Wait for Data Panel ready.", "%d",
     waitForDataPanel},
    {"Transcripting", "WaitLogin", "<delay in seconds> Wailt for Account is login.", "%d", waitForLogin},
    {"Transcripting", "WaitWithEvents", "<delay in seconds> Wait with events.", "%d", waitWithEvents},
    {"Transcripting", "Activate", "DocumentSession::<design> Go to the tab of a design, or open it.", "%s",
     activate},
    {"Transcripting", "Show", "<true|false> <path>... Show or hide objects of the active design.", "%s",
     show},
    {"Transcripting", "CreateFolder", "<CBNP:1:F=Project/Folder> Make a new folder or project.", "%s",
     createFolder},
};

}  // namespace
}  // namespace Ku::Commands
