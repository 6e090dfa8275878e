/*
 * Lays out the pages side by side in a strip and shows one of them through a scroll area of the
 * size of a page, so turning a page means animating the horizontal scroll bar. A click on Back,
 * Next or Cancel goes through press() to the current page, whose onWizardButton() calls the wizard
 * back to turn the page or to end. Pages control the shared buttons through the setButton
 * functions, which ignore a page that isn't current.
 */
#include "UI/Commands/Widgets/QTWizardDialog.h"

#include "UI/Client/Styles/QTStyleSheetMgr.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Client/Support/LinkLabel.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Widgets/DialogParts.h"
#include "UI/Commands/Widgets/WizardControls.h"

#include <QtGui/QKeyEvent>
#include <QtGui/QPainter>
#include <QtWidgets/QApplication>
#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QScrollArea>
#include <QtWidgets/QScrollBar>

namespace Ku {

using Commands::localizedQString;

// Used for the pages and for the button row, so that their contents line up.
constexpr int margin = 24;

/// Shows a dot for each page.
class QTPageIndicator : public QWidget {
public:
    QTPageIndicator() { setFixedHeight(26); }

    void setPages(int count, int current) {
        count_ = count;
        current_ = current;
        update();
    }

private:
    void paintEvent(QPaintEvent*) override {
        constexpr double radius = 4, distance = 16;
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(Qt::NoPen);
        for (int page = 0; page < count_; ++page) {
            painter.setBrush(Theme::get()->color(page == current_ ? "accent" : "line"));
            // Centers the row of dots: 3 pages give the offsets -16, 0 and 16, and 2 pages give -8
            // and 8. Dividing by 2 as an integer would shift the row for an even count.
            painter.drawEllipse(QRectF(rect()).center() + QPointF((page - (count_ - 1) / 2.0) * distance, 0),
                                radius, radius);
        }
    }

    int count_ = 0, current_ = 0;
};

QTWizardDialog::QTWizardDialog(const QString& title, Ks::IString analyticsFeature, Ks::IString analyticsName,
                               QWidget* parent)
    : QTFrameWindow(parent),
      analyticsFeature_(std::move(analyticsFeature)),
      analyticsName_(std::move(analyticsName)),
      scrollArea_(new QScrollArea),
      indicator_(new QTPageIndicator) {
    setObjectName(Ks::toQString(analyticsName_));
    setWindowTitle(title);
    setStyleSheet(QTStyleSheetMgr::compile(Commands::Resources::TransferProjectsAsStyle()->asHString(),
                                           "QTWizardDialog"));
    auto* const separator = new QFrame;
    separator->setObjectName("dialog_header_separator");
    separator->setFixedHeight(1);

    auto* const strip = new QWidget;
    strip->setObjectName("pagedFrame");
    auto* const row = new QHBoxLayout(strip);
    row->setContentsMargins({});
    // setCurrentPage() takes the index times the page width as the scroll position, so there must
    // be no space between or around the pages.
    row->setSpacing(0);
    // Lets the strip grow with each added page, since the scroll area doesn't resize its widget.
    row->setSizeConstraint(QLayout::SetFixedSize);
    scrollArea_->setObjectName("mainScrollArea");
    scrollArea_->setFrameShape(QFrame::NoFrame);
    scrollArea_->setFocusPolicy(Qt::NoFocus);
    scrollArea_->setFixedSize(pageSize);
    scrollArea_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scrollArea_->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // Keeps the mouse wheel from moving the strip between pages. setValue() still works on a
    // disabled scroll bar.
    scrollArea_->horizontalScrollBar()->setEnabled(false);
    scrollArea_->setWidget(strip);

    auto* const column = new QVBoxLayout(this);
    column->setContentsMargins(1, 1, 1, 1);
    column->setSpacing(0);
    column->setSizeConstraint(QLayout::SetFixedSize);
    column->addWidget(DialogParts::makeHeader(this, "title_lbl", "close_btn"));
    // Finds the button that makeHeader() has just been told to name, so both names have to stay
    // equal and the header must be in the layout by now.
    close_ = findChild<QPushButton*>("close_btn");
    column->addWidget(separator);
    column->addWidget(scrollArea_);
    column->addWidget(indicator_);
    column->addLayout(makeButtons());

    slide_.setDuration(250);
    slide_.setEasingCurve(QEasingCurve::InOutQuad);
    connect(&slide_, &QVariantAnimation::valueChanged, this,
            [this](const QVariant& place) { scrollArea_->horizontalScrollBar()->setValue(place.toInt()); });
    // Disables the other pages after the animation, so that the Tab key doesn't reach them.
    connect(&slide_, &QVariantAnimation::finished, this, [this] {
        for (QTWizardPage* page : pages_)
            page->setEnabled(page == currentPage());
    });
    setupUI();
}

QLayout* QTWizardDialog::makeButtons() {
    auto* const row = new QHBoxLayout;
    row->setContentsMargins(margin, 8, margin, 20);
    row->setSpacing(8);
    buttons_[Back] =
        DialogParts::addButton(row, "back_btn", localizedQString("QTWizardDialogBackStr", "Back"));
    // Stays hidden until a page shows it with setButtonVisible().
    buttons_[Back]->hide();
    row->addStretch();
    buttons_[Cancel] =
        DialogParts::addButton(row, "cancel_btn", localizedQString("QTWizardDialogCancelStr", "Cancel"));
    buttons_[Next] =
        DialogParts::addButton(row, "proceed_btn", localizedQString("QTWizardDialogNextStr", "Next"), true);
    buttons_[Next]->installEventFilter(this);
    for (const WizardButtons button : {Back, Next, Cancel})
        connect(buttons_[button], &QPushButton::clicked, this, [this, button] { press(button); });
    return row;
}

// The first page becomes current at once, and its onPageActivated() runs within this call, so the
// page should be fully built before it is added.
void QTWizardDialog::addPage(QTWizardPage* page) {
    pages_.append(page);
    scrollArea_->widget()->layout()->addWidget(page);
    page->setEnabled(false);
    if (current_ < 0)
        setCurrentPage(0);
    indicator_->setPages(int(pages_.size()), current_);
}

void QTWizardDialog::setCurrentPage(int index) {
    if (index < 0 || index >= pages_.size())
        return;
    // Has to change before onPageActivated(), or the page's calls to the setButton functions would
    // be ignored.
    current_ = index;
    // Must come before the search for the focus below, because the buttons of a disabled page
    // count as disabled too.
    currentPage()->setEnabled(true);
    currentPage()->onPageActivated();
    indicator_->setPages(int(pages_.size()), current_);
    // Stopping halfway doesn't emit finished(), so pages passed quickly stay enabled until the
    // last slide ends. The new slide starts from the place reached so far, without a jump.
    slide_.stop();
    slide_.setKeyValues({{0, scrollArea_->horizontalScrollBar()->value()}, {1, index * pageSize.width()}});
    slide_.start();
    // Next gets the focus. If it is disabled until the user chooses something, the first choice gets the
    // focus.
    auto choices = currentPage()->findChildren<QAbstractButton*>();
    choices.prepend(buttons_[Next]);
    // Tests isHidden() rather than isVisible(), because nothing is visible yet if the page is
    // added before the dialog is shown.
    const auto first = std::ranges::find_if(
        choices, [](const auto* button) { return button->isEnabled() && !button->isHidden(); });
    if (first != choices.end())
        (*first)->setFocus();
    turned_.start();
}

// Swallows presses on Next that come too soon after a page turn, so that a double click doesn't
// turn two pages. If the double click interval is 400 ms, a press after 150 ms is dropped and one
// after 500 ms works.
bool QTWizardDialog::eventFilter(QObject* watched, QEvent* event) {
    // The cast is valid only for key events, so the type has to be tested before this is called.
    const auto confirms = [&] {
        const int key = static_cast<const QKeyEvent*>(event)->key();
        return key == Qt::Key_Return || key == Qt::Key_Enter || key == Qt::Key_Space;
    };
    const bool isPress = event->type() == QEvent::MouseButtonPress ||
                         event->type() == QEvent::MouseButtonDblClick ||
                         (event->type() == QEvent::KeyPress && confirms());
    return (isPress && !turned_.hasExpired(QApplication::doubleClickInterval())) ||
           QTFrameWindow::eventFilter(watched, event);
}

void QTWizardDialog::press(WizardButtons button) {
    QTWizardPage* const page = currentPage();
    if (!page)
        return;
    // This may already turn the page, so the pointer taken above still names the page that was
    // left in the report below. The page has to outlive its handler.
    page->onWizardButton(button);
    if (button == Back)
        trackAnalytics(L"Back button clicked - step back from page: " + page->objectName().toStdWString());
}

// Doesn't close the window itself but asks the current page, just as Cancel does. Nothing happens
// while the close button is disabled or hidden, or if there is no page.
void QTWizardDialog::reject() {
    if (close_->isEnabled() && !close_->isHidden())
        press(Cancel);
}

// A page that is no longer current, for example when a late result reaches it, can't change the
// buttons of its successor. The close button follows Cancel, and reject() relies on that.
void QTWizardDialog::setButtonEnabled(WizardButtons button, bool enabled, const QTWizardPage* page) {
    if (page != currentPage())
        return;
    buttons_[button]->setEnabled(enabled);
    if (button == Cancel)
        close_->setEnabled(enabled);
}

// setCurrentPage() doesn't reset texts itself, so a text stays after a page turn until a page sets
// another.
void QTWizardDialog::setButtonText(WizardButtons button, const QString& text, const QTWizardPage* page) {
    if (page == currentPage())
        buttons_[button]->setText(text);
}

void QTWizardDialog::setButtonVisible(WizardButtons button, bool visible, const QTWizardPage* page) {
    if (page != currentPage())
        return;
    buttons_[button]->setVisible(visible);
    if (button == Cancel)
        close_->setVisible(visible);
}

void QTWizardDialog::trackAnalytics(const Ks::IString& message) const {
    AnalyticsMgr::get()->track(Ks::Analytics::Report(analyticsName_, {}, analyticsFeature_, message));
}

QTWizardPage::QTWizardPage(QTWizardDialog* wizard, const QString& objectName)
    : QWidget(wizard), wizard_(wizard), column_(new QVBoxLayout(this)) {
    setObjectName(objectName);
    // The slide relies on this width, which is the same for each page.
    setFixedSize(QTWizardDialog::pageSize);
    column_->setContentsMargins(margin, margin, margin, 0);
    column_->setSpacing(15);
}

void QTWizardPage::onWizardButton(QTWizardDialog::WizardButtons button) {
    switch (button) {
        case QTWizardDialog::Back:
            return wizard_->previousPage();
        case QTWizardDialog::Next:
            return wizard_->nextPage();
        case QTWizardDialog::Cancel:
            return wizard_->rejectWizard();
    }
}

// The text is read as HTML, so plain text with special characters has to be escaped by the caller.
QLabel* QTWizardPage::addText(const char* objectName, const QString& text) {
    auto* const label = new LinkLabel(text);
    label->setObjectName(objectName);
    label->setTextFormat(Qt::RichText);
    label->setWordWrap(true);
    column_->addWidget(label);
    return label;
}

// Created at the first call, and later calls return the same strip.
QTErrorStrip* QTWizardPage::errorStrip() {
    if (!errorStrip_)
        errorStrip_ = new QTErrorStrip(width(), this);
    return errorStrip_;
}

// Disabling also blocks the close button and reject(), because Cancel is included. Has no effect
// if this page isn't current.
void QTWizardPage::enableButtons(bool enabled) {
    for (const auto button : {QTWizardDialog::Back, QTWizardDialog::Next, QTWizardDialog::Cancel})
        wizard_->setButtonEnabled(button, enabled, this);
}

}  // namespace Ku
