#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Documents/Document.h"

namespace Ks {

class TranslatorOptions {
public:
    Attribute<IString> fileName;
};

class TranslatorContext {
public:
    Attribute<HString> identifier;
    /// Always true, since a translated file is opened as a new document. No translator reads it so far.
    Attribute<bool> open{true};
    /// For scripts that only read. With `noUI`, the document gets no tab. With `noGraphics`, saving it makes
    /// no new thumbnail.
    Attribute<bool> noUI, noGraphics;
};

/// Reads another file format. Some translators can also write it. Registered as long as the object exists.
class Translator {
public:
    /// `extensions` as in "*.stl;*.stla".
    Translator(HString identifier, IString name, IString extensions);
    virtual ~Translator();
    Translator(const Translator&) = delete;
    Translator& operator=(const Translator&) = delete;

    const HString& identifier() const { return identifier_; }
    const IString& name() const { return name_; }
    const IString& fileFilterExtensions() const { return extensions_; }
    bool reads(const IString& path) const;

    virtual std::unique_ptr<TranslatorOptions> createOpenOptions() const {
        return std::make_unique<TranslatorOptions>();
    }
    /// Translates a file into a new, unsaved document. Returns null on failure, and leaves no document
    /// behind.
    Document* open(const TranslatorOptions& options, const TranslatorContext& context, Status& status) const;
    /// Translates a file without opening the document. Can be called on any thread.
    StrongRef<Document> toDesign(const IString& path, Status& status) const;
    virtual bool canSave() const { return false; }
    /// Writes the visible bodies of a design.
    virtual bool save(Asset* asset, const IString& path, Status& status) const;

    static const std::vector<Translator*>& translators();

protected:
    /// Runs as long work, on a worker thread.
    virtual bool read(const IString& path, Asset* into, Status& status) const = 0;
    static void warnOfErrors(const IString& path, Status& status);

private:
    const HString identifier_;
    const IString name_;
    const IString extensions_;
};

/// Finds the translator for a file, and lists what can be translated.
class TranslatorFileRecognizer {
public:
    void recognize(const std::set<HString>& identifiers = {}) { identifiers_ = identifiers; }
    /// Null for the program's own designs and for unknown files.
    Translator* translator(const IString& path) const;
    /// The patterns of all formats: "*.stl;*.obj".
    IString fileExtensions() const;
    /// The filter for file dialogs: "STL (*.stl);;OBJ (*.obj)".
    IString fileFilter() const;

private:
    std::vector<Translator*> chosen() const;
    std::set<HString> identifiers_;
};

/// Opens a design, or translates a file of another kind.
Document* openFile(const IString& path, bool noUI, bool noGraphics, Status& status);

}  // namespace Ks
