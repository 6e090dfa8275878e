/*
 * Turns the cloud browser's requests into commands, queued tasks and dialogs. The aggregator
 * receives the helper when the add-in member is constructed and drops it when that is destroyed.
 * Requests to refresh an item or the data panel are queued, so they return before the work is
 * done. The functions that choose files share one pattern: they fill the fields of a
 * DialogDestinationTask, execute it on the spot and then copy the user's choice out of it, so the
 * results can be read only after execute(). Options and hub data are read straight from the option
 * groups.
 */
#include "UI/Commands/Projects/Questions/AggregatorUIHelper.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Projects/Questions/CloudTasks.h"
#include "UI/Commands/Projects/Questions/DialogDestinationTask.h"
#include "UI/Commands/Support/AddInMember.h"

namespace Ku::Commands {

using Ks::CloudBrowser::File;

namespace {

/// Runs a command after the current call from the cloud browser has returned.
void runLater(const wchar_t* id, const std::map<const char*, Ks::IString>& arguments) {
    auto context = CommandContext::activeContext(CommandContext::programCode);
    // Must be set before executeCommand, otherwise the command would run inside the cloud
    // browser's own call.
    context.postponeToDeferQueue(true);
    for (const auto& [name, value] : arguments)
        context.addArgument(name, value);
    // An unknown id is no error for the caller: the refresh is dropped with a log entry, and
    // refreshRenamedItem and refreshCachedItem return true all the same.
    if (CommandDefinition* definition = CommandDefinitionMgr::get()->findCommandDefinitionById(id))
        definition->executeCommand(context);
    else
        Ks::appLog(Ks::LogType::detail,
                   Ks::IString(L"Nothing refreshes the item: there is no command ") + id);
}

template <class T>
T first(const std::vector<T>& list) {
    // front() of an empty vector is undefined behavior. T() is a null pointer for the shared
    // pointers used here, so callers get null when no file was chosen.
    return list.empty() ? T() : list.front();
}

}  // namespace

/// Registers this module's dialogs with the cloud browser while the module is loaded.
class CloudBrowserQuestions {
public:
    CloudBrowserQuestions() {
        // Ownership moves to the aggregator, so the end of this object doesn't end the helper.
        // That is why the destructor has to withdraw it explicitly.
        Ks::CloudBrowser::Aggregator::get()->setUIHelperInterface(std::make_unique<AggregatorUIHelper>());
    }
    // Otherwise the aggregator would keep a helper whose code goes away with the module.
    ~CloudBrowserQuestions() { Ks::CloudBrowser::Aggregator::get()->setUIHelperInterface(nullptr); }
};
KU_ADDIN_MEMBER(CloudBrowserQuestions);

AggregatorUIHelper::AggregatorUIHelper() {
    Ks::OnlineStatusEventSource::get()->subscribe(this);
}

void AggregatorUIHelper::onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) {
    // Only a return to online clears the flag; a change to another state leaves it as it is.
    if (event.to() == Ks::OnlineState::eOnline)
        uploadAbortedDialogShown_ = false;
}

// ---- options and states

bool AggregatorUIHelper::getOptionValue(const Ks::HString& name, Ks::IString& value) {
    value = UIMainDashboardOptionGroup::get()->option<Ks::IString>(name, {})();
    return true;
}

bool AggregatorUIHelper::setOptionValue(const Ks::HString& name, const Ks::IString& value) {
    // Has to use the same group, name and string type as getOptionValue, or a stored value
    // wouldn't be found again.
    UIMainDashboardOptionGroup::get()->option<Ks::IString>(name, {})(value);
    return true;
}

bool AggregatorUIHelper::getCurrentHubUrl(Ks::IString& url) {
    url = UserMachineSpecificOptionGroup::get()->lastUserHubUrl();
    return true;
}

bool AggregatorUIHelper::getCurrentHubRegionId(Ks::IString& regionId) {
    regionId = UserMachineSpecificOptionGroup::get()->lastUserHubRegionId();
    return true;
}

// Leaves json untouched if the command is unknown. Otherwise json becomes an object such as
// {"Enabled":true,"Visible":false}, a snapshot for the context that is active now.
bool AggregatorUIHelper::getCommandState(const Ks::HString& commandId, Ks::HString& json) {
    const auto* definition = CommandDefinitionMgr::get()->findCommandDefinitionById(Ks::ToIString(commandId));
    if (!definition)
        return false;
    const auto context = CommandContext::activeContext(CommandContext::programCode);
    Ks::JSONNode state;
    state["Enabled"] = definition->isAvailable(context);
    state["Visible"] = definition->isVisible(&context);
    json = state.stringify();
    return true;
}

// ---- updates

bool AggregatorUIHelper::refreshRenamedItem(const Ks::HString& urn, const Ks::HString& name) {
    runLater(L"CyclonRefreshRenamedItemCommand",
             {{"extUrn", Ks::ToIString(urn)}, {"name", Ks::ToIString(name)}});
    return true;
}

bool AggregatorUIHelper::refreshCachedItem(const Ks::HString& urn) {
    runLater(L"CyclonRefreshCachedItemCommand", {{"extUrn", Ks::ToIString(urn)}});
    return true;
}

void AggregatorUIHelper::updateBrowserWindow() {
    Ks::Application::get()->urgentTasks()->add(new UpdateBrowserWindowTask);
}

void AggregatorUIHelper::refreshDatapanel() {
    Ks::Application::get()->urgentTasks()->add(new RefreshDatapanelTask);
}

void AggregatorUIHelper::switchToOnline() {
    DataPanel::startSwitchToOnlineIfAvailable();
}

void AggregatorUIHelper::showSpinnerOnFileOrFolder(bool show, Ks::HString itemId) {
    DataPanel::showSpinnerOnFileOrFolder(show, Ks::ToIString(itemId));
}

// Runs up to two commands on the design's session: one for unresolved references, if
// buComputeNeeded asks for it, then the compute of the external references, whose status is the
// result. If opening as latest is off or there is no asset, nothing is done and the empty status
// is returned.
Ks::Status AggregatorUIHelper::executeBUComputeOnOAL(Ks::Asset* asset) {
    if (!Ks::Utility::openAsLatestEnabled() || !asset)
        return {};
    const Ks::HString& type = asset->assetTypeIdentifier();
    // A drawing gets an error of its own, any other type that isn't veltraAssetType the general
    // one.
    if (type != Ks::veltraAssetType)
        return Ks::StatusCode::makeError(type == Ks::drawingAssetType
                                             ? L"OpenAsLatestNotSupportedFor2DDrawing"
                                             : L"OpenAsLatestSupportedForDesignOnly");
    // Keeps the session alive, since the user can close the design while the commands below are running.
    const Ks::StrongRef<AssetSession> session = SessionMgr::assetSession(asset);
    if (!session) {
        KS_BUG("Failed to get asset session.");
        return Ks::StatusCode::makeError(L"Failed to get asset session.");
    }
    const Ks::Clock clock("References of a design opened as latest");
    auto* const definitions = CommandDefinitionMgr::get();
    CommandContext context(CommandContext::programCode);
    context.assetSession(session.get());
    // Runs before the context is changed below. Further down, this command would also be
    // unrecorded and get the argument OpenAsLatestBUCompute.
    if (Ks::MissingXRefUtil::buComputeNeeded(asset->document()))
        definitions->executeCommand(L"VeltraComputeUnresolvedCommand", context);
    context.executionBehavior(CommandTranscript::unrecorded);
    context.addArgument("OpenAsLatestBUCompute", 1);
    auto* const compute = definitions->findCommandDefinitionById(L"XRefsBUComputeCmd");
    return compute ? session->commandManager()->executeCommand(compute, context) : Ks::Status();
}

// ---- choosing folders and files

bool AggregatorUIHelper::showCopyMoveDialog(const Ks::IString& title, bool isMove,
                                            const Ks::HString& itemsJson, const Ks::HString& folderUrn) {
    DialogDestinationTask task(title, isMove ? QTDestinationsDlg::eMove : QTDestinationsDlg::eCopy, {},
                               folderUrn);
    // The task's fields must be set before execute(). The result is true whatever the user does in
    // the dialog, so it doesn't tell whether anything was copied or moved.
    task.items = itemsJson;
    task.wantToAddProjectAndFolder = true;
    task.execute();
    return true;
}

AggregatorUIHelper::Files AggregatorUIHelper::selectFiles(const Ks::IString& title, const Ks::HString& filter,
                                                          const Ks::HString& folderUrn, bool& localChosen,
                                                          bool allowLocal, bool multiple, int requestKind) {
    // The keys are the request kinds that callers pass, so they can't be renumbered here alone. A
    // kind without an entry falls back to eSelect: 5 gives eReplace, but 3 or 9 gives eSelect.
    static const std::map<int, QTDestinationsDlg::ActionType> actions{
        {0, QTDestinationsDlg::eOpen},      {1, QTDestinationsDlg::eInsert},
        {2, QTDestinationsDlg::eOpenLocal}, {4, QTDestinationsDlg::eSelectDocument},
        {5, QTDestinationsDlg::eReplace},   {6, QTDestinationsDlg::eInsertDocument},
        {7, QTDestinationsDlg::eInsertItem}};
    const auto action = actions.find(requestKind);
    DialogDestinationTask task(title, action != actions.end() ? action->second : QTDestinationsDlg::eSelect,
                               filter, folderUrn);
    task.allowLocalSelect = allowLocal;
    task.multipleSelection = multiple;
    task.execute();
    localChosen = task.localChosen;
    return task.files;
}

AggregatorUIHelper::Files AggregatorUIHelper::selectFilesForAction(const Ks::IString& title,
                                                                   const Ks::HString& filter,
                                                                   const CustomAction& action,
                                                                   const Ks::HString& folderUrn,
                                                                   bool allowLocal, bool multiple) {
    // The dialog takes its action from customAction instead of a request kind. Whether a local
    // file was chosen isn't passed on; a caller that needs this has to use selectFiles.
    DialogDestinationTask task(title, QTDestinationsDlg::eCustom, filter, folderUrn);
    task.customAction = action;
    task.allowLocalSelect = allowLocal;
    task.multipleSelection = multiple;
    task.execute();
    return task.files;
}

std::shared_ptr<File> AggregatorUIHelper::selectFile(const Ks::IString& title, const Ks::HString& filter,
                                                     const Ks::HString& folderUrn, int requestKind) {
    // Only there because selectFiles needs a variable to write to. Local files aren't allowed
    // here, so the value is dropped.
    bool localChosen = false;
    return first(selectFiles(title, filter, folderUrn, localChosen, false, false, requestKind));
}

std::shared_ptr<File> AggregatorUIHelper::selectFileInProject(
    int requestKind, const Ks::IString& title, const Ks::HString& filter, const Ks::HString& folderUrn,
    bool& localChosen, Ks::HString& projectId, const QTFolderBrowserInfo& info, DocumentCategory category) {
    // Other kinds return before a dialog is shown, with localChosen and projectId unchanged. The
    // check also keeps the sum below within eOpen and the two values after it.
    if (requestKind < 0 || requestKind > 2)
        return nullptr;
    // Relies on the order of the enumerators: 0 gives eOpen, 1 and 2 the next two values. A new
    // enumerator between them would change the dialog shown here without a compile error, while
    // the table in selectFiles names its actions and would stay right.
    DialogDestinationTask task(title, QTDestinationsDlg::ActionType(QTDestinationsDlg::eOpen + requestKind),
                               filter, folderUrn);
    task.folderBrowserInfo = info;
    task.documentCategory = category;
    task.execute();
    localChosen = task.localChosen;
    projectId = task.projectId;
    return first(task.files);
}

std::shared_ptr<File> AggregatorUIHelper::selectFileWithCopyOption(const Ks::IString& title,
                                                                   const Ks::HString& filter,
                                                                   const Ks::HString& folderUrn,
                                                                   bool& localChosen, bool& createCopy) {
    DialogDestinationTask task(title, QTDestinationsDlg::eSelect, filter, folderUrn);
    task.allowLocalSelect = true;
    task.allowCreateCopy = true;
    task.execute();
    // Both flags are copied even if no file was chosen, so the caller should look at the returned
    // pointer first.
    localChosen = task.localChosen;
    createCopy = task.createCopyChecked;
    return first(task.files);
}

std::shared_ptr<File> AggregatorUIHelper::selectReplacementFile(const Ks::IString& title,
                                                                const Ks::HString& filter,
                                                                const Ks::HString& replacedId,
                                                                const Ks::HString& folderUrn,
                                                                bool& replaceAll) {
    DialogDestinationTask task(title, QTDestinationsDlg::eReplace, filter, folderUrn);
    // Tells the dialog which file is to be replaced. The new file comes back as the result, and
    // the task's replaceAll separately through the parameter.
    task.replacedId = replacedId;
    task.execute();
    replaceAll = task.replaceAll;
    return first(task.files);
}

}  // namespace Ku::Commands
