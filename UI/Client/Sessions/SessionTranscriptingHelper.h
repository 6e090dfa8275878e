#pragma once

#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Framework/CommandContext.h"

namespace Ku {

/// A recording names designs by their identifiers. A replay makes designs with identifiers of their own: this
/// tells which is which. Each recording and replay starts afresh. The nil identifier stands for an
/// unknown one.
class SessionTranscriptingHelper {
public:
    using Uuid = boost::uuids::uuid;

    static const Ks::UniqueString* uuidArgumentName();
    /// For commands that make a design: a recording keeps its identifier, and a replay finds the new one by
    /// it.
    static void noteNewDocument(CommandContext& context, const Ks::Document* document);
    /// Nil for a text that is none.
    static Uuid fromText(const Ks::IString& text);

    static void addUuidMapping(const Uuid& recorded, const Uuid& current);
    static Uuid findNewUuid(const Uuid& recorded);
    static Uuid findOldUuid(const Uuid& current);
    /// For the next design that the program makes without a line of its own. These are numbered, so the
    /// recording and its replay arrive at the same identifiers.
    static Uuid defaultDocumentUuid();
};

}  // namespace Ku
