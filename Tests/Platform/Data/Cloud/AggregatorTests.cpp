/*
 * Sends the named requests of the browser's pages to the aggregator and compares the JSON answers
 * with what the local service then holds. ask turns a ticket, which is answered later, into a
 * plain call; where the timing itself matters, a test opens the ticket with a callback of its own.
 * Colleagues are played by console commands or by direct calls of the service, from another thread
 * where needed. Tests that change the service's way of answering, the current hub, the flag or the
 * UI helper set them back before they end, because these outlast a single request.
 */
#include "Platform/Data/Cloud/Aggregator.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Data/Service/LocalService.h"
#include "Tests/Support/SignedIn.h"
#include "Tests/Support/TestSupport.h"

using namespace Ks;
using namespace Ks::CloudBrowser;

namespace {

// The latest answer to a ticket. While neither complete nor failed is set, it is at most an
// interim one, and the next answer replaces it.
struct Answer {
    JSONNode data;
    bool complete = false;
    bool failed = false;
};

class AggregatorTest : public ::testing::Test, protected Tests::SignedIn {
protected:
    // Opens a ticket and waits for its end. The callback writes to a local variable, so this
    // method must not return before the last answer has come. Each answer has to arrive in the UI
    // thread and carry the name of its ticket.
    Answer ask(const HString& ticket, const HString& json = "{}") {
        Answer answer;
        EXPECT_TRUE(aggregator.openTicket(
            ticket, json, [&](const HString& name, const HString& data, bool complete, bool, bool failed) {
                EXPECT_TRUE(isUIThread());
                EXPECT_EQ(name, ticket);
                answer = {JSONNode(data), complete, failed};
            }));
        Tests::waitUntil([&] { return answer.complete || answer.failed; });
        return answer;
    }

    HString add(const HString& name, const HString& folderId, std::vector<Store::Reference> references = {}) {
        return addFile({.folderId = folderId, .name = name, .references = std::move(references)});
    }

    Aggregator& aggregator = *Aggregator::get();
};

TEST_F(AggregatorTest, TellsAClosedFolderFromOneThatHasGone) {
    const HString folder = ownFolder();
    add("Bracket", folder);
    ASSERT_EQ(Tests::run(L"Store.Colleague role Bracket none"), "");
    // The page gets the reason as text within the data. A folder that exists but is closed must be
    // told apart from an id that was never given out.
    const auto reason = [&](const HString& id) {
        return ask("get_folder_content", R"({"id": ")" + id + "\"}").data["error_reason"].asHString();
    };
    EXPECT_THAT(reason(folder), testing::StartsWith("You have no access to this folder."));
    EXPECT_THAT(reason("urn:varn.local:folder:co.gone"),
                testing::StartsWith("This folder no longer exists."));
}

TEST_F(AggregatorTest, ThePictureOfAClosedFileIsNotGivenOut) {
    const auto picture = Tests::newFolder() / "picture.png";
    ASSERT_TRUE(FileUtil::writeFile(picture, "picture").isOk());
    const HString file = addFile({.folderId = ownFolder(), .name = "Bracket", .thumbnail = picture});
    // One file is asked for in two ways, by its own id and by the id of its first version. That
    // gives two pictures while the file is open to the user and none afterwards, so a version id
    // is no way around the missing role.
    const HString ids = R"({"ids": [")" + file + R"(", ")" + Store::versionId(file, 1) + "\"]}";
    EXPECT_EQ(ask("get_thumbnails", ids).data.objectSize(), 2u);
    ASSERT_EQ(Tests::run(L"Store.Colleague role Bracket none"), "");
    EXPECT_EQ(ask("get_thumbnails", ids).data.objectSize(), 0u);
}

TEST_F(AggregatorTest, ListsWhatPagesShow) {
    // The name has an umlaut, quotes and a closing script tag. It must come back letter by letter
    // in the location below, where an error in escaping at either end would show.
    const HString project =
        ask("create_project", R"({"name":"Näive \"quoted\" </script>", "force_secret":"true"})")
            .data["id"]
            .asHString();
    ASSERT_FALSE(project.empty());
    const HString root = service.project(project)->rootFolderId;
    const HString folder =
        ask("create_folder", R"({"parentId": ")" + root + R"(", "name": "inner"})").data["id"].asHString();
    const HString file = add("Bracket", folder);
    ASSERT_TRUE(service.addRecent(file).isOk());

    // The location is put together from the names of the project and the folder, with " > "
    // between them. The root folder doesn't appear in it.
    const auto recent = ask("get_recent_items", R"({"pages": 1})").data["files"][0];
    EXPECT_EQ(recent["id"].asHString(), file);
    EXPECT_EQ(recent["location"].asHString(), "Näive \"quoted\" </script> > inner");
    EXPECT_GT(recent["lastOpenedDate"].asInt64(), 0);
    EXPECT_EQ(ask("get_folder_content", R"({"id": ")" + folder + R"("})").data["files"].size(), 1u);

    EXPECT_FALSE(ask("remove_item_from_recent", R"({"id": ")" + file + R"("})").failed);
    EXPECT_EQ(ask("get_recent_items").data["files"].size(), 0u);
    EXPECT_FALSE(ask("deactivate_project", R"({"projectID":")" + project + R"("})").failed);
    for (const auto& each : ask("get_projects_list").data["projects"].children())
        EXPECT_NE(each["id"].asHString(), project);
}

TEST_F(AggregatorTest, FailuresSayWhy) {
    // An unknown name is refused by the return value, before there is anything to answer, so the
    // empty callback does no harm. Known tickets with bad arguments are accepted and then fail
    // through the callback, as the next lines show.
    EXPECT_FALSE(aggregator.openTicket("no such ticket", "{}", {}));
    EXPECT_TRUE(ask("create_project", "{\"name\":").failed);
    const Answer nameless = ask("create_project", R"({"name": ""})");
    EXPECT_TRUE(nameless.failed);
    EXPECT_FALSE(nameless.complete);
    EXPECT_EQ(nameless.data["error_reason"].asHString(), "Enter a name.");
    ASSERT_TRUE(service.answers("failing").isOk());
    EXPECT_TRUE(ask("get_projects_list").failed);
    ASSERT_TRUE(service.answers("good").isOk());
}

TEST_F(AggregatorTest, ASlowAnswerStaysWithTheTeamInWhichItWasAskedFor) {
    Browser& browser = *Browser::get();
    const auto team = browser.currentTenant();
    Store::Hub other;
    ASSERT_TRUE(service.createHub("Other", "business", other).isOk());
    const auto next = browser.getTenantByHubId(other.id);
    // The slow mode keeps both requests open while the hub is switched. Going back to "good" then
    // has to let them finish, or the wait below would not end.
    ASSERT_TRUE(service.answers("slow", 60000).isOk());
    int answers = 0;
    const auto count = [&](const HString&, const HString& data, bool complete, bool, bool) {
        EXPECT_TRUE(complete) << data;
        ++answers;
    };
    EXPECT_TRUE(aggregator.openTicket("create_project", R"({"name": "Late"})", count));
    EXPECT_TRUE(aggregator.openTicket("invite_members", R"({"emails": ["late@team.example"]})", count));
    ASSERT_TRUE(browser.switchHub(next).isOk());
    ASSERT_TRUE(service.answers("good").isOk());
    Tests::waitUntil([&] { return answers == 2; });
    ASSERT_TRUE(browser.switchHub(team).isOk());
    // Both results must be in the first team, although the other one was current when the answers
    // came. The name is counted, so that a project made twice would be noticed as well.
    EXPECT_EQ(std::ranges::count(service.projects(team->id()), "Late", &Store::Project::name), 1);
    EXPECT_EQ(service.openInvitations(team->id()).size(), 1u);
}

TEST_F(AggregatorTest, DeletingAsksFirst) {
    // Stands in for the user and agrees to two questions only: to move "old" to the trash, and to
    // delete a list that consists of the folder "Parts". The second comparison covers the whole
    // JSON text, so an additional field or another order makes it refuse.
    class Helper : public AggregatorUIHelperInterface {
    public:
        bool confirmMoveToTrash(int, const Files& files, const Folders&) override {
            return files[0]->name() == "old";
        }
        bool confirmDelete(const HString& items, bool) override {
            return items == R"([{"name":"Parts","isFolder":true}])";
        }
    };
    // The helper is handed over as a unique_ptr and belongs to the aggregator from here on. The
    // nullptr at the end takes it away again.
    aggregator.setUIHelperInterface(std::make_unique<Helper>());
    const HString root = service.projects(service.hubs()[0].id)[0].rootFolderId;
    const HString kept = add("kept", root), old = add("old", root);
    // A refused question isn't a failure: the answer carries "canceled" instead, and "kept" is
    // still in the folder below.
    EXPECT_TRUE(ask("delete_items", R"([{"id": ")" + kept + R"("}])").data["canceled"].asBool());
    EXPECT_FALSE(ask("delete_items", R"([{"id": ")" + old + R"("}])").failed);
    ASSERT_EQ(service.items(root).size(), 1u);
    EXPECT_EQ(service.items(root)[0].id, kept);

    // With the flag off, another question is asked. It contains the item's name, which the page has not sent.
    const HString folder =
        ask("create_folder", R"({"parentId": ")" + root + R"(", "name": "Parts"})").data["id"].asHString();
    Utility::DeleteWithReference::enabled.set(false);
    EXPECT_FALSE(ask("delete_items", R"([{"id": ")" + folder + R"("}])").data.exists("canceled"));
    Utility::DeleteWithReference::enabled.set(true);
    aggregator.setUIHelperInterface(nullptr);
}

TEST_F(AggregatorTest, PagesHearOfChanges) {
    // Listens on both ways in which a change is told: as JSON, from which the name of the event is
    // taken, and as a typed event, which gives access to the new group itself.
    class Site : public AggregatorEventSite {
    public:
        void onAggregatorEvent(AggregatorEvent& event) override {
            EXPECT_EQ(event.commandId(), "AGG_EVENT");
            events.push_back(JSONNode(event.jsonArgs())["event"].asHString());
        }
        void onEvent(AggregatorBaseEvent& event) override {
            if (const auto* created = dynamic_cast<AggregatorGroupEvent*>(&event))
                project = created->group()->name();
        }
        std::vector<HString> events;
        HString project;
    } site;
    AggregatorEventSource::get()->subscribe(&site);
    // The change comes from another thread, as one made elsewhere would. Joining it only ensures
    // that the project exists; the events may arrive later, hence the wait.
    std::thread([&] {
        Store::Project project;
        EXPECT_TRUE(service.createProject(service.hubs()[0].id, "From elsewhere", project).isOk());
    }).join();
    Tests::waitUntil([&] { return !site.events.empty(); });
    // Comparing the whole list also shows that the page hears of the new project once and of
    // nothing else.
    EXPECT_EQ(site.events, std::vector<HString>{"project_created"});
    EXPECT_EQ(site.project, "From elsewhere");
}

TEST_F(AggregatorTest, WorkflowsLiveUntilTheyAreDone) {
    // Static, because a local class can't use the automatic variables of the function around it.
    // The destructor resets it, which is how the test sees the end of the workflow.
    static bool alive = false;
    class Slow : public Workflow {
    public:
        using Workflow::Workflow;
        ~Slow() override { alive = false; }
        // Returning false refuses the ticket, so openTicket returns false when "url" is missing.
        // Setting asynchronous says that the answer follows after the return.
        bool onExecute(bool& asynchronous) override {
            if (!args()["url"].isString())
                return false;
            asynchronous = alive = true;
            // The thread has only the bare this pointer. The aggregator must therefore keep the
            // workflow alive until done has been called, even though nobody in the test holds it.
            std::thread([this] {
                progress("{}");
                done(args().stringify());
            }).detach();
            return true;
        }
    };
    aggregator.registerWorkflow("slow", {[](const HString& name, const Workflow::Arguments& args) {
                                             return std::make_shared<Slow>(name, args);
                                         },
                                         Workflow::translateArgs});
    EXPECT_FALSE(aggregator.openTicket("slow", "{}", {}));
    EXPECT_EQ(ask("slow", R"({"url": "x"})").data["url"].asHString(), "x");
    // The answer can arrive before the workflow is destroyed, so its end is waited for separately.
    Tests::waitUntil([] { return !alive; });
}

TEST_F(AggregatorTest, APageHearsWhoUsesWhatItWouldDelete) {
    const HString root = service.projects(service.hubs()[0].id)[0].rootFolderId;
    Store::Folder folder;
    ASSERT_TRUE(service.createFolder(root, "folder", folder).isOk());
    const HString part = add("part", folder.id);
    add("assembly", root, {{{}, part, 1, "XREF", "part"}});
    // Asks for a deletion that is to take place only if nobody uses the items, and returns the
    // uses as JSON text. The items asked about here are in use, so they remain and can be asked
    // about again.
    const auto usesOf = [&](const HString& id) {
        const HString args = R"({"items": [{"id": ")" + id + R"("}], "unlessInUse": true})";
        return ask("delete_items", args).data["using"].stringify();
    };
    // The flag decides what counts as a use. When it is off, the reference from "assembly" gives
    // "referenced": 1; when it is on, files in use by people are counted instead, here and
    // elsewhere.
    Utility::DeleteWithReference::enabled.set(false);
    EXPECT_EQ(usesOf(part), R"({"referenced":1})");
    Utility::DeleteWithReference::enabled.set(true);
    Tests::run(L"Store.Colleague open part");
    Tests::run(L"Store.Colleague reserve part");
    // The colleague has opened and also reserved the part, but it is one file and counts once.
    // Asking for its folder gives the same numbers, because the files inside are counted.
    EXPECT_EQ(usesOf(part), R"({"here":0,"elsewhere":1})");
    EXPECT_EQ(usesOf(folder.id), R"({"here":0,"elsewhere":1})");
    EXPECT_TRUE(
        ask("delete_items", R"({"id": ")" + part + R"(", "unlessInUse": true, "confirmed": true})").failed)
        << "the file is in use, so the replayed deletion must fail";
    EXPECT_FALSE(service.item(part)->trashed);
}

}  // namespace
