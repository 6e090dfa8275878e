#include "Application/Program.h"

#include "Platform/Base/AddIn.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Option.h"
#include "Platform/Base/TextCommand.h"
#include "UI/Client/Dialogs/MessageBox.h"

#include <QtWidgets/QApplication>

#include <iostream>

namespace Veltra {

Program::Program(int& count, char** arguments) : count_(count), arguments_(arguments) {
    for (int i = 1; i < count; ++i) {
        const std::string_view word = arguments[i];
        if (word == "-data" && i + 1 < count) {
            data_ = arguments[++i];
        } else if (word == "execute") {
            automated_ = true;
            while (++i < count)
                lines_.push_back(Ks::ToIString(arguments[i]));
        }
    }
}

int Program::run() {
    prepareEnvironment();
    QCoreApplication::setAttribute(Qt::AA_ShareOpenGLContexts);
    QApplication application(count_, arguments_);
    QApplication::setApplicationName("Veltra");
    QApplication::setQuitOnLastWindowClosed(true);
    // Qt has taken over the user's locale; numbers in files and commands are always written in the same way.
    std::setlocale(LC_NUMERIC, "C");

    Ks::PathInfo::dataDirectory(data_);
    Ks::AppLogMgr::get()->open(Ks::PathInfo::logDirectory());
    Ku::ScriptedAnswers::get()->automated(automated_);
    Ks::Application::get()->start();
    loadModules();
    if (automated_)
        QTimer::singleShot(0, [this] { executeLines(); });
    QApplication::exec();
    shutDown();
    return exitStatus_;
}

void Program::prepareEnvironment() const {
    const bool hasDisplay =
        qEnvironmentVariableIsSet("DISPLAY") || qEnvironmentVariableIsSet("WAYLAND_DISPLAY");
    if (automated_ && !hasDisplay && !qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    // The web engine refuses to start its sandbox for root.
    if (::geteuid() == 0)
        qputenv("QTWEBENGINE_DISABLE_SANDBOX", "1");
}

void Program::loadModules() {
    const Ks::Status status = Ks::AddInMgr::get()->loadAddIns(Ks::PathInfo::coreAddInDirectory(true));
    if (status.isError())
        Ku::MessageBox::error(status.toString());
}

void Program::executeLines() {
    for (Ks::IString line : lines_) {
        const bool mayFail = line.starts_with(L'-');
        if (mayFail)
            line.erase(0, 1);
        const Ks::TextCommandResult result = Ks::TextCommandMgr::get()->executeCommand(line);
        if (result.code != 0 && !mayFail) {
            std::cerr << Ks::ToHString(line) << ": " << Ks::ToHString(result.message) << std::endl;
            exitStatus_ = 1;
        } else if (!result.message.empty()) {
            std::cout << Ks::ToHString(result.message) << std::endl;
        }
    }
    QApplication::quit();
}

void Program::shutDown() {
    Ks::AddInMgr::get()->unloadAddIns();
    Ks::OptionMgr::get()->save();
    Ks::Application::get()->stop();
}

}  // namespace Veltra
