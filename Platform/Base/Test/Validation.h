#pragma once

#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Xml.h"

#include <functional>

namespace Ks::Test {

/// The caller of a validation passes this object on to it. It is empty, since our validations get all their
/// parameters in their constructors.
class TestContext {};

namespace Validation {

/// A parameter of a validation. It is needed unless it is optional or has a default. The validation gets a
/// missing parameter as an empty text, not as the default.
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

/// The first parameter of most validations. It distinguishes several results in one script.
ParamDef nameParameter();

class FlagDef {
public:
    FlagDef(HString name, HString hint) : name_(std::move(name)), hint_(std::move(hint)) {}
    const HString& name() const { return name_; }
    const HString& hint() const { return hint_; }

private:
    HString name_, hint_;
};

/// A part of the program's state that scripts can validate: `Test.Validate <name> parameters`. It is
/// registered as long as the object exists.
class ValidationDef {
public:
    using Run = std::function<void(const TextCommandParameters& parameters, Status& status)>;
    /// Checks the parameters before the validation runs. Returns true, or false with a message.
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
    /// Returns a check for missing parameters and unknown flags.
    static Check defaultValidationFunc();
    /// For a validation that checks its parameters itself.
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

/// Writes a part of the program's state to a file, and compares it with the baseline, which is the file of an
/// earlier run. Results are in "Results/<script>" beside the running script, and baselines in
/// "Baselines/<script>". Without a script, both are in "Validations" in the data folder. If the extension is
/// empty, the result is a folder.
class TestValidator {
public:
    struct AttributeKey {
        HString element, attribute;
        HString toString() const { return element + "." + attribute; }
    };

    virtual ~TestValidator() = default;
    void validate(Status& status, const TestContext& context = TestContext());

    /// Whether the children of an element are sorted before the comparison.
    void sortNodes(bool value) { sortNodes_ = value; }
    void compareNodesTree(const XMLNode& baseline, const XMLNode& result, Status& status) const;
    static XMLString yesNo(bool value) { return value ? "yes" : "no"; }
    /// Makes a valid name for an element or attribute from any text. Characters that XML doesn't allow are
    /// replaced, such as by "_x0020_".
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
