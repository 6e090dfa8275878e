#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Documents/Entity.h"

namespace Ks {

class Document;

/// Objects in the lines of recordings, as in "6=Rack/made2=Left_Knob": the component instances that contain
/// the object, then the object itself, each with its id, and components with their names. The id of a new
/// object depends on what the design has had before, and that may be more in a replay. So the objects that a
/// recording makes are counted.
namespace RecordedObjects {

IString toText(const ObjectPath& path);
/// Finds an object in the present recording or replay. If a component has another name now, it isn't the
/// recorded one, and that is an error. Lines that the user has written may lack the names.
ObjectPath find(Asset* asset, const IString& text, Status& status);

/// Has to be called before the design gets its first object in a recording or replay. `last` is the last id
/// that it has given.
void noteNew(const Document& design, EntityId last);
/// Have to be called after the design was written into a file, and after it was read from one with this
/// content, see `DesignFile::contentOf`. Can be called on any thread.
void noteWritten(const Document& design, const IString& path);
void noteRead(const Document& design, const HString& content);

}  // namespace RecordedObjects
}  // namespace Ks
