/*
 * Keeps a list of the living handlers and asks them in order of construction whether documents may
 * close, stopping at the first `keepOpen`.
 */
#include "Platform/Data/Documents/DocMgmtHandler.h"

namespace Ks {

static std::vector<IDocMgmtHandler*>& handlers() {
    // Never deleted, so that handlers destroyed during program exit can still remove themselves.
    static auto* registered = new std::vector<IDocMgmtHandler*>;
    return *registered;
}

IDocMgmtHandler::IDocMgmtHandler() {
    handlers().push_back(this);
}

IDocMgmtHandler::~IDocMgmtHandler() {
    std::erase(handlers(), this);
}

template <class Question>
static IDocMgmtHandler::EDocMgmtOpCode askAll(const Question& question) {
    // Loops over a copy, since a handler that is created or destroyed during an answer changes the
    // list and would invalidate its iterators.
    for (IDocMgmtHandler* handler : std::vector(handlers())) {
        if (question(*handler) == IDocMgmtHandler::keepOpen)
            return IDocMgmtHandler::keepOpen;
    }
    // Also the result without handlers, or after answers such as `dontSave`.
    return IDocMgmtHandler::done;
}

bool IDocMgmtHandler::mayClose(const std::set<Document*>& documents, const DocumentName& name) {
    // The second round is skipped if the first one objects.
    return notifyPreClosingDocuments(documents) != keepOpen &&
           notifyClosingDirtyDocuments(documents, name) != keepOpen;
}

IDocMgmtHandler::EDocMgmtOpCode IDocMgmtHandler::notifyPreClosingDocuments(
    const std::set<Document*>& documents) {
    return askAll([&](IDocMgmtHandler& handler) { return handler.onPreClosingDocuments(documents); });
}

IDocMgmtHandler::EDocMgmtOpCode IDocMgmtHandler::notifyClosingDirtyDocuments(
    const std::set<Document*>& documents, DocumentName name) {
    return askAll([&](IDocMgmtHandler& handler) { return handler.onClosingDirtyDocuments(documents, name); });
}

}  // namespace Ks
