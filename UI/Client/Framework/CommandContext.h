#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Object.h"
#include "Platform/Base/Ref.h"
#include "Platform/Base/Status.h"

#include <map>
#include <variant>

namespace Ks {
class Asset;
}

namespace Ku {

class AssetSession;

/// The name of an argument: a text, or an interned name.
class ArgumentName {
public:
    ArgumentName(const Ks::UniqueString* name) : name_(name) {}
    ArgumentName(const char* name) : name_(Ks::UniqueString::find(name)) {}
    ArgumentName(const Ks::HString& name) : name_(Ks::UniqueString::find(name)) {}
    ArgumentName(std::nullptr_t) {}
    operator const Ks::UniqueString*() const { return name_; }

private:
    const Ks::UniqueString* name_ = nullptr;
};

/// The context of a run: where the command was started, for which design, and its arguments by name.
class CommandContext {
public:
    /// Where a command was started. Analytics reports contain these numbers, so they must not change.
    enum ECommandAccessPoint {
        noAccessPoint = 0,
        contextMenu = 2,
        menu = 3,
        click = 5,
        shortcut = 6,
        commit = 7,
        page = 8,
        newFile = 9,
        programCode = 10,
        repeat = 11,
        debugDisplay = 13
    };
    enum EArgType { anyType = 0, intType = 1, doubleType = 2, textType = 3, objectType = 4, pointerType = 5 };
    enum EAlternateSelectionSetBehavior { ownSelection = 0, keepSelection = 5 };

    using Argument = std::variant<std::monostate, std::int64_t, double, Ks::IString, Ks::Object*, void*>;
    struct ByName {
        bool operator()(const Ks::UniqueString* a, const Ks::UniqueString* b) const {
            return a->name() < b->name();
        }
    };
    using ArgumentMap = std::map<const Ks::UniqueString*, Argument, ByName>;

    explicit CommandContext(int accessPoint = noAccessPoint, AssetSession* session = nullptr);

    /// For the design that is active now.
    static CommandContext activeContext(int accessPoint);
    static const CommandContext& emptyContext();

    int commandAccessPoint() const { return accessPoint_; }
    void accessPoint(int accessPoint) { accessPoint_ = accessPoint; }
    AssetSession* assetSession() const { return session_.get(); }
    void assetSession(AssetSession* session);
    Ks::Asset* asset() const;
    /// Whether the design can be modelled, unlike a drawing.
    bool isModelingAsset() const;

    // ---- arguments. Adding an argument with a null name has no effect, except for an error in `status`.
    void addArgument(ArgumentName name, const Ks::IString& value, Ks::Status* status = nullptr);
    void addArgument(ArgumentName name, const wchar_t* value, Ks::Status* status = nullptr) {
        addArgument(name, Ks::IString(value), status);
    }
    void addArgument(ArgumentName name, std::int64_t value, Ks::Status* status = nullptr);
    void addArgument(ArgumentName name, int value, Ks::Status* status = nullptr) {
        addArgument(name, std::int64_t(value), status);
    }
    void addArgument(ArgumentName name, double value, Ks::Status* status = nullptr);
    void addArgument(ArgumentName name, Ks::Object* value, Ks::Status* status = nullptr);
    /// Adds a pointer, which recordings leave out. The object may be deleted before the command runs. So the
    /// command must look for the pointer among the existing objects, unless it gets the ownership.
    void addVoidPointerArgument(ArgumentName name, void* value);
    void removeArgument(ArgumentName name);
    /// Adds the members of a JSON object: texts, numbers and booleans.
    void argumentsFromJSON(const Ks::JSONRef& object);

    bool hasArgument(ArgumentName name) const;
    /// These convert between numbers and texts, as the type of `value` requires; `type` has no effect. If
    /// that is not possible, they return false and don't change `value`.
    bool argument(ArgumentName name, EArgType type, std::int64_t& value) const;
    bool argument(ArgumentName name, EArgType type, int& value) const;
    bool argument(ArgumentName name, EArgType type, double& value) const;
    bool argument(ArgumentName name, EArgType type, Ks::IString& value) const;
    /// The object given under this name, or null. The context doesn't keep it alive.
    Ks::Object* argument(ArgumentName name) const;
    void* voidPointerArgument(ArgumentName name) const;
    /// Numbers as decimal text; empty for a missing argument.
    Ks::IString argumentAsString(ArgumentName name) const;
    const ArgumentMap& argumentMap() const { return arguments_; }
    /// Whether recordings contain the argument.
    void argumentTranscriptSupport(ArgumentName name, bool supported);
    bool argumentTranscriptSupport(ArgumentName name) const;

    /// Whether the command runs later, after the current event was handled.
    bool postponeToDeferQueue() const { return postponeToDeferQueue_; }
    void postponeToDeferQueue(bool value) { postponeToDeferQueue_ = value; }
    /// 0, or `CommandTranscript::unrecorded` if recordings get no line for this run.
    int executionBehavior() const { return executionBehavior_; }
    void executionBehavior(int value) { executionBehavior_ = value; }
    /// In API mode, no message box shows the command's errors. The caller gets the status and the result from
    /// the command's definition. Designs still get their tabs, and saving may still ask the user questions.
    bool runAPIMode() const { return runAPIMode_; }
    void runAPIMode(bool value) { runAPIMode_ = value; }
    /// In batch mode, a new design is saved to a project without asking for the place, if one is known.
    bool runBatchMode() const { return runBatchMode_; }
    void runBatchMode(bool value) { runBatchMode_ = value; }

    // ---- names of arguments that many commands share
    static const Ks::UniqueString* pathArgumentName();
    static const Ks::UniqueString* lineageArgumentName();
    static const Ks::UniqueString* assetSessionArgumentName();
    static const Ks::UniqueString* documentSessionArgumentName();
    static const Ks::UniqueString* documentSessionArgumentClosing();
    static const Ks::UniqueString* waitContentArgumentName();
    static const Ks::UniqueString* assetTypeArgumentName();
    static const Ks::UniqueString* activateAssetNameArgumentName();
    static const Ks::UniqueString* activateAssetTypeArgumentName();
    static const Ks::UniqueString* activateAssetSubTypeArgumentName();
    static const Ks::UniqueString* trackAnalyticsOnlyName();

private:
    const Argument* find(ArgumentName name) const;
    void add(ArgumentName name, Argument value, Ks::Status* status);

    int accessPoint_;
    Ks::PassiveRef<AssetSession> session_;
    ArgumentMap arguments_;
    std::vector<const Ks::UniqueString*> unrecorded_;
    bool postponeToDeferQueue_ = false;
    bool runAPIMode_ = false;
    bool runBatchMode_ = false;
    int executionBehavior_ = 0;
};

}  // namespace Ku
