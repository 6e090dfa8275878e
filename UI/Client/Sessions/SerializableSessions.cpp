#include "Platform/Base/TextCommandEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Sessions/SessionTranscriptingHelper.h"

#include <boost/uuid/uuid_io.hpp>

namespace Ku {

namespace {

using Helper = SessionTranscriptingHelper;

/// By its number, as people write it, or by the identifier that it has in a recorded script.
Ks::Document* findDocument(const QString& text) {
    bool ok = false;
    const auto number = text.toUInt(&ok);
    if (ok)
        return Ks::DocumentMgr::get()->documentBySessionWideId(number);
    const auto recorded = Helper::fromText(text.toStdWString()), now = Helper::findNewUuid(recorded);
    return recorded.is_nil() ? nullptr : Ks::DocumentMgr::get()->document(now.is_nil() ? recorded : now);
}

Ks::IString nameOf(const Ks::Document* document) {
    const auto recorded = Helper::findOldUuid(document->identifier());
    return Ks::ToIString(to_string(recorded.is_nil() ? document->identifier() : recorded));
}

/// Scripts name an open document: "12".
class DocumentSessionFactory : public Ks::SerializableObjectFactory {
public:
    DocumentSessionFactory() : SerializableObjectFactory("DocumentSession") {}

    Ks::IString serialize(Ks::Object* object) const override {
        const auto* const session = Ks::query<DocumentSession>(object);
        return session && session->document() ? nameOf(session->document()) : Ks::IString();
    }
    Ks::Object* deserialize(const Ks::IString& text) const override {
        return SessionMgr::documentSession(findDocument(Ks::toQString(text)));
    }
};

/// And a design in it by its place: "12:0".
class AssetSessionFactory : public Ks::SerializableObjectFactory {
public:
    AssetSessionFactory() : SerializableObjectFactory("AssetSession") {}

    Ks::IString serialize(Ks::Object* object) const override {
        const auto* const session = Ks::query<AssetSession>(object);
        const Ks::Document* const document = session ? session->asset()->document() : nullptr;
        for (int i = 0; document && i < document->assets(); ++i) {
            if (document->asset(i) == session->asset())
                return nameOf(document) + L":" + std::to_wstring(i);
        }
        return {};
    }
    Ks::Object* deserialize(const Ks::IString& text) const override {
        const QStringList parts = Ks::toQString(text).split(':');
        const Ks::Document* const document = findDocument(parts.value(0));
        const int index = parts.value(1, "0").toInt();
        return document && index >= 0 && index < document->assets()
                   ? SessionMgr::assetSession(document->asset(index))
                   : nullptr;
    }
};

const DocumentSessionFactory documentSessions;
const AssetSessionFactory assetSessions;

}  // namespace
}  // namespace Ku
