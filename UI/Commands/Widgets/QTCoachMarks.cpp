/*
 * Leads the user through a tour of bubbles that point at places in a window, one at a time.
 * addCoachMark builds a hidden widget for each step and connects the signals of its bubble;
 * showCoachMarks then tells each bubble the number of steps, so all steps have to be added before.
 * goTo swaps the visible step and cuts the container, which covers the whole window, down to that
 * step's shape. The buttons, Esc and a resized window all end the tour through `close_clicked`, so
 * that the callback of the step runs.
 */
#include "UI/Commands/Widgets/QTCoachMarks.h"

#include "Platform/Base/Resource.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Styles/QTStyleSheetMgr.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <QtCore/QPropertyAnimation>
#include <QtGui/QMoveEvent>
#include <QtGui/QPainter>
#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>

namespace Ku {

using Commands::localizedQString;
using Step = CoachMarkStep;

namespace {

constexpr int targetRadius = 9;
/// The space beside a step's bubble, in which the circles on the target are drawn.
constexpr int arrowZone = 24;
// Both the length of the arrow and half the width of its base.
constexpr int arrowSize = 6;

/// The direction from the target to the bubble, as a step of one pixel.
QPoint inward(Step::Direction direction) {
    // Indexed by the enum's value, so the order has to match Step::Direction. A direction names
    // the side of the step on which the target lies: for `top`, the way to the bubble is down, (0,
    // 1).
    static constexpr QPoint steps[] = {{0, 1}, {1, 0}, {-1, 0}, {0, -1}};
    return steps[direction];
}

QMargins marginOn(Step::Direction side, int size) {
    return {side == Step::left ? size : 0, side == Step::top ? size : 0, side == Step::right ? size : 0,
            side == Step::bottom ? size : 0};
}

// The table has to follow the order of Step::Corner; its last two entries are the middles of the
// right and the bottom edge. For a target at (100, 50) of 40 x 20 pixels, they are (139, 59) and
// (120, 69), as QRect's right and bottom are one less than position plus size.
QPoint pointOf(const QRect& target, Step::Corner corner) {
    const QPoint points[] = {target.topLeft(),
                             target.topRight(),
                             target.bottomLeft(),
                             target.bottomRight(),
                             target.bottomRight() - QPoint(0, target.height() / 2),
                             target.bottomLeft() + QPoint(target.width() / 2, 0)};
    return points[corner];
}

/// The point at the edge of a step's widget from which the places of the target and the arrow are computed.
QPoint anchorOf(const Step& step) {
    return step.offset + QPoint(step.direction == Step::right ? step.size.width() : 0,
                                step.direction == Step::bottom ? step.size.height() : 0);
}

QLabel* plainLabel(const char* name, const QString& text) {
    auto* label = new QLabel(text);
    label->setObjectName(name);
    label->setTextFormat(Qt::PlainText);
    return label;
}

}  // namespace

/// The bubble with its texts and buttons.
class QTCMMessage : public QWidget {
    Q_OBJECT
public:
    /// `tip` is the end of the arrow in the bubble's coordinates.
    QTCMMessage(const Step& step, QPoint tip, int index, QWidget* parent)
        : QWidget(parent), index_(index), stepLabel_(plainLabel("step", {})) {
        setObjectName("QTCMMessage");
        // The base lies one pixel inside the frame, so that no gap shows. With the target at the
        // left and the tip at (0, 40), the arrow is (0, 40), (7, 34), (7, 46), and the frame
        // starts at x = 6.
        const QPoint base = tip + inward(step.direction) * (arrowSize + 1);
        const QPoint across = inward(step.direction).transposed() * arrowSize;
        arrow = QPolygon({tip, base - across, base + across});

        auto* container = new QFrame(this);
        container->setObjectName("container");
        // The frame gets what the circles and the arrow leave: with the target at the left, a step
        // 300 pixels wide has 300 - 24 - 6 = 270 for it.
        container->resize(step.size.shrunkBy(marginOn(step.direction, arrowZone + arrowSize)));
        container->move(step.direction == Step::left ? arrowSize : 0,
                        step.direction == Step::top ? arrowSize : 0);
        body = container->geometry();

        auto* content = plainLabel("content", step.content);
        content->setWordWrap(true);
        content->setAlignment(Qt::AlignTop);
        auto* rows = new QVBoxLayout(container);
        rows->addLayout(titleRow(step.title));
        rows->addWidget(content, 1);
        rows->addLayout(buttonRow(step.actions));
    }

    // Called when the tour starts, since the number of steps isn't known while they are built. Of
    // three steps, the one with index 2 is the last and says "Done"; a single step says "Got It"
    // and shows no count.
    void setCount(int count) {
        isLast_ = index_ + 1 == count;
        stepLabel_->setVisible(count > 1);
        stepLabel_->setText(localizedQString("CoachMarkStepBtn", "step %1 of %2").arg(index_ + 1).arg(count));
        if (next_ && isLast_)
            next_->setText(count == 1 ? localizedQString("CoachMarkGotItBtn", "Got It")
                                      : localizedQString("CoachMarkDoneBtn", "Done"));
    }
    // A step with its own actions has no Next button, but then "action0" exists.
    void takeFocus() { (next_ ? next_ : findChild<QPushButton*>("action0"))->setFocus(); }

    QPolygon arrow;
    QRect body;

Q_SIGNALS:
    void next_clicked(int index);
    void previous_clicked(int index);
    void close_clicked();

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(Qt::NoPen);
        painter.setBrush(Theme::get()->color("accent"));
        painter.drawPolygon(arrow);
    }

private:
    template <class Slot>
    QPushButton* addButton(QLayout* row, const QString& name, const QString& text, Slot slot) {
        auto* button = new QPushButton(text);
        button->setObjectName(name);
        row->addWidget(button);
        connect(button, &QPushButton::clicked, this, slot);
        return button;
    }

    QLayout* titleRow(const QString& title) {
        auto* row = new QHBoxLayout;
        row->addWidget(plainLabel("titleLable", title), 1);
        const QIcon cross = Icons::of(Commands::Resources::CoachMarkCloseCross());
        auto* close = addButton(row, "closeButton", cross.isNull() ? "x" : "", &QTCMMessage::close_clicked);
        close->setIcon(cross);
        close->setAccessibleName(localizedQString("NMClose", "Close"));
        return row;
    }

    QLayout* buttonRow(const std::vector<CoachMarkAction>& actions) {
        auto* row = new QHBoxLayout;
        row->addWidget(stepLabel_);
        row->addStretch();
        for (std::size_t i = 0; i < actions.size(); ++i) {
            addButton(row, "action" + QString::number(i), actions[i].text, [this, run = actions[i].callback] {
                // Closes the tour first. The marks are deleted later by the event loop, so `run`
                // still exists when it is called.
                Q_EMIT close_clicked();
                if (run)
                    run();
            });
        }
        if (!actions.empty())
            return row;
        auto* previous =
            addButton(row, "previousButton", localizedQString("CoachMarkPreviousBtn", "Previous"),
                      [this] { Q_EMIT previous_clicked(index_ - 1); });
        if (index_ == 0)
            previous->hide();
        // `isLast_` is read at the click, because setCount sets it after this button is made.
        next_ = addButton(row, "nextButton", localizedQString("CoachMarkNextBtn", "Next"),
                          [this] { Q_EMIT isLast_ ? close_clicked() : next_clicked(index_ + 1); });
        return row;
    }

    const int index_;
    QLabel* const stepLabel_;
    QPushButton* next_ = nullptr;
    bool isLast_ = false;
};

/// One step: circles on its target, and a bubble that unfolds beside them.
class QTCoachMark : public QWidget {
public:
    QTCoachMark(const Step& step, int index, QWidget* container)
        : QWidget(container),
          target_(anchorOf(step) + inward(step.direction) * targetRadius),
          open_(QRect({}, step.size) - marginOn(step.direction, arrowZone)),
          message(new QTCMMessage(step, anchorOf(step) + inward(step.direction) * arrowZone - open_.topLeft(),
                                  index, this)),
          unfolding_(message, "geometry") {
        setObjectName("coachMark");
        setAttribute(Qt::WA_DeleteOnClose);
        const Ks::Resource* style = step.style ? step.style : Commands::Resources::CoachMarkStyle();
        setStyleSheet(QTStyleSheetMgr::compile(style->asHString(), "QTCoachMarkStyleID"));
        setFixedSize(step.size);
        // Converts the target's point from screen coordinates and moves the widget so that
        // `target_` lies on it.
        move(container->mapFromGlobal(pointOf(step.target, step.corner)) - target_);

        // The bubble unfolds from the side with the arrow.
        static constexpr Step::Direction opposite[] = {Step::bottom, Step::right, Step::left, Step::top};
        // The start rectangle has no depth: with the target at the left, a bubble 276 pixels wide
        // loses all 276 at its right side, so it grows from the arrow's edge.
        const int depth = inward(step.direction).x() ? open_.width() : open_.height();
        unfolding_.setStartValue(open_ - marginOn(opposite[step.direction], depth));
        unfolding_.setEndValue(open_);
        unfolding_.setDuration(250);
        // Otherwise, showing the container would show all steps at once.
        hide();
    }

    void unfold() {
        show();
        unfolding_.start();
        message->takeFocus();
    }

    /// The region of the container that the step covers.
    QRegion shape() const {
        // A rectangle without size grows to 18 x 18 pixels around the target. The bubble counts at
        // its final place, so the mask already fits while it unfolds.
        constexpr QMargins radius(targetRadius, targetRadius, targetRadius, targetRadius);
        const QRegion circles(QRect(target_, QSize(0, 0)) + radius, QRegion::Ellipse);
        const QRegion bubble = QRegion(message->body) + QRegion(message->arrow);
        return (circles + bubble.translated(open_.topLeft())).translated(pos());
    }

protected:
    void paintEvent(QPaintEvent*) override {
        static constexpr std::pair<float, QColor> circles[] = {
            {1.0F, {253, 208, 133}}, {0.666F, {252, 162, 44}}, {0.333F, {251, 72, 35}}};
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(Qt::NoPen);
        // Goes from large to small, with radii of about 9, 6 and 3, since a later circle covers
        // the middle of an earlier one.
        for (const auto& [part, color] : circles) {
            painter.setBrush(color);
            painter.drawEllipse(QPointF(target_), targetRadius * part, targetRadius * part);
        }
    }

private:
    const QPoint target_;
    const QRect open_;

public:
    // Members are initialized in the order of their declaration: the message needs `open_`, and
    // the animation needs the message.
    QTCMMessage* const message;

private:
    QPropertyAnimation unfolding_;
};

QTCoachMarkContainer::QTCoachMarkContainer(QWidget* parent)
    : QDialog(parent, Qt::SplashScreen | Qt::FramelessWindowHint | Qt::NoDropShadowWindowHint) {
    setObjectName("coachMarks");
    setAttribute(Qt::WA_TranslucentBackground);
    if (!parent)
        return;
    // As large as the window, since bubbles may be larger than the panel that they explain.
    setGeometry(parent->window()->geometry());
    parent->window()->installEventFilter(this);
}

void QTCoachMarkContainer::addCoachMark(CoachMarkStep step) {
    marks_.append(new QTCoachMark(step, int(marks_.size()), this));
    const QTCMMessage* message = marks_.last()->message;
    connect(message, &QTCMMessage::next_clicked, this, &QTCoachMarkContainer::nextClicked);
    connect(message, &QTCMMessage::previous_clicked, this, &QTCoachMarkContainer::previousClicked);
    connect(message, &QTCMMessage::close_clicked, this, [this, onClose = std::move(step.onClose)] {
        closeAllCoachMarks();
        if (onClose)
            onClose();
    });
}

void QTCoachMarkContainer::showCoachMarks(bool modal) {
    if (marks_.isEmpty())
        return;
    for (const QTCoachMark* mark : marks_)
        mark->message->setCount(int(marks_.size()));
    goTo(0);
    if (modal)
        DialogScript::get()->run(*this);
    else
        show();
}

// An index outside the tour changes nothing. `current_` is negative while no step is shown.
void QTCoachMarkContainer::goTo(int index) {
    if (index < 0 || index >= marks_.size())
        return;
    if (current_ >= 0)
        marks_[current_]->hide();
    current_ = index;
    marks_[current_]->unfold();
    // Without the mask, the rest of this window would be black on desktops without translucent windows.
    setMask(marks_[current_]->shape());
}

void QTCoachMarkContainer::closeAllCoachMarks() {
    // The list is emptied before the marks close, and closing deletes them because of
    // WA_DeleteOnClose.
    for (QTCoachMark* mark : std::exchange(marks_, {}))
        mark->close();
    current_ = -1;
    accept();
}

// Emitting the signal runs the step's onClose and ends the dialog with accept. The plain rejection
// remains for a container without a current step.
void QTCoachMarkContainer::reject() {
    if (current_ >= 0)
        Q_EMIT marks_[current_]->message->close_clicked();
    else
        QDialog::reject();
}

bool QTCoachMarkContainer::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() == QEvent::Move) {
        const auto* moved = static_cast<QMoveEvent*>(event);
        // Follows the window by the same distance: its move from (100, 100) to (110, 95) shifts
        // this one by (10, -5).
        move(pos() + moved->pos() - moved->oldPos());
    } else if (event->type() == QEvent::Resize && isVisible()) {
        // Ends the tour, since the targets of its hints have moved.
        reject();
    }
    return QDialog::eventFilter(watched, event);
}

}  // namespace Ku

#include "QTCoachMarks.moc"
