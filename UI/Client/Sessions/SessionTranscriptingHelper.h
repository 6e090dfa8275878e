#pragma once

#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Framework/CommandContext.h"

namespace Ku {

/// A recording names the designs that it has made by their identifiers. In a replay, they get others, so this
/// class maps the recorded identifiers to the present ones. Each recording and each script has its own map.
/// The nil identifier stands for an unknown one.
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

    /// The URN that leads a recording to a design of a project: that of its version, if the design is shown
    /// in a copy beside the one that the user works on, as earlier versions are, else that of its lineage.
    /// Empty for other designs.
    static Ks::IString urnOf(const Ks::Document& document);
};

}  // namespace Ku
