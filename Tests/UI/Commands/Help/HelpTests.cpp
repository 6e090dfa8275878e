/*
 * Checks that help requests end at a page of the built-in manual that really answers them, whether
 * they come from an address, a link, a question in plain words or the menu. The first tests work
 * on the address rules, the manual and its search index without the session fixture; the later
 * ones use the running program. Many compare the manual with the program itself by reading the
 * source folder, so a renamed page, heading, command or menu text can fail here without any change
 * to the search. Options that a test overrides stay in force for its following lines, which makes
 * the order of those lines matter.
 */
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
#include <QtWidgets/QScrollBar>
#include <QtWidgets/QTextBrowser>
#include <QtWidgets/QToolButton>

#include <span>

namespace {

using Edition = Ks::Services::ApplicationEditionService;
using Ku::Commands::Manual;
using Ku::Commands::Resources;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Help = Tests::HelpSession;

// The settings take a JSON node, so the text is wrapped in a holder first and its child is passed
// on. Nothing here restores the former value; a test that needs another one has to set it again.
void setOption(const char* name, const char* value) {
    Ks::JSONNode holder;
    holder["value"] = value;
    Ks::Settings::get()->override("options", name, holder["value"]);
}

/// Returns the addresses to which the answers to a question link.
QStringList linksFor(const Manual& manual, const QString& question, std::size_t limit) {
    // The manual returns its answers as Markdown, with the title of each as a bold link on a line
    // of its own. MultilineOption lets ^ and $ match at every line; without it, a result with
    // several lines would give no link. For example, **[Mouse](keys#Mouse)** yields keys#Mouse.
    static const QRegularExpression result(R"(^\*\*\[.*\]\((.+)\)\*\*$)",
                                           QRegularExpression::MultilineOption);
    QStringList links;
    for (const QRegularExpressionMatch& match : result.globalMatch(manual.results(question, limit)))
        links += QUrl::fromPercentEncoding(match.captured(1).toUtf8());
    return links;
}

/// Returns the pages of these answers, without their sections.
QStringList pagesFor(const Manual& manual, const QString& question, std::size_t limit) {
    // The limit counts answers and not pages. If two of three answers are sections of "views",
    // that page is in the list twice and leaves room for just one other.
    return linksFor(manual, question, limit).replaceInStrings(QRegularExpression("#.*"), "");
}

// Returns an empty text for an address that leads to no topic, so a test can compare either
// outcome with a plain string.
std::string topicAt(const Ks::HString& address) {
    const Manual manual;
    const Manual::Topic* const topic = manual.topicAt(QUrl(Ks::toQString(address)));
    return topic ? topic->id.toStdString() : "";
}

// A file that can't be read counts as empty and causes no failure by itself. Tests that collect
// names from files therefore also check that they found enough of them.
QString contentsOf(const std::filesystem::path& file) {
    return Ks::toQString(Ks::FileUtil::readTextFile(file).value_or(""));
}

// The cases run from the most special to the most general context. A rule that matches early hides
// the later parts of the context, which is why some cases fill in parts that must not appear in
// the address.
TEST(Edition, builds_help_addresses_by_the_first_rule_that_matches) {
    // Gives each site its own option name as its value. An expected address such as
    // "helpUrl/view/..." then tells at once which option it was built from.
    for (const char* site :
         {"helpUrl", "stagingHelpUrl", "betaHelpUrl", "productSite", "shortLinkSite", "forumSite"})
        setOption(site, site);
    Ks::BootstrapOptionGroup::get()->userLanguage(L"en-US");
    // In the second case the "x" is ignored, because the document type already decides. An id
    // likewise wins over the query. The text "R&D #1" has to arrive as R%26D%20%231, as a bare &
    // would start another parameter and a bare # would end the query. The trailing true selects
    // the beta site.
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
    // From here on the staging site replaces the normal one and the German code DEU replaces ENU.
    // Both settings have to follow the table above, whose expected addresses depend on the earlier
    // state.
    setOption("serverType", "STAGING");
    EXPECT_EQ(Edition::get()->productAPIHelpURL(), L"stagingHelpUrl/view/veltra/DEU/?guid=scripting");
    EXPECT_EQ(Edition::get()->productWhatsNewURL(), L"shortLinkSite/whatsnew_DEU");
    EXPECT_EQ(Edition::get()->productDiscussionAddress(), L"forumSite/t5/veltra-deutsch/bd-p/3557");
    // Where no site is configured, the whole address has to be empty. A leftover path such as
    // "/whatsnew_DEU" would look like an address but lead nowhere.
    setOption("shortLinkSite", "");
    EXPECT_EQ(Edition::get()->productWhatsNewURL(), L"");
}

// Gathers the names by which sources, manual pages, tips and the list of help commands refer to a
// topic, and then looks up each one. A new reference is thereby covered without a change here, as
// long as it is written in one of the forms that the patterns know.
TEST(Manual, has_a_page_for_every_link_topic_and_setting) {
    QStringList wanted;
    // Takes the first capture group of each match, so every pattern passed in needs its group
    // around the name alone.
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
    // If a folder moved or a pattern no longer matched, the list would be short or empty and the
    // loop below would pass without testing much. Repeated names are counted too, so 50 is a rough
    // lower bound and not a number of topics.
    ASSERT_GT(wanted.size(), 50);
    const Manual manual;
    for (const QString& name : wanted)
        EXPECT_TRUE(manual.find(name)) << name.toStdString();
    for (const Ks::HString& option : Ks::Settings::get()->names("options")) {
        const Ks::HString address = Ks::ToHString(Ks::ApplicationOptions::tryGet(Ks::ToIString(option)));
        // Options that hold something other than an address on the manual's host are passed over.
        // Those that do point there must lead to a topic, or a command that uses the option would
        // open nothing useful.
        if (QUrl(Ks::toQString(address)).host() == Manual::host)
            EXPECT_NE(topicAt(address), "") << option;
    }
    // Addresses of quite different shapes have to be understood: a path of a web store, a name
    // with a language code at its end, and a view without any topic, which leads to the start
    // page. The one that climbs out of the folder with ".." must give no topic, although the tips
    // are stored under that name.
    EXPECT_EQ(topicAt("https://help.veltra.local/app-store/VELTRA/en/Home/Index"), "support");
    EXPECT_EQ(topicAt("https://help.veltra.local/whatsnew_DEU"), "whats-new");
    EXPECT_EQ(topicAt("https://help.veltra.local/view/veltra/de-DE/"), "index");
    EXPECT_EQ(topicAt("https://help.veltra.local/../Guide/insights"), "");
    EXPECT_THAT(manual.find("text-commands")->text.toStdString(),
                HasSubstr("`VAChat.SetIcon` Set VA Chat icon"));
    // The heading is searched for as Markdown source. There the underscore carries a backslash, so
    // that it isn't read as the start of emphasis.
    EXPECT_THAT(manual.find("python")->text.toStdString(), HasSubstr("## kvn\\_server"));
}

// Measures the search by what people ask, not by the words that the manual uses. A question counts
// as answered if one of its first three answers lies on the expected page, whichever section that
// is.
TEST(Manual, answers_questions_among_its_first_three_results) {
    // The second text is the id of a page and is compared as a whole. If the answers are
    // views#Mouse, keys#Keys and hide, the pages are views, keys and hide: a question that expects
    // "keys" is answered, one that expects "key" or "limits" is not. When adding a question, keep
    // it as a user would type it, since rewording it to suit the manual would make the test
    // easier.
    const std::pair<const char*, const char*> questions[] = {
        // ---- questions of beginners
        {"add the same screw several times", "assemble"},
        {"can I 3d print this", "limits"},
        {"can I open a file somebody emailed me", "upload"},
        {"can I pick several parts at once", "editing"},
        {"can I use this on the train without internet", "offline"},
        {"can I work on the train without internet", "offline"},
        {"change background color", "styles"},
        {"change my name or picture", "account"},
        {"change the color of a part", "styles"},
        {"check out a file so nobody else changes it", "collaboration"},
        {"create new project", "projects"},
        {"cut the model in half to see the inside", "limits"},
        {"does it save by itself", "designs"},
        {"exploded view", "limits"},
        {"export to STL", "upload"},
        {"find a design when I only remember part of the name", "home-tab"},
        {"go back to last week's version", "versions"},
        {"hide one part so I can look inside", "hide"},
        {"how big is this thing", "limits"},
        {"how can I make the cover see-through", "hide"},
        {"how do I change the colour of a part", "styles"},
        {"how do I contact support", "support"},
        {"how do I delete a project", "projects"},
        {"how do I draw a circle", "limits"},
        {"how do I draw a sketch and extrude it", "limits"},
        {"how do I get a picture with a transparent background", "rendering"},
        {"how do I get a STEP file in here", "upload"},
        {"how do I get back to the front view", "views"},
        {"how do I get my stuff on my other computer", "account"},
        {"how do I get rid of the grid", "styles"},
        {"how do I get the newest version of the program", "updates"},
        {"how do I hide the screws", "hide"},
        {"how do I invite a colleague", "projects"},
        {"how do I leave a note for someone on a part", "comments"},
        {"how do I let my boss look at it without installing anything", "sharing"},
        {"how do I log out", "account"},
        {"how do I make a hole", "limits"},
        {"how do I make a nice photo of my product for a brochure", "rendering"},
        {"how do I make a realistic photo of my product", "rendering"},
        {"how do I make it look like real metal", "styles"},
        {"how do I make the lamp shade blue", "styles"},
        {"how do I move a part in an assembly", "assemble"},
        {"how do I put everything from my old folder in here", "upload"},
        {"how do I put my designs into folders", "projects"},
        {"how do I put two designs together into one", "assemble"},
        {"how do I stop people from opening my link", "sharing"},
        {"how do I turn the model around", "views"},
        {"how do I turn the model around with the mouse", "views"},
        {"how do I zoom in", "views"},
        {"how far can the hinge open", "limits"},
        {"how heavy is it", "limits"},
        {"how long is this part", "limits"},
        {"I can't see my model anymore", "views"},
        {"I can't see my part anymore, the screen is just empty", "views"},
        {"I deleted a design by mistake, can I get it back?", "trash"},
        {"I deleted a file by accident", "trash"},
        {"I saved over my design, can I get the one from yesterday", "versions"},
        {"I took back too many steps, how do I get them again", "editing"},
        {"I want to see what's inside", "hide"},
        {"import STEP file parts missing", "upload"},
        {"invite a colleague to my project", "projects"},
        {"is there a dark mode", "preferences"},
        {"is there a video for starters", "support"},
        {"it says read only", "collaboration"},
        {"leave a note on a part for my coworker", "comments"},
        {"look at a cut through the middle", "limits"},
        {"look at it straight from the front", "views"},
        {"lost my changes after the program crashed", "recovery"},
        {"make a copy of a design", "designs"},
        {"make it look like brushed metal or wood", "styles"},
        {"make the background white", "styles"},
        {"move a file to another project", "projects"},
        {"move one part without the others", "editing"},
        {"moved something by accident, how do I undo it", "editing"},
        {"my 3d mouse doesn't work", "keys"},
        {"my render is too dark", "rendering"},
        {"my upload is stuck", "jobs"},
        {"open files from another CAD program", "upload"},
        {"put a design on a usb stick", "designs"},
        {"put two parts together so they stay attached", "assemble"},
        {"rename a design", "designs"},
        {"rendering takes forever", "rendering"},
        {"save a picture of my design for PowerPoint", "rendering"},
        {"save as pdf", "limits"},
        {"see through the housing", "hide"},
        {"send a link to a customer who doesn't have the program", "sharing"},
        {"someone else is working on my file, what now", "collaboration"},
        {"stop a part from moving", "editing"},
        {"switch the program to german", "preferences"},
        {"the mouse wheel zooms the wrong way round", "keys"},
        {"the panel on the left disappeared", "panels"},
        {"the program froze and I hadn't saved", "recovery"},
        {"the rendering takes forever", "rendering"},
        {"what do I do first", "first-steps"},
        {"what is the difference between save and save as", "designs"},
        {"where are my finished renderings", "rendering"},
        {"where can I report a bug", "support"},
        {"where did my file go after I closed the window", "designs"},
        {"where did my file go after I saved it", "designs"},
        {"where is the save button", "designs"},
        {"which keys make me faster", "keys"},
        {"who changed what", "versions"},
        {"why can't I edit this, it says somebody else is using it", "collaboration"},
        {"why is everything in millimeters", "units"},
        {"zoom to fit everything", "views"},
        // Questions of a furniture maker who has never used a program of this kind.
        {"how do I turn the table around to see it from below", "views"},
        {"see the cupboard straight from front", "views"},
        {"I zoomed too much and now my chair is gone", "views"},
        {"look inside the cabinet without taking the door off", "hide"},
        {"how wide is this board", "limits"},
        {"where is the list with all the pieces", "panels"},
        {"give the drawer another name", "editing"},
        {"start new furniture", "designs"},
        {"open file from my old program step", "upload"},
        {"customer sent me a .stl can I use it", "upload"},
        {"put the handle I already have on the door", "assemble"},
        {"I need the same leg 4 times", "assemble"},
        {"push the shelf 5 cm higher", "editing"},
        {"turn a board 90 degrees", "limits"},
        {"leg should not move any more when I click it", "editing"},
        {"hide door", "hide"},
        {"show only the drawer and nothing else", "hide"},
        {"I want it to look like oak", "styles"},
        {"take away wrong piece", "editing"},
        {"go one step back", "editing"},
        {"I changed the hinge but in the wardrobe is still the old one", "assemble"},
        {"how can I get back the table how it was on monday", "versions"},
        {"write a note what I changed when I save", "designs"},
        {"make a folder for each customer", "projects"},
        {"put file in other folder", "projects"},
        {"I can not find my bench from last week", "home-tab"},
        {"many files at once from my computer into the project", "upload"},
        {"how do I get a file for the man with the cnc machine", "upload"},
        {"paper plan with measures for the workshop", "limits"},
        {"list of all parts on the plan", "limits"},
        {"print the plan or send as pdf", "limits"},
        {"nice photo of the sofa for my website", "rendering"},
        {"same table in 3 sizes, how to change between", "limits"},
        {"can my customer look at it in internet without having the program", "sharing"},
        {"my brother should also work on the kitchen", "projects"},
        {"no internet in workshop can i still work", "offline"},
        {"program should do the same thing for 50 files by itself python", "scripting"},
        {"write to my colleague that this corner is wrong", "comments"},
        {"tell me when somebody changed my file", "collaboration"},
        {"what are all the little pictures on top for", "panels"},
        // Questions of an engineer who comes from another CAD program, and types as little as possible.
        {"new part", "assemble"},
        {"how do I start a new assembly", "assemble"},
        {"open sldprt file", "upload"},
        {"import step", "upload"},
        {"stl comes in way too small", "upload"},
        {"too many notifications, turn off", "preferences"},
        {"add part to assembly", "assemble"},
        {"need the same bolt 12 times", "assemble"},
        {"drag component doesnt work", "editing"},
        {"rotate the fork 90 degrees", "limits"},
        {"suppress component", "other-programs"},
        {"my wheel disappeared!!", "hide"},
        {"isolate", "hide"},
        {"where is the feature manager", "other-programs"},
        {"rename part in tree", "editing"},
        {"change color of frame", "styles"},
        {"carbon fibre texture", "styles"},
        {"toolbar is gone how do I get it back", "panels"},
        {"how to orbit with the mouse", "views"},
        {"zoom to fit", "views"},
        {"front view", "views"},
        {"switch configuration frame size M to L", "other-programs"},
        {"can i put the 54cm and the 58cm frame in the same assembly", "other-programs"},
        {"check in", "other-programs"},
        {"I saved over the good one, how do I get yesterdays back", "versions"},
        {"who changed the handlebar", "collaboration"},
        {"assembly still shows old crank", "assemble"},
        {"make folder for project", "projects"},
        {"move design to another project", "projects"},
        {"where are my recent files", "designs"},
        {"upload pdf datasheet", "upload"},
        {"save as step for supplier", "upload"},
        {"2d drawing from assembly", "references"},
        {"print drawing to pdf A3", "limits"},
        {"photorealistic picture for the marketing guys", "rendering"},
        {"leave a note for my colleague on the brake mount", "comments"},
        {"send link to customer without account", "sharing"},
        {"give my team access", "projects"},
        {"on the train no wifi, can I still work", "offline"},
        {"macro to export all parts", "scripting"},
        // Questions of a project's manager, who looks at designs more than he changes them.
        {"how do I open a design without changing anything by accident", "collaboration"},
        {"send link to customer", "sharing"},
        {"can the customer download the file from my link or only look at it", "sharing"},
        {"stop sharing a link", "sharing"},
        {"password for shared link", "sharing"},
        {"add a colleague to our project", "projects"},
        {"who can see my project?", "projects"},
        {"let someone look but not edit", "projects"},
        {"how to leave a comment on a part", "comments"},
        {"reply to comment", "comments"},
        {"I saved over the old one, how do I get it back", "versions"},
        {"what did my colleague change since last week", "versions"},
        {"make new folder", "projects"},
        {"move a design to another folder - will the assembly still find it?", "projects"},
        {"rename file", "designs"},
        {"deleted a design by mistake!!", "trash"},
        {"turn the model around with the mouse", "views"},
        {"model disappeared from the screen", "views"},
        {"hide the cover so I can see inside", "hide"},
        {"I moved a part, how do I put it back", "editing"},
        {"measure distance between two holes", "limits"},
        {"cut through the model to look inside", "limits"},
        {"customer sent a STEP file", "upload"},
        {"which file types can I open", "upload"},
        {"save as STL for 3d printing", "limits"},
        {"print the drawing to pdf", "limits"},
        {"how do I make a drawing from an assembly", "references"},
        {"drawing still shows the old version of the part", "assemble"},
        {"change colour of one part only", "styles"},
        {"nice picture for a presentation", "rendering"},
        {"put a purchased part into our assembly", "assemble"},
        {"what does the little warning sign next to a component mean", "references"},
        {"see the other sizes of the same product", "limits"},
        {"will my changes be uploaded when I'm back online", "offline"},
        {"too many notifications", "preferences"},
        {"upload several files at once", "upload"},
        {"colleague gave me a python script, how do I run it", "scripting"},
        {"browser tree gone", "panels"},
        {"change mm to inches", "units"}};
    const Manual manual;
    // Failures are collected and judged together at the end. The message then prints the questions
    // that missed their page, which helps to see what a change of the manual has done to the
    // order.
    std::vector<std::string> unanswered;
    for (const auto& [question, answer] : questions) {
        if (!pagesFor(manual, question, 3).contains(answer))
            unanswered.emplace_back(question);
    }
    // Changes of the manual also change the order of results, so one question in twenty may fail.
    EXPECT_LE(unanswered.size(), std::size(questions) / 20) << testing::PrintToString(unanswered);
}

// Stricter than the test before, because the links keep their sections and have to match in full.
// "hide#See one part alone" accepts that section and no other, while a bare "hide" asks for an
// answer that links to the page without a section. Changing a heading in the manual therefore
// means changing it here as well.
TEST(Manual, leads_to_the_section_that_answers) {
    const std::pair<const char*, const char*> questions[] = {
        {"how do I spin the model around", "views"},
        {"model disappeared from screen", "views#The design has disappeared"},
        {"look straight from the top", "views#View from the front, the top or a corner"},
        {"zoom goes the wrong way", "keys#Mouse"},
        {"hide a part", "hide"},
        {"get hidden things back", "hide#Get hidden parts back"},
        {"how can I see only one piece and nothing else", "hide#See one part alone"},
        {"see inside the housing", "hide"},
        {"put two parts together", "assemble"},
        {"add a part from another file into my design", "assemble"},
        {"I changed the original part but the assembly still shows the old one",
         "assemble#An assembly still shows the old part"},
        {"move a part a little to the left", "editing"},
        {"trun part 90 degrees", "limits#Place"},
        {"stop a part from moving", "editing"},
        {"make the lid open and close like a hinge", "limits#Place"},
        {"change inches to mm", "units"},
        {"how far apart are these two holes", "limits#Shape"},
        {"how heavy is it", "limits#Shape"},
        {"white background", "styles"},
        {"make it look like wood", "styles"},
        {"what's the difference between what it's made of and what colour it has", "limits#Making things"},
        {"where are my files saved", "designs#Where are my saved files?"},
        {"go back to yesterdays version", "versions"},
        {"program crashed, is my work gone?", "recovery"},
        {"I deleted a file by mistake", "trash"},
        {"make a new folder for a customer", "projects"},
        {"invite a colleague to my project", "projects#Who may look, and who may change"},
        {"let someone look but not change anything", "projects#Who may look, and who may change"},
        {"can two people work on the same design at the same time", "collaboration"},
        {"leave a note on a part for my coworker", "comments"},
        {"send model to customer who doesnt have this program", "sharing"},
        {"save as step file", "upload#Get files out"},
        {"nice picture for the brochure", "rendering"},
        {"why does the picture take so long and stay grainy", "rendering"},
        {"make a paper drawing with dimentions", "references#Drawings"},
        {"work on the train without internet", "offline"},
        {"list of keyboard shortcuts", "keys#Keys"},
        {"my stl file opens tiny", "upload#The size is wrong"},
        {"can it check if my part will break when I put 50 kg on it", "limits#Making things"},
        {"turn a photo into a 3d model", "limits#Shape"}};
    const Manual manual;
    std::vector<std::string> unanswered;
    for (const auto& [question, answer] : questions) {
        if (!linksFor(manual, question, 3).contains(answer))
            unanswered.emplace_back(question);
    }
    // The 40 questions allow 40 / 20 = 2 misses.
    EXPECT_LE(unanswered.size(), std::size(questions) / 20) << testing::PrintToString(unanswered);
}

/// The second text of each pair identifies the answer: words at its beginning, or the title above it.
void expectAnswers(std::span<const std::pair<const char*, const char*>> questions) {
    const Manual manual;
    std::vector<std::string> unanswered;
    for (const auto& [question, answer] : questions) {
        // Searches the joined text of up to three answers for a substring, case and punctuation
        // included. "To hide a part," is found wherever it stands in that text, but not if the
        // manual drops the comma or starts the sentence differently.
        if (!manual.results(question, 3).contains(answer))
            unanswered.emplace_back(question);
    }
    EXPECT_LE(unanswered.size(), questions.size() / 20) << testing::PrintToString(unanswered);
}

// Looks at the quoted words themselves, since the right page with the wrong paragraph would be of
// little help. The questions are written without regard to the terms of the manual.
TEST(Manual, quotes_the_answer_to_people_who_know_none_of_its_words) {
    // Misspelled words such as "dissapeared", "triangel" and "exprot" must stay as they are. They
    // check that the search copes with typing errors, and correcting them would take that away.
    // Expected texts that begin with › are titles of sections; most others are the opening words
    // of a paragraph.
    const std::pair<const char*, const char*> questions[] = {
        {"model dissapeared from screen", "› The design has disappeared"},
        {"see inside the gearbox", "To look inside,"},
        {"hide the cover", "To hide a part,"},
        {"I hid something and now I cant find it again", "› Get hidden parts back"},
        {"make part see through", "› See through everything"},
        {"measure hole diameter", "Measure the size of a part, or a distance,"},
        {"everything is grey, how do I make it look like steel",
         "To give a part another colour or material,"},
        {"move one part not the whole thing", "To move a part,"},
        {"bolt keeps sliding away when i touch it", "To stop a part from moving,"},
        {"i need the same bracket 6 times", "To copy a part,"},
        {"what does the little eye next to the name do", "To hide a part,"},
        {"list on the left is way too long", "Is the list of parts too long?"},
        {"part has a yellow triangel", "› A mark at a component"},
        {"quick screenshot without the menus", "To save a picture of what you see,"},
        {"parts list for ordering", "Make a plan with dimensions and a list of parts,"},
        {"save as dxf for laser cutter", "Mill or cut a part:"},
        {"why is it still uploading since this morning!!!", "Is an upload stuck?"},
        {"toolbar gone how do i get my buttons back",
         "Do the panels and toolbars look wrong, or is one gone?"},
        {"go back to yesterdays version", "To get an earlier version back,"},
        {"who changed my file", "Who changed what, and when?"},
        {"what does the V3 next to the name mean", "What does V3 mean?"},
        {"i deleted a file by accident pls help", "Deleted the wrong file?"},
        {"how do I find an old design", "Looking for a design?"},
        {"wrong team, how do i switch", "To switch to another team,"},
        {"add my teammates", "Invite a colleague to work with you:"},
        {"can my teacher see my files", "Who can see your files?"},
        {"where do i see what my group wrote", "To read the comments on a design,"},
        {"drawing as pdf", "Print on paper or make a PDF:"},
        {"exprot to obj", "To save a design for another program,"},
        {"i have internet but it still says offline", "To go offline or back online,"},
        {"everything is so slow since i added the big file", "Is turning a design slow?"},
        {"the link i sent doesnt open", "› Who can open the link?"},
        {"can i use it on my mac", "Windows, a Mac, a tablet or a phone?"},
        {"swap the screw for a longer one", "To replace a part by another one,"},
        {"turn off the autosave", "To switch off the backups,"},
        {"is my stuff safe if the laptop dies", "To make a backup,"},
        {"lamp is lying on its side after import", "› The design lies on its side"},
        {"can i try it without breaking anything", "› Try something without disturbing others"},
        {"the part jumps when i drag it", "Does a part jump?"},
        {"send the whole assembly with all parts to a supplier",
         "To send it to a customer or a friend elsewhere,"}};
    expectAnswers(questions);
}

TEST(Manual, quotes_the_answer_to_people_who_have_read_nothing) {
    // Several questions lead to the same paragraph on purpose, as with the two about a file that
    // arrived by mail or from a supplier. They show that quite different wordings reach it. With
    // 40 questions, two may fail here too.
    const std::pair<const char*, const char*> questions[] = {
        {"where did my lamp go, screen is empty", "› The design has disappeared"},
        {"how do i spin the thing around to see the back", "Turn the design:"},
        {"look at it straight from above", "› View from the front, the top or a corner"},
        {"put the shade and the stand together in one file", "To put two parts together,"},
        {"move one leg a bit to the left", "To move a part,"},
        {"I moved the wrong peice how do I go back", "To take back the last step,"},
        {"hide the table top so i can see whats underneath", "To look inside,"},
        {"how wide is this shelf", "Measure the size of a part, or a distance,"},
        {"make it look like oak", "To give a part another colour or material,"},
        {"need a nice photo of the chair for our website", "To make a realistic picture,"},
        {"picture is way too dark", "Is the picture too dark?"},
        {"can i get a white backround", "is the background and the light"},
        {"get yesterdays version back", "To get an earlier version back,"},
        {"does it save by itself or do i have to", "Does Veltra save by itself?"},
        {"program crashed, is my work gone??", "Your work is mostly still there."},
        {"no internet at the customers place can I still work", "Can you work without internet?"},
        {"which files will i have on my laptop when im on the train", "Which designs can you open offline?"},
        {"send design to a customer who doesnt have this program",
         "To send it to a customer or a friend elsewhere,"},
        {"stop people with the link from downloading it", "Can people download the file?"},
        {"let my new coworker into our project", "Invite a colleague to work with you:"},
        {"write a note on the lamp for my boss", "To write a note or a comment on a design,"},
        {"where do I see what the others said about my design", "To read the comments on a design,"},
        {"open a STL file someone mailed me", "To open a file from your computer,"},
        {"supplier sent a .step file how do i get it in our team folder",
         "To open a file from your computer,"},
        {"factory wants a step file from us", "To save a design for another program,"},
        {"3d print a small model of the lamp", "Print on a 3D printer:"},
        {"paper plan with measurments for the workshop", "Make a plan with dimensions and a list of parts,"},
        {"drawing as pdf", "Print on paper or make a PDF:"},
        {"i changed the chair but the drawing still shows the old one", "Does a drawing show an old state?"},
        {"how to make a new folder for the kitchen stools", "Make a folder:"},
        {"cant find a file i know its there somewhere", "Looking for a design?"},
        {"rename file", "To rename a design,"},
        {"deleted a design by accident!!!", "Deleted the wrong file?"},
        {"list on the left side dissapeared", "The browser or another panel is gone?"},
        {"it shows inches, i want milimeters", "For the open design:"},
        {"screw 4 of the same lamp feet on without adding each one again", "To copy a part,"},
        {"show how it all comes apart, like in the ikea booklet", "Pull a design apart,"},
        {"cut it in half to see the cable inside", "To look inside,"},
        {"keep the base from sliding around when i drag other parts", "To stop a part from moving,"},
        {"what are the keyboard shortcuts", "› Keys"}};
    expectAnswers(questions);
}

TEST(Manual, finds_what_users_call_or_spell_differently) {
    // A small index made by hand keeps this test independent of the wording of the manual. Each
    // line of the text names words that are to be treated alike, so a search for one of them also
    // finds the others.
    Ku::Commands::ManualIndex index("rotate turn\nscreenshot picture # of the window\n");
    index.add({.page = 0, .text = "Rotate the view"}, "Cameras", {});
    index.add({.page = 1, .text = "Make a picture"}, "Pictures", {});
    // Each phrase needs another kind of help. "turned" is reduced to "turn", which stands for
    // "rotate"; "roatte" has two letters swapped; "cameraview" is two words written as one.
    // "screen shot" has to be joined before it can stand for "picture", and "piktures" has a wrong
    // letter and an ending.
    const std::pair<const char*, int> phrases[] = {
        {"it turned around", 0}, {"roatte", 0}, {"cameraview", 0}, {"screen shot", 1}, {"piktures", 1}};
    for (const auto& [phrase, page] : phrases) {
        const auto answers = index.find(phrase, 1);
        // Must be an assertion that ends the test, because front() on an empty result would be
        // undefined behaviour.
        ASSERT_EQ(answers.size(), 1u) << phrase;
        EXPECT_EQ(answers.front().page, page) << phrase;
    }
    // The tolerance for spelling has its limits: a word that resembles nothing in the index must
    // give no answer, not the least unlikely one.
    EXPECT_THAT(index.find("xylophone", 1), IsEmpty());
}

TEST(Manual, answers_at_once_when_a_long_text_is_pasted_into_its_search) {
    const Manual manual;
    // The clock starts after the manual is loaded, so the limit of one second covers the two
    // searches alone. A steady clock isn't affected when the system time is changed.
    const auto start = std::chrono::steady_clock::now();
    // Puts one useful word in front of 200,000 unknown ones, about a million characters in all.
    // The known word must still decide the answer. The next line tries the other extreme, a single
    // word of 200,000 letters, for which a comparison letter by letter with the words of the
    // manual would be costly.
    EXPECT_EQ(pagesFor(manual, "hide " + QString("xqvr ").repeated(200'000), 1), QStringList("hide"));
    EXPECT_TRUE(manual.results(QString(200'000, 'x'), 1).isEmpty());
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(1));
}

TEST(Manual, finds_words_in_all_forms_and_shows_developers_pages_last) {
    const Manual manual;
    // Compares the complete results, so upper case, punctuation, the ending and the repeated word
    // must make no difference at all, not even to the order.
    EXPECT_EQ(manual.results("RENAMING, renamed!", 1), manual.results("rename", 1));
    // This question consists of words that occur in almost any question. They must not count as
    // search terms, or arbitrary pages would be offered as answers.
    EXPECT_TRUE(manual.results("How do I do it?", 3).isEmpty());
    const QStringList recording = pagesFor(manual, "record", 50);
    const auto isForDevelopers = [&](const QString& page) { return manual.find(page)->isForDevelopers; };
    // The projection yields false for users' pages and true for developers' pages, and false sorts
    // before true. The list is thus sorted exactly if no users' page follows a developers' page.
    EXPECT_TRUE(std::ranges::is_sorted(recording, {}, isForDevelopers));
    // Without this check the one above would also pass for a list that has no developers' page.
    // The large limit of 50 is there so that the list reaches that far.
    EXPECT_TRUE(isForDevelopers(recording.back()));
    EXPECT_THAT(pagesFor(manual, "replay", 2), ElementsAre("scripting", "recording"));
    // The full name of a text command has to lead to the section of its group, the part before the
    // dot, and the quoted answer has to include the command's description.
    EXPECT_THAT(manual.results("VAChat.SetIcon", 1).toStdString(),
                testing::AllOf(HasSubstr("(text-commands#VAChat)"), HasSubstr("Set VA Chat icon")));
    // Only comments of the page have this word. The first one belongs to the paragraph below it, which is
    // quoted without the picture above.
    EXPECT_THAT(manual.results("unhide", 1).toStdString(),
                testing::AllOf(HasSubstr("(hide)"), testing::Not(HasSubstr("!["))));
}

TEST(Manual, opens_for_a_question_that_stands_in_front_of_it) {
    // Finds the manual's windows by object name among the top-level widgets of the application. It
    // is evaluated anew on each call, so the pointers it returns are never older than the last
    // change.
    const auto manuals = [] {
        QWidgetList found = QApplication::topLevelWidgets();
        found.removeIf([](const QWidget* window) { return window->objectName() != "manualWindow"; });
        return found;
    };
    const QUrl page = Manual::addressOf("offline");
    Ku::Commands::ManualWindow::showPage(page);
    ASSERT_EQ(manuals().size(), 1);
    // The pointer turns null by itself when the dialog is deleted. The assertion after the second
    // showPage uses this to prove that the question wasn't closed to make way for the manual.
    const QPointer question = new QDialog(manuals().front());
    // Opens the dialog without blocking the test, but modal to the first manual, which then takes
    // no input. Asking for help now has to bring a second window that can be used.
    question->open();
    Ku::Commands::ManualWindow::showPage(page);
    ASSERT_TRUE(question);
    EXPECT_EQ(manuals().size(), 2);
    // The parent is the first manual, and deleting it deletes the question along with it. The
    // second window must go as well, so that none is left behind for later tests.
    delete question->parentWidget();
    EXPECT_THAT(manuals(), IsEmpty());
}

TEST_F(Help, every_link_of_the_menu_leads_to_its_page_offline_too) {
    // Pairs the name of a command, without its "Command" ending, with the topic that it must open.
    // Some share a topic, such as Help and QuickStart.
    const std::pair<std::wstring, const char*> links[] = {
        {L"APIHelp", "scripting"},          {L"Feedback", "support"},       {L"Help", "first-steps"},
        {L"LearningAndTutorials", "index"}, {L"QuickStart", "first-steps"}, {L"ReleaseNotes", "whats-new"},
        {L"Tutorials", "tutorials"},        {L"WhatsNew", "whats-new"}};
    // Must not fail if no command is under the mouse pointer, so that the id is empty.
    start(L"MoreHelpCommand ToolTipCommandId string::");
    for (const auto& [name, topic] : links) {
        const std::wstring id = name + L"Command";
        EXPECT_THAT(Ku::ToolbarManager::get()->QATRight()->commands(), testing::Contains(id));
        EXPECT_TRUE(isOffered(id.c_str())) << topic;
        start(id);
        // Exactly one address per command is expected. The exchange on the next line takes the
        // list and leaves it empty, so the count starts at zero again for the next link.
        ASSERT_EQ(opened.size(), 1u) << topic;
        EXPECT_EQ(topicAt(std::exchange(opened, {}).front()), topic);
    }
    // The manual is stored on this computer, so it can be searched offline.
    workOffline(true);
    EXPECT_TRUE(isOffered(L"SearchCommand"));
    for (const auto& [name, topic] : links)
        EXPECT_TRUE(isOffered((name + L"Command").c_str())) << topic;
    // A local path must be ignored here, while a web address is still passed on even though the
    // program is offline. The first entry is therefore absent from the list expected below. An
    // address given as a command parameter replaces the usual one of that command.
    Tests::run(L"KuCommands.OpenWebBrowserCmd /bin/sh");
    Tests::run(L"KuCommands.OpenWebBrowserCmd https://example.com/a");
    start(L"TutorialsCommand Address string::https://example.com/c");
    start(L"ScriptingDocumentationCommand");
    EXPECT_THAT(opened, ElementsAre("https://example.com/a", "https://example.com/c",
                                    testing::EndsWith("/Scripts/Documentation/html/index.html")));
}

TEST_F(Help, a_site_is_listed_only_where_the_installation_names_one) {
    const auto isShown = [](const wchar_t* id) {
        // Asks with the context of a menu, since what is visible may depend on where a command is
        // shown. Being visible and being offered are separate questions, which the offline part
        // below tells apart.
        const auto context = Ku::CommandContext::activeContext(Ku::CommandContext::menu);
        return command(id)->isVisible(&context);
    };
    const wchar_t* const sites[] = {L"BlogCommand", L"ForumCommand", L"GalleryCommand",
                                    L"SubmitAnIdeaCommand"};
    for (const wchar_t* id : sites)
        EXPECT_FALSE(isShown(id)) << Ks::ToHString(id);
    // Three options are enough for the four commands. They are set after the first loop, which
    // needs them unset to see that commands without a site stay hidden.
    for (const char* option : {"productSite", "forumSite", "feedbackSite"})
        setOption(option, "https://example.com");
    for (const wchar_t* id : sites)
        EXPECT_TRUE(isShown(id) && isOffered(id)) << Ks::ToHString(id);
    // Going offline must not change which entries the menu has, just whether they can be used.
    // Starting one by its text command must then open nothing either.
    workOffline(true);
    for (const wchar_t* id : sites)
        EXPECT_TRUE(isShown(id) && !isOffered(id)) << Ks::ToHString(id);
    Tests::run(L"KuCommands.BlogCmd");
    EXPECT_THAT(opened, IsEmpty());
}

TEST_F(Help, a_phrase_from_the_menu_arrives_whole_in_the_manual) {
    // Removes the recorder that the setup installed. It would take the address and report it as
    // opened, and the manual's own window would not appear.
    Ks::OS::opener({});
    QMenu* const menu = widget<QToolButton>("HelpGroupCommand")->menu();
    // Shows the menu without waiting for it to close. A blocking call would not return before the
    // text is typed below.
    menu->popup({});
    auto* const field = menu->findChild<QLineEdit*>("searchPhrase");
    ASSERT_TRUE(field);
    // The phrase contains characters with a meaning in addresses (&, #, + and %), in HTML and in
    // Markdown. Each step on the way to the page could swallow or change some of them. "50%25" in
    // particular would come out as "50%" if the phrase were decoded once too often.
    field->setText("R&D #1 + <b>*orbit*</b> 50%25");
    QTest::keyClick(field, Qt::Key_Return);
    EXPECT_FALSE(menu->isVisible());
    Tests::waitUntil([] { return widget<QTextBrowser>("manualPage"); });
    auto* const page = widget<QTextBrowser>("manualPage");
    ASSERT_TRUE(page);
    EXPECT_THAT(page->toPlainText().toStdString(),
                testing::StartsWith("Results for “R&D #1 + <b>*orbit*</b> 50%25”"));
    // Emits the signal that a click on a link in the text would cause, so the test needn't know
    // where on the page the link is.
    Q_EMIT page->anchorClicked(QUrl("views"));
    EXPECT_THAT(page->toPlainText().toStdString(), testing::StartsWith("Look around a design"));
    // A new page has to start at its top. The link to a section on another page, two lines below,
    // has to scroll down to its heading instead.
    EXPECT_EQ(page->verticalScrollBar()->value(), 0);
    Q_EMIT page->anchorClicked(QUrl("comments#Reading"));
    EXPECT_GT(page->verticalScrollBar()->value(), 0);
    // Three places have been visited: the results, "views" and a section of "comments". The first
    // click goes back to "views" and the second to the results, so the search itself has to be
    // part of the history. In between, the button must still have an icon to show.
    widget<QToolButton>("manualBack")->click();
    EXPECT_FALSE(widget<QToolButton>("manualBack")->icon().pixmap(16).isNull());
    widget<QToolButton>("manualBack")->click();
    EXPECT_THAT(page->toPlainText().toStdString(), testing::StartsWith("Results for"));
}

/// A name without "..." or a text in brackets at its end, as the manual writes it.
QString plain(const QString& name) {
    // The ending is removed with the spaces before it: "Save as..." becomes "Save as", and "Orbit
    // (free)" becomes "Orbit". Names with neither ending stay unchanged.
    static const QRegularExpression rest(R"(\s*(\.\.\.|\(.*\))$)");
    return QString(name).remove(rest);
}

// Compares the shown text or, where an item has none of its own, the name of its command. Looks at
// this one level and not into submenus; the caller descends step by step. The result still belongs
// to the list and is null if nothing fits.
const Ku::ToolbarItem* itemNamed(const QString& name,
                                 const std::vector<std::unique_ptr<Ku::ToolbarItem>>& items) {
    for (const auto& item : items) {
        const QString text = Ks::toQString(item->text());
        if (plain(text.isEmpty() && item->info() ? Ks::toQString(item->info()->name()) : text) == name)
            return item.get();
    }
    return nullptr;
}

// Guards the manual against names that the program no longer uses. The names in bold are checked
// against menus and toolbars where they form a path, and what is left of the path against the
// texts in the source files.
TEST_F(Help, the_manual_names_only_what_the_program_shows) {
    QString texts;
    for (const char* folder : {"UI", "Pages", "Platform/Data/Documents"}) {
        for (const auto& file :
             std::filesystem::recursive_directory_iterator(Tests::sourceFolder() / folder)) {
            static const std::set<std::string> kinds{".cpp", ".h", ".inc", ".js", ".json", ".xml", ".html"};
            if (kinds.contains(file.path().extension()))
                texts += contentsOf(file.path());
        }
    }
    const auto isText = [&texts](const QString& name) {
        // The name has to be a complete text in the sources: a quote or > before it, and a quote
        // or < after it. In between, three dots or a text in brackets may follow. "Save" is thus
        // found in "Save..." and in >Save<, but not in "Save As". Escaping keeps characters such
        // as + or ? in a name from acting as part of the pattern.
        return texts.contains(QRegularExpression("[\">]" + QRegularExpression::escape(name) +
                                                 R"re(( ?\.\.\.| \([^"]*)?["<])re"));
    };
    int names = 0;
    // A bold text that ends in one of these punctuation marks is no name but the beginning of a paragraph.
    static const QRegularExpression bold(R"(\*\*([^*]+)\*\*)"), begins("[.,:?]$");
    for (const auto& file : std::filesystem::recursive_directory_iterator(Manual::folder())) {
        if (file.path().extension() != ".md")
            continue;
        for (const QRegularExpressionMatch& match : bold.globalMatch(contentsOf(file.path()))) {
            if (match.captured(1).contains(begins))
                continue;
            SCOPED_TRACE(file.path().filename().string() + ": " + match.captured(1).toStdString());
            ++names;
            // Menu paths are written as one bold text with " > " between the names. A name without
            // a separator gives a list of one, which skips the menus and is just looked up as a
            // text.
            QStringList path = match.captured(1).split(" > ");
            const Ku::ToolbarItem* menu = nullptr;
            if (path.size() > 1) {
                // Tries the toolbars in this order and keeps the first hit, as the condition
                // passes on an item once it is found. A path must start in one of them.
                for (const char* toolbar : {"QAT", "QATRight", "VeltraSolidEnvironment"})
                    menu = menu ? menu
                                : itemNamed(path.front(),
                                            Ku::ToolbarManager::get()->toolbarById(toolbar)->items());
                EXPECT_TRUE(menu);
            }
            // Follows the menus. Further names in the path are those of lists, or of pages in dialogs.
            for (; menu && !menu->items.empty() && path.size() > 1; path.removeFirst()) {
                menu = itemNamed(path.at(1), menu->items);
                EXPECT_TRUE(menu) << path.at(1).toStdString();
            }
            // Checks what the loop has left over. For a path of two names that are both found, the
            // first is removed and the second remains, so it is also looked up as a text. If a
            // name isn't found in its menu, the item is null and the descent ends there.
            for (const QString& name : path)
                EXPECT_TRUE(isText(name)) << name.toStdString();
        }
    }
    // Makes sure that the manual's folder was read and the pattern still fits, since a run without
    // any names would pass otherwise.
    EXPECT_GT(names, 100);
}

TEST_F(Help, explains_the_command_under_the_pointer_only_while_it_is_there) {
    // Delivers the event straight to the button, so the result doesn't depend on where the real
    // pointer is. The recorded addresses are not cleared between calls, hence the look at the last
    // one.
    const auto documentationAfter = [this](const char* button, QEvent::Type type) {
        QEnterEvent enter({}, {}, {});
        QEvent leave(QEvent::Leave);
        QCoreApplication::sendEvent(widget<QToolButton>(button), type == QEvent::Enter ? &enter : &leave);
        start(L"LearningAndTutorialsCommand");
        return topicAt(opened.back());
    };
    EXPECT_EQ(documentationAfter("PanCommand", QEvent::Enter), "views");
    EXPECT_THAT(opened.back(), testing::EndsWith("/?contextId=LP-STEPS-PanCommand"));
    // After the pointer has left, the same command must open the general page again. The command
    // from before must not be remembered.
    EXPECT_EQ(documentationAfter("PanCommand", QEvent::Leave), "index");
    // The help menu's own button is no subject for an explanation, so pointing at it on the way to
    // the command gives the start page.
    EXPECT_EQ(documentationAfter("HelpGroupCommand", QEvent::Enter), "index");
}

TEST_F(Help, a_walkthrough_points_at_the_controls_that_are_there_and_starts_by_itself_once) {
    auto* const walkthroughs = Ku::WalkthroughMgr::get();
    // Reading the titles also ends the tour. A second call without a new start returns an empty
    // list, so an empty result means that no tour has begun since the last call. The object names
    // must be spelled exactly as the dialog spells them.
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
    // A language code without texts of its own must not prevent the tour, which then appears in
    // English. The order of the titles is left open, as the labels are found by searching the
    // dialog's children.
    walkthroughs->startForEnvironment({}, false, L"xx-XX");
    EXPECT_THAT(steps(), testing::UnorderedElementsAre("Your projects", "Save", "Workspaces",
                                                       "What the design is made of", "Look around",
                                                       "How it looks", "Help"));
    // This start is refused because the tour has been shown before; the different language doesn't
    // make it a new one. The command below is the user's own wish and shows the seven steps again.
    walkthroughs->startForEnvironment({}, false, L"en-US");
    EXPECT_THAT(steps(), IsEmpty());
    start(L"WalkthroughCommand");
    EXPECT_EQ(steps().size(), 7);
    start(L"ProductTourGuideCommand");
    EXPECT_THAT(steps(), testing::Contains("The assistant"));
    // The name of a configuration must not lead out of its folder, even where a file of that name
    // exists.
    EXPECT_FALSE(Ku::WalkthroughMgr::configuration(L"../../Guide/insights"));
}

TEST_F(Help, a_walkthrough_ends_when_its_controls_move_or_go) {
    // Each of these moves, replaces or hides the controls that the tour points at. They run in one
    // session and build on each other, with the switch to the home view last because it takes the
    // design's window away.
    const std::function<void()> changes[] = {
        [] { Ku::Utility::UI::topLevelWidget()->resize(900, 600); },
        [] {
            Ku::SessionMgr::get()->activeAssetSession()->activateEnvironment(
                Ku::EnvironmentDefinitionMgr::get()->find(L"VeltraRenderEnvironment"));
        },
        [] { start(L"ShowVeltraHomeCmd"); }};
    for (const auto& change : changes) {
        start(L"WalkthroughCommand");
        // Proves that the tour is there before the change. Otherwise a tour that never started
        // would look like one that ended as it should.
        EXPECT_TRUE(widget<QDialog>("coachMarks"));
        change();
        Tests::waitUntil([] { return !widget<QDialog>("coachMarks"); });
    }
}

}  // namespace
