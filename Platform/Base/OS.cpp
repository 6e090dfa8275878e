#include "Platform/Base/OS.h"

#include "Platform/Base/Log.h"

#include <QtGui/QDesktopServices>

namespace Ks::OS {

namespace {

std::mutex mutex;
bool recording = false;
std::vector<IString> recorded;

bool open(const QUrl& url) {
    {
        std::lock_guard lock(mutex);
        if (recording) {
            recorded.push_back(url.toString(QUrl::FullyEncoded).toStdWString());
            return true;
        }
    }
    if (QDesktopServices::openUrl(url))
        return true;
    // The address itself may hold a signature.
    appLog(LogType::warning, "Nothing opens addresses of the kind " + url.scheme().toStdString());
    return false;
}

}  // namespace

bool platformShellOpen(const IString& address) {
    static const QStringList allowed{"http", "https", "mailto", "veltra"};
    const QUrl url(QString::fromStdWString(address).trimmed());
    if (url.isValid() && allowed.contains(url.scheme()))
        return open(url);
    appLog(LogType::warning, "Refused to open an address of the kind \"" + url.scheme().toStdString() + "\"");
    return false;
}

bool openFile(const std::filesystem::path& path) {
    return open(QUrl::fromLocalFile(QString::fromStdString(std::filesystem::absolute(path).string())));
}

void recordOpening(bool record) {
    std::lock_guard lock(mutex);
    recording = record;
    recorded.clear();
}

std::vector<IString> opened() {
    std::lock_guard lock(mutex);
    return recorded;
}

}  // namespace Ks::OS
