#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Data/Documents/Links.h"

#include <future>

namespace Ks {

class ZipPackage;

/// Designs as files: zip packages with a manifest, the links, the properties, and a folder for each asset
/// with its segments, meshes and previews. The same design always gives the same bytes. From any thread, as
/// long as the document is not open.
class DesignFile {
public:
    /// The form in which designs are written.
    static constexpr int newestFormat = 1;

    /// A document with an empty design, not open yet.
    static StrongRef<Document> makeNew(const DocumentType* type, AssetType* assetType,
                                       const HString& subType = {});
    /// Refuses a design that could not be read again, before the old file is replaced.
    static bool write(Document& document, const IString& path, Status& status);
    static Status check(const Document& document);
    /// The two halves of that. The package holds the design as it is now, and is saved on any thread.
    static std::unique_ptr<ZipPackage> pack(Document& document, const IString& path);
    static bool save(ZipPackage& package, Status& status, bool toBeStored = false);
    /// Objects that have been in a file keep their ids for ever: comments and configurations go on naming
    /// them when they are gone.
    static void reserveIds(Asset& asset);
    /// Null, and the status says why, when the file is damaged or no design at all.
    static StrongRef<Document> read(const IString& path, Status& status);
    /// The same as long work, which with `toBeShown` also prepares what the first picture needs.
    static StrongRef<Document> load(const IString& path, bool toBeShown, Status& status);
    /// Reads many files on all processors, as a part of the running long work. As long as it lives, this
    /// thread loads them at once, each one time.
    class ReadAhead {
    public:
        ReadAhead(std::vector<IString> paths, bool toBeShown);
        ~ReadAhead();
        ReadAhead(const ReadAhead&) = delete;
        ReadAhead& operator=(const ReadAhead&) = delete;

    private:
        const std::vector<IString> paths_;
    };

    // What can be read without opening the design.
    static JSONNode readManifest(const IString& path, Status& status);
    static HString readProperties(const IString& path, Status& status);
    static std::vector<std::shared_ptr<LinkInfo>> readLinks(const IString& path);
    /// Of a component, by its persistent identifier; empty when it has none.
    static HString readPartNumber(const IString& path, std::string_view componentId);
    /// The preview picture as PNG; empty when there is none.
    static HString readPreview(const IString& path);
    /// Makes a copy that is fit for other computers: with this preview picture, if the design has none, and
    /// without the paths of this computer. False, without a copy, when the file can go as it is.
    static bool copyForOthers(const IString& path, const std::filesystem::path& picture, const IString& copy,
                              Status& status);

private:
    using Drawings = std::vector<std::packaged_task<HString()>>;
    /// The package is complete once the drawings have run, on this thread.
    static std::unique_ptr<ZipPackage> pack(Document& document, const IString& path, Drawings& drawings);
    static void readAsset(Asset& asset, class ZipFolder* folder);
    /// Of the active asset; empty when the file is no design.
    static HString previewPart(const IString& path);
    static HString readPart(const IString& path, const HString& part, Status& status);
};

}  // namespace Ks
