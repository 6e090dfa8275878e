#pragma once

#include "Platform/Base/Status.h"
#include "UI/Client/Framework/CommandContext.h"

#include <optional>

namespace Ks {
class Document;
}

namespace Ku::Commands {

/// What commands need around the cloud: files to insert, and waits that keep the window alive.
class CloudBrowserUtilities {
public:
    static void getCurrentHubInfo(Ks::IString& hubUrl, Ks::IString& regionId);
    /// "Images (*.png *.jpg)" as "png;jpg".
    static Ks::HString getExtensions(const Ks::IString& fileFilter);
    /// Asks for files in the cloud, or on this computer, and appends local paths of them. False: there is
    /// nothing to insert, and the user knows why.
    static bool getFileNamesToInsert(const Ks::IString& title, bool& localChosen, bool showLocal,
                                     bool multiSelect, CommandContext* context, const Ks::IString& fileFilter,
                                     std::vector<Ks::IString>& names);
    static int getValidDrawingsCount(int total, int outOfDate, int noAccess) {
        return total - outOfDate - noAccess;
    }

    static bool isUploadQueueEmpty();
    /// At most ten minutes.
    static void waitForUploadToComplete();
    static void waitForSecondaryCopyToComplete(const Ks::IString& path);
    /// Automated runs wait until the document has arrived; people are not kept waiting.
    static void waitUntilCloudFileReady(const Ks::IString& path, Ks::Status& status,
                                        const CommandContext* context = nullptr);
    /// Gives tests a project to work in.
    static void activateFirstProjectForTest();
};

/// While it lives, a file of the cloud counts as being opened.
class CleanupCloudBrowserUtil {
public:
    explicit CleanupCloudBrowserUtil(Ks::HString fileId);
    ~CleanupCloudBrowserUtil();
    CleanupCloudBrowserUtil(const CleanupCloudBrowserUtil&) = default;
    CleanupCloudBrowserUtil& operator=(const CleanupCloudBrowserUtil&) = default;

private:
    Ks::HString fileId_;
};

/// While it lives, `waitUntilCloudFileReady` also waits for the news that this document can be used by
/// others.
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
