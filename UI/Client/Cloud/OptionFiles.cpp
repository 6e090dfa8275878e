#include "UI/Client/Cloud/OptionFiles.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/NamedThread.h"
#include "Platform/Base/Option.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Support/ClientText.h"

#include <QtCore/QTimer>

namespace Ku {

namespace {

constexpr int refreshInterval = 200;

/// Where the service keeps it.
std::filesystem::path copyOf(const Ks::HString& userId) {
    return Ks::PathInfo::userDataDirectory() / "preferences" / (userId + ".json");
}

}  // namespace

void OptionFileUtility::setUserId(const Ks::IString& id) {
    const Ks::HString user = Ks::ToHString(id);
    const auto file = Ks::PathInfo::optionsDirectory() / user / "options.json";
    std::error_code ignored;
    if (!user.empty() && !std::filesystem::exists(file, ignored) &&
        Ks::LocalService::get()->answersAtOnce("preferences")) {
        if (const auto kept = Ks::FileUtil::readTextFile(copyOf(user))) {
            Ks::appLog(Ks::LogType::information, "Load Cloud Options");
            std::filesystem::create_directories(file.parent_path(), ignored);
            Ks::FileUtil::writeFile(file, *kept);
        }
    }
    Ks::OptionMgr::get()->userFolderId(user);
}

void OptionFileUtility::forceUploadFiles() {
    UploadOptionsThread::get()->forceUploadFiles();
}

UploadOptionsThread* UploadOptionsThread::get() {
    static auto* instance = new UploadOptionsThread;
    return instance;
}

int UploadOptionsThread::numFilesToUpload() const {
    const Ks::HString user = Ks::OptionMgr::get()->userFolderId();
    const auto file = user.empty() ? std::nullopt : Ks::FileUtil::readTextFile(Ks::OptionMgr::get()->file());
    return file && file != Ks::FileUtil::readTextFile(copyOf(user)) ? 1 : 0;
}

void UploadOptionsThread::forceUploadFiles() {
    const Ks::HString user = Ks::OptionMgr::get()->userFolderId();
    const auto file = user.empty() ? std::nullopt : Ks::FileUtil::readTextFile(Ks::OptionMgr::get()->file());
    if (!file)
        return;
    run_ = ++lastRun_;
    // Nobody waits for it when the program ends.
    std::thread([this, run = lastRun_, content = *file, copy = copyOf(user)] {
        const Ks::NamedThread thread("UploadOptionsThread");
        const Ks::Status status = Ks::LocalService::get()->answer("preferences");
        std::error_code ignored;
        std::filesystem::create_directories(copy.parent_path(), ignored);
        if (status.isOk() && run_ == run)
            Ks::FileUtil::writeFile(copy, content);
        int own = run;
        run_.compare_exchange_strong(own, 0);
    }).detach();
}

bool UploadOptionsThread::waitForUploadWithTimeout(int seconds) const {
    Ks::waitFor([this] { return !isRunning(); }, seconds * 1000);
    return numFilesToUpload() == 0;
}

OptionsUploadShutdownDialog::OptionsUploadShutdownDialog(QuitType type, QWidget* parent)
    : TransferDialog("OptionsUploadShutdownDialog", parent) {
    texts(clientString("PreferencesRunning", "Saving preferences"),
          clientString("PreferencesRunning_Text",
                       "Your preferences are still being saved to your account. You can wait, or "
                       "go on now: they are saved the next time."),
          type == shutdown ? clientString("UploadsRunning_Quit", "Quit Now")
                           : clientString("PreferencesRunning_SignOut", "Sign Out Now"),
          clientString("Cancel", "Cancel"));
    entries({});
    auto* timer = new QTimer(this);
    connect(timer, &QTimer::timeout, this, [this] {
        if (!UploadOptionsThread::get()->isRunning())
            accept();
    });
    timer->start(refreshInterval);
}

}  // namespace Ku
