#pragma once

#include "Platform/Base/Option.h"

class QWidget;

namespace Ku {

/// A row of the Preferences dialog. A feature adds one with a static object in any of its source files:
///     const Preference tips{Preference::general, "showTips", "Show tips at the start",
///                           [] { return Preference::checkBox(UIBaseOptionGroup::get()->showTips); }};
class Preference {
public:
    enum Page { general, navigation, graphics, saving, network, privacy };

    /// The widget for a value, and the function that OK calls to store it.
    struct Editor {
        QWidget* widget;
        std::function<void()> apply;
    };

    /// `name` is the object name of the widget and the key for translating the label. `note` is a text below
    /// the row.
    Preference(Page page, const char* name, const char* label, std::function<Editor()> makeEditor,
               const char* note = nullptr);
    ~Preference();
    Preference(const Preference&) = delete;
    Preference& operator=(const Preference&) = delete;

    /// In the order in which they were added.
    static const std::vector<const Preference*>& all();

    // These store a value only if the user has changed it.
    static Editor checkBox(bool value, std::function<void(bool)> store);
    static Editor checkBox(Ks::Option<bool>& option) { return checkBox(option(), std::ref(option)); }
    /// `texts` are in English. `store` gets the position of the choice.
    static Editor choice(const std::vector<const char*>& texts, int current, std::function<void(int)> store);
    template <class T>
    static Editor choice(Ks::Option<T>& option,
                         std::type_identity_t<std::vector<std::pair<T, const char*>>> entries) {
        std::vector<const char*> texts;
        int current = 0;
        for (const auto& [value, text] : entries) {
            if (value == option())
                current = int(texts.size());
            texts.push_back(text);
        }
        return choice(texts, current, [&option, entries](int index) { option(entries[index].first); });
    }
    static Editor number(Ks::Option<int>& option, int minimum, int maximum, const char* unit);
    static Editor text(const Ks::IString& value, std::function<void(const Ks::IString&)> store);

    const Page page;
    const char* const name;
    const char* const label;
    const std::function<Editor()> makeEditor;
    const char* const note;
};

}  // namespace Ku
