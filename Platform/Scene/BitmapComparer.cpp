/*
 * Compares two image files pixel by pixel, looks for each unequal pixel in a small window of the
 * other image, and saves a copy of the second image with the remaining differences in red.
 */
#include "Platform/Scene/BitmapComparer.h"

#include <QtGui/QImage>

namespace Ks::Scene {

namespace {

QImage read(const std::filesystem::path& file) {
    return QImage(QString::fromStdString(file.string())).convertToFormat(QImage::Format_ARGB32_Premultiplied);
}

int distance(QRgb a, QRgb b) {
    return std::max({std::abs(qRed(a) - qRed(b)), std::abs(qGreen(a) - qGreen(b)),
                     std::abs(qBlue(a) - qBlue(b)), std::abs(qAlpha(a) - qAlpha(b))});
}

}  // namespace

int IBitmapComparer::diff(const std::filesystem::path& first, const std::filesystem::path& second,
                          const std::filesystem::path& diffImage) const {
    const QImage one = read(first), other = read(second);
    // A null second image has size 0 by 0 and so fails the comparison of sizes; only the first
    // needs a test of its own.
    if (one.isNull() || one.size() != other.size())
        return -1;
    const auto isNear = [this](QRgb color, const QImage& image, int x, int y) {
        const QRect around = QRect(x, y, 1, 1).adjusted(-reachX_, -reachY_, reachX_, reachY_) & image.rect();
        for (int row = around.top(); row <= around.bottom(); ++row) {
            for (int column = around.left(); column <= around.right(); ++column) {
                if (distance(color, image.pixel(column, row)) <= colorTolerance_)
                    return true;
            }
        }
        return false;
    };
    QImage marked = other;
    int count = 0;
    for (int y = 0; y < one.height(); ++y) {
        for (int x = 0; x < one.width(); ++x) {
            const QRgb a = one.pixel(x, y), b = other.pixel(x, y);
            // Both directions count. A black dot in a white first image finds no partner in an
            // all-white second one, although the white pixel there finds one beside the dot.
            if (a == b || (isNear(a, other, x, y) && isNear(b, one, x, y)))
                continue;
            marked.setPixel(x, y, qRgb(255, 0, 0));
            ++count;
        }
    }
    if (count > 0)
        marked.save(QString::fromStdString(diffImage.string()));
    return count;
}

}  // namespace Ks::Scene
