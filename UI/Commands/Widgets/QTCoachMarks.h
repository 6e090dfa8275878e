#pragma once

#include <QtWidgets/QDialog>

#include <functional>
#include <vector>

namespace Ks {
class Resource;
}

namespace Ku {

class QTCoachMark;

/// A button of a step. It ends the tour and then calls its function.
struct CoachMarkAction {
    QString text;
    std::function<void()> callback;
};

/// One hint: a bubble whose arrow points at something on the screen.
struct CoachMarkStep {
    /// The side of the bubble on which the arrow and the target are.
    enum Direction { top = 0, left = 1, right = 2, bottom = 3 };
    enum Corner { topLeft = 0, topRight = 1, bottomLeft = 2, bottomRight = 3, rightEdge = 4, bottomEdge = 5 };

    /// In screen coordinates.
    QRect target;
    QString title;
    QString content;
    /// The size of the bubble with its arrow and the space for the circles on the target.
    QSize size;
    /// The position of the arrow along its side of the bubble: `x` at the top or bottom, `y` at the left or
    /// right. The other coordinate is 0.
    QPoint offset;
    Direction direction = top;
    /// The point of the target that circles mark: a corner, or the middle of an edge.
    Corner corner = bottomEdge;
    /// If there are none, the step has the buttons Previous and Next.
    std::vector<CoachMarkAction> actions;
    /// Called when the tour ends in this step, before the callback of an action.
    std::function<void()> onClose;
    /// Replaces the usual style sheet.
    const Ks::Resource* style = nullptr;
};

/// A tour of hints over the window of its parent. Only the current step is visible.
class QTCoachMarkContainer : public QDialog {
    Q_OBJECT
public:
    explicit QTCoachMarkContainer(QWidget* parent);

    void addCoachMark(CoachMarkStep step);
    /// Does nothing without steps.
    void showCoachMarks(bool modal);

public Q_SLOTS:
    void closeAllCoachMarks();
    void nextClicked(int index) { goTo(index); }
    void previousClicked(int index) { goTo(index); }
    /// Escape ends the tour, as the close button does.
    void reject() override;

protected:
    /// Moves with the window, and ends the tour when the window's size changes.
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void goTo(int index);

    QList<QTCoachMark*> marks_;
    int current_ = -1;
};

}  // namespace Ku
