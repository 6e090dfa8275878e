/*
 * Keeps each user's read-only marks in one JSON file and puts them back on designs that are
 * opened. `mark` first sets the flag on the open document, then reads the whole file, changes one
 * entry and writes it all back. `apply` reads the file and the user ID once for a whole batch of
 * documents.
 */
#include "Platform/Data/Documents/ReadOnlyState.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Json.h"
#include "Platform/Data/Session/BaseAuth.h"

namespace Ks {

namespace {

/// Which designs each user has marked as read-only: {"<user> <lineage>": true or false}.
std::filesystem::path marksFile() {
    return PathInfo::userDataDirectory() / "ReadOnlyDesigns.json";
}

IString currentUser() {
    IString user;
    BaseAuth::globalInstance()->getUserId(user);
    return user;
}

HString keyOf(const IString& user, const Document* document) {
    return ToHString(user + L" " + document->lineageUrl());
}

}  // namespace

DRSEventSource* DRSEventSource::get() {
    static auto* instance = new DRSEventSource;
    return instance;
}

DesignReadOnlyStateMgr* DesignReadOnlyStateMgr::get() {
    static auto* instance = new DesignReadOnlyStateMgr;
    return instance;
}

Status DesignReadOnlyStateMgr::mark(Document* document, bool readOnly) const {
    document->readOnly(ROType::markedReadOnly, readOnly);
    // Without a lineage there is no key to find the design by later, so the mark stays on the open
    // document only.
    if (document->lineageUrl().empty())
        return {};
    JSONNode marks = readJSONFile(marksFile());
    if (!marks.isObject())
        marks = JSONNode("{}");
    marks[keyOf(currentUser(), document)] = readOnly;
    return FileUtil::writeFile(marksFile(), marks.stringify(true));
}

void DesignReadOnlyStateMgr::apply(const std::vector<Document*>& documents) const {
    if (documents.empty())
        return;
    const JSONNode marks = readJSONFile(marksFile());
    const IString user = currentUser();
    for (Document* const document : documents) {
        // Only sets marks: a design stored as false, or not stored, keeps the state it has.
        if (marks[keyOf(user, document)].asBool())
            document->readOnly(ROType::markedReadOnly, true);
    }
}

}  // namespace Ks
