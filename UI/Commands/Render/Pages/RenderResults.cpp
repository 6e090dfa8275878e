/*
 * Connects two web pages to the manager of the render jobs: a panel that lists the renderings of
 * the active design, and a dialog that shows one of them. The constructors register the handlers
 * that answer the pages' requests. A selection in the panel reaches its pageEvent, which opens the
 * dialog, and the dialog sends navigation back to the panel while that has a browser. The panel
 * follows the user's context with a timer: events start it, and follow then compares the active
 * design with designId_ and creates or drops the browser.
 */
#include "UI/Commands/Render/Pages/RenderResults.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Layout/Layout.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Windows/WorkspaceWindow.h"
#include "UI/Commands/Documents/Save/SaveFileDialog.h"
#include "UI/Commands/Render/ImageFilters.h"
#include "UI/Commands/Render/Pages/NimboRenderUtility.h"
#include "UI/Commands/Render/RenderAnalytics.h"

#include <QtCore/QRegularExpression>

namespace Ku::Commands {

using namespace NimboRenderUtility;
using Ks::BatchRender::BatchRenderManager;

namespace {

constexpr const wchar_t* shareCommand = L"ShareToVeltraGalleryCommand";

// Matched against the end of a proposed file name by getSuggestedDownloadDestination. A name with
// another ending is still saved, but under the filter for all files.
constexpr ImageFileType downloadTypes[] = {pngFiles,
                                           jpgFiles,
                                           tiffFiles,
                                           {L".exr", "SaveImageAsEXR", "EXR files"},
                                           {L".zip", "SaveVideoAsZIP", "ZIP files"},
                                           {L".mp4", "SaveVideoAsMP4", "MP4 files"},
                                           {L".html", "SaveVideoAsHTML", "HTML files"}};

const Ks::UniqueString* galleryArea() {
    return Ks::UniqueString::find("RenderingGallery", true);
}

Ks::IString errorTitle() {
    return localizedString("NimboThumbnailPreviewer_E1", "Render Viewer Error");
}

Ks::IString eventTitle() {
    return localizedString("NimboThumbnailPreviewer_E2", "Render Viewer Event Received");
}

void openUrl(const Ks::IString& url) {
    Ks::OS::platformShellOpen(url);
    // Tracks only visits to the page with the user's renderings. The host may continue after
    // "rendering", as in "rendering-eu", but not with a slash, so the text has to be in the host
    // part.
    if (Ks::toQString(url).contains(QRegularExpression(R"(//rendering[^/]*\.varn\.local/myrenderings)")))
        trackRenderEvent("RenderOpenUrl_Nimbo", {{"url", Ks::ToHString(url)}});
}

void saveImage(const Ks::HString& jobId) {
    trackRenderEvent("LocalRenderSaveImage", {{"jobId", jobId}});
    const Ks::HString extension = BatchRenderManager::get()->imageFileExtension(jobId);
    // An extension other than ".JPEG" and ".TIFF", even an empty one, is saved as PNG.
    const ImageFileType& type = extension == ".JPEG" ? jpgFiles : extension == ".TIFF" ? tiffFiles : pngFiles;
    const Ks::JSONNode job(BatchRenderManager::get()->info(jobId));
    Ks::IString path = job["Design"]["DesignName"].asIString(L"Rendering") + Ks::IString(type.extension);
    // The path goes in as the suggestion and comes back as the user's choice. Without access to
    // the local storage, the method ends here before a dialog appears.
    if (!Ks::Utility::appStreamHasLocalStorageAccess() ||
        !FileDialog::getFilenameForSave(type.filter(), path))
        return;
    if (const Ks::Status status = BatchRenderManager::get()->saveImageToFile(jobId, Ks::toPath(path));
        status.isError())
        MessageBox::error(Ks::Strings::sanitizeName(status.toString()));
}

// Registers the active design with the render service. A design without a stored version has
// nothing to register, so no request is sent.
void createGallery() {
    const auto design = getActiveCloudFile();
    if (design.versionUrn.empty())
        return;
    // The node is const and is filled nevertheless: const covers the handle, not the members
    // behind it.
    const Ks::JSONNode gallery;
    gallery["designid"] = design.lineageUrn;
    gallery["designname"] = design.name;
    gallery["version"] = design.versionNumber;
    gallery["lineage_urn"] = design.lineageUrn;
    gallery["extension"] = "v3d";
    fillUserInfo(gallery);
    gallery["consumer"] = "Veltra Commercial";
    gallery["urn"] = design.versionUrn;
    gallery["file"] = design.versionUrn;
    fillStorage(gallery);
    Ks::HTTPRequest request = raasRequest("/gallery/create", gallery);
    // Captures nothing, because the answer may arrive after this function has returned. A failure
    // is only logged, and the user isn't told.
    request.setCallback([](const Ks::HTTPResponse& response) {
        if (!response.isOk())
            Ks::appLog(Ks::LogType::warning, "Gallery create request failed");
    });
    Ks::HTTPClient().queueRequest(std::move(request));
}

}  // namespace

// The gallery passes itself in while its own members are still being constructed. So this
// constructor may only keep the reference and must not call the gallery.
NimboThumbnailPreviewer::NimboThumbnailPreviewer(const RenderPage& gallery)
    : RenderDialogPage(
          {"NimboThumbnailPreviewerJsObjectIdentifier", "Viewer.html", errorTitle(), eventTitle()}),
      gallery_(gallery) {
    onRequest("doOpenUrl", [](Payload url) { openUrl(url.asIString()); });
    answerJobRequests();
    onRequest("saveImage", [](Payload id) { saveImage(id.asHString()); });
    onRequest("getImage", [this](Payload id) { return getImage(id.asHString()); });
    onRequest("doStopJob", [](Payload id) {
        trackRenderEvent("LocalRenderStopJob", {{"jobId", id.asHString()}});
        BatchRenderManager::get()->stop(id.asHString());
    });
    onRequest("doDeleteJob", [](Payload id) { BatchRenderManager::get()->remove(id.asHString()); });
}

// Stores the selection before the dialog is shown, since completeContext takes the ids of the jobs
// from it.
void NimboThumbnailPreviewer::show(Payload selection) {
    selection_ = Ks::JSONNode(selection);
    send("boardcast", selection.stringify());
    showDialog("DialogOfCloudRenderingGallery", localizedString("RenderingGallery", "Rendering Gallery"),
               {850, 600});
}

// Adds the stored selection to what the page is told. Sharing is offered only if its command is
// registered, which is the same lookup that pageEvent makes before it runs the command.
void NimboThumbnailPreviewer::completeContext(Payload context) {
    for (const char* member : {"jobId", "previousJobId", "nextJobId"})
        context[member] = selection_[member].asHString();
    context["groupBy"] = selection_["groupBy"].asHString("views");
    context["canShare"] = CommandDefinitionMgr::get()->findCommandDefinitionById(shareCommand) != nullptr;
}

// The order of the tests matters: isClosing has to be checked before show can be reached. A
// "close" from a sender other than "viewer" matches none of the special cases and goes to the base
// class. "sharetoveltra" does nothing if the command isn't registered.
void NimboThumbnailPreviewer::pageEvent(const Ks::HString& event, Payload message) {
    if (event == "close" && message["sender"].asHString() == "viewer")
        close();
    else if (event == "navigate" && isClosing())
        return;  // opening the dialog again would destroy the page during its own call
    else if (event == "navigate" && !gallery_.browser())
        show(message);  // the gallery usually does this, but is only open in the render workspace
    else if (event == "navigate")
        gallery_.send("boardcast", message.stringify());
    else if (event != "sharetoveltra")
        RenderDialogPage::pageEvent(event, message);
    else if (auto* const share = CommandDefinitionMgr::get()->findCommandDefinitionById(shareCommand))
        share->executeCommand(CommandContext::activeContext(CommandContext::programCode));
}

// Releases the picture after the base class has torn down the page that shows it. A QTemporaryFile
// normally deletes its file when it is destroyed.
void NimboThumbnailPreviewer::tearDown() {
    RenderDialogPage::tearDown();
    image_.reset();
}

Ks::HString NimboThumbnailPreviewer::getImage(const Ks::HString& jobId) {
    trackRenderEvent("LocalRenderGetImage", {{"jobId", jobId}});
    // Replaces the previous picture, so only the file of the latest request is kept.
    image_ = BatchRenderManager::get()->saveImageToTempFile(jobId);
    const Ks::JSONNode answer;
    // The page gets a file URL in encoded form, in which a space becomes "%20". If the picture
    // couldn't be stored, the member is there but empty.
    answer["Image"] =
        image_ ? QUrl::fromLocalFile(image_->fileName()).toEncoded().toStdString() : Ks::HString();
    return answer.stringify();
}

// Returns true on each path. If the user cancels, `destination` stays as the caller passed it.
bool NimboThumbnailPreviewer::getSuggestedDownloadDestination(const Ks::IString& name,
                                                              Ks::IString& destination) {
    if (!Ks::Utility::appStreamHasLocalStorageAccess()) {
        destination = Ks::ToIString(Ks::TemporaryFile::generate("rendering", "tmp"));
        return true;
    }
    // Checks only the end of the name, because the name of a design may contain ".png".
    const auto* const type =
        std::ranges::find_if(downloadTypes, [&](const auto& each) { return name.ends_with(each.extension); });
    // Has to be checked before `type` is used, because it points past the array if no extension
    // matches.
    const bool isKnown = type != std::end(downloadTypes);
    SaveQuestion question;
    question.title = localizedString("ExportCaption", "Export");
    // Removes only a known extension: "Lamp.exr" has 8 characters and loses 4, which leaves
    // "Lamp", while "Lamp.abc" stays whole.
    question.name = name.substr(0, name.size() - (isKnown ? type->extension.size() : 0));
    question.filters =
        isKnown ? type->filter() : localizedString("UploadFileFilterAllFiles", "All Files") + L" (*.*)";
    question.cloud.intent = SaveDialogSubdialogIntent::notOffered;
    question.local.intent = SaveDialogSubdialogIntent::always;
    if (SaveFileDialog::saveDialog(question) != SaveFileDialog::confirmed || !question.local.enabled())
        return true;
    destination = question.local.path;
    // Takes the text after the last dot, so "Lamp.v2.exr" is tracked as "EXR".
    trackRenderEvent("CloudLocalRenderSaveImage",
                     {{"ImageFormat", Ks::toQString(name).section('.', -1).toUpper().toStdString()}});
    return true;
}

// An empty path means that the download has failed.
bool NimboThumbnailPreviewer::downloadFinished(const Ks::IString& path) {
    if (path.empty())
        MessageBox::error(
            localizedString("RenderDownloadFailed", "The image could not be saved. Choose another folder."));
    return true;
}

NimboRenderGalleryFactoryImpl::NimboRenderGalleryFactoryImpl()
    : RenderPage(
          {"NimboRenderGalleryFactoryJsObjectIdentifier", "Gallery.html", errorTitle(), eventTitle()}) {
    // Notes the design as soon as the page has loaded, because the job events are filtered by this
    // id.
    onRequest("sendLoaded", [this](Payload) { designId_ = getActiveCloudFile().lineageUrn; });
    onRequest("createGallery", [](Payload) { createGallery(); });
    answerJobRequests();
    // Each start resets the timer, so several events in a row lead to one call of follow, after
    // they have all been handled.
    followTimer_.setSingleShot(true);
    connect(&followTimer_, &QTimer::timeout, this, &NimboRenderGalleryFactoryImpl::follow);
    CommandEventSource::get()->subscribe(this);
    EnvironmentEventSource::get()->subscribe(this);
    SessionEventSource::get()->subscribe(this);
}

NimboRenderGalleryFactoryImpl::~NimboRenderGalleryFactoryImpl() {
    destroyWebControl(webControl);
}

// Compares pointers instead of texts, which works because both names are unique strings.
bool NimboRenderGalleryFactoryImpl::canCreateWebControl(Area*, const Ks::UniqueString* name) const {
    return name == galleryArea();
}

WebControl* NimboRenderGalleryFactoryImpl::createWebControl(Area* area, QWidget* parent) {
    if (!area || area->name() != galleryArea())
        return nullptr;
    // The control can outlive its widget when the layout is rebuilt. It has to be gone before the
    // next test, which otherwise would keep it.
    if (webControl && !webControl->getQWidget())
        webControl->destroy();  // its window was destroyed
    if (!webControl)
        webControl = WebControl::make(this, browserSettings(), parent, false);
    // The timer fires only after control has returned to the event loop, so follow finds the
    // finished control and gives it a browser.
    followSoon();
    return webControl;
}

void NimboRenderGalleryFactoryImpl::follow() {
    const AssetSession* const session = ActiveAssetUtils::assetSession();
    const bool isWanted = session && isRenderWorkspace(*session) && !Ks::Test::TestMgr::testing();
    // Also runs when the panel isn't wanted, since this is what hides it.
    if (const WorkspaceWindow* const window = WorkspaceWindow::activeWorkspaceWindow())
        LayoutUtil::setAreaVisibility(window->workspace(), galleryArea(), isWanted);
    if (!isWanted)
        return close();
    const Ks::HString design = getActiveCloudFile().lineageUrn;
    // Dropping the browser makes the last step of this method build a new one. If the design is
    // the same and a browser exists, nothing is reloaded.
    if (isClosing() || design != designId_)
        tearDown();
    designId_ = design;
    if (webControl && !browser() && webControl->makeBrowser())
        load();
}

// Destroys the browser but keeps the control, so that follow can later put a new browser into the
// same panel.
void NimboRenderGalleryFactoryImpl::tearDown() {
    RenderPage::tearDown();
    if (webControl)
        webControl->destroyBrowser();
}

void NimboRenderGalleryFactoryImpl::pageEvent(const Ks::HString& event, Payload message) {
    if (event == "preview" || event == "selectionchange")
        viewer_.show(message);
}

void NimboRenderGalleryFactoryImpl::batchRenderJobUpdateEvent(
    Ks::BatchRender::BatchRenderJobUpdateEvent& event) {
    // Ignores local renderings of another user. They continue after he has signed out.
    const Ks::HString user = Ks::LocalService::get()->currentUserId();
    // A job without a user id counts as the current user's, because the id falls back to `user`.
    // Events of other types than "Render" aren't filtered by user.
    const bool isOthers =
        event.type() == "Render" && event.jobInfoJson()["JobInfo"]["UserId"].asHString(user) != user;
    if (event.designId() == designId_ && !isOthers)
        send("updateJobInfo", event.jobInfo());
}

void NimboRenderGalleryFactoryImpl::batchRenderGalleryCreatedEvent(
    Ks::BatchRender::BatchRenderGalleryCreatedEvent& event) {
    // The browser is missing while the panel is closed; follow loads the page afresh when it is
    // wanted again.
    if (browser() && event.designId() == designId_)
        browser()->reload();
}

}  // namespace Ku::Commands
