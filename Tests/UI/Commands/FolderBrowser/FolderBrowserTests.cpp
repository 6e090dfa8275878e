/*
 * Runs the folder browser as a shown dialog against the test fixture's service and compares what a
 * user would see: table rows, breadcrumbs, the message and the selected files. Picker builds the
 * widgets around the base class and opens up some of its members, so that tests can click, type
 * and read. Many results arrive asynchronously, so the tests act, wait with waitUntil for a
 * visible effect and then compare; where no wait stands in between, the result must be there as
 * soon as the call returns. Changes made directly through the service play the part of other
 * users, and its answers can be made slow or failing. The last two tests check text helpers and
 * the breadcrumb bar without the service.
 */
#include "UI/Commands/FolderBrowser/QTFolderBrowser.h"

#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Tests/UI/Commands/Support/ProjectTest.h"

#include <QtTest/QTest>
#include <QtWidgets/QLineEdit>

using namespace Ku;
using namespace Ks;

namespace {

/// A minimal dialog with a folder browser.
class Picker : public QTFolderBrowser {
public:
    // The base class's button pointers are filled before connectEvents and setupUI run, so both
    // find the buttons in place. Loading of projects starts last, when the dialog is already
    // visible.
    explicit Picker(bool samples = false, bool local = false, QTFolderBrowserInfo info = {})
        : QTFolderBrowser(nullptr, samples, local, info) {
        auto* column = new QVBoxLayout(this);
        auto* selector = new QWidget(this);
        column->addWidget(selector);
        setupPathSelector(selector);
        m_newFolderButton = new QPushButton("New Folder", this);
        m_newFolderButton->setObjectName("NewFolderButton");
        m_newProjectButton = new QPushButton("New Project", this);
        m_newProjectButton->setObjectName("NewProjectButton");
        m_saveButton = new QPushButton("Save", this);
        for (QPushButton* button : {m_newFolderButton, m_newProjectButton, m_saveButton})
            column->addWidget(button);
        connectEvents();
        setupUI();
        // The request for samples is made whatever the value of the samples argument.
        m_samples = CloudBrowser::Browser::get()->getSamplesAndLibrariesAsync();
        resize(800, 500);
        // Qt reports a child as visible only while its window is shown, so message() would return
        // an empty text without this call.
        show();
        initializeProjectList(false, false);
        updateNewProjectButtonState();
    }

    // Reads the names from top to bottom, so comparisons with the result also check the sort
    // order. Each row needs an item in column 0, since item() returns null for an empty cell.
    std::vector<std::string> rows() const {
        std::vector<std::string> names;
        for (int row = 0; row < m_folderTable->rowCount(); ++row)
            names.push_back(m_folderTable->item(row, 0)->text().toStdString());
        return names;
    }
    // A hidden label counts as no message, even if it still holds an earlier text.
    std::string message() const {
        const auto* label = findChild<QLabel*>("folderMessage");
        return label->isVisible() ? label->text().toStdString() : "";
    }
    QTPathControl* bar() const { return findChild<QTPathControl*>("breadcrumbBar"); }
    std::string crumbs() const { return bar()->labels().join(" > ").toStdString(); }
    /// The entries below a heading, or all entries if the dialog has no headings.
    QStandardItem* entries(const QString& heading = "Projects") const {
        const auto* model = qobject_cast<QStandardItemModel*>(m_projectTree->model());
        // findItems without flags looks at top-level items only, so a project below a heading is
        // never mistaken for the heading itself.
        const auto found = model->findItems(heading);
        return found.isEmpty() ? model->invisibleRootItem() : found.front();
    }
    // Emits the tree's signal directly, so the entry needs no screen position and need not be
    // scrolled into view. The first entry with the name wins. A missing name fails the test but
    // does not stop it.
    void click(const QString& project, const QString& heading = "Projects") {
        const QStandardItem* group = entries(heading);
        for (int row = 0; row < group->rowCount(); ++row) {
            if (group->child(row)->text() == project)
                return Q_EMIT m_projectTree->clicked(group->child(row)->index());
        }
        ADD_FAILURE() << "no entry " << project.toStdString();
    }
    // Returns -1 if no cell has exactly this text. The search covers the cells of all columns, not
    // just the names.
    int rowOf(const QString& name) const {
        const auto items = m_folderTable->findItems(name, Qt::MatchExactly);
        return items.isEmpty() ? -1 : items.front()->row();
    }
    // Calls the slot without a mouse event. A name that isn't listed is passed on as row -1.
    void openRow(const QString& name) { on_folderTable_cellDoubleClicked(rowOf(name), 0); }
    /// Types a name into the open editor.
    void type(const QString& name, const QString& editorName) {
        // Deletes closed editors first, as the event loop does in the running program.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        // Editors share an object name, so a closed one that still awaits deletion could be found
        // here in place of the open one.
        auto* editor = findChild<QLineEdit*>(editorName);
        // A failed assertion leaves only this helper; the calling test goes on.
        ASSERT_TRUE(editor);
        QTest::keyClicks(editor, name);
        QTest::keyClick(editor, Qt::Key_Return);
    }

    // Keeps just the latest selection, since each call replaces the one before.
    void onFileSelected(const Files& files) override { selected = files; }
    Files selected;

    using QTFolderBrowser::fillDataFromAsyncFirstRun;
    using QTFolderBrowser::getFolderHierarchyFromUrn;
    using QTFolderBrowser::isLoading;
    using QTFolderBrowser::isWaitingForCreation;
    using QTFolderBrowser::justCreatingProjectOrFolder;
    using QTFolderBrowser::m_folderTable;
    using QTFolderBrowser::m_newFolderButton;
    using QTFolderBrowser::m_newProjectButton;
    using QTFolderBrowser::m_projectTree;
    using QTFolderBrowser::on_folderTable_cellClicked;
    using QTFolderBrowser::on_sortingHeader_sectionClicked;
    using QTFolderBrowser::relativeTime;
    using QTFolderBrowser::repairString;
};

using FolderBrowserTest = Tests::ProjectTest;
using Names = std::vector<std::string>;

// Walks down by double click and by the Return key, then up by breadcrumb and by Backspace. The
// expected rows show the default order: the folder zeta comes first, then the files by name
// without regard to case, so alpha stands before Beta.
TEST_F(FolderBrowserTest, OpensProjectsAndFolders) {
    Picker picker;
    Tests::waitUntil([&] { return picker.entries()->rowCount() > 0; });
    picker.click("Bridge");
    Tests::waitUntil([&] { return !picker.rows().empty(); });
    EXPECT_EQ(picker.rows(), (Names{"zeta", "alpha", "Beta"}));
    EXPECT_EQ(picker.crumbs(), "Bridge");
    picker.openRow("zeta");
    // The row is looked up right after zeta was opened, without a wait, so the contents of zeta
    // must be listed by the time openRow returns.
    picker.m_folderTable->selectRow(picker.rowOf("inner"));
    QTest::keyClick(picker.m_folderTable, Qt::Key_Return);
    Tests::waitUntil([&] { return picker.rows() == Names{"deep"}; });
    EXPECT_EQ(picker.crumbs(), "Bridge > zeta > inner");
    // Crumbs count from 0, so in "Bridge > zeta > inner" index 1 is zeta, whose one entry is
    // inner.
    Q_EMIT picker.bar()->pathItemClicked(1);
    Tests::waitUntil([&] { return picker.rows() == Names{"inner"}; });
    // The Backspace key opens the parent folder.
    picker.m_folderTable->setFocus();
    QTest::keyClick(picker.m_folderTable, Qt::Key_Backspace);
    EXPECT_EQ(picker.crumbs(), "Bridge");

    picker.m_folderTable->selectRow(picker.rowOf("alpha"));
    picker.on_folderTable_cellClicked(picker.rowOf("alpha"), 0);
    ASSERT_EQ(picker.selected.size(), 1u);
    EXPECT_EQ(picker.selected[0]->name(), "alpha");
}

// Creates, renames and archives projects behind the dialog's back while a folder of the renamed
// project is open. The tree must follow, and the open folder must stay open with just its first
// crumb renamed.
TEST_F(FolderBrowserTest, TheListOfProjectsFollowsWhatOthersDo) {
    Picker picker;
    Tests::waitUntil([&] { return picker.entries()->rowCount() > 0; });
    picker.click("Bridge");
    picker.openRow("zeta");
    // Projects may stand below headings, hence the recursive match. It starts at the first row, so
    // it covers the whole tree, and it stops after one hit because only the presence of the name
    // matters.
    const auto lists = [&](const QString& name) {
        return !picker.m_projectTree->model()
                    ->match(picker.m_projectTree->model()->index(0, 0), Qt::DisplayRole, name, 1,
                            Qt::MatchExactly | Qt::MatchRecursive)
                    .isEmpty();
    };
    Store::Project tower;
    ASSERT_TRUE(service.createProject(project.hubId, "Tower", tower).isOk());
    ASSERT_TRUE(service.renameProject(project.id, "Dam").isOk());
    Tests::waitUntil([&] { return lists("Tower") && lists("Dam") && !lists("Bridge"); });
    // The list may already have the new names from the request that the dialog made when it was opened.
    Tests::waitUntil([&] { return picker.crumbs() == "Dam > zeta"; });
    ASSERT_TRUE(service.archiveProject(tower.id).isOk());
    Tests::waitUntil([&] { return !lists("Tower"); });
}

// Sorting by name is ascending at first, so one click on header 0 reverses the files from alpha,
// Beta to Beta, alpha. The folder zeta keeps the top row, also when sorting by column 1.
TEST_F(FolderBrowserTest, FoldersStandAboveFilesInEitherDirection) {
    Picker picker;
    Tests::waitUntil([&] { return picker.entries()->rowCount() > 0; });
    picker.click("Bridge");
    Tests::waitUntil([&] { return picker.rows().size() == 3; });
    picker.on_sortingHeader_sectionClicked(0);
    EXPECT_EQ(picker.rows(), (Names{"zeta", "Beta", "alpha"}));
    picker.on_sortingHeader_sectionClicked(1);
    EXPECT_EQ(picker.rows().front(), "zeta");
}

// Samples have a heading of their own and must not appear among the projects. Their place offers
// no new folders and hides column 1. Going back to a project afterwards must still work.
TEST_F(FolderBrowserTest, SamplesAreOfferedApart) {
    Picker picker(true);
    Tests::waitUntil([&] { return picker.entries("Samples")->rowCount() > 0; });
    for (int row = 0; row < picker.entries()->rowCount(); ++row)
        EXPECT_NE(picker.entries()->child(row)->text(), "Samples");
    picker.click("Samples", "Samples");
    Tests::waitUntil([&] { return picker.rowOf("Desk Lamp") >= 0; });
    EXPECT_FALSE(picker.m_newFolderButton->isEnabled());
    EXPECT_TRUE(picker.m_folderTable->isColumnHidden(1));
    picker.click("Bridge");
    Tests::waitUntil([&] { return picker.rowOf("alpha") >= 0; });
}

// Follows new folders and projects from the inline editor to the service and back. Each part waits
// until the dialog has finished the creation before it, because the buttons and rows are used
// again.
TEST_F(FolderBrowserTest, CreatesFoldersAndProjectsInPlace) {
    Picker picker;
    Tests::waitUntil([&] { return picker.entries()->rowCount() > 0; });
    picker.click("Bridge");
    Tests::waitUntil([&] { return picker.m_newFolderButton->isEnabled() && picker.rows().size() == 3; });
    picker.m_newFolderButton->click();
    picker.type("new one", "controlLineEditFolder");
    // The root folder held zeta alone, so two folders mean that the service has stored the new
    // one. The dialog may learn of it later, which is why a second wait follows.
    Tests::waitUntil([&] { return service.folders(project.rootFolderId).size() == 2; });
    Tests::waitUntil([&] { return !picker.justCreatingProjectOrFolder(); });
    EXPECT_EQ(picker.rows(), (Names{"new one", "zeta", "alpha", "Beta"}));

    // If the service refuses the new folder, the reason is logged and its row disappears.
    Tests::LoggedLines log;
    picker.m_newFolderButton->click();
    // The name zeta is already taken in this folder, so the service refuses it. The table then
    // returns from five rows to the four it had.
    picker.type("zeta", "controlLineEditFolder");
    Tests::waitUntil([&] { return picker.rows().size() == 4; });
    Tests::waitUntil(
        [&] { return log.lines().find("already a folder with this name") != std::string::npos; });

    // The user opens another folder and names a new one there. Meanwhile the answer about the first new
    // folder arrives.
    ASSERT_TRUE(service.answers("slow", 1000, "createFolder").isOk());
    picker.m_newFolderButton->click();
    picker.type("slow one", "controlLineEditFolder");
    Tests::waitUntil([&] { return picker.isWaitingForCreation(); });
    picker.openRow("zeta");
    // Proves that zeta is shown while the creation in the root folder is still unanswered. The
    // editor opened next therefore belongs to zeta.
    Tests::waitUntil([&] { return picker.rows() == Names{"inner"}; });
    picker.m_newFolderButton->click();
    Tests::waitUntil([&] { return service.folders(project.rootFolderId).size() == 3; });
    // The condition is never true, so this simply lets time pass with events running. The dialog
    // can thus receive the answer about "slow one" while the second editor is open.
    Ks::waitFor([] { return false; }, 200);
    // Finds its editor only if the late answer did not close it. The name must then end up in
    // zeta, beside inner, which makes two folders there.
    picker.type("other one", "controlLineEditFolder");
    Tests::waitUntil([&] { return service.folders(zeta.id).size() == 2; });
    ASSERT_TRUE(service.answers("good").isOk());

    const int projects = picker.entries()->rowCount();
    Tests::waitUntil(
        [&] { return picker.m_newProjectButton->isEnabled() && !picker.justCreatingProjectOrFolder(); });
    // The new project is listed at once, before the service has sent its list.
    ASSERT_TRUE(service.answers("slow", 30'000, "projects").isOk());
    picker.m_newProjectButton->click();
    picker.type("Tower", "controlLineEdit");
    // The list of projects is held back, so a higher count can only come from the entry that the
    // dialog adds itself.
    Tests::waitUntil([&] { return picker.entries()->rowCount() > projects; });
    Tests::waitUntil([&] { return picker.crumbs() == "Tower"; });
}

// A request that is slow or fails must end in a message and a way to try again, not in endless
// waiting. Late answers must not change what is shown by then.
TEST_F(FolderBrowserTest, ASlowOrFailingServiceNeverLeavesOneWaiting) {
    Picker picker;
    Tests::waitUntil([&] { return picker.entries()->rowCount() > 0; });
    // The dialog opens Bridge by itself. Waiting for that keeps this first load from mixing with
    // the failing one below.
    Tests::waitUntil([&] { return picker.crumbs() == "Bridge"; });
    ASSERT_TRUE(service.answers("failing").isOk());
    picker.click("Workshop");
    // Checked without a wait, because the notice must appear with the click itself.
    EXPECT_EQ(picker.message(), "One moment...");
    Tests::waitUntil([&] { return picker.message() == "Can't open right now. Please try again."; });
    ASSERT_TRUE(service.answers("good").isOk());
    picker.findChild<QPushButton*>("TryAgainButton")->click();
    Tests::waitUntil([&] { return picker.rows() == Names{"Fixtures", "Tools"}; });
    picker.click("Bridge");
    Tests::waitUntil([&] { return picker.rows().size() == 3; });

    // Answers for a closed dialog, or for a folder that is no longer shown, are ignored.
    ASSERT_TRUE(service.answers("slow", 50).isOk());
    auto closed = std::make_unique<Picker>();
    // Destroys the second dialog right after it has sent its requests, so their answers arrive
    // when it no longer exists.
    closed.reset();
    picker.openRow("zeta");
    // Goes back before the contents of zeta can be relied on. Had a late answer for zeta replaced
    // the rows, "inner" alone would be listed instead of three entries.
    Q_EMIT picker.bar()->pathItemClicked(0);
    Tests::waitUntil([&] { return picker.rows().size() == 3; });
    EXPECT_EQ(picker.crumbs(), "Bridge");
}

// Only requests for content fail here, so the renamed project still reaches the tree. The refresh
// must keep zeta as the chosen folder although it has no rows, or the retry would load another
// place.
TEST_F(FolderBrowserTest, AFolderThatCannotBeListedStaysTheChosenOneWhenProjectsChange) {
    Picker picker;
    Tests::waitUntil([&] { return picker.entries()->rowCount() > 0; });
    picker.click("Bridge");
    Tests::waitUntil([&] { return picker.rows().size() == 3; });
    ASSERT_TRUE(service.answers("failing", 0, "content").isOk());
    picker.openRow("zeta");
    Tests::waitUntil([&] { return picker.message() == "Can't open right now. Please try again."; });
    ASSERT_TRUE(service.renameProject(project.id, "Dam").isOk());
    Tests::waitUntil([&] { return picker.entries()->child(0)->text() == "Dam"; });
    ASSERT_TRUE(service.answers("good").isOk());
    picker.findChild<QPushButton*>("TryAgainButton")->click();
    Tests::waitUntil([&] { return picker.rows() == Names{"inner"}; });
    EXPECT_EQ(picker.crumbs(), "Dam > zeta");
}

// Browses local directories, which are listed during the call, so most steps need no wait. Also
// checks directories that vanish after they were listed and a project list that arrives late.
TEST_F(FolderBrowserTest, OpensDirectoriesOfThisComputer) {
    const auto root = Tests::newFolder();
    std::filesystem::create_directories(root / "sub.d" / "deeper");
    std::filesystem::create_directory(root / "gone");
    FileUtil::writeFile(root / "part.stl", "solid");
    // Appending an empty path adds a trailing separator, so the dialog receives the root as a
    // directory path.
    Picker picker(false, true, {Ks::ToIString(root / ""), L"My designs"});
    Tests::waitUntil([&] { return picker.rows().size() == 3; });
    std::filesystem::remove(root / "gone");
    // The directory was deleted after its row was made. The failed attempt must leave the row of
    // sub.d usable for the next line.
    picker.openRow("gone");
    picker.openRow("sub.d");
    EXPECT_EQ(picker.rows(), Names{"deeper"});
    EXPECT_EQ(picker.crumbs(), root.filename().string() + " > sub.d");
    // The service's list of projects arrives later, and must not replace the open folder.
    picker.fillDataFromAsyncFirstRun();
    EXPECT_EQ(picker.rows(), Names{"deeper"});
    Q_EMIT picker.bar()->pathItemClicked(0);
    // Of the three original entries, sub.d and part.stl remain, so going back reads the directory
    // anew.
    EXPECT_EQ(picker.rows().size(), 2u);
    picker.click("Bridge");
    picker.fillDataFromAsyncFirstRun();
    EXPECT_EQ(picker.crumbs(), "Bridge");
    std::filesystem::remove_all(root);
    picker.click("My designs", "Defaults");
    EXPECT_EQ(picker.message(), "Can't open right now. Please try again.");
    EXPECT_EQ(picker.crumbs(), "");
}

// The failure for Bridge arrives when a local folder is already open, and must neither show its
// message there nor clear the rows.
TEST_F(FolderBrowserTest, AFolderThatCannotBeLoadedDoesNotDisturbThePlaceThatIsOpenedNext) {
    const auto root = Tests::newFolder();
    FileUtil::writeFile(root / "part.stl", "solid");
    Picker picker(false, true, {Ks::ToIString(root / ""), L"My designs"});
    Tests::waitUntil([&] { return picker.rows() == Names{"part.stl"}; });
    ASSERT_TRUE(service.answers("failing", 0, "content").isOk());
    picker.click("Bridge");
    EXPECT_TRUE(picker.isLoading());
    picker.click("My designs", "Defaults");
    // Nothing visible should happen, so there is no effect to wait for; the time simply has to
    // pass before the checks mean anything.
    Ks::waitFor([] { return false; }, 300);
    EXPECT_EQ(picker.message(), "");
    EXPECT_EQ(picker.rows(), Names{"part.stl"});

    picker.click("Workshop");
    Tests::waitUntil([&] { return picker.message() == "Can't open right now. Please try again."; });
    EXPECT_FALSE(picker.isLoading()) << "a replayed recording would wait for this folder";
}

// The stored path must be set before the dialog is built, because the dialog looks for its
// starting place when it opens.
TEST_F(FolderBrowserTest, FindsTheLastPlaceAgain) {
    CloudBrowser::Browser::get()->setCurrentFolderPath({project.rootFolderId, zeta.id});
    Picker picker;
    Tests::waitUntil([&] { return picker.crumbs() == "Bridge > zeta"; });
    using Ids = std::vector<HString>;
    Ids whole{project.rootFolderId, zeta.id, inner.id}, broken{project.rootFolderId, inner.id};
    EXPECT_EQ(picker.getFolderHierarchyFromUrn(whole).size(), 3u);
    // inner lies in zeta, not directly in the root folder. The walk therefore stops after the
    // root, and one level is left of the two given.
    EXPECT_EQ(picker.getFolderHierarchyFromUrn(broken).size(), 1u);
}

// Times are in milliseconds and are rounded down: 1500 gives 1 second, and 3'599'000, which is 59
// minutes and 59 seconds, gives 59 minutes. A time in the future counts as now, and a full day
// yields no text. The values keep some distance from the next step, since the clock moves on
// between the calls.
TEST(FolderBrowserTexts, TimesAndNames) {
    const auto now = std::uint64_t(Store::now());
    EXPECT_EQ(Picker::relativeTime(now + 5000), " now");
    EXPECT_EQ(Picker::relativeTime(now - 1500), " 1 second ago");
    EXPECT_EQ(Picker::relativeTime(now - 3'599'000), " 59 minutes ago");
    EXPECT_EQ(Picker::relativeTime(now - 24 * 3'600'000), "");
    // In the raw string, two backslashes stand before the quote, and both must go.
    EXPECT_EQ(Picker::repairString(R"(a\\"b)"), R"(a"b)");
}

// Five labels don't fit into 150 pixels, so the middle ones give way to an ellipsis. A click there
// opens index 3, "Third folder", the nearest hidden parent of the last entry. A click at x = 3,
// left of the first label, reports nothing.
TEST(PathControl, ShortensItsMiddle) {
    QTPathControl bar;
    bar.setAppearance(Qt::white, Qt::black, Qt::gray, 0, 10, -1);
    bar.setPathLabels({"Project", "First folder", "Second folder", "Third folder", "Last"});
    bar.resize(150, 36);
    // Paints the bar although it is never shown, so its layout is up to date before the clicks.
    bar.grab();
    std::vector<int> clicked;
    QObject::connect(&bar, &QTPathControl::pathItemClicked, [&](int index) { clicked.push_back(index); });
    const QFontMetrics metrics = bar.fontMetrics();
    // Measured with the bar's own font, so the position holds whatever font the computer has.
    const int ellipsis = 10 + metrics.horizontalAdvance("Project") + 6 + 5 + 8;
    for (const int x : {12, ellipsis, 3})
        QTest::mouseClick(&bar, Qt::LeftButton, {}, {x, 18});
    EXPECT_EQ(clicked, (std::vector<int>{0, 3}));
}

}  // namespace
