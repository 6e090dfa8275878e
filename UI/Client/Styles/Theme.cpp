/*
 * Reads the chosen theme's values from the program's resources and gives them out as colours,
 * sizes, pictures and CSS. `load` fills the values and `dress` turns them into the application's
 * font, palette and style sheet. When the theme option changes, a watcher runs both again and then
 * tells the widgets that draw themselves. Style collectors enter themselves in a shared list that
 * `dress` reads.
 */
#include "UI/Client/Styles/Theme.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OptionGroups.h"
#include "UI/Client/Styles/IStyleCollector.h"
#include "UI/Client/Styles/QTStyleSheetMgr.h"
#include "UI/Client/Styles/ToolbarFramework.h"

#include <QtGui/QKeyEvent>
#include <QtGui/QPainter>
#include <QtGui/QPalette>
#include <QtSvg/QSvgRenderer>
#include <QtWidgets/QApplication>
#include <QtWidgets/QMenu>
#include <QtWidgets/QStyleFactory>
#include <QtWidgets/QToolTip>

namespace Ku {

namespace {

// A missing file is logged and gives an empty array, so callers go on without its content.
QByteArray content(const QString& name) {
    QFile file(":/veltra/styles/" + name);
    if (!file.open(QIODevice::ReadOnly))
        Ks::appLog(Ks::LogType::error, "Missing style file " + name.toStdString());
    return file.readAll();
}

class ThemeWatcher : public Ks::OptionEventSite {
public:
    explicit ThemeWatcher(std::function<void()> changed) : changed_(std::move(changed)) {
        Ks::OptionEventSource::get()->subscribe(this);
    }
    void optionValueChanged(Ks::OptionEvent& event) override {
        // Events from before the change are skipped, because the callback reads the option anew
        // and needs its new value.
        if (event.timing() != Ks::Event::before &&
            Ks::BootstrapOptionGroup::get()->isThemeOption(event.option()))
            changed_();
    }

private:
    std::function<void()> changed_;
};

std::vector<const IStyleCollector*>& collectors() {
    // Made at first use and never destroyed, so collectors can enter and leave the list even while
    // static objects are built or destroyed.
    static auto& all = *new std::vector<const IStyleCollector*>;
    return all;
}

/// In an open menu, a letter selects the next entry that begins with it.
class MenuLetters : public QObject {
    bool eventFilter(QObject* object, QEvent* event) override {
        auto* const menu = event->type() == QEvent::KeyPress ? qobject_cast<QMenu*>(object) : nullptr;
        const QString letter = menu ? static_cast<QKeyEvent*>(event)->text() : QString();
        if (letter.isEmpty() || !letter[0].isLetterOrNumber())
            return false;
        const QList<QAction*> actions = menu->actions();
        const qsizetype active = actions.indexOf(menu->activeAction());
        for (qsizetype i = 1; i <= actions.size(); ++i) {
            // Starts after the active entry and wraps round. With 5 entries and number 3 active,
            // the order is 4, 0, 1, 2, 3. Without an active entry `active` is -1, and the search
            // begins at 0.
            QAction* const next = actions[(active + i) % actions.size()];
            if (next->isVisible() && next->isEnabled() &&
                next->text().startsWith(letter, Qt::CaseInsensitive)) {
                menu->setActiveAction(next);
                return true;
            }
        }
        // The menu then handles the key itself.
        return false;
    }
};

}  // namespace

// Only the pointer is kept here, since the derived object isn't built yet and `styleSheet` can't
// be called. The rules take effect at the next `dress`.
IStyleCollector::IStyleCollector() {
    collectors().push_back(this);
}

// `dress` would otherwise call a destroyed collector.
IStyleCollector::~IStyleCollector() {
    std::erase(collectors(), this);
}

Theme* Theme::get() {
    static auto* instance = new Theme;
    return instance;
}

Theme::Theme() : names_(content("names.json").toStdString()) {
    load();
    // The order matters: `dress` uses the values that `load` has read, and receivers of the signal
    // find both the new values and the new style sheet. The watcher may keep `this` because the
    // only instance is never deleted.
    static ThemeWatcher watcher([this] {
        load();
        dress();
        Q_EMIT ToolbarFramework::Utility::UIRefreshNotifier::get()->uiRefreshed();
    });
}

void Theme::load() {
    const Ks::IString theme = Ks::BootstrapOptionGroup::get()->theme();
    dark_ = Ks::ThemeUtility::isDark(theme);
    // Replaces all values, so nothing of the former theme remains.
    values_.reset(content(dark_ ? "dark.json" : "light.json").toStdString());
    if (theme != L"loomis-dark-blue")
        return;
    // Contains only the differences to the dark theme.
    const Ks::JSONNode blue(content("dark-blue.json").toStdString());
    for (const auto& value : blue.children())
        values_[value.name()] = value.asHString();
}

QString Theme::text(std::string_view name, const QString& otherwise) const {
    // `names_` can lead a name to another one under which the value is stored. A name without such
    // an entry is looked up as it is.
    const auto value = values_[names_[name].asHString(name)];
    return value.isNumber()   ? QString::number(value.asInt())
           : value.isString() ? QString::fromStdString(value.asHString())
                              : otherwise;
}

// Goes through `text`, so names are translated by `names_` here too. A value that is no colour,
// such as a size, also gives `otherwise`.
QColor Theme::color(std::string_view name, const QColor& otherwise) const {
    const QColor color(text(name));
    return color.isValid() ? color : otherwise;
}

int Theme::size(std::string_view name, int otherwise) const {
    // Looks in `values_` directly, without the translation by `names_` that `text` makes.
    return values_[name].asInt(otherwise);
}

QPixmap Theme::picture(const QString& name, int size) const {
    const qreal ratio = qApp->devicePixelRatio();
    // Drawn in device pixels: size 16 at a ratio of 2 gives 32 x 32 pixels. The ratio is set after
    // painting, and then the picture counts as 16 x 16 again.
    QPixmap picture(QSize(size, size) * ratio);
    picture.fill(Qt::transparent);
    QSvgRenderer renderer(QTStyleSheetMgr::compile(QString::fromUtf8(content(name + ".svg")), name).toUtf8());
    QPainter painter(&picture);
    renderer.render(&painter);
    painter.end();
    picture.setDevicePixelRatio(ratio);
    return picture;
}

Ks::HString Theme::cssVariables() const {
    QString css = ":root {\n    color-scheme: " + QString(dark_ ? "dark" : "light") + ";\n";
    for (const auto& value : values_.children()) {
        const QColor color(QString::fromStdString(value.asHString()));
        // Texts that are no colours are left out. A size of 13 becomes "13px", an opaque colour
        // "#rrggbb". Others need the rgba form, because `name()` drops the alpha value.
        if (!value.isNumber() && !color.isValid())
            continue;
        const QString text = value.isNumber()       ? QString::number(value.asInt()) + "px"
                             : color.alpha() == 255 ? color.name()
                                                    : ToolbarFramework::Utility::toRgbaString(color);
        css += QStringLiteral("    --%1: %2;\n").arg(QString::fromStdString(value.name()), text);
    }
    return (css + "}\n").toStdString();
}

void Theme::apply() {
    QApplication::setStyle(QStyleFactory::create("Fusion"));
    // One filter for all calls: installing the same object again only moves it, so a letter isn't
    // handled twice.
    static auto* const letters = new MenuLetters;
    qApp->installEventFilter(letters);
    dress();
}

void Theme::dress() const {
    // The theme can be loaded, and its option can change, without a widget application to dress.
    if (!qobject_cast<QApplication*>(QCoreApplication::instance()))
        return;
    QFont font({"Inter", "Noto Sans", "DejaVu Sans"});
    font.setPixelSize(size("text-size", 13));
    QApplication::setFont(font);

    static constexpr std::pair<QPalette::ColorRole, const char*> roles[] = {
        {QPalette::Window, "window"},
        {QPalette::WindowText, "text"},
        {QPalette::Base, "surface"},
        {QPalette::AlternateBase, "window"},
        {QPalette::Text, "text"},
        {QPalette::PlaceholderText, "quiet"},
        {QPalette::Button, "raised"},
        {QPalette::ButtonText, "text"},
        {QPalette::BrightText, "error"},
        {QPalette::Highlight, "accent"},
        {QPalette::HighlightedText, "accent-text"},
        {QPalette::Link, "accent"},
        {QPalette::LinkVisited, "accent"},
        {QPalette::ToolTipBase, "raised"},
        {QPalette::ToolTipText, "text"},
        {QPalette::Light, "raised"},
        {QPalette::Midlight, "hover"},
        {QPalette::Mid, "line"},
        {QPalette::Dark, "edge"},
        {QPalette::Shadow, "shadow"},
    };
    QPalette palette;
    for (const auto& [role, name] : roles)
        palette.setColor(role, color(name));
    // Must follow the loop above, which sets each role for all states, the disabled one included.
    for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText})
        palette.setColor(QPalette::Disabled, role, color("disabled"));
    QApplication::setPalette(palette);
    // Tooltips have a palette of their own.
    QToolTip::setPalette(palette);
    QString rules = QString::fromUtf8(content("application.qss") + content("window.qss"));
    // Rules of collectors come last, so they win over the program's own rules of equal weight. A
    // sheet that can't be read adds nothing.
    for (const IStyleCollector* collector : collectors())
        rules += Ks::toQString(Ks::FileUtil::readTextFile(collector->styleSheet()->localPath()).value_or(""));
    // Compiled after joining, so the collectors' sheets can use `designToken` too.
    qApp->setStyleSheet(QTStyleSheetMgr::compile(rules));
}

}  // namespace Ku
