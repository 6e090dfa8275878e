/*
 * Runs the dialog in which the user sets up a rendering of the active design, in the cloud or on
 * this computer. startToRender checks the design and opens the page, which then asks for its
 * context, a camera and a description of the design. storeState keeps the user's choices in
 * members, and completeContext hands them out again. For the cloud, the design is saved and
 * uploaded first and the page reports the job afterwards; a local job is exported and dispatched
 * here. The dialog can disappear during an upload, so the waiting code watches it through a
 * guarded pointer.
 */
#include "UI/Commands/Render/Pages/RenderSettingsPage.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/ConfigMembers.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Scene/BatchRender/RenderJob.h"
#include "Platform/Scene/Environments.h"
#include "Platform/Scene/NamedViews.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Commands/CyclonStringsUtils.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Render/Pages/NimboRenderUtility.h"
#include "UI/Commands/Render/RenderAnalytics.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/VersionTexts.h"

#include <QtWidgets/QDialog>

namespace Ku::Commands {

using namespace NimboRenderUtility;
using Ks::ToHString;

namespace {

constexpr const char* galleryHint =
    "Once the rendering is complete, click the thumbnail in the rendering gallery to view the full image.";

// Null if the active design has no such settings. Callers have to test the result before they use
// it.
const Ks::NameView::NamedViews* namedViews() {
    const auto* const settings = Ks::CommonData::CommonDataAssetSettings::of(ActiveAssetUtils::asset());
    return settings ? settings->namedViews() : nullptr;
}

/// Describes the camera of a named view. If there is no view with this name, describes the camera of the
/// canvas.
Ks::HString buildCameraOverride(const Ks::IString& viewName) {
    // Without a canvas or its camera, the answer is an empty text, even if the named view exists.
    const GraphicsView* const view = SceneUtilities::getActiveAssetGraphicView();
    if (!view || !view->camera())
        return {};
    Ks::StrongRef<Ks::Scene::Camera> camera = view->camera();
    // An unknown name leaves `camera` at the camera of the canvas, which is the fallback.
    if (const auto named = namedViews() ? namedViews()->find(viewName) : nullptr) {
        camera = named->camera();
        // Fixed views and the home view give only a direction here: they take the projection of
        // the canvas and are fitted to the bounds of the model. Other named views are described
        // just as they were stored.
        if (named->isFixed() || viewName == Ks::NameView::NamedViews::homeNamedViewName()) {
            camera->toggleProjection(view->camera()->projection());
            camera->fit(view->modelFragment()->bounds(), view->aspect());
        }
    }
    const Ks::JSONNode json;
    return cameraToJson(*camera, json) ? json.stringify() : Ks::HString();
}

/// Saves the design if it has changes. Returns false if it still has changes afterwards.
bool saveForCloudRender(Ks::Document& document) {
    // Without changes no command runs and no notification appears, so a design that is up to date
    // goes straight on.
    if (Ks::UnsavedWork(&document).isEmpty())
        return true;
    showNotification(
        localizedString("NimboRenderCmd_E41", "Saving Document"),
        worded("NimboRenderCmd_E42", "Please wait while latest version of the document is saved.",
               "Please wait while latest change of the document is saved."));
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    // Ties the command to the session of this document, rather than leaving the choice to the
    // context.
    context.addArgument(CommandContext::documentSessionArgumentName(),
                        SessionMgr::documentSession(&document));
    context.addArgument(CyclonStringsUtils::newItemCmdlabelArgument(),
                        localizedString("NimboRenderCmd_E43", "Save for cloud rendering"));
    CommandDefinitionMgr::get()->executeCommand(CyclonStringsUtils::saveCmdKey(), context);
    // Looks at the document instead of a result of the command. This also covers a save that the
    // user has cancelled. It relies on the command having finished when executeCommand returns;
    // the upload may still be running and is awaited separately.
    return Ks::UnsavedWork(&document).isEmpty();
}

/// Returns the design and those of its components that are in projects.
std::vector<Ks::StrongRef<Ks::Document>> storedDesigns(Ks::Document& document) {
    // The strong references keep the documents alive while the caller waits for their uploads.
    std::vector<Ks::StrongRef<Ks::Document>> stored;
    for (Ks::Document* const component : Ks::Utility::getTopologicallySortedChildren(&document)) {
        if (component->isCloud())
            stored.emplace_back(component);
    }
    // The design itself is added without the test for the cloud and comes after its components.
    // buildDesignContext has already made sure that the active design has a stored version.
    stored.emplace_back(&document);
    return stored;
}

/// Waits for the uploads, because the service renders stored versions. For a configured design, the service
/// also generates the configuration.
bool awaitStoredVersions(Ks::Document& document, const QPointer<QDialog>& dialog) {
    if (document.isConfiguredDesign() && isActiveDesignUploading())
        showNotification(
            localizedString("NimboRenderCmd_E56", "Generating configuration"),
            localizedString("NimboRenderCmd_E57", "Please wait while the configuration is being generated."));
    // Tells whether waiting still makes sense. The guarded pointer becomes null when the dialog is
    // destroyed, so it is tested before isVisible. Switching to another design ends the wait as
    // well.
    const auto isWanted = [&] {
        return dialog && dialog->isVisible() && &document == ActiveAssetUtils::getActiveDocument();
    };
    // Waits for one design after the other and stops at the first failure. With two components and
    // the design, three uploads are checked; if the second fails, the third isn't awaited.
    if (std::ranges::all_of(storedDesigns(document), [&](const auto& design) {
            return waitForDocumentUpload(Ks::toPath(design->path()), isWanted);
        }))
        return true;
    // Explains only the case in which the user has left. If an upload fails while the dialog is
    // still open, this message doesn't appear.
    if (!isWanted())
        showNotification(localizedString("CloudRenderNotStarted", "Cloud rendering not started"),
                         localizedString("CloudRenderLeft",
                                         "The settings were closed while the design was being uploaded. "
                                         "Choose Render again."));
    return false;
}

/// Describes the stored version of the design. With `saveFirst`, saves the design before that and waits for
/// its upload. Returns "{}" if there is no stored version or if saving or uploading has failed, and an
/// empty text if the dialog should be closed.
Ks::HString buildDesignContext(bool saveFirst, QPointer<QDialog> dialog) {
    // Holds the document, because saving and waiting can take long enough for the user to close
    // it.
    const Ks::StrongRef<Ks::Document> document = ActiveAssetUtils::getActiveDocument();
    if (!document)
        return {};
    // The version is tested first, so a design that was never stored isn't saved here.
    if (getActiveCloudFile().versionUrn.empty() || (saveFirst && !saveForCloudRender(*document)))
        return "{}";
    // An interrupted or failed wait gives the empty text, on which the handler of
    // "getDesignContext" closes the dialog.
    if (saveFirst && !awaitStoredVersions(*document, dialog))
        return {};
    // Asks for the file again, since saving has created a new version. The values from before the
    // save would describe the old one.
    const auto file = getActiveCloudFile();
    const bool isInProject = std::ranges::all_of(storedDesigns(*document), [](const auto& stored) {
        return Ks::CloudService::lastSaveOf(ToHString(stored->lineageId())).isInProject();
    });
    // Components outside a project stop only a rendering that needs stored versions. Without
    // `saveFirst` the description is still returned, but it has no "version".
    if (saveFirst && !isInProject)
        return "{}";
    const Ks::JSONNode design;
    // A picture of changes that aren't in the project belongs to no version.
    if (isInProject && Ks::UnsavedWork(document.get()).isEmpty())
        design["version"] = file.versionNumber;
    design["designname"] = file.name;
    design["file"] = file.id;
    design["lineage_urn"] = file.lineageUrn;
    design["urn"] = file.versionUrn;
    fillStorage(design);
    design["context"] = "";
    // The stored version shows this configuration, since it was active when the design was saved.
    if (const auto* const table = Ks::ConfigurationTable::of(document.get()); table && table->activeRow())
        design["designConfigId"] = std::to_string(table->activeRow()->id());
    // Creates the array even if there are no named views, so that the page finds an empty list
    // instead of a missing member.
    design["views"].makeEmptyArray();
    for (const auto* view : namedViews() ? namedViews()->views() : std::vector<Ks::NameView::NamedView*>())
        design["views"].push_back(view->name());
    return design.stringify();
}

}  // namespace

implNimboRenderCmdDef::implNimboRenderCmdDef()
    : RenderDialogPage({"NimboRenderCommandJsObjectIdentifier", "RenderSettings.html",
                        localizedString("NimboRenderCmd_E1", "Render Settings Error"),
                        localizedString("NimboRenderCmd_E2", "Render Settings Event Received")}) {
    // Ends the waiting display that startToRender has put over the browser. The browser is tested
    // because the dialog may be gone by then.
    onRequest("sendLoaded", [this](Payload) {
        if (browser())
            showWaitingWidget(browser()->getQWidget(), false);
    });
    onRequest("getCameraOverride", [](Payload view) { return buildCameraOverride(view.asIString()); });
    // Passes a copy of the guarded pointer, which turns null by itself if the dialog is destroyed
    // while the upload is awaited.
    onRequest("getDesignContext", [this](Payload saveFirst) {
        const Ks::HString design = buildDesignContext(saveFirst.asBool(), dialog_);
        if (design.empty())
            close();
        return design;
    });
    onRequest("doStoreState", [this](Payload state) { storeState(state); });
    onRequest("doCloudRender", [this](Payload answer) { noteCloudRender(answer); });
    onRequest("doLocalRender", [this](Payload job) { return startLocalRender(job); });
    onRequest("doOpenUrl", [](Payload url) { Ks::OS::platformShellOpen(url.asIString()); });
    onRequest("doClose", [this](Payload) { close(); });
    CommandEventSource::get()->subscribe(this);
    Ks::OnlineStatusEventSource::get()->subscribe(this);
}

void implNimboRenderCmdDef::startToRender() {
    Ks::Document* const document = ActiveAssetUtils::getActiveDocument();
    // Unless unsaved designs may be rendered, there has to be a stored version. While an upload is
    // running, the user is told so instead of being asked to save.
    if (!document || (!isRenderUnsavedAllowed() && getActiveCloudFile().versionUrn.empty()))
        return showRenderMessage(isActiveDesignUploading() ? RenderMessage::uploading
                                                           : RenderMessage::unsaved);
    // Saving would ask how to store the configurations, so the user has to save before he opens this dialog.
    if (Ks::IConfigMemberUtil::get()->saveState(document, false) >= Ks::IConfigMemberUtil::convert)
        return showRenderMessage(RenderMessage::unsaved);
    // The browser is used only after showDialog has succeeded. The waiting display stays until the
    // page sends "sendLoaded".
    if (showDialog("DialogOfRenderWithCloudRendering",
                   localizedString("lclzCloudRendering1", "Render Settings"), {504, 444}))
        showWaitingWidget(browser()->getQWidget(), true);
}

// Closes the dialog when the user starts other work. Camera commands may run, since the picture
// can show the view of the canvas. Saving is on the list because the dialog itself saves before a
// cloud rendering, and closing it then would make awaitStoredVersions give up.
void implNimboRenderCmdDef::commandPreBegin(CommandEvent& event) {
    static constexpr std::wstring_view harmless[] = {L"SelectCommand", L"CyclonSaveCommand",
                                                     L"VoltariSaveAllCmd", L"SaveLinkedDocsCmd"};
    if (dialog_ && event.command() && event.command()->commandType() == CommandBase::ordinary &&
        !event.commandDefinition()->isInCommandGroup(CommandGroup::CameraGroup) &&
        !std::ranges::count(harmless, event.commandDefinition()->id()))
        close();
}

void implNimboRenderCmdDef::sessionPostActivateForAsset(SessionEvent& event) {
    RenderDialogPage::sessionPostActivateForAsset(event);
    // Reloads the page, since it still offers the named views and other data of the previous design.
    if (browser())
        browser()->reload();
}

// For example, if the canvas gives 1200 x 800 and the user enters a width of 1920, the width stays
// as long as the canvas gives 1200 x 800. Once it gives 1000 x 700, both members take that size
// and the entry is lost. If no size can be computed, 1000 x 750 counts as the size of the view.
void implNimboRenderCmdDef::completeContext(Payload context) {
    // Keeps the size that the user has chosen until the size of the view changes.
    if (const QSize view = computeRenderImageSize().value_or(QSize(1000, 750)); view != lastViewSize_)
        imageSize_ = lastViewSize_ = view;
    // Being offline changes only what the page shows. cloudKernel_ keeps the user's choice, which
    // applies again when the connection is back.
    context["renderer"] = cloudKernel_ && isOnline() ? "cloud" : "local";
    const Ks::JSONRef settings = context["renderSettings"];
    // The words differ by direction: the page is told "best", choices reports "final", and
    // storeState takes each text except "standard" as the final quality.
    settings["quality"] = finalQuality_ ? "best" : "standard";
    settings["localQuality"] = localQuality_;
    settings["localRenderAdvancedSelected"] = localAdvancedSelected_;
    settings["noisereductionmode"] = noiseReductionMode();
    settings["noisereductionpercent"] = noiseReductionPercent_;
    settings["format"] = imageFormat_;
    settings["exposure"] = "Native";
    settings["width"] = imageSize_.width();
    settings["height"] = imageSize_.height();
    context["sceneEnvironment"] = Ks::Scene::IEnvironment::ActiveEnvironmentID();
}

// The state may be partial: a setting that isn't in it keeps its value, and unknown names are
// ignored.
void implNimboRenderCmdDef::storeState(Payload state) {
    for (const Ks::JSONRef& member : state.children()) {
        const Ks::HString name = member.name(), text = member.asHString();
        // Two-way settings are decided by one word, so a kernel other than "LocalVUR" means the
        // cloud. An image format without a known extension is skipped, and the previous format
        // remains. Width and height come as separate members, so a state with only one of them
        // changes just that side.
        if (name == "RenderQuality")
            finalQuality_ = text != "standard";
        else if (name == "LocalRenderQuality")
            localQuality_ = member.asInt();
        else if (name == "LocalRenderAdvancedSelected")
            localAdvancedSelected_ = member.asBool();
        else if (name == "NoiseReductionMode")
            noiseReductionFinalFrame_ = text == "finalframe";
        else if (name == "NoiseReductionPercent")
            noiseReductionPercent_ = member.asInt();
        else if (name == "RenderKernel")
            cloudKernel_ = text != "LocalVUR";
        else if (name == "RenderImageFormat" && !Ks::BatchRender::imageExtensionOf(text).empty())
            imageFormat_ = text;
        else if (name == "RenderResolutionX")
            imageSize_.setWidth(member.asInt());
        else if (name == "RenderResolutionY")
            imageSize_.setHeight(member.asInt());
    }
}

// The attributes that the tracking of cloud and local renderings has in common.
std::map<Ks::HString, Ks::HString> implNimboRenderCmdDef::choices() const {
    return {{"Quality", finalQuality_ ? "final" : "standard"},
            {"ImageWidth", std::to_string(imageSize_.width())},
            {"ImageHeight", std::to_string(imageSize_.height())}};
}

// The page has already sent the job and reports the answer here. The attempt is tracked in either
// case, but the user is told of a start only if the answer has a "JobId".
void implNimboRenderCmdDef::noteCloudRender(Payload answer) const {
    trackRenderEvent("CloudRender", choices());
    if (answer.exists("JobId"))
        showNotification(localizedString("NimboRenderCmd_E51", "Cloud rendering started"),
                         localizedString("NimboRenderCmd_E52", galleryHint));
}

/// Returns "ok", "Legacy" or "SPDConversionError", which the page knows, or else the reason why the job was
/// refused.
Ks::HString implNimboRenderCmdDef::startLocalRender(Payload payload) const {
    // The warning appears only if legacy materials aren't allowed. The rendering stops if
    // warnLegacyMaterials returns true.
    if (!isLegacyMaterialsAllowed() && warnLegacyMaterials()) {
        trackRenderEvent("LocalRenderLegacyMaterialWarning");
        return "Legacy";
    }
    // Checks the job before the scene is exported, so that a refused job costs no export.
    Ks::Status status = Ks::BatchRender::readJob(payload, Ks::JSONNode());
    if (status.isError())
        return ToHString(status.toString());
    showNotification(
        localizedString("NimboRenderCmd_E31", "Preparing local rendering"),
        localizedString("NimboRenderCmd_E32",
                        "Please wait while an image of the document is stored for the local render."));
    const auto design = getActiveCloudFile();
    // Owned here until dispatch takes it over. On an earlier return, the object is destroyed with
    // this scope.
    auto scene = std::make_unique<Ks::TemporaryFile>("spd");
    if (saveSPDFile(scene->path()).isError()) {
        // The version number is tracked as it is, but the identifiers of the design only as
        // hashes.
        trackRenderEvent("LocalRenderSPDConversionError",
                         {{"message", "designVersion: " + std::to_string(design.versionNumber) +
                                          ", versionURN: " + Ks::Analytics::hash_of(design.versionUrn) +
                                          ", lineageURN: " + Ks::Analytics::hash_of(design.lineageUrn)}});
        return "SPDConversionError";
    }

    const Ks::JSONNode job(payload);
    // Writes the noise reduction from the members into the job, over whatever the page has put
    // there.
    const Ks::JSONRef settings = job["Scenes"][0]["Renderings"][0]["ImageInfo"]["Render"];
    settings["NoiseReductionMode"] = noiseReductionMode();
    settings["NoiseReductionPercent"] = noiseReductionPercent_;
    // Completed only if the page has described a stored design. Other jobs have no such object and
    // go on without it.
    if (const Ks::JSONRef stored = job["Scenes"][0]["SceneInfo"]["SourceDesignInfo"]["Wip2"];
        stored.isObject()) {
        stored["VersionUrn"] = design.versionUrn;
        stored["TenantId"] = getTenantId();
    }
    // An empty result means that the job was refused. dispatch then gives the reason in `status`,
    // which is why the variable from the check above is passed on.
    if (Ks::BatchRender::BatchRenderManager::get()
            ->dispatch(std::move(scene), job.stringify(), status)
            .empty())
        return ToHString(localizedString("NimboRenderCmd_E54", "Local rendering failed") + L": " +
                         status.toString());

    showNotification(localizedString("NimboRenderCmd_E33", "Local rendering started"),
                     localizedString("NimboRenderCmd_E34", galleryHint));
    auto attributes = choices();
    // insert doesn't replace existing keys, which is harmless here because choices uses none of
    // these three.
    attributes.insert({{"LocalRenderQuality", std::to_string(localQuality_)},
                       {"NoiseReductionMode", noiseReductionMode()},
                       {"NoiseReductionPercent", std::to_string(noiseReductionPercent_)}});
    trackRenderEvent("LocalRender", attributes);
    return "ok";
}

// Tracks the end of a local rendering. Updates on the progress of a job are left out by the test
// of the status.
void implNimboRenderCmdDef::batchRenderJobUpdateEvent(Ks::BatchRender::BatchRenderJobUpdateEvent& event) {
    const Ks::JSONNode job = event.jobInfoJson();
    const Ks::HString status = job["JobInfo"]["JobStatus"].asHString();
    if (event.type() != "Render" || (status != "Complete" && status != "Canceled"))
        return;
    const auto number = [&](const char* part, const char* name) {
        return std::to_string(job[part][name].asInt());
    };
    // Takes the values from the job and not from the members, because the user may have changed
    // the settings since this job was started.
    trackRenderEvent("LocalRenderCompleted",
                     {{"Quality", job["Render"]["RenderQuality"].asHString()},
                      {"LocalRenderQuality", number("Render", "LocalRenderQuality")},
                      {"ImageWidth", number("ImageParams", "RenderResolutionX")},
                      {"ImageHeight", number("ImageParams", "RenderResolutionY")},
                      {"ImageFormat", job["ImageParams"]["RenderImageFormat"].asHString()},
                      {"JobStatus", status},
                      {"RenderTime", number("JobInfo", "RenderTime")}});
}

}  // namespace Ku::Commands
