#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Documents/ReadOnlyState.h"
#include "Platform/Data/Session/Collaboration.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Dialogs/MissingXRefDIUtil.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/Shortcuts.h"
#include "UI/Commands/Collaboration/Presence/CollaborationUtil.h"
#include "UI/Commands/Documents/Open/CyclonOpenAttachment.h"
#include "UI/Commands/Documents/Save/CyclonSave.h"
#include "UI/Commands/Documents/Save/SaveRefusals.h"
#include "UI/Commands/Support/Localized.h"

#include <QtGui/QKeySequence>

namespace Ku::Commands {

namespace {

using Ks::ROType;
using Ks::CloudService::CloudFileStore;
using Utils::shownName;

constexpr wchar_t noticeId[] = L"designUsedByOthers";

bool isBlocked(const Ks::Document* document) {
    return document->isReadOnly(ROType::reserved) || document->isReadOnly(ROType::locked);
}

/// Describes what other people have done that prevents the user from saving normally; empty if there is
/// nothing.
Ks::IString whatOthersDo(const Ks::Document* document, const Ks::DesignState& state, bool overtaken) {
    const bool isInTrash = state.main() == Ks::DesignState::inTrash;
    if (isInTrash && state.mayRestore && !document->isReadOnly())
        return localizedString("DesignInTrash",
                               "<b>%1%</b> is in the trash. Saving changes brings it back, too.",
                               shownName(document));
    if (isInTrash || state.isHelpedBy(Ks::DesignState::Remedy::restore))
        return L"<b>" + shownName(document) + L"</b>: " + state.reason();
    // The banner says why the design can't be saved, which the end of a lock or reservation wouldn't change.
    if (state.isMissing())
        return {};
    // If the design's last save still waits for its upload and there are no newer changes, nothing has to be
    // saved. The upload shows its own notice when other people's work holds it up.
    if (isBlocked(document) && state.has(Ks::DesignState::waitingForUpload) && !document->isDirty())
        return {};
    const Ks::IString newer =
        overtaken ? L" " + localizedString("NewerChangesToIt", "There are newer changes to it.")
                  : Ks::IString();
    if (document->isReadOnly(ROType::locked))
        return Utils::lockedText(document) + newer;
    if (document->isReadOnly(ROType::reserved))
        return localizedString("ReservedByColleague",
                               "%1% is editing <b>%2%</b>. Until it is released, you can keep your changes "
                               "with Save As only.",
                               Utils::reservationHolder(document), shownName(document)) +
               newer;
    if (overtaken)
        return localizedString("NewerVersionSaved", "There are newer changes to <b>%1%</b>.",
                               shownName(document));
    return {};
}

/// Shows a notice while other people's work prevents the user from saving the active design. Also tells the
/// user why a shortcut such as that of Save doesn't work.
class ReadOnlyNotices : Ks::DRSEventSite,
                        Ks::DesignStateEventSite,
                        Ks::DocumentEventSite,
                        Ks::AssetEventSite,
                        SessionEventSite,
                        ShortcutEventSite {
public:
    ReadOnlyNotices() {
        Ks::DesignStateEventSource::get()->subscribe(this);
        Ks::DRSEventSource::get()->subscribe(this);
        Ks::DocumentEventSource::get()->subscribe(this);
        Ks::AssetEventSource::get()->subscribe(this);
        SessionEventSource::get()->subscribe(this);
        ShortcutEventSource::get()->subscribe(this);
    }

private:
    void readOnlyStateChanged(Ks::DRSEvent& event) override {
        if (event.kind() == ROType::reserved)
            CollaborationUtil::refreshDesignRootCompBrowserEntry(ActiveAssetUtils::getActiveDocument());
        CommandDefinitionMgr::get()->invalidate();
        // Thousands of components can change together, but the notice is about one design.
        if (event.document() == ActiveAssetUtils::getActiveDocument() || event.document() == editedInPlace())
            follow();
    }
    void newerVersionSaved(Ks::DRSEvent&) override { follow(); }
    void designStatesChanged(Ks::DesignStateEvent&) override { follow(); }
    void documentSaved(Ks::DocumentEvent&) override { follow(); }
    void documentClosed(Ks::DocumentEvent& event) override {
        follow();
        told_.erase(event.document()->sessionWideID());
    }
    void documentRenamed(Ks::DocumentEvent&) override { follow(); }
    void onDocumentChange(Ks::DocumentChangeEvent&) override { follow(); }
    /// Updates the notice when Edit in Place has begun or ended, since it is then about another design.
    void entitiesChanged(Ks::EntitiesChangedEvent&) override {
        if (const void* const now = editedInPlace(); std::exchange(inPlace_, now) != now)
            follow();
    }
    void sessionPostActivateForAsset(SessionEvent&) override { follow(); }
    void sessionDeactivateForAsset(SessionEvent&) override { show(nullptr); }

    void shortcutUnavailable(ShortcutEvent& event) override {
        const Ks::Document* const document = ActiveAssetUtils::getActiveDocument();
        if (document && tellWhereToDelete(*document, QString::fromStdString(event.keys)))
            return;
        if (document && Ks::EIPMgr::get()->isEditInPlaceSessionActive(document))
            tellWhatWaits(QString::fromStdString(event.keys));
        else if (document && event.keys == CyclonSaveCmdDef::info()->shortcut())
            Utils::tellWhySaveIsDisabled(document);
    }

    static const CommandDefinition* commandWith(const QKeySequence& keys, const wchar_t* id) {
        const auto* const command = CommandDefinitionMgr::get()->findCommandDefinitionById(id);
        return command && keys == QKeySequence(QString::fromStdString(command->info()->shortcut())) ? command
                                                                                                    : nullptr;
    }

    /// Tells the user where objects of this inserted design can be deleted. Menus don't offer to open it
    /// while it is being edited in place, nor when it is missing from its project.
    static Ks::IString whereToDelete(const Ks::Document* design) {
        const Ks::IString name = shownName(design);
        if (const auto state = Ks::DesignStates::get()->of(*design); state.isMissing())
            return localizedString("DeleteInMissingDesign",
                                   "This belongs to <b>%1%</b>, which can't be opened. %2%", name,
                                   Ks::Strings::sanitizeName(state.reason()));
        if (design == editedInPlace())
            return localizedString("DeleteAfterEditInPlace",
                                   "This belongs to <b>%1%</b>. To delete it, finish Edit in Place and open "
                                   "that design.",
                                   name);
        return localizedString("DeleteInOwnDesign",
                               "This belongs to <b>%1%</b>. To delete it, open that design first.", name);
    }

    /// If only parts of inserted designs are selected, tells the user to open their design first. Delete
    /// doesn't change inserted designs, and isn't available during Edit in Place.
    static bool tellWhereToDelete(const Ks::Document& document, const QKeySequence& keys) {
        const auto paths = SelectionMgr::activeSessionSelectionSet()->paths();
        const auto owner = [&document](const Ks::ObjectPath& path) {
            const Ks::Entity* const object = path.leaf();  // null if it was deleted
            return object ? object->asset()->document() : &document;
        };
        if (!commandWith(keys, L"DeleteCommand") || paths.empty() ||
            std::ranges::find(paths, &document, owner) != paths.end())
            return false;
        MessageManager::get()->addMessage(
            Message::make(whereToDelete(owner(paths.front())), Ks::EIPMgr::waitingNotice, 2));
        return true;
    }

    static void tellWhatWaits(const QKeySequence& keys) {
        for (const wchar_t* id : {L"CyclonSaveCommand", L"DeleteCommand", L"CutCommand", L"PasteCommand"}) {
            if (const auto* const command = commandWith(keys, id))
                MessageManager::get()->addMessage(
                    Message::make(command->whyItWaits(), Ks::EIPMgr::waitingNotice, 2));
        }
    }

    /// The design that is being edited in place inside the active one, or null.
    static const Ks::Document* editedInPlace() {
        const Ks::Asset* const edited =
            Ks::EIPMgr::get()->editingAsset(ActiveAssetUtils::getActiveDocument());
        return edited ? edited->document() : nullptr;
    }

    void follow() {
        const Ks::Document* const inPlace = editedInPlace();
        show(inPlace ? inPlace : ActiveAssetUtils::getActiveDocument());
    }

    /// Hides the notice about the former design. If the user has closed that notice, `told_` keeps it, so
    /// that it doesn't return with the design's tab.
    void turnTo(const Ks::Document* document) {
        const std::uint32_t now = document ? document->sessionWideID() : 0;
        if (const std::uint32_t before = std::exchange(about_, now);
            before != now && Ks::NotificationStore::get()->deleteNotification(noticeId))
            told_.erase(before);
    }

    /// What a notice is about. If the user has closed it, it is shown again when this changes.
    struct Reason {
        Ks::DesignState::Condition condition = Ks::DesignState::fine;
        /// Who has reserved the design.
        Ks::IString holder;
        int newerVersion = 0;
        bool operator==(const Reason&) const = default;
    };

    static Reason reasonOf(const Ks::Document* document, const Ks::DesignState& state, bool overtaken) {
        const int newerVersion = overtaken ? state.latestVersion : 0;
        if (state.isMissing())
            return {state.main()};
        if (document->isReadOnly(ROType::locked))
            return {Ks::DesignState::locked, {}, newerVersion};
        if (document->isReadOnly(ROType::reserved))
            return {Ks::DesignState::reserved, state.holder, newerVersion};
        if (!overtaken)
            return {state.main()};
        return {Ks::DesignState::newerVersion, {}, newerVersion};
    }

    static bool isShownWithOtherText(const Ks::NotificationInfo& notice) {
        return std::ranges::any_of(Ks::NotificationStore::get()->getNotifications(), [&](const auto& shown) {
            return shown.id == notice.id &&
                   (shown.message != notice.message || shown.linkText != notice.linkText);
        });
    }

    /// Adds the link that helps most.
    static void addLink(Ks::NotificationInfo& notice, const Ks::Document* document,
                        const Ks::DesignState& state, bool overtaken) {
        if (state.isHelpedBy(Ks::DesignState::Remedy::restore)) {
            notice.linkText = localizedString("RestoreDesign", "Restore");
            notice.linkAction = [design = Ks::PassiveRef<Ks::Document>(const_cast<Ks::Document*>(document))] {
                if (design)
                    MissingXRefDIUtil::restoreLater(design.get(), {Ks::ToHString(design->lineageId())});
            };
            return;
        }
        // The commands below work on the active design, so the link first opens the component in a tab.
        if (document == editedInPlace()) {
            if (state.isMissing())
                return;  // it can't be opened
            notice.linkText = CyclonOpenAttachmentCmdDef::info()->name();
            notice.linkAction = [lineage = document->lineageId()] {
                auto context = CommandContext::activeContext(CommandContext::programCode);
                context.addArgument(CyclonOpenAttachmentCmdDef::fileUri(), lineage);
                CommandDefinitionMgr::get()->executeCommand(CyclonOpenAttachmentCmdDef::info()->key(),
                                                            context);
            };
            return;
        }
        // Without changes there is nothing to keep, and the user rather wants to see what others have saved.
        const bool keepsChanges = isBlocked(document) && (document->isDirty() || !overtaken);
        const Ks::IString command = state.isInTrash() || keepsChanges ? CyclonSaveAsCmdDef::info()->key()
                                                                      : L"CyclonRefreshDocumentCommand";
        if (const auto* definition = CommandDefinitionMgr::get()->findCommandDefinitionById(command)) {
            notice.linkText = definition->info()->name();
            notice.linkUrl = L"executeCommand/" + command;
        }
    }

    void show(const Ks::Document* document) {
        turnTo(document);
        Ks::NotificationInfo notice;
        notice.id = noticeId;
        const auto state = document ? Ks::DesignStates::get()->of(*document) : Ks::DesignState();
        const bool isInPlace = document && document == editedInPlace();
        // False during Edit in Place, since another notice tells which components are out of date. Also false
        // offline, since the newer version can't be downloaded.
        const bool isOvertaken = document && !isInPlace && !CloudFileStore::get()->isOffline() &&
                                 Ks::EarlierVersions::isOutdated(*document) && document->isOvertaken();
        if (document)
            notice.message = whatOthersDo(document, state, isOvertaken);
        // The banner above the canvas is about the outer design.
        if (isInPlace && notice.message.empty() && document->isReadOnly())
            notice.message = L"<b>" + shownName(document) + L"</b>: " +
                             Ks::Strings::sanitizeName(state.reason()) +
                             (state.isMissing()
                                  ? Ks::IString()
                                  : L" " + localizedString("KeepChangesInPlace",
                                                           "To keep your changes, open it and use Save As."));
        const bool isNeeded = !notice.message.empty();
        if (isNeeded)
            addLink(notice, document, state, isOvertaken);
        // A notice about a newer version returns when the program is online, unless the user has closed it.
        if (!isNeeded && CloudFileStore::get()->isOffline()) {
            if (Ks::NotificationStore::get()->deleteNotification(notice.id))
                told_.erase(about_);
            return;
        }
        const Reason reason = isNeeded ? reasonOf(document, state, isOvertaken) : Reason();
        // A notice that the user has closed isn't shown again only because the design has a new name.
        if (std::exchange(told_[about_], reason) == reason && !isShownWithOtherText(notice))
            return;
        if (!isNeeded) {
            Ks::NotificationStore::get()->deleteNotification(notice.id);
            return;
        }
        notice.type = Ks::NotificationInfo::warning;
        notice.presentation = Ks::NotificationInfo::stickyToast;
        notice.heading = localizedString("DesignCollaboration", "Design Collaboration");
        Ks::NotificationStore::get()->createNotification(notice);
    }

    /// Only compared, since the document may have been closed.
    const void* inPlace_ = nullptr;
    /// The design that the notice is about; 0 when there is none.
    std::uint32_t about_ = 0;
    /// The reason for the last notice about each design.
    std::map<std::uint32_t, Reason> told_;
};

const Ks::Initializer listen("ReadOnlyNotices", [] { static ReadOnlyNotices notices; });

}  // namespace
}  // namespace Ku::Commands
