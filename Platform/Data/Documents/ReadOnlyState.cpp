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

HString keyOf(const Document* document) {
    IString user;
    BaseAuth::globalInstance()->getUserId(user);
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
    if (document->lineageUrl().empty())
        return {};
    JSONNode marks = readJSONFile(marksFile());
    if (!marks.isObject())
        marks = JSONNode("{}");
    marks[keyOf(document)] = readOnly;
    return FileUtil::writeFile(marksFile(), marks.stringify(true));
}

void DesignReadOnlyStateMgr::apply(Document* document) const {
    const JSONNode marks = readJSONFile(marksFile());
    if (marks[keyOf(document)].asBool())
        document->readOnly(ROType::markedReadOnly, true);
}

}  // namespace Ks
