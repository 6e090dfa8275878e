/*
 * Picks an explanation for a design whose saving is blocked and hands it to the MessageManager.
 * For a disabled Save, tellWhySaveIsDisabled first runs tellWhyUnsavable, which deals with
 * read-only designs, and goes on to earlier versions, components and plain files if that returns
 * false. The two checkSaveDocumentAndNotify methods take another path: they go through the
 * documents that getSavableDocuments reports and stop at the first one that check has a text for.
 * The functions that return a reason use an empty string for "no reason found here", so the order
 * of the tests decides what the user reads.
 */
#include "UI/Commands/Documents/Save/SaveRefusals.h"

#include "Platform/Base/Paths.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Archives/ArchiveImport.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Documents/DistinctNames.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Commands/Documents/Save/CyclonSave.h"
#include "UI/Commands/Documents/Save/DocumentUtility.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands::Utils {

void notify(const wchar_t* id, const Ks::IString& text) {
    MessageManager::get()->addMessage(Message::make(text, id, 2));
}

// Names are placed in rich text next to bold tags, so they pass through sanitizeName here. Callers
// insert the result as it is.
Ks::IString shownName(const Ks::Document* document) {
    return Ks::Strings::sanitizeName(Ks::distinctName(*document));
}

// The name fills the start of "%1% is editing this design", so it must not be empty. Without a
// known holder the sentence begins with "Another person".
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

Ks::IString useSaveAsAndReplace() {
    return localizedString("KeepComponent",
                           "To keep a component as you see it, use Save As and Replace in its menu, in the "
                           "browser of the design that contains it. If you have deleted it there, undo that "
                           "first.");
}

// Gives at most one piece of advice per kind, however many components there are. Two cloud
// components and one local file give two lines, the one for files first. An empty vector gives an
// empty string, which listOfUnsaved relies on.
Ks::IString howToKeep(const std::vector<const Ks::Document*>& components) {
    bool hasFiles = false, hasReplaceable = false;
    for (const Ks::Document* component : components) {
        // Cloud components, and those whose state says they are missing, get the Save As and
        // Replace advice. The rest are told to be opened in a tab of their own. The conditional
        // expression below yields a reference to one of the two flags, so each component sets
        // exactly one.
        const bool isReplaceable =
            component->isCloud() || Ks::DesignStates::get()->of(*component).isMissing();
        (isReplaceable ? hasReplaceable : hasFiles) = true;
    }
    Ks::IString advice;
    if (hasFiles)
        advice += L"<br>" + localizedString("KeepComponentChanges",
                                            "To keep changes of a component, open it in its own tab and use "
                                            "Save As there.");
    if (hasReplaceable)
        advice += L"<br>" + useSaveAsAndReplace();
    return advice;
}

// Each entry starts with its own line break, so the list can directly follow the colon of a
// sentence, as in tellUnsavableComponents.
Ks::IString listOfUnsaved(const std::vector<const Ks::Document*>& components) {
    Ks::IString list;
    for (const Ks::Document* component : components)
        list += L"<br><b>" + shownName(component) + L"</b>: " +
                Ks::Strings::sanitizeName(Ks::DesignStates::get()->of(*component).reason());
    // With no components both parts are empty, and so is the result. Text added here
    // unconditionally would make tellUnsavableComponents show a notice when there is nothing to
    // report.
    return list + howToKeep(components);
}

std::vector<const Ks::Document*> unsavableComponents(const Ks::Document* document) {
    Ks::Utility::UnsavableDocuments unsavable;
    // getSavableDocuments takes a non-const pointer, hence the cast. It fills the second argument
    // with pairs of a document and the reason why it can't be saved.
    Ks::Utility::getSavableDocuments(const_cast<Ks::Document*>(document), unsavable);
    std::vector<const Ks::Document*> components;
    for (const auto& [each, reason] : unsavable) {
        // The design itself can be among the entries. It is left out because its own reasons are
        // told separately, by tellWhyUnsavable.
        if (each != document)
            components.push_back(each);
    }
    return components;
}

Ks::IString leftOutComponents(const Ks::Document* document) {
    return listOfUnsaved(unsavableComponents(document));
}

bool tellUnsavableComponents(const Ks::Document* document) {
    const Ks::IString components = leftOutComponents(document);
    // The text serves as the test as well: it is empty exactly when unsavableComponents found
    // none.
    if (!components.empty())
        notify(L"docutils_components",
               localizedString("ComponentsNotSavable",
                               "Your changes to components of <b>%1%</b> can't be saved now:%2%",
                               shownName(document), components));
    return !components.empty();
}

// The results are clauses without a full stop, because whyReadOnly puts them into a sentence that
// adds it. For a deleted project the user reads "can't be saved where it was. The project was
// deleted. Use Save As to keep the design."
Ks::IString whyPlaceIsClosed(const Ks::DesignState& state) {
    switch (state.main()) {
        case Ks::DesignState::deletedProject:
            return localizedString("PlaceProjectDeleted", "The project was deleted");
        case Ks::DesignState::archivedProject:
            return localizedString("PlaceProjectArchived", "The project is archived");
        case Ks::DesignState::deletedFolder:
        case Ks::DesignState::inTrashedFolder:
            return localizedString("PlaceFolderDeleted", "The folder was deleted");
        case Ks::DesignState::deletedConfiguration:
            return localizedString("PlaceConfigurationDeleted", "The configuration was deleted");
        case Ks::DesignState::beingConverted:
            return localizedString("PlaceTakenByConfiguredDesign",
                                   "You have converted it to a configured design");
        case Ks::DesignState::readOnlyTeam:
            return localizedString("PlaceTeamReadOnly", "The team can only be read");
        default:
            return {};
    }
}

namespace {

/// Tells the user why the active design doesn't allow what he has just tried. Returns false.
bool reject(const wchar_t* id, const Ks::IString& text, const Ks::IString& title = {}) {
    // Differs from notify by the optional title and by marking the message as being about this
    // design. The constant false lets check return the result directly.
    Message message = Message::make(text, id, 2, title);
    message.isAboutThisDesign = true;
    MessageManager::get()->addMessage(message);
    return false;
}

/// Returns the opening tag of a link to a help topic. The texts end the link with "Learn More</a>".
Ks::IString helpLink(const wchar_t* topic) {
    const Ks::IString address = Ks::Utility::getLocalizedHelpWebSite(topic);
    // Without an address the tag is still opened, just with no target, because the texts contain
    // the closing tag in any case.
    return address.empty() ? L"<a>" : L"<a href=\"" + Ks::Strings::sanitizeName(address) + L"\">";
}

bool tellReserved(const wchar_t* id, const Ks::Document* document) {
    return reject(id,
                  localizedString(
                      "CanSaveErrorNoReservation",
                      "%1% is editing this design.  The feature you are trying to use is disabled because it "
                      "requires saving the design, and saving is prevented while another person is "
                      "editing.<br></br> <br> %2%Learn More</a>",
                      reservationHolder(document), helpLink(L"Reservations")));
}

// The two documents can differ: a read-only component can keep the design that contains it from
// being saved. For a design that is itself marked read-only, tellWhyUnsavable passes it twice.
bool tellReadOnlyForMe(const wchar_t* id, const Ks::Document* saved, const Ks::Document* readOnly) {
    return reject(
        id,
        localizedString(
            "CanNotSaveDesignDRSReadOnly",
            "The <b>%1%</b> is currently read-only for you.<br></br>This feature requires saving of "
            "the <b>%2%</b> and you cannot save any changes until you make the <b>%1%</b> savable "
            "again.<br></br> <br> %3%Learn More</a>",
            shownName(readOnly), shownName(saved), helpLink(L"ReadOnlyForMe")),
        localizedString("DisableReadOnlyCmd", "Read-Only For Me"));
}

/// The ids of the notices by which a feature says why it can't save, so that it replaces only its own ones.
struct NoticeIds {
    const wchar_t *reserved, *readOnlyForMe, *readOnlyChild;
};
constexpr NoticeIds ofSave{L"docutility_noreservation2", L"docutils_readonly", L"docutility_readonlychild2"};
constexpr NoticeIds ofAddIns{L"docutility_noreservation", L"docutility_readonly",
                             L"docutility_readonlychild"};

// Shows one notice at most, for the first entry that matches, and returns false then. True means
// that no entry matched, which includes an empty list.
bool check(const Ks::Document* document, const NoticeIds& ids) {
    using Reason = Ks::Utility::UnsavableReason;
    Ks::Utility::UnsavableDocuments unsavable;
    Ks::Utility::getSavableDocuments(const_cast<Ks::Document*>(document), unsavable);
    for (const auto& [other, reason] : unsavable) {
        if (reason == Reason::reserved)
            return tellReserved(ids.reserved, other);
        // The notice tells the user to make the document savable again, which fits only the
        // read-only mark. Entries that are read-only for another reason are passed over here.
        if (reason == Reason::readOnly && other->isReadOnly(Ks::ROType::markedReadOnly))
            return tellReadOnlyForMe(ids.readOnlyForMe, document, other);
        if (reason == Reason::readOnlyChild)
            return reject(ids.readOnlyChild,
                          localizedString("CanSaveErrorReadOnlyChild",
                                          "The feature you are trying to use is disabled because it requires "
                                          "saving the design, and saving is prevented as \"%1%\" is "
                                          "read-only.",
                                          shownName(other)));
    }
    return true;
}

/// Returns why a read-only design can't be saved where it is, and what helps. Empty if only this user keeps
/// it from being saved, or a colleague who has reserved it.
Ks::IString whyReadOnly(const Ks::Document* document) {
    const Ks::IString name = shownName(document);
    // Must come before the general test for samples, whose text recommends Save As. These samples
    // are to be copied in the data panel instead, and the offline text adds that the user has to
    // go online first.
    if (CyclonSaveAsCmdDef::isCopiedInstead(const_cast<Ks::Document*>(document)))
        return isOffline() ? localizedString("SampleCopiedOnline",
                                             "<b>%1%</b> is a sample and can't be saved. To have it in a "
                                             "project of yours, go online and use Copy in the data panel.",
                                             name)
                           : localizedString("SampleCopiedInstead",
                                             "<b>%1%</b> is a sample and can't be saved. To have it in a "
                                             "project of yours, use Copy in the data panel.",
                                             name);
    if (document->isReadOnly(Ks::ROType::sample))
        return localizedString("SampleNotSavable",
                               "<b>%1%</b> is a sample and can't be saved. Use Save As to keep your changes.",
                               name);
    // With write permission, a lock is the one remaining cause explained here. The empty string
    // otherwise lets tellWhyUnsavable go on to a reservation or the user's own read-only mark.
    if (!document->isReadOnly(Ks::ROType::noWritePermission))
        return document->isReadOnly(Ks::ROType::locked) ? lockedText(document) : Ks::IString();
    const Ks::DesignState state = Ks::DesignStates::get()->of(*document);
    // A closed place is tested before the configuration and the missing permission, since asking
    // an administrator for permission would not help if, for example, the project was deleted.
    if (const Ks::IString closed = whyPlaceIsClosed(state); !closed.empty())
        return localizedString("PlaceClosedNotSavable",
                               "<b>%1%</b> can't be saved where it was. %2%. Use Save As to keep the design.",
                               name, closed);
    if (state.has(Ks::DesignState::configuration))
        return localizedString("ConfigurationNotSavable",
                               "<b>%1%</b> is a configuration, and changes with its design. Use Save As to "
                               "keep your changes.",
                               name);
    return localizedString("NoPermissionToSave",
                           "You have no permission to save <b>%1%</b>. Ask an administrator of its project, "
                           "or use Save As to keep your changes.",
                           name);
}

/// Returns why Save does nothing for a file on this computer, and what helps. Empty if nothing is unsaved.
Ks::IString whyFileIsNotSaved(const Ks::Document* document) {
    // Both conditions are needed: an unpacked design without links goes on to the tests below and
    // is treated like another file on this computer.
    if (Ks::ArchiveImport::isUnpacked(Ks::toPath(document->path())) && document->linkMgr()->hasLinks())
        return localizedString("ArchiveNotSaved",
                               "<b>%1%</b> was opened from an archive. To keep your changes, use Export "
                               "Archive. To work on it in a project, upload the archive.",
                               shownName(document));
    const Ks::UnsavedWork work(const_cast<Ks::Document*>(document));
    // True if no document other than this one has changed, and also if nothing has, so the tests
    // below ask for isDirty too. If the design and one component have changed, it is false and the
    // text that mentions components is chosen.
    const bool isOnlyOwn =
        std::ranges::all_of(work.changed, [&](const Ks::Document* each) { return each == document; });
    if (document->isDirty() && isOnlyOwn && document->isReadOnly())
        return localizedString("LocalFileNotSaved",
                               "<b>%1%</b> is a file on this computer. To keep your changes, use Save As, or "
                               "put the design into a project with Save Here in the data panel.",
                               shownName(document));
    // Reached with a writable file only, as the read-only case has returned above. That is why
    // this text can promise saving on close.
    if (document->isDirty() && isOnlyOwn)
        return localizedString("LocalFileSavedWhenClosed",
                               "<b>%1%</b> is a file on this computer. Your changes are saved when you close "
                               "it and choose Save. To put the design into a project, use Save Here in the "
                               "data panel.",
                               shownName(document));
    if (!work.isEmpty())
        return localizedString("LocalFileComponentsNotSaved",
                               "<b>%1%</b> is a file on this computer. Your changes, also those to its "
                               "components, are saved when you close it and choose Save.",
                               shownName(document));
    return {};
}

}  // namespace

bool DocumentUtils::checkSaveDocumentAndNotify(const Ks::Document* document) {
    return check(document, ofSave);
}

bool DocumentUtility::checkSaveDocumentAndNotify(const Ks::Document* document) {
    return check(document, ofAddIns);
}

// The order of the conditions matters, because tellUnsavableComponents shows a notice as it is
// evaluated. For a design that isn't read-only it isn't called here, which leaves it to
// tellWhySaveIsDisabled. If the design itself must be saved too, the user gets the components
// notice and then the reason for the design.
bool tellWhyUnsavable(const Ks::Document* document) {
    // If only components have changes, Save As of the design itself would keep nothing.
    if (document->isReadOnly() && tellUnsavableComponents(document) && !Ks::Utility::mustBeSaved(*document))
        return true;
    // The text from whyReadOnly wins over the two cases below: a design both locked and reserved
    // is reported as locked. The results of tellReserved and tellReadOnlyForMe are ignored, as
    // they are false even though a notice was shown.
    if (const Ks::IString why = whyReadOnly(document); !why.empty())
        notify(L"docutils_unsavable", why);
    else if (document->isReadOnly(Ks::ROType::reserved))
        tellReserved(ofSave.reserved, document);
    else if (document->isReadOnly(Ks::ROType::markedReadOnly))
        tellReadOnlyForMe(ofSave.readOnlyForMe, document, document);
    else
        return false;
    return true;
}

void tellWhySaveIsDisabled(const Ks::Document* document) {
    if (tellWhyUnsavable(document))
        return;
    Ks::IString why;
    // A design opened for comparison gets its own text even if it is an earlier version as well.
    // The last condition shows the components notice itself, and the reason for a plain file is
    // looked up only if there were no such components.
    if (Ks::EarlierVersions::isForComparison(*document))
        why = localizedString("ComparisonNotSavable",
                              "<b>%1%</b> was opened only to compare it. To save it, use Save As Latest or "
                              "Save As.",
                              shownName(document));
    else if (Ks::EarlierVersions::isEarlierVersion(*document))
        why =
            localizedString("EarlierVersionNotSavable",
                            "<b>%1%</b> is not the latest state. To save it, use Save As Latest or Save As.",
                            shownName(document));
    else if (!tellUnsavableComponents(document) && Ks::Utility::isPlainFile(*document))
        why = whyFileIsNotSaved(document);
    // Stays empty if the components notice was shown or if no case applied. The id is the one
    // tellWhyUnsavable uses, so a newer explanation takes the place of the older one.
    if (!why.empty())
        notify(L"docutils_unsavable", why);
}

Ks::IString useArchiveInstead() {
    return localizedString(
        "SaveAsOtherTeamInstead",
        "To keep your changes, choose Export Archive, and upload the archive to a project of "
        "yours.");
}

}  // namespace Ku::Commands::Utils
