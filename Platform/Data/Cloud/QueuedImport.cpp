#include "Platform/Data/Cloud/QueuedImport.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/FileKinds.h"
#include "Platform/Data/Cloud/Imports.h"
#include "Platform/Data/Cloud/VersionPictures.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Documents/Translator.h"
#include "Platform/Data/Service/LocalService.h"

#include <unistd.h>

namespace fs = std::filesystem;

namespace Ks::CloudService {

namespace {

Status refusal(const char* key, const char* english, const IString& detail = {}) {
    return StatusCode::makeError(StringTable::getLocalizedString("KsData", key, english) + detail);
}

Status checkSources(const JSONRef& sources) {
    for (const JSONRef& each : sources.children()) {
        const fs::path file = each.asHString();
        std::error_code error;
        if (fs::is_regular_file(file, error) && ::access(file.c_str(), R_OK) == 0)
            continue;
        const Status status = refusal("ImportFileMissing", "The file can't be read: ", ToIString(file));
        if (sources.size() > 1) {
            FileImportZipWrapperFailedEvent event(sources[0].asIString(), status.toString());
            FileImportEventSource::get()->fireZipWrapperFailed(event);
        }
        return status;
    }
    return {};
}

}  // namespace

Status QueuedImport::prepare() {
    existing_ = LocalService::get()->item(item_.lineageUrn);
    // An earlier session has stored the item, but ended before it removed the import from the queue.
    if (existing_ && item_.target == QueueItem::Target::newItem)
        return {};
    const JSONRef sources = item_.arguments["sources"];
    if (const Status status = checkSources(sources); status.isError())
        return status;
    const HString type = toQString(item_.extension).toLower().toStdString();
    if (item_.arguments["isArchive"].asBool() ||
        (item_.arguments["wantsDesign"].asBool() && !type.empty() && DocumentMgr::get()->documentType(type)))
        return prepareDesigns(sourceOf(item_));

    // Files that an assembly needs are stored first, so that the assembly can refer to them.
    Status status;
    std::vector<Store::Reference> parts;
    for (std::size_t i = 1; i < sources.size() && status.isOk(); ++i) {
        const fs::path file = sources[i].asHString();
        parts.push_back({.toItemId = Store::newLineageId(), .toVersion = 1, .name = file.stem().string()});
        status += prepareFile({.itemId = parts.back().toItemId, .name = parts.back().name, .file = file});
    }
    if (status.isError())
        return status;
    return status += prepareFile({.itemId = item_.lineageUrn,
                                  .name = ToHString(item_.name),
                                  .file = sourceOf(item_),
                                  .references = parts});
}

Status QueuedImport::prepareDesigns(const fs::path& source) {
    const bool isArchive = item_.arguments["isArchive"].asBool();
    Status status = isArchive ? archive_.unpack(source) : archive_.take(source);
    if (status.isOk())
        status += archive_.prepareForProject(item_.lineageUrn);
    for (const V3zNode* design : archive_.designs()) {
        if (status.isOk())
            status += Progress::current().isCancelled()
                          ? LongWork::cancelled()
                          : add(archive_.versionOf(*design), archive_.membersOf(*design));
    }
    return status;
}

Status QueuedImport::prepareFile(Store::NewVersion version) {
    const IString path = ToIString(version.file);
    const bool isTop = version.itemId == item_.lineageUrn,
               wantsDesign = item_.arguments["wantsDesign"].asBool();
    const Translator* const translator = wantsDesign ? TranslatorFileRecognizer().translator(path) : nullptr;
    if (!translator) {
        version.extension = extensionOf(version.file);
        isUntranslated_ |=
            wantsDesign && !CloudFileUtility::isNativeFile(Store::mimeTypeOf(version.extension));
        return add(version);
    }
    Status status;
    const StrongRef<Document> design = translator->toDesign(path, status);
    if (!design)
        return status;
    design->lineageId(ToIString(version.itemId));
    design->setDocumentNameSilently(ToIString(version.name));
    // A new version keeps the part number of the item, since other systems may use it.
    const auto former =
        isTop && existing_ ? LocalService::get()->version(existing_->tipVersionId()) : std::nullopt;
    PartNumbers::set(
        *design, JSONNode(former ? former->properties : "{}")["partNumber"].asIString(PartNumbers::next()));
    version.extension = "v3d";
    version.properties = PartNumbers::versionProperties(*design);
    version.file = designs_.emplace_back(version.extension).path();
    version.shareFile = true;
    translated_.push_back(design);
    return DesignFile::write(*design, ToIString(version.file), status) ? status += add(version) : status;
}

Status QueuedImport::add(Store::NewVersion version, std::map<HString, HString> members) {
    const bool isTop = version.itemId == item_.lineageUrn;
    if (isTop && existing_) {
        if (!Strings::equalIgnoringCase(ToIString(version.extension), ToIString(existing_->extension)))
            return refusal("ImportOtherKind", "The file can't be made into the kind of this item: ",
                           ToIString(existing_->name + "." + existing_->extension));
        // A configured design neither replaces another item nor is replaced by one, since other designs can
        // refer to its configurations and would lose these references.
        if (!version.subType.empty() || !existing_->subType.empty())
            return refusal("ImportConfigured",
                           "A configured design can't be replaced by a file, nor replace another design.");
        version.name.clear();
        version.extension.clear();
    }
    if (isTop)
        intendedName_ = version.name;
    const JSONNode properties(version.properties.empty() ? "{}" : version.properties);
    if (const JSONNode options(item_.arguments["options"].asHString()); options.isObject())
        properties["translationOptions"] = options;
    if (isTop && item_.arguments["isNewDesign"].asBool())
        properties["isTemporary"] = true;
    version.properties = properties.stringify();
    version.description = item_.arguments["description"].asHString();
    version.requestId = item_.id + "." + std::to_string(versions_.size());
    return versions_.emplace_back(std::move(version), HString(), std::move(members)).prepare();
}

Status QueuedImport::store(Store::Version& created) {
    LocalService& service = *LocalService::get();
    if (versions_.empty()) {
        created.id = existing_->tipVersionId();
        return {};
    }
    const HString& folder = item_.parentFolderUrn;
    const auto forAll = [this](const auto& work) {
        Status status;
        for (Store::DesignVersion& version : versions_) {
            if (status.isOk())
                status = work(version);
        }
        return status;
    };
    Status status = Store::DesignVersion::takeFiles(versions_, folder);
    if (status.isOk())
        status = service.atomically(
            [&] { return forAll([&](auto& version) { return version.store(folder, created); }); });
    for (const StrongRef<Document>& design : translated_) {
        // A task draws the picture, since scenes can only be used on the user-interface thread. What the user
        // does during a long import comes first.
        const auto item = status.isOk() ? service.item(ToHString(design->lineageId())) : std::nullopt;
        if (item)
            Application::get()->idleTasks()->add(
                [design, version = item->tipVersionId()] { drawVersion(*design, version); },
                "Picture of an import");
    }
    return status;
}

HString QueuedImport::otherName() const {
    const auto item = intendedName_.empty() ? std::nullopt : LocalService::get()->item(item_.lineageUrn);
    const bool isOther = item && ToIString(item->name) != Strings::trimmed(ToIString(intendedName_));
    return isOther ? item->name : HString();
}

}  // namespace Ks::CloudService
