/*
 * Gives components item numbers and release marks, and answers text commands that print, check and
 * compare the product data of a design. The commands for journals first call openJournal, which
 * picks the document and its components or notes why it can't. assetOf turns a component into
 * JSON, both for printing and for finding unsaved changes. incontextValidation works on files with
 * such output instead of an open design, so linesOf depends on the layout that assetOf produces.
 */
#include "Platform/Data/Documents/ProductData.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/Option.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Documents/LinkedGeometry.h"
#include "Platform/Data/Documents/Transaction.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/OnlineStatusController.h"

#include <QtCore/QRegularExpression>

namespace Ks::ProductData {

using Comp::Component;

namespace {

class ProductDataOptionGroup : public OptionGroup {
public:
    static ProductDataOptionGroup* get() {
        static auto* instance = new ProductDataOptionGroup;
        return instance;
    }
    // The last number given, shared by the components of all designs. The first component gets 1.
    Option<int> lastItemNumber{"LastItemNumber", 0, this};

private:
    ProductDataOptionGroup() : OptionGroup("ProductData") {}
};

}  // namespace

// Returns the root first and then the components below it, level by level, each once. Without a
// root the result is empty.
std::vector<Component*> components(Component* root) {
    if (!root)
        return {};
    std::vector<Component*> found{root};
    std::set<Component*> seen{root};
    // The list grows during the loop and is also the queue of components still to visit. It needs
    // an index, since push_back can make iterators invalid.
    for (std::size_t i = 0; i < found.size(); ++i) {
        for (const Comp::ComponentInstance* instance : found[i]->instances()) {
            // Components of other documents are left out, and so is what lies below them.
            Component* const target = instance->isXDocumentRef() ? nullptr : instance->targetComponent();
            // A component with several instances is taken at the first. This also ends the loop if
            // components should refer to each other in a circle.
            if (target && seen.insert(target).second)
                found.push_back(target);
        }
    }
    return found;
}

bool isTouchedByAI(const Component& component) {
    return component.get<bool>("touchedByAI");
}

IString itemNumber(const Component& component) {
    return ToIString(component.get<HString>("itemNumber"));
}

// A number stays once it is given; calling this again changes nothing and uses up no number.
void assignItemNumber(Component& component) {
    if (!itemNumber(component).empty())
        return;
    auto& last = ProductDataOptionGroup::get()->lastItemNumber;
    last(last() + 1);
    // Pads to six digits, as in PN-000042. Larger numbers simply get longer.
    component.set("itemNumber", QString::asprintf("PN-%06d", last()).toStdString());
}

bool isReleased(const Component& component) {
    return component.get<bool>("released");
}

// The number comes first, so that a released component has one.
void release(Component& component) {
    assignItemNumber(component);
    component.set("released", true);
}

// Records the components that have a number or are released, with both values as they are now.
// `set` can then remove and restore them.
Numbering::Numbering(const Document& document) {
    Component* const root = Comp::rootComponentOf(document.findAsset(veltraAssetType));
    for (Component* const component : root ? components(root) : std::vector<Component*>()) {
        if (!itemNumber(*component).empty() || isReleased(*component))
            entries_.push_back({component, ToHString(itemNumber(*component)), isReleased(*component)});
    }
}

// With false it clears the number and the mark of the recorded components, with true it puts the
// recorded values back. The entries hold plain pointers, so the components must still exist.
void Numbering::set(bool present) const {
    for (const Entry& entry : entries_) {
        entry.component->set("itemNumber", present ? entry.itemNumber : HString());
        entry.component->set("released", present && entry.isReleased);
    }
}

namespace {

// ---- journals

Component* rootOf(const Document* document) {
    return document ? Comp::rootComponentOf(document->findAsset(veltraAssetType)) : nullptr;
}

// Adds an object such as {"id": "released", "value": true}. Attributes, properties and violations
// all have this form.
template <class Value>
void add(const JSONRef& list, const char* id, const Value& value) {
    const JSONNode entry;
    entry["id"] = id;
    entry["value"] = value;
    list.push_back(entry);
}

// The empty array is made at once, so that a group without properties still shows its list.
JSONNode group(const char* id) {
    const JSONNode node;
    node["id"] = id;
    node["properties"].makeEmptyArray();
    return node;
}

JSONNode generalGroup(const Component& component) {
    const JSONNode general = group("general"), tags;
    if (isTouchedByAI(component))
        tags["AIGen:SketchConstrain"] = true;
    add(general["properties"], "partNumber", component.partNumber());
    add(general["properties"], "description", component.description());
    add(general["properties"], "itemNumber", itemNumber(component));
    add(general["properties"], "released", isReleased(component));
    add(general["properties"], "tags", tags);
    return general;
}

/// Returns the name of an instance.
using Naming = IString (*)(const Comp::ComponentInstance& instance);

// The counterpart of LinkUsers::shownName for comparisons, where the name in the file counts.
IString storedName(const Comp::ComponentInstance& instance) {
    return instance.name();
}

// Lists only the direct instances. Those further down appear in the assets of their own
// components.
JSONNode structureGroup(const Component& component, Naming nameOf) {
    const JSONNode structure = group("structure");
    for (const Comp::ComponentInstance* instance : component.instances())
        add(structure["properties"], instance->isXDocumentRef() ? "reference" : "instance",
            nameOf(*instance));
    return structure;
}

// One property for each row, with its name and what it shows of each column. Columns whose
// geometry is missing are left out.
JSONNode configurationGroup(const ConfigurationTable& table) {
    const JSONNode configuration = group("configuration");
    for (const Entity* row : table.rows()) {
        const JSONNode value;
        value["name"] = row->name();
        for (const DesignObject* column : table.columns()) {
            if (!LinkedGeometry::isMissing(*column))
                value["shows"][ToHString(column->name())] = table.shows(row, column);
        }
        add(configuration["properties"], "row", value);
    }
    return configuration;
}

// The order of the attributes matters: linesOf takes the second one as the name of the component.
// It also reads only the first revision, so there must be just this one. The configuration belongs
// to the whole design and appears only at the root.
JSONNode assetOf(const Component& component, const Document& document, Naming nameOf = LinkUsers::shownName) {
    const JSONNode asset, revision;
    asset["attributes"].makeEmptyArray();
    add(asset["attributes"], "v3dComponentId", component.persistentIdentifier());
    add(asset["attributes"], "name", component.name());
    revision["components"].makeEmptyArray().push_back(generalGroup(component));
    revision["components"].push_back(structureGroup(component, nameOf));
    if (const auto* table = component.isRootComponent() ? ConfigurationTable::of(&document) : nullptr)
        revision["components"].push_back(configurationGroup(*table));
    asset["revisions"].makeEmptyArray().push_back(revision);
    return asset;
}

/// What the text commands `pim.*` read and call a journal. The type "localMain" stands for the current
/// design, "localIsolated" only for its unsaved changes, and "remote" for its newest version in the service.
struct Journal {
    HString type;
    StrongRef<Document> document;
    std::vector<Component*> components;
    /// The reason if there is no such journal.
    IString problem;
};

/// The words of a line. Scripts write a slash before each, also before full paths; it is removed.
std::vector<HString> wordsOf(const TextCommandParameters& parameters, std::size_t atLeast) {
    // Removes one slash only, so "//tmp/a.json" gives the full path "/tmp/a.json". Fills up with
    // empty words to `atLeast`, so that callers can use these positions without checking.
    std::vector<HString> words;
    for (const Token& token : parameters.tokens())
        words.push_back(ToHString(token.text.starts_with(L'/') ? token.text.substr(1) : token.text));
    words.resize(std::max(words.size(), atLeast));
    return words;
}

// Returns null with an error if it can't get the version. The checks go from the connection to the
// project to the user's role, so that the message names the first obstacle.
StrongRef<Document> newestVersionOf(const Document& document, Status& status) {
    auto* const service = LocalService::get();
    if (!OnlineStatusController::get()->isOnline()) {
        status.addError(L"The service can't be asked while working offline.");
        return {};
    }
    const auto item = service->item(ToHString(document.lineageUrl()));
    if (!item) {
        status.addError(L"The design is not in a project.");
        return {};
    }
    if (service->role(item->folderId) == Store::Role::none) {
        status.addError(L"You have no access to the design any more.");
        return {};
    }
    return DesignFile::read(ToIString(service->content(item->tipVersionId())), status);
}

// Removes the components whose JSON is the same in the saved file. A change thus counts only if
// this JSON shows it. A design that was never saved keeps all its components.
void keepUnsaved(Journal& journal, Status& status) {
    if (!journal.document->isOnDisk())
        return;
    const auto saved = DesignFile::read(journal.document->path(), status);
    // Compares stored names, since a component that was renamed in its project is no change to this design.
    std::set<HString> known;
    // If the file couldn't be read, there is no root and this set stays empty. Nothing is removed
    // then, and openJournal reports the error from the status.
    for (const Component* component : components(rootOf(saved.get())))
        known.insert(assetOf(*component, *saved, storedName).stringify());
    std::erase_if(journal.components, [&](const Component* component) {
        return known.contains(assetOf(*component, *journal.document, storedName).stringify());
    });
}

// Reports the first thing that is wrong. Even "remote" needs an open design, because the newest
// version is looked up by its lineage.
Journal openJournal(const HString& type) {
    IString ignored;
    Journal journal{type, Utility::getDefaultDocument(ignored)};
    Status status;
    if (type != "localMain" && type != "localIsolated" && type != "remote")
        status.addError(L"The journals are /localMain, /localIsolated and /remote.");
    else if (!rootOf(journal.document.get()))
        status.addError(L"No design is open.");
    else if (type == "remote")
        journal.document = newestVersionOf(*journal.document, status);
    // After an error the document can be null, so everything that uses it depends on the status.
    if (status.isOk())
        journal.components = components(rootOf(journal.document.get()));
    if (status.isOk() && type == "localIsolated")
        keepUnsaved(journal, status);
    if (status.isError())
        journal.problem = status.toString();
    return journal;
}

JSONNode answerAbout(const Journal& journal) {
    const JSONNode answer;
    answer["success"] = journal.problem.empty();
    answer["journal"]["type"] = journal.type;
    // Only a journal without a problem is sure to have a document, so the identifier is read only
    // then.
    if (journal.problem.empty())
        answer["journal"]["id"] = journal.document->lineageId();
    else
        answer["reason"] = journal.problem;
    return answer;
}

// The exit code follows "success", so scripts can check a command without reading the JSON.
TextCommandResult resultOf(const JSONNode& answer) {
    return {answer["success"].asBool() ? 0 : 1, answer.toIString(true)};
}

TextCommandResult dumpToJson(const TextCommandParameters& parameters) {
    const Journal journal = openJournal(wordsOf(parameters, 1)[0]);
    const JSONNode answer = answerAbout(journal), space;
    // A missing or unknown type also ends here, with the reason in the answer.
    if (!journal.problem.empty())
        return resultOf(answer);
    space["assets"].makeEmptyArray();
    for (const Component* component : journal.components)
        space["assets"].push_back(assetOf(*component, *journal.document));
    answer["details"]["spaces"].makeEmptyArray().push_back(space);
    return resultOf(answer);
}

// ---- rules

/// A value that each component must have, or that must be unique.
struct Rule {
    // The name by which a rule is chosen in the command, and under which its violations are
    // listed.
    const char* tag;
    IString (*value)(const Component&);
    bool isRequired;
    bool isUnique;
};
// Identifiers must exist and be unique, and names must exist but may repeat. Part and item numbers
// may be missing but must not repeat. Violations are listed in the order of this table.
constexpr Rule rules[] = {
    {"identifiers", [](const Component& c) { return ToIString(c.persistentIdentifier()); }, true, true},
    {"names", [](const Component& c) { return c.name(); }, true, false},
    {"partNumbers", [](const Component& c) { return c.partNumber(); }, false, true},
    {"itemNumbers", itemNumber, false, true},
};

void apply(const Rule& rule, const Journal& journal, const JSONRef& violations) {
    std::set<IString> seen;
    for (const Component* component : journal.components) {
        const IString value = rule.value(*component);
        // An empty value breaks only a rule that requires one, and never counts as a repetition,
        // so two components without a part number don't clash. If three components share a number,
        // the second and third are reported, but not the first.
        if (value.empty() ? rule.isRequired : rule.isUnique && !seen.insert(value).second)
            add(violations, rule.tag, component->name());
    }
}

TextCommandResult validateByRules(const TextCommandParameters& parameters) {
    const auto words = wordsOf(parameters, 2);
    const Journal journal = openJournal(words[0]);
    const JSONNode answer = answerAbout(journal), violations("[]");
    const QStringList tags = toQString(words[1]).split(u',', Qt::SkipEmptyParts);
    // Starts with all tags that were asked for, and each rule takes out its own. What is left
    // after the loop has no rule. The known rules among them are applied all the same.
    QStringList unknown = tags;
    for (const Rule& rule : rules) {
        if (unknown.removeAll(rule.tag) > 0 || tags.empty())
            apply(rule, journal, violations);
    }
    if (!unknown.empty())
        answer["reason"] = "There is no rule " + unknown.join(", ").toStdString() + ".";
    answer["violations"] = violations;
    // A reason can come from the journal or from an unknown tag. Either prevents success, even
    // without violations.
    answer["success"] = !answer.exists("reason") && violations.size() == 0;
    return resultOf(answer);
}

// ---- comparing two files that `PimValidator` has written

/// Turns the "details" of an answer of `pim.dumpToJson` into lines "component: property = value". Part
/// numbers made of the time, and the identifiers of components, differ in each run and are left out.
std::multiset<HString> linesOf(const JSONRef& details, const HString& onlyGroup) {
    // Matches numbers such as 2026-12-19-09-30-05-042, which linesOf replaces by a fixed word so
    // that they compare as equal.
    static const QRegularExpression madeOfTime(R"(\d{4}(-\d\d){5}-\d{3})");
    // Sorted, as set_difference in addSurplus needs it, and with repetitions: a line that occurs
    // twice in one file and once in the other is a difference.
    std::multiset<HString> lines;
    for (const JSONRef& space : details["spaces"].children()) {
        for (const JSONRef& asset : space["assets"].children()) {
            // The second attribute is the name, as assetOf writes it. The first is the identifier,
            // which differs in each run.
            const HString name = asset["attributes"][1]["value"].asHString();
            for (const JSONRef& group : asset["revisions"][0]["components"].children()) {
                if (!onlyGroup.empty() && group["id"].asHString() != onlyGroup)
                    continue;
                for (const JSONRef& property : group["properties"].children()) {
                    QString value = toQString(property["value"].stringify());
                    // Gives lines such as "Lid: released = false". The name of the component is
                    // part of the line, so renaming it changes all its lines.
                    lines.insert(name + ": " + property["id"].asHString() + " = " +
                                 value.replace(madeOfTime, "<time>").toStdString());
                }
            }
        }
    }
    return lines;
}

// Adds the lines that `others` lacks, each with the label before it.
void addSurplus(const std::multiset<HString>& lines, const std::multiset<HString>& others, const char* label,
                const JSONRef& list) {
    std::vector<HString> surplus;
    std::ranges::set_difference(lines, others, std::back_inserter(surplus));
    // The list becomes an array only with the first surplus line. incontextValidation takes the
    // presence of "details" as a difference, so equal files must not create it.
    for (const HString& line : surplus)
        (list.isValid() ? list : list.makeEmptyArray()).push_back(label + line);
}

TextCommandResult incontextValidation(const TextCommandParameters& parameters) {
    // The group to which each content tag limits the comparison. An empty one means all groups.
    static const std::map<HString, HString> groups{
        {"default", ""}, {"configOnly", "configuration"}, {"granularDataOnly", "general"}};
    const auto words = wordsOf(parameters, 3);
    const JSONNode result(FileUtil::readTextFile(words[0]).value_or("")),
        baseline(FileUtil::readTextFile(words[1]).value_or("")), answer;
    // Lies beside the result: "run.json" gives "run.failure.json".
    const auto failure = std::filesystem::path(words[0]).replace_extension("failure.json");
    answer["success"] = false;
    // An unreadable file gives empty text and so no object. This is checked before any content is
    // used.
    if (!result.isObject() || !baseline.isObject() || !groups.contains(words[2])) {
        answer["reason"] = !result.isObject()     ? words[0] + " can't be read."
                           : !baseline.isObject() ? words[1] + " can't be read."
                                                  : "There is no content tag " + words[2] + ".";
        return resultOf(answer);
    }
    for (const JSONRef& journal : result.children()) {
        const HString& group = groups.at(words[2]);
        const auto ours = linesOf(journal["contentValidation"]["details"], group);
        const auto theirs = linesOf(baseline[journal.name()]["contentValidation"]["details"], group);
        // Compares in both directions, since each call finds only what the second set lacks.
        addSurplus(ours, theirs, "new: ", answer["details"][journal.name()]);
        addSurplus(theirs, ours, "missing: ", answer["details"][journal.name()]);
    }
    answer["success"] = !answer.exists("details");
    // A comparison without differences removes the file that an earlier one has left. That there
    // may be none is no error.
    std::error_code ignored;
    if (answer.exists("details"))
        FileUtil::writeFile(failure, answer["details"].stringify(true));
    else
        std::filesystem::remove(failure, ignored);
    return resultOf(answer);
}

// Marks the first component with the given name, or the root if the name is empty, since
// `components` begins with it. Without an open design the list is empty, and the message at the
// end is returned.
TextCommandResult touchByAI(const TextCommandParameters& parameters) {
    IString ignored;
    Document* const document = Utility::getDefaultDocument(ignored);
    for (Component* component : components(rootOf(document))) {
        if (!parameters[0].empty() && component->name() != parameters[0])
            continue;
        // The mark is set within a transaction of its own, which is committed before the command
        // returns.
        TransactionScope change(document->transactionMgr(), L"Constrain Sketch", L"TextCommand");
        component->set("touchedByAI", true);
        change.commit();
        return {};
    }
    return {1, L"There is no such component."};
}

const TextCommandSubjectArea area("pim", "The product data of the current design");
// The functions take their words by position, so the order in these help texts has to match the
// indexes they use.
const TextCommandFunction commands[] = {
    {"pim", "dumpToJson", "</localMain|/localIsolated|/remote> Prints a journal.", "", dumpToJson},
    {"pim", "validateByRules",
     "</localMain|/localIsolated|/remote> [/<identifiers,names,partNumbers,itemNumbers>] Checks a journal by "
     "all rules, or by these.",
     "", validateByRules},
    {"pim", "incontextValidation",
     "/<result> /<baseline> </default|/configOnly|/granularDataOnly> Compares two recordings of journals.",
     "", incontextValidation},
    {"Service", "TouchByAI",
     "[component] Plays the assistant, which marks the component that it has worked on.", "", touchByAI},
};

}  // namespace
}  // namespace Ks::ProductData
