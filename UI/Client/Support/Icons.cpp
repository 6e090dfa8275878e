#include "UI/Client/Support/Icons.h"

#include "Platform/Base/Resource.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Styles/Theme.h"

#include <QtGui/QIconEngine>
#include <QtGui/QPainter>
#include <QtSvg/QSvgRenderer>

namespace Ku::Icons {

namespace {

/// Draws a vector picture whose ink is black or the dark grey of the icon theme, with the theme's text colour
/// for ink.
class InkEngine : public QIconEngine {
public:
    explicit InkEngine(QByteArray svg) : svg_(std::move(svg)) {}

    void paint(QPainter* painter, const QRect& rect, QIcon::Mode mode, QIcon::State) override {
        const QColor ink = Theme::get()->color(mode == QIcon::Disabled ? "disabled" : "text");
        if (ink != ink_ || !renderer_) {
            QByteArray svg = svg_;
            for (const char* dark : {"#232629", "#000000", "currentColor", "#31363b", "#4d4d4d"})
                svg.replace(dark, ink.name().toLatin1());
            renderer_ = std::make_unique<QSvgRenderer>(svg);
            ink_ = ink;
        }
        painter->save();
        if (mode == QIcon::Disabled)
            painter->setOpacity(0.6);
        QSizeF size = renderer_->defaultSize();
        size.scale(rect.size(), Qt::KeepAspectRatio);
        const QPointF corner(rect.x() + (rect.width() - size.width()) / 2,
                             rect.y() + (rect.height() - size.height()) / 2);
        renderer_->render(painter, QRectF(corner, size));
        painter->restore();
    }
    QPixmap pixmap(const QSize& size, QIcon::Mode mode, QIcon::State state) override {
        if (size.isEmpty())
            return {};
        QPixmap pixmap(size);
        pixmap.fill(Qt::transparent);
        QPainter painter(&pixmap);
        paint(&painter, QRect(QPoint(), size), mode, state);
        return pixmap;
    }
    QIconEngine* clone() const override { return new InkEngine(svg_); }

private:
    const QByteArray svg_;
    QColor ink_;
    std::unique_ptr<QSvgRenderer> renderer_;
};

}  // namespace

QIcon named(std::string_view name) {
    QFile file(":/veltra/icons/" + QString::fromUtf8(name.data(), qsizetype(name.size())) + ".svg");
    if (file.open(QIODevice::ReadOnly))
        return QIcon(new InkEngine(file.readAll()));
    return name.empty() ? QIcon() : of(ClientCommands::Resources::picture(Ks::ToIString(Ks::HString(name))));
}

QIcon of(const Ks::ImageSetResource* images) {
    if (!images)
        return {};
    // Toolbars ask for all their pictures whenever the state of a command changes.
    static auto& drawings = *new std::map<std::filesystem::path, QIcon>;
    if (const auto known = drawings.find(images->localPath()); known != drawings.end())
        return known->second;
    const Ks::ImageResource* image = images->image(24);
    if (!image->exists())
        return {};
    if (image->localPath().extension() == ".svg")
        return drawings[images->localPath()] =
                   QIcon(new InkEngine(QByteArray::fromStdString(image->asHString())));
    return images->icon(Theme::get()->isDark() ? Ks::ImageSetResource::typeDark
                                               : Ks::ImageSetResource::typeNormal);
}

QIcon fromFile(const QString& path) {
    QFile file(path);
    return path.endsWith(".svg") && file.open(QIODevice::ReadOnly) ? QIcon(new InkEngine(file.readAll()))
                                                                   : QIcon(path);
}

}  // namespace Ku::Icons
