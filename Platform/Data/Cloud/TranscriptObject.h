#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"

namespace Ks::CloudBrowser::Transcript {

/// Converts ids of projects, folders and designs to paths for recordings, since the ids differ on the
/// computer where a recording is replayed. An example is "CBNP:1:L=Project/Folder/Design". Other files have
/// their extension, as in "CBNP:1:L=Project/Plan.pdf"; without it, a design of the same name is found first.
/// A version has its number at the end, as in "CBNP:1:V=Project/Design?2", unless it is the newest one. The
/// second file "Design" that the recording itself has made is "CBNP:1:L=Project/Design (2).v3d?made2", since
/// it may get another name in a replay. This applies to folders, too, as in "CBNP:1:F=Project/Parts?made1".
/// Such a path leads only to what the present replay has made. What it has moved or restored counts as made.
/// A folder into which something is put may also be one that is there already.
struct Object {
    enum Type { project = 0, folder = 1, file = 2, version = 3 };

    HString id;
    Type type = file;

    static bool isUri(std::wstring_view text) { return text.starts_with(L"urn:"); }
    static bool isPath(std::string_view text);
    static bool isPath(std::wstring_view text) { return isPath(ToHString(text)); }
    /// Returns an empty text for an unknown id. A path for a recorded line counts the files and
    /// folders that the recording has made.
    static IString toPath(const HString& id, Type type, bool isRecorded = false);
    /// Whether the present recording or replay has made this file. Then it can have another name in a replay.
    static bool isMade(const HString& id);
    /// Returns the path for the id of a folder, a design or a version; empty for any other text.
    static IString toPath(const IString& text);
    /// Returns the last name in a path.
    static HString lastName(const HString& path);
    /// With `deleted`, the path leads to what was last deleted or archived there, for steps that restore it.
    /// With `isChanged`, a step deletes, renames, moves or copies the object itself, and doesn't only put
    /// something into it.
    static Status toObject(const HString& path, HString& id, Type& type, bool deleted = false,
                           bool isChanged = false);
    /// These replace all ids in a JSON value by paths, or all paths by ids.
    static void toPaths(const JSONRef& value);
    static Status toObjects(const JSONRef& value, bool deleted = false);
    /// If `text` is a path, sets `value` to the id of its object. Errors are logged with `name`.
    static void getValueFromJobPath(const HString& text, const HString& name, IString& value);
};

}  // namespace Ks::CloudBrowser::Transcript
