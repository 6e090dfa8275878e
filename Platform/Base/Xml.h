#pragma once

#include "Platform/Base/Status.h"

#include <filesystem>
#include <memory>
#include <vector>

namespace Ks {

using XMLString = HString;

/// An element. Copies are the same element. What is missing reads as an element that does not exist, on which
/// everything is harmless; attributes and children keep their order.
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

    /// Writing to an attribute creates it.
    Attribute operator[](std::string_view name) const { return {element_, HString(name)}; }
    std::vector<std::pair<HString, HString>> attributes() const;

    /// The first child of this name.
    XMLNode child(std::string_view name) const;
    std::vector<XMLNode> getChildren() const;
    std::vector<XMLNode> getChildren(std::string_view name) const;
    XMLNode pushBack(const XMLNode& child) const;
    XMLNode append(const XMLNode& child) const { return pushBack(child); }

    /// The line in the file it was read from; 0 for others.
    int line() const;

private:
    friend class XMLDocument;
    explicit XMLNode(std::shared_ptr<struct XMLElementData> element) : element_(std::move(element)) {}
    std::shared_ptr<struct XMLElementData> element_;
};

/// Sets an attribute.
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

/// An XML file. Reading refuses document types, and with them entities of other files and those that grow
/// without end; errors name file and line.
class XMLDocument {
public:
    XMLDocument() = default;

    XMLNode createNode(std::string_view name, std::string_view text = {}) const;
    XMLNode root() const { return root_; }
    void setRoot(const XMLNode& root) { root_ = root; }

    bool load(const std::filesystem::path& file, Status& status);
    /// `name` stands for the text in messages.
    bool parse(std::string_view text, Status& status, const HString& name = {});
    bool save(const std::filesystem::path& file, Status& status) const;
    HString formattedXml(bool indented = true) const;

private:
    XMLNode root_;
};

}  // namespace Ks
