#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/Translator.h"
#include "Platform/Data/Documents/Triangles.h"
#include "UI/Commands/Documents/CommandDocument.h"
#include "UI/Commands/Documents/Save/QTSaveFileOptionsCallback.h"
#include "UI/Commands/Documents/Save/SaveFileDialog.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

FileExportOptionsCallback::eCallbackContext stateOf(const Ks::Document* document) {
    if (!document->isCloud())
        return FileExportOptionsCallback::neverSaved;
    return document->isDirty() ? FileExportOptionsCallback::pendingChanges
                               : FileExportOptionsCallback::savedDesign;
}

Ks::IString writableTypes() {
    std::set<Ks::HString> identifiers;
    for (const Ks::Translator* translator : Ks::Translator::translators()) {
        if (translator->canSave())
            identifiers.insert(translator->identifier());
    }
    Ks::TranslatorFileRecognizer recognizer;
    recognizer.recognize(identifiers);
    return recognizer.fileFilter();
}

bool write(const Ks::Document* document, const Ks::IString& path, Ks::Status& status) {
    QGuiApplication::setOverrideCursor(Qt::WaitCursor);
    const auto restore = qScopeGuard([] { QGuiApplication::restoreOverrideCursor(); });
    const Ks::Translator* translator = Ks::TranslatorFileRecognizer().translator(path);
    if (translator)
        return translator->save(document->activeAsset(), path, status);
    status.addError(
        localizedString("ExportUnknownType", "Designs can't be exported to files of this kind: ") + path);
    return false;
}

void upload(const Ks::Document* document, const SaveFileDialogCloud& cloud, Ks::Status& status) {
    const Ks::TemporaryFile file(Ks::ToHString(cloud.type));
    auto* store = Ks::CloudService::CloudFileStore::get();
    if (store && write(document, Ks::ToIString(file.path()), status) &&
        store->importDocument(file.path(), cloud.importDocumentArgs(), {}, status, true))
        appLog(Ks::LogType::information, L"Exported to the project as " + cloud.name + L"." + cloud.type);
}

void exportDesign(CommandContext context, Ks::Status& status) {
    Ks::Document* const document = commandDocument(&context);
    if (!document)
        return;
    const Ks::StrongRef<Ks::Document> open(document);  // while the dialog is
    // Nobody should choose a name and a place for nothing.
    if (Ks::visibleBodies(document->activeAsset()).empty()) {
        status.addError(
            localizedString("ExportNothingVisible", "The design has no visible bodies to export."));
        return;
    }

    FileExportOptionsCallback comments(stateOf(document));
    SaveQuestion question;
    question.title = localizedString("ExportCaption", "Export");
    question.name = document->displayName();
    question.filters = writableTypes();
    question.context = &context;
    question.callback = &comments;
    question.document = document;
    question.isExport = true;
    question.cloud.intent = question.local.intent = SaveDialogSubdialogIntent::optional;
    question.cloud.assetType = Ks::ToIString(Ks::nonCadAssetType);
    question.local.checkedByDefault = true;
    if (SaveFileDialog::saveDialog(question) != SaveFileDialog::confirmed)
        return;

    if (question.local.enabled() && write(document, question.local.path, status))
        appLog(Ks::LogType::information, L"Exported to " + question.local.path);
    if (question.cloud.enabled() && status.isOk())
        upload(document, question.cloud, status);
}

}  // namespace

/// Writes the bodies of a design for other programs: to this computer, into a project, or both.
struct ExportCmdDef : SimpleCommand {
    ExportCmdDef()
        : SimpleCommand({.id = "ExportCommand",
                         .name = localizedString("ExportCommand", "Export..."),
                         .icon = Resources::CopyToDesktop(),
                         .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup},
                         .repeatable = true,
                         .applies = [](const CommandContext& context) { return commandDocument(&context); },
                         .run = exportDesign}) {}
};
KU_ADDIN_MEMBER(ExportCmdDef);

static const SaveText exportText{"ExportCmd", "Export the active document for other programs",
                                 L"ExportCommand"};

}  // namespace Ku::Commands
