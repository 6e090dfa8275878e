#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"

#include <atomic>
#include <filesystem>
#include <unordered_map>

namespace Ks {

/// A message about jobs, such as "jobManager.reload", for the job list, the pages and the notices
/// about uploads.
class JavaScriptEvent : public Event {
public:
    JavaScriptEvent(IString commandName, const JSONNode& arguments, bool onAnyThread = false)
        : Event(plain, onAnyThread), commandName_(std::move(commandName)), arguments_(arguments) {}
    const IString& commandName() const { return commandName_; }
    const JSONNode& arguments() const { return arguments_; }

private:
    IString commandName_;
    JSONNode arguments_;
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

/// Sends a message "jobManager.*". Can be called on any thread. Don't change the arguments afterwards.
void announce(const wchar_t* message, const JSONNode& arguments = JSONNode());

/// Names what others have done with the design of an upload while the user was offline. He has to be told
/// this once, also if several uploads have the same news. Then "told" in their descriptions gets this name.
/// Returns an empty text if there is nothing to tell, or nothing more.
HString newsOf(const JSONRef& description);

/// Background work that the user can watch, such as an upload, an import or a transfer. Changes are announced
/// to the job list.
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
        /// 0 while this program works on the step, 1 or 2 while the service does. Uploads use 1; nothing sets
        /// 2.
        int state = 0;
    };

    /// `description` has the members that `JobRow` reads, such as "name", "status", "progress" and
    /// "canCancel".
    Job(Type type, HString persistentId, JSONNode description);
    virtual ~Job() = default;

    Type type() const { return type_; }
    IString persistentId() const { return ToIString(id_); }
    /// Writes the job's description into an object.
    void toJSON(const JSONRef& object) const;
    JSONNode description() const;
    /// Changes members of the description and announces the change.
    void update(const std::function<void(const JSONRef&)>& change);
    IString displayName() const { return text("name"); }
    /// Whether the job has a row in the list of jobs. Simulations and generative designs are listed by other
    /// modules, which add tabs of their own to the window. Comments are in no list.
    bool isListed() const { return type_ != simulation && type_ != generativeDesign && type_ != comment; }
    /// Whether it is an ordinary save, which gets no row in the list unless there is a problem.
    bool onlineSave() const;

    HString status() const { return ToHString(text("status")); }
    /// Whether the job has ended, also by an error or because it was cancelled.
    bool complete() const;
    bool isCancelled() const { return status() == "cancelled"; }
    void cancelling(bool value);
    void setCustomPostCompleteStatus(const HString& status);
    void steps(std::vector<Step> steps);
    /// Whether the service has taken over the files, so that the user needn't be warned when he closes the
    /// program.
    bool runsElsewhere() const;
    /// Ends the job. Lists show the reason.
    void abort(const HString& reason);

    /// Cancels the job, or returns an error that tells the user why that is not possible. Empty for a job
    /// that can't be cancelled.
    std::function<Status()> onCancel;

private:
    friend class Manager;
    IString text(const char* key) const;
    /// Takes over the news of an earlier job for the same upload, and what the user was told of it.
    void inheritNews(const Job& earlier);

    const Type type_;
    const HString id_;
    mutable std::recursive_mutex mutex_;
    JSONNode description_;
    std::vector<Step> steps_;
    /// When it has ended, if it is complete.
    HString ended_;
};

class Manager {
public:
    static Manager* get();

    /// Restores the results of this user's jobs of the last day, and those about which he has to be told
    /// something.
    void logIn(const IString& userId);
    void logOut();

    std::vector<std::shared_ptr<Job>> jobs() const;
    std::vector<std::shared_ptr<Job>> jobsOfType(int type) const;
    std::shared_ptr<Job> getJob(const IString& persistentId) const;
    /// Adds a job. It replaces the one with the same id, and the one whose id is the "tempId" in its
    /// description: the job that has started this one.
    void add(std::shared_ptr<Job> job);
    void remove(const IString& persistentId);
    /// Returns whether the job was cancelled. If it refuses that, `refusal` gets the reason.
    bool cancelJob(const IString& persistentId, Status* refusal = nullptr);

    /// Converts between a type and its name in descriptions; -1 for an unknown name.
    static int jobType(const IString& description);
    static IString jobTypeDescription(int type);

private:
    friend class Job;
    Manager() = default;
    void forgetOldResults();
    void changed(const Job& job, const JSONNode& description, bool hasEnded);
    void remember(const JSONNode& record);
    bool erase(const HString& id);

    mutable std::mutex mutex_;
    std::vector<std::shared_ptr<Job>> jobs_;
    std::unordered_map<HString, std::shared_ptr<Job>> byId_;
    /// The file with the results of finished jobs. Empty while nobody is signed in.
    std::filesystem::path history_;
};

/// While an object that was made with `active` exists, new jobs don't open the job list.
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

/// An entry of the upload queue as a job: a save or an import.
class UploadJob : public JobManager::Job {
public:
    using Job::Job;
};

}  // namespace Ks
