#pragma once

#include "Platform/Base/Geometry.h"

#include <QtWidgets/QDialog>

#include <optional>

class QLayout;

namespace Ku {

/// Base of the application's dialogs: a frame of our own that can be moved and resized, over the window it
/// belongs to. Build the widgets, then call `setupUI` once.
class QTFrameWindow : public QDialog {
    Q_OBJECT
public:
    enum Aligment { free = 0, overPointer = 1, centered = 2 };

    explicit QTFrameWindow(QWidget* parent = nullptr);

    /// Finishes a dialog whose widgets exist, or lets `setupControls` make them, and connects the slots that
    /// are named after them (`on_okButton_clicked`). Further calls do nothing, so that no slot is called
    /// twice.
    void setupUI();
    /// Shows the dialog and waits. 0: cancelled or closed.
    int doModal();

    void setAligment(int aligment) { aligment_ = Aligment(aligment); }
    void setAligment(Aligment aligment) { aligment_ = aligment; }
    /// Where the dialog opens, in screen coordinates; goes before the alignment.
    void setPosition(const Ks::Point2& position);
    /// Resizing changes the width only.
    void keepHeight(bool value);

protected:
    virtual void setupControls(QLayout* layout, const Ks::Size2& size);
    virtual void changeControlsSize(const Ks::Size2&) {}
    /// The widget that gets the keyboard first.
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
    /// Where the mouse was pressed, until it is released or a drag begins.
    std::optional<QPoint> pressed_;
    bool ready_ = false;
    bool placed_ = false;
    /// Where it was put, until the window manager has told where it is.
    std::optional<QPoint> place_;
    /// How often it still leaves the corner, where a window manager may insist on having it.
    int corrections_ = 4;
    bool isSettled_ = false;
    bool keepHeight_ = false;
};

}  // namespace Ku
