/*
 * Checks that an earlier version of an assembly keeps showing the component versions it was saved
 * with, however it is opened, copied, exported or saved again, and that the user is told when one
 * can't be shown. The fixture builds a chain of three designs; as each change adds a body, the
 * body counts along the chain tell which versions are on show. A test makes some versions, usually
 * closes the designs and clears the cache so that they are loaded anew, and compares the counts.
 * Colleagues, locks, failing downloads and cancelled uploads are played by "Store." commands.
 */
#include "Platform/Data/Archives/ExportedDistributedDesignFile.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/LinkedDesigns.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Cloud/StoredDesign.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/ProductData.h"
#include "Platform/Data/Service/Database.h"
#include "Platform/Data/Service/VersionDeletion.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Commands/Dashboard/DashboardUtils.h"

#include <thread>

using namespace Ks;
using namespace Ku;
using namespace Ku::Commands;

namespace {

/// What the user is told while this object exists.
struct Told : CloudFileStoreEventSite {
    // Hears only what is sent after its creation, so it has to exist before the act whose messages
    // are checked.
    Told() { CloudFileStoreEventSource::get()->subscribe(this); }
    // Messages are joined without a separator, so the tests look for a part or the end of the
    // text.
    void errorMessage(CloudFileStoreErrorEvent& event) override { text += ToHString(event.message); }
    HString text;
};

/// The design "Top" contains "Rig", which contains "Pin". Each change of a design adds a body.
class EarlierAssemblies : public Tests::DesignsInProject {
protected:
    // Makes one body and one version. A design that started with one body and is changed only here
    // therefore has as many bodies as its version number: a pin with 4 bodies is version 4.
    static void change(Document* design) {
        addBody(design, L"Rib", 2);
        save(design);
    }
    /// Returns the numbers of bodies at all levels, such as "3/1/2".
    static HString state(const Document* design) {
        HString text = std::to_string(root(design)->bodies().size());
        // Follows the first instance at each level, so the text describes a chain and not a tree;
        // further instances are ignored.
        while (!root(design)->instances().empty()) {
            design = root(design)->instances().at(0)->linkInfo()->toDocument();
            // A link without a document ends the walk: if the pin is gone, the result is for
            // example "2/1/missing".
            if (!design)
                return text + "/missing";
            text += "/" + std::to_string(root(design)->bodies().size());
        }
        return text;
    }
    // The id is put together from lineage and number, so it can be made before that version is
    // saved. Tests make their ids while the designs are open, since after closeAll() they work
    // with ids only.
    static HString versionOf(const Document* design, int number) {
        return Store::versionId(ToHString(design->lineageId()), number);
    }
    // Gets the writing as a function because there are two kinds: writeStored() needs just the id
    // of a version, write() an open document. Both are judged by opening the root assembly of the
    // written archive.
    static HString exported(const std::function<Status(const ExportedDistributedDesignFile&)>& write) {
        const ExportedDistributedDesignFile archive(Tests::newFolder() / "top.v3z");
        Status status = write(archive);
        EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
        return state(Ks::DocumentMgr::get()->open(archive.getRootAssemblyPath(status), status));
    }
    /// Copies the version in the project, and returns what the copy shows.
    HString copied(const HString& version, const HString& includes) {
        // Each copy gets a new folder with a fresh name. The copy is looked up there by the name
        // it shares with its source, so an earlier copy must not be in the same place.
        Store::Folder folder;
        EXPECT_TRUE(service.createFolder(home, Store::newId(), folder).isOk());
        auto* const browser = CloudBrowser::Browser::get();
        // The includes go into the JSON as they are, so a caller passes either nothing or a value
        // that brings its own quotes.
        const Status status =
            browser->doCopyMove(false,
                                R"([{"id": ")" + Store::lineageOfVersion(version) + R"(", "versionUrn": ")" +
                                    version + R"(", "includes": [)" + includes + "]}]",
                                browser->getCachedFolderById(folder.id)->mergedProjectJson().toIString());
        EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
        const HString name = service.item(Store::lineageOfVersion(version)).value().name;
        return state(open(item(name, folder.id).id));
    }
    /// Opens the version, saves it as a new design, and returns what that shows when it is opened again.
    HString savedElsewhere(const HString& version, const std::function<void(const HString& name)>& save) {
        open(version);
        const HString name = "Copy " + Store::newId();
        // The name is unique because the new design is found by it afterwards. Uploads must be
        // finished and everything closed before that, so that the check sees what was stored and
        // not what is still open.
        save(name);
        waitForUploads();
        closeAll();
        const Document* const copy = open(item(name, home).id);
        // The result must be a design of its own, with another part number, and not released,
        // although the test releases the top before it makes its versions.
        EXPECT_NE(partNumber(ToHString(copy->url())), partNumber(version));
        EXPECT_FALSE(ProductData::isReleased(*root(copy)));
        return state(copy);
    }

    // Members are initialized in this order, and each design needs the one above it. The fixture
    // is created anew for each test, so all three start at version 1 with one body.
    Document* const pin = design("Pin");
    Document* const rig = design("Rig", {pin});
    Document* const top = design("Top", {rig});
};

/// What keeps the newest version of a component from being downloaded; empty if nothing does.
struct Hindrance {
    // The command that causes the trouble. It also stands for the hindrance in the output of a
    // failed test.
    const char* line;
    /// Whether the user may still know that there is a newer version.
    bool isVersionNamed;
    /// Whether the older version is here only because the assembly was saved with it.
    bool isCacheNew = false;
    // GoogleTest finds this function by its name; without it a failure would print the raw bytes
    // of the struct.
    friend void PrintTo(const Hindrance& hindrance, std::ostream* text) { *text << hindrance.line; }
};

// The bool says who opens the assembly: a script, which is checked by its error events, or a user,
// who is checked by his notices.
class OldCopies : public EarlierAssemblies,
                  public testing::WithParamInterface<std::tuple<Hindrance, bool>> {};

TEST_P(OldCopies, AreShownInTheNewestAssemblyOnlyWithOneNotice) {
    const auto& [hindrance, isScript] = GetParam();
    const HString topId = ToHString(top->lineageId()), pinId = ToHString(pin->lineageId()),
                  line = hindrance.line;
    closeAll();
    // The colleague's save makes version 2 of the pin, the one that a script's message has to
    // name. Everything is closed, so opening the top has to get it.
    run("Store.Colleague move Pin Parts");
    run("Store.Colleague save Pin");
    if (hindrance.isCacheNew)
        EXPECT_TRUE(CloudService::CloudFileStore::get()->removeFromCache(pinId).isOk());
    if (!line.empty())
        run(line);
    ScriptedAnswers::get()->automated(isScript);
    const Told told;
    ASSERT_TRUE(open(topId));
    const auto notices = [] {
        HString texts;
        // Notices about other things are skipped. Each one that counts adds a line break, by which
        // they are counted below.
        for (const NotificationInfo& notice : NotificationStore::get()->getNotifications())
            texts += notice.message.find(L"Pin") != IString::npos ? ToHString(notice.message) + "\n" : "";
        return texts;
    };
    // A script hears only of a newer version that may be named, a user of each hindrance. With the
    // pin in the trash, a script must not read "Pin v2", but a user gets one notice.
    const bool isTold = isScript ? hindrance.isVersionNamed : !line.empty();
    // For a user the condition stays false, so the full 500 ms pass, which gives a surplus notice
    // time to appear. A script that expects a message waits up to 5000 ms, but goes on as soon as
    // there is one.
    waitFor([&] { return isScript && !told.text.empty(); }, isTold && isScript ? 5000 : 500);
    ScriptedAnswers::get()->automated(true);
    run("Store.Answers good");
    // The bool is compared as 0 or 1, so for a user two notices fail just as none does.
    if (isScript)
        EXPECT_EQ(told.text.find("Pin v2") != HString::npos, isTold) << told.text;
    else
        EXPECT_EQ(std::ranges::count(notices(), '\n'), isTold) << notices() << told.text;
}

// Seven hindrances, the first of which is none, in two modes make 14 tests.
INSTANTIATE_TEST_SUITE_P(
    Hindrances, OldCopies,
    testing::Combine(testing::Values(Hindrance{"", false}, Hindrance{"Store.Processing Pin", true},
                                     Hindrance{"Store.Processing Pin", true, true},
                                     Hindrance{"Store.Colleague trash Pin", false},
                                     Hindrance{"Store.Colleague folderRole Pin none", false},
                                     Hindrance{"Store.Answers 503 0 download", true},
                                     Hindrance{"KuCommands.WorkOffline 1", true}),
                     testing::Bool()));

TEST_F(EarlierAssemblies, ShowWhatWasSavedInThemWhateverIsDoneWithThem) {
    ProductData::release(*root(top));
    std::vector<HString> saved{state(top)};
    // Each round ends with a change of the top, so its versions 1 to 4 show 1/1/1, 2/1/2, 3/1/4
    // and 4/2/5. The rig changes only in the last round, so its version 1 occurs with pins 1, 2
    // and 4. The version of the rig alone therefore can't tell which pin belongs to it.
    const std::vector<std::vector<Document*>> changes{{pin}, {pin, pin}, {rig, pin}};
    for (const auto& changed : changes) {
        for (Document* const design : changed)
            change(design);
        // The top also has a body of an older pin than the one that it shows.
        if (saved.size() == 1)
            ASSERT_TRUE(LinkedDesigns::derive(*top, ToHString(pin->lineageId())).isOk());
        change(top);
        saved.push_back(state(top));
    }
    ASSERT_EQ(saved.front(), "1/1/1");
    ASSERT_EQ(saved.back(), "4/2/5");
    std::vector<HString> versions;
    for (int number = 1; number <= int(saved.size()); ++number)
        versions.push_back(versionOf(top, number));
    const HString pinLineage = ToHString(pin->lineageId());

    // No version of the pin is unused, except the one between two changes in a row.
    for (int number = 1; number <= 5; ++number)
        EXPECT_EQ(Store::deleteVersion(Store::versionId(pinLineage, number), false).isOk(), number == 3)
            << number;

    // All are open at the same time, though they show the same versions of the rig with different pins.
    closeAll();
    Tests::clearCache();
    for (std::size_t i = 0; i < versions.size(); ++i)
        EXPECT_EQ(state(open(versions[i])), saved[i]) << "opened " << i + 1;

    // Each way takes the id of a version and returns the counts of what came out. The loop closes
    // all designs before each call, so no way can profit from what the one before left open.
    const std::pair<const char*, std::function<HString(const HString&)>> ways[] = {
        {"drawn",
         [](const HString& version) {
             StoredDesign stored;
             EXPECT_TRUE(stored.load(version).isOk());
             return state(&stored.document());
         }},
        {"shared",
         [](const HString& version) {
             return exported([&](const auto& archive) { return archive.writeStored(version); });
         }},
        {"exported",
         [](const HString& version) {
             return exported([&](const auto& archive) { return archive.write(*open(version), {}); });
         }},
        {"copied", [this](const HString& version) { return copied(version, ""); }},
        {"copied with components", [this](const HString& version) { return copied(version, R"("XREFS")"); }},
        {"saved as",
         [this](const HString& version) {
             return savedElsewhere(version, [](const HString& name) {
                 DialogScript::get()->add(L"editName", ToIString(name));
                 click({L"SaveButton"});
                 EXPECT_TRUE(command(L"CyclonSaveAsCommand")
                                 ->executeCommand(CommandContext::activeContext(CommandContext::menu))
                                 .isOk());
             });
         }},
        {"saved here", [this](const HString& version) {
             return savedElsewhere(version, [this](const HString& name) {
                 EXPECT_TRUE(DashboardUtils::SaveCurrentDocumentAs(name, "", home));
             });
         }}};
    for (const auto& [way, result] : ways) {
        for (std::size_t i = 0; i < versions.size(); ++i) {
            closeAll();
            EXPECT_EQ(result(versions[i]), saved[i]) << way << " " << i + 1;
        }
    }
    // The last version is left out since it is the latest already. Each pass adds a new latest
    // version to the same design, so the result is opened by its lineage, while the ids in the
    // list stay valid.
    for (std::size_t i = 0; i + 1 < versions.size(); ++i) {
        closeAll();
        open(versions[i]);
        click({L"save"});
        run("Commands.Start CyclonSaveAsLatestCommand");
        waitForUploads();
        closeAll();
        EXPECT_EQ(state(open(Store::lineageOfVersion(versions[i]))), saved[i]) << "saved as latest " << i + 1;
    }
}

TEST_F(EarlierAssemblies, ShowMissingComponentsAsTheyWereWhenTheseAreRestored) {
    // Gives version 2 of the top the state 2/1/2, while the newest components would give 2/2/3. So
    // the counts show whether a restored component comes back as it was or as it is now.
    for (Document* const changed : {pin, top, rig, pin})
        change(changed);
    const HString version = versionOf(top, 2), lineage = Store::lineageOfVersion(version);
    const std::pair<HString, HString> components[] = {{"Rig", ToHString(rig->lineageId())},
                                                      {"Pin", ToHString(pin->lineageId())}};
    // Each way gets the restoring as a function because its moment matters. The first two restore
    // while the incomplete version is open. The last two save first, so the new version is written
    // while the component is missing and must still know which version belongs there.
    const std::pair<const char*, std::function<HString(const std::function<void()>&)>> ways[] = {
        {"found again",
         [&](const auto& restore) {
             restore();
             run("Commands.Start VeltraComputeUnresolvedCommand");
             return state(open(version));
         }},
        {"drawn",
         [&](const auto& restore) {
             restore();
             StoredDesign stored;
             // Takes the composition from the open document, which was opened while the component
             // was missing.
             EXPECT_TRUE(stored.load(version, EarlierVersions::compositionIn(*shown())).isOk());
             return state(&stored.document());
         }},
        {"saved as",
         [&](const auto& restore) {
             const HString name = "Copy " + Store::newId();
             EXPECT_TRUE(DashboardUtils::SaveCurrentDocumentAs(name, "", home));
             waitForUploads();
             restore();
             closeAll();
             return state(open(item(name, home).id));
         }},
        {"saved as latest", [&](const auto& restore) {
             click({L"save"});
             run("Commands.Start CyclonSaveAsLatestCommand");
             waitForUploads();
             restore();
             closeAll();
             return state(open(lineage));
         }}};
    for (const auto& [name, component] : components) {
        for (const auto& [way, result] : ways) {
            closeAll();
            Tests::clearCache();
            // Each pass ends with the component restored, so the next can start from a complete
            // project. With the rig in the trash the state is "2/missing", with the pin
            // "2/1/missing".
            run("Store.Colleague trash " + name);
            EXPECT_THAT(state(open(version)), testing::EndsWith("missing")) << name;
            EXPECT_EQ(result([&] { EXPECT_TRUE(DesignStates::restore(component).isOk()); }), "2/1/2")
                << name << " " << way;
        }
    }
}

TEST_F(EarlierAssemblies, KeepMissingComponentsAsTheyWereWhenTheyAreReplacedByACopy) {
    // The rig is now at version 2 and the pin at version 3. The box is then set to version 1 of
    // the rig, so it must show 1/1/1, where the newest components would give 1/2/3.
    for (Document* const changed : {pin, rig, pin})
        change(changed);
    Document* const box = design("Box", {rig});
    const HString id = ToHString(box->lineageId());
    const auto shownRig = [](const Document* holder) { return root(holder)->instances().at(0); };
    ASSERT_TRUE(EarlierVersions::show(*box, *shownRig(box)->linkInfo(), versionOf(rig, 1)).isOk());
    save(box);
    const HString pinLineage = ToHString(pin->lineageId());
    closeAll();
    Tests::clearCache();
    run("Store.Colleague trash Pin");
    Document* const incomplete = open(id);
    ASSERT_EQ(state(incomplete), "1/1/missing");
    // The command replaces what is selected, so the rig has to be selected before it starts.
    SelectionMgr::activeSessionSelectionSet()->set(
        {LogicalSelection::make(ObjectPath(shownRig(incomplete)))});
    DialogScript::get()->add(L"editName", L"Old Rig");
    click({L"SaveButton"});
    run("Commands.Start SaveAsAndReplaceCommand");
    save(incomplete);
    // The pin returns only after the copy was saved without it, so the copy itself must have kept
    // the version of the missing pin.
    EXPECT_TRUE(DesignStates::restore(pinLineage).isOk());
    closeAll();
    const Document* const complete = open(id);
    EXPECT_EQ(shownRig(complete)->linkInfo()->toDocument()->displayName(), L"Old Rig");
    EXPECT_EQ(state(complete), "1/1/1");
}

TEST_F(EarlierAssemblies, NameTheComponentsThatTheyCannotShowAnyMore) {
    change(pin);
    // Its links name the versions of the components.
    Document* const kit = newDesign(L"Kit");
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + ToHString(pin->lineageId()));
    save(kit, "Kit");
    // Kit 1 was saved with pin 2 above. Here rig 2 and top 2 are saved with pin 2, rig 3 with pin
    // 3, and the last change of the pin makes version 4. The 4 bodies in the expected states are
    // this newest pin, which takes the place of a deleted one.
    for (Document* const changed : {rig, top, pin, rig, top, pin, kit})
        change(changed);
    const struct {
        HString version, shown, told;
        bool isNewest = false;
    } cases[] = {{versionOf(rig, 1), "1/1", ""},
                 {versionOf(rig, 2), "2/4", "Pin v2"},
                 {versionOf(rig, 3), "3/4", "Pin v3", true},
                 {versionOf(top, 1), "1/1/1", ""},
                 {versionOf(top, 2), "2/2/4", "Pin v2"},
                 {versionOf(kit, 1), "0/4", "Pin v2"}};
    for (const int deleted : {2, 3})
        ASSERT_TRUE(Store::deleteVersion(versionOf(pin, deleted), true).isOk());
    for (const auto& each : cases) {
        const HString lineage = Store::lineageOfVersion(each.version);
        std::vector<std::pair<const char*, std::function<HString()>>> acts{
            {"opened", [&] { return state(open(each.version)); }}};
        // The newest version is copied and inserted with the newest components.
        if (!each.isNewest) {
            acts.push_back({"copied", [&] { return copied(each.version, ""); }});
            acts.push_back({"chosen", [&] {
                                Document* const holder = design("Holder " + Store::newId(), {open(lineage)});
                                const auto link = root(holder)->instances().at(0)->linkInfo();
                                EXPECT_TRUE(EarlierVersions::show(*holder, *link, each.version).isOk());
                                // Cuts off the "1/" of the holder, which has one body of its own,
                                // so that the rest compares with the version alone.
                                return state(holder).substr(2);
                            }});
        }
        for (const auto& [act, show] : acts) {
            closeAll();
            Tests::clearCache();
            const Told told;
            EXPECT_EQ(show(), each.shown) << each.version << " " << act;
            // Messages may still be pending when the act returns, so this must run before the text
            // is read.
            Application::get()->runPending();
            EXPECT_THAT(told.text, testing::EndsWith(each.told)) << act;
            // An empty ending fits any text, so the check above proves nothing where no message is
            // expected.
            EXPECT_EQ(told.text.empty(), each.told.empty()) << act << told.text;
        }
    }
    const HString version = cases[4].version;
    EXPECT_EQ(exported([&](const auto& archive) { return archive.writeStored(version); }), "2/2/4");
    closeAll();
    const Told told;
    EXPECT_EQ(copied(version, R"("XREFS")"), "2/2/4");
    Application::get()->runPending();
    // The colon directly before the name shows that the pin is listed once and alone, though the
    // copy takes components at two levels.
    EXPECT_THAT(told.text, testing::EndsWith(":<br>Pin v2"));
}

TEST_F(EarlierAssemblies, StayAsTheyWereAndAReportSaysWhy) {
    Document* const box = design("Box", {rig});
    for (Document* const changed : {pin, rig})
        change(changed);
    ASSERT_TRUE(
        EarlierVersions::show(*box, *root(box)->instances().at(0)->linkInfo(), versionOf(rig, 1)).isOk());
    // The report is about the active design. The box shows an old pin because of the choice made
    // for the rig, and the top, opened below, because it is itself an earlier version; each has
    // its own reason in the report.
    activate(box);
    EXPECT_THAT(run("Document.DumpOODReferences"),
                testing::HasSubstr("Pin]\t\tIt stays as it was in the version that was chosen for Rig."));
    open(versionOf(top, 1));
    EXPECT_THAT(run("Document.DumpOODReferences"),
                testing::HasSubstr("Pin]\t\tAn earlier version shows its components as they were then."));
}

TEST_F(EarlierAssemblies, NameAComponentInAFolderThatTheUserMayNotOpen) {
    const HString version = versionOf(pin, 1);
    run("Store.Colleague move Pin Parts");
    run("Store.Colleague folderRole Pin none");
    const Told told;
    // Asks only the service, like a program that was just started.
    const LocalServiceActor asked(service.currentUserId());
    // Only the id is passed on, so the name has to be found although the user has no role in the
    // folder of the pin.
    EarlierVersions::tellNotShown({version});
    Application::get()->runPending();
    EXPECT_THAT(told.text, testing::EndsWith("<br>Pin v1"));
}

TEST_F(EarlierAssemblies, ShowTheSameAfterTheClockWasSetBack) {
    const HString first = versionOf(top, 1), second = versionOf(top, 2);
    for (Document* const changed : {pin, top})
        change(changed);
    waitForUploads();
    // Dates the versions saved so far ahead, so that the ones saved next seem older than they are.
    // A choice of components by time would then go wrong. The uploads must be finished first,
    // since the script reaches only what is in the database.
    Store::Database(PathInfo::userDataDirectory() / "service" / "service.db", false)
        .script("UPDATE versions SET created = created + 172800000");  // two days
    for (Document* const changed : {pin, top})
        change(changed);
    waitForUploads();
    closeAll();
    Tests::clearCache();
    EXPECT_EQ(state(open(first)), "1/1/1");
    EXPECT_EQ(state(open(second)), "2/1/2");
}

TEST_F(EarlierAssemblies, ShowAComponentThatArrivesLater) {
    const HString pinLineage = ToHString(pin->lineageId());
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    activate(rig);
    addBody(pin, L"Offline", 2);
    addBody(rig, L"Offline", 2);
    run("Dashboard.SaveCmd Both");
    ASSERT_EQ(state(rig), "2/2");
    // The rig arrives first, since a colleague has locked the pin. Meanwhile he saves the rig again.
    run("Store.Colleague lock Pin");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    Tests::waitUntil([&] { return CloudService::lastSaveOf(ToHString(rig->lineageId())).isInProject(); });
    // The version that was saved offline. The colleague's save makes it an earlier one, so from
    // then on it must show the components it was saved with.
    const HString saved = versionOf(rig, 2);
    EXPECT_THAT(ToHString(attempt("Commands.Start CreateVersionCommand").message), testing::HasSubstr("Pin"))
        << "others don't see yet what would get the name";
    run("Store.Colleague save Rig");
    EXPECT_EQ(service.item(pinLineage)->tipVersion, 1);
    closeAll();
    EXPECT_EQ(state(open(saved)), "2/2") << "this computer has the pin already";
    closeAll();
    run("Store.Colleague unlock Pin");
    waitForUploads();
    // The pin has arrived as version 2 and must not be deletable, since version 2 of the rig uses
    // it, even though the rig reached the project first.
    EXPECT_FALSE(Store::deleteVersion(Store::versionId(pinLineage, 2), false).isOk());
    EXPECT_EQ(state(open(saved)), "2/2");
}

TEST_F(EarlierAssemblies, KeepTheComponentsOfTheirSavesThatStillWait) {
    const HString pinLineage = ToHString(pin->lineageId());
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    // The pin gets a body in each pass, which makes its versions 2 to 4. The rig is saved in the
    // first and third pass only, with pins 2 and 4.
    for (Document* const saved : {rig, pin, rig}) {
        addBody(pin, L"Offline", 2);
        addBody(saved, L"Offline", 2);
        activate(saved);
        run("Dashboard.SaveCmd Changed");
    }
    closeAll();
    run("Store.Colleague reserve Rig");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    Tests::waitUntil([&] { return service.item(pinLineage)->tipVersion == 4; });
    // The rig is reserved, so its two saves still wait while the pins have arrived. They need pins
    // 2 and 4; pin 3 was saved without the rig.
    for (const int number : {2, 3, 4})
        EXPECT_EQ(EarlierVersions::isShownHere(Store::versionId(pinLineage, number)), number != 3) << number;
    run("Store.Colleague release Rig");
    waitForUploads();
}

TEST_F(EarlierAssemblies, LoseTheNameAndSayWhyIfTheSaveOfAComponentIsCancelled) {
    const auto names = [this] { return service.milestones(ToHString(rig->lineageId())).size(); };
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    addBody(pin, L"Rib", 2);
    activate(rig);
    run("Dashboard.SaveCmd Both Rig Released 1");
    run("Store.Colleague lock Pin");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    // In the first half the rig arrives with its name before the pin's save is cancelled, so the
    // name has to be taken back.
    Tests::waitUntil([&] { return CloudService::lastSaveOf(ToHString(rig->lineageId())).isInProject(); });
    ASSERT_EQ(names(), 1);
    run("Store.Job cancel Pin.v3d");
    EXPECT_EQ(names(), 0) << "the project has the rig only with the former pin";

    run("Store.Colleague unlock Pin");
    Tests::waitUntil([&] { return !pin->isReadOnly(); });
    // The second half turns the order round: the slow upload leaves time to cancel the pin before
    // the rig arrives, so the rig must come in without the name.
    run("Store.Answers slow 60000 upload");
    run("Dashboard.SaveCmd Both Rig Released 1");
    run("Store.Job cancel Pin.v3d");
    run("Store.Answers good");
    waitForUploads();
    EXPECT_EQ(service.item(ToHString(rig->lineageId()))->tipVersion, 3);
    EXPECT_EQ(names(), 0) << "the rig has arrived after the cancellation";

    const HString saved = versionOf(rig, 2);
    closeAll();
    const Told told;
    // Version 1 of the pin is shown instead. The cancelled save never became a version, so the
    // message ends with the bare name and no number.
    EXPECT_EQ(state(open(saved)), "1/1");
    Application::get()->runPending();
    EXPECT_THAT(told.text, testing::EndsWith("Pin")) << "it was saved with another one";
    EXPECT_THAT(EarlierVersions::deletedComponents(saved, Store::Composition::savedIn(saved)),
                testing::ElementsAre(item("Pin", home).id))
        << "a copy must say it too";
}

TEST_F(EarlierAssemblies, ShowAComponentThatArrivesBeforeTheyAreSaved) {
    struct Uploads : DocumentEventSite {
        Uploads() { DocumentEventSource::get()->subscribe(this); }
        // Holds each save back until the queue is empty, so that the pin is in the project before
        // the rig is saved. This blocks the saving thread, so the uploads have to run on another
        // one.
        void documentPreSave(DocumentEvent&) override {
            while (CloudService::CloudFileStore::get()->numQueuedFiles() > 0)
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    };
    run("Store.Colleague save Pin");
    Tests::waitUntil([&] { return !pin->isCloudTipVersion(); });
    addBody(pin, L"Rib", 2);
    activate(rig);
    // After the colleague's save the pin here is no longer the newest, so saving it raises a
    // question, whose answer must be ready before the command starts.
    ScriptedAnswers::get()->add(L"Save As Latest");
    {
        const Uploads arriveAtOnce;
        run("Dashboard.SaveCmd Both");
    }
    waitForUploads();
    change(pin);
    change(rig);
    // The later changes bring the newest state to 2/3, so 1/2 can come only from what version 2
    // was saved with.
    EXPECT_EQ(state(open(versionOf(rig, 2))), "1/2");
}

TEST_F(EarlierAssemblies, GetANameForWhatTheUserSees) {
    activate(pin);
    change(pin);
    activate(top);
    // The top is still at version 1, which was saved with pin 1, but it shows the changed pin. So
    // the name must go to a new version 2 and not to version 1.
    ASSERT_EQ(state(top), "1/1/2");
    DialogScript::get()->add(L"editName", L"Approved");
    click({L"SaveButton"});
    run("Commands.Start CreateVersionCommand");
    waitForUploads();
    EXPECT_EQ(service.version(versionOf(top, 1))->milestone, "");
    // With value_or() a version that was not made fails the check instead of being read from an
    // empty optional.
    ASSERT_EQ(service.version(versionOf(top, 2)).value_or(Store::Version()).milestone, "Approved");
    change(pin);
    change(top);
    EXPECT_EQ(state(open(versionOf(top, 2))), "1/1/2");
    EXPECT_TRUE(EarlierVersions::isShownHere(versionOf(pin, 2)));
    EXPECT_FALSE(EarlierVersions::isShownHere(versionOf(pin, 1)));
}

TEST_F(EarlierAssemblies, GetTheNameOfAVersionOrNobodyDoes) {
    // A lock, or a colleague's newer version after which the user cancels, must stop the naming.
    // Only if he saves his own as the latest does it go through.
    const struct {
        const char *trouble, *answer;
    } cases[] = {{"lock", ""}, {"save", "Cancel"}, {"save", "Save As Latest"}};
    const HString lineage = ToHString(rig->lineageId());
    std::size_t named = 0;
    for (const char* const line :
         {"Commands.Start CreateVersionCommand isAccepted int::1 milestoneName string::1",
          "Dashboard.SaveCmd Text Rig 2 1"}) {
        for (const auto& [trouble, answer] : cases) {
            SCOPED_TRACE(HString(line) + " after " + trouble + ": " + answer);
            addBody(pin, L"Rib", 2);
            activate(rig);
            run(HString("Store.Colleague ") + trouble + " Rig");
            // The command may start only when the rig here is known to be locked or outdated;
            // before that it would not meet the trouble at all.
            Tests::waitUntil([&] { return rig->isReadOnly(ROType::locked) || !rig->isCloudTipVersion(); });
            const bool isNamed = HString(answer) == "Save As Latest";
            if (*answer)
                ScriptedAnswers::get()->add(ToIString(answer));
            EXPECT_EQ(attempt(line).code == 0, isNamed);
            waitForUploads();
            // The counter is raised inside the check and kept over both commands, so it reaches 2
            // at the end.
            EXPECT_EQ(service.milestones(lineage).size(), named += isNamed);
            EXPECT_EQ(pin->isDirty(), !isNamed) << "a part of the work would be saved without the name";
            if (rig->isReadOnly(ROType::locked))
                run("Store.Colleague unlock Rig");
        }
    }
}

TEST_F(EarlierAssemblies, LeaveTheNameToAComponentThatIsSavedWithoutThem) {
    addBody(pin, L"Rib", 2);
    activate(rig);
    run("Store.Colleague lock Rig");
    Tests::waitUntil([&] { return rig->isReadOnly(ROType::locked); });
    // The rig is active but locked, so the save covers the pin alone, and the name entered here
    // must end up at version 2 of the pin.
    click({L"milestone"});
    DialogScript::get()->add(L"milestoneName", L"Only the pin");
    click({L"save"});
    run("Commands.Start CyclonSaveCommand");
    waitForUploads();
    EXPECT_EQ(service.version(versionOf(pin, 2)).value_or(Store::Version()).milestone, "Only the pin");
}

TEST_F(EarlierAssemblies, GetNoNameWhileTheyAreClosedAndShowNewerComponents) {
    const HString lineage = ToHString(rig->lineageId());
    // The design is given by its lineage, as none is open that the commands could act on.
    const HString naming = " extUrn string::" + lineage + " fileUri string::" + lineage +
                           " name string::Rig isAccepted int::1 milestoneName string::R";
    change(pin);
    closeAll();
    // Version 1 of the rig was saved with pin 1, but the pin is now at version 2. A name would go
    // to something other than what the user sees on opening the rig, so both commands must refuse.
    for (const char* const command :
         {"Commands.Start CreateVersionCommand", "Dashboard.CreateMilestoneCmd /o"})
        EXPECT_THAT(ToHString(attempt(command + naming).message),
                    testing::HasSubstr("components were changed"));
    open(lineage);
    // With the rig open the same arguments work, and the name goes to a new version 2.
    run("Commands.Start CreateVersionCommand" + naming);
    waitForUploads();
    EXPECT_EQ(service.version(Store::versionId(lineage, 2)).value_or(Store::Version()).milestone, "R");
}

}  // namespace
