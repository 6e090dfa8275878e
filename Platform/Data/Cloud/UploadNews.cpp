#include "Platform/Data/Cloud/UploadNews.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/CommandLine.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/QueuedImport.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/Notifications.h"

#include <boost/format.hpp>

#include <ranges>

using namespace std::chrono_literals;

namespace Ks::CloudService {

namespace {

constexpr const wchar_t *passed = L"saveAsLatest", *behind = L"savedBehindOthers",
                        *waiting = L"waitsForOthers", *deleted = L"broughtBack", *separate = L"separateCopy",
                        *renamed = L"storedRenamed";

IString text(const char* key, const char* otherwise) {
    return StringTable::getLocalizedString("KsData", key, otherwise);
}

/// Adds a failed upload to the lines of a notice. Files that fail one after the other for the same reason
/// share a line, for example all that were on their way to a folder that was deleted. The notice names no
/// more files than the user would read.
IString withFailure(const IString& lines, const IString& name, const IString& reason) {
    constexpr std::size_t mostNamed = 200, mostRead = 1000;
    const IString more = L"<br>…", moreNames = L", …";
    const std::size_t lastBreak = lines.rfind(L"<br>"), line = lastBreak == IString::npos ? 0 : lastBreak + 4;
    const std::size_t end = lines.find(L": ", line);
    if (end != IString::npos && lines.substr(end + 2) == reason) {
        const IString names = lines.substr(0, end);
        return names.ends_with(moreNames)
                   ? lines
                   : names + (end - line > mostNamed ? moreNames : L", " + name) + lines.substr(end);
    }
    if (lines.ends_with(more))
        return lines;
    return lines + (lines.size() > mostRead ? more : (lines.empty() ? L"" : L"<br>") + name + L": " + reason);
}

struct FailedImport {
    IString name, nameWithFolder, reason;
};

/// Files with the same name are told apart by their folders.
IString linesFor(const std::vector<FailedImport>& failures) {
    IString lines;
    for (const FailedImport& each : failures) {
        const bool isRepeated = std::ranges::any_of(failures, [&](const FailedImport& other) {
            return other.name == each.name && other.nameWithFolder != each.nameWithFolder;
        });
        lines = withFailure(lines, isRepeated ? each.nameWithFolder : each.name, each.reason);
    }
    return lines;
}

/// A notice replaces the earlier one of the same type. If several files fail one after the other, it tells
/// about all of them.
void tellAboutImport(const QueueItem& item, int type, const IString& heading, const IString& text) {
    const IString name =
        Strings::sanitizeName(isImport(item) ? ToIString(sourceOf(item).filename()) : item.name);
    // With the path in its reason, each file would be named twice, and need a line of its own.
    const QString path = toQString(sourceOf(item).string());
    const IString id = L"import" + std::to_wstring(type),
                  reason = Strings::sanitizeName(
                      toQString(text).remove(": " + path).remove(path + ": ").toStdWString());
    IString message = name + L": " + reason;
    if (type == NotificationInfo::error) {
        // Those that the notice names. Imports fail on one thread only.
        static std::vector<FailedImport> failures;
        IString told;
        for (const NotificationInfo& earlier : NotificationStore::get()->getNotifications()) {
            if (earlier.id == id &&
                std::chrono::system_clock::now() - earlier.time.value_or(NotificationInfo::Time()) <= 60s)
                told = earlier.message;
        }
        if (told.empty())
            failures.clear();
        const IString folder = ToIString(sourceOf(item).parent_path().filename());
        failures.push_back({name, Strings::sanitizeName(folder) + L"/" + name, reason});
        message = linesFor(failures);
        if (message == told)
            failures.pop_back();
    }
    NotificationInfo notice{.type = type,
                            .presentation = NotificationInfo::unstickyToast,
                            .id = id,
                            .heading = heading,
                            .message = message};
    NotificationStore::get()->createNotification(notice);
    // At the next start, other uploads that fail get a notice of their own.
    notice.id += L"AtExit";
    if (type == NotificationInfo::error)
        NotificationStore::get()->keepIfUnread(notice);
}

void tellAboutOrder(const QueueItem& item, const wchar_t* kind, const IString& text) {
    NotificationInfo notice;
    notice.id = kind + ToIString(item.lineageUrn);
    notice.heading = Strings::sanitizeName(item.name);
    notice.message = Strings::sanitizeName(text);
    notice.presentation = NotificationInfo::stickyToast;
    // The next start finds out by itself which saves still wait.
    if (kind != waiting)
        NotificationStore::get()->keepIfUnread(notice);
    Application::get()->tasks()->add([notice, kind] {
        // A script shows no notices. At its end it names the saves that are still waiting.
        if (!CommandLineMgr::get()->actionInCommandLine("execute"))
            NotificationStore::get()->createNotification(notice);
        else if (kind != waiting)
            CloudFileStore::fireErrorMessage(notice.heading + L": " + notice.message);
    });
}

/// Like `tellAboutOrder`, for an upload that has arrived. A design that comes back from the trash gets
/// another name if its own is taken, so the one in the queue may belong to another design now.
void tellAboutArrival(QueueItem item, const wchar_t* kind, const IString& text) {
    if (const IString name = UploadNews::nameInProject(item.lineageUrn); !name.empty())
        item.name = name;
    tellAboutOrder(item, kind, text);
}

/// Names no more designs than the user would read.
IString listOf(const std::set<IString>& designs) {
    constexpr std::ptrdiff_t mostNamed = 8;
    IString names;
    for (const IString& name : designs | std::views::take(mostNamed))
        names += (names.empty() ? L"" : L", ") + name;
    return std::ssize(designs) > mostNamed ? names + L", …" : names;
}

/// Removes the notice that the user's changes are the latest when a colleague has saved newer ones, and the
/// one that they are not in the history when he has saved them there.
class OvertakenNotices : LocalServiceEventSite {
public:
    OvertakenNotices() { LocalServiceEventSource::get()->subscribe(this); }

private:
    void serviceChanged(LocalServiceEvent& event) override {
        const bool isOwn = event.userId == LocalService::get()->currentUserId();
        if (event.kind == LocalServiceEvent::version && event.action == LocalServiceEvent::added)
            NotificationStore::get()->deleteNotification((isOwn ? behind : passed) +
                                                         ToIString(event.placeId));
    }
};

const Initializer listen("OvertakenNotices", [] { static OvertakenNotices notices; });

}  // namespace

IString UploadNews::nameInProject(const HString& lineageUrn) {
    const DesignState design = DesignStates::inService(lineageUrn);
    return design.has(DesignState::configuration) ? design.configuredDesign : design.name;
}

CloudFileStoreEvent UploadNews::eventOf(const QueueItem& item) {
    CloudFileStoreEvent event;
    event.filePath = ToIString(item.localPath);
    event.queuedFilePath = ToIString(isImport(item) ? sourceOf(item) : item.localPath);
    event.displayName = item.name;
    event.lineageUri = ToIString(item.lineageUrn);
    event.folderId = ToIString(item.parentFolderUrn);
    event.workflowId = item.workflowId;
    const JSONNode news;
    news["itemJson"]["entityId"] = item.lineageUrn;
    news["itemJson"]["parentFolderUrn"] = item.parentFolderUrn;
    news["itemJson"]["name"] = item.name;
    news["itemJson"]["fileName"] = item.fileName();
    event.JSONParams(news.toIString());
    return event;
}

void UploadNews::reportProgress(const QueueItem& item, const char* progress) {
    CloudFileStoreEvent event = eventOf(item);
    const JSONNode news(ToHString(event.JSONParams()));
    news["itemProgress"] = progress;
    event.JSONParams(news.toIString());
    CloudFileStoreEventSource::get()->fireFileUploadProgress(event);
}

void UploadNews::importArrived(const QueueItem& item) {
    tellAboutImport(item, NotificationInfo::success, text("ImportComplete", "Upload complete"),
                    text("ImportCompleteText", "Its designs are in their project."));
}

void UploadNews::importFailed(const QueueItem& item, const Status& status) {
    tellAboutImport(item, NotificationInfo::error, text("ImportFailed", "Upload failed"), status.toString());
}

void UploadNews::isStuck(const QueueItem& item, const Status& status) {
    const IString message = L"\"" + Strings::sanitizeName(item.name) + L"\" " +
                            text("UploadStuck",
                                 "has not reached its project yet. It is kept on this computer, and the "
                                 "upload is tried again by itself. Reason:") +
                            L" " + Strings::sanitizeName(status.toString());
    // Done on the user-interface thread, since `notificationsByClientID` reads the notices without a lock.
    Application::get()->tasks()->add([message] {
        // One notice is enough for all files, since they wait for the same service.
        auto* const center = OldNotificationCenter::get();
        std::vector<Notification*> shown;
        center->notificationsByClientID(CloudFileStore::notificationWarningClientID(), shown);
        if (shown.empty())
            center->sendNotification(
                text("UploadStuckTitle", "The upload has to wait"), message,
                text("UploadStuckLink", "Click here to view warning message."), {},
                CloudFileStore::notificationWarningClientID(),
                OldNotificationType::makeByType(OldNotificationType::finishedWithWarningOrError));
    });
}

void UploadNews::isRefused(const QueueItem& item, const Status& status) {
    const IString reason =
        text("UploadRefused",
             "could not be stored in its project. It is kept on this computer, and the upload is tried again "
             "after the next sign-in. Reason:");
    CloudFileStore::fireErrorMessage(L"\"" + Strings::sanitizeName(item.name) + L"\" " + reason + L" " +
                                     Strings::sanitizeName(status.toString()));
}

void UploadNews::isLost(const QueueItem& item, const Status& status) {
    CloudFileStore::fireErrorMessage(Strings::sanitizeName(item.name + L": " + status.toString()));
}

void UploadNews::passedOthers(const QueueItem& item) {
    tellAboutArrival(item, passed,
                     text("UploadPassedOthers",
                          "Your changes are the latest now. They do not contain what was saved elsewhere "
                          "meanwhile: that stays in the design's history."));
}

IString UploadNews::whyLeftOut(const QueueItem& item, const Status& refusal) {
    if (refusal.isError() && !refusal.matchingError("NEEDLESS"))
        return refusal.toString();
    const auto known = LocalService::get()->item(item.lineageUrn);
    return known && known->trashed ? text("DeletedElsewhere", "This design was deleted from its project.")
                                   : text("ChangedElsewhere", "This design was changed elsewhere.");
}

void UploadNews::leftOut(const QueueItem& item, const Status& refusal) {
    // The user is still told if an earlier save of his own is left out together with it.
    if (item.arguments["description"].asIString() == savedForComment &&
        std::ranges::all_of(item.arguments["contains"].children(), [](const JSONRef& earlier) {
            return LocalService::get()->version(earlier.name()).has_value();
        }))
        return;
    tellAboutOrder(
        item, behind,
        whyLeftOut(item, refusal) + L" " +
            text("SaveLeftOut",
                 "Therefore your save is not in its history. If you have changed components, they get new "
                 "versions, with your description."));
}

void UploadNews::convertedPassingOthers(const QueueItem& item) {
    tellAboutArrival(item, passed,
                     text("ConversionPassedOthers",
                          "This configured design does not contain what was saved elsewhere before it "
                          "arrived: that stays in the history of its first configuration."));
}

void UploadNews::broughtBack(const QueueItem& item) {
    tellAboutArrival(
        item, deleted,
        text("UploadBroughtBack",
             "This design was deleted from its project before your changes arrived. They have brought "
             "it back."));
}

void UploadNews::gotOtherName(const QueueItem& item, const IString& name) {
    tellAboutOrder(item, renamed,
                   (boost::wformat(text("DesignStoredAs",
                                        "The folder has this name already, so the design was stored as "
                                        "\"%1%\".")) %
                    name)
                       .str());
}

void UploadNews::isMissingIn(const DesignsWithoutCopy& designs, const QueueItem& item, const IString& copy) {
    if (designs.assemblies.empty() && designs.madeFromOriginal.empty())
        return;
    IString message = (boost::wformat(text("ChangesInCopy",
                                           "This design was converted to a configured design, so your "
                                           "changes are in \"%1%\" now.")) %
                       copy)
                          .str();
    if (!designs.assemblies.empty())
        message += L" " + (boost::wformat(text("CopyMissingInAssemblies",
                                               "These assemblies don't show them: %1%. To show them there, "
                                               "select the component and choose Replace Component.")) %
                           listOf(designs.assemblies))
                              .str();
    if (!designs.madeFromOriginal.empty())
        message +=
            L" " + (boost::wformat(text("CopyMissingInDrawings",
                                        "These drawings and derived designs don't show them: %1%. Make "
                                        "new ones from \"%2%\".")) %
                    listOf(designs.madeFromOriginal) % copy)
                       .str();
    tellAboutOrder(item, separate, message);
}

void UploadNews::lacksChanges(const QueueItem& item, const std::set<IString>& designs) {
    if (!designs.empty())
        tellAboutArrival(item, separate,
                         (boost::wformat(text("ChangesInOtherTeam",
                                              "This design shows components without the changes that you "
                                              "have saved in another team: %1%.")) %
                          listOf(designs))
                             .str());
}

void UploadNews::waitsForOthers(const QueueItem& item, const Status& reason) {
    const IString until = text("UploadHeldBack",
                               "What you have saved is kept on this computer and will be uploaded as soon as "
                               "the design is editable.");
    tellAboutOrder(item, waiting,
                   reason.toString() + (reason.matchingError("COMPONENT") ? L"" : L" " + until));
}

void UploadNews::waitsNoLonger(const QueueItem& item) {
    Application::get()->tasks()->add(
        [id = waiting + ToIString(item.lineageUrn)] { NotificationStore::get()->deleteNotification(id); });
}

}  // namespace Ks::CloudService
