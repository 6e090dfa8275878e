/*
 * Gathers what the render pages and commands need from the rest of the application: the active
 * design and user, the camera as JSON, requests to the render service, and messages to the user.
 * When a page starts, `fillContext` collects most of this in one JSON object and lets the smaller
 * helpers fill its members. The functions hold no state between calls but read the active
 * document, view and session each time, so a result can be outdated once the user switches
 * designs. `cameraToJson` needs the picture size from `computeRenderImageSize`, and fails without
 * it.
 */
#include "UI/Commands/Render/Pages/NimboRenderUtility.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LoquoUtilities.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Triangles.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Scene/BatchRender/RenderService.h"
#include "Platform/Scene/BatchRender/SceneFile.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Dialogs/AlertMessage.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Dialogs/NotificationMsgBoard.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Web/WebBrowser.h"
#include "UI/Commands/Documents/Save/SaveRefusals.h"
#include "UI/Commands/Render/RenderImageSize.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QBasicTimer>
#include <QtWebEngineCore/QWebEngineScript>
#include <QtWebEngineCore/QWebEngineScriptCollection>
#include <QtWebEngineWidgets/QWebEngineView>
#include <QtWidgets/QLabel>

namespace Ku::Commands::NimboRenderUtility {

using Ks::CloudService::CloudFileStore;
using Ks::Strings::sanitizeName;

namespace {

constexpr const char* consumer = "Veltra Commercial";
// `showWaitingWidget` finds the label again by this name, so no other descendant of the parent may
// use it.
constexpr const char* waitingWidgetName = "Nimbo-CloudRender-WaitingWidget";

// Moves its dots with its own timer, which runs only while the label is visible.
class QTWaitingWidget : public QLabel {
public:
    explicit QTWaitingWidget(QWidget* parent)
        : QLabel(localizedQString("lclzlLoading", "Load......"), parent) {
        setObjectName(waitingWidgetName);
        setStyleSheet("font: bold italic;");
        move(2, 2);
    }

private:
    // Starting a `QBasicTimer` that already runs restarts it, so repeated show events don't add
    // timers.
    void showEvent(QShowEvent*) override { timer_.start(500, this); }
    void hideEvent(QHideEvent*) override { timer_.stop(); }
    void timerEvent(QTimerEvent*) override {
        // Counts from 0 to 6 dots. After six, (6 + 1) % 7 is 0, so a round takes seven steps of
        // 500 ms, or 3.5 seconds.
        dots_ = (dots_ + 1) % 7;
        setText(localizedQString("lclzlLoad", "Load") + QString(dots_, '.'));
    }

    QBasicTimer timer_;
    int dots_ = 0;
};

// Any target other than production and staging is reported as "dev". Without a file in a project,
// the hub comes from a default `CloudFile`.
void fillSettingsProvider(const Ks::JSONRef& provider) {
    const int target = Ks::BaseAuth::globalInstance()->targetType();
    provider["environment"] = target == Ks::NimboConfiguration::production ? "production"
                              : target == Ks::NimboConfiguration::staging  ? "staging"
                                                                           : "dev";
    provider["zephyroId"] = getActiveCloudFile().hubId;
    provider["userId"] = getUserId();
    provider["consumerKey"] = consumer;
    provider["locale"] = Ks::BootstrapOptionGroup::get()->userLanguage();
}

/// Forbids cloud rendering if the design has changes that can't be saved, or older components than its newest
/// version. The service renders what is saved, so the picture would differ from what the user sees.
void fillReservationRestrictions(const Ks::JSONRef& restrictions) {
    // Done before the early return, so that the member is an object even if nothing is restricted.
    restrictions.makeEmptyObject();
    Ks::Document* const document = ActiveAssetUtils::getActiveDocument();
    // Kept only if the next check finds nothing: the message about unsaved changes replaces this
    // one, since the page gets a single reason.
    Ks::IString reason = whyOtherInCloud();
    if (document && document->isReadOnly() && !Ks::UnsavedWork(document).isEmpty())
        reason = localizedString("CloudRenderUnsaved",
                                 "Cloud rendering needs this design saved with your changes.") +
                 L" " + Ks::DesignStates::get()->of(*document).reason();
    if (reason.empty())
        return;
    restrictions["cloudRendering"] = "Restricted";
    restrictions["cloudRenderingReservationMessage"] = reason;
}

}  // namespace

// Both a missing document and a document without an open version give a default `CloudFile`.
// Callers recognize it by its empty `lineageUrn`.
Ks::CloudService::CloudFile getActiveCloudFile() {
    const Ks::Document* const document = ActiveAssetUtils::getActiveDocument();
    const auto file = document ? Ks::EarlierVersions::openVersion(*document) : nullptr;
    return file ? *file : Ks::CloudService::CloudFile();
}

bool isActiveDesignUploading() {
    const auto file = getActiveCloudFile();
    return !file.lineageUrn.empty() && file.isUploading();
}

Ks::IString whyOtherInCloud() {
    namespace Versions = Ks::EarlierVersions;
    // The order of the conditions matters: the null check must come first, and the components are
    // looked at only for a cloud design that isn't itself an earlier version. One earlier
    // component is enough to go on.
    const Ks::Document* const document = ActiveAssetUtils::getActiveDocument();
    // An earlier version is rendered with the components that it shows.
    if (!document || !document->isCloud() || Versions::isEarlier(Ks::ToHString(document->url())) ||
        std::ranges::none_of(Versions::shownNow(*document),
                             [](const auto& component) { return Versions::isEarlier(component.second); }))
        return {};
    // Decides only which remedy the user is told about. In both cases, the returned text blocks
    // cloud rendering through `fillReservationRestrictions`.
    if (!Versions::isBesideWorkingCopy(Ks::toPath(document->path())))
        return localizedString("CloudRenderOlderComponents",
                               "Components of this design have newer versions. To render it in the cloud, "
                               "use Update References first.");
    return localizedString("CloudRenderNotLatest",
                           "This is not the latest state, since its components were changed. To render it in "
                           "the cloud, use Save As Latest or Save As first.");
}

// Has three outcomes. If the upload ends, the result is true as long as the caller still wants it.
// If `isWanted` turns false, for example after 10 seconds, the wait ends early and returns false
// without an alert. After 2 * 60,000 ms, the alert appears and the result is false.
bool waitForDocumentUpload(const std::filesystem::path& file, const std::function<bool()>& isWanted) {
    constexpr int minutes = 2;
    const CloudFileStore* const store = CloudFileStore::get();
    // The wait also ends when the caller loses interest, so `isWanted` is asked once more to tell
    // this from a finished upload. It can be called many times and should be quick.
    if (Ks::waitFor([&] { return !isWanted() || !store->isDocumentUploading(file); }, minutes * 60'000))
        return isWanted();
    showAlert(
        localizedString("NimboRenderCmd_E59", "Failed to upload %1% in %2% minutes.", Ks::ToIString(file),
                        minutes),
        localizedString("NimboRenderCmd_E58", "Upload configuration document timeout, try render later."));
    return false;
}

bool isOnline() {
    return Ks::OfflineFileCache::get()->isOnline();
}

Ks::HString getTenantId() {
    const auto tenant = Ks::CloudBrowser::Browser::get()->currentTenant();
    return tenant ? tenant->tenantId() : Ks::HString();
}

Ks::HString getUserId() {
    Ks::IString id;
    Ks::BaseAuth::globalInstance()->getUserId(id);
    return Ks::ToHString(id);
}

Ks::HString getAuthToken() {
    Ks::HString token;
    Ks::BaseAuth::globalInstance()->getAccessToken(token);
    return token;
}

void fillUserInfo(const Ks::JSONRef& user) {
    user["UserId"] = getUserId();
    user["UserUUID"] = getUserId();
}

void fillStorage(const Ks::JSONRef& request) {
    request["wip_uri"] = Ks::LoquoUtilities::baseWipServiceUri({});
    request["acm_namespace"] = Ks::ApplicationOptions::tryGet(L"wipContext");
}

// Helpers get a nested member such as `context["userInfo"]` and write straight into it, so nothing
// has to be copied back.
void fillContext(const Ks::JSONRef& context) {
    fillSettingsProvider(context["settingsProvider"]);
    fillUserInfo(context["userInfo"]);
    context["connectionStatus"] = isOnline() ? "Online" : "Offline";
    fillReservationRestrictions(context["reservationRestrictions"]);
    context["isBrightwaterEnabled"] = Ks::Utility::isBrightwaterOptInEnabledHub();
    // The page finds "design" even if the active design isn't in a project. It is then an object
    // without "designId" and "version", which are only set together.
    context["design"].makeEmptyObject();
    if (const auto file = getActiveCloudFile(); !file.lineageUrn.empty()) {
        context["design"]["designId"] = file.lineageUrn;
        context["design"]["version"] = file.versionNumber;
    }
    context["tenantId"] = getTenantId();
}

// An empty view counts as no view, because `cameraToJson` divides by the height of the result.
std::optional<QSize> computeRenderImageSize() {
    const GraphicsView* const view = SceneUtilities::getActiveAssetGraphicView();
    if (!view || view->size().isEmpty())
        return {};
    return framedSize(view->size(), view->camera());
}

// Checks everything that can be missing before the first write, so that a failure leaves `json` as
// it was.
bool cameraToJson(const Ks::Scene::Camera& camera, const Ks::JSONRef& json) {
    using Ks::BatchRender::writeVector;
    const auto* const settings = Ks::CommonData::CommonDataAssetSettings::of(ActiveAssetUtils::asset());
    const auto size = computeRenderImageSize();
    if (!settings || !size)
        return false;
    // Rotates from the up and front directions of this design to those of the scene. Directions
    // and points must all go through the same matrix, or the camera would no longer match its
    // target.
    const DrGeMatrix3d aligned = Ks::BatchRender::sceneAlignment(settings->sceneUp(), settings->sceneFront());
    json["Units"] = "centimeter";
    // "At" holds the viewing direction, not a point. The point that the camera looks at is written
    // to "Target".
    writeVector(json["View"]["At"], aligned * camera.direction());
    writeVector(json["View"]["Eye"], (aligned * camera.position()).asVector());
    writeVector(json["View"]["Up"], aligned * camera.parameters().upright());
    writeVector(json["Target"], (aligned * camera.target()).asVector());

    const Ks::Scene::Projection projection(camera.parameters(), {size->width(), size->height()});
    // The width of the picture at distance 1 for a perspective camera, or its plain width for an
    // orthographic one.
    const double width = projection.pixelSize(1) * size->width();
    json["Projection"]["isOrthographic"] = !projection.isPerspective();
    // In perspective, the extent is the full horizontal angle in radians. A width of 2 at distance
    // 1 gives 2 * atan(1), about 1.57 or 90 degrees. An orthographic width of 30 stays 30.
    json["Projection"]["Extent"] = projection.isPerspective() ? 2 * std::atan(width / 2) : width;
    // Both values are needed for depth of field, so neither is written if one of them is zero.
    if (camera.focalDistance() > 0 && camera.lensRadius() > 0) {
        // The aperture is a diameter: a lens radius of 0.5 gives 1.
        json["Aperture"] = 2.0 * camera.lensRadius();
        json["FocalDistance"] = double(camera.focalDistance());
    }
    // The cast prevents an integer division, which would turn 1920 / 1080 into 1 instead of about
    // 1.78.
    json["AspectRatio"] = double(size->width()) / size->height();
    return true;
}

Ks::Status saveSPDFile(const std::filesystem::path& file) {
    const Ks::Asset* const design = ActiveAssetUtils::asset();
    return design ? Ks::BatchRender::SceneFile::save(*design, file)
                  : Ks::StatusCode::makeError(L"No design is open.");
}

// The option "RaasServer" takes precedence over the address that the render service supplies.
Ks::HString getRaasServer() {
    Ks::IString server;
    return Ks::ApplicationOptions::tryGet(L"RaasServer", server) ? Ks::ToHString(server)
                                                                 : Ks::BatchRender::RenderService::address();
}

// `path` is appended to the server address as it is, so it must bring its own leading slash, as in
// `askService`. Without a body, the method is left at the default of the request.
Ks::HTTPRequest raasRequest(const Ks::HString& path, const std::optional<Ks::JSONNode>& body) {
    Ks::HTTPRequest request;
    request.setURL(getRaasServer() + path);
    request.setAuthType(Ks::HTTPRequest::AuthType::user);
    request.setTimeout(8000);
    request.setHeader("Accept", "application/json");
    // Without a current tenant, the header is left out rather than sent empty.
    if (const Ks::HString tenant = getTenantId(); !tenant.empty())
        request.setHeader("x-vrh-tenant-id", tenant);
    if (body) {
        request.setMethod(Ks::HTTPRequest::Method::post);
        request.setHeader("Content-Type", "application/json");
        request.setData(body->stringify());
    }
    return request;
}

// Every kind other than `uploading` gets the request to save the design first.
void showRenderMessage(RenderMessage kind) {
    MessageBox box;
    if (kind == RenderMessage::uploading) {
        const Ks::Document* const document = ActiveAssetUtils::getActiveDocument();
        box.icon(MessageBox::warningIcon);
        box.title(localizedString("lclzDesignIsUploadingTitle", "Cannot render while uploading"));
        // Without an active document, the name is left empty and the rest of the sentence is still
        // shown.
        box.text(
            L"<b> " + (document ? Utils::shownName(document) : L"") + L" </b>" +
            localizedString("lclzDesignIsUploadingDescription",
                            " is being uploaded.<br><br> <b> Render </b> will be available once the upload "
                            "has complete."));
    } else {
        box.text(localizedString("lclzSaveNewDesign",
                                 "You need to save your design before using the Render tool."));
    }
    box.show();
}

void showAlert(const Ks::IString& message, const Ks::IString& details) {
    AssetSession* const session = ActiveAssetUtils::assetSession();
    auto error = Ks::StatusCode::makeError(message);
    error.setLongMessage(details);
    // Must come before the push, or the new alert would be cleared together with the old ones.
    AlertMessage::clearAllAlerts(session);
    AlertMessage::pushAlert(session, error);
}

void showNotification(const Ks::IString& title, const Ks::IString& text) {
    NotificationMsgBoard::get()->displayNotification({}, sanitizeName(title), {}, sanitizeName(text));
}

// Collects the names in a set, so that each is listed once and in sorted order: ten bodies with
// two imported appearances give two names.
bool warnLegacyMaterials() {
    std::set<Ks::IString> legacy;
    for (const Ks::PlacedBody& solid : Ks::visibleBodies(ActiveAssetUtils::asset())) {
        if (Ks::Scene::Appearance::isImported(*solid.body))
            legacy.insert(solid.body->appearance());
    }
    if (legacy.empty())
        return false;
    Ks::IString names;
    for (const Ks::IString& name : legacy)
        names += (names.empty() ? L"" : L", ") + name;
    const Ks::IString text = localizedString(
        "lclzLegacy",
        "The current design contains imported materials, which are not supported for local rendering at this "
        "time. Please replace them or use cloud rendering instead.\n\n%1%",
        names);
    MessageBox box;
    // The line breaks are inserted after `sanitizeName`, because in the other order the `<br>`
    // tags would pass through it as well.
    box.text(Ks::toQString(sanitizeName(text)).replace('\n', "<br>").toStdWString());
    box.show();
    return true;
}

// Sets the theme as global variables before the page's own scripts run. This takes effect at the
// next load only; a page that is already open learns of a new theme through the event from
// `RenderPage::sendUiTheme`.
void injectTheme(WebBrowser& browser) {
    const auto* const view = qobject_cast<QWebEngineView*>(browser.getQWidget());
    if (!view)
        return;
    QWebEngineScript script;
    script.setName("NimboRenderLoomisTokens.js");
    script.setSourceCode(
        QString("window.korvaneLoomisThemeName='%1';window.korvaneLoomisBackgroundColor='%2';")
            .arg(Ks::toQString(Ks::ThemeUtility::getThemeName(Ks::BootstrapOptionGroup::get()->theme())),
                 Theme::get()->color("surface").name()));
    // The page's scripts can see the variables only if they are set in the same world.
    script.setWorldId(QWebEngineScript::MainWorld);
    script.setInjectionPoint(QWebEngineScript::DocumentCreation);
    QWebEngineScriptCollection& scripts = view->page()->scripts();
    // A script collection accepts several scripts of the same name, so without this loop each
    // change of theme would add one more. `find` returns a separate list, which stays valid during
    // the removal.
    for (const QWebEngineScript& old : scripts.find(script.name()))
        scripts.remove(old);
    scripts.insert(script);
}

// Creates the label at the first call and reuses it later. The parent owns it and must not be
// null.
void showWaitingWidget(QWidget* parent, bool visible) {
    auto* const known = parent->findChild<QWidget*>(waitingWidgetName);
    (known ? known : new QTWaitingWidget(parent))->setVisible(visible);
}

}  // namespace Ku::Commands::NimboRenderUtility
