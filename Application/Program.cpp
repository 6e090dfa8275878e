#include "Application/Program.h"

#include "Application/Inbox.h"
#include "Application/Restart.h"
#include "Application/Script.h"
#include "Application/ServiceUtility.h"
#include "Application/Termination.h"
#include "Platform/Base/AddIn.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/CommandLine.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Http.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Option.h"
#include "Platform/Base/OutputFile.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/ServiceServer.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/ApplicationEvents.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Windows/Workspace.h"

#include <QtCore/QRegularExpression>
#include <QtWidgets/QApplication>

#include <iostream>

namespace Veltra {

namespace {

/// How long the data folder is waited for: a program that has it may be just closing.
constexpr int patience = 2000;

const Ks::CommandLineOption clearUserCache("ClearUserCache", "Starts with empty caches");
const Ks::CommandLineOption serviceUtility("serviceUtil",
                                           "Opens only the tools for a program that does not start");

/// Removes what pages have kept, and pictures that are made or fetched again. Cached designs stay: somebody
/// who works offline has no others.
void clearCaches() {
    if (!Ks::CommandLineMgr::get()->optionInCommandLine(clearUserCache.name()))
        return;
    const std::filesystem::path local = Ks::PathInfo::userDataDirectoryLocal();
    std::error_code ignored;
    for (const auto& folder :
         {local / "web", local / "commentsOssImages", Ks::PathInfo::cloudCacheDirectory() / "Avatars"})
        std::filesystem::remove_all(folder, ignored);
}

/// Standard error is for what scripts have to know. Qt's remarks go into the log, its last words to both.
void logQtMessage(QtMsgType type, const QMessageLogContext&, const QString& text) {
    if (type == QtFatalMsg)
        std::cerr << text.toStdString() << std::endl;
    const bool isTrouble = type != QtDebugMsg && type != QtInfoMsg;
    // Qt quotes an address that it can't open, and the query may hold the service's key.
    static const QRegularExpression query(R"((https?://[^\s?']*)\?[^\s']*)");
    Ks::appLog(isTrouble ? Ks::LogType::warning : Ks::LogType::detail,
               "Qt: " + QString(text).replace(query, "\\1").toStdString());
}

void prepareEnvironment(bool automated) {
    const bool hasDisplay =
        qEnvironmentVariableIsSet("DISPLAY") || qEnvironmentVariableIsSet("WAYLAND_DISPLAY");
    if (automated && !hasDisplay && !qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    Ks::OS::prepareWebEngine();
    // Where there is no working graphics card, pages would stay white.
    if (qEnvironmentVariableIsSet("QTWEBENGINE_CHROMIUM_FLAGS"))
        return;
    // One process for all our pages: starting another takes longer than showing the page.
    qputenv("QTWEBENGINE_CHROMIUM_FLAGS", "--disable-gpu --log-level=3 --process-per-site");
    // Through an emulated OpenGL, each frame of a spinner draws the whole window. On a busy machine that
    // leaves no time for the page's messages, so the spinner would never end.
    if (!qEnvironmentVariableIsSet("QT_QUICK_BACKEND"))
        qputenv("QT_QUICK_BACKEND", "software");
}

std::vector<Ks::IString> linesToExecute() {
    std::vector<Ks::IString> lines;
    for (const Ks::HString& line : Ks::CommandLineMgr::get()->actionArguments())
        lines.push_back(Ks::ToIString(line));
    return lines;
}

void dress() {
    Ku::Theme::get()->apply();
    QApplication::setWindowIcon(Ku::Icons::named("mark"));
}

/// A script's lines come first here: they say what to press.
int runServiceUtility() {
    dress();
    for (const Ks::IString& line : linesToExecute()) {
        const bool mayFail = line.starts_with(L'-');
        const auto result = Ks::TextCommandMgr::get()->executeCommand(line.substr(mayFail ? 1 : 0));
        if (result.code != 0)
            std::cerr << Ks::ToHString(result.message) << std::endl;
        if (result.code != 0 && !mayFail)
            return 1;
    }
    showServiceUtility();
    return 0;
}

}  // namespace

Program::Program(int& count, char** arguments)
    : count_(count),
      arguments_(arguments),
      automated_(Ks::CommandLineMgr::get()->actionInCommandLine("execute")) {}

int Program::run() {
    const bool isSuccessor = waitForPredecessor();
    prepareEnvironment(automated_);
    Ks::PathInfo::dataDirectory(Ks::CommandLineMgr::get()->option("data").value_or(""));
    Ks::AppLogMgr::get()->open(Ks::PathInfo::logDirectory());
    qInstallMessageHandler(logQtMessage);

    QCoreApplication::setAttribute(Qt::AA_ShareOpenGLContexts);
    QApplication application(count_, arguments_);
    QApplication::setApplicationName("Veltra");
    // Qt has taken over the user's locale; numbers in files and commands are always written in the same way.
    std::setlocale(LC_NUMERIC, "C");

    Ku::ScriptedAnswers::get()->automated(automated_);
    if (Ks::CommandLineMgr::get()->optionInCommandLine(serviceUtility.name()))
        return runServiceUtility();
    const QString left = Inbox::leave(Ks::CommandLineMgr::get()->targets());
    Ks::Status data = Ks::LocalService::get()->open({}, patience);
    // A program that is ending takes nothing any more: this one opens it then.
    while (!automated_ && data.matchingError("ALREADY_RUNNING") && QFile::exists(left))
        data = Ks::LocalService::get()->open({}, patience);
    if (!automated_ && !left.isEmpty() && !QFile::exists(left))
        return 0;
    // The user opened a file before this restart got that far, and so has a window. Caches that he wants
    // cleared would stay, though.
    if (isSuccessor && data.matchingError("ALREADY_RUNNING") &&
        !Ks::CommandLineMgr::get()->optionInCommandLine(clearUserCache.name()))
        return 0;
    if (!openData(data))
        return 1;
    Ks::UnfinishedFile::keepIn(Ks::PathInfo::userDataDirectoryLocal() / "unfinished");
    std::error_code ignored;
    std::filesystem::remove_all(Ks::TemporaryFile::folder(), ignored);
    clearCaches();
    Ks::Application::get()->start();
    // While the add-ins load, their commands make the window, which needs its font from the start. They also
    // bring style sheets of their own.
    dress();
    loadModules();
    dress();
    const Termination termination;
    Script script(linesToExecute());
    if (automated_)
        script.listen();
    Ku::WorkspaceMgr::get()->create();
    Ks::Application::get()->tasks()->add(
        [] {
            Ku::ApplicationEvent ready;
            Ku::ApplicationEventSource::get()->fireReady(ready);
            Ku::ApplicationEvent uiReady;
            Ku::ApplicationEventSource::get()->fireUIReady(uiReady);
        },
        "ApplicationReady");

    if (automated_)
        script.start();
    if (!Ks::Application::get()->isExiting()) {
        const Inbox inbox;
        QApplication::exec();
    } else if (!Ks::Application::get()->restartArguments()) {
        // The user doesn't want to sign in, however often the file was clicked.
        Inbox::clear();
    }
    shutDown();
    // As a shell reports it.
    if (Termination::signal() != 0)
        return 128 + Termination::signal();
    return script.failed() ? 1 : 0;
}

/// Tells how taking the data folder went, which one program at a time can work with, and opens the service's
/// door for pages.
bool Program::openData(const Ks::Status& status) {
    if (status.isError()) {
        Ks::IString message = status.toString();
        if (!status.matchingError("ALREADY_RUNNING"))
            message += L"\nThe data folder is " +
                       Ks::ToIString(Ks::PathInfo::userDataDirectory().parent_path()) +
                       L". To use another one, start with the option -data and its path.";
        std::cerr << Ks::ToHString(message) << std::endl;
        dress();
        Ku::MessageBox::error(Ks::Strings::sanitizeName(message));
        return false;
    }
    if (status.isWarning()) {
        std::cerr << Ks::ToHString(status.toString()) << std::endl;
        Ks::Application::get()->tasks()->add(
            [status] { Ku::MessageBox::warning(Ks::Strings::sanitizeName(status.toString())); },
            "DataWarning");
    }
    Ks::ServiceServer::get()->address();
    return true;
}

void Program::loadModules() {
    Ks::AddInMgr::get()->isInternalBuild(!Ks::ApplicationOptions::isProductionConfig());
    const Ks::Status status = Ks::AddInMgr::get()->loadAddIns(Ks::PathInfo::coreAddInDirectory());
    if (status.isError())
        Ku::MessageBox::error(status.toString());
    // The modules have brought options of their own.
    Ks::CommandLineMgr::get()->read(count_, arguments_);
}

void Program::shutDown() {
    // Whatever still asks a service that was made slow gets its answer now: nobody shall wait for the end.
    Ks::LocalService::get()->answers("good");
    Ku::ApplicationEvent closing(Ks::Event::before);
    Ku::ApplicationEventSource::get()->fireClosing(closing);
    Ku::WorkspaceMgr::get()->closeAll();
    // Uploads, requests, workers and widgets that wait for their deletion may run code of the modules.
    Ks::CloudService::CloudFileStore::get()->stopUploadThreads(std::chrono::seconds(10));
    Ks::HTTPClient::shutdown();
    Ks::ThreadPool::stopSharedThreadPool();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    Ks::AddInMgr::get()->unloadAddIns();
    Ks::OptionMgr::get()->save();
    Ks::Application::get()->stop();
    Ks::ServiceServer::get()->stop();
    Ks::LocalService::get()->close();
    if (const auto& arguments = Ks::Application::get()->restartArguments())
        startSuccessor(*arguments);
}

}  // namespace Veltra
