#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"

#include <type_traits>

namespace Ks {

class OptionGroup;

/// A setting that is stored.
class OptionBase {
public:
    OptionBase(HString id, OptionGroup* group);
    virtual ~OptionBase();
    OptionBase(const OptionBase&) = delete;
    OptionBase& operator=(const OptionBase&) = delete;

    const HString& id() const { return id_; }
    OptionGroup* group() const { return group_; }
    virtual IString toString() const = 0;
    /// Write the value as JSON, and read it back. Reading returns false if the value has another type.
    virtual void write(const JSONRef& place) const = 0;
    virtual bool read(const JSONRef& place) = 0;
    virtual void reset() = 0;
    virtual bool isDefault() const = 0;
    /// Reads the stored value. If there is none, uses the default.
    void load(Status& status);
    void load();

protected:
    virtual void takeDefault() = 0;
    /// Calls `set`, which changes the value, and stores it. Fires an event before and after the change.
    void change(const std::function<void()>& set);

private:
    const HString id_;
    OptionGroup* const group_;
};

/// An option of one type. `option()` returns its value, `option(value)` changes and stores it.
template <class T>
class Option : public OptionBase {
public:
    Option(HString id, T defaultValue, OptionGroup* group)
        : OptionBase(std::move(id), group), default_(defaultValue), value_(std::move(defaultValue)) {
        load();
    }

    T operator()() const { return value(); }
    void operator()(const T& value) { this->value(value); }
    T value() const {
        std::lock_guard lock(mutex_);
        return value_;
    }
    void value(const T& value) {
        if (value == this->value())
            return;
        change([&] { set(value); });
    }
    const T& defaultValue() const { return default_; }

    void reset() override { value(default_); }
    bool isDefault() const override { return value() == default_; }
    void write(const JSONRef& place) const override {
        if constexpr (std::is_enum_v<T>)
            place = int(value());
        else
            place = value();
    }
    bool read(const JSONRef& place) override {
        if constexpr (std::is_enum_v<T>) {
            int number = int(value());
            const bool done = place.get(number);
            set(T(number));
            return done;
        } else {
            T read = value();
            const bool done = place.get(read);
            set(read);
            return done;
        }
    }
    IString toString() const override {
        JSONNode node;
        write(node["value"]);
        return node["value"].isString() ? node["value"].asIString() : ToIString(node["value"].stringify());
    }

private:
    void takeDefault() override { set(default_); }
    void set(const T& value) {
        std::lock_guard lock(mutex_);
        value_ = value;
    }
    const T default_;
    T value_;
    mutable std::mutex mutex_;
};

/// A group of options. Groups are singletons, which are only destroyed if their add-in is unloaded:
///     class GridOptionsGroup : public Ks::OptionGroup {
///     public:
///         static GridOptionsGroup* get();
///         Ks::Option<bool> showLayoutGrid{"ShowLayoutGrid", true, this};
class OptionGroup {
public:
    explicit OptionGroup(HString id);
    virtual ~OptionGroup();

    const HString& id() const { return id_; }
    /// The option with this id, or null.
    OptionBase* option(std::string_view id) const;
    template <class T>
    Option<T>* option(std::string_view id) const {
        return dynamic_cast<Option<T>*>(option(id));
    }
    /// Returns the option with this id, and creates it if it doesn't exist.
    template <class T>
    Option<T>& option(std::string_view id, const T& defaultValue) {
        if (auto* existing = option<T>(id))
            return *existing;
        auto made = std::make_unique<Option<T>>(HString(id), defaultValue, this);
        auto& result = *made;
        std::lock_guard lock(mutex_);
        made_.push_back(std::move(made));
        return result;
    }
    std::vector<OptionBase*> options() const;
    JSONNode makeOptionsValueJSON() const;

private:
    friend class OptionBase;
    const HString id_;
    mutable std::recursive_mutex mutex_;
    std::vector<OptionBase*> options_;
    std::vector<std::unique_ptr<OptionBase>> made_;
};

class OptionEvent : public Event {
public:
    OptionEvent(OptionBase* option, int timing) : Event(timing), option_(option) {}
    OptionBase* option() const { return option_; }

private:
    OptionBase* option_;
};

class OptionEventSite : public EventSite {
public:
    virtual void optionValueChanged(OptionEvent&) {}
};

class OptionEventSource : public EventSource<OptionEventSite> {
public:
    static OptionEventSource* get();
    void fireOptionValueChanged(OptionEvent& event) { fire(&OptionEventSite::optionValueChanged, event); }
};

/// All groups of options, and the file with their values.
class OptionMgr {
public:
    static OptionMgr* get();

    OptionGroup* group(std::string_view id) const;
    std::vector<OptionGroup*> groups() const;
    /// Writes the changed options. The program also does this itself, soon after a change.
    Status save();
    /// Reads the values of all options from the file again.
    void load();
    std::filesystem::path file() const;
    /// Selects the folder with the options of this user. Each user has an own file.
    void userFolderId(const HString& id);
    HString userFolderId() const;

private:
    friend class OptionBase;
    friend class OptionGroup;
    OptionMgr() = default;
    struct Data;
    Data& data() const;
};

}  // namespace Ks
