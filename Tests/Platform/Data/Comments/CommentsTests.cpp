/*
 * Runs the comments service against the local store and watches its cache and events. The fixture
 * picks a design and loads its comments, and a subscribed Listener collects answers, changes,
 * request tokens and errors. Calls on the service return futures whose get() waits for the result,
 * but events can arrive later, so the tests wait until the listener has received them. Some tests
 * act as a second user for the length of a scope, and the picture test puts a folder in place of
 * the picture service.
 */
#include "Platform/Data/Comments/CommentsService.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Comments/CommentUtilities.h"
#include "Platform/Data/Service/Database.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/Support/SignedIn.h"
#include "Tests/Support/TestSupport.h"

#include <QtGui/QImage>

namespace {

using namespace Ks::CloudBrowser::Comments;
using Ks::HString;

struct Listener : CommentsEventSite {
    Listener() { CommentsEventSource::get()->subscribe(this); }
    void onQueryCommentsEvent(QueryCommentsEvent& event) override {
        // Events go to all subscribers, so only answers to queries that were sent with this
        // listener's id are kept.
        if (event.metaData == id())
            answers.push_back(event.commentsNode);
    }
    void onChangesEvent(ChangesEvent& event) override {
        for (const auto& [node, type] : event.changes)
            changes += std::to_string(type) + ":" + Ks::ToHString(node->comment()->body()) + " ";
        tokens.push_back(event.requestToken);
    }
    void onErrorCommentsEvent(ErrorCommentsEvent& event) override { errors.push_back(event.requestToken); }

    std::vector<TreeNode::Pointer> answers;
    HString changes;
    std::vector<HString> tokens, errors;
};

/// A picture service that stores the pictures in a folder.
class Pictures : public IOSSService {
public:
    explicit Pictures(std::filesystem::path folder) : folder_(std::move(folder)) {}
    bool uploadFile(const HString& key, const Ks::IString& file, HString&) override {
        // As if the design were closed during the upload, which removes its comments from the cache.
        for (const HString& design : CacheManager::get()->documents())
            CacheManager::get()->forget(design);
        return std::filesystem::copy_file(Ks::toPath(file), folder_ / key);
    }
    // Downloads and cache lookups fail on purpose, so nothing in a test can depend on a cached
    // picture.
    bool downloadFile(const HString&, HString&) override { return false; }
    bool cachedFile(const HString&, HString&) const override { return false; }
    void addToCache(const HString&, const HString&) override {}
    HString cacheFileName(const HString& key) const override { return key; }
    bool queryObject(const HString& key, HString&) override { return exists(folder_ / key); }
    void removeFile(const HString& key) override { std::filesystem::remove(folder_ / key); }

private:
    const std::filesystem::path folder_;
};

class Comments : public testing::Test, protected Tests::SignedIn {
protected:
    Comments() {
        // Ends with the first design of the last project that has any, since later projects
        // overwrite the choice.
        for (const auto& project : store.projects(store.hubs().at(0).id)) {
            if (const auto items = store.items(project.rootFolderId); !items.empty())
                design = items.front().id;
        }
        service.query(design, {}, status).get();
    }
    ~Comments() override {
        // The service outlives the fixture, so its background work must end here. The answers are
        // also set back to normal, in case a test left early while the store was still refusing
        // requests.
        service.taskExecutor()->stop();
        EXPECT_TRUE(store.answers("good").isOk());
    }
    HString write(const wchar_t* text) {
        service.post(design, RequestData(text, "1"), "token", status).get();
        // New comments are at the end of the list, so the last one is the comment just posted.
        // This holds only if the post succeeded.
        return store.comments(design).back().id;
    }

    Ks::LocalService& store = *Ks::LocalService::get();
    Service& service = *Service::get();
    Ks::Status status;
    HString design;
    Listener listener;
};

TEST_F(Comments, AreWrittenAnsweredAndErasedWithTheirAnswers) {
    const HString first = write(L"Too thin");
    // The cache must contain the comment before its event is fired.
    ASSERT_TRUE(CacheManager::get()->getCache(design)->hasDecedent(first));
    // Answers can be answered too: this one goes to the first comment and the next one to the
    // answer, which gives three levels.
    service.reply(first, RequestData(L"Thicker now"), "answer", status).get();
    const HString answer = store.comments(design).back().id;
    service.reply(answer, RequestData(L"Thanks"), "thanks", status).get();
    write(L"Fine");
    // One event for each of the four writes, and each must carry the token of its request.
    Tests::waitUntil([&] { return listener.tokens.size() == 4; });
    EXPECT_EQ(listener.changes, "1:Too thin 1:Thicker now 1:Thanks 1:Fine ");
    EXPECT_EQ(listener.tokens, (std::vector<HString>{"token", "answer", "thanks", "token"}));

    // Makes the first comment a minute older than the last, since both can have been written in the same
    // millisecond. Its answer gets a minute older than itself, as if the clock had been set back.
    Ks::Store::Database(Ks::PathInfo::userDataDirectory() / "service" / "service.db", false)
        .script(("UPDATE comments SET created = created - 60000 WHERE id = '" + first +
                 "'; UPDATE comments SET created = created - 120000 WHERE id = '" + answer + "'")
                    .c_str());
    service.query(design, {}, status, listener.id()).get();
    Tests::waitUntil([&] { return !listener.answers.empty(); });
    const Ks::JSONNode shown = TreeNode::sort(listener.answers[0], DateCompare())->toJson();
    // Only the two comments on the design itself are at the top. The newest comes first, so "Fine"
    // is at index 0 and the older "Too thin" at 1.
    ASSERT_EQ(shown.size(), 2u);
    EXPECT_EQ(shown[1]["body"].asHString(), "Too thin");
    EXPECT_EQ(shown[1]["actor"]["id"].asHString(), store.localUserId());
    EXPECT_EQ(shown[1]["parent"]["id"].asHString(), design);
    EXPECT_EQ(shown[1]["parent"]["version"].asHString(), "1");
    // The answer is still found below its comment although it is older. So the tree must be built
    // from the parents and not from the order in time.
    EXPECT_EQ(shown[1]["comment"][0]["comment"][0]["body"].asHString(), "Thanks");

    listener.changes.clear();
    service.erase(first, {}, status).get();
    Tests::waitUntil([&] { return !listener.changes.empty(); });
    // Erasing a comment takes its whole branch along, and each comment in it is announced, parents
    // before their answers.
    EXPECT_EQ(listener.changes, "2:Too thin 2:Thicker now 2:Thanks ");
    EXPECT_EQ(store.comments(design).size(), 1u);
}

TEST_F(Comments, OfOthersAreToldWhileSomebodyFollowsThem) {
    ASSERT_TRUE(store.saveUser({"robin", "Robin", "Berg", "robin.berg@varn.local"}).isOk());
    ASSERT_TRUE(store.setMember(store.hubs().at(0).id, {"robin", Ks::Store::Role::administrator}).isOk());
    const auto say = [&](const HString& text) {
        // While this object exists, the store takes calls as coming from Robin. Writing to the
        // store directly bypasses the comments service, as another user's program would.
        const Ks::LocalServiceActor robin("robin");
        Ks::Store::Comment comment;
        comment.itemId = design;
        comment.text = text;
        ASSERT_TRUE(store.saveComment(comment).isOk());
    };
    // Written before anybody follows the comments. Starting the executor must also report what was
    // missed until then.
    say("unseen");
    service.taskExecutor()->start();
    Tests::waitUntil([&] { return listener.changes == "1:unseen "; });
    say("seen at once");
    // Compares the whole text, so the first comment must not be announced again with the second.
    Tests::waitUntil([&] { return listener.changes == "1:unseen 1:seen at once "; });
    // Nobody here requested the change, so its token is empty. This tells foreign changes from a
    // listener's own.
    EXPECT_EQ(listener.tokens.back(), "");

    // A known address is replaced by the user's name, while an unknown one stays as it was typed.
    HString text = "Ask @robin.berg@varn.local or @nobody@varn.local.";
    EXPECT_TRUE(Utilities::updateAtMention(text));
    EXPECT_EQ(text, "Ask @Robin Berg or @nobody@varn.local.");
}

TEST_F(Comments, StayWithThoseWhoMaySeeTheDesign) {
    const HString hub = store.hubs().at(0).id;
    ASSERT_TRUE(store.saveUser({"robin", "Robin", "Berg", "robin.berg@varn.local"}).isOk());
    // Robin must become administrator first, since the next block uses that role to remove the
    // signed-in user from the hub.
    ASSERT_TRUE(store.setMember(hub, {"robin", Ks::Store::Role::administrator}).isOk());
    {
        const Ks::LocalServiceActor robin("robin");
        ASSERT_TRUE(store.setMember(hub, {store.localUserId(), Ks::Store::Role::none}).isOk());
        Ks::Store::Comment secret{.itemId = design, .text = "secret"};
        ASSERT_TRUE(store.saveComment(secret).isOk());
    }
    const Ks::IString reason = service.query(design, {}, status).get().second.toString();
    EXPECT_TRUE(reason.starts_with(L"You are not a member")) << reason;
    // Looking for changes must fail as well, and neither attempt may put the secret comment into
    // the cache.
    EXPECT_FALSE(service.queryExternalChanges(design, "token", status).get().first);
    EXPECT_TRUE(CacheManager::get()->getCache(design)->children().empty());
}

TEST_F(Comments, KeepTheirCameraLinksAndPicture) {
    const auto folder = Tests::newFolder();
    service.helper(
        std::make_shared<ServiceHelper>([=](HString) { return std::make_unique<Pictures>(folder); }));
    const auto picture = Tests::newFolder() / "shot.png";
    QImage image(600, 300, QImage::Format_RGB32);
    image.fill(Qt::red);
    ASSERT_TRUE(image.save(QString::fromStdString(picture.string())));

    RequestData request(L"Here", "1");
    CameraInfo camera;
    camera.eye = {1, 2, 3};
    camera.projection = CameraProjectionType::perspective;
    camera.updateRequestData(request);
    request.addLinkEntity("body");
    request.addLinkPoint("face", {4, 5, 6});
    service.post(design, Ks::ToIString(picture), request, "token", status).get();
    Tests::waitUntil([&] { return !listener.tokens.empty(); });
    // Exactly one change, although the upload emptied the cache in between.
    EXPECT_EQ(listener.changes, "1:Here ");

    const auto tree = CacheManager::get()->getCache(design);
    const Comment& comment = *tree->children().at(0)->comment();
    EXPECT_TRUE(comment.hasAttachment());
    const CameraInfo kept = CameraInfo::fromJson(comment.data()["camera"]);
    EXPECT_EQ(kept.eye, camera.eye);
    EXPECT_EQ(kept.projection, camera.projection);
    // The links keep their order, and a link without a point has no such entry. The coordinates
    // come back as decimals, so 4 is written as 4.0.
    EXPECT_EQ(comment.data()["links"].stringify(),
              R"([{"entity":"body"},{"entity":"face","point":[4.0,5.0,6.0]}])");
    const auto small = folder / comment.data()["image"]["thumbnailUrn"].asHString();
    // The longer side is reduced to 256 and the ratio is kept: 300 * 256 / 600 = 128.
    EXPECT_EQ(QImage(QString::fromStdString(small.string())).size(), QSize(256, 128));

    service.erase(comment.urn(), {}, status).get();
    // Picture and thumbnail are separate files in this folder, and both must go with the comment.
    EXPECT_TRUE(std::filesystem::is_empty(folder));
    // If a comment can't be stored, its picture must be deleted too.
    service.post("urn:none", Ks::ToIString(picture), request, "token", status).get();
    EXPECT_TRUE(std::filesystem::is_empty(folder));
}

TEST_F(Comments, RequestsThatFailSaySo) {
    const HString kept = write(L"Kept");
    // The store refuses requests until the answers are set back, so both the post and the erasure
    // fail.
    ASSERT_TRUE(store.answers("503").isOk());
    EXPECT_TRUE(service.post(design, RequestData(L"lost?"), "post", status).get().second.isError());
    service.erase(kept, {}, status).get();
    ASSERT_TRUE(store.answers("good").isOk());
    // The store works again here. This reply fails because there is no comment to answer, which
    // the caller can tell from the error code.
    EXPECT_TRUE(
        service.reply("nothing", RequestData(L"?"), "reply", status).get().second.matchingError("NOT_FOUND"));
    EXPECT_TRUE(
        service.post(design, L"no picture", RequestData(L"?"), "picture", status).get().second.isError());
    service.erase("nothing", {}, status).get();
    Tests::waitUntil([&] { return listener.errors.size() == 5; });
    // Each failure is reported once and in order. An erasure has no token, so it appears as an
    // empty text, first for the refused one and then for the unknown comment.
    EXPECT_EQ(listener.errors, (std::vector<HString>{"post", "", "reply", "picture", ""}));
    std::vector<Ks::Notification*> notices;
    Ks::OldNotificationCenter::get()->notificationsByClientID(CommentsEventSite::errorNotificationClientID(),
                                                              notices);
    ASSERT_EQ(notices.size(), 1u) << "only the comment that still exists gets a notice";
    EXPECT_TRUE(
        notices[0]->contextInfo().userData().starts_with(Ks::ToIString(store.item(design)->name) + L": "));
    // Only "Kept" is there: its erasure failed, and none of the failed posts left a comment
    // behind.
    EXPECT_EQ(store.comments(design).size(), 1u);
}

}  // namespace
