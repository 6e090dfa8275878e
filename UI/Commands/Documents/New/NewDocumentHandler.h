#pragma once

#include "UI/Commands/Documents/New/BaseDocumentCreationInfo.h"

#include <memory>
#include <vector>

namespace Ku {

/// The kinds of design that New can create, and the user's choice among them.
class NewDocumentHandler {
public:
    static NewDocumentHandler* getInstance();

    void addNewDocCreationInfoObject(std::unique_ptr<BaseDocumentCreationInfo> info);
    /// Returns all kinds, sorted by their ids, after each has read the user's preferences.
    std::vector<BaseDocumentCreationInfo*> infos() const;
    BaseDocumentCreationInfo* info(int id) const;

    /// Prepares the command that creates the default kind without asking the user.
    void setDefaultDocumentCreationArguments(CommandContext& context, Ks::IString& commandId) const;
    /// Asks the user for the kind. Returns false when he has chosen none.
    bool setDocumentCreationArguments(CommandContext& context, Ks::IString& commandId) const;

    /// Whether to offer the choice of the kind once, after a design was created without asking.
    void setShouldShowNonModalPrompt(bool value) { shouldShowNonModalPrompt_ = value; }
    void showNonModalPromptIfNeeded();

private:
    static void applyToNewDesign(BaseDocumentCreationInfo* info, const Ks::IString& assetType);

    std::vector<std::unique_ptr<BaseDocumentCreationInfo>> infos_;
    bool shouldShowNonModalPrompt_ = false;
};

}  // namespace Ku
