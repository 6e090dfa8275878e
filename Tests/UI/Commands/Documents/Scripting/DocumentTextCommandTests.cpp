/*
 * Drives the text commands for documents the way scripts and users do, and checks what they leave
 * behind in the document manager, the sessions and the files on disk. A test builds command lines
 * and sends them through one of three helpers: run for steps that must work and whose output is
 * needed, tryRun for the result of a script's line, typed for the result of a user's line.
 * Questions that a command asks are answered from one shared queue, so the answers must be added
 * before the command that asks. Most tests build on the active document left by the previous line,
 * so the order of the lines matters.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Python.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocMgmtHandler.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Shapes.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/UI/Commands/Support/OpenWindow.h"
#include "UI/Client/Windows/Shortcuts.h"

namespace {

using Tests::run;

// Returns the whole result instead of the output text, so that a test can check a refusal: code is
// 1 for a failure and 0 for success, and the message gives the reason.
Ks::TextCommandResult tryRun(const std::wstring& line) {
    return Ks::TextCommandMgr::get()->executeCommandWithoutOutput(line);
}

/// Runs the line as if a user had typed it in the panel for text commands.
Ks::TextCommandResult typed(const std::wstring& line) {
    return Ks::TextCommandMgr::get()->executeCommand(line, true);
}

class DocumentScripts : public Tests::OpenWindow {
protected:
    // Runs before the body of each test, so questions are already answered from the queue when the
    // first command is sent.
    DocumentScripts() { Ku::ScriptedAnswers::get()->automated(true); }
    // Each test has its own fixture object and so asks for a new folder. That is why several tests
    // can use names such as lamp.v3d.
    const std::filesystem::path folder = Tests::newFolder();
    // The quotes keep a name with a space, such as "My lamp", together as one argument. The name
    // can also be a relative path such as "original/parts/pin", because it is simply appended to
    // the folder.
    std::wstring quoted(const char* name) const { return Ks::Strings::quote(Ks::ToIString(folder / name)); }
};

TEST_F(DocumentScripts, MakeSaveCloseAndOpenDesigns) {
    // The output of Document.Create is the new document's session-wide number. It is kept to close
    // this design later, when another one is active.
    const std::string first = run(L"Document.Create VeltraAssetType");
    run(L"Document.Save " + quoted("My lamp"));
    EXPECT_TRUE(std::filesystem::exists(folder / "My lamp.v3d")) << "the file name must get its extension";
    // The path comes back in quotes, so it can be passed on to another command as it is. The
    // script below does that with Save(Path()).
    EXPECT_EQ(run(L"Document.Path"), Ks::ToHString(quoted("My lamp.v3d")));
    Ks::Status status;
    // Quotes inside a value must survive the way through Python and the command line. An empty
    // argument must clear the part number, while a call without an argument only reads it.
    Ks::PythonManager::get()->runScript(
        "import kvn\nassert kvn.Document.PartNumber('\"M5\"') == '\"M5\"'\n"
        "kvn.Document.PartNumber('')\nassert kvn.Document.PartNumber() == ''\n"
        "kvn.Document.Save(kvn.Document.Path())",
        status);
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    EXPECT_EQ(Ks::DocumentMgr::get()->currentDocument()->displayName(), L"My lamp");

    run(L"Document.Create VeltraAssetType");
    // The second design is active now, and the first one is still open with this file.
    const auto same = tryRun(L"Document.Save " + quoted("My lamp"));
    EXPECT_EQ(same.code, 1) << "two open designs must not use the same file";
    EXPECT_EQ(typed(L"Document.Save Second").code, 0);
    EXPECT_TRUE(std::filesystem::exists(folder / "Second.v3d"))
        << "a typed file name must be relative to the last used folder";

    // The number reaches a design that isn't active. The second attempt must fail because no open
    // design has that number any more.
    run(L"Document.Close " + Ks::ToIString(first));
    EXPECT_EQ(tryRun(L"Document.Close " + Ks::ToIString(first)).code, 1);
    EXPECT_EQ(tryRun(L"Document.Open \"My lamp.v3d\"").code, 1)
        << "a script's file name must be relative to the current folder";
    EXPECT_EQ(typed(L"Document.Open \"My lamp.v3d\"").code, 0);
    EXPECT_EQ(Ks::DocumentMgr::get()->documents(), 2);
    // A design can be named with its extension, as here, or by its display name, as two lines
    // below.
    run(L"Document.Activate Second.v3d");
    EXPECT_EQ(run(L"Document.Path"), Ks::ToHString(quoted("Second.v3d")));
    run(L"Document.Activate \"My lamp\"");
    // The key must stop working once its design is closed, which is checked near the end of this
    // test.
    run(L"Document.AssociateCurDocWithKey lamp");
    // Renaming counts as an unsaved change, and the refusals below depend on it.
    run(L"Document.Rename Lamp");
    EXPECT_EQ(tryRun(L"Document.Close").code, 1)
        << "the script doesn't say whether to save the changes, so closing must fail";
    EXPECT_EQ(tryRun(L"Document.CloseAll").code, 1);
    // CloseAll fails as a whole, but still closes the unchanged design: of Second and Lamp, only
    // Lamp is left.
    EXPECT_EQ(Ks::DocumentMgr::get()->documents(), 1);
    run(L"Document.Save");
    run(L"Document.CloseAll");
    EXPECT_EQ(Ks::DocumentMgr::get()->documents(), 0);
    EXPECT_EQ(tryRun(L"Document.ActivateDocByKey lamp").code, 1);
    EXPECT_EQ(tryRun(L"Document.Open nowhere.v3d").code, 1);
}

TEST_F(DocumentScripts, NameOneOfSeveralDesignsByItsPath) {
    // Both designs get the file name Plate.v3d, so only their folders tell them apart.
    for (const char* place : {"left", "right"}) {
        std::filesystem::create_directory(folder / place);
        run(L"Document.Create VeltraAssetType");
        run(L"Document.Save " + Ks::Strings::quote(Ks::ToIString(folder / place / "Plate.v3d")));
    }
    const std::wstring left = Ks::Strings::quote(Ks::ToIString(folder / "left/Plate.v3d"));
    // Neither the missing extension nor the lower case may hide that two designs match. The
    // refusal must list the full path, so that the script's author can copy it.
    for (const wchar_t* name : {L"Plate", L"plate.v3d"}) {
        const auto refused = tryRun(L"Document.Activate " + std::wstring(name));
        EXPECT_EQ(refused.code, 1);
        EXPECT_THAT(Ks::ToHString(refused.message), testing::HasSubstr(Ks::ToHString(left)));
    }
    run(L"Document.Activate " + left);
    EXPECT_EQ(run(L"Document.Path"), Ks::ToHString(left));
}

TEST_F(DocumentScripts, NameANewDesignOrOneWithADrawing) {
    const std::string first = run(L"Document.Create VeltraAssetType");
    run(L"Document.Create VeltraAssetType");
    const auto active = [] { return Ku::SessionMgr::get()->activeDocumentSession()->document(); };
    // Kept as a pointer, because the name of this design changes during the test while its
    // identity doesn't.
    const Ks::Document* const newest = active();
    // Two designs are called Untitled here, but one of them is active, so the name isn't
    // ambiguous.
    run(L"Document.Activate Untitled");
    EXPECT_EQ(active(), newest) << "the active design is meant, as in a recording";
    run(L"Document.Rename Plate");
    run(L"Document.Create VeltraAssetType");
    run(L"Document.Activate Plate");
    run(L"Document.Create VeltraDrawingAssetType");
    run(L"Document.Rename Plate");
    // The active drawing is called Plate too. Unlike with Untitled above, being active doesn't
    // decide here: the design must win over the drawing.
    run(L"Document.Activate Plate");
    EXPECT_EQ(active(), newest) << "its drawing has the same name";
    // Two designs are called Untitled again, the first and the third, and neither is active. The
    // refusal must therefore offer a line that names the design by its number, and that line must
    // work when it is run.
    const std::string line = "Transcripting.Activate DocumentSession::" + first;
    EXPECT_THAT(Ks::ToHString(tryRun(L"Document.Activate Untitled").message), testing::HasSubstr(line));
    run(Ks::ToIString(line));
    EXPECT_NE(active(), newest);
}

TEST_F(DocumentScripts, SeeTheDesignWhoseStepIsUndoneOrRedone) {
    run(L"Document.Create VeltraAssetType");
    // Adds a box within a transaction of its own, so that each call makes exactly one step that
    // can be undone.
    const auto addPlate = [](Ks::Asset* design) {
        Ks::TransactionScope step(design->transactionMgr(), L"Plate");
        design->create<Ks::Geometry::Body>(Ks::Comp::rootComponentOf(design), L"Plate")
            ->mesh(Ks::Shapes::box({0, 0, 0}, {1, 1, 1}));
        step.commit();
    };
    addPlate(Ks::DocumentMgr::get()->currentDocument()->activeAsset());
    run(L"AssetMgt.AddFlatPattern");
    run(L"Document.Save " + quoted("Sheet"));
    run(L"Document.Close");
    run(L"Document.Open " + quoted("Sheet.v3d"));

    Ks::Document* const sheet = Ks::DocumentMgr::get()->currentDocument();
    // One asset is the design itself, the other its flat pattern. Each has to be tried both as the
    // changed one and as the shown one.
    ASSERT_EQ(sheet->assets(), 2);
    const auto shown = [] { return Ku::SessionMgr::get()->activeAssetSession()->asset(); };
    for (int changed = 0; changed < 2; ++changed) {
        addPlate(sheet->asset(changed));
        // Each round undoes the step and redoes it, so the next round starts from the same state.
        for (int seen = 0; seen < 2; ++seen) {
            for (const wchar_t* const command : {L"UndoCommand", L"RedoCommand"}) {
                // Activated anew before each command, because the previous one may have switched
                // to the other asset. With changed = 0 and seen = 1, the flat pattern is shown,
                // the undone step belongs to the design, and the design must be shown afterwards.
                run(L"Asset.Activate " + Ks::Strings::quote(sheet->asset(seen)->name()));
                ASSERT_EQ(shown(), sheet->asset(seen));
                run(std::wstring(L"Commands.Start ") + command);
                EXPECT_EQ(shown(), sheet->asset(changed)) << seen;
            }
        }
    }
    run(L"Document.Save");
}

TEST_F(DocumentScripts, FailIfTheExampleStaysOpen) {
    struct Refusal : Ks::IDocMgmtHandler {
        // Refuses every attempt to close documents, whichever documents are concerned.
        EDocMgmtOpCode onPreClosingDocuments(const std::set<Ks::Document*>&) override { return keepOpen; }
    };
    {
        // The handler lives only in this block. If it lived longer, the CloseAll below would be
        // refused as well.
        const Refusal refusal;
        EXPECT_THAT(Ks::ToHString(tryRun(L"Document.ExampleDoc").message), testing::HasSubstr("stays open"));
    }
    run(L"Document.CloseAll");
    run(L"Document.ExampleDoc");
    // The command must close the example again after opening it, and so leave no document behind.
    EXPECT_EQ(Ks::DocumentMgr::get()->documents(), 0);
}

TEST_F(DocumentScripts, NeverLoseTheFileThatAFailedSaveWasToReplace) {
    const auto file = folder / "kept.v3d";
    // Plain text instead of a design, so that even a partly written file would be noticed.
    Ks::FileUtil::writeFile(file, "precious");
    run(L"Document.Create VeltraAssetType");
    // Makes the save fail although the target file itself can be written.
    Ks::DocumentMgr::get()->currentDocument()->readOnly(Ks::ROType::noWritePermission, true);
    EXPECT_EQ(tryRun(L"Document.Save " + quoted("kept.v3d")).code, 1);
    EXPECT_EQ(Ks::FileUtil::readTextFile(file), "precious");
}

TEST_F(DocumentScripts, WriteOnlyWhereTheyMay) {
    run(L"Document.Create VeltraAssetType");
    run(L"Document.Save " + quoted("open"));
    run(L"Document.Create VeltraAssetType");
    run(L"Document.Save " + quoted("closed"));
    run(L"Document.Close");
    // Three kinds of files and designs are needed: open.v3d belongs to an open design, closed.v3d
    // to none, and the active design is new and has no file.
    run(L"Document.Create VeltraAssetType");
    const auto cached = Ks::PathInfo::cloudCacheDirectory() / "lamp.v3d";
    // As on a file system that ignores case
    std::filesystem::create_hard_link(folder / "open.v3d", folder / "Open.v3d");
    // Pairs each line with a part of the message that it must cause. Checking the reason matters,
    // because a line could also fail for something unrelated, such as a misspelled command.
    const struct {
        std::wstring line;
        const char* reason;
    } cases[] = {{L"Document.Save " + quoted("all.v3z"), "archives"},
                 {L"Document.Save " + Ks::Strings::quote(Ks::ToIString(cached)), "its own files"},
                 {L"Document.CopyToDesktop " + Ks::Strings::quote(Ks::ToIString(cached)), "its own files"},
                 {L"KuCommands.SaveDocumentCmd " + quoted("open.v3d"), "belongs to an open design"},
                 {L"KuCommands.SaveDocumentCmd " + quoted("Open.v3d"), "belongs to another open design"},
                 {L"KuCommands.SaveDocumentAsCmd " + quoted("Open.v3d"), "belongs to another open design"},
                 {L"Document.CopyToDesktop " + quoted("open.v3d"), "belongs to an open design"},
                 {L"Document.DumpAcitveDocSchema " + quoted("closed.v3d"), "is the name of a design"},
                 {L"Document.DumpOpenedDocsSchema " + quoted("open.v3d"), "is the name of a design"}};
    // Read before the attempts, to prove afterwards that none of them has touched the file of the
    // open design.
    const auto before = Ks::DesignFile::contentOf(Ks::ToIString(folder / "open.v3d"));
    for (const auto& [line, reason] : cases) {
        const auto result = tryRun(line);
        EXPECT_EQ(result.code, 1) << Ks::ToHString(line);
        // The reason can be in the message or in the status, depending on the command, so both are
        // searched.
        EXPECT_THAT(Ks::ToHString(result.message + result.status.toString()), testing::HasSubstr(reason));
        // Also makes sure that the next case starts with a design that has no file.
        EXPECT_EQ(run(L"Document.Path"), "Untitled") << "after a failure, the design must have no file";
    }
    EXPECT_EQ(Ks::DesignFile::contentOf(Ks::ToIString(folder / "open.v3d")), before);
    EXPECT_FALSE(std::filesystem::exists(cached));
    const auto typedName = typed(L"Document.Save closed");
    EXPECT_EQ(typedName.code, 1)
        << "the user doesn't see the folder, so he can't mean to replace a file there";
}

TEST_F(DocumentScripts, ReadAFileAgainThatAnotherProgramHasReplaced) {
    // The part number serves as a mark that tells whose content the open design has.
    const auto numberOf = [] { return run(L"Document.PartNumber"); };
    // The order matters: mine is made last, so it is the active design in the rest of the test.
    for (const char* name : {"friend", "mine"}) {
        run(L"Document.Create VeltraAssetType");
        run(L"Document.PartNumber " + Ks::ToIString(name));
        run(L"Document.Save " + quoted(name));
    }
    const auto replace = [&] {
        std::filesystem::copy_file(folder / "friend.v3d", folder / "mine.v3d",
                                   std::filesystem::copy_options::overwrite_existing);
    };
    // The design has no unsaved changes here, so opening it again must read the new file without a
    // question.
    replace();
    run(L"Document.Open " + quoted("mine.v3d"));
    EXPECT_EQ(numberOf(), "friend");

    // Puts the mark back and saves it, so that the design matches its file again before the next
    // replacement.
    run(L"Document.PartNumber mine");
    run(L"Document.Save");
    run(L"Document.PartNumber unsaved");
    replace();
    // Saving would overwrite what the other program has written, so it must fail.
    EXPECT_EQ(tryRun(L"Document.Save").code, 1);
    // With unsaved changes, opening the file again raises a question. Keep Mine leaves the changes
    // in place, so the same command can ask once more below, and Open Again then discards them.
    Ku::ScriptedAnswers::get()->add(L"Keep Mine");
    run(L"Document.Open " + quoted("mine.v3d"));
    EXPECT_EQ(numberOf(), "unsaved");
    Ku::ScriptedAnswers::get()->add(L"Open Again");
    run(L"Document.Open " + quoted("mine.v3d"));
    EXPECT_EQ(numberOf(), "friend");
}

TEST_F(DocumentScripts, LeaveAFileWhoseUserReadsHowItsChangesAreKept) {
    run(L"Document.Create VeltraAssetType");
    run(L"Document.Save " + quoted("lamp"));
    run(L"Document.PartNumber changed");
    using std::filesystem::perms;
    // The advice depends on the file's permissions: a writable file can still be saved on closing,
    // while a file that can only be read needs another name.
    for (const auto& [access, advice] :
         {std::pair(perms::owner_read | perms::owner_write, "when you close it and choose Save"),
          std::pair(perms::owner_read, "use Save As")}) {
        std::filesystem::permissions(folder / "lamp.v3d", access);
        // Reports the shortcut as one that is unavailable at the moment, which is the case that
        // the notice explains.
        Ku::ShortcutEvent save("Ctrl+S");
        Ku::ShortcutEventSource::get()->fireUnavailable(save);
        // Work that the shortcut has put off must be done before the notices are read.
        Ks::Application::get()->runPending();
        const auto notices = Ks::NotificationStore::get()->getNotifications();
        // Takes the first notice with this id. In the second round, that one must already carry
        // the new advice and not that of the first round.
        const auto told = std::ranges::find(notices, L"docutils_unsavable", &Ks::NotificationInfo::id);
        ASSERT_NE(told, notices.end());
        EXPECT_THAT(Ks::ToHString(told->message), testing::HasSubstr(advice));
    }
}

TEST_F(DocumentScripts, SaveAPartWithoutTheAssemblyWhoseFileAnotherProgramHasReplaced) {
    // Makes and saves a design and leaves it open. If a part is given, it is inserted before
    // saving, so that the file contains the link.
    const auto create = [&](const char* name, Ks::Document* part) {
        run(L"Document.Create VeltraAssetType");
        Ks::Document* const made = Ks::DocumentMgr::get()->currentDocument();
        const auto* const adapter =
            Ks::query<Ks::Comp::ComponentAssetAdapter>(made->activeAsset()->adapter());
        if (part)
            adapter->insert(part, adapter->rootComponent(), {});
        run(L"Document.Save " + quoted(name));
        return made;
    };
    Ks::Document* const pin = create("pin", nullptr);
    Ks::Document* const rig = create("rig", pin);
    pin->markDirty(true);
    // The part must come before the assembly that uses it.
    EXPECT_THAT(Ks::Utility::getSavableDocuments(rig), testing::ElementsAre(pin, rig));
    // Stands for another program that replaces the assembly's file while the assembly is open.
    std::filesystem::copy_file(folder / "pin.v3d", folder / "rig.v3d",
                               std::filesystem::copy_options::overwrite_existing);
    // The assembly drops out because saving it would overwrite the foreign file. The part's own
    // file is unchanged, so the part must still be saved.
    EXPECT_THAT(Ks::Utility::getSavableDocuments(rig), testing::ElementsAre(pin));
}

TEST_F(DocumentScripts, ChangeOnlyTheFilesOfACopiedFolder) {
    namespace fs = std::filesystem;
    const auto original = folder / "original", copy = folder / "copy";
    for (const char* const name : {"parts", "rigs"})
        fs::create_directories(original / name);
    run(L"Document.Create VeltraAssetType");
    run(L"Document.Save " + quoted("original/parts/pin"));
    Ks::Document* const pin = Ks::DocumentMgr::get()->currentDocument();
    // One rig lies above the folder of the part and one beside it, so the part is reached by two
    // different relative paths: parts/pin.v3d and ../parts/pin.v3d.
    for (const char* const rig : {"original/rig", "original/rigs/rig"}) {
        run(L"Document.Create VeltraAssetType");
        const auto* const adapter = Ks::query<Ks::Comp::ComponentAssetAdapter>(
            Ks::DocumentMgr::get()->currentDocument()->activeAsset()->adapter());
        adapter->insert(pin, adapter->rootComponent(), {});
        run(L"Document.Save " + quoted(rig));
    }
    fs::copy(original, copy, fs::copy_options::recursive);
    // A copy of the part alone isn't shown instead of the part.
    fs::copy_file(original / "parts/pin.v3d", original / "pin.v3d");

    struct Case {
        const char* opened;
        // The folder whose parts/pin.v3d must be loaded, not the path of the part itself.
        fs::path part;
    };
    // The order matters: the file of the last case doesn't exist until the first case has been
    // run.
    const Case cases[] = {{"copy/rig.v3d", copy},
                          {"copy/rigs/rig.v3d", copy},
                          {"original/rig.v3d", original},
                          {"saved elsewhere.v3d", copy}};
    // In the first round, the original designs are still open from the setup, so a copied rig
    // could wrongly be linked to the part in memory. In the second round, everything is closed
    // before each case.
    for (const bool isOriginalOpen : {true, false}) {
        for (const auto& [opened, owner] : cases) {
            SCOPED_TRACE(opened);
            if (!isOriginalOpen)
                run(L"Document.CloseAll");
            // Removes answers that the previous case didn't need, so that each case starts with
            // exactly one.
            Ku::ScriptedAnswers::get()->clear();
            Ku::ScriptedAnswers::get()->add(L"Open");  // the parts lie in another folder
            run(L"Document.Open " + quoted(opened));
            const auto links = Ks::DocumentMgr::get()->currentDocument()->linkMgr()->allLinkInfos();
            ASSERT_EQ(links.size(), 1u);
            ASSERT_TRUE(links.begin()->second->toDocument());
            EXPECT_EQ(Ks::toPath(links.begin()->second->toDocument()->path()), owner / "parts/pin.v3d");
            // Makes the file for the last case from the copied rig, whose part must then still be
            // the one in the copy. Comparing the pointers is enough, because opened refers to the
            // element of the array itself.
            if (isOriginalOpen && opened == cases[0].opened)
                run(L"Document.SaveAs " + quoted("saved elsewhere"));
        }
    }

    // Nobody is asked again when the original and its copy are opened in turn.
    Ku::ScriptedAnswers::get()->clear();
    // No answers are queued, so the test relies on the links being resolved without a question.
    for (const char* const rig : {"original/rigs/rig.v3d", "copy/rigs/rig.v3d", "original/rigs/rig.v3d"}) {
        run(L"Document.CloseAll");
        run(L"Document.Open " + quoted(rig));
    }
    run(L"Document.CloseAll");
    // A symbolic link in the design's folder can lead to any file.
    fs::remove(copy / "parts/pin.v3d");
    // The path lies in the copied folder but leads to the part of the original. That must raise a
    // question, which is canceled for lack of an answer.
    fs::create_symlink(folder / "original/parts/pin.v3d", copy / "parts/pin.v3d");
    EXPECT_THAT(Ks::ToHString(tryRun(L"Document.Open " + quoted("copy/rig.v3d")).message),
                testing::HasSubstr("Canceled"));

    // Another design takes the part's place before the folder is copied and moved.
    run(L"Document.CloseAll");
    run(L"Document.Create VeltraAssetType");
    // Saving under a full path may replace an existing file. The new pin has the old one's path
    // but is a different design from the one that was inserted into the rigs.
    run(L"Document.Save " + quoted("original/parts/pin"));
    run(L"Document.CloseAll");
    const auto second = folder / "second", moved = folder / "moved";
    fs::copy(original, second, fs::copy_options::recursive);
    run(L"Document.Open " + quoted("second/rig.v3d"));
    // The part must come from the copied folder, although the rig was saved with a link into the
    // original one.
    EXPECT_TRUE(Ks::DocumentMgr::get()->document(Ks::ToIString(second / "parts/pin.v3d")));
    run(L"Document.CloseAll");
    // A part is made anew in the copied folder, and later removed from it.
    run(L"Document.Create VeltraAssetType");
    // Now the second folder and the original each have a pin of their own at the same relative
    // path.
    run(L"Document.Save " + quoted("second/parts/pin"));
    run(L"Document.CloseAll");
    run(L"Document.Open " + quoted("second/rig.v3d"));
    EXPECT_TRUE(Ks::DocumentMgr::get()->document(Ks::ToIString(second / "parts/pin.v3d")));
    run(L"Document.CloseAll");
    // The original's pin still exists and would be the obvious substitute.
    fs::rename(second / "parts/pin.v3d", folder / "away.v3d");
    Ku::ScriptedAnswers::get()->clear();
    EXPECT_THAT(Ks::ToHString(tryRun(L"Document.Open " + quoted("second/rig.v3d")).message),
                testing::HasSubstr("Canceled"))
        << "the part of the original must not be shown without a question";
    fs::rename(folder / "away.v3d", second / "parts/pin.v3d");
    // With the original gone and the copy moved, the pin beside the rig is the only one that can
    // be meant.
    fs::remove_all(original);
    fs::rename(second, moved);
    run(L"Document.Open " + quoted("moved/rig.v3d"));
    EXPECT_TRUE(Ks::DocumentMgr::get()->document(Ks::ToIString(moved / "parts/pin.v3d")));
    run(L"Document.CloseAll");
    // A missing part isn't replaced by another design that has its name, but lies elsewhere.
    fs::rename(moved / "parts/pin.v3d", moved / "pin.v3d");
    EXPECT_EQ(tryRun(L"Document.Open " + quoted("moved/rig.v3d")).code, 1);
    // Nor is it replaced by its copy, if that is open.
    fs::rename(moved / "pin.v3d", moved / "parts/pin.v3d");
    run(L"Document.Open " + quoted("moved/rig.v3d"));
    run(L"Document.PartNumber R-1");
    run(L"Document.Save");
    run(L"Document.CloseAll");
    // The copy is made while the part is still there. Afterwards the part is removed from the
    // moved folder only, so its one remaining twin is the part that the copied rig loads.
    fs::copy(moved, folder / "open", fs::copy_options::recursive);
    fs::remove(moved / "parts/pin.v3d");
    run(L"Document.Open " + quoted("open/rig.v3d"));
    EXPECT_EQ(tryRun(L"Document.Open " + quoted("moved/rig.v3d")).code, 1);
}

TEST_F(DocumentScripts, TakeOnlyWhatFitsInPlaceOfAMissingComponent) {
    // Inserts the named components from their files, so these must already have been made. That
    // fixes the order below: pin, then rig, then whole.
    const auto newDesign = [&](const char* name, const std::vector<const char*>& components) {
        run(L"Document.Create VeltraAssetType");
        for (const char* const component : components)
            run(L"Commands.Start VeltraImportCommand path " +
                Ks::Strings::quote(L"string::" + Ks::ToIString(folder / component)));
        run(L"Document.Save " + quoted(name));
        run(L"Document.CloseAll");
    };
    newDesign("pin.v3d", {});
    newDesign("bolt.v3d", {});
    newDesign("rig.v3d", {"pin.v3d"});
    newDesign("whole.v3d", {"rig.v3d"});
    Ks::FileUtil::writeFile(folder / "damaged.v3d", "damaged");
    run(L"Document.Create VeltraDrawingAssetType");
    run(L"Document.Save " + quoted("sheet.v2d"));
    run(L"Document.Open " + quoted("pin.v3d"));
    EXPECT_THAT(Ks::ToHString(tryRun(L"Commands.Start VeltraImportCommand path " +
                                     Ks::Strings::quote(L"string::" + Ks::ToIString(folder / "sheet.v2d")))
                                  .message),
                testing::HasSubstr("Drawings can't be inserted"));
    run(L"Document.CloseAll");
    // From now on, opening the rig must ask for a replacement.
    std::filesystem::remove(folder / "pin.v3d");
    auto* const answers = Ku::ScriptedAnswers::get();
    // Four choices must be refused: a file that isn't a design, a drawing, the rig itself, and a
    // design that contains the rig and would make a circle. The bolt fits and has to be last,
    // since the questions end once a file is accepted.
    for (const char* const chosen : {"damaged.v3d", "sheet.v2d", "rig.v3d", "whole.v3d", "bolt.v3d"}) {
        // The first message asks for a file, the second one refuses it.
        for (const Ks::IString& answer :
             {Ks::IString(L"OK"), Ks::ToIString(folder / chosen), Ks::IString(L"OK")})
            answers->add(answer);
    }
    run(L"Document.Open " + quoted("rig.v3d"));
    const auto links = Ks::DocumentMgr::get()->currentDocument()->linkMgr()->allLinkInfos();
    ASSERT_EQ(links.size(), 1u);
    EXPECT_EQ(Ks::toPath(links.begin()->second->toPath()), folder / "bolt.v3d");
    // The two are the rig and the bolt.
    EXPECT_EQ(Ks::DocumentMgr::get()->documents(), 2) << "the refused designs must be closed again";
}

TEST_F(DocumentScripts, ReadDesignsWithoutShowingThem) {
    run(L"Document.Create VeltraAssetType");
    run(L"Document.Save " + quoted("quiet"));
    run(L"Document.CloseAll");
    run(L"Document.Open " + quoted("quiet.v3d") + L" /NoUI /NoGraphics");
    ASSERT_EQ(Ks::DocumentMgr::get()->documents(), 1);
    EXPECT_TRUE(Ks::DocumentMgr::get()->document(0)->isNoUI());
    // The design has no tab, yet it is the one that the script's next command must close.
    EXPECT_EQ(run(L"Document.Close"), "1");
    EXPECT_EQ(Ks::DocumentMgr::get()->documents(), 0);

    run(L"Document.Open " + quoted("quiet.v3d") + L" /NoUI");
    // Without a user interface, the design gets no session.
    EXPECT_FALSE(Ku::SessionMgr::documentSession(Ks::DocumentMgr::get()->document(0)));
    // The same design is already open without a session. Opening it without /NoUI must give it
    // one.
    run(L"Document.Open " + quoted("quiet.v3d") + L" /NoGraphics");
    EXPECT_TRUE(Ku::SessionMgr::documentSession(Ks::DocumentMgr::get()->document(0)));
    run(L"Document.CloseAll");
    EXPECT_EQ(Ks::DocumentMgr::get()->documents(), 0);
}

TEST_F(DocumentScripts, DoNotTakeTheShownDesignForTheOneThatTheyHaveOpenedWithoutATab) {
    run(L"Document.Create VeltraAssetType");
    run(L"Document.Save " + quoted("quiet"));
    run(L"Document.Close");
    run(L"Document.Create VeltraAssetType");
    run(L"Document.Create VeltraAssetType");
    // This design has the tab while the script works with the hidden one. The box gives the export
    // something to write.
    Ks::Asset* const shown = Ks::DocumentMgr::get()->currentDocument()->activeAsset();
    shown->create<Ks::Geometry::Body>(Ks::Comp::rootComponentOf(shown), L"Plate")
        ->mesh(Ks::Shapes::box({0, 0, 0}, {4, 2, 1}));
    // Commands that work on the shown design. After the script has opened another one without a
    // tab, they must fail instead of silently changing or saving the wrong design.
    const std::wstring lines[] = {
        L"KuCommands.ExportCmd " + quoted("shown.stl"),
        L"KuCommands.SaveDocumentCmd",
        L"KuCommands.SaveDocumentCmd " + quoted("shown.v3d"),
        L"Commands.Start SaveDocumentCommand path string::" + (folder / "shown.v3d").wstring(),
        L"KuCommands.SaveAsImageCmd \"200 100 true false\" " + quoted("shown.png"),
        L"Document.CopyToDesktop " + quoted("shown.v3z"),
        L"Document.RemoveLinks",
        L"Document.Rename Other"};
    run(L"Document.Open " + quoted("quiet.v3d") + L" /NoUI");
    // The result isn't checked. The refusals below must hold even with another command between the
    // opening and the line.
    tryRun(L"Transcripting.WaitLogin 0");
    for (const std::wstring& line : lines) {
        const auto result = tryRun(line);
        EXPECT_EQ(result.code, 1) << Ks::ToHString(line);
        EXPECT_THAT(Ks::ToHString(result.message + result.status.toString()),
                    testing::HasSubstr("There is no active document"));
    }
    // Naming a design ends the refusals, so the export that failed above must now work.
    run(L"Document.Activate Untitled");
    run(lines[0]);
    run(L"Document.Open " + quoted("quiet.v3d") + L" /NoUI");
    // Closes the hidden design. The shown one must then be the script's document again, as the
    // next two commands need it.
    run(L"Document.Close");
    run(L"Document.AssociateCurDocWithKey shown");
    run(L"pim.dumpToJson /localMain");
    EXPECT_TRUE(std::filesystem::exists(folder / "shown.stl"));

    run(L"Document.Save " + quoted("holder"));
    // The design is now loaded as a component of the holder, so opening it without a tab finds it
    // in memory. Closing it must still give the holder back to the script.
    run(L"Commands.Start VeltraImportCommand path string::" + (folder / "quiet.v3d").wstring());
    run(L"Document.Open " + quoted("quiet.v3d") + L" /NoUI");
    run(L"Document.Close");
    run(L"KuCommands.SaveDocumentCmd " + quoted("holder.v3d"));
}

TEST_F(DocumentScripts, ShowTheDesignThatTheyOpenWithoutGraphics) {
    run(L"Document.Create VeltraAssetType");
    run(L"Document.Save " + quoted("lamp"));
    run(L"Document.Close");
    run(L"Document.Create VeltraAssetType");
    // Unlike /NoUI, this switch leaves the design its tab, so it becomes the shown design and
    // later commands may work on it.
    run(L"Document.Open " + quoted("lamp.v3d") + L" /NoGraphics");
    EXPECT_EQ(shown()->displayName(), L"lamp");
    run(L"KuCommands.SaveDocumentCmd " + quoted("copy.v3d"));
    // Saving under another name must move the shown design to the new file.
    EXPECT_EQ(run(L"Document.Path"), Ks::ToHString(quoted("copy.v3d")));

    run(L"Document.Activate Untitled");
    run(L"Document.Save " + quoted("rig"));
    // Loads the lamp as a component only. Opening its file must then still show it as a design of
    // its own.
    run(L"Commands.Start VeltraImportCommand path string::" + (folder / "lamp.v3d").wstring());
    run(L"Document.Open " + quoted("lamp.v3d") + L" /NoGraphics");
    EXPECT_EQ(shown()->displayName(), L"lamp") << "it was open as a component";
}

TEST_F(DocumentScripts, ReadAnOpenDesignWithoutChangingTheTabs) {
    const auto create = [this](const char* name) {
        run(L"Document.Create VeltraAssetType");
        run(L"Document.Save " + quoted(name));
        Ks::Document* const document = Ks::DocumentMgr::get()->currentDocument();
        // The argument isn't the new state: the design counts as changed after this call, as the
        // check of the third design below shows.
        document->markDirty(false);
        return document;
    };
    // The third design is neither shown nor opened by the script below. It shows whether a save
    // reaches too far.
    Ks::Document *const design = create("shown"), *const lamp = create("lamp"), *const other = create("x");
    run(L"Document.Activate shown");
    run(L"Document.Open " + quoted("lamp.v3d") + L" /NoUI");
    EXPECT_THAT(Ks::ToHString(tryRun(L"KuCommands.SaveDocumentCmd").message),
                testing::HasSubstr("There is no active document"));
    run(L"Document.Close");
    // The lamp had a tab before the script opened it, so the script's Close must not really close
    // it.
    EXPECT_TRUE(lamp->isOpen());
    // Must save the shown design again, and nothing else.
    run(L"KuCommands.SaveDocumentCmd");
    EXPECT_FALSE(design->isDirty());
    EXPECT_TRUE(other->isDirty());

    run(L"Document.Open " + quoted("lamp.v3d") + L" /NoGraphics");
    // This time the lamp was opened with its tab, so the same command must save the lamp.
    run(L"KuCommands.SaveDocumentCmd");
    EXPECT_FALSE(lamp->isDirty());
}

TEST_F(DocumentScripts, TellWhatDesignsConsistOf) {
    run(L"Document.Create VeltraAssetType");
    // The design lies in a subfolder, so the command that is given the outer folder must search
    // below it too.
    std::filesystem::create_directory(folder / "parts");
    run(L"Document.Save " + quoted("parts/lamp"));
    run(L"Document.DumpAcitveDocSchema " + quoted("active.xml"));
    run(L"Document.CloseAll");
    EXPECT_EQ(tryRun(L"Document.DumpOpenedDocsSchema " + quoted("open.xml")).code, 1)
        << "no design is open, so the command must fail";
    run(L"Document.DumpDocSchemaByFile " + Ks::Strings::quote(Ks::ToIString(folder)) + L" " +
        quoted("files.xml"));
    EXPECT_EQ(Ks::DocumentMgr::get()->documents(), 0)
        << "designs that the command has opened must be closed again";
    // With this switch the design made here must be left out, which the check for "ID_" confirms.
    run(L"Document.DumpDocSchemaByFile " + Ks::Strings::quote(Ks::ToIString(folder)) + L" " +
        quoted("none.xml") + L" /vcam");

    const auto text = *Ks::FileUtil::readTextFile(folder / "active.xml");
    EXPECT_THAT(text, testing::AllOf(testing::HasSubstr("<ID_Component Name=\"Component\""),
                                     testing::HasSubstr("persistentIdentifier:Text;"),
                                     testing::HasSubstr("_Valid=\"Yes\"")));
    // Reading the design from its file must give exactly the same description as the open design
    // did.
    EXPECT_EQ(*Ks::FileUtil::readTextFile(folder / "files.xml"), text);
    EXPECT_THAT(*Ks::FileUtil::readTextFile(folder / "none.xml"), testing::Not(testing::HasSubstr("ID_")));
}

TEST_F(DocumentScripts, BringBackWhatACrashHasLeft) {
    // Having nothing to recover isn't a failure: the command succeeds and says so.
    EXPECT_EQ(run(L"AutoSave.RecoveryByName Lamp"), "There is no auto-saved file for recovery");
    run(L"Document.Create VeltraAssetType");
    run(L"Document.Rename Lamp");
    auto* const autoSave = Ks::AutoSaveController::get();
    ASSERT_TRUE(autoSave->forceCrashRecoveryBackup(Ks::DocumentMgr::get()->currentDocument()));
    // While this is set, closing leaves the backup behind as a crash would. It is reset at once so
    // that later documents close normally.
    autoSave->remoteTermination(true);
    Ks::DocumentMgr::get()->currentDocument()->close();
    autoSave->remoteTermination(false);

    // The name must match in upper and lower case, unlike the names given to Document.Activate.
    EXPECT_EQ(tryRun(L"AutoSave.RecoveryByName lamp").code, 1);
    run(L"AutoSave.RecoveryByName Lamp");
    ASSERT_EQ(Ks::DocumentMgr::get()->documents(), 1);
    const auto* const recovered = Ks::DocumentMgr::get()->document(0);
    EXPECT_EQ(recovered->documentName(), L"Lamp");
    EXPECT_TRUE(recovered->isDirty());
    // The recovered design has its old name but no file, and it counts as changed, so its content
    // isn't mistaken for something saved.
    EXPECT_TRUE(recovered->path().empty());
}

TEST_F(DocumentScripts, RecoverNoneOfTwoDesignsWithTheSameNameUnlessTheySayWhich) {
    auto* const autoSave = Ks::AutoSaveController::get();
    std::vector<Ks::IString> copies;
    for (const wchar_t* const number : {L"1", L"2"}) {
        run(L"Document.Create VeltraAssetType");
        run(L"Document.Rename Lamp");
        // The part number is the only thing that tells the two recovered designs apart later.
        run(Ks::IString(L"Document.PartNumber ") + number);
        Ks::Document* const lamp = Ks::DocumentMgr::get()->currentDocument();
        ASSERT_TRUE(autoSave->forceCrashRecoveryBackup(lamp));
        // Asked for before closing, because the query needs the open document.
        copies.push_back(autoSave->getAutoSavedFile(lamp));
        autoSave->remoteTermination(true);
        lamp->close();
        autoSave->remoteTermination(false);
    }
    const auto refused = tryRun(L"AutoSave.RecoveryByName Lamp");
    EXPECT_EQ(refused.code, 1);
    for (const Ks::IString& copy : copies) {
        // The refusal must list both backup files, so that the script can name one of them by its
        // path.
        EXPECT_THAT(Ks::ToHString(refused.message), testing::HasSubstr(Ks::ToHString(copy)));
        run(L"AutoSave.RecoveryByName " + Ks::Strings::quote(copy));
        EXPECT_EQ(run(L"Document.PartNumber"), copy == copies[0] ? "1" : "2");
    }
}

TEST_F(DocumentScripts, AreCalledFromPython) {
    const auto script = folder / "script.py";
    // The number is returned as text and therefore converted with int. The second save names only
    // the document, so it must use the file of the first. The r prefix keeps backslashes in the
    // paths as they are.
    Ks::FileUtil::writeFile(script,
                            "import kvn_server\n"
                            "number = kvn_server.new_document('VeltraAssetType')\n"
                            "kvn_server.save_document(r'" +
                                (folder / "python.v3d").string() +
                                "')\n"
                                "kvn_server.save_document(sessionWideId=int(number))\n"
                                "kvn_server.close_document(int(number))\n"
                                "kvn_server.open_document(r'" +
                                (folder / "python.v3d").string() +
                                "')\n"
                                "kvn_server.close_all_documents()\n");
    Ks::Status status;
    Ks::PythonManager::get()->runScriptFile(script, status);
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    EXPECT_TRUE(std::filesystem::exists(folder / "python.v3d"));
    EXPECT_EQ(Ks::DocumentMgr::get()->documents(), 0);
}

TEST_F(DocumentScripts, NameTheArgumentsOfCommandsInPython) {
    const std::string first = run(L"Document.Create VeltraAssetType");
    run(L"Document.Create VeltraAssetType");
    // A reference to the option itself, so calling it again after the script gives the new value.
    const auto& offlineWork = Ks::CloudOptionGroup::get()->offlineWorkflowsEnabled;
    const bool before = offlineWork();
    Ks::Status status;
    // The first call names a design that isn't active, and the check below expects it to become
    // the current one. The failing command must arrive in Python as a CommandError with the reason
    // in its text; if it doesn't fail, the AssertionError ends the script.
    Ks::PythonManager::get()->runScript(
        "import kvn\n"
        "kvn.KuCommands.AssetShellCmd(asset='" +
            first +
            "')\n"
            "try:\n"
            "    kvn.KuCommands.RenameCommand(name='Lamp')\n"
            "    raise AssertionError\n"
            "except kvn.CommandError as error:\n"
            "    assert 'Nothing is selected' in str(error)\n"
            "kvn.Dashboard.ToggleOfflineWorkflows(state='other')\n",
        status);
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    EXPECT_EQ(std::to_string(Ks::DocumentMgr::get()->currentDocument()->sessionWideID()), first);
    EXPECT_NE(offlineWork(), before);
    // Toggles the option back, because it belongs to the application and would otherwise stay
    // changed for later tests.
    run(L"Dashboard.ToggleOfflineWorkflows");
}

}  // namespace
