/*
 * Checks how embedded pages get their configuration, address, log and status from the client,
 * without loading a page. A small component definition supplies known settings, which the tests
 * change directly, through the manager or with text commands, and then read back as JSON. The
 * manager finds components by their id without being handed them, so a component only has to exist
 * while a test runs. Manager, logger and settings are shared by all tests in the process, which is
 * why tests put back what they change there.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"
#include "UI/Commands/CDE/CDEComponentDef.h"
#include "UI/Commands/CDE/CDELogger.h"
#include "UI/Commands/CDE/CDEMgr.h"
#include "UI/Commands/CDE/CDEStatus.h"

using namespace Ku;

namespace {

// The flag decides which address counts: with true the base address set here is used, with false
// the page installed under the component's id.
class Component : public CDEComponentDef {
public:
    explicit Component(const Ks::IString& id = L"test-page", bool fromRegistry = false)
        : CDEComponentDef(id), fromRegistry_(fromRegistry) {
        pageBaseUrl(L"file:///opt/pages/test-page/index.html", true);
    }

protected:
    void onInitConfig() override {
        setConfig("cacheBrowser", true);
        setFeatureConfig("feature", "on");
    }
    bool shouldBeLoadedFromVcdr() const override { return fromRegistry_; }

private:
    const bool fromRegistry_;
};

/// The settings of a developer's installation. Only there the configuration file is read.
struct Developer {
    Developer() {
        Ks::JSONNode value;
        value["configuration"] = "development";
        Ks::Settings::get()->override("options", "configuration", value["configuration"]);
    }
    // Taking the overrides back in the destructor ends the developer mode even if an assertion
    // leaves the test early.
    ~Developer() { Ks::Settings::get()->removeOverrides(); }
};

}  // namespace

TEST(CDEComponent, PagesGetTheirConfiguration) {
    Component component(L"veltra-home-tab");
    EXPECT_TRUE(component.commonConfig().empty());
    Tests::LoggedLines log;
    Ks::JSONNode json;
    // The feature "on" is set nowhere but in onInitConfig(), so finding it in the result shows
    // that getConfigs() has run the initialization by itself. The log is captured from before this
    // call, as options without a value would be reported there.
    component.getConfigs(json, true);
    EXPECT_EQ(log.lines(), "") << "an option that the pages need has no value";
    EXPECT_EQ(json["commonConfig"]["logLevel"].asHString(), "ERROR");
    EXPECT_TRUE(json["commonConfig"].exists("bw-opt-in-status"));
    EXPECT_TRUE(json["commonConfig"].exists("harmolinedm-endpoint"));
    EXPECT_EQ(json["featureConfig"].stringify(), R"({"feature":"on"})");
    EXPECT_TRUE(json["options"]["Bootstrap"].exists("Theme"));
    EXPECT_TRUE(component.isCacheBrowser());

    Ks::JSONNode brief;
    // With false the result shrinks to two entries.
    component.getConfigs(brief, false);
    EXPECT_EQ(brief.size(), 2u);
    // The component shows the installed page with its id.
    EXPECT_TRUE(component.pageUrl().ends_with(L"/VeltraCDEHostApps/veltra-home-tab/index.html?locale=" +
                                              Ks::BootstrapOptionGroup::get()->userLanguage()))
        << Ks::ToHString(component.pageUrl());
}

TEST(CDEComponent, SettingsAreChangedByName) {
    Component component;
    // Setting the flag first makes its name known, so that setConfig() accepts it later. It has to
    // survive initConfig() too.
    component.setFeatureConfig("flag", "x");
    struct Case {
        const char* key;
        CDEComponentDef::Value value;
        bool known;
        const char* json;
        const char* written;
    };
    // The cases share one component, so their order matters. " 7 px" is read as 7, as blanks in
    // front and text behind are skipped. "abc" is then refused and leaves 1, not the earlier 7.
    // 99999999999 doesn't fit into 32 bits and is refused as well. Of the texts for a switch, "1"
    // turns it on and "TRUE" turns it off. For the unknown name, the id is compared to see that it
    // is untouched.
    const Case cases[] = {
        {"flag", true, true, "featureConfig", R"({"feature":"on","flag":true})"},
        {"cacheBrowser", "1", true, "cacheBrowser", "true"},
        {"cacheBrowser", "TRUE", true, "cacheBrowser", "false"},
        {"logConsole", " 7 px", true, "logConsole", "\"7\""},
        {"logConsole", "abc", false, "logConsole", "\"1\""},
        {"loggerTarget", "99999999999", false, "loggerTarget", "\"1\""},
        {"logConsole", true, false, "logConsole", "\"1\""},
        {"unknown", "x", false, "cdeId", "\"test-page\""},
    };
    component.initConfig();
    for (const Case& each : cases) {
        EXPECT_EQ(component.setConfig(each.key, each.value), each.known) << each.key;
        Ks::JSONNode json;
        component.toJson(json, false);
        EXPECT_EQ(json[each.json].stringify(), each.written) << each.key;
    }
}

TEST(CDEComponent, TheAddressNamesLanguageAndMode) {
    Component component(L"test-page", true);
    const auto language = Ks::BootstrapOptionGroup::get()->userLanguage();
    const Ks::IString address = L"file:///opt/pages/test-page/index.html?locale=" + language;
    EXPECT_EQ(component.pageUrl(), address);
    component.setMode(CDEMode::e2eTest);
    EXPECT_EQ(component.pageUrl(), address + L"&mode=e2eTest");
}

TEST(CDEComponent, PagesFromTheRegistryAreFound) {
    const auto page = Ks::PathInfo::userDataDirectory() / "Pages" / "registered" / "index.html";
    std::filesystem::create_directories(page.parent_path());
    ASSERT_TRUE(Ks::FileUtil::writeFile(page, "<!doctype html>").isOk());
    Component known(L"registered", true), unknown(L"nowhere", true);
    // Clearing the address set by the constructor leaves just the id to find the page by, as a
    // folder name below Pages. An id without such a folder gives an empty address.
    for (Component* component : {&known, &unknown})
        component->pageBaseUrl({}, false);
    EXPECT_NE(known.pageUrl().find(L"/Pages/registered/index.html?locale="), Ks::IString::npos);
    EXPECT_EQ(unknown.pageUrl(), L"");
}

TEST(CDEMgr, TheConfigurationFileIsReadByDevelopersOnly) {
    Component component;
    component.initConfig();
    component.pageBaseUrl(L"file:///opt/other/index.html", true);
    component.setConfig("logConsole", "3");
    CDEMgr::get().debuggingMode(true);
    ASSERT_TRUE(CDEMgr::get().saveToLocalCache().isOk());

    // The reset drops the saved mode from memory, so if it comes back it must have been read from
    // the file. The first attempt must not bring it back, because the developer's setting isn't
    // active yet.
    CDEMgr::get().resetConfig();
    CDEMgr::get().loadFromLocalCache();
    EXPECT_FALSE(CDEMgr::get().debuggingMode());

    const Developer developer;
    CDEMgr::get().loadFromLocalCache();
    EXPECT_TRUE(CDEMgr::get().debuggingMode());
    EXPECT_EQ(component.pageBaseUrl(), L"file:///opt/other/index.html");
    EXPECT_EQ(component.webLogConsole(), 3u);

    // The filter ignores case and accepts a part of the id: "TEST-P" finds test-page.
    const auto status = Ks::JSONNode(Ks::ToHString(CDEMgr::get().toJsonString(L"TEST-P")));
    ASSERT_EQ(status["apps"].size(), 1u);
    EXPECT_EQ(status["apps"][0]["cdeId"].asHString(), "test-page");

    Tests::LoggedLines log;
    // The developer's setting is still active here, so the broken file really is read and must
    // lead to a log entry.
    ASSERT_TRUE(Ks::FileUtil::writeFile(Ks::toPath(CDEMgr::get().getLocalCacheFile()), "{broken").isOk());
    CDEMgr::get().loadFromLocalCache();
    EXPECT_NE(log.lines().find("Failed to read cde config json file"), std::string::npos);
    // The manager outlives this test, so its state is cleared for the next one.
    CDEMgr::get().resetConfig();
}

TEST(CDELogger, WritesWhatPagesSayWithoutTheirCredentials) {
    EXPECT_EQ(CDELogger::get().logLevel(), "ERROR");
    struct Case {
        const char* message;
        const char* lines;
    };
    // Each expected line starts with the number of its log type, such as 1 for error and 4 for
    // debug. The mask has the same length for "abc.def" and "xyz", and "bearer" in lower case with
    // two blanks is recognized too.
    const Case cases[] = {
        {R"({"level":"debug","a":"Bearer abc.def","b":"bearer  xyz"})",
         "4 CDE Log: {\"level\":\"debug\",\"a\":\"Bearer ************\",\"b\":\"Bearer ************\"}\n"},
        // The quotes in the text remain escaped, so the line is still valid JSON and has its level.
        {R"({"level":"error","text":"{\"auth\":\"Bearer abc\"}"})",
         "1 CDE Log: {\"level\":\"error\",\"text\":\"{\\\"auth\\\":\\\"Bearer ************\\\"}\"}\n"},
        {R"({"level":"off"})", ""},
        {R"({"level":"whatever"})", "3 CDE Log: {\"level\":\"whatever\"}\n"},
        {"plain", "3 CDE Log: plain\n3 CDE Log: plain\n"},
    };
    std::string lines;
    Ks::AppLogMgr::get()->listener([&](Ks::LogType type, const std::string& line) {
        lines += std::to_string(int(type)) + " " + line + "\n";
    });
    for (const Case& each : cases) {
        lines.clear();
        CDELogger::get().log(each.message, 1);
        EXPECT_EQ(lines, each.lines);
    }
    // The listener refers to local variables, so it must be removed before they go out of scope.
    Ks::AppLogMgr::get()->listener({});
}

TEST(CDEStatus, TellsPagesWhatWentWrong) {
    Ks::Status status;
    status.addWarning(L"careful");
    EXPECT_EQ(CDEStatus(status).toJsonString(), R"({"statusType":"eWarning","message":"careful"})");
    // The error outranks the earlier warning. The result is parsed again, which fails if the
    // quotes in the message aren't escaped.
    status.addError(L"\"ö\"");
    EXPECT_EQ(Ks::JSONNode(CDEStatus(status).toJsonString())["statusType"].asHString(), "eError");
    EXPECT_EQ(CDEStatus(CDEStatusType(7)).toJsonString(), R"({"statusType":"eUnknown","message":""})");
}

TEST(CDETextCommands, ShowAndChangeTheConfiguration) {
    // The commands reach this object by its id alone, so it has to stay alive although it isn't
    // mentioned again.
    Component component;
    EXPECT_EQ(Tests::run(L"cde.config test-page cacheBrowser 0"), "Updated config successfully.");
    // These lines must fail, one for an unknown setting and one for an unknown component, so their
    // result code is examined directly.
    for (const wchar_t* line : {L"cde.config test-page nothing 0", L"cde.config nobody"})
        EXPECT_NE(Ks::TextCommandMgr::get()->executeCommand(line).code, 0) << Ks::ToHString(line);
    EXPECT_TRUE(Tests::run(L"cde.config test-page file:///opt/new/index.html")
                    .starts_with("New page url is: file:///opt/new"));
    EXPECT_NE(Tests::run(L"cde.allowlist").find("\n\tfile:///opt/new/index.html"), std::string::npos);
    for (const wchar_t* page : {L"history", L"survey", L"team-switcher"})
        EXPECT_NE(Ks::JSONNode(Tests::run(L"cde.config " + Ks::IString(page)))["cdeId"].asIString(), L"");
    EXPECT_EQ(Tests::run(L"cde.logLevel fatal"), "FATAL");
    // Back to the level that the logger's test expects at its start.
    EXPECT_EQ(Tests::run(L"cde.logLevel error"), "ERROR");
    EXPECT_TRUE(Tests::run(L"cde.debuggingMode /off").starts_with("\n"));
}
