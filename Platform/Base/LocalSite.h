#pragma once

#include <QtCore/QUrl>

#include <functional>

namespace Ks {

/// A web site that the program shows itself. While this object exists, `OS::platformShellOpen` passes
/// addresses with this host to `show`, on the user-interface thread, and doesn't start a browser.
class LocalSite {
public:
    using Show = std::function<void(const QUrl&)>;
    /// Stands for all sites when it is used in place of a host. `show` then gets the web pages that can't be
    /// opened because this computer has no web browser.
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
