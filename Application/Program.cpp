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
#include "Platform/Base/ScriptLine.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Archives/ArchiveImport.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/ServiceServer.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/ApplicationEvents.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Windows/Workspace.h"

#include <QtCore/QRegularExpression>
#include <QtCore/QSettings>
#include <QtCore/QTemporaryFile>
#include <QtWidgets/QApplication>

#include <malloc.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <iostream>
#include <span>

namespace Veltra {

namespace {

/// How many milliseconds to wait for the data folder: another program that uses it may be closing.
constexpr int patience = 2000;

const Ks::CommandLineOption clearUserCache("ClearUserCache",
                                           "Starts with empty caches, but keeps the copies of designs");
const Ks::CommandLineOption serviceUtility("serviceUtil",
                                           "Opens only the tools for a program that does not start");

/// Removes what pages have stored, and pictures that can be made or downloaded again. Cached designs stay,
/// since a user who works offline has no others.
void clearCaches() {
    if (!Ks::CommandLineMgr::get()->optionInCommandLine(clearUserCache.name()))
        return;
    const std::filesystem::path local = Ks::PathInfo::userDataDirectoryLocal();
    std::error_code ignored;
    for (const auto& folder :
         {local / "web", local / "commentsOssImages", Ks::PathInfo::cloudCacheDirectory() / "Avatars"})
        std::filesystem::remove_all(folder, ignored);
}

/// Writes Qt's messages to the log. Standard error gets only fatal ones, since scripts read it.
void logQtMessage(QtMsgType type, const QMessageLogContext&, const QString& text) {
    if (type == QtFatalMsg)
        std::cerr << text.toStdString() << std::endl;
    const bool isTrouble = type != QtDebugMsg && type != QtInfoMsg;
    // Removes the query of addresses, which may contain the service's key.
    static const QRegularExpression query(R"((https?://[^\s?']*)\?[^\s']*)");
    Ks::appLog(isTrouble ? Ks::LogType::warning : Ks::LogType::detail,
               "Qt: " + QString(text).replace(query, "\\1").toStdString());
    backUpIfDisplayIsLost(text);
}

/// Sets HOME if it is missing, as in a service of the system. Otherwise the program would use a new, empty
/// data folder. Returns false if the user has no home folder and there is no option -data.
bool findHome() {
    if (!qEnvironmentVariableIsEmpty("HOME"))
        return true;
    const passwd* const user = ::getpwuid(::getuid());
    return (user && user->pw_dir && *user->pw_dir && qputenv("HOME", user->pw_dir)) ||
           Ks::CommandLineMgr::get()->option("data");
}

/// If the data belongs to another user, prints an error and returns true. This happens when the administrator
/// runs a job in a user's name. Stored files are private, so their owner could no longer open his designs.
bool isDataOfAnotherUser() {
    const std::filesystem::path folder = Ks::PathInfo::userDataDirectory();
    struct stat data {};
    if (::stat(folder.c_str(), &data) != 0 || data.st_uid == ::geteuid())
        return false;
    // Network disks and containers may show another owner for everything that the user stores there.
    QTemporaryFile probe(QString::fromStdString(folder / "XXXXXX"));
    struct stat file {};
    if (probe.open() && ::fstat(probe.handle(), &file) == 0 && file.st_uid == data.st_uid)
        return false;
    const passwd* const owner = ::getpwuid(data.st_uid);
    const std::string name = owner ? owner->pw_name : std::to_string(data.st_uid);
    std::cerr << "The data folder " << folder.parent_path().string() << " belongs to the user " << name
              << ", who could not open what you save there. Start the program as this user, with su or "
                 "setpriv, or name another data folder with the option -data."
              << std::endl;
    return true;
}

/// Whether somebody has said where the program shows its window.
bool isPlatformNamed(std::span<char* const> arguments) {
    return qEnvironmentVariableIsSet("QT_QPA_PLATFORM") ||
           std::ranges::any_of(arguments, [](std::string_view word) {
               return word.starts_with("-platform") || word.starts_with("--platform");
           });
}

void prepareEnvironment(bool isHidden) {
    // A script shows no window, in which the user's next clicks would change its design. It doesn't use the
    // display for drawing either, since it would end with the desktop's session.
    if (isHidden) {
        qputenv("QT_QPA_PLATFORM", "offscreen");
        qunsetenv("DISPLAY");
        qunsetenv("WAYLAND_DISPLAY");
    }
    Ks::OS::prepareWebEngine();
    if (qEnvironmentVariableIsSet("QTWEBENGINE_CHROMIUM_FLAGS"))
        return;
    // Pages are drawn without the graphics card, since they would stay white if it doesn't work. All our
    // pages share one process, since starting another takes longer than showing a page.
    qputenv("QTWEBENGINE_CHROMIUM_FLAGS", "--disable-gpu --log-level=3 --process-per-site");
    // With emulated OpenGL, each frame of a spinner draws the whole window. On a busy machine no time would
    // remain for the page's messages, so the spinner would never end.
    if (!qEnvironmentVariableIsSet("QT_QUICK_BACKEND"))
        qputenv("QT_QUICK_BACKEND", "software");
}

/// The lines of a script. The files and links before them are opened first.
std::vector<Ks::IString> linesToExecute() {
    std::vector<Ks::IString> lines;
    if (!Ks::CommandLineMgr::get()->actionInCommandLine("execute"))
        return lines;
    for (const std::string& target : Ks::CommandLineMgr::get()->targets()) {
        const QString path = Inbox::absolute(Ks::toQString(target));
        lines.push_back((path.startsWith('/') ? L"Document.Open " : L"Document.OpenLink ") +
                        Ks::Strings::quote(path.toStdWString()));
    }
    for (const Ks::HString& line : Ks::CommandLineMgr::get()->actionArguments())
        lines.push_back(Ks::ToIString(line));
    return lines;
}

/// Opens the data folder. Returns no value if this process isn't needed, usually because a running program
/// uses the folder and opens what the user has asked for.
std::optional<Ks::Status> openUnlessHandedOver(bool isSuccessor) {
    const auto& targets = Ks::CommandLineMgr::get()->targets();
    const QString left = targets.empty() && isSuccessor ? QString() : Inbox::leave(targets);
    Ks::Status data = Ks::LocalService::get()->open({}, patience);
    // If the running program is about to end, it no longer takes files from the inbox. Then this process
    // waits for its end, also while it asks the user something. A program that hangs notices no file. This
    // process only waits for it if there is something to open.
    constexpr int mostRounds = 15;
    for (int round = 0; data.matchingError("ALREADY_RUNNING") && QFile::exists(left) &&
                        (round < mostRounds || !targets.empty() || Inbox::isNoticed(left));
         ++round) {
        if (round == 0 && !targets.empty())
            std::cerr << "The open window will take this as soon as it can, for example after the sign-in."
                      << std::endl;
        data = Ks::LocalService::get()->open({}, patience);
    }
    if (!left.isEmpty() && !QFile::exists(left))
        return {};
    // The user is told to open them again, since a script opens no files of others.
    if (!left.isEmpty() && (targets.empty() || data.matchingError("SCRIPT_RUNNING")))
        QFile::remove(left);
    // During a restart, the user may have started the program in another way, such as by opening a file. Then
    // this process isn't needed, unless it was started to clear the caches.
    if (isSuccessor && data.matchingError("ALREADY_RUNNING") &&
        !Ks::CommandLineMgr::get()->optionInCommandLine(clearUserCache.name()))
        return {};
    return data;
}

void dress() {
    Ku::Theme::get()->apply();
    QApplication::setWindowIcon(Ku::Icons::named("mark"));
}

/// Shows the service utility. The text commands of the command line run before, so that scripts can press its
/// buttons with `Test.Dialog`.
int runServiceUtility() {
    dress();
    for (const Ks::IString& each : linesToExecute()) {
        const Ks::ScriptLine line(each);
        const auto result = Ks::TextCommandMgr::get()->executeCommand(line.command);
        if (result.code != 0)
            std::cerr << Ks::ToHString(result.message) << std::endl;
        if (result.code != 0 && !line.mayFail)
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
    // The meshes of closed designs go back to the system at once. Without this, the allocator would keep
    // large blocks for each thread as soon as the first ones were freed.
    ::mallopt(M_MMAP_THRESHOLD, 1'000'000);
    if (!findHome()) {
        std::cerr << "The variable HOME is missing. Set it, or name a data folder with the option -data."
                  << std::endl;
        return 1;
    }
    const bool isSuccessor = waitForPredecessor();
    prepareEnvironment(automated_ && !isPlatformNamed({arguments_, std::size_t(count_)}));
    Ks::PathInfo::dataDirectory(Ks::CommandLineMgr::get()->option("data").value_or(""));
    if (isDataOfAnotherUser())
        return 1;
    Ks::AppLogMgr::get()->open(Ks::PathInfo::logDirectory());
    qInstallMessageHandler(logQtMessage);

    QCoreApplication::setAttribute(Qt::AA_ShareOpenGLContexts);
    QApplication application(count_, arguments_);
    QApplication::setApplicationName("Veltra");
    // Qt's file dialogs keep their last folders in a file of Qt.
    if (Ks::CommandLineMgr::get()->option("data"))
        QSettings::setPath(QSettings::NativeFormat, QSettings::UserScope,
                           QString::fromStdString(Ks::PathInfo::optionsDirectory()));
    // Qt has set the user's locale, but numbers in files and commands always have the same form.
    std::setlocale(LC_NUMERIC, "C");

    Ku::ScriptedAnswers::get()->automated(automated_);
    if (automated_)
        Ku::FileDialogUI::get()->scriptsDirectory(QDir::currentPath().toStdWString());
    if (Ks::CommandLineMgr::get()->optionInCommandLine(serviceUtility.name()))
        return runServiceUtility();
    const auto data = automated_ ? std::optional(Ks::LocalService::get()->open({}, patience))
                                 : openUnlessHandedOver(isSuccessor);
    if (!data)
        return 0;
    if (!openData(*data))
        return 1;
    Ks::UnfinishedFile::keepIn(Ks::PathInfo::userDataDirectoryLocal() / "unfinished");
    Ks::ArchiveImport::removeTemporaryFiles();
    clearCaches();
    Ks::Application::get()->start();
    // Called before loading the add-ins, since some of their commands already make the first window, which
    // needs the font, and again afterwards, since add-ins bring style sheets.
    dress();
    loadModules();
    dress();
    const Termination termination;
    Script script(linesToExecute());
    if (automated_)
        script.listen();
    // The user may sign in before the main loop runs. Files wait until then.
    std::optional<Inbox> inbox;
    if (!automated_)
        inbox.emplace(false);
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
        if (!automated_)
            inbox.emplace(true);
        QApplication::exec();
    } else if (!automated_ && !Ks::Application::get()->restartArguments()) {
        // The program ends before its main loop, usually because the user has closed the sign-in dialog. So
        // the files that were to be opened are forgotten.
        Inbox::clear();
    }
    inbox.reset();
    script.reportSkippedLines();
    shutDown();
    // The exit status that a shell reports for a signal.
    if (Termination::signal() != 0)
        return 128 + Termination::signal();
    return script.failed() ? 1 : 0;
}

/// Reports errors from opening the data folder, which only one program can use at a time, and starts the
/// service's server for pages.
bool Program::openData(const Ks::Status& status) {
    if (status.isError()) {
        Ks::IString message = status.toString();
        if (!status.matchingError("ALREADY_RUNNING") && !status.matchingError("SCRIPT_RUNNING"))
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
    // Reads the command line again, since modules have added options of their own.
    Ks::CommandLineMgr::get()->read(count_, arguments_);
}

void Program::shutDown() {
    // Ends the delays of `Store.Answers`, so that closing doesn't wait for them.
    Ks::LocalService::get()->answers("good");
    Ku::ApplicationEvent closing(Ks::Event::before);
    Ku::ApplicationEventSource::get()->fireClosing(closing);
    Ku::WorkspaceMgr::get()->closeAll();
    // Ended before the modules are unloaded, since uploads, requests, workers and deleted widgets may still
    // run their code.
    Ks::CloudService::CloudFileStore::get()->stopUploadThreads(std::chrono::seconds(10));
    // A script has reported its failures.
    if (!automated_)
        Ks::NotificationStore::get()->storeUnread();
    Ks::HTTPClient::shutdown();
    Ks::ThreadPool::stopSharedThreadPool();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    Ks::AddInMgr::get()->unloadAddIns();
    Ks::OptionMgr::get()->save();
    Ks::Application::get()->stop();
    Ks::ServiceServer::get()->stop();
    auto arguments = Ks::Application::get()->restartArguments();
    // Only the successor empties the caches. Another process that waits for the data folder would get it
    // first.
    if (arguments && !arguments->empty() && !automated_)
        Inbox::leaveToSuccessor();
    Ks::LocalService::get()->close();
    if (arguments) {
        // After a script, the new process only does what the restart is for, such as emptying the caches, and
        // ends. As the script's child, it would have no window.
        if (automated_)
            arguments->emplace_back("execute");
        startSuccessor(*arguments);
    }
}

}  // namespace Veltra
