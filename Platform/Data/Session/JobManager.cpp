#include "Platform/Data/Session/JobManager.h"

#include <QtCore/QDateTime>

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
};

void announce(const wchar_t* message, const JSONNode& arguments) {
    JavaScriptEvent event(message, arguments.toIString());
    JavaScriptEventSource::get()->fireSendJavaScriptEvent(event);
}

}  // namespace

Job::Job(Type type, HString persistentId, JSONNode description)
    : type_(type), id_(std::move(persistentId)), description_(std::move(description)) {
    description_["id"] = id_;
    description_["type"] = Manager::jobTypeDescription(type);
    if (!description_.exists("createdTime"))
        description_["createdTime"] =
            QDateTime::currentDateTimeUtc().toString(Qt::ISODateWithMs).toStdString();
}

void Job::toJSON(const JSONRef& object) const {
    std::lock_guard lock(mutex_);
    for (const JSONRef& member : description_.children())
        object[member.name()] = member;
}

void Job::update(const std::function<void(const JSONRef&)>& change) {
    JSONNode now;
    {
        std::lock_guard lock(mutex_);
        change(description_);
        now = description_.duplicate();
    }
    if (isListed() && Manager::get()->getJob(persistentId()))
        announce(L"jobManager.onJobModified", now);
}

bool Job::isListed() const {
    std::lock_guard lock(mutex_);
    return !description_["hidden"].asBool() && type_ != simulation && type_ != generativeDesign;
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
    static const std::set<HString> ends{"complete", "cancelled", "failed", "aborted", "error"};
    return ends.contains(status());
}

void Job::cancelling(bool value) {
    update([&](const JSONRef& description) { description["cancelling"] = value; });
}

void Job::setCustomPostCompleteStatus(const HString& status) {
    update([&](const JSONRef& description) { description["customPostCompleteStatus"] = status; });
}

std::vector<Job::Step> Job::steps() const {
    std::lock_guard lock(mutex_);
    return steps_;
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

void Manager::logIn(const IString&, const std::set<IString>&) {
    announce(L"jobManager.reload", JSONNode());
}

void Manager::logOut() {
    {
        std::lock_guard lock(mutex_);
        jobs_.clear();
    }
    announce(L"jobManager.logout", JSONNode());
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
    const auto found = std::ranges::find(jobs_, id, &Job::id_);
    return found == jobs_.end() ? nullptr : *found;
}

void Manager::add(std::shared_ptr<Job> job) {
    {
        std::lock_guard lock(mutex_);
        std::erase_if(jobs_, [&](const auto& each) { return each->id_ == job->id_; });
        jobs_.push_back(job);
    }
    job->update([](const JSONRef&) {});
}

void Manager::remove(const IString& persistentId) {
    {
        std::lock_guard lock(mutex_);
        if (std::erase_if(jobs_, [&](const auto& job) { return job->persistentId() == persistentId; }) == 0)
            return;
    }
    JSONNode arguments;
    arguments["id"] = persistentId;
    announce(L"jobManager.onJobDeleted", arguments);
}

bool Manager::cancelJob(const IString& persistentId) {
    const auto job = getJob(persistentId);
    if (!job || job->complete() || !job->onCancel || !job->onCancel())
        return false;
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
