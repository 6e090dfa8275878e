#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Data/Documents/Links.h"

#include <future>

namespace Ks {

class ZipPackage;

/// Designs as files: zip packages with a manifest, the links, the properties, and a folder for each asset
/// with its segments, meshes and previews. The same design always gives the same bytes. Can be used on any
/// thread, as long as the document is not open.
class DesignFile {
public:
    /// The format version of new files.
    static constexpr int newestFormat = 1;

    /// A document with an empty design, not open yet.
    static StrongRef<Document> makeNew(const DocumentType* type, AssetType* assetType,
                                       const HString& subType = {});
    /// Writes a design. One that could not be read again is refused before the old file is replaced. With
    /// `replaced`, this is the only content that the old file may have, see `checkContent`.
    static bool write(Document& document, const IString& path, Status& status,
                      std::optional<HString> replaced = {});
    static Status check(const Document& document);
    /// Keeps the window painted during a save. It is called between the steps, since each of them takes a
    /// while with thousands of components.
    static void paintBetweenSteps(const Document& document);
    /// The two steps of writing. The package holds the design as it is now, and can be saved on any thread.
    /// Without the previews of an open design, since recovery copies don't need them and drawing takes long.
    /// `toBeStored` says that the file will be uploaded, so its hash is computed in the background.
    static std::unique_ptr<ZipPackage> pack(Document& document, const IString& path);
    static bool save(
        ZipPackage& package, Status& status, bool toBeStored = false,
        const std::function<Status()>& mayReplace = [] { return Status(); });
    /// Called after an asset was read or saved. Makes sure that the ids of its objects are never used again,
    /// since comments and configurations may still name them.
    static void reserveIds(Asset& asset);
    /// Returns null, with the reason in the status, when the file is damaged or not a design.
    static StrongRef<Document> read(const IString& path, Status& status);
    /// Reads a design as long work. With `toBeShown`, it also prepares what the first picture needs.
    static StrongRef<Document> load(const IString& path, bool toBeShown, Status& status);
    /// Reads many files on all processors, as a part of the running long work. While this object exists,
    /// `load` on this thread returns each of them once without waiting.
    class ReadAhead {
    public:
        ReadAhead(std::vector<IString> paths, bool toBeShown);
        ~ReadAhead();
        ReadAhead(const ReadAhead&) = delete;
        ReadAhead& operator=(const ReadAhead&) = delete;

    private:
        const std::vector<IString> paths_;
    };

    /// Identifies the content of a design's file, without reading all of it. Empty if there is no file.
    static HString contentOf(const IString& path);
    /// Returns an error if there is a file with other content than `known`, which `contentOf` has returned.
    /// Then somebody else has saved it since.
    static Status checkContent(const IString& path, const HString& known);

    // Read parts of a file without opening the design. The properties are the values that
    // `Document::setCustomFlag` has stored, as JSON.
    static JSONNode readManifest(const IString& path, Status& status);
    /// Empty if the file can't be read.
    static HString readLineage(const IString& path);
    static HString readProperties(const IString& path, Status& status);
    static std::vector<std::shared_ptr<LinkInfo>> readLinks(const IString& path);
    /// The part number of a component, by its persistent identifier; empty when it has none.
    static HString readPartNumber(const IString& path, std::string_view componentId);
    /// The preview picture as PNG; empty when there is none.
    static HString readPreview(const IString& path);
    /// Makes a copy for other computers: without paths of this computer, and with this preview picture if the
    /// design has none. Returns false when the file needs no changes. With an error, it is damaged or the
    /// copy could not be written.
    static bool copyForOthers(const IString& path, const std::filesystem::path& picture, const IString& copy,
                              Status& status);

    /// Makes a design show these files of this computer, wherever it lies. Their paths are stored by the
    /// names of the links.
    static Status showFiles(const IString& path, const JSONRef& files);

private:
    using Drawings = std::vector<std::packaged_task<HString()>>;
    /// Adds functions to `drawings` that draw the preview pictures. The package is complete only when the
    /// caller has run them, on the same thread.
    static std::unique_ptr<ZipPackage> pack(Document& document, const IString& path, Drawings* drawings);
    static void readAsset(Asset& asset, class ZipFolder* folder);
    /// The name of the part with the active asset's preview; empty when the file is no design.
    static HString previewPart(const IString& path);
    static HString readPart(const IString& path, const HString& part, Status& status);
};

}  // namespace Ks
