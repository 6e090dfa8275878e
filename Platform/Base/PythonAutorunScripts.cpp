/*
 * Runs the user's Python scripts at startup and asks their registered functions before the program
 * closes. run() names each script in a marker file while it works; a marker that is still there at
 * the next start tells which script ended the program. Scripts register through the text command
 * Scripts.OnClosing, which fills the list that fireClosingDown() goes through.
 */
#include "Platform/Base/PythonAutorunScripts.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/FolderEntries.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"

#include <QtCore/QScopedValueRollback>

namespace Ks {

PythonAutorunScripts* PythonAutorunScripts::get() {
    static auto* instance = new PythonAutorunScripts;
    return instance;
}

Status PythonAutorunScripts::run() {
    Status mistakes;
    // The set sorts the paths as text, so "10.py" runs before "2.py".
    std::set<std::filesystem::path> files;
    for (const auto& entry : folderEntries(PathInfo::scriptsDirectory() / "startup")) {
        if (entry.extension() == ".py")
            files.insert(entry);
    }
    // The name of the running script. If it ends the program, the next start runs no scripts, since the
    // program could never be opened again.
    const auto running = PathInfo::scriptsDirectory() / "running";
    std::error_code ignored;
    if (const auto fatal = FileUtil::readTextFile(running)) {
        // Removing the marker limits the skipping to this one start. The start after it runs the
        // scripts again.
        std::filesystem::remove(running, ignored);
        mistakes.addError(ToIString(*fatal) + L": " +
                          StringTable::getLocalizedString("KsBase", "ScriptEndsProgram",
                                                          "The program ended while it ran this script, so no "
                                                          "startup script was run this time."));
        return mistakes;
    }
    for (const auto& file : files) {
        Status status;
        // This has to be written before the script runs, since nothing after the call is reached
        // if the script ends the program.
        FileUtil::writeFile(running, file.filename().string());
        PythonManager::get()->runScriptFile(file, status);
        // The marker stays here on purpose: a script that asks for the exit counts as one that
        // ends the program, and the scripts after it don't run.
        if (Application::get()->isExitRequested())
            return mistakes;
        std::filesystem::remove(running, ignored);
        if (!status.isError() || LongWork::wasCancelled(status))
            continue;
        const IString mistake = ToIString(file.filename()) + L": " + status.toString();
        appLog(LogType::error, mistake);
        mistakes.addError(mistake);
    }
    return mistakes;
}

bool PythonAutorunScripts::fireClosingDown(Status& status) {
    // The system may end the program while one of the functions runs.
    static bool isFiring = false;
    // A nested call doesn't hold up the closing; the outer call still decides by its own result.
    if (isFiring)
        return true;
    const QScopedValueRollback firing(isFiring, true);
    bool mayClose = true;
    // Goes through a copy, since a function may register another one, which could move the
    // elements of closing_. The loop goes on after a refusal, so the later functions are called
    // too.
    for (const PythonCallback& function : std::vector(closing_)) {
        if (function(JSONNode(), &status))
            continue;
        mayClose = false;
        status.addError(
            StringTable::getLocalizedString("KsBase", "ScriptKeepsOpen",
                                            "A script still works, and keeps the program open: ") +
            function.file());
    }
    return mayClose;
}

namespace {

const TextCommandSubjectArea area("Scripts", "Scripts that work beside the user");
const TextCommandFunction onClosing(
    "Scripts", "OnClosing",
    "Calls a script's function before the program closes. It answers False to keep it open.",
    "Scripts.OnClosing <function>", [](const TextCommandParameters& parameters) {
        const PythonCallback function(parameters[0]);
        if (!function.isValid())
            return TextCommandResult(1, L"Only a script can give a function.");
        // Nothing takes a function out of the list again, so one that is registered twice is
        // called twice.
        PythonAutorunScripts::get()->onClosing(function);
        return TextCommandResult();
    });

}  // namespace
}  // namespace Ks
