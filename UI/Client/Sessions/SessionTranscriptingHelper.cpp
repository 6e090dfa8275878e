/*
 * Keeps, for each run of a recording or script, a map from recorded identifiers to present ones.
 * Commands that make a design fill the map through `noteNewDocument`, and the find functions
 * search it, beginning with the present run and going on to runs with higher numbers.
 */
#include "UI/Client/Sessions/SessionTranscriptingHelper.h"

#include "Platform/Base/Paths.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/EarlierVersions.h"

#include <boost/lexical_cast/try_lexical_convert.hpp>
#include <boost/uuid/uuid_io.hpp>

#include <map>
#include <ranges>

namespace Ku {

using Uuid = SessionTranscriptingHelper::Uuid;

namespace {

struct Cache {
    std::map<Uuid, Uuid> mappings;
    int defaultDocuments = 0;
};

/// By the numbers of the recordings and scripts.
std::map<int, Cache>& caches() {
    // Never destroyed, so it can still be used while the program ends.
    static auto& caches = *new std::map<int, Cache>;
    return caches;
}

/// That of the present recording or script.
Cache& cache() {
    return caches()[Ks::TranscriptMgr::get()->runNumber()];
}

/// That of the present recording or script, and after it those of the scripts that were run inside it.
auto presentCaches() {
    const int present = Ks::TranscriptMgr::get()->runNumber();
    return std::ranges::subrange(caches().lower_bound(present), caches().end()) | std::views::values;
}

}  // namespace

const Ks::UniqueString* SessionTranscriptingHelper::uuidArgumentName() {
    static const auto* const name = Ks::UniqueString::find("uuid", true);
    return name;
}

void SessionTranscriptingHelper::noteNewDocument(CommandContext& context, const Ks::Document* document) {
    // An identifier that is already among the arguments stays. In a replay it is the recorded one,
    // which the next line maps to the new design. A freshly added one maps to itself.
    if (Ks::TranscriptMgr::get()->recording() && context.argumentAsString(uuidArgumentName()).empty())
        context.addArgument(uuidArgumentName(), Ks::ToIString(to_string(document->identifier())));
    addUuidMapping(fromText(context.argumentAsString(uuidArgumentName())), document->identifier());
}

Uuid SessionTranscriptingHelper::fromText(const Ks::IString& text) {
    Uuid uuid{};
    // A failed conversion may leave `uuid` partly filled, so a new nil one is returned instead.
    return boost::conversion::try_lexical_convert(Ks::ToHString(text), uuid) ? uuid : Uuid{};
}

void SessionTranscriptingHelper::addUuidMapping(const Uuid& recorded, const Uuid& current) {
    // Without this check, a command with no recorded identifier would make nil lead to a real
    // design.
    if (!recorded.is_nil())
        cache().mappings[recorded] = current;
}

Uuid SessionTranscriptingHelper::findNewUuid(const Uuid& recorded) {
    for (const Cache& each : presentCaches()) {
        if (const auto found = each.mappings.find(recorded); found != each.mappings.end())
            return found->second;
    }
    return {};
}

// Accepts a recorded identifier only if it leads back to the same design. If the recording maps A
// to X and a script inside it maps A to Y, a search for Y finds A in the script's map, but
// `findNewUuid(A)` gives X, so A is passed over.
Uuid SessionTranscriptingHelper::findOldUuid(const Uuid& current) {
    for (const Cache& each : presentCaches()) {
        // A script may have given another design the same identifier as the recording.
        for (const auto& [recorded, now] : each.mappings)
            if (now == current && findNewUuid(recorded) == current)
                return recorded;
    }
    return {};
}

Uuid SessionTranscriptingHelper::defaultDocumentUuid() {
    // The counter is raised first, so the numbers begin with 000000000001 and the result is never
    // nil.
    return fromText(QString("00000000-0000-0000-0000-%1")
                        .arg(++cache().defaultDocuments, 12, 10, QChar('0'))
                        .toStdWString());
}

Ks::IString SessionTranscriptingHelper::urnOf(const Ks::Document& document) {
    return !document.isCloud()                                                     ? Ks::IString()
           : Ks::EarlierVersions::isBesideWorkingCopy(Ks::toPath(document.path())) ? document.url()
                                                                                   : document.lineageId();
}

}  // namespace Ku
