/*
 * Makes icons from the program's resources, from image sets of commands and from files. Vector
 * pictures get an engine that colours them when they are drawn, so an icon that a widget holds
 * follows the theme. `named` and `of` share a cache of finished icons, while `fromFile` reads its
 * file at each call.
 */
#include "UI/Client/Support/Icons.h"

#include "Platform/Base/Resource.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Styles/Theme.h"

#include <QtGui/QIconEngine>
#include <QtGui/QPainter>
#include <QtSvg/QSvgRenderer>

namespace Ku::Icons {

namespace {

/// Draws a vector picture in which black, or the dark grey of the icon theme, is replaced by the theme's text
/// colour. The result is cached until the theme changes.
class InkEngine : public QIconEngine {
public:
    explicit InkEngine(QByteArray svg) : svg_(std::move(svg)) {}

    void paint(QPainter* painter, const QRect& rect, QIcon::Mode mode, QIcon::State) override {
        QSvgRenderer& renderer = *look(mode).renderer;
        painter->save();
        // Comes on top of the theme's colour for disabled things, and so also fades parts that
        // keep their own colours.
        if (mode == QIcon::Disabled)
            painter->setOpacity(0.6);
        QSizeF size = renderer.defaultSize();
        // Fits the picture into the rectangle and centres it: one of 24 x 12 in a square of 48 is
        // drawn as 48 x 24, 12 below the top.
        size.scale(rect.size(), Qt::KeepAspectRatio);
        const QPointF corner(rect.x() + (rect.width() - size.width()) / 2,
                             rect.y() + (rect.height() - size.height()) / 2);
        renderer.render(painter, QRectF(corner, size));
        painter->restore();
    }
    QPixmap pixmap(const QSize& size, QIcon::Mode mode, QIcon::State state) override {
        if (size.isEmpty())
            return {};
        // A new entry is null and is drawn below. `paint` calls `look` again, but with the same
        // ink that keeps the entry, so the reference stays valid.
        QPixmap& pixmap = look(mode).drawn[{size.width(), size.height()}];
        if (pixmap.isNull()) {
            pixmap = QPixmap(size);
            pixmap.fill(Qt::transparent);
            QPainter painter(&pixmap);
            paint(&painter, QRect(QPoint(), size), mode, state);
        }
        return pixmap;
    }
    // The copy starts with empty caches and draws its pictures anew.
    QIconEngine* clone() const override { return new InkEngine(svg_); }

private:
    struct Look {
        QColor ink;
        std::unique_ptr<QSvgRenderer> renderer;
        std::map<std::pair<int, int>, QPixmap> drawn;
    };
    Look& look(QIcon::Mode mode) {
        Look& look = mode == QIcon::Disabled ? disabled_ : normal_;
        const QColor ink = Theme::get()->color(mode == QIcon::Disabled ? "disabled" : "text");
        // A new ink discards the renderer and all drawn sizes together. The renderer is checked as
        // well, because a theme without this colour gives an invalid one, equal to the initial
        // `ink`.
        if (ink != look.ink || !look.renderer) {
            QByteArray svg = svg_;
            // Compared as text, with upper and lower case distinct. Other colours in the picture
            // stay.
            for (const char* dark : {"#232629", "#000000", "currentColor", "#31363b", "#4d4d4d"})
                svg.replace(dark, ink.name().toLatin1());
            look = {ink, std::make_unique<QSvgRenderer>(svg), {}};
        }
        return look;
    }

    const QByteArray svg_;
    Look normal_, disabled_;
};

/// The program's own pictures never change, so each is read once for light and once for dark themes. Missing
/// files are searched for again.
QIcon once(const std::filesystem::path& path, const std::function<QIcon()>& read) {
    static auto& icons = *new std::map<std::pair<std::filesystem::path, bool>, QIcon>;
    // Two dark themes share an entry. Vector icons still differ between them, since their engine
    // compares the ink at each drawing.
    QIcon& icon = icons[{path, Theme::get()->isDark()}];
    if (icon.isNull())
        icon = read();
    return icon;
}

}  // namespace

QIcon named(std::string_view name) {
    if (name.empty())
        return {};
    const Ks::HString path = ":/veltra/icons/" + Ks::HString(name) + ".svg";
    const QIcon own = once(path, [&] {
        QFile file(QString::fromStdString(path));
        return file.open(QIODevice::ReadOnly) ? QIcon(new InkEngine(file.readAll())) : QIcon();
    });
    // The program's own picture comes first, then that of the command resources.
    return own.isNull() ? of(ClientCommands::Resources::picture(Ks::ToIString(Ks::HString(name)))) : own;
}

QIcon of(const Ks::ImageSetResource* images) {
    if (!images)
        return {};
    return once(images->localPath(), [&] {
        // The image for size 24 decides for the whole set: if it is a vector picture, it serves
        // all sizes.
        const Ks::ImageResource* const image = images->image(24);
        if (!image->exists())
            return QIcon();
        if (image->localPath().extension() == ".svg")
            return QIcon(new InkEngine(QByteArray::fromStdString(image->asHString())));
        return images->icon(Theme::get()->isDark() ? Ks::ImageSetResource::typeDark
                                                   : Ks::ImageSetResource::typeNormal);
    });
}

// An SVG file that can't be opened is left to `QIcon`, like the other formats.
QIcon fromFile(const QString& path) {
    QFile file(path);
    return path.endsWith(".svg") && file.open(QIODevice::ReadOnly) ? QIcon(new InkEngine(file.readAll()))
                                                                   : QIcon(path);
}

}  // namespace Ku::Icons
