/*
 * Runs text commands that link other designs into the current one, read or set its part number,
 * and edit its table of configurations. A DesignTextCommand finds the current design and hands it
 * to a plain function, whose result has a code other than 0 after an error. Derive turns a name
 * into the id of a source, together with the composition that a tab shows if an earlier version is
 * meant, and passes both to LinkedDesigns. Changes of the table go through `change`, which holds
 * the check for single configurations and the transaction. The Document commands work on the
 * component that is being edited in place, except for Derive with /new, and the Configurations
 * commands on the design itself.
 */
#include "Platform/Base/Paths.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/LinkedDesigns.h"
#include "Platform/Data/Cloud/TranscriptObject.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DocumentNames.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Documents/LinkedGeometry.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Framework/CommandContext.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Support/CommandRun.h"
#include "UI/Commands/Support/SharedWorkflows.h"

/// Text commands for the configurations, derived components, in-place components and part number of the
/// current design.
namespace Ku::Commands {

namespace {

using Ks::ConfigurationTable;
using Ks::Document;
using Ks::IString;
using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;

/// A text command for the current design.
class DesignTextCommand : public Ks::TextCommandFunction {
public:
    // Wraps `run` so that it gets a reference to a design and needs no check of its own. Without a
    // document, the user sees the error that getDefaultDocument has filled in, and for a document
    // of another type the fixed text.
    DesignTextCommand(const char* area, const char* name, const char* help, const char* format,
                      Result (*run)(Document&, const Parameters&))
        : TextCommandFunction(area, name, help, format, [run](const Parameters& parameters) -> Result {
              IString error;
              Document* const document = Ks::Utility::getDefaultDocument(error);
              if (!document || !document->findAsset(Ks::veltraAssetType))
                  return {1, document ? L"The current document is no design." : error};
              return run(*document, parameters);
          }) {}
};

// Explains why a name led to no source. The name may be a path on this computer, which can't be
// linked until the file is uploaded. With the error code, `exists` reports a failure as false
// instead of throwing.
Result noSource(const IString& name) {
    std::error_code ignored;
    if (std::filesystem::exists(Ks::toPath(name), ignored))
        return {1, L"\"" + name + L"\" is in no project. Upload it, and give the name that it has there."};
    return {1, L"The current team has no file \"" + name + L"\""};
}

/// What is derived from an earlier version lacks the changes that its tab shows. Returns an error if there
/// are any. `LinkedDesigns::derive` does this for the newest version.
Result checkIsSaved(Document& tab) {
    if (!Ks::EarlierVersions::isEarlierVersion(tab) || Ks::UnsavedWork(&tab).isOnlyViewed())
        return {};
    return {1, tab.displayName() +
                   L": There are unsaved changes. This design is read-only, so use Save As first."};
}

/// Finds the file that a person means by a name: an open design, or else a file of the current team. The name
/// of a tab with an earlier version means that version with the components that are `shown` there. A URN or a
/// path such as "CBNP:1:L=Project/Design" names exactly one.
Result findSource(const Document& target, const IString& text, Ks::HString& source,
                  Ks::Store::Composition& shown) {
    using Ks::CloudBrowser::Transcript::Object;
    // An id needs no search and is taken as it stands. `shown` stays empty, even if a tab with
    // that version is open.
    if (Ks::LinkUtility::isLineageURIOrVersionURI(text)) {
        source = Ks::ToHString(text);
        return {};
    }
    if (Object::isPath(text)) {
        Object::Type type = Object::file;
        return Result(Object::toObject(Ks::ToHString(text), source, type));
    }
    // The target's own lineage. Open tabs of the target are left out below, but the queue and the
    // search can still bring it in.
    const Ks::HString name = Ks::ToHString(text), own = Ks::ToHString(target.lineageId());
    // With the tabs whose earlier versions are meant.
    std::map<Ks::HString, Document*> designs, others;
    for (Document* open : Ks::DocumentNames::documentsNamed(text)) {
        if (open->isCloud() && open->findAsset(Ks::veltraAssetType) &&
            open->lineageId() != target.lineageId()) {
            // A tab stands for its earlier version only if the text is its whole display name,
            // apart from case. Otherwise it stands for its design, by lineage. Two tabs with
            // earlier versions of one design, found by another form of the name, therefore give
            // one entry and not an ambiguity.
            const bool isVersion = Ks::EarlierVersions::isEarlierVersion(*open) &&
                                   Ks::Strings::equalIgnoringCase(open->displayName(), text);
            designs.emplace(Ks::ToHString(isVersion ? open->url() : open->lineageId()),
                            isVersion ? open : nullptr);
        }
    }
    // Exactly one open design settles the matter without a search. With none or several, the queue
    // and the project add their candidates to the same map. An id that is there already keeps its
    // entry, and so its tab, because `emplace` doesn't overwrite.
    if (designs.size() != 1) {
        const auto add = [&](const Ks::HString& extension, const Ks::HString& id) {
            (extension == "v3d" ? designs : others).emplace(id, nullptr);
        };
        // A new design may still wait for its upload.
        for (const auto& save : Ks::CloudService::CloudFileStore::get()->queuedSaves()) {
            if (save.name == text)
                add(save.extension, save.lineageUrn);
        }
        // The limit is the largest int, so that it doesn't cut off a file of this name. The hits
        // still have to equal the name below.
        constexpr int all = std::numeric_limits<int>::max();
        for (const Ks::Store::Item& item :
             Ks::LocalService::get()->search(Ks::CloudBrowser::Browser::get()->currentHubId(), name, all)) {
            if (item.name == name)
                add(item.extension, item.id);
        }
    }
    // Files of other kinds count only if no design has the name. The target itself gives way if
    // there is another candidate: of the target and one other design, the other remains, while a
    // target that is the sole match stays and goes on to LinkedDesigns::derive.
    auto& found = designs.empty() ? others : designs;
    if (found.size() > 1)
        found.erase(own);
    if (found.empty())
        return noSource(text);
    // Lists paths that `findSource` accepts as input, so the user can copy one into the command.
    // An entry with a version URN gets the path of that version, the others that of the file.
    if (found.size() > 1) {
        IString paths;
        for (const auto& [id, tab] : found)
            paths += L"\n" + Ks::Strings::quote(Object::toPath(
                                 id, Ks::LinkUtility::isVersionURI(id) ? Object::version : Object::file));
        return {1, L"Several files have this name. Name one by its path:" + paths};
    }
    // Set only for a tab with an earlier version. For other sources, `shown` stays empty and there
    // are no unsaved changes to check here.
    Document* tab = nullptr;
    std::tie(source, tab) = *found.begin();
    if (!tab)
        return {};
    shown = Ks::EarlierVersions::compositionIn(*tab);
    return checkIsSaved(*tab);
}

// Lets the user pick a file. A closed dialog gives an empty id, which `derive` reports as an
// error.
Ks::HString chooseSource() {
    constexpr int selectDocument = 4;
    const auto file = Ks::CloudBrowser::Aggregator::get()->getUIHelperInterface()->chooseFile(
        L"Derive", "*", {}, selectDocument);
    return file ? file->id() : Ks::HString();
}

/// Derives the source, as it is open, into a new design, and then shows that design with the warnings of the
/// derivation. After an error, there is no new design.
Result deriveIntoNewDesign(Document& source) {
    // These checks come before the new design is created, so a refusal leaves nothing to clean up.
    if (!source.isCloud())
        return {1, L"The design must be saved in a project first."};
    if (const Result saved = checkIsSaved(source); saved.code != 0)
        return saved;
    // The lineage alone wouldn't tell which version is open, so an earlier one is named by its
    // URL.
    const Ks::HString id =
        Ks::ToHString(Ks::EarlierVersions::isEarlierVersion(source) ? source.url() : source.lineageId());
    const auto shown = Ks::EarlierVersions::compositionIn(source);
    Ks::Status status;
    Document* const target = SharedWorkflows::createNewDocument(status, Ks::veltraAssetType, {});
    // Null both if no document was created and if it has no session. The commands below need the
    // session as an argument.
    AssetSession* const session = target ? SessionMgr::assetSession(target->activeAsset()) : nullptr;
    if (!session)
        return Result(status);
    // Keeps the object alive, so that `target` can still be asked whether it is open after a
    // failed derivation, and while it is closed.
    const Ks::StrongRef<Document> kept = target;
    status += Ks::LinkedDesigns::derive(*target, id, shown);
    if (status.isError()) {
        // The new design is empty. If it stayed active, the next save of a script would store it.
        if (target->isOpen())
            target->close();
        // Brings the user back to the source, since closing the new design alone doesn't decide
        // which tab is active.
        if (DocumentSession* const former = SessionMgr::documentSession(&source))
            former->activateDocument();
        return Result(status);
    }
    CommandContext context(CommandContext::programCode);
    context.addArgument(CommandContext::assetSessionArgumentName(), session);
    context.addArgument("IsPushDerive", 1);
    // The command gets a copy on the heap, because the local status ends with this function.
    // Warnings get here too, since only errors return above.
    context.addVoidPointerArgument("DeriveStatus", new Ks::Status(status));
    CommandRun(L"CurrentlyOpenDocumentsCommand", context);
    return Result(status);
}

/// The component that is being edited in place, or else the design itself.
Document& editedIn(const Document& design) {
    // Callers take this once at the start and keep the result, as opening another design can
    // change what is being edited.
    return *Ks::EIPMgr::get()->editedAsset(design.activeAsset())->document();
}

Result derive(Document& design, const Parameters& parameters) {
    // The current design is the source here, not the target, so a name or /open has no effect
    // together with /new.
    if (parameters.hasFlag("new"))
        return deriveIntoNewDesign(design);
    // Fixed before the dialog and the opening of the source, and held through both, so that the
    // link ends up in the design from which the command was started.
    const Ks::StrongRef<Document> edited = &editedIn(design);
    Ks::HString source;
    Ks::Store::Composition shown;
    if (parameters[0].empty())
        source = chooseSource();
    else if (const Result found = findSource(*edited, parameters[0], source, shown); found.code != 0)
        return found;
    if (source.empty())
        return {1, L"No file was chosen."};
    // The source is opened before anything is derived. If that fails, the target is unchanged.
    if (parameters.hasFlag("open")) {
        // "IsPullDerive" keeps the target design open, even if it is the empty one that the program has
        // created at the start.
        CommandContext context(CommandContext::programCode);
        context.addArgument("fileUri", Ks::ToIString(source));
        context.addArgument("IsPullDerive", 1);
        const Result opened = CommandRun(L"CyclonOpenAttachmentCommand", context)
                                  .documentResult(L"The source can't be opened.");
        if (opened.code != 0)
            return opened;
    }
    return Result(Ks::LinkedDesigns::derive(*edited, source, shown));
}

// Trims the name first, so that one made of spaces counts as empty. Without a folder, the new
// design is saved beside the one that is being edited.
Result newComponent(Document& design, const Parameters& parameters) {
    const IString name = Ks::Strings::trimmed(parameters[0]);
    if (name.empty())
        return {1, L"The component needs a name."};
    if (Ks::CloudBrowser::SystemForbiddenChars::check(name))
        return {1, L"A name can't contain line breaks or control characters. Choose another name."};
    Document& edited = editedIn(design);
    const IString& folder = parameters[1].empty() ? edited.parentFolderUrn() : parameters[1];
    return documentResult(Ks::LinkedDesigns::createInPlace(edited, name, folder));
}

Result partNumber(Document& design, const Parameters& parameters) {
    Document& edited = editedIn(design);
    // The count of parameters tells a question from a removal: without a parameter the number is
    // only read, while \"\" is one empty parameter and is set. The number is read again at the
    // end, so the result shows what is stored.
    if (parameters.parameters() > 0) {
        Ks::TransactionScope step(edited.transactionMgr(), L"Part Number", L"TextCommand");
        Ks::PartNumbers::set(edited, parameters[0]);
        step.commit();
    }
    return {0, Ks::PartNumbers::of(edited)};
}

const DesignTextCommand documentCommands[] = {
    {"Document", "Derive",
     "Takes over the bodies of a design, or of a file of another CAD system, and keeps a link to it. /open "
     "also opens the source. /new derives a new design from the current one.",
     "Document.Derive [name or URN] [/open] [/new]", derive},
    {"Document", "NewComponentInPlace", "Adds a component that is saved as a design of its own.",
     "Document.NewComponentInPlace <name> [folder URN]", newComponent},
    {"Document", "PartNumber",
     "Shows or sets the part number of the design, or of the component that is being edited in place. \"\" "
     "removes it, and a design in a project gets a new one when it is saved.",
     "Document.PartNumber [number]", partNumber}};

// ---- configurations

Result noRow(const IString& name) {
    return {1, L"There is no configuration \"" + name + L"\""};
}

// Null if the design has no table or the table no such row. `addRow` takes null to mean that the
// name is free.
Ks::Entity* rowNamed(const Document& design, const IString& name) {
    const ConfigurationTable* const table = ConfigurationTable::of(&design);
    return table ? table->row(name) : nullptr;
}

/// The name that the browser shows. That of a component follows its design.
IString nameOf(Ks::DesignObject& object) {
    const auto* const instance = Ks::query<Ks::Comp::ComponentInstance>(&object);
    return instance ? Ks::LinkUsers::shownName(*instance) : object.name();
}

/// Changes the configuration table in one step that can be undone.
Result change(Document& design, const std::function<void(ConfigurationTable&)>& work) {
    // Checked before the transaction begins, so a refusal leaves no step to undo. `make` is used
    // instead of `of` because the first Add comes to a design that has no table yet.
    if (design.isConfigMember())
        return {1, L"This is one configuration. Open its configured design to change the table."};
    Ks::TransactionScope step(design.transactionMgr(), L"Configure", L"TextCommand");
    work(*ConfigurationTable::make(&design));
    step.commit();
    return {};
}

Result addRow(Document& design, const Parameters& parameters) {
    // The trimmed name is compared and stored, so \" Long \" is refused if there is a row
    // \"Long\".
    const IString name = Ks::Strings::trimmed(parameters[0]);
    if (name.empty() || rowNamed(design, name))
        return {1, L"A configuration needs a name of its own."};
    if (Ks::CloudBrowser::SystemForbiddenChars::check(name))
        return {1, L"A name can't contain line breaks or control characters. Choose another name."};
    return change(design, [&](ConfigurationTable& table) { table.addRow(name); });
}

Result show(Document& design, const Parameters& parameters) {
    Ks::Entity* const row = rowNamed(design, parameters[0]);
    if (!row)
        return noRow(parameters[0]);
    // Checked here because the value is later compared with \"on\" alone. Without this, a word
    // such as \"yes\" would count as off.
    if (parameters[2] != L"on" && parameters[2] != L"off")
        return {1, L"on or off"};
    // Looks for the object by the name that `list` prints. Objects without a parent and missing
    // ones are passed over. The first match ends the search, so the loop doesn't go on over
    // entities after the table has changed.
    for (const auto& [id, entity] : row->asset()->entities()) {
        auto* const object = Ks::query<Ks::DesignObject>(entity.get());
        if (object && object->parent() && !Ks::LinkedGeometry::isMissing(*object) &&
            nameOf(*object) == parameters[1])
            return change(
                design, [&](ConfigurationTable& table) { table.show(row, object, parameters[2] == L"on"); });
    }
    return {1, L"There is no component or body \"" + parameters[1] + L"\""};
}

Result activate(Document& design, const Parameters& parameters) {
    const Ks::Entity* const row = rowNamed(design, parameters[0]);
    return row ? change(design, [&](ConfigurationTable& table) { table.activate(row); })
               : noRow(parameters[0]);
}

Result rules(Document& design, const Parameters& parameters) {
    // Must come before `change`, which goes through `make` and isn't meant to give a standard
    // design a table just for a setting.
    if (!ConfigurationTable::of(&design))
        return {1, L"The design has no configurations."};
    if (parameters[0] != L"on" && parameters[0] != L"off")
        return {1, L"on or off"};
    return change(design, [&](ConfigurationTable& table) { table.hasRules(parameters[0] == L"on"); });
}

// Gives one line for the rules and one for each row, with columns set off by tabs. A table with
// rules, an active row A and the objects Bolt and Nut, of which A shows the first, gives \"With
// rules\", then \"A (active)\", \"Bolt on\" and \"Nut off\" on the next line. A design without a
// table is no error and has code 0.
Result list(Document& design, const Parameters&) {
    const ConfigurationTable* const table = ConfigurationTable::of(&design);
    if (!table)
        return {0, design.isConfigMember() ? L"A configuration" : L"A standard design"};
    IString text = table->hasRules() ? L"With rules" : L"Without rules";
    for (const Ks::Entity* row : table->rows()) {
        text += L"\n" + row->name() + (row == table->activeRow() ? L" (active)" : L"");
        for (Ks::DesignObject* const object : table->columns()) {
            if (!Ks::LinkedGeometry::isMissing(*object))
                text += L"\t" + nameOf(*object) + (table->shows(row, object) ? L" on" : L" off");
        }
    }
    return {0, text};
}

Result open(Document& design, const Parameters& parameters) {
    const Ks::Entity* const row = rowNamed(design, parameters[0]);
    if (!row)
        return noRow(parameters[0]);
    // Looks in the saved version, not in the open table. A row that was added since the last save
    // is thus in the table but not among the members.
    const auto members = Ks::Store::configurationsIn(Ks::LinkedDesigns::savedVersion(design));
    const auto member = members.find(ConfigurationTable::keyOf(row));
    if (member == members.end()) {
        // Empty for a design that was never saved.
        const IString lacks = Ks::CloudService::whatProjectLacks(Ks::ToHString(design.lineageId()));
        return {1, L"The configuration is not in the project yet. " +
                       (lacks.empty() ? L"Save the design first." : lacks)};
    }
    CommandContext context(CommandContext::programCode);
    const Ks::Store::Version& stored = member->second;
    // In a tab with an earlier version, the row opens as it was stored with that version.
    // Otherwise the id of the item is used, which isn't bound to one version.
    const bool isEarlier = Ks::EarlierVersions::isEarlierVersion(design);
    context.addArgument("fileUri", Ks::ToIString(isEarlier ? stored.id : stored.itemId));
    return CommandRun(L"CyclonOpenAttachmentCommand", context)
        .documentResult(L"The configuration can't be opened.");
}

// Stands before the commands that name this area, since objects at namespace scope in one file are
// constructed in their order here.
const Ks::TextCommandSubjectArea area("Configurations", "The variants of the current design");
const DesignTextCommand configurationCommands[] = {
    {"Configurations", "Add", "Adds a row, which starts as the active one is.", "Configurations.Add <row>",
     addRow},
    {"Configurations", "Show", "Says whether a row shows a component or body, which makes that a column.",
     "Configurations.Show <row> <object> on|off", show},
    {"Configurations", "Activate", "Shows the design as a row says.", "Configurations.Activate <row>",
     activate},
    {"Configurations", "Rules", "Says whether the table has rules.", "Configurations.Rules on|off", rules},
    {"Configurations", "List", "Lists the table.", "Configurations.List", list},
    {"Configurations", "Open", "Opens the saved design of one row.", "Configurations.Open <row>", open}};

}  // namespace
}  // namespace Ku::Commands
