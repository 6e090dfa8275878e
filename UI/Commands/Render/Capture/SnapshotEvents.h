#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"

namespace Ku::Commands {

/// Fired when Capture Image has created a picture for a page. For this, the command must be run with the
/// arguments "GetImageDataOnly" and "SendBase64Image".
class SnapshotEvent : public Ks::Event {
public:
    static constexpr char pageEvent[] = "captureThumbnail";
    explicit SnapshotEvent(Ks::HString payload) : payload(std::move(payload)) {}
    /// JSON with "imageData", a data URL, and "localFilePath". The file is deleted when the program ends.
    Ks::HString payload;
};

class SnapshotEventSite : public Ks::EventSite {
public:
    virtual void snapshotTaken(SnapshotEvent&) = 0;
};

class SnapshotEventSource : public Ks::EventSource<SnapshotEventSite> {
public:
    static SnapshotEventSource* get();
    void fireSnapshotTaken(SnapshotEvent& event) { fire(&SnapshotEventSite::snapshotTaken, event); }
};

}  // namespace Ku::Commands
