#pragma once

#include "Tests/Support/TestSupport.h"

#include <QtCore/QCoreApplication>
#include <QtCore/QProcess>

#include <random>

namespace Tests {

inline constexpr const char* folderVariable = "VELTRA_TEST_STORE";

/// Runs this test program once more, as another process with the same data. It performs one of the DISABLED_
/// tests of the suite OtherProgram.
class OtherProgram {
public:
    OtherProgram(const char* role, const std::filesystem::path& folder) {
        auto environment = QProcessEnvironment::systemEnvironment();
        environment.insert(folderVariable, QString::fromStdString(folder));
        environment.insert("TMPDIR", QString::fromStdString(newFolder()));
        process.setProcessEnvironment(environment);
        process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        process.start(QCoreApplication::applicationFilePath(),
                      {QString("--gtest_filter=OtherProgram.DISABLED_%1").arg(role),
                       "--gtest_also_run_disabled_tests"});
    }
    ~OtherProgram() {
        process.kill();
        process.waitForFinished();
    }

    /// Waits for the program's next line that begins with "@", and returns the rest of it; empty if the
    /// program ends or prints nothing for 30 seconds.
    QString line() {
        while (process.canReadLine() || process.waitForReadyRead(30000)) {
            while (process.canReadLine()) {
                const QString line = QString::fromUtf8(process.readLine()).trimmed();
                if (line.startsWith('@'))
                    return line.mid(1);
            }
        }
        return {};
    }

    QProcess process;
};

inline std::string contentOf(unsigned seed) {
    std::string content(1 + seed % 300'000, ' ');
    std::minstd_rand random(seed);
    for (char& c : content)
        c = char(random());
    return content;
}

}  // namespace Tests
