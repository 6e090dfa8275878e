#include "Platform/Base/Http.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Base64.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Thread.h"

#include <curl/curl.h>

#include <condition_variable>
#include <cstring>

namespace Ks {

NWReqInfo::NWReqInfo(HString name)
    : operation(std::move(name)),
      workflowId(UuidGenerator::generateRandomUuid()),
      requestId(UuidGenerator::generateRandomUuid()),
      uniqueId(UuidGenerator::generateRandomUuid()) {}

bool HTTPHeaderOrder::operator()(const HString& a, const HString& b) const {
    return qstricmp(a.c_str(), b.c_str()) < 0;
}

namespace {

struct Shared {
    Shared() { curl_global_init(CURL_GLOBAL_DEFAULT); }
    std::mutex mutex;
    std::condition_variable ended;
    HTTPClient::Authorizer authorizer;
    int queued = 0;
    std::atomic<bool> closing{false};
};

Shared& shared() {
    static auto& instance = *new Shared;
    return instance;
}

constexpr int retries = 3;

std::size_t receive(char* bytes, std::size_t size, std::size_t count, void* data) {
    static_cast<HString*>(data)->append(bytes, size * count);
    return size * count;
}

int progress(void*, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
    return shared().closing ? 1 : 0;
}

/// Whether the text can be part of a header. With a line break, it could add another header.
bool isHeader(const HString& text) {
    return text.find_first_of(std::string_view("\r\n\0", 3)) == HString::npos;
}

HString withoutQuery(const HString& url) {
    return url.substr(0, url.find('?'));
}

}  // namespace

/// Sends the request once, on the calling thread.
static HTTPResponse send(const HString& url, int method, const HTTPHeaders& headers, const HString& data,
                         const std::filesystem::path& file, int timeout) {
    static constexpr const char* methods[] = {"GET", "POST", "PATCH", "DELETE", "PUT"};
    const std::unique_ptr<CURL, void (*)(CURL*)> curl(curl_easy_init(), curl_easy_cleanup);
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> upload(
        file.empty() ? nullptr : std::fopen(file.c_str(), "rbe"),
        [](std::FILE* f) { return f ? std::fclose(f) : 0; });
    if (!file.empty() && !upload)
        return {0, {}, CURLE_READ_ERROR};

    std::unique_ptr<curl_slist, void (*)(curl_slist*)> list(nullptr, curl_slist_free_all);
    for (const auto& [name, value] : headers) {
        if (isHeader(name) && isHeader(value))
            list.reset(curl_slist_append(list.release(), (name + ": " + value).c_str()));
    }
    HString answer;
    const auto set = [&curl](CURLoption option, auto value) { curl_easy_setopt(curl.get(), option, value); };
    set(CURLOPT_URL, url.c_str());
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
    set(CURLOPT_FOLLOWLOCATION, 1L);
    set(CURLOPT_MAXREDIRS, 10L);
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_TIMEOUT_MS, long(timeout));
    set(CURLOPT_ACCEPT_ENCODING, "");
    set(CURLOPT_HTTPHEADER, list.get());
    set(CURLOPT_WRITEFUNCTION, &receive);
    set(CURLOPT_WRITEDATA, &answer);
    set(CURLOPT_XFERINFOFUNCTION, &progress);
    set(CURLOPT_NOPROGRESS, 0L);
    if (upload) {
        set(CURLOPT_UPLOAD, 1L);
        set(CURLOPT_READDATA, upload.get());
        set(CURLOPT_INFILESIZE_LARGE, curl_off_t(std::filesystem::file_size(file)));
    } else if (method != 0 && (method != 3 || !data.empty())) {
        set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(data.size()));
        set(CURLOPT_POSTFIELDS, data.c_str());
    }
    set(CURLOPT_CUSTOMREQUEST, methods[std::clamp(method, 0, 4)]);

    const CURLcode error = curl_easy_perform(curl.get());
    long code = 0;
    curl_easy_getinfo(curl.get(), CURLINFO_RESPONSE_CODE, &code);
    return {int(code), std::move(answer), int(error)};
}

HTTPResponse HTTPClient::Execute(const HTTPRequest& request) const {
    if (isUIThread()) {
        // A worker thread sends the request, so that the window stays alive.
        std::atomic<bool> done = false;
        HTTPResponse response;
        std::thread worker([&] {
            response = HTTPClient().Execute(request);
            done = true;
        });
        waitFor([&] { return done.load(); }, request.timeout_ * (retries + 1));
        worker.join();
        return response;
    }

    HTTPHeaders headers = request.headers_;
    if (request.auth_ == HTTPRequest::AuthType::user) {
        Authorizer authorizer;
        {
            std::lock_guard lock(shared().mutex);
            authorizer = shared().authorizer;
        }
        if (const HString value = authorizer ? authorizer(request.url_) : HString(); !value.empty())
            headers["Authorization"] = value;
    }
    if (request.info_)
        headers["x-request-id"] = request.info_->requestId;

    HTTPResponse response;
    for (int attempt = 0;; ++attempt) {
        response =
            send(request.url_, int(request.method_), headers, request.data_, request.file_, request.timeout_);
        const bool again =
            request.info_ && request.info_->retryIf && request.info_->retryIf(response.getCode());
        if (!again || attempt == retries || shared().closing)
            break;
        std::this_thread::sleep_for(std::chrono::milliseconds(200 << attempt));
    }
    if (!response.isOk()) {
        appLog(LogType::warning, "Request " + withoutQuery(request.url_) + ": status " +
                                     std::to_string(response.getCode()) + ", transport " +
                                     std::to_string(response.getError()));
    }
    return response;
}

void HTTPClient::queueRequest(HTTPRequest request) const {
    {
        std::lock_guard lock(shared().mutex);
        ++shared().queued;
    }
    std::thread([request = std::move(request)]() mutable {
        const HTTPResponse response = HTTPClient().Execute(request);
        if (request.callback_ && !shared().closing) {
            Application::get()->tasks()->add(
                [callback = std::move(request.callback_), response] { callback(response); },
                "Answer to " + request.name_);
        }
        // The callback may own objects of its caller, which must not be destroyed after `shutdown` has
        // returned. So it is destroyed before `queued` is decremented, which ends the wait in `shutdown`.
        request = {};
        std::lock_guard lock(shared().mutex);
        --shared().queued;
        shared().ended.notify_all();
    }).detach();
}

void HTTPClient::authorizer(Authorizer authorizer) {
    std::lock_guard lock(shared().mutex);
    shared().authorizer = std::move(authorizer);
}

void HTTPClient::shutdown() {
    shared().closing = true;
    std::unique_lock lock(shared().mutex);
    shared().ended.wait_for(lock, std::chrono::seconds(5), [] { return shared().queued == 0; });
    shared().closing = false;
}

namespace HTTPUtils {

bool checkResponse(Status& status, const HTTPResponse& response) {
    if (response.isOk())
        return true;
    if (response.getError() != 0)
        status.addError(ToIString(curl_easy_strerror(CURLcode(response.getError()))), "HTTP");
    else
        status.addError(L"The service answered with status " + std::to_wstring(response.getCode()) + L".",
                        "HTTP");
    return false;
}

bool extractJSON(Status& status, const HTTPResponse& response, JSONNode& node) {
    node = JSONNode(response.getData());
    if (!node.isValid())
        status.addError(L"The service answered with something else than expected.", "JSON");
    return node.isValid();
}

}  // namespace HTTPUtils
}  // namespace Ks
