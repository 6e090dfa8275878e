#pragma once

#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Commands/CDE/CDEWebController.h"

namespace Ks {
class Document;
}

namespace Ku {

/// An entry of the history, as the page names it.
struct HistoryCommit {
    static HistoryCommit from(const Ks::JSONNode& arguments, const char* urnKey);
    /// Opens it, read-only unless it is the newest one. Without `exactly`, whatever is newest is opened.
    void open(const Ks::IString& extUrn, bool exactly = true) const;

    Ks::HString urn;
    bool isTip = false;
    Ks::HString timeStamp;
    Ks::HString historyChangeId;
};

/// What the history's dialog and its panel have in common: the page's two forms, its texts and commands, and
/// the news that keep it up to date.
class HistoryPage : public CDEWebController,
                    private Ks::LocalServiceEventSite,
                    private Ks::OnlineStatusEventSite {
public:
    /// "history-v2" in hubs that have opted in, else "history".
    static CDEComponentDef* currentDefinition();
    /// What failed last in the page. Reading clears it.
    Ks::IString getHistoryError() { return std::exchange(historyError_, {}); }
    /// "TimeBasedHistory" or "VersionHistory", for reports.
    static Ks::IString historyType();

protected:
    explicit HistoryPage(const char* jsObjectIdentifier);

    /// The design whose history is on the screen; empty while none is.
    virtual Ks::HString shownLineage() const = 0;
    /// Takes the current definition, and tells it whether the design may get milestones.
    void attach(const Ks::HString& lineageUrn);
    void onInputDataChange();
    void showBusy(bool busy);
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent&) override { onInputDataChange(); }

    /// The answer to a request to open that names no entry; nothing for a sound one.
    static std::optional<Ks::HString> refusalOf(const Ks::JSONNode& arguments);
    static void addCommonInputData(const Ks::JSONNode& json, const Ks::HString& versionUrn);
    /// What only the newer page gets.
    static void addVersionState(const Ks::JSONNode& json, bool isDirty, const Ks::HString& stateCode);
    static bool hasChanges(Ks::Document* document);

private:
    void serviceChanged(Ks::LocalServiceEvent& event) override;

    Ks::IString historyError_;
    bool isBusy_ = false;
};

}  // namespace Ku
