/*
 * Checks the validation commands, which write down a part of the program's state and compare it
 * with an accepted baseline. The usual course is to accept() a state, change one thing, and expect
 * failure() to name just that change, or passes() where the change must not matter. Some tests
 * edit the baseline on disk instead, to imitate a damaged picture or another computer. Baselines
 * are found again by the request and its name, so later steps in a test depend on what earlier
 * ones accepted. The last test measures performance between a start and a validation and needs no
 * baseline.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/TranscriptObject.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/UI/Commands/Support/DesignOnCanvas.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"
#include "UI/Client/Dialogs/AlertMessage.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"

#include <QtGui/QImage>
#include <QtTest/QTest>

using namespace Ks;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace fs = std::filesystem;

namespace {

// Shortens the round of validating, accepting and validating again. passes() states no expectation
// of its own and leaves it to run() to report a failure.
class Validators : public Tests::DesignsInProject {
protected:
    /// Creates a baseline and returns its file or, for some validators, its folder.
    static fs::path accept(const HString& request) {
        // The outcome is ignored, because without a matching baseline this validation may well
        // fail. It only has to produce the result that the next command accepts.
        attempt("Test.Validate " + request);
        return run("Test.AcceptResult");
    }
    // A missing file gives a text that no expectation looks for, so the test fails with a readable
    // message.
    static HString textOf(const fs::path& file) { return FileUtil::readTextFile(file).value_or("no file"); }
    static void passes(const HString& request) { run("Test.Validate " + request); }
    // Demands the code 1, so a validation that unexpectedly succeeds is reported together with its
    // request.
    static HString failure(const HString& request) {
        const auto result = attempt("Test.Validate " + request);
        EXPECT_EQ(result.code, 1) << request;
        return ToHString(result.message);
    }
    // The quotes keep a project name with blanks in one argument. The part below starts with its
    // own slash, as in "/Pin", and "?1" after it picks version 1. Without it, the path is the
    // project itself.
    HString path(const HString& below = {}) const { return "\"" + ownProject().name + below + "\""; }
};

TEST_F(Validators, SeeTheConnectionNoticesAndErrorsInTheLog) {
    accept("OnlineStatus");
    passes("OnlineStatus");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    EXPECT_EQ(failure("OnlineStatus"), R"(OnlineStatus is "Offline", it was "Online".)");

    // Notices of earlier tests would otherwise get into the baseline.
    NotificationStore::get()->clearNotifications();
    const auto notify = [](const wchar_t* text) {
        NotificationStore::get()->createNotification(
            {.type = NotificationInfo::warning, .heading = L"Low\nspace", .message = text});
    };
    notify(L"1 GB");
    // Validating takes the notices out of the store. The same request therefore misses the notice
    // right afterwards and passes only when it has been sent again.
    EXPECT_THAT(textOf(accept("NotificationCenter")),
                HasSubstr(R"(NotificationPresentation="Flyout" NotificationType="warning")"));
    EXPECT_THAT(failure("NotificationCenter"), HasSubstr("missing: <NotificationInfo"))
        << "the notice was removed";
    notify(L"1 GB");
    passes("NotificationCenter");

    const auto send = [](int kind) {
        OldNotificationCenter::get()->sendNotification(L"Upload", L"", L"Arm", L"", L"",
                                                       OldNotificationType::makeByType(kind));
    };
    send(OldNotificationType::finished);
    accept("Notification");
    send(OldNotificationType::failed);
    EXPECT_THAT(failure("Notification"), HasSubstr(R"(is "Failed", it was "Finished")"));

    // The log keeps the last 100 errors, even those of earlier tests.
    for (int i = 0; i < 100; ++i)
        appLog(LogType::error, "Earlier");
    // Only the line number varies, so that the two reports differ in nothing else.
    const auto findBug = [](int line) { bugAlertInternal("No page", "show", "Page.cpp", line); };
    findBug(12);
    appLog(LogType::error, "5a3e0b6c-1c1f-4f6e-9d27-6d0f3a7b1e04 lost, requestId:a-1 dt=0.5");
    accept("HealthStatusValidator");
    // These errors differ from the accepted ones in line number, id, requestId and dt, and none of
    // that may count. The failed web request is new but is let through as well. "Disk 2 is full"
    // has no counterpart in the baseline and must be reported.
    findBug(345);
    appLog(LogType::error, "00000000-1c1f-4f6e-9d27-6d0f3a7b1e05 lost, requestId:b dt=17");
    appLog(LogType::error, "GET 404 https://example.org");
    passes("HealthStatusValidator");
    appLog(LogType::error, "Disk 2 is full");
    EXPECT_THAT(failure("HealthStatusValidator"), HasSubstr(R"(text="Disk 2 is full")"));

    run("Test.Run KorvaneCore.kuCommandsAddInConfigureUnitTests");
}

TEST_F(Validators, SeeAlertsAndMessageBoxes) {
    newDesign(L"Arm");
    // Stays on for the whole test and is switched off in its last line, so that later tests don't
    // inherit it.
    run("Test.Mode testing on");
    const TextCommandFunction complain(
        "Probe", "Complain", "[text ...]", "", [](const TextCommandParameters& given) {
            // Makes one error with a warning below it for each argument, in the given order. "x y"
            // thus gives the details x and y, which lets the test swap them.
            StatusCode code = StatusCode::makeError(L"Not saved");
            for (int i = 0; i < given.parameters(); ++i)
                code.addChild(StatusCode::makeWarning(given[i]));
            Ku::AlertMessage::pushAlert(Ku::ActiveAssetUtils::assetSession(), code);
            // The alerts are gone before the command returns, so the validator has to catch them
            // as they are pushed. It can't look at what is left afterwards.
            Ku::AlertMessage::clearAllAlerts(Ku::ActiveAssetUtils::assetSession());
            Ku::MessageBox box;
            box.text(L"Again?");
            box.icon(Ku::MessageBox::question);
            // The true makes this the default button. A button with its own text is written as
            // Text, a standard one as standardBtn.
            box.addButton(L"Retry", true);
            box.addButton(Ku::MessageBox::cancel);
            box.show();
            return TextCommandResult();
        });
    EXPECT_THAT(textOf(accept(R"(UserAlert a "Probe.Complain x y" /includeMsgBox)")),
                AllOf(HasSubstr(R"(<AlertType AlertType="Error" tooltip="Not saved")"),
                      HasSubstr(R"(<Details AlertType="Warning" Message="y"/>)"),
                      HasSubstr(R"(<MessageBox MessageIcon="Question")"),
                      HasSubstr(R"(<MessageButton Text="Retry" IsDefault="1"/>)"),
                      HasSubstr(R"(<MessageButton standardBtn="Cancel"/>)")));
    // The baseline has x before y. With /NoOrder the swapped details still match, while the next
    // request compares them by position and finds y where x was.
    passes(R"(UserAlert a CommandToValidate='"Probe.Complain y x"' /includeMsgBox /NoOrder)");
    EXPECT_THAT(failure(R"(UserAlert a "Probe.Complain y x" /includeMsgBox)"),
                HasSubstr(R"(is "y", it was "x")"));
    // Leaving out the option leaves the box out of the new result, but the baseline still has it.
    EXPECT_THAT(failure(R"(UserAlert a "Probe.Complain x y")"), HasSubstr("missing: <MessageBox"));
    EXPECT_THAT(failure(R"(UserAlert b "Probe.Complain" /EnableClearAllAlerts)"),
                StartsWith("Alert controller is not aware"));
    accept("UserAlert b /NoAllerts");
    passes("UserAlert b /NoAllerts");
    run("Test.Mode testing off");
}

TEST_F(Validators, SeeProjectsFilesAndTheirThumbnails) {
    // A baseline that was made during a recording must hold in the replay.
    TranscriptMgr::get()->startRecording(Tests::newFolder() / "steps.txt");
    Document* const pin = design("Pin");
    // A name with a slash tests how file names are made: the picture of this design is called
    // ".._Arm_v1.png" below.
    service.renameItem(ToHString(design("Arm", {pin})->lineageId()), "../Arm");
    const HString everything =
        "CloudBrowserProject .. " + path() + " /Files /Folders /Versions /Relationships /Users";
    const fs::path baseline = accept(everything + " /Thumbnails");
    TranscriptMgr::get()->endRecording();
    // The baseline must hold for other accounts too, so the user appears as "CurrentUser" and no
    // urn is written.
    const HString content = textOf(baseline / "content.xml");
    EXPECT_THAT(content, AllOf(HasSubstr(R"(<User name="CurrentUser" mode=)"), Not(HasSubstr("urn:")),
                               HasSubstr(R"(type="XREF" direction="Child" outOfDate="no")"),
                               HasSubstr(R"(direction="Parent")"), HasSubstr(R"(allowedAction="write")")));
    passes(everything + " /Thumbnails");

    const fs::path picture = baseline / ownProject().name / ".._Arm_v1.png";
    QImage image(toQString(picture.string()));
    ASSERT_FALSE(image.isNull()) << picture;
    // Colours the first pixels row by row. In a picture 256 wide, pixel 1000 is at column 232 of
    // row 3. Each call starts from the untouched image, so the damage doesn't add up. The
    // conversion is needed because setPixel() would take the colour as an index in a picture with
    // a palette.
    const auto spoil = [&](int pixels) {
        QImage spoilt = image.convertToFormat(QImage::Format_ARGB32);
        for (int i = 0; i < pixels; ++i)
            spoilt.setPixel(i % image.width(), i / image.width(), qRgb(255, 0, 255));
        spoilt.save(toQString(picture.string()));
    };
    // Without a number the limit is 1000 pixels: 1000 pass and 1001 fail. With 999 as the limit,
    // the same 1000 are too many.
    spoil(1000);
    passes(everything + " /Thumbnails");
    EXPECT_THAT(failure(everything + " 999 /Thumbnails"), StartsWith("Mismatch in 1000 pixels."));
    spoil(1001);
    const HString mismatch = failure(everything + " /Thumbnails");
    EXPECT_THAT(mismatch, StartsWith("Mismatch in 1001 pixels.\nScreenshot: "));
    // Everything from the first slash on is taken as the path of the screenshot, so the message
    // must end with an absolute path and have no slash before it.
    EXPECT_TRUE(fs::exists(mismatch.substr(mismatch.find('/'))));
    image.scaledToWidth(8).save(toQString(picture.string()));
    EXPECT_THAT(failure(everything + " /Thumbnails"), StartsWith("Image size or format mismatch"));
    // The picture on disk still has the wrong size, but without /Thumbnails it isn't compared.
    passes(everything);

    const HString file = "CloudBrowserFile a " + path("/Pin") + " /Milestones /PimMetadata";
    const HString version = "CloudBrowserVersion a " + path("/Pin?1"),
                  folder = "CloudBrowserFolder a " + path();
    EXPECT_THAT(textOf(accept(file) / "content.xml"), HasSubstr(R"(rootProductUrn="exists")"));
    accept(version);
    accept(folder + " /Folders");
    // Taken before the next save, so that the milestone set later goes to version 1 and not to the
    // newest.
    const HString first = ToHString(pin->url());
    addBody(pin, L"Head", 3);
    save(pin);
    // A new version leaves version 1 as it was, but the folder lists the newest and so sees 2
    // instead of 1.
    passes(version);
    EXPECT_THAT(failure(folder + " /Folders"), HasSubstr(R"(File.version of "Pin" is "2", it was "1".)"));
    // The second version has changed the file, so it is accepted again. After that, the milestone
    // is the only difference.
    accept(file);
    service.setMilestone(first, "Rev A", "");
    EXPECT_THAT(failure(file), HasSubstr("new: <Milestones>"));
    EXPECT_THAT(failure(version), HasSubstr(R"(Version.state is "milestone")"));

    // These requests are refused for what they ask, whatever the baseline says. The numbers after
    // the name are the pixel limit and the colour tolerance, so 256 is one above the highest
    // tolerance.
    const std::pair<HString, const char*> refusals[] = {
        {"CloudBrowserFile a", "No root object specified"},
        {"CloudBrowserFile a " + path("/Nut"), "Root Object fail : "},
        {file + " many", "Invalid format of third parameter."},
        {file + " 0 256 /Thumbnails", "Pixel color tolerance is expected in range [0,255]"},
    };
    for (const auto& [request, reason] : refusals)
        EXPECT_THAT(failure(request), StartsWith(reason));
    accept(folder);
    // Asking a folder for its users is no failure. The command succeeds and only remarks that the
    // option does nothing here.
    EXPECT_EQ(run("Test.Validate " + folder + " /Users"),
              "Users validation has effect for project validation only.");

    // A design that was saved offline is listed before its upload.
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    const Document* const screw = newDesign(L"Screw");
    run("Dashboard.SaveCmd First Screw");
    EXPECT_THAT(textOf(accept("CloudBrowserFile new " + path("/Screw")) / "content.xml"),
                AllOf(HasSubstr(R"(transient="yes")"), HasSubstr(R"(status="SavedOffline")")));
    EXPECT_THAT(textOf(accept(folder + " /Files") / "content.xml"), HasSubstr(R"(name="Screw")"));
    using CloudBrowser::Transcript::Object;
    // The path can be found from the id even though the design has not been uploaded.
    EXPECT_THAT(Object::toPath(ToHString(screw->lineageId()), Object::file), testing::EndsWith(L"/Screw"));
}

TEST_F(Validators, SeeTheCacheAndTheDialogOfACopy) {
    const HString lineage = ToHString(design("Pin")->lineageId());
    const fs::path baseline = accept("CloudFileCache");
    HString listing = textOf(baseline);
    // Keeps what follows the last colon. Without a colon, npos + 1 is 0 and the whole text stays.
    const HString id = lineage.substr(lineage.rfind(':') + 1);
    // If the id weren't in the listing, the loop below would replace nothing and the test would
    // prove nothing. The loop ends because the new id doesn't contain the old one.
    ASSERT_THAT(listing, HasSubstr(id));
    // Simulates a baseline from another computer, where the designs have other ids.
    for (std::size_t place; (place = listing.find(id)) != listing.npos;)
        listing.replace(place, id.size(), "5a3e0b6c-1c1f-4f6e-9d27-6d0f3a7b1e04");
    FileUtil::writeFile(baseline, listing);
    passes("CloudFileCache");
    // A second design adds a file that the baseline doesn't know, so both the number and the name
    // are reported.
    const HString other = ToHString(design("Nut")->lineageId());
    EXPECT_THAT(failure("CloudFileCache"),
                AllOf(HasSubstr("num of files does not equal"), HasSubstr("' not found in baseline")));

    // Asks for the cancel click before running the command, since the command opens the dialog.
    // The argument is a JSON list with one object, which holds the id of the design.
    const auto offerCopy = [](const HString& item) {
        click({L"cancelButton"});
        Ku::CommandContext context(Ku::CommandContext::programCode);
        context.addArgument("datasets", ToIString(R"([{"id": ")" + item + "\"}]"));
        context.addArgument("source", IString(L"AppHome"));
        Ku::CommandDefinitionMgr::get()->executeCommand(L"CopyDocumentsCommand", context);
    };
    // Removes the dialogs of earlier tests, since each validation forgets the dialogs that it has written.
    accept("CopyWithDrawingsValidator");
    // The dialog reports its state only during recordings and replays.
    TranscriptMgr::get()->startRecording(Tests::newFolder() / "steps.txt");
    offerCopy(lineage);
    EXPECT_THAT(textOf(accept("CopyWithDrawingsValidator")), HasSubstr(R"(Type="QtCopyDocumentDialog")"));
    // The validation before has used up the only dialog, so it has to be offered again for each
    // further comparison.
    EXPECT_THAT(failure("CopyWithDrawingsValidator"), HasSubstr("missing: <Dialog"));
    offerCopy(lineage);
    passes("CopyWithDrawingsValidator");
    offerCopy(other);
    EXPECT_THAT(failure("CopyWithDrawingsValidator"), HasSubstr(R"(fileName is "Nut", it was "Pin")"));
    TranscriptMgr::get()->endRecording();
}

TEST_F(Validators, SeeProductDataInEachJournal) {
    Document* const arm = design("Arm");
    change(arm);
    save(arm);
    // Starts with a blank, so that it can be appended to a request.
    const HString all =
        " /pimDataContentValidation /validateLocalMainJournal /validateLocalIsolatedJournal "
        "/validateRemoteJournal";
    const HString request = "PimValidator \"a b\"" + all + " /validateIsTouchedByAI";
    accept(request);
    passes(request);
    // After the save, nothing is left in the isolated journal.
    EXPECT_EQ(JSONNode(run("pim.dumpToJson /localIsolated"))["details"]["spaces"][0]["assets"].size(), 0u);

    // The tag is only local until the design is saved, so both local journals differ and the
    // remote one doesn't yet.
    run("Service.TouchByAI Bolt");
    EXPECT_THAT(failure(request), AllOf(HasSubstr("in local main journal is different"),
                                        HasSubstr("in local isolated journal is different"),
                                        Not(HasSubstr("in remote journal")),
                                        HasSubstr("mismatch in Baseline and Results for Component with id"),
                                        HasSubstr(R"(new: Bolt: tags = {"AIGen:SketchConstrain":true})")));
    // With configOnly the tag isn't compared. The new configuration row "Long" further down is,
    // and makes the same request fail.
    passes("PimValidator \"a b\" configOnly" + all);
    // Saving carries the tag to the remote journal, which now differs as well.
    save(arm);
    EXPECT_THAT(failure(request),
                AllOf(HasSubstr("in remote journal is different"), Not(HasSubstr("mismatch"))));
    ConfigurationTable::make(arm)->addRow(L"Long");
    EXPECT_THAT(failure("PimValidator \"a b\" configOnly" + all), HasSubstr("Long"));

    accept("PimValidator rules /validateLocalMainJournal");
    // Gives a component the part number of the root. The rule check rejects this duplicate, but
    // not when the request names only "names,identifiers".
    root(arm)->instances().at(0)->targetComponent()->partNumber(root(arm)->partNumber());
    EXPECT_EQ(failure("PimValidator rules /validateLocalMainJournal"),
              "ruleBasedValiation failed on local main journal");
    passes("PimValidator rules names,identifiers /validateLocalMainJournal");

    run("Store.Colleague role Arm none");
    EXPECT_NE(attempt("pim.dumpToJson /remote").code, 0)
        << "the user has lost access to this component, so the command must fail";
}

// A colleague renames a part after the assembly was saved. The journals must show the new name
// without another save, and the rename must not appear as a local change of the assembly.
TEST_F(Validators, SeeComponentsByTheNamesThatTheyHaveNow) {
    Document* const rack = design("Rack", {design("Leg")});
    save(rack);
    run("Store.Colleague rename Leg Foot");
    for (const HString journal : {"/localMain", "/remote"})
        EXPECT_THAT(run("pim.dumpToJson " + journal), AllOf(HasSubstr("Foot:1"), Not(HasSubstr("Leg:1"))));
    EXPECT_EQ(JSONNode(run("pim.dumpToJson /localIsolated"))["details"]["spaces"][0]["assets"].size(), 0u)
        << "the rename is no change to this design";
}

// Adds nothing to its base and only gives the test below a suite name of its own.
class PerformanceValidation : public Tests::DesignOnCanvas {};

TEST_F(PerformanceValidation, MeasuresWhatHappensBetweenStartAndValidation) {
    const auto message = [](const IString& line) {
        return ToHString(TextCommandMgr::get()->executeCommand(L"Performance." + line).message);
    };
    // Nothing is painted before the window is on the screen.
    ASSERT_TRUE(QTest::qWaitForWindowExposed(canvas->window(), 60'000));
    // A metric can't start before the performance validation does, but memory can be validated
    // without it.
    EXPECT_EQ(message(L"StartMetric FramesRate"), "The performance validation has not been started.");
    EXPECT_THAT(message(L"ValidateMemory /physical idle"),
                testing::ContainsRegex("Meomory Size: [1-9][0-9]+"));
    message(L"StartPerformanceValidation");
    // Names of metrics are case-sensitive: "FramesRate" is accepted below.
    EXPECT_EQ(message(L"StartMetric framesrate"), "The metric type is not a valid one");
    EXPECT_EQ(message(L"ValidateGPUMemoryPressure x"), "Failed to validate memory metric");
    // Validated with nothing done in between, the metric has no measurement to judge.
    message(L"StartMetric CommandInteractivity");
    EXPECT_THAT(message(L"Validate CommandInteractivity x"), HasSubstr("Nothing has happened"));

    for (const IString metric : {L"FramesRate", L"CommandInteractivity", L"PrehighlightSelect",
                                 L"PrehighlightInteractivity", L"ElapsedTime"}) {
        // A limit of 100000 should let any measurement pass and a limit of 0 should let none, so
        // the outcome doesn't depend on the speed of the computer. The limit is set anew in each
        // round, because the previous round has left the other one.
        for (const bool isGenerous : {true, false}) {
            message(L"Limit " + metric + (isGenerous ? L" 100000" : L" 0"));
            message(L"StartMetric " + metric);
            // The same actions serve all five metrics: a command started and cancelled, mouse
            // moves over the canvas and a repaint. A metric without its action would report that
            // nothing has happened.
            Tests::run(L"Commands.Start DefineGridCmd");
            Tests::run(L"Commands.Start CancelCommand");
            mouse(Ku::MouseScript::move, {2, 2});
            mouse(Ku::MouseScript::move, at(0, 0));
            canvas->repaint();
            EXPECT_THAT(message(L"Validate " + metric + L" hover"),
                        HasSubstr(isGenerous ? "Success to validate" : " metric\r\nhover: "))
                << ToHString(metric);
        }
    }
    message(L"EndPerformanceValidation");
}

}  // namespace
