#pragma once

#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Xml.h"

#include <functional>

namespace Ks::Test {

/// Passed to a validation, for those that need to know more about the run.
class TestContext {
public:
    explicit TestContext(const TextCommandParameters* parameters = nullptr) : parameters(parameters) {}
    const TextCommandParameters* const parameters;
};

namespace Validation {

/// A parameter of a validation. One that is neither optional nor has a default must be given.
class ParamDef {
public:
    ParamDef(HString displayName, HString hint, HString defaultValue = {}, bool optional = false)
        : displayName_(std::move(displayName)),
          hint_(std::move(hint)),
          defaultValue_(std::move(defaultValue)),
          optional_(optional) {}
    const HString& displayName() const { return displayName_; }
    const HString& hint() const { return hint_; }
    const HString& defaultValue() const { return defaultValue_; }
    bool isOptional() const { return optional_; }

private:
    HString displayName_, hint_, defaultValue_;
    bool optional_;
};

/// The first parameter of most validations: it tells the runs of one script apart.
ParamDef nameParameter();

class FlagDef {
public:
    FlagDef(HString name, HString hint) : name_(std::move(name)), hint_(std::move(hint)) {}
    const HString& name() const { return name_; }
    const HString& hint() const { return hint_; }

private:
    HString name_, hint_;
};

/// Something that a script can validate: `Test.Validate <name> parameters`. Registered for the object's life.
class ValidationDef {
public:
    using Run = std::function<void(const TextCommandParameters& parameters, Status& status)>;
    /// True accepts the request; false comes with a message.
    using Check = std::function<std::pair<bool, IString>(const ValidationDef&, const TextCommandParameters&)>;

    ValidationDef(HString name, HString group, HString description, Run run, std::vector<FlagDef> flags = {},
                  std::vector<ParamDef> parameters = {}, Check check = defaultValidationFunc());
    virtual ~ValidationDef();
    ValidationDef(const ValidationDef&) = delete;
    ValidationDef& operator=(const ValidationDef&) = delete;

    const HString& name() const { return name_; }
    const HString& group() const { return group_; }
    const HString& description() const { return description_; }
    const std::vector<FlagDef>& flags() const { return flags_; }
    const std::vector<ParamDef>& parameters() const { return parameters_; }

    void validate(const TextCommandParameters& parameters, Status& status) const;
    /// Looks for missing parameters and unknown flags.
    static Check defaultValidationFunc();
    /// The check of a validation that looks at its parameters itself.
    static std::pair<bool, IString> acceptAll(const ValidationDef&, const TextCommandParameters&) {
        return {true, {}};
    }
    static const ValidationDef* find(std::wstring_view name);

private:
    const HString name_, group_, description_;
    const Run run_;
    const std::vector<FlagDef> flags_;
    const std::vector<ParamDef> parameters_;
    const Check check_;
};

}  // namespace Validation

/// Writes what the program holds to a file and compares it with the file of an earlier run. Results lie in
/// "Results/<script>" beside the running script, the files to compare with in "Baselines/<script>"; without a
/// script, both lie in "Validations" in the data folder. An empty extension makes the result a folder.
class TestValidator {
public:
    struct AttributeKey {
        HString element, attribute;
        HString toString() const { return element + "." + attribute; }
    };

    virtual ~TestValidator() = default;
    void validate(Status& status, const TestContext& context = TestContext());

    /// Whether children are sorted before they are compared.
    void sortNodes(bool value) { sortNodes_ = value; }
    void compareNodesTree(const XMLNode& baseline, const XMLNode& result, Status& status) const;
    static XMLString yesNo(bool value) { return value ? "yes" : "no"; }
    /// Turns any text into a name for an element or attribute: characters that XML doesn't allow there become
    /// "_x0020_" and the like.
    static XMLString xmlName(std::string_view text);
    const HString& GetStrType() const { return type_; }

protected:
    TestValidator(HString typeName, HString instanceName, HString extension)
        : type_(std::move(typeName)), instance_(std::move(instanceName)), extension_(std::move(extension)) {}
    TestValidator(const TestValidator&) = default;

    virtual void onSortNodes(std::vector<XMLNode>& result, std::vector<XMLNode>& baseline) const;
    virtual bool compareAttriValue(const XMLString& baseline, const XMLString& result,
                                   const AttributeKey& key) const;
    virtual bool isIgnoredAttribute(const AttributeKey&) const { return false; }
    virtual bool baselineFileMustExist() const { return true; }
    virtual void onGenerateResult(const TestContext& context, const std::filesystem::path& result,
                                  Status& status) = 0;
    virtual void onCompare(const TestContext& context, const std::filesystem::path& result,
                           const std::filesystem::path& baseline, Status& status);

private:
    HString type_, instance_, extension_;
    bool sortNodes_ = false;
};

}  // namespace Ks::Test
