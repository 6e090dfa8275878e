#include "Tests/UI/Commands/Support/OpenWindow.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Commands/Projects/Jobs/JobRow.h"
#include "UI/Commands/Projects/Jobs/QTJobManagerDlg.h"

#include <QtWidgets/QProgressBar>
#include <QtWidgets/QTreeWidget>

namespace {

using Ks::JobManager::Job;
using Ks::JobManager::Manager;
using Ku::JobRow;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

TEST(JobRows, TellWhatHasBecomeOfAJob) {
    struct Case {
        const char* json;
        Job::Type type;
        bool online;
        JobRow::State state;
        const wchar_t* status;
        JobRow::Action action;
    };
    using State = JobRow::State;
    using Action = JobRow::Action;
    const Case cases[] = {
        {R"({"status":"uploading","progress":45,"canCancel":true})", Job::upload, true, State::running, L"",
         Action::cancel},
        {R"({"status":"uploading","cancelling":true,"canCancel":true})", Job::upload, true, State::cancelled,
         L"Canceling", Action::none},
        {R"({"status":"waiting","canCancel":true})", Job::cloudSave, false, State::paused, L"Paused",
         Action::cancel},
        {R"({"status":"waiting","stuck":true})", Job::upload, true, State::delayed, L"Delayed", Action::none},
        {R"({"status":"complete"})", Job::cloudSave, true, State::complete, L"Complete", Action::none},
        {R"({"status":"complete","newDesignFromLocalWithCloud":1})", Job::fileImport, true, State::complete,
         L"Complete", Action::open},
        {R"({"status":"complete","newDesignFromLocalWithCloud":1})", Job::fileImport, false, State::paused,
         L"Paused", Action::none},
        {R"({"status":"complete","fileExport":true,"location":"/no/such/file"})", Job::fileExport, true,
         State::complete, L"Complete", Action::none},
        {R"({"status":"cancelled"})", Job::fileExport, true, State::cancelled, L"Cancelled", Action::none},
        {R"({"status":"cancelled"})", Job::cloudSave, true, State::failed, L"Failed", Action::openDesign},
        {R"({"status":"failed","workerLog":"UPLOAD_FAIL_REFERENCES"})", Job::upload, true, State::failed,
         L"Upload aborted", Action::none},
        {"{}", Job::upload, true, State::none, L"", Action::none},
    };
    for (const Case& each : cases) {
        const JobRow row = JobRow::of(Job(each.type, "id", Ks::JSONNode(each.json)), each.online);
        EXPECT_EQ(row.state, each.state) << each.json;
        EXPECT_EQ(row.status, each.status) << each.json;
        EXPECT_EQ(row.action, each.action) << each.json;
    }
}

TEST(JobRows, NeverTakeNamesForMarkup) {
    const Job job(Job::cloudSave, "id", Ks::JSONNode(R"({"name":"<b>Arm</b>.zip","status":"cancelled"})"));
    const JobRow row = JobRow::of(job, true);
    EXPECT_EQ(row.name, L"<b>Arm</b>");
    EXPECT_THAT(Ks::ToHString(row.details), HasSubstr("&lt;b&gt;Arm&lt;/b&gt; failed"));
}

class JobStatus : public Tests::OpenWindow {
protected:
    ~JobStatus() override { Manager::get()->logOut(); }

    static std::shared_ptr<Job> addJob(const char* id, const char* json) {
        auto job = std::make_shared<Job>(Job::upload, id, Ks::JSONNode(json));
        Manager::get()->add(job);
        return job;
    }
    static QTreeWidget* list() { return Ku::QTJobManagerDlg::get()->findChild<QTreeWidget*>("uploadsTable"); }
    static std::vector<std::string> rows() {
        std::vector<std::string> rows;
        for (int i = 0; i < list()->topLevelItemCount(); ++i) {
            const QTreeWidgetItem* const item = list()->topLevelItem(i);
            rows.push_back((item->text(0) + ": " + item->text(1)).toStdString());
        }
        return rows;
    }
};

TEST_F(JobStatus, FollowsTheJobsWhileItIsOpen) {
    addJob("old", R"({"name":"Old","status":"complete","createdTime":"2026-01-01"})");
    addJob("hidden", R"({"name":"Hidden","status":"complete","hidden":true})");
    Tests::run(L"Commands.Start ShowJobManagerDlgCmd tab string::UploadsTab");
    EXPECT_TRUE(Ku::QTJobManagerDlg::get()->isVisible());
    EXPECT_THAT(rows(), ElementsAre("Old: Complete"));

    const auto job =
        addJob("new", R"({"name":"New","status":"uploading","canCancel":true,"createdTime":"2026-01-02"})");
    bool cancelled = false;
    job->onCancel = [&] { return cancelled = true; };
    EXPECT_THAT(rows(), ElementsAre("New: ", "Old: Complete")) << "the newest comes first";
    job->update([](const Ks::JSONRef& json) { json["progress"] = 40; });
    Tests::waitUntil([] {
        const auto* const bar = list()->findChild<QProgressBar*>();
        return bar && bar->value() == 40;
    });

    Ku::DialogScript::get()->add(L"jobAction", L"click");
    Tests::waitUntil([&] { return cancelled; });
    EXPECT_THAT(rows(), ElementsAre("New: Cancelled", "Old: Complete"));
    Manager::get()->remove(L"new");
    EXPECT_THAT(rows(), ElementsAre("Old: Complete"));
    Manager::get()->logOut();
    EXPECT_FALSE(Ku::QTJobManagerDlg::get()->isVisible());
}

}  // namespace
