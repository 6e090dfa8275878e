#include "Platform/Base/TextCommand.h"
#include "UI/Client/Framework/ApplicationEvents.h"

#include <QtCore/QCoreApplication>
#include <QtCore/QElapsedTimer>
#include <QtCore/QTimer>

namespace Ku {

namespace {

/// Fires events when the user hasn't used keyboard and mouse for a while, and when he uses them again.
class UserActivity : public QObject {
public:
    static UserActivity* get() {
        static auto* const instance = new UserActivity;
        return instance;
    }

    void idleAfter(int milliseconds) {
        patience_ = milliseconds;
        if (!idle_)
            check();
    }

private:
    UserActivity() {
        sinceInput_.start();
        timer_.setSingleShot(true);
        connect(&timer_, &QTimer::timeout, this, &UserActivity::check);
        timer_.start(patience_);
        QCoreApplication::instance()->installEventFilter(this);
    }

    bool eventFilter(QObject*, QEvent* event) override {
        const QEvent::Type type = event->type();
        if (type != QEvent::KeyPress && type != QEvent::MouseMove && type != QEvent::MouseButtonPress &&
            type != QEvent::Wheel && type != QEvent::TouchBegin)
            return false;
        sinceInput_.start();
        if (std::exchange(idle_, false)) {
            timer_.start(patience_);
            ApplicationEvent news;
            ApplicationEventSource::get()->fireUserActive(news);
        }
        return false;
    }

    void check() {
        if (const auto remaining = patience_ - sinceInput_.elapsed(); remaining > 0)
            return timer_.start(int(remaining));
        timer_.stop();
        idle_ = true;
        ApplicationEvent news;
        ApplicationEventSource::get()->fireUserIdle(news);
    }

    int patience_ = 5 * 60 * 1000;
    bool idle_ = false;
    QElapsedTimer sinceInput_;
    QTimer timer_;
};

class WatchUserActivity : private ApplicationEventSite {
public:
    WatchUserActivity() { ApplicationEventSource::get()->subscribe(this); }

private:
    void applicationReady(ApplicationEvent&) override { UserActivity::get(); }
};

[[maybe_unused]] const auto* const watchUserActivity = new WatchUserActivity;

const Ks::TextCommandFunction idleAfterCommand(
    "Test", "IdleAfter", "How long the user may do nothing before he counts as idle; 5 minutes at the start.",
    "Test.IdleAfter <milliseconds>", [](const Ks::TextCommandParameters& parameters) {
        UserActivity::get()->idleAfter(parameters.parameterAsInt(0));
        return Ks::TextCommandResult();
    });

}  // namespace
}  // namespace Ku
