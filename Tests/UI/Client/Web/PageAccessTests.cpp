/*
 * Loads pages in a SingleTabBrowser and checks what their scripts can reach: files, pictures,
 * inline handlers and a server at another port. Questions go to the page as injected scripts, and
 * ask() gets the answer back through the document's title; reads() and shows() build on it. load()
 * has to come first, since the scripts run in the page it opens. The service is stopped after each
 * test, whether or not the test has used it.
 */
#include "Platform/Base/Files.h"
#include "Platform/Data/Service/ServiceServer.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Web/SingleTabBrowser.h"

#include <QtNetwork/QTcpServer>
#include <QtNetwork/QTcpSocket>
#include <QtWebEngineWidgets/QWebEngineView>

namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

std::string addressOf(const fs::path& file) {
    return QUrl::fromLocalFile(QString::fromStdString(file)).toEncoded().toStdString();
}

class PageAccess : public testing::Test {
protected:
    void TearDown() override { Ks::ServiceServer::get()->stop(); }

    void load(const std::string& address) {
        browser.load(Ks::ToIString(address));
        Tests::waitUntil([&] { return browser.loaded(); });
    }
    /// Runs a script like a text command does, and returns the value that the script passes to `done`.
    std::string ask(const std::string& script) {
        const auto* view = static_cast<QWebEngineView*>(browser.getQWidget());
        const QString mark = QString("answer %1:").arg(++asked);
        // The counter in the mark keeps the title of an earlier question from passing for this
        // answer. The braces make done local to the script, so the next question in the same page
        // can declare it again.
        browser.injectScript(Ks::ToIString("{ const done = (text) => { document.title = '" +
                                           mark.toStdString() + "' + text; }; " + script + " }"));
        Tests::waitUntil([&] { return view->title().startsWith(mark); });
        return view->title().mid(mark.size()).toStdString();
    }
    // onloadend also comes after a refused request, then with an empty text, so there is an answer
    // either way. An empty file would count as unreadable.
    bool reads(const fs::path& file) {
        return ask("const request = new XMLHttpRequest(); request.open('GET', '" + addressOf(file) +
                   "'); request.onloadend = () => done(request.responseText !== ''); request.send();") ==
               "true";
    }
    // Success and failure both answer with the event's type, so a refused picture gives "error"
    // and ask() doesn't wait in vain.
    bool shows(const fs::path& file) {
        return ask("const image = new Image(); image.onload = image.onerror = (event) => done(event.type);"
                   "image.src = '" +
                   addressOf(file) + "';") == "load";
    }

    Ku::SingleTabBrowser browser;
    int asked = 0;
};

TEST_F(PageAccess, FilesAreLimitedToPagesAndCachedPictures) {
    const fs::path page = Ks::PathInfo::userDataDirectory() / "Pages/own",
                   cache = Ks::PathInfo::cloudCacheDirectory(), elsewhere = Tests::newFolder();
    QImage picture(2, 2, QImage::Format_RGB32);
    picture.fill(Qt::red);
    // The same two files go into each folder, so a different result can only come from the place.
    for (const fs::path& folder : {page, cache, elsewhere}) {
        Ks::FileUtil::writeFile(folder / "index.html", "<p>Text");
        picture.save(QString::fromStdString(folder / "picture.png"));
    }
    // The link lies in the page's own folder but leads out of it, so what counts has to be its
    // target.
    fs::create_symlink(elsewhere / "index.html", page / "link.html");
    load(addressOf(page / "index.html"));
    EXPECT_TRUE(reads(page / "index.html"));
    EXPECT_FALSE(reads(elsewhere / "index.html"));
    EXPECT_FALSE(reads(page / "link.html"));
    // The cache gives the page its pictures but not its text, though both files are there.
    EXPECT_FALSE(reads(cache / "index.html"));
    EXPECT_TRUE(shows(cache / "picture.png"));
    EXPECT_FALSE(shows(elsewhere / "picture.png"));
}

TEST_F(PageAccess, MarkupFromPeopleRunsNoScript) {
    // The source of each page is checked, as the browser tries only one of them below. The
    // semicolon matters: it shows that nothing after 'self' allows inline scripts.
    for (const fs::path& file : fs::recursive_directory_iterator(Tests::sourceFolder() / "Pages")) {
        if (file.extension() == ".html")
            EXPECT_THAT(*Ks::FileUtil::readTextFile(file), HasSubstr("script-src 'self';")) << file;
    }
    load(
        addressOf(Ks::PathInfo::coreAddInDirectory().parent_path() / "VeltraCDEHostApps/sign-in/index.html"));
    // The picture doesn't exist, so its onerror attribute would set window.ran if inline code
    // could run. The listener answers from a timeout, by which time such a handler would have had
    // its turn.
    EXPECT_EQ(
        ask("document.body.innerHTML = '<img src=missing onerror=\"window.ran = true\">';"
            "document.images[0].addEventListener('error', () => setTimeout(() => done(!!window.ran)));"),
        "false");
}

TEST_F(PageAccess, TheKeyStaysAtThePortOfTheService) {
    auto* const service = Ks::ServiceServer::get();
    load(service->signedAddress(service->pageAddress("sign-in/index.html")));
    // Another server on the same host. Cookies aren't bound to a port, so the browser's usual
    // rules alone wouldn't hold one back here.
    QTcpServer stranger;
    ASSERT_TRUE(stranger.listen(QHostAddress::LocalHost));
    browser.injectScript(L"location = 'http://127.0.0.1:" + std::to_wstring(stranger.serverPort()) + L"/'");
    QByteArray heard;
    Tests::waitUntil([&] {
        for (QTcpSocket* socket : stranger.findChildren<QTcpSocket*>())
            heard += socket->readAll();
        // An empty line ends the headers of an HTTP request. Before it has arrived, a Cookie
        // header could still follow.
        return heard.contains("\r\n\r\n");
    });
    EXPECT_THAT(heard.toStdString(), Not(HasSubstr("Cookie")));
}

}  // namespace
