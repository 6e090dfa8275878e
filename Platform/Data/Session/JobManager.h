#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Json.h"

#include <atomic>
#include <filesystem>
#include <unordered_map>

namespace Ks {

/// A message for or from pages and lists: a name and JSON.
class JavaScriptEvent : public Event {
public:
    JavaScriptEvent(IString commandName, IString jsonArgs, bool onAnyThread = false)
        : Event(plain, onAnyThread), commandName_(std::move(commandName)), jsonArgs_(std::move(jsonArgs)) {}
    const IString& commandName() const { return commandName_; }
    const IString& jsonArgs() const { return jsonArgs_; }

private:
    IString commandName_;
    IString jsonArgs_;
};

class JavaScriptEventSite : public EventSite {
public:
    virtual void onSendJavaScriptEvent(JavaScriptEvent&) {}
};

class JavaScriptEventSource : public EventSource<JavaScriptEventSite> {
public:
    static JavaScriptEventSource* get();
    void fireSendJavaScriptEvent(JavaScriptEvent& event) {
        fire(&JavaScriptEventSite::onSendJavaScriptEvent, event);
    }
};

namespace JobManager {

/// Sends one of the messages "jobManager.*". From any thread.
void announce(const wchar_t* message, const JSONNode& arguments = JSONNode());

/// Work that goes on in the background and that the user can watch: an upload, an import, a transfer.
/// Changes are announced to the job list.
class Job {
public:
    enum Type {
        upload = 1,
        simulation = 2,
        cloudSave = 3,
        fileImport = 4,
        fileExport = 5,
        keepsArchiveName = 8,
        generativeDesign = 9,
        ProjectTransfer = 10,
        drawingAutomation = 12,
        comment = 13
    };
    struct Step {
        IString text;
        /// 1 and 2: under way on the service.
        int state = 0;
    };

    /// `description` has the members that lists read: "name", "status", "progress", "canCancel" …
    Job(Type type, HString persistentId, JSONNode description);
    virtual ~Job() = default;

    Type type() const { return type_; }
    IString persistentId() const { return ToIString(id_); }
    /// Writes the job's description into an object.
    void toJSON(const JSONRef& object) const;
    JSONNode description() const;
    /// Changes members of the description and announces it.
    void update(const std::function<void(const JSONRef&)>& change);
    IString displayName() const { return text("name"); }
    /// Simulations, generative designs and comments have lists of their own.
    bool isListed() const { return type_ != simulation && type_ != generativeDesign && type_ != comment; }
    /// An ordinary save needs no attention, and gets no row as long as nothing is in its way.
    bool onlineSave() const;

    HString status() const { return ToHString(text("status")); }
    bool complete() const;
    bool isCancelled() const { return status() == "cancelled"; }
    void cancelling(bool value);
    void setCustomPostCompleteStatus(const HString& status);
    void steps(std::vector<Step> steps);
    /// Whether a step is under way on the service, and goes on without this program.
    bool runsElsewhere() const;
    /// Ends the job with a reason that its list shows.
    void abort(const HString& reason);

    /// Called to cancel; answers whether it has.
    std::function<bool()> onCancel;

private:
    friend class Manager;
    IString text(const char* key) const;

    const Type type_;
    const HString id_;
    mutable std::recursive_mutex mutex_;
    JSONNode description_;
    std::vector<Step> steps_;
};

class Manager {
public:
    static Manager* get();

    /// Brings back how this user's jobs of the last day have ended.
    void logIn(const IString& userId);
    void logOut();

    std::vector<std::shared_ptr<Job>> jobs() const;
    std::vector<std::shared_ptr<Job>> jobsOfType(int type) const;
    std::shared_ptr<Job> getJob(const IString& persistentId) const;
    /// Replaces a job with the same id, and the one that its "tempId" names.
    void add(std::shared_ptr<Job> job);
    void remove(const IString& persistentId);
    bool cancelJob(const IString& persistentId);

    /// A type and its name in descriptions; -1 for an unknown name.
    static int jobType(const IString& description);
    static IString jobTypeDescription(int type);

private:
    friend class Job;
    Manager() = default;
    void changed(const Job& job, const JSONNode& description, bool hasEnded);
    void remember(const JSONNode& record);
    bool erase(const HString& id);

    mutable std::mutex mutex_;
    std::vector<std::shared_ptr<Job>> jobs_;
    std::unordered_map<HString, std::shared_ptr<Job>> byId_;
    /// Gets a line for each job that ends. Empty while nobody is signed in.
    std::filesystem::path history_;
};

/// While one of these lives, jobs don't open their list by themselves.
class DontShowDialog {
public:
    explicit DontShowDialog(bool active) : active_(active) { count_ += active; }
    ~DontShowDialog() { count_ -= active_; }
    DontShowDialog(const DontShowDialog&) = delete;
    DontShowDialog& operator=(const DontShowDialog&) = delete;
    static bool value() { return count_ > 0; }

private:
    static inline std::atomic<int> count_{0};
    const bool active_;
};

}  // namespace JobManager

/// The upload of one saved file, as a job.
class UploadJob : public JobManager::Job {
public:
    using Job::Job;
};

}  // namespace Ks
