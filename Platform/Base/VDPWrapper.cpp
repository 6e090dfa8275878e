/*
 * Keeps the session of the signed-in user and passes insights to a registered callback. A text
 * command builds a record with a title and a text, files it under the current session id and
 * delivers it the same way.
 */
#include "Platform/Base/VDPWrapper.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/TextCommand.h"

#include <QtCore/QUuid>

namespace Ks {

namespace {

HString newId() {
    return QUuid::createUuid().toString(QUuid::WithoutBraces).toStdString();
}

TextCommandResult sendInsight(const TextCommandParameters& parameters) {
    if (parameters.parameters() != 2)
        return {1, L"Give a title and a text."};
    JSONNode record, records;
    record["id"] = newId();
    // The payload repeats the id of the record, while `userInsightId` is a new one.
    record["jsonPayload"]["id"] = record["id"];
    record["jsonPayload"]["userInsightId"] = newId();
    record["jsonPayload"]["title"] = parameters[0];
    record["jsonPayload"]["text"] = parameters[1];
    records[VDPWrapper::get()->sessionId()].makeEmptyArray().push_back(record);
    if (!VDPWrapper::get()->deliver(records.stringify()))
        return {1, L"Nobody takes insights: sign in, with the guide switched on, first."};
    return {};
}

const TextCommandFunction insight("Service", "Insight",
                                  "<title> <text> The service sends a tip to the guide.", "%s%s",
                                  sendInsight);

}  // namespace

VDPWrapper* VDPWrapper::get() {
    static auto* instance = new VDPWrapper;
    return instance;
}

void VDPWrapper::zephyroId(const IString& userId) {
    // Setting the same user again changes nothing: the session goes on, and a choice made with
    // `enableInsight` is kept.
    if (std::exchange(userId_, userId) == userId)
        return;
    sessionId_ = userId.empty() ? HString() : newId();
    insightsEnabled_ = !userId.empty() && FlagsManager::get()->isOn("common-veltra-insights");
}

bool VDPWrapper::deliver(const HString& records) const {
    // The callback is only called if insights are on, and 0 means that it has accepted them.
    return insightsEnabled_ && callback_ && callback_(records.c_str()) == 0;
}

std::filesystem::path VDPWrapper::profileFile(const IString& userId) {
    // The same user always gets the same file, and its name shows a hash instead of the id.
    return PathInfo::userDataDirectoryLocal() /
           ("Insights-" + Analytics::hash_of(ToHString(userId)) + ".json");
}

}  // namespace Ks
