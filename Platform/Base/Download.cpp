/*
 * Runs one blocking transfer with libcurl, which calls back into the `FileDownload` to hand over
 * bytes, report progress and ask about cancelling. The object must therefore stay unchanged until
 * `run` returns. An https address can only be redirected to https.
 */
#include "Platform/Base/Download.h"

#include <curl/curl.h>

namespace Ks {

namespace {

// For curl, a count other than the one it passed is a write error, which ends the transfer.
std::size_t receiveBytes(char* bytes, std::size_t size, std::size_t count, void* download) {
    return static_cast<const FileDownload*>(download)->receive({bytes, size * count}) ? size * count : 0;
}

// The total is 0 while the size is unknown, so no progress is reported then. Any result but 0
// makes curl abort.
int reportProgress(void* self, curl_off_t total, curl_off_t done, curl_off_t, curl_off_t) {
    const auto& download = *static_cast<const FileDownload*>(self);
    if (download.progress && total > 0)
        download.progress(double(done) / double(total));
    return download.isCancelled && download.isCancelled() ? 1 : 0;
}

}  // namespace

Status FileDownload::run() const {
    constexpr long proxyAuthenticationRequired = 407;
    const std::unique_ptr<CURL, void (*)(CURL*)> curl(curl_easy_init(), curl_easy_cleanup);
    // curl_easy_setopt is variadic and converts nothing, so numbers have to be passed as `long`.
    const auto set = [&curl](CURLoption option, auto value) { curl_easy_setopt(curl.get(), option, value); };
    set(CURLOPT_URL, url.c_str());
    set(CURLOPT_PROTOCOLS_STR, "http,https,ftp,file");
    set(CURLOPT_REDIR_PROTOCOLS_STR, url.starts_with("https:") ? "https" : "http,https");
    set(CURLOPT_FOLLOWLOCATION, 1L);
    set(CURLOPT_MAXREDIRS, 10L);
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_FAILONERROR, 1L);
    set(CURLOPT_CONNECTTIMEOUT, long(patience));
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    set(CURLOPT_LOW_SPEED_TIME, long(patience));
    set(CURLOPT_WRITEFUNCTION, &receiveBytes);
    set(CURLOPT_WRITEDATA, this);
    set(CURLOPT_XFERINFOFUNCTION, &reportProgress);
    set(CURLOPT_XFERINFODATA, this);
    set(CURLOPT_NOPROGRESS, 0L);
    if (!proxyUser.empty()) {
        set(CURLOPT_PROXYUSERNAME, proxyUser.c_str());
        set(CURLOPT_PROXYPASSWORD, proxyPassword.c_str());
    }
    const CURLcode error = curl_easy_perform(curl.get());
    if (error == CURLE_OK)
        return {};
    long answer = 0, tunnel = 0;
    curl_easy_getinfo(curl.get(), CURLINFO_RESPONSE_CODE, &answer);
    curl_easy_getinfo(curl.get(), CURLINFO_HTTP_CONNECTCODE, &tunnel);
    // For https, the proxy refuses the tunnel, whose code curl keeps apart from the server's
    // answer.
    const bool asks = answer == proxyAuthenticationRequired || tunnel == proxyAuthenticationRequired;
    return StatusCode::makeError(ToIString(curl_easy_strerror(error)) + L".", asks ? proxyAsks : "HTTP");
}

}  // namespace Ks
