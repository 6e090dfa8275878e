#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"

namespace Ks::CloudBrowser {

class LocalCacheMonitorEvent : public Event {
public:
    explicit LocalCacheMonitorEvent(HString lineageUrn = {}) : lineageUrn(std::move(lineageUrn)) {}
    HString lineageUrn;
};

/// Receives changes of the set of files that can be opened offline.
class LocalCacheMonitorEventSite : public EventSite {
public:
    /// Also called when a cached file gets a newer version, or when its `keepOffline` changes.
    virtual void cacheFileAdded(LocalCacheMonitorEvent&) {}
    /// The last cached version of the design was removed.
    virtual void cacheFileRemoved(LocalCacheMonitorEvent&) {}
    /// The user's cache has been read.
    virtual void cacheScanned(LocalCacheMonitorEvent&) {}
};

class LocalCacheMonitorEventSource : public EventSource<LocalCacheMonitorEventSite> {
    using Site = LocalCacheMonitorEventSite;

public:
    static LocalCacheMonitorEventSource* get();
    void fireCacheFileAdded(LocalCacheMonitorEvent event) { fire(&Site::cacheFileAdded, event); }
    void fireCacheFileRemoved(LocalCacheMonitorEvent event) { fire(&Site::cacheFileRemoved, event); }
    void fireCacheScanned(LocalCacheMonitorEvent event) { fire(&Site::cacheScanned, event); }
};

}  // namespace Ks::CloudBrowser
