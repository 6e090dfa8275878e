#pragma once

#include "Platform/Base/Geometry.h"

#include <QtWidgets/QDialog>

#include <optional>

class QLayout;

namespace Ku {

/// The base class of the application's dialogs: a window with its own frame that can be moved and resized.
class QTFrameWindow : public QDialog {
    Q_OBJECT
public:
    enum Aligment { free = 0, overPointer = 1, centered = 2 };

    explicit QTFrameWindow(QWidget* parent = nullptr);

    /// Calls `setupControls` if the dialog has no widgets yet, and connects the slots that are named after
    /// widgets, such as `on_okButton_clicked`. Dialogs that need neither don't have to call it. Further calls
    /// do nothing, so that no slot is connected twice.
    void setupUI();
    /// Shows the dialog and waits. Returns 0 when it was cancelled or closed.
    int doModal();

    void setAligment(int aligment) { aligment_ = Aligment(aligment); }
    void setAligment(Aligment aligment) { aligment_ = aligment; }
    /// The position on the screen. It has priority over the alignment.
    void setPosition(const Ks::Point2& position);
    /// Allows changing the width only.
    void keepHeight(bool value);

protected:
    virtual void setupControls(QLayout* layout, const Ks::Size2& size);
    virtual void changeControlsSize(const Ks::Size2&) {}
    /// The widget that has the focus at first.
    virtual QWidget* getQWidget() { return nullptr; }

    bool focusNextPrevChild(bool next) override;
    void showEvent(QShowEvent* event) override;
    void moveEvent(QMoveEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    Qt::Edges edgesAt(const QPoint& position) const;
    void place();

    Aligment aligment_ = centered;
    /// Where the mouse button was pressed, until it is released or a drag begins.
    std::optional<QPoint> pressed_;
    bool ready_ = false;
    bool placed_ = false;
    /// The position that `place` has set, until the window manager reports another one.
    std::optional<QPoint> place_;
    /// How many times the dialog may still set its position again, when the window manager reports the corner
    /// of the screen instead.
    int corrections_ = 4;
    bool isSettled_ = false;
    bool keepHeight_ = false;
};

}  // namespace Ku
