#include "Platform/Base/Option.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"

namespace Ks {

struct OptionMgr::Data {
    std::recursive_mutex mutex;
    std::vector<OptionGroup*> groups;
    HString user;
    JSONNode stored{""};  // what the file holds; values of unknown options stay in it
    bool read = false;
    bool changed = false;
    bool willBeSaved = false;

    const JSONNode& values(const std::filesystem::path& file) {
        if (!read) {
            read = true;
            stored = readJSONFile(file);
            if (!stored.isObject()) {
                std::error_code ignored;
                std::filesystem::rename(file, file.string() + ".damaged", ignored);
                stored.reset();
            }
        }
        return stored;
    }

    /// Stores the options that are needed before the sign-in, such as language and theme, where the next
    /// start looks for them. So it begins with those of the user who was signed in last.
    void keepForStart() const {
        if (user.empty())
            return;
        const auto common = PathInfo::optionsDirectory() / "options.json";
        const JSONNode start = readJSONFile(common);
        const JSONRef own = stored["Bootstrap"], former = start["Bootstrap"];
        if (own.isValid() ? former.stringify() == own.stringify() : !former.isValid())
            return;
        if (own.isValid())
            start["Bootstrap"] = own;
        else
            start.remove("Bootstrap");
        FileUtil::writeFile(common, start.stringify(true) + "\n");
    }
};

OptionMgr* OptionMgr::get() {
    static auto* instance = new OptionMgr;
    return instance;
}

OptionMgr::Data& OptionMgr::data() const {
    static auto& data = *new Data;
    return data;
}

std::filesystem::path OptionMgr::file() const {
    std::lock_guard lock(data().mutex);
    return PathInfo::optionsDirectory() / data().user / "options.json";
}

OptionGroup* OptionMgr::group(std::string_view id) const {
    std::lock_guard lock(data().mutex);
    const auto& groups = data().groups;
    const auto found = std::find_if(groups.begin(), groups.end(),
                                    [id](const OptionGroup* group) { return group->id() == id; });
    return found != groups.end() ? *found : nullptr;
}

std::vector<OptionGroup*> OptionMgr::groups() const {
    std::lock_guard lock(data().mutex);
    return data().groups;
}

Status OptionMgr::save() {
    std::lock_guard lock(data().mutex);
    data().willBeSaved = false;
    if (!data().changed)
        return {};
    const Status status = FileUtil::writeFile(file(), data().values(file()).stringify(true) + "\n");
    data().keepForStart();
    data().changed = status.isError();
    if (status.isError())
        appLog(LogType::error, L"The options could not be saved. " + status.toString());
    return status;
}

void OptionMgr::load() {
    std::vector<OptionBase*> changed;
    {
        std::lock_guard lock(data().mutex);
        data().read = false;
        for (OptionGroup* group : data().groups) {
            for (OptionBase* option : group->options()) {
                const JSONNode before, after;
                option->write(before);
                option->load();
                option->write(after);
                if (before.stringify() != after.stringify())
                    changed.push_back(option);
            }
        }
        data().values(file());
        data().keepForStart();
    }
    for (OptionBase* option : changed) {
        OptionEvent event(option, Event::after);
        OptionEventSource::get()->fireOptionValueChanged(event);
    }
}

void OptionMgr::userFolderId(const HString& id) {
    {
        std::lock_guard lock(data().mutex);
        if (id == data().user)
            return;
        save();
        data().user = id;
    }
    load();
}

HString OptionMgr::userFolderId() const {
    std::lock_guard lock(data().mutex);
    return data().user;
}

OptionBase::OptionBase(HString id, OptionGroup* group) : id_(std::move(id)), group_(group) {
    std::lock_guard lock(group_->mutex_);
    group_->options_.push_back(this);
}

OptionBase::~OptionBase() {
    std::lock_guard lock(group_->mutex_);
    std::erase(group_->options_, this);
}

void OptionBase::load(Status& status) {
    auto* manager = OptionMgr::get();
    std::lock_guard lock(manager->data().mutex);
    const auto file = manager->file();
    const JSONRef stored = manager->data().values(file)[group_->id()][id_];
    if (!stored.isValid())
        return takeDefault();
    if (!read(stored)) {
        takeDefault();
        const HString message = file.string() + ": \"" + group_->id() + "." + id_ +
                                "\" has a value of another type, it is ignored";
        appLog(LogType::warning, message);
        status.addWarning(ToIString(message));
    }
}

void OptionBase::load() {
    Status ignored;
    load(ignored);
}

void OptionBase::change(const std::function<void()>& set) {
    OptionEvent before(this, Event::before);
    OptionEventSource::get()->fireOptionValueChanged(before);
    set();
    auto* manager = OptionMgr::get();
    {
        std::lock_guard lock(manager->data().mutex);
        write(manager->data().values(manager->file())[group_->id()][id_]);
        manager->data().changed = true;
        if (!std::exchange(manager->data().willBeSaved, true))
            Application::get()->addIdleTask(LambdaTask::make([manager] {
                                                manager->save();
                                                return true;
                                            }).release());
    }
    OptionEvent after(this, Event::after);
    OptionEventSource::get()->fireOptionValueChanged(after);
}

OptionGroup::OptionGroup(HString id) : id_(std::move(id)) {
    auto& data = OptionMgr::get()->data();
    std::lock_guard lock(data.mutex);
    data.groups.push_back(this);
}

OptionGroup::~OptionGroup() {
    made_.clear();
    auto& data = OptionMgr::get()->data();
    std::lock_guard lock(data.mutex);
    std::erase(data.groups, this);
}

OptionBase* OptionGroup::option(std::string_view id) const {
    std::lock_guard lock(mutex_);
    const auto found = std::find_if(options_.begin(), options_.end(),
                                    [id](const OptionBase* option) { return option->id() == id; });
    return found != options_.end() ? *found : nullptr;
}

std::vector<OptionBase*> OptionGroup::options() const {
    std::lock_guard lock(mutex_);
    return options_;
}

JSONNode OptionGroup::makeOptionsValueJSON() const {
    JSONNode json;
    for (const OptionBase* option : options())
        option->write(json[option->id()]);
    return json;
}

OptionEventSource* OptionEventSource::get() {
    static auto* instance = new OptionEventSource;
    return instance;
}

}  // namespace Ks
