#pragma once

#include "Tests/Support/TestSupport.h"

#include <QtCore/QCoreApplication>
#include <QtCore/QProcess>

namespace Tests {

/// The result of a run of the program.
struct Outcome {
    int status = -1;
    std::string output;
    std::string errors;
};

/// Runs the program with these text commands, as a script would. Runs with the same data folder share their
/// data.
inline Outcome execute(const QStringList& lines, const std::filesystem::path& data = newFolder(),
                       const QStringList& options = {}, int patience = 120000) {
    QProcess program;
    program.start(QCoreApplication::applicationDirPath() + "/veltra",
                  options + QStringList{"-data", QString::fromStdString(data.string()), "execute"} + lines);
    EXPECT_TRUE(program.waitForFinished(patience)) << program.errorString().toStdString();
    return {program.exitStatus() == QProcess::NormalExit ? program.exitCode() : -1,
            program.readAllStandardOutput().toStdString(), program.readAllStandardError().toStdString()};
}

}  // namespace Tests
