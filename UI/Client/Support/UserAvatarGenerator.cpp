/*
 * Turns people into small round PNG pictures with their initials. `generateAvatars` first makes a
 * list of `Avatar` descriptions, and `pictureOf` then draws each one or takes it from a cache in
 * memory. The generator type decides how a picture is handed out: as a `data:` address for the
 * data panel, or as the path of a file for tabs.
 */
#include "UI/Client/Support/UserAvatarGenerator.h"

#include "Platform/Base/Files.h"
#include "UI/Client/Styles/Theme.h"

#include <QtCore/QBuffer>
#include <QtCore/QCryptographicHash>
#include <QtCore/QHash>
#include <QtGui/QPainter>

namespace Ku {

namespace {

struct Avatar {
    QString text;
    const char* color = "quiet";
    bool ringed = false;
    qreal opacity = 1;
};

Avatar avatarOf(const Ks::CloudBrowser::User& user) {
    static constexpr const char* colors[] = {"accent", "good", "error", "quiet"};
    // The checksum of the id picks the colour, so it doesn't change with the display name. A
    // checksum of 10 gives 10 % 4 = 2, which is "error".
    return {Ks::toQString(Ks::CloudBrowser::User::calc_initials(user.displayName())),
            colors[qChecksum(QByteArray::fromStdString(user.id())) % std::size(colors)]};
}

QByteArray draw(const Avatar& avatar) {
    constexpr int size = 48;
    const Theme& theme = *Theme::get();
    QImage image(size, size, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setOpacity(avatar.opacity);
    painter.setPen(avatar.ringed ? QPen(theme.color("warning"), 4) : QPen(Qt::NoPen));
    painter.setBrush(theme.color(avatar.color));
    // Half of the 4 pixel wide pen lies outside the outline. With a margin of 2, the ellipse is 44
    // pixels wide, and the ring ends exactly at the edge of the 48 pixels.
    const int margin = avatar.ringed ? 2 : 0;
    painter.drawEllipse(image.rect().adjusted(margin, margin, -margin, -margin));
    QFont font;
    font.setPixelSize(22);
    font.setWeight(QFont::DemiBold);
    painter.setFont(font);
    painter.setPen(theme.color("accent-text"));
    painter.drawText(image.rect(), Qt::AlignCenter, avatar.text);
    painter.end();
    QBuffer png;
    image.save(&png, "PNG");
    return png.data();
}

/// The picture of a person. It is drawn once for light and once for dark themes.
QByteArray pictureOf(const Avatar& avatar) {
    static QHash<QString, QByteArray> pictures;
    // The key holds all that `draw` depends on, including the theme. A field added to `Avatar` has
    // to be added here too, or different avatars would share a picture.
    QByteArray& picture = pictures[QString("%1 %2 %3 %4 %5")
                                       .arg(avatar.text, avatar.color)
                                       .arg(avatar.ringed)
                                       .arg(avatar.opacity)
                                       .arg(Theme::get()->isDark())];
    if (picture.isEmpty())
        picture = draw(avatar);
    return picture;
}

/// Stores a picture and returns its path. The file name is the hash of the content, so it is written only
/// once, or again when it is damaged.
Ks::HString asFile(const QByteArray& png) {
    // A picture drawn in other colours has other bytes and so another name. Paths that were
    // returned earlier keep their content.
    const QByteArray name = QCryptographicHash::hash(png, QCryptographicHash::Sha1).toHex() + ".png";
    const auto file = Ks::PathInfo::cloudCacheDirectory() / "Avatars" / name.toStdString();
    if (Ks::FileUtil::readTextFile(file) != png.toStdString())
        Ks::FileUtil::writeFile(file, png.toStdString());
    return file.string();
}

}  // namespace

// Positions in the result don't match those in `people`: null users are skipped, and a ring adds a
// second picture.
std::vector<Ks::HString> UserAvatarGenerator::generateAvatars(const std::vector<Person>& people) const {
    std::vector<Avatar> avatars;
    for (const auto& [user, state] : people) {
        if (!user)
            continue;
        Avatar avatar = avatarOf(*user);
        avatar.ringed = state == Ks::CollaboratorState::reserved;
        avatars.push_back(avatar);
        avatar.opacity = 0.45;
        // The pale copy is left out for an inactive tab, so that the size of the list is the
        // number of people there. Three people then give one disc with "3".
        if (avatar.ringed && type_ != GeneratorType::inactiveTab)
            avatars.push_back(avatar);
    }
    if (type_ == GeneratorType::inactiveTab && avatars.size() > 1)
        avatars = {Avatar{QString::number(avatars.size())}};

    std::vector<Ks::HString> pictures;
    for (const Avatar& avatar : avatars) {
        const QByteArray png = pictureOf(avatar);
        pictures.push_back(type_ == GeneratorType::dataPanel
                               ? "data:image/png;base64," + png.toBase64().toStdString()
                               : asFile(png));
    }
    return pictures;
}

std::vector<Ks::HString> UserAvatarGenerator::generateAvatars(
    const std::vector<std::shared_ptr<Ks::CloudBrowser::User>>& users) const {
    std::vector<Person> people;
    for (const auto& user : users)
        people.emplace_back(user, Ks::CollaboratorState::inUse);
    return generateAvatars(people);
}

}  // namespace Ku
