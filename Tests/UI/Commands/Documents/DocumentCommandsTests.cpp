/*
 * Runs the document commands as text lines, the way a script would, and checks what they leave
 * behind: open documents, files on disk, recovery copies, links and messages. A typical test makes
 * a saved design with savedDesign, runs further commands through run or tryTo, and then compares
 * component counts, paths and the dirty flag. Most commands name no document and work on the
 * current one, so the order in which designs are made, activated and closed decides what a later
 * line affects. Questions that a command would ask are answered from a queue of scripted answers,
 * which must be filled before the command runs.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/AddInFileEvents.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/UI/Commands/Support/OpenWindow.h"
#include "UI/Client/Sessions/RecentDocumentMgr.h"
#include "UI/Commands/Documents/Save/DocumentUtils.h"

namespace {

class DocumentCommands : public Tests::OpenWindow {
protected:
    // Quotes the path for the command parser, so that spaces and quote marks in it stay part of
    // one argument.
    static std::string quoted(const std::filesystem::path& path) {
        return Ks::ToHString(Ks::Strings::quote(Ks::ToIString(path)));
    }
    // Returns the result instead of judging it, for commands that are expected to fail. The tests
    // treat a code other than 0 as a refusal.
    static Ks::TextCommandResult tryTo(const std::string& line) {
        return Ks::TextCommandMgr::get()->executeCommand(Ks::ToIString(line));
    }
    static std::string run(const std::string& line) { return Tests::run(Ks::ToIString(line)); }

    /// Saves a design with one component and returns its file.
    std::filesystem::path savedDesign(const std::string& name) {
        run("KuCommands.NewDocumentCmd");
        // Each change adds one component, so a design from savedDesign has one, and one more
        // change makes it two. The counts expected in the tests rest on this.
        change(documents->currentDocument());
        const auto path = folder / (name + ".v3d");
        run("KuCommands.SaveDocumentAsCmd " + quoted(path));
        return path;
    }
    // Counts only the direct children of the root component. The document must have an active
    // asset with a component adapter, since neither pointer is checked.
    static std::size_t components(Ks::Document* document) {
        auto* const adapter = Ks::query<Ks::Comp::ComponentAssetAdapter>(document->activeAsset()->adapter());
        return adapter->rootComponent()->instances().size();
    }

    // GoogleTest builds a new fixture object for each test, so this is set anew each time. Tests
    // can reuse names such as "part" or "left".
    const std::filesystem::path folder = Tests::newFolder();
};

}  // namespace

TEST_F(DocumentCommands, make_save_close_and_open_a_design) {
    // Both kinds of quote mark in the name put the escaping in quoted to the test. The file system
    // must allow double quotes in file names.
    const auto path = savedDesign("it's \"one\"");
    Ks::Document* document = documents->currentDocument();
    ASSERT_TRUE(document);
    EXPECT_FALSE(document->isDirty());
    EXPECT_TRUE(Ku::SessionMgr::documentSession(document)->documentActivated());
    // Adds a second component after the first save, so the count of 2 further down proves that
    // SaveDocumentCmd wrote to the file again.
    change(document);
    run("KuCommands.SaveDocumentCmd");
    // The design must be closed before it is opened again. Otherwise the command would only show
    // the open one, and the count would come from memory instead of the file.
    document->close();

    run("KuCommands.OpenDocCmd " + quoted(path));
    document = documents->currentDocument();
    ASSERT_TRUE(document);
    EXPECT_EQ(components(document), 2u);

    // The link points to the folder that holds it, so folder/link/name is a second spelling of the
    // same file. Comparing paths as plain text would take it for another design.
    std::filesystem::create_directory_symlink(folder, folder / "link");
    for (const auto& way : {path, folder / "link" / path.filename()}) {
        run("KuCommands.OpenDocCmd " + quoted(way));
        EXPECT_EQ(documents->documents(), 1) << "an open design must be shown, not opened again";
    }
    // The original is still open at this point, yet the current document must now be a different
    // one, with both components but without a path.
    run("KuCommands.OpenDocCmd " + quoted(path) + " Copy asTemplate");
    EXPECT_EQ(documents->currentDocument()->path(), L"") << "a save would replace the original";
    EXPECT_EQ(components(documents->currentDocument()), 2u);
}

TEST_F(DocumentCommands, say_why_a_file_was_not_opened_and_leave_the_other_designs_alone) {
    savedDesign("kept");
    Ks::Document* const kept = documents->currentDocument();
    // A mark that differs from the freshly saved state. If a failed open reset or reloaded this
    // design, the check after the loop would notice. Setting it must not make the design dirty.
    kept->isCloud(true);
    Ks::FileUtil::writeFile(folder / "broken.v3d", "no design");
    Ks::FileUtil::writeFile(folder / "broken.stl", "no mesh");
    // Three ways to fail: no file at all, an unreadable design and an unreadable mesh. Each needs
    // an error code and a message, and none may leave a half-opened document in the count.
    for (const char* name : {"missing.v3d", "broken.v3d", "broken.stl"}) {
        const auto result = tryTo("KuCommands.OpenDocCmd " + quoted(folder / name));
        EXPECT_NE(result.code, 0) << name;
        EXPECT_FALSE(result.message.empty()) << name;
    }
    EXPECT_EQ(documents->documents(), 1);
    EXPECT_TRUE(kept->isCloud());
    EXPECT_FALSE(kept->isDirty());
    EXPECT_EQ(kept->displayName(), L"kept");
}

TEST_F(DocumentCommands, make_a_new_design_of_a_file_and_leave_the_file_alone) {
    const auto path = savedDesign("original");
    Ks::Document* const original = documents->currentDocument();
    // Read now, because the last comparison takes place after the original has been closed.
    const auto lineage = original->lineageId();
    // The "string::" prefix belongs inside the quotes, together with the path, so quoted cannot be
    // used here.
    const auto makeNew = [](const std::filesystem::path& file) {
        return "Commands.Start NewFromLocalCommand path " +
               Ks::ToHString(Ks::Strings::quote(L"string::" + Ks::ToIString(file)));
    };
    std::filesystem::create_directory_symlink(folder, folder / "link");
    for (const auto& way : {path, folder / "link" / path.filename()}) {
        // Tried with both spellings of the path while the original is open. A refusal must also
        // leave the path and lineage id of the original as they were.
        EXPECT_NE(tryTo(makeNew(way)).code, 0)
            << "the file belongs to an open design, so no new design can use it";
        EXPECT_EQ(original->path(), Ks::ToIString(path));
        EXPECT_EQ(original->lineageId(), lineage);
    }
    original->close();
    // The same command works once the file is no longer open. The result has the content but no
    // path, counts as unsaved and gets a lineage id of its own.
    run(makeNew(path));
    const Ks::Document* const copy = documents->currentDocument();
    ASSERT_TRUE(copy);
    EXPECT_TRUE(copy->path().empty());
    EXPECT_TRUE(copy->isDirty());
    EXPECT_NE(copy->lineageId(), lineage);
}

TEST_F(DocumentCommands, note_which_kind_of_generative_design_a_mesh_comes_from) {
    Ks::ProductUsageDataGroup::get()->dapEnabled(true);
    const auto log = Ks::PathInfo::logDirectory() / "analytics.jsonl";
    // One triangle in STL text form. It starts with a line break to end the "solid" line and stops
    // after "endsolid ", so text appended to it becomes the name on the last line.
    const std::string facet =
        "\nfacet normal 0 0 1\nouter loop\nvertex 0 0 0\nvertex 1 0 0\nvertex 0 1 0\n"
        "endloop\nendfacet\nendsolid ";
    // The name after "solid" decides the kind: the plain name, the one ending in "Native" and the
    // one with the doubled prefix each give a different entry. In the last case the name stands
    // only after "endsolid", which must not count. The first entry spells out std::pair because
    // the type of the other braced entries is deduced from it.
    for (const auto& [text, component] :
         {std::pair("solid Generative Design - Veltra" + facet, "FromVGDToVeltra"),
          {"solid Generative Design - Veltra Native" + facet, "FromNativeGDToVeltra"},
          {"solid Generative Design - Generative Design - Veltra" + facet, "FromVGDManyformToVeltra"},
          {"solid" + facet + "Generative Design - Veltra", ""}}) {
        // Without this, entries from an earlier round would still be in the log, and the last
        // case, which expects none, would fail.
        std::filesystem::remove(log);
        Ks::FileUtil::writeFile(folder / "mesh.stl", text);
        run("Document.newDesignFromLocal " + quoted(folder / "mesh.stl"));
        const std::string noted = Ks::FileUtil::readTextFile(log).value_or("");
        // An empty component means that no entry may be written. This line has to check that,
        // because the substring test below it matches any text when the substring is empty.
        EXPECT_EQ(noted.find("NewDesignFromFile") != noted.npos, *component != 0) << noted;
        EXPECT_THAT(noted, testing::HasSubstr(component));
    }
}

TEST_F(DocumentCommands, open_a_file_that_was_chosen_among_the_projects) {
    const auto path = savedDesign("local");
    // With the design still open, the wait below would end at once and prove nothing.
    documents->currentDocument()->close();
    Ks::AddInFileEvent event(Ks::ToIString(path));
    Ks::AddInFileEventSource::get()->fireFileOpen(event);
    // The open may still be under way when fireFileOpen returns, so the test waits for the
    // document to appear.
    Tests::waitUntil([&] { return documents->document(path) != nullptr; });
    EXPECT_EQ(shown(), documents->document(path));
}

TEST_F(DocumentCommands, are_replayed_for_the_designs_that_the_script_makes) {
    auto* const transcripts = Ks::TranscriptMgr::get();
    const auto script = folder / "steps.txt";
    transcripts->startRecording(script);
    run("Commands.Start NewSingleDocumentCommand");
    run("KuCommands.NewDocumentCmd");
    // Goes back to the first design, although the second was made last. The replay must repeat
    // this on the design it made itself, as the recorded ones are closed by then.
    ASSERT_TRUE(Ku::Commands::Utils::DocumentUtils::activateDocument(documents->document(0)));
    transcripts->endRecording();
    // Runs after the recording has ended, so the closing is not part of the script. Index 0 is
    // used each time because the list shrinks with every close.
    while (documents->documents() > 0)
        documents->document(0)->close();

    Ks::Status status;
    transcripts->replay(script, status);
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    ASSERT_EQ(documents->documents(), 2);
    EXPECT_EQ(shown(), documents->document(0));
}

TEST_F(DocumentCommands, never_replace_the_users_own_files_unasked) {
    const auto path = savedDesign("part");
    // Has the same base name as part.v3d, so a save that writes a picture beside the design under
    // that name would destroy it.
    Ks::FileUtil::writeFile(folder / "part.png", "a photo");
    change(documents->currentDocument());
    run("KuCommands.SaveDocumentCmd");
    EXPECT_EQ(Ks::FileUtil::readTextFile(folder / "part.png"), "a photo");

    Ks::FileUtil::writeFile(folder / "taken.v3d", "somebody's");
    // Covers a user who declines to replace the file and one who gives no answer. For the empty
    // string nothing is queued after the file name. In both cases the file must survive.
    for (const wchar_t* answer : {L"No", L""}) {
        // The name is given without its extension, so the command must look for the existing file
        // under the completed name, taken.v3d.
        Ku::ScriptedAnswers::get()->add(Ks::ToIString(folder / "taken"));
        if (*answer)
            Ku::ScriptedAnswers::get()->add(answer);
        tryTo("KuCommands.SaveDocumentAsCmd");
        EXPECT_EQ(Ks::FileUtil::readTextFile(folder / "taken.v3d"), "somebody's");
    }

    for (const char* way : {"SaveDocumentAsCmd ", "SaveDocumentCopyAsCmd "})
        EXPECT_NE(tryTo("KuCommands." + std::string(way) + quoted(folder / "part.stl")).code, 0);
    EXPECT_FALSE(exists(folder / "part.stl")) << "nobody could open a design with this name";

    const auto before = Ks::FileUtil::readTextFile(path);
    // Makes a second design current while "part" stays open, so the path used below belongs to an
    // open design other than the one being saved.
    savedDesign("other");
    for (const char* way : {"SaveDocumentAsCmd ", "SaveDocumentCopyAsCmd "})
        EXPECT_NE(tryTo("KuCommands." + std::string(way) + quoted(path)).code, 0);
    EXPECT_EQ(Ks::FileUtil::readTextFile(path), before)
        << "the file of another open design must not be replaced";
    EXPECT_FALSE(documents->currentDocument()->isDirty())
        << "after a refused save, the current design must be unchanged";
}

TEST_F(DocumentCommands, save_a_component_elsewhere_without_changing_what_shows_it) {
    // The declarators are evaluated from left to right, so holder is made last and is the current
    // document when SaveDocumentCmd runs below.
    const auto pin = savedDesign("pin"), holder = savedDesign("holder");
    Ks::Document* const component = documents->document(pin);
    const auto* const adapter =
        Ks::query<Ks::Comp::ComponentAssetAdapter>(documents->document(holder)->activeAsset()->adapter());
    // Puts pin into the root of holder, which gives holder its single link. The save that follows
    // writes that link to the file.
    adapter->insert(component, adapter->rootComponent(), {});
    run("KuCommands.SaveDocumentCmd");
    // SaveDocumentAsCmd works on the current document, which is still holder, so pin has to be
    // activated first.
    Ku::SessionMgr::documentSession(component)->activateDocument();
    run("KuCommands.SaveDocumentAsCmd " + quoted(folder / "other.v3d"));
    std::vector<Ks::IString> recent;
    for (const Ku::RecentDocument* each : Ku::RecentDocumentMgr::get()->recentDocuments(3))
        recent.push_back(each->path());
    // The expected order is that of the saves, with the newest last. Saving pin elsewhere adds an
    // entry and must not replace the one for pin.
    EXPECT_THAT(recent, testing::ElementsAre(Ks::ToIString(pin), Ks::ToIString(holder),
                                             Ks::ToIString(folder / "other.v3d")));
    // The first round checks the link in memory, then closes and reopens holder. The second round
    // checks what came back from the file.
    for (const char* when : {"still open", "opened again"}) {
        Ks::Document* const open = documents->document(holder);
        // Must stop the test on failure, because the next line dereferences the first link.
        ASSERT_EQ(open->linkMgr()->numLinks(), 1);
        const Ks::Document* const shown = open->linkMgr()->allLinkInfos().begin()->second->toDocument();
        ASSERT_TRUE(shown) << when;
        EXPECT_EQ(shown->path(), Ks::ToIString(pin)) << when;
        open->close();
        run("KuCommands.OpenDocCmd " + quoted(holder));
    }
}

TEST_F(DocumentCommands, report_a_save_that_failed_and_can_repeat_it) {
    savedDesign("part");
    Ks::Document* const document = documents->currentDocument();
    change(document);
    const auto moved = folder.parent_path() / "moved";
    std::filesystem::rename(folder, moved);
    // A plain file now stands where the folder was, so the save cannot succeed even if it tries to
    // create missing folders.
    Ks::FileUtil::writeFile(folder, "in the way");
    EXPECT_NE(tryTo("KuCommands.SaveDocumentCmd").code, 0);
    // The change exists only in memory, so the design must still count as unsaved.
    EXPECT_TRUE(document->isDirty());
    // The file has to go first, since a directory cannot be renamed onto an existing plain file.
    std::filesystem::remove(folder);
    std::filesystem::rename(moved, folder);
    run("KuCommands.SaveDocumentCmd");
    EXPECT_FALSE(document->isDirty());
}

TEST_F(DocumentCommands, offer_the_work_that_a_crash_has_left) {
    namespace fs = std::filesystem;
    const auto path = savedDesign("part");
    auto* const autoSave = Ks::AutoSaveController::get();
    // Only the recovery copy gets this second component. The saved file keeps one, so the count
    // shows later which of the two was opened.
    change(documents->currentDocument());
    ASSERT_TRUE(autoSave->forceCrashRecoveryBackup(documents->currentDocument()));
    // Keeps the recovery copy elsewhere, since closing the design deletes it.
    const auto recovery = Ks::AutoSaveOptionsGroup::get()->crashRecoveryLocation();
    fs::copy(recovery, folder / "left");
    documents->currentDocument()->close();

    struct Case {
        const wchar_t* answer;
        std::size_t components, copiesLeft;
    };
    // "No" opens the saved file and deletes the copy. Without an answer the saved file opens too,
    // but the copy stays. "Yes" opens the copy with its 2 components, under the original path and
    // dirty, and the copy also stays.
    for (const auto& [answer, expected, left] : {Case{L"No", 1, 0}, {L"", 1, 1}, {L"Yes", 2, 1}}) {
        // Each round starts with the copy in place. The second round leaves it there, so the third
        // must overwrite it. The recursive option is needed as well: given overwrite_existing
        // alone, fs::copy does nothing for a directory.
        fs::copy(folder / "left", recovery,
                 fs::copy_options::recursive | fs::copy_options::overwrite_existing);
        if (*answer)
            Ku::ScriptedAnswers::get()->add(answer);
        run("KuCommands.OpenDocCmd " + quoted(path));
        Ks::Document* const document = documents->currentDocument();
        ASSERT_TRUE(document);
        EXPECT_EQ(components(document), expected) << Ks::ToHString(answer);
        EXPECT_EQ(document->path(), Ks::ToIString(path));
        EXPECT_EQ(document->isDirty(), expected == 2);
        EXPECT_EQ(autoSave->getAutoSavedFiles().size(), left) << Ks::ToHString(answer);
        document->close();
    }
}

TEST_F(DocumentCommands, open_nothing_and_say_nothing_when_the_user_cancels_among_the_references) {
    struct User : Ks::LinkResolverBase {
        // Cancels on the first request only. std::exchange returns the old flag while setting it,
        // so the first call sees false and cancels, and later calls see true and just return
        // false. The flag also tells the test that the resolver was asked at all.
        bool onGetFullPath(const std::shared_ptr<Ks::LinkInfo>&, Ks::IString&) override {
            if (!std::exchange(hasCancelled, true))
                Ks::LongWork::run(L"Reading", [](Ks::Progress& progress) { progress.cancel(); });
            return false;
        }
        bool hasCancelled = false;
    } user;
    namespace fs = std::filesystem;
    Ks::BaseAuth::globalInstance()->setUp(Ks::BaseAuth::Form::mock, {});
    Ks::BaseAuth::globalInstance()->login(false);
    auto* const autoSave = Ks::AutoSaveController::get();
    std::vector<Ks::StrongRef<Ks::Document>> parts;
    for (const char* name : {"changed", "plain"}) {
        savedDesign(name);
        parts.emplace_back(documents->currentDocument());
        parts.back()->lineageId(Ks::ToIString(std::string("urn:varn.local:lineage:") + name));
        run("KuCommands.SaveDocumentCmd");
    }
    const auto path = savedDesign("assembly");
    Ks::Document* const assembly = documents->currentDocument();
    for (const auto& part : parts)
        assembly->linkMgr()->addLink(part.get(), Ks::LinkInfo::reference);
    run("KuCommands.SaveDocumentCmd");
    change(assembly);
    // The assembly and the first part now have unsaved changes and get a recovery copy each, while
    // "plain" has none. That gives the 2 files expected in the loop.
    change(parts[0].get());
    parts[0]->openedForReference(true);
    ASSERT_TRUE(autoSave->forceCrashRecoveryBackup(assembly) &&
                autoSave->forceCrashRecoveryBackup(parts[0].get()));
    const auto recovery = Ks::AutoSaveOptionsGroup::get()->crashRecoveryLocation();
    fs::copy(recovery, folder / "left");
    assembly->close();
    for (const auto& part : parts)
        part->close();
    // Put back once and not in each round, because a cancelled open must leave both copies where
    // they are.
    fs::copy(folder / "left", recovery, fs::copy_options::recursive | fs::copy_options::overwrite_existing);

    Ks::LinkResolverMgr::get()->setHighestPriorityLinkResolver(&user);
    // Counted beforehand, so that only notices added by the cancelled opens would make a
    // difference.
    const auto notices = Ks::NotificationStore::get()->getNotifications().size();
    // Opens the saved design first, then its recovery copy. Both fail, and the saved design must not open in
    // place of the copy.
    for (const wchar_t* recover : {L"No", L"Yes"}) {
        SCOPED_TRACE(Ks::ToHString(recover));
        // Without the reset, the second round would not cancel, and the check of the flag would
        // pass on the value left by the first.
        user.hasCancelled = false;
        Ku::ScriptedAnswers::get()->add(recover);
        EXPECT_NE(tryTo("KuCommands.OpenDocCmd " + quoted(path)).code, 0);
        EXPECT_TRUE(user.hasCancelled);
        EXPECT_EQ(documents->documents(), 0);
        EXPECT_EQ(autoSave->getAutoSavedFiles().size(), 2u);
        EXPECT_EQ(Ks::NotificationStore::get()->getNotifications().size(), notices);
    }
    // The flag is still true from the last round, so the resolver no longer cancels and the open
    // goes through. The part then has 2 components and is dirty, which shows that it came from its
    // recovery copy, as its saved file has only 1.
    Ku::ScriptedAnswers::get()->add(L"Yes");
    run("KuCommands.OpenDocCmd " + quoted(path));
    Ks::Document* const recovered = documents->document(Ks::ToIString(folder / "changed.v3d"));
    ASSERT_TRUE(recovered);
    EXPECT_TRUE(recovered->isDirty());
    EXPECT_EQ(components(recovered), 2u);
}

TEST_F(DocumentCommands, bring_back_a_design_that_was_never_saved) {
    namespace fs = std::filesystem;
    Ks::BaseAuth::globalInstance()->setUp(Ks::BaseAuth::Form::mock, {});
    Ks::BaseAuth::globalInstance()->login(false);
    run("KuCommands.NewDocumentCmd");
    change(documents->currentDocument());
    ASSERT_TRUE(Ks::AutoSaveController::get()->forceCrashRecoveryBackup(documents->currentDocument()));
    const auto recovery = Ks::AutoSaveOptionsGroup::get()->crashRecoveryLocation();
    fs::copy(recovery, folder / "left");
    // Closing removes the recovery copy, so nothing may be offered until the copy is put back, as
    // after a crash.
    documents->currentDocument()->close();
    EXPECT_FALSE(isOffered(L"NotifyAutoSaveFilesCommand"));

    fs::copy(folder / "left", recovery, fs::copy_options::recursive | fs::copy_options::overwrite_existing);
    EXPECT_TRUE(isOffered(L"NotifyAutoSaveFilesCommand"));
    // The click is scripted ahead of the command that brings up the dialog.
    run("Test.Dialog OpenButton click");
    run("AutoSave.ShowCrashRecoveryDialog");
    ASSERT_TRUE(documents->currentDocument());
    // One component, because the design was changed once and not made by savedDesign. It has no
    // file yet, so it must come back without a path and dirty.
    EXPECT_EQ(components(documents->currentDocument()), 1u);
    EXPECT_TRUE(documents->currentDocument()->path().empty());
    EXPECT_TRUE(documents->currentDocument()->isDirty());
}
