/*
 * Sends the data panel a new description of a design when its users, its reservation or its dirty
 * flag change, or when its file is queued. The events only tell which design is affected. The
 * contents are read again through `CollaborationUtil::pageData`, so a repeated event just sends
 * the current state once more. One static object subscribes to the three event sources in its
 * constructor.
 */
#include "Platform/Base/Flags.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Commands/Collaboration/Presence/CollaborationEvents.h"
#include "UI/Commands/Collaboration/Presence/CollaborationUtil.h"
#include "UI/Commands/Dashboard/DataPanel.h"

namespace Ku::Commands {

namespace {

void updateDashboardWithCollaborationData(const Ks::HString& lineage) {
    Ks::JSONNode json;
    json["designId"] = lineage;
    json["collaborationData"] = CollaborationUtil::pageData(lineage);
    json["disableDataPanelCollaborationAvatars"] =
        Ks::GeneralOptionGroup::get()->disableDataPanelCollabAvatarsCommands();
    DataPanel::sendJavascriptEventEncoded(L"inUseByChangedEvent", Ks::ToIString(json.stringify()));
}

/// Tells the data panel who uses a design whenever this may have changed.
class InUseByChangedDashboardNotifier : CollaborationChangeEventSite,
                                        Ks::DocumentEventSite,
                                        Ks::CloudFileStoreEventSite {
public:
    InUseByChangedDashboardNotifier() {
        CollaborationChangeEventSource::get()->subscribe(this);
        Ks::DocumentEventSource::get()->subscribe(this);
        Ks::CloudFileStoreEventSource::get()->subscribe(this);
    }

private:
    void inUseByUpdate(Ks::InUseByEvent& event) override {
        for (const auto& [lineage, change] : event.changes)
            updateDashboardWithCollaborationData(lineage);
    }
    void onReservationChange(CollaborationUIEvent& event) override {
        if (!Ks::Utility::isImplicitReservationEnabled())
            return;
        for (const auto& [lineage, user] : event.reservations)
            updateDashboardWithCollaborationData(lineage);
    }
    // The page also shows whether a reservation is being released, and `isUnreservePending` makes
    // this depend on unsaved changes. So a new dirty flag can alter the data although nobody has
    // opened or reserved anything.
    void onDocumentChange(Ks::DocumentChangeEvent& event) override {
        if (event.postDirtyFlagChanged())
            update(event.document());
    }
    void documentQueued(Ks::CloudFileStoreEvent& event) override {
        // Searching for the document takes long when a thousand files are queued at once.
        if (Ks::CollaborationDataStore::get()->hasLineage(Ks::ToHString(event.getLineageUri())))
            update(Ks::DocumentMgr::get()->document(event.getFilePath()));
    }

    // Designs whose lineage isn't in the collaboration store are skipped. `documentQueued` has
    // already checked the lineage of its event, but `onDocumentChange` relies on the check here.
    static void update(const Ks::Document* document) {
        const Ks::HString lineage = document ? Ks::ToHString(document->lineageId()) : Ks::HString();
        if (Ks::CollaborationDataStore::get()->hasLineage(lineage))
            updateDashboardWithCollaborationData(lineage);
    }
};

InUseByChangedDashboardNotifier notifier;

}  // namespace
}  // namespace Ku::Commands
