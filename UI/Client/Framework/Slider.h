#pragma once

#include "UI/Client/Framework/CommandInputs.h"

#include <QtWidgets/QWidget>

namespace Ku {

/// A range of numbers with one or two handles. Lengths are in centimetres, angles in radians. The first
/// handle is never beyond the second.
struct SliderRange {
    /// A mark on the track. A handle that is dragged to within `reach` pixels moves onto it.
    struct Limit {
        double value, reach;
    };

    double minimum = 0, maximum = 1;
    std::vector<double> handles{0};
    /// If there are any, the handles can only have these values. They are in ascending order.
    std::vector<double> valueList;
    bool wholeNumbers = false;
    /// The step for arrow keys; 0 means 1 for whole numbers, else a hundredth of the range.
    double spinStep = 0;
    std::vector<Limit> limits;
    /// The texts before the values of the handles.
    std::vector<Ks::IString> texts;
    const Ks::Units::Unit* unit = nullptr;

    static SliderRange between(double low, double high, int handleCount);
    static SliderRange of(const std::vector<double>& values, int handleCount);

    /// The possible value of a handle that is nearest to `wanted`.
    double nearest(int handle, double wanted) const;
    double stepped(int handle, int steps) const;
};

/// Shows a range. The user can drag the handles or move them with the arrow keys.
class Slider : public QWidget {
    Q_OBJECT
public:
    Slider();
    void show(const SliderRange& range, const SliderControlAppearance& appearance);
    /// The position of a value in the widget.
    QPoint positionOf(double value) const;
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }

Q_SIGNALS:
    void moved(int handle, double value);
    /// The user has released a handle after moving it, or has moved it with a key.
    void released();

protected:
    void paintEvent(QPaintEvent*) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent*) override { release(); }
    void keyPressEvent(QKeyEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    bool focusNextPrevChild(bool next) override;

private:
    double valueAt(int x) const;
    void moveTo(double value);
    void release();
    QString label(std::size_t handle) const;

    SliderRange range_;
    SliderControlAppearance appearance_;
    int active_ = 0;
    bool hasMoved_ = false;
};

/// One number or two from a range, as a slider.
class RangeCommandFloatInput : public CommandInputBase {
    COMMAND_INPUT(RangeCommandFloatInput, CommandInputBase)
    const SliderRange& range() const { return range_; }
    void range(const SliderRange& range) { range_ = range, updated(); }

    double value(int handle) const { return range_.handles.at(std::size_t(handle)); }
    /// Sets the nearest value that the handle can have. Fires no event.
    void value(int handle, double value);
    bool checkValue(int handle, double value) const { return range_.nearest(handle, value) == value; }
    void setMin(double value) { limit(value, range_.maximum); }
    void setMax(double value) { limit(range_.minimum, value); }
    Ks::IString valueText() const override;
    bool valueFromText(const Ks::IString& text) override;

    /// If false, an event is fired only when the user releases the handle, and not while he moves it.
    bool notifyOnHandleMoved = true;

private:
    void limit(double low, double high);
    SliderRange range_;
};

}  // namespace Ku
