#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"

namespace Ku::Commands {

/// Capture Image ran with "GetImageDataOnly" and "SendBase64Image": a page waits for the picture.
class SnapshotEvent : public Ks::Event {
public:
    static constexpr char pageEvent[] = "captureThumbnail";
    explicit SnapshotEvent(Ks::HString payload) : payload(std::move(payload)) {}
    /// JSON with "imageData", a data URL, and "localFilePath". The file belongs to the receiver.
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
