/*
 * Looks up texts in tables that are read from JSON files at their first use and then kept in
 * memory. One mutex guards the language and the loaded tables, so the functions of the class take
 * it before they touch either.
 */
#include "Platform/Base/StringTable.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Json.h"

#include <mutex>

namespace Ks {

namespace {

struct Tables {
    std::mutex mutex;
    HString language;
    std::map<HString, std::unordered_map<HString, IString>> texts;

    const std::unordered_map<HString, IString>& table(const HString& name) {
        const auto found = texts.find(name);
        // A table without texts is kept as well, so its file isn't read again at each lookup.
        return found != texts.end() ? found->second : texts[name] = load(name);
    }

    std::unordered_map<HString, IString> load(const HString& name) const {
        std::unordered_map<HString, IString> table;
        const auto file = PathInfo::coreAddInDirectory() / "Korvane" / "Texts" / language / (name + ".json");
        for (const JSONRef& text : readJSONFile(file).children()) {
            if (text.isString())
                table.emplace(text.name(), text.asIString());
        }
        return table;
    }
};

Tables& tables() {
    // The object is never destroyed, so texts can still be looked up while static objects are
    // being destroyed. A system language such as "de_DE" is cut to "de".
    static auto& instance = *new Tables{{}, QLocale::system().name().left(2).toStdString(), {}};
    return instance;
}

}  // namespace

IString StringTable::getLocalizedString(const HString& table, const HString& key, const HString& otherwise) {
    std::lock_guard lock(tables().mutex);
    const auto& texts = tables().table(table);
    const auto found = texts.find(key);
    // The text is copied into the result while the lock is still held.
    return found != texts.end() ? found->second : ToIString(otherwise);
}

void StringTable::language(const HString& language) {
    std::lock_guard lock(tables().mutex);
    tables().language = language;
    // The loaded tables belong to the former language; the next lookup reads them anew.
    tables().texts.clear();
}

HString StringTable::language() {
    std::lock_guard lock(tables().mutex);
    return tables().language;
}

}  // namespace Ks
