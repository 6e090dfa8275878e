#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Session/JobManager.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"
#include "UI/Commands/Collaboration/Versions/HistoryControllerUtility.h"

using namespace Ks;
using namespace Ku;
using CloudService::CloudFileStore;
using CloudService::LastSave;
using testing::ContainsRegex;

namespace {

enum State { arrived, waits, cancelled, refused, unsaved };
constexpr State states[] = {arrived, waits, cancelled, refused, unsaved};
constexpr const char *stateNames[] = {"arrived", "waits", "cancelled", "refused", "unsaved"},
                     *reasons[] = {"^$", "on its way|uploading|being uploaded|last changes",
                                   "only on this computer|last changes|Save your changes",
                                   "project has refused|last changes|Save your changes",
                                   "unsaved changes|last changes|Save your changes|Save the design"};

/// Designs whose first version has one body. The user's last work has a second one.
class LastWork : public Tests::DesignsInProject, private CloudFileStoreEventSite {
protected:
    LastWork() { CloudFileStoreEventSource::get()->subscribe(this); }

    /// Makes a design and closes it, unless it is `unsaved`. Returns its lineage.
    HString make(State state) {
        const HString name = HString(stateNames[state]) + " " + std::to_string(++made_);
        Document* const made = design(name);
        const HString lineage = ToHString(made->lineageId());
        addBody(made, L"Second", 2);
        if (state == unsaved)
            return lineage;
        if (state != arrived)
            store->stopUploadThreads();
        run("Dashboard.SaveCmd Second");
        if (state == cancelled)
            cancelUploads();
        if (state == refused) {
            ScriptedAnswers::get()->add(L"Open");
            run("Store.Colleague role \"" + name + "\" reader");
            store->startUploadThreads();
            Tests::waitUntil([&] { return CloudService::lastSaveOf(lineage).place == LastSave::refused; });
            run("Store.Colleague role \"" + name + "\" editor");
        }
        if (state == arrived)
            waitForUploads();
        closeAll();
        return lineage;
    }
    void cancelUploads() const {
        for (const auto& save : store->getAllQueuedFiles())
            EXPECT_TRUE(JobManager::Manager::get()->cancelJob(ToIString(save.id)));
    }
    /// Removes everything that a design has left behind.
    void cleanUp() {
        DialogScript::get()->clear();
        closeAll();
        for (const auto& save : store->getAllQueuedFiles()) {
            if (CloudService::lastSaveOf(save.lineageUrn).place == LastSave::refused)
                store->giveUpRefusedSaves(save.localPath);
        }
        cancelUploads();
        store->startUploadThreads();
        told_.clear();
    }

    static int bodies(const Document* document) {
        return document ? int(root(document)->bodies().size()) : -1;
    }
    /// Empty if the stored version has the last work.
    HString check(const HString& versionUrn) const {
        Status status;
        const StrongRef<Document> stored = DesignFile::read(ToIString(service.content(versionUrn)), status);
        return bodies(stored.get()) == 2 ? "" : "an older state of " + versionUrn;
    }
    /// The result of a command that gives a name to a version.
    HString checkNamed(const HString& lineage, const HString& line) {
        const auto result = attempt(line);
        waitFor([&] { return !service.milestones(lineage).empty(); }, result.code == 0 ? 2000 : 0);
        const auto named = service.milestones(lineage);
        return named.empty() ? ToHString(result.message) : check(named.at(0).id);
    }

    CloudFileStore* const store = CloudFileStore::get();
    HString told_;

private:
    void errorMessage(CloudFileStoreErrorEvent& event) override { told_ += ToHString(event.message); }
    int made_ = 0;
};

TEST_F(LastWork, EachActionUsesItOrSaysWhyNot) {
    using Act = std::function<HString(const HString& lineage)>;
    const auto arguments = [](const HString& lineage) {
        return " /o extUrn string::" + lineage + " fileUri string::" + lineage +
               " name string::Bracket isAccepted int::1 milestoneName string::R1";
    };
    Store::Folder copies;
    ASSERT_TRUE(service.createFolder(home, "Copies", copies).isOk());
    const std::pair<const char*, Act> acts[] = {
        {"Create Version on the home tab",
         [&](const HString& lineage) {
             namespace History = Commands::HistoryControllerUtility;
             const HString state = History::getCurrentVersionState(lineage);
             return state.empty() ? check(CloudService::lastSaveOf(lineage).versionUrn)
                                  : ToHString(History::whyNoVersion(state, lineage));
         }},
        {"Create Version in the data panel",
         [&](const HString& lineage) {
             return checkNamed(lineage, "Commands.Start CreateVersionCommand" + arguments(lineage).substr(3));
         }},
        {"Create Milestone in the data panel",
         [&](const HString& lineage) {
             return checkNamed(lineage, "Dashboard.CreateMilestoneCmd" + arguments(lineage));
         }},
        {"Copy",
         [&](const HString& lineage) {
             const IString place = CloudBrowser::Browser::get()
                                       ->getCachedFolderById(copies.id)
                                       ->mergedProjectJson()
                                       .toIString();
             EXPECT_TRUE(CloudBrowser::Browser::get()
                             ->doCopyMove(false, R"([{"id": ")" + lineage + "\"}]", place)
                             .isOk());
             const HString copy = item(service.item(lineage)->name, copies.id).tipVersionId();
             // The message comes from the thread that copies.
             if (!check(copy).empty())
                 waitFor([&] { return !told_.empty(); }, 1000);
             return told_.empty() ? check(copy) : told_;
         }},
        {"Share File Link",
         [&](const HString& lineage) {
             const HString lacking = ToHString(CloudService::whatProjectLacks(lineage));
             return lacking.empty() ? check(service.item(lineage)->tipVersionId()) : lacking;
         }},
        {"Automated Drawing", [&](const HString& lineage) {
             open(lineage);
             const auto drawn = attempt("KuCommands.AutomatedDrawingCmd");
             return drawn.code ? ToHString(drawn.message) : check(service.item(lineage)->tipVersionId());
         }}};
    for (const State state : states) {
        for (const auto& [name, act] : acts) {
            SCOPED_TRACE(HString(stateNames[state]) + ": " + name);
            const HString outcome = act(make(state));
            if (!outcome.empty() || state == arrived)
                EXPECT_THAT(outcome, ContainsRegex(reasons[state]));
            cleanUp();
        }
    }
}

TEST_F(LastWork, OpeningMeansTheNewestWorkOrExactlyOneVersion) {
    for (const State state : states) {
        SCOPED_TRACE(stateNames[state]);
        const HString lineage = make(state);
        EXPECT_EQ(bodies(open(lineage)), 2);
        EXPECT_FALSE(shown()->isReadOnlyOnDisk());
        const Document* const first = open(Store::versionId(lineage, 1));
        EXPECT_EQ(bodies(first), 1);
        EXPECT_TRUE(first && EarlierVersions::isEarlierVersion(*first));
        closeAll();
        EXPECT_EQ(bodies(open(Store::versionId(lineage, 1))), 1);
        cleanUp();
    }
}

}  // namespace
