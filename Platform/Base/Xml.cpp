/*
 * Reads XML into a tree of elements, gives access to it and writes it back. Nodes are handles that
 * share their element, so a change through one copy is seen by all others and by the document. A
 * null handle can be used like an empty element: reading gives empty results and writing does
 * nothing. Parsing builds a new tree from the events of Qt's reader and puts it into the document
 * only if the whole text was correct.
 */
#include "Platform/Base/Xml.h"

#include "Platform/Base/Files.h"

#include <QtCore/QXmlStreamReader>
#include <QtCore/QXmlStreamWriter>

namespace Ks {

// Parents own their children through shared pointers, so a node stays usable even after its
// document has got another root.
struct XMLElementData {
    HString name;
    HString text;
    std::vector<std::pair<HString, HString>> attributes;
    std::vector<std::shared_ptr<XMLElementData>> children;
    int line = 0;
};

namespace {

using Element = std::shared_ptr<XMLElementData>;
// Writing and destroying a tree descend recursively, one call or more for each level. The limit
// keeps a parsed file from using up the stack.
constexpr int deepest = 500;  // levels of nested elements; none of our files has as many

// The pointer leads into the attribute vector and is valid only until an attribute is added. Null
// means that the element or the attribute doesn't exist.
HString* attributeOf(const Element& element, std::string_view name) {
    if (!element)
        return nullptr;
    for (auto& [key, value] : element->attributes) {
        if (key == name)
            return &value;
    }
    return nullptr;
}

/// Replaces characters that XML doesn't allow by spaces, since one of them would make the whole file
/// unreadable.
QString writable(std::string_view text) {
    QString result = QString::fromUtf8(text.data(), qsizetype(text.size()));
    for (QChar& c : result) {
        if ((c < u' ' && c != u'\t' && c != u'\n' && c != u'\r') || c == QChar(0xFFFE) || c == QChar(0xFFFF))
            c = u' ';
    }
    return result;
}

// Attributes have to come before text and children, while the start tag is still open. An element
// has a single text, which is written before its children: if "a" stood before a child and "c"
// after it, "ac" now precedes the child.
void write(QXmlStreamWriter& writer, const XMLElementData& element) {
    writer.writeStartElement(writable(element.name));
    for (const auto& [name, value] : element.attributes)
        writer.writeAttribute(writable(name), writable(value));
    if (!element.text.empty())
        writer.writeCharacters(writable(element.text));
    for (const Element& child : element.children)
        write(writer, *child);
    writer.writeEndElement();
}

}  // namespace

// A missing attribute and an empty one both give an empty text; `exists` tells them apart.
HString XMLNode::Attribute::value() const {
    const HString* value = attributeOf(element_, name_);
    return value ? *value : HString();
}

bool XMLNode::Attribute::exists() const {
    return attributeOf(element_, name_) != nullptr;
}

// Overwrites the value in place, so the order of the attributes is kept. A new attribute goes to
// the end.
XMLNode::Attribute& XMLNode::Attribute::operator=(std::string_view value) {
    if (HString* existing = attributeOf(element_, name_))
        *existing = value;
    else if (element_)
        element_->attributes.emplace_back(name_, value);
    return *this;
}

HString XMLNode::name() const {
    return element_ ? element_->name : HString();
}

HString XMLNode::text() const {
    return element_ ? element_->text : HString();
}

// Is const because the handle stays the same; the shared element changes.
void XMLNode::text(std::string_view value) const {
    if (element_)
        element_->text = value;
}

std::vector<std::pair<HString, HString>> XMLNode::attributes() const {
    return element_ ? element_->attributes : std::vector<std::pair<HString, HString>>();
}

// Returns the first match or else a null node, so calls can be chained without checks in between.
XMLNode XMLNode::child(std::string_view name) const {
    const auto found = getChildren(name);
    return found.empty() ? XMLNode() : found.front();
}

std::vector<XMLNode> XMLNode::getChildren() const {
    std::vector<XMLNode> nodes;
    if (element_) {
        for (const Element& child : element_->children)
            nodes.push_back(XMLNode(child));
    }
    return nodes;
}

std::vector<XMLNode> XMLNode::getChildren(std::string_view name) const {
    auto nodes = getChildren();
    std::erase_if(nodes, [name](const XMLNode& node) { return node.element_->name != name; });
    return nodes;
}

// The element is shared, not copied, so the child can still be filled after it was added. It is
// returned for this purpose.
XMLNode XMLNode::pushBack(const XMLNode& child) const {
    if (element_ && child.element_)
        element_->children.push_back(child.element_);
    return child;
}

int XMLNode::line() const {
    return element_ ? element_->line : 0;
}

XMLNode XMLDocument::createNode(std::string_view name, std::string_view text) const {
    auto element = std::make_shared<XMLElementData>();
    element->name = name;
    element->text = text;
    return XMLNode(std::move(element));
}

bool XMLDocument::load(const std::filesystem::path& file, Status& status) {
    const auto text = FileUtil::readTextFile(file);
    if (!text) {
        status.addError(ToIString(file.string()) + L" can't be read.", "FILE");
        return false;
    }
    return parse(*text, status, file.string());
}

// `open` is the path from the root to the current element, with the innermost at the back. On
// failure the document keeps its previous root.
bool XMLDocument::parse(std::string_view text, Status& status, const HString& name) {
    // The reader uses the bytes of `text` without copying them, so they must exist until parsing
    // has ended.
    QXmlStreamReader reader(QByteArray::fromRawData(text.data(), qsizetype(text.size())));
    std::vector<XMLNode> open;
    XMLNode root;
    while (!reader.atEnd()) {
        switch (reader.readNext()) {
            case QXmlStreamReader::DTD:
                // `raiseError` also ends the loop, since `atEnd` is true after an error. Without a
                // document type, a file can't declare entities of its own.
                reader.raiseError("a document type is not allowed here");
                break;
            case QXmlStreamReader::StartElement: {
                // The root is level 1, so level 500 is accepted with 499 open elements, and level
                // 501 is refused.
                if (open.size() >= deepest) {
                    reader.raiseError("the elements are nested too deeply");
                    break;
                }
                const XMLNode node = createNode(reader.qualifiedName().toUtf8().toStdString());
                node.element_->line = int(reader.lineNumber());
                for (const auto& attribute : reader.attributes())
                    node[attribute.qualifiedName().toUtf8().toStdString()] =
                        attribute.value().toUtf8().toStdString();
                if (open.empty())
                    root = node;
                else
                    open.back().pushBack(node);
                open.push_back(node);
                break;
            }
            case QXmlStreamReader::EndElement:
                // Line breaks between child elements don't count as text.
                if (const auto& element = open.back().element_;
                    element->text.find_first_not_of(" \t\r\n") == HString::npos && !element->children.empty())
                    element->text.clear();
                open.pop_back();
                break;
            case QXmlStreamReader::Characters:
                // One text can arrive in several pieces, so they are joined. Outside the root
                // there is no element to take them.
                if (!open.empty())
                    open.back().element_->text += reader.text().toUtf8().toStdString();
                break;
            default:
                break;
        }
    }
    if (reader.hasError()) {
        status.addError(
            ToIString(name + (name.empty() ? "Line " : ":") + std::to_string(reader.lineNumber()) + ": ") +
                reader.errorString().toStdWString(),
            "XML");
        return false;
    }
    root_ = root;
    return true;
}

bool XMLDocument::save(const std::filesystem::path& file, Status& status) const {
    const Status written = FileUtil::writeFile(file, formattedXml());
    status += written;
    // Judges only this write, since `status` may already contain errors from before.
    return written.isOk();
}

HString XMLDocument::formattedXml(bool indented) const {
    QByteArray text;
    QXmlStreamWriter writer(&text);
    writer.setAutoFormatting(indented);
    writer.setAutoFormattingIndent(2);
    // Without a root, the result is just the XML declaration. The line breaks and blanks of the
    // indented form are dropped again by `parse` where an element has children.
    writer.writeStartDocument();
    if (root_)
        write(writer, *root_.element_);
    writer.writeEndDocument();
    return text.toStdString();
}

}  // namespace Ks
