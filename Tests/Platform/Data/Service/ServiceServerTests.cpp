/*
 * Runs the service's HTTP server on the loopback address and checks whom it answers, with what
 * status, and what its details pages can change. Before each test the fixture opens the local
 * service on a new folder and signs in its local user; afterwards it stops the server. Server and
 * service are singletons, so changes made directly in the service show up in the next page the
 * server hands out. Requests go through the program's own client where the key should be attached,
 * and through a plain httplib client or a raw socket where it should not.
 */
#include "Platform/Data/Service/ServiceServer.h"

#include "Platform/Base/Http.h"
#include "Platform/Data/Service/DetailsPage.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/Trash.h"
#include "Tests/Support/TestSupport.h"

#include <httplib.h>

using namespace Ks;

namespace {

class ServiceServerTest : public ::testing::Test {
protected:
    // A fatal failure here makes GoogleTest skip the test body, so no test runs against a service
    // that did not open.
    void SetUp() override {
        ASSERT_TRUE(LocalService::get()->open(Tests::newFolder()).isOk());
        LocalService::get()->signIn(LocalService::get()->localUserId());
    }
    void TearDown() override { server.stop(); }

    // With authentication 0 the request carries no key and the API answers 401; with 1 the client
    // adds it.
    HTTPResponse get(const HString& address, const HTTPHeaders& headers = {}, int authentication = 0) {
        HTTPRequest request;
        request.setURL(address);
        request.setAuthType(authentication);
        for (const auto& [name, value] : headers)
            request.setHeader(name, value);
        return HTTPClient().Execute(request);
    }

    ServiceServer& server = *ServiceServer::get();
};

TEST_F(ServiceServerTest, AnswersOnlyWhoHasTheKeyOfThisRun) {
    const HString hubs = server.address() + "/api/hubs";
    EXPECT_EQ(get(hubs).getCode(), 401);
    EXPECT_EQ(get(hubs, {{"Authorization", "Bearer x"}}).getCode(), 401);
    const HTTPResponse answer = get(hubs, {}, 1);
    // Fatal, because the next line parses the body as the list of hubs.
    ASSERT_EQ(answer.getCode(), 200);
    EXPECT_EQ(JSONNode(answer.getData())["success"]["body"]["count"].asInt(), 1);
    // The key alone is not enough: a foreign Origin or Host turns the 200 from above into a 403.
    EXPECT_EQ(get(hubs, {{"Origin", "http://elsewhere.example"}}, 1).getCode(), 403);
    EXPECT_EQ(get(hubs, {{"Host", "elsewhere.example"}}, 1).getCode(), 403);
    // The key is meant for the server's own address only. Another port on the same host already
    // yields an empty string.
    EXPECT_EQ(server.authorization("http://127.0.0.1:1/"), "");
}

TEST_F(ServiceServerTest, ASignedAddressOpensOnce) {
    // A browser is redirected to the address without the key, and gets a cookie.
    httplib::Client browser(server.address());
    const HString address = server.signedAddress(server.address() + "/api/hubs?a=1");
    // The httplib client is bound to the server's address and takes just the path with its query.
    const HString path = address.substr(server.address().size());
    const auto answer = browser.Get(path.c_str());
    ASSERT_TRUE(answer);
    // httplib does not follow redirects unless told to, so the 302 itself can be examined.
    ASSERT_EQ(answer->status, 302);
    EXPECT_EQ(answer->get_header_value("Location"), server.address() + "/api/hubs?a=1");
    // The first request used the signature up, although it was answered only with a redirect.
    EXPECT_EQ(browser.Get(path.c_str())->status, 401);
    EXPECT_EQ(browser.Get("/api/hubs", {{"Cookie", answer->get_header_value("Set-Cookie")}})->status, 200);
}

TEST_F(ServiceServerTest, AnOutsideBrowserGetsTheDetailsPagesWithoutTheKey) {
    const auto* service = LocalService::get();
    const Store::Project project = service->projects(service->hubs().at(0).id).at(0);
    const HString page = Store::folderPagePath(project.id, project.rootFolderId);
    // Signing appends to the address, so cutting off the page's own length leaves just the
    // appended query, which can then be tried on other paths.
    const HString key =
        server.signedAddress(server.address() + page).substr((server.address() + page).size());
    httplib::Client browser(server.address());
    // The signature counts for the signed page only. Trying it elsewhere does not use it up
    // either, as the next request still gets its redirect.
    EXPECT_EQ(browser.Get("/api/hubs" + key)->status, 401);
    const auto answer = browser.Get(page + key);
    ASSERT_EQ(answer->status, 302);
    // Instead of a cookie, the browser gets a pass in the query of the new address. It opens
    // details pages, but not the API, as the 401 below shows.
    EXPECT_FALSE(answer->has_header("Set-Cookie"));
    const HString location = answer->get_header_value("Location");
    const HString pass = location.substr(location.find('?'));
    // Links within the page must carry the pass too, or the next click would end in a 401.
    EXPECT_NE(browser.Get(page + pass)->body.find("href=\"" + page + pass + '"'), HString::npos);
    EXPECT_EQ(browser.Get(page)->status, 401);
    // With a valid pass, an unknown project is a 404 with an explanation, not a 401.
    const auto missing = browser.Get(Store::folderPagePath("gone", "gone") + pass);
    EXPECT_EQ(missing->status, 404);
    EXPECT_THAT(missing->body, testing::HasSubstr("It was deleted, or you have no access to it"));
    EXPECT_EQ(browser.Get("/api/hubs" + pass)->status, 401);

    // The project's page can restore items from the trash.
    Store::Folder folder;
    ASSERT_TRUE(LocalService::get()->createFolder(project.rootFolderId, "Old <i>", folder).isOk());
    ASSERT_TRUE(LocalService::get()->trashFolder(folder.id).isOk());
    const HString button = "name=\"restore\" value=\"" + folder.id + '"';
    EXPECT_THAT(browser.Get(page + pass)->body,
                testing::AllOf(testing::HasSubstr("Restore its folder first"), testing::HasSubstr(button)));
    const httplib::Params wanted{{"restore", folder.id}};
    // Restoring needs both the pass and the server's own Origin: without the pass it is a 401,
    // with the pass but Origin "null" a 403. Neither may have touched the folder.
    EXPECT_EQ(browser.Post(page, wanted)->status, 401);
    EXPECT_EQ(browser.Post(page + pass, {{"Origin", "null"}}, wanted)->status, 403);
    EXPECT_TRUE(service->folder(folder.id)->trashed);
    // A 303 makes the browser fetch the page with GET, so reloading it does not post the form
    // again.
    EXPECT_EQ(browser.Post(page + pass, {{"Origin", server.address()}}, wanted)->status, 303);
    EXPECT_FALSE(service->folder(folder.id)->trashed);
    const auto refused =
        browser.Post(page + pass, {{"Origin", server.address()}}, httplib::Params{{"restore", "gone"}});
    EXPECT_EQ(refused->status, 400);
    EXPECT_THAT(refused->body, testing::HasSubstr("<title>")) << "browsers would show the pass as the title";
    EXPECT_EQ(browser.Get(page + pass)->body.find(button), HString::npos);

    // The page can also restore an archived project.
    ASSERT_TRUE(LocalService::get()->archiveProject(project.id).isOk());
    // The pass stays valid for the page of an archived project, which now offers a button with the
    // project's id.
    EXPECT_NE(browser.Get(page + pass)->body.find("value=\"" + project.id + '"'), HString::npos);
    browser.Post(page + pass, {{"Origin", server.address()}}, httplib::Params{{"restore", project.id}});
    EXPECT_FALSE(service->project(project.id)->archived);
}

TEST_F(ServiceServerTest, AfterARestoreTheBrowserFindsItsPlaceOnTheDetailsPage) {
    auto* const service = LocalService::get();
    const Store::Project project = service->projects(service->hubs().at(0).id).at(0);
    std::vector<Store::Folder> deleted(3);
    for (Store::Folder& folder : deleted) {
        ASSERT_TRUE(service->createFolder(project.rootFolderId, "Old", folder).isOk());
        ASSERT_TRUE(service->trashFolder(folder.id).isOk());
    }
    const auto page = [&] { return toQString(Store::detailsPage(project.id)); };
    // Restores the middle folder, then the first, so that folder 2 is still in the trash at the
    // end.
    for (const int index : {1, 0}) {
        const QString button = "><button name=\"restore\" value=\"" + toQString(deleted[index].id) + '"';
        // Takes the text before the button and in it the last form, which is the one the button
        // belongs to. The place is the fragment in its action, and must be read before the restore
        // removes the button.
        const QString form = page().section(button, 0, 0).section("<form", -1);
        const QString place = form.section("action=\"#", 1).section('"', 0, 0);
        ASSERT_TRUE(Store::restore(deleted[index].id).isOk());
        EXPECT_TRUE(page().contains("id=\"" + place + '"')) << place.toStdString();
    }
}

TEST_F(ServiceServerTest, HandsOutPagesAndNothingElse) {
    const HTTPResponse page = get(server.pageAddress("common/bridge.js"), {}, 1);
    EXPECT_EQ(page.getCode(), 200);
    EXPECT_FALSE(page.getData().empty());
    // The same way out of the folder, written plainly, with encoded dots and with encoded slashes.
    // Even a client with the key gets a 404.
    for (const char* path : {"../../CMakeLists.txt", "%2e%2e/CMakeLists.txt", "..%2f..%2fCMakeLists.txt"})
        EXPECT_EQ(get(server.pageAddress(path), {}, 1).getCode(), 404) << path;
}

/// Connects to the server without a key.
struct Stranger {
    explicit Stranger(const HString& address) {
        sockaddr_in server{AF_INET, htons(QUrl(toQString(address)).port()), {htonl(INADDR_LOOPBACK)}};
        EXPECT_EQ(::connect(socket, reinterpret_cast<sockaddr*>(&server), sizeof server), 0);
    }
    ~Stranger() { ::close(socket); }
    bool send(std::string_view text) const {
        // Without MSG_NOSIGNAL, writing to a connection that the server has closed would raise
        // SIGPIPE and end the test process. With it, the call returns false.
        return ::send(socket, text.data(), text.size(), MSG_NOSIGNAL) > 0;
    }
    // Initialized before the constructor's body runs, which connects it.
    const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
};

TEST_F(ServiceServerTest, HangsUpOnStrangersWhoSendALot) {
    const std::string megabyte(1 << 20, 'x');
    // One announces a body of 400 million bytes, the other starts a request line that never ends.
    for (const char* start : {"POST /api/hubs HTTP/1.1\r\nContent-Length: 400000000\r\n\r\n", "GET /"}) {
        const Stranger stranger(server.address());
        stranger.send(start);
        int sent = 0;
        // Sends at most 64 times; the server must hang up before that.
        while (sent < 64 && stranger.send(megabyte))
            ++sent;
        EXPECT_LT(sent, 64) << start;
    }
}

TEST_F(ServiceServerTest, AnswersWhileStrangersDribble) {
    // A list builds each element in place and never moves it. Copying a Stranger would close the
    // same socket twice.
    std::list<Stranger> strangers;
    for (int i = 0; i < 100; ++i)
        strangers.emplace_back(server.address()).send("GET /");
    const QDeadlineTimer soon(3000);
    EXPECT_EQ(get(server.address() + "/api/hubs", {}, 1).getCode(), 200);
    EXPECT_FALSE(soon.hasExpired());
    // Each attempt sends one more byte, so the server must hang up even on a connection that is
    // never quite idle.
    Tests::waitUntil([&] { return !strangers.back().send("x"); });
}

}  // namespace
