#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Product.h"
#include "Tests/UI/Commands/Help/HelpSession.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Commands/Help/ManualWindow.h"
#include "UI/Commands/Help/Walkthrough.h"
#include "UI/Commands/Support/Resources.h"

#include <QtCore/QRegularExpression>
#include <QtCore/QUrlQuery>
#include <QtTest/QTest>
#include <QtWidgets/QApplication>
#include <QtWidgets/QDialog>
#include <QtWidgets/QLabel>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QMenu>
#include <QtWidgets/QTextBrowser>
#include <QtWidgets/QToolButton>

namespace {

using Edition = Ks::Services::ApplicationEditionService;
using Ku::Commands::Manual;
using Ku::Commands::Resources;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Help = Tests::HelpSession;

void setOption(const char* name, const char* value) {
    Ks::JSONNode holder;
    holder["value"] = value;
    Ks::Settings::get()->override("options", name, holder["value"]);
}

std::string topicAt(const Ks::HString& address) {
    const Manual manual;
    const Manual::Topic* const topic = manual.topicAt(QUrl(Ks::toQString(address)));
    return topic ? topic->id.toStdString() : "";
}

QString contentsOf(const std::filesystem::path& file) {
    return Ks::toQString(Ks::FileUtil::readTextFile(file).value_or(""));
}

TEST(Edition, builds_help_addresses_by_the_first_rule_that_matches) {
    for (const char* site :
         {"helpUrl", "stagingHelpUrl", "betaHelpUrl", "productSite", "shortLinkSite", "forumSite"})
        setOption(site, site);
    Ks::BootstrapOptionGroup::get()->userLanguage(L"en-US");
    const std::pair<Edition::HelpContext, const wchar_t*> cases[] = {
        {{}, L""},
        {{"VeltraDocType", "Query", L"x"}, L"productSite/resources"},
        {{"", "Dashboard"}, L"productSite/resources/dashboard"},
        {{"", "Query", L"R&D #1"}, L"helpUrl/view/veltra/ENU/?query=R%26D%20%231"},
        {{"", "Query", L"x", L"GUID-1"}, L"helpUrl/view/veltra/ENU/?contextId=GUID-1"},
        {{"", "Query", L"", L"A-GUID"}, L"helpUrl/view/VELTHLP/ENU/?guid=A-GUID"},
        {{"", "Query", L"", L"ABC"}, L"helpUrl/view/VELTHLP/ENU/?contextId=ABC"},
        {{"", "Query", L"", L"", true}, L"betaHelpUrl/view/VELTHLP/ENU/"}};
    for (const auto& [context, address] : cases)
        EXPECT_EQ(Edition::get()->productWikiHelpURL(context), address);

    Ks::BootstrapOptionGroup::get()->userLanguage(L"de-DE");
    setOption("serverType", "STAGING");
    EXPECT_EQ(Edition::get()->productAPIHelpURL(), L"stagingHelpUrl/view/veltra/DEU/?guid=scripting");
    EXPECT_EQ(Edition::get()->productWhatsNewURL(), L"shortLinkSite/whatsnew_DEU");
    EXPECT_EQ(Edition::get()->productDiscussionAddress(), L"forumSite/t5/veltra-deutsch/bd-p/3557");
    setOption("shortLinkSite", "");
    EXPECT_EQ(Edition::get()->productWhatsNewURL(), L"");
}

TEST(Manual, has_a_page_for_every_link_topic_and_setting) {
    QStringList wanted;
    const auto collect = [&wanted](const QString& text, const char* pattern) {
        for (const QRegularExpressionMatch& match : QRegularExpression(pattern).globalMatch(text))
            wanted += match.captured(1);
    };
    for (const auto& file : std::filesystem::recursive_directory_iterator(Tests::sourceFolder() / "UI")) {
        if (file.path().extension() == ".md")
            collect(contentsOf(file.path()), R"(\]\(([\w-]+)\))");
        if (file.path().extension() == ".cpp")
            collect(contentsOf(file.path()),
                    R"re((?:Help\w*Site\(|[hH]elpLink\(|contextId =)\s*L"([\w-]+)")re");
    }
    collect(contentsOf(Resources::folder() / "Guide/insights.json"), R"re("topic": "([\w-]+)")re");
    collect(contentsOf(Resources::HelpCommandList()->localPath()), R"re("([A-Z]\w+)")re");
    ASSERT_GT(wanted.size(), 50);
    const Manual manual;
    for (const QString& name : wanted)
        EXPECT_TRUE(manual.find(name)) << name.toStdString();
    for (const Ks::HString& option : Ks::Settings::get()->names("options")) {
        const Ks::HString address = Ks::ToHString(Ks::ApplicationOptions::tryGet(Ks::ToIString(option)));
        if (QUrl(Ks::toQString(address)).host() == Manual::host)
            EXPECT_NE(topicAt(address), "") << option;
    }
    EXPECT_EQ(topicAt("https://help.veltra.local/app-store/VELTRA/en/Home/Index"), "app-store");
    EXPECT_EQ(topicAt("https://help.veltra.local/whatsnew_DEU"), "whats-new");
    EXPECT_EQ(topicAt("https://help.veltra.local/view/veltra/de-DE/"), "index");
    EXPECT_EQ(topicAt("https://help.veltra.local/../Guide/insights"), "");
    EXPECT_THAT(manual.search("How do I work offline?", 1).toStdString(), HasSubstr("(offline)"));
    EXPECT_THAT(manual.find("text-commands")->text.toStdString(),
                HasSubstr("`VAChat.SetIcon` Set VA Chat icon"));
    EXPECT_THAT(manual.find("python")->text.toStdString(), HasSubstr("## kvn\\_server"));
}

TEST(Manual, opens_for_a_question_that_stands_in_front_of_it) {
    const auto manuals = [] {
        QWidgetList found = QApplication::topLevelWidgets();
        found.removeIf([](const QWidget* window) { return window->objectName() != "manualWindow"; });
        return found;
    };
    const QUrl page = Manual::addressOf("offline");
    Ku::Commands::ManualWindow::showPage(page);
    ASSERT_EQ(manuals().size(), 1);
    const QPointer question = new QDialog(manuals().front());
    question->open();
    Ku::Commands::ManualWindow::showPage(page);
    ASSERT_TRUE(question);
    EXPECT_EQ(manuals().size(), 2);
    delete question->parentWidget();
    EXPECT_THAT(manuals(), IsEmpty());
}

TEST_F(Help, every_link_of_the_menu_leads_to_its_page_and_some_not_while_offline) {
    const std::pair<std::wstring, const char*> links[] = {{L"APIHelp", "scripting"},
                                                          {L"Blog", "blog"},
                                                          {L"Crewline", "experts"},
                                                          {L"ExchangeAppStore", "app-store"},
                                                          {L"Feedback", "support"},
                                                          {L"Forum", "forum"},
                                                          {L"Gallery", "gallery"},
                                                          {L"Help", "first-steps"},
                                                          {L"LearningAndTutorials", "index"},
                                                          {L"QuickStart", "first-steps"},
                                                          {L"ReleaseNotes", "whats-new"},
                                                          {L"SubmitAnIdea", "programs"},
                                                          {L"Tutorials", "tutorials"},
                                                          {L"Videos", "videos"},
                                                          {L"WhatsNew", "whats-new"}};
    // The pointer may stand on any button.
    start(L"MoreHelpCommand ToolTipCommandId string::");
    for (const auto& [name, topic] : links) {
        const std::wstring id = name + L"Command";
        EXPECT_THAT(Ku::ToolbarManager::get()->QATRight()->commands(), testing::Contains(id));
        EXPECT_TRUE(isOffered(id.c_str())) << topic;
        start(id);
        ASSERT_EQ(opened.size(), 1u) << topic;
        EXPECT_EQ(topicAt(std::exchange(opened, {}).front()), topic);
    }
    EXPECT_FALSE(isOffered(L"PreReleaseFeedbackCommand"));

    workOffline(true);
    for (const wchar_t* id : {L"BlogCommand", L"ForumCommand", L"SearchCommand", L"CrewlineCommand"})
        EXPECT_FALSE(isOffered(id)) << Ks::ToHString(id);
    EXPECT_TRUE(isOffered(L"QuickStartCommand"));
    Tests::run(L"KuCommands.BlogCmd");
    Tests::run(L"KuCommands.OpenWebBrowserCmd /bin/sh");
    Tests::run(L"KuCommands.OpenWebBrowserCmd https://example.com/a https://example.com/b");
    start(L"TutorialsCommand Address string::https://example.com/c");
    start(L"ScriptingDocumentationCommand");
    EXPECT_THAT(opened, ElementsAre("https://example.com/a", "https://example.com/c",
                                    testing::EndsWith("/Scripts/Documentation/html/index.html")));
}

TEST_F(Help, a_phrase_from_the_menu_arrives_whole_in_the_manual) {
    Ks::OS::opener({});
    QMenu* const menu = widget<QToolButton>("HelpGroupCommand")->menu();
    menu->popup({});
    auto* const field = menu->findChild<QLineEdit*>("searchPhrase");
    ASSERT_TRUE(field);
    field->setText("R&D #1 + <b>*orbit*</b> 50%25");
    QTest::keyClick(field, Qt::Key_Return);
    EXPECT_FALSE(menu->isVisible());
    Tests::waitUntil([] { return widget<QTextBrowser>("manualPage"); });
    auto* const page = widget<QTextBrowser>("manualPage");
    ASSERT_TRUE(page);
    EXPECT_THAT(page->toPlainText().toStdString(),
                testing::StartsWith("Results for “R&D #1 + <b>*orbit*</b> 50%25”"));
    Q_EMIT page->anchorClicked(QUrl("views"));
    EXPECT_THAT(page->toPlainText().toStdString(), testing::StartsWith("Looking at a design"));
    EXPECT_FALSE(widget<QToolButton>("manualBack")->icon().pixmap(16).isNull());
    widget<QToolButton>("manualBack")->click();
    EXPECT_THAT(page->toPlainText().toStdString(), testing::StartsWith("Results for"));
}

TEST_F(Help, explains_the_command_under_the_pointer_only_while_it_is_there) {
    const auto documentationAfter = [this](const char* button, QEvent::Type type) {
        QEnterEvent enter({}, {}, {});
        QEvent leave(QEvent::Leave);
        QCoreApplication::sendEvent(widget<QToolButton>(button), type == QEvent::Enter ? &enter : &leave);
        start(L"LearningAndTutorialsCommand");
        return topicAt(opened.back());
    };
    EXPECT_EQ(documentationAfter("PanCommand", QEvent::Enter), "views");
    EXPECT_THAT(opened.back(), testing::EndsWith("/?contextId=LP-STEPS-PanCommand"));
    EXPECT_EQ(documentationAfter("PanCommand", QEvent::Leave), "index");
    EXPECT_EQ(documentationAfter("HelpGroupCommand", QEvent::Enter), "index");
}

TEST_F(Help, a_walkthrough_points_at_the_controls_that_are_there_and_starts_by_itself_once) {
    auto* const walkthroughs = Ku::WalkthroughMgr::get();
    const auto steps = [] {
        QStringList titles;
        if (auto* tour = widget<QDialog>("coachMarks")) {
            for (const QLabel* title : tour->findChildren<QLabel*>("titleLable"))
                titles += title->text();
            tour->reject();
        }
        return titles;
    };
    EXPECT_THAT(steps(), IsEmpty());
    walkthroughs->startForEnvironment({}, false, L"xx-XX");
    EXPECT_THAT(steps(), testing::UnorderedElementsAre("Your projects", "Save", "Workspaces",
                                                       "What the design is made of", "Look around",
                                                       "How it looks", "Help"));
    walkthroughs->startForEnvironment({}, false, L"en-US");
    EXPECT_THAT(steps(), IsEmpty());
    start(L"WalkthroughCommand");
    EXPECT_EQ(steps().size(), 7);
    start(L"ProductTourGuideCommand");
    EXPECT_THAT(steps(), testing::Contains("The assistant"));
    EXPECT_FALSE(Ku::WalkthroughMgr::configuration(L"../../Guide/insights"));
}

TEST_F(Help, a_walkthrough_ends_when_its_controls_move_or_go) {
    const std::function<void()> changes[] = {
        [] { Ku::Utility::UI::topLevelWidget()->resize(900, 600); },
        [] {
            Ku::SessionMgr::get()->activeAssetSession()->activateEnvironment(
                Ku::EnvironmentDefinitionMgr::get()->find(L"VeltraRenderEnvironment"));
        },
        [] { start(L"ShowVeltraHomeCmd"); }};
    for (const auto& change : changes) {
        start(L"WalkthroughCommand");
        EXPECT_TRUE(widget<QDialog>("coachMarks"));
        change();
        Tests::waitUntil([] { return !widget<QDialog>("coachMarks"); });
    }
}

}  // namespace
