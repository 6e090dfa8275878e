/*
 * Starts the application with a temporary data folder and runs the registered benchmarks in it.
 * With a special first argument the same executable instead becomes one of two programs that
 * benchmarks start as separate processes.
 */
#include "Benchmarks/BareProgram.h"
#include "Benchmarks/MeasuredProgram.h"
#include "Platform/Base/AddIn.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/OS.h"

#include <QtCore/QTemporaryDir>
#include <QtWidgets/QApplication>

#include <benchmark/benchmark.h>

int main(int count, char** arguments) {
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    Ks::OS::prepareWebEngine();
    // Comes before the temporary folder and the QApplication, since this program gets its data
    // folder from its own command line.
    if (count > 1 && std::string_view(arguments[1]) == measuredProgramArgument)
        return beMeasuredProgram(count, arguments);
    const QTemporaryDir folder;
    Ks::PathInfo::dataDirectory(folder.path().toStdString());
    QCoreApplication::setAttribute(Qt::AA_ShareOpenGLContexts);
    QApplication application(count, arguments);
    if (count > 1 && std::string_view(arguments[1]) == barePageArgument)
        return showBarePage();
    Ks::Application::get()->start();
    benchmark::Initialize(&count, arguments);
    benchmark::RunSpecifiedBenchmarks();
    Ks::AddInMgr::get()->unloadAddIns();
    Ks::Application::get()->stop();
}
