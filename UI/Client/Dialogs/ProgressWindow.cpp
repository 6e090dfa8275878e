#include "Platform/Base/LongWork.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"
#include "UI/Client/Support/ClientText.h"

#include <QtGui/QWindow>
#include <QtWidgets/QApplication>
#include <QtWidgets/QLabel>
#include <QtWidgets/QProgressBar>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QVBoxLayout>

namespace Ku {

namespace {

/// Shows the progress of long work. After Cancel it stays until the work has ended, so that the user can't
/// change a design meanwhile.
class ProgressWindow : public QTFrameWindow {
public:
    ProgressWindow(const Ks::IString& title, Ks::Progress& progress) : progress_(progress) {
        setObjectName("LongWorkProgress");
        setWindowTitle(QString::fromStdWString(title));
        setModal(true);
        auto* const heading = new QLabel(windowTitle());
        heading->setTextFormat(Qt::PlainText);
        heading->setProperty("look", "title");
        heading->setWordWrap(true);
        bar_->setTextVisible(false);
        cancel_->setObjectName("cancel");
        cancel_->setAutoDefault(false);
        connect(cancel_, &QPushButton::clicked, this, &QDialog::reject);

        auto* const column = new QVBoxLayout(this);
        column->setContentsMargins(24, 20, 24, 20);
        column->setSpacing(12);
        column->addWidget(heading);
        column->addWidget(bar_);
        column->addWidget(cancel_, 0, Qt::AlignRight);
        setFixedSize(width, column->totalHeightForWidth(width));
        setupUI();
        follow();
        startTimer(refreshInterval);
        show();
        windowHandle()->setProperty("showsProgress", true);
    }

    void reject() override {
        progress_.cancel();
        cancel_->setEnabled(false);
    }

private:
    static constexpr int width = 400, refreshInterval = 50, steps = 1000;

    /// Not the button. What a quick user already types for the next dialog would press it.
    QWidget* getQWidget() override { return this; }

    void timerEvent(QTimerEvent*) override {
        follow();
        // Between two pieces of work, a command of a running script may ask the user something. This window
        // is hidden meanwhile, even if other work runs in the event loop of the question, and also while
        // there is a window for work that has begun later.
        QWidget* const other = DialogScript::get()->current();
        const bool isOwnWork = Ks::LongWork::isRunning() && thread()->loopLevel() == loop_;
        setVisible(!other || other == this || (isOwnWork && !dynamic_cast<const ProgressWindow*>(other)));
        if (other && other->objectName() == "messageBox" && thread()->loopLevel() == loop_ + 1)
            offerCancel(qobject_cast<QDialog*>(other));
    }
    /// A script that shows one message after the other leaves no time to use this window. So its third
    /// message has a button that cancels the script. The message itself is answered as if it was closed.
    void offerCancel(QDialog* message) {
        if (message_ == message)
            return;
        message_ = message;
        if (++messages_ < 3)
            return;
        auto* const stop =
            new QPushButton(clientText("Cancel", "Cancel") + " \"" + windowTitle().replace('&', "&&") + '"');
        stop->setObjectName("cancelWork");
        stop->setAutoDefault(false);
        connect(stop, &QPushButton::clicked, this, [this, message] {
            reject();
            message->reject();
        });
        message->layout()->addWidget(stop);
        stop->show();  // the layout leaves out hidden widgets
        message->resize(message->width(), message->layout()->totalHeightForWidth(message->width()));
    }
    void follow() {
        const double done = progress_.done();
        bar_->setRange(0, done < 0 ? 0 : steps);
        bar_->setValue(std::max(bar_->value(), int(done * steps)));
    }

    Ks::Progress& progress_;
    QPointer<QDialog> message_;
    int messages_ = 0;
    const int loop_ = thread()->loopLevel();
    QProgressBar* const bar_ = new QProgressBar;
    QPushButton* const cancel_ = new QPushButton(clientText("Cancel", "Cancel"));
};

std::unique_ptr<QObject> makeWindow(const Ks::IString& title, Ks::Progress& progress) {
    return std::make_unique<ProgressWindow>(title, progress);
}

[[maybe_unused]] const bool registered = (Ks::LongWork::showWith(makeWindow), true);

}  // namespace
}  // namespace Ku
