#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Json.h"

class QTemporaryFile;

namespace Ks::BatchRender {

/// Renders pictures in the background and keeps them, each in a folder below "Renderings". Local jobs and
/// those of the render service wait in two separate queues. Can be used on any thread.
///
/// A job's information is a JSON object with the settings that `readJob` copies, and with "JobInfo", which
/// has "JobId", "JobStatus" ("Queued", "Rendering", "Complete", "Canceled" or "Failed"), "Progress" in per
/// cent, "RenderTime" in seconds, "Created" in milliseconds since 1970, "Error" (a message for users), and
/// the address of the "Thumbnail".
class BatchRenderManager {
public:
    /// At the first use, and at the first one after `shutDown`, reads the jobs of the last run.
    static BatchRenderManager* get();
    static std::filesystem::path folder();

    /// Queues a local job and returns its id; empty when it is refused. `job` is the JSON text that the
    /// Render Settings page has written.
    HString dispatch(std::unique_ptr<TemporaryFile> scene, const HString& job, Status& status);
    /// Queues a job of the render service, which renders a stored version. An unfinished job begins again
    /// after a restart.
    HString dispatchStored(const HString& versionUrn, const HString& job, Status& status);

    bool exists(const HString& id) const;
    /// The job's information as JSON text; "{}" for an unknown job.
    HString info(const HString& id) const;
    /// The information of those jobs of a design that the signed-in user may see, as a JSON list, the newest
    /// first. `designId` is the design's lineage, or empty for all designs that are in no project.
    HString list(const HString& designId) const;
    /// The ids of the jobs that would be lost if the program ended now.
    std::vector<HString> unfinishedLocalJobs() const;

    /// Cancels a job. Returns false when it had ended already.
    bool stop(const HString& id);
    void remove(const HString& id);

    HString imageFileExtension(const HString& id) const;
    /// Empty until the job is complete.
    std::filesystem::path imageFile(const HString& id) const;
    Status saveImageToFile(const HString& id, const std::filesystem::path& target) const;
    /// Returns a copy of the image that pages can show. Null if the job has no image.
    std::unique_ptr<QTemporaryFile> saveImageToTempFile(const HString& id) const;

    /// Starts the jobs of the service that the last run has left unfinished, from the beginning.
    void resume();
    /// Interrupts all jobs, waits for their threads, and forgets the jobs. They stay on the disk.
    void shutDown();

private:
    BatchRenderManager();
    struct Data;
    Data* const data_;
};

/// A job was added, has advanced, has ended or was removed.
class BatchRenderJobUpdateEvent : public Event {
public:
    BatchRenderJobUpdateEvent(HString type, HString jobInfo)
        : type_(std::move(type)), info_(std::move(jobInfo)) {}
    /// "Remove" for a removed job, whose "JobStatus" is then "Removed". Otherwise "Render" for local jobs,
    /// "CloudRender" for the service's.
    const HString& type() const { return type_; }
    const HString& jobInfo() const { return info_; }
    JSONNode jobInfoJson() const { return JSONNode(info_); }
    HString designId() const { return jobInfoJson()["Design"]["DesignId"].asHString(); }

private:
    HString type_, info_;
};

class BatchRenderGalleryCreatedEvent : public Event {
public:
    explicit BatchRenderGalleryCreatedEvent(HString designId) : designId_(std::move(designId)) {}
    const HString& designId() const { return designId_; }

private:
    HString designId_;
};

class BatchRenderEventSite : public EventSite {
public:
    virtual void batchRenderJobUpdateEvent(BatchRenderJobUpdateEvent&) {}
    virtual void batchRenderGalleryCreatedEvent(BatchRenderGalleryCreatedEvent&) {}
};

class BatchRenderEventSource : public EventSource<BatchRenderEventSite> {
public:
    static BatchRenderEventSource* get();
    void fireJobUpdate(BatchRenderJobUpdateEvent& event) {
        fire(&BatchRenderEventSite::batchRenderJobUpdateEvent, event);
    }
    void fireGalleryCreated(BatchRenderGalleryCreatedEvent& event) {
        fire(&BatchRenderEventSite::batchRenderGalleryCreatedEvent, event);
    }
};

}  // namespace Ks::BatchRender
