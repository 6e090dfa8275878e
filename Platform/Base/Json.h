#pragma once

#include "Platform/Base/Text.h"

#include <filesystem>
#include <memory>
#include <vector>

namespace Ks {

/// A reference to a value in a JSON tree. Copies refer to the same value. An assignment writes the value and
/// creates missing parents. Reading creates nothing, and returns the default when the value is missing or has
/// another type: the text "true" is not a boolean. Members keep the order in which they were written.
class JSONRef {
public:
    JSONRef(const JSONRef&) = default;

    /// Whether the value exists.
    bool isValid() const;
    explicit operator bool() const { return isValid(); }
    bool isObject() const;
    bool isArray() const;
    bool isString() const;
    bool isBool() const;
    bool isNumber() const;
    bool isNull() const;

    bool exists(std::string_view key) const;
    JSONRef operator[](std::string_view key) const;
    JSONRef operator[](const char* key) const { return (*this)[std::string_view(key)]; }
    JSONRef operator[](std::size_t index) const;
    JSONRef operator[](int index) const { return (*this)[std::size_t(index)]; }
    /// The number of elements of a list, or of members of an object.
    std::size_t size() const;
    std::size_t objectSize() const { return isObject() ? size() : 0; }
    /// The key of this value in its object; empty if the value isn't in an object.
    HString name() const;
    /// The elements of a list, or the members of an object. Empty for other values.
    std::vector<JSONRef> children() const;

    HString asHString(std::string_view otherwise = {}) const;
    IString asIString(std::wstring_view otherwise = {}) const;
    bool asBool(bool otherwise = false) const;
    int asInt(int otherwise = 0) const;
    std::int64_t asInt64(std::int64_t otherwise = 0) const;
    double asDouble(double otherwise = 0) const;
    /// Return false, and don't change `value`, when the type is another one.
    bool get(bool& value) const;
    bool get(int& value) const;
    bool get(double& value) const;
    bool get(HString& value) const;
    bool get(IString& value) const;

    /// Writes a copy of the other value.
    const JSONRef& operator=(const JSONRef& value) const;
    const JSONRef& operator=(std::string_view value) const;
    const JSONRef& operator=(const char* value) const { return *this = std::string_view(value); }
    const JSONRef& operator=(const std::string& value) const { return *this = std::string_view(value); }
    const JSONRef& operator=(std::wstring_view value) const { return *this = ToHString(value); }
    const JSONRef& operator=(const wchar_t* value) const { return *this = std::wstring_view(value); }
    const JSONRef& operator=(const std::wstring& value) const { return *this = std::wstring_view(value); }
    const JSONRef& operator=(bool value) const;
    const JSONRef& operator=(std::int64_t value) const;
    const JSONRef& operator=(int value) const { return *this = std::int64_t(value); }
    const JSONRef& operator=(double value) const;
    const JSONRef& operator=(std::nullptr_t) const;
    const JSONRef& makeEmptyArray() const;
    const JSONRef& makeEmptyObject() const;

    /// Appends a copy of the value. If this isn't a list, it first becomes an empty one and loses its
    /// content.
    template <class T>
    void push_back(const T& value) const {
        append() = value;
    }

    /// Removes a member or an element. Returns false when it doesn't exist.
    bool remove(std::string_view key) const;
    bool remove(std::size_t index) const;

    /// JSON text, compact or indented.
    HString stringify(bool pretty = false) const;
    IString toIString(bool pretty = false) const { return ToIString(stringify(pretty)); }

protected:
    struct Value;
    explicit JSONRef(std::shared_ptr<Value> value) : value_(std::move(value)) {}
    static std::shared_ptr<Value> parse(std::string_view text);
    static std::shared_ptr<Value> copy(const Value& value);
    JSONRef append() const;
    Value& write() const;

    std::shared_ptr<Value> value_;
};

/// The root of a JSON tree. After an assignment, both nodes refer to the same tree.
class JSONNode : public JSONRef {
public:
    /// If the text is damaged, the node is not valid and reads as empty.
    explicit JSONNode(std::string_view text = "{}");
    explicit JSONNode(const char* text) : JSONNode(std::string_view(text)) {}
    explicit JSONNode(const std::string& text) : JSONNode(std::string_view(text)) {}
    JSONNode(const JSONNode&) = default;
    /// Copies the value into a new tree.
    explicit JSONNode(const JSONRef& place);
    JSONNode& operator=(const JSONNode& other) {
        value_ = other.value_;
        return *this;
    }

    void reset(std::string_view text = "{}") { *this = JSONNode(text); }
    JSONNode duplicate() const { return JSONNode(static_cast<const JSONRef&>(*this)); }
    /// Removes a member from the tree and returns it.
    JSONNode detachChild(std::string_view key) const;
};

/// Reads an object from a file that users may have edited. If the file is damaged, logs the number of the bad
/// line and returns a node that is not valid. If there is no file, returns an empty object.
JSONNode readJSONFile(const std::filesystem::path& file);

}  // namespace Ks
