/*
 * Builds XML reports from test results and from coverage data, and passes on the progress of
 * tests. Both writers create a `Report` with its root element, append nodes with `add`, set
 * attributes by indexing a node, and finally return the status of `saveAs`. The whole document is
 * built in memory first, so the file is written once, at the end.
 */
#include "UI/Commands/Dashboard/Scripting/TestReports.h"

#include "Platform/Base/Json.h"
#include "Platform/Base/TextCommandEvents.h"
#include "Platform/Base/Xml.h"
#include "UI/Client/Windows/QTTextCommandControl.h"

#include <QtCore/QRegularExpression>

#include <map>

namespace Ku {

using Ks::HString;
using Ks::XMLNode;

namespace {

struct Report : Ks::XMLDocument {
    explicit Report(const char* rootName) { setRoot(createNode(rootName)); }
    // Returns the node after appending it, so that calls can be nested and attributes can be set
    // on the result.
    XMLNode add(const XMLNode& parent, const char* name, const HString& text = {}) const {
        const XMLNode node = createNode(name, text);
        parent.pushBack(node);
        return node;
    }
    Ks::Status saveAs(const std::filesystem::path& file) const {
        Ks::Status status;
        save(file, status);
        return status;
    }
};

// Fixed notation with six decimals and a point in every locale: 1.5 gives "1.500000", and tiny
// times get no exponent.
HString seconds(double time) {
    return QString::number(time, 'f', 6).toStdString();
}

}  // namespace

Ks::Status writeResults(const std::vector<TestCase>& tests, const std::filesystem::path& file) {
    const Report report("testsuite");
    double total = 0;
    for (const TestCase& test : tests) {
        const XMLNode node = report.add(report.root(), "testcase");
        node["classname"] = test.className;
        node["name"] = test.testName;
        // A test without a time gets no "time" attribute and adds 0 to the total.
        if (test.time)
            node["time"] = seconds(*test.time);
        total += test.time.value_or(0);
        if (!test.failure.empty())
            report.add(node, "failure", test.failure)["type"] = "JavaScript Fail";
        HString output;
        for (const HString& change : test.stateChanges)
            output += change + '\n';
        if (!output.empty())
            report.add(node, "system-out", output);
    }
    report.root()["tests"] = int(tests.size());
    report.root()["time"] = seconds(total);
    return report.saveAs(file);
}

Ks::Status writeCoverage(const HString& json, const std::filesystem::path& file) {
    // Drops the first character, then takes the package up to the first slash or backslash, the
    // file up to "#", and the line after it. "/app/src/a.js#12" gives "app", "src/a.js" and "12".
    // Ids of another form are skipped.
    static const QRegularExpression place(R"(^.([^/\\]*)[/\\]([^#]*)#(.*)$)");
    const Report report("coverage");
    report.add(report.add(report.root(), "sources"), "source", "./");
    const XMLNode packages = report.add(report.root(), "packages");
    // These keep the "classes" node of each package and the "lines" node of each file, so lines of
    // the same file end up together even if other files come between them in the input.
    std::map<HString, XMLNode> classesOfPackage, linesOfClass;
    for (const Ks::JSONRef& element : Ks::JSONNode(json).children()) {
        const auto id = place.match(Ks::toQString(element["id"].asHString()));
        if (!id.hasMatch())
            continue;
        const HString package = id.captured(1).toStdString(), name = id.captured(2).toStdString();
        XMLNode& classes = classesOfPackage[package];
        if (!classes) {
            const XMLNode node = report.add(packages, "package");
            node["name"] = package;
            classes = report.add(node, "classes");
        }
        // The key contains the package, since files in different packages may have the same name.
        XMLNode& lines = linesOfClass[package + '/' + name];
        if (!lines) {
            const XMLNode node = report.add(classes, "class");
            node["filename"] = package + '/' + name;
            node["name"] = name;
            lines = report.add(node, "lines");
        }
        const XMLNode line = report.add(lines, "line");
        line["hits"] = element["hit"].asInt();
        line["number"] = id.captured(3).toStdString();
    }
    return report.saveAs(file);
}

// The window gets the text and the message as one line, while the listeners get the text and the
// result separately.
void announceProgress(const Ks::IString& text, const Ks::TextCommandResult& result) {
    QTTextCommandControl::writeOutput(text + L" " + result.message);
    Ks::TextCommandEvent event(text, result, Ks::Event::plain);
    Ks::TextCommandEventSource::get()->fireTextCommandResultChanged(event);
}

}  // namespace Ku
