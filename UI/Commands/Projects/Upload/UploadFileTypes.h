#pragma once

#include "UI/Commands/Projects/Upload/UploadEvents.h"

#include <optional>

namespace Ku {

/// Which files an upload takes, and what they are. For a new version, the item decides.
class UploadFileTypes {
public:
    /// `mimeType` is that of the item, or "*" for a plain file of the type `rootFileExtension`.
    explicit UploadFileTypes(bool reImport = false, Ks::IString mimeType = {},
                             Ks::IString rootFileExtension = {});

    UploadFile classifyFile(const Ks::IString& path) const;
    bool isUploadable(const UploadFile& file) const;
    /// Whether it is a design of some program, and no other file.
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

    /// "*" accepts every type.
    std::set<Ks::IString> acceptedExtensions_;
    Ks::IString fileFilter_;
};

/// The position of the file that is plainly the top assembly, if there is one.
std::optional<int> obviousTopLevel(const UploadFiles& files);
/// A configured design from a version of the program that this one can't follow.
bool needsApplicationUpdate(const UploadFile& file);
/// "1023 B", "1 kB"
Ks::IString sizeText(std::uint64_t bytes);

}  // namespace Ku
