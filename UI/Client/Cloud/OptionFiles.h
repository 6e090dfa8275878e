#pragma once

#include "UI/Client/Cloud/TransferDialogs.h"

#include <atomic>

namespace Ku {

/// The service keeps a copy of each user's preferences. It comes back when the file on this computer is lost.
class OptionFileUtility {
public:
    /// Puts this user's preferences in force; an empty id stands for nobody.
    static void setUserId(const Ks::IString& id);
    /// Takes over what was changed on other computers. With a slow service that happens later.
    static void loadCloudFiles();
    static void forceUploadFiles();
};

/// Brings changed preferences to the service.
class UploadOptionsThread {
public:
    static UploadOptionsThread* get();

    /// Files of which the service has no copy, or an older one.
    int numFilesToUpload() const;
    bool isRunning() const { return run_ != 0; }
    void forceUploadFiles();
    /// Answers whether the upload has ended by then.
    bool waitForUploadWithTimeout(int seconds) const;
    /// What is under way no longer counts. It is made up for the next time.
    void stop() { run_ = 0; }

private:
    UploadOptionsThread() = default;
    /// The number of the upload that is under way; 0 for none.
    std::atomic<int> run_{0};
    int lastRun_ = 0;
};

/// Preferences are still on their way. Done by itself when they have arrived.
class OptionsUploadShutdownDialog : public TransferDialog {
    Q_OBJECT
public:
    enum QuitType { shutdown = 0, signout = 1 };
    OptionsUploadShutdownDialog(QuitType type, QWidget* parent);
};

}  // namespace Ku
