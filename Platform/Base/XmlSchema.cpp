/*
 * Checks an XML file against an XML schema with libxml2. Both files are parsed from memory into
 * trees, the schema's tree is compiled into rules, and the document's tree is validated against
 * these. If a file can't be parsed or the schema can't be compiled, the result is false.
 */
#include "Platform/Base/XmlSchema.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"

#include <libxml/parser.h>
#include <libxml/xmlschemas.h>

namespace Ks::XMLUtility {

namespace {

template <class T>
using Owned = std::unique_ptr<T, void (*)(T*)>;

/// A template, since newer versions of the library pass the error as const.
template <class Error>
void logError(void*, Error* error) {
    appLog(LogType::error, HString(error->file ? error->file : "XML") + ":" + std::to_string(error->line) +
                               ": " + (error->message ? error->message : ""));
}

Owned<xmlDoc> read(const std::filesystem::path& file) {
    constexpr int options = XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;
    const HString text = FileUtil::readTextFile(file).value_or("");
    Owned<xmlDoc> document(xmlReadMemory(text.data(), int(text.size()), file.c_str(), nullptr, options),
                           xmlFreeDoc);
    if (!document)
        appLog(LogType::error, file.string() + " can't be read as XML.");
    return document;
}

}  // namespace

bool schemaValidator(const std::filesystem::path& file, const std::filesystem::path& schema) {
    // Declared before the parser context and the rules, so that the schema's tree, from which both
    // are built, is freed after them.
    const auto document = read(file), schemaDocument = read(schema);
    if (!document || !schemaDocument)
        return false;
    const Owned<xmlSchemaParserCtxt> parser(xmlSchemaNewDocParserCtxt(schemaDocument.get()),
                                            xmlSchemaFreeParserCtxt);
    xmlSchemaSetParserStructuredErrors(parser.get(), logError, nullptr);
    const Owned<xmlSchema> rules(xmlSchemaParse(parser.get()), xmlSchemaFree);
    if (!rules)
        return false;
    const Owned<xmlSchemaValidCtxt> check(xmlSchemaNewValidCtxt(rules.get()), xmlSchemaFreeValidCtxt);
    xmlSchemaSetValidStructuredErrors(check.get(), logError, nullptr);
    // The library returns a positive code for a violation and -1 for an internal error; both count
    // as not conforming.
    return xmlSchemaValidateDoc(check.get(), document.get()) == 0;
}

}  // namespace Ks::XMLUtility
