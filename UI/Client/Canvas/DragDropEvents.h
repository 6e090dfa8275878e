#pragma once

#include "Platform/Base/Event.h"

class QMimeData;
class QObject;
class QWidget;

namespace Ku {

/// Something is dragged over a canvas, or dropped on it.
class DragDropEvent : public Ks::Event {
public:
    DragDropEvent(const QObject* source, const QMimeData* mimeData) : source(source), mimeData(mimeData) {}
    /// Null for drags from other programs.
    const QObject* source;
    const QMimeData* mimeData;
    /// Set by a site that accepts the data.
    bool permitted = false;
};

class DragDropEventSite : public Ks::EventSite {
public:
    /// Also called when the drag enters the canvas.
    virtual void dragMove(DragDropEvent&) = 0;
    virtual void drop(DragDropEvent&) = 0;
};

class DragDropEventSource : public Ks::EventSource<DragDropEventSite> {
public:
    static DragDropEventSource* get();
    /// Fires events for drags over this widget.
    void watch(QWidget* canvas);

private:
    class Filter;
};

}  // namespace Ku
