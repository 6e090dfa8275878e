#pragma once

#include <QtCore/QUrl>

#include <functional>

namespace Ks {

/// A web site that the program shows itself. While this object exists, `OS::platformShellOpen` passes
/// addresses with this host to `show`, on the user-interface thread, and doesn't start a browser.
class LocalSite {
public:
    using Show = std::function<void(const QUrl&)>;
    /// Used in place of a host, this stands for all sites. `show` then gets the pages that no web browser on
    /// this computer can open.
    static constexpr char withoutBrowser[] = "*";

    LocalSite(QString host, Show show);
    ~LocalSite();
    LocalSite(const LocalSite&) = delete;
    LocalSite& operator=(const LocalSite&) = delete;

    /// Passes the address to the object for this host. Returns false when there is none.
    static bool show(const QUrl& address, const QString& host);

private:
    const QString host_;
};

}  // namespace Ks
