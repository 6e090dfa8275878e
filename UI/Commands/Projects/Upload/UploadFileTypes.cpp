/*
 * Sorts files by their endings into kinds, asset types and dialog filters, and finds out which
 * files of a chosen set belong to an assembly. The constructor derives the accepted types and the
 * filter from the item's type. After that, `classifyFile` turns a path into an `UploadFile`, whose
 * fields `isUploadable`, `isListed` and the functions on whole sets of files rely on. Types are
 * compared in small letters throughout. `extensions()` holds the types for these decisions, while
 * `filterRows` describes the dialog separately, so a new format may need an entry in both.
 */
#include "UI/Commands/Projects/Upload/UploadFileTypes.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Archives/ArchiveImport.h"
#include "Platform/Data/Cloud/AssetTypeIdentifiers.h"
#include "Platform/Data/Cloud/Conversion.h"
#include "Platform/Data/Documents/Translator.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QFile>
#include <QtCore/QFileInfo>
#include <QtCore/QRegularExpression>

namespace Ku {

namespace {

using Commands::localizedString;
using Ks::IString;
using Types = std::set<IString>;

// Needs small letters and single blanks: `typeIn` returns small letters and the sets are searched
// for exact matches, while two blanks in a row would add an empty type.
Types types(const char* words) {
    Types set;
    for (const QString& word : QString(words).split(' '))
        set.insert(word.toStdWString());
    return set;
}

/// Returns the patterns of the files that the application reads itself, such as "*.stl".
QStringList readPatterns() {
    return Ks::toQString(Ks::TranslatorFileRecognizer().fileExtensions()).split(';');
}

/// Returns the given types and those that the application reads itself.
Types partTypes(const char* others) {
    Types all = types(others);
    // Drops the "*." before the ending, so "*.stl" becomes "stl".
    for (const QString& pattern : readPatterns())
        all.insert(pattern.mid(2).toStdWString());
    return all;
}

// A type may be in several lists: "prt", "g", "neu" and "jt" are both assembly and part, "zpt" and
// "sldprt" both part and non-destructive. The order of the checks in `kindOf` then decides, so an
// entry added here may have no effect on the kind.
struct Extensions {
    const Types native = types("v3d vsch vbrd vlbr vcam v3z v2t");
    const Types assembly = types("zam catproduct prt g neu asm sldasm jt");
    const Types part = partTypes(
        "zpt srfx dwg catpart dxf igs ige iges prt par psm x_b x_t g neu 3dm sat smt sab smb sldprt "
        "stp ste step fbx skp pentrax brd sch lbr jt kicad_pro kicad_sch kicad_pcb kicad_sym kicad_mod");
    const Types nonDestructive = types("zpt sldprt");
    /// Types that can't become a new version of a design.
    const Types notMechanical =
        types("vsch vbrd vlbr sch brd lbr v2t kicad_pro kicad_sch kicad_pcb kicad_sym kicad_mod");
};

const Extensions& extensions() {
    static const Extensions all;
    return all;
}

// `initFileTypes` also builds the types of electronics items from this text, by adding "sch",
// "brd" or "lbr".
constexpr wchar_t designType[] = L"application/vnd.varnholt.veltra";
constexpr wchar_t toolPathType[] = L"application/vnd.varnholt.vcam";

/// The lists of file types in the dialog: for a new upload, or for a new version of an item of some kind.
/// `everyDesign` marks the entry that also gets all formats that the application reads itself.
enum List { newUpload = 1, design = 2, schematic = 4, board = 8, library = 16, everyDesign = 32 };

/// The entries of the file dialog in their order. Formats that the application reads but that are missing
/// here are added at the end.
constexpr struct {
    // Patterns are separated by single blanks. One with a "*" at its end, such as "*.prt*", also
    // matches numbered files like "part.prt.3".
    const char *key, *name, *patterns;
    int lists;
} filterRows[] = {
    {"UploadFileFilterAllFiles", "All Files", "*.*", newUpload},
    {"UploadFileFilterDesign", "Design Files",
     "*.srfx *.dwg *.v3d *.v3z *.zam *.zpt *.CATProduct *.CATPart *.dxf *.fbx *.ige *.iges *.igs *.prt *.asm "
     "*.par *.obj *.x_b *.x_t *.prt* *.asm* *.g *.neu *.3dm *.sab *.sat *.smb *.smt *.sldprt *.ste *.step "
     "*.stp *.3mf *.stl",
     design | everyDesign},
    {"UploadFileFilterContoura", "Contoura Files", "*.srfx", newUpload | design},
    {"UploadFileFilterDWG", "DWG Files", "*.dwg", newUpload | design},
    {"UploadFileFilterOsprel", "Circuit Files", "*.sch *.brd *.lbr", newUpload},
    {"UploadFileFilterVeltra", "Varnholt Veltra Archive Files", "*.v3d *.v3z *.vsch *.vbrd *.vlbr *.v2t",
     newUpload},
    {"UploadFileFilterVeltra", "Varnholt Veltra Archive Files", "*.v3d *.v3z", design},
    {"UploadFileFilterArtifexParts", "Varnholt Artifex Files", "*.zam *.zpt", newUpload | design},
    {"UploadFileFilterCATIA", "CATIA V5 Files", "*.CATProduct *.CATPart", newUpload | design},
    {"UploadFileFilterDXF", "DXF Files", "*.dxf", newUpload | design},
    {"UploadFileFilterFBX", "FBX Files", "*.fbx", newUpload | design},
    {"UploadFileFilterIGES", "IGES Files", "*.ige *.iges *.igs", newUpload | design},
    {"UploadFileFilterJT", "JT Files", "*.jt", newUpload | design},
    {"UploadFileFilterKiCAD", "KiCad Files", "*.kicad_pro *.kicad_sch *.kicad_pcb *.kicad_sym *.kicad_mod",
     newUpload},
    {"UploadFileFilterNX", "NX Files", "*.prt", newUpload | design},
    {"UploadFileFilterOBJ", "OBJ Files", "*.obj", newUpload | design},
    {"UploadFileFilterParasolidBinary", "Parasolid Binary Files", "*.x_b", newUpload | design},
    {"UploadFileFilterParasolidText", "Parasolid Text Files", "*.x_t", newUpload | design},
    {"UploadFileFilterProCreo", "Pro/ENGINEER and Creo Parametric Files", "*.asm* *.prt*",
     newUpload | design},
    {"UploadFileFilterProGranite", "Pro/ENGINEER Granite Files", "*.g", newUpload | design},
    {"UploadFileFilterProNeutral", "Pro/ENGINEER Neutral Files", "*.neu*", newUpload | design},
    {"UploadFileFilterRhino", "Rhino Files", "*.3dm", newUpload | design},
    {"UploadFileFilterSATSMT", "SAT/SMT Files", "*.sab *.sat *.smb *.smt", newUpload | design},
    {"UploadFileFilterSketchUp", "SketchUp Files", "*.skp", newUpload | design},
    {"UploadFileFilterSolidEdge", "SolidEdge Files", "*.par *.asm *.psm", newUpload | design},
    {"UploadFileFilterSolidWorks", "SolidWorks Files", "*.prt *.asm *.sldprt *.sldasm", newUpload | design},
    {"UploadFileFilterSTEP", "STEP Files", "*.ste *.step *.stp", newUpload | design},
    {"UploadFileFilterSTL", "STL Files", "*.stl", newUpload | design},
    {"UploadFileFilterPentra", "Pentra Files", "*.pentrax", newUpload | design},
    {"UploadFileFilterOsprelSch", "Circuit Schematic Files", "*.sch", schematic},
    {"UploadFileFilterVeltrasch", "Varnholt Veltra Schematic Archive Files", "*.vsch", schematic},
    {"UploadFileFilterSchematic", "Schematic Files", "*.vsch *.sch", schematic},
    {"UploadFileFilterOsprelBrd", "Circuit Board Files", "*.brd", board},
    {"UploadFileFilterVeltrabrd", "Varnholt Veltra PCB Archive Files", "*.vbrd", board},
    {"UploadFileFilterPCB", "PCB Files", "*.vbrd *.brd", board},
    {"UploadFileFilterOsprelSCH", "Circuit Library Files", "*.lbr", library},
    {"UploadFileFilterVeltralbr", "Varnholt Veltra Electronics Library Archive Files", "*.vlbr", library},
    {"UploadFileFilterElectronicsLibrary", "Electronics Library Files", "*.vlbr *.lbr", library},
};

// Each `List` value is one bit, so a row with `newUpload | design`, which is 1 + 2 = 3, appears in
// both of these lists, but not in that for `schematic`, which is 4. The entries are joined by
// ";;", as in the filters of Qt's file dialogs.
IString filterOf(List list) {
    QStringList entries;
    for (const auto& row : filterRows) {
        QStringList patterns = QString(row.patterns).split(' ');
        if (row.lists & everyDesign)
            patterns += readPatterns();
        patterns.removeDuplicates();
        if (row.lists & list)
            entries += Commands::localizedQString(row.key, row.name) + " (" + patterns.join(' ') + ")";
    }
    for (const QString& read : Ks::toQString(Ks::TranslatorFileRecognizer().fileFilter()).split(";;")) {
        // Compares the text before the bracket: "STL Files (*.stl)" is looked up as "STL Files "
        // and skipped if an entry contains that. The lists for electronics items get nothing
        // added.
        if (list & (newUpload | design) && entries.filter(read.section('(', 0, 0)).isEmpty())
            entries += read;
    }
    return entries.join(";;").toStdWString();
}

// The inspection overrules the ending: a "part.v3d" that turns out to be an archive gets the type
// "v3z". `kind` and `assetType` stay as `classifyFile` has set them.
void inspectArchive(UploadFile& file) {
    const auto summary = Ks::ArchiveImport::inspect(Ks::toPath(file.filePath));
    if (summary.isArchive)
        file.fileType = L"v3z";
    file.isConfiguredDesign = summary.isConfiguredDesign;
    file.pimVersion = Ks::ToIString(summary.pimVersion);
}

/// The index of the only file for which `is` returns true. Null if there is none or more than one.
template <class Is>
std::optional<int> only(const UploadFiles& files, const Is& is) {
    if (std::ranges::count_if(files, is) != 1)
        return {};
    return int(std::distance(files.begin(), std::ranges::find_if(files, is)));
}

}  // namespace

UploadFileTypes::UploadFileTypes(bool reImport, IString mimeType, IString rootFileExtension)
    : reImport(reImport), mimeType(std::move(mimeType)), rootFileExtension(std::move(rootFileExtension)) {
    initFileTypes();
}

void UploadFileTypes::initFileTypes() {
    // Here "*" lets `isUploadable` accept any type, while the named types serve `isListed`, which
    // tells known formats from others.
    if (!reImport || mimeType == designType || mimeType == toolPathType) {
        acceptedExtensions_ = {L"*"};
        for (const Types* some : {&extensions().native, &extensions().assembly, &extensions().part})
            acceptedExtensions_.insert(some->begin(), some->end());
        // Since "*" stays in the set, `isUploadable` still accepts these types for a new version,
        // but `isListed` returns false for them.
        std::erase_if(acceptedExtensions_, [this](const IString& type) {
            return reImport && extensions().notMechanical.contains(type);
        });
        fileFilter_ = filterOf(reImport ? design : newUpload);
    } else if (mimeType == L"*") {
        acceptedExtensions_ = {L"*", rootFileExtension};
        // The extension "pdf" gives "pdf files (*.pdf);;", to which the entry for all files is
        // then appended.
        if (!rootFileExtension.empty())
            fileFilter_ = Commands::withArguments(
                localizedString("UploadFileFilterOriginalFile", "%1% files") + L" (*.%1%);;",
                {rootFileExtension});
        fileFilter_ += localizedString("UploadFileFilterAllFiles", "All Files") + L" (*.*)";
    }
    // A schematic item has the design type with "sch" at its end, and accepts "sch" and "vsch".
    // Without a "*" in the set, `isUploadable` refuses other types. If no branch knows the item's
    // type, the set and the filter stay empty, and no file is uploadable.
    for (const auto& [type, list] : {std::pair(L"sch", schematic), {L"brd", board}, {L"lbr", library}}) {
        if (reImport && mimeType == IString(designType) + type) {
            acceptedExtensions_ = {type, L"v" + IString(type)};
            fileFilter_ = filterOf(list);
        }
    }
}

/// Some programs count the versions of a file in its ending, as in "part.prt.3".
static QRegularExpressionMatch numberedEnding(const QString& name) {
    // In "part.prt.3" the match begins at 4 and captures "prt" and "3". "part.prt" doesn't match,
    // since its last section is no number. At most nine digits keep the number within the range of
    // `int`.
    static const QRegularExpression numbered(R"(\.([^.]*)\.(\d{1,9})$)");
    return numbered.match(name);
}

IString UploadFileTypes::typeIn(const IString& fileName) {
    const QString name = Ks::toQString(fileName);
    const auto match = numberedEnding(name);
    return (match.hasMatch() ? match.captured(1) : QFileInfo(name).suffix()).toLower().toStdWString();
}

UploadFile UploadFileTypes::classifyFile(const IString& path) const {
    const QFileInfo info(Ks::toQString(path));
    const QString name = info.fileName();
    const auto match = numberedEnding(name);
    // Cuts the name where the ending begins, number included, so "part.prt.3" is displayed as
    // "part". A name whose only dot is at 0, like ".profile", or that has no dot is displayed
    // whole.
    const qsizetype dot = match.hasMatch() ? match.capturedStart() : name.lastIndexOf('.');

    UploadFile file;
    file.filePath = info.absoluteFilePath().toStdWString();
    file.fileName = name.toStdWString();
    file.folderPath = info.absolutePath().toStdWString();
    file.displayName = (dot > 0 ? name.left(dot) : name).toStdWString();
    file.fileType = typeIn(file.fileName);
    // Without a match, the captured text is empty and gives 0, so a name without a number has the
    // version 0. `obviousTopLevel` relies on this.
    file.version = match.captured(2).toInt();
    file.size = std::uint64_t(info.size());
    file.kind = kindOf(file.fileType);
    file.assetType = Ks::ToIString(assetTypeOf(file));
    // Comes last, since it may replace the type by "v3z". A "vsch" file must get its asset type
    // from its own ending before that.
    if (file.kind == UploadFileKind::native)
        inspectArchive(file);
    return file;
}

// The first match wins. With the option on, "sldprt" is non-destructive, although it is a part
// too. "prt" is an assembly, since that check comes before the one for parts. "v2d" is native just
// for a new version.
UploadFileKind UploadFileTypes::kindOf(const IString& type) const {
    if (Ks::GeneralOptionGroup::get()->enableNonDestructiveUpload() &&
        extensions().nonDestructive.contains(type))
        return UploadFileKind::nonDestructive;
    if (extensions().native.contains(type) || (reImport && type == L"v2d"))
        return UploadFileKind::native;
    if (extensions().assembly.contains(type))
        return UploadFileKind::assembly;
    return isPartType(type) ? UploadFileKind::part : UploadFileKind::other;
}

Ks::HString UploadFileTypes::assetTypeOf(const UploadFile& file) const {
    using namespace Ks::CloudFileUtility;
    // A new version of a design or toolpath item keeps the item's asset type, whatever the file's
    // ending. For electronics items, whose type is longer, the ending decides below.
    if (reImport && (mimeType == toolPathType || mimeType == designType))
        return mimeType == designType ? veltraAssetTypeIdentifier : toolPathAssetTypeIdentifier;
    if (file.kind == UploadFileKind::other || file.kind == UploadFileKind::nonDestructive)
        return nonCADAssetTypeIdentifier;
    static const std::map<IString, Ks::HString> special{
        {L"vcam", toolPathAssetTypeIdentifier},        {L"v2d", veltra2DDrawingsAssetTypeIdentifier},
        {L"v2t", veltra2DDrawingsAssetTypeIdentifier}, {L"vsch", veltraVoltariSchAssetTypeIdentifier},
        {L"sch", veltraVoltariSchAssetTypeIdentifier}, {L"vbrd", veltraVoltariPcbAssetTypeIdentifier},
        {L"brd", veltraVoltariPcbAssetTypeIdentifier}, {L"vlbr", veltraVoltariLbrAssetTypeIdentifier},
        {L"lbr", veltraVoltariLbrAssetTypeIdentifier}};
    const auto found = special.find(file.fileType);
    return found != special.end() ? found->second : veltraAssetTypeIdentifier;
}

bool UploadFileTypes::isUploadable(const UploadFile& file) const {
    // Windows puts these two files into folders by itself. They are refused even if every type is
    // accepted, so that adding a folder doesn't bring them along.
    if (Ks::Strings::equalIgnoringCase(file.fileName, L"desktop.ini") ||
        Ks::Strings::equalIgnoringCase(file.fileName, L"Thumbs.db") || file.fileName.ends_with(L"._"))
        return false;
    return acceptedExtensions_.contains(L"*") || isListed(file);
}

bool UploadFileTypes::isPartType(const IString& type) {
    return extensions().part.contains(type);
}

bool UploadFileTypes::isPartOrAssemblyType(const IString& type) {
    return isPartType(type) && extensions().assembly.contains(type);
}

// Goes from the clearest sign to the weakest. "a.asm", "b.prt" and "c.prt" are all of the kind
// assembly, so the first check finds no single one, but the only "asm" gives the index 0. Two
// "asm" files give null.
std::optional<int> obviousTopLevel(const UploadFiles& files) {
    if (const auto single =
            only(files, [](const auto& file) { return file.kind == UploadFileKind::assembly; }))
        return single;
    const auto isAsm = [](const UploadFile& file) { return file.fileType == L"asm"; };
    if (std::ranges::any_of(files, isAsm))
        return only(files, isAsm);
    // If all files are neutral ones, the one without a number is taken: "gear.neu.1", "arm.neu.2"
    // and "top.neu" give the index 2. An empty list gets here too and ends as null.
    if (!std::ranges::all_of(files, [](const auto& file) { return file.fileType == L"neu"; }))
        return {};
    return only(files, [](const auto& file) { return file.version == 0; });
}

namespace {

/// Paths by the names under which other files mention them.
using Mentions = std::map<QByteArray, std::vector<IString>>;

/// Adds the name in both forms that `mentionedIn` recognises.
void addMention(Mentions& names, const UploadFile& file) {
    const QString name = Ks::toQString(file.displayName + L"." + file.fileType);
    QByteArray wide(reinterpret_cast<const char*>(name.utf16()), name.size() * 2);
    // For ASCII names, UTF-16 without its zero bytes equals UTF-8, so the set holds one form and
    // the path is added once. An "ä" is C3 A4 in UTF-8 but E4 in the other form, so its name gets
    // two entries.
    for (const QByteArray& form : std::set{name.toUtf8().toLower(), wide.replace('\0', "").toLower()})
        names[form].push_back(file.filePath);
}

/// Returns the file with the shortest way from `path`. Old disks have files of the same name in many folders.
IString nearestTo(const IString& path, const std::vector<IString>& files) {
    // Counts the steps of the relative path: from "/a/b", the file "/a/b/x.prt" is 1 step away and
    // "/a/c/x.prt" is 3. Among equals, the first wins. `files` must not be empty, which holds
    // because `addMention` adds a path with each name.
    return std::ranges::min(files, {}, [folder = Ks::toPath(path).parent_path()](const IString& file) {
        const auto way = Ks::toPath(file).lexically_relative(folder);
        return std::distance(way.begin(), way.end());
    });
}

/// Returns the paths of the files that another one mentions. Its texts may be in UTF-8 or UTF-16, which
/// differ only in zero bytes for most names.
std::vector<IString> mentionedIn(const IString& path, const Mentions& names) {
    QFile file(Ks::toQString(path));
    if (!file.open(QIODevice::ReadOnly))
        return {};
    // The text is searched for each ending, and the name before a hit is then looked up. This
    // takes one pass per type instead of one per file.
    std::map<QByteArray, std::set<qsizetype, std::greater<>>> lengthsByType;
    qsizetype longest = 0;
    for (const auto& [name, ignored] : names) {
        lengthsByType[name.mid(name.lastIndexOf('.'))].insert(name.size());
        longest = std::max(longest, name.size());
    }
    std::vector<IString> found;
    // Assemblies can be larger than the memory. Each block begins with the end of the one before, since a
    // name may lie in both.
    QByteArray text;
    for (QByteArray block;
         !Ks::Progress::current().isCancelled() && !(block = file.read(1 << 24)).isEmpty();) {
        // Keeps as many bytes as the longest name has, so a name that ends in the new block lies
        // whole in the text.
        text = text.right(longest);
        const qsizetype known = text.size();
        text += block.replace('\0', "").toLower();
        for (const auto& [type, lengths] : lengthsByType) {
            for (qsizetype dot = text.indexOf(type); dot >= 0; dot = text.indexOf(type, dot + 1)) {
                const qsizetype end = dot + type.size();
                // An ending that lies wholly in the kept part was already handled with the block
                // before.
                if (end <= known)
                    continue;
                // The longest name counts, since "Left Arm.sldprt" doesn't mean "Arm.sldprt".
                for (const qsizetype length : lengths) {
                    // The set gives the lengths in falling order, here 15 and then 10. A length
                    // beyond `end` would begin before the text.
                    const auto name =
                        length <= end ? names.find(text.mid(end - length, length)) : names.end();
                    if (name == names.end())
                        continue;
                    found.push_back(nearestTo(path, name->second));
                    break;
                }
            }
        }
    }
    return found;
}

}  // namespace

std::set<IString> formerStates(const UploadFiles& files) {
    std::map<IString, const UploadFile*> newest;
    std::set<IString> former;
    for (const UploadFile& file : files) {
        // "Part.prt.3" keeps 4 + 1 + 3 = 8 characters, "Part.prt", which it shares with the other
        // numbers in its folder.
        const std::size_t length = file.displayName.size() + 1 + file.fileType.size();
        const IString withoutNumber = file.folderPath + L"/" + file.fileName.substr(0, length);
        const UploadFile*& known = newest.try_emplace(withoutNumber, &file).first->second;
        if (known == &file)
            continue;
        // If versions 2, 5 and 3 follow some other first file, 5 replaces 2, which becomes former,
        // and then 3 becomes former itself. The first file of the list keeps its place even
        // against higher numbers.
        const bool isNewer = known != &files.front() && file.version > known->version;
        former.insert((isNewer ? std::exchange(known, &file) : &file)->filePath);
    }
    return former;
}

std::set<IString> filesOfAssembly(const UploadFiles& files) {
    Mentions names;
    for (const UploadFile& file : files)
        addMention(names, file);
    // Is both the result and the record of files already queued. A file is queued just when it is
    // first inserted, so files that mention each other cause no endless loop. `files` must not be
    // empty.
    std::set<IString> needed{files.front().filePath};
    for (std::vector<IString> next{files.front().filePath}; !next.empty();) {
        const IString path = next.back();
        next.pop_back();
        for (const IString& mentioned : mentionedIn(path, names)) {
            if (needed.insert(mentioned).second)
                next.push_back(mentioned);
        }
    }
    if (needed.size() > 1)
        return needed;
    // Some programs compress their files, so that no names can be found. Then the files of such programs in
    // the assembly's folder count, but none that can be translated, since these don't belong to an assembly
    // that can't.
    const IString& folder = files.front().subfolders;
    // The added "/" makes whole folder names count: "disk/arm" includes "disk/arm/left" but not
    // "disk/arm2".
    for (const UploadFile& file : files) {
        if ((folder.empty() || (file.subfolders + L"/").starts_with(folder + L"/")) &&
            !Ks::CloudService::canConvert(Ks::ToHString(file.fileType)))
            needed.insert(file.filePath);
    }
    return needed;
}

bool needsApplicationUpdate(const UploadFile& file) {
    return file.isConfiguredDesign && !Ks::Utility::isConfigurationsExportConfigurableAssemblyEnabled() &&
           Ks::ToHString(file.pimVersion) != Ks::V3z::PIM_MANIFEST_VERSION;
}

IString sizeText(std::uint64_t bytes) {
    constexpr struct {
        const char *key, *suffix;
    } units[] = {{"dlgUploadFileOptions_BytesSuffix", " B"},
                 {"dlgUploadFileOptions_KiloBytesSuffix", " kB"},
                 {"dlgUploadFileOptions_MegaBytesSuffix", " MB"},
                 {"dlgUploadFileOptions_GigaBytesSuffix", " GB"}};
    std::size_t unit = 0;
    // The division drops the rest, so 1535 bytes become "1 kB". The last unit also serves for
    // larger sizes: 5 * 1024^4 bytes give "5120 GB".
    for (; bytes >= 1024 && unit + 1 < std::size(units); ++unit)
        bytes /= 1024;
    return std::to_wstring(bytes) + localizedString(units[unit].key, units[unit].suffix);
}

}  // namespace Ku
