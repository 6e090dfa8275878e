/*
 * Answers questions about open documents as text: contents, references with newer versions, what
 * can be saved, path, software version, design intent and invalid colours. Apart from the colour
 * check, which goes through the assets in memory, the reports start from the active document. The
 * two larger dumps first build a `Subject`, which holds either a usable document or the reason for
 * refusing. Handlers put the whole text together before they return it, with code 0 for a report
 * and code 1 for a refusal or for invalid data. The reports don't change documents, but one
 * command switches a general option.
 */
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Product.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/NewerWork.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignExperience.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Session/Presence.h"
#include "UI/Commands/Support/CommandRun.h"

namespace Ku::Commands {

namespace {

using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;
using Text = Ks::TextCommandFunction;
constexpr wchar_t endLine[] = L"\r\n";

// Writes a block for each asset, followed by an empty line. `dumpData` uses it for the active
// document and again for each of its children.
Ks::IString assetsInfo(const Ks::Document& document, bool withSegments, bool withReferences) {
    Ks::IString text;
    for (int i = 0; i < document.assets(); ++i) {
        const Ks::Asset* asset = document.asset(i);
        text += L"  " + asset->toString() + endLine;
        // The flag is part of the loop condition, so without it the segments aren't even counted.
        for (int s = 0; withSegments && s < asset->segments(); ++s)
            text += L"    " + asset->segment(s)->toString() + L", " + endLine;
        if (withReferences && asset->refdAssets() > 0) {
            text += L"    " + std::to_wstring(asset->refdAssets()) + L" refdAssets: ";
            for (int r = 0; r < asset->refdAssets(); ++r) {
                // A reference whose asset isn't loaded gives null. It is still listed, so the
                // number of entries matches the count written before them.
                const Ks::Asset* other = asset->refdAsset(r);
                text += L" [Asset: " +
                        (other ? other->name() + L", Document: " + other->document()->displayName()
                               : L"Not loaded") +
                        L"] ";
            }
        }
        text += endLine;
    }
    return text;
}

/// The active document, or the reason why there can be no report about it.
struct Subject {
    // The order decides which reason is given: a closing program comes before a missing document,
    // and that before a closing one. `closing` is the wording of the calling command for the last
    // case. An empty `refusal` means that `document` isn't null and can be used, so callers must
    // test it first.
    explicit Subject(const wchar_t* closing) {
        document = activeDocument();
        if (Ks::OperationContext::isOperationActive(Ks::OperationContext::eApplicationClosing))
            refusal = L"There is no active document as program in closing process";
        else if (!document)
            refusal = L"There is no active document";
        else if (document->isClosing())
            refusal = closing;
    }
    Ks::Document* document;
    Ks::IString refusal;
};

Result dumpData(const Parameters& parameters) {
    const Subject subject(L"The active document is in closing process, no data dumped out");
    if (!subject.refusal.empty())
        return {1, subject.refusal};
    const Ks::Document& document = *subject.document;
    const bool withSegments = parameters.hasFlag("v"), withReferences = parameters.hasFlag("r");
    Ks::IString text =
        document.toString() + endLine + assetsInfo(document, withSegments, withReferences) + endLine;
    // Children are listed only with /r. Without it, the report ends after the active document.
    if (!withReferences)
        return {0, text};
    const auto children = Ks::Utility::getTopologicallySortedChildren(subject.document);
    // Goes through the sorted list from its end, so children appear in the reverse of the order
    // returned.
    for (auto child = children.rbegin(); child != children.rend(); ++child) {
        text += (*child)->toString() + endLine;
        if ((*child)->isReadOnlyInParentContext())
            text += L"Read Only in context of parent document : " + document.displayName() + endLine;
        // References are always listed here, since this part is reached only with /r. Segments
        // still depend on /v.
        text += assetsInfo(**child, withSegments, true) + endLine;
    }
    return {0, text};
}

/// Returns a line for each reference that is not the newest version, with the chain of designs that leads to
/// it.
Ks::IString outOfDateReferences(const Ks::Document& document) {
    const auto all = Ks::NewerWork::all(document);
    // The key for telling entries apart: the same link object and the same lineage. The lineage
    // replaces the full urn, so that entries for different versions of one design under one link
    // count as the same.
    const auto shown = [](const Ks::NewerWork& newer) {
        return std::pair(newer.link, Ks::Store::lineageOf(newer.urn));
    };
    // One line is enough for a design that has a newer version and also can't be had, such as a configuration
    // that was changed and then deleted.
    std::set<std::pair<std::shared_ptr<Ks::LinkInfo>, Ks::HString>> explained;
    // Needs its own pass, because the entry with a reason may come after the one without. The
    // second loop can skip correctly only when the set is complete.
    for (const Ks::NewerWork& newer : all) {
        if (!newer.reason.empty())
            explained.insert(shown(newer));
    }
    Ks::IString text;
    for (const Ks::NewerWork& newer : all) {
        // Skips only entries without a reason. If one link has an entry for a newer version and
        // another that says the design was deleted, just the second gives a line. Two entries with
        // reasons give two lines.
        if (newer.reason.empty() && explained.contains(shown(newer)))
            continue;
        const bool isDerived = newer.link->linkType() == Ks::LinkInfo::derived;
        // The origin of the file matters only for derived links. Any other link is a plain XREF.
        const Ks::IString kind = !isDerived                       ? L"XREF"
                                 : newer.link->nonVeltraCADFile() ? L"XREF(Manyform)"
                                                                  : L"Derived";
        Ks::IString chain;
        // The separator is left out before the first design: Car, Axle and Wheel become "Car >>
        // Axle >> Wheel".
        for (const Ks::IString& design : newer.way)
            chain += (chain.empty() ? L"" : L" >> ") + design;
        // Each line starts with a line break, so the text is empty exactly if there is nothing to
        // report. The caller relies on this.
        text += L"\n   Reference Path [" + kind + L"] => [" + chain + L"]\t\t" +
                (newer.reason.empty() ? newer.whyFixed : newer.reason);
    }
    return text;
}

Result dumpOutOfDateReferences(const Parameters&) {
    // Waits before `Subject` is built, so that the document and its state are those after the
    // wait. If the wait fails, there is no report, rather than one based on old news.
    if (const Ks::Status answer = Ks::Presence::awaitNews(); answer.isError())
        return {1, answer.toString()};
    const Subject subject(L"The active document is in closing process; no data dumped out");
    if (!subject.refusal.empty())
        return {1, subject.refusal};
    // An empty path marks a document that was never saved.
    if (subject.document->path().empty())
        return {1, L"The active document is not saved; no data dumped out"};
    const Ks::IString text = outOfDateReferences(*subject.document);
    return {0, text.empty() ? L"The active document is up-to-date; no data dumped out" : text};
}

Result dumpSavable(const Parameters&) {
    Ks::Document* const document = activeDocument();
    if (!document || !Ks::CloudService::CloudFileStore::get()->isCloudFile(Ks::toPath(document->path())))
        return {1, L"There is no active cloud document"};
    Ks::Utility::UnsavableDocuments unsavable;
    Ks::IString text = Ks::IString(L" **** Savable Documents ****") + endLine;
    // This call also fills `unsavable`, so the second list can only be written after it.
    for (const Ks::Document* one : Ks::Utility::getSavableDocuments(document, unsavable))
        text += L"Doc displayName: " + one->displayName() + endLine;
    text += Ks::IString(L" **** Unsavable Documents ****") + endLine;
    for (const auto& [one, reason] : unsavable) {
        text += L"Doc displayName: " + one->displayName() + L", Reason: " +
                Ks::Utility::toStringUnsavableReason(reason);
        // Adds the state behind the reason, in a fixed order, so that the lines of different
        // documents can be compared. A line continues like ", isReadOnly: True,
        // isReadOnlyCloudFile: False".
        const std::pair<const wchar_t*, bool> facts[] = {{L"isReadOnly", one->isReadOnlyOnDisk()},
                                                         {L"isReadOnlyCloudFile", one->isReadOnlyCloudFile()},
                                                         {L"openedForEdit", one->openedForEdit()},
                                                         {L"isCloudTipVersion", one->isCloudTipVersion()},
                                                         {L"isTipVersion", one->isTipVersion()}};
        for (const auto& [name, value] : facts)
            text += Ks::IString(L", ") + name + (value ? L": True" : L": False");
        text += endLine;
    }
    return {0, text};
}

Result path(const Parameters&) {
    // No active document gives an empty result here and not code 1, unlike in the other reports on
    // the active document.
    const Ks::Document* document = activeDocument();
    if (!document)
        return {};
    // Only a document that has a path gets quotes. For one without, `bestPath` is returned bare.
    return {0, document->path().empty() ? document->bestPath() : Ks::Strings::quote(document->bestPath())};
}

Result softwareVersion(const Parameters&) {
    const Ks::Document* document = activeDocument();
    if (!document)
        return {1, L"There is no active document"};
    const auto running = Ks::SoftwareVersion::versionInfo();
    const std::uint64_t saved = document->lastSavedSoftwareVersion();
    // Zero means that no version was saved with the document. Both the number and the text then
    // come from the running program.
    const std::uint64_t number = saved ? saved : running.number();
    // The number holds three parts: the top 16 bits, the next 16 and the low 32. For example,
    // 562954248389108 is 2 * 2^48 + 1 * 2^32 + 500 and gives "2.1.500". The shift binds tighter
    // than `&`, so the mask applies to the shifted value.
    const Ks::HString text = saved ? std::to_string(number >> 48) + "." +
                                         std::to_string(number >> 32 & 0xFFFF) + "." +
                                         std::to_string(std::uint32_t(number))
                                   : Ks::SoftwareVersion::currentSoftwareVersion();
    return {0, Ks::ToIString(text + ", version number: " + std::to_string(number))};
}

Result designIntent(const Parameters&) {
    Ks::Document* const document = activeDocument();
    if (!document)
        return {1, L"There is no active document Session"};
    if (!document->documentType()->isVeltraDocument())
        return {1, L"Not a Document of Veltra Design Type"};
    const auto cached = Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(document->path()));
    // Stays if the store has no entry for the path. An entry with an empty id leaves this part
    // blank, and an id without a file gives "No WIP File".
    Ks::IString text = L"WIP:\nOnline/Wip Data not created yet";
    if (cached) {
        text.clear();
        if (const auto file =
                cached->id.empty() ? nullptr : Ks::CloudBrowser::Browser::get()->getFileById(cached->id)) {
            const auto version = file->latestVersion();
            // A file without a latest version is treated like one whose version has no kind.
            const Ks::HString kind = version ? version->designKind() : Ks::HString();
            text = L"WIP:\n" + (kind.empty() ? L"No Data on WIP." : Ks::ToIString(kind));
        } else if (!cached->id.empty())
            text = L"No WIP File";
    }
    const auto experience = Ks::DesignExperience::find(document);
    // The order must match the values of the document structure type, which is used as the index.
    constexpr const wchar_t* structures[] = {L"Part Design", L"Assembly Design", L"Hybrid Design"};
    const auto structure = experience ? std::size_t(experience->getDocumentStructureType()) : 0;
    // The conversion to an unsigned type turns a negative value into a very large one, so this
    // single test covers both ends. 0 to 2 are accepted, and 3 is refused. Without an experience
    // the index is 0 and passes, but isn't used for the text.
    if (structure >= std::size(structures))
        return {1, L"Unexpected error occurred, please reach out for support"};
    return {0, text + L"\nSelworth:\n" + (experience ? structures[structure] : L"UnknownIntent Design")};
}

/// Lists the designs that have bodies with invalid colours.
Result validateMaterials(const Parameters&) {
    Ks::IString invalid;
    // Covers the assets in memory, not just those of the active document.
    for (const Ks::Asset* asset : Ks::DocumentMgr::get()->getAssetsInMemory()) {
        const auto& entities = asset->entities();
        const bool isSound = std::all_of(entities.begin(), entities.end(), [](const auto& entry) {
            const auto* body = Ks::query<Ks::Geometry::Body>(entry.second.get());
            // Entities that aren't bodies get an empty colour and pass, like bodies without a
            // colour of their own.
            const auto color = body ? body->color() : std::vector<double>();
            // A colour needs exactly three parts from 0 to 1: {0.2, 0.5, 1} passes, {0.2, 0.5,
            // 1.2} doesn't. A part that isn't a number fails as well, since its comparisons are
            // false.
            return (color.empty() || color.size() == 3) &&
                   std::all_of(color.begin(), color.end(),
                               [](double part) { return part >= 0 && part <= 1; });
        });
        // One unsound body is enough, and the asset is listed once however many it has.
        if (!isSound)
            invalid += L"Amino Material: " + asset->toString() + endLine;
    }
    return invalid.empty() ? Result() : Result(1, L"The following data is invalid: " + invalid);
}

Result validateReferences(const Parameters& parameters) {
    // If both flags are given, /on wins. If neither is, the option stays as it was.
    const bool on = parameters.hasFlag("on");
    if (!on && !parameters.hasFlag("off"))
        return {1, L"Invalid parameter specified"};
    Ks::GeneralOptionGroup::get()->setRefValidationOn(on);
    return {0,
            Ks::IString(L"Validation for bad strongrefs & passiverefs is turned ") + (on ? L"on" : L"off")};
}

// The help texts show flags with a slash, while the handlers ask for them without it. A changed
// flag has to be changed in both places.
const Text texts[] = {
    {"Document", "Path", "Gets the document path for the active document", "", path},
    {"Document", "SoftwareVersion", "Get the last saved software version.", "", softwareVersion},
    {"Document", "DumpData",
     "[/v /r] Dump active Document/Asset information out, especially when program gets crashed and dump "
     "those data to log file",
     "", dumpData},
    {"Document", "DumpOODReferences", "Dump all the out-of-date references from the active document", "",
     dumpOutOfDateReferences},
    {"Document", "DesignIntentType", "Displays the Design Intent of Design Docs", "", designIntent},
    {"Document", "ValidateMaterialsData", "Validates amino materials data in all opened documents in program",
     "", validateMaterials},
    {"Document", "dumpSavableInfo", "Dump list of docs to be saved and unsavable", "", dumpSavable},
    {"Document", "RefsValidation",
     "Text command to turn [/on] [/off] validation for bad strongrefs & passiverefs in a corrupted design "
     "for workflows",
     "", validateReferences},
};

}  // namespace
}  // namespace Ku::Commands
