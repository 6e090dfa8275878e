/*
 * Writes a copy of the active design to a file on this computer. The command definition creates
 * the command, whose onExecute does the work in one pass: find the document, ask for a path, check
 * it, write, and show a notice. The chosen path decides the route: if it makes a valid archive
 * object, the archive writes itself, otherwise the document saves a plain copy. Errors gather in
 * the caller's status, and the notice appears only if there are none.
 */
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Python.h"
#include "Platform/Data/Archives/ExportedDistributedDesignFile.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Commands/Documents/CommandDocument.h"
#include "UI/Commands/Documents/Save/FileNotice.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Cancelled.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

bool hasChangedComponents(Ks::Document& document) {
    return std::ranges::any_of(Ks::Utility::getTopologicallySortedChildren(&document, false),
                               &Ks::Document::isDirty);
}

/// Writes a copy of the design to a file that the user chooses, either the design alone or an archive with
/// all designs that it refers to. The open design keeps its own file.
class SaveDocumentCopyAsCmd : public Command {
public:
    SaveDocumentCopyAsCmd(CommandDefinition* definition, const CommandContext& context)
        : Command(definition, context) {
        repeatable(true);
    }

protected:
    void onExecute(Ks::Status& status) override {
        const Ks::StrongRef<Ks::Document> document = commandDocument(commandContext(), status);
        if (!document)
            return;
        const auto* const type = document->documentType();
        // For a type named Part with the extension abc, this gives "Part (*.abc)", the form that
        // the file dialog expects. Several filters are joined with two semicolons.
        const Ks::IString alone = type->name() + L" (*" + type->extension() + L")";
        const Ks::IString whole = Ks::ExportedDistributedDesignFile::filter();
        // A slash in the name would be read as a folder separator, so "Gear 1/2" is proposed as
        // "Gear 1_2".
        Ks::IString path = Ks::toQString(document->displayName()).replace('/', '_').toStdWString();
        // A design with links lists the archive first, because a plain copy leaves out the designs
        // that it refers to.
        if (!FileDialog::getTranscriptableFilenameForSaveAs(
                document->linkMgr()->hasLinks() ? whole + L";;" + alone : alone + L";;" + whole,
                localizedString("CopyToDesktopCmdCaption", "Export Archive"), path, commandContext())) {
            status += cancelledByUser();
            return;
        }
        const std::filesystem::path file = designFile(Ks::toPath(path), *document);
        const Ks::ExportedDistributedDesignFile archive(file);
        if (!archive.isValid())
            status += checkFormat(file, *document);
        // The target is checked only if the format check has passed, since the second operand
        // isn't evaluated after an error.
        if (status.isError() || (status += checkTarget(file)).isError())
            return;
        // From here on, the copy and the notice use the path that designFile returned, not the
        // text from the dialog.
        path = Ks::ToIString(file);
        // Stores a preview in the file, so that other users can see what it contains.
        auto& preview = Ks::GeneralOptionGroup::get()->savePreviewEnabled;
        // The preview option belongs to the whole application, so its old value is kept. The guard
        // puts it back on each way out, including the return after an error.
        const bool before = preview();
        const auto restore = qScopeGuard([&] {
            preview(before);
            QGuiApplication::restoreOverrideCursor();
        });
        QGuiApplication::setOverrideCursor(Qt::WaitCursor);
        preview(true);
        if (archive.isValid())
            status = archive.write(*document, {});
        else if (hasChangedComponents(*document))
            status.addError(localizedString("CopyNeedsSavedComponents",
                                            "This file would show the components without your unsaved "
                                            "changes. Save them first, or export an archive (*.v3z), which "
                                            "contains them."));
        else
            document->saveCopyAs(path, status);
        if (status.isError())
            return;
        showFileNotice(localizedString("CopyToDesktopDone", "Archive exported"), path);
    }
};

}  // namespace

class CopyToDesktopCmdDef : public CommandDefinition {
public:
    CopyToDesktopCmdDef() : CommandDefinition(info()) {
        joinCommandGroup(CommandGroup::DocumentGroup);
        joinCommandGroup(CommandGroup::BaseGroup);
        readonly(true);
    }
    // The static inside the function is built on the first call. This lets saveCopyText below use
    // it while the static objects of the program are still being set up.
    static Info* info() {
        static Info info{L"CopyToDesktopCommand", localizedString("CopyToDesktop", "Export Archive ..."),
                         Resources::CopyToDesktop()};
        return &info;
    }

protected:
    bool onIsApplicable(const CommandContext* context) const override { return commandDocument(context); }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<SaveDocumentCopyAsCmd>(this, context);
    }
};

KU_ADDIN_MEMBER(CopyToDesktopCmdDef);

static const SaveText saveCopyText{"SaveDocumentCopyAsCmd", "Save the active document copy as",
                                   CopyToDesktopCmdDef::info(), "[[session] file]"};
// The bar makes both strings optional, so a script can pass nothing, a name, or a name and a path.
static const Ks::PythonTextCommandInfo saveCopyCall(saveCopyText,
                                                    {.arguments = "|ss", .keywords = {"name", "path"}});

}  // namespace Ku::Commands
