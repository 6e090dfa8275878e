#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/LostVersions.h"
#include "Platform/Data/Cloud/RelationshipGraph.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandContext.h"
#include "UI/Commands/Documents/Close/DocumentUtilities.h"
#include "UI/Commands/Documents/Open/OpenDocumentUtil.h"
#include "UI/Commands/Documents/Recovery/AutoSaveWorkflowTracker.h"
#include "UI/Commands/Documents/Recovery/CrashRecoveryLinkResolver.h"
#include "UI/Commands/Documents/Save/SaveRefusals.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/VersionTexts.h"

#include <boost/format.hpp>

using Ku::Commands::localizedString;
using Ku::Commands::withArguments;
using Ku::Commands::worded;

namespace OpenDocumentUtil {

namespace {

bool inScript() {
    const auto* const transcripts = Ks::TranscriptMgr::get();
    return transcripts->recording() || transcripts->replaying();
}

void report(bool success, bool declined, const Ks::IString& reason = {}) {
    Ks::AutoSaveWorkflowTracker::get()->crashRecoveryAnalyticsReporter(success, declined, reason);
}

/// Returns null for a design that is in no project, or no longer in the cache.
auto cloudFileOf(const Ks::IString& path) {
    return Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(path));
}

/// Loads the graph of the original's references, which also downloads the designs that it refers to. The
/// graph is used only if it has all references of the copy. Without a graph the copy opens too, since it may
/// be all that is left of the user's work.
void checkAndPrepareRGForRecoveryOpen(const Ks::IString& recoveryFile, OpenDocumentParams& params) {
    const auto original = cloudFileOf(params.filePath);
    const auto links = Ks::LinkMgr::readLinksFromDisk(recoveryFile);
    params.relationshipGraph = nullptr;
    if (!original || !original->isReady() || links.empty() ||
        !Ks::Utility::openCrashRecoveryWithRGEnabled() || !Ks::CloudBrowser::Browser::get()->isOnline())
        return;
    const auto [graph, response] = Ks::RelationshipGraphMgr::get()->create(original->versionUrn, {});
    if (!graph)
        return Ks::appLog(Ks::LogType::warning,
                          L"Failed to create RG for recovery file: " + response.status.toString());
    const auto isInGraph = [&graph = graph](const auto& link) {
        return link->linkType() == Ks::LinkInfo::own || graph->node(Ks::ToHString(link->versionUrn()));
    };
    if (std::ranges::all_of(links, isInGraph))
        params.relationshipGraph = graph;
}

/// Waits for uploads if the project doesn't have this design yet. A configuration arrives with its configured
/// design, which may have been recovered and saved a moment ago.
void awaitArrival(const Ks::HString& lineage) {
    Ks::Status cancelled;
    for (const auto& save : Ks::CloudService::CloudFileStore::get()->getAllQueuedFiles()) {
        if (cancelled.isError() || Ks::LocalService::get()->item(lineage))
            return;
        Ks::CloudService::awaitLastSave(save.lineageUrn, cancelled);
    }
}

/// Downloads what the copy shows and its original doesn't, since the cache may have been deleted.
void fetchInserted(const Ks::IString& recoveryFile) {
    if (!Ks::CloudBrowser::Browser::get()->isOnline())
        return;
    for (const auto& link : Ks::CloudService::linksOf(recoveryFile)) {
        const Ks::HString lineage = Ks::ToHString(link->lineageUrn());
        const auto file = Ks::CloudService::CloudFileStore::get()->fileById(lineage);
        std::error_code ignored;
        if (link->linkType() == Ks::LinkInfo::reference && !lineage.empty() &&
            !(file && std::filesystem::exists(file->localPath, ignored))) {
            awaitArrival(lineage);
            Ks::RelationshipGraphMgr::get()->create(lineage, {});
        }
    }
}

/// Whether this is a cached file, also one of a former account.
bool isInCache(const Ks::IString& path) {
    return Ks::FileUtil::isBelow(Ks::toPath(path), Ks::PathInfo::cloudCacheDirectory());
}

/// Returns the recovery copy of this file, or else of another version of the same design. A file that was
/// exported from the design doesn't count as a version, although it has the same lineage.
std::optional<Ks::AutoSavedFileInfo> findRecoveryFile(const Ks::IString& path) {
    const auto copies = Ks::AutoSaveController::get()->getAllRecoverFiles(true);
    const auto file = cloudFileOf(path);
    const auto find = [&](const auto& matches) {
        const auto found = std::find_if(copies.begin(), copies.end(), matches);
        return found != copies.end() ? std::optional(*found) : std::nullopt;
    };
    const auto wanted = Ks::FileUtil::realPath(Ks::toPath(path));
    const auto exact = find(
        [&](const auto& copy) { return Ks::FileUtil::realPath(Ks::toPath(copy.oriSourceFile)) == wanted; });
    if (exact || !file || file->lineageUrn.empty())
        return exact;
    return find([&](const auto& copy) {
        return (copy.lineageID == file->lineageUrn || copy.converts == file->lineageUrn) &&
               !copy.isLostEarlierVersion() && (copy.oriSourceFile.empty() || isInCache(copy.oriSourceFile));
    });
}

/// "No" deletes the copy, unless the user wants to see another state of the design than the one that the copy
/// continues. When he closes the box without an answer, the question comes again later.
enum class Answer { open, decline, later };
Answer ask(const Ks::AutoSavedFileInfo& copy, bool isOfOtherState) {
    const auto text =
        isOfOtherState
            ? localizedString(
                  "OpenNewerFromCrashRecoveryMsg",
                  "This computer has later work on %1% than what you open.\n%2%\nIf you answer "
                  "No, it stays in Recover Documents, in the File menu.\nDo you want to open it instead?")
        : copy.isSavedVersion()
            ? localizedString("OpenLostVersionMsg",
                              "This computer had saved a later version of %1% than its project has, as after "
                              "a backup was put back.\n%2%\nIf you answer No, the later version will be "
                              "deleted.\nDo you want to open it instead?")
        : copy.wasSaved
            ? localizedString(
                  "OpenKeptSaveMsg",
                  "What you had saved in %1% didn't reach its project, so a copy was kept.\n%2%\nIf "
                  "you answer No, the copy will be deleted.\nDo you want to open it instead?")
            : localizedString("OpenFileFromCrashRecoveryMsg",
                              "A recovery document exists for %1%, because Veltra closed unexpectedly the "
                              "last time it was open.\n%2%\nIf you do not open the recovery document, it "
                              "will be deleted.\nDo you want to open the recovery file instead?");
    const Ks::IString name = Ks::Strings::sanitizeName(copy.fileNameWithExt);
    const Ks::IString saved = inScript() ? L"/<Dummy auto-save timestamp/>"
                                         : name + (copy.wasSaved ? L": Saved at " : L": Auto-saved at ") +
                                               formatSavedTime(copy.fileSavedTime) + L".";
    Ku::MessageBox box;
    box.title(localizedString("OpenFileFromCrashRecovery", "Open recovery document instead?"));
    box.text((boost::wformat(text) % name % saved).str() +
             (isOfOtherState
                  ? Ks::IString()
                  : componentsDeletedWith({copy}) + L"<br>" +
                        localizedString("RecoveryAskedLater",
                                        "To decide later, close this question. Nothing is deleted then.")));
    box.icon(Ku::MessageBox::informationIcon);
    const int yes = box.addButton(Ku::MessageBox::yes, true);
    // "No" deletes the copy. So it isn't `MessageBox::no`, which the Escape key would press.
    const int no = box.addButton(localizedString("No", "No"));
    box.forceCloseButton(true);
    const int answer = box.show();
    return answer == yes ? Answer::open : answer == no ? Answer::decline : Answer::later;
}

/// Opens the copy as a replacement for the file `params.filePath`. `components` are the copies of its
/// components, which other open designs show instead of the `closed` ones. `then` has the components of an
/// earlier version.
Ks::Document* openFileFromCrashRecovery(const Ks::AutoSavedFileInfo& copy,
                                        Ks::CrashRecoveryLinkResolver::Copies components,
                                        const std::vector<Ks::StrongRef<Ks::Document>>& closed,
                                        const std::shared_ptr<Ks::RelationshipGraph>& then,
                                        OpenDocumentParams& params, Ks::Status& outcome) {
    auto* const documents = Ks::DocumentMgr::get();
    if (Ks::Document* const open = documents->document(copy.autoSavedFile))
        return open;
    Ks::CrashRecoveryLinkResolver references(std::move(components));
    const Ks::ContextRGNodeForDocumentOpen versions(then);
    Ks::Status status;
    Ks::Document* const document =
        documents->open(copy.autoSavedFile, !params.activate, false, status, params.relationshipGraph);
    if (document) {
        Ks::AutoSaveController::get()->claimAutoSave(copy.autoSavedFile);
        for (const auto& component : closed) {
            if (component->path() != params.filePath)
                Ku::Commands::Utils::reopenForHolders(component.get(), component->lineageId());
        }
        references.takeAllOver(document);
        Ks::takeOver(document, copy, params.filePath);
        Ks::appLog(Ks::LogType::information, L"Recovered document: " + copy.fileName + L". Backup file: " +
                                                 copy.autoSavedFile + L". Original file: " + params.filePath);
        report(true, false);
        return document;
    }
    if (Ks::LongWork::wasCancelled(status)) {
        outcome += status;
        return nullptr;
    }
    report(false, false, L"Failed to open");
    Ks::appLog(Ks::LogType::error, L"Failed in opening the document: " + status.toString() + L".");
    // The copy is kept, since there may be another way to read it.
    Ku::MessageBox::error(localizedString("CrashRecoveryFailureCouldntOpen",
                                          "Auto recovery failed. Could not open the recovered file %1%.",
                                          Ks::Strings::sanitizeName(copy.fileName)) +
                          L"<br>" +
                          localizedString("CrashRecoveryKept", "It is kept as %1%.",
                                          Ks::Strings::sanitizeName(copy.autoSavedFile)));
    return nullptr;
}

/// Tells the user that saving the recovered design would take the place of newer work.
void warnOfNewerWork(const Ks::Document* document, const Ks::AutoSavedFileInfo& copy) {
    if (!document->isDirty() || !document->isOvertaken())
        return;
    const Ks::IString name = Ks::Strings::sanitizeName(copy.fileName),
                      time = formatSavedTime(copy.fileSavedTime);
    const Ks::DesignState state = Ks::DesignStates::get()->of(*document);
    const Ks::IString text =
        !document->isCloud() ? localizedString("CrashRecoveryFileWarning",
                                               "Veltra has recovered %1% from Recovery at %2%, but its file "
                                               "has newer changes. Use Save As if you want to keep both.")
        : state.isReadOnly() || state.has(Ks::DesignState::onlyReadable)
            ? worded("CrashRecoveryReadOnlyWarning",
                     "Veltra has recovered %1% from Recovery at %2%, but there is a newer version, and the "
                     "design is read-only. Use Save As if you want to keep what was recovered.",
                     "Veltra has recovered %1% from Recovery at %2%, but there is a newer change, and the "
                     "design is read-only. Use Save As if you want to keep what was recovered.")
            : worded("CrashRecoveryInputWarning",
                     "Veltra has recovered %1% from Recovery at %2%.\nbut there is a newer version. Use \" "
                     "Save As Latest \" if you want to save it as the latest version.",
                     "Veltra has recovered %1% from Recovery at %2%.\nbut there is a newer change. Use \" "
                     "Save As Latest \" if you want to save it as the latest change.");
    Ku::MessageBox::warning(withArguments(text, {name, time}));
}

/// Whether the file exists. A file in the cache must also have a record there, or else it belongs to no
/// project any more.
bool isUsable(const Ks::IString& path) {
    std::error_code ignored;
    return std::filesystem::exists(Ks::toPath(path), ignored) && (!isInCache(path) || cloudFileOf(path));
}

/// Returns the path of the copy's original file, and downloads the file again if it has left the cache. Empty
/// when the file isn't available.
Ks::IString originalOf(const Ks::AutoSavedFileInfo& copy) {
    const auto original = Ks::toPath(copy.oriSourceFile);
    if (copy.oriSourceFile.empty() || isUsable(copy.oriSourceFile) ||
        Ks::CloudService::CloudFileStore::get()->fetchAgain(original))
        return copy.oriSourceFile;
    if (!copy.versionUrn.empty() && Ks::CloudBrowser::Browser::get()->isOnline()) {
        const Ks::HString known =
            Ks::CloudService::knownVersion(copy.versionUrn, Ks::toPath(copy.autoSavedFile));
        // The work belongs into the working copy, even if there are newer versions. Only what was changed in
        // an earlier version, whose folder has an extension, gets that version's place.
        const bool isEarlier = original.parent_path().has_extension();
        if (const auto graph =
                Ks::RelationshipGraphMgr::get()->create(isEarlier ? known : copy.lineageID, {}).first)
            return Ks::ToIString(graph->getRootNode()->filePath());
    }
    if (!copy.docHubId.empty() && !Ks::CloudOptionGroup::get()->offlineWorkflowsEnabled()) {
        report(false, false, L"OriginalFileNotFound");
        Ku::MessageBox::error(localizedString("CrashRecoveryFailureNonexist",
                                              "Auto recovery failed. Original file for %1% doesn't exist.",
                                              Ks::Strings::sanitizeName(copy.fileName)) +
                              L"<br>" +
                              localizedString("CrashRecoveryAsNew", "Your work opens as a new design."));
    }
    return {};
}

/// Tells the user why a copy can't be recovered yet. Others can be, so this doesn't count as cancelled.
void refuse(const Ks::IString& reason, Ks::Status& status) {
    Ku::MessageBox::warning(Ks::Strings::sanitizeName(reason));
    status.addError(reason);
    status.reported(true);
}

/// Whether the recovered design may replace the open one. Asks the user first if the open design would lose
/// changes or its tab.
bool mayReplace(Ks::Document* open, Ks::Status& status) {
    if (open->openedForReference() && Ks::CloudService::hasOnlySavedWork(*open))
        return true;
    // Keeps a changed component open, since closing it would discard its changes without a question.
    if (open->openedForReference()) {
        auto* const names = Ks::DesignStates::get();
        refuse(localizedString("RecoveryConflictsWithComponent",
                               "%1% can't be recovered yet, since it has unsaved changes as a component of "
                               "%2%. Save or close %2%, then choose Recover Documents in the File menu.",
                               names->shownName(*open), names->shownName(*Ks::Utility::topLevelOf(open))),
               status);
        return false;
    }
    Ku::MessageBox box;
    box.title(localizedString("RecoveryDocumentConflictWithOpen", "Recovery conflicts with open document"));
    box.text(
        localizedString("RecoveryDocumentConflictMsg",
                        "This recovered save conflicts with an open document. Do you wish to close the open "
                        "document to continue recovery?"));
    box.icon(Ku::MessageBox::warningIcon);
    box.addButton(Ku::MessageBox::cancel, true);
    const int recover = box.addButton(localizedString("RecoveryDocumentButtonTitle", "Recover"));
    if (box.show() == recover) {
        // Saved work stays in the design's file, so there is nothing to ask about it.
        const Ks::OperationContextSetter replacing(Ks::OperationContext::eReopeningDocument,
                                                   L"Open a recovery copy in place of its design");
        Ku::Commands::GivenUpChanges saved;
        for (const Ks::Document* const each : Ks::Utility::lostWith(open)) {
            if (Ks::CloudService::hasOnlySavedWork(*each))
                saved.add(each);
        }
        if (Ku::Commands::DocumentUtilities::closeDocumentsWithUserActionIfNeeded({open}, true, saved))
            return true;
    }
    status += Ks::LongWork::cancelled();
    return false;
}

/// Returns false after the user has opened or deleted the copy.
bool isLeft(const Ks::AutoSavedFileInfo& copy) {
    const auto left = Ks::AutoSaveController::get()->getAllRecoverFiles(true);
    return std::ranges::count(left, copy.autoSavedFile, &Ks::AutoSavedFileInfo::autoSavedFile) > 0;
}

/// Returns the recovery copies of all components that the recovered design will show. Also finds them below
/// components that have no copy.
std::map<Ks::IString, Ks::AutoSavedFileInfo> shownCopies(const Ks::AutoSavedFileInfo& design) {
    const auto copies = Ks::AutoSaveController::get()->getAutoSavedFiles();
    std::map<Ks::IString, Ks::AutoSavedFileInfo> shown;
    std::set<Ks::IString> seen;
    for (std::vector<Ks::IString> next{design.autoSavedFile}; !next.empty();) {
        const auto links = Ks::CloudService::linksOf(next.back());
        next.pop_back();
        for (const auto& link : links) {
            const Ks::HString lineage = Ks::ToHString(link->lineageId());
            // A copied file has the lineage of its original, but its own components.
            const Ks::IString target =
                link->lineageId() + (link->lineageUrn().empty() ? link->toPath() : Ks::IString());
            if (link->keepsGeometry() || lineage.empty() || !seen.insert(target).second)
                continue;
            for (const auto& [file, copy] : copies) {
                if (copy.lineageID == lineage && shown.emplace(file, copy).second)
                    next.push_back(file);
            }
            // A copy can belong to another assembly, while this one shows the component as it was saved.
            const auto stored = Ks::CloudService::CloudFileStore::get()->fileById(lineage);
            next.push_back(stored ? Ks::ToIString(stored->localPath) : link->toPath());
        }
    }
    return shown;
}

/// Returns the configured designs without which this copy can't show all of its components, since the project
/// has lost their configurations.
std::set<Ks::HString> missingTables(const Ks::AutoSavedFileInfo& design) {
    std::set<Ks::HString> tables;
    for (const auto& [file, copy] : shownCopies(design)) {
        const Ks::HString table = Ks::Store::designOfConfigurations(copy.docFolderUrn);
        const auto item = Ks::LocalService::get()->item(copy.lineageID);
        if (copy.isLostConfigurationOf(table) && !(item && Ks::Store::isConfigurationFolder(item->folderId)))
            tables.insert(table);
    }
    return tables;
}

/// Whether the user lets a configured design be saved in which he has changed something since it was opened.
bool maySave(const Ks::Document* table, const Ks::AutoSavedFileInfo& design) {
    Ku::MessageBox box;
    box.title(localizedString("SaveConfigurationsFirstTitle", "Save the configured design first"));
    box.text(localizedString("SaveConfigurationsFirst",
                             "<b>%1%</b> shows configurations of <b>%2%</b> that its project lacks. Save %2% "
                             "with your changes, so that they exist again?",
                             Ks::Strings::sanitizeName(design.fileName),
                             Ku::Commands::Utils::shownName(table)));
    box.icon(Ku::MessageBox::informationIcon);
    const int save = box.addButton(localizedString("Save", "Save"), true);
    box.addButton(Ku::MessageBox::cancel);
    return box.show() == save;
}

/// A design that its project has lost gets its former place there. If that isn't possible, the user is asked.
bool saveInFormerPlace(Ks::Document* design, Ks::Status& status) {
    using Ku::Commands::Utils::DocumentUtils;
    DocumentUtils::SaveOptions options{.description = DocumentUtils::defaultDescription,
                                       .fileName = design->documentName(),
                                       .parentFolder = Ks::ToHString(design->parentFolderUrn()),
                                       .dialogs = false};
    auto* const commands = Ks::TextCommandMgr::get();
    const Ks::IString earlier = commands->takeFailure();
    Ks::Status first;
    auto result = DocumentUtils::saveDocument(design, first, options);
    if (result == Ks::IDocMgmtHandler::saveFailed) {
        // A script's line doesn't fail for this if the design is saved in another place.
        commands->takeFailure();
        options.dialogs = true;
        result = DocumentUtils::saveDocument(design, status, options);
    } else {
        status += first;
    }
    if (!earlier.empty())
        commands->fail(earlier);
    return result == Ks::IDocMgmtHandler::done;
}

/// Configurations are stored with their configured design. So if the project has lost some that this copy
/// shows, recovers and saves that design first. If there is no copy of it, or the user can't save it, they
/// become designs of their own.
bool putTablesBack(const Ks::AutoSavedFileInfo& design, Ks::Status& status) {
    for (const Ks::HString& lineage : missingTables(design)) {
        const auto copies = Ks::AutoSaveController::get()->getAllRecoverFiles();
        const auto copy = std::ranges::find(copies, lineage, &Ks::AutoSavedFileInfo::lineageID);
        Ks::Document* table = Ks::CloudService::openWorkingCopy(lineage);
        if (!table && copy == copies.end())
            continue;
        if (!table)
            table = openRecoveryFile(*copy, status);
        if (!table)
            return false;
        if (Ks::Utility::isDocumentSavable(table) != Ks::Utility::UnsavableReason::none)
            continue;
        // If the user goes on with an older state of the design, saving that wouldn't bring them back.
        const bool hasLost = table->isRecoveredFile() && table->isDirty();
        if (hasLost && ((table->transactionMgr()->canUndo() && !maySave(table, design)) ||
                        !saveInFormerPlace(table, status))) {
            if (status.isOk()) {
                status += Ks::LongWork::cancelled();
                status.addError(localizedString("ConfigurationsNotSaved",
                                                "%1% was not recovered, since %2% was not saved.",
                                                design.fileName, Ks::DesignStates::get()->shownName(*table)));
            }
            return false;
        }
        if (const auto save = Ks::CloudService::awaitLastSave(lineage, status); !save.isInProject()) {
            refuse(localizedString("ConfigurationsOnTheirWay",
                                   "%1% can be recovered when %2% is in its project. %3%", design.fileName,
                                   Ks::DesignStates::get()->shownName(*table), save.reason()),
                   status);
            return false;
        }
    }
    return true;
}

/// Whether the user saw the changes in these copies together, since their designs were open at the same time.
/// An earlier version that is open beside the newest one doesn't show what was changed in that.
bool wereSeenTogether(const Ks::AutoSavedFileInfo& one, const Ks::AutoSavedFileInfo& other) {
    const auto isEarlier = [](const Ks::AutoSavedFileInfo& copy) {
        return Ks::EarlierVersions::isBesideWorkingCopy(Ks::toPath(copy.oriSourceFile));
    };
    return one.contextFolderName == other.contextFolderName ||
           (!one.session.empty() && one.session == other.session && !isEarlier(one) && !isEarlier(other));
}

/// Returns the copies of the components that bring back what the user last saw in this design, and makes sure
/// that their original files exist. They may have left the cache since, and without them the changes would
/// have no place. Configurations change only with their configured design, so for those the stored version is
/// used, as for earlier versions that another computer has recovered.
Ks::CrashRecoveryLinkResolver::Copies copiesOfComponents(const Ks::AutoSavedFileInfo& design) {
    // What a drawing shows isn't saved with it, and is recovered by itself.
    if (Ks::toPath(design.autoSavedFile).extension() == ".v2d")
        return {};
    const auto shown = shownCopies(design);
    const auto wasSeenIn = [&shown](const Ks::AutoSavedFileInfo& holder, const Ks::HString& lineage) {
        return std::ranges::any_of(shown, [&](const auto& entry) {
            return entry.second.lineageID == lineage && wereSeenTogether(holder, entry.second);
        });
    };
    Ks::CrashRecoveryLinkResolver::Copies copies;
    const auto addSeenWith = [&](const Ks::AutoSavedFileInfo& holder) {
        for (const auto& [file, copy] : shown) {
            // An unchanged assembly has a copy only to be listed with its changed components.
            if (!copy.isUnchanged && wereSeenTogether(holder, copy) &&
                (wereSeenTogether(design, copy) || !wasSeenIn(design, copy.lineageID)))
                copies.emplace(file, copy);
        }
    };
    addSeenWith(design);
    // If the project has lost the last save of another component, that comes back too, with the unsaved work
    // that continues it.
    for (const auto& [file, lost] : shown) {
        if (!lost.isLostVersion || wasSeenIn(design, lost.lineageID))
            continue;
        for (const auto& [other, copy] : shown) {
            if (other == file || copy.continues(lost))
                addSeenWith(copy);
        }
    }
    copies.erase(design.autoSavedFile);
    // A lost version is shown without what the user has changed in other work that was made from it.
    const auto all = Ks::AutoSaveController::get()->getAutoSavedFiles();
    std::erase_if(copies, [&](const auto& entry) {
        return design.isSavedVersion() && !entry.second.wasSaved &&
               std::ranges::any_of(all, [&](const auto& other) {
                   return !other.second.wasSaved && other.second.lineageID == design.lineageID &&
                          other.second.contextFolderName == entry.second.contextFolderName;
               });
    });
    std::erase_if(copies, [](const auto& entry) {
        const Ks::AutoSavedFileInfo& copy = entry.second;
        const auto item = copy.isLostVersion ? Ks::LocalService::get()->item(copy.lineageID) : std::nullopt;
        const bool isStored =
            item && (Ks::Store::isConfigurationFolder(item->folderId) || copy.isLostEarlierVersion());
        if (isStored)
            Ks::RelationshipGraphMgr::get()->create(item->id, {});
        return isStored;
    });
    for (auto& [file, copy] : copies) {
        copy.oriSourceFile = originalOf(copy);
        if (Ks::Store::isConfigurationFolder(copy.docFolderUrn))
            copy.docFolderUrn = design.docFolderUrn;
    }
    return copies;
}

/// The open designs that the copies replace, and which other designs may show as components. A component with
/// changes that were never saved isn't replaced: its copy remains in the list.
std::vector<Ks::StrongRef<Ks::Document>> openOriginals(
    const Ks::IString& original, const Ks::CrashRecoveryLinkResolver::Copies& components) {
    const auto* const documents = Ks::DocumentMgr::get();
    std::vector<Ks::StrongRef<Ks::Document>> open;
    if (Ks::Document* const document = documents->document(original))
        open.emplace_back(document);
    for (const auto& [file, copy] : components) {
        if (Ks::Document* const component = documents->document(copy.oriSourceFile);
            component && Ks::CloudService::hasOnlySavedWork(*component))
            open.emplace_back(component);
    }
    return open;
}

/// Returns the components that an earlier version had at its time. Null for a working copy, which shows their
/// newest versions.
std::shared_ptr<Ks::RelationshipGraph> componentsOfThen(const Ks::IString& original, Ks::Status& status) {
    const auto file =
        Ks::EarlierVersions::isBesideWorkingCopy(Ks::toPath(original)) ? cloudFileOf(original) : nullptr;
    return file ? Ks::EarlierVersions::componentsOfThen(file->versionUrn, status) : nullptr;
}

/// Opens the copy in place of its original.
Ks::Document* recover(const Ks::AutoSavedFileInfo& copy, OpenDocumentParams& params, Ks::Status& status) {
    const OpeningSession session;
    if (!putTablesBack(copy, status))
        return nullptr;
    // Done before the checks below, since the user can open or delete the copy during the downloads.
    checkAndPrepareRGForRecoveryOpen(copy.autoSavedFile, params);
    const auto then = componentsOfThen(params.filePath, status);
    if (Ks::LongWork::wasCancelled(status))
        return nullptr;
    fetchInserted(copy.autoSavedFile);
    auto components = copiesOfComponents(copy);
    for (const auto& [file, component] : components)
        fetchInserted(file);
    if (!isLeft(copy))
        return nullptr;
    for (const auto& open : openOriginals(params.filePath, components)) {
        if (open->isOpen() && !mayReplace(open.get(), status))
            return nullptr;
    }
    if (!session.goesOn(status))
        return nullptr;
    // Closes those that are still open as components of other designs, which will show the copies.
    const auto shownByOthers = openOriginals(params.filePath, components);
    for (const auto& open : shownByOthers)
        open->close();
    params.document =
        openFileFromCrashRecovery(copy, std::move(components), shownByOthers, then, params, status);
    params.openedFromRecovery = params.document != nullptr;
    const Ks::StrongRef<Ks::Document> document = params.document ? completeOpen(params, status) : nullptr;
    if (document)
        warnOfNewerWork(document.get(), copy);
    for (const auto& closed : shownByOthers)
        Ku::Commands::Utils::reopenForHolders(closed.get(), closed->lineageId());
    return document && document->isOpen() ? document.get() : nullptr;
}

/// Gives a design its tab again that had one before the crash, and came back as a component.
void giveTab(const Ks::AutoSavedFileInfo& copy) {
    for (Ks::Document* const open : Ks::DocumentMgr::get()->openDocuments()) {
        if (copy.wasSaved || !open->openedForReference() ||
            Ks::AutoSaveController::get()->getAutoSavedFile(open) != copy.autoSavedFile)
            continue;
        OpenDocumentParams params{.filePath = open->path(), .alreadyOpen = true, .document = open};
        Ks::Status ignored;  // it is open already
        completeOpen(params, ignored);
        return;
    }
}

/// Offers the recovery copy of a component that the user is about to edit in place, as when he opens it. He
/// was asked already about a component with a tab.
class ComponentRecovery : Ks::DocumentEventSite {
public:
    ComponentRecovery() { Ks::DocumentEventSource::get()->subscribe(this); }

private:
    void documentPreEditInPlace(Ks::DocumentEvent& event) override {
        const Ks::Document& component = *event.document();
        if (!component.openedForReference() || !Ks::CloudService::hasOnlySavedWork(component))
            return;
        OpenDocumentParams params{
            .filePath = component.path(), .isCloud = component.isCloud(), .activate = false};
        Ks::Status status;
        if (Ks::Document* const recovered = openRecoveryDocumentIfPresent(params, status))
            recovered->openedForReference(true);
        else if (!params.declinedRecoveryFile.empty())
            Ks::AutoSaveController::get()->deleteARecoveryFile(params.declinedRecoveryFile);
        event.addStatus(status);
    }
};
[[maybe_unused]] const auto* const componentRecovery = new ComponentRecovery;

}  // namespace

/// Usually returns the lineage, since the design's file can be missing in the cache. For a file outside the
/// projects it is the path, since the file can have the lineage of the design that it was exported from.
Ks::IString designOf(const Ks::AutoSavedFileInfo& copy) {
    // An earlier version counts as a design of its own, since it can be open beside the newest one.
    if (Ks::EarlierVersions::isBesideWorkingCopy(Ks::toPath(copy.oriSourceFile)))
        return copy.oriSourceFile;
    if (isUsable(copy.oriSourceFile) && !isInCache(copy.oriSourceFile))
        return copy.oriSourceFile;
    return copy.lineageID.empty() ? copy.autoSavedFile : Ks::ToIString(copy.lineageID);
}

Ks::IString componentsDeletedWith(const std::vector<Ks::AutoSavedFileInfo>& copies) {
    std::set<Ks::IString> names;
    for (const Ks::AutoSavedFileInfo& copy : copies) {
        for (const Ks::AutoSavedFileInfo& component :
             Ks::AutoSaveController::get()->goesWith(copy.autoSavedFile))
            names.insert(Ks::Strings::sanitizeName(component.fileName));
    }
    Ks::IString list;
    for (const Ks::IString& name : names)
        list += L"<br>• <b>" + name + L"</b>";
    return list.empty() ? list
                        : L"<br>" +
                              localizedString("ComponentsDeletedWithCopy",
                                              "The unsaved changes to these components would be deleted, "
                                              "too:") +
                              list;
}

Ks::Document* openRecoveryFile(const Ks::AutoSavedFileInfo& copy, Ks::Status& status) {
    const Ks::IString name = Ks::Strings::sanitizeName(copy.fileName);
    if (!copy.docHubId.empty() && !Ks::BaseAuth::isGlobalInstanceAuthenticated()) {
        report(false, false, L"LoginRequired");
        refuse(localizedString("CrashRecoveryFailureLogin",
                               "Auto recovery failed. Please login before trying to recover the file %1%.",
                               copy.fileName),
               status);
        return nullptr;
    }
    if (copy.fileSavedTime.empty()) {
        report(false, false, L"RecoveryFileInfoError");
        Ku::MessageBox::warning(
            localizedString("CrashRecoveryFailureInfo",
                            "Auto recovery failed. Could not get recovery file information for %1%.", name) +
            L"<br>" + localizedString("CrashRecoveryAsNew", "Your work opens as a new design."));
    }
    const OpeningSession session;
    const Ks::IString original = originalOf(copy);
    if (!session.goesOn(status))
        return nullptr;
    OpenDocumentParams params{
        .filePath = original, .displayName = copy.fileName, .isCloud = cloudFileOf(original) != nullptr};
    Ks::Document* const document = recover(copy, params, status);
    // The user may have opened or deleted the copy meanwhile.
    if (!document && status.isOk() && isLeft(copy)) {
        status.addError(localizedString("NotRecovered", "%1% was not recovered.", copy.fileName));
        status.reported(true);
    }
    return document;
}

bool openRecoveryFiles(std::vector<Ks::AutoSavedFileInfo> copies, Ks::Status* status) {
    auto& isRecovering = Ks::AutoSaveController::get()->inFileRecoveryProcess;
    isRecovering(true);
    const auto guard = qScopeGuard([&] { isRecovering(false); });
    bool complete = true;
    std::ranges::stable_sort(copies, std::greater(), &Ks::AutoSavedFileInfo::fileSavedTime);
    std::set<Ks::IString> opened;
    for (const Ks::AutoSavedFileInfo& copy : copies) {
        const Ks::IString design = designOf(copy);
        // An assembly that was recovered before has brought back what it shows.
        if (opened.contains(design) || !isLeft(copy)) {
            giveTab(copy);
            continue;
        }
        Ks::Status outcome;
        if (openRecoveryFile(copy, outcome))
            opened.insert(design);
        else
            complete = false;
        if (status)
            *status += outcome;
        if (Ks::LongWork::wasCancelled(outcome))
            break;
    }
    return complete;
}

Ks::Document* openRecoveryDocumentIfPresent(OpenDocumentParams& params, Ks::Status& status) {
    const auto copy =
        params.makesNewDesign() || params.isForScript() ? std::nullopt : findRecoveryFile(params.filePath);
    if (!copy)
        return nullptr;
    Ks::AutoSaveWorkflowTracker::get()->setRecoveryLocation(L"Data panel");
    const OpeningSession session;
    const bool isOfOtherState =
        params.readOnly && !Ks::EarlierVersions::isBesideWorkingCopy(Ks::toPath(copy->oriSourceFile));
    const Answer answer = ask(*copy, isOfOtherState);
    if (!session.goesOn(status))
        return nullptr;
    switch (answer) {
        case Answer::open:
            break;
        case Answer::decline:
            if (!isOfOtherState)
                params.declinedRecoveryFile = copy->autoSavedFile;
            [[fallthrough]];
        case Answer::later:
            report(false, true);
            return nullptr;
    }
    Ks::appLog(Ks::LogType::information, L"User chose to open the document " + copy->fileNameWithExt +
                                             L" from the crash recovery folder");
    // The copy may come from another version than the requested one. The recovered design then takes the
    // place of that version, and the requested one stays as it is.
    OpenDocumentParams own = params;
    own.readOnly = false;
    if (const Ks::IString original = originalOf(*copy); !original.empty()) {
        own.filePath = original;
    } else if (!copy->converts.empty()) {
        own.filePath.clear();
        own.displayName = copy->fileName;
        own.isCloud = false;
    }
    if (!session.goesOn(status))
        return nullptr;
    Ks::Document* const document = recover(*copy, own, status);
    if (document) {
        params = own;
    } else if (status.isError() && !Ks::LongWork::wasCancelled(status)) {
        status = Ks::StatusCode::makeError(status.toString(), "CANCELLED");
        status.reported(true);
    }
    return document;
}

}  // namespace OpenDocumentUtil
