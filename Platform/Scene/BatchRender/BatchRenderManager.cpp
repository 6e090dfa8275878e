/*
 * Keeps a list of render jobs and works through it on two background threads, one for local jobs
 * and one for jobs that name a stored version. `dispatch` and `dispatchStored` both go through
 * `Data::add`, which stores the job and wakes its lane; `Data::work` then takes the queued jobs in
 * turn and hands a copy of each to `Data::run`. One mutex guards the list and is free while a
 * picture is made. `setStatus` writes a new status to the job's record on the disk and announces
 * it, and `get` reads these records again after a restart.
 */
#include "Platform/Scene/BatchRender/BatchRenderManager.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Base64.h"
#include "Platform/Base/FolderEntries.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/ThreadName.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Scene/BatchRender/RenderJob.h"
#include "Platform/Scene/BatchRender/RenderService.h"
#include "Platform/Scene/ImageFile.h"
#include "Platform/Scene/Photo/PathTracer.h"

#include <QtCore/QDateTime>
#include <QtCore/QTemporaryFile>
#include <QtCore/QUrl>

#include <thread>

namespace Ks::BatchRender {

namespace fs = std::filesystem;

namespace {

// `setStatus` compares its argument with `rendering` by address, so callers must pass these
// constants and not a literal with the same text.
constexpr const char *queued = "Queued", *rendering = "Rendering", *complete = "Complete",
                     *canceled = "Canceled", *failed = "Failed";
constexpr const char *jobFile = "job.json", *thumbnailFile = "thumbnail.png";
/// A copy for pages, which can't show TIFF files.
constexpr const char* previewFile = "preview.png";

Status error(const char* key, const char* english) {
    return StatusCode::makeError(StringTable::getLocalizedString("KsScene", key, english));
}

fs::path shownFolder() {
    return BatchRenderManager::folder() / "Shown";
}

// `info` is what the job's record on the disk holds. `scene` and `progress` exist only in memory,
// so a local job can't be rendered after a restart.
struct Job {
    JSONRef state() const { return info["JobInfo"]; }
    HString status() const { return state()["JobStatus"].asHString(); }
    bool isUnfinished() const { return status() == queued || status() == rendering; }
    bool isLocal() const { return !info.exists("StoredVersion"); }
    /// Whether the user sees the job. The service's jobs are shown to everybody who may see the design.
    bool isOfUser(const HString& user) const {
        return !isLocal() || state()["UserId"].asHString(user) == user;
    }
    fs::path folder() const { return BatchRenderManager::folder() / id; }

    HString id;
    JSONNode info{"{}"};
    std::shared_ptr<TemporaryFile> scene;
    /// The progress of the current run.
    std::shared_ptr<Progress> progress;
};

// Call it with the mutex held, or two threads could queue their events in the wrong order. The
// event holds the information as it is now, so later changes don't show up in it.
void announce(const Job& job, const char* type = nullptr) {
    // All threads use the same queue, so that events arrive in the order of the changes.
    Application::get()->urgentTasks()->add(
        [event = BatchRenderJobUpdateEvent(type            ? type
                                           : job.isLocal() ? "Render"
                                                           : "CloudRender",
                                           job.info.stringify())]() mutable {
            BatchRenderEventSource::get()->fireJobUpdate(event);
        },
        "BatchRenderJobUpdate");
}

Status store(const Job& job) {
    std::error_code ignored;
    fs::create_directories(job.folder(), ignored);
    return FileUtil::writeFile(job.folder() / jobFile, job.info.stringify());
}

// Needs the mutex. A status other than `rendering` ends the current run: its progress is cancelled
// and let go, and the worker learns of it through its own copy. An earlier error is cleared unless
// there is a new reason. If the record can't be written, the status still holds in memory.
void setStatus(Job& job, const char* status, const Status& reason = {}) {
    job.state()["JobStatus"] = status;
    job.state()["Error"] = reason.toString();
    if (job.progress && status != rendering)
        std::exchange(job.progress, nullptr)->cancel();
    if (!job.isUnfinished())
        job.scene.reset();
    if (const Status stored = store(job); stored.isError())
        appLog(LogType::error, stored.toString());
    announce(job);
}

/// Queues a job of the service again. After three attempts it fails, since the program may have crashed
/// because of it. A local job fails at once, since its scene is only a temporary file.
void interrupt(Job& job) {
    // `work` counts an attempt before the rendering begins. If the program ends abruptly during
    // the third one, the record says 3 and the job fails; with 1 or 2 it waits in the queue again.
    if (!job.isLocal() && job.state()["Attempts"].asInt() < 3)
        return setStatus(job, queued);
    setStatus(job, failed,
              error("RenderInterrupted", "The program ended before this rendering was finished."));
}

void noteThumbnail(const Job& job) {
    job.state()["Thumbnail"] =
        QUrl::fromLocalFile(toQString((job.folder() / thumbnailFile).string())).toEncoded().toStdString();
}

/// Renders a job and writes its image and thumbnail. `job` is a copy, since the list of jobs may change
/// meanwhile.
Status produce(const Job& job, const std::function<void(double)>& advanced) {
    SceneFile scene;
    Status status = job.scene ? scene.read(job.scene->path())
                              : RenderService::loadScene(job.info["StoredVersion"].asHString(), scene);
    if (status.isError())
        return status;
    QImage image;
    Scene::inBackground([&] { image = render(scene, job.info, *job.progress, advanced); });
    // The image is also null after a cancellation. `run` then ignores this error, since it looks
    // at the cancellation first.
    if (image.isNull())
        return error("RenderNoMemory", "There is not enough memory for an image of this size.");
    // Shrinks but doesn't enlarge, since the box is bounded by the image's own size. With a side
    // of 320, an image of 4000 x 1000 becomes 320 x 80, and one of 200 x 100 stays as it is.
    const auto reduced = [&](int side) {
        return image.scaled(image.size().boundedTo({side, side}), Qt::KeepAspectRatio,
                            Qt::SmoothTransformation);
    };
    const HString extension = imageExtensionOf(formatOf(job.info));
    // The small files come first, and a failure keeps the full image from being written. `run`
    // marks the job complete only after all of them have succeeded, so a complete record means
    // that the image was written.
    status += Scene::writeImage(reduced(320), job.folder() / thumbnailFile);
    if (extension == ".TIFF" && status.isOk())
        status += Scene::writeImage(reduced(2560), job.folder() / previewFile);
    return status.isOk() ? Scene::writeImage(image, job.folder() / ("image" + extension)) : status;
}

}  // namespace

struct BatchRenderManager::Data {
    struct Lane {
        const bool isLocal;
        std::thread thread;
        bool isBusy = false;
    };

    // The result points into the vector. It is valid only while the mutex is held and until a job
    // is added or removed.
    Job* find(const HString& id) {
        const auto found = std::ranges::find(jobs, id, &Job::id);
        return found != jobs.end() ? &*found : nullptr;
    }
    // Finds the oldest queued job of the lane's kind. During a shutdown it finds none, which ends
    // the workers and also keeps `wake` from starting new ones.
    Job* next(const Lane& lane) {
        const auto found = std::ranges::find_if(
            jobs, [&](const Job& job) { return job.isLocal() == lane.isLocal && job.status() == queued; });
        return found != jobs.end() && !isShuttingDown ? &*found : nullptr;
    }
    void loadOnce();
    HString add(Job job, const HString& json, Status& status);
    void wake(Lane& lane);
    void work(Lane& lane);
    void run(const Job& copy);

    std::mutex mutex;
    /// The jobs, the oldest first.
    std::vector<Job> jobs;
    bool isLoaded = false;
    Lane local{true}, service{false};
    bool isShuttingDown = false;
};

void BatchRenderManager::Data::loadOnce() {
    const std::lock_guard lock(mutex);
    if (std::exchange(isLoaded, true))
        return;
    std::error_code ignored;
    fs::remove_all(shownFolder(), ignored);
    for (const fs::path& entry : folderEntries(folder())) {
        Job job{entry.filename().string(), readJSONFile(entry / jobFile)};
        // A job's folder has the job's id as its name. Other folders here, such as the one in
        // which the render service keeps its scenes, have no matching record and are skipped.
        if (job.state()["JobId"].asHString() != job.id)
            continue;
        if (job.isUnfinished())
            interrupt(job);
        else if (job.status() == complete)
            noteThumbnail(job);  // its address changes when the data folder is moved
        jobs.push_back(std::move(job));
    }
    std::ranges::sort(jobs, {}, [](const Job& job) { return job.state()["Created"].asInt64(); });
}

// An empty id means that `status` holds the reason. The record is written before the mutex is
// taken, which is possible because no other thread knows the job yet.
HString BatchRenderManager::Data::add(Job job, const HString& json, Status& status) {
    if (status += readJob(JSONNode(json), job.info); status.isError())
        return {};
    job.id = UuidGenerator::generateRandomUuid();
    job.state()["JobId"] = job.id;
    job.state()["JobStatus"] = queued;
    job.state()["UserId"] = LocalService::get()->currentUserId();
    job.state()["Created"] = std::int64_t(QDateTime::currentMSecsSinceEpoch());
    if (status += store(job); status.isError())
        return {};
    const std::lock_guard lock(mutex);
    announce(job);
    jobs.push_back(std::move(job));
    wake(jobs.back().isLocal() ? local : service);
    return jobs.back().id;
}

/// Starts the thread of a lane, which is the queue of the local jobs or of the service's jobs. Does nothing
/// if the thread is running or no job waits.
void BatchRenderManager::Data::wake(Lane& lane) {
    if (lane.isBusy || !next(lane))
        return;
    // The old thread has cleared `isBusy` under the mutex as its last step, so it doesn't need the
    // mutex any more. Waiting for it here with the mutex held can't block.
    if (lane.thread.joinable())
        lane.thread.join();
    lane.isBusy = true;
    lane.thread = std::thread([this, &lane] { work(lane); });
}

void BatchRenderManager::Data::work(Lane& lane) {
    const ThreadName name("BatchRender");
    std::unique_lock lock(mutex);
    while (Job* const job = next(lane)) {
        job->progress = std::make_shared<Progress>();
        job->state()["Attempts"] = job->state()["Attempts"].asInt() + 1;
        job->state()["Progress"] = 0;
        setStatus(*job, rendering);
        // Other threads may change or remove the job while the mutex is free, so the run gets its
        // own duplicate of the information. The progress is shared, which lets `stop` and `remove`
        // reach the run.
        const Job copy{job->id, job->info.duplicate(), job->scene, job->progress};
        lock.unlock();
        run(copy);
        lock.lock();
    }
    // This happens under the same lock as the last search. A job added later therefore finds the
    // lane idle and starts a new thread, and none is left waiting.
    lane.isBusy = false;
}

void BatchRenderManager::Data::run(const Job& copy) {
    // Acts as the user who made the job, since another user may be signed in by now.
    const LocalServiceActor maker(copy.state()["UserId"].asHString());
    const Utility::timer clock;
    Utility::timer sinceNews;
    const auto advanced = [&](double part) {
        const std::lock_guard lock(mutex);
        // Lets through at most four updates a second. `remove` cancels the progress before it
        // erases the job, so after this test the job is still in the list.
        if (sinceNews.elapsed() < 0.25 || copy.progress->isCancelled())
            return;
        sinceNews.restart();
        Job& job = *find(copy.id);
        // Stays at 99 or below, since 100 is kept for a job whose files are written. Half of the
        // work gives 49.
        job.state()["Progress"] = int(part * 99);
        announce(job);
    };
    Status status;
    // An exception that left the thread's function would end the program, so it becomes the job's
    // error instead.
    try {
        status = produce(copy, advanced);
    } catch (const std::bad_alloc&) {
        status = error("RenderNoMemory", "There is not enough memory for an image of this size.");
    } catch (const std::exception& problem) {
        status = StatusCode::makeError(ToIString(problem.what()));
    }
    const std::lock_guard lock(mutex);
    Job* const job = find(copy.id);
    // The job was removed during the run, and files may have been written after `remove` deleted
    // the folder, so it is deleted again. The progress is cancelled in this case, so the next test
    // returns before the null pointer is used.
    if (std::error_code ignored; !job)
        fs::remove_all(copy.folder(), ignored);
    // Whoever cancelled the run has already set the job's status, and that one must stay.
    if (copy.progress->isCancelled())
        return;
    job->state()["RenderTime"] = int(std::ceil(clock.elapsed()));
    if (status.isError())
        return setStatus(*job, failed, status);
    job->state()["Progress"] = 100;
    noteThumbnail(*job);
    setStatus(*job, complete);
}

BatchRenderManager::BatchRenderManager() : data_(new Data) {}

BatchRenderManager* BatchRenderManager::get() {
    static auto* instance = new BatchRenderManager;
    instance->data_->loadOnce();
    return instance;
}

BatchRenderEventSource* BatchRenderEventSource::get() {
    static auto* instance = new BatchRenderEventSource;
    return instance;
}

fs::path BatchRenderManager::folder() {
    return PathInfo::userDataDirectory() / "Renderings";
}

HString BatchRenderManager::dispatch(std::unique_ptr<TemporaryFile> scene, const HString& job,
                                     Status& status) {
    return data_->add({.scene = std::move(scene)}, job, status);
}

HString BatchRenderManager::dispatchStored(const HString& versionUrn, const HString& json, Status& status) {
    Job job;
    job.info["StoredVersion"] = versionUrn;
    return data_->add(std::move(job), json, status);
}

bool BatchRenderManager::exists(const HString& id) const {
    const std::lock_guard lock(data_->mutex);
    return data_->find(id);
}

HString BatchRenderManager::info(const HString& id) const {
    const std::lock_guard lock(data_->mutex);
    const Job* const job = data_->find(id);
    return job ? job->info.stringify() : "{}";
}

HString BatchRenderManager::list(const HString& designId) const {
    const HString user = LocalService::get()->currentUserId();
    const std::lock_guard lock(data_->mutex);
    const JSONNode all("[]");
    for (auto job = data_->jobs.rbegin(); job != data_->jobs.rend(); ++job) {
        if (job->info["Design"]["DesignId"].asHString() == designId && job->isOfUser(user))
            all.push_back(job->info);
    }
    return all.stringify();
}

std::vector<HString> BatchRenderManager::unfinishedLocalJobs() const {
    const std::lock_guard lock(data_->mutex);
    std::vector<HString> ids;
    for (const Job& job : data_->jobs) {
        if (job.isLocal() && job.isUnfinished())
            ids.push_back(job.id);
    }
    return ids;
}

bool BatchRenderManager::stop(const HString& id) {
    const std::lock_guard lock(data_->mutex);
    Job* const job = data_->find(id);
    if (!job || !job->isUnfinished())
        return false;
    setStatus(*job, canceled);
    return true;
}

void BatchRenderManager::remove(const HString& id) {
    const std::lock_guard lock(data_->mutex);
    const Job* const job = data_->find(id);
    if (!job)
        return;
    // Only a running job has a progress. Cancelling it also keeps `advanced` from announcing the
    // job after its "Remove" event.
    if (job->progress)
        job->progress->cancel();
    // Removes the record first. After a crash there would otherwise be a complete job without its image.
    std::error_code ignored;
    fs::remove(job->folder() / jobFile, ignored);
    fs::remove_all(job->folder(), ignored);
    job->state()["JobStatus"] = "Removed";
    announce(*job, "Remove");
    data_->jobs.erase(data_->jobs.begin() + (job - data_->jobs.data()));
}

HString BatchRenderManager::imageFileExtension(const HString& id) const {
    return imageExtensionOf(formatOf(JSONNode(info(id))));
}

fs::path BatchRenderManager::imageFile(const HString& id) const {
    const std::lock_guard lock(data_->mutex);
    const Job* const job = data_->find(id);
    return job && job->status() == complete
               ? job->folder() / ("image" + imageExtensionOf(formatOf(job->info)))
               : fs::path();
}

Status BatchRenderManager::saveImageToFile(const HString& id, const fs::path& target) const {
    const auto bytes = FileUtil::readTextFile(imageFile(id));
    return bytes ? FileUtil::writeFile(target, *bytes)
                 : error("RenderNoImage", "This rendering has no image.");
}

std::unique_ptr<QTemporaryFile> BatchRenderManager::saveImageToTempFile(const HString& id) const {
    fs::path image = imageFile(id);
    if (image.extension() == ".TIFF")
        image.replace_filename(previewFile);
    const auto bytes = FileUtil::readTextFile(image);
    // Qt replaces the X's with a random name. The file is deleted together with the returned
    // object, so the caller must keep the object as long as a page shows the image.
    auto copy = std::make_unique<QTemporaryFile>(toQString(
        (FileUtil::makePrivateFolder(shownFolder()) / "XXXXXX").string() + image.extension().string()));
    const bool isCopied =
        bytes && copy->open() && copy->write(bytes->data(), qint64(bytes->size())) == qint64(bytes->size());
    copy->close();
    return isCopied ? std::move(copy) : nullptr;
}

void BatchRenderManager::resume() {
    const std::lock_guard lock(data_->mutex);
    data_->wake(data_->service);
}

void BatchRenderManager::shutDown() {
    std::unique_lock lock(data_->mutex);
    data_->isShuttingDown = true;
    for (Job& job : data_->jobs) {
        // Ending the program normally doesn't count as a failed attempt.
        if (job.isUnfinished()) {
            job.state()["Attempts"] = 0;
            interrupt(job);
        }
    }
    // The workers need the mutex to finish, so it must be free while this waits for them.
    lock.unlock();
    for (Data::Lane* lane : {&data_->local, &data_->service}) {
        if (lane->thread.joinable())
            lane->thread.join();
    }
    lock.lock();
    data_->jobs.clear();
    data_->isLoaded = data_->isShuttingDown = false;
}

}  // namespace Ks::BatchRender
