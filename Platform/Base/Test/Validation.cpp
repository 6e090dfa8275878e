/*
 * Runs validations by name and compares what a validator writes with an accepted baseline.
 * Definitions register themselves in a list guarded by a mutex; `Test.Validate` finds one, checks
 * the parameters and calls its function. A `TestValidator` writes its result to a file or folder,
 * notes it for `Test.AcceptResult`, and then compares it with the baseline, by default as XML
 * trees. That note is shared between the commands, and a new validation clears it first.
 */
#include "Platform/Base/Test/Validation.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Test/TestMgr.h"

#include <QtCore/QString>

#include <set>

namespace fs = std::filesystem;

namespace Ks::Test {

namespace {

// The two paths differ just in the folder "Results" or "Baselines", so a result and its baseline
// are found by the same name.
struct Files {
    fs::path result, baseline;
};

struct Acceptance {
    /// The files of the last validation. No value if its result was written with an error, or if it needs no
    /// baseline.
    std::optional<Files> last;
    // Set by `Test.AcceptResult /on`. Results generated without an error then replace their
    // baselines before the comparison.
    bool always = false;
};

Acceptance& acceptance() {
    static auto& instance = *new Acceptance;
    return instance;
}

}  // namespace

namespace Validation {

namespace {

// The definitions aren't owned: they enter themselves when constructed and leave when destroyed.
struct Registry {
    std::mutex mutex;
    std::vector<const ValidationDef*> definitions;
};

Registry& registry() {
    // Created at the first call, so a static definition can register before the other static
    // objects of this file exist. It is never destroyed, because the destructors of definitions
    // still need it.
    static auto& instance = *new Registry;
    return instance;
}

}  // namespace

ParamDef nameParameter() {
    return {"Name", "Name is used to distinguish between the different instances of validator", "v0"};
}

ValidationDef::ValidationDef(HString name, HString group, HString description, Run run,
                             std::vector<FlagDef> flags, std::vector<ParamDef> parameters, Check check)
    : name_(std::move(name)),
      group_(std::move(group)),
      description_(std::move(description)),
      run_(std::move(run)),
      flags_(std::move(flags)),
      parameters_(std::move(parameters)),
      check_(std::move(check)) {
    // Registered last, when the members are set, so another thread can't find a half-built
    // definition.
    std::lock_guard lock(registry().mutex);
    registry().definitions.push_back(this);
}

ValidationDef::~ValidationDef() {
    std::lock_guard lock(registry().mutex);
    std::erase(registry().definitions, this);
}

const ValidationDef* ValidationDef::find(std::wstring_view name) {
    std::lock_guard lock(registry().mutex);
    // If two definitions have the same name apart from upper and lower case, the one registered
    // first is found.
    for (const ValidationDef* definition : registry().definitions) {
        if (Strings::equalIgnoringCase(ToIString(definition->name()), name))
            return definition;
    }
    return nullptr;
}

void ValidationDef::validate(const TextCommandParameters& parameters, Status& status) const {
    // The check comes first, so the function doesn't run with parameters that were refused.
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
        // Starts behind the given parameters: with one given of three, those at 1 and 2 are
        // checked. They may be missing if they are optional or have a default value. If more are
        // given than the definition has, the loop doesn't run and this check accepts them.
        for (auto i = std::size_t(given.parameters()); i < parameters.size(); ++i) {
            const ParamDef& parameter = parameters[i];
            if (!parameter.isOptional() && parameter.defaultValue().empty())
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

TextCommandResult validate(const TextCommandParameters& parameters) {
    // Cleared before anything can fail. Otherwise `Test.AcceptResult` after a misspelt name would
    // accept the result of an earlier validation.
    acceptance().last.reset();
    const ValidationDef* definition = ValidationDef::find(parameters[0]);
    if (!definition)
        return {1, L"There is no validation \"" + parameters[0] + L"\"."};
    Tokens rest = parameters.tokens();
    // Without the name, the validation's own parameters are counted from 0.
    rest.erase(std::ranges::find(rest, parameters[0], &Token::text));
    Status status;
    definition->validate(TextCommandParameters(std::move(rest)), status);
    return TextCommandResult(status);
}

HString usageOf(const ValidationDef& definition) {
    HString text = definition.description();
    for (const ParamDef& parameter : definition.parameters()) {
        // Optional parameters stand in square brackets, required ones in angle brackets.
        text += "\n" + (parameter.isOptional() ? "[" + parameter.displayName() + "]"
                                               : "<" + parameter.displayName() + ">");
        text += "\t" + parameter.hint();
    }
    for (const FlagDef& flag : definition.flags())
        text += "\n/" + flag.name() + "\t" + flag.hint();
    return text;
}

TextCommandResult list(const TextCommandParameters& parameters) {
    if (parameters.parameters() > 0) {
        // `find` locks the registry itself, so it must be called before the lock below: the mutex
        // isn't recursive.
        const ValidationDef* definition = ValidationDef::find(parameters[0]);
        return definition ? TextCommandResult(0, ToIString(usageOf(*definition)))
                          : TextCommandResult(1, L"There is no validation \"" + parameters[0] + L"\".");
    }
    // The set sorts the lines by name, whatever the order of registration, and drops identical
    // ones.
    std::set<HString> lines;
    std::lock_guard lock(registry().mutex);
    for (const ValidationDef* each : registry().definitions) {
        // A description can have several lines, of which the list shows the first. Without a line
        // break, `find` returns `npos`, and `substr` gives the whole text.
        const HString& description = each->description();
        lines.insert(each->name() + "\t" + each->group() + "\t" +
                     description.substr(0, description.find('\n')));
    }
    HString text;
    for (const HString& line : lines)
        text += line + "\n";
    return {0, ToIString(text)};
}

const TextCommandFunction validateText("Test", "Validate",
                                       "<name> [parameter ...] [/<flag>] Runs a validation.", "%s", validate);
const TextCommandFunction listText("Test", "Validations",
                                   "[name] Lists the validations, or the parameters and flags of one.", "",
                                   list);

}  // namespace
}  // namespace Validation

// ---- results and baselines

namespace {

/// Makes a file name from the type of the validation and the name of the instance, which a script chooses.
/// They are escaped, so that different names give different files, which are always in the folder.
HString fileName(const HString& type, const HString& instance) {
    // Spaces are kept, and dots are escaped in addition to the characters that are escaped anyway.
    // So "a/b" becomes "a%2Fb" and ".." becomes "%2E%2E", neither of which can lead to another
    // folder.
    const auto escaped = [](const HString& text) {
        return QByteArray::fromStdString(text).toPercentEncoding(" ", ".").toStdString();
    };
    return instance.empty() ? escaped(type) : escaped(type) + "_" + escaped(instance);
}

Files filesNamed(const HString& name) {
    const fs::path script = TestMgr::get()->getCurrentRuuningCase();
    const fs::path folder =
        script.empty() ? PathInfo::userDataDirectory() / "Validations" : script.parent_path();
    // A script gets a folder of its own name: for "tests/box.txt" and "Mesh.xml", the result is
    // "tests/Results/box.txt/Mesh.xml" and the baseline "tests/Baselines/box.txt/Mesh.xml". So
    // scripts in one folder can use the same instance names.
    const fs::path below = script.empty() ? fs::path(name) : script.filename() / name;
    return {folder / "Results" / below, folder / "Baselines" / below};
}

/// Copies the result to the baseline. The former baseline is deleted only when the copy is complete.
Status accept(const Files& files) {
    // The copy lies beside the baseline, so the rename at the end stays within one folder.
    const fs::path copy = files.baseline.string() + ".new";
    try {
        fs::create_directories(copy.parent_path());
        // Removes what an interrupted attempt may have left, which would otherwise be mixed with
        // the new files.
        fs::remove_all(copy);
        fs::copy(files.result, copy, fs::copy_options::recursive);
        if (fs::is_directory(copy)) {
            // An earlier comparison may have left pictures of the differences, which don't belong to the
            // result.
            const std::vector<fs::path> entries(fs::recursive_directory_iterator(copy), {});
            // The entries were listed beforehand, because files are removed here and a running
            // directory iterator may or may not notice that.
            for (const fs::path& entry : entries) {
                if (entry.native().ends_with(".diff.png"))
                    fs::remove(entry);
            }
            // A folder that isn't empty can't be replaced by a rename, so the old one has to go
            // first. A single file is replaced by the rename itself.
            fs::remove_all(files.baseline);
        }
        fs::rename(copy, files.baseline);
    } catch (const fs::filesystem_error& error) {
        return FileUtil::failure(files.baseline, error.code().value());
    }
    return {};
}

TextCommandResult acceptResult(const TextCommandParameters& parameters) {
    // With a flag, the command just changes the setting and doesn't accept the last result. If
    // both flags are given, /on wins.
    if (parameters.hasFlag("on") || parameters.hasFlag("off")) {
        acceptance().always = parameters.hasFlag("on");
        return {};
    }
    const auto& last = acceptance().last;
    if (!last)
        return {1, L"The last validation has left no result that could be a baseline."};
    // The note of the last result is kept, so after a failure the command can be repeated.
    const Status status = accept(*last);
    return status.isOk() ? TextCommandResult(0, ToIString(last->baseline)) : TextCommandResult(status);
}

const TextCommandFunction acceptText(
    "Test", "AcceptResult",
    "[/on|/off] Makes the last validation's result its baseline; with /on, every result from now on.", "",
    acceptResult);

}  // namespace

// Generates the result, notes it for acceptance and compares it. The result's path is made from
// the type and the instance, so two validators of one script that share both would write to the
// same file.
void TestValidator::validate(Status& status, const TestContext& context) {
    const Files files = filesNamed(fileName(type_, instance_) + extension_);
    std::error_code ignored;
    // Errors are ignored here, since a folder that can't be written shows up below as a missing
    // result.
    fs::create_directories(files.result.parent_path(), ignored);
    // Removes the file of an earlier run, which could be mistaken for the new result. Validators that write a
    // folder remove the earlier one themselves.
    fs::remove(files.result, ignored);

    // Kept apart from `status`, which may already hold errors of the caller. The decisions below
    // depend on this result alone.
    Status generated;
    onGenerateResult(context, files.result, generated);
    status += generated;
    if (!fs::exists(files.result, ignored)) {
        // If generating has failed, its own error already explains the missing file.
        if (generated.isOk())
            status.addError(ToIString(type_) + L" has recorded nothing.");
        return;
    }
    if (baselineFileMustExist()) {
        // A result with an error may be incomplete, so it can't be accepted later. Warnings don't
        // prevent that.
        if (generated.isOk())
            acceptance().last = files;
        // Must come before the search for the baseline: on the first run, the result just accepted
        // is then found there, and the comparison goes on with it.
        if (generated.isOk() && acceptance().always)
            status += accept(files);
        if (!fs::exists(files.baseline, ignored))
            return status.addError(L"There is no " + ToIString(files.baseline) +
                                   L" to compare with. Test.AcceptResult makes it of this result.");
    }
    // Also reached after an error if a file was written, and by validators that need no baseline,
    // for which that path may not exist.
    onCompare(context, files.result, files.baseline, status);
}

XMLString TestValidator::xmlName(std::string_view text) {
    QString name;
    for (const QChar c : toQString(text)) {
        // Between 0x80 and 0xBF there are a few characters, such as the micro sign, that Qt
        // regards as letters but XML doesn't allow in names.
        const bool isLetter = c == u'_' || (c.isLetter() && (c.unicode() < 0x80 || c.unicode() >= 0xC0));
        const bool mayFollow = (c >= u'0' && c <= u'9') || c == u'-' || c == u'.';
        // Digits, hyphens and dots may not begin a name, so they are escaped there and kept later:
        // "2 mm" becomes "_x0032__x0020_mm", while "a-1" stays as it is. Since the escape itself
        // begins with an underscore, "12" becomes "_x0031_2".
        if (isLetter || (mayFollow && !name.isEmpty()))
            name += c;
        else
            name += QString::asprintf("_x%04X_", c.unicode());
    }
    return name.isEmpty() ? "_" : name.toStdString();
}

// ---- comparing

namespace {

/// Describes an element on one line, without its children.
HString describe(const XMLNode& node) {
    // This line is also the key by which elements are sorted and matched. Elements that differ
    // just in their children are therefore the same here.
    HString text = "<" + node.name();
    for (const auto& [name, value] : node.attributes())
        text += " " + name + "=\"" + value + "\"";
    return text + ">" + node.text();
}

/// Describes the nodes that don't exist among `others`, one on each line.
HString surplus(const std::vector<XMLNode>& nodes, const std::vector<XMLNode>& others, const HString& label) {
    constexpr int most = 10;
    // A multiset, so that duplicates count: if `nodes` has A, A and B and `others` has one A, then
    // one A and B are surplus.
    std::multiset<HString> known;
    for (const XMLNode& other : others)
        known.insert(describe(other));
    HString lines;
    int count = 0;
    for (const XMLNode& node : nodes) {
        // A matched element is used up, so it can't match a second one. Beyond ten surplus
        // elements, the rest are left out to keep the message short.
        if (const auto found = known.find(describe(node)); found != known.end())
            known.erase(found);
        else if (++count <= most)
            lines += "\n  " + label + describe(node);
    }
    return lines;
}

}  // namespace

void TestValidator::onCompare(const TestContext&, const fs::path& result, const fs::path& baseline,
                              Status& status) {
    XMLDocument ours, theirs;
    // If the result can't be loaded, the baseline isn't read, and nothing is compared. The reason
    // is left to `load`, which gets the status.
    if (ours.load(result, status) && theirs.load(baseline, status))
        compareNodesTree(theirs.root(), ours.root(), status);
}

void TestValidator::onSortNodes(std::vector<XMLNode>& result, std::vector<XMLNode>& baseline) const {
    // Stable, so elements with the same description stay in the order of the document and their
    // children are compared in that order.
    std::ranges::stable_sort(result, {}, describe);
    std::ranges::stable_sort(baseline, {}, describe);
}

bool TestValidator::compareAttriValue(const XMLString& baseline, const XMLString& result,
                                      const AttributeKey&) const {
    // Compares the text and not the number: "1.0" and "1" differ.
    return baseline == result;
}

// Compares two elements and then their children, and adds an error for each difference.
// Differences in text and attributes don't stop it, so one run shows many at once. Different names
// or numbers of children do stop it for this branch, because the children could no longer be
// paired.
void TestValidator::compareNodesTree(const XMLNode& baseline, const XMLNode& result, Status& status) const {
    // Helps to find the element in messages such as: Face of "Top" is "2", it was "1".
    const HString owner = result["name"].exists() ? " of \"" + result["name"].value() + "\"" : "";
    const auto differ = [&](const HString& what, const HString& ours, const HString& theirs) {
        status.addError(ToIString(what + owner + " is \"" + ours + "\", it was \"" + theirs + "\"."));
    };
    if (result.name() != baseline.name())
        return status.addError(
            ToIString(describe(result) + " stands in place of " + describe(baseline) + "."));
    if (result.text() != baseline.text())
        differ(result.name(), result.text(), baseline.text());
    // This pass finds missing and changed attributes. The next one needs to look just for new
    // ones.
    for (const auto& [name, value] : baseline.attributes()) {
        const AttributeKey key{baseline.name(), name};
        if (isIgnoredAttribute(key))
            continue;
        if (!result[name].exists())
            status.addError(ToIString(key.toString() + owner + " is missing, it was \"" + value + "\"."));
        else if (!compareAttriValue(value, result[name], key))
            differ(key.toString(), result[name], value);
    }
    for (const auto& [name, value] : result.attributes()) {
        const AttributeKey key{result.name(), name};
        if (!baseline[name].exists() && !isIgnoredAttribute(key))
            status.addError(ToIString(key.toString() + owner + " is new: \"" + value + "\"."));
    }
    // These are separate lists, so sorting them doesn't change the order within the nodes.
    auto ours = result.getChildren(), theirs = baseline.getChildren();
    if (sortNodes_)
        onSortNodes(ours, theirs);
    // Pairing by position would report a difference for each element after an inserted one. The
    // message names the new and missing elements instead.
    if (ours.size() != theirs.size())
        return status.addError(
            ToIString("The number of elements in " + result.name() + owner + " is " +
                      std::to_string(ours.size()) + ", it was " + std::to_string(theirs.size()) + "." +
                      surplus(ours, theirs, "new: ") + surplus(theirs, ours, "missing: ")));
    for (std::size_t i = 0; i < ours.size(); ++i)
        compareNodesTree(theirs[i], ours[i], status);
}

}  // namespace Ks::Test
