#include "UI/Commands/Documents/Save/SaveChecks.h"

#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Documents/Save/QTMissingLocationDialog.h"
#include "UI/Commands/Documents/Save/SaveRefusals.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands::Utils {

namespace {

/// Adds the reason to the status for scripts. Users have already been told.
bool refuse(const Ks::Document* document, Ks::Status& status, const char* code) {
    const Ks::IString text =
        document->isCloud()
            ? localizedString("NotSavedReadOnly",
                              "%1% was not saved to its project. Use Save As to keep the changes.",
                              Ks::DesignStates::get()->shownName(*document))
            : localizedString("FileNotSaved", "%1% was not saved. Use Save As to keep the changes.",
                              Ks::DesignStates::get()->shownName(*document));
    status.addError(Ks::Strings::trimmed(text + L" " + Ks::DesignStates::get()->of(*document).reason()),
                    code);
    status.reported(true);
    return false;
}

/// Does the same for a design that isn't saved because of these components.
bool refuse(const Ks::Document* document, const std::vector<const Ks::Document*>& components,
            Ks::Status& status, const char* code) {
    status.addError(MessageBox::plainText(localizedString(
                        "NotSavedForComponents",
                        "%1% was not saved, since your changes to its components can't be saved now:%2%",
                        shownName(document), listOfUnsaved(components))),
                    code);
    status.reported(true);
    return false;
}

/// Asks whether the design may replace an ordinary file that was changed since the design was opened. A
/// component is saved to its file even if its assembly gets another one, so Save As doesn't help there.
bool passesNewerFile(Ks::Document* document, bool isComponent) {
    // Read before the question, since the file can change again while it is shown.
    const Ks::HString content = Ks::DesignFile::contentOf(document->path());
    MessageBox box;
    box.icon(MessageBox::warningIcon);
    box.title(localizedString("SaveOverNewerFileTitle", "The File Has Newer Changes"));
    box.text(
        localizedString("SaveOverNewerFile",
                        "The file of <b>%1%</b> was changed after the state that you have open. If you save "
                        "yours there, those changes are lost.",
                        shownName(document)) +
        L" " +
        (isComponent ? useSaveAsAndReplace()
                     : localizedString("KeepBothFiles", "To keep both, use Save As.")));
    const int replace = box.addButton(localizedString("ReplaceNewerFile", "Replace"));
    box.addButton(MessageBox::cancel, true);
    if (box.show() != replace)
        return false;
    document->base(content);
    return true;
}

/// Whether somebody else has saved a version of which the user doesn't know yet.
bool hasUnknownVersion(const Ks::Document& document) {
    const Ks::LastKnownData whileOffline;
    const auto& service = *Ks::LocalService::get();
    return std::ranges::any_of(service.versions(Ks::ToHString(document.lineageId())),
                               [&](const auto& version) {
                                   return version.number > document.replaceableVersion() &&
                                          version.createdBy != service.currentUserId();
                               });
}

bool passesNewerVersion(Ks::Document* document) {
    // Looked up before the question, since a colleague can save another version while it is shown.
    const int newest = Ks::EarlierVersions::newestVersion(Ks::ToHString(document->lineageId()));
    MessageBox box;
    box.icon(MessageBox::warningIcon);
    box.title(localizedString("SaveAsLatestDialog", "Save As Latest"));
    box.text(
        localizedString("SaveOverNewerVersion",
                        "There are newer changes to <b>%1%</b>. If you save yours as the latest, the design "
                        "will not contain those. They stay in its history.",
                        shownName(document)));
    const int save = box.addButton(localizedString("SaveAsLatestDialog", "Save As Latest"));
    box.addButton(MessageBox::cancel, true);
    if (box.show() != save)
        return false;
    document->replaceableVersion(newest);
    return true;
}

}  // namespace

bool checkSavable(const Ks::Document* document, Ks::Status& status) {
    // An unchanged design needn't be savable itself, since its components are saved without it.
    const bool savesComponents = !Ks::Utility::mustBeSaved(*document) &&
                                 Ks::UnsavedWork(const_cast<Ks::Document*>(document)).canBeSaved();
    if (savesComponents || !tellWhyUnsavable(document))
        return true;
    const auto components = unsavableComponents(document);
    return Ks::Utility::mustBeSaved(*document) || components.empty()
               ? refuse(document, status, "READ_ONLY")
               : refuse(document, components, status, "READ_ONLY");
}

bool checkComponents(const Ks::Document* document, Ks::Status& status, bool isStored) {
    const auto components = unsavableComponents(document);
    if (components.empty())
        return true;
    // Nobody reads the notices of an automated run.
    if (ScriptedAnswers::get()->automated())
        return refuse(document, components, status, "READ_ONLY");
    const auto saved = Ks::Utility::getSavableDocuments(const_cast<Ks::Document*>(document), isStored);
    if (std::ranges::count(saved, document) == 0)
        return tellUnsavableComponents(document);
    notify(L"docutils_leftout",
           localizedString("ComponentsLeftOut", "<b>%1%</b> will be saved without your changes to:%2%",
                           shownName(document), leftOutComponents(document)));
    return true;
}

/// Asks before a save of this design takes the place of newer work.
static bool passesNewerWork(Ks::Document* document, bool isComponent) {
    return !document->isOvertaken() ||
           (document->isCloud() ? passesNewerVersion(document) : passesNewerFile(document, isComponent));
}

bool checkNewerComponents(const Ks::Document* document, Ks::Status& status, bool isRepeated) {
    for (Ks::Document* const each :
         Ks::Utility::getSavableDocuments(const_cast<Ks::Document*>(document), true)) {
        if (each != document && (!isRepeated || hasUnknownVersion(*each)) && !passesNewerWork(each, true))
            return refuse(each, status, "NEWER_VERSION");
    }
    return true;
}

bool checkNewerVersions(const Ks::Document* document, bool& asLatest, Ks::Status& status, bool isRepeated) {
    // Doesn't contain a read-only design, such as an earlier version, unless it is saved with Save As Latest.
    const auto savable = Ks::Utility::getSavableDocuments(const_cast<Ks::Document*>(document), asLatest);
    const bool savesItself = !savable.empty() && savable.back() == document;
    if (!savesItself && Ks::Utility::mustBeSaved(*document)) {
        // `Document::save` refuses such a design, so nothing is replaced.
        if (!Ks::EarlierVersions::isEarlierVersion(*document))
            return true;
        tellWhySaveIsDisabled(document);
        return refuse(document, status, "READ_ONLY");
    }
    if (!checkNewerComponents(document, status, isRepeated))
        return false;
    if (!savesItself || !document->isOvertaken() ||
        ((asLatest || isRepeated) && !hasUnknownVersion(*document)))
        return true;
    if (!passesNewerWork(savable.back(), false))
        return refuse(document, status, "NEWER_VERSION");
    asLatest |= document->isCloud();
    return true;
}

bool checkNothingElseLeftOut(Ks::Document* document, const Ks::Utility::UnsavableDocuments& known) {
    Ks::Utility::UnsavableDocuments unsavable;
    Ks::Utility::getSavableDocuments(document, unsavable);
    std::vector<const Ks::Document*> components;
    for (const auto& [component, reason] : unsavable) {
        const bool isKnown =
            std::ranges::any_of(known, [&](const auto& each) { return each.first == component; });
        // Components with a tab of their own stay open, so their changes are not lost.
        if (!isKnown && component->openedForReference())
            components.push_back(component);
    }
    if (!components.empty())
        notify(L"docutils_leftout",
               localizedString("StaysOpenForComponents",
                               "<b>%1%</b> stays open, because your changes to these components could not be "
                               "saved:%2%",
                               shownName(document), listOfUnsaved(components)));
    return components.empty();
}

static DocumentUtils::FolderPointer folderOf(const Ks::Document* document) {
    DocumentUtils::FolderPointer folder;
    Ks::CloudBrowser::Browser::get()->getFolderById(Ks::ToHString(document->parentFolderUrn()), folder);
    return folder;
}

/// If the design was deleted, asks whether the save may bring it back, unless one that does so is on its way.
static bool mayComeBack(Ks::Document* document, Ks::Status& status) {
    // Keeps the document alive, since a sign-out can close it while the message box is open.
    const Ks::StrongRef<Ks::Document> kept = document;
    const Ks::HString lineage = Ks::ToHString(document->lineageId());
    if (!document->isCloud() || isOffline() ||
        !Ks::DesignStates::get()->ask(lineage).has(Ks::DesignState::inTrash) ||
        std::ranges::any_of(Ks::CloudService::CloudFileStore::get()->queuedFiles(lineage),
                            Ks::CloudService::hasChanges))
        return true;
    MessageBox box;
    box.icon(MessageBox::warningIcon);
    box.title(localizedString("DeletedMeanwhileTitle", "Deleted From Its Project"));
    box.text(localizedString(
        "DeletedMeanwhile",
        "<b>%1%</b> was deleted from its project while you worked on it. Do you want to bring it "
        "back with your changes?",
        shownName(document)));
    box.addButton(localizedString("BringBack", "Bring Back and Save"), true);
    box.addButton(MessageBox::cancel);
    if (box.show() == 0) {
        // A design of which only components are changed would not be brought back.
        document->markDirty(false);
        return true;
    }
    status.addError(
        localizedString("NotSavedDeleted",
                        "%1% was not saved, because it was deleted from its project. Save it again to bring "
                        "it back, or use Save As.",
                        Ks::DesignStates::get()->shownName(*document)),
        "DELETED");
    status.reported(true);
    return false;
}

bool checkStillInProject(Ks::Document* document, Ks::Status& status) {
    return std::ranges::all_of(Ks::Utility::getSavableDocuments(document, true),
                               [&](Ks::Document* saved) { return mayComeBack(saved, status); });
}

/// Returns the project that components have to stay in. Empty if the hub allows references between projects,
/// which personal hubs don't.
static Ks::HString onlyProject(const Ks::IString& projectId) {
    return Ks::CloudBrowser::Browser::get()->supportCrossProjectReference() ? Ks::HString()
                                                                            : Ks::ToHString(projectId);
}

static bool isMisplaced(const DocumentUtils::FolderPointer& folder, const Ks::HString& onlyProjectId) {
    return !folder || !folder->permission(Ks::CloudBrowser::Actions::WRITE_ACTION) ||
           (!onlyProjectId.empty() && folder->projectId() != onlyProjectId);
}

bool checkIfProperLocationSetForCIP(Ks::Document* document, const Ks::IString& projectId,
                                    DocumentUtils::FolderPointer folder) {
    const DocumentSession* session = SessionMgr::get(-1, true)->activeDocumentSession();
    // New components of an ordinary file become files beside it.
    if (!session || session->document() != document || (!folder && Ks::Utility::isPlainFile(*document)))
        return true;
    const auto ownFolder = [&] { return folder ? folder : folderOf(document); };
    std::vector<Ks::Document*> misplaced;
    for (Ks::Document* inner : Ks::Utility::getSavableDocuments(document)) {
        // Components that were made before their assembly had a folder are saved in the same one.
        if (inner != document && inner->path().empty() &&
            isMisplaced(inner->parentFolderUrn().empty() ? ownFolder() : folderOf(inner),
                        onlyProject(projectId)))
            misplaced.push_back(inner);
    }
    if (misplaced.empty())
        return true;
    QTMissingLocationDialog dialog(misplaced, onlyProject(projectId), ownFolder());
    if (dialog.doModal() != QDialog::Accepted)
        return false;
    for (Ks::Document* inner : misplaced)
        inner->parentFolderUrn(Ks::ToIString(dialog.getSelectedFolderUrn()));
    return true;
}

void DocumentUtils::getProjectID(const Ks::IString& path, Ks::IString& projectId) {
    if (const auto file = Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(path)))
        projectId = Ks::ToIString(file->projectId);
}

bool hasCrossProjectDeriveReference(Ks::Document* document, const Ks::IString& projectId) {
    for (const auto& [name, link] : document->linkMgr()->allLinkInfos()) {
        if (link->linkType() == Ks::LinkInfo::own)
            continue;
        Ks::IString target;
        if (const auto file = Ks::CloudBrowser::Browser::get()->getFileById(Ks::ToHString(link->lineageId())))
            target = Ks::ToIString(file->projectId());
        else if (!link->toPath().empty())
            DocumentUtils::getProjectID(link->toPath(), target);
        else if (const Ks::Document* open = link->toDocument())
            target = open->projectId();
        if (target.empty() || target == projectId)
            continue;
        notify(
            L"docutils_invalidselection",
            localizedString("Invalid Design Selection",
                            "Derive references can only be created within the same Hub and within the same "
                            "Project. Please select a Design that meets these criteria.") +
                L" " + useArchiveInstead());
        return true;
    }
    return false;
}

}  // namespace Ku::Commands::Utils
