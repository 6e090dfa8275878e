#pragma once

#include <QtCore/QUrl>

#include <functional>

namespace Ks {

/// A web site that the program shows by itself. While the object lives, `OS::platformShellOpen` hands it the
/// addresses of its host, on the user-interface thread, and no browser is started.
class LocalSite {
public:
    using Show = std::function<void(const QUrl&)>;
    /// In place of a host: all sites, on a computer without a web browser.
    static constexpr char withoutBrowser[] = "*";

    LocalSite(QString host, Show show);
    ~LocalSite();
    LocalSite(const LocalSite&) = delete;
    LocalSite& operator=(const LocalSite&) = delete;

    /// Returns false when nobody has made a site with this host.
    static bool show(const QUrl& address, const QString& host);

private:
    const QString host_;
};

}  // namespace Ks
