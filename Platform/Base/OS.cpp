#include "Platform/Base/OS.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/LocalSite.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Thread.h"

#include <QtCore/QProcess>
#include <QtGui/QDesktopServices>

#include <pthread.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace Ks {

namespace {

struct Opener {
    std::mutex mutex;
    std::function<bool(const HString&)> function;
};

Opener& ownOpener() {
    static auto& instance = *new Opener;
    return instance;
}

/// Whether this computer may have a program for addresses of this kind. The desktop's tool for opening
/// addresses reports success even if there is none.
bool mayHaveProgramFor(const QString& scheme) {
    QProcess handler;
    handler.start("xdg-mime", {"query", "default", "x-scheme-handler/" + scheme});
    return !handler.waitForFinished(5000) || !handler.readAllStandardOutput().trimmed().isEmpty() ||
           qEnvironmentVariableIsSet("BROWSER");
}

bool open(const QUrl& url) {
    std::function<bool(const HString&)> function;
    {
        std::lock_guard lock(ownOpener().mutex);
        function = ownOpener().function;
    }
    if (function)
        return function(url.toString(QUrl::FullyEncoded).toStdString());
    const bool isPage = url.scheme().startsWith("http");
    return LocalSite::show(url, url.host()) ||
           ((url.isLocalFile() || mayHaveProgramFor(isPage ? "https" : url.scheme())) &&
            QDesktopServices::openUrl(url)) ||
           (isPage && LocalSite::show(url, LocalSite::withoutBrowser));
}

std::map<QString, LocalSite::Show>& localSites() {
    static auto& sites = *new std::map<QString, LocalSite::Show>;
    return sites;
}

}  // namespace

LocalSite::LocalSite(QString host, Show show) : host_(std::move(host)) {
    localSites()[host_] = std::move(show);
}

LocalSite::~LocalSite() {
    localSites().erase(host_);
}

bool LocalSite::show(const QUrl& address, const QString& host) {
    const auto site = localSites().find(host);
    if (site == localSites().end())
        return false;
    // `show` is called later, by a task: it may close the page with the clicked link, whose handler is still
    // running now.
    Application::get()->urgentTasks()->add([show = site->second, address] { show(address); }, "LocalSite");
    return true;
}

bool OS::platformShellOpen(std::wstring_view address) {
    static const QStringList allowed{"http", "https", "mailto", "veltra"};
    const QUrl url(QString::fromWCharArray(address.data(), qsizetype(address.size())).trimmed());
    if (url.isValid() && allowed.contains(url.scheme().toLower()))
        return open(url);
    appLog(LogType::warning,
           "An address of this kind is not opened: \"" + url.scheme().toStdString() + ":\"");
    return false;
}

bool OS::openFile(const fs::path& file) {
    std::error_code ignored;
    if (!fs::exists(file, ignored)) {
        appLog(LogType::warning, "There is no " + file.string() + " to open");
        return false;
    }
    return open(QUrl::fromLocalFile(QString::fromStdString(fs::absolute(file).string())));
}

void OS::opener(std::function<bool(const HString&)> function) {
    std::lock_guard lock(ownOpener().mutex);
    ownOpener().function = std::move(function);
}

bool OS::platformIsUIThread() {
    return isUIThread();
}

void OS::platformThreadSetName(std::string_view name) {
    // Linux refuses longer names.
    pthread_setname_np(pthread_self(), HString(name.substr(0, 15)).c_str());
}

int OS::platformProcessId() {
    return ::getpid();
}

IString OS::platformGetEnvironmentVariable(std::string_view name) {
    return qEnvironmentVariable(HString(name).c_str()).toStdWString();
}

void OS::prepareWebEngine() {
    // The web engine refuses to start its sandbox for root.
    if (::geteuid() == 0)
        qputenv("QTWEBENGINE_DISABLE_SANDBOX", "1");
    // The web engine sets this variable when it starts. If the variable doesn't exist yet, the environment is
    // moved in memory while other threads read it. So it is added here, before there are other threads.
    qputenv("force_s3tc_enable", "true");
}

void OS::platformSetEnvironmentVariable(std::string_view name, std::wstring_view value) {
    qputenv(HString(name).c_str(), QByteArray::fromStdString(ToHString(value)));
}

namespace {

bool allowWriting(const fs::path& file, bool allow) {
    std::error_code error;
    const fs::perms all = fs::perms::owner_write | fs::perms::group_write | fs::perms::others_write;
    fs::permissions(file, allow ? fs::perms::owner_write : all,
                    allow ? fs::perm_options::add : fs::perm_options::remove, error);
    return !error;
}

}  // namespace

bool OS::platformMakeReadOnly(const fs::path& file) {
    return allowWriting(file, false);
}

bool OS::platformRemoveReadOnly(const fs::path& file) {
    return allowWriting(file, true);
}

fs::path OS::platformGetExecutablePath() {
    std::error_code ignored;
    return fs::read_symlink("/proc/self/exe", ignored);
}

fs::path OS::platformGetTemporaryDirectory() {
    return fs::temp_directory_path();
}

}  // namespace Ks
