#include "UI/Client/Layout/PanelWindow.h"

#include "Platform/Base/StringTable.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/ClientText.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Toolbars/CommandWatch.h"
#include "UI/Client/Windows/Shortcuts.h"

#include <QtGui/QKeyEvent>
#include <QtGui/QPainter>
#include <QtGui/QWindow>
#include <QtWidgets/QAbstractButton>
#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QStyle>
#include <QtWidgets/QToolButton>

namespace Ku {

namespace {

QToolButton* titleButton(const char* icon, const QString& text, QWidget* parent) {
    auto* button = new QToolButton(parent);
    button->setIcon(Icons::named(icon));
    button->setIconSize(QSize(16, 16));
    button->setToolTip(text);
    button->setAccessibleName(text);
    button->setFocusPolicy(Qt::TabFocus);
    return button;
}

/// The translated title. Layout files have the English one, which is also the key.
QString titleOf(const Area* area) {
    const Ks::HString title = Ks::ToHString(area->parameter(L"Title"));
    return Ks::toQString(Ks::StringTable::getLocalizedString("KuCommands", title, title));
}

/// The name of a folded panel at the edge of the window. A click opens the panel.
class PanelStrip : public QAbstractButton {
public:
    explicit PanelStrip(QWidget* parent) : QAbstractButton(parent) {
        setObjectName("panelStrip");
        setAttribute(Qt::WA_Hover);
        setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Expanding);
        QFont bold = font();
        bold.setWeight(QFont::DemiBold);
        setFont(bold);
    }
    QSize sizeHint() const override {
        return {PanelWindow::stripWidth, 40 + fontMetrics().horizontalAdvance(text())};
    }

private:
    void paintEvent(QPaintEvent*) override {
        const Theme& theme = *Theme::get();
        constexpr int width = PanelWindow::stripWidth;
        QPainter painter(this);
        painter.fillRect(rect(), theme.color(underMouse() ? "hover" : "surface"));
        if (hasFocus()) {
            painter.setPen(QPen(theme.color("accent"), 2));
            painter.drawRect(rect().adjusted(1, 1, -1, -1));
        }
        const bool isRight = mapTo(window(), QPoint()).x() > window()->width() / 2;
        QIcon(isRight ? ":/veltra/styles/arrow-left.svg" : ":/veltra/styles/arrow-right.svg")
            .paint(&painter, QRect((width - 16) / 2, 8, 16, 16));
        painter.translate(width / 2.0, 32);
        painter.rotate(90);
        painter.setPen(theme.color("text"));
        painter.drawText(QRect(0, -width / 2, height() - 32, width), Qt::AlignLeft | Qt::AlignVCenter,
                         text());
    }
};

}  // namespace

PanelWindow::PanelWindow(Area* area, QWidget* parent)
    : QDockWidget(parent),
      area_(area),
      title_(new QWidget(this)),
      text_(new QLabel(title_)),
      strip_(new PanelStrip(this)),
      contents_(new QFrame(this)) {
    setObjectName(QString::fromStdString(area->name()->name()));
    setAllowedAreas(Qt::LeftDockWidgetArea | Qt::RightDockWidgetArea | Qt::BottomDockWidgetArea);
    area->widget(this);
    title_->setObjectName("panelTitle");
    text_->setObjectName("panelTitleText");
    auto* row = new QHBoxLayout(title_);
    row->setContentsMargins(12, 4, 4, 4);
    row->setSpacing(0);
    row->addWidget(text_, 1);
    auto* const foldButton = titleButton("fold", clientText("FoldPanel", "Fold the panel"), title_);
    foldButton_ = foldButton;
    row->addWidget(foldButton);
    connect(foldButton, &QToolButton::clicked, this,
            [this] { area_->collapsed() ? LayoutWindow::open(area_) : area_->collapsed(true); });
    strip_->hide();
    strip_->setToolTip(clientText("OpenPanel", "Open the panel"));
    connect(strip_, &QAbstractButton::clicked, this, [this] { LayoutWindow::open(area_); });
    if (area->closable()) {
        auto* const closeButton = titleButton("close", clientText("HidePanel", "Hide the panel"), title_);
        row->addWidget(closeButton);
        connect(closeButton, &QToolButton::clicked, this, &QWidget::close);
    }
    setTitleBarWidget(title_);
    // Lets `fold` set the largest size. Otherwise Qt would keep a folded panel as narrow as its title.
    layout()->setSizeConstraint(QLayout::SetMinimumSize);
    contents_->setObjectName("panelContents");
    (new QVBoxLayout(contents_))->setContentsMargins(0, 0, 0, 0);
    setWidget(contents_);
}

/// Also false when another window has taken the contents, as for pages of which there is only one.
bool PanelWindow::hasContents() const {
    return contents_->layout()->count() > 0;
}

bool PanelWindow::isTabbed() const {
    const auto* const window = qobject_cast<QMainWindow*>(parentWidget());
    return window && std::ranges::any_of(window->tabifiedDockWidgets(const_cast<PanelWindow*>(this)),
                                         [](const QDockWidget* other) { return !other->isHidden(); });
}

void PanelWindow::makeContents() {
    for (Area* child : area_->children()) {
        if (QWidget* const made = AreaContents::make(child, contents_)) {
            contents_->layout()->addWidget(made);
            return made->show();
        }
    }
}

void PanelWindow::enter() {
    for (QWidget* widget : contents_->findChildren<QWidget*>()) {
        const bool isEntry = widget->focusPolicy() & Qt::TabFocus || widget->focusProxy() ||
                             widget->inherits("QWebEngineView");
        if (isEntry && widget->isVisible() && widget->isEnabled())
            return widget->setFocus(Qt::TabFocusReason);
    }
}

void PanelWindow::follow() {
    const QString title = titleOf(area_);
    setWindowTitle(title);
    // A dot shows that a folded panel has news.
    const bool hasNews = area_->collapsed() && area_->parameter(L"Badge") == L"true";
    text_->setText(hasNews ? title + " \u25CF" : title);
    strip_->setText(text_->text());
    foldButton_->setVisible(!isTabbed());
    // The contents are made when the panel is shown for the first time.
    if (area_->visible() && !hasContents())
        makeContents();
    // A panel without contents stays hidden, for example if its feature isn't installed.
    setVisible(area_->visible() && hasContents() && (!isFloating() || parentWidget()->isVisible()));
}

void PanelWindow::showEvent(QShowEvent* event) {
    // Only floating panels need a border.
    for (QWidget* part : {title_, static_cast<QWidget*>(contents_)}) {
        if (part->property("floating").toBool() == isFloating())
            continue;
        part->setProperty("floating", isFloating());
        part->style()->unpolish(part);
        part->style()->polish(part);
    }
    const int border = isFloating() ? 1 : 0;
    contents_->layout()->setContentsMargins(border, 0, border, border);
    if (isFloating() && windowHandle())
        windowHandle()->setTransientParent(parentWidget()->window()->windowHandle());
    QDockWidget::showEvent(event);
}

void PanelWindow::closeEvent(QCloseEvent* event) {
    // Ignored, since the panel is hidden together with its area. `closable` is checked, because the keyboard
    // also closes windows that have no button for it.
    event->ignore();
    auto* const window = qobject_cast<LayoutWindow*>(parentWidget());
    if (window && area_->closable())
        window->closePanel(this);
}

bool PanelWindow::event(QEvent* event) {
    const auto* const key =
        event->type() == QEvent::ShortcutOverride ? static_cast<const QKeyEvent*>(event) : nullptr;
    // Letters select entries of lists in the panel. In the design they would run commands.
    if (!key || key->text().isEmpty() || !key->text()[0].isPrint() ||
        key->modifiers() & ~(Qt::ShiftModifier | Qt::KeypadModifier) || Shortcuts::isDesignFocused())
        return QDockWidget::event(event);
    event->accept();
    return true;
}

void PanelWindow::passOn(QKeyEvent* event) {
    event->ignore();
    if (isFloating())
        QCoreApplication::sendEvent(parentWidget()->window(), event);
}

int PanelWindow::titleHeight() const {
    return title_->sizeHint().height();
}

void PanelWindow::fold(bool isSideFolded) {
    const bool folded = area_->collapsed(), asStrip = folded && isSideFolded;
    QWidget* const bar = asStrip ? static_cast<QWidget*>(strip_) : title_;
    if (titleBarWidget() != bar) {
        titleBarWidget()->hide();
        setFeatures(features().setFlag(DockWidgetVerticalTitleBar, asStrip));
        setTitleBarWidget(bar);
        bar->show();
    }
    // Hidden contents would have a largest width of 0, and make all panels at their side as narrow as a
    // title.
    const auto policy = folded ? QSizePolicy::Ignored : QSizePolicy::Preferred;
    QSizePolicy contentsPolicy(policy, policy);
    contentsPolicy.setRetainSizeWhenHidden(folded);
    contents_->setSizePolicy(contentsPolicy);
    // Updates the toolbars, whose buttons show which panels are open.
    if (contents_->isHidden() != folded)
        CommandWatch::get()->touch();
    contents_->setVisible(!folded);
    const int height = titleHeight();
    const bool asTitle = folded && !asStrip;
    // When only the title is visible, Qt might make the panel 0 pixels high, so its height is set.
    setMinimumSize(asStrip ? strip_->sizeHint() : QSize(leastWidth, asTitle ? height : 0));
    setMaximumSize(asStrip ? stripWidth : QWIDGETSIZE_MAX, asTitle ? height : QWIDGETSIZE_MAX);
}

}  // namespace Ku
