#include "Platform/Base/AddIn.h"
#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/CommandLine.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/FolderEntries.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OperationContext.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Testing/Debug/DebugCommand.h"

#include <QtCore/QProcess>

namespace Ku::Commands {

namespace {

namespace fs = std::filesystem;

QString textOf(const fs::path& path) {
    return QString::fromStdString(path.string());
}

// ---- KTest, the tool that controls the application from outside

bool isKTestRunning(qint64 process) {
    QFile file(QString("/proc/%1/stat").arg(process));
    // The file contains the name and then the state. "Z" means that the process has ended but still has an
    // entry.
    static const QRegularExpression running(R"(^\d+ \(KTest(\.exe)?\) [^Z])");
    return file.open(QIODevice::ReadOnly) && running.match(QString::fromUtf8(file.readAll())).hasMatch();
}

/// Reads in the settings of KTest's launcher which program it starts. Empty if they don't name one.
QString readLauncherCommand(const fs::path& settings) {
    for (const QString& line : Ks::toQString(Ks::FileUtil::readTextFile(settings).value_or("")).split('\n')) {
        if (line.contains("cmd"))
            return line.section('=', 1, 1).remove('"').replace('\\', '/').trimmed();
    }
    return {};
}

QString installedKTest() {
    std::error_code ignored;
    for (const fs::path& entry : Ks::folderEntries(Ks::PathInfo::userDataDirectoryLocal() / "ktestSA")) {
        if (const fs::path settings = entry / "VeltraLauncher.exe.ini"; fs::exists(settings, ignored))
            return readLauncherCommand(settings);
    }
    return {};
}

void showNotInstalled() {
    const QString address =
        Ks::toQString(Ks::ApplicationOptions::tryGet(L"ktestDownloadUrl")).toHtmlEscaped();
    MessageManager::get()->addMessage(Message::make(
        L"Connect KTest Warning, KTest software has not been installed in your computer, Please "
        L"download the KTest software from the web : <a href=\"" +
            address.toStdWString() + L"\">Download KTest</a>",
        L"ktest_missing2", MessageBox::warningIcon));
}

void launchKTest(const CommandContext&, Ks::Status& status) {
    static qint64 launched = 0;
    const QString program = installedKTest();
    if (program.isEmpty())
        return showNotInstalled();
    // If the module can't be loaded, the tool is started anyway, since it can show what is missing.
    if (!Ks::AddInMgr::get()->addInLoaded("KaKTest10"))
        Ks::AddInMgr::get()->loadAddIn(Ks::OS::platformGetAppDirectory() / "KTest" / "libKaKTest10.so",
                                       status);
    if (isKTestRunning(launched))
        return;
    const QStringList arguments{"-execute",
                                QString("KTestStart.ImportVeltraPID %1").arg(Ks::OS::platformProcessId()),
                                "-favoriteVeltraPath", textOf(Ks::OS::platformGetExecutablePath())};
    if (!QProcess::startDetached(program, arguments, {}, &launched))
        return status.addError(localizedString("KTestNotStarted", "KTest could not be started from %1%.",
                                               program.toStdWString()));
    Ks::TextCommandMgr::get()->executeCommand(L"KTestAutomationServer.Activate");
}

bool inDebugEnvironment() {
    return UIBaseOptionGroupDI::get()->displayDebugEnvironment();
}

// ---- the test program of the CAM library

Ks::TextCommandResult runLibraryTest() {
    const fs::path folder = Ks::OS::platformGetExecutableDirectory();
    const QString program = textOf(folder / "kestlib-test.exe"),
                  results = textOf(folder / "kestlib-testResult.json");
    if (!QFile::exists(program))
        return {1, L"The kest lib unit test is not installed: " + program.toStdWString()};

    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    QStringList libraries;
    for (const char* name : {"VCAM", "Veltra", "VeveraDevevido"})
        libraries << textOf(folder / "Applications" / name);
    libraries << environment.value("LD_LIBRARY_PATH").split(':', Qt::SkipEmptyParts);
    environment.insert("LD_LIBRARY_PATH", libraries.join(':'));

    // Deletes the results of an earlier run, so that the message can't refer to them.
    QFile::remove(results);
    QProcess process;
    process.setProcessEnvironment(environment);
    process.setProcessChannelMode(QProcess::ForwardedChannels);
    process.start(program, {"-r", "junit", "-o", results});
    if (!process.waitForStarted())
        return {1, L"The kest lib unit test could not be started: " + process.errorString().toStdWString()};
    constexpr int patience = 3000000;
    if (!Ks::waitUnlessClosing([&process] { return process.state() == QProcess::NotRunning; }, patience)) {
        process.kill();
        return {1, L"The kest lib unit test did not end, and was stopped."};
    }
    if (process.exitStatus() != QProcess::NormalExit)
        return {1, L"The kest lib unit test has crashed."};
    if (process.exitCode() != 0)
        return {1, L"The kest lib unit test has failed with code " + std::to_wstring(process.exitCode()) +
                       (QFile::exists(results) ? L". See " + results.toStdWString() : L".")};
    return {0, L"Successfully finished running kest lib unit test!"};
}

const Ks::TextCommandFunction libraryTestText{
    "Debug", "RunCAMKestLibTest", "Run CAM specific Kest lib unit test", "[/CloseAfterDone]",
    [](const Ks::TextCommandParameters& parameters) {
        const Ks::TextCommandResult result = runLibraryTest();
        if (parameters.hasFlag("CloseAfterDone"))
            Ks::TextCommandMgr::get()->executeCommand(L"Application.CloseAfterStartup");
        return result;
    }};

}  // namespace

struct KTestExcCmdDef : DebugCommand {
    KTestExcCmdDef()
        : DebugCommand({.id = "KTestExcCommand",
                        .name = localizedString("KTestExcCommand", "Show KTest"),
                        .groups = {CommandGroup::BaseGroup, CommandGroup::DebugGroup},
                        .applies = inDebugEnvironment,
                        .run = launchKTest}) {}
};
KU_ADDIN_MEMBER(KTestExcCmdDef);

/// The same command for the quick-access toolbar, which hides it while the option for the debug workspace is
/// off.
struct KTestExcMetaCmdDef : DebugCommand {
    KTestExcMetaCmdDef()
        : DebugCommand({.id = "KTestExcMetaCommand",
                        .name = localizedString("KTestExcMetaCommand", "Show KTest"),
                        .icon = Resources::KTest(),
                        .groups = {CommandGroup::BaseGroup, CommandGroup::DebugGroup},
                        .visible = inDebugEnvironment,
                        .run = [] { executeCommandById(L"KTestExcCommand"); }}) {}
};

/// If the tool has started this program, the toolbar needs no button for it.
static const AddInMember metaCommand{
    "KTestExcMetaCmdDef", []() -> std::shared_ptr<void> {
        if (Ks::CommandLineMgr::get()->optionInCommandLine("standaloneKTestStartVeltra"))
            return nullptr;
        return std::make_shared<KTestExcMetaCmdDef>();
    }};

}  // namespace Ku::Commands
