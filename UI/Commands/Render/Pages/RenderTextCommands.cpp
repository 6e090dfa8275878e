/*
 * Defines text commands of the group "Render": three switches, whose state other code reads
 * through the NimboRenderUtility functions at the end, and uploadSPD, which brings the active
 * design to the render service. The upload first checks that the scene would match a stored
 * version. It then saves the scene to a temporary file, registers the version, asks for storage
 * addresses, uploads the file and reports it complete. The first failure ends the run.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/PictureChecks.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Commands/Render/Pages/NimboRenderUtility.h"
#include "UI/Commands/Support/AddInMember.h"

namespace Ku::Commands {

using namespace NimboRenderUtility;

namespace {

const Ks::TextCommandSubjectArea area{"Render", "Commands for Cloud rendering manually"};

/// A switch that keeps its state until the add-in is unloaded.
class Switch : public Ks::TextCommand {
public:
    Switch(const char* name, const Ks::HString& usage, const wchar_t* label, bool on)
        : TextCommand("Render", name, usage + " [/off | /on ]"), isOn(on), label_(label), isOnAtFirst_(on) {}

    // /on wins over /off, and without a flag the state stays as it is, so a bare call just reports
    // it. If the switch is on, /off gives false || (true && false), which is off; both flags
    // together give on.
    Ks::TextCommandResult execute(const Ks::TextCommandParameters& parameters) const override {
        isOn = parameters.hasFlag("on") || (isOn && !parameters.hasFlag("off"));
        return {0, label_ + (isOn ? L"on" : L"off")};
    }

    void reset() const { isOn = isOnAtFirst_; }

    // Mutable because execute() is a const override and the switches themselves are const objects,
    // yet execute() and reset() must change it.
    mutable bool isOn;

private:
    const Ks::IString label_;
    const bool isOnAtFirst_;
};

const Switch legacyMaterials{"LegacyMaterials", "Allow legacy materials in local rendering",
                             L"Allow legacy materials: ", true};
const Switch renderUnsaved{"RenderUnsaved", "Allow Local Render Of Unsaved Files",
                           L"Allow Local Render Of Unsaved Files: ", false};
const Switch verboseMode{"VxVerboseMode", "VX component verbose mode", L"VX component verbose mode: ", false};

/// Resets the switches whenever the add-in is loaded, since tests load it several times in one process.
struct RenderSwitches {
    RenderSwitches() {
        // A new switch must be added to this list too, or it keeps its last state when the add-in
        // is loaded again in the same process.
        for (const Switch* each : {&legacyMaterials, &renderUnsaved, &verboseMode})
            each->reset();
    }
};
KU_ADDIN_MEMBER(RenderSwitches);

/// Returns an invalid node if the request has failed.
Ks::JSONNode ask(const Ks::HTTPRequest& request) {
    const Ks::HTTPResponse response = Ks::HTTPClient().Execute(request);
    return Ks::JSONNode(response.isOk() ? response.getData() : Ks::HString());
}

/// Registers the version with the render service. Returns its number there, or 0 or less after a failure.
int createSPDGallery(const Ks::CloudService::CloudFile& design) {
    const Ks::JSONNode gallery;
    gallery["designId"] = design.lineageUrn;
    gallery["designName"] = design.name;
    gallery["lineageUrn"] = design.lineageUrn;
    gallery["version"] = design.versionNumber;
    gallery["file"] = design.versionUrn;
    gallery["urn"] = design.versionUrn;
    gallery["extension"] = "v3d";
    gallery["user"] = getUserId();
    fillStorage(gallery);
    gallery["consumer"] = "Veltra Commercial";
    const Ks::JSONNode answer = ask(raasRequest("/gallery/create", gallery));
    // The caller takes any number below 1 as a failure, so a SourceId of 0 counts as one, just
    // like the -1 for an unsuccessful answer.
    return answer["Success"].asBool() ? answer["SourceId"].asInt() : -1;
}

// Uploads the scene with a PUT to one address, then reports it under another, finalSPDUrl. The
// status is sent only after a successful upload, since it declares the translation complete. False
// doesn't tell which of the two requests has failed.
bool putFileAndUpdateRaas(const Ks::JSONNode& addresses, const std::filesystem::path& scene, int renderId) {
    Ks::HTTPRequest upload;
    upload.setURL(addresses["uploadSPDUrl"].asHString());
    upload.setMethod(Ks::HTTPRequest::Method::put);
    upload.setFilePath(scene);
    upload.setTimeout(8000);
    if (!Ks::HTTPClient().Execute(upload).isOk())
        return false;
    const Ks::JSONNode status;
    status["raasid"] = renderId;
    status["user"] = getUserId();
    status["status"] = "complete";
    status["views"] = Ks::JSONNode(R"(["TOP", "LEFT"])");
    status["desturl"] = addresses["finalSPDUrl"].asHString();
    return Ks::HTTPClient().Execute(raasRequest("/translate/update", status)).isOk();
}

Ks::TextCommandResult uploadSPD(const Ks::TextCommandParameters&) {
    if (!isOnline())
        return {1, L"Only support Online mode"};
    Ks::Document* const document = ActiveAssetUtils::getActiveDocument();
    if (!document)
        return {1, L"No Active document"};
    const auto design = getActiveCloudFile();
    // While a later version is being uploaded, the scene would be stored for the previous version.
    if (isActiveDesignUploading())
        return {1, L"Please wait for design to finish uploading"};
    // Without a version URN there is no stored version to register, and with unsaved work the
    // scene would differ from the version it is registered for.
    if (design.versionUrn.empty() || !Ks::UnsavedWork(document).isEmpty())
        return {1, L"Need to save the document first"};
    // Everybody who renders this version would get the older components.
    if (const Ks::IString reason = whyOtherInCloud(); !reason.empty())
        return {1, reason};

    if (const Ks::Status whole = Ks::MissingXRefUtil::checkPicture(*document); whole.isError())
        return Ks::TextCommandResult(whole);

    // This object must live until the upload is done, since putFileAndUpdateRaas() gets only the
    // path and reads the file from there.
    const Ks::TemporaryFile scene("spd");
    if (const Ks::Status status = saveSPDFile(scene.path()); status.isError())
        return Ks::TextCommandResult(status);
    // The version is registered only once the scene is saved, so a failed export leaves no entry
    // at the service. The number ties the later status update to this entry.
    const int renderId = createSPDGallery(design);
    if (renderId <= 0)
        return {1, L"Problem creating gallery"};
    const Ks::JSONNode addresses = ask(raasRequest("/render/storage"));
    if (!addresses.isValid())
        return {1, L"Problem uploading SPD or updating status"};
    if (!putFileAndUpdateRaas(addresses, scene.path(), renderId))
        return {1, L"Problem uploading or updating translation status"};
    return {0, L"Gallery created, SPD uploaded, and Translation status updated successfully"};
}

const Ks::TextCommandFunction uploadText{
    "Render", "uploadSPD", "Local V3D to SPD translation, and upload to Render Service", "", uploadSPD};

}  // namespace

bool NimboRenderUtility::isLegacyMaterialsAllowed() {
    return legacyMaterials.isOn;
}

bool NimboRenderUtility::isRenderUnsavedAllowed() {
    return renderUnsaved.isOn;
}

bool NimboRenderUtility::isVxVerboseMode() {
    return verboseMode.isOn;
}

}  // namespace Ku::Commands
