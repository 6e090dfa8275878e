/*
 * Decides whether the active design needs a read-only banner, and keeps that banner in step with
 * the program. readOnlyBannerStrategyFor turns a document into a reason, a button label and a
 * command id, or into nothing. A listener that lives as long as the program gets session, cloud,
 * document and theme events and calls refreshReadOnlyBanner, which takes the single banner down
 * and pushes it again if the strategy still returns something. The banner stores no content: it
 * asks the strategy again whenever its toolbar is updated.
 */
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/FileOverview.h"
#include "Platform/Data/Documents/ReadOnlyState.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Styles/ToolbarFramework.h"
#include "UI/Commands/Collaboration/Presence/CollaborationUtil.h"
#include "UI/Commands/Collaboration/Presence/DocumentModeToolbar.h"
#include "UI/Commands/Documents/Save/CyclonSave.h"
#include "UI/Commands/Documents/Save/SaveRefusals.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

using Ks::ROType;

// Used both to register the command and as the banner's button command, so the two can't drift
// apart.
constexpr const char* goToTeamId = "GoToVeltraTeamCmdDef";

void goToTeam(const CommandContext& context, Ks::Status& status) {
    const Ks::Asset* const asset = context.asset();
    // The null check must come first, since the call after it reads the asset's document. A
    // missing asset and an overview that doesn't open give the same error.
    if (!asset ||
        !Ks::CloudBrowser::Utilities::openFileOverview(Ks::ToHString(asset->document()->lineageId())))
        status.addError(L"Failed to open Veltra Team.");
}

struct GoToVeltraTeamCmdDef : SimpleCommand {
    GoToVeltraTeamCmdDef()
        : SimpleCommand({.id = goToTeamId,
                         .groups = {CommandGroup::BaseGroup, CommandGroup::DocumentGroup},
                         .whileEditingInPlace = false,
                         .run = goToTeam}) {}
};
KU_ADDIN_MEMBER(GoToVeltraTeamCmdDef);

struct ReadOnlyBannerContent {
    Ks::IString reason;
    Ks::IString action;
    // Id of the command behind the button. The banner compares it with the id of the button
    // already shown to decide whether to replace that button.
    Ks::IString command;
};

/// Returns why the design can't be saved and which command helps. Returns nothing if the design needs no
/// banner.
std::optional<ReadOnlyBannerContent> readOnlyBannerStrategyFor(const Ks::Document* document) {
    if (!document)
        return {};
    // Builds the banner for designs that can only be kept as a copy. Only the reason differs
    // between them; the label and the command stay the same.
    const auto offerSaveAs = [](const Ks::IString& reason) {
        return ReadOnlyBannerContent{reason, localizedString("SamplesReadOnlyBannerAction", "Save As"),
                                     CyclonSaveAsCmdDef::info()->key()};
    };
    const bool forbidden = document->isReadOnly(ROType::noWritePermission);
    // Must precede the general permission case below. Otherwise a sample, which also lacks write
    // permission here, could be reported as "Insufficient permission" and send the user to the
    // team page instead of to Save As.
    if (forbidden && document->isReadOnly(ROType::sample))
        return offerSaveAs(localizedString("SamplesReadOnlyBannerReason", "Samples are not savable"));
    // The design's real state is looked up only when write permission is missing. For other
    // designs the next checks see a default state, so they go on to the cases further down.
    const auto state = forbidden ? Ks::DesignStates::get()->of(*document) : Ks::DesignState();
    if (const Ks::IString closed = Utils::whyPlaceIsClosed(state); !closed.empty())
        return offerSaveAs(closed);
    // Shared by two cases with different remedies: an earlier version of a configuration gets Save
    // As, while an earlier version of a design that the user may write gets Save As Latest at the
    // end.
    const Ks::IString notLatest =
        localizedString("EarlierVersionBannerReason", "This is not the latest state");
    // More permissions wouldn't help here: configurations are created from the table of their design and
    // can't be saved.
    if (state.has(Ks::DesignState::configuration))
        return offerSaveAs(
            Ks::EarlierVersions::isEarlierVersion(*document)
                ? notLatest
                : localizedString("ConfigurationReadOnlyBannerReason", "Configurations follow their design"));
    // Reached only after samples, closed places and configurations have been handled, so these are
    // the designs for which more permissions would help.
    if (forbidden)
        return {{localizedString("ReadOnlyPermissionBannerReason", "Insufficient permission"),
                 localizedString("ReadOnlyPermissionBannerAction", "Go to Veltra Team"),
                 Ks::ToIString(goToTeamId)}};
    // From here on the user has write permission, and what remains is how the document was marked
    // or opened.
    if (document->isReadOnly(ROType::markedReadOnly))
        return {{localizedString("DesignReadOnlyBannerReason", "Changes are not savable"),
                 localizedString("DesignReadOnlyBannerAction", "Make Savable"),
                 CollaborationUtil::getDesignDisableReadOnlyCmdString()}};
    // Tested before the earlier version case, so a document that meets both conditions is offered
    // the latest version, not Save As Latest.
    if (Ks::EarlierVersions::isForComparison(*document))
        return {{localizedString("ComparisonBannerReason", "Latest state, opened to compare"),
                 localizedString("ComparisonBannerAction", "Open Latest Version"),
                 L"CyclonRefreshDocumentCommand"}};
    if (Ks::EarlierVersions::isEarlierVersion(*document))
        return {{notLatest, localizedString("SaveAsLatestDialog", "Save As Latest"),
                 L"CyclonSaveAsLatestCommand"}};
    return {};
}

// Fills the toolbar from the strategy's result. There is one instance, because adding and removing
// the banner must refer to the same definition.
class ReadOnlyBanner : public DocumentModeToolbar::ToolbarDefinition {
public:
    ReadOnlyBanner() : ToolbarDefinition(Ks::UniqueString::find("ReadOnlyBanner", true), -100) {}

private:
    // Indexes of the toolbar's items. This class doesn't touch position 2, so the values must
    // follow the toolbar's layout and can't simply be renumbered.
    enum Item { stateItem = 0, reasonItem = 1, actionItem = 3 };

    int elidedItemIndex() const override { return reasonItem; }
    // Nothing has to stay free, since no other widget shares the banner's strip.
    int reservedWidth() const override { return 0; }
    int minimumItemWidth() const override { return 100; }

    void onUpdateToolbarAppearanceAndContent() override {
        Ks::Document* const document = ActiveAssetUtils::getActiveDocument();
        const auto content = readOnlyBannerStrategyFor(document);
        // The design may have changed since the banner was pushed, so the banner removes itself
        // here when there is nothing left to say.
        if (!content)
            return DocumentModeToolbar::removeToolbarDefinition(*this);
        toolbar()->item(stateItem)->text(localizedString("ReadOnlyPermissionBannerState", "Read-Only:"));
        toolbar()->item(reasonItem)->text(content->reason);

        ToolbarItem& action = actionFor(content->command);
        // A blocked button stays visible but disabled, and its tooltip names Copy as the other
        // way. Otherwise the tooltip is the name of the button's command.
        const bool blocked = CyclonSaveAsCmdDef::isCopiedInstead(document);
        action.text(content->action);
        action.enabled(!blocked);
        action.textColor(Theme::get()->color(blocked ? "disabled" : "accent"));
        action.tip = blocked ? localizedString("saveAsXrefTooltip",
                                               "Save As is not available for sample designs with external "
                                               "references.  Use “Copy” in the Data Panel.")
                             : action.info()->name();
        CommandDefinitionMgr::get()->invalidateById(content->command);
    }

    // Returns the button for this command and replaces the present one only if its command
    // differs, for example when Save As gives way to the team command. The toolbar must already
    // have an item at this position, since its id is read first.
    ToolbarItem& actionFor(const Ks::IString& command) const {
        if (toolbar()->item(actionItem)->commandId() != command) {
            toolbar()->removeItem(actionItem);
            toolbar()->addItem(command, ToolbarItem::button, actionItem);
        }
        // Fetched after the possible replacement, because a pointer taken earlier would refer to
        // the removed item.
        ToolbarItem& action = *toolbar()->item(actionItem);
        action.showsIcon = false;
        return action;
    }
};

// Created on first use and then shared, so refreshReadOnlyBanner removes exactly the definition
// that it pushed before.
ReadOnlyBanner& readOnlyBannerDefinition() {
    static ReadOnlyBanner banner;
    return banner;
}

// Removing before pushing keeps the banner from being added twice, and also covers the change to a
// design that needs none. The texts are set later, in the banner's own update.
void refreshReadOnlyBanner() {
    DocumentModeToolbar::removeToolbarDefinition(readOnlyBannerDefinition());
    if (readOnlyBannerStrategyFor(ActiveAssetUtils::getActiveDocument()))
        DocumentModeToolbar::pushToolbarDefinition(readOnlyBannerDefinition());
}

/// Refreshes the banner after all events that may change the active design or what the user may do with it.
class ReadOnlyBannerListener : public QObject,
                               SessionEventSite,
                               Ks::CloudBrowser::BrowserEventSite,
                               Ks::DocumentEventSite,
                               Ks::CloudFileStoreEventSite,
                               Ks::DesignStateEventSite,
                               Ks::DRSEventSite {
public:
    ReadOnlyBannerListener() {
        SessionEventSource::get()->subscribe(this);
        Ks::CloudBrowser::BrowserEventSource::get()->subscribe(this);
        Ks::DocumentEventSource::get()->subscribe(this);
        Ks::CloudFileStoreEventSource::get()->subscribe(this);
        Ks::DesignStateEventSource::get()->subscribe(this);
        Ks::DRSEventSource::get()->subscribe(this);
        using Themes = ToolbarFramework::Utility::UIRefreshNotifier;
        // The button's color is read from the theme during an update, so a changed theme needs a
        // refresh as well. Passing this as context ends the connection with the listener.
        connect(Themes::get(), &Themes::uiRefreshed, this, refreshReadOnlyBanner);
    }

private:
    using Notification = Ks::CloudBrowser::BrowserNotificationEvent;

    void sessionActivateForAsset(SessionEvent&) override { refreshReadOnlyBanner(); }
    void onActiveDocumentsActivation(Notification&) override { refreshReadOnlyBanner(); }
    void onActiveDocumentsDeactivation(Notification&) override { refreshReadOnlyBanner(); }
    void onActiveDocumentsInactive(Notification&) override { refreshReadOnlyBanner(); }
    void hubSwitched(Ks::CloudFileStoreEvent&) override { refreshReadOnlyBanner(); }
    /// Only the active design has a banner, and thousands of components can change together with it.
    void readOnlyStateChanged(Ks::DRSEvent& event) override {
        if (event.document() == ActiveAssetUtils::getActiveDocument())
            refreshReadOnlyBanner();
    }
    void designStatesChanged(Ks::DesignStateEvent& event) override {
        const Ks::Document* const document = ActiveAssetUtils::getActiveDocument();
        // Compares lineage ids because the event concerns cloud designs, not open documents. With
        // no active document there is nothing to compare.
        if (document && event.concerns(Ks::ToHString(document->lineageId())))
            refreshReadOnlyBanner();
    }
    void onActiveDocumentsRefreshed(Notification& event) override {
        if (event.regionIdIsCurrent())
            refreshReadOnlyBanner();
    }
    void onFileAllowedActionsUpdated(Ks::CloudBrowser::BrowserFileEvent& event) override {
        const Ks::Document* const document = ActiveAssetUtils::getActiveDocument();
        if (document && event.lineageUrn() == Ks::ToHString(document->lineageUrl()))
            refreshReadOnlyBanner();
    }
    void onDocumentChange(Ks::DocumentChangeEvent& event) override {
        // Further edits to a design that is already dirty don't change the flag, so they don't
        // take the banner down and push it again each time.
        if (event.postDirtyFlagChanged())
            refreshReadOnlyBanner();
    }
};

// The static inside the function keeps the listener alive after the initializer has run; a plain
// local would be destroyed at once.
const Ks::Initializer listen("ReadOnlyPermissionListener initializer",
                             [] { static ReadOnlyBannerListener listener; });

}  // namespace
}  // namespace Ku::Commands
