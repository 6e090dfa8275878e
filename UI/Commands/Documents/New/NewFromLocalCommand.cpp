/*
 * Makes an unsaved design from a file on disk that the user picks. onExecute gets the path,
 * replaces an exported archive by the root assembly in it, and then either lets a translator
 * import the file or, when no translator recognizes it, opens it as a design and cuts its ties to
 * the file. Errors are collected in the status. What the analytics report needs is kept in fields,
 * because the report is prepared in a separate call.
 */
#include "Platform/Base/Analytics.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Archives/ArchiveImport.h"
#include "Platform/Data/Archives/ExportedDistributedDesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Translator.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Client/Sessions/SessionTranscriptingHelper.h"
#include "UI/Commands/Documents/New/GenerativeDesignReport.h"
#include "UI/Commands/Documents/Open/OpenDocumentCommand.h"
#include "UI/Commands/Documents/Open/OpenDocumentUtil.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <boost/format.hpp>
#include <boost/uuid/uuid_io.hpp>

namespace Ku::Commands {

namespace {

/// Creates a new design from a file, which is a design itself or can be read by a translator.
class NewFromLocalCmd : public Command {
public:
    using Command::Command;

protected:
    void onExecute(Ks::Status& status) override;
    void onPrepareAnalyticsReport(Ks::Analytics::Report& report, ETerminationReason) override;

private:
    Ks::Document* openCopy(const Ks::IString& path, Ks::Status& status);
    Ks::Document* import(Ks::Translator* translator, const Ks::IString& path, Ks::Status& status);
    Ks::IString displayName() const {
        return commandContext().argumentAsString(OpenDocumentCmdDef::displayNameArgument());
    }

    // Set in onExecute and read in onPrepareAnalyticsReport. Either stays empty if the run ends
    // before it is known, and is then left out of the report.
    Ks::IString documentId_, fileType_;
};

// The text, translated or not, must have %1% as its only placeholder, since boost::wformat throws
// by default when the arguments don't match the placeholders.
Ks::IString formatted(const char* key, const char* english, const Ks::IString& path) {
    return (boost::wformat(localizedString(key, english)) % path).str();
}

void NewFromLocalCmd::onExecute(Ks::Status& status) {
    const Ks::TranslatorFileRecognizer recognizer;
    const auto filter =
        OpenDocumentCmd::getFilterValues(recognizer, {Ks::DocumentMgr::get()->documentType("VeltraDocType")});
    Ks::IString path;
    if (!FileDialog::getTranscriptableFilename(filter, path, commandContext()))
        return;
    // With an error code, a path that can't be examined gives false and the error below, where the
    // other overload would throw. A directory is refused in the same way.
    std::error_code ignored;
    if (!std::filesystem::is_regular_file(Ks::toPath(path), ignored)) {
        status.addError(formatted("NewFromLocal-FileNotFound", "Could not find the file %1%", path));
        return;
    }
    // For "bracket.step" the extension is ".step", mid(1) drops the dot, and "STEP" is reported.
    // This must stay above the next step, which can replace the path, so that an archive is
    // reported by its own extension.
    fileType_ = Ks::toQString(Ks::ToIString(Ks::toPath(path).extension())).mid(1).toUpper().toStdWString();
    // For a valid archive, path now becomes that of its root assembly, and all later steps work on
    // it. For other files the && stops before the assignment and path stays as chosen. An empty
    // root path ends the command.
    if (const Ks::ExportedDistributedDesignFile archive(Ks::toPath(path));
        archive.isValid() && (path = archive.getRootAssemblyPath(status)).empty())
        return;
    Ks::Translator* const translator = recognizer.translator(path);
    Ks::Document* const document = translator ? import(translator, path, status) : openCopy(path, status);
    // This hint comes in addition to whatever the failed attempt has put into the status.
    if (!document && Ks::ArchiveImport::isUnpacked(Ks::toPath(path)))
        status.addError(
            localizedString("NewFromLocal-Archive",
                            "Choose File > Upload to put an archive with all its designs into a project."));
    if (document) {
        documentId_ = Ks::ToIString(to_string(document->identifier()));
        SessionTranscriptingHelper::noteNewDocument(commandContext(), document);
    }
    // Also reached with a null document, so that a failed import or opening hands its errors to
    // the definition.
    if (commandContext().runAPIMode()) {
        commandDefinition()->cacheCommandResult(document);
        commandDefinition()->cacheCommandStatus(status);
    }
}

void NewFromLocalCmd::onPrepareAnalyticsReport(Ks::Analytics::Report& report, ETerminationReason) {
    // Removes the identifiers that the report already holds, so that it names the new design or
    // none.
    report.resetDocIDs();
    if (!documentId_.empty())
        report.docIDs.push_back(Ks::ToHString(documentId_));
    if (!fileType_.empty())
        report.addAttribute(L"FileType", fileType_);
}

Ks::Document* NewFromLocalCmd::openCopy(const Ks::IString& path, Ks::Status& status) {
    // The copy is first opened under the path of its file and loses that path only afterwards, so
    // a path that already belongs to an open document is refused.
    if (Ks::DocumentMgr::get()->document(path)) {
        status.addError(formatted("FileAlreadyOpenFromSameLocation",
                                  "New design cannot be created from %1% as that file already open in memory",
                                  path));
        return nullptr;
    }
    CommandContext context(CommandContext::programCode);
    context.runAPIMode(commandContext().runAPIMode());
    context.addArgument(CommandContext::pathArgumentName(), path);
    context.addArgument("NewFromLocal", 1);
    int dropsReferences = 0;
    const auto* const force = Ks::UniqueString::find("ForceRemoveExternalLink", true);
    // An argument that this command didn't get stays absent in the new context, and isn't passed
    // on as 0.
    if (commandContext().argument(force, CommandContext::intType, dropsReferences))
        context.addArgument(force, dropsReferences);
    // The name is only a fallback, which displayName() replaces at the end if the command was
    // given one. The context is a local object, so its pointer is good only until this method
    // returns.
    OpenDocumentUtil::OpenDocumentParams params{
        .filePath = path,
        .displayName = localizedString("lclzDefaultDocumentName", "Untitled"),
        .skipRecoveryCheck = true,
        .commandContext = &context,
        .commandDefinition = commandDefinition()};
    Ks::Document* const document = OpenDocumentUtil::openDocument(params, status);
    if (!document)
        return nullptr;
    // From now on, the new design is independent of the file.
    document->markDirty(true);
    document->clearPath();
    document->onDisk(false);
    document->resetLineageId();
    if (!displayName().empty())
        document->documentName(displayName());
    return document;
}

// Unlike openCopy, this doesn't look for an open document with the same path, and it leaves it to
// translatorOpen to mark the result as changed.
Ks::Document* NewFromLocalCmd::import(Ks::Translator* translator, const Ks::IString& path,
                                      Ks::Status& status) {
    CommandContext context(CommandContext::programCode);
    context.runAPIMode(commandContext().runAPIMode());
    Ks::Document* const document = OpenDocumentUtil::translatorOpen(
        translator, path, status, /*isCloud=*/false, &context, commandDefinition(), /*markDirty=*/true);
    if (document && !displayName().empty())
        document->documentName(displayName());
    // The 0 reports that no computation of solid bodies has failed, since a mesh needs none.
    if (document && translator->fileFilterExtensions() == L"*.stl")
        sendAnalyticsReport(path, "NewDesignFromFile", *document, 0);
    return document;
}

}  // namespace

class NewFromLocalCmdDef : public CommandDefinition {
public:
    NewFromLocalCmdDef() : CommandDefinition(info()) {
        joinCommandGroup(CommandGroup::DocumentGroup);
        joinCommandGroup(CommandGroup::BaseGroup);
        readonly(false);
    }
    // Static because it is called before the base class is constructed. The object is built at the
    // first call, with the name in the language of that moment, and the pointer stays valid
    // afterwards.
    static Info* info() {
        static Info info{L"NewFromLocalCommand",
                         localizedString("NewFromLocalCommand", "New Design From File"), Resources::New()};
        return &info;
    }

protected:
    // Every call makes a new command, so the fields for the report start empty.
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<NewFromLocalCmd>(this, context);
    }
};

KU_ADDIN_MEMBER(NewFromLocalCmdDef);

}  // namespace Ku::Commands
