#pragma once

#include "Platform/Base/Json.h"
#include "UI/Client/Canvas/DragDropEvents.h"

#include <QtGui/QPixmap>

namespace Ku::Commands {

/// Drags a design out of the data panel, and inserts it into the one on the canvas where it is dropped.
class DashboardDragDropEventSite : public DragDropEventSite {
public:
    /// Its data is {"extUrn" or "downloadPath", "projectId"}.
    static constexpr char mimeType[] = "application/veltra-dashboard-mime";
    static DashboardDragDropEventSite* get();

    /// What a drag of this file carries. Empty for an unknown file.
    static Ks::JSONNode payloadOf(const Ks::HString& fileId);
    /// Returns when the drag has ended. `thumbnail` is the web address of a PNG picture, or its Base64.
    void startDrag(const QString& thumbnail, const QString& payload);
    /// What hangs on the mouse meanwhile.
    static QPixmap picture(const QString& thumbnail);

    void dragMove(DragDropEvent& event) override;
    void drop(DragDropEvent& event) override;

private:
    DashboardDragDropEventSite();
    static bool handleDrop(const Ks::JSONNode& payload);

    bool dragInProgress = false;
};

}  // namespace Ku::Commands
