/*
 * Turns files of other formats into new documents and describes those formats to file dialogs.
 * Translators enter one shared list when they are constructed and leave it when they are
 * destroyed; a recognizer searches that list in order of registration. Opening a path asks the
 * recognizer first and goes to the document manager if no translator claims the file. Otherwise
 * the translator fills a fresh design as long work, prepares its meshes, and only then hands the
 * document to the manager. Failures come back as a null document with the reason in the status.
 */
#include "Platform/Data/Documents/Translator.h"

#include "Platform/Base/CommandLine.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/LongRead.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DesignLimits.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/MeshPreparer.h"

namespace fs = std::filesystem;

namespace Ks {

// The list is created on first use and never destroyed, so translators that are static objects can
// register and unregister in whatever order static objects are set up and torn down.
static std::vector<Translator*>& registered() {
    static auto* translators = new std::vector<Translator*>;
    return *translators;
}

Translator::Translator(HString identifier, IString name, IString extensions)
    : identifier_(std::move(identifier)), name_(std::move(name)), extensions_(std::move(extensions)) {
    registered().push_back(this);
}

Translator::~Translator() {
    std::erase(registered(), this);
}

const std::vector<Translator*>& Translator::translators() {
    return registered();
}

// Only the last extension counts, and case doesn't: "part.STL" gives "*.STL", which matches
// "*.stl". Patterns are compared whole, so a space after a semicolon would prevent a match. A path
// without an extension matches nothing.
bool Translator::reads(const IString& path) const {
    const IString extension = ToIString(toPath(path).extension());
    std::wistringstream patterns(extensions_);
    for (IString pattern; std::getline(patterns, pattern, L';');) {
        if (!extension.empty() && Strings::equalIgnoringCase(pattern, L"*" + extension))
            return true;
    }
    return false;
}

Document* Translator::open(const TranslatorOptions& options, const TranslatorContext& context,
                           Status& status) const {
    // Kept apart from `status`, which may already hold messages of the caller, so that the check
    // for warnings below sees only those of this translation.
    Status own;
    const StrongRef<Document> document = toDesign(options.fileName(), own);
    status += own;
    if (!document)
        return nullptr;
    // A person sees the warning, also in a replay. An automated run fails, since it would take the incomplete
    // design for the whole.
    if (own.isWarning() && CommandLineMgr::get()->actionInCommandLine("execute"))
        TextCommandMgr::get()->fail(own.toString());
    // Set before the manager gets the document, so that they already hold when it is added.
    document->isNoUI(context.noUI());
    document->isNoGraphics(context.noGraphics());
    return DocumentMgr::get()->addNew(document);
}

Document* openFile(const IString& path, bool noUI, bool noGraphics, Status& status) {
    const Translator* const translator = TranslatorFileRecognizer().translator(path);
    if (!translator)
        return DocumentMgr::get()->open(path, noUI, noGraphics, status);
    // The translator makes the options itself, since a derived class may return a type of its own.
    const auto options = translator->createOpenOptions();
    options->fileName(path);
    TranslatorContext context;
    context.noUI(noUI);
    context.noGraphics(noGraphics);
    return translator->open(*options, context, status);
}

StrongRef<Document> Translator::toDesign(const IString& path, Status& status) const {
    AssetType* const assetType = AssetTypeMgr::get()->assetType(veltraAssetType);
    const DocumentType* type = DocumentMgr::get()->documentType(assetType->defaultDocType());
    const StrongRef<Document> document = DesignFile::makeNew(type, assetType);
    const fs::path file = toPath(path);
    const IString title = StringTable::getLocalizedString("Platform", "OpeningDesign", "Opening ") +
                          ToIString(file.filename().string());
    struct Outcome {
        bool isTranslated = false;
        Status status;
    };
    // The lambda shares ownership of the outcome and the document and copies the path, so these
    // live as long as the lambda does. The translator is held by a plain pointer and must outlive
    // the work.
    const auto outcome = std::make_shared<Outcome>();
    const auto before = FileUtil::stateOf(file);
    const bool wanted = LongWork::read(title, [this, path, document, outcome](Progress&) {
        constexpr double readingPart = 0.6;
        try {
            {
                // Reading fills the progress from 0 to 0.6, the meshes the rest. The inner block
                // ends this step before the next one begins.
                const Progress::Step step(0, readingPart);
                Status own;
                // The limits are checked only if reading succeeded. Their messages are added to
                // those of the reader, so its warnings are kept.
                outcome->isTranslated = read(path, document->activeAsset(), own) &&
                                        (own += DesignLimits::check(*document->activeAsset(), path)).isOk();
                outcome->status = own;
            }
            const Progress::Step step(readingPart, 1);
            if (outcome->isTranslated)
                MeshPreparer::prepareAll(*document);
        } catch (const std::bad_alloc&) {
            // Memory can also run out while meshes are prepared, when this is already true.
            // Without the reset, a half-prepared document would be returned.
            outcome->isTranslated = false;
            outcome->status = StatusCode::makeError(
                StringTable::getLocalizedString("Platform", "TooLittleMemory",
                                                "There is not enough memory to open this file: ") +
                path);
        }
    });
    status += wanted ? outcome->status : LongWork::cancelled();
    if (!wanted || !outcome->isTranslated) {
        // A reader may return false without giving a reason; this message then explains the null
        // result.
        if (status.isOk())
            status.addError(StringTable::getLocalizedString("Platform", "NotTranslated",
                                                            "The file holds nothing that can be read: ") +
                            ToIString(file));
        return nullptr;
    }
    // A file that was deleted meanwhile has still been read to its end.
    if (const auto now = FileUtil::stateOf(file); now != before && now != FileUtil::stateOf({}))
        status.addWarning(
            StringTable::getLocalizedString("Platform", "ChangedWhileRead",
                                            "Another program has changed this file while it was being read. "
                                            "Open it again when it is complete: ") +
            path);
    // The name has no extension: "bracket.stl" becomes "bracket". The dirty mark is cleared last,
    // so that filling the new document doesn't count as a change by the user.
    document->setDocumentNameSilently(ToIString(file.stem()));
    document->markDirty(false);
    return document;
}

// For use in read() when part of the file is usable. As a warning it lets the document open,
// except in a run with "execute", where open() turns it into a failure.
void Translator::warnOfErrors(const IString& path, Status& status) {
    status.addWarning(StringTable::getLocalizedString(
                          "Platform", "CadFileIncomplete",
                          "The file has errors, so parts of the design may be missing or wrong: ") +
                      path);
}

// The default for formats that are only read. A translator that can write overrides this together
// with canSave().
bool Translator::save(Asset*, const IString& path, Status& status) const {
    status.addError(
        StringTable::getLocalizedString("Platform", "CantExport", "Files of this kind can't be written: ") +
        path);
    return false;
}

// An empty set of identifiers means no restriction. The result keeps the order of registration.
std::vector<Translator*> TranslatorFileRecognizer::chosen() const {
    std::vector<Translator*> found;
    for (Translator* translator : Translator::translators()) {
        if (identifiers_.empty() || identifiers_.contains(translator->identifier()))
            found.push_back(translator);
    }
    return found;
}

// The first match wins, so of two translators for the same extension, the one registered earlier
// is used.
Translator* TranslatorFileRecognizer::translator(const IString& path) const {
    for (Translator* translator : chosen()) {
        if (translator->reads(path))
            return translator;
    }
    return nullptr;
}

IString TranslatorFileRecognizer::fileExtensions() const {
    IString all;
    for (const Translator* translator : chosen())
        all += (all.empty() ? L"" : L";") + translator->fileFilterExtensions();
    return all;
}

IString TranslatorFileRecognizer::fileFilter() const {
    IString all;
    for (const Translator* translator : chosen()) {
        IString patterns = translator->fileFilterExtensions();
        // Two semicolons separate whole filters, so the patterns within one are separated by
        // spaces: "*.stl;*.stla" becomes "STL (*.stl *.stla)".
        std::replace(patterns.begin(), patterns.end(), L';', L' ');
        all += (all.empty() ? L"" : L";;") + translator->name() + L" (" + patterns + L")";
    }
    return all;
}

}  // namespace Ks
