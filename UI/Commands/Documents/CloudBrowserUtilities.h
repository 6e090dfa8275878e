#pragma once

#include "Platform/Base/Status.h"
#include "UI/Client/Framework/CommandContext.h"

#include <optional>

namespace Ks {
class Document;
}

namespace Ku::Commands {

/// Helpers for commands that work with cloud files: choosing files to insert, and waits during which the
/// window stays alive.
class CloudBrowserUtilities {
public:
    static void getCurrentHubInfo(Ks::IString& hubUrl, Ks::IString& regionId);
    /// Turns "Images (*.png *.jpg)" into "png;jpg".
    static Ks::HString getExtensions(const Ks::IString& fileFilter);
    /// Lets the user choose files in the cloud or on this computer, and appends their local paths to `names`.
    /// Returns false when there is nothing to insert, because the user has cancelled or has seen an error.
    /// `localChosen` is set to whether he wanted files of this computer.
    static bool getFileNamesToInsert(const Ks::IString& title, bool& localChosen, bool showLocal,
                                     bool multiSelect, CommandContext* context, const Ks::IString& fileFilter,
                                     std::vector<Ks::IString>& names);
    static int getValidDrawingsCount(int total, int outOfDate, int noAccess) {
        return total - outOfDate - noAccess;
    }

    static bool isUploadQueueEmpty();
    /// Waits at most ten minutes.
    static void waitForUploadToComplete();
    /// In a replay, waits at most five minutes until the drawings of a design that was saved as a new one are
    /// copied too.
    static void waitForSecondaryCopyToComplete(const Ks::IString& path);
    /// Waits until the last save of a design has arrived in its project. If it was refused, the status says
    /// so and why. Returns false if the upload takes longer.
    static bool waitForSave(const Ks::IString& path, int milliseconds, Ks::Status& status);
    /// While a script is recorded or replayed, and in built-in tests, does the same for the design and the
    /// components that were saved with it, until lists show the new version too. Otherwise returns at once.
    static void waitUntilCloudFileReady(const Ks::IString& path, Ks::Status& status,
                                        const CommandContext* context = nullptr);
};

/// Makes lists show a cloud file as being opened, until this object is destroyed.
class CleanupCloudBrowserUtil {
public:
    explicit CleanupCloudBrowserUtil(Ks::HString fileId);
    ~CleanupCloudBrowserUtil();
    CleanupCloudBrowserUtil(const CleanupCloudBrowserUtil&) = default;
    CleanupCloudBrowserUtil& operator=(const CleanupCloudBrowserUtil&) = default;

private:
    Ks::HString fileId_;
};

/// While this object exists, `waitUntilCloudFileReady` also waits until the cloud reports that others can use
/// the document, if the context that it gets has the argument "waitContent".
class BrowserEventWaitorScope {
public:
    explicit BrowserEventWaitorScope(const Ks::Document* document);
    ~BrowserEventWaitorScope();
    BrowserEventWaitorScope(const BrowserEventWaitorScope&) = delete;
    BrowserEventWaitorScope& operator=(const BrowserEventWaitorScope&) = delete;

private:
    std::optional<Ks::HString> former_;
};

}  // namespace Ku::Commands
