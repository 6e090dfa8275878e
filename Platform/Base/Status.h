#pragma once

#include "Platform/Base/Text.h"

#include <vector>

namespace Ks {

/// An error, a warning or a note. Some have a short `code`, such as "CB_RTO", with which callers recognise
/// them.
class StatusCode {
public:
    enum class StatusCodeType { note, warning, error };

    static StatusCode makeError(IString message, HString code = {}) {
        return {StatusCodeType::error, std::move(message), std::move(code)};
    }
    static StatusCode makeWarning(IString message, HString code = {}) {
        return {StatusCodeType::warning, std::move(message), std::move(code)};
    }
    static StatusCode makeNote(IString message, HString code = {}) {
        return {StatusCodeType::note, std::move(message), std::move(code)};
    }

    StatusCodeType statusCodeType() const { return type_; }
    const IString& message() const { return message_; }
    const HString& code() const { return code_; }
    const IString& longMessage() const { return longMessage_; }
    void setLongMessage(IString text) { longMessage_ = std::move(text); }

    bool hasChildren() const { return !children_.empty(); }
    const std::vector<StatusCode>& getChildStatusCodes() const { return children_; }
    void addChild(StatusCode child) { children_.push_back(std::move(child)); }

private:
    StatusCode(StatusCodeType type, IString message, HString code)
        : type_(type), message_(std::move(message)), code_(std::move(code)) {}

    StatusCodeType type_;
    IString message_;
    HString code_;
    IString longMessage_;
    std::vector<StatusCode> children_;
};

/// The result of an operation. It is ok until an error is added; warnings don't change that.
class Status {
public:
    Status() = default;
    Status(StatusCode code) { add(std::move(code)); }

    void add(StatusCode code) { codes_.push_back(std::move(code)); }
    void addError(IString message, HString code = {}) {
        add(StatusCode::makeError(std::move(message), std::move(code)));
    }
    void addWarning(IString message, HString code = {}) {
        add(StatusCode::makeWarning(std::move(message), std::move(code)));
    }
    Status& operator+=(const Status& other);
    void clear() { *this = {}; }

    bool isOk() const { return !isError(); }
    bool isError() const { return has(StatusCode::StatusCodeType::error); }
    bool isWarning() const { return !isError() && has(StatusCode::StatusCodeType::warning); }
    /// Whether an error, or a child of one, has this code.
    bool matchingError(std::string_view code) const;
    /// The exit code of a text command with this status: 1 after an error or a cancellation, otherwise 0.
    int exitCode() const;

    const std::vector<StatusCode>& codes() const { return codes_; }
    /// The messages on separate lines, errors first.
    IString toString() const;

    /// Whether the user has already seen this status. Then it isn't shown again.
    bool reported() const { return reported_; }
    void reported(bool value) { reported_ = value; }

private:
    bool has(StatusCode::StatusCodeType type) const;

    std::vector<StatusCode> codes_;
    bool reported_ = false;
};

}  // namespace Ks
