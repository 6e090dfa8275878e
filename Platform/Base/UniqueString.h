#pragma once

#include <string>
#include <string_view>

namespace Ks {

/// An interned name: one instance for each text, kept for ever and compared by address.
class UniqueString {
public:
    /// The instance for `name`; null when it does not exist yet and `create` is false.
    static const UniqueString* find(std::string_view name, bool create = true);

    const std::string& name() const { return name_; }

    UniqueString(const UniqueString&) = delete;
    UniqueString& operator=(const UniqueString&) = delete;

private:
    explicit UniqueString(std::string_view name) : name_(name) {}

    const std::string name_;
};

}  // namespace Ks
