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
    /// Set by a site that would take it, or has taken it.
    bool permitted = false;
};

class DragDropEventSite : public Ks::EventSite {
public:
    /// Also when the drag enters.
    virtual void dragMove(DragDropEvent&) = 0;
    virtual void drop(DragDropEvent&) = 0;
};

class DragDropEventSource : public Ks::EventSource<DragDropEventSite> {
public:
    static DragDropEventSource* get();
    /// Passes on the drags over a widget.
    void watch(QWidget* canvas);

private:
    class Filter;
};

}  // namespace Ku
