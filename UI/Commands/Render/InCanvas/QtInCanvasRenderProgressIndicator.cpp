/*
 * Paints the progress bar with its quality marks, time and iteration badges, and lets the user
 * drag a handle to choose the quality limit. Handle positions are pixels from the bar's left end:
 * up to barLength_ they stand for a limit from 0 to 1, and the stretch beyond it up to
 * barAreaWidth_ selects infinite mode. Dragging changes only the picture; releasing snaps the
 * handle and emits the signals. A timer moves a sheen along the bar while it runs in an endless
 * state.
 */
#include "UI/Commands/Render/InCanvas/QtInCanvasRenderProgressIndicator.h"

#include "UI/Client/Styles/Theme.h"
#include "UI/Commands/Support/Localized.h"

#include <QtGui/QMouseEvent>
#include <QtGui/QPainter>

namespace Ku::Commands {

namespace {

/// The position of the bar, and the distance at which a mark catches the handle.
constexpr int barLeft = 4, barTop = 27, snap = 10;
constexpr int sheenWidth = 30;

QColor color(const char* name) {
    return Theme::get()->color(name);
}

/// Paints a badge and returns its right end.
int paintBadge(QPainter& painter, int left, int top, const QString& text) {
    // The 8 extra pixels leave 4 on each side of the text.
    const QRect badge(left, top, painter.fontMetrics().horizontalAdvance(text) + 8, 21);
    painter.setPen(Qt::NoPen);
    painter.setBrush(color("raised"));
    painter.drawRoundedRect(badge, 5, 5);
    painter.setPen(color("text"));
    painter.drawText(badge, Qt::AlignCenter, text);
    return badge.right();
}

}  // namespace

QtInCanvasRenderProgressIndicator::QtInCanvasRenderProgressIndicator(QWidget* parent, float qualityLimit)
    : QWidget(parent),
      excellent_(localizedQString("ExcellentQualityText", "Excellent")),
      final_(localizedQString("FinalQualityText", "Final")),
      endless_(localizedQString("InfiniteQualityText", "Infinite")) {
    setObjectName("RenderProgressIndicator");
    // Applies the style now, so that the labels are measured in their final font. The object name
    // is set first because style rules may select by it.
    ensurePolished();
    // The marks have a distance of 60 pixels, or more if their labels need it.
    const auto half = [this](const QString& text) { return fontMetrics().horizontalAdvance(text) / 2; };
    // The 16 covers the 8 pixels of badge padding and a gap of 8. If 90 pixels are needed, the
    // scale is 1.51, giving 453 and 362, so the marks are 91 apart. The extra 0.01 makes up for
    // what the conversion to int cuts off.
    if (const int needed = half(final_) + std::max(half(excellent_), half(endless_)) + 16; needed > 60) {
        const float scale = float(needed) / 60 + 0.01f;
        barAreaWidth_ = int(scale * 300);
        barLength_ = int(scale * 240);
    }
    // Without tracking, move events come only while a button is held, and hovering would go
    // unnoticed.
    setMouseTracking(true);
    setMinimumSize(barAreaWidth_ + 12 + half(endless_), 81);
    // With a bar length of 240, a limit of 0.75 puts the handle at 180. Infinite mode cannot be
    // expressed this way and is set by setInfiniteMode().
    handle_ = int(std::clamp(qualityLimit, 0.0f, 1.0f) * float(barLength_));
    timer_.setInterval(100);
    connect(&timer_, &QTimer::timeout, this, &QtInCanvasRenderProgressIndicator::advanceSheen);
}

// Emits no signal, since it takes over a setting and does not change one. Setting infinite_ here
// lets the next release tell whether the mode really changed.
void QtInCanvasRenderProgressIndicator::setInfiniteMode() {
    handle_ = barAreaWidth_;
    infinite_ = true;
    progress_ = 1;
    changed();
}

/// The timer only runs while the bar is animated, so that a paused picture needs no processor time.
void QtInCanvasRenderProgressIndicator::changed() {
    // An active timer is left alone, because starting it again would restart its interval and
    // delay the sheen.
    if (!running_ || !isEndless())
        timer_.stop();
    else if (!timer_.isActive())
        timer_.start();
    update();
}

// With a width of 300 the sheen moves 6 pixels per tick and returns to the start on reaching 270,
// before its 30 pixels would pass the bar's end.
void QtInCanvasRenderProgressIndicator::advanceSheen() {
    sheen_ += barAreaWidth_ / 50;
    if (sheen_ + sheenWidth >= barAreaWidth_)
        sheen_ = 0;
    update();
}

// A drag must begin on the handle; a click elsewhere on the bar does not move it. An indeterminate
// bar has no handle to catch.
void QtInCanvasRenderProgressIndicator::mousePressEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton && !indeterminate_ && handleRect().contains(event->pos()))
        set(dragged_, true);
}

void QtInCanvasRenderProgressIndicator::mouseMoveEvent(QMouseEvent* event) {
    if (dragged_)
        set(handle_, std::clamp(event->pos().x() - barLeft, 0, barAreaWidth_));
    set(hovered_, !indeterminate_ && handleRect().contains(event->pos()));
    setCursor(hovered_ ? Qt::PointingHandCursor : Qt::ArrowCursor);
}

// With a bar length of 240 and a width of 300, a handle at 251 or more jumps to 300, and one from
// 230 to 250 settles on 240. None is left between the two, so being past barLength_ is enough to
// mean infinite.
void QtInCanvasRenderProgressIndicator::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton)
        return;
    if (handle_ > barLength_ + snap)
        handle_ = barAreaWidth_;
    else if (handle_ >= barLength_ - snap)
        handle_ = barLength_;
    else if (std::abs(handle_ - excellentMark()) <= snap)
        handle_ = excellentMark();
    dragged_ = false;
    // In infinite mode the quotient exceeds 1, for example 300 / 240 = 1.25, and is capped. The
    // limit goes out on each left release and before the mode, an order the controller relies on
    // when infinite mode is left.
    Q_EMIT qualityLimitchanged(std::min(1.0f, float(handle_) / float(barLength_)));
    if (const bool infinite = handle_ > barLength_; std::exchange(infinite_, infinite) != infinite)
        Q_EMIT renderModeChanged(infinite);
    changed();
}

void QtInCanvasRenderProgressIndicator::paintMarks(QPainter& painter) const {
    const auto paintLabel = [&](const QString& text, int mark) {
        // The badge is 8 wider than its text, so starting half a text width before the mark
        // centres it 4 to the right, which is exactly barLeft.
        paintBadge(painter, mark - painter.fontMetrics().horizontalAdvance(text) / 2, 1, text);
    };
    paintLabel(excellent_, excellentMark());
    paintLabel(final_, barLength_);
    QFont font = painter.font();
    // Uses the same threshold as the release, so the label shows during a drag what letting go
    // would choose.
    font.setBold(handle_ > barLength_ + snap);
    painter.setFont(font);
    paintLabel(endless_, barAreaWidth_);
    painter.setFont(this->font());

    painter.setPen(color(dragged_ || hovered_ ? "accent" : "text"));
    painter.setBrush(color(dragged_ ? "accent" : hovered_ ? "selected" : "raised"));
    painter.drawPolygon(QPolygonF({{0, 10}, {4.5, 0}, {9, 10}}).translated(handle_, 34));
}

// Later layers cover earlier ones: the track, the filled part, the ticks, then the sheen. A tick
// of height 2 ends at the bar's top edge, while one of height 8 crosses the bar.
void QtInCanvasRenderProgressIndicator::paintBar(QPainter& painter) const {
    const auto tick = [&](int place, int height) {
        painter.fillRect(barLeft + place, 25, 1, height, color("text"));
    };
    painter.fillRect(barLeft, barTop, barLength_, 4, color("edge"));
    painter.fillRect(barLeft + barLength_, barTop + 1, barAreaWidth_ - barLength_, 2, color("edge"));
    if (isEndless())
        painter.fillRect(barLeft, barTop, barAreaWidth_, 4, color("good"));
    else
        painter.fillRect(barLeft, barTop, int(float(barLength_) * progress_), 4, color("accent"));
    tick(0, 8);
    tick(barAreaWidth_, 8);
    if (!indeterminate_) {
        tick(excellentMark(), 2);
        tick(barLength_, isEndless() ? 2 : 8);
    }
    // The timer's state alone decides whether the sheen is drawn, so it vanishes when changed()
    // stops the timer.
    if (!timer_.isActive())
        return;
    const QRect sheen(barLeft + sheen_, barTop, sheenWidth, 4);
    QLinearGradient glow(sheen.topLeft(), sheen.topRight());
    glow.setStops(
        {{0, QColor(255, 255, 255, 0)}, {0.5, QColor(255, 255, 255, 200)}, {1, QColor(255, 255, 255, 0)}});
    painter.fillRect(sheen, glow);
}

void QtInCanvasRenderProgressIndicator::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    if (!indeterminate_)
        paintMarks(painter);
    paintBar(painter);
    const int timeEnd =
        paintBadge(painter, 0, 49,
                   localizedQString("ElapsedTimeText", "Elapsed time") + ": " + QString::number(seconds_) +
                       " " + localizedQString("SecondText", "sec"));
    // Starts at the excellent mark unless a long time badge reaches further: one ending at 200
    // pushes it to at least 204.
    paintBadge(
        painter, std::max(excellentMark(), timeEnd + 4), 49,
        localizedQString("IterationNumberTxt", "Iteration number") + ": " + QString::number(iterations_));
}

}  // namespace Ku::Commands
