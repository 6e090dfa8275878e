/*
 * Packs logs and other texts into one zip file for a problem report. gatherLogs and writeReport
 * choose the content and leave the work to write, which adds a description of the system, the
 * caller's files and the logs, and then saves the package. Logs pass through scrubbed on the way,
 * while the caller's files go in unchanged. An empty path tells the caller that no file was saved.
 */
#include "Platform/Data/Session/Diagnostics.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/FolderEntries.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Session/BaseAuth.h"

#include <QtCore/QSysInfo>

namespace fs = std::filesystem;

namespace Ks::Diagnostics {

namespace {

// Limits the ordinary logs only; session scripts are added after the cut.
constexpr std::size_t mostLogs = 20;

/// Removes secrets from a log. The log hides secrets that it knows, but earlier lines and lines of other
/// programs may contain some.
HString scrubbed(const HString& log) {
    // This group must not capture, since the replacement below relies on group 1 being the text to
    // keep.
    static const QString names =
        "(?:passw(?:or)?d|passphrase|token|secret|key|ticket|signature|authorization|cookie)";
    // Group 1 is the name with its separator, and the value after it is replaced. So
    // password=abc&x=1 becomes password=*****&x=1, and " --token abc" becomes " --token *****". A
    // quoted value is taken up to its closing quote, spaces included.
    static const QRegularExpression named("(" + names +
                                              R"(["']?\s*[:=]\s*(?:bearer |basic )?|bearer\s+|\s--?)" +
                                              names + R"(\s+)(?:"(?:[^"\\\n]|\\.)*"|'[^'\n]*'|[^\s&]+))",
                                          QRegularExpression::CaseInsensitiveOption);
    // Covers what stands between :// and @. The lookahead leaves the @ in place, so the host stays
    // readable.
    static const QRegularExpression inAddress(R"((://)[^\s/@]+(?=@))");
    HString token;
    BaseAuth::globalInstance()->getAccessToken(token);
    QString text = toQString(log);
    for (const QString& secret : {toQString(token), toQString(NetworkOptionGroup::get()->proxyPassword())}) {
        // Known secrets are replaced wherever they stand, even without a telling name. An empty
        // one has to be skipped, because QString would insert the stars around every character.
        if (!secret.isEmpty())
            text.replace(secret, "*****");
    }
    return text.replace(named, "\\1*****").replace(inAddress, "\\1*****").toStdString();
}

HString systemDescription() {
    return Services::ApplicationEditionService::get()->productNameWithVersion() + "\n" +
           QString("%1, kernel %2, %3\nQt %4\n")
               .arg(QSysInfo::prettyProductName(), QSysInfo::kernelVersion(),
                    QSysInfo::currentCpuArchitecture(), qVersion())
               .toStdString();
}

/// The newest logs, whose names sort by time, and the scripts of the last two sessions, if the user has
/// chosen to record them.
std::vector<fs::path> newestLogs() {
    std::vector<fs::path> logs;
    for (const fs::path& entry : folderEntries(PathInfo::logDirectory())) {
        if (entry.extension() == ".log")
            logs.push_back(entry);
    }
    // Descending order puts the newest first, so the cut drops the oldest: of 25 logs, 5 go. The
    // minimum keeps resize from adding empty paths when there are fewer than 20.
    std::ranges::sort(logs, std::greater());
    logs.resize(std::min(logs.size(), mostLogs));
    std::ranges::copy_if(TranscriptMgr::sessionScripts(), std::back_inserter(logs),
                         [](const fs::path& script) { return fs::exists(script); });
    return logs;
}

fs::path write(const HString& name, const std::map<HString, HString>& files,
               const std::vector<fs::path>& logs, Status& status) {
    // The milliseconds keep apart the names of packages that are made within the same second.
    const HString time = QDateTime::currentDateTime().toString("-yyyyMMdd-hhmmss-zzz").toStdString();
    const fs::path file =
        FileUtil::makePrivateFolder(PathInfo::userDataDirectoryLocal() / "reports") / (name + time + ".zip");
    const auto package = ZipPackage::create(file);
    bool saved = false;
    LongWork::run(StringTable::getLocalizedString("KsData", "GatheringLogs", "Gathering log files"),
                  [&](Progress&) {
                      package->getRoot()->addPart("system.txt", systemDescription());
                      for (const auto& [part, content] : files)
                          package->getRoot()->addPart(part, content);
                      for (const fs::path& log : logs) {
                          // A log that can't be read is left out, and the package is still made.
                          if (const auto text = FileUtil::readTextFile(log))
                              package->getRoot()->addPart("logs/" + log.filename().string(), scrubbed(*text));
                      }
                      saved = package->save(status);
                  });
    return saved ? file : fs::path();
}

const TextCommandFunction gatherTool("Diagnostics", "GatherTool",
                                     "Gathers the log files in one file, and answers its path.", "",
                                     [](const TextCommandParameters&) {
                                         Status status;
                                         const fs::path file = gatherLogs(status);
                                         return file.empty() ? TextCommandResult(status)
                                                             : TextCommandResult(0, ToIString(file));
                                     });

}  // namespace

fs::path gatherLogs(Status& status) {
    const auto logs = newestLogs();
    // Without logs no package is made, and the status tells why. writeReport goes on in that case,
    // since it also has the caller's files to deliver.
    if (!logs.empty())
        return write("veltra-logs", {}, logs, status);
    status.addError(StringTable::getLocalizedString("KsData", "NoLogs", "There are no log files."));
    return {};
}

fs::path writeReport(const std::map<HString, HString>& files, bool withLogs, Status& status) {
    return write("veltra-problem", files, withLogs ? newestLogs() : std::vector<fs::path>(), status);
}

}  // namespace Ks::Diagnostics
