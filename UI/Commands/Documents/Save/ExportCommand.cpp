/*
 * Exports a design to a local file, to a cloud folder, or both. exportDesign checks that there is
 * something to export, fills in the question and hands a request to the dialog code. The answer
 * comes back through the dismiss callback, which runs exportTo and, after success, record.
 * exportTo saves pending changes if an archive was chosen, and write then picks the format from
 * the path. The design can change or be closed while the dialog is open, so the request listens to
 * document events and exportTo checks again that the design is open.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Archives/ExportedDistributedDesignFile.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/Imports.h"
#include "Platform/Data/Cloud/PictureChecks.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/Translator.h"
#include "Platform/Data/Documents/Triangles.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Scene/UsdzFile.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Commands/Documents/CommandDocument.h"
#include "UI/Commands/Documents/Save/CyclonNewItem.h"
#include "UI/Commands/Documents/Save/FileNotice.h"
#include "UI/Commands/Documents/Save/QTSaveFileOptions.h"
#include "UI/Commands/Documents/Save/SaveFileRequest.h"
#include "UI/Commands/Support/Cancelled.h"
#include "UI/Commands/Support/CommandRun.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

using Archive = Ks::ExportedDistributedDesignFile;
namespace UsdzFile = Ks::Scene::UsdzFile;

// A design outside the cloud counts as never saved, even if it has no pending changes. The dirty
// flag matters for cloud designs only.
FileExportOptionsCallback::eCallbackContext stateOf(const Ks::Document* document) {
    if (!document->isCloud())
        return FileExportOptionsCallback::neverSaved;
    return document->isDirty() ? FileExportOptionsCallback::pendingChanges
                               : FileExportOptionsCallback::savedDesign;
}

/// The request for the export dialog. The user can go on working while the dialog is open, so it has to
/// follow changes of the design.
class ExportRequest : public SaveFileRequest, Ks::DocumentEventSite {
public:
    // The callback object has to exist before the subscription, because the event handlers use it
    // without a check.
    explicit ExportRequest(const Ks::Document* document) : document_(document) {
        exportOptionsCallback.emplace(stateOf(document));
        Ks::DocumentEventSource::get()->subscribe(this);
    }

private:
    // A change and a save are handled alike: the state is worked out afresh. An edit of a saved
    // cloud design gives pendingChanges, and the next save gives savedDesign again.
    void onDocumentChange(Ks::DocumentChangeEvent& event) override { documentSaved(event); }
    void documentSaved(Ks::DocumentEvent& event) override {
        if (event.document() == document_)
            exportOptionsCallback->context(stateOf(document_));
    }
    /// Closes the dialog together with the design. This includes a sign-out, after which the next user must
    /// not see the dialog.
    void documentClosed(Ks::DocumentEvent& event) override {
        // There is no panel while the dialog isn't shown, and then there is nothing to close.
        QDialog* const panel = exportOptionsCallback->getQTSaveFileOptions();
        if (panel && event.document() == document_)
            panel->reject();
    }

    // Not an owning pointer. The dismiss callback that exportDesign stores in the same request
    // holds a strong reference, which keeps the document alive.
    const Ks::Document* const document_;
};

Ks::IString writableTypes() {
    // A set, so that translators with the same identifier add it only once.
    std::set<Ks::HString> identifiers;
    for (const Ks::Translator* translator : Ks::Translator::translators()) {
        if (translator->canSave())
            identifiers.insert(translator->identifier());
    }
    Ks::TranslatorFileRecognizer recognizer;
    recognizer.recognize(identifiers);
    return recognizer.fileFilter() + L";;" + UsdzFile::filter + L";;" + Archive::filter();
}

// Arguments of a recorded export, with what the user has chosen in the dialog.
constexpr const char* typeArgument = "ExportType";
// This argument and the next one count by being present, not by their value. configExportOf turns
// them into the initial choices of the dialog, and record writes them with the value 1.
constexpr const char* configurationArgument = "ActiveConfiguration";
constexpr const char* standardDesignsArgument = "StandardDesigns";

// Works out which configuration choices the dialog offers and how they are preset. The choice
// about components depends on the components alone. The choice between the active configuration
// and the whole configured design needs a table with an active row; without one, the function
// returns early and the type keeps its default.
ConfigExport configExportOf(Ks::Document* document, const CommandContext& context) {
    ConfigExport options;
    options.offerConfiguredDesigns =
        std::ranges::any_of(Ks::Utility::getTopologicallySortedChildren(document),
                            [](const Ks::Document* component) { return component->isConfigMember(); });
    // Configured designs are the preset whenever they are offered. The argument for standard
    // designs can only turn this off.
    options.asConfiguredDesigns =
        options.offerConfiguredDesigns && !context.hasArgument(standardDesignsArgument);
    const auto* const table = document->isConfiguredDesign() ? Ks::ConfigurationTable::of(document) : nullptr;
    if (!table || !table->activeRow())
        return options;
    options.type = context.hasArgument(configurationArgument) ? ConfigExport::activeConfiguration
                                                              : ConfigExport::configuredDesign;
    options.isConfiguredDesign = true;
    options.isConfigurableAssembly = options.offerConfiguredDesigns;
    Ks::DesignState configuration;
    configuration.configuredDesign = document->displayName();
    options.activeConfigurationName = configuration.shownName(table->activeRow()->name());
    return options;
}

// Writes one file and is called once for each place, so an export to both places runs it twice.
// The path alone selects the format: archive first, then USDZ, then the translators.
Ks::Status write(Ks::Document& document, const Ks::IString& path, const ConfigExport& options) {
    QGuiApplication::setOverrideCursor(Qt::WaitCursor);
    const auto restore = qScopeGuard([] { QGuiApplication::restoreOverrideCursor(); });
    // If components are configured and the user wants standard designs, configuredComponents is
    // false || !true, which is false. If nothing was offered, it is false || !false, which is
    // true.
    if (const Archive archive(Ks::toPath(path)); archive.isValid())
        // Without configured components, there was no choice. What a drawing or derived design comes from
        // keeps its table then.
        return archive.write(
            document, {.configuredComponents = options.asConfiguredDesigns || !options.offerConfiguredDesigns,
                       .activeConfiguration = options.type == ConfigExport::activeConfiguration});
    // Both checks run before the status is tested, so the user learns of both problems at once.
    // Archives have returned above and don't pass through here.
    Ks::Status status = Ks::MissingXRefUtil::checkPicture(document);
    status += Archive::checkAccess(document);
    if (status.isError())
        return status;
    if (UsdzFile::isNamed(Ks::toPath(path)))
        return UsdzFile::write(*document.activeAsset(), Ks::toPath(path));
    // No translator for the path means an unknown kind of file, which is reported together with
    // the path.
    if (const Ks::Translator* translator = Ks::TranslatorFileRecognizer().translator(path))
        translator->save(document.activeAsset(), path, status);
    else
        status.addError(
            localizedString("ExportUnknownType", "Designs can't be exported to files of this kind: ") + path);
    return status;
}

/// Adds the export to Job Status, which can show the user where the file is.
void listAsJob(const Ks::IString& path) {
    // For "out/gear.stl", the name is "gear.stl" and the location is the full path. The job id is
    // built from the path too, so a second export to the same file has the same id.
    const Ks::JSONNode job(R"({"status": "complete", "fileExport": true, "suppressUI": true})");
    job["name"] = Ks::toPath(path).filename().string();
    job["location"] = path;
    Ks::JobManager::Manager::get()->add(std::make_shared<Ks::JobManager::Job>(
        Ks::JobManager::Job::fileExport, "export " + Ks::ToHString(path), job));
    appLog(Ks::LogType::information, L"Exported to " + path);
}

/// Saves the changes before the design is exported to an archive, since the dialog has announced that an
/// archive contains a saved version.
Ks::Status saveChanges(Ks::Document& document, const SaveQuestion& answer) {
    DocumentSession* const session = SessionMgr::documentSession(&document);
    // The file type is the text of a dialog filter, which ends with the extension and a closing
    // bracket, as in "(*.v3z)". An OK status is returned if there is nothing to save or the design
    // can't be saved here, and the export then goes on with the design as it is.
    if (!answer.fileType.ends_with(Archive::extension() + L")") || !document.isDirty() ||
        document.isReadOnly() || !session)
        return {};
    // The save command isn't told which design to save. It runs in the active context, so this
    // design has to be the active one.
    session->activateDocument();
    const Ks::Status status = CommandMgr::getActiveCommandManager(-1)->executeCommand(
        L"CyclonSaveCommand", CommandContext::activeContext(CommandContext::programCode));
    // The command can succeed and still leave the design changed. This counts as a cancellation,
    // so that no archive is written without the changes.
    return status.isOk() && document.isDirty() ? Ks::LongWork::cancelled() : status;
}

Ks::Status exportTo(Ks::Document& document, const SaveQuestion& answer) {
    // The callback's reference keeps the object alive but doesn't keep the design open.
    if (!document.isOpen())
        return Ks::StatusCode::makeError(
            localizedString("ExportClosed", "Nothing was exported, because the design was closed."));
    Ks::Status status = saveChanges(document, answer);
    // The local file comes first. If saving the changes or writing this file fails, the function
    // returns below and nothing is uploaded. If no local file is wanted, the status from
    // saveChanges stands.
    if (status.isOk() && answer.local.enabled() &&
        (status = write(document, answer.local.path, answer.configExport)).isOk()) {
        listAsJob(answer.local.path);
        showFileNotice(localizedString("ExportDone", "Design exported"), answer.local.path);
    }
    if (status.isError() || !answer.cloud.enabled())
        return status;
    // The temporary file is created with the chosen type, because write has nothing but the path
    // to tell the format from.
    const Ks::TemporaryFile file(Ks::ToHString(answer.cloud.type));
    status = write(document, Ks::ToIString(file.path()), answer.configExport);
    return status.isOk()
               ? Ks::GenericFileUploader::uploadDocument(file.path(), answer.cloud.importDocumentArgs())
               : status;
}

/// Records the export after the dialog was answered. The command itself has usually ended before.
void record(const Ks::Document& document, const SaveQuestion& answer) {
    // The line starts with the id of the command. Each argument then adds a space, its name,
    // another space and its quoted value.
    Ks::IString line = L"Commands.Start ExportCommand";
    const auto add = [&line](const Ks::UniqueString* name, const CommandContext::Argument& value) {
        line +=
            L" " + Ks::ToIString(name->name()) + L" " + Ks::Strings::quote(CommandTranscript::typed(value));
    };
    // Names the exported design if the user has gone to another one while the dialog was open.
    if (&document != activeDocument())
        add(CommandContext::documentSessionArgumentName(), SessionMgr::documentSession(&document));
    if (answer.local.enabled())
        add(CommandContext::pathArgumentName(), answer.local.path);
    if (answer.cloud.enabled()) {
        add(CyclonNewItemCmdDef::itemName(), answer.cloud.name);
        add(CyclonNewItemCmdDef::parentFolder(), Ks::ToIString(answer.cloud.folder->id()));
        add(ArgumentName(typeArgument), answer.cloud.type);
    }
    // This choice and the next one are recorded only if they differ from what configExportOf
    // presets, so an absent argument means the preset.
    if (answer.configExport.type == ConfigExport::activeConfiguration)
        add(ArgumentName(configurationArgument), 1);
    if (answer.configExport.offerConfiguredDesigns && !answer.configExport.asConfiguredDesigns)
        add(ArgumentName(standardDesignsArgument), 1);
    CommandTranscript::write(line);
}

void exportDesign(const CommandContext& context, Ks::Status& status) {
    const Ks::StrongRef<Ks::Document> document = commandDocument(context, status);
    if (!document)
        return;
    // Checked before the dialog, so that the user doesn't choose a name and a place in vain.
    const bool hasBodies = !Ks::visibleBodies(document->activeAsset()).empty();
    // A design without visible bodies can still go into an archive if it has links or is
    // configured. The filters below then offer nothing but the archive.
    if (!hasBodies && !document->linkMgr()->hasLinks() && !document->isConfiguredDesign()) {
        status.addError(
            localizedString("ExportNothingVisible", "The design has no visible bodies to export."));
        return;
    }

    // Shared, because the dialog can stay open after this function has returned.
    const auto request = std::make_shared<ExportRequest>(document.get());
    request->context = context;
    // Captures the document but not the request, which owns this callback and would otherwise keep
    // itself alive. Any reason other than "OK" ends without an export.
    request->dismiss = [document](std::string_view reason, const SaveQuestion& answer) {
        if (reason != "OK")
            return cancelledByUser();
        // A status of its own, since the one passed to exportDesign may be gone when the user
        // answers.
        const Ks::Status status = exportTo(*document, answer);
        if (status.isOk())
            record(*document, answer);
        return status;
    };
    SaveQuestion& question = request->question;
    question.title = localizedString("ExportCaption", "Export");
    question.name = Ks::DesignStates::get()->shownName(*document);
    question.filters = hasBodies ? writableTypes() : Archive::filter();
    question.document = document.get();
    question.isExport = true;
    question.configExport = configExportOf(document.get(), context);
    // Neither place is required, so the user can choose one or both. exportTo asks each of them
    // whether it is enabled.
    question.cloud.intent = question.local.intent = SaveDialogSubdialogIntent::optional;
    question.cloud.assetType = Ks::ToIString(Ks::nonCadAssetType);
    // Reads back the type that record has written under the same name.
    question.cloud.type = context.argumentAsString(typeArgument);
    question.local.checkedByDefault = true;
    status = SaveFileRequestUI::tryToProcess(request);
}

}  // namespace

/// Exports the bodies of a design for other programs, or the whole design as an archive. The file is written
/// to this computer, to a project, or both.
struct ExportCmdDef : SimpleCommand {
    // The command applies as soon as there is a document. Whether it contains anything to export
    // is found out in exportDesign, which reports an error if not.
    ExportCmdDef()
        : SimpleCommand({.id = "ExportCommand",
                         .name = localizedString("ExportCommand", "Export..."),
                         .icon = Resources::CopyToDesktop(),
                         .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup},
                         .scriptable = false,
                         .repeatable = true,
                         .applies = [](const CommandContext& context) { return commandDocument(&context); },
                         .run = exportDesign}) {}
};
KU_ADDIN_MEMBER(ExportCmdDef);

// The last text is the id from ExportCmdDef, which record also writes. The three have to change
// together.
static const SaveText exportText{
    "ExportCmd", "[[session] file] Export the active document for other programs", L"ExportCommand"};

}  // namespace Ku::Commands
