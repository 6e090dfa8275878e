#include "Application/Restart.h"

#include "Platform/Base/CommandLine.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"

#include <csignal>

namespace Veltra {

namespace {
const Ks::CommandLineOption afterOption("after",
                                        "The process that has to end before this one starts its work", true);
}

void startSuccessor(const std::vector<std::string>& arguments) {
    QStringList words{"-after", QString::number(QCoreApplication::applicationPid())};
    // Passes an absolute path, since a script may have changed the working folder.
    if (!Ks::CommandLineMgr::get()->option("data").value_or("").empty())
        words << "-data" << QString::fromStdString(Ks::PathInfo::userDataDirectory().parent_path().string());
    for (const std::string& argument : arguments)
        words << QString::fromStdString(argument);
    if (!QProcess::startDetached(QCoreApplication::applicationFilePath(), words))
        Ks::appLog(Ks::LogType::error, "The program could not be started again.");
}

bool waitForPredecessor() {
    const auto option = Ks::CommandLineMgr::get()->option(afterOption.name());
    const pid_t process = option ? std::atoi(option->c_str()) : 0;
    const auto limit = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    const auto isRunning = [process] { return ::kill(process, 0) == 0; };
    while (process > 0 && isRunning() && std::chrono::steady_clock::now() < limit)
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    return process > 0 && !isRunning();
}

}  // namespace Veltra
