/*
 * Turns a table of three kinds of design into objects that New can offer, and keeps the user's
 * preferred kind in the general options. An initializer registers one `DesignKind` for each row.
 * The settings travel between a kind and its `KindPanel` as a `QVariantMap`: `settings` fills the
 * panel, and `updateFromPanelSettings` takes the values back. From there they go into the
 * arguments of the New command or, through `updateDocument`, into a document that exists already.
 */
#include "Platform/Base/Utility.h"
#include "Platform/Data/Documents/DesignExperience.h"
#include "UI/Client/Dialogs/Preference.h"
#include "UI/Client/Framework/CommandContext.h"
#include "UI/Commands/Documents/New/BaseRightPanelWidget.h"
#include "UI/Commands/Documents/New/NewDocumentCommand.h"
#include "UI/Commands/Documents/New/NewDocumentHandler.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <QtWidgets/QRadioButton>

namespace Ku::Commands {

namespace {

// Both keys also appear in the JSON that a transcript records for the panel. If one is renamed, a
// replay of an older transcript no longer applies that setting.
constexpr char partTypeKey[] = "partType";
constexpr char preferenceKey[] = "saveAsPreference";
constexpr char sheetMetal[] = "SheetMetal";
constexpr char standard[] = "Standard";

using Options = Ks::GeneralOptionGroup;

/// The texts and the icon of a kind, and whether it has a sheet metal variant.
struct Kind {
    int id;
    Ks::EDocumentStructureType structure;
    const char* key;
    const char* title;
    const char* description;
    bool hasPartTypes;
    Ks::ImageSetResource* (*icon)();
    Options::DocumentTypes preference;
};

// The preference list shows the kinds in this order, while New goes by their ids. Each
// `DesignKind` keeps a reference to its row, so the table has to outlive them.
const Kind kinds[] = {
    {1, Ks::EDocumentStructureType::part, "PartDesign", "Part",
     "One component on its own. Parts are put together in assemblies.", true, &Resources::PartDesign,
     Options::partDesign},
    {2, Ks::EDocumentStructureType::assembly, "AssemblyDesign", "Assembly",
     "Several components that belong together. They may come from other designs.", false,
     &Resources::AssemblyDesign, Options::assemblyDesign},
    {3, Ks::EDocumentStructureType::hybrid, "HybridDesign", "Part and Assembly",
     "Components that are made here, beside others that come from other designs.", false,
     &Resources::HybridDesign, Options::veltraDesign},
};

/// Whether the user prefers this kind. Without a preference, the option has the value `veltraDesign`, so this
/// value only counts if the user has chosen it.
bool isPreferred(const Kind& kind) {
    const auto* const options = Options::get();
    return options->defaultDocumentType() == kind.preference &&
           (kind.preference != Options::veltraDesign || options->defaultDocumentTypeOverriden());
}

void prefer(const Kind* kind) {
    // Null clears the preference. The option then has its neutral value without the mark of a
    // user's choice, so `isPreferred` is false for all three kinds.
    Options::get()->defaultDocumentType(kind ? kind->preference : Options::veltraDesign);
    Options::get()->defaultDocumentTypeOverriden(kind != nullptr);
}

Preference::Editor kindEditor() {
    std::vector<const char*> titles{"No preference"};
    int current = 0;
    for (const Kind& kind : kinds) {
        // The size before the title is added is the index that the title will get. For Assembly
        // the list already holds "No preference" and "Part", so `current` becomes 2.
        current = isPreferred(kind) ? int(titles.size()) : current;
        titles.push_back(kind.title);
    }
    // Entry 0 stands for no preference, which shifts the rows by one: index 2 leads to `kinds[1]`,
    // the assembly.
    return Preference::choice(titles, current,
                              [](int index) { prefer(index > 0 ? &kinds[index - 1] : nullptr); });
}

const Preference preferredKind{Preference::general, "designKind", "Kind of new designs", kindEditor};

class KindPanel : public BaseRightPanelWidget {
public:
    KindPanel(const Kind& kind, QWidget* parent) : BaseRightPanelWidget(parent) {
        // The key finds the translated heading, and the key with a suffix the translated
        // description, as in "PartDesignDescription".
        const Ks::HString key = kind.key;
        setHeading(localizedQString(key.c_str(), kind.title));
        setDescription(localizedQString((key + "Description").c_str(), kind.description));
        if (kind.hasPartTypes) {
            auto* const standardButton =
                new QRadioButton(localizedQString("StandardPart", "Standard part"), this);
            sheetMetal_ = new QRadioButton(localizedQString("SheetMetalPart", "Sheet metal part"), this);
            standardButton->setObjectName("standardPartButton");
            // One of the two types is thus chosen from the start, even if no settings are loaded
            // into the panel.
            standardButton->setChecked(true);
            sheetMetal_->setObjectName("sheetMetalPartButton");
            layout_->addWidget(standardButton);
            layout_->addWidget(sheetMetal_);
        }
        saveAsPreference_ =
            new QCheckBox(localizedQString("PreferDesignKind", "Propose this kind next time"), this);
        saveAsPreference_->setObjectName("saveAsPreference");
        layout_->addWidget(saveAsPreference_);
    }

    QVariantMap getUiData() const override {
        QVariantMap data{{preferenceKey, isSaveAsPreferenceEnabled()}};
        // Kinds without part types leave this key out, and `updateFromPanelSettings` then falls
        // back to the standard type.
        if (sheetMetal_)
            data[partTypeKey] = QString(sheetMetal_->isChecked() ? sheetMetal : standard);
        return data;
    }

    void setUiData(const QVariantMap& data) override {
        setSaveAsPreference(data.value(preferenceKey).toBool());
        if (sheetMetal_)
            sheetMetal_->setChecked(data.value(partTypeKey).toString() == sheetMetal);
    }

    // Defined after `DesignKind`, because the body needs the complete class.
    void loadFromDocumentCreationInfo() override;

private:
    QRadioButton* sheetMetal_ = nullptr;
};

class DesignKind : public BaseDocumentCreationInfo {
public:
    explicit DesignKind(const Kind& kind)
        : BaseDocumentCreationInfo(kind.id, localizedString(kind.key, kind.title)), kind_(kind) {
        iconResource_ = kind.icon();
    }

    void initialise() override {
        // The checkbox state starts again from the stored option, so a tick is forgotten if the
        // user didn't go on to choose the kind. The part type isn't reset here and keeps its last
        // value.
        setPreselected(isPreferred(kind_));
        saveAsPreferences(preselected());
    }
    Ks::IString getAssetType() const override { return Ks::ToIString(Ks::veltraAssetType); }
    Ks::IString getCommandId() const override { return NewDocumentCmdDef::info()->key(); }

    void setCommandArguments(CommandContext& context) override {
        context.addArgument(CommandContext::assetTypeArgumentName(), getAssetType());
        context.addArgument(NewDocumentCmdDef::documentStructureType(), int(kind_.structure));
        context.addArgument(NewDocumentCmdDef::designExperienceDocumentType(), 1);
        // For a sheet metal part the options are {"part":{"type":"SheetMetal"}}. The other kinds
        // send no such argument.
        if (kind_.hasPartTypes) {
            Ks::JSONNode options;
            options["part"]["type"] = partType_;
            context.addArgument(NewDocumentCmdDef::newDocCreationOptions(), options.toIString());
        }
    }

    QWidget* createRightPanelWidget(QWidget* parent) override { return new KindPanel(kind_, parent); }
    void updateFromPanelSettings(const QVariantMap& settings) override {
        saveAsPreferences(settings.value(preferenceKey).toBool());
        partType_ = settings.value(partTypeKey, standard).toString().toStdString();
    }
    QVariantMap settings() const {
        return {{preferenceKey, saveAsPreferences()}, {partTypeKey, QString::fromStdString(partType_)}};
    }

    void onSelected() override { updatePreferences(); }
    void updatePreferences() const override {
        // There are three cases. With the box ticked, this kind becomes the preferred one. Without
        // the tick, the preference is cleared if it was this kind. If another kind is preferred,
        // it stays, so choosing a part once doesn't remove a preference for assemblies.
        if (saveAsPreferences() || isPreferred(kind_))
            prefer(saveAsPreferences() ? &kind_ : nullptr);
    }

    bool updateDocument(const Ks::Document* document, AssetSession*) const override {
        const auto experience = Ks::DesignExperience::create(const_cast<Ks::Document*>(document));
        experience->setDocumentStructureType(kind_.structure);
        // `partType_` stays at the standard type for kinds without part types, so they get the
        // subtype 0. Setting it also replaces a sheet metal subtype that the document had before.
        experience->setSubType(partType_ == sheetMetal ? Ks::DesignExperience::sheetMetal : 0);
        return true;
    }

private:
    const Kind& kind_;
    Ks::HString partType_ = standard;
};

void KindPanel::loadFromDocumentCreationInfo() {
    // The cast gives null if no kind has been set, and the panel then keeps its initial state.
    if (const auto* kind = dynamic_cast<const DesignKind*>(getDocumentCreationInfo()))
        setUiData(kind->settings());
}

const Ks::Initializer addKinds{"Kinds of design", [] {
                                   for (const Kind& kind : kinds)
                                       NewDocumentHandler::getInstance()->addNewDocCreationInfoObject(
                                           std::make_unique<DesignKind>(kind));
                               }};

}  // namespace
}  // namespace Ku::Commands
