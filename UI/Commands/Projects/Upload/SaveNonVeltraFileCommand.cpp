#include "Platform/Base/Paths.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Test/UnitTest.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/AssetTypeIdentifiers.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/Imports.h"
#include "UI/Client/Dialogs/LabelDescriptionDialog.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Commands/Documents/CloudBrowserUtilities.h"
#include "UI/Commands/Documents/Save/CyclonNewItem.h"
#include "UI/Commands/Documents/Save/SaveFileDialog.h"
#include "UI/Commands/Projects/Jobs/QTJobManagerDlg.h"
#include "UI/Commands/Support/Cancelled.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

using Ks::IString;

bool isInteractive() {
    return !Ks::UnitTestMgr::runningTests() && !Ks::TranscriptMgr::get()->replaying();
}

bool checkIfFileIsPresent(const CloudPlace& place, const std::filesystem::path& file) {
    return place.folder && std::ranges::any_of(place.folder->files(), [&](const auto& item) {
               return Ks::ToIString(item->name()) == place.name &&
                      (item->extension().empty() ? "" : "." + item->extension()) == file.extension();
           });
}

/// Asks the user for a folder and a name, and proposes the name of the file. Without `show`, uses both the
/// folder that the dialog would open with and this name.
bool askForPlace(CloudPlace& place, const std::filesystem::path& file, const IString& title, bool show) {
    const IString stem = Ks::ToIString(file.stem());
    place = {.title = title, .name = stem, .show = show, .assetType = Ks::ToIString(Ks::nonCadAssetType)};
    const bool confirmed = SaveFileDialog::getFileNameAndProject(place) == SaveFileDialog::confirmed;
    if (!show)
        place.name = stem;
    // The service adds the extension, which the user may have entered too.
    if (const auto name = Ks::toPath(place.name); name.extension() == file.extension())
        place.name = Ks::ToIString(name.stem());
    return confirmed && place.folder;
}

/// Takes the place that the user has chosen for a recording. Returns false if there is none.
bool takeRecorded(const CommandContext& context, CloudPlace& place) {
    place.name = context.argumentAsString(CyclonNewItemCmdDef::itemName());
    place.folder = Ks::CloudBrowser::Browser::get()->getCachedFolderById(
        Ks::ToHString(context.argumentAsString(CyclonNewItemCmdDef::parentFolder())));
    return place.folder && !place.name.empty();
}

void saveFile(const CommandContext& context, Ks::Status& status) {
    const auto cancel = [&status] {
        status += cancelledByUser();
        // Not recorded, since a replay would save the file without a question.
        CommandTranscript::drop();
    };
    if (!Ks::CloudBrowser::Browser::get()->isOnline())
        return status.addError(
            localizedString("ErrorInNetworkConnectivity", "Error In Network Connectivity"));
    std::filesystem::path file = Ks::toPath(context.argumentAsString("FilePath"));
    if (Ks::TranscriptMgr::get()->replaying() || Ks::TranscriptMgr::get()->recording())
        Ks::Test::TestMgr::get()->toAbsolutePath(file);
    if (std::error_code error; !is_regular_file(file, error))
        return status.addError(localizedString("InvalidFilePath", "Invalid file Path or File Missing"));

    // "Save" doesn't ask for a folder if the current one already has the file.
    CloudPlace place;
    const bool saveAs = context.argumentAsString("NonVeltraFileCommandType") == L"Save As";
    const IString title = saveAs ? localizedString("SaveAs", "Save As") : localizedString("Save", "Save");
    const bool isKnown = takeRecorded(context, place) || (!saveAs && askForPlace(place, file, title, false) &&
                                                          checkIfFileIsPresent(place, file));
    if (!isKnown && !askForPlace(place, file, title, isInteractive()))
        return cancel();
    const IString usual = localizedString("UserSavedDescription", "User Saved");
    IString description;
    if (checkIfFileIsPresent(place, file) && isInteractive() &&
        !LabelDescriptionDialog::getDescriptionForLabel(description, usual, {}))
        return cancel();
    CommandTranscript::addArgument(CyclonNewItemCmdDef::itemName(), place.name);
    CommandTranscript::addArgument(CyclonNewItemCmdDef::parentFolder(), Ks::ToIString(place.folder->id()));

    const auto request = std::make_shared<Ks::JSONNode>();
    (*request)["type"] = file.extension().string();
    (*request)["description"] = description.empty() ? usual : description;
    (*request)["CyclonAssetType"] = Ks::CloudFileUtility::nonCADAssetTypeIdentifier;
    (*request)["projectId"] = place.folder->projectId();
    (*request)["parentFolder"] = place.folder->id();
    (*request)["itemName"] = place.name;
    status += Ks::GenericFileUploader::uploadDocument(file, request);
    if (isInteractive())
        return;
    if (auto* const jobs = QTJobManagerDlg::get())
        jobs->closeUI();
    CloudBrowserUtilities::waitForUploadToComplete();
}

}  // namespace

/// Saves a file of another program to a project without translating it.
struct CyclonSaveNonVeltraFileCmdDef : SimpleCommand {
    CyclonSaveNonVeltraFileCmdDef()
        : SimpleCommand(
              {.id = "CyclonSaveNonVeltraFileCommand",
               .name = localizedString("CyclonSaveNonVeltraFileCommand", "SaveNonVeltra"),
               .textCommand = {"CyclonSaveNonVeltraFileCmd", "Save non-Veltra file command", "<file> <kind>",
                               [](const Ks::TextCommandParameters& parameters, CommandContext& context) {
                                   context.addArgument("FilePath", parameters[0]);
                                   context.addArgument("NonVeltraFileCommandType", parameters[1]);
                               }},
               .run = saveFile}) {}
};
KU_ADDIN_MEMBER(CyclonSaveNonVeltraFileCmdDef);

}  // namespace Ku::Commands
