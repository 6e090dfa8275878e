#pragma once

#include "Platform/Base/Json.h"
#include "UI/Client/Canvas/DragDropEvents.h"

#include <QtGui/QPixmap>

namespace Ku::Commands {

/// Drags a design from the data panel onto the canvas, which inserts it into the open design.
class DashboardDragDropEventSite : public DragDropEventSite {
public:
    /// The type of the drag's data, which is {"extUrn", "projectId"}, where "extUrn" is the file's id, or
    /// {"downloadPath"} for a file that isn't uploaded yet.
    static constexpr char mimeType[] = "application/veltra-dashboard-mime";
    static DashboardDragDropEventSite* get();

    /// Returns the data for a drag of this file. Empty if the file is unknown.
    static Ks::JSONNode payloadOf(const Ks::HString& fileId);
    /// Returns after the drag has ended. `thumbnail` is a PNG picture: its web address or its Base64.
    void startDrag(const QString& thumbnail, const QString& payload);
    /// The picture that follows the mouse during the drag.
    static QPixmap picture(const QString& thumbnail);

    void dragMove(DragDropEvent& event) override;
    void drop(DragDropEvent& event) override;

private:
    DashboardDragDropEventSite();
    /// `payloads` has the data of each dragged design in a line of its own.
    static bool handleDrop(const QByteArray& payloads);

    bool dragInProgress = false;
};

}  // namespace Ku::Commands
