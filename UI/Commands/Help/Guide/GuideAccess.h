#pragma once

#include "Platform/Base/Text.h"

#include <QtCore/QTimer>

namespace Ku::Commands {

/// Asks whether the guide's service answers, and asks again until it does.
class GuideAccess : public QObject {
public:
    explicit GuideAccess(std::function<void(bool answers)> tell);

    void start();
    /// The next question comes after a while.
    void startLater() { timer_.start(); }
    void stop() { timer_.stop(); }
    bool isActive() const { return timer_.isActive(); }

    /// Notes in the analytics that the guide shows an error.
    static void reportError(const Ks::IString& message);

private:
    void ask();

    const std::function<void(bool)> tell_;
    QTimer timer_;
    bool isWaiting_ = false;
    bool isErrorReported_ = false;
};

}  // namespace Ku::Commands
