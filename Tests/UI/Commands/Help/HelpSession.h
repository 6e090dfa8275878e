/*
 * Prepares and clears away the program state shared by tests of the help commands. Setup redirects
 * opened addresses into a list, waits for the online state and creates a design; teardown undoes
 * this in an order that leaves nothing pointing at the finished test. In between, tests start
 * commands by name, find visible widgets and read the two recorded lists.
 */
#pragma once

#include "Platform/Base/OS.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/ServiceServer.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "Tests/UI/Commands/Support/OpenWindow.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"

namespace Tests {

/// The started program, online and with a design. Records message boxes, and files and addresses that would
/// be opened in other programs.
class HelpSession : public OpenWindow, private Ku::MessageBoxEventSite {
protected:
    void SetUp() override {
        Ku::MessageBoxEventSource::get()->subscribe(this);
        Ks::OS::opener([this](const Ks::HString& address) { return opened.push_back(address), true; });
        waitUntil([] { return Ks::OnlineStatusController::get()->isOnline(); });
        newDesign(L"Bracket");
        settle();
        // Drops boxes that appeared during the start, so tests see just their own.
        boxes.clear();
    }
    void TearDown() override {
        Ks::LocalService::get()->answers("good");
        // The opener captures this object and must be gone before the object is.
        Ks::OS::opener({});
        signOut();
        Ks::ServiceServer::get()->stop();
    }

    void signOut() {
        // Closing shortens the list, so index 0 is the next document each time.
        while (documents->documents() > 0)
            documents->document(0)->close();
        Ku::CloudSessionManager::get()->logOut(false);
    }
    static void settle() {
        // The condition is never true, so the full time passes while events are handled.
        Ks::waitFor([] { return false; }, 50);
    }
    static void start(const std::wstring& command) { run(L"Commands.Start " + command); }
    static void workOffline(bool offline) {
        auto* const controller = Ks::OnlineStatusController::get();
        offline ? controller->goOffline(Ks::OnlineStateChangeReason::eManual)
                : controller->goOnline(Ks::OnlineStateChangeReason::eManual);
        waitUntil([&] { return controller->isOnline() != offline; });
    }
    /// The visible widget with this name, or null.
    template <class Widget>
    static Widget* widget(const QString& name) {
        const auto all = Ku::Utility::UI::topLevelWidget()->findChildren<Widget*>(name);
        const auto found = std::ranges::find_if(all, &QWidget::isVisible);
        return found != all.end() ? *found : nullptr;
    }

    std::vector<Ks::HString> opened;
    std::vector<Ks::IString> boxes;

private:
    void messageBoxShown(Ku::MessageBoxEvent& event) override {
        // Skips the event sent before a box, so that one doesn't add an entry.
        if (event.timing() != Ks::Event::before)
            boxes.push_back(event.box->text());
    }
};

}  // namespace Tests
