#include "Platform/Base/Test/Validation.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Test/TestMgr.h"

namespace fs = std::filesystem;

namespace Ks::Test {

namespace Validation {

namespace {

struct Registry {
    std::mutex mutex;
    std::vector<const ValidationDef*> definitions;
};

Registry& registry() {
    static auto& instance = *new Registry;
    return instance;
}

}  // namespace

ValidationDef::ValidationDef(HString name, HString group, HString description, Run run,
                             std::vector<FlagDef> flags, std::vector<ParamDef> parameters, Check check)
    : name_(std::move(name)),
      group_(std::move(group)),
      description_(std::move(description)),
      run_(std::move(run)),
      flags_(std::move(flags)),
      parameters_(std::move(parameters)),
      check_(std::move(check)) {
    std::lock_guard lock(registry().mutex);
    registry().definitions.push_back(this);
}

ValidationDef::~ValidationDef() {
    std::lock_guard lock(registry().mutex);
    std::erase(registry().definitions, this);
}

const ValidationDef* ValidationDef::find(std::wstring_view name) {
    std::lock_guard lock(registry().mutex);
    for (const ValidationDef* definition : registry().definitions) {
        if (Strings::equalIgnoringCase(ToIString(definition->name()), name))
            return definition;
    }
    return nullptr;
}

void ValidationDef::validate(const TextCommandParameters& parameters, Status& status) const {
    const auto [accepted, message] = check_(*this, parameters);
    if (accepted)
        run_(parameters, status);
    else
        status.addError(message);
}

ValidationDef::Check ValidationDef::defaultValidationFunc() {
    return [](const ValidationDef& definition,
              const TextCommandParameters& given) -> std::pair<bool, IString> {
        const auto& parameters = definition.parameters();
        // The first one only names the result, and there is always a name.
        for (std::size_t i = 1; i < parameters.size(); ++i) {
            const ParamDef& parameter = parameters[i];
            if (!parameter.isOptional() && parameter.defaultValue().empty() && given[int(i)].empty())
                return {false, L"\"" + ToIString(parameter.displayName()) + L"\" is missing: " +
                                   ToIString(parameter.hint())};
        }
        for (const IString& flag : given.flags()) {
            const bool known = std::any_of(
                definition.flags().begin(), definition.flags().end(),
                [&](const FlagDef& own) { return Strings::equalIgnoringCase(ToIString(own.name()), flag); });
            if (!known)
                return {false, L"There is no flag /" + flag + L" here."};
        }
        return {true, {}};
    };
}

namespace {

const TextCommandFunction validate("Test", "Validate", "<name> [parameters] Runs a validation.", "%s",
                                   [](const TextCommandParameters& parameters) {
                                       const ValidationDef* definition = ValidationDef::find(parameters[0]);
                                       if (!definition)
                                           return TextCommandResult(
                                               1, L"There is no validation \"" + parameters[0] + L"\".");
                                       Status status;
                                       Tokens rest = parameters.tokens();
                                       rest.erase(std::find_if(
                                           rest.begin(), rest.end(),
                                           [&](const Token& token) { return token.text == parameters[0]; }));
                                       definition->validate(TextCommandParameters(std::move(rest)), status);
                                       return TextCommandResult(status);
                                   });

}  // namespace
}  // namespace Validation

void TestValidator::validate(Status& status, const TestContext& context) {
    const fs::path current = TestMgr::get()->getCurrentRuuningCase();
    const fs::path folder = current.empty() ? PathInfo::logDirectory() : current.parent_path();
    const HString name = (instance_.empty() ? type_ : instance_) + extension_;
    const fs::path result = folder / "Results" / name, baseline = folder / "Baselines" / name;
    std::error_code ignored;
    fs::create_directories(result.parent_path(), ignored);
    onGenerateResult(context, result, status);
    if (status.isError())
        return;
    if (fs::exists(baseline, ignored))
        onCompare(context, result, baseline, status);
    else if (baselineFileMustExist())
        status.addError(L"There is no " + ToIString(baseline.string()) + L" to compare with.");
}

void TestValidator::onCompare(const TestContext&, const fs::path& result, const fs::path& baseline,
                              Status& status) {
    XMLDocument ours, theirs;
    if (ours.load(result, status) && theirs.load(baseline, status))
        compareNodesTree(ours.root(), theirs.root(), status);
}

void TestValidator::onSortNodes(std::vector<XMLNode>& result, std::vector<XMLNode>& baseline) const {
    const auto byContent = [](const XMLNode& a, const XMLNode& b) {
        return std::pair(a.name(), a.attributes()) < std::pair(b.name(), b.attributes());
    };
    std::stable_sort(result.begin(), result.end(), byContent);
    std::stable_sort(baseline.begin(), baseline.end(), byContent);
}

bool TestValidator::compareAttriValue(const XMLString& baseline, const XMLString& result,
                                      const AttributeKey&) const {
    return baseline == result;
}

void TestValidator::compareNodesTree(const XMLNode& result, const XMLNode& baseline, Status& status,
                                     int depth) const {
    const auto differ = [&status](const HString& what, const HString& ours, const HString& theirs) {
        status.addError(ToIString(what + " is \"" + ours + "\", it was \"" + theirs + "\"."));
    };
    if (result.name() != baseline.name())
        return differ("An element", result.name(), baseline.name());
    if (result.text() != baseline.text())
        differ(result.name(), result.text(), baseline.text());
    for (const auto& [name, value] : baseline.attributes()) {
        const AttributeKey key{baseline.name(), name};
        if (!isIgnoredAttribute(key) &&
            !(result[name].exists() && compareAttriValue(value, result[name], key)))
            differ(key.toString(), result[name], value);
    }
    for (const auto& [name, value] : result.attributes()) {
        if (!baseline[name].exists() && !isIgnoredAttribute({result.name(), name}))
            status.addError(ToIString(result.name() + "." + name + " is new."));
    }
    auto ours = result.getChildren(), theirs = baseline.getChildren();
    if (sortNodes_)
        onSortNodes(ours, theirs);
    if (ours.size() != theirs.size())
        return differ("The number of elements in " + result.name(), std::to_string(ours.size()),
                      std::to_string(theirs.size()));
    for (std::size_t i = 0; i < ours.size(); ++i)
        compareNodesTree(ours[i], theirs[i], status, depth + 1);
}

}  // namespace Ks::Test
