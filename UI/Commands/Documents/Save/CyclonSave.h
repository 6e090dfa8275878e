#pragma once

#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Commands/Documents/Save/DocumentUtils.h"

namespace Ku::Commands {

/// Base class of Save and Save As. Both refuse to run if they need the list of projects and it isn't
/// available.
class CyclonSaveCmdDefBase : public CommandDefinition, private Ks::CloudBrowser::BrowserEventSite {
protected:
    CyclonSaveCmdDefBase(Info* info, bool saveAs);
    ~CyclonSaveCmdDefBase() override;
    bool onIsApplicable(const CommandContext* context) const override;
    bool onIsVisible(const CommandContext* context) const override;
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;

private:
    /// Whether the save needs the list of projects. Online, the next version of a design that is already in a
    /// project can be saved without this list, even if the project belongs to another team.
    bool needsProjects(const CommandContext* context) const;
    /// Decides whether to refuse the save, since there are no projects. `message` then tells why.
    static void doOnCreateCommandCommon(bool& refuse, Ks::IString& message);
    void onFileAllowedActionsUpdated(Ks::CloudBrowser::BrowserFileEvent&) override;

    const bool saveAs_;
    static bool offlineRefusalShown_, syncNoticeShown_;
};

/// Saves a design in a project as its next version. If the design was never saved, the user chooses a place
/// first.
class CyclonSaveCmdDef : public CyclonSaveCmdDefBase {
public:
    CyclonSaveCmdDef() : CyclonSaveCmdDefBase(info(), false) {}
    static Info* info();

protected:
    static bool isApplicable(const CommandContext* context);
    bool onIsApplicable(const CommandContext* context) const override;
    bool onIsEIPSupported() const override { return false; }
};

/// Saves a design as a new one.
class CyclonSaveAsCmdDef : public CyclonSaveCmdDefBase {
public:
    CyclonSaveAsCmdDef() : CyclonSaveCmdDefBase(info(), true) {}
    static Info* info();
    /// Whether the design is an unchanged sample with components. Save As isn't available for it, since the
    /// data panel can copy it together with its components.
    static bool isCopiedInstead(Ks::Document* document);

protected:
    static bool isApplicable(const CommandContext* context);
    bool onIsApplicable(const CommandContext* context) const override;
    bool onIsEIPSupported() const override { return false; }
};

class CyclonSaveCmd : public Command {
public:
    using Command::Command;
    /// Returns false, after telling the user why, when Save As isn't possible for this design, for example
    /// because it contains designs of other teams. `replaces` says that the new design replaces a component,
    /// which an archive can't do.
    static bool canSaveAs(Ks::Document* document, Ks::Status& status, bool replaces = false);
    /// Save As also saves the components that were edited in place. If there are any with unsaved changes,
    /// asks the user whether to continue.
    static bool maySaveComponents(Ks::Document* document);

protected:
    void onExecute(Ks::Status& status) override;
    void onEnd(ETerminationReason reason) override;
    /// A running command such as Move is paused. It ends when the file is written, or goes on if the save is
    /// cancelled.
    EStackingBehavior onStackingBehavior() const override { return pausesOthers; }
    void onPrepareAnalyticsReport(Ks::Analytics::Report& report, ETerminationReason reason) override;

private:
    using SaveKind = Utils::DocumentUtils::SaveKind;

    bool isSaveAs() const { return kind_ == SaveKind::asNewItem; }
    /// The name of the kind in usage data.
    Ks::IString operation() const;
    Ks::Document* documentToSave(Ks::Status& status);
    void save(Ks::Document* document, Ks::Status& status);
    void saveLocally(Ks::Document* document, const Ks::IString& file, Ks::Status& status) const;
    bool takeLabel(Ks::Document* document, Ks::Status& status) const;
    bool saveToProject(Ks::Document* document, Ks::Status& status);
    void explainCancel(Ks::Status& status) const;
    void record(const Ks::Document* document, bool isNew);

    Ks::IString sourceDocType_, targetDocType_;
    SaveKind kind_ = SaveKind::nextVersion;
    /// The design, after it was saved in a project; otherwise null.
    Ks::PassiveRef<Ks::Document> saved_;
};

}  // namespace Ku::Commands
