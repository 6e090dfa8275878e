#include "Platform/Base/Files.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Commands/HomeTab/HomeTab.h"

using namespace Ks;
using namespace Ku;

namespace {

/// What a page shows, kept up to date.
class Shown : public IWebBrowserDataCollector {
public:
    void onGetHtmlContent(const HString&, const IString& html) override { html_ = html; }
    void waitFor(WebBrowser* browser, const wchar_t* text) {
        EXPECT_TRUE(Ks::waitFor(
            [&] {
                // Asks for the HTML anew on each poll and searches the latest that was delivered,
                // so the answer may come at once or later.
                browser->toHtml(this);
                return html_.find(text) != html_.npos;
            },
            20000))
            << ToHString(text) << " is not in " << ToHString(html_);
    }

private:
    IString html_;
};

/// Stands in for the command that opens designs.
class OpenCmdDef : public CommandDefinition {
public:
    OpenCmdDef() : CommandDefinition(info(), true) {}
    static Info* info() {
        static Info info{L"CyclonOpenAttachmentCommand", L"Open"};
        return &info;
    }
    IString opened;

protected:
    // Keeps the argument and returns no command, so nothing is opened.
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        opened = context.argumentAsString("fileUri");
        return nullptr;
    }
};

class Pages : public ::testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(service.open(Tests::newFolder()).isOk());
        BaseAuth::globalInstance()->setUp(BaseAuth::Form::mock, {});
        BaseAuth::globalInstance()->login(false);
        Store::Project project;
        ASSERT_TRUE(service.createProject(service.hubs()[0].id, "Gearbox <b>", project).isOk());
        root = project.rootFolderId;
        const auto file = Tests::newFolder() / "file";
        // The content is no design, which is enough here because nothing opens it.
        FileUtil::writeFile(file, "content");
        Store::NewVersion version;
        version.folderId = root;
        version.name = "Bracket \"left\" & <i>right</i>";
        version.extension = "v3d";
        version.file = file;
        Store::Version created;
        ASSERT_TRUE(service.addVersion(version, created).isOk());
        item = created.itemId;
        ASSERT_TRUE(service.addRecent(item).isOk());
    }
    LocalService& service = *LocalService::get();
    HString root, item;
};

}  // namespace

TEST_F(Pages, TheHomeTabOpensRecentDesigns) {
    OpenCmdDef open;
    const WebBrowserSettings settings(UniqueString::find("HomeTabJsObjectIdentifier"));
    Shown shown;
    SingleTabBrowser browser(&settings);
    Commands::HomeTab home;
    home.setWebBrowser(&browser);
    EXPECT_NE(home.loadUrl(), 0u);
    // Quotes stay as they are in the text of an element, while "&", "<" and ">" come back escaped.
    // A name inserted as markup would show an <i> element instead.
    shown.waitFor(&browser, L"Bracket \"left\" &amp; &lt;i&gt;right&lt;/i&gt;");
    browser.injectScript(L"document.querySelector('[data-row]').click()");
    Tests::waitUntil([&] { return !open.opened.empty(); });
    EXPECT_EQ(open.opened, ToIString(item));
}
