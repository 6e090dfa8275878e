#pragma once

#include "Platform/Base/Status.h"

#include <filesystem>

namespace Ks {

class Document;

/// An archive on this computer: a design with all designs that it refers to. Must be used on the
/// user-interface thread. `write` and `getRootAssemblyPath` show their progress and can be cancelled by the
/// user.
class ExportedDistributedDesignFile {
public:
    struct Options {
        /// Whether components that are configurations are stored with their configured designs. Otherwise
        /// they become standard designs.
        bool configuredComponents = true;
        /// Whether the exported design, if it is configured, becomes a standard design with only its active
        /// row.
        bool activeConfiguration = false;
    };

    explicit ExportedDistributedDesignFile(std::filesystem::path file) : file_(std::move(file)) {}

    static IString description();
    static IString extension() { return L".v3z"; }
    /// The filter for file dialogs.
    static IString filter() { return description() + L" (*" + extension() + L")"; }

    /// Whether the file name has the extension of archives.
    bool isValid() const;
    /// Writes the design as it is now, with unsaved changes. Fails when one of its components can't be read,
    /// but not when the source of derived geometry is missing, or what an unchanged design from an opened
    /// archive lacked there.
    Status write(Document& design, const Options& options) const;
    /// Writes the stored state of a design, not that of open or cached files. `urn` is a version, or a
    /// lineage for the newest version. Can be called on any thread.
    Status writeStored(const HString& urn) const;
    /// Refuses a file for other programs that would give away components of an open design, since the user
    /// may no longer open them. An archive leaves them out. He can hide them, since only visible bodies are
    /// exported.
    static Status checkAccess(Document& design);
    /// Whether an archive keeps more of an open design than a copy in another project: the user has lost it
    /// together with some of its components, to which the copy would only refer.
    static bool isBetterThanCopy(Document& design);
    /// Unpacks the archive and returns the path of its main design; empty after an error, or if the user
    /// cancels. The files are deleted when the program starts again.
    IString getRootAssemblyPath(Status& status) const;

private:
    const std::filesystem::path file_;
};

}  // namespace Ks
