/*
 * Turns a platform status into a severity and a text, and writes both as the JSON object that a
 * page gets as its answer.
 */
#include "UI/Commands/CDE/CDEStatus.h"

#include "Platform/Base/Json.h"

namespace Ku {

CDEStatus::CDEStatus(const Ks::Status& status)
    : type_(status.isError()     ? CDEStatusType::error
            : status.isWarning() ? CDEStatusType::warning
                                 : CDEStatusType::success),
      message_(Ks::ToHString(status.toString())) {}

Ks::HString CDEStatus::toJsonString() const {
    static constexpr const char* names[] = {"eSuccess", "eWarning", "eError"};
    const auto index = std::size_t(type_);
    Ks::JSONNode json;
    // The enum value serves as the index, so the names must keep the enum's order: 2 gives
    // "eError", and a value past the end gives "eUnknown".
    json["statusType"] = index < std::size(names) ? names[index] : "eUnknown";
    json["message"] = message_;
    return json.stringify();
}

}  // namespace Ku
