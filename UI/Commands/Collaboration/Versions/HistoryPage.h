#pragma once

#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Commands/CDE/CDEWebController.h"

namespace Ks {
class Document;
}

namespace Ku {

/// An entry of the history, as described by the page.
struct HistoryCommit {
    static HistoryCommit from(const Ks::JSONNode& arguments, const char* urnKey);
    /// Opens the entry; read-only if it isn't the newest one. Without `exactly`, the newest version is
    /// opened. `extUrn` is the design's lineage.
    void open(const Ks::IString& extUrn, bool exactly = true) const;

    Ks::HString urn;
    bool isTip = false;
    Ks::HString timeStamp;
    Ks::HString historyChangeId;
};

/// The common part of the history's dialog and panel: the two variants of the page, its texts and commands,
/// and the events that update it.
class HistoryPage : public CDEWebController,
                    private Ks::LocalServiceEventSite,
                    private Ks::OnlineStatusEventSite {
public:
    /// "history-v2" in Brightwater hubs, else "history".
    static CDEComponentDef* currentDefinition();
    /// Returns which operation of the page failed last, such as "getHistory", and clears it. Empty if none
    /// has failed since the last call. For usage reports.
    Ks::IString getHistoryError() { return std::exchange(historyError_, {}); }
    /// Returns "TimeBasedHistory" or "VersionHistory", for usage reports.
    static Ks::IString historyType();

protected:
    explicit HistoryPage(const char* jsObjectIdentifier);

    /// The lineage of the design whose history is shown; empty if none is shown.
    virtual Ks::HString shownLineage() const = 0;
    /// Selects the page for the current hub, and enables milestones in it unless the design is read-only.
    void attach(const Ks::HString& lineageUrn);
    void onInputDataChange();
    void showBusy(bool busy);
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent&) override { onInputDataChange(); }

    /// Returns the answer to a request that names no entry, as JSON of a `CDEStatus`; nothing for a valid
    /// request.
    static std::optional<Ks::HString> refusalOf(const Ks::JSONNode& arguments);
    static void addCommonInputData(const Ks::JSONNode& json, const Ks::HString& versionUrn);
    /// Adds data that only the newer page uses: whether a version can be created now, and if not, why.
    /// `stateCode` comes from `getCurrentVersionState`.
    static void addVersionState(const Ks::JSONNode& json, bool isDirty, const Ks::HString& stateCode);
    static bool hasChanges(Ks::Document* document);

private:
    void serviceChanged(Ks::LocalServiceEvent& event) override;

    Ks::IString historyError_;
    bool isBusy_ = false;
};

}  // namespace Ku
