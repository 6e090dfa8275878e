/*
 * Saves a design to its own file or, as a new design, to another one, and lets scripts do both. A
 * path from a script or dialog first gets a suitable extension, then its format and folder are
 * checked, and only then is the design touched. The plain save hands over to the other command
 * when the path means a different file. Both run the checks for components and newer versions
 * before writing. They note the design's identity beforehand, so that a failed save can give it
 * back.
 */
#include "Platform/Base/Analytics.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Python.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/TextCommandEvents.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Archives/ExportedDistributedDesignFile.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/RefusedSaves.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/StepOrder.h"
#include "Platform/Data/Documents/Translator.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/RecentDocumentMgr.h"
#include "UI/Client/Windows/NotifyDocumentTabOnSave.h"
#include "UI/Commands/Documents/CloudBrowserUtilities.h"
#include "UI/Commands/Documents/CommandDocument.h"
#include "UI/Commands/Documents/Save/CyclonSave.h"
#include "UI/Commands/Documents/Save/ReadOnlyKinds.h"
#include "UI/Commands/Documents/Save/SaveChecks.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Cancelled.h"
#include "UI/Commands/Support/CommandRun.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <boost/format.hpp>

#include <unistd.h>

#include <QtGui/QCursor>
#include <QtGui/QGuiApplication>
#include <boost/uuid/uuid_io.hpp>

namespace Ku::Commands {

// Takes the document session from the command's arguments first and falls back to that of the
// active asset session. Returns null if there is neither, or no context.
Ks::Document* commandDocument(const CommandContext* context) {
    if (!context)
        return nullptr;
    auto* session =
        Ks::query<DocumentSession>(context->argument(CommandContext::documentSessionArgumentName()));
    if (!session && context->assetSession())
        session = context->assetSession()->documentSession();
    return session ? session->document() : nullptr;
}

// A design is accepted if the caller named its session or if `meansShownDesign` agrees. Otherwise
// the result is null with an error, so callers need to test only the pointer.
Ks::Document* commandDocument(const CommandContext& context, Ks::Status& status) {
    Ks::Document* const document = commandDocument(&context);
    if (!document)
        status.addError(localizedString("SheetNoDesign", "No design is open."));
    if (!document || context.hasArgument(CommandContext::documentSessionArgumentName()) ||
        meansShownDesign(context))
        return document;
    status.addError(L"There is no active document");
    return nullptr;
}

// Appends the extension of the design's type unless the name already ends in one that the program
// knows. With a type extension of ".abc", "Plate" becomes "Plate.abc" and "Plate.v2" becomes
// "Plate.v2.abc", because ".v2" is taken as part of the name.
std::filesystem::path designFile(std::filesystem::path file, const Ks::Document& document) {
    const auto* const documents = Ks::DocumentMgr::get();
    const Ks::IString extension = Ks::ToIString(file.extension());
    // A path without a file name stays as it is. Archives and files of translators count as known
    // too, so that `checkFormat` can refuse them by name instead of getting something like
    // "Plate.step.abc".
    bool isKnown = !file.has_filename() || Ks::ExportedDistributedDesignFile(file).isValid() ||
                   Ks::TranslatorFileRecognizer().translator(Ks::ToIString(file));
    for (int i = 0; i < documents->documentTypes() && !extension.empty(); ++i)
        isKnown |= Ks::Strings::equalIgnoringCase(documents->documentType(i)->extension(), extension);
    // Drops a lone dot at the end, so that "Plate." becomes "Plate.abc" and not "Plate..abc".
    if (extension == L".")
        file.replace_extension();
    return isKnown ? file : file += Ks::toPath(document.documentType()->extension());
}

// Tells whether `writer` may be saved to the file. The order matters: write protection counts even
// for the design's own file, but the tests of folders and open designs are skipped for it. A file
// that doesn't exist yet gives ENOENT and not EACCES, and so passes the first test.
Ks::Status checkTarget(const std::filesystem::path& file, const Ks::Document* writer) {
    // Replacing a write-protected file would be possible, but isn't what its owner wants.
    if (::access(file.c_str(), W_OK) != 0 && errno == EACCES)
        return Ks::FileUtil::failure(file, EACCES);
    const Ks::Document* const open = Ks::DocumentMgr::get()->document(Ks::ToIString(file));
    if (open && open == writer)
        return {};
    // Both sides are compared as real paths, so that another spelling of a folder doesn't get past
    // the test.
    const std::filesystem::path real = Ks::FileUtil::realPath(file);
    const auto holds = [&](const std::filesystem::path& folder) {
        return Ks::FileUtil::isBelow(real, Ks::FileUtil::realPath(folder));
    };
    if (std::ranges::any_of(std::array{Ks::PathInfo::cloudCacheDirectory(), Ks::PathInfo::uploadsDirectory(),
                                       Ks::PathInfo::crashRecoveryDirectory()},
                            holds))
        return Ks::StatusCode::makeError(localizedString(
            "FolderOfProgram", "Veltra needs this folder for its own files. Choose another one: %1%",
            Ks::ToIString(file.parent_path())));
    if (open)
        return Ks::StatusCode::makeError(
            localizedString("FileOfOpenDesign",
                            "This file belongs to an open design. Close that one or choose another name: %1%",
                            Ks::ToIString(file)));
    return Ks::FileUtil::checkFolder(file);
}

// Refuses names that promise another format than the one written. The types are compared by their
// default asset type, so another extension for the same kind of asset passes.
Ks::Status checkFormat(const std::filesystem::path& file, const Ks::Document& document) {
    const auto* const type = document.documentType();
    const Ks::IString format = type->name() + L"s are saved as " + type->extension();
    const auto* const named = Ks::DocumentMgr::get()->documentType(file.extension().string());
    if (named && named->defaultAssetType() != type->defaultAssetType())
        return Ks::StatusCode::makeError(format + L".");
    if (Ks::ExportedDistributedDesignFile(file).isValid())
        return Ks::StatusCode::makeError(format + L". Document.CopyToDesktop writes archives.");
    if (Ks::TranslatorFileRecognizer().translator(Ks::ToIString(file)))
        return Ks::StatusCode::makeError(format +
                                         L". File > Export (KuCommands.ExportCmd) writes files for "
                                         L"other programs.");
    return {};
}

// Turns a path as given into the file to write. The format is checked first, and `checkTarget`
// runs only if it fits. A path is returned even after an error, so callers that write must look at
// the status.
std::filesystem::path saveTarget(const Ks::IString& path, const Ks::Document& document, Ks::Status& status) {
    const auto file = designFile(Ks::FileUtil::fullPath(path), document);
    const Ks::Status format = checkFormat(file, document);
    status += format.isError() ? format : checkTarget(file, &document);
    // If the file is the design's own, returns the path exactly as the design holds it. Callers
    // can then compare paths with `==`, however the user has spelled it.
    return Ks::DocumentMgr::get()->document(Ks::ToIString(file)) == &document ? Ks::toPath(document.path())
                                                                              : file;
}

// An empty path means the design's own file. Errors are ignored here, since a refused target is
// still another file, and the command that gets it reports the error.
bool isForOtherFile(const Ks::IString& path, const Ks::Document& document) {
    Ks::Status ignored;
    return !path.empty() && saveTarget(path, document, ignored) != Ks::toPath(document.path());
}

namespace {

bool inDebugEnvironment() {
    return UIBaseOptionGroupDI::get()->displayDebugEnvironment();
}

// Writes a design to the file it has. A design without one first gets its path from the arguments.
// In replays, the command ends only after waiting for the upload.
class SaveDocumentCmd : public Command {
public:
    using Command::Command;

protected:
    void onExecute(Ks::Status& status) override;

private:
    void report(const Ks::Document& document, bool saved, const Ks::Status& outcome,
                Ks::Status& status) const;
    static void waitForUpload(const Ks::IString& path, Ks::Status& status);
};

// Writes a design to a file that is chosen or given. Choosing has no effect on the design. Only
// `save` changes its identity, and takes that back if the writing fails.
class SaveDocumentAsCmd : public Command {
public:
    using Command::Command;

protected:
    void onExecute(Ks::Status& status) override;

private:
    bool chooseFile(const Ks::Document& document, Ks::IString& path) const;
    static bool save(Ks::Document& document, const Ks::IString& path, Ks::Status& status);
};

/// Sets the file of a design, which also gives the design its name unless the user has named it. The design
/// may already have the path of an earlier save that has failed.
void giveFile(Ks::Document& document, const Ks::IString& path) {
    const auto nameOf = [](const Ks::IString& file) { return Ks::ToIString(Ks::toPath(file).stem()); };
    // The name must be compared before the path changes. A design "Plate" at "Plate.abc" that goes
    // to "Cover.abc" is renamed "Cover", while one that the user has called "Lid" stays "Lid".
    if (document.documentName() == (document.path().empty() ? L"Untitled" : nameOf(document.path())))
        document.documentName(nameOf(path));
    document.path(path);
}

bool isInProject(const Ks::IString& path) {
    return Ks::CloudService::CloudFileStore::get()->isCloudFile(Ks::toPath(path));
}

}  // namespace

/// Saves a design to its own file. For designs in projects, users have `CyclonSaveCommand` instead, but this
/// command also saves them while they are being closed.
class SaveDocumentCmdDef : public CommandDefinition {
public:
    SaveDocumentCmdDef() : CommandDefinition(info()) {
        joinCommandGroup(CommandGroup::DocumentGroup);
        joinCommandGroup(CommandGroup::BaseGroup);
        joinCommandGroup(CommandGroup::DebugGroup);
    }
    static Info* info() {
        static Info info{L"SaveDocumentCommand", localizedString("SaveDocumentCommand", "Save Local"),
                         Resources::Save()};
        return &info;
    }

protected:
    bool onIsApplicable(const CommandContext* context) const override {
        Ks::Document* const document = commandDocument(context);
        if (!document)
            return false;
        // Designs in projects and files that are read-only on disk are refused here except in a
        // replay, where recorded lines must still run.
        const bool savedElsewhere = document->isReadOnlyOnDisk() || document->isCloud();
        if (savedElsewhere && !Ks::TranscriptMgr::get()->replaying())
            return false;
        // A design that was never written can be saved even if it is empty. One on disk needs
        // unsaved work.
        return !document->isOnDisk() || !Ks::UnsavedWork(document).isEmpty();
    }
    bool onIsVisible(const CommandContext* context) const override {
        return inDebugEnvironment() && onIsApplicable(context);
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        // With a path that means another file, a design on disk is saved as a new one. A design
        // that isn't on disk yet stays with the plain save, which gives it the path.
        const Ks::Document* const document = commandDocument(&context);
        // In a replay, the recorded path may be a former one of the design.
        if (document && document->isOnDisk() && !Ks::TranscriptMgr::get()->replaying() &&
            isForOtherFile(context.argumentAsString(CommandContext::pathArgumentName()), *document))
            return std::make_unique<SaveDocumentAsCmd>(this, context);
        return std::make_unique<SaveDocumentCmd>(this, context);
    }
};

/// Saves a design to another file on this computer.
class SaveDocumentAsCmdDef : public CommandDefinition {
public:
    SaveDocumentAsCmdDef() : CommandDefinition(info()) {
        joinCommandGroup(CommandGroup::BaseGroup);
        joinCommandGroup(CommandGroup::DebugGroup);
        readonly(true);
    }
    static Info* info() {
        static Info info{L"SaveDocumentAsCommand", localizedString("SaveDocumentAsCommand", "Save As..."),
                         Resources::Save()};
        return &info;
    }

protected:
    bool onIsApplicable(const CommandContext* context) const override {
        // The debug environment is enough by itself. Otherwise the user must be online and the
        // offline workflows must be enabled.
        const bool allowed = inDebugEnvironment() || (Ks::OnlineStatusController::get()->isOnline() &&
                                                      Ks::CloudOptionGroup::get()->offlineWorkflowsEnabled());
        return allowed && context && context->assetSession();
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<SaveDocumentAsCmd>(this, context);
    }
};

void SaveDocumentCmd::onExecute(Ks::Status& status) {
    const CommandContext& context = commandContext();
    const Ks::StrongRef<Ks::Document> document = commandDocument(context, status);
    if (!document)
        return;
    Ks::IString target = context.argumentAsString(CommandContext::pathArgumentName());
    // Taken before `giveFile` changes the name and path, and declared before the guard below,
    // which uses it when the function is left.
    const Utils::DocumentIdentity before(document.get());
    // After a failure, the design must not count as the file that it was to get.
    const auto giveBack = qScopeGuard([&] {
        if (!document->isOnDisk() && document->path() != before.path())
            before.restore();
    });
    // A path matters only for a design without a file. For one on disk it is ignored here, because
    // `onCreateCommand` has already sorted out other files.
    if (!document->isOnDisk() && !target.empty()) {
        if (!FileDialog::completeTarget(target)) {
            status += cancelledByUser();
            return;
        }
        const auto file = saveTarget(target, *document, status);
        if (status.isError())
            return;
        giveFile(*document, Ks::ToIString(file));
    }

    bool asLatest = false;
    const bool isClosing = context.hasArgument(CommandContext::documentSessionArgumentClosing());
    // Each check may ask the user and ends the save by returning false. The last one also decides
    // through `asLatest` which of the two ways of saving is used below.
    if (!(isClosing || Utils::checkComponents(document.get(), status)) ||
        !Utils::checkStillInProject(document.get(), status) ||
        !Utils::checkNewerVersions(document.get(), asLatest, status))
        return;
    const NotifyDocumentTabOnSave tabs;
    // Read before saving, because the save can change this state and the event below needs the
    // former one.
    const bool wasRecovered = document->isRecoveredFile();
    // The result is kept apart from `status`, so that `report` can put its own message in front
    // and the analytics get the outcome of the save alone.
    Ks::Status outcome;
    bool saved = false;
    {
        QGuiApplication::setOverrideCursor(Qt::WaitCursor);
        const auto restore = qScopeGuard([] { QGuiApplication::restoreOverrideCursor(); });
        saved = asLatest ? document->saveAsLatest(outcome, {}) : document->save(outcome);
    }
    report(*document, saved, outcome, status);
    if (saved)
        Utils::saveThumbnails({document.get()});
    if (wasRecovered) {
        Ks::AutoSaveEvent event(document->path(), document.get(), Ks::Event::plain);
        event.followUpWorkflow(L"SaveWhileClosing");
        event.status(outcome);
        Ks::AutoSaveEventSource::get()->fireCrashRecoveryAnalytics(event);
    }
    // Records the path that the design has now, which may have been given only during this run.
    // Whether the design was being closed is left out of the transcript.
    if (Ks::TranscriptMgr::get()->recording()) {
        commandContext().addArgument(CommandContext::pathArgumentName(), document->path());
        commandContext().argumentTranscriptSupport(CommandContext::documentSessionArgumentClosing(), false);
    }
    if (Ks::TranscriptMgr::get()->replaying())
        waitForUpload(document->path(), status);
}

// Puts a message with the design's name before the details of the outcome. An error is added if
// nothing was saved or the outcome has errors, unless the user has cancelled. In API mode, a save
// that failed without any error is reported as cancelled.
void SaveDocumentCmd::report(const Ks::Document& document, bool saved, const Ks::Status& outcome,
                             Ks::Status& status) const {
    const auto text = [&](const char* key, const char* english) {
        return (boost::wformat(localizedString(key, english)) % Ks::DesignStates::get()->shownName(document))
            .str();
    };
    // A save that the user has cancelled hasn't failed.
    if ((!saved || outcome.isError()) && !Ks::LongWork::wasCancelled(outcome))
        status.addError(
            commandContext().runAPIMode() && outcome.isOk()
                ? localizedString("SaveDocumentCmd_ErrorSaveCanceled", "Save operation was canceled.")
                : text("SaveDocumentCmd_ErrorSaving", "Save of document %1% failed"));
    else if (outcome.isWarning())
        status.addWarning(
            text("SaveDocumentCmd_WarningSaving", "Save of document %1% completed with warnings"));
    status += outcome;
    // In API mode, the definition keeps the result and `status` is emptied. What is added after
    // this call, such as a failed upload, is therefore not in the kept result.
    if (commandContext().runAPIMode()) {
        commandDefinition()->cacheCommandStatus(status);
        status.clear();
    }
}

/// In a replay, waits until the project has the new version, since the next lines of the script may need it
/// there.
void SaveDocumentCmd::waitForUpload(const Ks::IString& path, Ks::Status& status) {
    constexpr int minutes = 10;
    // Files outside projects aren't uploaded, so there is nothing to wait for.
    if (!isInProject(path))
        return;
    Ks::Status arrival;
    // The limit is passed in milliseconds: 10 * 60 * 1000 = 600000.
    if (!CloudBrowserUtilities::waitForSave(path, minutes * 60 * 1000, arrival))
        status.addError((boost::wformat(L"Failed to upload %1% within %2% minutes") % path % minutes).str());
    // The design is saved, even if it hasn't arrived. So only the line fails, and not the command.
    if (arrival.isError())
        Ks::TextCommandMgr::get()->fail(arrival.toString());
}

/// Adds the design's extension to the chosen file if it has none. Returns false when the user cancels.
bool SaveDocumentAsCmd::chooseFile(const Ks::Document& document, Ks::IString& path) const {
    // Asks until there is a name that may be written, and leaves it in `path`. The caller treats
    // false as cancelled, whether the user has dismissed a dialog or used up the attempts.
    const auto* const type = document.documentType();
    const Ks::IString filter = type->name() + L" (*" + type->extension() + L")";
    const Ks::IString title = localizedString("SaveDocumentAsCaption", "Save Document As");
    const bool isGiven = !commandContext().argumentAsString(CommandContext::pathArgumentName()).empty();
    // Proposes the place beside the files that an assembly shows.
    const Ks::IString folder = Ks::Utility::isPlainFile(document)
                                   ? Ks::ToIString(Ks::toPath(document.path()).parent_path())
                                   : Ks::IString();
    constexpr int attempts = 5;
    for (int i = 0; i < attempts; ++i) {
        if (!FileDialog::getTranscriptableFilenameForSaveAs(filter, title, path, commandContext(), nullptr,
                                                            folder))
            return false;
        // `named` keeps what was chosen and `path` gets the completed name. They differ when an
        // extension was added, for example "Plate" and "Plate.abc".
        const Ks::IString named = std::exchange(path, Ks::ToIString(designFile(Ks::toPath(path), document)));
        // A script that gives a path replaces the file, whether or not the path has an extension.
        std::error_code ignored;
        // Only a name that was changed here needs the question, since the user hasn't seen that
        // name in the file dialog. If the file system can't tell whether the file exists, it
        // counts as missing.
        if (isGiven || path == named || !std::filesystem::exists(Ks::toPath(path), ignored))
            return true;
        MessageBox box;
        const auto text =
            localizedString("OverwritingExistingFile", "%1% already exists.\nDo you want to replace it?");
        box.text((boost::wformat(text) % Ks::Strings::sanitizeName(path)).str());
        const int replace = box.addButton(MessageBox::yes);
        box.addButton(MessageBox::no, true);
        const int answer = box.show();
        if (answer == replace)
            return true;
        if (answer == MessageBox::dismissed)
            return false;
        // After a "no", the dialog opens again with the completed file name as its proposal,
        // without the folder.
        path = Ks::ToIString(Ks::toPath(path).filename());
    }
    return false;
}

/// A design that is saved to another file becomes a new design. Later saves go to that file, and other
/// designs keep referring to the former one.
bool SaveDocumentAsCmd::save(Ks::Document& document, const Ks::IString& path, Ks::Status& status) {
    // Changed components get new versions of their own. The design itself goes elsewhere.
    if (!Utils::checkComponents(&document, status, true) || !Utils::checkNewerComponents(&document, status))
        return false;
    const Utils::ChoicesOfOneSave choices;
    for (Ks::Document* const saved : Ks::Utility::getSavableDocuments(&document, true))
        saved->description(Utils::defaultDescriptionText());
    // A design that has a file and goes to a different one outside projects is a copy. A new
    // design, or one saved to its own path, is not. Going from a project to a local file sets both
    // flags, and going from one local file to another sets only `isCopy`.
    const bool isCopy = document.isOnDisk() && document.path() != path && !isInProject(path);
    const bool leavesProject = isCopy && document.isCloud();
    // Must come before the lineage and the project data are cleared, since `restore` brings back
    // what is noted here if `saveAs` fails.
    Utils::DocumentIdentity before(&document);
    if (isCopy)
        before.keepForHolders();
    Ks::DesignFile::paintBetweenSteps(document);
    // The new file has nothing of the design yet, so every asset is marked as changed, and not
    // just those edited since the last save.
    for (int i = 0; i < document.assets(); ++i)
        document.asset(i)->markDirty(true);
    // The copy gets a lineage of its own before it is written, so that the file doesn't carry that
    // of the original.
    if (isCopy) {
        Ks::EarlierVersions::pinEarlierComponents(document);
        document.resetLineageId();
    }
    // Clears everything that ties the design to its project. This too must happen before `saveAs`,
    // so that the design is written as a local one.
    if (leavesProject) {
        document.isCloud(false);
        document.url({});
        document.lineageUrl({});
        document.projectId({});
        document.parentFolderUrn({});
    }
    QGuiApplication::setOverrideCursor(Qt::WaitCursor);
    const bool saved = document.saveAs(path, status);
    QGuiApplication::restoreOverrideCursor();
    // Nothing after this point may run for a failed save: it gives up refused saves and reopens
    // the original for its holders, which is right only when the new file exists.
    if (!saved) {
        before.restore();
        return false;
    }
    if (leavesProject) {
        // A file has no history. So several refused saves stay, and can still be stored in a project.
        if (Ks::CloudService::refusedSaves(Ks::toPath(before.path())).size() <= 1)
            before.giveUpRefusedSaves();
        // A local file has no later version in a project, so it counts as the latest. What made
        // the design read-only in the project no longer applies to the copy either.
        document.isCloudTipVersion(true);
        ReadOnlyKinds(&document).set(false);
    }
    // Completes what `keepForHolders` and `pinEarlierComponents` have begun above. It depends on
    // the same flag, so that both halves run for the same designs.
    if (isCopy) {
        before.reopenForHolders();
        Ks::StepOrder::leaveOriginal(document);
        Ks::EarlierVersions::followNewestComponents(document);
    }
    return true;
}

/// Tells the user if the file needs components from projects, so that other computers can't show it.
static void tellOfComponents(const Ks::Document& document) {
    Ks::IString names;
    // Links that have no document, lead to local files or keep their geometry are passed over. The
    // others are joined to a list such as "Bolt, Nut".
    for (const auto& [name, link] : document.linkMgr()->allLinkInfos()) {
        const Ks::Document* const component = link->toDocument();
        if (component && component->isCloud() && !link->keepsGeometry())
            names += (names.empty() ? L"" : L", ") +
                     Ks::Strings::sanitizeName(Ks::DesignStates::get()->shownName(*component));
    }
    if (names.empty())
        return;
    Ks::NotificationStore::get()->createNotification(
        {.type = Ks::NotificationInfo::warning,
         .presentation = Ks::NotificationInfo::stickyToast,
         .id = L"savedWithoutComponents",
         .heading = localizedString("SavedWithoutComponentsTitle", "The components are not in the file"),
         .message =
             localizedString("SavedWithoutComponents",
                             "%1% opens only where you can use the project of its components: %2%. To take "
                             "it elsewhere, export an archive, which contains them.",
                             Ks::Strings::sanitizeName(Ks::DesignStates::get()->shownName(document)), names),
         .linkText = localizedString("SavedWithoutComponentsExport", "Export Archive"),
         .linkUrl = L"executeCommand/CopyToDesktopCommand"});
}

void SaveDocumentAsCmd::onExecute(Ks::Status& status) {
    // Repeats part of the test in `onIsApplicable`, and also lets tests through. Being online
    // isn't required here.
    if (!Ks::CloudOptionGroup::get()->offlineWorkflowsEnabled() && !Ks::Test::TestMgr::testing() &&
        !inDebugEnvironment()) {
        status.addError(
            localizedString("disallowSaveDocumentAsCmd", "Saving to local disk is not supported!!"));
        return;
    }
    const Ks::StrongRef<Ks::Document> document = commandDocument(commandContext(), status);
    Ks::IString path;
    if (!document)
        return;
    // A script or replay that names the file isn't asked.
    const bool isGiven = !commandContext().argumentAsString(CommandContext::pathArgumentName()).empty();
    // For a design on disk without a given path, `maySaveComponents` decides before the file
    // dialog opens. The user then doesn't choose a file for a save that won't take place.
    const bool mayChoose =
        isGiven || !document->isOnDisk() || CyclonSaveCmd::maySaveComponents(document.get());
    // A cancelled command is also dropped from the transcript, so that a replay doesn't run it.
    if (!mayChoose || !chooseFile(*document, path)) {
        status += cancelledByUser();
        return CommandTranscript::drop();
    }
    CommandTranscript::dropAnswers();
    bool asLatest = false;
    path = Ks::ToIString(saveTarget(path, *document, status));
    // The order matters, since `save` is the first step that changes the design. Newer versions
    // are asked about only if the file stays the same, because another file doesn't replace them.
    if (status.isError() ||
        (path == document->path() && !Utils::checkNewerVersions(document.get(), asLatest, status)) ||
        !save(*document, path, status))
        return;
    // Runs after the save, so that the entry has the identifier, name and kind of the design as it
    // is now. A copy from a project is listed as a local file.
    RecentDocumentMgr::get()->add(Ks::ToIString(to_string(document->identifier())), path,
                                  document->displayName(), document->isCloud());
    tellOfComponents(*document);
}

KU_ADDIN_MEMBER(SaveDocumentCmdDef);
KU_ADDIN_MEMBER(SaveDocumentAsCmdDef);

// Turns the parameters of a text command into arguments. One parameter is the file. With two, the
// first is the session and the second the file. With none, nothing is added and the command works
// with the active design.
Ks::Status SaveText::addCommandArguments(const Ks::TextCommandParameters& parameters,
                                         CommandContext& context) const {
    // With fewer than two parameters, no session is named, so the active design is meant. If a
    // document is current but none is active, the line is refused.
    if (parameters.parameters() < 2 && Ks::DocumentMgr::get()->currentDocument() && !activeDocument())
        return Ks::StatusCode::makeError(L"There is no active document");
    // No error is returned here. The command then runs without a session or path from this
    // function.
    if (parameters.parameters() < 1 || parameters.parameters() > 2 || parameters.hasFlag("o"))
        return {};
    const auto* const sessions = Ks::SerializableObjectFactory::findFactory("DocumentSession");
    // An empty first parameter names no session. The command then finds its design through the
    // context, as with a single parameter.
    if (parameters.parameters() == 2 && sessions && !parameters[0].empty()) {
        Ks::Object* const session = sessions->deserialize(parameters[0]);
        if (!session)
            return Ks::StatusCode::makeError(L"The design \"" + parameters[0] + L"\" is not open.");
        context.addArgument(CommandContext::documentSessionArgumentName(), session);
    }
    // The file is the last parameter in both forms: index 0 of one, index 1 of two.
    context.addArgument(CommandContext::pathArgumentName(),
                        Ks::ToIString(parameters.parameterAsTarget(parameters.parameters() - 1)));
    return {};
}

namespace {

const SaveText saveText{"SaveDocumentCmd", "Save the active document.", SaveDocumentCmdDef::info(),
                        "[[session] file]"};
const SaveText saveAsText{"SaveDocumentAsCmd", "Save the active document as a new one.",
                          SaveDocumentAsCmdDef::info(), "[[session] file]"};
// In the format "|ss", both strings are optional, so a Python script can leave out the session and
// the file, as the text command can.
const Ks::PythonTextCommandInfo saveCall(saveText, {.arguments = "|ss", .keywords = {"name", "path"}});
const Ks::PythonTextCommandInfo saveAsCall(saveAsText, {.arguments = "|ss", .keywords = {"name", "path"}});

}  // namespace
}  // namespace Ku::Commands
