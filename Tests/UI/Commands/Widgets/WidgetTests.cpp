/*
 * Checks where a tooltip bubble appears and that it is deleted after closing, and how a label
 * shortens its text to the room it has.
 */
#include "Tests/Support/TestSupport.h"
#include "UI/Commands/Widgets/QLabelAutoElided.h"
#include "UI/Commands/Widgets/QTCustomToolTip.h"

#include <QtCore/QPointer>

using namespace Ku;

TEST(CustomToolTip, PointsAtItsAnchorAndGoesWhenClosed) {
    struct Case {
        int side;
        float ratio;
        QPoint corner;  // of the bubble, relative to the anchor; -1 as y stands for minus its height
    };
    constexpr int width = 100, margin = 9;
    // With the anchor at 300, 300, the first bubble begins at 291, 300. The second has ratio 1, so
    // it begins at x = 300 - 100 - 9 = 191 and ends at the anchor's height.
    for (const Case& each : {Case{QTCustomToolTip::top, 0, {-margin, 0}},
                             Case{QTCustomToolTip::bottom, 1, {-width - margin, -1}},
                             Case{QTCustomToolTip::left, 0, {0, -margin}}}) {
        auto* const content = new QTCustomToolTipContent(QColor(10, 200, 5), width);
        // The color 10, 200, 5 is 0a, c8, 05 in hexadecimal.
        EXPECT_TRUE(content->styleSheet().contains("background-color:#0ac805"));
        // QPointer becomes null when the tooltip is deleted, which the wait at the end of the loop
        // relies on.
        const QPointer<QTCustomToolTip> tip = new QTCustomToolTip(content);
        tip->showAt({300, 300}, each.side, each.ratio, 0);
        const QPoint away = each.corner.y() == -1 ? QPoint(each.corner.x(), -tip->height()) : each.corner;
        EXPECT_EQ(tip->pos(), QPoint(300, 300) + away) << each.side;
        Tests::waitUntil([&] { return tip->isVisible(); });
        tip->close();
        Tests::waitUntil([&] { return !tip; });
    }
}

TEST(ElidedLabel, ShowsAsMuchAsThereIsRoomFor) {
    QLabelAutoElided label(nullptr);
    label.setFullText("A long name of a design");
    const QSize whole = label.sizeHint();
    label.resize(whole.width() / 2, whole.height());
    label.show();
    EXPECT_TRUE(label.text().endsWith(u'…')) << label.text().toStdString();
    // One pixel more than the whole text needs brings it back, so the label must keep the full
    // text while it shows the short one.
    label.resize(whole.width() + 1, whole.height());
    EXPECT_EQ(label.text(), "A long name of a design");

    QPixmap picture(7, 5);
    label.setPixmap(picture);
    label.resize(3, 3);
    EXPECT_FALSE(label.pixmap(Qt::ReturnByValue).isNull());
    EXPECT_EQ(imageSetResourcePath(nullptr), "");
}
