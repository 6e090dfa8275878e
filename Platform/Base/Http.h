#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"

#include <functional>
#include <map>
#include <memory>

namespace Ks {

/// Describes the operation that a request belongs to. When a design can't be opened, `responseMsg` tells the
/// user why.
struct NWReqInfo {
    explicit NWReqInfo(HString operation = {});
    NWReqInfo(HString workflow, HString request, HString unique)
        : workflowId(std::move(workflow)), requestId(std::move(request)), uniqueId(std::move(unique)) {}

    HString operation;
    HString workflowId, requestId, uniqueId;

    bool isRateLimited = false;
    HString responseMsg;
    void rateLimited(bool limited) { isRateLimited = limited; }
    void setResponseInfo(HString text) { responseMsg = std::move(text); }

    /// Gets the status code of the answer, or 0 if there was none. If it returns true, the client repeats the
    /// request, at most three times, with longer and longer pauses.
    std::function<bool(int code)> retryIf;
};

/// Compares the names of headers without regard to upper and lower case.
struct HTTPHeaderOrder {
    bool operator()(const HString& a, const HString& b) const;
};
using HTTPHeaders = std::map<HString, HString, HTTPHeaderOrder>;

class HTTPResponse {
public:
    HTTPResponse() = default;
    HTTPResponse(int code, HString data, int error = 0)
        : code_(code), error_(error), data_(std::move(data)) {}

    /// Whether there was an answer, with a code that means success.
    bool isOk() const { return error_ == 0 && code_ >= 200 && code_ < 300; }
    bool isSuccessful() const { return isOk(); }
    bool isClientError() const { return isClientError(code_); }
    bool isServerError() const { return isServerError(code_); }
    static bool isClientError(int code) { return code >= 400 && code < 500; }
    static bool isServerError(int code) { return code >= 500 && code < 600; }

    /// The status code of HTTP; 0 when there was no answer.
    int getCode() const { return code_; }
    /// The error code of libcurl: 28 for a timeout, 42 when the request was cancelled, 0 when there was no
    /// error.
    int getError() const { return error_; }
    const HString& getData() const { return data_; }

private:
    int code_ = 0;
    int error_ = 0;
    HString data_;
};

class HTTPRequest {
public:
    enum class Method { get = 0, post = 1, patch = 2, remove = 3, put = 4 };
    /// With `user`, the request has the key of the local service, but only if it goes to that service.
    enum class AuthType { none = 0, user = 1 };
    using Callback = std::function<void(const HTTPResponse&)>;

    void setURL(std::string_view url) { url_ = url; }
    void setURL(std::wstring_view url) { url_ = ToHString(url); }
    void setMethod(Method method) { method_ = method; }
    void setMethod(int method) { method_ = Method(method); }
    void setAuthType(AuthType type) { auth_ = type; }
    void setAuthType(int type) { auth_ = AuthType(type); }
    void setHeader(const HString& name, const HString& value) { headers_[name] = value; }
    void setData(HString data) { data_ = std::move(data); }
    /// Sends a file instead of data, without loading it.
    void setFilePath(std::filesystem::path file) { file_ = std::move(file); }
    void setTimeout(int milliseconds) { timeout_ = milliseconds; }
    /// Called on the user-interface thread when a queued request has ended, with or without an answer. Not
    /// called if the program closes meanwhile.
    void setCallback(Callback callback) { callback_ = std::move(callback); }
    void setThreadName(HString name) { name_ = std::move(name); }
    void setOperationInfo(HString name) { name_ = std::move(name); }
    void reqInfo(std::shared_ptr<NWReqInfo> info, const HString& = {}) { info_ = std::move(info); }

    const HString& url() const { return url_; }

private:
    friend class HTTPClient;
    HString url_;
    Method method_ = Method::get;
    AuthType auth_ = AuthType::none;
    HTTPHeaders headers_;
    HString data_;
    std::filesystem::path file_;
    int timeout_ = 30000;
    Callback callback_;
    HString name_;
    std::shared_ptr<NWReqInfo> info_;
};

class HTTPClient {
public:
    /// Returns the value of the "Authorization" header for an address. Empty if it must not get the key.
    using Authorizer = std::function<HString(const HString& url)>;

    HTTPClient() = default;

    /// Waits for the answer. On the user-interface thread, the window can still be used meanwhile.
    HTTPResponse Execute(const HTTPRequest& request) const;
    /// Returns at once. The request continues even if this object is destroyed.
    void queueRequest(HTTPRequest request) const;

    static void authorizer(Authorizer authorizer);
    /// Cancels the running requests and waits at most five seconds for their end. Called when the program
    /// closes.
    static void shutdown();
};

namespace HTTPUtils {
/// Whether the request succeeded. If not, adds the error to the status.
bool checkResponse(Status& status, const HTTPResponse& response);
bool extractJSON(Status& status, const HTTPResponse& response, JSONNode& node);
}  // namespace HTTPUtils

}  // namespace Ks
