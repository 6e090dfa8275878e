#pragma once

#include "Platform/Base/OS.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "Tests/UI/Commands/Support/OpenWindow.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"

namespace Tests {

/// The program after a sign-in, online. Records message boxes, and files and addresses that would be opened
/// in other programs.
class StartedProgram : public OpenWindow, protected Ku::MessageBoxEventSite {
protected:
    void SetUp() override {
        Ks::OS::opener([this](const Ks::HString& address) { return opened.push_back(address), true; });
        Ku::MessageBoxEventSource::get()->subscribe(this);
        waitUntil(isOnline);
        finishTasks();
        boxes.clear();
    }
    void TearDown() override {
        Ks::OS::opener({});
        Ku::CloudSessionManager::get()->logOut(false);
    }

    static bool isOnline() { return Ks::OnlineStatusController::get()->isOnline(); }
    static void answer(const wchar_t* button) { Ku::ScriptedAnswers::get()->add(button); }
    static void finishTasks() {
        waitUntil([] { return Ks::Application::get()->tasks()->nextDue() != 0; });
    }
    static void play(const std::wstring& line) {
        run(line);
        finishTasks();
    }
    static bool isExiting() { return Ks::Application::get()->isExiting(); }
    static std::string notices() {
        std::wstring texts;
        for (const auto& notice : Ks::NotificationStore::get()->getNotifications())
            texts += notice.heading + L": " + notice.message + L"\n";
        return Ks::ToHString(texts);
    }
    /// The visible window with this object name, or null.
    static QWidget* window(const char* name) {
        for (QWidget* widget : QApplication::topLevelWidgets()) {
            if (widget->objectName() == name && widget->isVisible())
                return widget;
        }
        return nullptr;
    }
    /// The message boxes since the last call.
    std::string asked() { return std::exchange(boxes, {}); }

    void messageBoxShown(Ku::MessageBoxEvent& event) override {
        if (event.timing() == Ks::Event::before)
            boxes += Ks::ToHString(event.box->text()) + "\n";
    }

    std::string boxes;
    std::vector<std::string> opened;
};

}  // namespace Tests
