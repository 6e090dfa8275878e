#pragma once

#include "UI/Client/Cloud/TransferDialogs.h"

#include <atomic>

namespace Ku {

/// The service stores a copy of each user's preferences. Through it, changes reach the user's other
/// computers. It also replaces the file on this computer if that is lost.
class OptionFileUtility {
public:
    /// Activates this user's preferences. An empty id means no user.
    static void setUserId(const Ks::IString& id);
    /// Applies the changes that the user has made on other computers. If the service is slow, this happens
    /// after the call has returned.
    static void loadCloudFiles();
    static void forceUploadFiles();
};

/// Uploads changed preferences to the service.
class UploadOptionsThread {
public:
    static UploadOptionsThread* get();

    /// 1 if the user's preferences have changed since their last upload or download, otherwise 0.
    int numFilesToUpload() const;
    bool isRunning() const { return run_ != 0; }
    void forceUploadFiles();
    /// Returns whether the upload has ended within this time.
    bool waitForUploadWithTimeout(int seconds) const;
    /// Gives up the running upload. The next one includes its files.
    void stop() { run_ = 0; }

private:
    UploadOptionsThread() = default;
    /// The number of the running upload; 0 for none.
    std::atomic<int> run_{0};
    int lastRun_ = 0;
};

/// Shown at exit or sign-out while preferences are still being uploaded. Closes after the upload.
class OptionsUploadShutdownDialog : public TransferDialog {
    Q_OBJECT
public:
    enum QuitType { shutdown = 0, signout = 1 };
    OptionsUploadShutdownDialog(QuitType type, QWidget* parent);
};

}  // namespace Ku
