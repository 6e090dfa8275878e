/*
 * Merges, searches and prints lists of status codes. The codes stay in the order in which they
 * were added, and whether a status is an error is worked out from them at each call; the reported
 * mark is the one thing stored beside them. The search for a code also goes down into the
 * children, while the exit code and the text look at the top level alone.
 */
#include "Platform/Base/Status.h"

namespace Ks {

namespace {
bool matches(const StatusCode& code, std::string_view wanted) {
    if (code.code() == wanted)
        return true;
    return std::any_of(code.getChildStatusCodes().begin(), code.getChildStatusCodes().end(),
                       [&](const StatusCode& child) { return matches(child, wanted); });
}
}  // namespace

Status& Status::operator+=(const Status& other) {
    // A copy, since a status may be added to itself.
    const std::vector<StatusCode> added = other.codes_;
    // Must be worked out before the codes are inserted, since `isError` reads them. An error not
    // yet shown on either side makes the sum unreported; a reported error plus an ok status stays
    // reported.
    const bool hasNews = (isError() && !reported_) || (other.isError() && !other.reported_);
    reported_ = !hasNews && (reported_ || other.reported_);
    codes_.insert(codes_.end(), added.begin(), added.end());
    return *this;
}

bool Status::has(StatusCode::StatusCodeType type) const {
    return std::any_of(codes_.begin(), codes_.end(),
                       [type](const StatusCode& code) { return code.statusCodeType() == type; });
}

bool Status::matchingError(std::string_view code) const {
    return std::any_of(codes_.begin(), codes_.end(), [code](const StatusCode& each) {
        return each.statusCodeType() == StatusCode::StatusCodeType::error && matches(each, code);
    });
}

int Status::exitCode() const {
    // A cancellation counts whatever its type is: a note with the code "CANCELLED" gives 1
    // although `isOk` is true.
    return isError() || std::ranges::find(codes_, "CANCELLED", &StatusCode::code) != codes_.end() ? 1 : 0;
}

IString Status::toString() const {
    IString text;
    for (const auto type : {StatusCode::StatusCodeType::error, StatusCode::StatusCodeType::warning,
                            StatusCode::StatusCodeType::note}) {
        for (const StatusCode& code : codes_) {
            if (code.statusCodeType() != type)
                continue;
            if (!text.empty())
                text += L'\n';
            text += code.message();
        }
    }
    return text;
}

}  // namespace Ks
