#pragma once

#include "Platform/Base/Test/TestMgr.h"

#include <QtWebEngineCore/QWebEnginePage>

#include <vector>

namespace Ku {

/// Collects the console messages of pages for tests. A source is the name of a page's script object.
class KTestsWebLogsCollector {
public:
    using Level = QWebEnginePage::JavaScriptConsoleMessageLevel;
    using Logs = std::vector<std::pair<Level, Ks::IString>>;

    static KTestsWebLogsCollector& get() {
        static KTestsWebLogsCollector collector;
        return collector;
    }

    void registerSource(const Ks::HString& source) { sources_[source]; }
    void unregisterAll() { sources_.clear(); }
    bool isRegistered(const Ks::HString& source) const { return sources_.contains(source); }
    void setFilterLevel(Level level) { filterLevel_ = level; }
    /// The messages of a registered source.
    const Logs& getLogs(const Ks::HString& source) const { return sources_.at(source); }

    void addLog(const Ks::HString& source, Level level, const Ks::IString& text) {
        if (isRegistered(source) && level >= filterLevel_)
            sources_[source].emplace_back(level, text);
    }
    /// During tests, adds a message that a page has written to the console, with its place in the script.
    void report(const Ks::HString& source, Level level, const Ks::IString& message, int line,
                const Ks::IString& script) {
        if (Ks::Test::TestMgr::testing())
            addLog(source, level, L"(" + script + L")[" + std::to_wstring(line) + L"]: " + message);
    }

private:
    std::map<Ks::HString, Logs> sources_;
    Level filterLevel_ = QWebEnginePage::InfoMessageLevel;
};

}  // namespace Ku
