#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Python.h"
#include "Platform/Base/ReplayAnswers.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/ChangesOfUser.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Documents/StepOrder.h"
#include "UI/Client/Dialogs/LabelDescriptionDialog.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Dialogs/RecordedAnswers.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Documents/Save/CyclonNewItem.h"
#include "UI/Commands/Documents/Save/CyclonSave.h"
#include "UI/Commands/Documents/Save/SaveChecks.h"
#include "UI/Commands/Documents/Save/SaveRefusals.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Documents/Save/VersionLabel.h"
#include "UI/Commands/Support/CommandRun.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands::Utils {

namespace {

using OpCode = DocumentUtils::OpCode;

bool isInProject(const Ks::Document* document) {
    return Ks::CloudService::CloudFileStore::get()->isCloudFile(Ks::toPath(document->path()));
}

/// Asks for the description and the milestone of the new version. Returns false when the user cancels.
bool queryLabelBeforeClosingSave(Ks::Document* document) {
    Ks::IString description, milestoneName;
    bool isMilestone = false, isDefaultName = false;
    std::map<Ks::IString, bool> milestoneDocuments;
    if (!LabelDescriptionDialog::getDescriptionAndMilestoneForLabel(
            document, description, milestoneName, isMilestone, isDefaultName, milestoneDocuments,
            defaultDescriptionText(), {}, false))
        return false;
    if (description.empty())
        description = defaultDescriptionText();
    for (Ks::Document* saved : Ks::Utility::getSavableDocuments(document)) {
        saved->description(description);
        saved->milestone(milestoneDocuments[saved->lineageId()] ? milestoneName : L"");
    }
    return true;
}

/// Saves a design that already has a file, while it is being closed.
OpCode saveExistingDocToCloud(Ks::Document* document, DocumentSession* session) {
    // The changed components may have become read-only meanwhile. A new version would be like the last one.
    if (!Ks::UnsavedWork(document).canBeSaved())
        return OpCode::done;
    if (!checkIfProperLocationSetForCIP(document, document->projectId()))
        return OpCode::keepOpen;
    const auto savable = Ks::Utility::getSavableDocuments(document);
    for (Ks::Document* const saved : savable) {
        if (saved->description().empty())
            saved->description(defaultDescriptionText());
    }
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument(CommandContext::documentSessionArgumentName(), session);
    context.addArgument(CommandContext::documentSessionArgumentClosing(), 1);
    const CommandRun run(L"SaveDocumentCommand", context);
    // With these codes, the user has cancelled the save at a question, so he isn't asked another one. If he
    // wasn't asked, another program has saved the file only a moment before.
    if (run.status().reported() &&
        (run.status().matchingError("NEWER_VERSION") || run.status().matchingError("DELETED")))
        return OpCode::keepOpen;
    if (run.status().isError() || Ks::UnsavedWork(document).canBeSaved())
        return queryCloseWithoutSave(document, run.status());
    saveThumbnails(savable);
    return OpCode::done;
}

OpCode save(Ks::Document* document, DocumentSession* session, bool offerDontSave) {
    if (isConfigurationPending(document))
        return saveClosingDirtyDocument(document);
    if (isInProject(document) || (document->isOnDisk() && !document->isCloud()))
        return saveExistingDocToCloud(document, session);
    Ks::Status status;
    const OpCode result = querySaveNewDocument(document, {.closing = true}, offerDontSave, status);
    return result == OpCode::saveFailed ? queryCloseWithoutSave(document, status) : result;
}

using Documents = std::vector<Ks::Document*>;

/// Adds the messages of listeners to the question about unsaved changes.
Ks::IString withMessages(Ks::Document* document, Ks::IString question, const Documents& lost) {
    Ks::DocumentSaveMsgEvent event(document, Ks::Event::before);
    event.lost(lost);
    Ks::DocumentEventSource::get()->fireDocumentSaveMsgGettingDisplayed(event);
    for (const Ks::IString& message : event.getAdditionalMsgs())
        question += L"<br />" + message;
    return question;
}

/// For `noteOnlyLookedAt`.
struct LookedAt {
    Ks::StepOrder::State state;
    std::filesystem::path file;
    /// The state of the file that the design shows.
    Ks::FileUtil::State read;
};
/// By the documents' ids in this session.
std::map<std::uint32_t, LookedAt> lookedAt;

/// Whether a replay has made all changes in these designs.
bool areOfReplay(const Documents& changed) {
    return Ks::TranscriptMgr::get()->replaying() &&
           std::ranges::none_of(
               changed, [](const Ks::Document* document) { return Ks::ChangesOfUser::areIn(*document); });
}

/// Shows the question, or gives the answer for a replay.
int ask(MessageBox& box, int dontSave, const Documents& lost) {
    if (areOfReplay(lost) && Ks::discardReplayedChanges.answered().value_or(false))
        return dontSave;
    // The recorded answers are about the changes in the recording.
    std::optional<WithoutRecordedAnswers> byUser;
    if (Ks::TranscriptMgr::get()->replaying())
        byUser.emplace();
    return box.show();
}

/// Runs `save` for a design that is being closed. A replay closes designs without saving them, so a recording
/// gets a separate line for the save before the one for closing.
OpCode recorded(Ks::Document* document, DocumentSession* session, bool saveAs,
                const std::function<OpCode()>& save) {
    auto* const transcripts = Ks::TranscriptMgr::get();
    const auto saved = Ks::Utility::getSavableDocuments(document);
    // The line that starts a replay or a script also repeats its saves.
    if (!transcripts->recording() || areOfReplay(saved) || Ks::PythonManager::get()->isRunning())
        return save();
    Ks::IString words;
    const auto add = [&words](const Ks::UniqueString* name, const CommandContext::Argument& value) {
        words +=
            L" " + Ks::ToIString(name->name()) + L" " + Ks::Strings::quote(CommandTranscript::typed(value));
    };
    const Ks::StrongRef<Ks::Document> alive(document);
    add(CommandContext::documentSessionArgumentName(), static_cast<Ks::Object*>(session));
    // Without a description, a replay would ask for one.
    add(CyclonNewItemCmdDef::labelArgument(),
        document->description().empty() ? DocumentUtils::defaultDescription : document->description());
    const auto named =
        std::ranges::find_if(saved, [](const Ks::Document* each) { return !each->milestone().empty(); });
    if (named != saved.end()) {
        add(CyclonNewItemCmdDef::isMilestoneChecked(), L"true");
        add(CyclonNewItemCmdDef::milestoneName(), (*named)->milestone());
        for (const auto& [name, lineage] : namedAmong(saved))
            add(name, lineage);
    }
    const bool isNew = saveAs || document->path().empty(), asks = asksAboutConfigurations(document);
    const OpCode result = [&save] {
        const Ks::UnrecordedSteps unrecorded;
        return save();
    }();
    if (result != OpCode::done || !document->isOnDisk() || document->isDirty())
        return result;
    if (!document->isCloud()) {
        add(CommandContext::pathArgumentName(), document->path());
    } else if (isNew) {
        add(CyclonNewItemCmdDef::itemName(), document->documentName());
        add(CyclonNewItemCmdDef::parentFolder(), document->parentFolderUrn());
    }
    if (document->isCloud() && asks)
        add(argumentName("ConfigSaveState"), answerAboutConfigurations(document, isNew));
    const Ks::IString command = document->isCloud() ? L"CyclonSave" : L"SaveDocument";
    CommandTranscript::writeHeld();
    transcripts->write(L"Commands.Start " + command + (saveAs ? L"AsCommand" : L"Command") + words);
    return result;
}

/// Whether the document's recovery copy is deleted if the user doesn't save. A version that its project has
/// lost stays.
bool losesRecoveryCopy(const Ks::Document* document) {
    return document->isRecoveredFile() && !Ks::AutoSaveController::get()->containsLostVersion(document);
}

/// A recovery document can be the last copy of what the user had saved, so its end is named.
Ks::IString listed(const Ks::Document* document) {
    const Ks::IString entry = L"<br />• <b>" + shownName(document) + L"</b>";
    return losesRecoveryCopy(document)
               ? entry + L" " + localizedString("UnsavedRecovery", "(its recovery document will be deleted)")
               : entry;
}

/// Lists the designs that lose changes if the user doesn't save, and the components that would lose them in
/// any case, since they can't be saved. Says how he can keep those.
Ks::IString editsText(const Documents& savable, const Ks::Utility::UnsavableDocuments& unsavable) {
    Ks::IString shown;
    if (!savable.empty())
        shown = localizedString("UnsavedEdits",
                                "If you don't save, your unsaved changes to these designs will "
                                "be discarded:");
    for (const Ks::Document* document : savable)
        shown += listed(document);
    if (unsavable.empty())
        return shown;
    shown += (savable.empty() ? L"" : L"<br />") +
             localizedString("UnsavableEdits", "Changes to these can't be saved:");
    std::vector<const Ks::Document*> components;
    for (const auto& [document, reason] : unsavable) {
        shown += listed(document);
        components.push_back(document);
    }
    return shown + howToKeep(components);
}

/// Ends the active command. With `accept`, its changes are committed first, since the user expects them in
/// the saved design.
void finishActiveCommand(bool accept) {
    CommandMgr* const manager = CommandMgr::getActiveCommandManager(-1);
    const Ks::StrongRef<CommandBase> command = manager ? manager->activeCommand() : nullptr;
    if (!command || command->commandDefinition()->id() == L"SelectCommand")
        return;
    const auto* interactive = Ks::query<InteractiveCommandBase>(command.get());
    if (accept && (!interactive || interactive->areInputsValidForCommit()))
        CommandDefinitionMgr::get()->executeCommitCommand();
    // After Don't Save, completed steps of the command stay in the design: if the user cancels the exit at
    // the question about another design, this one is still open and must not have lost them.
    if (!accept)
        manager->finishSteps();
    if (!command->isEnded())
        command->destroy(CommandBase::cancelled);
}

/// Ends what the user is doing in the design, so that the save contains it.
void finishEditing(const Ks::Document* document) {
    finishActiveCommand(true);
    if (Ks::EIPMgr::get()->isEditInPlaceSessionActive(document))
        CommandRun(L"EndEditInPlaceCmd", CommandContext::activeContext(CommandContext::programCode));
}

/// Asks whether to save a changed design as a new one, since it can't be saved where it is. Also names the
/// components that would lose changes with it.
OpCode askAboutReadOnly(Ks::Document* document, const Documents& components,
                        const Ks::Utility::UnsavableDocuments& unsavable,
                        const std::set<Ks::Document*>& together) {
    Ks::IString question = localizedString("ClosingDirtyReadOnlyDocument",
                                           "Do you want to save changes made to the %1% as a new document?",
                                           shownName(document));
    if (!components.empty() || !unsavable.empty())
        question += L"<br />" + editsText(components, unsavable);
    const Documents lost = Ks::Utility::lostWith(document, together);
    MessageBox box;
    box.icon(MessageBox::warningIcon);
    if (losesRecoveryCopy(document)) {
        box.title(localizedString("DeleteCrashRecoveryDocument", "Delete recovery document"));
        box.text(localizedString("CloseRecoveredDirtyReadOnlyDocument",
                                 "If you don't save, the recovery document <b>%1%</b> will be deleted.",
                                 shownName(document)) +
                 L"<br />" + question);
    } else {
        box.title(localizedString("ClosingDirtyDocumentTitle", "Unsaved changes"));
        box.text(withMessages(document, question, lost));
    }
    const int saveAs = box.addButton(localizedString("SaveDirtyReadOnlyDocument", "Save As"), true);
    const int dontSave = box.addButton(localizedString("DontSaveDirtyDocument", "Don't Save"));
    box.addButton(MessageBox::cancel);
    const int answer = ask(box, dontSave, lost);
    if (answer == dontSave) {
        Ks::CloudService::giveUpWhenClosed(*document, Ks::Utility::lostWith(document, together));
        return OpCode::dontSave;
    }
    if (answer != saveAs)
        return OpCode::keepOpen;
    finishEditing(document);
    DocumentSession* const session = SessionMgr::documentSession(document);
    return recorded(document, session, true, [&] {
        CommandContext context = CommandContext::activeContext(CommandContext::programCode);
        context.addArgument(CommandContext::documentSessionArgumentName(), session);
        context.addArgument(CyclonNewItemCmdDef::closingNewDocument(), 1);
        if (CommandMgr* manager = CommandMgr::getActiveCommandManager(-1))
            manager->executeCommand(document->isCloud() ? L"CyclonSaveAsCommand" : L"SaveDocumentAsCommand",
                                    context);
        return Ks::Utility::lostWith(document, together).empty() ? OpCode::done : OpCode::keepOpen;
    });
}

/// `savable` are those of the `lost` designs that keep their changes if the user saves.
Ks::IString unsavedChangesText(Ks::Document* document, const Documents& lost, const Documents& savable,
                               const Ks::Utility::UnsavableDocuments& unsavable,
                               const DocumentUtils::DocumentName& text) {
    const std::size_t documents = savable.size() + unsavable.size();
    Ks::IString shown;
    if (document->isOnDisk() && (documents > 1 || !document->isDirty()))
        shown = editsText(savable, unsavable);
    else if (losesRecoveryCopy(document))
        shown = localizedString("ClosingDirtyRecoveryDocument",
                                "If you don't save, the recovery document <b>%1%</b> will be deleted.",
                                shownName(document));
    else if (documents > 1)
        shown =
            localizedString("ClosingDirtyDocument",
                            "If you don't save, your unsaved changes to <b>%1%</b> and any of its external "
                            "components will be discarded.",
                            shownName(document));
    else if (text)
        shown = text(document);
    else
        shown = localizedString("ClosingDirtyDocument_generic",
                                "If you don't save, your unsaved changes to <b>%1%</b> will be discarded.",
                                shownName(document));
    return withMessages(document, shown, lost);
}

/// Whether a save would only add versions to projects. If it would also replace a file, which has no history,
/// or work that the design wasn't made from, the user is asked. He is also asked if he has only hidden parts,
/// since they would be missing in all assemblies.
bool onlyAddsVersions(const Documents& savable) {
    return std::ranges::none_of(savable, [](const Ks::Document* each) {
        return each->isRecoveredFile() || Ks::Utility::isPlainFile(*each) ||
               (each->isOnDisk() && each->isDirty() && Ks::StepOrder::areOfView(*each)) ||
               (each->isCloud() &&
                (!each->isCloudTipVersion() || Ks::DesignStates::get()->of(*each).isMissing()));
    });
}

/// Asks about the design's unsaved work and saves it, without activating the design. `done` means that all of
/// it was saved, `dontSave` that the user has given up what wasn't.
OpCode settle(Ks::Document* document, DocumentSession* session, const DocumentUtils::DocumentName& text,
              const std::set<Ks::Document*>& together) {
    const bool isTest = Ks::Test::TestMgr::testContext() && !Ks::TranscriptMgr::get()->willValidateUIAlerts();
    // "IsForceClose" marks a document whose changes the user has already agreed to lose.
    if (isTest || Ks::ApplicationOptions::isNoInteractiveUser() ||
        document->getCustomFlag("IsForceClose") == "true" || isOnlyLookedAt(*document))
        return OpCode::dontSave;

    // Also if a replay closes the design, the user decides about his changes.
    const Ks::ChangesOfUser::Decision ofUser;
    const ChoicesOfOneSave choices;
    const Ks::UnsavedWork work(document);
    const Documents lost = Ks::Utility::lostWith(document, together);
    Ks::CloudService::forgetAnswer(lost);
    const auto isLost = [&lost](const Ks::Document* each) { return std::ranges::count(lost, each) > 0; };
    Documents losing = work.savable;
    std::erase_if(losing, std::not_fn(isLost));
    auto unsavable = work.unsavable;
    std::erase_if(unsavable, [&](const auto& each) { return !isLost(each.first); });

    const auto whatIsLeft = [&](OpCode result) {
        if (result != OpCode::done)
            return result;
        // Keeps the design open if further components have become read-only during the save, since the user
        // hasn't agreed to lose their changes.
        if (!checkNothingElseLeftOut(document, unsavable))
            return OpCode::keepOpen;
        const auto left = Ks::Utility::lostWith(document, together);
        const bool isAgreed = std::ranges::all_of(left, [&](const Ks::Document* each) {
            return std::ranges::any_of(unsavable, [each](const auto& known) { return known.first == each; });
        });
        return left.empty() ? OpCode::done
               : isAgreed   ? OpCode::dontSave
                            : queryCloseWithoutSave(document, {});
    };
    const auto saveAndRecord = [&](bool offerDontSave) {
        finishEditing(document);
        return whatIsLeft(
            recorded(document, session, false, [&] { return save(document, session, offerDontSave); }));
    };
    auto& automatic = Ks::AutoSaveOptionsGroup::get()->performAutoSaveOnClose;
    // The dialog for the place of a new design doesn't name the components that Don't Save would discard.
    const bool isNamedByDialog = document->isOnDisk() || losing.size() == 1;
    if (automatic() && unsavable.empty() && isNamedByDialog && onlyAddsVersions(work.savable))
        return saveAndRecord(true);
    if (!lost.empty() && !areOwnChanges(lost))
        return OpCode::dontSave;
    if (std::erase_if(unsavable, [document](const auto& each) { return each.first == document; }) > 0)
        return askAboutReadOnly(document, losing, unsavable, together);

    const bool canSave = !losing.empty();
    MessageBox box;
    const bool isSeveral = document->isOnDisk() && (lost.size() > 1 || !document->isDirty());
    box.title(losesRecoveryCopy(document) && !isSeveral
                  ? localizedString("DeleteCrashRecoveryDocument", "Delete recovery document")
                  : localizedString("ClosingDirtyDocumentTitle", "Unsaved changes"));
    box.text(unsavedChangesText(document, lost, losing, unsavable, text));
    box.icon(MessageBox::warningIcon);
    std::optional<int> saveButton;
    if (canSave) {
        saveButton = box.addButton(localizedString("SaveDirtyDocument", "Save"), true);
        box.checkBox(localizedString("AutomaticSaveOnClose", "Automatic save on close"), automatic());
    }
    const int dontSaveButton = box.addButton(localizedString("DontSaveDirtyDocument", "Don't Save"));
    box.addButton(MessageBox::cancel, !canSave);
    const int answer = ask(box, dontSaveButton, lost);
    if (answer == saveButton) {
        automatic(box.isChecked());
        if (!isConfigurationPending(document) && isInProject(document) &&
            !queryLabelBeforeClosingSave(document))
            return OpCode::keepOpen;
        return saveAndRecord(false);
    }
    // A box that was closed is no answer: only the button gives the changes up.
    if (answer != dontSaveButton)
        return OpCode::keepOpen;
    finishActiveCommand(false);
    Ks::CloudService::giveUpWhenClosed(*document, Ks::Utility::lostWith(document, together));
    if (document->isRecoveredFile()) {
        Ks::AutoSaveEvent event(Ks::AutoSaveController::get()->getAutoSavedFile(document), document,
                                Ks::Event::plain);
        event.followUpWorkflow(L"CloseWOSave");
        Ks::AutoSaveEventSource::get()->fireCrashRecoveryAnalytics(event);
    }
    return OpCode::dontSave;
}

OpCode mayClose(OpCode result) {
    return result == OpCode::keepOpen || result == OpCode::saveFailed ? OpCode::keepOpen : OpCode::done;
}

}  // namespace

OpCode DocumentUtils::queryClosingDirtyDocument(Ks::Document* document, DocumentSession* session,
                                                const DocumentName& text) {
    return mayClose(settle(document, session, text, {}));
}

bool DocumentUtils::activateDocument(Ks::Document* document) {
    // A document that a script has opened in the background needs a tab first.
    if (document && document->isNoUI() && !document->openedForReference() && document->isOnDisk()) {
        Ks::DocumentEvent event(document, Ks::Event::before);
        Ks::DocumentEventSource::get()->fireDocumentOpenedInBackground(event);
    }
    AssetSession* const session = document ? SessionMgr::assetSession(document->activeAsset()) : nullptr;
    if (!session)
        return false;
    const int window = session->workspaceIndex();
    if (window != SessionMgr::activeSessionMgrIndex())
        SessionMgr::activate(window);
    CommandContext context(CommandContext::programCode);
    context.addArgument(CommandContext::assetSessionArgumentName(), session);
    const SessionMgr* const sessions = SessionMgr::get(window, false);
    AssetSession* const active = sessions ? sessions->activeAssetSession() : nullptr;
    CommandMgr* const manager = active ? active->commandManager() : CommandMgr::get();
    return manager->executeCommand(L"CurrentlyOpenDocumentsCommand", context).isOk();
}

OpCode DocumentUtils::settleUnsavedWork(Ks::Document* document, const DocumentName& name,
                                        const std::set<Ks::Document*>& together) {
    // Shows the design that the question is about.
    const DocumentSession* session = SessionMgr::documentSession(document);
    if (session && SessionMgr::get(session->workspaceIndex())->activeDocumentSession() != session)
        activateDocument(document);
    return settle(document, SessionMgr::documentSession(document), name, together);
}

OpCode DocumentUtils::handleUnsavedDoc(Ks::Document* document, DocumentName name) {
    return mayClose(settleUnsavedWork(document, name));
}

void noteOnlyLookedAt(const Ks::Document& document, const std::filesystem::path& file,
                      Ks::FileUtil::State read) {
    lookedAt.insert_or_assign(document.sessionWideID(),
                              LookedAt{Ks::StepOrder::stateOf(document), file, read});
}

bool isOnlyLookedAt(const Ks::Document& document) {
    const auto found = lookedAt.find(document.sessionWideID());
    return found != lookedAt.end() && found->second.state == Ks::StepOrder::stateOf(document) &&
           Ks::FileUtil::stateOf(found->second.file) == found->second.read;
}

bool areOwnChanges(const Documents& lost) {
    return !std::ranges::all_of(
        lost, [](const Ks::Document* each) { return Ks::StepOrder::isOnlyReferring(*each); });
}

OpCode saveClosingDirtyDocument(Ks::Document* document) {
    if (!checkIfProperLocationSetForCIP(document, document->projectId()))
        return OpCode::keepOpen;
    CommandContext context(CommandContext::programCode);
    const SaveConfiguration configuration = querySaveConfiguration(document, false, true, true, &context);
    if (configuration.action != SaveAction::save)
        return configuration.action == SaveAction::dontSave ? OpCode::dontSave : OpCode::keepOpen;
    Ks::Status status;
    const OpCode result =
        DocumentUtils::saveDocument(document, status, {.closing = true, .context = &context});
    if (status.isError())
        return queryCloseWithoutSave(document, status);
    return result;
}

OpCode queryCloseWithoutSave(const Ks::Document* document, const Ks::Status& status) {
    // By cancelling the save, the user has also cancelled the closing.
    if (Ks::LongWork::wasCancelled(status))
        return OpCode::keepOpen;
    MessageBox box;
    Ks::IString text = localizedString("ClosingDirtyDocument-FailedToSave",
                                       "Failed to save document <b>%1%</b>. Close document without save?",
                                       shownName(document));
    if (!status.codes().empty() && !status.reported())
        text += L"<br><br>" + Ks::Strings::sanitizeName(status.codes().back().message());
    box.text(text);
    box.icon(MessageBox::question);
    const int close = box.addButton(localizedString("CloseDirtyDocument", "Close"));
    box.addButton(MessageBox::cancel, true);
    return box.show() == close ? OpCode::dontSave : OpCode::keepOpen;
}

}  // namespace Ku::Commands::Utils
