/*
 * An event filter on every watched canvas turns Qt's drag and drop events into a DragDropEvent,
 * which the one shared source fires to its sites; what they leave in `permitted` decides whether
 * Qt is told that the drag is accepted.
 */
#include "UI/Client/Canvas/DragDropEvents.h"

#include <QtGui/QDropEvent>
#include <QtWidgets/QWidget>

namespace Ku {

class DragDropEventSource::Filter : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject*, QEvent* event) override {
        const QEvent::Type type = event->type();
        if (type != QEvent::DragEnter && type != QEvent::DragMove && type != QEvent::Drop)
            return false;
        auto* const drag = static_cast<QDropEvent*>(event);
        DragDropEvent news(drag->source(), drag->mimeData());
        get()->fire(type == QEvent::Drop ? &DragDropEventSite::drop : &DragDropEventSite::dragMove, news);
        news.permitted ? drag->acceptProposedAction() : drag->ignore();
        return true;
    }
};

DragDropEventSource* DragDropEventSource::get() {
    static auto* instance = new DragDropEventSource;
    return instance;
}

void DragDropEventSource::watch(QWidget* canvas) {
    canvas->setAcceptDrops(true);
    // The canvas is the filter's parent, so Qt deletes the filter together with it.
    canvas->installEventFilter(new Filter(canvas));
}

}  // namespace Ku
