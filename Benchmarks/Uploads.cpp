#include "Benchmarks/MeasuredProgram.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Framework/CommandMgr.h"

#include <QtCore/QDirIterator>
#include <QtCore/QElapsedTimer>
#include <QtCore/QRandomGenerator>
#include <QtCore/QTemporaryDir>
#include <QtCore/QTimer>
#include <QtWidgets/QApplication>

#include <benchmark/benchmark.h>

#include <unistd.h>

namespace {

/// Gives the upload dialog a file or folder and presses Upload. Measures the time until the dialog is
/// visible, and from then until the user can go on working and until everything is uploaded.
Ks::TextCommandResult upload(const Ks::TextCommandParameters& parameters) {
    Ks::waitFor([] { return false; }, 2500);
    const Ks::JSONNode files("[]");
    files.push_back(parameters[0]);
    Ku::CommandContext context(Ku::CommandContext::programCode);
    context.addArgument("files", files.toIString());
    context.addArgument("append", L"true");
    QDirIterator inner(Ks::toQString(parameters[0]), QDir::Files, QDirIterator::Subdirectories);
    int expected = storedFiles() + !QFileInfo(Ks::toQString(parameters[0])).isDir();
    for (; inner.hasNext(); inner.next())
        ++expected;
    Measurement listed, queued, arrived;
    QElapsedTimer clock, sinceBeat;
    QTimer beat;
    QObject::connect(&beat, &QTimer::timeout, [&] {
        if (sinceBeat.isValid()) {
            arrived.longestFreeze = std::max(arrived.longestFreeze, double(sinceBeat.restart()));
        } else if (QWidget* const dialog = QApplication::activeModalWidget()) {
            dialog->repaint();
            listed.milliseconds = double(clock.restart());
            sinceBeat.start();
            Ku::DialogScript::get()->add(L"uploadButton", L"click");
        }
    });
    beat.start(4);
    clock.start();
    const Ks::Status status = Ku::CommandMgr::get()->executeCommand(L"UploadCommand", context);
    queued.milliseconds = double(clock.elapsed());
    if (status.isError() || !sinceBeat.isValid() ||
        !Ks::waitFor([] { return !Ks::CloudService::CloudFileStore::get()->isUploading(); }, 100'000))
        return {1, L"The files have not arrived."};
    arrived.milliseconds = double(clock.elapsed());
    if (storedFiles() < expected)
        return {1, L"Some files could not be uploaded."};
    arrived.peakMegabytes = peakMegabytes();
    return {0, (reportOf(listed) + "\n" + reportOf(arrived) + "\n" + reportOf(queued)).toStdWString()};
}

const Ks::TextCommandFunction uploadText{"Benchmark", "Upload", "Upload a file or folder and measure it.",
                                         "%s", upload};

/// Returns nothing after a failure.
std::vector<Measurement> measureUpload(benchmark::State& state, const QString& path) {
    const QTemporaryDir data;
    const auto found = runProgram(data.path(), {"Benchmark.Upload " + path});
    if (found.empty()) {
        state.SkipWithError("the program failed");
        return found;
    }
    state.SetIterationTime(found[1].milliseconds / 1000);
    state.counters["longestFreeze"] = found[1].longestFreeze;
    state.counters["peakMB"] = found[1].peakMegabytes;
    return found;
}

/// Limits: the upload dialog lists the files within a second, and two seconds after the click on Upload the
/// user can go on working.
void uploading1000Files(benchmark::State& state) {
    const QTemporaryDir folder;
    for (int i = 0; i < 1000; ++i) {
        const QString inner = QString("%1/%2/%3").arg(folder.path()).arg(i % 10).arg(i % 7);
        QDir().mkpath(inner);
        if (QFile file(QString("%1/File %2.txt").arg(inner).arg(i)); file.open(QFile::WriteOnly))
            file.write(QByteArray::number(i));
    }
    for (auto _ : state) {
        if (const auto found = measureUpload(state, folder.path()); !found.empty()) {
            state.counters["listedMs"] = found[0].milliseconds;
            state.counters["heldMs"] = found[2].milliseconds;
        }
    }
}
BENCHMARK(uploading1000Files)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

/// Copies an open file and flushes the copy, which is kept. Returns the milliseconds.
double copyAndFlush(QFile& file, const QString& path) {
    std::vector<char> block(1 << 20);
    QFile copy(path);
    QElapsedTimer clock;
    clock.start();
    file.seek(0);
    copy.open(QFile::WriteOnly | QFile::Unbuffered);
    for (qint64 count; (count = file.read(block.data(), qint64(block.size()))) > 0;)
        copy.write(block.data(), count);
    ::fsync(copy.handle());
    return double(clock.elapsed());
}

/// Limit: the upload takes at most 1.5 times as long as copying and flushing the file, and a larger file
/// needs no more memory.
void uploading2GB(benchmark::State& state) {
    const QTemporaryDir folder;
    QFile file(folder.filePath("Scan.bin"));
    std::vector<quint32> block(1 << 18);
    QRandomGenerator(1).fillRange(block.data(), qsizetype(block.size()));
    file.open(QFile::ReadWrite | QFile::Unbuffered);
    for (int i = 0; i < 2048; ++i)
        file.write(reinterpret_cast<const char*>(block.data()), 1 << 20);
    ::fsync(file.handle());
    for (auto _ : state) {
        // Measured before and after, since disks get slower under load.
        const double before = copyAndFlush(file, folder.filePath("before"));
        const auto found = measureUpload(state, file.fileName());
        const double after = copyAndFlush(file, folder.filePath("after"));
        if (!found.empty())
            state.counters["timesBareWork"] = found[1].milliseconds / ((before + after) / 2);
    }
}
BENCHMARK(uploading2GB)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
