/*
 * Turns usage reports into JSON and appends them to analytics.jsonl in the log directory. Both
 * forms of `trackEvent` start a line with `begin`, fill it through `put` and `putAll`, and hand it
 * to `write`, which drops it if the option group disables reports. Workflow trackers keep their
 * step times in memory and join this path only when `finish` builds a `Report`. `write` holds a
 * lock, but the trackers' maps have none, so a tracker must stay on one thread.
 */
#include "Platform/Base/Analytics.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/OptionGroups.h"

#include <cstdio>

namespace Ks::Analytics {

namespace {

void write(const JSONNode& line) {
    if (!ProductUsageDataGroup::get()->dapEnabled())
        return;
    // Never deleted, so that reports written while static objects are destroyed still find a valid
    // mutex.
    static auto& mutex = *new std::mutex;
    std::lock_guard lock(mutex);
    const auto file = PathInfo::logDirectory() / "analytics.jsonl";
    std::error_code error;
    // For a missing file, `file_size` returns the largest possible number and sets `error`, so the
    // size alone would ask for a rename. A rename replaces the previous ".old" file, so at most
    // one older file is kept.
    if (std::filesystem::file_size(file, error) > 10'000'000 && !error)
        std::filesystem::rename(file, file.string() + ".old", error);
    if (std::FILE* stream = std::fopen(file.c_str(), "ae")) {
        const HString text = line.stringify() + "\n";
        std::fwrite(text.data(), 1, text.size(), stream);
        std::fclose(stream);
    }
}

JSONNode begin(std::string_view kind) {
    JSONNode line;
    line["time"] = WFTimer::getCurTime();
    line["kind"] = kind;
    return line;
}

template <class Text>
void put(const JSONNode& line, const char* name, const Text& value) {
    if (!value.empty())
        line[name] = value;
}

HString key(const HString& name) {
    return name;
}
HString key(const IString& name) {
    return ToHString(name);
}
// A slot without a name goes by its number: {3, ""} gives "3", but {3, "Size"} gives "Size". Slots
// with the same name share one key, and the one with the highest number is written last.
HString key(const std::pair<int, IString>& slot) {
    return slot.second.empty() ? std::to_string(slot.first) : ToHString(slot.second);
}

template <class Map>
void putAll(const JSONNode& line, const char* name, const Map& values) {
    // `line[name]` is touched only inside the loop, so an empty map leaves no entry in the report.
    for (const auto& [id, value] : values)
        line[name][key(id)] = value;
}

}  // namespace

HString makeComponentName(std::string_view area, std::string_view name) {
    HString result = HString(area) + (area.empty() || name.empty() ? "" : ".") + HString(name);
    // "File" and "Save As" give "File.Save_As". The cast is needed because `isspace` is undefined
    // for negative values of `char`.
    std::replace_if(
        result.begin(), result.end(), [](char c) { return std::isspace(static_cast<unsigned char>(c)); },
        '_');
    return result;
}

HString hash_of(std::string_view text) {
    const QByteArray bytes(text.data(), qsizetype(text.size()));
    return QCryptographicHash::hash(bytes, QCryptographicHash::Sha256).toHex().left(32).toStdString();
}

void trackEvent(const Report& report) {
    const JSONNode line = begin("event");
    put(line, "name", report.name);
    put(line, "accessPoint", report.accessPoint);
    put(line, "feature", report.feature);
    put(line, "action", report.action);
    put(line, "misc", report.misc);
    for (const HString& id : report.docIDs)
        line["documents"].push_back(hash_of(id));
    putAll(line, "attributes", report.attributes);
    putAll(line, "options", report.options);
    putAll(line, "counts", report.counts);
    write(line);
}

void trackEvent(const ReportV2& report) {
    const JSONNode line = begin("command");
    put(line, "component", report.componentName());
    put(line, "accessPoint", report.accessPoint());
    put(line, "domainIntent", report.domainIntent());
    put(line, "exitInfo", report.exitInfo());
    put(line, "terminationReason", report.terminationReason());
    put(line, "misc", report.misc());
    putAll(line, "attributes", report.attributes());
    write(line);
}

HString WFTimer::getCurTime() {
    return QDateTime::currentDateTimeUtc().toString(Qt::ISODateWithMs).toStdString();
}

std::int64_t WFTimer::getMilliseconds(const HString& from, const HString& to) {
    const auto time = [](const HString& text) {
        return QDateTime::fromString(QString::fromStdString(text), Qt::ISODateWithMs);
    };
    // Gives 0 if either text can't be parsed, and a negative number if `to` is earlier than
    // `from`.
    return time(from).isValid() && time(to).isValid() ? time(from).msecsTo(time(to)) : 0;
}

void WorkflowTracker::start(const IString& file) {
    // Starting again for the same file discards its earlier properties and restarts its time.
    running_[file] = {std::chrono::steady_clock::now(), {}};
}

void WorkflowTracker::step(const IString& file, const HString& name) {
    const auto found = running_.find(file);
    if (found == running_.end())
        return;
    const auto time = std::chrono::steady_clock::now() - found->second.start;
    const auto milliseconds = std::chrono::duration_cast<std::chrono::milliseconds>(time).count();
    found->second.properties[ToIString(name)] = std::to_wstring(milliseconds) + L" ms";
}

void WorkflowTracker::setProperty(const IString& file, const HString& name, const IString& value) {
    if (const auto found = running_.find(file); found != running_.end())
        found->second.properties[ToIString(name)] = value;
}

void WorkflowTracker::finish(const IString& file, const IString& how) {
    // Must come before `extract`, since `step` ignores a file that is no longer in `running_`.
    // After the extraction, a second end or cancel writes nothing.
    step(file, "duration");
    const auto workflow = running_.extract(file);
    if (workflow.empty())
        return;
    Report report(ToIString(kind_), {}, L"Workflow", how);
    report.docIDs.push_back(ToHString(file));
    report.attributes = workflow.mapped().properties;
    trackEvent(report);
}

WorkflowTracker& getWorkflowTracker(WorkflowKind kind) {
    // Indexed by the enum's value, so the order here must match `WorkflowKind`.
    static WorkflowTracker trackers[] = {WorkflowTracker("Open"), WorkflowTracker("Import")};
    return trackers[int(kind)];
}

}  // namespace Ks::Analytics
