/*
 * Sends files to a cloud project through the upload dialog, the upload command and the job list,
 * and then asks the service what has arrived. The dialog tests drop files and read the message,
 * the rows and the buttons. The others mostly use upload() where the result is read next, and
 * start() where something has to happen while files are still on their way: the connection is cut,
 * the disk fills up, a folder is deleted or a colleague holds a lock. After start(),
 * waitForUploads() has to come before the final comparison. Connection, service answers, jobs and
 * notices are state of the whole process, so the order of these calls matters.
 */
#include "Platform/Base/Base64.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/Imports.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/Rows.h"
#include "Platform/Data/Cloud/TranscriptObject.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/Translator.h"
#include "Platform/Data/Documents/Triangles.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/Support/ChangedFile.h"
#include "Tests/Support/EndedReaders.h"
#include "Tests/Support/FullDisk.h"
#include "Tests/Support/HeldUploads.h"
#include "Tests/UI/Commands/Projects/Upload/Uploads.h"
#include "UI/Client/Cloud/TransferDialogs.h"
#include "UI/Commands/Application/Exit/ExitApplicationCommand.h"
#include "UI/Commands/Documents/Open/CyclonOpenAttachment.h"
#include "UI/Commands/Projects/Jobs/QTJobManagerDlg.h"
#include "UI/Commands/Projects/Upload/QTUploadFileOptions.h"
#include "UI/Commands/Projects/Upload/TranslationOptions.h"

#include <QtCore/QMimeData>
#include <QtCore/QTimer>
#include <QtGui/QDropEvent>
#include <QtTest/QTest>
#include <QtWidgets/QApplication>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QListWidget>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QTableWidget>

#include <linux/capability.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <fstream>
#include <ranges>

using namespace Ks;
using Ku::QTUploadFileOptions;
using Ku::UploadFileKind;
using Ku::UploadFileTypes;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// The bare type stands for a design. Tests append "brd" or "doc" to it to get the types of boards
// and drawings.
constexpr wchar_t designType[] = L"application/vnd.varnholt.veltra";

// A number at the end is a version only if a known extension stands before it: "part.PRT.3" gives
// the type "prt" and version 3, while the 7 of "model.7" is itself the type. 99999999999 doesn't
// fit into an int, so it counts as a type too. A name that begins with its only dot is shown
// whole, since nothing would be left of it.
TEST(UploadFileTypes, NamesSayWhatFilesAre) {
    const struct {
        const wchar_t *name, *shown, *type;
        int version;
        UploadFileKind kind;
    } cases[] = {{L"part.PRT.3", L"part", L"prt", 3, UploadFileKind::assembly},
                 {L"model.7", L"model", L"7", 0, UploadFileKind::other},
                 {L"a.b.STEP", L"a.b", L"step", 0, UploadFileKind::part},
                 {L".project", L".project", L"project", 0, UploadFileKind::other},
                 {L"Makefile", L"Makefile", L"", 0, UploadFileKind::other},
                 {L"a.prt.99999999999", L"a.prt", L"99999999999", 0, UploadFileKind::other},
                 {L"x.zpt", L"x", L"zpt", 0, UploadFileKind::nonDestructive},
                 {L"x.v2d", L"x", L"v2d", 0, UploadFileKind::other},
                 {L"x.v3d", L"x", L"v3d", 0, UploadFileKind::native}};
    for (const auto& each : cases) {
        const Ku::UploadFile file = UploadFileTypes().classifyFile(IString(L"/nowhere/") + each.name);
        EXPECT_EQ(std::tuple(file.displayName, file.fileType, file.version, file.kind),
                  std::tuple(each.shown, each.type, each.version, each.kind));
    }
    // Sizes are rounded down within the largest unit that fits. 1048575 is one byte less than 1024
    // * 1024, so it is still 1023 kB and not 1024 kB.
    EXPECT_EQ(Ku::sizeText(1023), L"1023 B");
    EXPECT_EQ(Ku::sizeText(1048575), L"1023 kB");
    EXPECT_EQ(Ku::sizeText(5ull << 30), L"5 GB");
}

TEST(UploadFileTypes, AnItemDecidesWhatItsNextVersionMayBe) {
    // The file is classified first because isUploadable judges the classified file and not its
    // name.
    const auto takes = [](const UploadFileTypes& types, const wchar_t* name) {
        return types.isUploadable(types.classifyFile(name));
    };
    // The default types belong to a new upload. With true as the first argument the file is to
    // become the next version of an item, and the item's type limits what is accepted.
    const UploadFileTypes any, board(true, IString(designType) + L"brd"),
        drawing(true, IString(designType) + L"doc");
    EXPECT_TRUE(takes(any, L"notes.txt") && takes(board, L"a.vbrd"));
    // System and temporary files are refused even where any type is welcome, whatever the case of
    // their letters. A design can't follow a board or a drawing.
    EXPECT_FALSE(takes(any, L"THUMBS.DB") || takes(any, L"notes._") || takes(board, L"a.v3d") ||
                 takes(drawing, L"a.v3d"));
    // The second text is the extension of the item's present file. It becomes the first filter,
    // and the item's general type "*" adds the one for all files.
    EXPECT_EQ(UploadFileTypes(true, L"*", L"step").fileFilter(), L"step files (*.step);;All Files (*.*)");
    EXPECT_TRUE(UploadFileTypes(true, designType).fileFilter().starts_with(L"Design Files"));
}

// Keeps the dialog of the latest show() so that the helpers below can look up its widgets by their
// object names.
class UploadDialog : public Tests::Uploads {
protected:
    // Every call makes a new dialog, so no choice from an earlier set of files carries over. The
    // files are created on disk before they are dropped, since the dialog gets real paths.
    void show(std::initializer_list<const char*> names, const UploadFileTypes& types = UploadFileTypes()) {
        dialog = QTUploadFileOptions::create({.types = types, .start = {.folderId = inbox.id}});
        dialog->show();
        Ku::FileDialog::Filenames paths;
        for (const char* name : names)
            paths.push_back(ToIString(file(name)));
        dialog->dragDrop(paths);
    }
    template <class Widget>
    Widget* find(const char* name) const {
        return dialog->findChild<Widget*>(name);
    }
    HString message() const { return find<QLabel>("tableHeaderLabel")->text().toStdString(); }
    // This is an action and not just a question: the button is clicked, and an accepted upload
    // ends the dialog. Read the message before calling it.
    bool uploads() const {
        find<QPushButton>("uploadButton")->click();
        return !dialog->isCancelled();
    }

    std::shared_ptr<QTUploadFileOptions> dialog;
};

TEST_F(UploadDialog, InvitesAUserWithoutATeamWhoUploadsForeignParts) {
    // That no invitation appears can be shown only by waiting, so the refusing cases spend a short
    // time. The case that must succeed gets up to 20 seconds.
    const auto invites = [&](const char* name, int patience) {
        show({name});
        return waitFor([&] { return find<QWidget>("HubWidgetDescription")->isVisible(); }, patience);
    };
    // Two conditions have to meet. Here the part comes from another program but the user has a
    // team; below, the user has none but the file is a plain mesh. Only the third call combines
    // both.
    EXPECT_FALSE(invites("Shaft.sldprt", 1500));
    Tests::run(L"Service.Hubs personal");
    EXPECT_FALSE(invites("Shaft.stl", 1500));
    ASSERT_TRUE(invites("Shaft.sldprt", 20000));
    const Tests::LoggedLines log;
    auto* const invitation = find<QWidget>("hubOnboardingWidget");
    // Clicks with the right button must leave the dialog open. The left one gives up the upload,
    // closes the dialog and leads to the page whose title the log has to contain.
    QTest::mouseClick(find<QWidget>("HubWidgetDescription"), Qt::RightButton);
    QTest::mouseClick(invitation, Qt::RightButton, {}, QPoint(4, 4));
    EXPECT_TRUE(dialog->isVisible());
    QTest::mouseClick(invitation, Qt::LeftButton, {}, QPoint(4, 4));
    EXPECT_FALSE(dialog->isVisible());
    EXPECT_TRUE(dialog->isCancelled());
    Tests::waitUntil([&] { return log.lines().find("Welcome to Veltra Team") != HString::npos; });
}

TEST_F(UploadDialog, SaysWhatKeepsTheFilesFromGoing) {
    const UploadFileTypes any, design(true, designType), plain(true, L"*", L"step");
    // 247 letters and ".stl" make a name of 251 characters.
    const HString longName = HString(247, 'x') + ".stl";
    const auto check = [this](std::initializer_list<const char*> names, const UploadFileTypes& types,
                              const HString& says, bool goes) {
        SCOPED_TRACE(*names.begin());
        show(names, types);
        // An empty expectation compares the whole message, so it means that there is no message at
        // all. Any other is compared as a beginning, because details may follow it.
        EXPECT_EQ(message().substr(0, says.empty() ? HString::npos : says.size()), says);
        // The click comes last, since it closes the dialog when the upload is accepted.
        EXPECT_EQ(uploads(), goes);
    };
    check({"a.asm"}, any, "Please select required reference parts", false);
    check({"a.prt"}, any, "", true);
    // Both extensions can belong to an assembly, so the user has to choose. In the next line
    // ".asm" can't be anything else, and the choice is made without him.
    check({"a.prt", "b.neu"}, any, "Identify one top-level assembly file", false);
    check({"b.prt", "a.asm"}, any, "Assembly a.asm will be uploaded", true);
    check({"a.sldasm", "b.sldprt"}, any, "Assembly a.sldasm will be uploaded", true);
    // Numbered states of one file count as a single assembly and raise no question about the top
    // one.
    check({"a.neu.1", "a.neu", "a.neu.2"}, any, "Assembly a.neu will be uploaded", true);
    check({"a.v3d", "b.step"}, design, "Please select a single design.", false);
    check({"a.step", "b.step"}, design, "Identify one part file", false);
    check({"a.STP"}, plain, "The selected file type is different than the original. Please use the STEP",
          false);
    check({"a.Step"}, plain, "", true);
    check({"a.asm", "b.prt"}, UploadFileTypes(true, L"*", L"asm"), "Assembly a.asm will be uploaded", true);
    // Both are files of assemblies and parts, but the item holds an "asm" file, and the next
    // version must keep that type.
    check({"a.sldasm", "b.par"}, UploadFileTypes(true, L"*", L"asm"), "The selected file type is", false);
    check({"a.txt", "b.txt"}, UploadFileTypes(true, L"*", L"txt"), "Please select a single file.", false);
    check({longName.c_str()}, any, "The following file name(s) are too long", false);
    check({"a\tb.txt"}, any, "The highlighted files have invalid characters", false);
    // The Return key must upload as the button does, from whichever widget has the focus after the
    // drop.
    show({"a.txt"});
    QTest::keyClick(dialog->focusWidget(), Qt::Key_Return);
    EXPECT_FALSE(dialog->isCancelled());
}

TEST_F(UploadDialog, TheUserChoosesTheTopAssemblyOrSaysThatThereIsNone) {
    show({"b.prt", "a.prt", "notes.txt"});
    auto* const partsOnly = find<QCheckBox>("partsOnlyCheckbox");
    EXPECT_EQ(partsOnly->text(), ".PRT files are not assembly files");
    find<QAbstractButton>("top b.prt")->click();
    // The list is ordered by name and not by the order of dropping, so "b.prt" is its second
    // element.
    EXPECT_TRUE(std::next(dialog->getUploadFiles().begin())->isTopLevel);
    partsOnly->click();
    EXPECT_EQ(message(), "");
    // Ticking the box turns both ".prt" files from possible assemblies into parts, which also
    // settles the question in the message. The text file keeps its kind.
    EXPECT_EQ(std::ranges::count(dialog->getUploadFiles(), UploadFileKind::part, &Ku::UploadFile::kind), 2);

    // After the rows are sorted, each button still belongs to the same file.
    auto* const table = find<QTableWidget>("filesTable");
    // The button is fetched before sorting, when row 0 still shows "a.prt". If a button remembered
    // its row instead of its file, the click after sorting would remove another one.
    auto* const removeA = qobject_cast<QPushButton*>(table->cellWidget(0, 5));
    table->sortByColumn(1, Qt::DescendingOrder);
    removeA->click();
    // The list follows the order of the table, which now descends: "notes.txt" comes first and
    // "b.prt" last.
    EXPECT_EQ(dialog->getUploadFiles().back().fileName, L"b.prt");
    EXPECT_EQ(table->rowCount(), 2);
}

TEST_F(UploadDialog, MarksALongNameOnlyWhileItNamesTheDesign) {
    const HString longName = HString(247, 'x') + ".sldasm";
    show({longName.c_str(), "a.sldasm", "b.sldprt"});
    // Counts the rows whose name has a colour of its own. An ordinary row has no data for this
    // role.
    const auto marked = [this] {
        const auto* const table = find<QTableWidget>("filesTable");
        int rows = 0;
        for (int row = 0; row < table->rowCount(); ++row)
            rows += table->item(row, 1)->data(Qt::ForegroundRole).isValid();
        return rows;
    };
    // As the top assembly, this file would give the design its name of 254 characters, which is
    // too long. Once another file is on top, the long name matters no more.
    find<QAbstractButton>(("top " + longName).c_str())->click();
    EXPECT_EQ(marked(), 1);
    find<QAbstractButton>("top a.sldasm")->click();
    EXPECT_EQ(marked(), 0);
}

TEST_F(UploadDialog, TakesADroppedFolderUpToAThousandFiles) {
    // Spreads exactly 1000 empty files over seven folders with a level between them, so the drop
    // must descend through folders to reach the limit.
    for (int i = 0; i < 1000; ++i) {
        create_directories(local / std::to_string(i % 7) / "inner");
        std::ofstream(local / std::to_string(i % 7) / "inner" / (std::to_string(i) + ".txt"));
    }
    // Neither the file in the hidden folder nor the link that leads back to the top may add to the
    // count. Following that link would also never come to an end.
    file(".hidden/secret.txt");
    create_directory_symlink(local, local / "loop");
    const auto drop = [this] {
        show({});
        QMimeData data;
        // The web address can't be uploaded and must be passed over without spoiling the drop of
        // the local folder beside it.
        data.setUrls({QUrl("https://example.com/a.stl"), QUrl::fromLocalFile(toQString(local.string()))});
        // Moving is offered and the Shift key asks for it. With a move as the answer, the source
        // of the drag could delete the user's files afterwards.
        QDragEnterEvent enter({1, 1}, Qt::MoveAction | Qt::CopyAction, &data, Qt::LeftButton,
                              Qt::ShiftModifier);
        QDropEvent event({1, 1}, Qt::MoveAction | Qt::CopyAction, &data, Qt::LeftButton, Qt::ShiftModifier);
        QApplication::sendEvent(find<QLabel>("dragZone"), &enter);
        QApplication::sendEvent(find<QLabel>("dragZone"), &event);
        for (const QDropEvent* each : {static_cast<QDropEvent*>(&enter), &event})
            EXPECT_EQ(each->dropAction(), Qt::CopyAction)
                << "the drop must copy the files, not move them away from the user's folder";
        // The dropped files reach the list only when pending events are handled.
        QApplication::processEvents();
        return dialog->getUploadFiles().size();
    };
    EXPECT_EQ(drop(), 1000u);
    // A row gets its button when it comes into view.
    auto* const table = find<QTableWidget>("filesTable");
    table->scrollToBottom();
    // The button to remove a file is in the last column, and row 999 is the last of the 1000.
    auto* const remove = qobject_cast<QPushButton*>(table->cellWidget(999, table->columnCount() - 1));
    ASSERT_TRUE(remove);
    EXPECT_EQ(remove->accessibleName(), "Remove " + table->item(999, 1)->text());
    remove->click();
    EXPECT_EQ(dialog->getUploadFiles().size(), 999u);
    // With 1001 files the whole drop is refused. Taking the first 1000 would leave the user
    // guessing which one was left out.
    file("one more.txt");
    const Tests::LoggedLines log;
    EXPECT_EQ(drop(), 0u);
    EXPECT_THAT(log.lines(), HasSubstr("more than 1000 files"));
}

/// While this object exists, the administrator may not read more files than other users.
class OrdinaryUser {
public:
    // Root ignores file permissions, so a test about unreadable files would prove nothing when run
    // as root. Two capabilities are taken from the effective set only; they stay in the permitted
    // set, and so the destructor can raise them again.
    OrdinaryUser() {
        syscall(SYS_capget, &header_, former_);
        auto reduced = std::to_array(former_);
        // Both capabilities have numbers below 32, so their bits are in the first of the two data
        // blocks.
        reduced[0].effective &= ~(1u << CAP_DAC_OVERRIDE | 1u << CAP_DAC_READ_SEARCH);
        syscall(SYS_capset, &header_, reduced.data());
    }
    ~OrdinaryUser() { syscall(SYS_capset, &header_, former_); }

private:
    // The 0 means the calling thread. Other threads keep their rights, so this covers only files
    // that are read on the thread that created the object.
    __user_cap_header_struct header_{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct former_[_LINUX_CAPABILITY_U32S_3] = {};
};

TEST_F(UploadDialog, NamesWhatCanNotBeReadInAFolder) {
    using std::filesystem::perms;
    file("disk/open.txt");
    permissions(file("disk/secret.txt"), perms::none);
    file("disk/closed/lost.txt");
    permissions(local / "disk/closed", perms::none);
    // The byte FC is "ü" in Latin-1 but isn't valid UTF-8. The log has to show the name in
    // readable form all the same.
    file("disk/old/M\xfctze.txt");
    // A link to a file outside the folder is followed, so its target is uploaded. The two links
    // after it lead back to the top and to nothing, and are left out.
    create_symlink(file("Far.txt"), local / "disk/Near.txt");
    create_directory_symlink(local, local / "disk/circle");
    create_symlink(local / "gone", local / "disk/nowhere.txt");
    // Opening a pipe for reading would block until somebody writes to it, so it has to be
    // recognised by its type.
    EXPECT_EQ(mkfifo((local / "disk/pipe").c_str(), S_IRUSR | S_IWUSR), 0);
    show({});
    const Tests::LoggedLines log;
    {
        // The rights are reduced just for the drop, because the surrounding test still has to
        // change and remove these files.
        const OrdinaryUser user;
        dialog->dragDrop({ToIString(local / "disk")});
    }
    // Without its permissions restored, the folder could not be emptied by an ordinary user after
    // the test.
    permissions(local / "disk/closed", perms::owner_all);
    EXPECT_EQ(dialog->getUploadFiles().size(), 2u) << "the open file, and the one behind a link";
    for (const char* leftOut : {"/disk/secret.txt", "/disk/closed", "/disk/old/Mütze.txt", "/disk/circle",
                                "/disk/nowhere.txt", "/disk/pipe"})
        EXPECT_THAT(log.lines(), HasSubstr(leftOut));
    remove_all(local / "disk/old");  // Qt can't remove a file with such a name
}

TEST_F(UploadDialog, AReadOnlyDestinationDisablesUpload) {
    const auto projects = service.projects(service.hubs().at(0).id);
    // The sample project serves as a destination in which the user may read but not write.
    inbox.id = std::ranges::find_if(projects, &Store::Project::isSample)->rootFolderId;
    show({"a.txt"});
    EXPECT_FALSE(uploads());
    EXPECT_TRUE(find<QLabel>("locationWarning")->isVisible());
    EXPECT_THAT(find<QPushButton>("uploadButton")->toolTip().toStdString(), HasSubstr("permission"));
    // The rule must hold without the dialog's button as well, so the upload itself is tried too.
    EXPECT_TRUE(start({local / "a.txt"}).isError());

    // Both answers are queued before the click, since choosing a location opens a dialog that
    // waits for them.
    Ku::DialogScript::get()->add(L"projectTree", ToIString(ownProject().name));
    click({L"SaveButton"});
    find<QPushButton>("changeLocationButton")->click();
    EXPECT_FALSE(find<QLabel>("locationWarning")->isVisible());
    EXPECT_TRUE(uploads());
    // Choosing a project without a folder makes its root folder the destination.
    EXPECT_EQ(JSONNode(dialog->getMergedProjectJson())["rootFolder"]["fd"].asHString(), home);
}

TEST_F(UploadDialog, BecomesUsableWhenTheProjectsArrive) {
    int projects = 0;
    // Makes the service answer questions about projects in the given way, forgets the current
    // folder and opens a project with a new number. The destination therefore has to be asked for
    // again, and the answer decides when the dialog can be used.
    const auto forgetProjects = [&](const HString& answers) {
        run("Store.Answers " + answers + " projects");
        CloudBrowser::Browser::get()->setCurrentFolderPath({});
        run("Store.OpenProject New" + std::to_string(++projects));
    };
    const auto reason = [&] { return find<QPushButton>("uploadButton")->toolTip().toStdString(); };
    const Path notes = file("Notes.txt");
    // Without a folder of its own the dialog depends on the current project, which is still
    // unknown at first.
    inbox.id.clear();
    forgetProjects("slow 500");
    show({"Notes.txt"});
    EXPECT_FALSE(uploads());
    EXPECT_EQ(reason(), "One moment...");
    Tests::waitUntil([&] { return find<QPushButton>("uploadButton")->isEnabled(); });
    EXPECT_TRUE(find<QLabel>("noProjectLabel")->isHidden());
    EXPECT_TRUE(uploads());

    // A command has no button that could wait for the projects, so it has to wait for them itself.
    forgetProjects("slow 500");
    run("Commands.Start UploadCommand path string::" + notes.string());
    waitForUploads();
    EXPECT_THAT(names(home), testing::Contains("Notes"));

    // If the projects can't be loaded, the tooltip must give the reason instead of asking for
    // patience for ever. The command has to fail with the same reason.
    forgetProjects("failing 0");
    show({"Notes.txt"});
    Tests::waitUntil([&] { return reason().find("service") != HString::npos; });
    EXPECT_THAT(ToHString(attempt("Commands.Start UploadCommand path string::" + notes.string()).message),
                HasSubstr("service"));
    run("Store.Answers good");
}

using Upload = Tests::Uploads;

TEST_F(Upload, GetsItsPictureLaterWhenTheProgramHadEndedBefore) {
    // Two kinds of design are tried: one translated from a mesh, and one that only refers to
    // another design, so its own content doesn't hold what the picture shows.
    upload({sample("Wedge.stl")});
    Document* const post = design("Post");
    addBody(post, L"High", 5);
    save(post);
    design("Frame", {post});
    for (const Store::Item& whole : {item("Wedge", inbox.id), item("Frame", home)}) {
        const auto picture = [&](const HString& version) {
            Tests::waitUntil([&] { return !service.thumbnail(version).empty(); });
            return FileUtil::readTextFile(service.thumbnail(version));
        };
        // Storing the content directly through the service skips the program's own steps after an
        // upload. The version looks as if the program had ended before it could draw.
        Store::Version created;
        ASSERT_TRUE(service
                        .addVersion({.folderId = inbox.id,
                                     .name = whole.name + " without",
                                     .extension = "v3d",
                                     .file = service.content(whole.tipVersionId())},
                                    created)
                        .isOk());
        ASSERT_TRUE(service.thumbnail(created.id).empty());
        // Asking for pictures is what makes the program notice that one is lacking. The result
        // must equal the picture of the ordinary upload byte for byte.
        CloudBrowser::Aggregator::get()->openTicket("get_thumbnails", "{\"ids\": [\"" + created.id + "\"]}",
                                                    {});
        EXPECT_TRUE(picture(created.id) == picture(whole.tipVersionId())) << whole.name;
    }
}

TEST_F(Upload, AnswersTheUserBeforeItDrawsItsPictures) {
    EXPECT_TRUE(start({sample("Wedge.stl")}).isOk());
    // This thread draws the pictures. So it waits without running any task until the file has arrived.
    Store::Item wedge;
    // Waits up to 500 * 20 ms, that is 10 seconds, by sleeping. Tests::waitUntil can't be used
    // here, as it would let this thread draw the picture.
    for (int i = 0; i < 500 && wedge.id.empty(); ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        if (const auto items = service.items(inbox.id); !items.empty())
            wedge = items[0];
    }
    // If the picture were drawn elsewhere, it would get this time to appear and so fail the
    // comparison below.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    const auto hasPicture = [&] { return !service.thumbnail(wedge.tipVersionId()).empty(); };
    // Stays empty until the task has run. An empty value isn't equal to false, so the check also
    // fails if the task never got its turn.
    std::optional<bool> wasDrawnBefore;
    Application::get()->tasks()->add([&] { wasDrawnBefore = hasPicture(); });
    Tests::waitUntil(hasPicture);
    EXPECT_EQ(wasDrawnBefore, false);
    waitForUploads();
}

TEST_F(Upload, TranslatesWhatItCanAndKeepsTheRest) {
    // The length is given because the text begins with a zero byte, at which an ordinary
    // conversion would stop.
    const HString bytes("\0\1 two", 6);
    // This file is only written beside the model and not uploaded itself. The reader has to find
    // it through the model's "mtllib" line.
    file("colors.mtl", "newmtl red\nKd 1 0 0\n");
    click({L"uploadButton"});
    upload({sample("Wedge.stl"), sample("Sector.step"), file("Hull.3dm", bytes), file("item.json", bytes),
            file("Red.obj", "mtllib colors.mtl\nusemtl red\nv 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n"),
            file("Broken.stl", "no mesh")},
           {{"append", "true"}});
    // The broken mesh leaves no item behind, while the file in a format that can't be translated
    // is stored as it is.
    EXPECT_THAT(names(inbox.id), ElementsAre("Hull", "item", "Red", "Sector", "Wedge"));
    for (const char* name : {"Wedge", "Sector"}) {
        Tests::waitUntil([&] { return !service.thumbnail(item(name, inbox.id).tipVersionId()).empty(); });
        EXPECT_FALSE(service.thumbnail(item(name, inbox.id).tipVersionId()).empty());
        const Document* const design = open(item(name, inbox.id).id);
        ASSERT_TRUE(design && design->isCloud()) << name;
        EXPECT_FALSE(visibleBodies(design->activeAsset()).empty());
    }
    EXPECT_EQ(service.version(item("Wedge", inbox.id).tipVersionId())->description,
              "Imported from Wedge.stl");
    // "Kd 1 0 0" is full red without green and blue, hence "#ff0000".
    const auto red = visibleBodies(open(item("Red", inbox.id).id)->activeAsset())[0].color;
    EXPECT_EQ(red.value_or(Ks::Color()).toHex(), "#ff0000");
    // The note is for files that look like designs but stay untranslated. Nobody expects a
    // translation of a ".json" file, so its job has no such note.
    EXPECT_TRUE(job("Hull.3dm")["notTranslated"].asBool());
    EXPECT_FALSE(job("item.json").exists("notTranslated"));
    EXPECT_EQ(job("Broken.stl")["status"].asHString(), "failed");

    for (const char* name : {"Hull", "item"}) {
        // An item that isn't a design is saved to disk when it is opened, and this answers the
        // question where. The file is removed again because both rounds use the same path.
        Ku::ScriptedAnswers::get()->add(ToIString(local / "fetched"));
        open(item(name, inbox.id).id);
        EXPECT_EQ(FileUtil::readTextFile(local / "fetched"), bytes) << name;
        remove(local / "fetched");
    }
    EXPECT_EQ(FileUtil::readTextFile(local / "Hull.3dm"), bytes);
    // A count of 1 means that no second name on the disk points to the same data.
    EXPECT_EQ(hard_link_count(local / "Hull.3dm"), 1u)
        << "the upload must not share its contents with the user's file, which can still change";
}

TEST_F(Upload, JobStatusOpensAfterTheLastFile) {
    // Looks at the job list before each file is imported and, on request, cancels the work from
    // there. The flag is only ever set, so one sighting during the whole upload is enough to fail
    // the test.
    struct : Ku::TranslationOptionsEventSite {
        void onBeforeImport(Ku::TranslationOptionsEvent&) override {
            wasOpen |= jobs->isVisible();
            if (isCancelled)
                Ks::LongWork::run(L"", [](Ks::Progress& progress) { progress.cancel(); });
        }
        Ku::QTJobManagerDlg* jobs = Ku::QTJobManagerDlg::get();
        bool wasOpen = false, isCancelled = true;
    } site;
    Ku::TranslationOptionsEventSource::get()->subscribe(&site);
    site.jobs->closeUI();
    EXPECT_TRUE(Ks::LongWork::wasCancelled(start({file("a.txt"), file("b.txt")})));
    // Opening the list could be a task that is still pending. Running the tasks now makes sure
    // that the check doesn't merely come too early.
    Ks::Application::get()->tasks()->executeAll();
    EXPECT_FALSE(site.jobs->isVisible()) << "the list has only earlier uploads, which are complete";
    // The second round imports the same files to the end, so the list has something to show and
    // must open, but only after the last import.
    site.isCancelled = false;
    ASSERT_TRUE(start({file("a.txt"), file("b.txt")}).isOk());
    EXPECT_FALSE(site.wasOpen) << "Escape would close the list or cancel the upload, depending on the moment";
    Tests::waitUntil([&] { return site.jobs->isVisible(); });
    EXPECT_TRUE(site.jobs->isVisible());
    waitForUploads();
}

TEST_F(Upload, AnAssemblyRefersToItsPartsAndTheOtherFilesArriveWithoutIt) {
    // Lists the names of the items to which the newest version of the assembly refers.
    const auto partsOf = [this](const char* assembly) {
        std::vector<HString> parts;
        for (const auto& reference : service.references(item(assembly, inbox.id).tipVersionId()))
            parts.push_back(service.item(reference.toItemId)->name);
        return parts;
    };
    upload({file("Bolt.zpt"), file("Frame.zam"), file("Notes.txt"), sample("Wedge.stl")});
    EXPECT_EQ(item("Wedge", inbox.id).extension, "v3d");
    EXPECT_THAT(partsOf("Frame"), ElementsAre("Bolt")) << "no names can be found in this file";
    // It is unknown which of the two files is the top one.
    EXPECT_THAT(ToHString(start({file("A.prt"), file("B.prt"), sample("Wedge.stl")}).toString()),
                HasSubstr("Identify one top-level assembly file: A.prt, B.prt, Wedge.stl"));

    // Other programs store names in UTF-8 or UTF-16.
    const QString wheel = QString::fromUtf8("C:\\Räder\\WHEEL Ö.par");
    // Each UTF-16 unit takes two bytes, so the length is doubled. The size is passed because these
    // bytes contain zeros.
    const HString names = "Axle.sldasm Broken.stl " + HString(reinterpret_cast<const char*>(wheel.utf16()),
                                                              std::size_t(wheel.size()) * 2);
    // A large file is read in blocks, and "Ö.par" begins the second one.
    const HString start((1 << 24) - names.size() + 10, ' ');
    upload({file("Cart.asm", start + names), file("Wheel Ö.par"), file("Ö.par"),
            file("Axle.sldasm", "\"Rod.par\""), file("Rod.par"), file("Broken.stl", "no mesh"),
            file("Other.stl", "no mesh")});
    // "Rod" isn't named by the top file but by "Axle", so the names have to be followed through
    // the parts. The wheel is found although its letters differ in case.
    EXPECT_THAT(partsOf("Cart"), testing::UnorderedElementsAre("Wheel Ö", "Axle", "Rod"));
    EXPECT_EQ(service.version(item("Ö", inbox.id).tipVersionId())->description, "Imported from Ö.par");
    // The unreadable part doesn't stop the assembly, but the assembly's log has to say which part
    // it lacks.
    EXPECT_THAT(job("Cart.asm")["workerLog"].asHString(), HasSubstr("Broken.stl"));
    EXPECT_EQ(job("Other.stl")["status"].asHString(), "failed");
    EXPECT_THAT(job("Other.stl")["workerLog"].asHString(), HasSubstr((local / "Other.stl").string()))
        << "several files can have this name";
}

TEST_F(Upload, AnAssemblyRefersToTheNewestStateOfANumberedPart) {
    // The first text names the part, and also the assembly itself, which must not become its own
    // part. The second names nothing, as with a file whose contents can't be searched.
    for (const char* text : {"Arm.prt Cart.asm", "compressed"}) {
        SCOPED_TRACE(text);
        const HString folder = text;
        // The content carries the number, so the test can tell by the stored bytes which state the
        // assembly refers to.
        const auto arm = [&](int number) {
            return file(folder + "/Arm.prt." + std::to_string(number), folder + std::to_string(number));
        };
        // Reads the exact version that the reference names and not the newest one of the item,
        // since the two could differ.
        const auto parts = [&] {
            std::vector<HString> contents;
            for (const auto& part : service.references(item("Cart.asm", inbox.id).tipVersionId()))
                contents.push_back(*FileUtil::readTextFile(
                    service.content(Store::versionId(part.toItemId, part.toVersion))));
            return contents;
        };
        // Compared as text, "9" would come after "10". Expecting 10 shows that the numbers are
        // compared by value, whatever the order of the files.
        upload({arm(2), arm(10), arm(9), file(folder + "/Cart.asm.1", text)});
        EXPECT_THAT(parts(), ElementsAre(folder + "10"));
        // Three states of the arm and one assembly make four items.
        EXPECT_EQ(names(inbox.id).size(), 4u) << "the former states arrive, too";
        const HString cart = item("Cart.asm", inbox.id).id;
        // The new states become versions of the items that exist, so the number of items stays at
        // four, and the order of the files again doesn't matter.
        upload({file(folder + "/Cart.asm.2", text), arm(12), arm(11)},
               {{"reImport", "true"}, {"dmsId", cart}});
        EXPECT_THAT(parts(), ElementsAre(folder + "12"));
        EXPECT_EQ(names(inbox.id).size(), 4u);
        // Empties the folder, or the next text would find the parts of this one and the counts
        // would be wrong.
        for (const Store::Item& each : service.items(inbox.id))
            EXPECT_TRUE(service.trashItem(each.id).isOk());
    }
}

TEST_F(Upload, AnAssemblyKeepsAPartWhoseReaderTheSystemHasEnded) {
    if (!TranslatorFileRecognizer().translator(L"Balls.step"))
        GTEST_SKIP() << "this program was built without the library for exact geometry";
    {
        // While this object exists, readers of files are ended from outside. The upload has to
        // stay in the queue with its reason, and is completed after the block.
        const Tests::EndedReaders system;
        EXPECT_TRUE(start({file("Cart.asm", "Balls.step"), sample("Balls.step")}).isOk());
        IString trouble;
        // Both conditions are needed: the reader must have been ended at least once, and the queue
        // must already have noted the trouble.
        Tests::waitUntil([&] {
            for (const auto& waiting : CloudService::CloudFileStore::get()->getAllQueuedFiles())
                trouble = CloudService::troubleOf(waiting);
            return system.any() && !trouble.empty();
        });
        EXPECT_EQ(ToHString(trouble), "The upload was interrupted.") << "the user has cancelled nothing";
    }
    waitForUploads();
    EXPECT_EQ(service.references(item("Cart", inbox.id).tipVersionId()).size(), 1u);
}

TEST_F(Upload, ANewVersionOfAnAssemblyChangesOnlyThePartsWhoseFilesHaveChanged) {
    // Gives a mesh with one triangle whose size is the only difference, so each size makes a valid
    // file with different content.
    const auto triangle = [](const HString& size) {
        return "solid w\nfacet normal 0 0 1\nouter loop\nvertex 0 0 0\nvertex " + size +
               " 0 0\nvertex 0 1 0\nendloop\nendfacet\nendsolid w\n";
    };
    const Path press = file("Press.asm", "Bolt.sldprt Nut.prt Wedge.stl"),
               bolt = file("Parts/Bolt.sldprt", "1"), nut = file("Parts/Nut.prt.1", "1"),
               wedge = file("Parts/Wedge.stl", triangle("1"));
    upload({press, bolt, nut, wedge});
    const HString id = item("Press", inbox.id).id;
    const std::vector<Path> all{press, bolt, nut, wedge};
    // The rows build on each other, and "versions" is the state of the folder after a row. "Press"
    // rises by one each time. In the colleague's row "Nut.prt" becomes 3 because the files include
    // the older "Nut.prt.1" again, whose content differs from version 2. Once she has saved
    // "Wedge", a changed file goes to "Wedge (2)" beside it and leaves her work alone. A deleted
    // part starts again at version 1.
    const struct {
        const char* what;
        std::function<void()> change;
        std::vector<Path> files;
        HString versions;
    } rows[] = {
        {"nothing", [] {}, all, "Bolt 1, Nut.prt 1, Press 2, Wedge 1"},
        {"two files", [&] { file("Parts/Bolt.sldprt", "2"), file("Parts/Wedge.stl", triangle("2")); }, all,
         "Bolt 2, Nut.prt 1, Press 3, Wedge 2"},
        {"a file with a number",
         [&] { file("Parts/Nut.prt.2", "2"); },
         {press, bolt, local / "Parts/Nut.prt.2"},
         "Bolt 2, Nut.prt 2, Press 4, Wedge 2"},
        {"a part by a colleague", [&] { run("Store.Colleague save Wedge"); }, all,
         "Bolt 2, Nut.prt 3, Press 5, Wedge 3"},
        {"her part and its file",
         [&] { file("Parts/Wedge.stl", triangle("3")); },
         {press, wedge},
         "Bolt 2, Nut.prt 3, Press 6, Wedge 3, Wedge (2) 1"},
        {"the file beside hers", [&] { file("Parts/Wedge.stl", triangle("4")); }, all,
         "Bolt 2, Nut.prt 3, Press 7, Wedge 3, Wedge (2) 2"},
        {"a part that was deleted", [&] { EXPECT_TRUE(service.trashItem(item("Bolt", inbox.id).id).isOk()); },
         all, "Bolt 1, Nut.prt 3, Press 8, Wedge 3, Wedge (2) 2"},
        {"a file that ends too early",
         [&] {
             // A complete mesh is followed by one that breaks off within a triangle. Taking the
             // first one as the whole would look like a valid change, so the part must stay at its
             // former version.
             file("Parts/Wedge.stl", triangle("5") + "solid v\nfacet normal 0 0 1\nouter loop\nvertex 0");
         },
         all, "Bolt 1, Nut.prt 3, Press 9, Wedge 3, Wedge (2) 2"}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        row.change();
        upload(row.files, {{"reImport", "true"}, {"dmsId", id}});
        HString versions;
        for (const HString& name : names(inbox.id))
            versions +=
                (versions.empty() ? "" : ", ") + name + " " + std::to_string(item(name, inbox.id).tipVersion);
        EXPECT_EQ(versions, row.versions);
        // The assembly is among the files but doesn't refer to itself, so one is subtracted.
        EXPECT_EQ(service.references(item("Press", inbox.id).tipVersionId()).size(), row.files.size() - 1);
    }

    // The user has saved a part, but somebody holds that save back.
    Document* const wedgeBeside = open(item("Wedge (2)", inbox.id).id);
    // The design is saved while offline, so that the colleague can lock it before the save is
    // sent.
    run("KuCommands.WorkOffline 1");
    addBody(wedgeBeside, L"Rib", 2);
    run("Dashboard.SaveCmd Mine");
    run("Store.Colleague lock \"Wedge (2)\"");
    file("Parts/Wedge.stl", triangle("5"));
    EXPECT_TRUE(start(all, {{"reImport", "true"}, {"dmsId", id}}).isOk());
    run("KuCommands.WorkOffline 0");
    // The assembly must get its tenth version although one of its parts is locked. Waiting for all
    // uploads here would never end, as the lock is lifted only afterwards.
    Tests::waitUntil([&] { return item("Press", inbox.id).tipVersion == 10; });
    run("Store.Colleague unlock \"Wedge (2)\"");
    waitForUploads();
    // The user's own save becomes version 3 of the part. The changed file must not replace it, so
    // it gets an item of its own, "Wedge (3)".
    EXPECT_EQ(item("Wedge (2)", inbox.id).tipVersion, 3);
    EXPECT_EQ(item("Wedge (3)", inbox.id).tipVersion, 1);

    // A copy has parts of its own.
    const auto place = CloudBrowser::Browser::get()->getCachedFolderById(home)->mergedProjectJson();
    ASSERT_TRUE(CloudBrowser::Browser::get()
                    ->doCopyMove(false, R"([{"id": ")" + inbox.id + R"("}])", place.toIString())
                    .isOk());
    const auto folders = service.folders(home);
    // The folder is copied into the project that already contains it, hence the number in its
    // name.
    const HString copy = std::ranges::find(folders, "Inbox (2)", &Store::Folder::name)->id;
    file("Parts/Bolt.sldprt", "3");
    upload(all, {{"reImport", "true"}, {"dmsId", item("Press", copy).id}});
    EXPECT_THAT(names(copy), ElementsAre("Bolt", "Nut.prt", "Press", "Wedge", "Wedge (2)", "Wedge (3)"));
    // Only the bolt's file has changed since the last upload, so only the bolt gets a second
    // version. "Wedge (2)" in the copy still has its first one, which shows that the copy's own
    // items are used.
    EXPECT_EQ(item("Bolt", copy).tipVersion, 2);
    EXPECT_EQ(item("Wedge (2)", copy).tipVersion, 1);
}

TEST_F(Upload, ANewVersionOnItsWayIsAwaitedByThoseWhoNeedTheDesignAndNotUndoneUnasked) {
    const std::vector<Path> wedge{sample("Wedge.stl")};
    // A delay of 300 ms leaves each upload under way when the next command needs its result.
    service.answers("slow", 300, "upload");
    EXPECT_TRUE(start(wedge).isOk());
    // The item is opened by its path although its first version hasn't arrived, so the command has
    // to wait for it.
    run("Commands.Start CyclonOpenAttachmentCommand fileUri \"item::CBNP:1:L=" + ownProject().name +
        "/Inbox/Wedge\"");
    const HString id = item("Wedge", inbox.id).id,
                  holder = ToHString(design("Holder", {shown()})->lineageId());
    // Sends the same file again as the next version and returns while it is still on its way. Each
    // call raises the expected version by one.
    const auto renew = [&] { EXPECT_TRUE(start(wedge, {{"reImport", "true"}, {"dmsId", id}}).isOk()); };
    // Gives 0 if no design was opened, so a refusal fails a comparison instead of crashing the
    // test.
    const auto versionOf = [](const Document* design) {
        return design ? Store::numberOfVersion(ToHString(design->url())) : 0;
    };
    closeAll();
    renew();
    EXPECT_EQ(versionOf(open(id)), 2);
    closeAll();
    newDesign(L"Kit");
    renew();
    // Inserting a part, opening an assembly that has it and updating references are separate ways
    // to need the newest version. Each one must wait by itself, and so the part goes through
    // versions 3, 4 and 5.
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + id);
    EXPECT_EQ(versionOf(root(shown())->instances().at(0)->linkInfo()->toDocument()), 3);
    closeAll();
    renew();
    const auto part = [] { return root(shown())->instances().at(0)->linkInfo()->toDocument(); };
    ASSERT_TRUE(open(holder));
    EXPECT_EQ(versionOf(part()), 4);
    renew();
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_EQ(versionOf(part()), 5);

    // The part is changed here while a newer version arrives from the file. Saving it now would
    // silently undo that version, so the save is refused, and version 6 is the file's.
    addBody(part(), L"Rib", 2);
    renew();
    EXPECT_THAT(ToHString(attempt("Dashboard.SaveCmd Mine").message), HasSubstr("Wedge was not saved"));
    waitForUploads();
    EXPECT_EQ(service.item(id)->tipVersion, 6);

    closeAll();
    ASSERT_TRUE(open(holder));
    // With the lock in place the new version can't arrive at all. Waiting would be pointless, so
    // each command has to stop with the reason.
    run("Store.Colleague lock Wedge");
    renew();
    for (const HString& line :
         {HString("XRefsBUComputeCmd"), "VeltraImportCommand DashboardImportFile string::" + id,
          "CyclonOpenAttachmentCommand fileUri string::" + holder}) {
        EXPECT_THAT(ToHString(attempt("Commands.Start " + line).message), HasSubstr("Wedge: The last save"))
            << "a script must not go on with the older part";
        closeAll();
        newDesign(L"Rack");
    }
    closeAll();
    // The first attempt has no answer queued and opens nothing. Only the explicit choice of the
    // older state may give version 6.
    EXPECT_FALSE(open(id)) << "the user must know that his last file isn't in it";
    run("Test.Answer \"Open Previous\"");
    EXPECT_EQ(versionOf(open(id)), 6);
    run("Store.Colleague unlock Wedge");
    waitForUploads();

    // The first saves of a design and its assembly still wait, and the file follows them.
    closeAll();
    // Works offline so that both designs have identifiers but aren't known to the service. The
    // file is meant for a design whose first version hasn't been sent.
    run("KuCommands.WorkOffline 1");
    Document* const lid = newDesign(L"Lid");
    run("Dashboard.SaveCmd Mine Lid");
    const HString unsent = ToHString(lid->lineageId());
    Document* const box = newDesign(L"Box");
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + unsent);
    run("Dashboard.SaveCmd Mine Box");
    const HString assembly = ToHString(box->lineageId());
    closeAll();
    EXPECT_TRUE(start(wedge, {{"reImport", "true"}, {"dmsId", unsent}}).isOk());
    run("KuCommands.WorkOffline 0");
    // The lid must show version 2, which comes from the file and has to be sent after the design's
    // own first save.
    EXPECT_EQ(versionOf(root(open(assembly))->instances().at(0)->linkInfo()->toDocument()), 2);
    waitForUploads();
    EXPECT_EQ(service.item(unsent)->tipVersion, 2);
}

TEST_F(Upload, AnAssemblyAmongManyFoldersFindsItsOwnPartsAndMovesNone) {
    for (const char* disk : {"named", "compressed"}) {
        for (const char* customer : {"A", "B", "C"})
            file(HString(disk) + "/" + customer + "/Parts/Bolt.sldprt", customer);
        // In the first round the assembly names its bolt, in the second it names nothing. Three
        // folders contain a bolt of this name, so the choice must depend on where the file is.
        file(HString(disk) + "/B/Press.sldasm", disk == HString("named") ? "Bolt.sldprt" : "");
        click({L"uploadButton"});
        upload({local / disk}, {{"append", "true"}});

        const auto folder = [&](const HString& parent, const HString& name) {
            const auto folders = service.folders(parent);
            return std::ranges::find(folders, name, &Store::Folder::name)->id;
        };
        const HString top = folder(inbox.id, disk);
        for (const char* customer : {"A", "B", "C"}) {
            const HString parts = folder(folder(top, customer), "Parts");
            EXPECT_THAT(names(parts), ElementsAre("Bolt")) << disk << customer;
            EXPECT_EQ(Ks::FileUtil::readTextFile(service.content(item("Bolt", parts).tipVersionId())),
                      customer);
            // The comparison yields 1 for customer B and 0 for the others: only the bolt below the
            // assembly's own folder may be used.
            EXPECT_EQ(service.usedBy(item("Bolt", parts).id).size(), customer == HString("B")) << disk;
        }
    }
}

TEST_F(Upload, StoresWhatTheFilesContainedWhenTheUserUploadedThem) {
    // Offline, both uploads wait in the queue while their common source is overwritten and then
    // deleted. Each must still deliver what the file held when it was started.
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    ASSERT_TRUE(start({file("Plan.pdf", "first")}).isOk());
    ASSERT_TRUE(start({file("Plan.pdf", "second")}).isOk());
    remove(local / "Plan.pdf");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    waitForUploads();
    EXPECT_THAT(names(inbox.id), ElementsAre("Plan", "Plan (2)"));
    EXPECT_EQ(stored("Plan") + " " + stored("Plan (2)"), "first second");

    // The name is written as "a" followed by a combining mark, and searched for with the single
    // letter "ä". Both spellings must find the item.
    upload({file("Tra\u0308ger.txt")});
    EXPECT_EQ(service.search(ownProject().hubId, "Träger").size(), 1u);
}

TEST_F(Upload, KeepsTheFoldersThatTheUserAdds) {
    file("Frame/Bolts/Bolt.txt");
    file("Frame/Nuts/Bolt.txt");
    file("Frame/Frame.txt");
    // The second pass finds the folders already there. They have to be used again, while files
    // with the same names are stored beside the first ones.
    for (int i = 0; i < 2; ++i) {
        click({L"uploadButton"});
        upload({local / "Frame"}, {{"append", "true"}});
    }
    const auto frame = service.folders(inbox.id);
    ASSERT_EQ(frame.size(), 1u);
    EXPECT_EQ(frame[0].name, "Frame");
    EXPECT_THAT(names(frame[0].id), ElementsAre("Frame", "Frame (2)"));
    ASSERT_EQ(service.folders(frame[0].id).size(), 2u);
    for (const Store::Folder& inner : service.folders(frame[0].id))
        EXPECT_THAT(names(inner.id), ElementsAre("Bolt", "Bolt (2)")) << inner.name;

    // While files are on their way, they are listed in their own folder, and a copy says that it lacks them.
    run("Store.Answers slow 60000 upload");
    file("Stand/Leg.txt");
    click({L"uploadButton"});
    ASSERT_TRUE(start({local / "Frame", local / "Stand"}, {{"append", "true"}}).isOk());
    // None of the files lies directly in the inbox. Those in folders may be listed only where they
    // belong.
    EXPECT_EQ(CloudBrowser::uploadsOfNewFiles(inbox.id).size(), 0u);
    const auto uploads = CloudBrowser::uploadsOfNewFiles(frame[0].id);
    ASSERT_EQ(uploads.size(), 1u);
    // This file is stored, but its upload hasn't left the queue yet.
    Store::Version arrived;
    // The request carries the identifier of the waiting upload. So the service already has the
    // file, while the queue still believes that it has to be sent.
    EXPECT_TRUE(service
                    .addVersion({.itemId = uploads[0].lineageUrn,
                                 .folderId = frame[0].id,
                                 .name = "Frame (3)",
                                 .extension = "txt",
                                 .file = local / "Frame/Frame.txt",
                                 .requestId = uploads[0].id},
                                arrived)
                    .isOk());
    struct : CloudFileStoreEventSite {
        void errorMessage(CloudFileStoreErrorEvent& event) override { told += event.message; }
        IString told;
    } messages;
    CloudFileStoreEventSource::get()->subscribe(&messages);
    const auto place = CloudBrowser::Browser::get()->getCachedFolderById(home)->mergedProjectJson();
    EXPECT_TRUE(CloudBrowser::Browser::get()
                    ->doCopyMove(false, R"([{"id": ")" + inbox.id + R"("}])", place.toIString())
                    .isOk());
    // The copy itself succeeds, and the warning arrives as a separate event. It has to give the
    // folders of each file, as two of them are called "Bolt.txt".
    Tests::waitUntil([&] { return !messages.told.empty(); });
    EXPECT_THAT(ToHString(messages.told),
                testing::AllOf(HasSubstr("not copied"), HasSubstr("Copy them"),
                               HasSubstr("Frame &gt; Bolts &gt; Bolt.txt,\n"),
                               HasSubstr("Frame &gt; Nuts &gt; Bolt.txt,\n"), HasSubstr("Stand &gt; Leg.txt"),
                               Not(HasSubstr("last changes"))));
    // Deleting the folder now would take the destination from files that are still on their way,
    // so the command has to refuse.
    const HString deletion = Base64::toBase64(R"({"items": [{"id": ")" + frame[0].id + R"("}]})");
    EXPECT_THAT(ToHString(attempt("CloudBrowser.Workflow delete_items B64:ARGS=" + deletion).message),
                HasSubstr("still being uploaded"));
    run("Store.Answers good");
    waitForUploads();
}

TEST_F(Upload, KeepsAFolderTogetherThatIsRenamedAndMovedMeanwhile) {
    for (const char* name : {"Frame/Bolt.txt", "Frame/Nut.txt"})
        file(name);
    Store::Folder other, frame;
    ASSERT_TRUE(service.createFolder(inbox.id, "Other", other).isOk());
    // In the first round the upload creates the folder; in the second it was there before. Both
    // times the remaining files must follow the folder itself and not its former name and place.
    for (const bool isNew : {true, false}) {
        if (!isNew)
            ASSERT_TRUE(service.createFolder(inbox.id, "Frame", frame).isOk());
        click({L"uploadButton"});
        {
            // Lets the first file arrive and holds the others back, so the folder can be renamed
            // in the middle of the upload.
            const Tests::AfterFirstUpload hold;
            ASSERT_TRUE(start({local / "Frame"}, {{"append", "true"}}).isOk());
            Tests::waitUntil([&] {
                frame = service.folders(inbox.id).front();
                return frame.name == "Frame" && !names(frame.id).empty();
            });
        }
        ASSERT_TRUE(service.renameFolder(frame.id, "Stand").isOk());
        ASSERT_TRUE(service.moveFolder(frame.id, other.id).isOk());
        run("Store.Answers good");
        waitForUploads();
        EXPECT_THAT(names(frame.id), ElementsAre("Bolt", "Nut"));
        // Only "Other" is left in the inbox. A second folder would mean that "Frame" had been
        // created again for the rest.
        EXPECT_EQ(service.folders(inbox.id).size(), 1u);
    }
}

TEST_F(Upload, AFolderThatAColleagueDeletesMeanwhileIsNotCreatedAgain) {
    for (const char* name : {"Frame/Nut.txt", "Frame/Pin.txt", "Frame/Parts/Rod.sldprt"})
        file(name);
    file("Frame/Press.sldasm", "Rod.sldprt");
    struct Case {
        bool isNew, isRestored;
    };
    // Covers each combination of a folder that is new or existed before and one that stays deleted
    // or is restored.
    for (const auto& [isNew, isRestored] : {Case{true, false}, {true, true}, {false, false}, {false, true}}) {
        SCOPED_TRACE(testing::Message() << "new " << isNew << ", restored " << isRestored);
        Store::Folder frame;
        if (!isNew)
            ASSERT_TRUE(service.createFolder(inbox.id, "Frame", frame).isOk());
        click({L"uploadButton"});
        {
            std::optional<Tests::AfterFirstUpload> hold;
            // A new folder appears only with its first file, so that one must get through while
            // the others are held. An existing folder is there from the start, and nothing needs
            // to arrive before it is deleted.
            if (isNew)
                hold.emplace();
            else
                run("Store.Answers slow 60000 upload");
            ASSERT_TRUE(start({local / "Frame"}, {{"append", "true"}}).isOk());
            // For an existing folder this condition holds at once, and so does the next one.
            Tests::waitUntil([&] { return !isNew || !service.folders(inbox.id).empty(); });
            frame = service.folders(inbox.id).front();
            Tests::waitUntil([&] { return !isNew || !names(frame.id).empty(); });
        }
        ASSERT_TRUE(service.trashFolder(frame.id).isOk());
        if (isRestored)
            ASSERT_TRUE(service.trashFolder(frame.id, false).isOk());
        run("Store.Answers good");
        waitForUploads();
        // Expects one folder if it was restored and none otherwise. A folder made anew for the
        // waiting files would be counted here.
        EXPECT_EQ(service.folders(inbox.id).size(), isRestored);
        if (isRestored) {
            EXPECT_THAT(names(frame.id), ElementsAre("Nut", "Pin", "Press"));
            // Clears the inbox for the next case, since the first folder found there is taken as
            // the destination.
            ASSERT_TRUE(service.trashFolder(frame.id).isOk());
        }
    }
    QString told;
    for (const NotificationInfo& notice : NotificationStore::get()->getNotifications())
        told += toQString(notice.message);
    // The files that failed together are named in one notice, and its reason isn't repeated for
    // each of them.
    EXPECT_TRUE(told.contains("Nut.txt, Pin.txt")) << told.toStdString();
    EXPECT_EQ(told.count("This folder was deleted."), 1) << told.toStdString();
}

TEST_F(Upload, TellsFailedFilesWithTheSameNameApart) {
    NotificationStore::get()->clearNotifications();
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    for (const char* name : {"A/Halter.txt", "B/Halter.txt", "B/Nut.txt"})
        ASSERT_TRUE(start({file(name)}).isOk());
    // The uploads are queued while the project still accepts them, and refused when the connection
    // returns because it is archived by then.
    ASSERT_TRUE(service.archiveProject(ownProject().id, true).isOk());
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    waitForUploads();
    const auto notices = NotificationStore::get()->getNotifications();
    EXPECT_TRUE(std::ranges::any_of(notices, [](const NotificationInfo& notice) {
        // Only the two files with the same name need their folder to be told apart. "Nut.txt" is
        // unique and stays short.
        return notice.message.starts_with(L"A/Halter.txt, B/Halter.txt, Nut.txt: ");
    }));
    std::vector<HString> logs;
    for (const auto& each : JobManager::Manager::get()->jobs())
        logs.push_back(each->description()["workerLog"].asHString());
    for (const char* name : {"A/Halter.txt", "B/Halter.txt"})
        EXPECT_THAT(logs, testing::Contains(HasSubstr((local / name).string())));
}

TEST_F(Upload, QueuesAllFilesOrNone) {
    auto* const store = CloudService::CloudFileStore::get();
    // Prepares a file without queueing it. The count stays at 0 as long as an ImportsTogether
    // object collects the imports.
    const auto import = [&](const char* name) {
        const auto request = std::make_shared<JSONNode>();
        (*request)["type"] = CloudService::ImportType::part;
        (*request)["parentFolder"] = inbox.id;
        Status status;
        EXPECT_TRUE(store->importDocument(file(name), request, status));
        EXPECT_EQ(store->numQueuedFiles(), 0);
    };
    {
        // Leaves its scope without a call of queue(), so the file it has collected must be
        // dropped. "a" is therefore not among the names at the end.
        const CloudService::ImportsTogether cancelled;
        import("a.txt");
    }
    CloudService::ImportsTogether together;
    import("b.txt");
    import("c.txt");
    // After this time, long work paints the window as soon as it can.
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    bool isPainted = false;
    // A timer of 0 ms fires only when events are handled. If it has fired after queue(), the
    // window had the chance to paint in between.
    QTimer::singleShot(0, [&] { isPainted = true; });
    EXPECT_TRUE(together.queue().empty());
    EXPECT_TRUE(isPainted) << "a thousand files would freeze the window";
    waitForUploads();
    EXPECT_THAT(names(inbox.id), ElementsAre("b", "c"));
}

TEST_F(Upload, TheNextStartSaysThatTheEndOfTheProgramHasStoppedIt) {
    struct : Ku::TranslationOptionsEventSite {
        // Pretends at the second file that the program is closing. By then the first one has been
        // imported, and the third must not be.
        void onBeforeImport(Ku::TranslationOptionsEvent&) override {
            if (++files == 2)
                ending.emplace(OperationContext::eApplicationClosing, L"test");
        }
        int files = 0;
        std::optional<OperationContextSetter> ending;
    } site;
    Ku::TranslationOptionsEventSource::get()->subscribe(&site);
    EXPECT_TRUE(LongWork::wasCancelled(start({file("a.txt"), file("b.txt"), file("c.txt")})));
    // The program goes on in this test, so the state of closing has to be taken back before
    // anything else is tried.
    site.ending.reset();
    auto* const store = CloudService::CloudFileStore::get();
    EXPECT_EQ(store->numQueuedFiles(), 0);
    const Tests::LoggedLines log;
    // Logging out and in again does what the next start would do: it looks for uploads that were
    // cut off and tells which files haven't arrived.
    store->logOut();
    store->authenticate();
    const auto isTold = [&] { return log.lines().find("haven't arrived, such as: a.txt") != HString::npos; };
    Tests::waitUntil(isTold);
    EXPECT_TRUE(isTold());
    waitForUploads();
    EXPECT_TRUE(names(inbox.id).empty());
}

TEST_F(Upload, NamesAMissingFileAsItIs) {
    // The name contains markup. In the notice it must be escaped, or it would be shown as italic
    // text and not as the name on the disk.
    FileImportZipWrapperFailedEvent event(L"/top.step", L"The file can't be read: /<i>pin</i>.step");
    FileImportEventSource::get()->fireZipWrapperFailed(event);
    const auto notices = NotificationStore::get()->getNotifications();
    EXPECT_TRUE(std::ranges::any_of(notices, [](const NotificationInfo& notice) {
        return notice.message == L"The file can't be read: /&lt;i&gt;pin&lt;/i&gt;.step";
    }));
}

TEST_F(Upload, AFileFailsByItselfAndTheOthersWaitForTheConnection) {
    // A path that doesn't exist refuses the whole start, including the good file beside it. That
    // is why "a" appears only once further down.
    EXPECT_THAT(ToHString(start({file("a.txt"), local / "none"}).toString()), HasSubstr("invalid file "));
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    ASSERT_TRUE(
        start({file("a.txt", "A"), file("Broken.stl", "no mesh"), file("unwanted.txt"), file("z.txt")})
            .isOk());
    EXPECT_TRUE(names(inbox.id).empty());
    // Cancelling takes the file out of the queue only; the user's own file stays where it is.
    EXPECT_TRUE(JobManager::Manager::get()->cancelJob(job("unwanted.txt")["id"].asIString()));
    EXPECT_TRUE(exists(local / "unwanted.txt"));
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    waitForUploads();
    EXPECT_THAT(names(inbox.id), ElementsAre("a", "z"));
    EXPECT_EQ(stored("a"), "A");
    EXPECT_EQ(job("Broken.stl")["status"].asHString(), "failed");

    // The open stream makes the file look unfinished. Unlike an absent path, it fails alone:
    // "whole.txt" arrives although the result is an error.
    std::ofstream unfinished(file("half.txt"), std::ios::app);
    const HString refused = ToHString(start({file("whole.txt"), local / "half.txt"}).toString());
    EXPECT_THAT(refused, HasSubstr("still writing"));
    unfinished.close();
    upload({local / "half.txt"});
    {
        // Keeps the file in a state of being rewritten for the length of the block. It is refused
        // and doesn't appear in the list below.
        const Tests::ChangedFile rewritten(file("mixed.txt"));
        ASSERT_TRUE(rewritten.isHeld());
        EXPECT_THAT(ToHString(start({local / "mixed.txt"}).toString()), HasSubstr("still writing"));
    }
    EXPECT_THAT(names(inbox.id), ElementsAre("a", "half", "whole", "z"));
}

TEST_F(Upload, KeepsFilesThatWereRefusedIfTheUserHasNoOthers) {
    // The files are queued offline, so that the originals can be changed or deleted before the
    // service refuses the uploads.
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    ASSERT_TRUE(start({file("same.txt", "1"), file("changed.txt", "2"), file("gone.txt", "3")}).isOk());
    click({L"uploadButton"});
    ASSERT_TRUE(start({file("Rod.sldprt", "4"), file("Press.sldasm", "Rod.sldprt")}).isOk());
    // One of the folders exists in the project.
    Store::Folder disk;
    ASSERT_TRUE(service.createFolder(inbox.id, "Disk", disk).isOk());
    for (const char* folder : {"Disk", "Disk/A", "Disk/A/B"})
        file(HString(folder) + "/Notes.txt", folder);
    click({L"uploadButton"});
    ASSERT_TRUE(start({local / "Disk"}, {{"append", "true"}}).isOk());
    file("changed.txt", "newer");
    for (const char* name : {"gone.txt", "Rod.sldprt", "Press.sldasm", "Disk"})
        remove_all(local / name);
    ASSERT_TRUE(service.archiveProject(ownProject().id, true).isOk());
    // A plain file takes the place of the folder for rescued files. As nothing can be stored
    // there, the uploads have to wait with their content instead of failing and losing it.
    const Path kept = PathInfo::userDataDirectory() / "Rescued";
    std::ofstream(kept) << "no folder";
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    for (const char* name : {"gone.txt", "Press.sldasm"}) {
        Tests::waitUntil([&] { return job(name).exists("workerLog"); });
        EXPECT_EQ(job(name)["status"].asHString(), "waiting");
    }
    remove(kept);
    waitForUploads();
    // The original still has the same content, so no second copy is needed. The changed file is
    // kept as it was when it was uploaded.
    EXPECT_FALSE(exists(kept / "same"));
    EXPECT_EQ(FileUtil::readTextFile(kept / "changed/changed.txt"), "2");
    EXPECT_EQ(FileUtil::readTextFile(kept / "gone/gone.txt"), "3");
    EXPECT_EQ(FileUtil::readTextFile(kept / "Press/Press.sldasm"), "Rod.sldprt");
    // A part is kept in a numbered folder beside its assembly, so parts with equal names wouldn't
    // overwrite each other.
    EXPECT_EQ(FileUtil::readTextFile(kept / "Press/1/Rod.sldprt"), "4");
    // Each note contains the path of its folder, so the comparison shows that no two of them were
    // mixed up.
    for (const char* folder : {"Disk", "Disk/A", "Disk/A/B"})
        EXPECT_EQ(FileUtil::readTextFile(kept / folder / "Notes/Notes.txt"), folder);
    EXPECT_THAT(job("gone.txt")["workerLog"].asHString(), HasSubstr(kept.string()));
}

TEST_F(Upload, WaitsUntilTheDiskIsWellAgain) {
    // The upload is accepted although nothing can be written. It waits with a reason in its log
    // and goes on by itself when the disk is good again.
    for (const HString state : {"full", "read-only"}) {
        run("Store.Disk " + state);
        ASSERT_TRUE(start({file(state + ".txt")}).isOk());
        Tests::waitUntil([&] { return job(state + ".txt").exists("workerLog"); });
        EXPECT_EQ(job(state + ".txt")["status"].asHString(), "waiting");
        run("Store.Disk good");
    }
    waitForUploads();
    EXPECT_THAT(names(inbox.id), ElementsAre("full", "read-only"));
}

TEST_F(Upload, WaitsForRoomToTranslateAFile) {
    // Builds a binary mesh file: a header of 80 bytes, the number of triangles in 4 bytes, and 50
    // bytes for each triangle. 30,000 triangles make 1,500,084 bytes, more than the room granted
    // below.
    HString triangles(80, ' ');
    constexpr std::uint32_t count = 30'000;
    triangles.append(reinterpret_cast<const char*>(&count), sizeof(count));
    for (std::uint32_t i = 0; i < count; ++i) {
        // Lays the triangles out in rows of 200 and varies their height: i = 1 gives 7919 % 1000 =
        // 919, so z is 0.919. The largest product is about 237 million and fits into 32 bits.
        const float x = float(i % 200), y = float(i / 200), z = float(i * 7919 % 1000) / 1000;
        const float numbers[] = {0, 0, 1, x, y, z, x + 1, y, 0, x, y + 1, z / 2};
        triangles.append(reinterpret_cast<const char*>(numbers), sizeof(numbers)).append(2, '\0');
    }
    const auto waits = [&](const Path& uploaded, std::uintmax_t room) {
        // The file has to be in the queue before room gets short, or the start itself could fail.
        // When the block ends there is room again, and the upload must complete.
        OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
        ASSERT_TRUE(start({uploaded}).isOk());
        {
            const Tests::FullDisk disk(room);
            OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
            Tests::waitUntil([&] { return job(uploaded.filename()).exists("workerLog"); });
        }
        EXPECT_EQ(job(uploaded.filename())["status"].asHString(), "waiting")
            << job(uploaded.filename())["workerLog"].asHString();
        waitForUploads();
    };
    waits(file("Grid.stl", triangles), 1'000'000);
    // There is room for a copy of the design, but not for what an upload adds to it.
    const Path design = local / "Copy.v3d";
    copy_file(service.content(item("Grid", inbox.id).tipVersionId()), design);
    waits(design, file_size(design));
    EXPECT_THAT(names(inbox.id), ElementsAre("Copy", "Grid"));
}

TEST_F(Upload, ListsAllFilesThatFailAndTellsTheUserHowManyTheyAre) {
    std::vector<Path> files{file("whole.txt")};
    // The streams stay open for the whole test, so these twelve files count as unfinished in both
    // rounds.
    std::list<std::ofstream> unfinished;
    for (int i = 0; i < 12; ++i) {
        files.push_back(file("half " + std::to_string(i) + ".txt"));
        unfinished.emplace_back(files.back(), std::ios::app);
    }
    for (const bool isScript : {false, true}) {
        Ku::ScriptedAnswers::get()->automated(isScript);
        const HString message = ToHString(start(files).toString());
        // A user gets the total and the first ten names, "half 0" to "half 9". A script gets every
        // name instead, since nobody is there to look up the rest.
        EXPECT_EQ(message.find("12 files") != HString::npos, !isScript);
        EXPECT_THAT(message, HasSubstr("half 9.txt"));
        EXPECT_EQ(message.find("half 10.txt") != HString::npos, isScript);
        for (const Path& each : files | std::views::drop(1)) {
            EXPECT_EQ(job(each.filename())["status"].asHString(), "failed") << each;
            EXPECT_FALSE(job(each.filename()).exists("targetFolderId")) << "the script would fail at its end";
        }
        waitForUploads();
    }
    // The complete file is uploaded in each round in spite of the failures, hence the second copy.
    EXPECT_THAT(names(inbox.id), ElementsAre("whole", "whole (2)"));
}

TEST_F(Upload, WhoeverWaitsAtTheEndForUploadsLearnsWhatStopsThem) {
    for (const bool fails : {false, true}) {
        Tests::run(L"Store.Answers slow 3000 upload");
        ASSERT_TRUE(start({file("notes.txt")}).isOk());
        Ku::UploadShutdownDialog dialog(nullptr);
        dialog.show();
        EXPECT_EQ(dialog.windowTitle(), "Uploads in progress");
        // The title has to follow the connection in both directions while the dialog stays open.
        for (const auto& [cable, title] :
             {std::pair(L"out", "Uploads paused"), {L"in", "Uploads in progress"}}) {
            Tests::run(IString(L"Service.Cable ") + cable);
            Tests::waitUntil([&] { return dialog.windowTitle() == title; });
            EXPECT_EQ(dialog.windowTitle(), title);
        }
        // With false the project remains as it is, so the upload completes and the dialog closes
        // by itself. With true the project refuses the file, and the dialog must stay to tell it.
        ASSERT_TRUE(service.archiveProject(ownProject().id, fails).isOk());
        Tests::waitUntil([&] { return !dialog.isVisible() || dialog.windowTitle() == "Uploads failed"; });
        EXPECT_EQ(dialog.isVisible(), fails);
    }
}

TEST_F(Upload, WhatEndsAtTheLastMomentIsNotCalledUnfinishedButFailuresAreNamed) {
    for (const bool fails : {false, true}) {
        Tests::run(L"Store.Answers slow 1000 upload");
        const Path wedge = fails ? file("Wedge.stl", "no mesh") : sample("Wedge.stl");
        ASSERT_TRUE(start({wedge, file("notes.txt")}).isOk());
        // Lists both files as unfinished at first. They end while the dialog is open: it closes if
        // both have arrived, and otherwise turns into a list of the failures.
        Ku::UploadJobListDialog dialog({L"Wedge.stl", L"notes.txt"}, nullptr);
        dialog.show();
        for (const QLabel* const label : dialog.findChildren<QLabel*>())
            EXPECT_FALSE(label->text().contains(" go on ")) << "the question before has told this";
        Tests::waitUntil([&] { return !dialog.isVisible() || dialog.windowTitle() == "Uploads failed"; });
        EXPECT_EQ(dialog.isVisible(), fails);
        EXPECT_EQ(CloudService::CloudFileStore::get()->numQueuedFiles(), 0);
        if (fails)
            EXPECT_EQ(dialog.findChild<QListWidget*>()->item(0)->text(), "Wedge.stl");
    }
}

TEST_F(Upload, WhoeverQuitsNowIsNotKeptWaiting) {
    Document* const block = design("Block");
    Tests::run(L"Store.Answers slow 10000 upload");
    addBody(block, L"Pin", 2);
    Status status;
    ASSERT_TRUE(block->save(status));
    const auto* const store = CloudService::CloudFileStore::get();
    const auto isUploading = [&] { return store->getRunningUploadJobs().at(0)->status() == "uploading"; };
    // Quitting must meet an upload that is really being sent and not one that only waits in the
    // queue.
    Tests::waitUntil(isUploading);
    ASSERT_TRUE(isUploading());
    const Tests::LoggedLines log;
    Tests::run(L"Test.Dialog goOnButton click");
    // False means that the program may exit. The queued click answers the question, and the log
    // must show that no dialog was left without an answer.
    EXPECT_FALSE(Ku::Commands::ExitApplicationCmdDef::shouldCancelExitApplication());
    EXPECT_THAT(log.lines(), HasSubstr("UploadJobList dialog"));
    EXPECT_THAT(log.lines(), testing::Not(HasSubstr("Nobody has answered")));
    EXPECT_EQ(store->numQueuedFiles(), 1) << "it goes on at the next start";
    Tests::run(L"Store.Answers good");
}

TEST_F(Upload, WhoeverWaitsAtTheEndLearnsThatTheServiceRefusesTheUploads) {
    // The service is reachable but answers each upload with 503. To the user this is a pause and
    // not a failure, since the file is tried again.
    Tests::run(L"Store.Answers 503 0 upload");
    ASSERT_TRUE(start({file("notes.txt")}).isOk());
    Ku::UploadShutdownDialog dialog(nullptr);
    dialog.show();
    Tests::waitUntil([&] { return dialog.windowTitle() == "Uploads paused"; });
    EXPECT_EQ(dialog.windowTitle(), "Uploads paused");
    dialog.close();
    const Tests::LoggedLines log;
    Tests::run(L"Test.Dialog goOnButton click");
    EXPECT_FALSE(Ku::Commands::ExitApplicationCmdDef::shouldCancelExitApplication());
    EXPECT_THAT(log.lines(), HasSubstr("Pause jobs in UploadShutdownDialog"));
    EXPECT_THAT(log.lines(), testing::Not(HasSubstr("UploadJobList dialog")))
        << "the user has just read when the uploads go on";
    Tests::run(L"Store.Answers good");
    // The service refused the file until now, so its job is cancelled lest it arrive during a
    // later test.
    EXPECT_TRUE(JobManager::Manager::get()->cancelJob(job("notes.txt")["id"].asIString()));
}

TEST_F(Upload, WhoeverWaitsAtTheEndForASaveLearnsThatItsProjectRefusesIt) {
    Document* const block = design("Block");
    Tests::run(L"Store.Answers slow 500 upload");
    Status status;
    // Two saves of one design are queued, so the second still waits while the first is being sent.
    for (const int size : {2, 3}) {
        addBody(block, L"Pin", size);
        ASSERT_TRUE(block->save(status));
    }
    Ku::UploadShutdownDialog dialog(nullptr);
    dialog.open();
    EXPECT_EQ(dialog.windowTitle(), "Uploads in progress");
    ASSERT_TRUE(service.archiveProject(ownProject().id, true).isOk());
    Tests::waitUntil([&] { return dialog.windowTitle() == "Uploads failed"; });
    EXPECT_EQ(dialog.windowTitle(), "Uploads failed");
    EXPECT_TRUE(dialog.isVisible());
    // The project accepts files again, so the saves can still be sent and don't remain stuck in
    // the queue.
    ASSERT_TRUE(service.archiveProject(ownProject().id, false).isOk());
    block->close();
}

TEST_F(Upload, WhoeverWaitsAtTheEndLearnsThatAColleagueHoldsASaveBack) {
    Document* const block = design("Block");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    Tests::run(L"Store.Colleague reserve Block");
    addBody(block, L"Pin", 2);
    Status status;
    ASSERT_TRUE(block->save(status));
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    const auto* const store = CloudService::CloudFileStore::get();
    // The reserved design has no running job, yet its save is still queued. A dialog that looked
    // only at running jobs would take everything as done.
    Tests::waitUntil([&] { return store->getRunningUploadJobs().empty(); });
    EXPECT_EQ(store->numQueuedFiles(), 1);

    // Stands for any work that can't be continued at the next start. The script answers only the
    // question about uploads, so the exit has to stop at the second question.
    const auto other = std::make_shared<JobManager::Job>(JobManager::Job::fileImport, "other", JSONNode());
    other->onCancel = [] { return Status(); };
    JobManager::Manager::get()->add(other);
    Tests::run(L"Test.Dialog goOnButton click");
    EXPECT_TRUE(Ku::Commands::ExitApplicationCmdDef::shouldCancelExitApplication())
        << "the exit must also ask about the other work, which it would cancel";
    EXPECT_TRUE(JobManager::Manager::get()->cancelJob(other->persistentId()));

    Ku::UploadShutdownDialog dialog(nullptr);
    dialog.open();
    Tests::waitUntil([&] { return dialog.windowTitle() == "Uploads paused"; });
    EXPECT_EQ(dialog.windowTitle(), "Uploads paused");
    // With the reservation gone the save is sent, and the dialog must close without a click.
    Tests::run(L"Store.Colleague release Block");
    Tests::waitUntil([&] { return !dialog.isVisible(); });
    EXPECT_FALSE(dialog.isVisible());
    block->close();
}

TEST_F(Upload, AnAssemblyShowsTheFilesThatItShowedOnDiskOrNone) {
    // The folder was copied with its assembly, and then got another bolt.
    const Path former = local / "2020", copied = local / "2021";
    create_directory(former);
    run("Document.Create VeltraAssetType");
    run("Document.Save " + (former / "Bolt.v3d").string());
    run("Document.CloseAll");
    run("Document.Create VeltraAssetType");
    run("Commands.Start VeltraImportCommand path string::" + (former / "Bolt.v3d").string());
    run("Document.Save " + (former / "Cart.v3d").string());
    run("Document.CloseAll");
    // Copies the files of the folder, so the assembly in the copy still holds the path of the bolt
    // in the former one.
    copy(former, copied);
    run("Document.Open " + (copied / "Bolt.v3d").string());
    // Only the copied bolt gets a body. From now on the number of bodies tells which bolt an
    // assembly shows: 1 for the copy and 0 for the former one.
    addBody(shown(), L"Shaft", 5);
    run("Document.Save");
    run("Document.CloseAll");

    // Opens the uploaded assembly and counts the bodies of its first part. -1 means that the part
    // wasn't found, which differs from a bolt without bodies.
    const auto bodiesOfPart = [this](const HString& assembly) {
        run("Document.CloseAll");
        Ku::ScriptedAnswers::get()->add(L"Open");
        const auto* const part =
            root(open(item(assembly, inbox.id).id))->instances().at(0)->targetComponent();
        Ku::ScriptedAnswers::get()->clear();
        return part ? int(part->bodies().size()) : -1;
    };
    upload({copied / "Cart.v3d"});
    EXPECT_THAT(job("Cart.v3d")["workerLog"].asHString(), HasSubstr("Bolt"));
    EXPECT_EQ(bodiesOfPart("Cart"), 1) << "it shows the bolt of the former folder";

    const Path stick = local / "Stick", away = local / "Away";
    create_directory(stick);
    copy_file(former / "Cart.v3d", stick / "Cart.v3d");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    ASSERT_TRUE(start({copied / "Cart.v3d"}).isOk());
    ASSERT_TRUE(start({stick / "Cart.v3d"}).isOk());
    // Both folders disappear between the start and the upload. For the copied assembly the bolt
    // beside it is lost, and using the former one would show a wrong part. On the stick there was
    // no bolt, so the former path was right all along.
    rename(copied, away);
    remove_all(stick);
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    waitForUploads();
    EXPECT_EQ(bodiesOfPart("Cart (2)"), -1)
        << "the folder was removed before the upload, and the former one has another bolt";
    EXPECT_EQ(bodiesOfPart("Cart (3)"), 0) << "the bolt was never on the stick, and is still in its place";

    run("Document.CloseAll");
    run("Document.Create VeltraAssetType");
    run("Commands.Start VeltraImportCommand path string::" + (former / "Bolt.v3d").string());
    run("Document.Save " + (local / "Frame.v3d").string());
    run("Document.CloseAll");
    // The frame was saved with the former bolt, which is deleted next. The bolt beside its new
    // place is then the only candidate, and it has one body.
    rename(local / "Frame.v3d", away / "Frame.v3d");
    remove_all(former);
    upload({away / "Frame.v3d"});
    EXPECT_EQ(bodiesOfPart("Frame"), 1) << "the frame and a bolt were moved into one folder";
}

TEST_F(Upload, ADrawingThatCannotBeReadIsStoredAsItIsButADesignIsRefused) {
    // What can't be read as a drawing may still be worth keeping as a file. A design that can't be
    // read would be an item that never opens.
    upload({file("Sheet.v2d", "of another program")});
    EXPECT_EQ(item("Sheet", inbox.id).tipVersion, 1);
    upload({file("Block.v3d", "no design")});
    EXPECT_THAT(job("Block.v3d")["workerLog"].asHString(), HasSubstr("damaged or no design"));
}

TEST_F(Upload, ADrawingIsKnownToShowItsDesign) {
    Document* const block = design("Block");
    const Path sheet = local / "Sheet.v2d";
    drawingOf(block, "Plan");
    // The drawing goes to disk and comes back as an upload, so its link to the design has to be
    // recovered from the file.
    run("KuCommands.SaveDocumentCopyAsCmd " + sheet.string());
    upload({sheet});
    const auto shown = service.references(item("Sheet", inbox.id).tipVersionId());
    ASSERT_EQ(shown.size(), 1u);
    EXPECT_EQ(shown[0].kind + " of " + shown[0].toItemId, "DRAWING of " + ToHString(block->lineageId()));
}

TEST_F(Upload, AFileBecomesTheNextVersionOfAnItem) {
    Document* const block = design("Block");
    const HString id = ToHString(block->lineageId());
    const std::map<HString, HString> next{{"reImport", "true"}, {"dmsId", id}, {"extUrn", id}};
    // The design is open here, and a new version from outside would conflict with what is on the
    // screen.
    EXPECT_THAT(ToHString(start({sample("Wedge.stl")}, next).toString()), HasSubstr("close the design"));
    run("KuCommands.SaveDocumentCopyAsCmd " + (local / "Copy.v3d").string());
    closeAll();

    // An open local copy is another document than the item, so it must not stop the upload.
    run("KuCommands.OpenDocCmd " + (local / "Copy.v3d").string());
    upload({sample("Wedge.stl")}, next);
    closeAll();
    // The mesh became version 2 and this copy becomes version 3. The two uploads after it are
    // refused, so the count stays at 3.
    upload({local / "Copy.v3d"}, next);
    upload({file("Hull.3dm")}, next);
    EXPECT_EQ(job("Hull.3dm")["status"].asHString(), "failed")
        << "the new version must be refused, since the item would no longer be a design";
    // The first 300 bytes are not a complete mesh. The item must keep its good version instead of
    // getting a part of the file.
    upload({file("Half.stl", FileUtil::readTextFile(sample("Wedge.stl"))->substr(0, 300))}, next);
    EXPECT_THAT(job("Half.stl")["workerLog"].asHString(), HasSubstr("not replaced. The file ends too early"));
    EXPECT_EQ(item("Block", home).tipVersion, 3);
    // The part number belongs to the item, so it has to survive although the content now comes
    // from other files.
    for (const int version : {2, 3})
        EXPECT_EQ(partNumber(Store::versionId(id, version)), partNumber(Store::versionId(id, 1)));
    EXPECT_EQ(root(open(id))->children<Geometry::Body>().at(0)->name(), L"Block");

    upload({file("Plan.pdf", "one")});
    const std::map<HString, HString> plan{{"reImport", "true"}, {"dmsId", item("Plan", inbox.id).id}};
    EXPECT_THAT(ToHString(start({file("Other.pdf", "two"), file("Third.pdf")}, plan).toString()),
                HasSubstr("single file"));
    // The item keeps its name and takes only the content of the new file.
    upload({file("Other.pdf", "two")}, plan);
    EXPECT_THAT(names(inbox.id), ElementsAre("Plan"));
    EXPECT_EQ(stored("Plan"), "two");

    upload({file("Arm.prt.3", "one")});
    const HString arm = item("Arm.prt", inbox.id).id;
    // The number at the end isn't part of the item's name, so state 4 follows state 3 within the
    // same item.
    upload({file("Arm.prt.4", "two")}, {{"reImport", "true"}, {"dmsId", arm}});
    EXPECT_EQ(stored("Arm.prt"), "two");
}

TEST_F(Upload, ANewFileOnItsWaySaysWhyItDoesNotOpenYet) {
    run("Store.Answers slow 60000 upload");
    ASSERT_TRUE(start({file("Plan.pdf")}).isOk());
    Ku::CommandContext context(Ku::CommandContext::programCode);
    context.addArgument(
        "fileUri", ToIString(CloudService::CloudFileStore::get()->getAllQueuedFiles().back().lineageUrn));
    EXPECT_THAT(
        ToHString(Ku::Commands::CommandRun(L"CyclonOpenAttachmentCommand", context).status().toString()),
        HasSubstr("still on its way"));
    run("Store.Answers good");
    waitForUploads();
}

TEST_F(Upload, AddInsTakeFilesOverAndAddOptions) {
    run("Store.UploadAddIn cancel");
    upload({file("cancelled.pdf")});
    // Switches the cancelling off, makes the add-in take text files over itself, and lets it add
    // an option for translations.
    for (const char* line : {"off", "take txt", "option wantWireframeSketch no"})
        run("Store.UploadAddIn " + HString(line));
    upload({file("taken.txt"), sample("Wedge.stl")});
    // The cancelled file isn't there, and neither is the one that the add-in took over.
    ASSERT_THAT(names(inbox.id), ElementsAre("Wedge"));
    // The added option must be stored with the version beside the program's own, so it can be seen
    // later how the file was translated.
    EXPECT_EQ(
        JSONNode(service.version(item("Wedge", inbox.id).tipVersionId())->properties)["translationOptions"]
            .stringify(),
        R"({"sourceOptions":{"unit":"mm"},"targetOptions":{"wantWireframeSketch":"no"}})");
    run("Store.UploadAddIn off");
}

TEST_F(Upload, ATranslationForANewDesignIsOpenedFromItsJobAndLeavesNoItem) {
    upload({sample("Wedge.stl")}, {{"append", "true"}, {"NewDesignFromLocalWithCloud", "true"}});
    // The translated design exists only in its job, so it is opened from there and not from an
    // item.
    const auto translation = JobManager::Manager::get()->getJob(job("Wedge.stl")["id"].asIString());
    Ku::Commands::CyclonOpenAttachmentCmdDef::openAttachmentForSpecialJob(translation.get());
    ASSERT_TRUE(shown());
    // The new design has unsaved changes and no place yet, so the user decides where it goes.
    EXPECT_TRUE(shown()->isDirty() && shown()->path().empty());
    EXPECT_TRUE(names(inbox.id).empty());
}

TEST_F(Upload, ARecordedUploadIsReplayedWithoutTheDialog) {
    ASSERT_TRUE(TranscriptMgr::get()->startRecording(local / "script.txt").isOk());
    click({L"uploadButton"});
    // Two equal names in different folders and a semicolon and a space in other names check that
    // the recorded line keeps each path whole.
    for (const char* const lid : {"Box/Left/Lid.txt", "Box/Right/Lid.txt"})
        file(lid);
    upload({file("a;b.txt"), local / "Box", file("c d.txt")}, {{"append", "true"}});
    TranscriptMgr::get()->endRecording();
    Status status;
    TranscriptMgr::get()->replay(local / "script.txt", status);
    // The names with (2) come from the replay, so each file was uploaded exactly once more and
    // into the same folders.
    EXPECT_THAT(names(inbox.id), ElementsAre("a;b", "a;b (2)", "c d", "c d (2)"))
        << ToHString(status.toString());
    const HString box = service.folders(inbox.id).front().id;
    for (const Store::Folder& side : service.folders(box))
        EXPECT_THAT(names(side.id), ElementsAre("Lid", "Lid (2)")) << side.name;
}

TEST_F(Upload, AReplayTellsWhatBecomesOfItsUploadsAndListsThemOnce) {
    const auto replay = [&](const HString& name) {
        // The file is written anew for each replay with content that isn't a mesh. As a ".stl" it
        // has to fail; as a ".txt" it is stored as it is.
        FileUtil::writeFile(local / "script.txt", "Commands.Start UploadCommand folder string::" + inbox.id +
                                                      " path string::" + file(name, "no mesh").string());
        Status status;
        TranscriptMgr::get()->replay(local / "script.txt", status);
        // The replay waits for the upload and reports on it, but must not add a second entry to
        // the job list for that.
        EXPECT_EQ(std::ranges::count(JobManager::Manager::get()->jobs(), ToIString(name),
                                     [](const auto& each) { return each->displayName(); }),
                  1);
        return ToHString(status.toString());
    };
    EXPECT_THAT(replay("Broken.stl"), HasSubstr("Upload Broken failed"));
    EXPECT_EQ(job("Broken.stl")["status"].asHString(), "failed");
    run("Store.Disk full");
    // A full disk only delays the upload, so the message must say that the file is still waiting
    // and must not call it failed.
    EXPECT_THAT(replay("plan.txt"),
                testing::AllOf(HasSubstr("not arrived in its project yet"), HasSubstr("disk is full"),
                               testing::Not(HasSubstr("failed"))));
    EXPECT_EQ(job("plan.txt")["status"].asHString(), "waiting");
    run("Store.Disk good");
    waitForUploads();
    EXPECT_THAT(names(inbox.id), ElementsAre("plan"));
}

TEST_F(Upload, APathDoesNotMeanAnotherFileWhileItsDesignIsBeingUploaded) {
    upload({file("Wedge.pdf")});
    const HString sheet = item("Wedge", inbox.id).id;
    // While offline the design stays in the queue, and the older ".pdf" is the only item named
    // "Wedge" that the service knows.
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    EXPECT_TRUE(start({sample("Wedge.stl")}).isOk());
    const HString path = ToHString(CloudBrowser::Transcript::Object::toPath(ToIString(inbox.id))) + "/Wedge";
    // The path was made for a folder, so its mark is exchanged for that of an item. The result is
    // the item's identifier or, on failure, the message.
    const auto find = [&](HString text) {
        CloudBrowser::Transcript::Object found;
        const Status status = found.toObject(text.replace(text.find(":F="), 3, ":L="), found.id, found.type);
        return status.isOk() ? found.id : ToHString(status.toString());
    };
    // Returning the ".pdf" would be wrong, because the same path means the design as soon as that
    // has arrived. With an extension there is no doubt, and the search succeeds at once.
    EXPECT_THAT(find(path), HasSubstr("still being uploaded"));
    EXPECT_EQ(find(path + ".pdf"), sheet);
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    waitForUploads();
    EXPECT_EQ(find(path), find(path + ".v3d"));
    EXPECT_NE(find(path), sheet);
}

TEST_F(Upload, ARecordedLineAboutAFileDoesNotFindTheUploadOfItsName) {
    using Object = CloudBrowser::Transcript::Object;
    HString found;
    // Adds a text command for the length of the test, so a replayed script can look up a path and
    // leave the result in "found".
    const TextCommandFunction find("UploadTest", "Find", "Finds a file", "%s", [&](const auto& parameters) {
        Object file;
        const Status status = Object::toObject(ToHString(parameters[0]), file.id, file.type);
        found = file.id;
        return TextCommandResult(status.isError(), status.toString());
    });
    upload({file("Part.txt")});
    const HString former = item("Part", inbox.id).id;
    const auto script = local / "script.txt";
    ASSERT_TRUE(TranscriptMgr::get()->startRecording(script).isOk());
    click({L"uploadButton"});
    upload({file("Part.txt")}, {{"append", "true"}});
    // The recorded line means the older file, but the script uploads another "Part.txt" just
    // before it.
    TranscriptMgr::get()->write(L"UploadTest.Find " + Strings::quote(Object::toPath(ToIString(former))));
    TranscriptMgr::get()->endRecording();
    for (const bool isThere : {true, false}) {
        if (!isThere) {
            // With the older file gone, the replay stores its own upload under the very name that
            // the line contains. The line must still fail and not take this file for the one that
            // was meant.
            for (const Store::Item& each : service.items(inbox.id))
                ASSERT_TRUE(service.trashItem(each.id).isOk());
        }
        Status status;
        TranscriptMgr::get()->replay(script, status);
        EXPECT_EQ(status.isOk(), isThere) << ToHString(status.toString());
        EXPECT_EQ(found, isThere ? former : "");
    }
}

TEST_F(Upload, ARecordedLineFindsTheFileThatAScriptBeforeItHasUploaded) {
    std::vector<HString> found;
    const TextCommandFunction find("UploadTest", "Find", "Finds a file", "%s", [&](const auto& parameters) {
        CloudBrowser::Transcript::Object file;
        const Status status = file.toObject(ToHString(parameters[0]), file.id, file.type);
        found.push_back(file.id);
        return TextCommandResult(status.isError(), status.toString());
    });
    upload({file("Part.txt")});
    const auto inner = local / "inner.txt", outer = local / "outer.txt";
    // The inner script does the upload and the outer one only calls it, so the outer recording has
    // no upload line of its own.
    FileUtil::writeFile(inner, "Commands.Start UploadCommand folder string::" + inbox.id +
                                   " path string::" + file("Part.txt").string());
    ASSERT_TRUE(TranscriptMgr::get()->startRecording(outer).isOk());
    const IString line = L"Transcripting.Replay " + Strings::quote(ToIString(inner.string()));
    run(ToHString(line));
    // While recording, the upload got the name "Part (2)", because "Part" was taken. The line
    // written below refers to this item.
    const HString recorded = item("Part (2)", inbox.id).id;
    TranscriptMgr::get()->write(line);
    TranscriptMgr::get()->write(
        L"UploadTest.Find " + Strings::quote(CloudBrowser::Transcript::Object::toPath(ToIString(recorded))));
    TranscriptMgr::get()->endRecording();
    Status status;
    TranscriptMgr::get()->replay(outer, status);
    // In the replay the same upload becomes "Part (3)". The recorded line has to lead there,
    // although "Part (2)" still exists.
    EXPECT_THAT(found, ElementsAre(item("Part (3)", inbox.id).id)) << ToHString(status.toString());
}

TEST_F(Upload, AFileOfAnotherProgramIsSavedAndThenSavedAgain) {
    CloudBrowser::Browser::get()->setCurrentFolderPath({home, inbox.id});
    const HString line = "KuCommands.CyclonSaveNonVeltraFileCmd " + (local / "Plan.pdf").string();
    // The file isn't on the disk yet, so the first attempt has to fail before any dialog opens.
    EXPECT_THAT(ToHString(attempt(line).message), HasSubstr("Invalid file Path"));
    Ku::DialogScript::get()->add(L"editName", L"Plan");
    // The first save asks for a place and a name. The second finds the item and only needs
    // consent, which makes the new content version 2.
    for (const auto& [content, button] : {std::pair("one", L"SaveButton"), {"two", L"save"}}) {
        file("Plan.pdf", content);
        click({button});
        run(line);
        waitForUploads();
    }
    EXPECT_EQ(item("Plan", inbox.id).tipVersion, 2);
    EXPECT_EQ(stored("Plan"), "two");
    // As in a recording
    run("Commands.Start CyclonSaveNonVeltraFileCommand FilePath string::" + (local / "Plan.pdf").string() +
        " CyclonItemName string::Copy CyclonParentFolder string::" + home);
    waitForUploads();
    EXPECT_EQ(item("Copy", home).tipVersion, 1);
}

TEST_F(Upload, OfflineTheSmallDialogAsksForNameAndProject) {
    // The small dialog depends on this flag, which is set before the first save is tried.
    FlagsManager::get()->set("veltra-offline-destination-dialog", true);
    newDesign(L"Untitled");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    Ku::DialogScript::get()->add(L"editName", L"Hinge");
    Ku::DialogScript::get()->add(L"projectCombo", ToIString(ownProject().name));
    click({L"SaveBtn"});
    run("Commands.Start CyclonSaveCommand");
    // Replaces the destination in the upload dialog while offline. There only a project can be
    // chosen, so the file goes to its root folder, like the design before it.
    Ku::DialogScript::get()->add(L"changeLocationButton", L"click");
    Ku::DialogScript::get()->add(L"projectCombo", ToIString(ownProject().name));
    click({L"SaveBtn", L"uploadButton"});
    ASSERT_TRUE(start({file("Notes.txt")}, {{"append", "true"}}).isOk());
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    waitForUploads();
    EXPECT_THAT(names(home), testing::IsSupersetOf({"Hinge", "Notes"}));
}

}  // namespace
