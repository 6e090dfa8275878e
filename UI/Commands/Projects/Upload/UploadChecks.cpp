#include "UI/Commands/Projects/Upload/UploadChecks.h"

#include "Platform/Base/Flags.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/Imports.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/VersionTexts.h"

#include <QtCore/QFileInfo>

namespace Ku {

namespace {

using Commands::localizedQString;
using Commands::worded;
using Kind = UploadFileKind;

bool canCreateConfiguredDesigns() {
    const auto hub = Ks::CloudBrowser::Browser::get()->currentTenant();
    return Ks::Utility::isConfigurationsEnabled() && hub && hub->type() != Ks::CloudBrowser::Tenant::personal;
}

bool isForeignDesign(const UploadFile& file) {
    return file.kind != Kind::other && file.kind != Kind::native;
}

std::set<Ks::IString> pathsOf(const UploadFiles& files,
                              const std::function<bool(const UploadFile&)>& isWrong) {
    std::set<Ks::IString> paths;
    for (const UploadFile& file : files) {
        if (isWrong(file))
            paths.insert(file.filePath);
    }
    return paths;
}

}  // namespace

std::optional<UploadProblem> findUploadProblem(const UploadFiles& files, const UploadFileTypes& types) {
    const bool hasTop = std::ranges::any_of(files, &UploadFile::isTopLevel);
    // Parts that will be stored without a translation count too.
    const auto parts = std::ranges::count_if(files, [](const auto& file) {
        return isForeignDesign(file) && UploadFileTypes::isPartType(file.fileType);
    });
    if (hasTop && parts == 0)
        return UploadProblem{
            .text = localizedQString("QTUploadFileOptionsSelectSub",
                                     "Please select required reference parts and sub-assemblies"),
            .isIncomplete = true};
    if (!hasTop && std::ranges::count(files, Kind::assembly, &UploadFile::kind) > 1)
        return UploadProblem{
            localizedQString("QTUploadFileOptionsIdentify", "Identify one top-level assembly file")};
    if (types.reImport && !hasTop && parts > 1)
        return UploadProblem{localizedQString("QTUploadFileOptionsIdentify1P", "Identify one part file")};

    const Ks::IString& wanted = types.rootFileExtension;
    // The parts of an assembly can have other types.
    const auto isOfWantedType = [&](const UploadFile& file) {
        return Ks::Strings::equalIgnoringCase(file.fileType, wanted) ||
               (hasTop && !file.isTopLevel && isForeignDesign(file));
    };
    if (!wanted.empty() && !std::ranges::all_of(files, isOfWantedType))
        return UploadProblem{localizedQString(
            "DifferentFileType",
            "The selected file type is different than the original. Please use the %1% file type.",
            Ks::toQString(wanted).toUpper().toStdWString())};

    if (wanted.empty()) {
        const auto isFolder = [](const auto& file) {
            return QFileInfo(Ks::toQString(file.filePath)).isDir();
        };
        if (const auto package = std::ranges::find_if(files, isFolder); package != files.end())
            return UploadProblem{localizedQString("UploadFilenameIsPackage",
                                                  "The following is a package and can not be uploaded:") +
                                 Ks::toQString(package->fileName)};
        auto tooLong = pathsOf(files, [hasTop](const UploadFile& file) {
            const bool namesADesign =
                file.kind == Kind::native || (isForeignDesign(file) && (!hasTop || file.isTopLevel));
            return namesADesign && Ks::LoquoUtilities::maxUploadFileNameLengthEncoded(file.fileName);
        });
        if (!tooLong.empty())
            return UploadProblem{
                .text = localizedQString("UploadFilenameTooLong", "The following file name(s) are too long"),
                .files = std::move(tooLong)};
    }

    const auto natives = std::ranges::count(files, Kind::native, &UploadFile::kind);
    if (types.reImport && (natives > 1 || (natives == 1 && std::ranges::any_of(files, isForeignDesign))))
        return UploadProblem{localizedQString("MultipleDesignsOnReimport", "Please select a single design.")};
    // The user can't know which of several plain files would become the new version.
    if (types.reImport && std::ranges::count(files, Kind::other, &UploadFile::kind) > 1)
        return UploadProblem{localizedQString("MultipleFilesOnReimport", "Please select a single file.")};

    auto invalid = pathsOf(files, [](const UploadFile& file) {
        return Ks::CloudBrowser::SystemForbiddenChars::check(file.fileName);
    });
    if (!invalid.empty())
        return UploadProblem{
            .text = localizedQString("UploadFileHasInvalidDiskCharacters",
                                     "The highlighted files have invalid characters and cannot be uploaded, "
                                     "please rename them"),
            .files = std::move(invalid)};
    return {};
}

QString whyRefused(const UploadFile& file, const UploadFileTypes& types) {
    if (!file.isConfiguredDesign)
        return {};
    if (types.reImport)
        return Ks::toQString(worded(
            "cdReImportWarningTooltip",
            "<b>Cannot Use Configured Design</b><br>Cannot import Configured Designs as new versions of "
            "existing designs.</br><br></br><br>Select a Standard Design to import as a new version.</br>",
            "<b>Cannot Use Configured Design</b><br>Cannot import Configured Designs as new changes of "
            "existing designs.</br><br></br><br>Select a Standard Design to import as a new change.</br>"));
    if (!canCreateConfiguredDesigns())
        return localizedQString(
            "cdPersonalHubWarningTooltip",
            "<b>Cannot Upload Configured Design</b><br>Cannot upload Configured Designs to Single-User "
            "Storage.</br><br></br><br>Move your projects from Single-User Storage to a Veltra Team to "
            "upload Configured Designs and access configurations capabilities.</br>");
    if (!needsApplicationUpdate(file))
        return {};
    return localizedQString(
        "cdOldPIMSchemaTooltip",
        "<b>Veltra update required</b><br/><br/>Cannot upload this Configured Design until you update "
        "Veltra.<br/><br/>In the upper-right corner of Veltra, expand the Help menu, Check For Updates, and "
        "retry the upload once Veltra is up-to-date");
}

}  // namespace Ku
