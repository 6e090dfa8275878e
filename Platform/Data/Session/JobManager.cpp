#include "Platform/Data/Session/JobManager.h"

#include "Platform/Base/Files.h"

#include <QtCore/QCoreApplication>
#include <QtCore/QDateTime>
#include <QtCore/QTimer>

#include <fstream>

namespace Ks {

JavaScriptEventSource* JavaScriptEventSource::get() {
    static auto* instance = new JavaScriptEventSource;
    return instance;
}

namespace JobManager {

namespace {

struct TypeName {
    int type;
    const wchar_t* name;
};
constexpr TypeName typeNames[] = {
    {Job::upload, L"upload"},
    {Job::simulation, L"simulation"},
    {Job::cloudSave, L"cloudSave"},
    {Job::fileImport, L"import"},
    {Job::fileExport, L"export"},
    {Job::keepsArchiveName, L"archive"},
    {Job::generativeDesign, L"generativeDesign"},
    {Job::ProjectTransfer, L"projectTransfer"},
    {Job::drawingAutomation, L"drawingAutomation"},
    {Job::comment, L"comment"},
};

/// The members of a description for `newsOf`.
constexpr const char* newsKeys[] = {"saveAsLatest", "converted", "told"};

HString timeText(const QDateTime& time) {
    return time.toUTC().toString(Qt::ISODateWithMs).toStdString();
}

/// The part of a job's description that is valid after a restart.
JSONNode recordOf(const JSONNode& description) {
    const JSONNode record;
    for (const char* key :
         {"id", "type", "name", "createdTime", "status", "workerLog", "hasWarning", "notTranslated",
          "fileList", "fileExport", "location", "downloadLink", "attachment", "newDesignFromLocalWithCloud",
          "fileUri", "versionedFileAndLineage", "customPostCompleteStatus"}) {
        if (description.exists(key))
            record[key] = description[key];
    }
    for (const char* key : newsKeys) {
        if (description.exists(key))
            record[key] = description[key];
    }
    record["endTime"] = timeText(QDateTime::currentDateTime());
    record["suppressUI"] = true;
    return record;
}

/// Whether the user has to be told something about an upload that has arrived.
bool hasUntoldNews(const JSONNode& description) {
    return description["status"].asHString() == "complete" && !newsOf(description).empty();
}

/// Reads the jobs from a history file. The last line of a job counts. A line without "endTime" means that the
/// job was removed.
std::map<HString, JSONNode> readHistory(const std::filesystem::path& file) {
    const HString yesterday = timeText(QDateTime::currentDateTime().addDays(-1));
    std::map<HString, JSONNode> records;
    std::ifstream lines(file);
    std::size_t count = 0;
    for (HString line; std::getline(lines, line); ++count) {
        const JSONNode record(line);
        records.erase(record["id"].asHString());
        if (record["endTime"].asHString() > yesterday || hasUntoldNews(record))
            records.emplace(record["id"].asHString(), record);
    }
    if (count == records.size())
        return records;
    HString kept;
    for (const auto& [id, record] : records)
        kept += record.stringify() + "\n";
    FileUtil::writeFile(file, kept);
    return records;
}

}  // namespace

void announce(const wchar_t* message, const JSONNode& arguments) {
    JavaScriptEvent event(message, arguments);
    JavaScriptEventSource::get()->fireSendJavaScriptEvent(event);
}

HString newsOf(const JSONRef& description) {
    const HString lineage = description["attachment"]["lineageUri"].asHString();
    const HString news =
        description.exists("converted") ? "converted " + lineage
        : description.exists("saveAsLatest")
            ? "version " + std::to_string(description["saveAsLatest"]["version"].asInt()) + " of " + lineage
            : HString();
    return news == description["told"].asHString() ? HString() : news;
}

Job::Job(Type type, HString persistentId, JSONNode description)
    : type_(type), id_(std::move(persistentId)), description_(description) {
    description_["id"] = id_;
    description_["type"] = Manager::jobTypeDescription(type);
    if (!description_.exists("createdTime"))
        description_["createdTime"] = timeText(QDateTime::currentDateTime());
    ended_ = description_["endTime"].asHString(timeText(QDateTime::currentDateTime()));
}

void Job::toJSON(const JSONRef& object) const {
    std::lock_guard lock(mutex_);
    for (const JSONRef& member : description_.children())
        object[member.name()] = member;
}

JSONNode Job::description() const {
    std::lock_guard lock(mutex_);
    return description_.duplicate();
}

void Job::update(const std::function<void(const JSONRef&)>& change) {
    std::unique_lock lock(mutex_);
    change(description_);
    const bool hasEnded = complete();
    if (hasEnded)
        ended_ = timeText(QDateTime::currentDateTime());
    const JSONNode now = description();
    lock.unlock();
    Manager::get()->changed(*this, now, hasEnded);
}

bool Job::onlineSave() const {
    std::lock_guard lock(mutex_);
    return description_["onlineSave"].asBool();
}

IString Job::text(const char* key) const {
    std::lock_guard lock(mutex_);
    return description_[key].asIString();
}

bool Job::complete() const {
    // An array has no destructor. A set could be destroyed already, since this function is also called while
    // the program ends.
    static constexpr std::string_view ends[] = {"complete", "cancelled", "failed", "aborted", "error"};
    return std::ranges::find(ends, status()) != std::end(ends);
}

void Job::inheritNews(const Job& earlier) {
    const JSONNode former = earlier.description();
    std::lock_guard lock(mutex_);
    for (const char* key : newsKeys) {
        if (former.exists(key) && !description_.exists(key))
            description_[key] = former[key];
    }
}

void Job::cancelling(bool value) {
    update([&](const JSONRef& description) { description["cancelling"] = value; });
}

void Job::setCustomPostCompleteStatus(const HString& status) {
    update([&](const JSONRef& description) { description["customPostCompleteStatus"] = status; });
}

bool Job::runsElsewhere() const {
    std::lock_guard lock(mutex_);
    return std::ranges::any_of(steps_, [](const Step& step) { return step.state == 1 || step.state == 2; });
}

void Job::steps(std::vector<Step> steps) {
    std::lock_guard lock(mutex_);
    steps_ = std::move(steps);
}

void Job::abort(const HString& reason) {
    if (onCancel)
        onCancel();
    update([&](const JSONRef& description) {
        description["status"] = "aborted";
        description["workerLog"] = reason;
    });
}

Manager* Manager::get() {
    static auto* instance = new Manager;
    return instance;
}

/// Takes jobs off the list that were completed more than a day ago. The program may run for weeks. The others
/// stay, since a new design that never reached its project can only be opened from its row.
void Manager::forgetOldResults() {
    const HString yesterday = timeText(QDateTime::currentDateTime().addDays(-1));
    for (const auto& job : jobs()) {
        std::unique_lock lock(job->mutex_);
        const bool isOld =
            job->status() == "complete" && job->ended_ < yesterday && !hasUntoldNews(job->description_);
        lock.unlock();
        if (isOld)
            remove(job->persistentId());
    }
}

void Manager::logIn(const IString& userId) {
    static const auto* const hourly = [] {
        auto* const timer = new QTimer(qApp);
        timer->callOnTimeout([] { Manager::get()->forgetOldResults(); });
        timer->start(std::chrono::hours(1));
        return timer;
    }();
    Q_UNUSED(hourly);
    std::unique_lock lock(mutex_);
    const auto file = PathInfo::userDataDirectoryLocal() / "jobs" / (ToHString(userId) + ".jsonl");
    if (!userId.empty() && std::exchange(history_, file) != file) {
        std::vector<std::shared_ptr<Job>> earlier;
        for (const auto& [id, record] : readHistory(file)) {
            const auto job =
                std::make_shared<Job>(Job::Type(jobType(record["type"].asIString())), id, record);
            // A refused upload that is being tried again is in the list already.
            if (const auto [listed, isMissing] = byId_.emplace(id, job); isMissing)
                earlier.push_back(job);
            else
                listed->second->inheritNews(*job);
        }
        jobs_.insert(jobs_.begin(), earlier.begin(), earlier.end());
    }
    lock.unlock();
    announce(L"jobManager.reload");
}

void Manager::logOut() {
    {
        std::lock_guard lock(mutex_);
        jobs_.clear();
        byId_.clear();
        history_.clear();
    }
    announce(L"jobManager.logout");
}

void Manager::changed(const Job& job, const JSONNode& description, bool hasEnded) {
    if (!job.isListed() || getJob(job.persistentId()).get() != &job)
        return;
    const bool hasNews =
        std::ranges::any_of(newsKeys, [&](const char* key) { return description.exists(key); });
    // Transfers aren't added to the history, since the service stores them.
    if ((hasEnded || hasNews) && !job.onlineSave() && job.type() != Job::ProjectTransfer) {
        const JSONNode record = recordOf(description);
        // The user has to be told its news also if the upload arrives after he has signed out. If it is still
        // in the queue at the next sign-in, that job takes the place of this result.
        if (!hasEnded)
            record["status"] = "complete";
        remember(record);
    }
    announce(L"jobManager.onJobModified", description);
}

/// Adds a line to the history. It isn't flushed to the disk, since a thousand jobs may end at once and a lost
/// line only costs a row in the list.
void Manager::remember(const JSONNode& record) {
    std::lock_guard lock(mutex_);
    if (history_.empty())
        return;
    FileUtil::makePrivateFolder(history_.parent_path());
    std::ofstream(history_, std::ios::app) << record.stringify() + "\n";
}

bool Manager::erase(const HString& id) {
    return byId_.erase(id) > 0 && std::erase_if(jobs_, [&](const auto& job) { return job->id_ == id; }) > 0;
}

std::vector<std::shared_ptr<Job>> Manager::jobs() const {
    std::lock_guard lock(mutex_);
    return jobs_;
}

std::vector<std::shared_ptr<Job>> Manager::jobsOfType(int type) const {
    std::vector<std::shared_ptr<Job>> result = jobs();
    std::erase_if(result, [type](const auto& job) { return job->type() != type; });
    return result;
}

std::shared_ptr<Job> Manager::getJob(const IString& persistentId) const {
    const HString id = ToHString(persistentId);
    std::lock_guard lock(mutex_);
    const auto found = byId_.find(id);
    return found == byId_.end() ? nullptr : found->second;
}

void Manager::add(std::shared_ptr<Job> job) {
    if (const auto earlier = getJob(job->persistentId()))
        job->inheritNews(*earlier);
    const JSONNode description = job->description();
    {
        std::lock_guard lock(mutex_);
        erase(job->id_);
        erase(description["tempId"].asHString());
        byId_[job->id_] = job;
        jobs_.push_back(job);
    }
    changed(*job, description, job->complete());
}

void Manager::remove(const IString& persistentId) {
    const auto job = getJob(persistentId);
    {
        std::lock_guard lock(mutex_);
        if (!job || !erase(job->id_))
            return;
    }
    if (!job->isListed())
        return;
    JSONNode arguments;
    arguments["id"] = persistentId;
    remember(arguments);
    announce(L"jobManager.onJobDeleted", arguments);
}

bool Manager::cancelJob(const IString& persistentId, Status* refusal) {
    const auto job = getJob(persistentId);
    if (!job || job->complete() || !job->onCancel)
        return false;
    if (const Status status = job->onCancel(); status.isError()) {
        if (refusal)
            *refusal = status;
        return false;
    }
    job->update([](const JSONRef& description) {
        description["status"] = "cancelled";
        description["cancelling"] = false;
        description["canCancel"] = false;
    });
    return true;
}

int Manager::jobType(const IString& description) {
    for (const TypeName& each : typeNames) {
        if (description == each.name)
            return each.type;
    }
    return -1;
}

IString Manager::jobTypeDescription(int type) {
    for (const TypeName& each : typeNames) {
        if (type == each.type)
            return each.name;
    }
    return {};
}

}  // namespace JobManager
}  // namespace Ks
