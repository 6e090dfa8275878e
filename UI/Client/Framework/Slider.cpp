#include "UI/Client/Framework/Slider.h"

#include "UI/Client/Styles/Theme.h"

#include <QtGui/QMouseEvent>
#include <QtGui/QPainter>

namespace Ku {

namespace {
constexpr int handleRadius = 7;
/// The space around the track for a handle with its focus ring.
constexpr int margin = handleRadius + 3;
}  // namespace

SliderRange SliderRange::between(double low, double high, int handleCount) {
    return {.minimum = low,
            .maximum = high,
            .handles = handleCount > 1 ? std::vector{low, high} : std::vector{low}};
}

SliderRange SliderRange::of(const std::vector<double>& values, int handleCount) {
    SliderRange range = values.empty() ? SliderRange() : between(values.front(), values.back(), handleCount);
    range.valueList = values;
    return range;
}

double SliderRange::nearest(int handle, double wanted) const {
    wanted = std::clamp(wanted, minimum, std::max(minimum, maximum));
    if (!valueList.empty())
        wanted = std::ranges::min(valueList, {}, [wanted](double value) { return std::abs(value - wanted); });
    else if (wholeNumbers)
        wanted = std::round(wanted);
    if (handles.size() < 2)
        return wanted;
    return handle == 0 ? std::min(wanted, handles[1]) : std::max(wanted, handles[0]);
}

double SliderRange::stepped(int handle, int steps) const {
    const double now = handles[std::size_t(handle)];
    if (!valueList.empty()) {
        const int index = int(std::ranges::lower_bound(valueList, now) - valueList.begin());
        return valueList[std::size_t(std::clamp(index + steps, 0, int(valueList.size()) - 1))];
    }
    return now + steps * (spinStep > 0 ? spinStep : wholeNumbers ? 1 : (maximum - minimum) / 100);
}

Slider::Slider() {
    setFocusPolicy(Qt::StrongFocus);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

void Slider::show(const SliderRange& range, const SliderControlAppearance& appearance) {
    const QSize before = sizeHint();
    range_ = range;
    appearance_ = appearance;
    active_ = std::min(active_, int(range_.handles.size()) - 1);
    if (sizeHint() != before)
        updateGeometry();
    update();
}

QSize Slider::sizeHint() const {
    const int texts = appearance_.showsValues ? appearance_.valueWidth * int(range_.handles.size()) : 0;
    return {std::max(appearance_.trackWidth, texts),
            2 * margin + (appearance_.showsValues ? fontMetrics().height() : 0)};
}

QPoint Slider::positionOf(double value) const {
    const double span = range_.maximum - range_.minimum;
    const double share = span > 0 ? std::clamp((value - range_.minimum) / span, 0.0, 1.0) : 0;
    return {margin + int(std::lround(share * (width() - 2 * margin))), margin};
}

double Slider::valueAt(int x) const {
    for (const SliderRange::Limit& limit : range_.limits) {
        if (std::abs(positionOf(limit.value).x() - x) <= limit.reach)
            return limit.value;
    }
    return range_.minimum +
           (range_.maximum - range_.minimum) * (x - margin) / std::max(1, width() - 2 * margin);
}

QString Slider::label(std::size_t handle) const {
    const int decimals = range_.wholeNumbers ? 0 : appearance_.decimals;
    const Ks::IString value = numberText(range_.handles[handle], range_.unit, decimals);
    return Ks::toQString(handle < range_.texts.size() ? range_.texts[handle] + L' ' + value : value);
}

void Slider::paintEvent(QPaintEvent*) {
    const Theme& theme = *Theme::get();
    const QColor accent = theme.color(isEnabled() ? "accent" : "disabled");
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const auto drawTrack = [&](double from, double to, const QColor& color) {
        painter.setPen(QPen(color, std::max(1, appearance_.trackHeight), Qt::SolidLine, Qt::RoundCap));
        painter.drawLine(positionOf(from), positionOf(to));
    };
    const auto drawMark = [&](double value, int height, const char* color) {
        painter.fillRect(QRect(positionOf(value) - QPoint(1, height), QSize(2, 2 * height)),
                         theme.color(color));
    };
    const std::vector<double>& handles = range_.handles;
    drawTrack(range_.minimum, range_.maximum, theme.color("line"));
    if (appearance_.fillsTrack)
        drawTrack(handles.size() > 1 ? handles.front() : range_.minimum, handles.back(), accent);
    for (const double value : appearance_.showsTicks ? range_.valueList : std::vector<double>())
        drawMark(value, 4, "edge");
    for (const SliderRange::Limit& limit : range_.limits)
        drawMark(limit.value, handleRadius, "warning");

    for (std::size_t i = 0; i < handles.size(); ++i) {
        const bool focused = hasFocus() && int(i) == active_;
        painter.setPen(QPen(accent, focused ? 4 : 2));
        painter.setBrush(theme.color("surface"));
        painter.drawEllipse(positionOf(handles[i]), handleRadius, handleRadius);
        painter.setPen(theme.color(isEnabled() ? "quiet" : "disabled"));
        if (appearance_.showsValues)
            painter.drawText(rect(), Qt::AlignBottom | (i == 0 ? Qt::AlignLeft : Qt::AlignRight), label(i));
    }
}

void Slider::moveTo(double value) {
    value = range_.nearest(active_, value);
    if (std::exchange(range_.handles[std::size_t(active_)], value) == value)
        return;
    hasMoved_ = true;
    update();
    Q_EMIT moved(active_, value);
}

void Slider::release() {
    if (std::exchange(hasMoved_, false))
        Q_EMIT released();
}

void Slider::mousePressEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton)
        return event->ignore();
    const double middle = (range_.handles.front() + range_.handles.back()) / 2;
    active_ = range_.handles.size() > 1 && valueAt(event->pos().x()) > middle;
    update();
    // Pressing the mouse button on a handle doesn't move it.
    if (std::abs(positionOf(range_.handles[std::size_t(active_)]).x() - event->pos().x()) > handleRadius)
        mouseMoveEvent(event);
}

void Slider::mouseMoveEvent(QMouseEvent* event) {
    if (!(event->buttons() & Qt::LeftButton))
        return;
    const double wanted = valueAt(event->pos().x());
    // If both handles are in the same place, the one that can move in this direction is moved.
    if (const auto& handles = range_.handles; !hasMoved_ && handles.front() == handles.back())
        active_ = handles.size() > 1 && wanted > handles.front();
    moveTo(wanted);
}

void Slider::keyPressEvent(QKeyEvent* event) {
    static const std::map<int, int> steps{{Qt::Key_Left, -1}, {Qt::Key_Down, -1},      {Qt::Key_Right, 1},
                                          {Qt::Key_Up, 1},    {Qt::Key_PageDown, -10}, {Qt::Key_PageUp, 10}};
    if (const auto step = steps.find(event->key()); step != steps.end())
        moveTo(range_.stepped(active_, step->second));
    else if (event->key() == Qt::Key_Home || event->key() == Qt::Key_End)
        moveTo(event->key() == Qt::Key_Home ? range_.minimum : range_.maximum);
    else
        return event->ignore();
    release();
}

void Slider::focusInEvent(QFocusEvent* event) {
    if (event->reason() == Qt::TabFocusReason || event->reason() == Qt::BacktabFocusReason)
        active_ = event->reason() == Qt::TabFocusReason ? 0 : int(range_.handles.size()) - 1;
    QWidget::focusInEvent(event);
}

/// The Tab key moves the focus from handle to handle, and only then to the next widget.
bool Slider::focusNextPrevChild(bool next) {
    const int wanted = active_ + (next ? 1 : -1);
    if (wanted < 0 || wanted >= int(range_.handles.size()))
        return QWidget::focusNextPrevChild(next);
    active_ = wanted;
    update();
    return true;
}

void RangeCommandFloatInput::value(int handle, double value) {
    range_.handles.at(std::size_t(handle)) = range_.nearest(handle, value);
    updated();
}

void RangeCommandFloatInput::limit(double low, double high) {
    if (low > high)
        return;
    range_.minimum = low, range_.maximum = high;
    for (double& handle : range_.handles)
        handle = std::clamp(handle, low, high);
    updated();
}

Ks::IString RangeCommandFloatInput::valueText() const {
    QStringList values;
    for (const double handle : range_.handles)
        values << QString::number(handle, 'g', QLocale::FloatingPointShortest);
    return values.join(' ').toStdWString();
}

bool RangeCommandFloatInput::valueFromText(const Ks::IString& text) {
    const QStringList words = Ks::toQString(text).split(' ', Qt::SkipEmptyParts);
    SliderRange wanted = range_;
    bool ok = std::size_t(words.size()) == wanted.handles.size();
    for (int i = 0; ok && i < words.size(); ++i)
        wanted.handles[std::size_t(i)] = words[i].toDouble(&ok);
    for (int i = 0; ok && i < words.size(); ++i)
        ok = wanted.nearest(i, wanted.handles[std::size_t(i)]) == wanted.handles[std::size_t(i)];
    if (ok)
        range(wanted), fireChanged(CommandInputEvent::byProgram);
    return ok;
}

}  // namespace Ku
