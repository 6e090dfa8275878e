#include "Tests/Support/TestSupport.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/OS.h"
#include "UI/Client/Dialogs/MessageBox.h"

#include <QtCore/QDir>
#include <QtCore/QTemporaryDir>
#include <QtWidgets/QApplication>

namespace Tests {

namespace {
std::filesystem::path root;
}

std::filesystem::path dataFolder() {
    return root;
}

std::filesystem::path sourceFolder() {
    return VELTRA_SOURCE;
}

std::filesystem::path newFolder() {
    static int counter = 0;
    const auto folder = root / ("test" + std::to_string(++counter));
    std::filesystem::create_directories(folder);
    return folder;
}

}  // namespace Tests

int main(int count, char** arguments) {
    ::testing::InitGoogleTest(&count, arguments);
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    Ks::OS::prepareWebEngine();
    // Tests change these while other threads read the environment, which only variables that exist allow.
    qputenv("KORVANE_OFFSCREEN_MODE", "");
    qputenv("TMPDIR", QDir::tempPath().toUtf8());
    const QTemporaryDir folder;
    Tests::root = folder.path().toStdString();
    Ks::PathInfo::dataDirectory(Tests::root);
    QCoreApplication::setAttribute(Qt::AA_ShareOpenGLContexts);
    QApplication application(count, arguments);
    std::setlocale(LC_NUMERIC, "C");
    Ku::ScriptedAnswers::get()->automated(true);
    Ks::Application::get()->start();
    const int result = RUN_ALL_TESTS();
    Ks::Application::get()->stop();
    return result;
}
