#include "UI/Commands/Documents/Save/SaveFileDialog.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/TranscriptObject.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Documents/Save/CyclonNewItem.h"
#include "UI/Commands/Documents/Save/QTSaveFileDestinationOffline.h"
#include "UI/Commands/Documents/Save/QTSaveFileOptions.h"
#include "UI/Commands/Documents/Save/SaveFileRequest.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QPointer>
#include <QtGui/QWindow>
#include <QtWidgets/QApplication>

namespace Ku {

using namespace Ks::CloudBrowser;
using Commands::CyclonNewItemCmdDef;
using Commands::localizedString;
using Intent = SaveDialogSubdialogIntent;

namespace {

/// Returns the id of the item to which the saved file is added as a new version: one with exactly its name
/// and type. Empty if the file becomes a new item, as designs and drawings always do.
Ks::HString existingItem(const SaveFileDialogCloud& cloud) {
    const Ks::HString name = Ks::ToHString(cloud.name), type = Ks::ToHString(cloud.type);
    if (type == "v3d" || type == "v2d" || type == "v2t" || type.empty())
        return {};
    for (const auto& file : cloud.folder->files()) {
        if (file->name() == name && file->extension() == type)
            return file->id();
    }
    return {};
}

void takePlace(SaveQuestion& question, QTSaveFileOptions& panel) {
    question.cloud.folder = panel.getFolder();
    question.cloud.project = panel.getProject();
}

/// Called after the name and the folder are set, since these and the type decide which item gets a new
/// version.
void takeType(SaveQuestion& question, const QTSaveFileOptions& panel) {
    SaveFileDialogCloud& cloud = question.cloud;
    question.fileType = panel.getFileType().toStdWString();
    cloud.type = QTSaveFileOptions::extensionOf(panel.getFileType()).toStdWString();
    if (cloud.chosen && cloud.folder)
        cloud.itemId = existingItem(cloud);
}

/// Copies the user's choices from the dialog to the question.
void takeAnswer(SaveQuestion& question, QTSaveFileOptions& panel) {
    question.local.chosen = panel.isLocalSaveChosen();
    question.cloud.chosen = panel.isCloudSaveChosen();
    question.cloud.partNumber = panel.getPartNumber().toStdWString();
    if (question.replaceAllInstances)
        question.replaceAllInstances = panel.replaceAllInstances();
    if (question.includeDrawings)
        question.includeDrawings = panel.isIncludeDrawingsChecked();
    if (question.includeConfigurationRules)
        question.includeConfigurationRules = panel.isIncludeConfigRulesChecked();
    question.configExport.asConfiguredDesigns = panel.isExportAsConfiguredDesignsChecked();

    if (question.cloud.chosen) {
        takePlace(question, panel);
        question.cloud.name = panel.getEditedName().toStdWString();
    }
    takeType(question, panel);
    if (question.local.chosen)
        question.local.path = Ks::ToIString(panel.getLocalSavePath());
}

void reportExport(const SaveQuestion& question) {
    const bool isLocal = question.local.enabled();
    const std::filesystem::path file = Ks::toPath(question.local.path);
    Ks::Analytics::Report report(L"ExportCommand");
    report.addAttribute(L"fileExt", isLocal && file.has_extension()
                                        ? Ks::ToIString(file.extension()).substr(1)
                                        : question.cloud.type);
    report.addAttribute(L"filename", isLocal ? Ks::ToIString(file.stem()) : question.cloud.name);
    if (question.configExport.type != ConfigExport::none)
        report.addAttribute(L"SubTypes",
                            Ks::ToIString(question.configExport.type == ConfigExport::configuredDesign
                                              ? Ks::CloudFileUtility::ConfiguredDesignSubType
                                              : Ks::CloudFileUtility::ConfigurationSubType));
    Ks::Analytics::trackEvent(report);
}

/// Takes the place that a script has given in the command's arguments. Returns nothing if there is none, and
/// `notPossible` if it can't be used.
std::optional<int> takeScriptedTarget(SaveQuestion& question) {
    if (!question.context)
        return {};
    const CommandContext& context = *question.context;
    const Ks::IString path = context.argumentAsString(CommandContext::pathArgumentName());
    const Ks::IString name = context.argumentAsString(CyclonNewItemCmdDef::itemName());
    const Ks::IString folder = context.argumentAsString(CyclonNewItemCmdDef::parentFolder());
    const Ks::IString label = context.argumentAsString(CyclonNewItemCmdDef::labelArgument());
    const bool isInCloud = !name.empty() && !folder.empty();
    if (path.empty() && !isInCloud)
        return {};
    if (!path.empty()) {
        question.local.path = path;
        question.local.accepted = question.local.chosen = FileDialog::completeTarget(question.local.path);
    }
    if (!isInCloud)
        return question.local.accepted ? SaveFileDialog::confirmed : SaveFileDialog::notPossible;

    SaveFileDialogCloud& cloud = question.cloud;
    Transcript::Object named{Ks::ToHString(folder), Transcript::Object::folder};
    if (Transcript::Object::isPath(folder))
        Transcript::Object::toObject(Ks::ToHString(folder), named.id, named.type);
    cloud.folder = nullptr;
    if (!named.id.empty() && named.type == Transcript::Object::folder)
        Browser::get()->getFolderById(named.id, cloud.folder);
    cloud.chosen = true;
    cloud.accepted = cloud.folder != nullptr;
    if (!cloud.folder) {
        SaveFileDialog::showErrorMessage();
        return SaveFileDialog::notPossible;
    }
    cloud.project = cloud.folder->group();
    cloud.name = name;
    if (!label.empty())
        cloud.description = label;
    // If the script gives no type, takes the one that the dialog would show at first.
    if (cloud.type.empty())
        takeType(question, *QTSaveFileOptions::create(question));
    else
        cloud.itemId = existingItem(cloud);
    return SaveFileDialog::confirmed;
}

int askOffline(SaveQuestion& question) {
    QTSaveFileDestinationOffline dialog;
    dialog.proposeName(Ks::toQString(question.name));
    if (dialog.doModal() == 0)
        return dialog.isCancelled() || !question.offerDontSave ? SaveFileDialog::cancelled
                                                               : SaveFileDialog::dontSave;
    // This dialog doesn't ask about drawings.
    question.includeDrawings.reset();
    SaveFileDialogCloud& cloud = question.cloud;
    cloud.accepted = cloud.chosen = true;
    // If the user has entered no name, the dialog returns the date and time, which can contain these
    // characters.
    cloud.name = QString(dialog.fileName()).replace('/', '_').replace(':', '_').toStdWString();
    cloud.folder = dialog.rootFolder();
    cloud.project = cloud.folder ? cloud.folder->group() : nullptr;
    return cloud.folder ? SaveFileDialog::confirmed : SaveFileDialog::notPossible;
}

/// Returns the result at once if a script has given the place, if no dialog is wanted, or after the small
/// dialog for offline work. Otherwise returns nothing, and the folder browser has to be shown.
std::optional<int> answerAtOnce(SaveQuestion& question) {
    SaveFileDialogCloud& cloud = question.cloud;
    SaveFileDialogLocal& local = question.local;
    if (!Ks::Utility::appStreamHasLocalStorageAccess() && cloud.intent == Intent::optional) {
        cloud.intent = Intent::always;
        local.intent = Intent::notOffered;
    }
    if (const auto result = takeScriptedTarget(question)) {
        if (question.isExport && result == SaveFileDialog::confirmed)
            reportExport(question);
        return result;
    }
    if (!question.show) {
        const auto panel = QTSaveFileOptions::create(question);
        panel->loadProjectList();
        takePlace(question, *panel);
        cloud.accepted = local.accepted = true;
        return SaveFileDialog::confirmed;
    }
    if (QTSaveFileDestinationOffline::isInUse() && !Browser::get()->isOnline() &&
        local.intent == Intent::notOffered && question.filters.empty())
        return askOffline(question);
    return {};
}

/// Reads the answer from a dialog that was closed.
int onFileExport(SaveQuestion& question, QTSaveFileOptions& panel, int result) {
    question.cloud.accepted = question.local.accepted = result == QDialog::Accepted;
    if (result != QDialog::Accepted)
        return panel.isCanceled() ? SaveFileDialog::cancelled : SaveFileDialog::dontSave;

    takeAnswer(question, panel);
    if (question.cloud.chosen && !question.cloud.folder) {
        SaveFileDialog::showErrorMessage();
        return SaveFileDialog::notPossible;
    }
    if (question.context && Ks::TranscriptMgr::get()->recording() && question.local.enabled())
        question.context->addArgument(CommandContext::pathArgumentName(), question.local.path);
    if (question.isExport)
        reportExport(question);
    return SaveFileDialog::confirmed;
}

Ks::Status dismiss(const SaveFileRequest& request, int result) {
    return request.dismiss(result == SaveFileDialog::confirmed ? "OK" : "KO", request.question);
}

/// Shows the dialog without waiting for it. The connected function keeps the dialog and its request alive
/// until the dialog is closed or the program ends.
void showNonBlocking(const std::shared_ptr<SaveFileRequest>& request) {
    static std::map<std::pair<const Ks::Document*, Ks::IString>, QPointer<QTSaveFileOptions>> panels;
    QPointer<QTSaveFileOptions>& shown = panels[{request->question.document, request->question.title}];
    // If the same dialog is already open for this design, brings it to the front.
    if (shown && shown->isVisible()) {
        shown->raise();
        shown->activateWindow();
        return;
    }
    auto* const owner = new QObject(QCoreApplication::instance());
    const auto panel = QTSaveFileOptions::create(request->question);
    shown = panel.get();
    QObject::connect(
        panel.get(), &QDialog::finished, owner,
        [request, panel, owner](int result) {
            const Ks::Status status = dismiss(*request, onFileExport(request->question, *panel, result));
            if (status.isError() && !status.reported())
                MessageBox::error(Ks::Strings::sanitizeName(status.toString()));
            owner->deleteLater();
        },
        Qt::QueuedConnection);
    QObject::connect(QCoreApplication::instance(), &QCoreApplication::aboutToQuit, owner,
                     &QObject::deleteLater);
    panel->setModal(false);
    // Keeps the dialog above the window in which the user goes on working.
    if (const QWidget* const window = QApplication::activeWindow(); window && panel->winId())
        panel->windowHandle()->setTransientParent(window->windowHandle());
    panel->show();
}

}  // namespace

int SaveFileDialog::saveDialog(SaveQuestion& question) {
    if (const auto result = answerAtOnce(question))
        return *result;
    const auto panel = QTSaveFileOptions::create(question);
    return onFileExport(question, *panel, panel->doModal());
}

Ks::Status SaveFileRequestUI::tryToProcess(const std::shared_ptr<SaveFileRequest>& request) {
    SaveQuestion& question = request->question;
    question.context = &request->context;
    if (request->exportOptionsCallback)
        question.callback = &*request->exportOptionsCallback;
    // A script has given its answers before, and needs the result at once.
    if (ScriptedAnswers::get()->automated())
        return dismiss(*request, SaveFileDialog::saveDialog(question));
    if (const auto result = answerAtOnce(question))
        return dismiss(*request, *result);
    showNonBlocking(request);
    return {};
}

int SaveFileDialog::getFileNameAndProject(CloudPlace& place) {
    SaveQuestion question;
    question.title = place.title;
    question.name = place.name;
    question.show = place.show;
    question.offerDontSave = place.offerDontSave;
    question.offerPartNumber = place.offerPartNumber;
    question.document = place.document;
    question.configurationId = place.configurationId;
    if (place.offerDrawings)
        question.includeDrawings = QTFolderBrowser::lastIncludeDrawings();
    if (place.offerConfigurationRules)
        question.includeConfigurationRules = true;
    SaveFileDialogCloud& cloud = question.cloud;
    cloud.folder = place.folder ? place.folder
                                : Browser::get()->getCachedFolderById(Ks::ToHString(place.relatedLocation));
    cloud.name = place.name;
    cloud.assetType = place.assetType;
    cloud.partNumber = place.partNumber;

    const int result = saveDialog(question);
    if (result != confirmed)
        return result;
    place.name = cloud.name;
    place.folder = cloud.folder;
    place.partNumber = cloud.partNumber;
    if (!cloud.type.empty())
        place.extension = cloud.type;
    place.includeDrawings = question.includeDrawings.value_or(false);
    place.includeConfigurationRules = question.includeConfigurationRules.value_or(false);
    return result;
}

void SaveFileDialog::importPicture(const std::filesystem::path& file, SaveQuestion question,
                                   Ks::Status& status) {
    const bool replaces = question.cloud.name != QTSaveFileOptions::proposedName(question);
    if (!replaces)
        question.cloud.itemId.clear();
    Ks::CloudService::CloudFileStore::get()->importDocument(file, question.cloud.importDocumentArgs(), status,
                                                            replaces);
}

void SaveFileDialog::showErrorMessage() {
    MessageBox::error(
        localizedString(
            "SaveFileErrText",
            "Cannot save file because Veltra cannot connect to a required service in this session."),
        localizedString("SaveFileErrTitle", "Cannot Save"));
}

}  // namespace Ku
