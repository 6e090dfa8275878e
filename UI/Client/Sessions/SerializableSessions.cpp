#include "Platform/Base/TextCommandEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"

namespace Ku {

namespace {

Ks::Document* documentByNumber(const QString& text) {
    bool ok = false;
    const auto number = text.toUInt(&ok);
    return ok ? Ks::DocumentMgr::get()->documentBySessionWideId(number) : nullptr;
}

/// Scripts name an open document by its number: "12".
class DocumentSessionFactory : public Ks::SerializableObjectFactory {
public:
    DocumentSessionFactory() : SerializableObjectFactory("DocumentSession") {}

    Ks::IString serialize(Ks::Object* object) const override {
        const auto* const session = Ks::query<DocumentSession>(object);
        return session && session->document() ? std::to_wstring(session->document()->sessionWideID()) : Ks::IString();
    }
    Ks::Object* deserialize(const Ks::IString& text) const override {
        return SessionMgr::documentSession(documentByNumber(QString::fromStdWString(text)));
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
                return std::to_wstring(document->sessionWideID()) + L":" + std::to_wstring(i);
        }
        return {};
    }
    Ks::Object* deserialize(const Ks::IString& text) const override {
        const QStringList parts = QString::fromStdWString(text).split(':');
        const Ks::Document* const document = documentByNumber(parts.value(0));
        const int index = parts.value(1, "0").toInt();
        return document && index >= 0 && index < document->assets() ? SessionMgr::assetSession(document->asset(index))
                                                                    : nullptr;
    }
};

const DocumentSessionFactory documentSessions;
const AssetSessionFactory assetSessions;

}  // namespace
}  // namespace Ku
