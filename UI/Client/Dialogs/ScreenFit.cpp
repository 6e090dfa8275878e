/*
 * Shrinks dialogs that are too large for their screen and moves them back into its usable area. An
 * event filter on the application object reacts when a dialog is shown or resized, and signals
 * about changed or removed screens lead to the same work for all open dialogs after a delay. If
 * the layout needs more height than there is, the rows above the last row with buttons move into a
 * scroll area first, and then the size is limited. Shortly after a dialog was shown, its buttons
 * are checked, and those out of sight are logged.
 */
#include "Platform/Base/Log.h"

#include <QtCore/QCoreApplication>
#include <QtCore/QTimer>
#include <QtGui/QScreen>
#include <QtWidgets/QAbstractButton>
#include <QtWidgets/QApplication>
#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QDialog>
#include <QtWidgets/QScrollArea>
#include <QtWidgets/QStyle>

namespace Ku {

namespace {

/// The part of the screen that a dialog can use.
QRect roomFor(const QDialog& dialog) {
    const QRect room = dialog.screen()->availableGeometry();
    if (dialog.windowFlags() & Qt::FramelessWindowHint)
        return room;
    // The geometry of a dialog with a native frame excludes the title bar and the borders, so they
    // are taken off here. With a border of 4 and a title bar of 24, the room starts 28 lower and
    // ends 4 earlier at the other three sides.
    const int border = dialog.style()->pixelMetric(QStyle::PM_MdiSubWindowFrameWidth);
    return room.adjusted(border, dialog.style()->pixelMetric(QStyle::PM_TitleBarHeight) + border, -border,
                         -border);
}

// Looks at the item's widget and that widget's descendants, or goes recursively through a nested
// layout. A spacer has neither and gives false.
bool hasButton(QLayoutItem* item) {
    if (QWidget* const widget = item->widget())
        return qobject_cast<QAbstractButton*>(widget) || widget->findChild<QAbstractButton*>();
    for (int i = 0; item->layout() && i < item->layout()->count(); ++i) {
        if (hasButton(item->layout()->itemAt(i)))
            return true;
    }
    return false;
}

// Wrapped text needs more height in a narrow dialog, which the plain minimum size doesn't tell. So
// the larger of both heights counts.
int leastHeight(QLayout& layout, int width) {
    return std::max(layout.totalMinimumSize().height(),
                    layout.hasHeightForWidth() ? layout.totalMinimumHeightForWidth(width) : 0);
}

/// Moves all rows above the last one with buttons into a scroll area.
void scrollAboveButtons(QLayout* layout) {
    // A dialog may hold just one widget that has the real layout. The search goes down to the
    // first layout with more than one item, or whose only item has no layout of its own.
    while (layout->count() == 1 && layout->itemAt(0)->widget() && layout->itemAt(0)->widget()->layout())
        layout = layout->itemAt(0)->widget()->layout();
    auto* const column = qobject_cast<QBoxLayout*>(layout);
    if (!column || column->direction() != QBoxLayout::TopToBottom)
        return;
    // Searched from the end, so that rows below the buttons stay where they are too. With 5 rows
    // and the last buttons in row 3, rows 0 to 2 move, and rows 3 and 4 stay below the scroll
    // area. If no row has buttons, or just the first one, there is nothing to move.
    int buttons = column->count() - 1;
    while (buttons > 0 && !hasButton(column->itemAt(buttons)))
        --buttons;
    if (buttons <= 0)
        return;
    auto* const area = new QScrollArea(column->parentWidget());
    area->setObjectName("dialogRows");
    area->setFrameShape(QFrame::NoFrame);
    area->setWidgetResizable(true);
    auto* const rows = new QWidget(area);
    auto* const inner = new QVBoxLayout(rows);
    inner->setContentsMargins(0, 0, 0, 0);
    inner->setSpacing(column->spacing());
    for (; buttons > 0; --buttons) {
        const int stretch = column->stretch(0);
        // The next row is at position 0 each time, since `takeAt` removes it. Its stretch must be
        // read before that.
        QLayoutItem* const row = column->takeAt(0);
        if (row->layout()) {
            // `addLayout` refuses a layout that still has a parent. The layout is its own item, so
            // it must not be deleted here.
            row->layout()->setParent(nullptr);
            inner->addLayout(row->layout(), stretch);
            continue;
        }
        if (row->widget())
            inner->addWidget(row->widget(), stretch, row->alignment());
        else
            inner->addItem(row);
        // `addWidget` has made a new item for the widget, so the old one is deleted. A spacer is
        // reused as it is, and `inner` owns it now.
        if (row->widget())
            delete row;
    }
    area->setWidget(rows);
    rows->setAutoFillBackground(false);
    area->viewport()->setAutoFillBackground(false);
    column->insertWidget(0, area, 1);
}

/// Logs buttons that are outside the dialog, where the user can't press them.
void checkButtons(const QDialog& dialog) {
    for (const QAbstractButton* button : dialog.findChildren<QAbstractButton*>()) {
        if (button->window() != &dialog)
            continue;
        const QRect place(button->mapTo(&dialog, QPoint()), button->size());
        const QWidget* above = button->parentWidget();
        // The walk ends at the dialog at the latest, since buttons in other windows were skipped
        // above. A button in a scroll area isn't reported, because the user can scroll to it.
        while (above != &dialog && !qobject_cast<const QAbstractScrollArea*>(above))
            above = above->parentWidget();
        if (above == &dialog && button->isVisible() && !dialog.rect().contains(place))
            KS_BUG("A button is out of sight: " +
                   (dialog.objectName() + " " + button->objectName() + " " + button->text()).toStdString());
    }
}

/// Keeps each dialog on its screen with all buttons visible, even on a small screen.
class ScreenFit : public QObject {
public:
    explicit ScreenFit(QObject* parent) : QObject(parent) {
        // Delayed, since the application isn't complete yet.
        QTimer::singleShot(0, this, [this] {
            for (const QScreen* screen : QGuiApplication::screens())
                follow(screen);
            connect(qGuiApp, &QGuiApplication::screenAdded, this, &ScreenFit::follow);
            connect(qGuiApp, &QGuiApplication::screenRemoved, this, &ScreenFit::fitAllLater);
        });
    }

private:
    // Called for the screens present at the start and for each one added later.
    void follow(const QScreen* screen) {
        connect(screen, &QScreen::availableGeometryChanged, this, &ScreenFit::fitAllLater);
    }
    /// Fits the open dialogs to their screen after it has got smaller, as when a monitor was unplugged.
    void fitAllLater() {
        constexpr int untilWindowsAreMoved = 500;
        QTimer::singleShot(untilWindowsAreMoved, this, [] {
            for (QWidget* window : QApplication::topLevelWidgets()) {
                if (auto* const dialog = qobject_cast<QDialog*>(window); dialog && dialog->isVisible()) {
                    fit(*dialog);
                    keepInRoom(*dialog);
                }
            }
        });
    }
    // Runs before the dialog handles the event itself, and returns false so that the dialog still
    // gets it.
    bool eventFilter(QObject* watched, QEvent* event) override {
        const bool mayGrow = event->type() == QEvent::Show || event->type() == QEvent::Resize;
        if (auto* const dialog = mayGrow ? qobject_cast<QDialog*>(watched) : nullptr;
            dialog && dialog->isWindow() && dialog->windowType() != Qt::SplashScreen && !isFitting_) {
            // Resizing a visible dialog sends another resize event at once, which would come back
            // here in the middle of `fit`.
            isFitting_ = true;
            fit(*dialog);
            // A new dialog without a position isn't moved, since the window manager places it.
            if (dialog->isVisible() && (event->type() != QEvent::Show || dialog->testAttribute(Qt::WA_Moved)))
                keepInRoom(*dialog);
            isFitting_ = false;
            // Checked from the event loop, when the layout has had a chance to place the buttons.
            // With the dialog as context, the call is dropped if the dialog is deleted before.
            if (event->type() == QEvent::Show)
                QTimer::singleShot(0, dialog, [dialog] { checkButtons(*dialog); });
        }
        return false;
    }

    // The order matters. The scroll area lowers the height that the layout needs, and the minimum
    // size must be reduced before `resize`, which can't go below it. In a room of 1024 x 700, a
    // dialog of 600 x 950 with the minimum 500 x 900 gets the minimum 500 x 700 and the size 600 x
    // 700.
    static void fit(QDialog& dialog) {
        const QRect room = roomFor(dialog);
        if (dialog.layout() && leastHeight(*dialog.layout(), dialog.width()) > room.height())
            scrollAboveButtons(dialog.layout());
        if (dialog.minimumWidth() > room.width() || dialog.minimumHeight() > room.height())
            dialog.setMinimumSize(dialog.minimumSize().boundedTo(room.size()));
        if (dialog.width() > room.width() || dialog.height() > room.height())
            dialog.resize(dialog.size().boundedTo(room.size()));
    }

    static void keepInRoom(QDialog& dialog) {
        const QRect room = roomFor(dialog);
        if (room.contains(dialog.geometry()))
            return;
        // The last position at which the dialog still ends inside the room. If the room is 1000
        // wide from 0 and a frameless dialog 400, that is 999 - 399 = 600, so a dialog at 800
        // moves to 600. For a dialog larger than the room it would be left of or above the room.
        // `std::max` then keeps the range for `clamp` valid, and the top left corner stays
        // visible.
        const QPoint last = room.bottomRight() - dialog.rect().bottomRight();
        dialog.move(std::clamp(dialog.x(), room.left(), std::max(room.left(), last.x())),
                    std::clamp(dialog.y(), room.top(), std::max(room.top(), last.y())));
    }

    bool isFitting_ = false;
};

void keepDialogsOnScreen() {
    qApp->installEventFilter(new ScreenFit(qApp));
}
// Qt calls the function when the application object is created, so no other code has to do it. The
// application owns the filter as its parent.
Q_COREAPP_STARTUP_FUNCTION(keepDialogsOnScreen)

}  // namespace

}  // namespace Ku
