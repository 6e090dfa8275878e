#include "UI/Commands/Documents/Save/SaveChecks.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Archives/ArchiveImport.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DistinctNames.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Documents/Save/CyclonSave.h"
#include "UI/Commands/Documents/Save/QTMissingLocationDialog.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands::Utils {

namespace {

constexpr SaveRefusals refusals{L"docutility_noreservation2", L"docutils_readonly",
                                L"docutility_readonlychild2"};

void notify(const wchar_t* key, const Ks::IString& text, const Ks::IString& title = {}) {
    MessageManager::get()->addMessage(Message::make(text, key, 2, title));
}

/// Tells the user why the active design doesn't allow what he has just tried.
void reject(const wchar_t* key, const Ks::IString& text, const Ks::IString& title = {}) {
    Message message = Message::make(text, key, 2, title);
    message.isAboutThisDesign = true;
    MessageManager::get()->addMessage(message);
}

/// Returns the opening tag of a link to a help topic. The texts end the link with "Learn More</a>".
Ks::IString helpLink(const wchar_t* topic) {
    const Ks::IString address = Ks::Utility::getLocalizedHelpWebSite(topic);
    return address.empty() ? L"<a>" : L"<a href=\"" + Ks::Strings::sanitizeName(address) + L"\">";
}

/// Adds the reason to the status for scripts. Users have already been told.
bool refuse(const Ks::Document* document, Ks::Status& status, const char* code) {
    const Ks::IString text =
        document->isCloud()
            ? localizedString("NotSavedReadOnly",
                              "%1% was not saved to its project. Use Save As to keep the changes.",
                              document->displayName())
            : localizedString("FileNotSaved", "%1% was not saved. Use Save As to keep the changes.",
                              document->displayName());
    status.addError(Ks::Strings::trimmed(text + L" " + Ks::DesignStates::get()->of(*document).reason()),
                    code);
    status.reported(true);
    return false;
}

/// Lists components that can't be saved, with the reasons, and says how the user can keep their changes. Save
/// As of their assembly leaves these out.
Ks::IString listOfUnsaved(const std::vector<const Ks::Document*>& components) {
    Ks::IString list;
    bool hasFiles = false, hasReplaceable = false;
    for (const Ks::Document* component : components) {
        const Ks::DesignState state = Ks::DesignStates::get()->of(*component);
        list += L"<br><b>" + shownName(component) + L"</b>: " + Ks::Strings::sanitizeName(state.reason());
        (component->isCloud() || state.isMissing() ? hasReplaceable : hasFiles) = true;
    }
    if (hasFiles)
        list += L"<br>" + localizedString("KeepComponentChanges",
                                          "To keep changes of a component, open it in its own tab and use "
                                          "Save As there.");
    if (hasReplaceable)
        list += L"<br>" + localizedString("KeepComponent",
                                          "To keep a component as you see it, use Save As and Replace in its "
                                          "menu, in the browser of the design that contains it. If you have "
                                          "deleted it there, undo that first.");
    return list;
}

/// The changed components that can't be saved now.
std::vector<const Ks::Document*> unsavableComponents(const Ks::Document* document) {
    Ks::Utility::UnsavableDocuments unsavable;
    Ks::Utility::getSavableDocuments(const_cast<Ks::Document*>(document), unsavable);
    std::vector<const Ks::Document*> components;
    for (const auto& [each, reason] : unsavable) {
        if (each != document)
            components.push_back(each);
    }
    return components;
}

/// Tells the user which changed components can't be saved. Returns false if there are none.
bool tellUnsavableComponents(const Ks::Document* document) {
    const Ks::IString components = leftOutComponents(document);
    if (!components.empty())
        notify(L"docutils_components",
               localizedString("ComponentsNotSavable",
                               "Your changes to components of <b>%1%</b> can't be saved now:%2%",
                               shownName(document), components));
    return !components.empty();
}

/// Asks whether the design may replace an ordinary file that was changed since the design was opened.
bool passesNewerFile(Ks::Document* document) {
    // Read before the question, since the file can change again while it is shown.
    const Ks::HString content = Ks::DesignFile::contentOf(document->path());
    MessageBox box;
    box.icon(MessageBox::warningIcon);
    box.title(localizedString("SaveOverNewerFileTitle", "The File Has Newer Changes"));
    box.text(
        localizedString("SaveOverNewerFile",
                        "The file of <b>%1%</b> was changed after the state that you have open. If you save "
                        "yours there, those changes are lost. To keep both, use Save As.",
                        shownName(document)));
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

Ks::IString shownName(const Ks::Document* document) {
    return Ks::Strings::sanitizeName(Ks::distinctName(*document));
}

Ks::IString reservationHolder(const Ks::Document* document) {
    const Ks::IString holder = Ks::DesignStates::get()->of(*document).holder;
    return holder.empty() ? localizedString("DocUtilsDefaultReservationUserName", "Another person")
                          : Ks::Strings::sanitizeName(holder);
}

Ks::IString lockedText(const Ks::Document* document) {
    return localizedString(
        "DesignLocked",
        "<b>%1%</b> is locked. Until it is unlocked, you can keep your changes with Save As only.",
        shownName(document));
}

Ks::IString leftOutComponents(const Ks::Document* document) {
    return listOfUnsaved(unsavableComponents(document));
}

Ks::IString whyPlaceIsClosed(const Ks::DesignState& state) {
    switch (state.main()) {
        case Ks::DesignState::deletedProject:
            return localizedString("PlaceProjectDeleted", "The project was deleted");
        case Ks::DesignState::archivedProject:
            return localizedString("PlaceProjectArchived", "The project is archived");
        case Ks::DesignState::inTrashedFolder:
            return localizedString("PlaceFolderDeleted", "The folder was deleted");
        case Ks::DesignState::deletedConfiguration:
            return localizedString("PlaceConfigurationDeleted", "The configuration was deleted");
        case Ks::DesignState::beingConverted:
            return localizedString("PlaceTakenByConfiguredDesign",
                                   "You have converted it to a configured design");
        default:
            return {};
    }
}

bool tellWhyUnsavable(const Ks::Document* document) {
    // If only components have changes, Save As of the design itself would keep nothing.
    if (document->isReadOnly() && tellUnsavableComponents(document) && !Ks::Utility::mustBeSaved(*document))
        return true;
    constexpr const wchar_t* key = L"docutils_unsavable";
    const Ks::DesignState state = Ks::DesignStates::get()->of(*document);
    const Ks::IString closed = whyPlaceIsClosed(state);
    if (CyclonSaveAsCmdDef::isCopiedInstead(const_cast<Ks::Document*>(document)))
        notify(key,
               isOffline()
                   ? localizedString("SampleCopiedOnline",
                                     "<b>%1%</b> is a sample and can't be saved. To have it in a project "
                                     "of yours, go online and use Copy in the data panel.",
                                     shownName(document))
                   : localizedString("SampleCopiedInstead",
                                     "<b>%1%</b> is a sample and can't be saved. To have it in a project "
                                     "of yours, use Copy in the data panel.",
                                     shownName(document)));
    else if (document->isReadOnly(Ks::ROType::sample))
        notify(key,
               localizedString("SampleNotSavable",
                               "<b>%1%</b> is a sample and can't be saved. Use Save As to keep your changes.",
                               shownName(document)));
    else if (document->isReadOnly(Ks::ROType::noWritePermission) && !closed.empty())
        notify(key, localizedString("PlaceClosedNotSavable",
                                    "<b>%1%</b> can't be saved where it was. %2%. Use Save As to keep the "
                                    "design.",
                                    shownName(document), closed));
    else if (document->isReadOnly(Ks::ROType::noWritePermission) && state.has(Ks::DesignState::configuration))
        notify(key, localizedString("ConfigurationNotSavable",
                                    "<b>%1%</b> is a configuration, and changes with its design. Use Save As "
                                    "to keep your changes.",
                                    shownName(document)));
    else if (document->isReadOnly(Ks::ROType::noWritePermission))
        notify(key, localizedString("NoPermissionToSave",
                                    "You have no permission to save <b>%1%</b>. Ask an administrator of its "
                                    "project, or use Save As to keep your changes.",
                                    shownName(document)));
    else if (document->isReadOnly(Ks::ROType::locked))
        notify(key, lockedText(document));
    else if (document->isReadOnly(Ks::ROType::reserved))
        refusals.tellReserved(document);
    else if (document->isReadOnly(Ks::ROType::markedReadOnly))
        refusals.tellReadOnlyForMe(document, document);
    else
        return false;
    return true;
}

void tellWhySaveIsDisabled(const Ks::Document* document) {
    if (tellWhyUnsavable(document))
        return;
    if (Ks::EarlierVersions::isEarlierVersion(*document))
        notify(
            L"docutils_unsavable",
            localizedString("EarlierVersionNotSavable",
                            "<b>%1%</b> is not the latest state. To save it, use Save As Latest or Save As.",
                            shownName(document)));
    else if (tellUnsavableComponents(document) || !Ks::Utility::isPlainFile(*document))
        return;
    else if (Ks::ArchiveImport::isUnpacked(Ks::toPath(document->path())) && document->linkMgr()->hasLinks())
        notify(L"docutils_unsavable",
               localizedString("ArchiveNotSaved",
                               "<b>%1%</b> was opened from an archive. To keep your changes, use Export "
                               "Archive. To work on it in a project, upload the archive.",
                               shownName(document)));
    else if (document->isDirty())
        notify(L"docutils_unsavable",
               localizedString("LocalFileNotSaved",
                               "<b>%1%</b> is a file on this computer. To keep your changes, use Save As, or "
                               "put the design into a project with Save Here in the data panel.",
                               shownName(document)));
    else if (!Ks::UnsavedWork(const_cast<Ks::Document*>(document)).isEmpty())
        notify(L"docutils_unsavable",
               localizedString("LocalFileComponentsNotSaved",
                               "<b>%1%</b> is a file on this computer. Your changes to its components are "
                               "saved when you close it and choose Save.",
                               shownName(document)));
}

bool checkSavable(const Ks::Document* document, Ks::Status& status) {
    // An unchanged design needn't be savable itself, since its components are saved without it.
    const bool savesComponents = !Ks::Utility::mustBeSaved(*document) &&
                                 Ks::UnsavedWork(const_cast<Ks::Document*>(document)).canBeSaved();
    if (savesComponents || !tellWhyUnsavable(document))
        return true;
    const auto components = unsavableComponents(document);
    return refuse(Ks::Utility::mustBeSaved(*document) || components.empty() ? document : components.front(),
                  status, "READ_ONLY");
}

bool checkComponents(const Ks::Document* document, Ks::Status& status) {
    const auto components = unsavableComponents(document);
    if (components.empty())
        return true;
    // Nobody reads the notices of an automated run.
    if (ScriptedAnswers::get()->automated())
        return refuse(components.front(), status, "READ_ONLY");
    notify(L"docutils_leftout",
           localizedString("ComponentsLeftOut", "<b>%1%</b> will be saved without your changes to:%2%",
                           shownName(document), leftOutComponents(document)));
    return true;
}

bool checkMaySaveInPlace(const Ks::Document* document, bool& asLatest, Ks::Status& status) {
    return checkSavable(document, status) && checkComponents(document, status) &&
           checkNewerVersions(document, asLatest, status);
}

/// Asks before a save of this design takes the place of newer work.
static bool passesNewerWork(Ks::Document* document) {
    return !document->isOvertaken() ||
           (document->isCloud() ? passesNewerVersion(document) : passesNewerFile(document));
}

bool checkNewerComponents(const Ks::Document* document, Ks::Status& status) {
    for (Ks::Document* const each :
         Ks::Utility::getSavableDocuments(const_cast<Ks::Document*>(document), true)) {
        if (each != document && !passesNewerWork(each))
            return refuse(each, status, "NEWER_VERSION");
    }
    return true;
}

bool checkNewerVersions(const Ks::Document* document, bool& asLatest, Ks::Status& status) {
    // Doesn't contain an earlier version that the user has opened, unless it is saved with Save As Latest.
    const auto savable = Ks::Utility::getSavableDocuments(const_cast<Ks::Document*>(document), asLatest);
    const bool savesItself = !savable.empty() && savable.back() == document;
    if (!savesItself && Ks::Utility::mustBeSaved(*document))
        return true;
    if (!checkNewerComponents(document, status))
        return false;
    if (!savesItself || !document->isOvertaken() || (asLatest && !hasUnknownVersion(*document)))
        return true;
    if (!passesNewerWork(savable.back()))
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

bool SaveRefusals::check(const Ks::Document* document) const {
    using Reason = Ks::Utility::UnsavableReason;
    Ks::Utility::UnsavableDocuments unsavable;
    Ks::Utility::getSavableDocuments(const_cast<Ks::Document*>(document), unsavable);
    for (const auto& [other, reason] : unsavable) {
        if (reason == Reason::reserved)
            return tellReserved(other), false;
        if (reason == Reason::readOnly && other->isReadOnly(Ks::ROType::markedReadOnly))
            return tellReadOnlyForMe(document, other), false;
        if (reason == Reason::readOnlyChild)
            return tellReadOnlyChild(other), false;
    }
    return true;
}

void SaveRefusals::tellReserved(const Ks::Document* document) const {
    reject(reserved,
           localizedString(
               "CanSaveErrorNoReservation",
               "%1% is editing this design.  The feature you are trying to use is disabled because it "
               "requires saving the design, and saving is prevented while another person is "
               "editing.<br></br> <br> %2%Learn More</a>",
               reservationHolder(document), helpLink(L"Reservations")));
}

void SaveRefusals::tellReadOnlyForMe(const Ks::Document* saved, const Ks::Document* readOnly) const {
    reject(readOnlyForMe,
           localizedString(
               "CanNotSaveDesignDRSReadOnly",
               "The <b>%1%</b> is currently read-only for you.<br></br>This feature requires saving of "
               "the <b>%2%</b> and you cannot save any changes until you make the <b>%1%</b> savable "
               "again.<br></br> <br> %3%Learn More</a>",
               shownName(readOnly), shownName(saved), helpLink(L"ReadOnlyForMe")),
           localizedString("DisableReadOnlyCmd", "Read-Only For Me"));
}

void SaveRefusals::tellReadOnlyChild(const Ks::Document* child) const {
    if (child)
        reject(readOnlyChild,
               localizedString(
                   "CanSaveErrorReadOnlyChild",
                   "The feature you are trying to use is disabled because it requires saving the design, "
                   "and saving is prevented as \"%1%\" is read-only.",
                   shownName(child)));
}

bool DocumentUtils::checkSaveDocumentAndNotify(const Ks::Document* document) {
    return refusals.check(document);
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
                        document->displayName()),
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
    if (!session || session->document() != document)
        return true;
    std::vector<Ks::Document*> misplaced;
    for (Ks::Document* inner : Ks::Utility::getSavableDocuments(document)) {
        if (inner->openedForReference() && inner->path().empty() &&
            isMisplaced(folderOf(inner), onlyProject(projectId)))
            misplaced.push_back(inner);
    }
    if (misplaced.empty())
        return true;
    QTMissingLocationDialog dialog(misplaced, onlyProject(projectId), folder ? folder : folderOf(document));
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
                            "Project. Please select a Design that meets these criteria."));
        return true;
    }
    return false;
}

}  // namespace Ku::Commands::Utils
