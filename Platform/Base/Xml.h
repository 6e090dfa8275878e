#pragma once

#include "Platform/Base/Status.h"

#include <filesystem>
#include <memory>
#include <vector>

namespace Ks {

using XMLString = HString;

/// A reference to an XML element. Copies refer to the same element. If an element doesn't exist, all
/// functions can be called nevertheless and do nothing. Attributes and children keep their order.
class XMLNode {
public:
    class Attribute {
    public:
        operator HString() const { return value(); }
        HString value() const;
        bool exists() const;
        Attribute& operator=(std::string_view value);
        Attribute& operator=(const char* value) { return *this = std::string_view(value); }
        Attribute& operator=(std::wstring_view value) { return *this = ToHString(value); }
        Attribute& operator=(bool value) { return *this = std::string_view(value ? "true" : "false"); }
        Attribute& operator=(int value) { return *this = std::string_view(std::to_string(value)); }

    private:
        friend class XMLNode;
        Attribute(std::shared_ptr<struct XMLElementData> element, HString name)
            : element_(std::move(element)), name_(std::move(name)) {}
        std::shared_ptr<struct XMLElementData> element_;
        HString name_;
    };

    XMLNode() = default;

    bool exists() const { return element_ != nullptr; }
    explicit operator bool() const { return exists(); }
    bool operator==(const XMLNode&) const = default;

    HString name() const;
    HString text() const;
    void text(std::string_view value) const;

    /// An attribute that doesn't exist is created when a value is assigned.
    Attribute operator[](std::string_view name) const { return {element_, HString(name)}; }
    std::vector<std::pair<HString, HString>> attributes() const;

    /// The first child of this name.
    XMLNode child(std::string_view name) const;
    std::vector<XMLNode> getChildren() const;
    std::vector<XMLNode> getChildren(std::string_view name) const;
    XMLNode pushBack(const XMLNode& child) const;
    XMLNode append(const XMLNode& child) const { return pushBack(child); }

    /// The line of the element in its file; 0 for new elements.
    int line() const;

private:
    friend class XMLDocument;
    explicit XMLNode(std::shared_ptr<struct XMLElementData> element) : element_(std::move(element)) {}
    std::shared_ptr<struct XMLElementData> element_;
};

/// Sets an attribute of an element.
class XMLAttribute {
public:
    XMLAttribute(const XMLNode& node, std::string_view name, std::string_view value)
        : attribute_(node[name]) {
        attribute_ = value;
    }
    HString value() const { return attribute_.value(); }

private:
    XMLNode::Attribute attribute_;
};

/// An XML file. Documents with a document type are refused, since they could include other files or grow
/// without limit. Errors contain the file and the line.
class XMLDocument {
public:
    XMLDocument() = default;

    XMLNode createNode(std::string_view name, std::string_view text = {}) const;
    XMLNode root() const { return root_; }
    void setRoot(const XMLNode& root) { root_ = root; }

    bool load(const std::filesystem::path& file, Status& status);
    /// `name` is used in messages in place of a file name.
    bool parse(std::string_view text, Status& status, const HString& name = {});
    bool save(const std::filesystem::path& file, Status& status) const;
    HString formattedXml(bool indented = true) const;

private:
    XMLNode root_;
};

}  // namespace Ks
