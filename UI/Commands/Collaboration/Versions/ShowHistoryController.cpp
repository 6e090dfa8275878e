/*
 * Shows the history of a design on a web page in a layout panel, and opens the version that the
 * user picks or passes it to a callback. showHistory stores the request and shows the panel;
 * createWebControl supplies the widget and loadPage fills it. Messages from the page set
 * selectedCommit_, on which doCommandCommit acts after hideHistory has ended the request.
 * attached_ means that a request is active, even while the panel is hidden because another design
 * is in front. The event handlers refresh the page's data or end the request.
 */
#include "UI/Commands/Collaboration/Versions/ShowHistoryController.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Test/UnitTest.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Collaboration/Versions/HistoryControllerUtility.h"
#include "UI/Commands/Support/Localized.h"

#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QPushButton>

namespace Ku {

namespace {

namespace History = Commands::HistoryControllerUtility;
using Ks::Utility::isBrightwaterOptInEnabledHub;

// canCreateWebControl compares this name by its address, which works because equal unique strings
// are one object.
const Ks::UniqueString* areaName() {
    return Ks::UniqueString::find("ShowHistory", true);
}

Ks::JSONNode statusOf(bool succeeded) {
    // Constness doesn't protect the contents of a node: this one is filled although it is const,
    // as is the one that onGetInputData receives.
    const Ks::JSONNode answer;
    answer["status"] = succeeded;
    return answer;
}

}  // namespace

// The first call creates the controller and subscribes it, so events before that call don't reach
// it.
ShowHistoryController* ShowHistoryController::get() {
    static ShowHistoryController controller;
    return &controller;
}

ShowHistoryController::ShowHistoryController() : HistoryPage("ShowHistoryJsObjectIdentifier") {
    // Only hides the panel. attached_ stays set, so openCommitForHistory can bring the panel back.
    on("openHistoryCommitStart", [this] {
        setWebBrowserVisible(false);
        showBusy(true);
    });
    on("openHistoryCommit", this, &ShowHistoryController::openCommitForHistory);
    on("choose_commit", this, &ShowHistoryController::chooseCommit);
    // The extra info is stored for the report, which isn't sent until hideHistory runs.
    on("setSelectedCommit", [this](const Ks::JSONNode& arguments) {
        obtainExtraInfoFromSetSelectedCommit(arguments);
        return setSelectedCommit(arguments);
    });
    on("closeCDEUI", this, &ShowHistoryController::hideHistory);
    ApplicationEventSource::get()->subscribe(this);
    Ks::NimboEventSource::get()->subscribe(this);
    PanelEventSource::get()->subscribe(this);
    Ks::DocumentEventSource::get()->subscribe(this);
    Ks::AssetEventSource::get()->subscribe(this);
    Ks::DRSEventSource::get()->subscribe(this);
    Ks::CloudFileStoreEventSource::get()->subscribe(this);
    SessionEventSource::get()->subscribe(this);
    CommandEventSource::get()->subscribe(this);
    MilestoneDataUIEventSource::get()->subscribe(this);
}

// ---- showing

void ShowHistoryController::setRequest(Request request) {
    // Has to come before the new request is stored, since it reports the old one and hides the
    // panel in the old session's workspace.
    hideHistory();
    reopening_.clear();
    request_ = std::move(request);
    // Reads request_, because the parameter has been moved from.
    activeAction_ = request_.appType == appTypeChooseCommit ? chooseEntry : openEntry;
    attach(Ks::Store::lineageOfVersion(selectedDesignUrn()));
}

void ShowHistoryController::showHistory(Request request) {
    setRequest(std::move(request));
    // Must be set before the panel is shown, since createWebControl returns null for a detached
    // controller.
    attached_ = true;
    setWebBrowserVisible(true);
    // There is no browser if loading failed. The focus is set here and not in
    // setWebBrowserVisible, which also runs when the user merely switches designs.
    if (WebBrowser* const page = webBrowser())
        page->setFocus();
}

void ShowHistoryController::hideHistory() {
    showBusy(false);
    selectedCommit_ = {};
    // The flag is cleared before the remaining steps, so a nested call, such as one from
    // panelClosed while the area is being hidden, stops here. Each showing is thus reported once.
    // The selection above is dropped even if nothing was attached.
    if (!std::exchange(attached_, false))
        return;
    report();
    sendEventToCDEApp("CDEClose", "{}");
    setWebBrowserVisible(false);
}

void ShowHistoryController::setWebBrowserVisible(bool visible) {
    std::vector<Area*> areas;
    Workspace* const workspace = WorkspaceMgr::get()->workspace(request_.session.get());
    if (!LayoutUtil::findAreas(workspace, areaName(), areas))
        return;
    Area* const palette = areas.front()->parent();
    LayoutUtil::setAreaVisibility(workspace, areaName(), visible);
    if (!visible)
        return;
    // The keyboard focus stays where it is, since the panel is also shown when the user only switches to its
    // design.
    LayoutWindow::open(palette, false);
    // If the panel was open when the layout was stored, it is already visible but still empty.
    palette->update();
    // A page that can't be loaded ends the request. hideHistory calls this method again, but with
    // false, which returns before this point.
    if (loadPage())
        setCommitButtonLabel();
    else
        hideHistory();
}

bool ShowHistoryController::loadPage() {
    if (!webControl)
        return false;
    const Ks::IString page = cdeDef()->cdeId();
    // The same page is kept and just gets new data, which spares a reload whenever the user
    // returns to the design.
    if (page == loadedPage_ && !needCreateNewViewer())
        return onInputDataChange(), true;
    // Stays empty if loading fails, so the next call tries again instead of taking the page for
    // loaded.
    loadedPage_.clear();
    webControl->destroyBrowser();
    SingleTabBrowser* const browser = webControl->makeBrowser();
    browser->subscribe(this);
    // Inserts the browser above the footer.
    auto* const column = static_cast<QBoxLayout*>(webControl->getQWidget()->layout());
    column->removeWidget(browser->getQWidget());
    // The stretch factor gives the browser the height that the footer leaves free.
    column->insertWidget(0, browser->getQWidget(), 1);
    if (loadUrl())
        loadedPage_ = page;
    return !loadedPage_.empty();
}

// Updates the text, the enabled state and the visibility together. It has to run after changes of
// the selection, the request or the connection, because the button doesn't follow them itself.
void ShowHistoryController::setCommitButtonLabel() {
    if (!confirmButton_)
        return;
    confirmButton_->setText(request_.appType == appTypeChooseCommit
                                ? Commands::localizedQString("CDE.Choose", "Use")
                                : Commands::localizedQString("CDE.Open", "Open"));
    // Offline, the page shows no entries.
    confirmButton_->setEnabled(hasSelectedValidCommit() && !History::isWorkingOffline());
    // The page with the date picker, which only the newer variant has, contains its own button.
    confirmButton_->parentWidget()->setVisible(
        !isBrightwaterOptInEnabledHub() ||
        !Ks::FlagsManager::get()->isOn("data-enable-datepicker-history-panel"));
}

WebBrowser* ShowHistoryController::webBrowser() const {
    return getWebBrowser();
}

bool ShowHistoryController::isWebControlVisible() const {
    return webControl && webControl->getQWidget() && webControl->getQWidget()->isVisible();
}

bool ShowHistoryController::canCreateWebControl(Area*, const Ks::UniqueString* name) const {
    return name == areaName();
}

WebControl* ShowHistoryController::createWebControl(Area*, QWidget* parent) {
    // The layout of another design gets no control, so its place stays empty until the design of
    // the request is active.
    if (!attached_ || request_.session.get() != ActiveAssetUtils::assetSession())
        return nullptr;
    // Each design's layout has a place for the panel. The loaded page is moved from one place to the next.
    if (webControl && webControl->getQWidget())
        return webControl;
    // A control without a widget is of no more use. This also forgets the loaded page; otherwise
    // loadPage would take the new, empty control for one that already shows it.
    destroyControl();
    WebBrowserSettings settings(jsObjectIdentifier());
    settings.enableRemoteURLFromLocalHtml(cdeDef()->isEnableRemoteURLFromLocalHtml());
    webControl = WebControl::make(this, &settings, parent, false);
    webControl->getQWidget()->setMinimumWidth(280);
    webControl->getQWidget()->layout()->setSpacing(0);

    auto* const footer = new QWidget;
    footer->setObjectName("commandDialogButtons");
    confirmButton_ = new QPushButton;
    confirmButton_->setObjectName("historyCommit");
    confirmButton_->setDefault(true);
    // With the footer as context, the connection ends when the footer is deleted. The controller
    // itself lives until the program ends.
    QObject::connect(confirmButton_, &QPushButton::clicked, footer, [this] { doCommandCommit(); });
    (new QHBoxLayout(footer))->addWidget(confirmButton_, 0, Qt::AlignRight);
    webControl->getQWidget()->layout()->addWidget(footer);
    return webControl;
}

void ShowHistoryController::destroyControl() {
    loadedPage_.clear();
    if (webControl)
        webControl->destroy();
}

// ---- data for the page

Ks::HString ShowHistoryController::shownLineage() const {
    const Ks::Document* const document = request_.selectedDocument.get();
    return attached_ && document ? Ks::ToHString(document->lineageId()) : Ks::HString();
}

/// Returns the URN of the version that the document shows. It changes when the design is saved.
Ks::HString ShowHistoryController::selectedDesignUrn() const {
    return request_.selectedDocument ? Ks::ToHString(request_.selectedDocument->url()) : Ks::HString();
}

// The last save is looked up by lineage, so it would also be found for an earlier version that is
// open beside the working copy. The second condition excludes that document, which has no waiting
// save of its own.
bool ShowHistoryController::showsWaitingSave() const {
    const Ks::Document* const document = request_.selectedDocument.get();
    return document && !Ks::CloudService::lastSaveOf(Ks::ToHString(document->lineageId())).isInProject() &&
           !Ks::EarlierVersions::isBesideWorkingCopy(Ks::toPath(document->path()));
}

void ShowHistoryController::onGetInputData(const Ks::JSONNode& json) {
    Ks::Document* const document = request_.selectedDocument.get();
    const Ks::HString version = selectedDesignUrn();
    const auto file = Ks::CloudBrowser::Browser::get()->getCachedFileById(version);
    addCommonInputData(json, version);
    json["appType"] = request_.appType;
    const bool isWaiting = showsWaitingSave();
    // A save that isn't in the project yet has no entry, so the page must not mark an older one as
    // in use.
    if (isWaiting)
        json["inUseRowKey"] = "none";
    if (!isBrightwaterOptInEnabledHub())
        return;

    // A file that isn't in the cache counts as being at its latest version.
    const bool isAtTip = !file || file->tipVersionUrn() == version;
    // With the branch above, the key has three forms: "none" for a waiting save, empty for the
    // latest version, and a time for an earlier one.
    if (!isWaiting)
        json["inUseRowKey"] = isAtTip ? Ks::HString() : History::getMaterializedTime(version);
    json["documentName"] = document ? document->displayName() : Ks::IString();
    json["fileType"] = file ? file->extension() : "";
    // Without a cached file the permission is unknown, and the page gets the lesser one.
    json["userPermissionType"] = file && !file->isReadOnly() ? "Edit" : "Read";
    json["isParentDocumentReadOnly"] = request_.isParentDocumentReadOnly;
    // Replaces the type set above. hasSelectedValidCommit rejects every entry for these documents
    // too, so their history can only be viewed.
    if (request_.isGrandXrefDocument || request_.isInternalComponent)
        json["appType"] = "";
    const bool isDirty = hasChanges(document);
    addVersionState(json, isDirty,
                    History::getCurrentVersionState(document, request_.isGrandXrefDocument, isDirty,
                                                    file ? file->subType() : ""));
}

// ---- using an entry

std::optional<Ks::HString> ShowHistoryController::openCommitForHistory(const Ks::JSONNode& arguments) {
    // Comes before the checks, since the start message has shown the busy state and a refusal has
    // to end it as well.
    showBusy(false);
    if (isBrightwaterOptInEnabledHub() && request_.appType != appTypeHistory)
        return {};
    const auto refusal = refusalOf(arguments);
    if (!refusal) {
        activeAction_ = openEntry;
        // This message has the URN under "fileUri", whereas setSelectedCommit reads "fileUrn".
        selectedCommit_ = HistoryCommit::from(arguments, "fileUri");
        // If an entry is opened, hideHistory clears attached_ on the way, and the condition below
        // leaves the panel closed. If doCommandCommit declines, for example because the tab
        // already shows this version, attached_ is still set.
        setUserActionAndDoCommitForHistory(arguments);
    }
    // The message "openHistoryCommitStart" has hidden the panel. If no entry was opened, shows it again.
    if (attached_ && !isWebControlVisible() && request_.session.get() == ActiveAssetUtils::assetSession())
        setWebBrowserVisible(true);
    return refusal.value_or(statusOf(true).stringify());
}

std::optional<Ks::JSONNode> ShowHistoryController::chooseCommit(const Ks::JSONNode& arguments) {
    if (request_.appType != appTypeChooseCommit)
        return {};
    showBusy(false);
    // Set before the selection, because setSelectedCommit updates the button through
    // hasSelectedValidCommit, which depends on the action.
    activeAction_ = chooseEntry;
    const Ks::JSONNode answer = setSelectedCommit(arguments);
    if (answer["status"].asBool())
        setUserActionAndDoCommitForHistory(arguments);
    return answer;
}

Ks::JSONNode ShowHistoryController::setSelectedCommit(const Ks::JSONNode& arguments) {
    // Without a URN the previous selection stays as it was.
    if (!arguments.exists("fileUrn"))
        return statusOf(false);
    selectedCommit_ = HistoryCommit::from(arguments, "fileUrn");
    setCommitButtonLabel();
    return statusOf(true);
}

void ShowHistoryController::setUserActionAndDoCommitForHistory(const Ks::JSONNode& arguments) {
    // If the message names no action, the earlier one is kept.
    userAction_ = arguments["userActionKey"].asIString(userAction_);
    if (!selectedCommit_.urn.empty())
        return doCommandCommit();
    // An entry without a URN has no version to open. The panel is closed first, then the alert
    // names the entry by its time and kind of change.
    hideHistory();
    History::showCouldNotOpenAlert(arguments["timestamp"].asHString(), arguments["changeType"].asHString());
}

bool ShowHistoryController::hasSelectedValidCommit() const {
    const bool isChoice = request_.appType == appTypeChooseCommit;
    // A read-only parent can't be given another version, but opening an entry in a tab of its own
    // remains possible.
    if (selectedCommit_.urn.empty() || request_.isInternalComponent || request_.isGrandXrefDocument ||
        (isChoice && activeAction_ == chooseEntry && request_.isParentDocumentReadOnly))
        return false;
    // While a save is waiting, the tab holds newer content than its URN stands for, so even the
    // entry with the same URN differs from it.
    if (selectedCommit_.urn != selectedDesignUrn() || showsWaitingSave())
        return true;
    // The tab shows the same version, but with the components as they were at another time.
    const Ks::HString tabTime = Ks::DocumentMgr::get()->documentTimestamp(request_.selectedDocument.get());
    if (isBrightwaterOptInEnabledHub() && !tabTime.empty() && tabTime != selectedCommit_.timeStamp)
        return true;
    // For the version already in use, opening it from the page for choosing is still useful,
    // whereas choosing it again would change nothing.
    return isChoice && activeAction_ == openEntry;
}

void ShowHistoryController::doCommandCommit() {
    // The footer button and the page's messages both end here, so the entry is checked again
    // regardless of the button's state.
    if (!attached_ || !hasSelectedValidCommit() || Ks::UnitTestMgr::runningTests())
        return;
    // Still empty if the click came from the footer button. It has to be filled in before
    // hideHistory, which sends it with the report.
    if (userAction_.empty())
        userAction_ = L"HistoryDialogButtonClick";
    // Copied, since hideHistory clears the selection.
    const HistoryCommit commit = selectedCommit_;
    // A local copy stays valid even if the callback starts a new request, which replaces request_.
    const auto use = activeAction_ == chooseEntry ? request_.use : nullptr;
    hideHistory();
    // An entry is also opened if it was chosen but the request has no callback.
    use ? use(commit.urn) : commit.open(Ks::ToIString(Ks::Store::lineageOfVersion(commit.urn)));
}

// ---- reports, which contain ids only as hashes

void ShowHistoryController::obtainExtraInfoFromSetSelectedCommit(const Ks::JSONNode& arguments) {
    // Details of the previously selected entry must not get into the report for this one.
    dataBag_.clear();
    if (!arguments["extraInfo"].isObject())
        return;
    for (const Ks::JSONRef& member : arguments["extraInfo"].children()) {
        const Ks::IString value = Ks::ToIString(textOf(member));
        if (member.name() == "id")
            dataBag_.emplace(L"cdeSelectedItemUrnHash", Ks::Analytics::hash_of(value));
        else
            dataBag_.emplace(Ks::ToIString(member.name()), value);
    }
}

void ShowHistoryController::customizeAnalyticsReport(Ks::Analytics::Report& report) {
    // The plain id is replaced by its hash, under the same key that the extra info uses. An empty
    // id is left as it is.
    const auto found = report.attributes.find(L"cdeSelectedItemUrn");
    if (found == report.attributes.end() || found->second.empty())
        return;
    report.attributes[L"cdeSelectedItemUrnHash"] = Ks::Analytics::hash_of(found->second);
    report.attributes.erase(found);
}

// Needs the request that is ending, for its type. The action and the extra info are moved out, so
// the next showing starts without them.
void ShowHistoryController::report() {
    Ks::Analytics::Report report(L"ShowHistoryCmd", {}, Ks::ToIString(request_.appType),
                                 std::exchange(userAction_, {}));
    report.attributes = std::exchange(dataBag_, {});
    report.addAttribute(L"HistoryType", historyType());
    if (const Ks::IString error = getHistoryError(); !error.empty())
        report.addAttribute(L"Error", error);
    Ks::Analytics::trackEvent(report);
}

// ---- events

void ShowHistoryController::onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) {
    setCommitButtonLabel();
    HistoryPage::onlineStatusChanged(event);
}

void ShowHistoryController::designChanges(const Ks::Document* design) {
    // Null while detached, and then no update is queued.
    Ks::Document* const shown = attached_ ? request_.selectedDocument.get() : nullptr;
    // Changes of a component are saved with the design, so a version of the design needs them too.
    const bool isPart =
        shown && std::ranges::count(Ks::Utility::getTopologicallySortedChildren(shown), design) > 0;
    // Delayed, since a save fires this event before the design is in the upload queue.
    if (shown && (design == shown || isPart))
        Ks::Application::get()->tasks()->add([this] { onInputDataChange(); }, "ShowHistory");
}

void ShowHistoryController::entitiesChanged(Ks::EntitiesChangedEvent& event) {
    const auto& way = request_.component.entities();
    if (!attached_ || way.empty())
        return;
    // A deleted component uses no version, and can't be given one. It may also have been deleted with an
    // assembly that contains it.
    if (std::ranges::find_first_of(event.removed, way) != event.removed.end())
        return hideHistory();
    // The path leads through the containing assemblies to the component, which is its last entity.
    // The check for removed entities has to come first, since the result is used without a test
    // for null.
    const auto* const component = Ks::query<Ks::Comp::ComponentInstance>(way.back().get());
    if (component->asset() != event.asset())
        return;
    // If the component shows another version now, this is another document.
    const auto* const target = component->targetComponent();
    Ks::Document* const design = target ? target->asset()->document() : nullptr;
    if (!design || design == request_.selectedDocument.get())
        return;
    // Has to precede designChanges, which compares the design with the selected document and would
    // otherwise ignore it.
    request_.selectedDocument = design;
    designChanges(design);
}

void ShowHistoryController::fileUploaded(Ks::CloudFileStoreEvent& event) {
    // An upload event without a version gives the page no new entry to show.
    if (!event.versionUri.empty() && Ks::ToHString(event.lineageUri) == shownLineage())
        onInputDataChange();
}

void ShowHistoryController::onTimelineUpdated(MilestoneEvent& event) {
    // The page marks the entry for the version that is in use. If this version has just become a milestone,
    // its entry is another row now.
    if (event.lineageUri() == shownLineage())
        onInputDataChange();
}

void ShowHistoryController::hubSwitched(Ks::CloudFileStoreEvent&) {
    if (!Ks::FlagsManager::get()->isOn("veltra-regionalization"))
        return;
    // Without a browser there is nothing to reload, and the next loadPage uses the new
    // configuration.
    cdeDef()->readConfig();
    if (webBrowser())
        webBrowser()->reload();
}

void ShowHistoryController::applicationClosing(ApplicationEvent& event) {
    // Acts before the closing, while the page can still receive "CDEClose" and the report can be
    // sent.
    if (event.timing() != Ks::Event::before)
        return;
    hideHistory();
    destroyControl();
}

void ShowHistoryController::onLoggedInEvent(Ks::LoggedInEvent& event) {
    if (event.loggedIn())
        return;
    // The order matters here too: the page is told to close before its browser is destroyed. After
    // the next login it is loaded anew.
    hideHistory();
    destroyControl();
}

void ShowHistoryController::panelClosed(PanelEvent& event) {
    if (event.name() == "ShowHistoryPalette")
        hideHistory();
}

// The default layout may not show the panel, so it is shown again if its design is the active one.
void ShowHistoryController::commandResetToDefaultLayout(CommandManagerEvent&) {
    if (attached_ && request_.session.get() == ActiveAssetUtils::assetSession())
        setWebBrowserVisible(true);
}

void ShowHistoryController::followReopened(SessionEvent& event) {
    Ks::Document* const design = event.documentSession()->document();
    // If the latest version couldn't be opened, the panel must not appear when the user opens it later.
    if (!Ks::OperationContext::isOperationActive(Ks::OperationContext::eReopeningDocument))
        reopening_.clear();
    // Only a session with the lineage noted by sessionEndForAsset takes over the panel.
    if (reopening_.empty() || Ks::ToHString(design->lineageId()) != reopening_)
        return;
    // This also clears reopening_, so the panel follows once. showHistory isn't used, because it
    // would take the keyboard focus; the caller shows the panel.
    setRequest({.session = event.assetSession(), .selectedDocument = design});
    attached_ = true;
}

void ShowHistoryController::sessionPostActivateForAsset(SessionEvent& event) {
    // The latest version may have been open in another tab already.
    if (!Ks::EarlierVersions::isBesideWorkingCopy(Ks::toPath(event.documentSession()->document()->path())))
        followReopened(event);
    // Runs at every switch between designs. Going from the design of the request to another one
    // hides the panel, and coming back shows it again, with attached_ unchanged throughout.
    setWebBrowserVisible(attached_ && event.assetSession() == request_.session.get());
}

void ShowHistoryController::sessionEndForAsset(SessionEvent& event) {
    if (event.assetSession() != request_.session.get())
        return;
    // The panel follows only if it showed the closing document itself. If it showed a component,
    // the selected document is a different one, and the request just ends.
    const bool isReopening =
        Ks::OperationContext::isOperationActive(Ks::OperationContext::eReopeningDocument) &&
        request_.selectedDocument.get() == event.documentSession()->document();
    // Read before hideHistory, after which shownLineage would be empty.
    const Ks::HString lineage = isReopening ? shownLineage() : Ks::HString();
    hideHistory();
    reopening_ = lineage;
}

}  // namespace Ku
