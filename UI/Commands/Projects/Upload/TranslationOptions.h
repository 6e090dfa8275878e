#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Json.h"

#include <map>

namespace Ku {

class CommandContext;

/// The options for the translation of a file. They are stored with the version that the translation creates.
/// Those of the type `source` tell how to read the file, such as its unit, and those of the type `target`
/// what the new design gets, such as a design history.
class TranslationOptions {
public:
    enum OptionType { source = 0, target = 1, other = 2 };

    /// If the key has been added before, its first value is kept.
    void addOption(OptionType type, const Ks::HString& key, const Ks::HString& value) {
        groups_[type].emplace(key, value);
    }

    Ks::HString getOptionsAsJsonString() const {
        constexpr const char* names[] = {"sourceOptions", "targetOptions", "otherOptions"};
        const Ks::JSONNode json;
        for (const auto& [type, options] : groups_) {
            for (const auto& [key, value] : options)
                json[names[type]][key] = value;
        }
        return json.stringify();
    }

private:
    std::map<OptionType, std::map<Ks::HString, Ks::HString>> groups_;
};

/// Fired on the user-interface thread before Upload runs `CyclonFileImportCommand`. Add-ins may add options.
struct TranslationOptionsEvent : Ks::Event {
    TranslationOptionsEvent(CommandContext* context, TranslationOptions* options)
        : commandContext(context), translationOptions(options) {}
    CommandContext* commandContext;
    TranslationOptions* translationOptions;
};

class TranslationOptionsEventSite : public Ks::EventSite {
public:
    virtual void onBeforeImport(TranslationOptionsEvent&) {}
};

class TranslationOptionsEventSource : public Ks::EventSource<TranslationOptionsEventSite> {
public:
    static TranslationOptionsEventSource* get();
    void fireBeforeImport(TranslationOptionsEvent& event) {
        fire(&TranslationOptionsEventSite::onBeforeImport, event);
    }
};

}  // namespace Ku
