/*
 * Checks the size of pictures and writes them to files, with messages for users on failure. A
 * picture is first encoded in memory, so a failed encoding leaves the file as it was.
 */
#include "Platform/Scene/ImageFile.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/StringTable.h"

#include <QtCore/QBuffer>
#include <QtGui/QImageWriter>
#include <QtGui/QPainter>

namespace Ks::Scene {

namespace {

QString text(const char* key, const char* english) {
    return toQString(StringTable::getLocalizedString("KsScene", key, english));
}

// Keeps the resolution, which a new image would not take over by itself.
QImage onWhite(const QImage& image) {
    QImage flat(image.size(), QImage::Format_RGB32);
    flat.setDotsPerMeterX(image.dotsPerMeterX());
    flat.setDotsPerMeterY(image.dotsPerMeterY());
    flat.fill(Qt::white);
    // The painter is a temporary, so it has ended its work on `flat` before the image is returned.
    QPainter(&flat).drawImage(0, 0, image);
    return flat;
}

}  // namespace

Status checkImageSize(int width, int height) {
    if (std::min(width, height) >= 1 && std::max(width, height) <= largestImageSide)
        return {};
    // The numbers fill %1 to %3 in the order of the calls, so a translation may move the places
    // but has to keep their numbers.
    return StatusCode::makeError(
        text("ImageSize", "An image of %1 x %2 pixels can't be made. Choose sides from 1 to %3 pixels.")
            .arg(width)
            .arg(height)
            .arg(largestImageSide)
            .toStdWString());
}

Status writeImage(const QImage& image, const std::filesystem::path& file, QByteArray format) {
    // "Plan.JPG" gives "jpg": `mid(1)` drops the point.
    if (format.isEmpty())
        format = QByteArray::fromStdString(file.extension().string()).mid(1).toLower();
    const bool isJpeg = format.startsWith("jp");
    QBuffer bytes;
    QImageWriter writer(&bytes, format);
    if (isJpeg)
        writer.setQuality(92);
    if (format.startsWith("tif"))
        writer.setCompression(1);  // LZW
    if (writer.write(isJpeg && image.hasAlphaChannel() ? onWhite(image) : image))
        return FileUtil::writeFile(file, std::string_view(bytes.data().data(), std::size_t(bytes.size())));
    return StatusCode::makeError(text("ImageNotWritten", "The image %1 could not be written: %2")
                                     .arg(toQString(file.string()), writer.errorString())
                                     .toStdWString());
}

}  // namespace Ks::Scene
