#pragma once

#include "Platform/Data/Cloud/CopySummary.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

class QVBoxLayout;

namespace Ku {

/// Lists the drawings of a design that is being copied, and asks whether to copy them too.
class QTDrawingListDialog : public QTFrameWindow {
public:
    enum Result { include = 0, skip = 1, cancel = 2 };

    /// The summary must already contain the drawings.
    QTDrawingListDialog(const Ks::CloudBrowser::CopySummary& summary, bool isHistoricCopy,
                        const Ks::IString& designName);

    bool isDoNotShowAgainChecked() const { return m_doNotShowAgain; }
    /// Closing the dialog means its default answer. The user can still cancel in the picker that follows.
    void reject() override { done(m_canInclude ? include : skip); }

    // For a replay: the first function presses a button, the second one fires a `QtDialogEvent` that
    // describes the dialog.
    void autoButtonClick(const QString& objectName) const;
    void fetchDialogDetails() const;

private:
    void _addDrawingList(QVBoxLayout* column);
    void _addButtonLayout(QVBoxLayout* column);
    void reportSkipped() const;

    const Ks::CloudBrowser::CopySummary m_summary;
    const bool m_isHistoricCopy, m_tooMany, m_canInclude;
    bool m_doNotShowAgain = false;
    QString m_relatedDrawingsText;
    /// The text and the tooltip of each row.
    std::vector<std::pair<QString, QString>> m_rows;
};

}  // namespace Ku
