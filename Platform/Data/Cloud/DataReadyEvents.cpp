#include "Platform/Data/Cloud/DataReadyEvents.h"

#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Service/LocalService.h"

namespace Ks {

namespace {

/// Fires `DataReadyEvent` as soon as a file is uploaded, since the service doesn't process it any further.
class UploadWatcher : public CloudFileStoreEventSite {
public:
    UploadWatcher() { CloudFileStoreEventSource::get()->subscribe(this); }
    void fileUploaded(CloudFileStoreEvent& upload) override {
        const HString lineage = ToHString(upload.getLineageUri());
        DataReadyEvent event(lineage,
                             ToIString(LocalService::get()->item(lineage).value_or(Store::Item()).name));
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
