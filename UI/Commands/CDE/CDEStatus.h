#pragma once

#include "Platform/Base/Status.h"

namespace Ku {

enum class CDEStatusType { success = 0, warning = 1, error = 2 };

/// The answer to a page whose message could not be handled.
class CDEStatus {
public:
    explicit CDEStatus(const Ks::Status& status);
    explicit CDEStatus(CDEStatusType type, Ks::HString message = {})
        : type_(type), message_(std::move(message)) {}
    virtual ~CDEStatus() = default;

    void setMessage(const Ks::HString& message) { message_ = message; }
    /// {"statusType": "eError", "message": "…"}
    Ks::HString toJsonString() const;

private:
    CDEStatusType type_;
    Ks::HString message_;
};

}  // namespace Ku
