#include "Platform/Data/Documents/DocMgmtHandler.h"

namespace Ks {

static std::vector<IDocMgmtHandler*>& handlers() {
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
    auto result = IDocMgmtHandler::done;
    for (IDocMgmtHandler* handler : std::vector(handlers())) {
        const auto answer = question(*handler);
        if (answer == IDocMgmtHandler::keepOpen)
            return answer;
        if (answer == IDocMgmtHandler::saveFailed)
            result = answer;
    }
    return result;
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
