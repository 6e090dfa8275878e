/*
 * Renders the pages of the manual and keeps the way the user took through them. Clicked links, the
 * selected entry of the contents and the search phrase all become addresses that pass through
 * go(), which hands foreign ones to the system and appends the others to history_. The last entry
 * of history_ is the page on view, and showCurrent() renders it, so the history must not be empty
 * by then. ManualText converts the Markdown, restyles its blocks and fits the pictures, and
 * repeats this from its stored text when the UI is refreshed.
 */
#include "UI/Commands/Help/ManualWindow.h"

#include "Platform/Base/OS.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Styles/ToolbarFramework.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Support/Localized.h"

#include <QtGui/QImageReader>
#include <QtGui/QScreen>
#include <QtGui/QTextBlock>
#include <QtWidgets/QApplication>
#include <QtWidgets/QGridLayout>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QListWidget>
#include <QtWidgets/QScrollBar>
#include <QtWidgets/QToolButton>

namespace Ku::Commands {

namespace {

/// Sets the spacing and the theme's colours, which Markdown doesn't define.
void dress(const QTextBlock& block) {
    const Theme& theme = *Theme::get();
    QTextCursor cursor(block);
    QTextBlockFormat spacing = block.blockFormat();
    const int heading = spacing.headingLevel();
    const bool isCode = spacing.hasProperty(QTextFormat::BlockCodeFence);
    spacing.setTopMargin(heading == 2 ? 16 : 0);
    // Each line of a code block is a text block of its own, so a margin here would pull the lines
    // apart.
    spacing.setBottomMargin(isCode ? 0 : block.textList() ? 4 : 8);
    spacing.setLineHeight(125, QTextBlockFormat::ProportionalHeight);
    cursor.setBlockFormat(spacing);
    for (const QTextLayout::FormatRange& range : block.textFormats()) {
        QTextCharFormat look = range.format;
        // Must be tested before the heading becomes an anchor below, or section headings would get
        // the colour of links.
        if (look.isAnchor())
            look.setForeground(theme.color("accent"));
        // Makes the heading a target, since search results link to its section.
        if (heading == 2) {
            look.setAnchor(true);
            look.setAnchorNames({block.text()});
        }
        // Markdown headings bring a relative size, which would compete with the size in pixels.
        look.clearProperty(QTextFormat::FontSizeAdjustment);
        look.clearProperty(QTextFormat::FontPointSize);
        look.setProperty(QTextFormat::FontPixelSize,
                         heading == 1 ? 20 : theme.size(heading ? "title-size" : "text-size"));
        // Ranges count from the start of their block: in a block at position 120, a range with
        // start 4 and length 6 selects 124 to 130.
        cursor.setPosition(block.position() + range.start);
        cursor.setPosition(block.position() + range.start + range.length, QTextCursor::KeepAnchor);
        cursor.setCharFormat(look);
    }
}

}  // namespace

ManualText::ManualText(std::function<void(const QUrl&)> follow, QWidget* parent) : QTextBrowser(parent) {
    // Otherwise QTextBrowser would load the target itself and bypass the history of the window.
    setOpenLinks(false);
    setProperty("look", "page");
    setSearchPaths({Ks::toQString(Manual::folder().string())});
    document()->setIndentWidth(20);
    // resolved() completes a relative link with the base address of the manual and leaves an
    // absolute one as it is, so the receiver can tell them apart by the host.
    connect(this, &QTextBrowser::anchorClicked, this,
            [follow = std::move(follow)](const QUrl& link) { follow(Manual::addressOf({}).resolved(link)); });
    using ToolbarFramework::Utility::UIRefreshNotifier;
    // The colours and sizes are stored in the document, so a new theme shows only after the text
    // is rendered again.
    connect(UIRefreshNotifier::get(), &UIRefreshNotifier::uiRefreshed, this, [this] { markdown(text_); });
}

void ManualText::markdown(const QString& text) {
    text_ = text;
    document()->setMarkdown(text, {QTextDocument::MarkdownDialectCommonMark | QTextDocument::MarkdownNoHTML});
    // Joins the changes of all blocks into one edit, so that the document isn't laid out again
    // after each of them.
    QTextCursor changes(document());
    changes.beginEditBlock();
    for (QTextBlock block = document()->begin(); block.isValid(); block = block.next())
        dress(block);
    changes.endEditBlock();
    fitPictures();
    moveCursor(QTextCursor::Start);
}

void ManualText::resizeEvent(QResizeEvent* event) {
    QTextBrowser::resizeEvent(event);
    fitPictures();
}

/// Reduces pictures that are wider than the text.
void ManualText::fitPictures() {
    // The width of the scroll bar is always subtracted, since it may appear or disappear when the pictures
    // change their height.
    const double room =
        width() - verticalScrollBar()->sizeHint().width() - 2 * (frameWidth() + document()->documentMargin());
    for (QTextBlock block = document()->begin(); block.isValid(); block = block.next()) {
        for (const QTextLayout::FormatRange& range : block.textFormats()) {
            if (!range.format.isImageFormat())
                continue;
            QTextImageFormat picture = range.format.toImageFormat();
            const QString file = Ks::toQString((Manual::folder() / picture.name().toStdString()).string());
            // Takes the natural width from the file and not from the current format, so that a
            // reduced picture can grow again with the window. A picture of 1200 pixels gets 600 if
            // that is the room, and 1200 if there is room for 1400. Qt derives the height from the
            // width.
            picture.setWidth(std::min<double>(room, QImageReader(file).size().width()));
            QTextCursor cursor(block);
            cursor.setPosition(block.position() + range.start);
            cursor.setPosition(block.position() + range.start + range.length, QTextCursor::KeepAnchor);
            cursor.setCharFormat(picture);
        }
    }
}

void ManualWindow::showPage(const QUrl& address) {
    // The window deletes itself when it is closed. The QPointer then becomes null, and the next
    // call creates a new window.
    static QPointer<ManualWindow> window;
    // While a modal dialog is open, the user can only use its child windows, so the manual becomes one. If
    // the dialog itself belongs to the manual's window, that window can't be deleted and a second one is
    // opened.
    QWidget* const modal = DialogScript::get()->question();
    if (window && window->findChildren<QWidget*>().contains(modal))
        window = nullptr;
    else if (window && modal && window->parentWidget() != modal)
        delete window;
    if (!window)
        window = new ManualWindow(modal ? modal : Utility::UI::topLevelWidget());
    // Has to come before takeFocus(), which reads the last entry of the history.
    window->go(address);
    window->takeFocus();
    window->show();
    window->raise();
    window->activateWindow();
}

ManualWindow::ManualWindow(QWidget* parent)
    : QDialog(parent),
      back_(new QToolButton(this)),
      search_(new QLineEdit(this)),
      contents_(new QListWidget(this)),
      page_(new ManualText([this](const QUrl& address) { go(address); }, this)) {
    setObjectName("manualWindow");
    setWindowTitle(localizedQString("ManualTitle", "Veltra Help"));
    setAttribute(Qt::WA_DeleteOnClose);
    resize(QSize(900, 640).boundedTo(screen()->availableSize() - QSize(40, 60)));

    back_->setObjectName("manualBack");
    back_->setIcon(Icons::named("Previous"));
    back_->setIconSize({22, 22});
    back_->setToolTip(localizedQString("ManualBack", "Back"));
    back_->setAccessibleName(back_->toolTip());
    back_->setShortcut(QKeySequence::Back);
    // The button is enabled only with two or more entries, so one is left to show after the
    // removal.
    connect(back_, &QToolButton::clicked, this, [this] {
        history_.pop_back();
        showCurrent();
    });

    search_->setObjectName("manualSearch");
    search_->setPlaceholderText(localizedQString("search default text", "Search Help"));
    search_->setAccessibleName(search_->placeholderText());
    search_->addAction(Icons::named("search"), QLineEdit::LeadingPosition);
    connect(search_, &QLineEdit::returnPressed, this, [this] { go(Manual::searchAddress(search_->text())); });

    contents_->setObjectName("manualContents");
    contents_->setAccessibleName(localizedQString("ManualContents", "Contents"));
    contents_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // showCurrent() finds an entry by its title, so the titles must differ from each other.
    for (const Manual::Topic* topic : manual_.contents()) {
        auto* const item = new QListWidgetItem(topic->title, contents_);
        item->setData(Qt::UserRole, topic->id);
        item->setSizeHint({0, 24});
    }
    connect(contents_, &QListWidget::itemSelectionChanged, this, [this] {
        for (const QListWidgetItem* item : contents_->selectedItems())
            go(Manual::addressOf(item->data(Qt::UserRole).toString()));
    });

    page_->setObjectName("manualPage");
    page_->document()->setDocumentMargin(24);

    auto* const side = new QWidget(this);
    side->setFixedWidth(260);
    auto* const grid = new QGridLayout(side);
    grid->setContentsMargins(12, 12, 12, 12);
    grid->addWidget(back_, 0, 0);
    grid->addWidget(search_, 0, 1);
    grid->addWidget(contents_, 1, 0, 1, 2);
    auto* const row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(0);
    row->addWidget(side);
    row->addWidget(page_, 1);
}

/// Focuses the search field on the start page, and the text on other pages.
void ManualWindow::takeFocus() {
    const Manual::Topic* const topic = manual_.topicAt(history_.back());
    topic && topic->id == "index" ? search_->setFocus() : page_->setFocus();
}

void ManualWindow::go(const QUrl& address) {
    if (address.host() != Manual::host) {
        Ks::OS::platformShellOpen(address.toString(QUrl::FullyEncoded).toStdWString());
        return;
    }
    // Opening the address on view again adds no entry, so Back doesn't lead to the same address.
    // The page is still rendered anew and scrolled to its section.
    if (history_.empty() || history_.back() != address)
        history_.push_back(address);
    showCurrent();
}

void ManualWindow::showCurrent() {
    page_->markdown(manual_.page(history_.back()));
    // Works only after the page is rendered, since dress() creates the anchors. Their names are
    // the plain heading texts, hence the decoded fragment. An empty one leaves the page at its
    // start.
    page_->scrollToAnchor(history_.back().fragment(QUrl::FullyDecoded));
    back_->setEnabled(history_.size() > 1);
    const Manual::Topic* const topic = manual_.topicAt(history_.back());
    // Without the blocker, selecting the entry would call go() with the bare address of the topic,
    // which could add an entry to the history and lose the section.
    const QSignalBlocker quiet(contents_);
    contents_->clearSelection();
    if (const auto items = contents_->findItems(topic ? topic->title : QString(), Qt::MatchExactly);
        !items.isEmpty())
        contents_->setCurrentItem(items.first());
}

}  // namespace Ku::Commands
