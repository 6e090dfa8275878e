#include "UI/Client/Sessions/SessionTranscriptingHelper.h"

#include "Platform/Base/Transcript.h"
#include "Platform/Data/Documents/DocumentMgr.h"

#include <boost/lexical_cast/try_lexical_convert.hpp>
#include <boost/uuid/uuid_io.hpp>

#include <map>

namespace Ku {

using Uuid = SessionTranscriptingHelper::Uuid;

static std::map<Uuid, Uuid>& mappings() {
    static auto* const map = new std::map<Uuid, Uuid>;
    return *map;
}

const Ks::UniqueString* SessionTranscriptingHelper::uuidArgumentName() {
    static const auto* const name = Ks::UniqueString::find("uuid", true);
    return name;
}

void SessionTranscriptingHelper::noteNewDocument(CommandContext& context, const Ks::Document* document) {
    const Ks::IString recorded = context.argumentAsString(uuidArgumentName());
    if (!recorded.empty())
        addUuidMapping(fromText(recorded), document->identifier());
    else if (Ks::TranscriptMgr::get()->recording())
        context.addArgument(uuidArgumentName(), Ks::ToIString(to_string(document->identifier())));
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
    const auto* const documents = Ks::DocumentMgr::get();
    return documents->documents() ? documents->document(0)->identifier() : Uuid{};
}

void SessionTranscriptingHelper::clearCache() {
    mappings().clear();
}

}  // namespace Ku
