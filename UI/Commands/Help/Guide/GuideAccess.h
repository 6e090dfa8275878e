#pragma once

#include "Platform/Base/Text.h"

#include <QtCore/QTimer>

namespace Ku::Commands {

/// Checks whether the web server with the guide's page answers, and repeats the check until it does.
class GuideAccess : public QObject {
public:
    explicit GuideAccess(std::function<void(bool answers)> tell);

    void start();
    /// Repeats the check after some time.
    void startLater() { timer_.start(); }
    void stop() { timer_.stop(); }
    bool isActive() const { return timer_.isActive(); }

    /// Reports an error of the guide to the analytics.
    static void reportError(const Ks::IString& message);

private:
    void ask();

    const std::function<void(bool)> tell_;
    QTimer timer_;
    bool isWaiting_ = false;
    bool isErrorReported_ = false;
};

}  // namespace Ku::Commands
