#pragma once

#include "Platform/Base/Text.h"

#include <filesystem>
#include <memory>
#include <vector>

namespace Ks {

/// A place in a JSON tree. Copies look at the same place; assigning writes a value there and creates what is
/// missing on the way. Reading never creates anything, and reading what is not there gives the default.
/// Types are strict: the text "true" is not a boolean. Members keep the order in which they were written.
class JSONRef {
public:
    JSONRef(const JSONRef&) = default;

    /// Whether there is anything at this place.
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
    /// The number of elements or members.
    std::size_t size() const;
    std::size_t objectSize() const { return isObject() ? size() : 0; }
    /// The key under which this value stands in its object; empty elsewhere.
    HString name() const;
    /// The elements or members, for loops. Nothing for other values.
    std::vector<JSONRef> children() const;

    HString asHString(std::string_view otherwise = {}) const;
    IString asIString(std::wstring_view otherwise = {}) const;
    bool asBool(bool otherwise = false) const;
    int asInt(int otherwise = 0) const;
    std::int64_t asInt64(std::int64_t otherwise = 0) const;
    double asDouble(double otherwise = 0) const;
    /// Typed reads that leave `value` alone and answer false when the type is another one.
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

    /// Appends a copy. An empty object becomes a list.
    template <class T>
    void push_back(const T& value) const {
        append() = value;
    }

    /// Removes a member or element; false when it was not there.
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

/// A JSON tree of its own. Assigning one node to another makes both look at the same tree.
class JSONNode : public JSONRef {
public:
    /// Broken text gives a node that is not valid and reads as empty.
    explicit JSONNode(std::string_view text = "{}");
    explicit JSONNode(const char* text) : JSONNode(std::string_view(text)) {}
    explicit JSONNode(const std::string& text) : JSONNode(std::string_view(text)) {}
    JSONNode(const JSONNode&) = default;
    /// A copy of the value at a place.
    explicit JSONNode(const JSONRef& place);
    JSONNode& operator=(const JSONNode& other) {
        value_ = other.value_;
        return *this;
    }

    void reset(std::string_view text = "{}") { *this = JSONNode(text); }
    JSONNode duplicate() const { return JSONNode(static_cast<const JSONRef&>(*this)); }
    /// Takes a member out of the tree.
    JSONNode detachChild(std::string_view key) const;
};

/// Reads an object from a file that people may have edited. For a damaged file the log names the line, and
/// the node is not valid; a missing file gives an empty object.
JSONNode readJSONFile(const std::filesystem::path& file);

}  // namespace Ks
