#include "Application/Restart.h"

#include "Platform/Base/CommandLine.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"

#include <fstream>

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

/// A process that has ended stays in the system's list until the program that started it reads its exit
/// status, which can take long.
static bool isRunning(pid_t process) {
    std::string status;
    std::getline(std::ifstream("/proc/" + std::to_string(process) + "/stat"), status);
    // The state follows the name, which is in brackets and can contain any character.
    const auto state = status.rfind(") ");
    return state != std::string::npos && status[state + 2] != 'Z' && status[state + 2] != 'X';
}

bool waitForPredecessor() {
    const auto option = Ks::CommandLineMgr::get()->option(afterOption.name());
    const pid_t process = option ? std::atoi(option->c_str()) : 0;
    const auto limit = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    while (process > 0 && isRunning(process) && std::chrono::steady_clock::now() < limit)
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    return process > 0 && !isRunning(process);
}

}  // namespace Veltra
