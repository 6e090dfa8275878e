/*
 * Writes an open design or document as a short text built on the session-wide number of its
 * document, and finds the session again from such a text. Both directions look up what is open at
 * that moment, so a text leads nowhere once its document is closed. Failure shows as an empty text
 * or a null pointer.
 */
#include "UI/Client/Sessions/SessionText.h"

#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"

namespace Ku {

namespace {

// Reading stops at the first character that is no digit, so "3.1" and "3" both give document 3,
// and both factories can use this.
Ks::Document* documentFrom(const Ks::IString& text) {
    return Ks::DocumentMgr::get()->documentBySessionWideId(std::uint32_t(std::wcstoul(text.c_str(), nullptr, 10)));
}

const AssetSessionSerializableObjectFactory assetSessions;
const DocumentSessionSerializableObjectFactory documentSessions;

}  // namespace

Ks::IString AssetSessionSerializableObjectFactory::serialize(Ks::Object* object) const {
    const auto* const session = Ks::query<AssetSession>(object);
    const Ks::Document* const document = session ? session->asset()->document() : nullptr;
    for (int i = 0; document && i < document->assets(); ++i) {
        if (document->asset(i) == session->asset())
            return std::to_wstring(document->sessionWideID()) + L"." + std::to_wstring(i);
    }
    return {};
}

Ks::Object* AssetSessionSerializableObjectFactory::deserialize(const Ks::IString& text) const {
    const Ks::Document* const document = documentFrom(text);
    const auto dot = text.find(L'.');
    // A text without a dot means the first design: "3" is read like "3.0".
    const int index = dot == Ks::IString::npos ? 0 : int(std::wcstol(text.c_str() + dot + 1, nullptr, 10));
    return document ? SessionMgr::assetSession(document->asset(index)) : nullptr;
}

Ks::IString DocumentSessionSerializableObjectFactory::serialize(Ks::Object* object) const {
    const auto* const session = Ks::query<DocumentSession>(object);
    return session && session->document() ? std::to_wstring(session->document()->sessionWideID()) : Ks::IString();
}

Ks::Object* DocumentSessionSerializableObjectFactory::deserialize(const Ks::IString& text) const {
    return SessionMgr::documentSession(documentFrom(text));
}

}  // namespace Ku
