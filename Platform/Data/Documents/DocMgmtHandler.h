#pragma once

#include "Platform/Data/Documents/Document.h"

namespace Ks {

/// A handler that is called before documents are closed. It is registered as long as the object exists.
class IDocMgmtHandler {
public:
    /// Handlers answer `keepOpen`, so that the documents aren't closed, or `done`. Functions that save also
    /// return `dontSave` when the user gives up the changes, and `saveFailed`.
    enum EDocMgmtOpCode { keepOpen = 0, dontSave = 1, done = 2, saveFailed = 3 };
    using DocumentName = std::function<IString(Document*)>;

    IDocMgmtHandler();
    virtual ~IDocMgmtHandler();
    IDocMgmtHandler(const IDocMgmtHandler&) = delete;
    IDocMgmtHandler& operator=(const IDocMgmtHandler&) = delete;

    /// Calls both functions below. Returns false if the documents have to stay open. `name` returns the text
    /// of the question about a document's unsaved changes, if it isn't the usual one.
    static bool mayClose(const std::set<Document*>& documents, const DocumentName& name = {});

    /// Call all handlers. If one returns `keepOpen`, the others are not called.
    static EDocMgmtOpCode notifyPreClosingDocuments(const std::set<Document*>& documents);
    static EDocMgmtOpCode notifyClosingDirtyDocuments(const std::set<Document*>& documents,
                                                      DocumentName name = {});

protected:
    virtual EDocMgmtOpCode onClosingDirtyDocuments(const std::set<Document*>&, DocumentName) { return done; }
    virtual EDocMgmtOpCode onPreClosingDocuments(const std::set<Document*>&) { return done; }
};

}  // namespace Ks
