#include "UI/Client/Sessions/SessionTranscriptingHelper.h"

#include "Platform/Data/Documents/DocumentMgr.h"

#include <map>

namespace Ku {

using Uuid = SessionTranscriptingHelper::Uuid;

static std::map<Uuid, Uuid>& mappings() {
    static auto* const map = new std::map<Uuid, Uuid>;
    return *map;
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
