#include "Application/Termination.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Python.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "UI/Client/Framework/CommandDefinition.h"

#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <ctime>

namespace Veltra {

void leave() {
    Ku::CommandContext context(Ku::CommandContext::programCode);
    context.addArgument("SkipExitChecks", 1);
    context.addArgument("IsUnasked", 1);
    if (auto* exit = Ku::CommandDefinitionMgr::get()->findCommandDefinitionById(L"ExitApplicationCommand"))
        exit->executeCommand(context);
    Ks::Application::get()->exit(false);
}

namespace {

constexpr std::array signals{SIGTERM, SIGHUP, SIGINT};
std::array<int, 2> channel{-1, -1};
pid_t ownProcess = 0;
int received = 0;
/// Whether the event loop has taken a signal, and the second at which the first one has come.
volatile std::sig_atomic_t isServed = 0, firstCame = 0;

/// Only passes the signal on to the event loop, since a signal handler may do very little. If the event loop
/// hasn't taken the first signal after ten seconds, the program hangs, and the next one ends it at once.
void passOn(int signal) {
    // A process that a Python script has just forked still has this handler.
    if (::getpid() != ownProcess)
        ::_exit(128 + signal);
    const int error = errno;
    timespec now{};
    ::clock_gettime(CLOCK_MONOTONIC, &now);
    const auto second = std::sig_atomic_t(now.tv_sec);
    if (firstCame == 0)
        firstCame = second;
    else if (!isServed && second - firstCame > 10)
        ::_exit(128 + signal);
    const char number = char(signal);
    [[maybe_unused]] const auto written = ::write(channel[1], &number, 1);
    errno = error;
}

/// Lets the signals end this process at once, if `passOn` handles them.
void stopHandling() {
    for (const int signal : signals) {
        struct sigaction now {};
        if (::sigaction(signal, nullptr, &now) == 0 && now.sa_handler == passOn)
            ::signal(signal, SIG_DFL);
    }
}

void backUpAll() {
    const Ks::LongWork::Undisturbed undisturbed;
    Ks::AutoSaveController::get()->backUpAll();
}

/// Also keeps the recovery copies, which are otherwise deleted when their designs are closed.
void backUpForNextStart() {
    Ks::AutoSaveController::get()->remoteTermination(true);
    backUpAll();
}

void end(int signal) {
    isServed = 1;
    if (std::exchange(received, signal) != 0)
        return;
    Ks::appLog(Ks::LogType::information, "The system ends the program: signal " + std::to_string(signal));
    backUpForNextStart();
    stopHandling();
    Ks::PythonManager::get()->endWithin(std::chrono::seconds(5));
    leave();
}

void serve() {
    char number = 0;
    if (::read(channel[0], &number, 1) == 1)
        end(number);
}

}  // namespace

void backUpIfDisplayIsLost(const QString& message) {
    const bool isLost =
        message.startsWith("The X11 connection broke") || message.startsWith("The Wayland connection broke");
    if (isLost && Ks::isUIThread())
        backUpForNextStart();
}

Termination::Termination() {
    // When a desktop ends the session, it closes the display soon and doesn't wait for answers to our
    // questions. So recovery copies are made at once. If the session goes on after all, each of them is
    // removed when its design is saved or closed.
    QObject::connect(qApp, &QGuiApplication::commitDataRequest, qApp, [] { backUpAll(); });
    if (::pipe2(channel.data(), O_CLOEXEC | O_NONBLOCK) != 0)
        return;
    ownProcess = ::getpid();
    arrived_ = std::make_unique<QSocketNotifier>(channel[0], QSocketNotifier::Read);
    QObject::connect(arrived_.get(), &QSocketNotifier::activated, serve);
    // A process that a Python script forks must not end this program with itself.
    ::pthread_atfork(nullptr, nullptr, [] {
        stopHandling();
        for (const int end : channel)
            ::close(end);
    });
    Ks::PythonManager::get()->beforeScripts([] { Ks::AutoSaveController::get()->backUpAll(); });
    struct sigaction action {};
    action.sa_handler = passOn;
    action.sa_flags = SA_RESTART;
    for (const int signal : signals) {
        struct sigaction before {};
        // Ignored signals stay ignored: `nohup`, for example, lets a program outlive its terminal.
        if (::sigaction(signal, nullptr, &before) == 0 && before.sa_handler != SIG_IGN)
            ::sigaction(signal, &action, nullptr);
    }
}

int Termination::signal() {
    return received;
}

}  // namespace Veltra
