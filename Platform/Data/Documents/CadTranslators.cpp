#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/MeshFile.h"
#include "Platform/Data/Documents/Translator.h"
#include "Platform/Data/Documents/Triangles.h"

#include <QtCore/QDeadlineTimer>
#include <QtCore/QProcess>

#include <sys/prctl.h>
#include <sys/resource.h>

#include <csignal>

namespace fs = std::filesystem;

namespace Ks {

namespace {

/// The program that reads exact geometry. It is a process of its own, since its library crashes on some
/// damaged files. See Platform/CadFiles.
fs::path readerProgram() {
    std::error_code ignored;
    return fs::read_symlink("/proc/self/exe", ignored).parent_path() / "veltra-cad-reader";
}

Status error(const char* key, const char* english, const IString& path) {
    return StatusCode::makeError(StringTable::getLocalizedString("Platform", key, english) + path);
}

/// Runs the reader. `Platform/CadFiles/Main.cpp` says what it writes into `folder`.
Status translate(const IString& path, const fs::path& folder) {
    std::error_code unreadable;
    const auto bytes = fs::file_size(toPath(path), unreadable);
    if (unreadable)
        return FileUtil::failure(toPath(path), unreadable.value());
    // A damaged file can keep the reader busy forever, so it is stopped after this much processor time. A
    // limit for elapsed time alone would also stop good files on a busy machine. Good files need a few
    // seconds a megabyte, and a little more when many processors share the work.
    const rlim_t seconds = 30 + bytes / 13'000;
    const QDeadlineTimer stuck(std::chrono::seconds(20 * seconds));

    QProcess reader;
    reader.setStandardErrorFile(QProcess::nullDevice());
    reader.setChildProcessModifier([seconds] {
        const rlimit time{seconds, seconds + 1}, none{0, 0};
        ::setrlimit(RLIMIT_CPU, &time);
        ::setrlimit(RLIMIT_CORE, &none);
        ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    });
    reader.start(toQString(readerProgram().string()), {toQString(path), toQString(folder.string())});
    if (!reader.waitForStarted())
        return error("NoCadFiles", "Files of this kind can't be read here: ", path);
    Progress& progress = Progress::current();
    // Closing the program also stops the reader, since the program can only end when this work has ended.
    const auto isUnwanted = [&progress] {
        return progress.isCancelled() ||
               OperationContext::isOperationActive(OperationContext::eApplicationClosing);
    };
    while (reader.state() != QProcess::NotRunning) {
        if (isUnwanted() || stuck.hasExpired())
            reader.kill();
        reader.waitForFinished(50);
        while (reader.canReadLine())
            progress.report(reader.readLine().trimmed().toInt() / 100.0);
    }
    const bool crashed = reader.exitStatus() == QProcess::CrashExit;
    // When the system ends the program, the reader gets the same signal, and often ends first.
    constexpr int ends[]{SIGHUP, SIGINT, SIGTERM};
    if (isUnwanted() || (crashed && std::ranges::count(ends, reader.exitCode())))
        return LongWork::cancelled();
    if (!crashed && reader.exitCode() == 0)
        return {};
    constexpr int noRoom = 3;
    if (!crashed && reader.exitCode() == noRoom)
        return FileUtil::failure(folder, ENOSPC);
    appLog(LogType::error, L"The reader of " + path + L" ended with " + std::to_wstring(reader.exitCode()));
    if (stuck.hasExpired() || (crashed && reader.exitCode() == SIGXCPU))
        return error("CadFileTooSlow", "Reading the file took too long. It may be damaged: ", path);
    return error("CadFileDamaged", "The file is damaged: ", path);
}

/// Turns the solids of a file into bodies whose surfaces look smooth.
class CadTranslator : public Translator {
public:
    using Translator::Translator;

protected:
    bool read(const IString& path, Asset* into, Status& status) const override {
        const QTemporaryDir temporary(toQString((TemporaryFile::folder() / "XXXXXX").native()));
        if (!temporary.isValid())
            status += FileUtil::failure(TemporaryFile::folder(), errno);
        const fs::path folder = temporary.path().toStdString();
        if (status.isError() || (status += translate(path, folder)).isError())
            return false;
        BodyAdder adder(into);
        std::ifstream lines(folder / "solids");
        int solids = 0;
        for (; const auto content = FileUtil::readTextFile(folder / std::to_string(solids)); ++solids) {
            const auto mesh = MeshFile::read(*content);
            if (!mesh)
                return false;
            DrGePoint3d origin;
            Color color;
            std::string name;
            lines >> origin.x >> origin.y >> origin.z >> color.red >> color.green >> color.blue;
            std::getline(lines, name);
            adder.add(Strings::trimmed(ToIString(name)), mesh, origin,
                      color.red < 0 ? std::nullopt : std::optional(color));
        }
        if (solids > 0 && fs::exists(folder / "incomplete"))
            warnOfErrors(path, status);
        return solids > 0;
    }
};

/// Makes a translator if the reader program is installed.
std::unique_ptr<CadTranslator> offer(const char* identifier, const wchar_t* name, const wchar_t* extensions) {
    std::error_code ignored;
    return fs::exists(readerProgram(), ignored)
               ? std::make_unique<CadTranslator>(identifier, name, extensions)
               : nullptr;
}

const auto step = offer("STEPTranslator", L"STEP Files", L"*.step;*.stp");
const auto iges = offer("IGESTranslator", L"IGES Files", L"*.iges;*.igs");

}  // namespace
}  // namespace Ks
