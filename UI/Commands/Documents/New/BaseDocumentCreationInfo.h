#pragma once

#include "Platform/Base/OptionGroups.h"

#include <QtCore/QVariantMap>

class QWidget;

namespace Ks {
class Document;
class ImageSetResource;
}  // namespace Ks

namespace Ku {

class AssetSession;
class CommandContext;

/// A kind of design that New can create, such as a part or an assembly. DesignKinds.cpp creates the kinds,
/// and NewDocumentHandler owns them.
class BaseDocumentCreationInfo {
public:
    virtual ~BaseDocumentCreationInfo() = default;

    /// A positive number. Kinds are offered in the order of their ids.
    int getId() const { return id_; }
    const Ks::IString& getTitle() const { return title_; }
    /// The large picture, and a small one for its corner. Both may be null.
    Ks::ImageSetResource* getIconResource() const { return iconResource_; }
    Ks::ImageSetResource* getSubIconResource() const { return subIconResource_; }
    bool preselected() const { return preselected_; }
    void setPreselected(bool value) { preselected_ = value; }
    /// Whether the user wants New to propose this kind from now on.
    bool saveAsPreferences() const { return saveAsPreferences_; }
    void saveAsPreferences(bool value) { saveAsPreferences_ = value; }

    virtual bool enabled() const { return true; }
    /// Returns the reason why this kind can't be chosen.
    virtual Ks::IString getDisabledTooltip() const { return {}; }
    /// Reads the user's preferences for this kind. `NewDocumentHandler::infos` calls it each time.
    virtual void initialise() = 0;
    virtual Ks::IString getAssetType() const = 0;
    /// The command that creates such a design, and the arguments that it needs.
    virtual Ks::IString getCommandId() const = 0;
    virtual void setCommandArguments(CommandContext& context) = 0;

    /// Creates the settings that are shown beside the list while this kind is selected. The caller owns the
    /// widget.
    virtual QWidget* createRightPanelWidget(QWidget* parent) = 0;
    virtual void updateFromPanelSettings(const QVariantMap& settings) = 0;
    /// Stores the user's preferences for this kind when he has chosen it for a new design.
    virtual void onSelected() = 0;
    /// Does the same when he has chosen it for the design that the program creates at its start.
    virtual void updatePreferences() const {}
    /// Converts a new design to this kind. Returns false if that isn't possible and another design has to be
    /// created.
    virtual bool updateDocument(const Ks::Document*, AssetSession*) const { return true; }

protected:
    BaseDocumentCreationInfo(int id, Ks::IString title) : id_(id), title_(std::move(title)) {}

    Ks::ImageSetResource* iconResource_ = nullptr;
    Ks::ImageSetResource* subIconResource_ = nullptr;

private:
    const int id_;
    const Ks::IString title_;
    bool saveAsPreferences_ = false;
    bool preselected_ = false;
};

}  // namespace Ku
