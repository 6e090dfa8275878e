/*
 * Builds and shows the messages that stop a command because a design, or something it refers to,
 * can't be reached, and starts the remedy the user picks. showAccessBlockedDialog is the main
 * path: it asks BlockedReferences what is wrong, lets showBlockDialogWithRequestAccess choose the
 * message, and then opens the file overview, joins projects or writes an access request. The
 * blocking dialogs go through block(), whose result 1 means that the user chose the offered
 * action. The number called kind says which command was running; it selects the command name in
 * analytics, and in places the text or the follow-up.
 */
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/BlockedReferences.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/FileOverview.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Dialogs/MissingXRefDIUtil.h"
#include "UI/Client/Dialogs/OpenFile.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Projects/Questions/AggregatorUIHelper.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Widgets/QTBlockingDialog.h"

#include <QtWidgets/QApplication>

namespace Ku::Commands {

using Ks::Strings::sanitizeName;

namespace {

constexpr const wchar_t* archivedProjectsTopic = L"HELP-ARCHIVED-PROJECTS";

// Maps kind to the command name used in analytics. The order of the array is the contract: kind 1
// gives OpenDesignCmd, and the local constants publicShare (0), openDesign (1) and insertDesign
// (2) further down rely on the same positions. A new name belongs at the end, or those constants
// must change too.
Ks::IString commandName(int kind) {
    static constexpr const wchar_t* names[] = {
        L"PublicShareCmd",   L"OpenDesignCmd", L"InsertDesignCmd",      L"CreateDrawingCmd",
        L"ChooseVersionCmd", L"GetLatestCmd",  L"ResolveMissingXRefCmd"};
    // Valid kinds are 0 to 6. A negative number or 7 and above yields unknownCmd instead of
    // reading outside the array.
    return kind >= 0 && kind < int(std::size(names)) ? names[kind] : L"unknownCmd";
}

// Sends one analytics record. The feature groups the records, and the context, stored in misc,
// says what the user met or chose. Reports that need further attributes are built by hand, as in
// trackResolveComponents.
void report(const wchar_t* feature, int kind, const Ks::IString& context) {
    Ks::Analytics::Report report(commandName(kind), {}, feature);
    report.misc = context;
    AnalyticsMgr::get()->track(report);
}

/// Returns a link, or only its text if no address is configured.
Ks::IString link(const Ks::IString& address, const Ks::IString& text) {
    return address.empty() ? text : L"<a href=\"" + sanitizeName(address) + L"\">" + text + L"</a>";
}

// The text starts in lower case because it is put into the middle of a sentence, as in "try again
// later or contact us". Without a contact address the sentence still reads properly, since link()
// then returns the bare words.
Ks::IString support() {
    return link(Ks::Services::ApplicationEditionService::get()->contactAddress(),
                localizedString("ContactUs", "contact us"));
}

/// The address in quotes, since a link would otherwise end at its equals sign.
Ks::IString archivedProjectsHelp() {
    return L"\"" + sanitizeName(Ks::Utility::getLocalizedHelpQueryWebSite(archivedProjectsTopic)) + L"\"";
}

// Shared by the message that lists inaccessible projects and by the fallback for unexpected
// answers. The placeholder in the href has no quotes of its own, so the argument must bring them,
// which archivedProjectsHelp does.
Ks::IString otherProjectsText() {
    return localizedString(
        "RecursiveAccessToChildrenForXProjectRef_requested",
        "The design contains references to other projects you can't access. You may not be a member "
        "of the other projects, or the projects may be <a href=%1%>archived</a>. ",
        archivedProjectsHelp());
}

// Shows a modal box and returns its result. Callers that offer an action compare the result with
// 1; those that pass the ok variant ignore it.
int block(const Ks::IString& message, int variant) {
    // The commands that end up here may have set the wait cursor, which must not stay on while the
    // user is expected to click a button.
    DataPanel::showWaitCursor(false);
    const auto title = localizedString("BlockedWorkflow", "We cannot perform this operation.");
    return QTBlockingDialog(QApplication::activeWindow(), title, message, variant).ask();
}

// Makes a comma-separated list for use inside a message: the names A and B give "A, B", and no
// names give an empty text. Each name is sanitized because the messages are rich text.
Ks::IString joined(const std::vector<Ks::IString>& names) {
    Ks::IString list;
    for (const Ks::IString& name : names)
        list += (list.empty() ? L"" : L", ") + sanitizeName(name);
    // The separator depends on the list built so far, so a first name that is empty after
    // sanitizing doesn't leave a comma at the front.
    return list;
}

/// Returns the lines about missing designs, to be added to a message.
Ks::IString listed(const std::vector<Ks::IString>& missing) {
    // The two line breaks come only together with a list, so a message without missing designs
    // gets no blank space at its end.
    return missing.empty() ? L"" : L"<br><br>" + MissingXRefDIUtil::listOf(missing, L"<br>");
}

// Used both by the blocking dialog for a closed folder and by showResolveComponentsDialog, so a
// change of wording shows up in both.
Ks::IString resolveComponentsText() {
    return localizedString(
        "VFPResolveComponentsText",
        "One or more external components are not available because you do not have access to the "
        "folders where they are saved.<br><br>Please contact Administrator/Manager to get access to "
        "the folders.");
}

/// Opens an e-mail in which the user asks for access to the projects that he can't enter.
void requestAccess(const Ks::HString& fileId) {
    MissingXRefDIUtil::requestAccess(Ks::CloudBrowser::BlockedReferences::accessRequest(fileId));
}

/// Joins the projects that contain the missing components. If the user wanted to open the design, opens it
/// then. After other commands, such as sharing, looks for the missing components of the active design.
void joinProjects(AggregatorUIHelper& helper, int kind, const Ks::HString& fileId) {
    // A failed join ends here with a message. Neither the data panel is refreshed nor a command
    // started, because the components are still out of reach.
    if (const Ks::Status status = Ks::CloudBrowser::BlockedReferences::join(fileId); status.isError())
        return helper.showMessage(localizedString("JoinFailed", "The project could not be joined"),
                                  sanitizeName(status.toString()));
    // The user is now a member of more projects, so the panel has to be read again to show them.
    helper.refreshDatapanel();
    constexpr int openDesign = 1;
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    // This code still runs inside the command that was blocked, so the next command is marked for
    // the defer queue instead of being nested in it.
    context.postponeToDeferQueue(true);
    context.addArgument("fileUri", Ks::ToIString(fileId));
    CommandDefinitionMgr::get()->executeCommand(
        kind == openDesign ? L"CyclonOpenAttachmentCommand" : L"VeltraComputeUnresolvedCommand", context);
}

void openOverview(const Ks::HString& fileId) {
    if (!Ks::CloudBrowser::Utilities::openFileOverview(fileId))
        tellNoWebBrowser();
}

}  // namespace

// Explains why the command can't go on and carries out what the user chooses. The result is true
// on every path, also after a cancelled query or a failed join, so it says nothing about whether
// the obstacle is gone.
bool AggregatorUIHelper::showAccessBlockedDialog(int kind, const Ks::IString&, const Ks::HString& fileId,
                                                 int referenceCount,
                                                 const std::vector<Ks::HString>& referenceIds,
                                                 const std::vector<Ks::HString>& knownIds,
                                                 const Ks::HString&) {
    if (Ks::Test::TestMgr::testing()) {
        KS_BUG("A test ran into a design that the user can't reach");
        return true;
    }
    bool act = false;
    // With this setting on, the user gets one general message and can look at the details in the
    // web client. BlockedReferences isn't asked at all, and the ids passed in aren't compared.
    if (Ks::CloudBrowser::Browser::get()->enablePunchOutRequestAccess()) {
        showBlockDialogWithDetails(kind, referenceCount, act);
        if (act)
            openOverview(fileId);
        return true;
    }
    Ks::CloudBrowser::BlockedReferences blocked;
    if (const Ks::Status answer = Ks::CloudBrowser::BlockedReferences::find(fileId, blocked);
        answer.isError()) {
        // If the user cancelled the query himself, he needs no message about it. Other errors get
        // the general one.
        if (!Ks::LongWork::wasCancelled(answer))
            showBlockDialogForUnexpectedResponse(kind);
        return true;
    }
    // Tested before the projects, because this message offers only OK: the user has to turn to an
    // administrator, and joining or requesting access isn't proposed.
    if (blocked.hasClosedFolder) {
        block(resolveComponentsText(), QTBlockingDialog::ok);
        return true;
    }
    // Collects the references that aren't among the known ids. With references a, b, c and known
    // ids a, c, only b remains. Duplicates in referenceIds stay duplicates.
    std::vector<Ks::IString> unreachable;
    for (const Ks::HString& id : referenceIds) {
        if (std::find(knownIds.begin(), knownIds.end(), id) == knownIds.end())
            unreachable.push_back(Ks::ToIString(id));
    }
    // A design opens without the components that were deleted for good. Only its public link needs them.
    constexpr int publicShare = 0;
    // For commands other than the public link the number becomes 0, so the dialog skips the
    // message about deleted projects and goes on to the next possible reason.
    const int deletedProjects = kind == publicShare ? blocked.deletedProjects : 0;
    bool overview = false;
    showBlockDialogWithRequestAccess(kind, referenceCount - int(unreachable.size()),
                                     blocked.inaccessibleProjects, blocked.archivedProjects, deletedProjects,
                                     unreachable, blocked.joinable, overview, act, blocked.missing);
    // The overview must be tested before joinable. Joinable comes from the query and not from the
    // button, so it can be true although the user has just asked for the list of recycled
    // references; testing it first would join projects instead.
    if (act && overview)
        openOverview(fileId);
    else if (act && blocked.joinable)
        joinProjects(*this, kind, fileId);
    else if (act)
        requestAccess(fileId);
    return true;
}

// Shows one message, for the first reason that applies: deleted projects, inaccessible ones,
// archived ones, then references in a recycle bin, and otherwise the unexpected answer. A design
// with both inaccessible and archived projects therefore mentions only the inaccessible ones by
// name. The caller gets its instructions through openOverview and act.
void AggregatorUIHelper::showBlockDialogWithRequestAccess(
    int kind, int, const std::vector<Ks::IString>& inaccessible, const std::vector<Ks::IString>& archived,
    int deletedProjects, const std::vector<Ks::IString>& unreachable, bool joinable, bool& openOverview,
    bool& act, const std::vector<Ks::IString>& missing) {
    // Both outputs are cleared before anything can return. The branches that offer only OK never
    // touch them again and rely on this to make the caller do nothing.
    openOverview = act = false;
    if (Ks::Test::TestMgr::testing())
        return KS_BUG("A test ran into a design that the user can't reach");
    // Called after the box has closed, so the record can tell an accepted offer from a dismissed
    // one.
    const auto done = [&](const wchar_t* context) { report(L"CrossProjectXRef", kind, context); };

    if (deletedProjects) {
        block(
            localizedString("RecursiveAccessToChildrenForXProjectRef_deleted",
                            "We're not able to open the design because it references designs from a deleted "
                            "project.") +
                listed(missing),
            QTBlockingDialog::ok);
        return done(L"ExperiencingDeletedProjects");
    }
    if (!inaccessible.empty()) {
        const Ks::IString message = otherProjectsText() + L"<br/><br/>" + joined(inaccessible);
        // The same text serves both cases and only the button differs. The caller makes the same
        // distinction by joinable when it acts, so the two have to stay in step.
        act = block(message, joinable ? QTBlockingDialog::joinProject : QTBlockingDialog::requestAccess) == 1;
        return done(act ? L"SendingRequestAccess" : L"DismissRequestAccess");
    }
    if (!archived.empty()) {
        block(localizedString(
                  "RecursiveAccessToChildrenForXProjectRef_archived",
                  "The design contains references to <a href=%1%>archived</a> projects.<br/><br/>To open "
                  "this design, restore the archived project(s) : %2%<br/><br/>To restore an archived "
                  "project, go to the <b>Projects</b> page and select the filter ARCHIVED. Hover over the "
                  "project row. Click the drop - down menu > Restore. The project will now be available.",
                  archivedProjectsHelp(), joined(archived)),
              QTBlockingDialog::ok);
        return done(L"ExperiencingArchivedProjects");
    }
    // The recycle bin is a plausible reason only if there is a current hub, the hub uses the bin,
    // and at least one reference is unreachable. If one of these is lacking, nothing is known
    // about the cause and the general message appears.
    const auto hub = Ks::CloudBrowser::Browser::get()->currentHubId();
    if (hub.empty() || !Ks::Utility::useRecycleBin(hub) || unreachable.empty()) {
        showBlockDialogForUnexpectedResponse(kind);
        return done(L"ExperiencingUnexpectedFullAssemblyPayload");
    }
    // This only says which action the button stands for. The caller also requires act, so
    // dismissing the box opens nothing.
    openOverview = true;
    act = block(localizedString("RecursiveAccessToRecycledChildren_NoDetailsPunchout",
                                "The document has one or more references that are in a recycle bin. "),
                QTBlockingDialog::referenceDetails) == 1;
    done(act ? L"ShowingRecycledFileList" : L"DismissRecycleFileReferences");
}

// Under test the first operand is already false, so no box opens and act becomes false.
void AggregatorUIHelper::showBlockDialogWithDetails(int, int, bool& act) {
    act = !Ks::Test::TestMgr::testing() &&
          block(localizedString("RecursiveAccessToAnyReference_Details",
                                "The document has one or more references that cannot be accessed."),
                QTBlockingDialog::details) == 1;
}

// Tells why the source design of a drawing can't be used and offers one remedy. Only the restore
// path can return true, passing on the result of restoreAndTell. Dismissing the box, asking for
// access and opening the source design return false, since none of them makes the source available
// by the time this returns.
bool AggregatorUIHelper::showBlockDialogForDrawing(int, const Ks::IString& sourceDesignName,
                                                   const Ks::MissingXRefUtil::MissingLinkData& missingLink,
                                                   const Ks::IString&, const Ks::HString& sourceDesignId) {
    const int reason = missingLink.getReason();
    const bool asksForAccess = reason == Ks::LinkMgmtType::projectPermission;
    // Filled and read only if the source design itself has unresolved references; for other
    // reasons the link data alone supplies the text.
    Ks::CloudBrowser::BlockedReferences blocked;
    if (reason == Ks::LinkMgmtType::unresolvedReferences)
        Ks::CloudBrowser::BlockedReferences::find(Ks::Store::lineageOf(sourceDesignId), blocked);
    const Ks::IString message =
        reason == Ks::LinkMgmtType::unresolvedReferences
            ? localizedString(
                  "IndirectMissingSourceDesignBlockMsg",
                  "The source design for this drawing contains references to the external components that "
                  "are unresolved.</b> Open source design <b>%1%</b> to resolve those components.",
                  sanitizeName(sourceDesignName)) +
                  listed(blocked.missing)
            : localizedString(
                  "DirectMissingSourceDesignBlockMsg",
                  "The source design for this drawing is unavailable at this time due to following reason: "
                  "<br/>%1%",
                  Ks::MissingXRefUtil::missingReasonAndActionUIString(missingLink));
    const bool restores = Ks::DesignState(missingLink).isHelpedBy(Ks::DesignState::Remedy::restore);
    if (block(message, asksForAccess ? QTBlockingDialog::requestAccess
                       : restores    ? QTBlockingDialog::restore
                                     : QTBlockingDialog::openDesign) != 1)
        return false;
    // Restoring and asking for access take the lineage id, while the open command below gets the
    // id exactly as it was passed in.
    const Ks::HString source = Ks::Store::lineageOf(sourceDesignId);
    if (restores)
        return MissingXRefDIUtil::restoreAndTell(nullptr, {source});
    if (asksForAccess) {
        // The source design can't be opened before the user gets access.
        MissingXRefDIUtil::requestAccess(Ks::CloudBrowser::BlockedReferences::accessRequestTo(source));
    } else if (!sourceDesignId.empty()) {
        CommandContext context(CommandContext::programCode);
        context.addArgument("fileUri", Ks::ToIString(sourceDesignId));
        CommandMgr::getActiveCommandManager(-1)->executeCommand(L"CyclonOpenAttachmentCommand", context);
    }
    return false;
}

// The fallback when the query failed or its answer names no known reason. It shows nothing under
// test, so callers needn't check for that first.
void AggregatorUIHelper::showBlockDialogForUnexpectedResponse(int kind) {
    if (Ks::Test::TestMgr::testing())
        return;
    // Without cross-project references the user gets the text about other projects, and no
    // analytics record is sent from here.
    if (!Ks::CloudBrowser::Browser::get()->enableCrossProjectReference_Harmolinedm()) {
        block(otherProjectsText(), QTBlockingDialog::ok);
        return;
    }
    report(L"CrossProjectXRef", kind, L"ExperiencingUnexpectedFullAssemblyResponse");
    block(
        localizedString("RecursiveAccessToChildrenForXProjectRef",
                        "Veltra isn't able to open this design at the moment. Please try again later or %1%.",
                        support()),
        QTBlockingDialog::ok);
}

// Kind 2, inserting, gets its own wording. Other kinds are told that the file can't be opened.
void AggregatorUIHelper::showManyformBlockDialog(int kind) {
    if (Ks::Test::TestMgr::testing())
        return;
    report(L"Manyform", kind, L"ManyformExperiencingBlocking");
    constexpr int insertDesign = 2;
    block(kind == insertDesign
              ? localizedString(
                    "detailedManyformInsertErrorText",
                    "The file can't be inserted into the current design. Update Veltra to the latest version "
                    "and try again. If you continue to get this message, please %1%.",
                    support())
              : localizedString(
                    "detailedManyformOpenErrorText",
                    "The file can't be opened. Update Veltra to the latest version and try again. If you "
                    "continue to get this message, please %1%.",
                    support()),
          QTBlockingDialog::ok);
}

bool AggregatorUIHelper::showResolveComponentsDialog(int kind) {
    // Test runs are kept out of the analytics, but the message box still appears in them, so a
    // test has to answer it.
    if (!Ks::Test::TestMgr::testing())
        trackResolveComponents(kind, L"CONTROLLED", L"NoFolderAccess");
    return MessageBox::information(resolveComponentsText(),
                                   localizedString("VFPResolveComponentsTitle", "Resolve Components")) == 0;
}

// Builds its record directly because report() has no way to pass attributes. The feature is the
// same one that the blocking dialogs use, and misc tells these records apart.
void AggregatorUIHelper::trackResolveComponents(int kind, const Ks::IString& projectType,
                                                const Ks::IString& reason) {
    Ks::Analytics::Report report(commandName(kind), {}, L"CrossProjectXRef");
    report.misc = L"ResolveComponents";
    report.addAttribute(L"projectType", projectType);
    report.addAttribute(L"reason", reason);
    AnalyticsMgr::get()->track(report);
}

}  // namespace Ku::Commands
