#pragma once

#include <string>
#include <string_view>

namespace Ks {

/// A name that exists only once in memory, so that names can be compared by their addresses. Never destroyed.
class UniqueString {
public:
    /// Returns the object for this name. If it doesn't exist yet, creates it or, without `create`, returns
    /// null.
    static const UniqueString* find(std::string_view name, bool create = true);

    const std::string& name() const { return name_; }

    UniqueString(const UniqueString&) = delete;
    UniqueString& operator=(const UniqueString&) = delete;

private:
    explicit UniqueString(std::string_view name) : name_(name) {}

    const std::string name_;
};

}  // namespace Ks
