/*
 * Tests public links from both ends: the owner's side through the sharing workflows and the
 * dialog, the visitor's side through plain HTTP requests to the local service. A typical test
 * creates designs, makes a link with ask(), changes rights, settings or storage through `service`
 * or a scripted colleague, and then checks the status code and page that visit() gets. The
 * service, its server, the offline status and the notifications are shared objects, so the order
 * of steps matters: a link usually has to exist before the right behind it is taken away, and the
 * connection is set back before the service is changed.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Http.h"
#include "Platform/Data/Archives/ArchiveImport.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Service/ServiceServer.h"
#include "Platform/Data/Service/VersionDeletion.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/Support/PageDriver.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Commands/Collaboration/Sharing/PublicLinkWorkflows.h"
#include "UI/Commands/Collaboration/Sharing/ShareSheets.h"

#include <QtCore/QRegularExpression>
#include <QtCore/QTimer>
#include <QtGui/QClipboard>
#include <QtGui/QGuiApplication>
#include <QtNetwork/QNetworkReply>

using namespace Ks;
using namespace Ku;
using namespace Ku::Commands;
using testing::HasSubstr;
using testing::Not;

namespace {

// Fixture for the tests below. Each test starts with a saved design, `bracket`, in the user's own
// project, and collects the text of message boxes while it runs.
class Sharing : public Tests::DesignsInProject, private MessageBoxEventSite {
protected:
    Sharing() { MessageBoxEventSource::get()->subscribe(this); }
    // The server is a shared object that would outlive the fixture, so it is stopped here, before
    // the base class is torn down.
    ~Sharing() override { ServiceServer::get()->stop(); }

    /// The workflow's answer. It is an object with "error_reason" after a failure, and not valid if the
    /// workflow doesn't start.
    static JSONNode ask(const HString& workflow, const Document* design, const HString& settings = {},
                        HString url = {}) {
        // Requests name version 1 even if the design has been saved again. The service has to find
        // the link by the design, since a test also changes settings after that version was
        // deleted.
        const HString version = Store::versionId(ToHString(design->lineageId()), 1);
        if (url.empty())
            url = createShareAPIURL(CloudBrowser::Browser::get()->currentHubId());
        const JSONNode arguments;
        // Without settings the version travels in the address, encoded as Base64. With settings
        // the address stays plain and the version goes into the payload.
        arguments["url"] =
            settings.empty() ? url + "?versionUrn=" + CloudBrowser::Browser::toBase64(version, true) : url;
        // "{}" isn't an empty string, so it counts as settings and yields a payload with just the
        // version. Leaving the argument out yields no payload at all, and createPublicLink then
        // doesn't start.
        if (!settings.empty())
            (arguments["payload"] = JSONNode(settings))["versionUrn"] = version;
        // Owned jointly with the callback, so that an answer that comes after the wait has ended
        // still has a place to go. A local string captured by reference would be gone by then.
        const auto answer = std::make_shared<HString>();
        if (!CloudBrowser::Aggregator::get()->openTicket(
                workflow, arguments.stringify(),
                [answer](auto&, const HString& data, auto...) { *answer = data; }))
            return JSONNode("");
        // The answer can take seconds, since hashing a password is slow with the sanitizers.
        Tests::waitUntil([&] { return !answer->empty(); });
        // An answer that never came is still empty here and is parsed like the one for a workflow
        // that didn't start.
        return JSONNode(*answer);
    }

    /// Opens the link like a visitor's browser.
    static HTTPResponse visit(const HString& url, const HString& password = {}) {
        // Without a password this is a plain GET. With one it is the POST that the password form
        // sends, so an empty password can't be submitted through this method.
        HTTPRequest request;
        request.setURL(url);
        if (!password.empty()) {
            request.setMethod(HTTPRequest::Method::post);
            request.setHeader("Content-Type", "application/x-www-form-urlencoded");
            request.setData("password=" + password);
        }
        return HTTPClient().Execute(request);
    }
    /// The header from which a browser takes the name of a downloaded file.
    static HString fileHeader(const HString& url) {
        // Declared before the reply so that it is destroyed after it. The reply belongs to the
        // manager as a child, and deleting it first takes it off the manager's list, which
        // prevents a second deletion.
        QNetworkAccessManager browser;
        const std::unique_ptr<QNetworkReply> reply(browser.get(QNetworkRequest(QUrl(toQString(url)))));
        Tests::waitUntil([&] { return reply->isFinished(); });
        return reply->rawHeader("Content-Disposition").toStdString();
    }
    // Cuts the link before "/s/", which leaves the scheme, host and port. An address without "/s/"
    // comes back whole.
    static HString siteOf(const HString& url) { return url.substr(0, url.find("/s/")); }
    // Takes the first href on the page, which is relative to the site, and makes it absolute. If
    // the page has no href, the result is just the site, so a test that expects a file fails.
    static HString downloadOn(const HString& url, const HTTPResponse& page) {
        return siteOf(url) + QRegularExpression("href=\"([^\"]*)")
                                 .match(toQString(page.getData()))
                                 .captured(1)
                                 .toStdString();
    }

    // The name contains markup on purpose: pages and message boxes have to show it escaped, as
    // "Bracket &lt;b&gt;", while plain text answers keep it as it is.
    Document* const bracket = design("Bracket <b>");
    // Initialized from `bracket`, so it has to stay declared after it.
    const HString lineage = ToHString(bracket->lineageId());
    // The texts of the message boxes shown so far, joined without a separator. Check it for a part
    // of the text, not for equality.
    IString boxes;

private:
    void messageBoxShown(MessageBoxEvent& event) override { boxes += event.box->text(); }
};

// Follows one link through its life: open, after a restart, with a password, without downloads,
// with its design in the trash, and ended.
TEST_F(Sharing, ALinkGivesAwayWhatItAllowsAndNothingElse) {
    EXPECT_EQ(ask("getPublicLinkStatus", bracket).stringify(), R"({"shared":false})");
    const HString url = ask("createPublicLink", bracket, "{}")["url"].asHString();
    const HTTPResponse page = visit(url);
    EXPECT_THAT(page.getData(), testing::AllOf(HasSubstr("<h1>Bracket &lt;b&gt;<"), HasSubstr("<img"),
                                               Not(HasSubstr("urn:"))));

    // The link shows the newest version, and remains valid after the first version was deleted and the
    // program was restarted.
    addBody(bracket, L"Rib", 2);
    save(bracket);
    ASSERT_TRUE(Store::deleteVersion(Store::versionId(lineage, 1), true).isOk());
    ServiceServer::get()->stop();
    // Proves that the server was really down, so that the next visits reach a restarted one.
    EXPECT_NE(visit(url).getError(), 0);
    ServiceServer::get()->address();
    // The download address was read from the page before the restart and before version 1 was
    // deleted, yet it has to deliver the content of version 2.
    EXPECT_TRUE(visit(downloadOn(url, page)).getData() ==
                FileUtil::readTextFile(service.content(Store::versionId(lineage, 2))));
    // The link's server must not reveal other addresses: a path of the service's own interface, a
    // link id that was never given out, and a path below the real link all look equally absent.
    for (const HString& other : {siteOf(url) + "/api/hubs", siteOf(url) + "/s/" + Store::newId(), url + "/x"})
        EXPECT_EQ(visit(other).getCode(), 404) << other;
    EXPECT_EQ(visit(createShareAPIURL({})).getCode(), 401);

    ask("updatePublicLink", bracket, R"({"passwordProtected": true, "password": "sesame"})");
    // A missing password gives 401 and a wrong one 403; "Sesame" shows that case matters. A
    // password in the address isn't accepted, neither for the page nor for the download, and no
    // refusal may name the design.
    for (const auto& [address, password, code] : {std::tuple(url, "", 401),
                                                  {url, "Sesame", 403},
                                                  {url + "/download", "", 401},
                                                  {url + "/download?pass=", "", 401},
                                                  {url + "?password=sesame", "", 401}}) {
        const HTTPResponse refused = visit(address, password);
        EXPECT_EQ(refused.getCode(), code) << address;
        EXPECT_THAT(refused.getData(), Not(HasSubstr("Bracket")));
    }
    // The page that follows the right password holds a download address that works with a plain
    // GET, so the visitor doesn't enter the password twice.
    const HString download = downloadOn(url, visit(url, "sesame"));
    EXPECT_EQ(visit(download).getCode(), 200);
    // An address handed out earlier must stop working when downloads are turned off. It gives 401
    // while the link has a password; once the protection is gone, the plain download address gives
    // 403.
    ask("updatePublicLink", bracket, R"({"downloadEnabled": false})");
    EXPECT_EQ(visit(download).getCode(), 401);
    ask("updatePublicLink", bracket, R"({"passwordProtected": false})");
    EXPECT_THAT(visit(url).getData(), testing::AllOf(HasSubstr("Bracket"), Not(HasSubstr("href"))));
    EXPECT_EQ(visit(url + "/download").getCode(), 403);

    // The trash only suspends a link. The design is restored before the link is ended, so that the
    // 404 at the end of the test comes from the ending and not from the trash.
    ASSERT_TRUE(service.trashItem(lineage).isOk());
    EXPECT_EQ(visit(url).getCode(), 404);
    ASSERT_TRUE(service.trashItem(lineage, false).isOk());
    ask("expirePublicLink", bracket);
    // Changing the settings of an ended link must not open it again. The default of true makes the
    // check fail if the answer has no "shared" field.
    EXPECT_FALSE(ask("updatePublicLink", bracket, "{}")["shared"].asBool(true));
    // A new link gets a new address, so people who know the former one stay locked out. The
    // default is the old address, so a missing "url" fails the check too.
    EXPECT_NE(ask("createPublicLink", bracket, "{}")["url"].asHString(url), url);
    EXPECT_EQ(visit(url).getCode(), 404);
}

// Sets bounds for the limit and not its exact value: after four wrong passwords the right one
// still works, after five more it doesn't.
TEST_F(Sharing, PasswordsCanNotBeTriedWithoutEnd) {
    const HString url =
        ask("createPublicLink", bracket, R"({"passwordProtected": true, "password": "sesame"})")["url"]
            .asHString();
    const HString download = downloadOn(url, visit(url, "sesame"));
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(visit(url, std::to_string(i)).getCode(), 403);
    EXPECT_EQ(visit(url, "sesame").getCode(), 200) << "a few wrong passwords must not block the link";
    // The codes aren't checked here, because the block may begin at any of these attempts.
    for (int i = 0; i < 5; ++i)
        visit(url, std::to_string(i));
    EXPECT_EQ(visit(url, "sesame").getCode(), 429);
    // While the link is blocked, even the page that asks for the password is refused.
    EXPECT_EQ(visit(url).getCode(), 429);
    EXPECT_EQ(visit(download).getCode(), 200) << "a visitor who has entered the password must not be blocked";
    // A new password from the owner lifts the block at once.
    ask("updatePublicLink", bracket, R"({"password": "open"})");
    EXPECT_EQ(visit(url, "open").getCode(), 200);
}

TEST_F(Sharing, AnAssemblyComesWithItsComponentsAsTheyWereSaved) {
    Utility::isVeltraTeamGatewayAPIsEnabled.set(true);
    Document* const frame = design("Frame", {bracket});
    const HString url = ask("createPublicLink", frame, "{}")["url"].asHString();
    Settings::get()->removeOverrides();
    // With the connection off, the archive has to be put together without it.
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    const HTTPResponse download = visit(url + "/download");
    EXPECT_THAT(fileHeader(url + "/download"), HasSubstr("Frame.v3z"));
    const auto file = Tests::newFolder() / "Frame.v3z";
    ASSERT_TRUE(FileUtil::writeFile(file, download.getData()).isOk());
    ArchiveImport archive;
    ASSERT_TRUE(archive.unpack(file).isOk());
    // Frame and its component Bracket. An archive with the assembly alone would hold one design.
    EXPECT_EQ(archive.designs().size(), 2u);

    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    // A component that can't be given out refuses the whole download with 409. The visitor learns
    // neither which component it is nor why; the owner gets both, as the end of this test shows.
    ASSERT_TRUE(service.trashItem(lineage).isOk());
    const HTTPResponse refusal = visit(url + "/download");
    EXPECT_EQ(refusal.getCode(), 409);
    EXPECT_THAT(refusal.getData(), testing::AllOf(HasSubstr("can't be downloaded now"),
                                                  Not(HasSubstr("Bracket")), Not(HasSubstr("trash"))));

    // The item is restored before it is moved and its new folder trashed. The folder is then the
    // one obstacle, and the message to the owner has to name it instead of the item.
    Store::Folder folder;
    ASSERT_TRUE(service.createFolder(ownProject().rootFolderId, "Small", folder).isOk());
    ASSERT_TRUE(service.trashItem(lineage, false).isOk());
    ASSERT_TRUE(service.moveItem(lineage, folder.id).isOk());
    ASSERT_TRUE(service.trashFolder(folder.id).isOk());
    EXPECT_THAT(ask("createPublicLink", frame, "{}")["error_reason"].asHString(),
                HasSubstr("Bracket <b>: Its folder is in the trash. Restore it"));
}

// The component is renamed after the user has lost access to it. The refusal may use the name that
// the user knew, "Bracket <b>", but must not reveal "Secret".
TEST_F(Sharing, ARefusalDoesNotTellTheNewNameOfAComponentThatTheUserMayNoLongerSee) {
    Document* const frame = design("Frame", {bracket});
    const HString hub = service.hubs().at(0).id, user = service.currentUserId();
    const Store::User robin{"robin", "Robin", "Berg", "robin@varn.local"};
    Store::Project parts;
    ASSERT_TRUE(service.saveUser(robin).isOk());
    ASSERT_TRUE(service.setMember(hub, {robin.id, Store::Role::administrator}).isOk());
    ASSERT_TRUE(service.createProject(hub, "Parts", parts).isOk());
    // Has to happen while the user still has the rights to move the component; the block below
    // takes them away.
    ASSERT_TRUE(service.moveItem(lineage, parts.rootFolderId).isOk());
    {
        // Until the end of this block the service takes its calls as Robin's. Robin first joins
        // the project, since the steps after that lower the user's own roles and then work in a
        // project closed to the user.
        const LocalServiceActor actor(robin.id);
        ASSERT_TRUE(service.setMember(parts.id, {robin.id, Store::Role::administrator}).isOk());
        ASSERT_TRUE(service.setMember(hub, {user, Store::Role::editor}).isOk());
        ASSERT_TRUE(service.setMember(parts.id, {user, Store::Role::none}).isOk());
        ASSERT_TRUE(service.renameItem(lineage, "Secret").isOk());
        ASSERT_TRUE(service.archiveProject(parts.id).isOk());
    }
    EXPECT_THAT(ask("createPublicLink", frame, "{}")["error_reason"].asHString(),
                HasSubstr("Bracket <b>: Its project is archived."));
}

// A download is made with the owner's rights, not from what happens to be open, cached or signed
// in on this computer. It works without all of these and stops when the owner loses a component.
TEST_F(Sharing, VisitorsDependOnlyOnWhatTheOwnerMayShare) {
    Document* const pin = design("Pin");
    Document* const hinge = design("Hinge", {pin});
    // Pin sits inside Hinge, and Hinge inside Frame. Both move to the closed project, so the
    // refusal concerns a component at the second level as well.
    const std::vector secret{ToHString(hinge->lineageId()), ToHString(pin->lineageId())};
    const HString url = ask("createPublicLink", design("Frame", {bracket, hinge}), "{}")["url"].asHString();
    const auto download = [&] { return visit(url + "/download"); };
    // Open documents and cached copies would hide a download that depends on them.
    closeAll();
    Tests::clearCache();
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    EXPECT_EQ(download().getCode(), 200) << "offline, without copies on this computer";
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    BaseAuth::globalInstance()->logOut();
    EXPECT_EQ(download().getCode(), 200) << "signed out";
    BaseAuth::globalInstance()->login(false);

    Store::Project closed;
    ASSERT_TRUE(service.createProject(ownProject().hubId, "Closed", closed).isOk());
    for (const HString& each : secret)
        ASSERT_TRUE(service.moveItem(each, closed.rootFolderId).isOk());
    run("Store.Colleague role Hinge none");
    EXPECT_EQ(download().getCode(), 409);
    EXPECT_THAT(download().getData(),
                testing::AllOf(HasSubstr("now"), Not(HasSubstr("Hinge")), Not(HasSubstr("project"))));
}

/// A right that the user has, or lacks, has to hold on all ways to a design.
TEST_F(Sharing, RightsAreTheSameOnAllWays) {
    // Each row names a project and its part, the command that changes the right, and what must
    // still work. "Owned" has no command and shows the results with full rights. "Locked"
    // separates sharing from changing, and "Read" separates opening from sharing.
    const struct {
        const char *name, *change;
        bool sees, opens, shares, changes;
    } rights[] = {{"Owned", "", true, true, true, true},
                  {"Edited", "Store.Colleague role Edited editor", true, true, true, true},
                  {"Read", "Store.Colleague role Read reader", true, true, false, false},
                  {"Forbidden", "Store.Colleague role Forbidden none", false, false, false, false},
                  {"Locked", "Store.Colleague lock Locked", true, true, true, false},
                  {"Archived", "Store.DeleteProject Archived /archive", false, false, false, false}};
    const HString hub = ownProject().hubId;
    for (const auto& [name, change, sees, opens, shares, changes] : rights) {
        SCOPED_TRACE(name);
        Store::Project project;
        Store::Folder folder;
        ASSERT_TRUE(service.createProject(hub, name, project).isOk());
        ASSERT_TRUE(service.createFolder(project.rootFolderId, "Parts", folder).isOk());
        Document* const part = design(name);
        // The assembly isn't moved with its part, so the change of rights concerns its component
        // and not the assembly itself.
        Document* const frame = design(HString("Frame of ") + name, {part});
        const HString id = ToHString(part->lineageId());
        ASSERT_TRUE(service.moveItem(id, folder.id).isOk());
        // Both links are made while the user still has full rights. The checks after the change
        // thus cover links that already exist as well as requests for new ones.
        const HString partUrl = ask("createPublicLink", part, "{}")["url"].asHString(),
                      frameUrl = ask("createPublicLink", frame, "{}")["url"].asHString();
        if (*change)
            run(change);

        // The search finds the part and "Frame of ..." as long as the part may be seen, hence 2.
        // If the part is hidden, the count has to differ.
        EXPECT_EQ(service.search(hub, name).size() == 2, sees) << "with the assembly in another project";
        EXPECT_EQ(visit(partUrl + "/download").getCode() == 200, shares);
        EXPECT_EQ(visit(frameUrl + "/download").getCode() == 200, shares) << "as a component";
        EXPECT_EQ(ask("createPublicLink", part, "{}")["shared"].asBool(), shares);
        EXPECT_EQ(ask("createPublicLink", frame, "{}")["shared"].asBool(), shares) << "as a component";
        // The rights have to hold without a connection too, when the service can't be asked as
        // usual.
        for (const auto status : {OfflineFileCache::online, OfflineFileCache::offline}) {
            closeAll();
            OfflineFileCache::get()->offlineStatus(status);
            EXPECT_EQ(open(id) != nullptr, opens) << "with the connection " << status;
            // The copy on this computer is expected in each row, also where opening is refused.
            // Opening it by its path must not be a way round the missing right.
            const auto copy = CloudService::CloudFileStore::get()->fileById(id);
            ASSERT_TRUE(copy);
            for (const char* way : {"Document.Open ", "Document.newDesignFromLocal "}) {
                closeAll();
                EXPECT_EQ(attempt(way + ToHString(Strings::quote(ToIString(copy->localPath)))).code == 0,
                          opens)
                    << way << "with the connection " << status;
            }
        }
        closeAll();
        // The list of recent documents is another place where a hidden design could show its name.
        // Its items are filled by onPrepareList(), so that has to run before they are read.
        auto* const recent = dynamic_cast<ListControl*>(CmdDefUIUtility::inputControl(
            CommandDefinitionMgr::get()->findCommandDefinitionById(L"RecentDocumentsCommand")));
        recent->handler()->onPrepareList();
        EXPECT_EQ(std::ranges::any_of(recent->items(),
                                      [&](const Info* each) { return each->name() == ToIString(name); }),
                  sees);
        // The loop above ends offline, and the changes below need the service. They come last
        // because the checks before them look for the part by its first name and in its first
        // place.
        OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
        EXPECT_EQ(service.renameItem(id, HString(name) + " 2").isOk(), changes);
        EXPECT_EQ(service.moveItem(id, project.rootFolderId).isOk(), changes);
        // Puts the part back into the folder, so that trashing the folder in the next step
        // concerns the part as well.
        EXPECT_EQ(service.moveItem(id, folder.id).isOk(), changes);
        EXPECT_EQ(service.trashFolder(folder.id).isOk(), changes);
    }
}

// A sample may be given out as a component of the user's own assembly, but gets no link of its
// own.
TEST_F(Sharing, SamplesCanBeSharedInAnAssembly) {
    Document* const arm = open("urn:varn.local:lineage:5a3e0b6c-1c1f-4f6e-9d27-6d0f3a7b1e02");
    ASSERT_TRUE(arm);
    const HString url = ask("createPublicLink", design("Lamp", {arm}), "{}")["url"].asHString();
    EXPECT_EQ(visit(url + "/download").getCode(), 200);
    EXPECT_FALSE(ask("createPublicLink", arm, "{}")["shared"].asBool());
}

// Restoring a backup must not undo what the owner did after it was made. Bracket's link was ended,
// Lid's password changed, and Plate is in the trash; these must not come back to life. Frame was
// trashed and restored, so its link stays open.
TEST_F(Sharing, ABackupOpensNoLinkThatItsOwnerHasClosed) {
    namespace fs = std::filesystem;
    const fs::path data = PathInfo::userDataDirectory() / "service", backup = Tests::newFolder() / "service";
    const HString project = ownProject().id;
    const HString team = CloudBrowser::Browser::get()->currentHubId();
    // Each person stands for one case of a changed membership. All begin as readers in the team
    // and editors in the project; Dora is later raised to editor in the team.
    for (const HString name : {"Ann", "Bob", "Cleo", "Dora", "Eve", "Fay", "Gil"}) {
        ASSERT_TRUE(service.saveUser({name, name, {}, name + "@varn.local"}).isOk());
        ASSERT_TRUE(service.setMember(team, {name, Store::Role::reader}).isOk());
        ASSERT_TRUE(service.setMember(project, {name, Store::Role::editor}).isOk());
    }
    Store::Project gears;
    ASSERT_TRUE(service.createProject(team, "Gears", gears).isOk());
    for (const HString name : {"Fay", "Gil"})
        ASSERT_TRUE(service.setMember(gears.id, {name, Store::Role::editor}).isOk());
    ASSERT_TRUE(service.setMember(team, {"Dora", Store::Role::editor}).isOk());
    Document* const frame = design("Frame");
    const HString url = ask("createPublicLink", bracket, "{}")["url"].asHString();
    const HString frameUrl = ask("createPublicLink", frame, "{}")["url"].asHString();
    Document* const lid = design("Lid");
    const HString lidUrl =
        ask("createPublicLink", lid, R"({"passwordProtected": true, "password": "known to many"})")["url"]
            .asHString();
    Document* const plate = design("Plate");
    const HString plateUrl = ask("createPublicLink", plate, "{}")["url"].asHString();
    // The server and the service are closed first, so that neither writes to the files during the
    // copy. Existing files are overwritten, but files that exist only at the target stay.
    const auto copy = [&](const fs::path& from, const fs::path& to) {
        ServiceServer::get()->stop();
        service.close();
        fs::copy(from, to, fs::copy_options::recursive | fs::copy_options::overwrite_existing);
        ASSERT_TRUE(service.open().isOk());
        ServiceServer::get()->address();
    };
    copy(data, backup);
    ASSERT_TRUE(service.trashItem(ToHString(frame->lineageId())).isOk());
    ask("expirePublicLink", bracket);
    ask("updatePublicLink", lid, R"({"password": "sesame"})");
    ASSERT_TRUE(service.trashItem(ToHString(frame->lineageId()), false).isOk());
    ASSERT_TRUE(service.trashItem(ToHString(plate->lineageId())).isOk());
    // Gears moves to another hub in which Gil is a member and Fay isn't. The old data would give
    // Fay her place in Gears back, so only she is reported for it.
    Store::Hub other;
    ASSERT_TRUE(service.createHub("Other", "business", other).isOk());
    ASSERT_TRUE(service.setMember(other.id, {"Gil", Store::Role::reader}).isOk());
    ASSERT_TRUE(service.moveProject(gears.id, other.id).isOk());
    // Ann loses the project for good. Bob is removed too but returns with the same role, so the
    // backup gives him nothing new and he isn't reported. Cleo only drops from editor to viewer.
    for (const HString name : {"Ann", "Bob"})
        ASSERT_TRUE(service.removeMember(project, name).isOk());
    ASSERT_TRUE(service.setMember(project, {"Bob", Store::Role::editor}).isOk());
    ASSERT_TRUE(service.setMember(project, {"Cleo", Store::Role::viewer}).isOk());
    // Both leave the team and return by invitation as readers. The backup would make Dora an
    // editor of the team again, which is why her entry names the team.
    for (const HString name : {"Dora", "Eve"}) {
        ASSERT_TRUE(service.removeMember(team, name).isOk());
        Store::Invitation invitation{
            .hubId = team, .email = name + "@varn.local", .role = Store::Role::reader};
        ASSERT_TRUE(service.invite(invitation).isOk());
        const LocalServiceActor invited(name);
        ASSERT_TRUE(service.answerInvitation(invitation.id, true).isOk());
    }
    EXPECT_EQ(visit(url).getCode(), 404);
    // The same backup is restored twice, because the first restoration and the password set after
    // it must not weaken the protection in the second.
    for (const char* time : {"first", "second"}) {
        SCOPED_TRACE(time);
        copy(backup, data);
        EXPECT_EQ(visit(url).getCode(), 404);
        EXPECT_EQ(visit(plateUrl).getCode(), 404);
        EXPECT_EQ(visit(frameUrl).getCode(), 200);
        // The backup holds the old password, which too many people know, and the later one is
        // missing from it. Neither opens the link until the owner sets a new password.
        for (const char* password : {"known to many", "sesame"})
            EXPECT_EQ(visit(lidUrl, password).getCode(), 403);
        ask("updatePublicLink", lid, R"({"password": "open now"})");
        EXPECT_EQ(visit(lidUrl, "open now").getCode(), 200);
    }
    // Gives the message of the first notification with this id, or an empty string as long as
    // there is none, which lets the wait below poll it.
    const auto told = [](const wchar_t* id) {
        for (const NotificationInfo& each : NotificationStore::get()->getNotifications()) {
            if (each.id == id)
                return ToHString(each.message);
        }
        return HString();
    };
    Tests::waitUntil([&] { return !told(L"RevivedLinks").empty() && !told(L"ReturnedMembers").empty(); });
    EXPECT_THAT(told(L"RevivedLinks"), testing::AllOf(HasSubstr("Bracket"), HasSubstr("Lid"),
                                                      HasSubstr("Plate"), Not(HasSubstr("Frame"))));
    EXPECT_THAT(told(L"ReturnedMembers"),
                testing::AllOf(HasSubstr("Ann ("), HasSubstr("Cleo ("), Not(HasSubstr("Bob")),
                               HasSubstr("Dora (" + service.hub(team)->name), HasSubstr("Eve ("),
                               HasSubstr("Fay (Gears)"), Not(HasSubstr("Gil"))));
}

// The conversion must keep the link's address and its password, and the page must still show the
// design's name.
TEST_F(Sharing, ALinkStaysWithADesignThatAColleagueConverts) {
    const HString url =
        ask("createPublicLink", bracket, R"({"passwordProtected": true, "password": "sesame"})")["url"]
            .asHString();
    run("Store.Colleague convert \"Bracket <b>\"");
    EXPECT_EQ(visit(url).getCode(), 401);
    EXPECT_THAT(visit(url, "sesame").getData(), HasSubstr("<h1>Bracket &lt;b&gt;<"));
}

// The link is made while Frame is still empty. A component inserted later by the owner is given
// out without a new link.
TEST_F(Sharing, ALinkGivesOutWhatItsOwnerInsertsLater) {
    Document* const frame = design("Frame");
    const HString url = ask("createPublicLink", frame, "{}")["url"].asHString();
    query<Comp::ComponentAssetAdapter>(frame->activeAsset()->adapter())->insert(bracket, root(frame), {});
    save(frame);
    EXPECT_EQ(visit(url + "/download").getCode(), 200);
}

// A converted design contains more than what the owner agreed to share. Its download is therefore
// off until the owner allows it again, while the link itself and the assembly that uses the design
// go on working.
TEST_F(Sharing, ConfigurationsAreGivenOutOnlyAfterTheOwnerHasAgreed) {
    const HString frameUrl = ask("createPublicLink", design("Frame", {bracket}), "{}")["url"].asHString(),
                  url = ask("createPublicLink", bracket, "{}")["url"].asHString();
    const auto download = [](const HString& link) { return visit(link + "/download").getCode(); };
    EXPECT_EQ(download(url), 200);
    run("Store.Colleague convert \"Bracket <b>\"");
    // He is told at once, not when a visitor comes.
    Tests::waitUntil([] {
        return std::ranges::any_of(NotificationStore::get()->getNotifications(),
                                   [](const auto& each) { return each.id.starts_with(L"ConvertedLink"); });
    });
    EXPECT_EQ(download(frameUrl), 200) << "the frame still shows only one configuration";

    Document* const configured = open(service.search(ownProject().hubId, "Bracket <b>").at(0).id);
    ASSERT_TRUE(configured);
    // The default of true makes a missing field fail, so the service really has to report the
    // download as off.
    EXPECT_FALSE(ask("getPublicLinkStatus", configured)["downloadEnabled"].asBool(true));
    ask("updatePublicLink", configured, R"({"passwordProtected": false})");
    EXPECT_EQ(download(url), 403) << "another setting doesn't allow it";
    ask("updatePublicLink", configured, R"({"downloadEnabled": true})");
    EXPECT_EQ(download(url), 200);
    // The agreement lasts: a later save by a colleague doesn't turn the download off again.
    run("Store.Colleague save \"Bracket <b>\"");
    EXPECT_EQ(download(url), 200);
}

TEST_F(Sharing, AnAssemblyWithAConfigurationCanBeSharedByWhoMayEditIt) {
    Document* const frame = design("Frame", {bracket});
    run("Store.Colleague convert \"Bracket <b>\"");
    const HString url = ask("createPublicLink", frame, "{}")["url"].asHString();
    EXPECT_EQ(visit(url + "/download").getCode(), 200);
    // The link was made while the user could still edit the component. With read access alone, the
    // existing link refuses the download and a request for a new one fails with the reason.
    run("Store.Colleague move \"Bracket <b>\" Closed");
    run("Store.Colleague folderRole \"Bracket <b>\" reader");
    EXPECT_EQ(visit(url + "/download").getCode(), 409);
    EXPECT_EQ(ask("createPublicLink", frame, "{}")["error_reason"].asHString(), "ERROR_NO_FULLACCESS");
}

TEST_F(Sharing, WhoMayNotShareIsToldSo) {
    EXPECT_FALSE(
        ask("getPublicLinkStatus", bracket, {}, ServiceServer::get()->address() + "/api/hubs").isValid());
    // This workflow needs a payload, and leaving out the settings sends none.
    EXPECT_FALSE(ask("createPublicLink", bracket).isValid());
    const HString url = ask("createPublicLink", bracket, "{}")["url"].asHString();
    EXPECT_EQ(ask("updatePublicLink", bracket, R"({"passwordProtected": true})")["error_reason"].asHString(),
              "Enter a password for the link.");
    EXPECT_TRUE(isOffered(L"SimpleSharingPublicLinkCommand"));

    run("Store.Colleague trash \"Bracket <b>\"");
    EXPECT_THAT(ask("getPublicLinkStatus", bracket)["error_reason"].asHString(),
                HasSubstr("It is in the trash. Restore it"));
    ASSERT_TRUE(service.trashItem(lineage, false).isOk());
    // The offer is updated some time after the role has changed, so the test waits for it. The
    // command is then run although it isn't offered, to see that it explains the refusal in a
    // message box.
    run("Store.Colleague role \"Bracket <b>\" reader");
    Tests::waitUntil([] { return !isOffered(L"SimpleSharingPublicLinkCommand"); });
    run("KuCommands.SimpleSharingPublicLinkCmd");
    EXPECT_THAT(ToHString(boxes), HasSubstr("Cannot share <b>Bracket &lt;b&gt;</b>"));
    EXPECT_EQ(ask("getPublicLinkStatus", bracket)["error_reason"].asHString(),
              "MESSAGE_SHARING_NOT_AUTHORISED");
    // The link was made while the user could share. It closes with the loss of that right.
    EXPECT_EQ(visit(url).getCode(), 404);
    newDesign(L"Unsaved");
    EXPECT_FALSE(isOffered(L"SimpleSharingPublicLinkCommand"));
}

// Goes through the dialog as a user would, first with a service that fails, then with a working
// one and a slow one, and checks the effect on the link itself after the main steps.
TEST_F(Sharing, TheDialogMakesProtectsAndEndsALink) {
    ScriptedAnswers::get()->automated(false);
    run("Store.Answers 503 0 shares");
    addBody(bracket, L"Rib", 2);
    // The steps run from a timer, and if the dialog never came up the checks in them might not run
    // at all. This flag, set near their end, makes such a run fail.
    bool wasShown = false;
    // The command returns only after the dialog is closed, so the steps are queued before it
    // starts and run while it is open. They must end with Close, or the command wouldn't return.
    QTimer::singleShot(0, [&] {
        const Tests::PageDriver page(WebBrowser::all().back());
        page.see(".error");
        page.see("#missing", "There are unsaved changes.");
        run("Store.Answers good");
        page.click("button", "Try again");
        page.expect("find('[name=shared]').disabled", "false");
        page.click("[name=shared]");
        page.click("button", "Copy");
        page.see(".good", "copied");
        const HString url = QGuiApplication::clipboard()->text().toStdString();
        EXPECT_EQ(visit(url).getCode(), 200);

        page.click("[name=protect]");
        page.see(".error", "no password until");
        // The message remains when another setting is changed.
        page.click("[name=download]");
        // No spinner means that no request is under way. The error must have outlasted the answer
        // to the other setting.
        page.expect("all('.spinner').length", "0");
        page.see(".error", "no password until");
        page.expect("find('[type=password]').value = 'sesame'", "sesame");
        page.click("button", "Set Password");
        page.see(".good", "password is set");
        EXPECT_EQ(visit(url).getCode(), 401);
        // The click on "download" above turned it off, and setting the password afterwards must
        // not have turned it on again.
        EXPECT_FALSE(ask("getPublicLinkStatus", bracket)["downloadEnabled"].asBool(true));

        // The user doesn't wait for the service.
        page.click("[name=protect]");
        // Waits until the protection is off before the service is slowed down, so that the slow
        // part starts from a known state.
        page.expect("all('.spinner').length", "0");
        run("Store.Answers slow 500 shares");
        page.click("[name=protect]");
        page.click("[name=download]");
        page.expect("find('[type=password]').value = 'open'", "open");
        page.click("button", "Set Password");
        page.see(".good", "password is set");
        run("Store.Answers good");
        EXPECT_EQ(visit(url).getCode(), 401);
        // Three changes were made without waiting for the slow service in between. Both the new
        // password and the download setting have to arrive.
        EXPECT_TRUE(ask("getPublicLinkStatus", bracket)["downloadEnabled"].asBool());

        page.click("[name=shared]");
        page.expect("all('fieldset').length", "0");
        EXPECT_EQ(visit(url).getCode(), 404);
        wasShown = true;
        page.click("footer button", "Close");
    });
    run("KuCommands.SimpleSharingPublicLinkCmd");
    EXPECT_TRUE(wasShown);

    // A password that was entered is set although the user has only closed the dialog, also in place of the
    // former one.
    const HString url = ask("createPublicLink", bracket, "{}")["url"].asHString();
    for (const HString& entered : {HString("sesame"), HString("poppy")}) {
        QTimer::singleShot(0, [&] {
            const Tests::PageDriver page(WebBrowser::all().back());
            // The switch is clicked only if the link is still open. In the first round that turns
            // protection on; in the second "sesame" already protects the link, and a click would
            // turn the protection off.
            if (visit(url).getCode() == 200)
                page.click("[name=protect]");
            page.expect("find('[name=protect]').checked", "true");
            page.expect("find('[type=password]').value = '" + entered + "'", entered);
            page.click("footer button", "Close");
        });
        run("KuCommands.SimpleSharingPublicLinkCmd");
        EXPECT_EQ(visit(url).getCode(), 401);
        EXPECT_EQ(visit(url, entered).getCode(), 200);
    }
}

// The dialog has to open for an assembly that can't be downloaded at the moment, and give the
// reason, so that its owner can still change or end the link.
TEST_F(Sharing, ALinkWhoseDesignLacksAComponentSaysSoAndCanBeEnded) {
    ScriptedAnswers::get()->automated(false);
    Document* const frame = design("Frame", {bracket});
    const HString url = ask("createPublicLink", frame, "{}")["url"].asHString();
    ASSERT_TRUE(service.trashItem(lineage).isOk());
    activate(frame);
    QTimer::singleShot(0, [&] {
        const Tests::PageDriver page(WebBrowser::all().back());
        page.expect("find('[name=shared]').checked", "true");
        page.see("fieldset .warning", "file now. Bracket <b>: It is in the trash.");
        // With downloads turned off the missing component no longer matters, so the warning has to
        // go.
        page.click("[name=download]");
        page.expect("texts('fieldset .warning')", "");
        page.click("[name=shared]");
        page.expect("all('fieldset').length", "0");
        page.click("footer button", "Close");
    });
    run("KuCommands.SimpleSharingPublicLinkCmd");
    EXPECT_EQ(visit(url).getCode(), 404);
}

// The command depends on a handler: without one it is invisible and has no list, and with one it
// lists just the targets that the handler accepts.
TEST_F(Sharing, AScreenshotGoesWhereAHandlerCanTakeIt) {
    CommandDefinition& definition = *command(L"ShareSheetsCommand");
    EXPECT_FALSE(definition.isVisible());
    EXPECT_FALSE(definition.ownInputControl());

    // A handler that takes images for two targets and records what it was given. Creating
    // `desktop` is enough for the command to be offered.
    struct Desktop : IShareSheetsHandler {
        bool onIsApplicable(const CommandContext&) const override { return true; }
        bool onIsVisible(const CommandContext&) const override { return true; }
        bool canShareImage(Target target) const override { return target == email || target == twitter; }
        void shareImage(Target target, const IString& path) override {
            // The image is loaded during the call, so the recorded flag tells whether the path led
            // to a readable image at that moment.
            shared.emplace_back(target, !QImage(toQString(path)).isNull());
        }
        std::vector<std::pair<Target, bool>> shared;
    } desktop;
    EXPECT_TRUE(isOffered(L"ShareSheetsCommand"));
    auto& list = dynamic_cast<ListControl&>(*definition.ownInputControl());
    ASSERT_EQ(list.items().size(), 2u);
    EXPECT_EQ(list.items()[0]->name(), L"To Email");
    list.choose(list.items()[1]);
    // The handler doesn't accept this target. Starting the command with it directly, past the
    // list, must not reach shareImage(), so the record holds just the one image for the second
    // item.
    run("Commands.Start ShareSheetsCommand ShareSheetsInfo string::ShareSheetsImageToFlickr");
    EXPECT_EQ(desktop.shared, (std::vector{std::pair(Desktop::twitter, true)}));
}

}  // namespace
