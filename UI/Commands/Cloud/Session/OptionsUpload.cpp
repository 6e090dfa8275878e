#include "UI/Commands/Cloud/Session/OptionsUpload.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Option.h"
#include "Platform/Data/Session/CircuitBreakers.h"
#include "Platform/Data/Session/NetworkMonitor.h"
#include "UI/Client/Cloud/OptionFiles.h"
#include "UI/Client/Windows/TopLevelWidget.h"

namespace Ku::Commands {

namespace {

constexpr int patience = 3;  // seconds until the user is asked whether to wait for the upload

void log(Ks::LogType type, const Ks::HString& text) {
    Ks::appLog(type, "OptionsUploadShutdownDialog: " + text);
}

bool upload(OptionsUploadShutdownDialog::QuitType type) {
    if (const Ks::Status status = Ks::OptionMgr::get()->save(); status.isError())
        Ks::appLog(Ks::LogType::error, L"The preferences could not be saved: " + status.toString());
    if (Ks::OS::NetworkMonitor::get()->getStatus() != Ks::OS::NetworkMonitor::connected ||
        Ks::CircuitBreakerMonitor::get()->isCircuitBreakerOpen()) {
        log(Ks::LogType::warning, "No internet connection or circuit breaker open, skipping upload");
        return true;
    }
    auto* thread = UploadOptionsThread::get();
    if (thread->numFilesToUpload() == 0) {
        log(Ks::LogType::information, "No files to upload, skipping upload");
        return true;
    }
    thread->forceUploadFiles();
    const int limit = Ks::Utility::isPreferencesUploadDialogKillControlFlagInt();
    if (limit != 0 && (thread->waitForUploadWithTimeout(limit > 0 ? limit : patience) || limit > 0))
        return true;
    OptionsUploadShutdownDialog dialog(type, Utility::UI::topLevelWidget());
    if (dialog.ask())
        return true;
    log(Ks::LogType::information, (type == OptionsUploadShutdownDialog::shutdown ? "shutdown" : "signout") +
                                      Ks::HString(" cancelled by user choice"));
    return false;
}

}  // namespace

bool showOptionsUploadShutdownDialog() {
    return upload(OptionsUploadShutdownDialog::shutdown);
}

bool showOptionsUploadSignoutDialog() {
    return upload(OptionsUploadShutdownDialog::signout);
}

}  // namespace Ku::Commands
