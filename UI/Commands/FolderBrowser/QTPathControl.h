#pragma once

#include "Platform/Data/Cloud/Objects.h"

#include <QtGui/QPixmap>
#include <QtWidgets/QFrame>

namespace Ku {

/// The line that shows where the user is: a project and the folders down to the current one. When it gets too
/// long, the middle turns into an ellipsis.
class QTPathControl : public QFrame {
    Q_OBJECT
public:
    explicit QTPathControl(QWidget* parent = nullptr);

    /// A height below 1 keeps the present one.
    void setAppearance(const QColor& background, const QColor& text, const QColor& border, int borderWidth,
                       int textMargin, int height);

    void setPathLabels(const QStringList& labels);
    void setPathLabel(const QString& label) { setPathLabels({label}); }
    using Folders = std::vector<std::shared_ptr<Ks::CloudBrowser::Folder>>;
    /// Folders, root first.
    void setPath(const Folders& path) { setPathWithProject(path, {}, false); }
    /// The root folder goes by the name of its project, unless it belongs to the samples.
    void setPathWithProject(const Folders& path, const Ks::HString& projectId, bool samples);

    /// The labels of the whole path.
    QStringList labels() const;

Q_SIGNALS:
    /// The position in the path of the item that the user clicked.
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
        /// Position in the path; -1 can't be clicked.
        int index = -1;
    };
    int totalWidth() const;
    int separatorWidth() const;
    /// Fits the path into the control.
    void elide();
    /// The shown item at a point, and where it begins.
    const PathItem* itemAt(const QPoint& point, int& left) const;

    PathItem ellipsisItem;
    std::vector<PathItem> allItems, shownItems;
    QPixmap separatorPixmap;
    /// What the ellipsis stands for.
    QString hiddenPathText;
    QColor backgroundColor, textColor, borderColor;
    int borderWidth = 0;
    int textMargin = 0;
    bool pressed = false;
    Ks::HString pathProjectId;
};

}  // namespace Ku
