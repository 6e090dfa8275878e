#include "Platform/Base/Files.h"
#include "Platform/Base/Uri.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"
#include "UI/Client/Framework/InputEvents.h"
#include "UI/Commands/Application/UrlProtocol/DocumentUtilsUI.h"

#include <QtCore/QRandomGenerator>
#include <QtNetwork/QTcpServer>
#include <QtNetwork/QTcpSocket>

using namespace Ks;
using CloudBrowser::Browser;

namespace {

class UrlProtocol : public Tests::DesignsInProject {
protected:
    // The answer is queued before the link is opened, as the question comes up during the call. If
    // L"Cancel" is given and nothing is asked, take() still finds it and the expectation fails.
    // Without an answer the check shows only that earlier steps have left nothing behind.
    static bool follow(const HString& query, const wchar_t* answer = nullptr) {
        if (answer)
            Ku::ScriptedAnswers::get()->add(answer);
        const bool handled =
            Ku::Commands::Utils::DocumentUtilsUI::openFromNimbo(ToIString("veltra://" + query));
        IString left;
        EXPECT_FALSE(Ku::ScriptedAnswers::get()->take(left)) << "nothing was asked for " << query;
        return handled;
    }
    // Both addresses are encoded, since a raw & in them would start a new field. The name is Lever
    // whatever the lineage, so a test can tell a name taken from the link from one taken from the
    // store.
    static HString to(const HString& lineage) {
        return "lineageUrn=" + Uri::urlencode(lineage) +
               "&documentName=Lever&hubUrl=" + Uri::urlencode(Browser::get()->currentTenant()->hubUrl());
    }
    bool shows(const HString& lineage) const { return shown() && ToHString(shown()->lineageId()) == lineage; }
};

}  // namespace

TEST_F(UrlProtocol, LeadsToADesignInThisHubOrInAnother) {
    // Built while the first hub is current, the link keeps pointing there after the switch below.
    const HString lever = ToHString(design("Lever")->lineageId()), link = "host/?" + to(lever) + "/";
    closeAll();
    EXPECT_TRUE(follow(link));
    Tests::waitUntil([&] { return shows(lever); });
    closeAll();

    Store::Hub other;
    ASSERT_TRUE(service.createHub("Other", "business", other).isOk());
    Browser::get()->getLatestTenants();
    run("Commands.Start UserHubsCommand hub string::" + other.id);
    Tests::waitUntil([&] { return Browser::get()->currentHubId() == other.id; });
    // substr(6) cuts off the six characters "host/?" and leaves the bare fields. This link and the
    // next two must each raise a question, and none of them may move the user out of the other
    // hub.
    follow("command=open&" + link.substr(6), L"Cancel");
    follow("lineageUrn=x&hub=https://elsewhere.invalid", L"OK");
    follow(link + "&userEmail=somebody@example.com", L"Cancel");
    EXPECT_EQ(Browser::get()->currentHubId(), other.id);
    follow(link, L"OK");
    Tests::waitUntil([&] { return shows(lever); });

    const IString foreign = L"veltra://" + ToIString(link) + L"&userEmail=somebody@example.com";
    Ku::ScriptedAnswers::get()->add(L"OK");
    // Agreeing to a link meant for another user signs the current one out. Until the next sign-in,
    // links are reported as not handled.
    Ku::queueEditFileFromUrlTask(foreign);
    Tests::waitUntil([] { return !BaseAuth::isGlobalInstanceAuthenticated(); });
    EXPECT_FALSE(follow(link));
    // After the next sign-in the link is handled again. The new user isn't the right one either.
    Ku::ScriptedAnswers::get()->add(L"Cancel");
    BaseAuth::globalInstance()->login(false);
    Tests::waitUntil([] {
        // take() removes the answer it finds, so the poll puts it back at once. Otherwise it would
        // use up the Cancel that is meant for the question. An empty queue means that the question
        // has been asked.
        IString left;
        const bool isAsked = !Ku::ScriptedAnswers::get()->take(left);
        if (!isAsked)
            Ku::ScriptedAnswers::get()->add(left);
        return isAsked;
    });
}

TEST_F(UrlProtocol, OfStrangersAdvisesNothingAndEndsNoWork) {
    struct Messages : Ku::MessageBoxEventSite {
        Messages() { Ku::MessageBoxEventSource::get()->subscribe(this); }
        void messageBoxShown(Ku::MessageBoxEvent& event) override { last = ToHString(event.box->text()); }
        HString last;
    } messages;
    // The name from the link may appear in the message, but the link's hub address must not become
    // something to click, nor may the user be told to request access there.
    follow("lineageUrn=urn:x&hubUrl=https%3A%2F%2Fevil.example%2Flogin&documentName=Quote", L"OK");
    EXPECT_THAT(messages.last,
                testing::AllOf(testing::HasSubstr("<b>Quote</b>"), testing::Not(testing::HasSubstr("<a")),
                               testing::Not(testing::HasSubstr("request access"))));
    // Decoded, the value is an address followed by "Your account is locked", a sentence that must
    // not appear in the client's own message.
    follow("lineageUrn=urn:x&userEmail=help%40evil.example%20Your%20account%20is%20locked", L"OK");
    EXPECT_THAT(messages.last, testing::Not(testing::HasSubstr("account is locked")));

    // This names the first hub, as it is built before the switch.
    const HString gone = to("urn:varn.local:lineage:gone");
    Store::Hub other;
    ASSERT_TRUE(service.createHub("Other", "business", other).isOk());
    Browser::get()->getLatestTenants();
    run("Commands.Start UserHubsCommand hub string::" + other.id);
    Tests::waitUntil([&] { return Browser::get()->currentHubId() == other.id; });
    const Document* const work = newDesign(L"Work");
    EXPECT_TRUE(follow(gone)) << "a dead link is no reason to leave the team";
    EXPECT_EQ(shown(), work);
    EXPECT_EQ(Browser::get()->currentHubId(), other.id);
}

TEST_F(UrlProtocol, OffersToRestoreADesignInTheTrash) {
    const HString lever = ToHString(design("Lever & Arm")->lineageId());
    closeAll();
    // The design reaches the trash by itself in the first round and with its project in the
    // second. Only the second command contains %1, which becomes the project's name in quotes. The
    // first round must restore the design, or the second would have nothing to delete.
    for (const char* const how :
         {"Store.Colleague trash \"Lever & Arm\"", "Store.DeleteProject %1 /archive"}) {
        run(QString(how).replace("%1", QString::fromStdString('"' + ownProject().name + '"')).toStdString());
        EXPECT_TRUE(follow(to(lever)));
        // The condition never holds, so this waits the full 200 ms, in which a design that opens
        // late would show up.
        waitFor([] { return false; }, 200);
        EXPECT_EQ(documents->documents(), 0) << "an empty design doesn't help";
        const auto notices = NotificationStore::get()->getNotifications();
        ASSERT_EQ(notices.size(), 1u);
        EXPECT_TRUE(notices[0].message.starts_with(L"Lever &amp; Arm: It")) << ToHString(notices[0].message);
        // Activating the notice must bring the design back and also remove the notice, because the
        // next round expects exactly one.
        NotificationStore::get()->activate(notices[0].id);
        const auto isOver = [] { return NotificationStore::get()->getNotifications().empty(); };
        Tests::waitUntil([&] { return shows(lever) && isOver(); });
        EXPECT_TRUE(shows(lever) && isOver());
        closeAll();
    }
}

TEST_F(UrlProtocol, NamesADesignThatIsGone) {
    // No design was created here, so the name in the notice can only come from the link.
    EXPECT_TRUE(follow(to("urn:varn.local:lineage:gone")));
    const auto notices = NotificationStore::get()->getNotifications();
    ASSERT_EQ(notices.size(), 1u);
    EXPECT_EQ(notices[0].heading, L"Could not open file");
    EXPECT_TRUE(notices[0].message.starts_with(L"Lever: It is no longer")) << ToHString(notices[0].message);
}

TEST_F(UrlProtocol, WaitsUntilTheUserHasMovedTheView) {
    const HString lever = ToHString(design("Lever")->lineageId());
    closeAll();
    design("Frame");
    auto* const frame = Ku::SessionMgr::get()->activeAssetSession();
    // While the active session reports a camera movement, the queued link has to wait: Lever must
    // stay away for the whole second and open once the interaction ends.
    frame->currentInteraction(Ku::InteractionEvent::camera);
    Ku::queueEditFileFromUrlTask(ToIString("veltra://" + to(lever)));
    EXPECT_FALSE(waitFor([&] { return shows(lever); }, 1000));
    frame->currentInteraction(Ku::InteractionEvent::none);
    Tests::waitUntil([&] { return shows(lever); });
}

TEST_F(UrlProtocol, OpensOneFileAfterTheOtherAlsoIfTheirComponentsComeSlowly) {
    const auto folder = Tests::newFolder();
    const char* const names[] = {"Holder", "Frame"};
    Document* const pin = design("Pin");
    // Each name becomes an HString, because + can't join two character pointers.
    for (const HString name : names) {
        design(name, {pin});
        run("Document.Save " + (folder / (name + ".v3d")).string());
    }
    closeAll();
    run("Store.Colleague save Pin");
    run("Store.Answers slow 500 download");
    for (const HString name : names)
        Ku::queueEditFileFromUrlTask(ToIString(folder / (name + ".v3d")));
    Tests::waitUntil([&] { return shown() && shown()->displayName() == L"Frame"; });
}

TEST_F(UrlProtocol, TakesNothingWhileTheExitAsks) {
    struct Question : Ku::MessageBoxEventSite {
        Question() { Ku::MessageBoxEventSource::get()->subscribe(this); }
        // The state is sampled while the question is open, since it is already answered when the
        // exit attempt returns.
        void messageBoxShown(Ku::MessageBoxEvent&) override { wasTaking = isTaking(); }
        static bool isTaking() {
            return Ku::CommandDefinitionMgr::get()
                ->findCommandDefinitionById(L"EditFileFromUrlCommand")
                ->isApplicable();
        }
        // Empty until a box is shown. An empty optional doesn't equal false, so the test also
        // fails if the exit never asks, which a plain bool set to false would hide.
        std::optional<bool> wasTaking;
    } question;
    addBody(newDesign(L"Loose"), L"Block", 1);
    run("Test.Answer Cancel");
    attempt("Commands.Start ExitApplicationCommand");
    EXPECT_EQ(question.wasTaking, false);
    EXPECT_TRUE(question.isTaking());
}

TEST_F(UrlProtocol, OpensACopyOfAFileAndDownloadsOnlyWithConsent) {
    Document* const lever = design("Lever");
    const HString file = ToHString(lever->path()), version = ToHString(lever->url()),
                  frame = ToHString(design("Frame", {lever})->path());
    const HString content = *FileUtil::readTextFile(file);
    closeAll();
    // %3D decodes to an equals sign, so the property reads PartName=Nut and the copy is called
    // Nut, not Lever. A copy counts as unsaved and has neither a path nor a tie to the cloud.
    follow("command=open&file=" + Uri::urlencode(file) + "&properties=PartName%3DNut");
    ASSERT_TRUE(shown() && shown()->isDirty() && shown()->path().empty() && !shown()->isCloud());
    EXPECT_EQ(shown()->displayName(), L"Nut");
    closeAll();
    follow("command=open&file=" + Uri::urlencode(frame));
    ASSERT_TRUE(shown());
    EXPECT_TRUE(root(shown())->instances().at(0)->targetComponent());
    closeAll();

    QTcpServer server;
    ASSERT_TRUE(server.listen(QHostAddress::LocalHost));
    int requests = 0;
    // Each answer announces the full size, but the first one sends just 100 characters of the
    // content and hangs up. The second and later requests get everything. The counter also shows
    // that no request is made without consent.
    QObject::connect(&server, &QTcpServer::newConnection, [&] {
        QTcpSocket* const client = server.nextPendingConnection();
        client->waitForReadyRead();
        const HString answer = "HTTP/1.0 200 OK\r\nContent-Length: " + std::to_string(content.size()) +
                               "\r\n\r\n" + content.substr(0, ++requests == 1 ? 100 : content.npos);
        client->write(answer.data(), qsizetype(answer.size()));
        client->disconnectFromHost();
    });
    // Decoding %252F once gives %2F and decoding it again gives a slash, so the file name could
    // turn into ../../a.v3d.
    const HString link =
        "command=open&file=http://127.0.0.1:" + std::to_string(server.serverPort()) + "/..%252F..%252Fa.v3d";
    follow(link, L"Cancel");
    EXPECT_EQ(requests, 0);
    follow(link, L"Download");
    EXPECT_FALSE(shown()) << "an incomplete download must not open";
    follow(link, L"Download");
    ASSERT_TRUE(shown());
    closeAll();

    follow(link + "&urn=" + Browser::toBase64(version, false));
    EXPECT_EQ(requests, 2);
    EXPECT_TRUE(shows(Store::lineageOfVersion(version)))
        << "the user has access to the original, so it must open in place of a copy";
}

TEST_F(UrlProtocol, DownloadsFromAnFtpServer) {
    const Document* const lever = design("Lever");
    const HString content = *FileUtil::readTextFile(ToHString(lever->path()));
    closeAll();
    QTcpServer control, data;
    ASSERT_TRUE(control.listen(QHostAddress::LocalHost) && data.listen(QHostAddress::LocalHost));
    // The map is filled after listen(), as the data port isn't known earlier. Code 230 accepts the
    // user without asking for a password, and verbs that aren't listed get a plain 200.
    const std::map<QByteArray, QByteArray> answers{
        {"USER", "230 Welcome"},
        {"PWD", "257 \"/\""},
        {"EPSV", "229 Passive (|||" + QByteArray::number(data.serverPort()) + "|)"},
        {"SIZE", "213 " + QByteArray::number(qsizetype(content.size()))},
        {"RETR", "150 Here it comes"}};
    QObject::connect(&control, &QTcpServer::newConnection, [&] {
        QTcpSocket* const client = control.nextPendingConnection();
        client->write("220 Ready\r\n");
        // The client pointer is copied because it is a local of the outer handler, which has
        // returned by the time commands arrive. What is captured by reference lives until the test
        // ends.
        QObject::connect(client, &QTcpSocket::readyRead, [&, client] {
            while (client->canReadLine()) {
                const QByteArray verb = client->readLine().trimmed().split(' ').front();
                const auto answer = answers.find(verb);
                client->write((answer != answers.end() ? answer->second : "200 OK") + "\r\n");
                if (verb != "RETR")
                    continue;
                // The content travels over the second connection, which the client has to open
                // after EPSV and before this point. Closing it marks the end of the file, and 226
                // then confirms the transfer on the first connection.
                QTcpSocket* const file = data.nextPendingConnection();
                file->write(content.data(), qsizetype(content.size()));
                file->disconnectFromHost();
                client->write("226 Done\r\n");
            }
        });
    });
    follow("command=open&file=ftp://127.0.0.1:" + std::to_string(control.serverPort()) + "/a.v3d",
           L"Download");
    EXPECT_TRUE(shown());
}

TEST_F(UrlProtocol, InsertsWhatItNamesAndUploadsNothingElseThanDesigns) {
    const HString pin = ToHString(design("Pin")->lineageId()),
                  other = ToHString(design("Other")->lineageId());
    Document* const holder = design("Holder");
    // A link without a project, or with nothing after "hub#", must insert nothing. The single
    // instance counted at the end confirms it, and also that the design under DashboardImportFile
    // was left out.
    follow("command=insert&file=" + pin);
    follow("command=insert&file=" + pin + "&project=a." + Browser::toBase64("hub#", false));
    const HString insertPin = "command=insert&file=" + pin + "&DashboardImportFile=" + other +
                              "&assetSession=1&project=a." +
                              Browser::toBase64("hub#" + ownProject().id, false);
    follow(insertPin, L"Cancel");
    EXPECT_TRUE(root(holder)->instances().empty());
    follow(insertPin, L"Insert");
    Tests::waitUntil([&] { return !root(holder)->instances().empty(); });
    ASSERT_EQ(root(holder)->instances().size(), 1u);
    EXPECT_EQ(ToHString(root(holder)->instances()[0]->linkInfo()->lineageId()), pin);

    // One file lacks a design's extension, the other has it but is a symbolic link to the first.
    // Both must be turned down with a message, while the real design below gets as far as a
    // question that can be cancelled.
    const auto secret = Tests::newFolder() / "secret", disguised = Tests::newFolder() / "design.v3z";
    FileUtil::writeFile(secret, "password");
    std::filesystem::create_symlink(secret, disguised);
    for (const auto& file : {secret, disguised})
        EXPECT_FALSE(follow("command=openAssembly&file=" + file.string(), L"OK"));
    EXPECT_TRUE(follow("command=openAssembly&file=" + ToHString(holder->path()), L"Cancel"));
}

TEST_F(UrlProtocol, SaysWhyNothingWasInserted) {
    const Document* const lever = design("Lever");
    // Two boxes must appear, one for consent and one with the reason. follow() demands an empty
    // queue, so leaving out either of them fails the test.
    Ku::ScriptedAnswers::get()->add(L"Insert");
    follow("command=insert&project=any&file=" + ToHString(lever->lineageId()), L"OK");
}

TEST_F(UrlProtocol, RandomLinksChangeNothing) {
    const Document* const lever = design("Lever");
    const HString before = service.tree();
    const char* const keys[] = {"command", "file",       "urn",          "hub",  "lineageUrn", "userEmail",
                                "project", "properties", "documentName", "path", "",           "%"};
    // The three commands must stay at the front, as the loop draws its command with bounded(3).
    const char* const values[] = {"open",
                                  "insert",
                                  "openAssembly",
                                  "",
                                  "%",
                                  "%00",
                                  "%ff%fe",
                                  "/dev/zero",
                                  "/",
                                  "../..",
                                  "a.",
                                  "a.====",
                                  "urn:",
                                  "urn:varn.local:lineage:x",
                                  "urn:varn.local:file:vf.x?version=99999999999",
                                  "<a href='x'>%1%</a>",
                                  "http://",
                                  "ftp://[",
                                  "%251%",
                                  "{\"PartName\":1}"};
    // The fixed seed gives the same 3000 links in each run, so a failure can be repeated. Every
    // fourth link starts without a command, up to four random fields follow, and the last 500
    // links are opened offline.
    QRandomGenerator random(1);
    for (int i = 0; i < 3000; ++i) {
        if (i == 2500)
            run("KuCommands.WorkOffline 1");
        HString query = i % 4 ? HString("command=") + values[random.bounded(3)] : "";
        for (int fields = random.bounded(5); fields > 0; --fields)
            query += HString("&") + keys[random.bounded(int(std::size(keys)))] + "=" +
                     values[random.bounded(int(std::size(values)))];
        follow(query);
    }
    // Work that the links may have queued gets time to run before the state is compared.
    waitFor([] { return false; }, 200);
    EXPECT_EQ(documents->documents(), 1);
    EXPECT_FALSE(lever->isDirty());
    EXPECT_EQ(service.tree(), before);
}
