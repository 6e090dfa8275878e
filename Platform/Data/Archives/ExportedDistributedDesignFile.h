#pragma once

#include "Platform/Base/Status.h"

#include <filesystem>

namespace Ks {

class Document;

/// An archive on this computer: a design with all that it refers to. On the user-interface thread; reading
/// and writing are long work.
class ExportedDistributedDesignFile {
public:
    struct Options {
        /// A component that is a configuration brings its configured design. Else it is a standard design.
        bool configuredComponents = true;
        /// Of a configured design, only the active row, as a standard design.
        bool activeConfiguration = false;
    };

    explicit ExportedDistributedDesignFile(std::filesystem::path file) : file_(std::move(file)) {}

    static IString description();
    static IString extension() { return L".v3z"; }
    /// For file dialogs.
    static IString filter() { return description() + L" (*" + extension() + L")"; }

    /// Whether the file has the name of an archive.
    bool isValid() const;
    /// Writes the design as it is now, saved or not. It fails when a design that it shows can't be had.
    Status write(Document& design, const Options& options) const;
    /// Writes a design as the service has it, whatever is open or cached. From any thread.
    Status writeStored(const HString& urn) const;
    /// Unpacks the archive for as long as the program runs. Empty when it is refused.
    IString getRootAssemblyPath(Status& status) const;

private:
    const std::filesystem::path file_;
};

}  // namespace Ks
