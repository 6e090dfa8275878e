#include "UI/Client/Sessions/SessionTranscriptingHelper.h"

#include "Platform/Base/Paths.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/EarlierVersions.h"

#include <boost/lexical_cast/try_lexical_convert.hpp>
#include <boost/uuid/uuid_io.hpp>

#include <map>

namespace Ku {

using Uuid = SessionTranscriptingHelper::Uuid;

namespace {

struct Cache {
    std::map<Uuid, Uuid> mappings;
    int defaultDocuments = 0;
};

/// That of the present recording or replay.
Cache& cache() {
    static auto& caches = *new std::map<int, Cache>;
    return caches[Ks::TranscriptMgr::get()->runNumber()];
}

std::map<Uuid, Uuid>& mappings() {
    return cache().mappings;
}

}  // namespace

const Ks::UniqueString* SessionTranscriptingHelper::uuidArgumentName() {
    static const auto* const name = Ks::UniqueString::find("uuid", true);
    return name;
}

void SessionTranscriptingHelper::noteNewDocument(CommandContext& context, const Ks::Document* document) {
    if (Ks::TranscriptMgr::get()->recording() && context.argumentAsString(uuidArgumentName()).empty())
        context.addArgument(uuidArgumentName(), Ks::ToIString(to_string(document->identifier())));
    addUuidMapping(fromText(context.argumentAsString(uuidArgumentName())), document->identifier());
}

Uuid SessionTranscriptingHelper::fromText(const Ks::IString& text) {
    Uuid uuid{};
    return boost::conversion::try_lexical_convert(Ks::ToHString(text), uuid) ? uuid : Uuid{};
}

void SessionTranscriptingHelper::addUuidMapping(const Uuid& recorded, const Uuid& current) {
    if (!recorded.is_nil())
        mappings()[recorded] = current;
}

Uuid SessionTranscriptingHelper::findNewUuid(const Uuid& recorded) {
    const auto found = mappings().find(recorded);
    return found == mappings().end() ? Uuid{} : found->second;
}

Uuid SessionTranscriptingHelper::findOldUuid(const Uuid& current) {
    for (const auto& [recorded, now] : mappings()) {
        if (now == current)
            return recorded;
    }
    return {};
}

Uuid SessionTranscriptingHelper::defaultDocumentUuid() {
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
