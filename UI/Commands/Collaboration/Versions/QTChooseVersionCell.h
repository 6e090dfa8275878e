#pragma once

#include "Platform/Data/Cloud/XRefDocFacade.h"
#include "UI/Commands/Widgets/QtWidgetsListView.h"

#include <QtCore/QDateTime>

namespace Ku::Commands {

using VersionRecord = Ks::Comp::XRefDocFacade::xRefDocVersionData;

/// Returns "14:05" for today, "Mar 3" within a year, and otherwise "3/3/2024".
QString relativeDateText(const QDateTime& time, const QDateTime& now = QDateTime::currentDateTime());

/// A row of the list from which the user chooses a version or a milestone.
class QTChooseVersionCell : public QtWidgetsListViewCell {
public:
    static constexpr const char* identifier = "cell1Identifier";
    static constexpr int rowHeight = 75;

    QTChooseVersionCell();
    void setItem(const VersionRecord& record, const QImage& thumbnail);
    void thumbnailDidLoad(const QImage& thumbnail);

private:
    QLabel* const thumbnailLabel_ = new QLabel;
    QLabelAutoElided* const titleLabel_ = new QLabelAutoElided(this);
    QLabelAutoElided* const authorLabel_ = new QLabelAutoElided(this);
    QLabelAutoElided* const dateLabel_ = new QLabelAutoElided(this);
    QLabelMultilineAutoElided* const descriptionLabel_ = new QLabelMultilineAutoElided;
    /// Null if milestones are turned off.
    QLabel* flagLabel_ = nullptr;
};

/// The last row, which loads more versions.
class QTChooseVersionLoadMoreCell : public QtWidgetsListViewCell {
public:
    static constexpr const char* identifier = "loadMoreIdentifier";
    static constexpr int rowHeight = 44;

    QTChooseVersionLoadMoreCell();
    void setLoading(bool loading) { label_->setLoading(loading); }
    bool isSelectable() const override { return false; }

private:
    QLabelLoading* const label_ = new QLabelLoading;
};

}  // namespace Ku::Commands
