#include "UI/Client/Cloud/OptionFiles.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Option.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Thread.h"
#include "Platform/Base/ThreadName.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Support/ClientText.h"
#include "UI/Client/Windows/Workspace.h"

#include <QtCore/QTimer>

namespace Ku {

namespace {

constexpr int refreshInterval = 200;

/// The service's copy of a user's preferences.
std::filesystem::path copyOf(const Ks::HString& userId) {
    return Ks::PathInfo::userDataDirectory() / "preferences" / (userId + ".json");
}

/// The preferences that this computer last uploaded or downloaded. Where the service's copy differs from
/// them, another computer has changed it.
std::filesystem::path agreedFileOf(const Ks::HString& userId) {
    return Ks::PathInfo::optionsDirectory() / userId / "uploaded.json";
}

/// Copies into `options` what other computers have changed in the service's `copy` since this computer last
/// uploaded or downloaded preferences. If it never has, that is everything. Returns false when nothing was
/// changed.
bool takeChangesFromElsewhere(const Ks::HString& userId, const Ks::JSONRef& copy,
                              const Ks::JSONNode& options) {
    const Ks::JSONNode agreed = Ks::readJSONFile(agreedFileOf(userId));
    bool changed = false;
    for (const Ks::JSONRef& group : copy.children()) {
        for (const Ks::JSONRef& option : group.children()) {
            const Ks::JSONRef former = agreed[group.name()][option.name()];
            if (former.isValid() && former.stringify() == option.stringify())
                continue;
            options[group.name()][option.name()] = option;
            changed = true;
        }
    }
    return changed;
}

/// Shows the panels that the loaded options ask for, since existing windows only read the options at their
/// start.
void showWantedPanels() {
    for (const auto& workspace : WorkspaceMgr::get()->workspaces()) {
        for (const Shell* shell : workspace->shellManager()->shells()) {
            if (shell->arrangement())
                shell->arrangement()->layout()->applyUIOptions();
        }
    }
}

void download(const Ks::HString& userId) {
    auto* const manager = Ks::OptionMgr::get();
    if (userId != manager->userFolderId() || manager->save().isError())
        return;
    Ks::appLog(Ks::LogType::information, "Load Cloud Options");
    const Ks::JSONNode options = Ks::readJSONFile(manager->file());
    const Ks::HString copy = Ks::FileUtil::readTextFile(copyOf(userId)).value_or("{}");
    if (!takeChangesFromElsewhere(userId, Ks::JSONNode(copy), options) ||
        Ks::FileUtil::writeFile(manager->file(), options.stringify(true) + "\n").isError())
        return;
    Ks::FileUtil::writeFile(agreedFileOf(userId), copy);
    manager->load();
    showWantedPanels();
}

/// Uploads the preferences, but keeps what other computers have changed in the service's copy.
void upload(const Ks::HString& userId, const Ks::HString& content) {
    const Ks::JSONNode merged(content), copy = Ks::readJSONFile(copyOf(userId));
    if (Ks::FileUtil::writeFile(copyOf(userId), takeChangesFromElsewhere(userId, copy, merged)
                                                    ? merged.stringify(true) + "\n"
                                                    : content)
            .isOk())
        Ks::FileUtil::writeFile(agreedFileOf(userId), content);
}

const Ks::TextCommandFunction changeElsewhere(
    "Service", "Preference",
    "The user changes an option on another computer. It comes with the next sign-in.",
    "Service.Preference <group> <option> <value as JSON>",
    [](const Ks::TextCommandParameters& parameters) -> Ks::TextCommandResult {
        const Ks::HString user = Ks::OptionMgr::get()->userFolderId();
        const Ks::JSONNode value(Ks::ToHString(parameters[2]));
        if (user.empty() || !value.isValid())
            return {1, L"Sign in, and name a group, an option and its value."};
        Ks::OptionMgr::get()->save();
        upload(user, Ks::FileUtil::readTextFile(Ks::OptionMgr::get()->file()).value_or("{}"));
        const Ks::JSONNode copy = Ks::readJSONFile(copyOf(user));
        copy[Ks::ToHString(parameters[0])][Ks::ToHString(parameters[1])] = value;
        return Ks::TextCommandResult(Ks::FileUtil::writeFile(copyOf(user), copy.stringify(true)));
    });

}  // namespace

void OptionFileUtility::loadCloudFiles() {
    const Ks::HString user = Ks::OptionMgr::get()->userFolderId();
    if (Ks::LocalService::get()->answersAtOnce("preferences"))
        return download(user);
    std::thread([user] {
        const Ks::ThreadName name("DownloadOptions");
        if (Ks::LocalService::get()->answer("preferences").isOk())
            Ks::Application::get()->tasks()->add([user] { download(user); }, "Downloaded options");
    }).detach();
}

void OptionFileUtility::setUserId(const Ks::IString& id) {
    auto* const manager = Ks::OptionMgr::get();
    const Ks::HString user = Ks::ToHString(id);
    manager->userFolderId(user);
    // Without a file, since the computer is new or the file was damaged, the service's copy is used.
    if (std::error_code ignored; !user.empty() && !std::filesystem::exists(manager->file(), ignored)) {
        std::filesystem::remove(agreedFileOf(user), ignored);
        if (Ks::LocalService::get()->answersAtOnce("preferences"))
            download(user);
    }
    showWantedPanels();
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
    return file && file != Ks::FileUtil::readTextFile(agreedFileOf(user)) ? 1 : 0;
}

void UploadOptionsThread::forceUploadFiles() {
    const Ks::HString user = Ks::OptionMgr::get()->userFolderId();
    const auto file = user.empty() ? std::nullopt : Ks::FileUtil::readTextFile(Ks::OptionMgr::get()->file());
    if (!file)
        return;
    run_ = ++lastRun_;
    // A detached thread, since the user can end the program before the upload has ended.
    std::thread([this, run = lastRun_, content = *file, user] {
        const Ks::ThreadName name("UploadOptionsThread");
        const Ks::Status status = Ks::LocalService::get()->answer("preferences");
        // Locked, so that two uploads don't write at the same time. Otherwise the older preferences could
        // look like changes of another computer.
        static auto& mutex = *new std::mutex;
        const std::lock_guard lock(mutex);
        if (status.isOk() && run_ == run)
            upload(user, content);
        int own = run;
        run_.compare_exchange_strong(own, 0);
    }).detach();
}

bool UploadOptionsThread::waitForUploadWithTimeout(int seconds) const {
    // Waits only for the running upload. An option that changes meanwhile belongs to the next one.
    return Ks::waitFor([this] { return !isRunning(); }, seconds * 1000);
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
