/*
 * Translates project files of other formats into designs, one at a time, and queues each result
 * for upload. `convertToVeltra` appends a request to a queue, whose front entry is worked on by a
 * pool thread in `convert`. `finishFirst`, run afterwards as an application task, removes that
 * entry and starts the next one. The queue has no lock, so the pool thread gets copies of what it
 * needs and leaves the queue alone. Progress is reported by notices and in the job list.
 */
#include "Platform/Data/Cloud/Conversion.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Thread.h"
#include "Platform/Base/ThreadName.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/Translator.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Data/Session/Notifications.h"

#include <deque>

namespace Ks::CloudService {

namespace {

using JobManager::Job;

Status refusal(const char* key, const char* text) {
    return StatusCode::makeError(StringTable::getLocalizedString("KsData", key, text));
}

/// A "status" that Conversion.h lists. With "TranslationFinished", also the lineage of the new design.
struct Outcome {
    // Holds for every exit of `convert` that sets no other state, and also when an exception ends
    // it early.
    const char* state = "ConversionFailed";
    HString newLineage;
};

void notify(const Conversion& conversion, const Outcome& outcome, const Status& status = {}) {
    const JSONNode notice;
    notice["status"] = outcome.state;
    notice["lineageUrn"] = conversion.fileUrn;
    // A warning isn't put into the notice; `finishFirst` shows it to the user instead.
    if (status.isError())
        notice["error_reason"] = status.toString();
    if (!outcome.newLineage.empty())
        notice["newFileLineageUrn"] = outcome.newLineage;
    JobManager::announce(L"jobManager.refreshDashboard", notice);
}

/// Adds the conversion to the job list. The upload of the finished design replaces this job.
std::shared_ptr<Job> listAsJob(const Conversion& conversion) {
    const JSONNode description(
        R"({"status": "converting", "showIndeterminateProgressBar": true, "suppressUI": true})");
    description["name"] = conversion.name;
    description["steplocal"] = StringTable::getLocalizedString("KsData", "ConversionStep", "Converting");
    const auto job = std::make_shared<Job>(Job::fileImport, Store::newId(), description);
    // Without this function, the question before quitting or signing out wouldn't list this job. The function
    // has nothing to do: if the user agrees, the job is marked as cancelled, which `convert` checks.
    job->onCancel = [] { return Status(); };
    JobManager::Manager::get()->add(job);
    return job;
}

Status convert(const Conversion& conversion, const HString& userId, const Job& job, Outcome& outcome) {
    CloudFileStore& store = *CloudFileStore::get();
    // A save of the source that is still uploading should be converted too, so its upload gets
    // time to finish. The result is ignored: after the limit, the newest save decides whether
    // there is something to convert.
    waitFor([&] { return job.isCancelled() || !store.isLineageUploading(conversion.fileUrn); }, 600'000);
    const LastSave newest = lastSaveOf(conversion.fileUrn);
    if (!newest.isInProject())
        return StatusCode::makeError(newest.reason());
    auto downloaded = CloudFileStore::cloudError;
    const IString source = ToIString(store.downloadVersion(newest.versionUrn, downloaded).string());
    if (source.empty())
        return CloudFileStore::notDownloaded(StringTable::getLocalizedString(
            "KsData", "ConversionDownload", "The file can't be downloaded now."));
    const Translator* const translator = TranslatorFileRecognizer().translator(source);
    if (!translator)
        return refusal("ConversionFormat", "Files of this kind can't be translated.");

    Status status;
    const TemporaryFile file("v3d");
    const StrongRef<Document> design = translator->toDesign(source, status);
    if (!design) {
        // Tells a file that the translator couldn't read from the other failures, which keep the
        // default state.
        outcome.state = "TranslationFailed";
        return status;
    }
    design->setDocumentNameSilently(conversion.name);
    if (!DesignFile::write(*design, ToIString(file.path().string()), status))
        return status;
    // The last check for a cancellation. Once the import has begun, this function no longer looks
    // at it.
    if (job.isCancelled())
        return LongWork::cancelled();
    // If another user has signed in meanwhile, the design must not get into his upload queue.
    const auto folder = LocalService::get()->folder(conversion.folderUrn);
    if (!folder || LocalService::get()->currentUserId() != userId)
        return refusal("ConversionFolder", "The folder is no longer available.");
    // Shared with `importDocument`, which adds the "lineageUrn" that is read below.
    const auto request = std::make_shared<JSONNode>();
    (*request)["itemName"] = conversion.name;
    (*request)["parentFolder"] = folder->id;
    (*request)["projectId"] = folder->projectId;
    (*request)["tempId"] = job.persistentId();
    // Returns when the file is queued, so the temporary file isn't needed after this function. On
    // failure the outcome stays "ConversionFailed" and `status` has the reason.
    if (store.importDocument(file.path(), request, status))
        outcome = {"TranslationFinished", (*request)["lineageUrn"].asHString()};
    return status;
}

struct Waiting {
    Conversion conversion;
    // The user at the time of the request. The entry may wait behind others, and someone else may
    // have signed in when its turn comes.
    HString userId;
    std::shared_ptr<Job> job;
    std::function<void(const Status&)> done;
};

/// The conversions in their order. The first one is running.
std::deque<Waiting>& waiting() {
    // Never deleted, so no destructor runs at exit while a task could still use the queue.
    static auto* all = new std::deque<Waiting>;
    return *all;
}

void runFirst();

/// Warns the user when only a part of the file was converted.
void warnAbout(const Conversion& conversion, const Status& status) {
    NotificationInfo notice;
    notice.id = L"conversionWarning" + ToIString(conversion.fileUrn);
    notice.heading = Strings::sanitizeName(conversion.name);
    notice.message = Strings::sanitizeName(status.toString());
    notice.presentation = NotificationInfo::stickyToast;
    NotificationStore::get()->createNotification(notice);
}

void finishFirst(const Status& status) {
    if (status.isWarning())
        warnAbout(waiting().front().conversion, status);
    // A job that the user has cancelled isn't shown as failed.
    if (status.isError() && !waiting().front().job->isCancelled()) {
        waiting().front().job->update([&](const JSONRef& job) {
            job["status"] = "failed";
            job["workerLog"] = status.toString();
        });
    }
    // Taken out before its entry is destroyed, and called last. If it requests another conversion,
    // the finished entry is gone already, so the queue's size tells correctly whether something is
    // running.
    const auto done = std::move(waiting().front().done);
    waiting().pop_front();
    if (!waiting().empty())
        runFirst();
    if (done)
        done(status);
}

void runFirst() {
    // The values are copied before the pool thread starts. `done` stays in the queue, because
    // `finishFirst` calls it.
    ThreadPool::sharedThreadPool()->push([conversion = waiting().front().conversion,
                                          user = waiting().front().userId, job = waiting().front().job] {
        const ThreadName name("convertToVeltra");
        notify(conversion, {"ConversionStarted"});
        Outcome outcome;
        Status status;
        // The download throws when references are missing or the service is too busy. If an
        // exception got past this point, `finishFirst` would never be added, and the entry would
        // block all later conversions.
        try {
            status = convert(conversion, user, *job, outcome);
        } catch (const std::exception& error) {
            appLog(LogType::information, "Caught Exception in convertToVeltra");
            status.addError(ToIString(error.what()));
        }
        // Sent before `finishFirst` can start the next conversion, so the notices of two
        // conversions don't mix.
        notify(conversion, outcome, status);
        Application::get()->tasks()->add([status] { finishFirst(status); }, "Converted");
    });
}

}  // namespace

bool canConvert(const HString& extension) {
    // The recognizer takes a file name, so one is made up: "abc" becomes "file.abc". The extension
    // is therefore passed without its dot.
    return TranslatorFileRecognizer().translator(L"file." + ToIString(extension)) != nullptr;
}

// Returns true when the conversion is queued, not when it is finished. After false, `done` is
// never called. Must run on the same thread as `finishFirst`, since both change the queue.
bool convertToVeltra(Conversion conversion, std::function<void(const Status&)> done) {
    const HString userId = LocalService::get()->currentUserId();
    const auto isSame = [&](const Waiting& other) {
        // A cancelled conversion may still be in the queue, but doesn't prevent a new request for
        // the same file.
        return !other.job->isCancelled() && other.userId == userId &&
               other.conversion.fileUrn == conversion.fileUrn &&
               other.conversion.folderUrn == conversion.folderUrn;
    };
    // A second click must not create a second design.
    if (std::ranges::any_of(waiting(), isSame))
        return false;
    CloudBrowser::Aggregator::get()->getUIHelperInterface()->showManyformPreviewMessage(false);
    const auto job = listAsJob(conversion);
    waiting().push_back({std::move(conversion), userId, job, std::move(done)});
    // With size 1 nothing else is running, so this entry has to be started here. With 2 or more,
    // `finishFirst` starts it when those before it are done.
    if (waiting().size() == 1)
        runFirst();
    return true;
}

}  // namespace Ks::CloudService
