#pragma once

#include <boost/uuid/uuid.hpp>

namespace Ku {

/// A recording names designs by their identifiers. A replay makes designs with identifiers of their own: this tells
/// which is which. The nil identifier stands for an unknown one.
class SessionTranscriptingHelper {
public:
    using Uuid = boost::uuids::uuid;

    static void addUuidMapping(const Uuid& recorded, const Uuid& current);
    static Uuid findNewUuid(const Uuid& recorded);
    static Uuid findOldUuid(const Uuid& current);
    /// The design that the program makes by itself, which no recorded command has created.
    static Uuid defaultDocumentUuid();
    static void clearCache();
};

}  // namespace Ku
