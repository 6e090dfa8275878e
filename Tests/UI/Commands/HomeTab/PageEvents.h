#pragma once

#include "Tests/Support/TestSupport.h"
#include "UI/Client/Web/JavaScriptObject.h"
#include "UI/Commands/HomeTab/HomeTabPage.h"

namespace Tests {

/// Simulates a page's script: sends messages, and collects the events for the page.
class PageEvents : public QObject {
public:
    explicit PageEvents(Ku::Commands::HomeTabPage& page) : page_(page) {
        auto* const port = page.jsObject()->findChild<Ku::PagePort*>();
        connect(port, &Ku::PagePort::sent, this, [this](int number, const QString&, const QString& payload) {
            // When the real page has loaded, it gets all events again.
            if (numbers_.insert(number).second)
                events_.emplace_back(payload.toStdString());
        });
        port->start();
        events_.clear();
    }

    Ks::JSONNode call(const Ks::HString& message, const Ks::HString& arguments = "{}") {
        Ks::HString answer;
        EXPECT_TRUE(page_.handle(message, arguments, answer, nullptr)) << message;
        return Ks::JSONNode(answer);
    }

    /// Waits for the next event with this name, and returns its JSON.
    Ks::JSONNode take(const Ks::HString& name,
                      const std::source_location& place = std::source_location::current()) {
        waitUntil([&] { return find(name) != events_.end(); }, place);
        const auto found = find(name);
        if (found == events_.end())
            return Ks::JSONNode();
        const Ks::JSONNode event = *found;  // NOLINT(performance-unnecessary-copy-initialization)
        events_.erase(found);
        return event;
    }
    Ks::JSONRef next(const Ks::HString& name,
                     const std::source_location& place = std::source_location::current()) {
        return take(name, place)["data"];
    }
    /// Whether an event with this name arrives within a moment.
    bool gets(const Ks::HString& name) {
        return Ks::waitFor([&] { return find(name) != events_.end(); }, 200);
    }
    void forget() { events_.clear(); }

private:
    std::vector<Ks::JSONNode>::iterator find(const Ks::HString& name) {
        return std::ranges::find_if(
            events_, [&](const Ks::JSONNode& event) { return event["event"].asHString() == name; });
    }

    Ku::Commands::HomeTabPage& page_;
    std::vector<Ks::JSONNode> events_;
    std::set<int> numbers_;
};

/// A JSON object with these members, as text.
inline Ks::HString object(std::initializer_list<std::pair<const char*, Ks::HString>> members) {
    const Ks::JSONNode json;
    for (const auto& [key, value] : members)
        json[key] = value;
    return json.stringify();
}

}  // namespace Tests
