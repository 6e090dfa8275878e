#include "UI/Client/Dialogs/ToolTip.h"

#include <QtCore/QBasicTimer>
#include <QtGui/QGuiApplication>
#include <QtGui/QScreen>
#include <QtGui/QWindow>
#include <QtWidgets/QApplication>
#include <QtWidgets/QLabel>

#include "Platform/Base/OS.h"

namespace Ku {

namespace {

/// A tooltip that hides itself when the pointer has left the object that it explains. It checks this itself,
/// since a button that was pressed doesn't report that the pointer leaves it. If the pointer is elsewhere, as
/// after a choice in a list, the tooltip stays for a few seconds.
class TipLabel : public QLabel {
public:
    TipLabel() : QLabel(nullptr, Qt::ToolTip | Qt::FramelessWindowHint) {}
    QRect place;

protected:
    void showEvent(QShowEvent*) override {
        wasReached_ = false;
        checks_ = 0;
        watch_.start(500, this);
    }
    void hideEvent(QHideEvent*) override { watch_.stop(); }
    void timerEvent(QTimerEvent*) override {
        const bool isReached = place.united(geometry()).contains(QCursor::pos());
        wasReached_ |= isReached;
        if (!isReached && (wasReached_ || ++checks_ > 6))
            hide();
    }

private:
    QBasicTimer watch_;
    bool wasReached_ = false;
    int checks_ = 0;
};

QPointer<TipLabel> shown;

TipLabel* label() {
    if (!shown) {
        shown = new TipLabel;
        shown->setObjectName("toolTip");
        // Always rich text. Otherwise a label would show escaped characters of a name without tags literally.
        shown->setTextFormat(Qt::RichText);
        shown->setAttribute(Qt::WA_ShowWithoutActivating);
        QObject::connect(shown, &QLabel::linkActivated, [](const QString& address) {
            shown->hide();
            Ks::OS::platformShellOpen(address.toStdWString());
        });
        // Deleted with the application, which no widget may outlive.
        qAddPostRoutine([] { delete shown; });
    }
    return shown;
}

QPoint corner(const Ks::Rect2& place, const QSize& size, int side) {
    constexpr int gap = 4;
    const QPoint middle((place.topLeft().x + place.bottomRight().x - size.width()) / 2,
                        (place.topLeft().y + place.bottomRight().y - size.height()) / 2);
    switch (side) {
        case ToolTip::above:
            return {middle.x(), place.topLeft().y - size.height() - gap};
        case ToolTip::left:
            return {place.topLeft().x - size.width() - gap, middle.y()};
        case ToolTip::right:
            return {place.bottomRight().x + gap, middle.y()};
        default:
            return {middle.x(), place.bottomRight().y + gap};
    }
}

}  // namespace

ToolTip* ToolTip::get() {
    static auto* instance = new ToolTip;
    return instance;
}

ToolTip::ToolTip() {
    timer_.setSingleShot(true);
    QObject::connect(&timer_, &QTimer::timeout, [this] { std::exchange(pending_, {})(); });
}

const ToolTip::Parameters& ToolTip::defaultParameters() {
    static const Parameters parameters{{position, below}, {delay, 500}};
    return parameters;
}

void ToolTip::show(const Ks::IString& text, const Ks::Rect2& place, const Parameters& parameters) {
    if (shown)
        shown->hide();
    hide();
    if (text.empty())
        return;
    const auto parameter = [&](EParameter key, int otherwise) {
        const auto found = parameters.find(key);
        return found != parameters.end() ? found->second : otherwise;
    };
    pending_ = [text, place, side = parameter(position, below)] {
        TipLabel* tip = label();
        tip->place = {QPoint(place.topLeft().x, place.topLeft().y),
                      QPoint(place.bottomRight().x, place.bottomRight().y)};
        const QScreen* screen = QGuiApplication::screenAt({place.topLeft().x, place.topLeft().y});
        const QRect room = (screen ? screen : QGuiApplication::primaryScreen())->availableGeometry();
        tip->setWordWrap(false);
        tip->setText(Ks::toQString(text).replace('\n', "<br>"));
        // A long text is shown in several lines.
        tip->setWordWrap(tip->sizeHint().width() > room.width() / 2);
        tip->adjustSize();
        QRect frame(corner(place, tip->size(), side), tip->size());
        frame.moveRight(std::min(frame.right(), room.right()));
        frame.moveBottom(std::min(frame.bottom(), room.bottom()));
        tip->move(std::max(frame.left(), room.left()), std::max(frame.top(), room.top()));
        // If a dialog is modal, the tooltip becomes one of its windows, since others can't be clicked.
        const QWidget* const dialog = QApplication::activeModalWidget();
        if (tip->winId())
            tip->windowHandle()->setTransientParent(dialog ? dialog->windowHandle() : nullptr);
        tip->show();
    };
    timer_.start(parameter(delay, 500));
}

void ToolTip::hide() {
    timer_.stop();
    pending_ = {};
    if (!shown)
        return;
    if (!shown->isVisible() || !shown->text().contains("<a href"))
        return shown->hide();
    // A tooltip with a link stays while the mouse is on it, so that the user can click the link.
    pending_ = [this] {
        if (shown && shown->geometry().contains(QCursor::pos()))
            hide();
        else if (shown)
            shown->hide();
    };
    constexpr int reach = 600;
    timer_.start(reach);
}

}  // namespace Ku
