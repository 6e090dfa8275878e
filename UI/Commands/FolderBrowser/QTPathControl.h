#pragma once

#include "Platform/Data/Cloud/Objects.h"

#include <QtGui/QPixmap>
#include <QtWidgets/QFrame>

namespace Ku {

/// Shows the path of the current folder, beginning with the project. If the path is too long, an ellipsis
/// replaces its middle part.
class QTPathControl : public QFrame {
    Q_OBJECT
public:
    explicit QTPathControl(QWidget* parent = nullptr);

    /// If `height` is below 1, the height stays the same.
    void setAppearance(const QColor& background, const QColor& text, const QColor& border, int borderWidth,
                       int textMargin, int height);

    void setPathLabels(const QStringList& labels);
    void setPathLabel(const QString& label) { setPathLabels({label}); }
    using Folders = std::vector<std::shared_ptr<Ks::CloudBrowser::Folder>>;
    /// `path` begins with the root folder.
    void setPath(const Folders& path) { setPathWithProject(path, {}, false); }
    /// The root folder is shown with the name of its project, unless it belongs to the samples.
    void setPathWithProject(const Folders& path, const Ks::HString& projectId, bool samples);

    /// The labels of the whole path.
    QStringList labels() const;

Q_SIGNALS:
    /// The user has clicked an item. `idx` is its position in the path.
    void pathItemClicked(int idx);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    struct PathItem {
        QString text;
        int width = 0;
        int textOffset = 0;
        /// The position in the path. For the ellipsis, that of the last item that it replaces.
        int index = -1;
    };
    int totalWidth() const;
    int separatorWidth() const;
    /// Replaces items by an ellipsis until the path fits into the control, but never the first or last one.
    void elide();
    /// Returns the item at a point, and its left edge in `left`.
    const PathItem* itemAt(const QPoint& point, int& left) const;

    PathItem ellipsisItem;
    std::vector<PathItem> allItems, shownItems;
    QPixmap separatorPixmap;
    /// The text of the items that the ellipsis replaces.
    QString hiddenPathText;
    QColor backgroundColor, textColor, borderColor;
    int borderWidth = 0;
    int textMargin = 0;
    bool pressed = false;
    Ks::HString pathProjectId;
};

}  // namespace Ku
