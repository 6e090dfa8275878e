#pragma once

#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Framework/CommandContext.h"

namespace Ku {

/// A recording names the designs that it has made by their identifiers. In a replay, they get others, so this
/// class maps the recorded identifiers to the present ones. It is reset for each recording and replay. The
/// nil identifier stands for an unknown one.
class SessionTranscriptingHelper {
public:
    using Uuid = boost::uuids::uuid;

    static const Ks::UniqueString* uuidArgumentName();
    /// Called by commands that make a design. In a recording it adds the identifier to the command's
    /// arguments, in a replay it maps the recorded one to the new one.
    static void noteNewDocument(CommandContext& context, const Ks::Document* document);
    /// Nil for a text that is no identifier.
    static Uuid fromText(const Ks::IString& text);

    static void addUuidMapping(const Uuid& recorded, const Uuid& current);
    static Uuid findNewUuid(const Uuid& recorded);
    static Uuid findOldUuid(const Uuid& current);
    /// The identifier for the next new design whose identifier no line records, such as one that the program
    /// makes by itself. They are numbered, so a recording and its replay use the same ones.
    static Uuid defaultDocumentUuid();
};

}  // namespace Ku
