/*
 * Holds JSON documents as trees of values that references share, and converts them from and to
 * text. Parsing lets the library build its own tree first, which is then copied into values of
 * this kind. Looking up a missing key returns a detached value that remembers its parent, and the
 * first write through it links it into the tree, together with any missing parents. Compact output
 * is printed directly from the values, while indented output goes back through the library.
 * References share values without any locking, so threads that use the same tree have to take
 * turns if one of them writes.
 */
#include "Platform/Base/Json.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/JsonText.h"
#include "Platform/Base/Log.h"

#include <nlohmann/json.hpp>

#include <cmath>
#include <limits>

namespace Ks {

using Json = nlohmann::ordered_json;

// One node of a tree. Its parent and all references hold it by shared pointer, so a reference
// stays usable after the node is removed from the tree, and writes through it are seen by every
// other holder.
struct JSONRef::Value {
    // `missing` means that there is no value, while `null` is a real JSON null that counts as
    // valid. A `printed` value is finished JSON text that is not split into members, so lookups
    // find nothing in it.
    enum class Kind { missing, null, boolean, integer, number, text, array, object, printed };

    // Decides which of the fields below is read. The boolean and the numbers may keep leftovers of
    // an earlier kind, so check this first.
    Kind kind = Kind::missing;
    bool boolean = false;
    std::int64_t integer = 0;
    double number = 0;
    HString text;                                 // if it is `printed`, that of the whole value
    std::vector<std::shared_ptr<Value>> members;  // of an object, or the elements of an array

    /// The key of this value in its object; empty if the value isn't in an object.
    HString key;
    /// For a value that doesn't exist yet: the object to which it is added when it is first written.
    std::shared_ptr<Value> wantedParent;

    // A linear search that compares keys. For anything but an object it returns `members.end()`,
    // so callers can compare with that without testing the kind first.
    auto find(std::string_view wanted) {
        return kind == Kind::object
                   ? std::ranges::find_if(members, [&](const auto& member) { return member->key == wanted; })
                   : members.end();
    }

    // Drops the old content but keeps the key, so a value that changes its type stays under the
    // same name in its object. The caller then sets the field that belongs to the new kind.
    void become(Kind newKind) {
        kind = newKind;
        members.clear();
        text.clear();
    }
};

namespace {

// `JSONRef::Value` is protected, so free functions can't name it. As templates, these helpers get
// the type from the member functions that call them.
template <class Value>
std::shared_ptr<Value> fromJson(const Json& json) {
    using Kind = typename Value::Kind;
    auto value = std::make_shared<Value>();
    switch (json.type()) {
        case Json::value_t::boolean:
            value->kind = Kind::boolean;
            value->boolean = json.get<bool>();
            break;
        case Json::value_t::number_unsigned:
            // Integers are kept as signed 64-bit numbers. 9223372036854775807 still fits and falls
            // through to the next case, but 9223372036854775808 is stored as a double and may lose
            // its last digits.
            if (json.get<std::uint64_t>() > std::uint64_t(std::numeric_limits<std::int64_t>::max())) {
                value->kind = Kind::number;
                value->number = json.get<double>();
                break;
            }
            [[fallthrough]];
        case Json::value_t::number_integer:
            value->kind = Kind::integer;
            value->integer = json.get<std::int64_t>();
            break;
        case Json::value_t::number_float:
            value->kind = Kind::number;
            value->number = json.get<double>();
            break;
        case Json::value_t::string:
            value->kind = Kind::text;
            value->text = json.get_ref<const std::string&>();
            break;
        case Json::value_t::array:
            value->kind = Kind::array;
            for (const Json& element : json)
                value->members.push_back(fromJson<Value>(element));
            break;
        case Json::value_t::object:
            value->kind = Kind::object;
            for (const auto& [key, member] : json.items()) {
                value->members.push_back(fromJson<Value>(member));
                value->members.back()->key = key;
            }
            break;
        default:
            value->kind = Kind::null;
    }
    return value;
}

// Builds the library's tree again, for indented output and for numbers. A value that is `missing`
// becomes null here.
template <class Value>
Json toJson(const Value& value) {
    using Kind = typename Value::Kind;
    switch (value.kind) {
        case Kind::boolean:
            return value.boolean;
        case Kind::integer:
            return value.integer;
        case Kind::number:
            return value.number;
        case Kind::text:
            return value.text;
        case Kind::array: {
            Json array = Json::array();
            for (const auto& member : value.members)
                array.push_back(toJson(*member));
            return array;
        }
        case Kind::object: {
            Json object = Json::object();
            // Appends to the underlying vector directly. The ordered map's own insertion searches
            // all earlier keys each time, which would take quadratic time for large objects. This
            // relies on the keys being unique, which `write` ensures by replacing a member that
            // has the same key.
            auto& members = object.template get_ref<Json::object_t&>();
            members.reserve(value.members.size());
            for (const auto& member : value.members)
                members.Container::emplace_back(member->key, toJson(*member));
            return object;
        }
        case Kind::printed:
            // Indenting needs the structure, so the text is parsed after all. This throws if the
            // text isn't valid JSON.
            return Json::parse(value.text);
        default:
            return nullptr;
    }
}

/// Writes compact text quickly, for pages that get long lists.
template <class Value>
void print(const Value& value, HString& place) {
    using Kind = typename Value::Kind;
    if (value.kind == Kind::text)
        return printJSON(value.text, place);
    // Inserted as it is, without a check, so the text must be one complete JSON value or the whole
    // output is damaged.
    if (value.kind == Kind::printed) {
        place += value.text;
        return;
    }
    if (value.kind != Kind::array && value.kind != Kind::object) {
        // Frequent kinds are written here, since the library prepares a lot for each value.
        place += value.kind == Kind::boolean   ? HString(value.boolean ? "true" : "false")
                 : value.kind == Kind::integer ? std::to_string(value.integer)
                                               : toJson(value).dump();
        return;
    }
    const bool isObject = value.kind == Kind::object;
    place += isObject ? '{' : '[';
    for (const auto& member : value.members) {
        if (&member != &value.members.front())
            place += ',';
        if (isObject) {
            printJSON(member->key, place);
            place += ':';
        }
        print(*member, place);
    }
    place += isObject ? '}' : ']';
}

}  // namespace

void printJSON(std::string_view text, HString& place) {
    // Looks at all characters, since the compiler then tests many of them at once.
    unsigned char special = 0;
    // Control characters, quotation marks and backslashes need escaping. Where `char` is signed,
    // the bytes of non-ASCII characters are negative and so also count as less than a space. Such
    // texts then take the slower way below, where invalid UTF-8 is replaced rather than causing an
    // exception.
    for (const char c : text)
        special |= static_cast<unsigned char>((c < ' ') | (c == '"') | (c == '\\'));
    if (special) {
        place += Json(text).dump(-1, ' ', false, Json::error_handler_t::replace);
        return;
    }
    place += '"';
    place += text;
    place += '"';
}

// Takes the text without parsing it. Assigning this to a place in a tree copies the text and its
// kind like any other value.
PrintedJSON::PrintedJSON(HString text) : JSONRef(std::make_shared<Value>()) {
    value_->kind = Value::Kind::printed;
    value_->text = std::move(text);
}

// Never throws for damaged text: the result is then a value of kind `missing`, which makes the
// node invalid. Empty text has the same result.
std::shared_ptr<JSONRef::Value> JSONRef::parse(std::string_view text) {
    // A document with deeper nesting is refused, since reading it could exhaust the stack.
    constexpr int deepest = 512;
    bool tooDeep = false;
    // Returning false only makes the library drop a value and read on. The flag therefore stays
    // set once the limit is exceeded, so that the whole document is refused and not just its
    // deepest part. The limit also protects `fromJson`, `copy` and the printing functions, which
    // call themselves once per level.
    const auto watch = [&](int depth, Json::parse_event_t, Json&) {
        tooDeep = tooDeep || depth > deepest;
        return !tooDeep;
    };
    const Json json = Json::parse(text, watch, false);
    return json.is_discarded() || tooDeep ? std::make_shared<Value>() : fromJson<Value>(json);
}

// Copying the struct copies only the pointers to the members, so each member is replaced by its
// own copy. Otherwise a change in one tree would show up in the other. The copy belongs to no
// parent yet, so it must not link itself into one when it is written.
std::shared_ptr<JSONRef::Value> JSONRef::copy(const Value& value) {
    auto copied = std::make_shared<Value>(value);
    copied->wantedParent.reset();
    for (auto& member : copied->members)
        member = copy(*member);
    return copied;
}

// Every change of a value starts here. For `root["a"]["b"] = 1` with an empty root, the value for
// "b" waits for "a", and "a" waits for the root. The call for the parent first adds "a" to the
// root, then "a" becomes an object and gets "b".
JSONRef::Value& JSONRef::write() const {
    Value& value = *value_;
    if (value.wantedParent) {
        // Moving the pointer out clears it, so the value is linked only once and later writes
        // change it in place.
        const JSONRef parent(std::move(value.wantedParent));
        Value& owner = parent.write();
        // A parent that holds something else, even an array, loses its content and becomes an
        // object.
        if (owner.kind != Value::Kind::object)
            owner.become(Value::Kind::object);
        // Most objects that are written member by member have several.
        constexpr std::size_t usual = 16;
        if (owner.members.empty())
            owner.members.reserve(usual);
        // Another reference to the same missing key may have been written in the meantime. The
        // later one takes its place, which keeps keys unique, and the earlier reference then
        // points to a value outside the tree.
        if (const auto found = owner.find(value.key); found != owner.members.end())
            *found = value_;
        else
            owner.members.push_back(value_);
    }
    return value;
}

bool JSONRef::isValid() const {
    return value_->kind != Value::Kind::missing;
}
bool JSONRef::isObject() const {
    return value_->kind == Value::Kind::object;
}
bool JSONRef::isArray() const {
    return value_->kind == Value::Kind::array;
}
bool JSONRef::isString() const {
    return value_->kind == Value::Kind::text;
}
bool JSONRef::isBool() const {
    return value_->kind == Value::Kind::boolean;
}
bool JSONRef::isNull() const {
    return value_->kind == Value::Kind::null;
}
bool JSONRef::isNumber() const {
    return value_->kind == Value::Kind::integer || value_->kind == Value::Kind::number;
}

// Also true for a member that is null, unlike a test for content.
bool JSONRef::exists(std::string_view key) const {
    return value_->find(key) != value_->members.end();
}

JSONRef JSONRef::operator[](std::string_view key) const {
    if (const auto found = value_->find(key); found != value_->members.end())
        return JSONRef(*found);
    // Nothing is added to the tree yet, so reading a missing key leaves the document unchanged.
    // The value keeps its parent alive until it is written or dropped.
    auto missing = std::make_shared<Value>();
    missing->wantedParent = value_;
    missing->key = HString(key);
    return JSONRef(std::move(missing));
}

// Unlike a missing key, an index past the end remembers no parent, so assigning to the result
// changes no tree. New elements come from `append`. For an object, the index counts its members in
// their order.
JSONRef JSONRef::operator[](std::size_t index) const {
    return index < value_->members.size() ? JSONRef(value_->members[index])
                                          : JSONRef(std::make_shared<Value>());
}

// 0 for texts, numbers and other simple values, since only arrays and objects have members.
std::size_t JSONRef::size() const {
    return value_->members.size();
}

// The list is a snapshot, so a caller can remove members from the tree while going through it.
std::vector<JSONRef> JSONRef::children() const {
    std::vector<JSONRef> list;
    list.reserve(value_->members.size());
    for (const auto& member : value_->members)
        list.push_back(JSONRef(member));
    return list;
}

HString JSONRef::name() const {
    return value_->key;
}

HString JSONRef::asHString(std::string_view otherwise) const {
    return isString() ? value_->text : HString(otherwise);
}

IString JSONRef::asIString(std::wstring_view otherwise) const {
    return isString() ? ToIString(value_->text) : IString(otherwise);
}

bool JSONRef::asBool(bool otherwise) const {
    return isBool() ? value_->boolean : otherwise;
}

double JSONRef::asDouble(double otherwise) const {
    if (value_->kind == Value::Kind::integer)
        return double(value_->integer);
    return value_->kind == Value::Kind::number ? value_->number : otherwise;
}

// Fractions are cut off toward zero, so 2.9 gives 2 and -2.9 gives -2. The limit lies a little
// below the largest 64-bit integer, about 9.22e18, because converting a double outside the range
// is undefined.
std::int64_t JSONRef::asInt64(std::int64_t otherwise) const {
    if (value_->kind == Value::Kind::integer)
        return value_->integer;
    if (value_->kind == Value::Kind::number && std::abs(value_->number) < 9e18)
        return std::int64_t(value_->number);
    return otherwise;
}

int JSONRef::asInt(int otherwise) const {
    const std::int64_t value = asInt64(otherwise);
    // The conversion to int and back changes a number that doesn't fit. With 32 bits, 3000000000
    // turns into -1294967296, which differs, so the default is returned.
    return value == std::int64_t(int(value)) ? int(value) : otherwise;
}

bool JSONRef::get(bool& value) const {
    if (isBool())
        value = value_->boolean;
    return isBool();
}

// The result tells only whether the type is a number. One that doesn't fit in an int leaves
// `value` as it was and still returns true.
bool JSONRef::get(int& value) const {
    if (isNumber())
        value = asInt(value);
    return isNumber();
}

bool JSONRef::get(double& value) const {
    if (isNumber())
        value = asDouble();
    return isNumber();
}

bool JSONRef::get(HString& value) const {
    if (isString())
        value = value_->text;
    return isString();
}

bool JSONRef::get(IString& value) const {
    if (isString())
        value = ToIString(value_->text);
    return isString();
}

const JSONRef& JSONRef::operator=(const JSONRef& value) const {
    // The copy must come before `write`, because the source may contain the target. In `root["a"]
    // = root`, writing first would add "a" to the root, and the copy would then include it.
    const auto copied = copy(*value.value_);
    Value& target = write();
    // The target keeps its own key, not that of the source. Its content is replaced in place, so
    // existing references to it see the new value.
    copied->key = std::move(target.key);
    target = std::move(*copied);
    return *this;
}

const JSONRef& JSONRef::operator=(std::string_view value) const {
    // `value` may point into the text that `become` clears, so it is copied first.
    HString text(value);
    write().become(Value::Kind::text);
    value_->text = std::move(text);
    return *this;
}

const JSONRef& JSONRef::operator=(bool value) const {
    write().become(Value::Kind::boolean);
    value_->boolean = value;
    return *this;
}

const JSONRef& JSONRef::operator=(std::int64_t value) const {
    write().become(Value::Kind::integer);
    value_->integer = value;
    return *this;
}

const JSONRef& JSONRef::operator=(double value) const {
    // JSON has no notation for infinity or NaN, so these are stored as null.
    write().become(std::isfinite(value) ? Value::Kind::number : Value::Kind::null);
    value_->number = value;
    return *this;
}

const JSONRef& JSONRef::operator=(std::nullptr_t) const {
    write().become(Value::Kind::null);
    return *this;
}

const JSONRef& JSONRef::makeEmptyArray() const {
    write().become(Value::Kind::array);
    return *this;
}

const JSONRef& JSONRef::makeEmptyObject() const {
    write().become(Value::Kind::object);
    return *this;
}

// The new element starts as null and is already part of the array, so it is there even if nothing
// is assigned to it. References to earlier elements stay valid when the vector grows, since it
// holds only pointers.
JSONRef JSONRef::append() const {
    Value& value = write();
    if (value.kind != Value::Kind::array)
        value.become(Value::Kind::array);
    value.members.push_back(std::make_shared<Value>());
    value.members.back()->kind = Value::Kind::null;
    return JSONRef(value.members.back());
}

bool JSONRef::remove(std::string_view key) const {
    const auto found = value_->find(key);
    if (found == value_->members.end())
        return false;
    value_->members.erase(found);
    return true;
}

bool JSONRef::remove(std::size_t index) const {
    if (index >= value_->members.size())
        return false;
    value_->members.erase(value_->members.begin() + std::ptrdiff_t(index));
    return true;
}

// A missing value gives an empty text in both forms, not "null".
HString JSONRef::stringify(bool pretty) const {
    if (pretty && isValid())
        return toJson(*value_).dump(2, ' ', false, Json::error_handler_t::replace);
    HString text;
    if (isValid())
        print(*value_, text);
    return text;
}

JSONNode::JSONNode(std::string_view text) : JSONRef(parse(text)) {}

JSONNode::JSONNode(const JSONRef& place) : JSONRef(parse("{}")) {
    // The cast selects the assignment that writes a copy. The one of `JSONNode` would make both
    // share a tree.
    static_cast<const JSONRef&>(*this) = place;
}

// Hands over the value itself without copying it, so older references to it now refer to the
// detached tree. If the key doesn't exist, the result is not valid.
JSONNode JSONNode::detachChild(std::string_view key) const {
    JSONNode child("");
    if (const auto found = value_->find(key); found != value_->members.end()) {
        child.value_ = *found;
        value_->members.erase(found);
    }
    return child;
}

JSONNode readJSONFile(const std::filesystem::path& file) {
    std::error_code error;
    // With an error code this doesn't throw. If the check itself fails, the file counts as not
    // existing.
    if (!std::filesystem::exists(file, error))
        return JSONNode("{}");
    const auto content = FileUtil::readTextFile(file);
    if (!content) {
        appLog(LogType::error, file.string() + ": can't be read");
        return JSONNode("");
    }
    JSONNode node(*content);
    if (node.isObject())
        return node;
    std::size_t position = 0;
    HString fault = "an object is expected";
    try {
        // `JSONNode` doesn't say why it refused the text, so it is parsed again with exceptions,
        // just to find the reason and position for the log.
        [[maybe_unused]] const Json parsed = Json::parse(*content);
    } catch (const Json::parse_error& thrown) {
        // The position can lie behind the last character if the text ends too early, so it is
        // limited before it is used for an iterator.
        position = std::min(thrown.byte, content->size());
        fault = "not valid JSON";
    } catch (const Json::out_of_range&) {
        fault = "a number is too large";
    }
    const auto line = 1 + std::count(content->begin(), content->begin() + std::ptrdiff_t(position), '\n');
    appLog(LogType::error, file.string() + ":" + std::to_string(line) + ": " + fault);
    return JSONNode("");
}

}  // namespace Ks
