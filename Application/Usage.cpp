/*
 * Decides whether the program starts, by reading the command line up to twice. The first reading
 * knows just the options registered so far. If it finds a mistake or a request for help, a forked
 * child loads the modules, reads the same arguments again and prints the help or the mistake. The
 * child's exit status brings the verdict back to the parent.
 */
#include "Application/Usage.h"

#include "Platform/Base/CommandLine.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/FolderEntries.h"

#include <dlfcn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <iomanip>
#include <iostream>

namespace Veltra {

namespace {

// The first three become the program's exit status, while `mayStart` just passes from the child to
// its parent.
constexpr int helped = 0, unheard = 1, mistaken = 2, mayStart = 3;

const Ks::CommandLineOption help("help", "Prints this text");
const Ks::CommandLineOption standalone("standaloneKTestStartVeltra",
                                       "Says that the test tool started the program");

void printUsage() {
    std::cout << "Usage: veltra [OPTION ...] [FILE | LINK ...] [execute LINE ...]\n\nOptions, besides Qt's "
                 "own such as -platform:\n";
    auto options = Ks::CommandLineMgr::get()->knownOptions();
    std::ranges::sort(options, {}, &Ks::CommandLineOption::name);
    for (const Ks::CommandLineOption* option : options)
        std::cout << "  -" << std::left << std::setw(28)
                  << option->name() + (option->takesValue() ? " VALUE" : "") << option->help() << '\n';
    std::cout << "\nexecute runs text commands, one LINE each, and leaves. The first one that fails ends the "
                 "run, and\n"
                 "nothing is saved that no line has saved. A line that begins with - may fail.\n"
                 "  veltra execute TextCommands.List    lists the text commands\n"
                 "  veltra execute Commands.List        lists the commands that Commands.Start runs\n"
                 "The test tools start the program with fullTest, perfTest or autoregister instead.\n\n"
                 "Exit status: 0 all went well, 1 something failed, 2 the command line is wrong."
              << std::endl;
}

/// Checks the command line with the options of all modules, which register them while they load.
int judgeWithModules(int count, char** arguments) {
    // Set before the modules load, so that code they run while loading finds a temporary folder
    // instead of the user's data. It's removed on return, before the child's `_exit`.
    const QTemporaryDir data;
    Ks::PathInfo::dataDirectory(data.path().toStdString());
    for (const auto& file : Ks::folderEntries(Ks::PathInfo::coreAddInDirectory())) {
        if (file.extension() == ".so")
            ::dlopen(file.c_str(), RTLD_LAZY | RTLD_LOCAL);
    }
    auto* const commandLine = Ks::CommandLineMgr::get();
    commandLine->read(count, arguments);
    if (!commandLine->mistake().empty()) {
        std::cerr << commandLine->mistake() << "veltra --help lists the options." << std::endl;
        return mistaken;
    }
    // The first reading's mistake was then just an option of a module.
    if (!commandLine->optionInCommandLine(help.name()))
        return mayStart;
    printUsage();
    // `std::endl` has flushed the text, so a failed write, as on a full disk, shows here.
    return std::cout ? helped : unheard;
}

}  // namespace

std::optional<int> readCommandLine(int count, char** arguments) {
    auto* const commandLine = Ks::CommandLineMgr::get();
    commandLine->read(count, arguments);
    if (commandLine->mistake().empty() && !commandLine->optionInCommandLine(help.name()))
        return {};
    // In a child process, since this process loads the modules later, when Qt and the data folder are ready.
    const pid_t child = ::fork();
    if (child == 0)
        ::_exit(judgeWithModules(count, arguments));
    int outcome = 0;
    // Without a child, or if a signal killed it, the status is 1. A child that exits with 3 lets
    // the program start.
    const int status =
        child > 0 && ::waitpid(child, &outcome, 0) == child && WIFEXITED(outcome) ? WEXITSTATUS(outcome) : 1;
    return status == mayStart ? std::nullopt : std::optional(status);
}

}  // namespace Veltra
