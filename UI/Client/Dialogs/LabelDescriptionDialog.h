#pragma once

#include "Platform/Base/Text.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

#include <map>

class QCheckBox;
class QLineEdit;
class QListWidget;
class QPlainTextEdit;

namespace Ks {
class Document;
}

namespace Ku {

/// Asks for a description of the next version and whether it is a milestone. The functions return false when
/// the user cancels the save.
class LabelDescriptionDialog : public QTFrameWindow {
    Q_OBJECT
public:
    /// `message` is shown above the question and may be empty. `description` has the text to begin with and
    /// gets the entered one, which may be empty. `defaultDescription` is only a hint in the empty field.
    static bool getDescriptionForLabel(Ks::IString& description, const Ks::IString& defaultDescription,
                                       const Ks::IString& message);
    /// `milestoneDocuments` gets the `lineageId` of all designs that are saved together and can become
    /// milestones, and whether each of them does. With `asLatest`, an earlier version is saved as the latest
    /// one.
    static bool getDescriptionAndMilestoneForLabel(Ks::Document* document, Ks::IString& description,
                                                   Ks::IString& milestoneName, bool& isMilestone,
                                                   bool& isDefaultNameUsed,
                                                   std::map<Ks::IString, bool>& milestoneDocuments,
                                                   const Ks::IString& defaultDescription,
                                                   const Ks::IString& message, bool asLatest);

private:
    LabelDescriptionDialog(const Ks::IString& title, const Ks::IString& description,
                           const Ks::IString& placeholder, const Ks::IString& message);
    void addMilestone(Ks::Document* document, bool asLatest);
    Ks::IString description() const;
    QWidget* getQWidget() override;

    QPlainTextEdit* description_;
    QCheckBox* milestone_ = nullptr;
    QLineEdit* milestoneName_ = nullptr;
    QListWidget* documents_ = nullptr;
};

}  // namespace Ku
