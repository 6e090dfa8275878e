#pragma once

#include <QtCore/QTimer>
#include <QtWidgets/QWidget>

namespace Ku::Commands {

/// Shows the progress of a ray-traced picture. Its handle sets the quality at which rendering stops.
class QtInCanvasRenderProgressIndicator : public QWidget {
    Q_OBJECT
public:
    QtInCanvasRenderProgressIndicator(QWidget* parent, float qualityLimit);

    void setRunning(bool running) { set(running_, running); }
    void setElapsedTime(int seconds) { set(seconds_, seconds); }
    void setIterationCount(int count) { set(iterations_, count); }
    void setProgress(float progress) { set(progress_, std::clamp(progress, 0.0f, 1.0f)); }
    /// With an indeterminate progress, the bar is full and has no handle.
    void setIndeterminate(bool indeterminate) { set(indeterminate_, indeterminate); }
    void setInfiniteMode();

Q_SIGNALS:
    void qualityLimitchanged(float qualityLimit);
    void renderModeChanged(bool infiniteMode);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void leaveEvent(QEvent*) override { set(hovered_, false); }
    void paintEvent(QPaintEvent*) override;

private:
    template <class T>
    void set(T& member, T value) {
        if (std::exchange(member, value) != value)
            changed();
    }
    void changed();
    void advanceSheen();
    QRect handleRect() const { return {handle_ - 3, 28, 15, 16}; }
    int excellentMark() const { return barLength_ / 4 * 3; }
    bool isEndless() const { return indeterminate_ || (infinite_ && progress_ >= 1); }
    void paintMarks(QPainter& painter) const;
    void paintBar(QPainter& painter) const;

    const QString excellent_, final_, endless_;
    /// The lengths of the bar in pixels, up to "Final" and up to "Infinite".
    int barLength_ = 240, barAreaWidth_ = 300;
    int handle_ = 0, sheen_ = 0, seconds_ = 0, iterations_ = 0;
    float progress_ = 0;
    bool hovered_ = false, dragged_ = false, infinite_ = false, indeterminate_ = false, running_ = false;
    QTimer timer_;
};

}  // namespace Ku::Commands
