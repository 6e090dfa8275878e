/*
 * Prepares a running, signed-on session against a local service, so that a test can act through
 * text commands or page messages and then read the service directly to see what happened. SetUp
 * waits for the online status before it creates the project, then looks for a sample design
 * without references and stores its content as the design "bracket". Message boxes and opened
 * addresses are recorded in shared fields instead of needing a user. TearDown undoes this in
 * order: normal answers first, then the documents, the login and at last the server.
 */
#pragma once

#include "Platform/Base/OS.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/ServiceServer.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "Tests/UI/Commands/Support/OpenWindow.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"
#include "UI/Commands/Dashboard/MainDashboardController.h"

namespace Tests {

/// The started program, online, with a project "Gearbox <b>" that contains one design.
class PanelSession : public OpenWindow, private Ku::MessageBoxEventSite {
protected:
    void SetUp() override {
        Ks::ServiceServer::get()->address();
        Ku::ScriptedAnswers::get()->automated(true);
        Ku::MessageBoxEventSource::get()->subscribe(this);
        // The comma expression records the address and then returns true. The function holds this
        // fixture's pointer, so TearDown has to replace it before the fixture is gone.
        Ks::OS::opener([this](const Ks::HString& address) { return opened.push_back(address), true; });
        waitUntil([] { return Ks::OnlineStatusController::get()->isOnline(); });
        ASSERT_TRUE(
            service.createProject(Ks::CloudBrowser::Browser::get()->currentHubId(), "Gearbox <b>", project)
                .isOk());
        // Projects that are not samples contribute an empty list. The loops do not stop at a
        // match, so the last design without references wins.
        for (const auto& each : service.projects(project.hubId)) {
            for (const auto& item :
                 each.isSample() ? service.items(each.rootFolderId) : std::vector<Ks::Store::Item>()) {
                if (item.extension == "v3d" && service.references(item.tipVersionId()).empty())
                    sample = item;
            }
        }
        bracket = add("Bracket <i>", "v3d", service.content(sample.tipVersionId()));
    }
    void TearDown() override {
        // A test may end with slow or failing answers, and closing and logging out come after
        // this.
        service.answers("good");
        Ks::OS::opener({});
        // The first document is closed each time because the list shrinks with every close.
        while (documents->documents() > 0)
            documents->document(0)->close();
        Ku::CloudSessionManager::get()->logOut(false);
        Ks::ServiceServer::get()->stop();
    }

    Ks::HString add(const Ks::HString& name, const Ks::HString& extension,
                    const std::filesystem::path& file) {
        // A failed upload is reported but does not stop the test; the id returned is then whatever
        // the unfilled version holds.
        Ks::Store::Version created;
        EXPECT_TRUE(
            service
                .addVersion(
                    {.folderId = project.rootFolderId, .name = name, .extension = extension, .file = file},
                    created)
                .isOk());
        return created.itemId;
    }
    Ks::Document* open(const Ks::HString& id) {
        run(L"Commands.Start CyclonOpenAttachmentCommand fileUri string::" + Ks::ToIString(id));
        // Nothing may be shown yet while the design loads, so the pointer is tested before its
        // address is compared.
        waitUntil([&] { return shown() && shown()->lineageUrl() == Ks::ToIString(id); });
        return shown();
    }
    static void goOnline(bool online) {
        // The command's argument means offline, the reverse of the parameter: going online sends
        // 0.
        run(online ? L"KuCommands.WorkOffline 0" : L"KuCommands.WorkOffline 1");
        waitUntil([=] { return Ks::OnlineStatusController::get()->isOnline() == online; });
    }
    /// Sends a message of the page to the controller and returns its answer.
    Ks::HString say(const Ks::HString& message, const Ks::HString& arguments = "{}") {
        Ks::HString answer;
        EXPECT_TRUE(panel.handle(message, arguments, answer, nullptr)) << message;
        return answer;
    }
    // Finds the text anywhere in what all boxes have said so far, so a box from an earlier step
    // also satisfies it. The default place is evaluated at the call, which makes a failure point
    // to the test.
    void expectBox(const Ks::IString& text,
                   const std::source_location& place = std::source_location::current()) {
        waitUntil([&] { return boxes.find(text) != boxes.npos; }, place);
    }
    /// The headings of the notices whose ids begin with this text.
    static std::vector<Ks::IString> notices(std::wstring_view id) {
        std::vector<Ks::IString> found;
        for (const auto& notice : Ks::NotificationStore::get()->getNotifications()) {
            if (notice.id.starts_with(id))
                found.push_back(notice.heading);
        }
        return found;
    }
    bool isCached(const Ks::HString& id) const {
        return std::ranges::any_of(store.files(), [&](const auto& file) { return file.lineageUrn == id; });
    }

    // These references are bound when the fixture is constructed, before SetUp runs.
    Ks::LocalService& service = *Ks::LocalService::get();
    Ks::CloudService::CloudFileStore& store = *Ks::CloudService::CloudFileStore::get();
    Ku::Commands::MainDashboardController& panel = *Ku::Commands::MainDashboardController::get();
    Ks::Store::Project project;
    Ks::Store::Item sample;
    Ks::HString bracket;
    std::vector<Ks::HString> opened;
    /// The texts of all message boxes so far.
    Ks::IString boxes;

private:
    void messageBoxShown(Ku::MessageBoxEvent& event) override { boxes += event.box->text() + L"\n"; }
};

}  // namespace Tests
