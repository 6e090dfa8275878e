// Records the product data of the current design. A journal is one state of them: the design as it is, its
// unsaved changes, or its newest version in the service. The text commands `pim.*` read the journals.

#include "Platform/Base/Files.h"
#include "Platform/Base/Json.h"
#include "Platform/Data/Documents/ProductData.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Commands/Testing/Validators/XMLValidator.h"

namespace fs = std::filesystem;

namespace Ku {
namespace {

using Ks::HString;
using Ks::IString;
using Ks::JSONNode;
using Ks::JSONRef;
using Ks::Status;

// Ties together the names of one journal: the flag that selects it, the argument for the `pim.*`
// commands, its key in the result file and its name in messages.
struct Journal {
    const char* flag;
    const wchar_t* argument;
    const char* member;
    const wchar_t* phrase;
};
constexpr Journal journals[] = {
    {"validateLocalMainJournal", L"/localMain", "localMainJournal", L"local main journal"},
    {"validateLocalIsolatedJournal", L"/localIsolated", "localIsolatedJournal", L"local isolated journal"},
    {"validateRemoteJournal", L"/remote", "remoteJournal", L"remote journal"},
};
// Depends on the order of the table. onCompare recognizes the remote journal by this address, so
// journals are passed as pointers into the table and not as copies.
constexpr const Journal& remote = journals[2];

// Runs a text command and reads its message as JSON. The result code is ignored, so callers check
// the answer with isValid() or by its "success".
JSONNode ask(const IString& line) {
    return JSONNode(Ks::ToHString(Ks::TextCommandMgr::get()->executeCommand(line).message));
}

// Quotes the slash together with the text, so a path with spaces remains one argument. The leading
// space allows appending the result directly to a command.
IString argument(const IString& text) {
    return L" " + Ks::Strings::quote(L"/" + text);
}

// ---- data that the assistant has changed

bool carriesAITag(const JSONRef& asset) {
    // Goes through all revisions, so a tag in any one of them is enough.
    for (const JSONRef& revision : asset["revisions"].children()) {
        for (const JSONRef& component : revision["components"].children()) {
            for (const JSONRef& property : component["properties"].children()) {
                if (property["id"].asHString() == "tags" && property["value"].exists("AIGen:SketchConstrain"))
                    return true;
            }
        }
    }
    return false;
}

// Maps component ids to whether an asset with that id carries the tag. Untagged components get an
// entry too, which lets the caller tell "not touched" from "not recorded".
std::map<HString, bool> recordedAIFlags(const JSONRef& spaces) {
    std::map<HString, bool> flags;
    for (const JSONRef& space : spaces.children()) {
        for (const JSONRef& asset : space["assets"].children()) {
            for (const JSONRef& attribute : asset["attributes"].children()) {
                // A new entry starts as false, and |= keeps a true. If two assets share an id and
                // only the first is tagged, the result is still true.
                if (attribute["id"].asHString() == "v3dComponentId")
                    flags[attribute["value"].asHString()] |= carriesAITag(asset);
            }
        }
    }
    return flags;
}

// Compares the recorded flags with the components of the open design. The baseline file isn't read
// here.
void checkTouchedByAI(const JSONRef& details, Status& status) {
    const auto* const design = Ks::query<Ks::Comp::ComponentAssetAdapter>(ActiveAssetUtils::assetAdapter());
    if (!design)
        return status.addError(L"Cannot Validate IsTouchedByAI flag, asset adapter is NULL");
    if (!design->rootComponent())
        return status.addError(L"Cannot Validate IsTouchedByAI flag, Components are Empty");
    if (details.objectSize() == 0)
        return status.addError(L"Cannot Validate IsTouchedByAI tag, details is Empty!");
    // Goes on after this error. No flags are recorded then, so the first component of the design
    // is reported as missing as well.
    if (details["spaces"].size() == 0)
        status.addError(L"Cannot Validate IsTouchedByAI tag, spaces is Empty!");

    std::map<HString, bool> inDesign;
    for (const Ks::Comp::Component* component : Ks::ProductData::components(design->rootComponent()))
        inDesign[component->persistentIdentifier()] = Ks::ProductData::isTouchedByAI(*component);
    const auto recorded = recordedAIFlags(details["spaces"]);
    // Checks in one direction: recorded ids that the design lacks are not reported. Ends at the
    // first difference, so one run names at most one component.
    for (const auto& [id, isTouched] : inDesign) {
        if (!recorded.contains(id))
            return status.addError(L"Component Entries are missing in PIM Results!");
        if (recorded.at(id) != isTouched)
            return status.addError(L"There is a mismatch in Baseline and Results for Component with id - " +
                                   Ks::ToIString(id));
    }
}

// ---- the validator

class PimValidator : public Ks::Test::TestValidator {
public:
    explicit PimValidator(const Parameters& parameters)
        : TestValidator("PimValidator", Ks::ToHString(parameters[0]), ".json"),
          withContent_(parameters.hasFlag("pimDataContentValidation")),
          withAI_(parameters.hasFlag("validateIsTouchedByAI")) {
        // The parameter after the name can be a content tag or the rule tags. With "configOnly" it
        // is the content tag, and the rule tags come from the next parameter. Another text is
        // taken as the rule tags, and the content tag is "default".
        const IString& first = parameters[1];
        const bool isContentTag =
            first == L"default" || first == L"configOnly" || first == L"granularDataOnly";
        contentTag_ = isContentTag ? first : L"default";
        if (const IString& tags = parameters[isContentTag ? 2 : 1]; !tags.empty())
            tags_ = argument(tags);
        // The journals keep the order of the table, whatever the order of the flags. Without a
        // flag no journal is recorded or compared.
        for (const Journal& journal : journals) {
            if (parameters.hasFlag(journal.flag))
                journals_.push_back(&journal);
        }
    }

private:
    void onGenerateResult(const Ks::Test::TestContext&, const fs::path& result, Status& status) override {
        const JSONNode root;
        // Creates the member before asking, so a selected journal appears in the file even if the
        // commands give no usable answer.
        for (const Journal* journal : journals_)
            generateResult(journal->argument + tags_, root[journal->member].makeEmptyObject());
        status += Ks::FileUtil::writeFile(result, root.stringify(true));
    }

    void generateResult(const IString& arguments, const JSONRef& journal) const {
        // An invalid answer leaves the member out, and onCompare takes its absence as "not
        // recorded". "success" has to stay in the verdict, because agree() compares it.
        if (const JSONNode verdict = ask(L"pim.validateByRules " + arguments); verdict.isValid()) {
            verdict["journal"].remove("id");
            journal["ruleBasedValidation"] = verdict;
        }
        if (!withContent_)
            return;
        // The dump is recorded without its "success" and the id of the journal. checkTouchedByAI
        // later reads the "details" from this member.
        if (const JSONNode content = ask(L"pim.dumpToJson " + arguments); content.isValid()) {
            content.remove("success");
            content["journal"].remove("id");
            journal["contentValidation"] = content;
        }
    }

    void onCompare(const Ks::Test::TestContext&, const fs::path& result, const fs::path& baseline,
                   Status& status) override {
        // A file that can't be read counts as an empty text, so the comparison still runs.
        const JSONNode ours(Ks::FileUtil::readTextFile(result).value_or(""));
        const JSONNode theirs(Ks::FileUtil::readTextFile(baseline).value_or(""));
        const auto verdict = [](const JSONNode& file, const Journal* journal) {
            return file[journal->member]["ruleBasedValidation"];
        };
        // Rule verdicts are compared for all journals before any content, so a failure here
        // doesn't prevent the content check.
        for (const Journal* journal : journals_) {
            if (!agree(verdict(ours, journal), verdict(theirs, journal)))
                status.addError(L"ruleBasedValiation failed on " + IString(journal->phrase));
        }
        if (!withContent_)
            return;
        for (const Journal* journal : journals_) {
            // The rule verdict shows whether the journal was recorded. If just one file has it,
            // agree() has already reported an error and this adds a second. If neither has it, the
            // journal is skipped.
            const bool isRecorded = verdict(ours, journal).isValid();
            if (isRecorded != verdict(theirs, journal).isValid()) {
                status.addError(L"generated pim data in " + IString(journal->phrase) +
                                L" is different from baseline.");
            } else if (isRecorded) {
                // Uses our result only, since the flags are checked against the design.
                if (journal == &remote && withAI_)
                    checkTouchedByAI(ours[remote.member]["contentValidation"]["details"], status);
                compareContent(*journal, result, baseline, status);
            }
        }
    }

    // Asks for the same outcome, not for success: two failed verdicts agree, and so do two absent
    // ones. A verdict without "success" agrees with no valid verdict.
    static bool agree(const JSONRef& one, const JSONRef& other) {
        if (!one.isValid() || !other.isValid())
            return one.isValid() == other.isValid();
        return one.exists("success") && other.exists("success") &&
               one["success"].asBool() == other["success"].asBool();
    }

    // Hands over the paths instead of the parsed data, so the command reads the files itself. The
    // result must have been written by onGenerateResult before.
    void compareContent(const Journal& journal, const fs::path& result, const fs::path& baseline,
                        Status& status) const {
        const JSONNode answer = ask(L"pim.incontextValidation" + argument(Ks::ToIString(result)) +
                                    argument(Ks::ToIString(baseline)) + argument(contentTag_));
        if (answer["success"].asBool())
            return;
        // Without details the failure can't be assigned to a journal, so the reason is reported as
        // it is.
        if (!answer.exists("details"))
            return status.addError(L"incontentValidation failed: " + answer["reason"].asIString());
        // The answer contains the differences of all journals. Uses only those of this one.
        const JSONRef differences = answer["details"][journal.member];
        // The comparison failed because of another journal, which reports it in its own call.
        if (!differences.isValid())
            return;
        status.addError(L"incontentValidation failed: pim data in " + IString(journal.phrase) +
                        L" is different from baseline, you can see failure result file in result folder : " +
                        Ks::ToIString(result.parent_path()));
        // The error above makes the test fail once per journal, and the single differences follow
        // as warnings.
        for (const JSONRef& difference : differences.children())
            status.addWarning(difference.asIString());
    }

    const bool withContent_, withAI_;
    // Points into the static table, so nothing has to be released.
    std::vector<const Journal*> journals_;
    // tags_ is already quoted, with a leading space, or empty. contentTag_ is the plain text, and
    // compareContent quotes it.
    IString tags_, contentTag_;
};

// The flags must be spelled as in the table of journals and in the constructor, which look them up
// by these names.
const ValidationDef pim("PimValidator", "Veltra", "Validate PIM data.", runValidator<PimValidator>,
                        {{"pimDataContentValidation", "Validate PIM Data."},
                         {"validateLocalMainJournal", "Validate data in local main journal."},
                         {"validateLocalIsolatedJournal", "Validate data in local isolated journal."},
                         {"validateRemoteJournal", "Validate data in remote journal."},
                         {"validateIsTouchedByAI", "Validate isTouchedByAI flag in remote journal."}},
                        {nameParameter(),
                         {"Tags", "Tags applied when validating PIM by rules", "", true},
                         {"contentTag", "Tag applied when content validate", "", true}});

}  // namespace
}  // namespace Ku
