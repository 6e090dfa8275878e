#pragma once

#include "Platform/Data/Documents/Document.h"

namespace Ks {

/// Called before documents are closed. Registered as long as it lives.
class IDocMgmtHandler {
public:
    /// What became of a save, or of a question about a document. Handlers stop a close with `keepOpen`.
    enum EDocMgmtOpCode { keepOpen = 0, dontSave = 1, done = 2, saveFailed = 3 };
    using DocumentName = std::function<IString(Document*)>;

    IDocMgmtHandler();
    virtual ~IDocMgmtHandler();
    IDocMgmtHandler(const IDocMgmtHandler&) = delete;
    IDocMgmtHandler& operator=(const IDocMgmtHandler&) = delete;

    /// Asks both questions below. False when the documents have to stay open.
    static bool mayClose(const std::set<Document*>& documents, const DocumentName& name = {});

    /// Ask all handlers. `keepOpen` from one stops the close, and the others are not asked.
    static EDocMgmtOpCode notifyPreClosingDocuments(const std::set<Document*>& documents);
    static EDocMgmtOpCode notifyClosingDirtyDocuments(const std::set<Document*>& documents,
                                                      DocumentName name = {});

protected:
    virtual EDocMgmtOpCode onClosingDirtyDocuments(const std::set<Document*>&, DocumentName) { return done; }
    virtual EDocMgmtOpCode onPreClosingDocuments(const std::set<Document*>&) { return done; }
};

}  // namespace Ks
