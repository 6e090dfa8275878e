/*
 * Runs the program on short scripts of text commands and checks what the writer of such a script
 * gets: the exit status, the output, the errors and the files left on disk. The tests hand lists
 * of lines to Tests::execute, where a leading "-" marks a line that may fail. Runs that get the
 * same data folder build on each other's designs, so their order within a test matters. Relative
 * file names refer to the current folder, which many tests set to a new one first, and which stays
 * set for the whole process. Where a test needs its own arguments, environment or closed output,
 * it starts the program or a shell with QProcess, and two tests open the store of a finished run
 * with LocalService.
 */
#include "Platform/Base/Files.h"
#include "Platform/Data/Service/LocalService.h"
#include "Tests/Application/Veltra.h"

#include <QtCore/QDir>

#include <unistd.h>

#include <fstream>

using testing::HasSubstr;
using testing::Not;

// Both lines fail, but only the second one counts. The message of the first goes to the output,
// since its "-" allows the failure, and must stay out of the errors, where it would look like the
// reason for status 1.
TEST(Execute, says_which_line_failed_and_why) {
    const auto outcome = Tests::execute({"-Commands.Start Missing", "Commands.Start NoSuchCommand"});
    EXPECT_EQ(outcome.status, 1);
    EXPECT_THAT(outcome.output, HasSubstr("\"Missing\""));
    EXPECT_THAT(outcome.errors, HasSubstr("Commands.Start NoSuchCommand: There is no command"));
    EXPECT_THAT(outcome.errors, Not(HasSubstr("Missing")));
}

// A failure that is allowed must not reach the exit status, not even when it is that of the last
// and only line.
TEST(Execute, ends_well_when_only_lines_failed_that_may) {
    const auto outcome = Tests::execute({"-Commands.Start Missing"});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
}

// The quoted text begins in the first entry and ends in the second. The two are one command,
// joined by a line break, with the blanks on both sides of it kept. The "-" covers the whole
// command, and Store.Tree in the output shows that reading goes on behind the closing quote.
TEST(Execute, takes_a_text_of_several_lines_as_it_was_recorded) {
    const auto outcome =
        Tests::execute({"-TextCommands.List \"two  ", "  lines\"", "TextCommands.List Store"});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    EXPECT_THAT(outcome.output, HasSubstr("There is no area \"two  \n  lines\"."));
    EXPECT_THAT(outcome.output, HasSubstr("Store.Tree"));
}

// The quote in 5" opens a text that no later line closes. If it took in the rest of the script,
// the second line would be lost, so the output must have both the complaint about the first line
// and the answer of the second.
TEST(Execute, goes_on_after_a_line_without_its_closing_quote) {
    const auto outcome = Tests::execute({"-TextCommands.List 5\" tall", "TextCommands.List Store"});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    EXPECT_THAT(outcome.output, HasSubstr("The closing quote is missing."));
    EXPECT_THAT(outcome.output, HasSubstr("Store.Tree"));
}

TEST(Execute, counts_what_python_scripts_print_and_raise) {
    const auto folder = Tests::newFolder();
    // The script leaves several loose ends. Its first child lives until its parent is gone, so a
    // run that waited for this child before it ended would wait for good. The daemon would sleep
    // for ten minutes. A closing handler and an atexit function still have something to print
    // after the exception.
    Ks::FileUtil::writeFile(
        folder / "raises.py",
        "import atexit, kvn, multiprocessing, os, time\natexit.register(print, 'the end')\n"
        "def outlive(program):\n    while os.getppid() == program: time.sleep(0.1)\n"
        "multiprocessing.Process(target=outlive, args=[os.getpid()]).start()\n"
        "daemon = multiprocessing.Process(target=time.sleep, args=[600], daemon=True)\ndaemon.start()\n"
        "print(daemon.pid, end='', file=open(__file__ + '.pid', 'w'))\n"
        "kvn.Scripts.OnClosing(lambda: print('goodbye'))\n"
        "print('so far')\nraise ValueError('no further')");
    const QString run = "KuCommands.RunScriptCmd " + QString::fromStdString(folder);
    const auto failed = Tests::execute({run + "/raises.py"});
    EXPECT_EQ(failed.status, 1);
    // The three texts must follow each other directly: first what the script printed, then the
    // closing handler, then the atexit function.
    EXPECT_THAT(failed.output, HasSubstr("so far\ngoodbye\nthe end\n"));
    const auto daemon = Ks::FileUtil::readTextFile(folder / "raises.py.pid");
    ASSERT_TRUE(daemon);
    // The script has written the daemon's process number into the file. In /proc the command line
    // is empty for a process that has ended but was not collected yet, and a missing file gives an
    // empty text too, so both count as ended.
    Tests::waitUntil(
        [&] { return Ks::FileUtil::readTextFile("/proc/" + *daemon + "/cmdline").value_or("").empty(); });
    // A count of exactly one also fails if the same exception is reported twice.
    EXPECT_EQ(QString::fromStdString(failed.errors).count("ValueError: no further"), 1) << failed.errors;
    EXPECT_THAT(Tests::execute({run + "/missing.py"}).errors, HasSubstr("missing.py can't be read"));

    // Both inner.py and handles.py import this module. Whether they share one list or get one each
    // shows whether a script that runs within another one has its own modules.
    Ks::FileUtil::writeFile(folder / "shared.py", "users = []");
    Ks::FileUtil::writeFile(folder / "inner.py",
                            "import shared\nshared.users.append('inner')\nprint(__name__, shared.users)\n"
                            "raise ValueError('no further')");
    // Python source can't contain zero bytes, so this file can be read but not compiled. That sets
    // it apart from missing.py, which doesn't exist, and the two must get different messages.
    Ks::FileUtil::writeFile(folder / "damaged.py", std::string(2, '\0'));
    // Runs four scripts from within a script and prints each refusal. The name ./handles is the
    // script itself in another spelling, so a comparison of the paths as plain text would not
    // notice that it runs already. The pool has one worker, which first waits half a second, so
    // the part number is set by a thread after the last statement of the script.
    Ks::FileUtil::writeFile(
        folder / "handles.py",
        "import kvn, os, shared, sys, threading\n"
        "from concurrent.futures import ThreadPoolExecutor\n"
        "for script in 'inner', './handles', 'damaged', 'missing':\n"
        "    try: kvn.KuCommands.RunScriptCmd(f'{os.path.dirname(__file__)}/{script}.py')\n"
        "    except kvn.CommandError as error: print(error)\n"
        "print(shared.users, sys.modules['__main__'].script, sys.modules['shared'] is shared)\n"
        "pool = ThreadPoolExecutor(1)\n"
        "pool.submit(threading.Event().wait, 0.5)\n"
        "pool.submit(kvn.Document.PartNumber, 'late')");
    // The last line prints the part number. It can print "late" only if the run waits for the
    // script's pool before it goes on to the next line.
    const auto handled =
        Tests::execute({"Document.Create VeltraAssetType", run + "/handles.py", "Document.PartNumber"});
    EXPECT_EQ(handled.status, 0) << handled.errors;
    // The dots in the pattern match brackets. The list in inner.py is ['inner'], but the one in
    // handles.py is still [], so each script had its own copy of shared. The word "missing" is the
    // last value of the loop variable in handles.py, which shows that __main__ is the module of
    // the outer script again.
    EXPECT_THAT(handled.output,
                testing::ContainsRegex(
                    "__main__ .'inner'.\n[^\n]*ValueError: no further\n[^\n]*handles.py is running "
                    "already.\n[^\n]*damaged.py is damaged[^\n]*\n[^\n]*missing.py can't be read.\n.. "
                    "missing True\nlate\n$"));
}

// The first run only makes a file whose content can be compared with that after the second run.
TEST(Execute, ends_at_the_first_line_that_fails_and_saves_nothing_unasked) {
    std::filesystem::current_path(Tests::newFolder());
    Tests::execute({"Document.Create VeltraAssetType", "Document.Save first"});
    const auto saved = Ks::FileUtil::readTextFile("first.v3d");
    ASSERT_TRUE(saved);
    // The first missing file is tolerated, so the design gets renamed. The second one ends the
    // script before both lines that save. The file must keep its old content, so the changed
    // design isn't saved at the end of the run either.
    const auto outcome =
        Tests::execute({"Document.Open first.v3d", "-Document.Open missing", "Document.Rename Changed",
                        "Document.Open missing", "Document.Save", "Document.SaveAs second"});
    EXPECT_EQ(outcome.status, 1);
    // One line break means one message. Neither the skipped lines nor the unsaved change may add
    // another.
    EXPECT_EQ(QString::fromStdString(outcome.errors).count('\n'), 1) << outcome.errors;
    EXPECT_FALSE(std::filesystem::exists("second.v3d"));
    EXPECT_EQ(Ks::FileUtil::readTextFile("first.v3d"), saved);
}

// A relative name belongs to the current folder, not to the folder of the design that is open. The
// test makes keep.v3d in two folders, opens the older one by its full path and then saves "other",
// which must not land beside it.
TEST(Execute, writes_the_file_that_it_was_told_from_any_folder) {
    const auto data = Tests::newFolder(), former = Tests::newFolder();
    const QString keep = QString::fromStdString((former / "keep.v3d").string());
    EXPECT_EQ(Tests::execute({"Document.Create VeltraAssetType", "Document.Save " + keep}, data).status, 0);
    const auto kept = Ks::FileUtil::readTextFile(former / "keep.v3d");

    std::filesystem::current_path(Tests::newFolder());
    const QString wedge = QString::fromStdString((Tests::sourceFolder() / "Tests/Files/Wedge.stl").string());
    // The two Test.Dialog lines come before KuCommands.ExportCmd, since answers have to be ready
    // when the dialog opens: they enter the name "asked" and press the button. The data folder is
    // given as data/data/.., the same folder in a longer spelling, which exists since the run
    // above.
    const auto outcome = Tests::execute(
        {"Document.Create VeltraAssetType", "Document.Save keep.v3d", "Document.Open " + keep,
         "Document.Rename Other", "Document.Save other", "Document.Open \"" + wedge + "\"",
         "Document.SaveThumbnail wedge.png", "Test.Dialog editName asked", "Test.Dialog SaveButton click",
         "KuCommands.ExportCmd", "Dashboard.SaveCmd First Wedge"},
        data / "data/..");
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    for (const char* const file : {"keep.v3d", "other.v3d", "wedge.png", "asked.stl"})
        EXPECT_TRUE(std::filesystem::exists(file)) << file;
    // The older file has the same name as the one saved by the second run, so a save into the
    // wrong folder would show here.
    EXPECT_EQ(Ks::FileUtil::readTextFile(former / "keep.v3d"), kept);

    // Uses the data folder of the run before, so the tree must list Wedge from that run beside the
    // newly filed design.
    const auto filed =
        Tests::execute({"Document.Open keep.v3d", "Dashboard.SaveCmd First Filed", "Store.Tree"}, data);
    EXPECT_THAT(filed.output, testing::AllOf(HasSubstr("\"Wedge\""), HasSubstr("\"Filed\"")));
    const auto design = Ks::FileUtil::readTextFile("keep.v3d");
    // Each line runs alone after the design was opened, must fail and must leave nothing behind. A
    // missing folder isn't made, a design doesn't get the ending of another format, and neither a
    // picture nor a translation may replace the design file keep.v3d.
    for (const QString line :
         {"Document.Save nowhere/part", "Document.SaveAs part.step", "Window.Snapshot nowhere/window.png",
          "Window.Snapshot keep.v3d", "VeltraTranslator.SaveSPDFile keep.v3d"})
        EXPECT_EQ(Tests::execute({"Document.Open keep.v3d", line}, data).status, 1) << line.toStdString();
    EXPECT_FALSE(std::filesystem::exists("nowhere"));
    EXPECT_EQ(Ks::FileUtil::readTextFile("keep.v3d"), design);
}

TEST(Execute, fails_at_a_question_that_nobody_answers_and_tells_how_to) {
    // Each pair holds a line that asks something and a part of the advice that its failure has to
    // print: the control to fill in with Test.Dialog, or the choices for Test.Answer.
    const std::pair<const char*, const char*> cases[] = {
        {"KuCommands.UploadCmd", "\"Upload\". A line before this one does: Test.Dialog"},
        {"KuCommands.SaveAsImageCmd", "Test.Dialog comboBoxSize"},
        {"Commands.Start CyclonSaveCommand", "It has no usable editNme"},
        {"Document.Close", R"(Test.Answer "Save" | "Don't Save" | "Cancel")"},
        {"Document.SaveAs", "Test.Answer <file>"}};
    QStringList lines{"Document.Create VeltraAssetType", "Document.Rename Lamp"};
    // Only CyclonSaveCommand gets an answer, and it is one for a control that doesn't exist,
    // editNme. The message must name this control, so that a typing error in an answer can be
    // found.
    for (const auto& [line, hint] : cases) {
        if (QString(line).contains("CyclonSave"))
            lines << "Test.Dialog editNme Lamp";
        // With the "-", one run can go through all the questions. Only the Document.Close that is
        // added after the loop lacks it and leads to status 1.
        lines << QString("-") + line;
    }
    const auto outcome = Tests::execute(lines << "Document.Close");
    EXPECT_EQ(outcome.status, 1);
    for (const auto& [line, hint] : cases)
        EXPECT_THAT(outcome.output, HasSubstr(hint)) << line;
}

// Answers are prepared before the line that asks, so one that no line asks for would go unnoticed
// if the run didn't report it at its end.
TEST(Execute, waits_for_nobody_and_names_what_it_was_not_asked_and_has_not_run) {
    const auto folder = Tests::newFolder();
    std::filesystem::current_path(folder);
    Ks::FileUtil::writeFile("stay.py", "import kvn\nkvn.Scripts.OnClosing(lambda: False)");
    // The first two answers fit no question of this script, while "Quit Anyway" is for the exit,
    // to which the handler in stay.py objects by returning False. Another line follows the exit,
    // yet the status is 0, because the script itself has ended the program.
    const auto outcome =
        Tests::execute({"Test.Answer \"Don't Save\"", "Test.Dialog SaveButton click",
                        "Document.Create VeltraAssetType", "KuCommands.RunScriptCmd stay.py",
                        "Document.PartNumber Loose", "-Document.PartNumber", "Test.Answer \"Quit Anyway\"",
                        "Commands.Start ExitApplicationCommand", "Document.Create VeltraAssetType"});
    for (const char* const answer : {"\"Don't Save\"", "\"SaveButton\""})
        EXPECT_THAT(outcome.errors, HasSubstr(std::string("Nothing has asked for the answer ") + answer));
    // Two reports mean that the third answer, "Quit Anyway", was used.
    EXPECT_EQ(QString::fromStdString(outcome.errors).count("Nothing has asked"), 2) << outcome.errors;
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
}

// Unlike in the test above, no line of the script asks for the exit. The work that was left undone
// must then show as status 1.
TEST(Execute, fails_if_the_program_ends_itself_before_the_script_does) {
    std::filesystem::current_path(Tests::newFolder());
    // The script catches the error of its own command and then sleeps for ten minutes. A program
    // that waited for it to return would not close in time, so it has to interrupt the script.
    Ks::FileUtil::writeFile("blocked.py",
                            "import kvn, time\ntry: kvn.Service.Update('withdrawn')\n"
                            "except kvn.CommandError: pass\ntime.sleep(600)");
    const QString create = "Document.Create VeltraAssetType";
    // The lines that make the program close carry a "-", so the failure that counts is that of a
    // later line that didn't get its turn. The last case has no later line, and there the error
    // must name the script that was interrupted.
    const std::pair<QStringList, const char*> cases[] = {
        {{"Service.Cable out", "Test.Answer OK", "Test.Answer OK", "-Service.OfflineDays 15",
          "-Sleeper.Sleep 500", create, "TextCommands.List Store"},
         "The program was closed before this line"},
        {{"-Service.Update withdrawn", create}, "The program was closed before this line"},
        {{"-Service.Update major", create}, "The program was closed before this line"},
        {{"Transcripting.Replay blocked.py"}, "blocked.py: The program is being closed."}};
    for (const auto& [lines, error] : cases) {
        const auto outcome = Tests::execute(lines);
        EXPECT_EQ(outcome.status, 1) << lines.join('\n').toStdString();
        EXPECT_THAT(outcome.errors, HasSubstr(error));
    }
}

/// Lines of which the last one must fail, and a part of its error message.
const std::pair<QStringList, const char*> notDone[] = {
    {{"Commands.Start UserHubsCommand hub string::typo"}, "There is no team \"typo\""},
    {{"Commands.Start SaveDocumentCommand path string::typo/lamp.v3d"}, "There is no folder"},
    {{"Commands.Start SaveDocumentAsCommand path string::typo/lamp.v3d"}, "There is no folder"},
    {{"Commands.Start CopyToDesktopCommand path string::typo/lamp.v3d"}, "There is no folder"},
    {{"Commands.Start ExportCommand path string::typo/lamp.stl"}, "There is no folder"},
    {{"Document.Close", "KuCommands.ExportCmd lamp.stl"}, "No design is open"},
    {{"Document.Close", "KuCommands.SaveDocumentCmd lamp"}, "No design is open"},
    {{"Document.Close", "KuCommands.SaveDocumentCopyAsCmd lamp"}, "No design is open"},
    {{"Document.Close", "Commands.Start EditInPlaceCmd"}, "No design is open"},
    {{"Document.Close", "KuCommands.SaveAsImageCmd \"8 8 true false\" lamp.png"}, "No design is shown"},
    {{"Dashboard.SaveCmd First \"my lamp\nDocument.Close\""}, "line breaks"},
    {{"Configurations.Add \"Long\nShort\""}, "line breaks"},
    {{"Document.Rename \"Long\nShort\""}, "line breaks"},
    {{"Document.NewComponentInPlace \"Long\nShort\""}, "line breaks"},
    {{"Dashboard.SaveCmd First \" \""}, "Enter a name"},
    {{"Document.Rename \" \""}, "needs a name"},
    {{"Document.SaveAs \" \""}, "names no file"},
    {{"Test.Answer typo/lamp", "Document.SaveAs"}, "There is no folder"},
    {{"Dashboard.ActivateProject Workshop", "Store.DeleteProject Workshop /archive",
      "Dashboard.ActivateProject \"My First Project\"", "Dashboard.SaveCmd First Lamp",
      "Document.Save /waitForUpload", "Store.DeleteProject \"My First Project\" /archive",
      "Document.Create VeltraAssetType", "Dashboard.SaveCmd First Arm"},
     "Choose another one with Dashboard.ActivateProject"},
    {{"Store.PersonalHub 2", "Commands.Start UserHubsCommand hub string::personal closeDocuments string::no",
      "Dashboard.ActivateProject \"Project 1\"", "Document.Create VeltraAssetType",
      "Dashboard.SaveCmd First Bolt", "Dashboard.ActivateProject \"Project 2\"",
      "Document.Create VeltraAssetType",
      "Commands.Start VeltraImportCommand path \"item::CBNP:1:L=Project 1/Bolt\"",
      "Dashboard.SaveCmd First Frame"},
     "refers to a design in another project"},
    {{"Store.PersonalHub 0", "Commands.Start UserHubsCommand hub string::personal closeDocuments string::no",
      "Document.Create VeltraAssetType", "-Dashboard.SaveCmd First Bolt", "Commands.Start CyclonSaveCommand"},
     "Create a project first"},
    {{"Dashboard.ActivateProject Workshop", "Store.DeleteProject Workshop /archive",
      "Commands.Start UploadCommand path string::lamp.v3d"},
     "Choose another one with Dashboard.ActivateProject"},
    {{"Dashboard.SaveCmd First Lamp", "Configurations.Add Empty", "Configurations.Show Empty Wedge off",
      "Store.Tree", "KuCommands.WorkOffline 1", "Document.Save"},
     "Go online, then save it again"},
    {{"Dashboard.SaveCmd First Lamp", "Configurations.Add Empty", "Configurations.Show Empty Wedge off",
      "Store.Tree", "KuCommands.WorkOffline 1", "Test.Answer Save", "Test.Answer OK",
      "Commands.Start CloseAllDocumentsCommand"},
     "Go online, then save it again"},
    {{"Configurations.Add Short", "Dashboard.SaveCmd First Lamp"},
     "Test.Answer \"Configured\" | \"Standard\""},
    {{"KuCommands.SaveDocumentAsCmd lamp.step"}, "Designs are saved as .v3d"},
    {{"Document.Save lamp.v2d"}, "Designs are saved as .v3d"},
    {{"Document.CopyToDesktop lamp.v2d"}, "Designs are saved as .v3d"},
    {{"Document.Create VeltraDrawingAssetType", "Document.SaveAs plan.v3d"}, "Drawings are saved as .v2d"},
    {{"Test.Answer lamp.v3d", "Commands.Start StartTranscriptingCommand"}, "is the name of a design"},
    {{"Document.CopyToDesktop lamp.v3z", "Commands.Start VeltraImportCommand path string::lamp.v3z"},
     "This file is an archive. Upload it, and use its design: "},
    {{"Test.Answer \"\"", "KuCommands.OpenDocCmd"}, "Canceled by the user"},
    {{"Test.Dialog CancelButton click", "KuCommands.ExportCmd"}, "Canceled by the user"},
    {{"Test.Dialog CancelButton click", "Commands.Start OpenDesignCommand"}, "Canceled by the user"},
    {{"Test.Dialog CancelButton click", "Commands.Start VeltraImportCommand"}, "Canceled by the user"},
    {{"Test.Dialog cancelButton click", "KuCommands.UploadCmd"}, "Canceled by the user"},
    {{"Test.Dialog uploadButton click",
      "Commands.Start UploadCommand path string::parts append string::true"},
     "parts/circle"},
    {{"Test.Dialog uploadButton click", "Commands.Start UploadCommand path string::odd append string::true"},
     "odd/two\tcolumns.txt\nNo file was uploaded."},
    {{"Commands.Start UploadCommand path string::/dev/null"}, "invalid file /dev/null"},
    {{"Commands.Start UploadCommand path string::" + QString("parts;").repeated(10) + "odd"},
     "odd: Is a directory"},
    {{"Test.Dialog cancelButton click", "KuCommands.SaveAsImageCmd"}, "Canceled by the user"},
    {{"Test.Dialog comboBoxSize Huge", "KuCommands.SaveAsImageCmd"}, "The entries of comboBoxSize are"},
    {{"Document.Rename Lamp2", "Test.Answer Cancel", "Commands.Start CloseDocumentCommand"}, "stays open"},
    {{"Document.Rename Lamp2", "Test.Answer Cancel", "KuCommands.CloseAllDocumentsCmd"},
     "Canceled by the user"},
    {{"Document.DumpDocSchemaByFile broken.v3d out.xml /F"}, "broken.v3d"},
    {{"Document.SaveThumbnail lamp.gif"}, "Thumbnails are PNG files"},
    {{"KuCommands.RestoreCameraCmd typo"}, "There is no named view"},
    {{"Commands.Start PasteCommand"}, "There is nothing that can be pasted"},
    {{"Dashboard.SaveCmd First Lamp R1 perhaps"}, "true or false, not perhaps"},
    {{"KuCommands.SaveAsImageCmd \"8 8 true false\" lamp.gif"}, "Unsupported image format"},
    {{"KuCommands.SaveAsImageCmd \"8 8 true false\" lamp.pdf"}, "Unsupported image format"},
    {{"KuCommands.SaveAsImageCmd \"8 8 true false\" lamp.step"}, "Unsupported image format"},
    {{"Document.PartNumber L-1", "Test.Answer Cancel", "MockLogin.Logout"}, "The user stays signed in"},
    {{"KuCommands.AssetShellCmd 77:0"}, "\"77:0\" is no open design"},
    {{"KuCommands.SwitchAssetCmd"}, "is no open design"},
    {{"Camera.Set 0,0,9 0,0,0 0,0,0 1 9 8 8 1"}, "not qualified"},
    {{"Camera.Set 0,0,9 0,0,0 0,1,0 1 9 0 8 1"}, "not qualified"},
    {{"Camera.Set 0,0,9 0,0,0 0,1,0 1 9 8 8 7"}, "not qualified"},
    {{"Document.Close", "Camera.Set 0,0,9 0,0,0 0,1,0 1 9 8 8 7"}, "not qualified"},
    {{"Document.Close", "Camera.PerspectiveAngle 170"}, "between 1 and 160"},
    {{"Commands.Start PreviewImageCommand AutoDownload int::1"}, "Image file not found"},
    {{"CDE.udahometab nonsense"}, "not with nonsense"},
    {{"NamedView.UpdateNamedViewName typo"}, "There is no named view"},
    {{"Dashboard.OpenOfflineFile lamp"}, "Switch to offline mode first"},
    {{"Render.uploadSPD"}, "Need to save the document first"},
    {{"Asset.Path some words"}, "one word too many"},
    {{"Document.OpenLink urn:varn.local:lineage:gone"}, "It is no longer"},
    {{"Dashboard.SaveCmd First Lamp",
      "Commands.Start CreateVersionCommand extUrn item::urn:varn.local:lineage:gone isAccepted int::1 "
      "milestoneName string::R1"},
     "There is nothing at"},
    {{"Dashboard.SaveCmd First Lamp",
      "Commands.Start CreateVersionCommand extUrn string::urn:varn.local:lineage:gone isAccepted int::1 "
      "milestoneName string::R1"},
     "It is no longer"},
    {{"Dashboard.SaveCmd First Lamp", "Store.Tree", "Store.Colleague trash Lamp",
      "Commands.Start CreateVersionCommand isAccepted int::1 milestoneName string::R1"},
     "It is in the trash"}};

class ExecuteLines : public testing::TestWithParam<int> {};
// Makes one test for each row of the table. The range follows the size of the table, so a new row
// needs no other change, but a row in the middle moves the numbers of those after it.
INSTANTIATE_TEST_SUITE_P(NotDone, ExecuteLines, testing::Range(0, int(std::size(notDone))));

// Each row runs in a new folder with the same files, so a file that one row writes can't change
// the result of another.
TEST_P(ExecuteLines, are_never_taken_for_done) {
    const auto& [lines, reason] = notDone[GetParam()];
    std::filesystem::current_path(Tests::newFolder());
    // This file has the ending of a design but not the content of one, for the row that reads it
    // with Document.DumpDocSchemaByFile.
    Ks::FileUtil::writeFile("broken.v3d", "no design");
    std::filesystem::create_directory("parts");
    Ks::FileUtil::writeFile("parts/note.txt", "note");
    // The link leads back to the folder that holds it. A walk that simply followed links would go
    // on through parts/circle/circle and so forth.
    std::filesystem::create_directory_symlink(".", "parts/circle");
    std::filesystem::create_directory("odd");
    // The name contains a tab. Since the folder has nothing else but a link to itself, no file is
    // left to upload, and the row expects that message too. In the folder parts, an ordinary file
    // remains.
    Ks::FileUtil::writeFile("odd/two\tcolumns.txt", "note");
    std::filesystem::create_directory_symlink(".", "odd/circle");
    const QString wedge = QString::fromStdString((Tests::sourceFolder() / "Tests/Files/Wedge.stl").string());
    // Each row starts with a saved design named lamp, so it lists only what leads to its failure.
    // The two fixed lines have no "-": if one of them failed, the errors would begin with that
    // line, and the check for the last line of the row would notice.
    const auto outcome =
        Tests::execute(QStringList{"Document.Open \"" + wedge + "\"", "Document.Save lamp"} + lines);
    EXPECT_EQ(outcome.status, 1);
    EXPECT_THAT(outcome.errors, HasSubstr(lines.last().toStdString() + ": "));
    EXPECT_THAT(outcome.errors, HasSubstr(reason));
    // A command that is refused for a missing folder must not make that folder, and a design must
    // not be written as lamp.step.
    EXPECT_FALSE(std::filesystem::exists("typo"));
    EXPECT_FALSE(std::filesystem::exists("lamp.step"));
}

// Tries both orders. Short is added before the first save, which then asks whether to save a
// configured design, so the answer stands before it. Long is added to a design that has been saved
// already. In both cases the row must still be listed after the save.
TEST(Execute, keeps_the_rows_of_a_configuration_table_without_columns) {
    const QString create = "Document.Create VeltraAssetType";
    const auto outcome = Tests::execute({create, "Configurations.Add Short", "Test.Answer Configured",
                                         "Dashboard.SaveCmd First Lamp", "Configurations.List", create,
                                         "Dashboard.SaveCmd First Arm", "Configurations.Add Long",
                                         "Document.Save", "Configurations.List"});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    EXPECT_THAT(outcome.output, testing::AllOf(HasSubstr("Short (active)"), HasSubstr("Long (active)")));
}

TEST(Execute, writes_no_picture_that_would_lack_a_component) {
    // The current folder is a new one that stays empty up to the end, since the lines name their
    // pictures without a folder.
    const auto folder = Tests::newFolder();
    std::filesystem::current_path(folder);
    const std::string pictures[] = {
        "Document.SaveThumbnail lamp.png", "KuCommands.SaveAsImageCmd \"8 8 true false\" lamp.png",
        "Camera.Snapshot 0,0,9 0,0,0 0,1,0 1 8 8 lamp .", "VeltraTranslator.SaveSPDFile lamp.spd"};
    // Lamp Shade is put into processing before Desk Lamp is opened, since the design has to lack
    // this component when the pictures are taken.
    QStringList lines{
        "Store.Processing \"Lamp Shade\"",
        "Commands.Start CyclonOpenAttachmentCommand fileUri \"item::CBNP:1:L=Samples/Desk Lamp\""};
    for (const std::string& picture : pictures)
        lines << QString::fromStdString("-" + picture);
    const auto outcome = Tests::execute(lines);
    for (const std::string& picture : pictures)
        EXPECT_THAT(outcome.output, HasSubstr(picture + ": "));
    // Four lines and four messages: each way to write a picture has to check for the missing
    // component. The empty folder then shows that none of them left a part of a file.
    EXPECT_EQ(QString::fromStdString(outcome.output).count("can't be shown now: Lamp Shade"), 4)
        << outcome.output;
    EXPECT_TRUE(std::filesystem::is_empty(folder));
}

TEST(Execute, says_why_it_uploads_nothing_of_a_folder) {
    const auto folder = Tests::newFolder();
    for (const char* const name : {"many & more", "plan.lpdf"})
        std::filesystem::create_directory(folder / name);
    // The loop includes 1000, so it makes 1001 files, one more than the message allows.
    for (int i = 0; i <= 1000; ++i)
        Ks::FileUtil::writeFile(folder / "many & more" / std::to_string(i), "");
    // The quotes keep the blanks of "many & more" within one argument. The "-" lets the second
    // upload run after the first was refused.
    const auto upload = [&](const char* name) {
        return "-Commands.Start UploadCommand append string::true path \"string::" +
               QString::fromStdString(folder / name) + '"';
    };
    const auto outcome = Tests::execute({upload("many & more"), upload("plan.lpdf")});
    EXPECT_THAT(outcome.output, HasSubstr("/many & more holds more than 1000 files"));
    EXPECT_THAT(outcome.output, HasSubstr("The folder is a package"));
}

TEST(Execute, says_why_an_upload_lacks_a_part_of_the_file_or_has_not_arrived) {
    auto content = *Ks::FileUtil::readTextFile(Tests::sourceFolder() / "Tests/Files/Sector.step");
    const auto file = Tests::newFolder() / "half.step";
    // Replaces the first "= PLANE", which has seven characters, by "= LOST", so that one entity is
    // spoiled and the others stay. If the sample had no plane, find would return npos and replace
    // would throw, so the test can't go on with a file that is whole.
    Ks::FileUtil::writeFile(file, content.replace(content.find("= PLANE"), 7, "= LOST"));
    // The ending in next turns an upload into a new version of the design half instead of a new
    // design.
    const QString upload = "Commands.Start UploadCommand path string::",
                  next = R"( reImport string::true dmsId "item::CBNP:1:L=My First Project/half")",
                  half = QString::fromStdString(file),
                  whole = QString::fromStdString(Tests::sourceFolder() / "Tests/Files/Sector.step");
    // The script uploads the spoiled file as a design, then again as its version 2. Two files
    // joined by a semicolon are refused, which the "-" allows. Then a colleague locks the design,
    // so the last upload, though its file is whole, can't arrive and leads to status 1.
    const auto outcome = Tests::execute({upload + half, "Store.Tree", upload + half + next, "Store.Tree",
                                         "-" + upload + half + ';' + whole + next,
                                         "Store.Colleague lock half", upload + whole + next});
    EXPECT_THAT(outcome.output, HasSubstr("\"number\": 2")) << "a file with errors may be the next version";
    EXPECT_THAT(outcome.output, HasSubstr("Please select a single file."))
        << "two files can't be the next version of one design";
    EXPECT_EQ(outcome.status, 1);
    EXPECT_THAT(outcome.errors,
                HasSubstr("half.step: The file has errors, so parts of the design may be missing"));
    EXPECT_THAT(outcome.errors, HasSubstr("tried again at the next start. This file is locked."));
}

TEST(Execute, says_what_becomes_of_a_refused_save_and_which_design_gets_no_name) {
    // The design is saved while offline, and its project is archived before the connection comes
    // back. The refusal therefore arrives long after Dashboard.SaveCmd has succeeded, and the run
    // must still report it. The answer "Open" has to stand before the line that reconnects, since
    // the question comes up then.
    const auto refused =
        Tests::execute({"Dashboard.ActivateProject Workshop", "Dashboard.SimulateOfflineMode true",
                        "Document.Create VeltraAssetType", "Dashboard.SaveCmd one Frame", "Document.Close",
                        "Store.DeleteProject Workshop /archive", "Test.Answer Open",
                        "Dashboard.SimulateOfflineMode false", "-Document.Rename Truss"});
    EXPECT_THAT(refused.errors, HasSubstr("tried again at the next start. This project is archived"));
    EXPECT_THAT(refused.errors, Not(HasSubstr("save the design again")));
    EXPECT_THAT(refused.output, HasSubstr("Document.Rename Truss: The project has refused the last save"));

    // The save that should be named Rel-H waits offline while a colleague saves the same design.
    // After the connection is back, the name can't simply go to the newest version, because that
    // is the colleague's, so the errors must say that it was not given.
    const auto overtaken =
        Tests::execute({"Document.Create VeltraAssetType", "Dashboard.SaveCmd a Rod",
                        "Document.Create VeltraAssetType", "Dashboard.SaveCmd a Frame",
                        R"(Commands.Start VeltraImportCommand path "item::CBNP:1:L=My First Project/Rod")",
                        "Dashboard.SaveCmd b", "Transcripting.WaitWithEvents 2",
                        "Dashboard.SimulateOfflineMode true", R"(Dashboard.SaveCmd c "" Rel-H true)",
                        "Store.Colleague save Frame", "Dashboard.SimulateOfflineMode false"});
    EXPECT_THAT(overtaken.errors, HasSubstr("Frame: The name \"Rel-H\" was not given"));
}

// The warning belongs to the runs that open the design later, not to the one that made the save,
// so all runs use the same data folder.
TEST(Execute, says_when_it_opens_a_save_that_will_not_arrive) {
    const auto data = Tests::newFolder();
    const QString item = "\"item::CBNP:1:L=My First Project/",
                  open = "Commands.Start CyclonOpenAttachmentCommand fileUri " + item,
                  create = "Document.Create VeltraAssetType",
                  insert = "Commands.Start VeltraImportCommand path " + item + "Pin\"";
    // Pin is saved, put into Rig and then saved a second time with slow uploads. So the second
    // save is still on its way while Pin is closed, opened again and closed. The last line cancels
    // its job, which leaves this save only on this computer.
    const auto saved = Tests::execute(
        {create, "Configurations.Add Full", "Test.Answer Configured", "Dashboard.SaveCmd one Pin", create,
         insert, "Dashboard.SaveCmd one Rig", "Document.Close", "Document.Activate Pin.v3d",
         "Document.PartNumber P-2", "Store.Answers slow 3000 upload", "Dashboard.SaveCmd two",
         "Document.Close", open + "Pin\"", "Document.Close", "Store.Job cancel Pin.v3d"},
        data);
    EXPECT_EQ(saved.status, 0) << saved.errors;
    EXPECT_THAT(saved.errors, Not(HasSubstr("only on this computer"))) << "the upload was on its way";
    // Rig contains Pin, so opening Rig must give the warning for Pin as well. The names end with a
    // quote because the one before item:: is still open. The status stays 0, since the warning is
    // no failure.
    for (const char* const name : {"Pin\"", "Rig\""}) {
        const auto opened = Tests::execute({open + name}, data);
        EXPECT_EQ(opened.status, 0);
        EXPECT_THAT(opened.errors, HasSubstr("Pin: The last save is only on this computer"));
    }
}

TEST(Execute, goes_to_the_newest_version_by_the_name_that_an_earlier_one_has_too) {
    const auto wedge = QString::fromStdString(Tests::sourceFolder() / "Tests/Files/Wedge.stl");
    // Version 1 is saved before the part number is set, version 2 after it. The script then opens
    // version 1 beside the newer one, so two open documents have the name Old.v3d when
    // Document.Activate has to choose.
    const auto outcome = Tests::execute(
        {"Document.newDesignFromLocal \"" + wedge + "\"", "Dashboard.SaveCmd First Old",
         "Document.PartNumber new", "Dashboard.SaveCmd Second", "Store.Tree",
         R"(Commands.Start CyclonOpenAttachmentCommand fileUri "item::CBNP:1:V=My First Project/Old?1")",
         "Document.Activate Old.v3d", "Document.PartNumber"});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    // Only version 2 has a part number, so "new" as the last line shows which of the two was
    // activated. The line break before it makes sure that the whole line is meant.
    EXPECT_TRUE(QString::fromStdString(outcome.output).trimmed().endsWith("\nnew")) << outcome.output;
}

TEST(Execute, opens_a_drawing_by_its_path_while_it_waits_for_its_upload) {
    const auto wedge = QString::fromStdString(Tests::sourceFolder() / "Tests/Files/Wedge.stl");
    // The drawing is saved after the switch to offline work, so its upload is still waiting when
    // the last line looks for it by its path. Asking the service alone would not find it.
    const auto outcome = Tests::execute(
        {"Document.newDesignFromLocal \"" + wedge + "\"", "Dashboard.SaveCmd First Pin",
         "KuCommands.NewDrawingFromDesignCmd", "KuCommands.WorkOffline 1", "Dashboard.SaveCmd First Sheet",
         R"(Commands.Start CyclonOpenAttachmentCommand fileUri "item::CBNP:1:L=My First Project/Sheet")"});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
}

TEST(Execute, takes_the_picture_of_an_automated_drawing_with_all_its_views) {
    std::filesystem::current_path(Tests::newFolder());
    const auto wedge = QString::fromStdString(Tests::sourceFolder() / "Tests/Files/Wedge.stl");
    const QString picture = "KuCommands.SaveAsImageCmd \"80 60 false true\" ";
    // The first drawing is made from the design and gives the picture to compare with. It is
    // closed without saving, then the automated command draws the same design. Both pictures use
    // the same settings, so their bytes can be compared, and one taken before all views were there
    // would differ.
    const auto outcome = Tests::execute(
        {"Document.newDesignFromLocal \"" + wedge + "\"", "Dashboard.SaveCmd First Pin",
         "KuCommands.NewDrawingFromDesignCmd", picture + "whole.png", "Test.Answer \"Don't Save\"",
         "Document.Close", "KuCommands.AutomatedDrawingCmd", picture + "automated.png"});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    EXPECT_EQ(Ks::FileUtil::readTextFile("automated.png").value(),
              Ks::FileUtil::readTextFile("whole.png").value());
}

/// As in jobs at night, no language is set.
TEST(Execute, writes_each_file_of_a_python_script_under_its_own_name) {
    const auto folder = Tests::newFolder();
    const QString script = "KuCommands.RunScriptCmd " + QString::fromStdString(folder / "all.py");
    // For each text file the script saves a design of the same name, cutting off the four
    // characters of ".txt". The names come from os.listdir and go back to the disk through the
    // program, so both ways have to treat the letters alike.
    Ks::FileUtil::writeFile(folder / "all.py",
                            "import kvn, os\nfolder = os.path.dirname(__file__)\n"
                            "for name in sorted(os.listdir(folder)):\n    if name.endswith('.txt'):\n"
                            "        kvn.Document.Create('VeltraAssetType')\n"
                            "        kvn.Document.Save(os.path.join(folder, name[:-4] + '.v3d'))\n"
                            "        kvn.Document.Close()\n");
    for (const char* name : {"Größe.txt", "Grüße.txt"})
        Ks::FileUtil::writeFile(folder / name, "");
    const QByteArray language = qgetenv("LC_ALL");
    // The program inherits the environment of this process, so the setting is changed here, for
    // both runs, and has to be restored afterwards for the other tests.
    qputenv("LC_ALL", "C");
    const auto written = Tests::execute({script});
    // On old disks, names have other bytes for such letters.
    Ks::FileUtil::writeFile(folder / "Gr\xf6n.txt", "");
    // The byte f6 alone is no valid UTF-8. The file is added only after the first run, so that one
    // can succeed with the other two names.
    const auto refused = Tests::execute({script});
    // qgetenv returns a null array for a variable that isn't set and an empty one for a variable
    // without content. The check for null keeps the two apart, where a check for empty would
    // remove a variable that was set.
    language.isNull() ? qunsetenv("LC_ALL") : qputenv("LC_ALL", language);
    EXPECT_EQ(written.status, 0) << written.errors;
    EXPECT_EQ(refused.status, 1);
    EXPECT_THAT(refused.errors, HasSubstr("Only names in UTF-8 are found"));
    std::set<std::string> designs;
    for (const auto& file : std::filesystem::directory_iterator(folder)) {
        if (file.path().extension() == ".v3d")
            designs.insert(file.path().stem());
    }
    // A set is sorted by bytes, and ö (c3 b6) comes before ü (c3 bc), so this order is certain.
    EXPECT_THAT(designs, testing::ElementsAre("Größe", "Grüße"));
    std::filesystem::remove(folder / "Gr\xf6n.txt");  // Qt can't remove a file with such a name
}

/// The progress window of a long script must not hold back the question, since the script waits for the
/// answer.
TEST(Execute, asks_a_python_script_about_a_refused_upload) {
    const auto file = Tests::newFolder() / "online.py";
    // The script computes for two seconds without a sleep, long enough to count as a long one, and
    // only then reconnects. The refused upload therefore turns up while the script runs.
    Ks::FileUtil::writeFile(file,
                            "import kvn, time\nstart = time.monotonic()\n"
                            "while time.monotonic() < start + 2: pass\n"
                            "kvn.run('Dashboard.SimulateOfflineMode false')");
    // No answer is prepared, so the question has to fail the script's line, and its text appears
    // in the errors.
    const auto outcome = Tests::execute(
        {"Dashboard.ActivateProject Workshop", "Dashboard.SimulateOfflineMode true",
         "Document.Create VeltraAssetType", "Dashboard.SaveCmd First Lamp",
         "Store.DeleteProject Workshop /archive", "KuCommands.RunScriptCmd " + QString::fromStdString(file)});
    EXPECT_EQ(outcome.status, 1);
    EXPECT_THAT(outcome.errors, HasSubstr("\"Lamp\" could not be uploaded to project \"Workshop\""));
}

TEST(Execute, tells_which_other_files_an_assembly_shows) {
    std::filesystem::current_path(Tests::newFolder());
    for (const char* const folder : {"first", "copy", "elsewhere"})
        std::filesystem::create_directory(folder);
    const QString create = "Document.Create VeltraAssetType",
                  insert = "Commands.Start VeltraImportCommand path string::first/pin.v3d";
    // Both rigs insert the pin from the folder first, but only one of them is saved beside it. The
    // folder copy gets a different pin with the same name.
    const auto made = Tests::execute(
        {create, "Document.Save first/pin.v3d", create, insert, "Document.Save first/rig.v3d", create, insert,
         "Document.Save elsewhere/rig.v3d", create, "Document.Save copy/pin.v3d"});
    ASSERT_EQ(made.status, 0) << made.errors;
    // Copied as a plain file, without the program, so the rig still holds the reference that it
    // was saved with, while another pin.v3d now lies next to it. The run that opens it must name
    // that file.
    std::filesystem::copy_file("first/rig.v3d", "copy/rig.v3d");
    const auto opened = Tests::execute({"Document.Open copy/rig.v3d"});
    EXPECT_EQ(opened.status, 0);
    EXPECT_THAT(opened.errors, HasSubstr("copy/pin.v3d"));

    // Beside elsewhere/rig.v3d there is no pin at all. For the script this is a question without
    // an answer, so Open raises an error. The script prints it, which keeps the status at 0 and
    // brings the advice into the output.
    Ks::FileUtil::writeFile("asks.py",
                            "import kvn\n"
                            "try: kvn.Document.Open('elsewhere/rig.v3d')\n"
                            "except kvn.CommandError as error: print(error)");
    const auto asked = Tests::execute({"KuCommands.RunScriptCmd asks.py"});
    EXPECT_EQ(asked.status, 0) << asked.errors;
    EXPECT_THAT(asked.output, HasSubstr("Test.Answer \"Open\""));
}

TEST(Execute, draws_the_pictures_of_all_designs_that_it_uploads) {
    const auto folder = Tests::newFolder(), data = Tests::newFolder();
    QStringList lines;
    for (int i = 0; i < 5; ++i) {
        // Each name has a blank before its ending, as in "Wedge0 .stl", which must not count as a
        // change of name when the design is stored without it.
        const auto file = folder / ("Wedge" + std::to_string(i) + " .stl");
        std::filesystem::copy_file(Tests::sourceFolder() / "Tests/Files/Wedge.stl", file);
        lines << "Commands.Start UploadCommand path \"string::" + QString::fromStdString(file) + "\"";
    }
    // Adds the first line again, so that the file Wedge0 goes up twice: six uploads from five
    // files. Only the second upload of Wedge0 needs another name, Wedge0 (2).
    const auto outcome = Tests::execute(lines << lines.first(), data);
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    EXPECT_THAT(outcome.errors, HasSubstr("stored as \"Wedge0 (2)\""));
    EXPECT_EQ(QString::fromStdString(outcome.errors).count("stored as"), 1)
        << "blanks at the end don't count";
    // Opens the store of the finished run in this process to look at the thumbnails themselves.
    // Signing in comes before the search, and close() at the end frees the service for the next
    // test that opens another folder with it.
    auto& service = *Ks::LocalService::get();
    ASSERT_TRUE(service.open(data / "data" / "service").isOk());
    service.signIn(service.localUserId());
    const auto designs = service.search(service.hubs().at(0).id, "Wedge");
    EXPECT_EQ(designs.size(), 6);
    for (const auto& design : designs)
        EXPECT_FALSE(service.thumbnail(design.tipVersionId()).empty()) << design.name;
    service.close();
}

TEST(Execute, uploads_what_was_saved_offline_if_the_connection_has_just_come_back) {
    const auto data = Tests::newFolder();
    // The cable comes back in the very last line, and the slow answer for the hubs delays what
    // follows. A run that ended as soon as its lines were done would leave the design behind, so
    // it has to wait for the upload.
    const auto outcome =
        Tests::execute({"Service.Cable out", "Document.Create VeltraAssetType",
                        "Dashboard.SaveCmd First Frame", "Store.Answers slow 1000 hubs", "Service.Cable in"},
                       data);
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    auto& service = *Ks::LocalService::get();
    ASSERT_TRUE(service.open(data / "data" / "service").isOk());
    service.signIn(service.localUserId());
    EXPECT_EQ(service.search(service.hubs().at(0).id, "Frame").size(), 1);
    service.close();
}

// The counterpart to the test above: the cable stays out, so waiting doesn't help. The save itself
// succeeded, but status 0 would hide that the design is in no project.
TEST(Execute, fails_if_a_lost_connection_has_held_back_a_save) {
    const auto outcome = Tests::execute(
        {"Service.Cable out", "Document.Create VeltraAssetType", "Dashboard.SaveCmd First Frame"});
    EXPECT_EQ(outcome.status, 1);
    EXPECT_THAT(outcome.errors, HasSubstr("\"Frame.v3d\" has not arrived"));
}

/// A replay asks nothing, so it would carry out a recorded command that the user has cancelled.
TEST(Execute, records_nothing_that_was_cancelled) {
    const auto folder = Tests::newFolder();
    const QString steps = QString::fromStdString((folder / "steps.txt").string());
    Ks::FileUtil::writeFile(folder / "plan.pdf", "plan");
    const QString plan = QString::fromStdString((folder / "plan.pdf").string());
    // The first answer names the file for the recording. Later, one command is cancelled by an
    // answer and the other by the button of a dialog, and both carry a "-", since cancelling makes
    // a line fail.
    const auto outcome =
        Tests::execute({"Test.Answer " + steps, "Commands.Start StartTranscriptingCommand",
                        "Document.Create VeltraAssetType", "Document.Rename Lamp", "Test.Answer Cancel",
                        "-KuCommands.LoquoLogoutCmd", "Test.Dialog CancelButton click",
                        "-KuCommands.CyclonSaveNonVeltraFileCmd " + plan + " \"Save As\"",
                        "Commands.Start StopTranscriptingCommand"});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    const auto script = Ks::FileUtil::readTextFile(folder / "steps.txt").value_or("");
    // Shows that something was recorded at all. Without this check, the two below would also pass
    // with an empty or missing file, which value_or turns into an empty text.
    EXPECT_THAT(script, HasSubstr("NewDocumentCommand"));
    EXPECT_THAT(script, testing::Not(HasSubstr("LoquoLogout")));
    EXPECT_THAT(script, testing::Not(HasSubstr("NonVeltraFile")));
}

TEST(Execute, repeats_a_recorded_export) {
    const auto folder = Tests::newFolder();
    std::filesystem::current_path(folder);
    const QString open =
        "Document.Open " + QString::fromStdString((Tests::sourceFolder() / "Tests/Files/Wedge.stl").string());
    // The cancelled export comes first, so the replay would meet it before the real one. The name
    // with a blank checks that the recording keeps the quotes around it.
    const auto recorded =
        Tests::execute({open, "Test.Answer steps.txt", "Commands.Start StartTranscriptingCommand",
                        "Test.Dialog CancelButton click", "-Commands.Start ExportCommand",
                        "Commands.Start ExportCommand path \"string::my wedge.obj\"",
                        "Commands.Start StopTranscriptingCommand"});
    EXPECT_EQ(recorded.status, 0) << recorded.errors;
    // After this, the file can only come from the replay. remove returns true only if there was
    // something to remove, so it also checks that the recorded export has worked.
    EXPECT_TRUE(std::filesystem::remove("my wedge.obj"));
    const auto repeated = Tests::execute({open, "Transcripting.Replay steps.txt"});
    EXPECT_EQ(repeated.status, 0) << repeated.errors;
    EXPECT_TRUE(std::filesystem::exists("my wedge.obj"));
}

TEST(Execute, ends_well_while_the_command_search_is_open) {
    const auto steps = Tests::newFolder() / "steps.txt";
    // The steps stop right after the command search was opened, and no line closes it, so the end
    // of the run meets it open.
    Ks::FileUtil::writeFile(steps,
                            "Commands.SelectDocumentType 2\nCommands.AcceptDocumentTypeDialog\n"
                            "KuCommands.NewDocumentCmd /o delayExecution int::1 fromFileMenu_Hotkey int::1\n"
                            "Commands.Start SearchCommandsCommand\n");
    const auto outcome = Tests::execute({"Transcripting.Replay " + QString::fromStdString(steps.string())});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
}

TEST(Execute, repeats_the_recorded_save_of_a_file_that_was_closed) {
    const auto data = Tests::newFolder();
    std::filesystem::current_path(Tests::newFolder());
    const QString wedge = QString::fromStdString((Tests::sourceFolder() / "Tests/Files/Wedge.stl").string());
    const QStringList make{"Document.Open \"" + wedge + "\"", "Document.Save lamp"};
    const QString file = QDir::current().filePath("lamp.v3d");
    // The recording opens lamp.v3d, renames something in it to Block and answers "Save" when the
    // document is closed. The replay below has no such answer in its script and must save all the
    // same.
    const auto recorded = Tests::execute(
        make + QStringList{"Document.CloseAll", "Test.Answer steps.txt",
                           "Commands.Start StartTranscriptingCommand",
                           "Commands.Start OpenDocumentCommand path string::" + file, "Selections.Set 6",
                           "KuCommands.RenameCommand Block", "Test.Answer Save",
                           "Commands.Start CloseDocumentCommand", "Commands.Start StopTranscriptingCommand"},
        data);
    EXPECT_EQ(recorded.status, 0) << recorded.errors;
    // Makes lamp.v3d again without the change, so the replay starts from the same state as the
    // recording. The content read here, after this run and before the replay, is what the last
    // check compares with.
    EXPECT_EQ(Tests::execute(make, data).status, 0);
    const auto made = Ks::FileUtil::readTextFile("lamp.v3d");
    const auto repeated = Tests::execute({"Transcripting.Replay steps.txt"}, data);
    EXPECT_EQ(repeated.status, 0) << repeated.errors;
    EXPECT_NE(Ks::FileUtil::readTextFile("lamp.v3d"), made) << "the replay must save its change";
}

/// The newest version of each Pin, Rig and Wedge in the answer of Store.Tree, as in "Pin v1, Pin (2) v3".
static std::string newestVersions(const std::string& tree) {
    // Takes a name and the first number in the versions that follow it, so it relies on a list
    // that begins with the newest version. The lazy .*? crosses line ends and stops at the nearest
    // list. One digit is captured, which fits designs of up to nine versions.
    static const QRegularExpression newest(
        R"re("name": "((?:Pin|Rig|Wedge)[^"]*)".*?"versions": \[\s+\{\s+"number": (\d))re",
        QRegularExpression::DotMatchesEverythingOption);
    QStringList versions;
    for (const auto& match : newest.globalMatch(QString::fromStdString(tree)))
        versions << match.captured(1) + " v" + match.captured(2);
    // Sorts by the text, so the order in the tree doesn't matter. A bracket comes before a letter:
    // "Wedge (2) (2) v2" stands before "Wedge (2) v2", and "Wedge v5" is the last one.
    versions.sort();
    return versions.join(", ").toStdString();
}

TEST(Execute, repeats_recorded_uploads_and_copies_without_changing_the_designs_that_have_their_names) {
    const auto data = Tests::newFolder();
    std::filesystem::current_path(Tests::newFolder());
    const QString wedge = QString::fromStdString((Tests::sourceFolder() / "Tests/Files/Wedge.stl").string());
    const QString upload = "Commands.Start UploadCommand path \"string::" + wedge + "\"";
    // This design takes the name Wedge before the recording. The recorded upload is therefore
    // stored as Wedge (2), and its copy as Wedge (2) (2).
    EXPECT_EQ(Tests::execute({upload}, data).status, 0);
    QStringList steps{"Test.Answer steps.txt", "Commands.Start StartTranscriptingCommand", upload,
                      "Transcripting.CopyTo \"CBNP:1:F=My First Project\"",
                      "Test.CopyUI \"CBNP:1:L=My First Project/Wedge (2)\" /okButton"};
    // Changes and saves the old design as well as the two that the recording has made, so each of
    // the three is at version 2 afterwards. A replay must tell them apart: the old one is to be
    // changed again, the others are to be replaced by its own.
    for (const QString design : {"Wedge", "Wedge (2)", "Wedge (2) (2)"})
        steps << "Commands.Start CyclonOpenAttachmentCommand fileUri \"item::CBNP:1:L=My First Project/" +
                     design + "\""
              << "Selections.Set 6"
              << "KuCommands.RenameCommand Block"
              << "Test.Dialog save click"
              << "Commands.Start CyclonSaveCommand";
    const auto recorded = Tests::execute(steps << "Commands.Start StopTranscriptingCommand", data);
    EXPECT_EQ(recorded.status, 0) << recorded.errors;
    EXPECT_THAT(recorded.errors, HasSubstr("new ones: Wedge (2) (2)\n"));
    const QString replay = "Transcripting.Replay steps.txt";
    // This upload is made offline and stays in the data folder, so it sets off only when the next
    // run goes online. Together with the upload in that run, it is under way when the first replay
    // begins.
    EXPECT_EQ(Tests::execute({"KuCommands.WorkOffline 1", upload}, data).status, 0);
    // The two waiting uploads take the names (3) and (4), so the three replays get (5), (6) and
    // (7), each with a copy. Wedge itself was at version 2 after the recording, and three replays
    // bring it to 5.
    const auto repeated = Tests::execute(
        {"Store.Answers slow 1000 upload", "Commands.Start WorkOfflineCommand goOffline int::0", upload,
         replay, "Store.Answers good", "Test.Answer other.txt", "Commands.Start StartTranscriptingCommand",
         replay, replay, "Store.Tree"},
        data);
    EXPECT_EQ(repeated.status, 0) << repeated.errors;
    // Each replay, also one during a recording, changes the design that was there before, and two of its own.
    // The two uploads that arrive during the first one remain as they are.
    EXPECT_EQ(newestVersions(repeated.output),
              "Wedge (2) (2) v2, Wedge (2) v2, Wedge (3) v1, Wedge (4) v1, Wedge (5) (2) v2, Wedge (5) v2, "
              "Wedge (6) (2) v2, Wedge (6) v2, Wedge (7) (2) v2, Wedge (7) v2, Wedge v5")
        << repeated.output;
}

TEST(Execute, replays_with_its_own_copy_of_an_archive_while_another_one_arrives) {
    const auto data = Tests::newFolder();
    std::filesystem::current_path(Tests::newFolder());
    const QString wedge = QString::fromStdString((Tests::sourceFolder() / "Tests/Files/Wedge.stl").string());
    const QString upload =
        "Commands.Start UploadCommand path \"string::" + QDir::current().filePath("rig.v3z") + "\"";
    // The archive holds Rig and the Pin in it. Both names are taken when it is uploaded during the
    // recording, so its designs become Pin (2) and Rig (2), and Pin (2) is changed and saved as
    // version 2.
    const auto recorded = Tests::execute(
        {"Document.newDesignFromLocal \"" + wedge + "\"", "Dashboard.SaveCmd 1 Pin",
         "Document.Create VeltraAssetType",
         "Commands.Start VeltraImportCommand path \"item::CBNP:1:L=My First Project/Pin\"",
         "Dashboard.SaveCmd 1 Rig", "Commands.Start CopyToDesktopCommand path string::rig.v3z",
         "Document.CloseAll", "Test.Answer steps.txt", "Commands.Start StartTranscriptingCommand", upload,
         "Commands.Start CyclonOpenAttachmentCommand fileUri "
         "\"item::CBNP:1:L=My First Project/Pin (2)\"",
         "Selections.Set 6", "KuCommands.RenameCommand Block", "Dashboard.SaveCmd 2",
         "Commands.Start StopTranscriptingCommand"},
        data);
    EXPECT_EQ(recorded.status, 0) << recorded.errors;
    // The slow upload before the replay brings Pin (3) and Rig (3), and the replay's own brings
    // Pin (4) and Rig (4). The recorded line still says Pin (2), but the change must go to Pin
    // (4), so this one has version 2 and Pin (3) stays at 1.
    const auto repeated = Tests::execute(
        {"Store.Answers slow 1000 upload", upload, "Transcripting.Replay steps.txt", "Store.Tree"}, data);
    EXPECT_EQ(repeated.status, 0) << repeated.errors;
    EXPECT_EQ(newestVersions(repeated.output),
              "Pin (2) v2, Pin (3) v1, Pin (4) v2, Pin v1, Rig (2) v1, Rig (3) v1, Rig (4) v1, Rig v1")
        << repeated.output;
}

TEST(Execute, ends_a_replay_soon_whose_uploads_are_refused) {
    std::filesystem::current_path(Tests::newFolder());
    const std::string wedge = (Tests::sourceFolder() / "Tests/Files/Wedge.stl").string();
    // These are two lines, so a refused save has to be reported for save.txt:2. The line that
    // renames the design comes third and must not hide this.
    const std::string save = "Document.newDesignFromLocal \"" + wedge + "\"\nDashboard.SaveCmd 1 Pin\n";
    const std::string refused = "\"Pin\" has not arrived in its project: The service does";
    // Each stream is a temporary that closes at the end of its statement, so the files are
    // complete before the program reads them.
    std::ofstream("save.txt") << save << "Document.Rename Later\n";
    std::ofstream("again.txt") << "Document.PartNumber P-2\nDashboard.SaveCmd 2\n";
    std::ofstream("upload.txt") << "Commands.Start UploadCommand path \"string::" << wedge << "\"\n";
    // After the refusal, the service works again, only slowly. The second replay saves the design
    // that the first one left open, and status 0 shows that the earlier refusal isn't held against
    // this save.
    const auto slow = Tests::execute({"Store.Answers failing 0 upload", "-Transcripting.Replay save.txt",
                                      "Store.Answers slow 1000 upload", "Transcripting.Replay again.txt"});
    EXPECT_EQ(slow.status, 0) << slow.errors;
    // Here the service keeps failing. The second replay has no "-", so it decides the status,
    // while the errors at the end must still mention Pin, whose failure was allowed.
    const auto outcome = Tests::execute({"Store.Answers failing 0 upload", "-Transcripting.Replay save.txt",
                                         "Transcripting.Replay upload.txt"});
    EXPECT_EQ(outcome.status, 1);
    EXPECT_THAT(outcome.output, HasSubstr("save.txt:2: " + refused));
    EXPECT_THAT(outcome.errors,
                HasSubstr("upload.txt:1: Wedge.stl: \"Wedge\" has not arrived in its project"));
    EXPECT_THAT(outcome.errors, HasSubstr("\"Pin.v3d\" has not arrived in its project."));
}

TEST(Execute, writes_and_files_designs_under_the_names_that_it_was_told) {
    std::filesystem::current_path(Tests::newFolder());
    const QString wedge = QString::fromStdString((Tests::sourceFolder() / "Tests/Files/Wedge.stl").string());
    // The names with a dot are the difficult ones: in "Lamp 1.2" the part after the dot is no
    // ending, so the file has to be called Lamp 1.2.v3d. The last save gives a new name to a
    // design that is filed already, which must leave the first one in the tree too.
    const auto outcome = Tests::execute(
        {"Document.Create VeltraAssetType", "Document.Save lamp", "KuCommands.SaveDocumentCmd other",
         "Document.SaveAs \"Lamp 1.2\"", "KuCommands.SaveDocumentCopyAsCmd copy",
         "Document.SaveThumbnail wedge.png \"" + wedge + "\"", "Dashboard.SaveCmd First \"Lamp 1.3\"",
         "Dashboard.SaveCmd First Successor", "Store.Tree"});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    for (const char* const file : {"lamp.v3d", "other.v3d", "Lamp 1.2.v3d", "copy.v3d", "wedge.png"})
        EXPECT_TRUE(std::filesystem::exists(file)) << file;
    EXPECT_THAT(outcome.output, testing::AllOf(HasSubstr("\"Lamp 1.3\""), HasSubstr("\"Successor\"")));
}

// The script in the startup folder would create a design. Since the line then finds none open, the
// script has not run.
TEST(Execute, leaves_the_scripts_of_the_start_to_the_window) {
    const auto data = Tests::newFolder();
    Ks::FileUtil::writeFile(data / "scripts/startup/opens.py",
                            "import kvn\nkvn.Document.Create('VeltraAssetType')");
    const auto outcome = Tests::execute({"Document.PartNumber Lost"}, data);
    EXPECT_THAT(outcome.errors, HasSubstr("No design is open"));
}

TEST(Execute, lets_no_python_script_take_the_work_with_it) {
    const auto data = Tests::newFolder(), folder = Tests::newFolder();
    std::filesystem::current_path(folder);
    Ks::FileUtil::writeFile("helper.py", "def square(x): return x * x");
    // The loop ends nine children right after their start, which must not harm the program that
    // they were forked from. The pool then works with a function from another module, and the last
    // line rewrites that module for the next run of the script.
    Ks::FileUtil::writeFile("pool.py",
                            "import multiprocessing, helper\n"
                            "def work(x): return helper.square(x)\n"
                            "for x in range(9):\n"
                            "    child = multiprocessing.Process(target=work, args=[x])\n"
                            "    child.start()\n"
                            "    child.terminate()\n"
                            "with multiprocessing.Pool(2) as pool: print(pool.map(work, range(4)))\n"
                            "open('helper.py', 'w').write('def square(x): return -x')");
    Ks::FileUtil::writeFile("crash.py", "import os\nos.abort()");
    // The same script runs twice and must load helper.py anew: the squares are 0, 1, 4, 9 at first
    // and negative after the file has changed. The last script aborts the whole process, which
    // gives -1 instead of an exit status.
    const auto outcome =
        Tests::execute({"Document.Create VeltraAssetType", "Document.Rename Loose",
                        "Document.PartNumber new-1", "KuCommands.RunScriptCmd pool.py",
                        "KuCommands.RunScriptCmd pool.py", "KuCommands.RunScriptCmd crash.py"},
                       data);
    EXPECT_THAT(outcome.output, HasSubstr("[0, 1, 4, 9]\n[0, -1, -2, -3]")) << outcome.errors;
    EXPECT_EQ(outcome.status, -1);
    // The part number was set before the scripts and not saved by any line. It can only come from
    // a recovery copy, so this run needs the same data folder.
    const auto next =
        Tests::execute({"AutoSave.Recovery", "Document.Activate Loose", "Document.PartNumber"}, data);
    EXPECT_THAT(next.output, HasSubstr("new-1")) << next.errors;
}

TEST(Execute, refuses_processes_that_would_not_know_the_modules_of_a_script) {
    std::filesystem::current_path(Tests::newFolder());
    // A forked process inherits the script's function. A spawned one starts as a new interpreter
    // and would have to find it by importing the script. Fork comes first, so its result is
    // printed before the second round is refused.
    Ks::FileUtil::writeFile("pool.py",
                            "import kvn, multiprocessing\n"
                            "def square(x): return x * x\n"
                            "for method in 'fork', 'spawn':\n"
                            "    with multiprocessing.get_context(method).Pool(2) as pool:\n"
                            "        print(pool.map(square, range(4)))\n");
    const auto outcome = Tests::execute({"KuCommands.RunScriptCmd pool.py"}, Tests::newFolder());
    EXPECT_THAT(outcome.output, HasSubstr("[0, 1, 4, 9]"));
    EXPECT_THAT(outcome.errors, HasSubstr("Use 'fork'"));
    EXPECT_EQ(outcome.status, 1);
}

TEST(Execute, runs_no_line_twice_after_a_script_has_forked_a_process) {
    std::filesystem::current_path(Tests::newFolder());
    // The child is a copy of the whole program, in the middle of a script. It has to end at
    // sys.exit, since otherwise it would carry on with the next line just like its parent.
    Ks::FileUtil::writeFile("fork.py",
                            "import os, sys\nchild = os.fork()\nif not child: sys.exit(0)\n"
                            "print('status', os.waitpid(child, 0)[1])");
    // Opens the file for appending, so each run of this script adds an x: two processes that both
    // got here would leave "xx".
    Ks::FileUtil::writeFile("next.py", "open('runs', 'a').write('x')");
    const auto outcome = Tests::execute(
        {"KuCommands.RunScriptCmd fork.py", "KuCommands.RunScriptCmd next.py"}, Tests::newFolder());
    EXPECT_THAT(outcome.output, HasSubstr("status 0")) << outcome.errors;
    EXPECT_EQ(Ks::FileUtil::readTextFile("runs"), "x");
}

// The crash test above needs a recovery copy of unsaved work. Here the scripts end well, and then
// no such copy may remain.
TEST(Execute, leaves_only_the_recovery_copies_that_it_was_told_to_make) {
    const auto data = Tests::newFolder();
    std::filesystem::current_path(Tests::newFolder());
    Ks::FileUtil::writeFile("fine.py", "print('fine')");
    const QString open =
        "Commands.Start CyclonOpenAttachmentCommand fileUri \"item::CBNP:1:L=My First Project/Lamp\"";
    // Leaves a change unsaved and then runs a script that does no harm.
    const QStringList change{open, "Document.PartNumber unsaved", "KuCommands.RunScriptCmd fine.py"};
    Tests::execute({"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Lamp"}, data);
    // A question about a recovery copy would fail the second run.
    for (int run = 0; run < 2; ++run) {
        const auto outcome = Tests::execute(change, data);
        EXPECT_EQ(outcome.status, 0) << outcome.errors;
    }
    // This time the script asks for the recovery copies itself, so they must outlast the run.
    Tests::execute(change + QStringList("Commands.Start AutoSaveFilesCommand"), data);
    // What was recovered, and not saved, can be recovered again.
    for (int run = 0; run < 2; ++run)
        EXPECT_THAT(Tests::execute({"AutoSave.RecoveryByName Lamp", "Document.PartNumber",
                                    "KuCommands.RunScriptCmd fine.py"},
                                   data)
                        .output,
                    HasSubstr("unsaved"));
}

TEST(Execute, blames_no_script_for_a_thread_of_another_one) {
    std::filesystem::current_path(Tests::newFolder());
    // The thread waits for an event and then raises its error. The event and the thread are kept
    // in the module kvn, through which the second script can reach them.
    Ks::FileUtil::writeFile("first.py",
                            "import kvn, threading\nkvn.go = threading.Event()\n"
                            "def work():\n    kvn.go.wait()\n    raise ValueError('late')\n"
                            "kvn.thread = threading.Thread(target=work, daemon=True)\nkvn.thread.start()");
    // Sets the event and waits for the thread, so the error is certain to occur while this script
    // is running. It must be blamed on first.py nevertheless.
    Ks::FileUtil::writeFile("second.py",
                            "import kvn\nkvn.go.set()\nkvn.thread.join()\n"
                            "kvn.Document.Create('VeltraAssetType')");
    const auto outcome = Tests::execute(
        {"KuCommands.RunScriptCmd first.py", "KuCommands.RunScriptCmd second.py", "Asset.List"});
    EXPECT_EQ(outcome.status, 1) << "the run has not done all its work";
    EXPECT_THAT(outcome.errors, testing::AllOf(HasSubstr("first.py"), HasSubstr("ValueError: late"),
                                               Not(HasSubstr("second.py"))));
    EXPECT_THAT(outcome.output, HasSubstr("Untitled")) << "the lines after the second script still run";
}

TEST(Execute, keeps_what_it_prints_out_of_its_files) {
    const auto data = Tests::newFolder();
    QProcess shell;
    // The shell closes the standard output before it starts the program. The next file that the
    // program opens could then get descriptor 1, and the printed tree would end up in it. The
    // arguments behind the command become $0 and $1, so their paths need no further quoting.
    shell.start("bash", {"-c", R"("$0" -data "$1" execute Store.Tree >&-)",
                         QCoreApplication::applicationDirPath() + "/veltra", Ks::toQString(data.string())});
    ASSERT_TRUE(shell.waitForFinished(120000));
    // The answer could not be written anywhere, so the run must not claim success.
    EXPECT_EQ(shell.exitCode(), 1);
    for (const auto& log : std::filesystem::directory_iterator(data / "logs"))
        EXPECT_THAT(Ks::FileUtil::readTextFile(log).value_or(""), Not(HasSubstr("\"hubs\":")));
}

/// Runs the examples of README and manual as a new user would: in another folder and without any data.
TEST(Execute, runs_what_the_readme_and_the_manual_show) {
    const auto contentsOf = [](const char* file) {
        return QString::fromStdString(*Ks::FileUtil::readTextFile(Tests::sourceFolder() / file));
    };
    // Takes the README from this heading up to the next one of the same level, and the whole
    // manual.
    const QString part =
        contentsOf("README.md").section("\n## Drive it by text commands\n", 1).section("\n## ", 0, 0) +
        contentsOf("UI/Commands/Resources/Manual/scripting.md");
    const auto folder = Tests::newFolder();
    std::filesystem::current_path(folder);
    // The examples call the program as ./run, so a link with this name in the current folder leads
    // to the one that was built.
    std::filesystem::create_symlink(QCoreApplication::applicationDirPath().toStdString() + "/veltra", "run");
    auto environment = QProcessEnvironment::systemEnvironment();
    environment.insert("HOME", QString::fromStdString(folder / "home"));
    // A QProcess can't be copied or moved, and start returns a reference to the new one. In a
    // list, elements stay in place when more are added.
    std::list<QProcess> shells;
    const auto start = [&](const QString& line) -> QProcess& {
        QProcess& shell = shells.emplace_back();
        shell.setProcessEnvironment(environment);
        shell.start("bash", {"-c", line});
        return shell;
    };
    const auto outputOf = [](QProcess& shell) {
        EXPECT_TRUE(shell.waitForFinished(120000));
        EXPECT_EQ(shell.exitCode(), 0) << shell.arguments().last().toStdString() << '\n'
                                       << shell.readAllStandardError().toStdString();
        return shell.readAllStandardOutput().toStdString();
    };
    int examples = 0;
    // Finds "execute" and what follows up to a backtick or the line's end, but only behind an
    // indented ./run or behind veltra at the start of a code span. The lookbehind keeps that part
    // out of the match, so the rest can be put after ./run. Examples with the placeholder "LINE"
    // are left out.
    static const QRegularExpression example(R"((?<=\n    \./run|\n`veltra) execute (?!"LINE")[^`\n]*)");
    for (const auto& match : example.globalMatch(part))
        examples += !outputOf(start("./run" + match.captured())).empty();
    // If the layout of the texts changed and the pattern found nothing, the loop would pass
    // without a single run. This minimum prevents that.
    EXPECT_GE(examples, 4);

    // The line break in front lets the first command be found like the others, as a whole name
    // between a line break and a tab.
    const std::string known = "\n" + outputOf(start("./run execute TextCommands.List"));
    // waitForFinished returns false for a process that has ended already, so the finished ones
    // have to go before the loop at the end waits for all in the list.
    shells.clear();
    // Each command named in a code span must exist. Those with arguments are also run, all at the
    // same time, so each gets a data folder of its own.
    for (const auto& match : QRegularExpression(R"(`([A-Z]\w+\.[A-Z]\w+)( [^`]+)?`)").globalMatch(part)) {
        EXPECT_THAT(known, HasSubstr("\n" + match.captured(1).toStdString() + "\t"));
        const QString data = QString::fromStdString(Tests::newFolder());
        // The line stands in single quotes for the shell. A quote within it closes them, adds an
        // escaped one and opens them again: Don't becomes Don'\''t.
        const QString line = match.captured(1) + QString(match.captured(2)).replace("'", R"('\'')");
        if (!match.captured(2).isEmpty())
            start("./run -data " + data + " execute '" + line + "'");
    }
    for (QProcess& shell : shells)
        outputOf(shell);
}

TEST(Execute, lists_what_there_is_quietly_and_keeps_its_data_private) {
    const auto data = Tests::newFolder();
    // The area is written in lower case and must be found all the same. Test.Answer belongs to
    // another area, so its absence shows that the list is limited to the one asked for.
    const auto outcome = Tests::execute({"TextCommands.List store", "Commands.List"}, data);
    EXPECT_EQ(outcome.errors, "");
    EXPECT_THAT(outcome.output, HasSubstr("Store.Tree\tLists hubs"));
    EXPECT_THAT(outcome.output, Not(HasSubstr("Test.Answer")));
    EXPECT_THAT(outcome.output, HasSubstr("\nPreferencesCommand\tPreferences\n"));
    using std::filesystem::perms;
    // Keeps only the bits of group and others. With 0700 nothing remains, while 0755 would leave
    // 0055 and fail.
    for (const auto& path : {data, data / "cloud", data / "data/service/service.db"})
        EXPECT_EQ(status(path).permissions() & (perms::group_all | perms::others_all), perms::none) << path;
}

TEST(Execute, shows_only_the_canvas_on_demand_and_keeps_the_usual_layout) {
    const auto data = Tests::newFolder();
    const QStringList lines{"KuCommands.NewDocumentCmd", "KuCommands.ShowVeltraHomeCmd"};
    const auto layout = data / "options/KULastDisplayedLayout.xml";
    // The run with only the canvas comes first, while no layout is stored, since a file left by a
    // usual run would spoil the check. The usual run after it shows that the file is normally
    // written at this path, so its absence before means something.
    Tests::execute(lines, data, {"-canvasOnly"});
    EXPECT_FALSE(exists(layout));
    Tests::execute(lines, data);
    EXPECT_TRUE(exists(layout));
}

TEST(Execute, passes_the_tests_that_are_built_into_the_program) {
    const auto outcome =
        Tests::execute({"Test.Run", "Test.Run \"CDE | Acceptance.CDE_team_switcher_load_page\""});
    EXPECT_EQ(outcome.status, 0) << outcome.output;
    EXPECT_THAT(outcome.output, HasSubstr("passed  VeltraGuide."));
}

TEST(CommandLine, is_judged_before_any_data_is_touched) {
    // Each case holds the arguments, the exit status and a part of the text. Status 2 is for a
    // wrong command line, while a line that fails gives 1. In "-data execute", the word execute
    // must not be taken for the folder.
    const std::tuple<QStringList, int, const char*> cases[] = {
        {{"--help"}, 0, "-canvasOnly"},
        {{"-canvasOnly", "-platform", "offscreen", "-style=fusion", "-help"}, 0, "Usage:"},
        {{"-dta", "folder", "execute", "Store.Tree"}, 2, "Unknown option -dta."},
        {{"data", "folder", "execute", "Store.Tree"}, 2, "data is neither a file nor an option."},
        {{"--data=folder", "execute"}, 2, "Unknown option --data=folder."},
        {{"-data", "execute", "Store.Tree"}, 2, "-data needs a value"},
        {{"execute", "-data", "folder"}, 2, "-data has to stand before execute"},
    };
    for (const auto& [arguments, status, text] : cases) {
        const auto home = Tests::newFolder();
        QProcess program;
        // HOME is the only variable that the program gets. It points to an empty folder, and
        // whatever the program stored there before it judged its arguments would show in the last
        // check.
        program.setEnvironment({"HOME=" + QString::fromStdString(home)});
        program.start(QCoreApplication::applicationDirPath() + "/veltra", arguments);
        ASSERT_TRUE(program.waitForFinished(60000)) << text;
        EXPECT_EQ(program.exitCode(), status) << text;
        // Help is a result and goes to the standard output, while complaints go to the standard
        // error.
        const QByteArray said = status ? program.readAllStandardError() : program.readAllStandardOutput();
        EXPECT_THAT(said.toStdString(), HasSubstr(text));
        EXPECT_TRUE(is_empty(home)) << text;
    }
}

TEST(CommandLine, leaves_the_data_of_another_user_alone) {
    if (::geteuid() != 0)
        GTEST_SKIP() << "Only the administrator can give files to another user.";
    constexpr uid_t other = 4321;
    const auto data = Tests::newFolder();
    ASSERT_EQ(::chown(data.c_str(), other, other), 0);
    // This run creates the folders data and logs as the administrator. Up to then only the outer
    // folder belongs to the other user, which is no reason to refuse.
    EXPECT_EQ(Tests::execute({"Store.Tree"}, data).status, 0) << "nobody has data in this folder yet";
    // Now the data itself belongs to the other user. The logs of the first run are removed, so
    // that a log folder after the second run could only come from that one, which has to refuse
    // before it writes anything.
    ASSERT_EQ(::chown((data / "data").c_str(), other, other), 0);
    std::filesystem::remove_all(data / "logs");
    const auto outcome = Tests::execute({"Store.Tree"}, data);
    EXPECT_EQ(outcome.status, 1);
    EXPECT_THAT(outcome.errors, HasSubstr(data.string() + " belongs to the user 4321"));
    EXPECT_FALSE(exists(data / "logs"));
}
