#pragma once

#include "Platform/Data/Cloud/CopySummary.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

class QVBoxLayout;

namespace Ku {

/// Lists the drawings of a design that is copied, and asks whether they come along.
class QTDrawingListDialog : public QTFrameWindow {
public:
    enum Result { include = 0, skip = 1, cancel = 2 };

    /// The summary has found the drawings.
    QTDrawingListDialog(const Ks::CloudBrowser::CopySummary& summary, bool isHistoricCopy,
                        const Ks::IString& designName);

    bool isDoNotShowAgainChecked() const { return m_doNotShowAgain; }
    /// Closing it goes on with what it proposes; the picker that follows can still be cancelled.
    void reject() override { done(m_canInclude ? include : skip); }

    // For transcripts that are being replayed.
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
    /// Text and tooltip.
    std::vector<std::pair<QString, QString>> m_rows;
};

}  // namespace Ku
