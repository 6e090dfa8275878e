/*
 * Lays out and fills the rows of a version list: a thumbnail at the left and, beside it, the
 * title, author, date and description. The constructor fixes the arrangement once, according to
 * whether milestones are enabled. setItem then replaces all texts, the tooltip, the picture and
 * the flag, so that nothing of an earlier record stays in a row. It passes the picture to
 * thumbnailDidLoad, which can also be called alone when an image arrives later.
 */
#include "UI/Commands/Collaboration/Versions/QTChooseVersionCell.h"

#include "Platform/Data/Cloud/Milestones.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/VersionTexts.h"

#include <QtWidgets/QBoxLayout>

namespace Ku::Commands {

namespace MilestoneCloudUtil = Ks::CloudBrowser::MilestoneCloudUtil;

QString relativeDateText(const QDateTime& time, const QDateTime& now) {
    const qint64 days = time.daysTo(now);
    // Counts changes of the calendar date, not spans of 24 hours: 23:50 seen at 00:10 is already
    // one day ago and gets a date.
    if (days == 0)
        return QLocale().toString(time.time(), QLocale::ShortFormat);
    // The C locale keeps the month names English, whereas the time above follows the user's
    // locale. After 364 days the text is still like "Mar 3"; from 365 on it has the year.
    return QLocale::c().toString(time.date(), days >= 365 ? "M/d/yyyy" : "MMM d");
}

QTChooseVersionCell::QTChooseVersionCell() : QtWidgetsListViewCell(identifier) {
    for (QLabel* label : {titleLabel_, authorLabel_, dateLabel_}) {
        label->setTextFormat(Qt::PlainText);
        label->setMinimumWidth(16);
    }
    titleLabel_->setObjectName("versionTitle");
    authorLabel_->setProperty("look", "caption");
    dateLabel_->setProperty("look", "caption");
    dateLabel_->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    // The layout leaves one pixel free at the bottom, so 74 + 1 gives the row height of 75.
    thumbnailLabel_->setFixedSize(rowHeight - 1, rowHeight - 1);
    thumbnailLabel_->setAlignment(Qt::AlignCenter);
    // Resizing can change the elision without a new record. The "<p>" makes the tooltip rich text,
    // which Qt wraps, and therefore the description has to be escaped.
    connect(descriptionLabel_, &QLabelMultilineAutoElided::elisionChanged, this, [this](bool elided) {
        setToolTip(elided ? "<p>" + descriptionLabel_->text().toHtmlEscaped() : QString());
    });

    auto* const whole = new QHBoxLayout(this);
    whole->setContentsMargins(0, 0, 0, 1);
    whole->setSpacing(0);
    whole->addWidget(thumbnailLabel_);
    auto* const texts = new QVBoxLayout;
    texts->setContentsMargins(5, 5, 5, 5);
    texts->setSpacing(2);
    whole->addLayout(texts, 1);
    auto* const first = new QHBoxLayout;
    auto* const last = new QHBoxLayout;
    first->setSpacing(5);
    first->addWidget(titleLabel_, 1);
    texts->addLayout(first);
    last->addWidget(descriptionLabel_, 1);
    if (MilestoneCloudUtil::enabled()) {
        titleLabel_->setStyleSheet("font-weight: 600;");
        texts->addWidget(authorLabel_);
        last->addWidget(flagLabel_ = new QLabel, 0, Qt::AlignRight | Qt::AlignBottom);
    } else {
        first->addWidget(authorLabel_);
    }
    first->addWidget(dateLabel_);
    // Joining the layouts makes the cell the parent of the labels that were created without one,
    // so it also deletes them.
    texts->addLayout(last, 1);
}

void QTChooseVersionCell::setItem(const VersionRecord& record, const QImage& thumbnail) {
    // Where milestones are called "Version 3", other saves are called "Change 4".
    const QString word =
        MilestoneCloudUtil::enabled()
            ? Ks::toQString(worded("lclzVersionOfChooseVersionInput", "Version", "Change")) + ' '
            : "v";
    const QString title =
        record.milestoneKind ? Ks::toQString(record.name) : word + QString::number(record.versionNumber);
    titleLabel_->setFullText(title);
    setAccessibleName(title);
    authorLabel_->setFullText("by " + Ks::toQString(record.authorName));
    dateLabel_->setFullText(relativeDateText(QDateTime::fromMSecsSinceEpoch(record.createdTime)));
    descriptionLabel_->setText(Ks::toQString(record.description).simplified());
    // The signal alone isn't enough: if the old and the new description are both elided, the state
    // doesn't change but the text does.
    setToolTip(descriptionLabel_->isElided() ? "<p>" + descriptionLabel_->text().toHtmlEscaped() : QString());
    thumbnailDidLoad(thumbnail);
    if (!flagLabel_)
        return;
    flagLabel_->setVisible(record.milestoneKind != VersionRecord::none);
    flagLabel_->setPixmap(Icons::of(record.milestoneKind == VersionRecord::revision
                                        ? Resources::RevisionMilestoneFlag()
                                        : Resources::MilestoneFlag())
                              .pixmap(16));
}

void QTChooseVersionCell::thumbnailDidLoad(const QImage& thumbnail) {
    // A null image clears the old picture. Others keep their proportions: 200 x 100 becomes 74 x
    // 37, centered in the square.
    thumbnailLabel_->setPixmap(
        thumbnail.isNull() ? QPixmap()
                           : QPixmap::fromImage(thumbnail.scaled(thumbnailLabel_->size(), Qt::KeepAspectRatio,
                                                                 Qt::SmoothTransformation)));
}

QTChooseVersionLoadMoreCell::QTChooseVersionLoadMoreCell() : QtWidgetsListViewCell(identifier) {
    label_->setFullText(localizedQString("lclzLoadMoreInChooseVersionDialog", "Load more"));
    (new QVBoxLayout(this))->addWidget(label_);
}

}  // namespace Ku::Commands
