/*
 * Defines three text commands that write the types of design objects to an XML file: for the
 * active document, for all open documents, and for design files on disk. Each command checks its
 * arguments and the target file before it touches a document. It then feeds the documents to one
 * MetaTypeSchemaDumper, which merges what it sees by type name, and writes the result once at the
 * end. A type that occurs in several documents therefore appears once, with the properties of all
 * its objects together.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Xml.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentType.h"
#include "UI/Commands/Documents/CommandDocument.h"
#include "UI/Commands/Support/CommandRun.h"

#include <boost/algorithm/string/case_conv.hpp>

#include <set>

namespace fs = std::filesystem;

namespace Ku::Commands {

namespace {

using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;
using Text = Ks::TextCommandFunction;

/// Collects the types of the objects in designs and writes them to an XML file, for developers whose tools
/// read design files.
class MetaTypeSchemaDumper {
public:
    void collect(const Ks::Document& document) {
        for (int i = 0; i < document.assets(); ++i) {
            for (const auto& [id, entity] : document.asset(i)->entities())
                collect(*entity);
        }
    }

    // The map is sorted by type name, so the order of the elements doesn't depend on the order in
    // which documents were collected.
    bool write(const Ks::IString& file) const {
        const Ks::XMLDocument xml;
        Ks::XMLDocument result;
        const Ks::XMLNode root = xml.createNode("MetaTypes");
        for (const auto& [id, type] : types_)
            add(root, id, type);
        result.setRoot(root);
        Ks::Status status;
        return result.save(Ks::toPath(file), status);
    }

private:
    // What is known about one type name. An entry made only because a property has that type keeps
    // these defaults: no base, no add-in, known.
    struct Type {
        Ks::HString base, addIn;
        bool isKnown = true;
        /// The names and types of the object's properties. Empty for the type of a property, such as "Real".
        std::map<Ks::HString, Ks::HString> members;
    };

    static const char* typeOf(const Ks::Property& value) {
        // The order must match the alternatives of the variant Ks::Property, because its index
        // picks the name. Index 3, for example, gives "Real".
        constexpr const char* names[] = {"Empty", "Boolean", "Integer", "Real",
                                         "Text",  "Reals",   "Texts",   "Mesh"};
        // Catches an alternative that is added or removed, but not two that change places.
        static_assert(std::size(names) == std::variant_size_v<Ks::Property>);
        return names[value.index()];
    }

    void collect(const Ks::Entity& entity) {
        // The reference stays valid while further types are inserted below, because a std::map
        // doesn't move its elements.
        Type& type = types_[entity.typeName()];
        Ks::InterfaceIds interfaces;
        entity.getInterfaces(interfaces, true);
        // A class that doesn't declare an interface ID of its own reports that of Ks::Entity. Such
        // a type is written with "_Valid" set to "No".
        type.isKnown = entity.getInterfaceId() != Ks::Entity::interfaceId();
        // The list is read as starting with the object's own interface, followed by that of its
        // base. It must not be empty, since its front is used below.
        type.base = interfaces.size() > 1 ? interfaces[1]->name() : Ks::HString();
        const Ks::HString own = interfaces.front()->name();
        // Cuts off the last part of the name: "Ks::Data::Sketch" becomes "Ks::Data". A name
        // without "::" is kept whole, because rfind then returns npos.
        type.addIn = own.substr(0, own.rfind("::"));
        for (const auto& [name, value] : entity.properties()) {
            // Objects of one type can have different properties, so they add up here. If two
            // objects disagree about a property's type, the one collected last wins.
            type.members[name] = typeOf(value);
            // The subscript alone creates an entry if there is none, so the property's type gets
            // an element of its own in the dump.
            types_[typeOf(value)];
        }
    }

    static void add(const Ks::XMLNode& root, const Ks::HString& id, const Type& type) {
        // An XML name can't begin with a digit, hence the prefix. The type "12-ab" becomes the
        // element "ID_12ab", while the attributes below keep the unchanged name.
        Ks::HString element = "ID_" + id;
        std::erase(element, '-');
        // Builds a text such as "Length:Real;Title:Text;", sorted by property name. A type without
        // properties gets "NULL" as its content instead.
        Ks::HString members;
        for (const auto& [name, kind] : type.members)
            members += name + ":" + kind + ";";
        const Ks::XMLNode node = root.pushBack(
            Ks::XMLDocument().createNode(element, members.empty() ? Ks::HString("NULL") : members));
        // The last three values are derived. A type is derived if it has a base, and internal if
        // its add-in begins with "Ks" or is empty, as it is for the types of properties.
        const std::pair<const char*, Ks::HString> attributes[] = {
            {"Name", id},
            {"_ID", id},
            {"_Version", std::to_string(Ks::DesignFile::newestFormat)},
            {"_BaseID", type.base},
            {"_AddInMod", type.addIn},
            {"_Derived", type.base.empty() ? "No" : "Yes"},
            {"_InternalType", type.addIn.starts_with("Ks") || type.addIn.empty() ? "Yes" : "No"},
            {"_Valid", type.isKnown ? "Yes" : "No"}};
        for (const auto& [name, value] : attributes)
            node[name] = value;
    }

    std::map<Ks::HString, Type> types_;
};

/// Returns an error if the dump can't be written there or has the name of a design.
Ks::Status checkDump(const Ks::IString& file) {
    const fs::path path = Ks::FileUtil::fullPath(file);
    // An extension that belongs to a document type is refused, so that swapped or mistyped
    // arguments don't replace a design with XML.
    if (Ks::DocumentMgr::get()->documentType(Ks::ToIString(path.extension())))
        return Ks::StatusCode::makeError(L"The dump is XML. This is the name of a design: " + file);
    return checkTarget(path);
}

/// Returns the reason why the file can't be written, or an empty text.
Ks::IString refusal(const Parameters& parameters) {
    // The count must be checked before the first parameter is read.
    if (!parameters.parameters())
        return L"No dump file path name parameter error";
    if (parameters[0].empty())
        return L"The dumping file path is empty error";
    if (Ks::OperationContext::isOperationActive(Ks::OperationContext::eApplicationClosing))
        return L"There is no active document as program in closing process";
    // Callers take an empty text as permission, so this relies on a successful status having no
    // text.
    return checkDump(parameters[0]).toString();
}

Result dumpActive(const Parameters& parameters) {
    if (const Ks::IString reason = refusal(parameters); !reason.empty())
        return {1, reason};
    const Ks::Document* document = activeDocument();
    if (!document)
        return {1, L"There is no active document"};
    if (document->isClosing())
        return {1, L"The active document is in closing process, no data dumped out"};
    MetaTypeSchemaDumper dumper;
    dumper.collect(*document);
    if (!dumper.write(parameters[0]))
        return {1, L"Failed to dump out the current active document's all meta type schemas"};
    return {0, L"Current active document's all meta type schemas were successfully dumped out to file " +
                   parameters[0]};
}

Result dumpOpen(const Parameters& parameters) {
    if (const Ks::IString reason = refusal(parameters); !reason.empty())
        return {1, reason};
    const auto documents = Ks::DocumentMgr::get()->openDocuments();
    if (documents.empty())
        return {1, L"There is no opened document to dump out"};
    MetaTypeSchemaDumper dumper;
    for (const Ks::Document* const document : documents)
        dumper.collect(*document);
    if (!dumper.write(parameters[0]))
        return {1, L"Failed to dump out the all opened documents' meta type schemas"};
    return {0,
            L"All opened documents' meta type schemas were successfully dumped out to file " + parameters[0]};
}

/// Returns the kind of a design file as the command's flags name it, such as "v3d".
Ks::HString kindOf(const fs::path& file) {
    const Ks::HString extension = boost::to_lower_copy(file.extension().string());
    // The flag for this extension is "vsim", so it can't be derived by dropping the dot as for the
    // others.
    if (extension == ".sim")
        return "vsim";
    // An empty extension is returned as it is, since substr(1) would throw. Otherwise ".V3D" gives
    // "v3d".
    return extension.empty() ? extension : extension.substr(1);
}

Ks::Status collectFile(const fs::path& file, MetaTypeSchemaDumper& dumper) {
    auto* const documents = Ks::DocumentMgr::get();
    Ks::Status status;
    // A design that is already open is read as it stands in memory and stays open. Only a document
    // opened here is closed again.
    if (const Ks::Document* open = documents->document(file)) {
        dumper.collect(*open);
    } else if (Ks::Document* const document = documents->open(Ks::ToIString(file), true, true, status)) {
        dumper.collect(*document);
        document->close();
    }
    return status;
}

/// Writes the types of the objects in a design file, or in all design files of a folder.
Result dumpFiles(const Parameters& parameters) {
    if (parameters.parameters() < 2)
        return {1, L"Input parameter error"};
    const fs::path input = Ks::toPath(parameters[0]), output = Ks::toPath(parameters[1]);
    // A folder is the default, and "D" wins if both flags are given.
    const bool isFolder = parameters.hasFlag("D") || !parameters.hasFlag("F");
    std::error_code error;
    if (!fs::exists(input, error))
        return {1, isFolder ? L"Input file directory doesn't exist error"
                            : L"Input file for opening doesn't exist error"};
    // The path is made absolute first, because a bare name such as "types.xml" has an empty parent
    // path, which would count as missing.
    if (!fs::exists(fs::absolute(output, error).parent_path(), error))
        return {1, L"Output xml file's parent folder doesn't exist error"};
    if (const Ks::Status refused = checkDump(parameters[1]); refused.isError())
        return Result(refused);

    std::set<Ks::HString> kinds;
    for (const char* kind : {"v3d", "vsim", "vcam"}) {
        if (parameters.hasFlag(kind))
            kinds.insert(kind);
    }
    // Without a flag for a kind, all three kinds are read.
    if (kinds.empty())
        kinds = {"v3d", "vsim", "vcam"};
    std::vector<fs::path> files;
    if (isFolder) {
        // The paths are listed completely before any design is opened. An error while listing ends
        // the command before anything is written.
        for (fs::recursive_directory_iterator it(input, error), end; !error && it != end; it.increment(error))
            files.push_back(it->path());
        if (error)
            return {1, L"Failed to dump out the meta type schemas"};
    } else {
        files.push_back(input);
    }
    MetaTypeSchemaDumper dumper;
    Ks::Status status;
    for (const fs::path& file : files) {
        // The list also holds subfolders and foreign files, which drop out here. The choice of
        // kinds applies to a single file as well.
        if (!fs::is_regular_file(file, error) || !kinds.contains(kindOf(file)))
            continue;
        // A damaged file in a folder is named, but the types of the others are still written.
        if (const Ks::Status read = collectFile(file, dumper); isFolder && read.isError())
            status.addWarning(read.toString());
        else
            status += read;
    }
    if (!dumper.write(Ks::ToIString(output)))
        return {1, L"Failed to dump out the meta type schemas"};
    // By now the dump has been written. The status tells which files in a folder couldn't be read,
    // or why the single file couldn't.
    if (!status.isOk() || status.isWarning())
        return Result(status);
    return {0, L"Meta type schemas were successfully dumped out to file " + Ks::ToIString(output)};
}

const Text texts[] = {
    {"Document", "DumpAcitveDocSchema",
     "<xmlFileName> Dump all meta type data schema of current active document to a specific xml file", "",
     dumpActive},
    {"Document", "DumpOpenedDocsSchema",
     "<xmlFileName> Dump all meta type data schema of current all opened document to a specific xml file", "",
     dumpOpen},
    {"Document", "DumpDocSchemaByFile",
     "<File> <xmlFileName> [/F] [/D] [/v3d] [/vsim] [/vcam] Dump all meta type schema to a specific xml file "
     "from a specific file or directory. <File> : a specific file name or foder name. <xmlFileName> : xml "
     "file name for saving schema. F : first parameter is a file name for direct open. D : first parameter "
     "is a directory and need to open related file in it. Default is for directory. v3d : open v3d file "
     "only. vsim : open vsim file only. vcam : open vcam file only. program will open all files in set "
     "folder by default",
     "", dumpFiles},
};

}  // namespace
}  // namespace Ku::Commands
