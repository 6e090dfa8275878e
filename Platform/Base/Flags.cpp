/*
 * Looks up named values in one shared settings object, where an override wins over the value from
 * the settings file and the caller's default comes last. Flags, hub flags and switches are read
 * from its groups on each call, so a change shows at the next read. Feature packs differ: their
 * list is built once from the settings, while the user's choices are kept in an option group.
 */
#include "Platform/Base/Flags.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Option.h"

namespace Ks {

// The file is read once, when `get` is first called, so later edits to it have no effect until the
// next start.
Settings::Settings() : shipped_(readJSONFile(PathInfo::coreAddInDirectory() / "Korvane" / "Settings.json")) {
    if (shipped_.size() == 0)
        appLog(LogType::warning, "There are no settings in " + PathInfo::coreAddInDirectory().string() +
                                     "; every flag has the value that its feature assumes");
}

Settings* Settings::get() {
    static auto* instance = new Settings;
    return instance;
}

JSONRef Settings::value(std::string_view group, std::string_view name) const {
    std::lock_guard lock(mutex_);
    const JSONRef own = overrides_[group][name];
    // A copy, since a later override would change the value that the caller is reading.
    return JSONNode(own.isValid() ? own : shipped_[group][name]);
}

// Lists only names from the file. A name that exists just as an override is missing here, though
// `value` finds it.
std::vector<HString> Settings::names(std::string_view group) const {
    std::lock_guard lock(mutex_);
    std::vector<HString> names;
    for (const JSONRef& entry : shipped_[group].children())
        names.push_back(entry.name());
    return names;
}

void Settings::override(std::string_view group, std::string_view name, const JSONRef& value) {
    std::lock_guard lock(mutex_);
    overrides_[group][name] = value;
}

// Every group falls back to the file's values at once. Unlike `FlagsManager::set`, this fires no
// event.
void Settings::removeOverrides() {
    std::lock_guard lock(mutex_);
    overrides_.reset();
}

FlagsManager* FlagsManager::get() {
    static auto* instance = new FlagsManager;
    return instance;
}

namespace {

/// A flag's value as text, such as "true" for a boolean.
HString asText(const JSONRef& value) {
    return value.isString() ? value.asHString() : value.isValid() ? value.stringify() : HString();
}

template <class T>
JSONNode node(const T& value) {
    // Assigning to a member of a holder turns the plain value into JSON. The result must be a node
    // of its own, since the holder is gone after the return.
    JSONNode holder;
    holder["value"] = value;
    return JSONNode(holder["value"]);
}

}  // namespace

bool FlagsManager::isOn(std::string_view name, bool otherwise) const {
    // A flag that exists but has neither of the two accepted texts is off, whatever `otherwise`
    // says: the number 1 becomes "1" and gives false.
    const HString value = text(name, otherwise ? "true" : "false");
    return value == "true" || value == "yes";
}

HString FlagsManager::text(std::string_view name, std::string_view otherwise) const {
    const JSONRef value = Settings::get()->value("flags", name);
    return value.isValid() ? asText(value) : HString(otherwise);
}

int FlagsManager::number(std::string_view name, int otherwise) const {
    return Settings::get()->value("flags", name).asInt(otherwise);
}

void FlagsManager::set(std::string_view name, const JSONRef& value) {
    // Built before the override, because `text` would return the new value afterwards. A flag
    // without a value is recorded as empty text.
    FeatureFlagsDownloadEvent event(FeatureFlagsDownloadEvent::Values{{HString(name), text(name)}});
    Settings::get()->override("flags", name, value);
    // By now `override` has released the lock, so a handler can read flags and gets the new value.
    FlagsManagerEventSource::get()->fireFeatureFlagsChanged(event);
}

void FlagsManager::set(std::string_view name, bool value) {
    set(name, node(value));
}
void FlagsManager::set(std::string_view name, int value) {
    set(name, node(value));
}
void FlagsManager::set(std::string_view name, std::string_view value) {
    set(name, node(value));
}

GlobalFeatureFlagManager* GlobalFeatureFlagManager::get() {
    static auto* instance = new GlobalFeatureFlagManager;
    return instance;
}

// A boolean true arrives as "true", which `isSet` rejects although `FlagsManager::isOn` accepts
// it. A missing flag gives empty text.
IString GlobalFeatureFlagManager::value(std::wstring_view name) const {
    return ToIString(FlagsManager::get()->text(ToHString(name)));
}

HubFlagsManager* HubFlagsManager::get() {
    static auto* instance = new HubFlagsManager;
    return instance;
}

HString HubFlagsManager::value(std::string_view hub, std::string_view name) const {
    const JSONRef own = Settings::get()->value("hubs", hub)[name];
    // The hub's entry wins even when it is false: the result is "false" although the flag for all
    // users may be "true".
    return own.isValid() ? asText(own) : FlagsManager::get()->text(name);
}

FlagsManagerEventSource* FlagsManagerEventSource::get() {
    static auto* instance = new FlagsManagerEventSource;
    return instance;
}

namespace FeaturePacks {

namespace {

OptionGroup& choices() {
    static auto& group = *new OptionGroup("FeaturePacks");
    return group;
}

}  // namespace

bool Feature::isEnabled() const {
    // The key is the feature's name without its pack, and `enable` must use the same key and
    // default.
    return choices().option<bool>(name_, defaultState_)();
}

void Feature::enable(bool value) {
    choices().option<bool>(name_, defaultState_)(value);
}

std::vector<std::unique_ptr<FeaturePack>>& FeaturePack::all() {
    // Built on the first call and not changed afterwards, so pointers from the find methods stay
    // valid, but later overrides of this group are ignored. The value in the settings becomes the
    // feature's default state.
    static auto& packs = *[] {
        auto* packs = new std::vector<std::unique_ptr<FeaturePack>>;
        for (const HString& name : Settings::get()->names("featurePacks")) {
            auto pack = std::make_unique<FeaturePack>(name);
            for (const JSONRef& feature : Settings::get()->value("featurePacks", name).children())
                pack->features_.push_back(std::make_unique<Feature>(feature.name(), feature.asBool()));
            packs->push_back(std::move(pack));
        }
        return packs;
    }();
    return packs;
}

FeaturePack* FeaturePack::findFeaturePack(std::string_view name) {
    for (const auto& pack : all()) {
        if (pack->name() == name)
            return pack.get();
    }
    return nullptr;
}

// If two packs have a feature with this name, the one in the earlier pack is returned.
Feature* FeaturePack::findFeature(std::string_view name) {
    for (const auto& pack : all()) {
        for (const auto& feature : pack->features()) {
            if (feature->name() == name)
                return feature.get();
        }
    }
    return nullptr;
}

void FeaturePack::enable(std::string_view feature, bool value) {
    if (Feature* found = findFeature(feature))
        found->enable(value);
}

}  // namespace FeaturePacks

bool Switch::operator()() const {
    return Settings::get()->value("switches", name_).asBool();
}

// Listeners for flag changes aren't told about switches.
void Switch::set(bool value) const {
    Settings::get()->override("switches", name_, node(value));
}

namespace Utility {

int concurrentPropertyValueInt() {
    return Settings::get()->value("switches", "concurrentPropertyValue").asInt();
}

HString concurrentPropertyValueString() {
    return std::to_string(concurrentPropertyValueInt());
}

int isPreferencesUploadDialogKillControlFlagInt() {
    return Settings::get()->value("switches", "preferencesUploadDialog").asInt();
}

}  // namespace Utility
}  // namespace Ks
