/*
 * Answers the questions of a helper for cloud documents from a script and checks both the decision
 * it returns and the words the user would have read. Text reaches the string shown by two routes:
 * a message box appends its title and text, while a blocking dialog replaces the string with its
 * label. A test therefore queues the answer first, calls the helper, and reads shown afterwards.
 * The last test calls static functions only and needs no fixture.
 */
#include "UI/Commands/Projects/Questions/AggregatorUIHelper.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/OS.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Cloud/WIPFileMetaData.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Documents/CloudBrowserUtilities.h"

#include <QtGui/QTextDocument>
#include <QtWidgets/QApplication>
#include <QtWidgets/QLabel>

using namespace Ks;
using namespace Ku;
using CloudBrowser::File;
using CloudBrowser::Folder;

namespace {

// The fixture is a QObject so that it can serve as an event filter, and an event site so that it
// hears about message boxes.
class Questions : public ::testing::Test, protected MessageBoxEventSite, private QObject {
protected:
    Questions() {
        MessageBoxEventSource::get()->subscribe(this);
        // A filter on the application sees the events of dialogs that the helper creates itself,
        // to which a test has no pointer.
        qApp->installEventFilter(this);
    }
    // The script is shared by the whole process, so clicks left over here would press buttons in
    // the next test.
    ~Questions() override { DialogScript::get()->clear(); }
    // The text is read at the show event, while the dialog still exists. Returning false lets the
    // event go on to the dialog.
    bool eventFilter(QObject* object, QEvent* event) override {
        if (event->type() == QEvent::Show && object->objectName() == "QTBlockingDialog")
            shown = object->findChild<QLabel*>("content_label")->text().toStdString();
        return false;
    }
    void messageBoxShown(MessageBoxEvent& event) override {
        // Text is appended, so two boxes in one call would both show up in a comparison. Events
        // with another timing are skipped, or the same box would be noted twice.
        if (event.timing() == Event::before)
            shown += ToHString(event.box->title() + L"|" + event.box->text());
    }
    /// Clicks a button in the next dialog about a blocked design.
    static void press(const wchar_t* button) { DialogScript::get()->add(button, L"click"); }
    // Clears old text and unused answers first, because messageBoxShown appends and a leftover
    // answer would be taken before the new one.
    void answer(const wchar_t* button) {
        shown.clear();
        ScriptedAnswers::get()->clear();
        ScriptedAnswers::get()->add(button);
    }
    static std::shared_ptr<File> file(const HString& name) {
        Store::Item item;
        item.name = name;
        return std::make_shared<File>(item);
    }

    Commands::AggregatorUIHelper helper;
    HString shown;
};

}  // namespace

TEST_F(Questions, DeletingIsConfirmedByItsButtonOnly) {
    struct Case {
        const char* items;
        const char* text;
    };
    // The first name contains markup and has to appear escaped. The title depends on the number of
    // items and on whether folders are among them.
    const Case cases[] = {
        {R"([{"name":"<i>A</i>"}])",
         "Delete document ?|Are you sure you want to delete <b> &lt;i&gt;A&lt;/i&gt; </b>?"},
        {R"([{"name":"A","isFolder":true}])", "Delete folder ?|Are you sure you want to delete <b> A </b>?"},
        {R"([{"name":"A"},{"name":"B"}])",
         "Delete documents ?|Are you sure you want to delete <b> selected documents </b>?"},
        {R"([{"name":"A","isFolder":true},{"name":"B"}])",
         "Delete documents and folders ?|Are you sure you want to delete <b> selected documents and folders "
         "</b>?"},
    };
    for (const Case& each : cases) {
        answer(L"Delete");
        EXPECT_TRUE(helper.confirmDelete(each.items, false));
        EXPECT_EQ(shown, each.text);
        answer(L"Cancel");
        EXPECT_FALSE(helper.confirmDelete(each.items, false));
        // Cancel has used up the only queued answer, so this box is closed without one.
        shown.clear();
        EXPECT_FALSE(helper.confirmDelete(each.items, false))
            << "a message box that was closed without a button must not count as consent";
        shown.clear();
        EXPECT_TRUE(helper.confirmDelete(each.items, true));
        EXPECT_EQ(shown, "") << "the user has already confirmed, so there must be no question";
    }
    // With nothing that can be named there is nothing to delete, and even an earlier confirmation
    // must not turn that into consent.
    for (const char* nothing : {"", "[]", "{}", "[{}]"})
        EXPECT_FALSE(helper.confirmDelete(nothing, true)) << nothing;
    Settings::get()->removeOverrides();
    Ks::Utility::RecycleBin::enabled.set(false);
    answer(L"Delete");
    helper.confirmDelete(R"([{"name":"A"}])", false);
    EXPECT_NE(shown.find("delete permanently"), HString::npos);
    Settings::get()->removeOverrides();
}

TEST_F(Questions, TheTrashTellsWhatIsAffected) {
    struct Case {
        int references;
        std::size_t files, folders;
        const char* part;
    };
    // A count of -1 stands for references that are not known, hence "may be". Files and folders
    // are added up: 2 and 1 give "3 designs and folders".
    const Case cases[] = {
        {-1, 1, 0, "may be referenced"},
        {0, 1, 0, "move <b>A</b> to Trash"},
        {1, 1, 0, "is being referenced"},
        {0, 2, 0, "these <b>2 designs</b>"},
        {0, 2, 1, "these <b>3 designs and folders</b>"},
        {0, 0, 2, "these <b>2 folders</b>"},
    };
    for (const Case& each : cases) {
        answer(L"Move to Trash");
        // The count and the pointer in braces make a list that repeats one file, which is enough
        // because only the number matters beyond the first name.
        EXPECT_TRUE(helper.confirmMoveToTrash(each.references, {each.files, file("A")},
                                              {each.folders, std::make_shared<Folder>(Store::Folder())}));
        EXPECT_NE(shown.find(each.part), HString::npos) << shown;
        EXPECT_NE(shown.find("can be restored later"), HString::npos);
        answer(L"Cancel");
        EXPECT_FALSE(helper.confirmMoveToTrash(each.references, {each.files, file("A")}, {}));
    }
    EXPECT_FALSE(helper.confirmMoveToTrash(0, {}, {}));
}

TEST_F(Questions, ABlockedWorkflowOffersTheWayOut) {
    // Both flags are results of the dialog and are kept between calls, so each call has to
    // overwrite what the one before has left.
    bool overview = true, act = false;
    const auto ask = [&](const std::vector<IString>& inaccessible, const std::vector<IString>& archived,
                         int deleted, bool joinable) {
        helper.showBlockDialogWithRequestAccess(1, 1, inaccessible, archived, deleted, {}, joinable, overview,
                                                act, {});
    };
    press(L"requestBtn");
    ask({L"R&D"}, {L"Old"}, 0, false);
    EXPECT_TRUE(act);
    EXPECT_FALSE(overview);
    EXPECT_NE(shown.find("R&amp;D"), HString::npos);
    press(L"joinProjBtn");
    ask({L"R&D"}, {}, 0, true);
    EXPECT_TRUE(act);
    for (const wchar_t* way : {L"cancelBtn", L"closeBtn"}) {
        press(way);
        ask({L"R&D"}, {}, 0, true);
        EXPECT_FALSE(act);
    }
    press(L"cancelBtn");
    ask({}, {L"P1", L"P2"}, 0, false);
    EXPECT_FALSE(act);
    // The "<" at the end shows that no comma follows the last project.
    EXPECT_NE(shown.find("restore the archived project(s) : P1, P2<"), HString::npos);
    QTextDocument text;
    text.setHtml(QString::fromStdString(shown));
    EXPECT_TRUE(text.toHtml().contains("guid=HELP-ARCHIVED-PROJECTS\"")) << shown;
    press(L"cancelBtn");
    ask({L"R&D"}, {L"Old"}, 1, false);
    EXPECT_NE(shown.find("from a deleted project"), HString::npos);
}

TEST_F(Questions, ARefusedUploadLosesNothing) {
    // Only the first element spells out its type; the loop takes the type of the others from it.
    // The reason changes with what is known about the project.
    for (const auto& [name, project, why] :
         {std::tuple(L"Gears", L"", " to project \"Gears\" because of insufficient"),
          {L"Gears", L"gone", " to project \"Gears\". The project was deleted."},
          {L"", L"lost", ", because its project no longer exists"}}) {
        const WIPFileMetaData design(L"<Bracket>", name, project, L"/nowhere/Bracket.v3d");
        answer(L"Save As");
        EXPECT_FALSE(helper.showUploadPermissionDeniedDialog(design))
            << "the design can't be opened, so nothing can be saved";
        EXPECT_THAT(shown, testing::HasSubstr(HString("\"&lt;Bracket&gt;\" could not be uploaded") + why));
        EXPECT_THAT(shown, testing::HasSubstr("/nowhere/Bracket.v3d"))
            << "the message must contain the file's path";
    }
}

TEST_F(Questions, DesignsOfOtherProgramsAreUpdatedOnlyOnRequest) {
    bool learnMore = true;
    DialogScript::get()->add(L"gotit_btn", L"click");
    EXPECT_FALSE(helper.confirmManyformRecompute({L"<Gear>"}, learnMore));
    EXPECT_FALSE(learnMore);
    // Both clicks belong to one call: the second decides the result, and the first must still be
    // reported in learnMore.
    DialogScript::get()->add(L"learnmore_btn", L"click");
    DialogScript::get()->add(L"updateanyway_btn", L"click");
    EXPECT_TRUE(helper.confirmManyformRecompute({L"Gear"}, learnMore));
    EXPECT_TRUE(learnMore);
}

TEST_F(Questions, CommandStatesAndOptionsAreAnswered) {
    HString json = "before";
    EXPECT_FALSE(helper.getCommandState("NoSuchCommand", json));
    EXPECT_EQ(json, "before");
    IString value;
    EXPECT_TRUE(helper.getOptionValue("columns", value));
    EXPECT_EQ(value, L"");
    helper.setOptionValue("columns", L"name");
    helper.getOptionValue("columns", value);
    EXPECT_EQ(value, L"name");
}

TEST(CloudBrowserUtilities, ReadsTheFiltersOfDialogs) {
    using Commands::CloudBrowserUtilities;
    // Extensions are taken from the parentheses only, so a bare pattern yields nothing, just as
    // the pattern for all files does.
    EXPECT_EQ(CloudBrowserUtilities::getExtensions(L"Images (*.png *.jpg)"), "png;jpg");
    EXPECT_EQ(CloudBrowserUtilities::getExtensions(L"All files (*.*)"), "");
    EXPECT_EQ(CloudBrowserUtilities::getExtensions(L"*.png"), "");
    // 25 - 3 - 2 = 20.
    EXPECT_EQ(CloudBrowserUtilities::getValidDrawingsCount(25, 3, 2), 20);
}
