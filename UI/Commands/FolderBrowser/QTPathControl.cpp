/*
 * Draws a path as a row of clickable names with chevrons between them, and shortens the middle
 * when space runs out. setPathWithProject() turns folders into names, and setPathLabels() measures
 * them into allItems. Each paint calls elide(), which derives shownItems and hiddenPathText for
 * the current width. The mouse handlers test against shownItems, so they follow what was last
 * painted. An item keeps its index in the full list of labels, and that index is what
 * pathItemClicked() sends.
 */
#include "UI/Commands/FolderBrowser/QTPathControl.h"

#include "Platform/Data/Cloud/Browser.h"

#include <QtGui/QMouseEvent>
#include <QtGui/QPainter>
#include <QtSvg/QSvgRenderer>
#include <QtWidgets/QToolTip>

namespace Ku {

using namespace Ks::CloudBrowser;

namespace {

/// The space on each side of a separator, in pixels.
constexpr int gap = 6;

QPixmap chevron() {
    QSvgRenderer drawing(QByteArray(
        R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 12 24"><path fill="#6c6c6c" fill-rule="nonzero" )"
        R"(d="M3.101,24l-2.936,-2.416l7.801,-9.459l-7.866,-9.645l2.95,-2.4l8.85,10.852l-0.007,2.408)"
        R"(c-2.931,3.554 -5.861,7.107 -8.792,10.66l0,0Z"/></svg>)"));
    QImage image(5, 10, QImage::Format_ARGB32);
    // A new QImage has undefined pixels, so it must be cleared before the drawing is rendered onto
    // it.
    image.fill(Qt::transparent);
    QPainter painter(&image);
    drawing.render(&painter);
    painter.end();
    return QPixmap::fromImage(image);
}

}  // namespace

QTPathControl::QTPathControl(QWidget* parent) : QFrame(parent), separatorPixmap(chevron()) {
    setContentsMargins(0, 0, 0, 0);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    setFixedHeight(36);
    // Without tracking, move events arrive only while a button is held, and the tooltip for hidden
    // names wouldn't appear on hover.
    setMouseTracking(true);
}

// A height below 1 keeps the current height.
void QTPathControl::setAppearance(const QColor& background, const QColor& text, const QColor& border,
                                  int borderWidth, int textMargin, int height) {
    backgroundColor = background;
    textColor = text;
    borderColor = border;
    this->borderWidth = borderWidth;
    this->textMargin = textMargin;
    if (height >= 1)
        setFixedHeight(height);
}

void QTPathControl::setPathLabels(const QStringList& labels) {
    const QFontMetrics metrics = fontMetrics();
    allItems.clear();
    const int last = int(labels.size()) - 1;
    for (int i = 0; i <= last; ++i) {
        // The outer ends get no gap. For three labels of 40 pixels each, the widths are 46, 52 and
        // 46; a single label stays at 40.
        const int before = i == 0 ? 0 : gap, after = i == last ? 0 : gap;
        allItems.push_back({labels[i], before + metrics.horizontalAdvance(labels[i]) + after, before, i});
    }
    if (ellipsisItem.text.isEmpty())
        ellipsisItem = {"...", metrics.horizontalAdvance("...") + 2 * gap, gap, -1};
    // The accessible name holds the full path, even when the painted one is shortened.
    setAccessibleName(labels.join(" > "));
    update();
}

QStringList QTPathControl::labels() const {
    QStringList labels;
    for (const PathItem& item : allItems)
        labels += item.text;
    return labels;
}

// An id that isn't empty is remembered, and later calls with an empty one reuse it. Unless samples
// is set, the first folder is shown under its project's name, or its own display name if the
// project isn't found. If no id is known at all, the first folder gets no label.
void QTPathControl::setPathWithProject(const Folders& path, const Ks::HString& projectId, bool samples) {
    if (!projectId.empty())
        pathProjectId = projectId;
    QStringList labels;
    for (const auto& folder : path) {
        if (samples || folder != path.front()) {
            labels += QString::fromStdString(samples ? folder->displayName() : folder->name());
            continue;
        }
        if (pathProjectId.empty())
            pathProjectId = Browser::get()->getLastUsedProjectId();
        if (pathProjectId.empty())
            continue;
        std::shared_ptr<Group> project;
        Browser::get()->getGroupById(pathProjectId, project);
        labels += QString::fromStdString(project ? project->name() : folder->displayName());
    }
    setPathLabels(labels);
}

int QTPathControl::separatorWidth() const {
    return int(separatorPixmap.width() / separatorPixmap.devicePixelRatio());
}

int QTPathControl::totalWidth() const {
    // The empty case is separate because size() is unsigned, and subtracting 1 from 0 would wrap.
    int width = shownItems.empty() ? 0 : int(shownItems.size() - 1) * separatorWidth();
    for (const PathItem& item : shownItems)
        width += item.width;
    return width;
}

// Starts from allItems each time, so hidden names return when the widget grows. The first and last
// names always stay, and paths of one or two names are never shortened. For A > B > C > D > E, the
// ellipsis first replaces B, then also C, then D, until the rest fits. Its index moves along from
// 1 to 3, so a click on it leads to the deepest hidden folder.
void QTPathControl::elide() {
    const int room = frameRect().width() - 2 * textMargin;
    hiddenPathText.clear();
    shownItems = allItems;
    if (totalWidth() <= room || shownItems.size() < 3)
        return;
    hiddenPathText = shownItems[1].text;
    shownItems[1] = ellipsisItem;
    shownItems[1].index = 1;
    // With at least four items, item 2 is never the last one, so it can be removed.
    while (totalWidth() > room && shownItems.size() >= 4) {
        shownItems[1].index = shownItems[2].index;
        hiddenPathText += " > " + shownItems[2].text;
        shownItems.erase(shownItems.begin() + 2);
    }
}

void QTPathControl::paintEvent(QPaintEvent*) {
    elide();
    const QRect frame = frameRect();
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(textColor);
    painter.setFont(font());
    painter.fillRect(frame, backgroundColor);
    // Set after the background is filled, so a disabled control dims its content but keeps a solid
    // background.
    painter.setOpacity(isEnabled() ? 1 : 0.5);

    int left = textMargin;
    const qreal half = separatorPixmap.height() / separatorPixmap.devicePixelRatio() / 2;
    for (std::size_t i = 0; i < shownItems.size(); ++i) {
        const PathItem& item = shownItems[i];
        // The rectangle is much wider than the item, so the text isn't clipped to the measured
        // width.
        painter.drawText(QRect(left + item.textOffset, 0, 4000, frame.height()),
                         Qt::AlignLeft | Qt::AlignVCenter | Qt::TextSingleLine, item.text);
        left += item.width;
        if (i + 1 == shownItems.size())
            break;
        painter.drawPixmap(left, int(frame.height() * 0.5 - int(half) + 1), separatorPixmap);
        left += separatorWidth();
    }

    // If the path is still too long, its end fades out.
    if (textMargin > borderWidth && left > frame.width() - textMargin) {
        // With a width of 200 and a textMargin of 8, the fade starts at 175 and hides the text
        // completely from about the middle of the strip. The border is drawn later, so the fade
        // doesn't cover it.
        const QRect end(QPoint(frame.width() - 2 * std::max(textMargin, 2 * gap) - 1, 0),
                        QPoint(frame.width() - borderWidth, frame.height()));
        QLinearGradient fade(end.topLeft(), QPoint(frame.width(), 0));
        fade.setColorAt(0, Qt::transparent);
        fade.setColorAt(0.5, backgroundColor);
        fade.setColorAt(1, backgroundColor);
        painter.fillRect(end, fade);
    }
    if (borderWidth > 0) {
        // A pen is centred on its line, so half its width is needed to keep the border inside the
        // frame.
        const qreal inset = borderWidth * 0.5;
        painter.setPen(QPen(borderColor, borderWidth));
        painter.drawRoundedRect(QRectF(frame).adjusted(inset, inset, -inset, -inset - 1), 2, 2);
    }
}

// Returns the item under the point and its left edge, or null over a separator or outside the
// items. Use left only if the result isn't null, as it may be unset otherwise.
const QTPathControl::PathItem* QTPathControl::itemAt(const QPoint& point, int& left) const {
    if (!frameRect().contains(point))
        return nullptr;
    left = textMargin;
    for (const PathItem& item : shownItems) {
        if (point.x() >= left && point.x() <= left + item.width)
            return &item;
        left += item.width + separatorWidth();
    }
    return nullptr;
}

void QTPathControl::mousePressEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton)
        pressed = true;
}

void QTPathControl::mouseReleaseEvent(QMouseEvent* event) {
    // The exchange clears the flag even if the control is disabled, so a press counts for one
    // release at most. The item under the release decides, not the one under the press.
    if (event->button() != Qt::LeftButton || !std::exchange(pressed, false) || !isEnabled())
        return;
    int left;
    if (const PathItem* item = itemAt(event->position().toPoint(), left); item && item->index >= 0)
        Q_EMIT pathItemClicked(item->index);
}

void QTPathControl::mouseMoveEvent(QMouseEvent* event) {
    int left;
    // hiddenPathText must be tested first: it has text only after elide() has put the ellipsis at
    // position 1, so shownItems[1] exists.
    if (hiddenPathText.isEmpty() || itemAt(event->position().toPoint(), left) != &shownItems[1])
        return;
    const QRect place(left, 0, shownItems[1].width, frameRect().height());
    // The rectangle limits the tooltip to the ellipsis, and Qt hides it once the pointer leaves
    // that area.
    QToolTip::showText(mapToGlobal(QPoint(left, place.center().y())), "<qt>" + hiddenPathText.toHtmlEscaped(),
                       this, place);
}

}  // namespace Ku
