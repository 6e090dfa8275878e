#pragma once

#include "UI/Commands/Projects/Upload/UploadEvents.h"

#include <optional>

namespace Ku {

/// Determines which files can be uploaded, and their types. For a new version, this depends on the item.
class UploadFileTypes {
public:
    /// With `reImport`, the files are for a new version of an item. `mimeType` is the item's type, or "*" for
    /// a plain file with the extension `rootFileExtension`.
    explicit UploadFileTypes(bool reImport = false, Ks::IString mimeType = {},
                             Ks::IString rootFileExtension = {});

    /// Returns the type in a file name, in small letters: "prt" also for "Part.prt.3".
    static Ks::IString typeIn(const Ks::IString& fileName);
    UploadFile classifyFile(const Ks::IString& path) const;
    bool isUploadable(const UploadFile& file) const;
    /// Whether the file's type is accepted by name, and not only because every type is.
    bool isListed(const UploadFile& file) const { return acceptedExtensions_.contains(file.fileType); }
    const Ks::IString& fileFilter() const { return fileFilter_; }

    static bool isPartType(const Ks::IString& type);
    /// Files of these types may hold a part or an assembly.
    static bool isPartOrAssemblyType(const Ks::IString& type);

    const bool reImport;
    const Ks::IString mimeType, rootFileExtension;

private:
    void initFileTypes();
    UploadFileKind kindOf(const Ks::IString& type) const;
    Ks::HString assetTypeOf(const UploadFile& file) const;

    /// Contains "*" if every type is accepted.
    std::set<Ks::IString> acceptedExtensions_;
    Ks::IString fileFilter_;
};

/// The index of the file that is clearly the top-level assembly. Null if there is no such file.
std::optional<int> obviousTopLevel(const UploadFiles& files);
/// The paths of the files that have a newer one beside them, as "Part.prt.2" beside "Part.prt.3". The first
/// file is the assembly that the user has chosen, so it counts as the newest one of its name.
std::set<Ks::IString> formerStates(const UploadFiles& files);
/// The paths of the first file, an assembly of another program, and of those that it needs. These are the
/// files that it names, or that the assemblies in it name. Reads all assemblies, which can take long.
std::set<Ks::IString> filesOfAssembly(const UploadFiles& files);
/// Whether this is a configured design in a format that this version of the program can't read.
bool needsApplicationUpdate(const UploadFile& file);
/// For example "1023 B" or "1 kB".
Ks::IString sizeText(std::uint64_t bytes);

}  // namespace Ku
