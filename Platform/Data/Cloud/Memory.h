#pragma once

#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Service/LocalService.h"

#include <shared_mutex>
#include <unordered_map>

namespace Ks::CloudBrowser {

/// The objects for hubs, projects, folders, files and users, one for each of them. They are updated
/// immediately when the service changes, so that a caller sees his own changes. Offline they stay as they
/// are.
class Memory : private LocalServiceEventSite, private CloudFileStoreEventSite {
public:
    static Memory& get();

    template <class T>
    std::shared_ptr<T> held(std::string_view id) const {
        const std::shared_lock lock(mutex_);
        const auto& objects = std::get<Objects<T>>(objects_);
        const auto found = objects.find(HString(id));
        return found == objects.end() ? nullptr : found->second;
    }

    /// Returns the objects for the records that `read` returns: a collection for a list, otherwise one object
    /// or null.
    template <class T, class Read>
    auto load(Read&& read) {
        // Both steps are done under one lock, so that an older record can't replace a newer one.
        const std::lock_guard order(order_);
        const LastKnownData whileOffline;
        auto records = read();
        if constexpr (requires { records.has_value(); }) {
            return records ? hold<T>(std::move(*records)) : nullptr;
        } else {
            std::vector<std::shared_ptr<T>> objects;
            objects.reserve(records.size());
            for (auto& record : records)
                objects.push_back(hold<T>(std::move(record)));
            return Collection<T>(std::move(objects));
        }
    }

    /// Called when the program goes online or offline, since it then sees another state of the service.
    void renewAll();

    template <class T>
    void forget(std::string_view id) {
        const std::unique_lock lock(mutex_);
        std::get<Objects<T>>(objects_).erase(HString(id));
    }

private:
    Memory();
    void serviceChangedOnAnyThread(LocalServiceEvent& event) override;
    void follow(const LocalServiceEvent& event);
    /// Removes all objects, since the next user may not have the right to see them.
    void onSignOut(CloudFileStoreEvent&) override;
    /// Updates a folder and its content. When a folder is moved to another project, the service fires no
    /// events for its content.
    void renewWithContent(const HString& folderId);

    template <class T, class Record>
    std::shared_ptr<T> hold(Record record) {
        const std::unique_lock lock(mutex_);
        std::shared_ptr<T>& object = std::get<Objects<T>>(objects_)[record.id];
        if (object)
            object->renew(std::move(record));
        else
            object = std::make_shared<T>(std::move(record));
        return object;
    }

    std::recursive_mutex order_;
    template <class T>
    using Objects = std::unordered_map<HString, std::shared_ptr<T>>;
    mutable std::shared_mutex mutex_;
    std::tuple<Objects<Tenant>, Objects<Group>, Objects<Folder>, Objects<File>, Objects<User>> objects_;
};

}  // namespace Ks::CloudBrowser
