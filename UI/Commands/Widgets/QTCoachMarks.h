#pragma once

#include <QtWidgets/QDialog>

#include <functional>
#include <vector>

namespace Ks {
class Resource;
}

namespace Ku {

class QTCoachMark;

/// A button of a step. It ends the tour, then runs its callback.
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
    /// Of the bubble together with its arrow.
    QSize size;
    /// Where the arrow is, from the top left corner of the step.
    QPoint offset;
    Direction direction = top;
    /// The point of the target that is marked.
    Corner corner = bottomEdge;
    /// Without any, the step has Previous and Next.
    std::vector<CoachMarkAction> actions;
    /// Runs when the tour is ended from this step.
    std::function<void()> onClose;
    /// Replaces the usual style sheet.
    const Ks::Resource* style = nullptr;
};

/// A tour of hints, laid over the window of its parent. Only the current step is shown.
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
    /// Escape ends the tour like its close button.
    void reject() override;

protected:
    /// Follows the window when it moves, and ends when its size changes.
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void goTo(int index);

    QList<QTCoachMark*> marks_;
    int current_ = -1;
};

}  // namespace Ku
