#pragma once

#include "UI/Commands/Documents/New/BaseDocumentCreationInfo.h"

#include <memory>
#include <vector>

namespace Ku {

/// The kinds of design that New can make, and the user's choice among them.
class NewDocumentHandler {
public:
    using Infos = std::vector<std::unique_ptr<BaseDocumentCreationInfo>>;

    static NewDocumentHandler* getInstance();

    void addNewDocCreationInfoObject(std::unique_ptr<BaseDocumentCreationInfo> info);
    void setNewDocCreationInfoObjects(Infos&& infos);
    /// All kinds, brought up to date, in the order of their ids. Kept until others are set.
    std::vector<BaseDocumentCreationInfo*> infos() const;
    BaseDocumentCreationInfo* info(int id) const;

    /// Prepares a command that makes the default kind without a question.
    void setDefaultDocumentCreationArguments(CommandContext& context, Ks::IString& commandId) const;
    /// Asks the user. False: nothing was chosen.
    bool setDocumentCreationArguments(CommandContext& context, Ks::IString& commandId) const;

    /// After a design was made without a question, the user may be offered the choice once.
    void setShouldShowNonModalPrompt(bool value) { shouldShowNonModalPrompt_ = value; }
    void showNonModalPromptIfNeeded();

private:
    static bool applyToNewDesign(BaseDocumentCreationInfo* info, const Ks::IString& assetType);

    Infos infos_;
    bool shouldShowNonModalPrompt_ = false;
};

}  // namespace Ku
