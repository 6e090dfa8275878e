/*
 * Draws the small controls of a wizard page: a status line with a spinner, a strip for errors and
 * a picture that grows into view. Each has a QVariantAnimation whose ticks change a pixmap, an
 * opacity or the whole widget. States without a spinner go through `showState`, which stops it.
 * Showing and hiding the strip both go through `fade`, where `shown_` holds the wanted state while
 * the opacity is still catching up.
 */
#include "UI/Commands/Widgets/WizardControls.h"

#include "UI/Client/Styles/QTStyleSheetMgr.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <QtGui/QPainter>
#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QGraphicsOpacityEffect>
#include <QtWidgets/QLabel>
#include <QtWidgets/QToolButton>

namespace Ku {

using Commands::Resources;

constexpr int statusIconSize = 18;

QTStatusControl::QTStatusControl(Texts texts, QWidget* parent)
    : QWidget(parent), texts_(std::move(texts)), text_(new QLabel), icon_(new QLabel) {
    setObjectName("statusControl");
    text_->setObjectName("status_text_lbl");
    icon_->setFixedSize(statusIconSize, statusIconSize);
    auto* const row = new QHBoxLayout(this);
    row->setContentsMargins({});
    row->setSpacing(12);
    row->addStretch();
    row->addWidget(text_);
    row->addWidget(icon_);
    spinner_.setStartValue(0);
    spinner_.setEndValue(360);
    spinner_.setDuration(900);
    spinner_.setLoopCount(-1);
    connect(&spinner_, &QVariantAnimation::valueChanged, this,
            [this](const QVariant& degrees) { drawSpinner(degrees.toInt()); });
}

// 42 adds " 42%" to the text, and 0 adds nothing. Starting a running animation has no effect, so
// frequent progress updates don't make the spinner jump back.
void QTStatusControl::setInProgress(int percent) {
    text_->setText(texts_.progress + (percent > 0 ? QStringLiteral(" %1%").arg(percent) : QString()));
    spinner_.start();
}

void QTStatusControl::setFailed() {
    showState(texts_.failed, "error");
}

void QTStatusControl::setDone() {
    showState(texts_.done, "good");
}

void QTStatusControl::setPaused() {
    showState(texts_.paused, "warning");
}

void QTStatusControl::showState(const QString& text, const char* picture) {
    // Must be stopped, or its next tick would draw over the icon set below.
    spinner_.stop();
    text_->setText(text);
    icon_->setPixmap(Theme::get()->picture(picture, statusIconSize));
}

void QTStatusControl::drawSpinner(int degrees) {
    // Sized in device pixels to stay sharp: a ratio of 2 gives 36 x 36 for an icon of 18, while
    // painting still uses 18 units.
    QPixmap picture(icon_->size() * devicePixelRatioF());
    picture.setDevicePixelRatio(devicePixelRatioF());
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(Theme::get()->color("accent"), 2));
    // Qt counts in sixteenths of a degree, counterclockwise. The negative start therefore turns
    // the arc clockwise, and 270 degrees leave a quarter open. The inset of 2 keeps the pen inside
    // the picture.
    painter.drawArc(icon_->rect().adjusted(2, 2, -2, -2), -16 * degrees, 16 * 270);
    icon_->setPixmap(picture);
}

QTErrorStrip::QTErrorStrip(int width, QWidget* parent)
    : QFrame(parent), message_(new QLabel), trigger_(new QToolButton), close_(new QToolButton) {
    setObjectName("QTErrorStrip");
    setFixedWidth(width);
    setStyleSheet(QTStyleSheetMgr::compile(Resources::ErrorStripStyle()->asHString(), "QTErrorStrip"));
    message_->setObjectName("err_message");
    message_->setTextFormat(Qt::RichText);
    message_->setWordWrap(true);
    trigger_->setObjectName("action_trigger");
    close_->setObjectName("err_close");
    close_->setIcon(Icons::of(Resources::ErrorStripCloseBtn()));
    close_->setAccessibleName(Commands::localizedQString("Update_Close_Button", "Close"));
    auto* const row = new QHBoxLayout(this);
    row->setContentsMargins(34, 2, 28, 2);
    row->addWidget(message_, 1);
    row->addWidget(trigger_);
    row->addWidget(close_);
    // Looks up `action_` at the time of the click, so a later `setAction` takes effect without a
    // new connection.
    connect(trigger_, &QAbstractButton::clicked, this, [this] { action_(); });
    connect(close_, &QAbstractButton::clicked, this, &QTErrorStrip::hideStrip);

    auto* const effect = new QGraphicsOpacityEffect(this);
    effect->setOpacity(0);
    setGraphicsEffect(effect);
    opacity_.setStartValue(0.0);
    opacity_.setEndValue(1.0);
    opacity_.setDuration(250);
    connect(&opacity_, &QVariantAnimation::valueChanged, effect,
            [effect](const QVariant& value) { effect->setOpacity(value.toDouble()); });
    // Hides the strip after fading out. It reads `shown_` at the end, so a change of direction on
    // the way is respected.
    connect(&opacity_, &QVariantAnimation::finished, this, [this] { setVisible(shown_); });
    hide();
}

void QTErrorStrip::setMessage(const QString& text) {
    message_->setText(text);
}

void QTErrorStrip::setAction(const QString& text, std::function<void()> action) {
    action_ = std::move(action);
    trigger_->setText(text);
    // A visible link needs a callable action, since calling an empty std::function throws.
    trigger_->setVisible(!text.isEmpty());
}

// Needs a parent. The height and the margin are set even if the strip is already shown, because a
// new message may need more lines. A height of 32 moves the parent's contents down by 16.
void QTErrorStrip::fade(bool in) {
    if (in)
        setFixedHeight(std::max(32, heightForWidth(width())));
    // Moves the parent's contents down, so that the strip doesn't cover their first line. Part of the strip
    // fits into the margin above them.
    parentWidget()->setContentsMargins(0, in ? height() - 16 : 0, 0, 0);
    if (std::exchange(shown_, in) == in)
        return;
    // Disabled while it fades out, so that a second click doesn't repeat the action.
    setEnabled(in);
    show();
    raise();
    // Reversing a running animation continues from the present opacity, so the strip doesn't
    // flash.
    opacity_.setDirection(in ? QAbstractAnimation::Forward : QAbstractAnimation::Backward);
    opacity_.start();
}

AnimatedPicture::AnimatedPicture(const Ks::ImageSetResource* picture, int size, QWidget* parent)
    : QWidget(parent), icon_(Icons::of(picture)) {
    setFixedSize(size, size);
    growth_.setStartValue(0.0);
    growth_.setEndValue(1.0);
    growth_.setDuration(500);
    growth_.setEasingCurve(QEasingCurve::OutCubic);
    connect(&growth_, &QVariantAnimation::valueChanged, this, qOverload<>(&QWidget::update));
}

void AnimatedPicture::paintEvent(QPaintEvent*) {
    const double grown = growth_.currentValue().toDouble();
    // For a width of 100, the radius grows from 30 to 50, which fills the widget, and the icon
    // ends up 60 wide. The opacity is 0 before the first start.
    const double radius = width() * (0.3 + 0.2 * grown);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setOpacity(grown);
    painter.setPen(Qt::NoPen);
    painter.setBrush(Theme::get()->color("selected"));
    painter.translate(QRectF(rect()).center());
    painter.drawEllipse(QPointF(), radius, radius);
    const int half = int(radius * 0.6);
    icon_.paint(&painter, {-half, -half, 2 * half, 2 * half});
}

}  // namespace Ku
