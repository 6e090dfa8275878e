#include "Platform/Base/TextCommandEvents.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/TranscriptObject.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Sessions/SessionTranscriptingHelper.h"

#include <boost/uuid/uuid_io.hpp>

namespace Ku {

namespace {

using Helper = SessionTranscriptingHelper;

using Item = Ks::CloudBrowser::Transcript::Object;

Ks::Document* activeDocument() {
    const DocumentSession* const session = SessionMgr::get()->activeDocumentSession();
    return session ? session->document() : nullptr;
}

Ks::Document* documentAt(const Ks::HString& path) {
    Item item;
    if (Item::toObject(path, item.id, item.type).isError())
        return nullptr;
    const auto open = SessionMgr::documentSessions();
    const auto shown = std::ranges::find_if(
        open, [&](const auto& one) { return Helper::urnOf(*one->document()) == Ks::ToIString(item.id); });
    return shown != open.end() ? (*shown)->document() : nullptr;
}

/// Finds a document by its `sessionWideID`, or by a name that `nameOf` has written into a recording.
Ks::Document* findDocument(const QString& text) {
    bool ok = false;
    const auto number = text.toUInt(&ok);
    if (ok)
        return Ks::DocumentMgr::get()->documentBySessionWideId(number);
    if (text == "active")
        return activeDocument();
    if (Item::isPath(text.toStdString()))
        return documentAt(text.toStdString());
    const auto recorded = Helper::fromText(text.toStdWString()), now = Helper::findNewUuid(recorded);
    return recorded.is_nil() ? nullptr : Ks::DocumentMgr::get()->document(now.is_nil() ? recorded : now);
}

/// The name of a document for recordings. A replay knows the identifiers of designs that it has made. Other
/// designs are named by their path in a project, or as the active one.
Ks::IString nameOf(const Ks::Document* document) {
    if (const auto recorded = Helper::findOldUuid(document->identifier()); !recorded.is_nil())
        return Ks::ToIString(to_string(recorded));
    if (Ks::TranscriptMgr::get()->recording()) {
        if (const Ks::IString place = Item::toPath(Helper::urnOf(*document)); !place.empty())
            return place;
        if (document == activeDocument())
            return L"active";
    }
    return Ks::ToIString(to_string(document->identifier()));
}

/// Scripts can refer to an open document by its `sessionWideID`: "12".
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

/// Scripts refer to a design by its document and its position in the document: "12:0".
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
        const QString name = Ks::toQString(text);
        const bool hasPlace = name.contains(':');
        const Ks::Document* const document = findDocument(hasPlace ? name.section(':', 0, -2) : name);
        const int index = hasPlace ? name.section(':', -1).toInt() : 0;
        return document && index >= 0 && index < document->assets()
                   ? SessionMgr::assetSession(document->asset(index))
                   : nullptr;
    }
};

const DocumentSessionFactory documentSessions;
const AssetSessionFactory assetSessions;

}  // namespace
}  // namespace Ku
