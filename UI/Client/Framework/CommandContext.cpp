/*
 * Stores the arguments of a command as typed values under interned names and converts them when
 * they are read. The adders go through add, which overwrites an earlier value of the same name.
 * The getters go through find, which yields null for a missing or null name. Texts and numbers
 * convert into each other where the value allows it, while object and void pointers come back only
 * through their own getters. The design isn't stored, so asset() asks the session at each call.
 */
#include "UI/Client/Framework/CommandContext.h"

#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Sessions/SessionMgr.h"

namespace Ku {

CommandContext::CommandContext(int accessPoint, AssetSession* session)
    : accessPoint_(accessPoint), session_(session) {}

CommandContext CommandContext::activeContext(int accessPoint) {
    return CommandContext(accessPoint, SessionMgr::get(-1, true)->activeAssetSession());
}

const CommandContext& CommandContext::emptyContext() {
    static const CommandContext empty;
    return empty;
}

void CommandContext::assetSession(AssetSession* session) {
    session_ = session;
}

Ks::Asset* CommandContext::asset() const {
    const AssetSession* session = assetSession();
    return session ? session->asset() : nullptr;
}

bool CommandContext::isModelingAsset() const {
    const AssetSession* session = assetSession();
    return session && session->isModelingAsset();
}

void CommandContext::add(ArgumentName name, Argument value, Ks::Status* status) {
    if (name)
        arguments_[name] = std::move(value);
    else if (status)
        status->addError(L"An argument without a name can't be added.");
}

void CommandContext::addArgument(ArgumentName name, const Ks::IString& value, Ks::Status* status) {
    add(name, value, status);
}
void CommandContext::addArgument(ArgumentName name, std::int64_t value, Ks::Status* status) {
    add(name, value, status);
}
void CommandContext::addArgument(ArgumentName name, double value, Ks::Status* status) {
    add(name, value, status);
}
void CommandContext::addArgument(ArgumentName name, Ks::Object* value, Ks::Status* status) {
    add(name, value, status);
}
void CommandContext::addVoidPointerArgument(ArgumentName name, void* value) {
    // Names the alternative outright, so that voidPointerArgument finds the pointer. The getter
    // for objects returns null for it.
    add(name, Argument(std::in_place_type<void*>, value), nullptr);
}

void CommandContext::removeArgument(ArgumentName name) {
    if (name)
        arguments_.erase(name);
}

// Members are added to the existing arguments. One with the same name as an earlier argument
// replaces it.
void CommandContext::argumentsFromJSON(const Ks::JSONRef& object) {
    if (!object.isObject())
        return;
    for (const Ks::JSONRef& member : object.children()) {
        const auto* name = Ks::UniqueString::find(member.name(), true);
        double number = 0;
        if (member.isString())
            addArgument(name, member.asIString());
        else if (member.isBool())
            addArgument(name, int(member.asBool()));
        else if (member.get(number) && number != double(member.asInt64()))
            addArgument(name, number);
        else if (member.isNumber())
            addArgument(name, member.asInt64());
    }
}

// The result points into the map, so it is valid only until the argument is removed or the context
// is destroyed.
const CommandContext::Argument* CommandContext::find(ArgumentName name) const {
    const auto found = name ? arguments_.find(name) : arguments_.end();
    return found != arguments_.end() ? &found->second : nullptr;
}

bool CommandContext::hasArgument(ArgumentName name) const {
    return find(name) != nullptr;
}

bool CommandContext::argument(ArgumentName name, EArgType, std::int64_t& value) const {
    const Argument* found = find(name);
    if (!found)
        return false;
    if (const auto* number = std::get_if<std::int64_t>(found)) {
        value = *number;
        return true;
    }
    // A double converts only if it is whole: 4.0 gives 4, while 4.5 is refused rather than
    // rounded.
    if (const auto* number = std::get_if<double>(found); number && *number == double(std::int64_t(*number))) {
        value = std::int64_t(*number);
        return true;
    }
    if (const auto* text = std::get_if<Ks::IString>(found)) {
        bool ok = false;
        // The whole text must be a decimal integer. "42" gives 42, but "4.2" fails and leaves the
        // caller's value alone.
        const auto number = Ks::toQString(*text).toLongLong(&ok);
        if (ok)
            value = number;
        return ok;
    }
    return false;
}

bool CommandContext::argument(ArgumentName name, EArgType type, int& value) const {
    std::int64_t number = 0;
    // The cast to int and back tests the range. 3000000000 doesn't survive it in a 32-bit int, so
    // the call fails instead of returning a truncated number.
    if (!argument(name, type, number) || number != std::int64_t(int(number)))
        return false;
    value = int(number);
    return true;
}

bool CommandContext::argument(ArgumentName name, EArgType, double& value) const {
    const Argument* found = find(name);
    if (!found)
        return false;
    if (const auto* number = std::get_if<double>(found)) {
        value = *number;
        return true;
    }
    bool ok = false;
    // Everything but a double takes the way through text. The integer 7 becomes "7" and then 7.0,
    // while a pointer becomes an empty text, which doesn't parse.
    const double number = Ks::toQString(argumentAsString(name)).toDouble(&ok);
    if (ok)
        value = number;
    return ok;
}

bool CommandContext::argument(ArgumentName name, EArgType, Ks::IString& value) const {
    const Argument* found = find(name);
    // Pointers have no text form. argumentAsString returns an empty text for them, which the
    // caller couldn't tell from an argument that really is empty.
    if (!found || std::holds_alternative<Ks::Object*>(*found) || std::holds_alternative<void*>(*found))
        return false;
    value = argumentAsString(name);
    return true;
}

Ks::Object* CommandContext::argument(ArgumentName name) const {
    const Argument* found = find(name);
    // Nothing is converted here: a text or number under this name gives null, as if the argument
    // were missing.
    const auto* object = found ? std::get_if<Ks::Object*>(found) : nullptr;
    return object ? *object : nullptr;
}

void* CommandContext::voidPointerArgument(ArgumentName name) const {
    const Argument* found = find(name);
    const auto* pointer = found ? std::get_if<void*>(found) : nullptr;
    return pointer ? *pointer : nullptr;
}

Ks::IString CommandContext::argumentAsString(ArgumentName name) const {
    const Argument* found = find(name);
    if (!found)
        return {};
    if (const auto* text = std::get_if<Ks::IString>(found))
        return *text;
    if (const auto* number = std::get_if<std::int64_t>(found))
        return std::to_wstring(*number);
    // 17 significant digits let a double survive the way to text and back unchanged. The price is
    // that 0.1 reads 0.10000000000000001.
    if (const auto* number = std::get_if<double>(found))
        return QString::number(*number, 'g', 17).toStdWString();
    return {};
}

void CommandContext::argumentTranscriptSupport(ArgumentName name, bool supported) {
    // The list holds the exceptions, so an argument is recorded unless it was turned off here.
    // Erasing first keeps a name from being listed twice. The list is separate from the arguments,
    // so the setting can precede the argument and outlasts its removal.
    std::erase(unrecorded_, name);
    if (!supported && name)
        unrecorded_.push_back(name);
}

bool CommandContext::argumentTranscriptSupport(ArgumentName name) const {
    return std::find(unrecorded_.begin(), unrecorded_.end(), name) == unrecorded_.end();
}

// Each generated function looks its name up on the first call and then returns the same interned
// pointer.
#define ARGUMENT_NAME(function, text)                                       \
    const Ks::UniqueString* CommandContext::function() {                    \
        static const auto* const name = Ks::UniqueString::find(text, true); \
        return name;                                                        \
    }
ARGUMENT_NAME(pathArgumentName, "path")
ARGUMENT_NAME(lineageArgumentName, "lineage")
ARGUMENT_NAME(assetSessionArgumentName, "assetSession")
ARGUMENT_NAME(documentSessionArgumentName, "documentSession")
ARGUMENT_NAME(documentSessionArgumentClosing, "documentSessionClosing")
ARGUMENT_NAME(waitContentArgumentName, "waitContent")
ARGUMENT_NAME(assetTypeArgumentName, "assetType")
ARGUMENT_NAME(activateAssetNameArgumentName, "activateAssetName")
ARGUMENT_NAME(activateAssetTypeArgumentName, "activateAssetType")
ARGUMENT_NAME(activateAssetSubTypeArgumentName, "activateAssetSubType")
ARGUMENT_NAME(trackAnalyticsOnlyName, "trackAnalyticsOnly")
#undef ARGUMENT_NAME

}  // namespace Ku
