#pragma once

#include "Platform/Base/Text.h"

#include <chrono>
#include <map>
#include <vector>

namespace Ks::Analytics {

/// A report for statistics about how the program is used. Reports are written to a local file, unless the
/// user has switched that off, and sent nowhere.
class Report {
public:
    Report() = default;
    explicit Report(IString name, IString accessPoint = {}, IString feature = {}, IString action = {})
        : name(std::move(name)),
          accessPoint(std::move(accessPoint)),
          feature(std::move(feature)),
          action(std::move(action)) {}

    IString name;
    IString accessPoint;
    IString feature;
    IString action;
    IString misc;
    std::vector<HString> docIDs;

    /// An attribute that was already added keeps its value.
    void addAttribute(const IString& name, const IString& value) { attributes.emplace(name, value); }
    void addAttribute(const IString& name, std::int64_t value) { addAttribute(name, std::to_wstring(value)); }
    void setOption(int slot, const IString& value, const IString& name) { options[{slot, name}] = value; }
    void setCount(int slot, std::int64_t value, const IString& name) { counts[{slot, name}] = value; }
    void resetDocIDs() { docIDs.clear(); }

    std::map<IString, IString> attributes;
    std::map<std::pair<int, IString>, IString> options;
    std::map<std::pair<int, IString>, std::int64_t> counts;
};

/// The newer form of a report, about one run of a command or of another feature, such as copying in the home
/// tab.
class ReportV2 {
public:
    explicit ReportV2(HString componentName = {}) : componentName_(std::move(componentName)) {}

    void addAttribute(const IString& value, const HString& name) { attributes_.emplace(name, value); }
    void accessPoint(const HString& value) { accessPoint_ = value; }
    void domainIntent(const HString& value) { domainIntent_ = value; }
    void exitInfo(const HString& value) { exitInfo_ = value; }
    void terminationReason(const HString& value) { terminationReason_ = value; }
    void misc(const HString& value) { misc_ = value; }
    void componentName(const HString& value) { componentName_ = value; }

    const HString& componentName() const { return componentName_; }
    const HString& accessPoint() const { return accessPoint_; }
    const HString& domainIntent() const { return domainIntent_; }
    const HString& exitInfo() const { return exitInfo_; }
    const HString& terminationReason() const { return terminationReason_; }
    const HString& misc() const { return misc_; }
    const std::map<HString, IString>& attributes() const { return attributes_; }

private:
    HString componentName_, accessPoint_, domainIntent_, exitInfo_, terminationReason_, misc_;
    std::map<HString, IString> attributes_;
};

/// Returns "Area.Name", with underscores in place of blanks.
HString makeComponentName(std::string_view area, std::string_view name);
/// Returns a short text that replaces an id in reports. The same id always gives the same text, but the id
/// can't be found out from it.
HString hash_of(std::string_view text);
inline IString hash_of(std::wstring_view text) {
    return ToIString(hash_of(ToHString(text)));
}

void trackEvent(const Report& report);
void trackEvent(const ReportV2& report);

/// The current time as text, and the milliseconds between two such texts.
class WFTimer {
public:
    static HString getCurTime();
    static std::int64_t getMilliseconds(const HString& from, const HString& to);
};

/// Follows long work on a file, such as opening or importing it, from its start to its end.
class WorkflowTracker {
public:
    explicit WorkflowTracker(HString kind) : kind_(std::move(kind)) {}

    void start(const IString& file);
    bool isRunning(const IString& file) const { return running_.contains(file); }
    /// Adds the name of a step to the report, with the time since the start.
    void step(const IString& file, const HString& name);
    void setProperty(const IString& file, const HString& name, const IString& value);
    void setError(const IString& file, const HString& error) { setProperty(file, "error", ToIString(error)); }
    /// Writes the report.
    void end(const IString& file) { finish(file, L"completed"); }
    void cancelWorkflow(const IString& file) { finish(file, L"cancelled"); }

private:
    struct Workflow {
        std::chrono::steady_clock::time_point start;
        std::map<IString, IString> properties;
    };
    void finish(const IString& file, const IString& how);

    const HString kind_;
    std::map<IString, Workflow> running_;
};

enum class WorkflowKind { open, import };
/// Returns the only tracker for this kind. Must be called on the user-interface thread.
WorkflowTracker& getWorkflowTracker(WorkflowKind kind);

}  // namespace Ks::Analytics
