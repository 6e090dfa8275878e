#include "UI/Commands/Documents/Open/OpenDocumentCommand.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Python.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Archives/ExportedDistributedDesignFile.h"
#include "Platform/Data/Cloud/AddInFileEvents.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Translator.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/SessionTranscriptingHelper.h"
#include "UI/Client/Windows/WorkspaceWindow.h"
#include "UI/Commands/Documents/Open/OpenDocumentUtil.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <boost/format.hpp>

namespace Ku::Commands {

namespace {

bool localFilesAllowed() {
    return Ks::CloudOptionGroup::get()->offlineWorkflowsEnabled() || Ks::Test::TestMgr::testing() ||
           UIBaseOptionGroupDI::get()->displayDebugEnvironment() ||
           Ks::AutoSaveController::get()->inFileRecoveryProcess();
}

/// Returns the folder where the running test script expects its files.
Ks::IString dataSetPath() {
    const auto script = Ks::Test::TestMgr::get()->getCurrentRuuningCase();
    return Ks::ToIString(script.empty() ? Ks::PathInfo::testSampleDirectory() : script.parent_path());
}

/// Unpacks an archive and returns the path of its design. If that design is still open, returns the same path
/// again, unless a copy is wanted.
Ks::IString unpack(const Ks::IString& path, bool isCopy, Ks::Status& status) {
    static std::map<std::pair<std::filesystem::path, Ks::FileUtil::State>, Ks::IString> designs;
    const auto file = Ks::FileUtil::realPath(Ks::toPath(path));
    Ks::IString& design = designs[{file, Ks::FileUtil::stateOf(file)}];
    if (isCopy || design.empty() || !Ks::DocumentMgr::get()->document(design))
        design = Ks::ExportedDistributedDesignFile(Ks::toPath(path)).getRootAssemblyPath(status);
    return design;
}

}  // namespace

OpenDocumentCmdDef::OpenDocumentCmdDef() : CommandDefinition(info()) {
    joinCommandGroup(CommandGroup::DocumentGroup);
    joinCommandGroup(CommandGroup::BaseGroup);
    joinCommandGroup(CommandGroup::DebugGroup);
    Ks::DocumentEventSource::get()->subscribe(this);
}

Info* OpenDocumentCmdDef::info() {
    static Info info{L"OpenDocumentCommand",
                     localizedString("OpenDocumentCommand", "Open from My Computer..."), Resources::Open()};
    return &info;
}

#define ARGUMENT_NAME(accessor, text)                                       \
    const Ks::UniqueString* OpenDocumentCmdDef::accessor() {                \
        static const auto* const name = Ks::UniqueString::find(text, true); \
        return name;                                                        \
    }
ARGUMENT_NAME(displayNameArgument, "DisplayName")
ARGUMENT_NAME(asTemplateArgument, "asTemplate")
ARGUMENT_NAME(openButNotActivateDocument, "openButNotActivateDocument")
#undef ARGUMENT_NAME

/// Users open designs from projects. Menus offer this command only for debugging, and while files are being
/// recovered. Other code also runs it for files of this computer that the user has chosen.
bool OpenDocumentCmdDef::onIsApplicable(const CommandContext*) const {
    return UIBaseOptionGroupDI::get()->displayDebugEnvironment() ||
           Ks::AutoSaveController::get()->inFileRecoveryProcess();
}

std::unique_ptr<CommandBase> OpenDocumentCmdDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<OpenDocumentCmd>(this, context);
}

/// Gives a tab to a design that a script has opened in the background. `DocumentUtils::activateDocument`
/// fires this event before it shows the design.
void OpenDocumentCmdDef::documentOpenedInBackground(Ks::DocumentEvent& event) {
    if (event.timing() != Ks::Event::before || !event.document())
        return;
    const Ks::Document& document = *event.document();
    Ks::Status status;
    OpenDocumentUtil::openDocument(document.path(), document.displayName(), status, document.isCloud());
}

Ks::IString OpenDocumentCmd::getFilterValues() {
    // The settings file of the installation can replace the list of file types.
    if (const Ks::IString own = Ks::ApplicationOptions::tryGet(L"openFileFilter"); !own.empty())
        return own;
    std::vector<const Ks::DocumentType*> types;
    auto* const documents = Ks::DocumentMgr::get();
    for (int i = 0; i < documents->documentTypes(); ++i) {
        // Files of other programs can be stored but not opened, so their type has no extension.
        if (!documents->documentType(i)->extension().empty())
            types.push_back(documents->documentType(i));
    }
    return getFilterValues(Ks::TranslatorFileRecognizer(), types);
}

Ks::IString OpenDocumentCmd::getFilterValues(const Ks::TranslatorFileRecognizer& recognizer,
                                             const std::vector<const Ks::DocumentType*>& types) {
    Ks::IString endings = recognizer.fileExtensions();
    Ks::IString natives;
    for (const Ks::DocumentType* type : types) {
        endings += L" *" + type->extension();
        natives += type->name() + L" (*" + type->extension() + L");;";
    }
    endings += L" *" + Ks::ExportedDistributedDesignFile::extension();
    natives += Ks::ExportedDistributedDesignFile::filter() + L";;";
    std::replace(endings.begin(), endings.end(), L';', L' ');
    const auto all = localizedString("AllSupportedFilesFilter", "All supported files ( %1% ) ;;");
    return (boost::wformat(all) % endings).str() + natives + recognizer.fileFilter();
}

void OpenDocumentCmd::onExecute(Ks::Status& status) {
    CommandContext& context = commandContext();
    if (!localFilesAllowed()) {
        const auto text = localizedString("LocalFileOpenNotSupported",
                                          "Opening of local files is not supported! File path: %1%");
        status.addError(
            (boost::wformat(text) % context.argumentAsString(CommandContext::pathArgumentName())).str());
        return;
    }
    auto* const window = WorkspaceWindow::activeWorkspaceWindow();
    if (window && window->minimized())
        window->activateWindow();

    Ks::IString path;
    if (!FileDialog::getTranscriptableFilename(getFilterValues(), path, context))
        return;
    std::error_code ignored;
    if (!std::filesystem::exists(Ks::toPath(path), ignored)) {
        if (Ks::Test::TestMgr::testing())
            status.addError(L"The specified file: \n " + path +
                            L" does not exist. \n Please make sure the path is a valid one under:\n " +
                            dataSetPath());
        else
            status.addError(localizedString("OpenDocumentError", "The file path is not existed!") + L"\n" +
                            path);
        return;
    }

    const bool asTemplate = !context.argumentAsString(OpenDocumentCmdDef::asTemplateArgument()).empty();
    const Ks::ExportedDistributedDesignFile archive(Ks::toPath(path));
    if (archive.isValid() && (path = unpack(path, asTemplate, status)).empty())
        return;
    if (Ks::Translator* const translator = Ks::TranslatorFileRecognizer().translator(path)) {
        // A design gets a new identifier each time its file is translated. So the recording stores the
        // identifier, and a replay maps it to the one of its own design.
        if (const Ks::Document* const document =
                OpenDocumentUtil::translatorOpen(translator, path, status, /*isCloud=*/false, &context,
                                                 commandDefinition(), /*markDirty=*/false))
            SessionTranscriptingHelper::noteNewDocument(context, document);
        return;
    }
    OpenDocumentUtil::OpenDocumentParams params{
        .filePath = path,
        .displayName = context.argumentAsString(OpenDocumentCmdDef::displayNameArgument()),
        .asTemplate = asTemplate,
        // Unpacked files are deleted when the program ends, so nothing may be saved there.
        .readOnly = archive.isValid(),
        .commandContext = &context,
        .commandDefinition = commandDefinition(),
        .lineageUrn = context.argumentAsString(CommandContext::lineageArgumentName())};
    OpenDocumentUtil::openDocument(params, status);
}

KU_ADDIN_MEMBER(OpenDocumentCmdDef);

namespace {

/// Opens files of this computer that the user has chosen in a dialog for designs from projects.
class ChosenFiles : public Ks::AddInFileEventSite {
public:
    ChosenFiles() { Ks::AddInFileEventSource::get()->subscribe(this); }

    void fileOpen(Ks::AddInFileEvent& event) override {
        for (const Ks::HString& file : event.fileNames())
            // Delayed, since the dialog in which the user has chosen the file is still open.
            Ks::Application::get()->tasks()->add([path = Ks::ToIString(file)] { open(path); },
                                                 "Open a chosen file");
    }

private:
    static void open(const Ks::IString& path) {
        CommandContext context = CommandContext::activeContext(CommandContext::programCode);
        context.addArgument(CommandContext::pathArgumentName(), path);
        CommandDefinitionMgr::get()->executeCommand(OpenDocumentCmdDef::info()->key(), context);
    }
};
const ChosenFiles chosenFiles;

Ks::TextCommandResult openByText(const Ks::TextCommandParameters& parameters) {
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    const Ks::UniqueString* const names[] = {CommandContext::pathArgumentName(),
                                             OpenDocumentCmdDef::displayNameArgument(),
                                             OpenDocumentCmdDef::asTemplateArgument()};
    for (int i = 0; i < std::min(parameters.parameters(), int(std::size(names))); ++i)
        context.addArgument(names[i], parameters[i]);
    return Ks::TextCommandResult(
        CommandDefinitionMgr::get()->executeCommand(OpenDocumentCmdDef::info()->key(), context));
}

const Ks::TextCommandFunction openText{"KuCommands", "OpenDocCmd", "<filePath> Open the specified document.",
                                       "KuCommands.OpenDocCmd [file path] [name] [as template]", openByText};
const Ks::PythonTextCommandInfo openCall(openText, {.arguments = "s", .keywords = {"file"}});

}  // namespace
}  // namespace Ku::Commands
