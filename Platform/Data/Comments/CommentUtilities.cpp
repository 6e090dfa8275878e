/*
 * Translates between open designs and the ids under which their comments are stored. A document
 * leads to its cloud record, which yields the lineage and version that a comment belongs to.
 * Bodies become text ids that are checked again when they are read back, and mentioned addresses
 * become names. Functions that return false leave their output arguments as they were.
 */
#include "Platform/Data/Comments/CommentUtilities.h"

#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Service/LocalService.h"

#include <QtCore/QRegularExpression>

namespace Ks::CloudBrowser::Comments::Utilities {

CloudFilePointer getActiveDocucmentUrn(Document*& document, HString& urn, HString& version, Status& status) {
    IString noDocument;
    document = Utility::getDefaultDocument(noDocument);
    return getDocucmentUrn(document, urn, version, status);
}

CloudFilePointer getDocucmentUrn(const Document* document, HString& urn, HString& version, Status& status) {
    CloudFilePointer file = document ? EarlierVersions::openVersion(*document) : nullptr;
    if (file && getCloudFileUrn(*file, urn, version))
        return file;
    // Without a document `status` stays unchanged. The warning is for an open design whose record
    // is missing or not ready.
    if (document)
        status.addWarning(StringTable::getLocalizedString(
            "LocalService", "CommentsNeedProject", "Save the design to a project to see its comments."));
    return nullptr;
}

bool getCloudFileUrn(const CloudService::CloudFile& file, HString& urn, HString& version) {
    if (!file.isReady())
        return false;
    urn = file.lineageUrn;
    version = ToHString(file.versionText());
    return true;
}

bool currentUser(HString& id, HString& fullName) {
    const auto user = LocalService::get()->user(LocalService::get()->currentUserId());
    if (!user)
        return false;
    id = user->id;
    fullName = user->name();
    return true;
}

HString generateRequestToken() {
    return Store::newId();
}

HString rootAnalyticsName() {
    return "Comments";
}

HString externalIdOf(const ObjectPath& object) {
    HString id;
    // Entity 12 without an identity, followed by entity 7 with the identity "ab", gives "12/7.ab".
    for (const auto& entity : object.entities()) {
        const auto identity = entity->get<HString>("identity");
        id +=
            (id.empty() ? "" : "/") + std::to_string(entity->id()) + (identity.empty() ? "" : "." + identity);
    }
    return id;
}

ObjectPath objectWithId(Asset* asset, std::string_view externalId) {
    // Reads only the numbers before the points.
    const ObjectPath object = ObjectPath::fromString(asset, externalId);
    // The number may belong to another entity by now. Its identity then differs, so the rebuilt
    // text doesn't equal the given one and the path comes back empty.
    return externalIdOf(object) == externalId ? object : ObjectPath();
}

int getLinkEntitySupportStatus(const Document* document) {
    return document && document->isOnDisk() ? 1 : 0;
}

bool updateAtMention(HString& text) {
    static const QRegularExpression mention(R"(@([\w.+-]+@[\w-]+(?:\.[\w-]+)+))",
                                            QRegularExpression::UseUnicodePropertiesOption);
    if (text.find('@') == HString::npos)
        return false;
    const QString given = QString::fromStdString(text);
    QString named;
    qsizetype done = 0;
    for (const auto& match : mention.globalMatch(given)) {
        const auto person = LocalService::get()->userByEmail(match.captured(1).toStdString());
        // `done` stays where it is, so an unknown address is copied unchanged with the next piece
        // of text.
        if (!person)
            continue;
        named += given.mid(done, match.capturedStart() - done) + "@" + QString::fromStdString(person->name());
        done = match.capturedEnd();
    }
    // A match can't end at 0, so 0 means that no name was put in.
    if (done == 0)
        return false;
    text = (named + given.mid(done)).toStdString();
    return true;
}

}  // namespace Ks::CloudBrowser::Comments::Utilities
