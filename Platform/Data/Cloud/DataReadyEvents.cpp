#include "Platform/Data/Cloud/DataReadyEvents.h"

#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"

namespace Ks {

namespace {

/// Fires `DataReadyEvent` as soon as a file is uploaded, since the service doesn't process it any further.
class UploadWatcher : public CloudFileStoreEventSite {
public:
    UploadWatcher() { CloudFileStoreEventSource::get()->subscribe(this); }
    void fileUploaded(CloudFileStoreEvent& upload) override {
        const HString lineage = ToHString(upload.getLineageUri());
        const auto file = CloudBrowser::Browser::get()->getFileById(lineage);
        DataReadyEvent event(lineage, file ? ToIString(file->record()->name) : IString());
        DataReadyEventSource::get()->fireDataReady(event);
    }
};

}  // namespace

DataReadyEventSource* DataReadyEventSource::get() {
    static auto* instance = [] {
        static auto* watcher = new UploadWatcher;
        static_cast<void>(watcher);
        return new DataReadyEventSource;
    }();
    return instance;
}

}  // namespace Ks
