#pragma once

#include "Platform/Base/Json.h"

namespace Ks {

/// Adds a text in quotation marks, with the characters escaped that need it.
void printJSON(std::string_view text, HString& place);

/// Writes an object as JSON text. For long lists this takes a fraction of the time that a tree needs. Each
/// member can be written only once. The object ends when this is destroyed.
class JSONObjectText {
public:
    explicit JSONObjectText(HString& place) : place_(place) { place_ += '{'; }
    ~JSONObjectText() { place_ += '}'; }
    JSONObjectText(const JSONObjectText&) = delete;
    JSONObjectText& operator=(const JSONObjectText&) = delete;

    /// Takes the same values as `JSONRef`.
    class Member {
    public:
        explicit Member(HString& place) : place_(place) {}
        template <class T>
        void operator=(const T& value) const {
            if constexpr (std::is_same_v<T, bool>)
                place_ += value ? "true" : "false";
            else if constexpr (std::is_integral_v<T>)
                place_ += std::to_string(value);
            else if constexpr (std::is_convertible_v<T, std::string_view>)
                printJSON(value, place_);
            else if constexpr (std::is_convertible_v<T, std::wstring_view>)
                printJSON(ToHString(value), place_);
            else
                place_ += value.stringify();
        }

    private:
        HString& place_;
    };
    /// The key is written as it is, so it must not need escaping.
    Member operator[](std::string_view key) const {
        place_ += place_.back() == '{' ? "\"" : ",\"";
        place_ += key;
        place_ += "\":";
        return Member(place_);
    }

private:
    HString& place_;
};

/// A value that is already JSON text. It can be assigned to a place in a tree, but not be read there.
class PrintedJSON : public JSONRef {
public:
    explicit PrintedJSON(HString text);
};

}  // namespace Ks
