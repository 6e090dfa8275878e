#include "Platform/Base/Geometry.h"

DrGeMatrix3d DrGeMatrix3d::coordSystem(const DrGePoint3d& o, const DrGeVector3d& x, const DrGeVector3d& y,
                                       const DrGeVector3d& z) {
    return {{{x.x, y.x, z.x, o.x}, {x.y, y.y, z.y, o.y}, {x.z, y.z, z.z, o.z}, {0, 0, 0, 1}}};
}

DrGeMatrix3d DrGeMatrix3d::translation(const DrGeVector3d& by) {
    return {{{1, 0, 0, by.x}, {0, 1, 0, by.y}, {0, 0, 1, by.z}, {0, 0, 0, 1}}};
}

DrGeMatrix3d DrGeMatrix3d::scaling(double f, const DrGePoint3d& c) {
    const double rest = 1 - f;
    return {{{f, 0, 0, c.x * rest}, {0, f, 0, c.y * rest}, {0, 0, f, c.z * rest}, {0, 0, 0, 1}}};
}

DrGeMatrix3d DrGeMatrix3d::rotation(double angle, const DrGeVector3d& axis, const DrGePoint3d& centre) {
    if (axis.isZeroLength() || !axis.isFinite() || !std::isfinite(angle))
        return {};
    const auto u = axis.normal();
    const double c = std::cos(angle), s = std::sin(angle);
    const auto turned = [&](const DrGeVector3d& v) {
        return v * c + u.crossProduct(v) * s + u * (u.dotProduct(v) * (1 - c));
    };
    const auto turn = coordSystem(DrGePoint3d::kOrigin, turned(DrGeVector3d::kXAxis),
                                  turned(DrGeVector3d::kYAxis), turned(DrGeVector3d::kZAxis));
    return translation(centre.asVector() - turn * centre.asVector()) * turn;
}

DrGeMatrix3d DrGeMatrix3d::alignCoordSys(const DrGePoint3d& fromOrigin, const DrGeVector3d& fromX,
                                         const DrGeVector3d& fromY, const DrGeVector3d& fromZ,
                                         const DrGePoint3d& toOrigin, const DrGeVector3d& toX,
                                         const DrGeVector3d& toY, const DrGeVector3d& toZ) {
    return coordSystem(toOrigin, toX, toY, toZ) * coordSystem(fromOrigin, fromX, fromY, fromZ).inverse();
}

DrGeMatrix3d DrGeMatrix3d::operator*(const DrGeMatrix3d& b) const {
    DrGeMatrix3d product;
    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 4; ++column) {
            double sum = 0;
            for (int i = 0; i < 4; ++i)
                sum += entry[row][i] * b.entry[i][column];
            product.entry[row][column] = sum;
        }
    return product;
}

DrGePoint3d DrGeMatrix3d::operator*(const DrGePoint3d& p) const {
    return origin() + (*this * p.asVector());
}

DrGeVector3d DrGeMatrix3d::operator*(const DrGeVector3d& v) const {
    return column(0) * v.x + column(1) * v.y + column(2) * v.z;
}

double DrGeMatrix3d::determinant() const {
    return column(0).dotProduct(column(1).crossProduct(column(2)));
}

DrGeMatrix3d DrGeMatrix3d::inverse() const {
    const double size = determinant();
    if (size == 0 || !std::isfinite(1 / size))
        return {};
    const auto a = column(1).crossProduct(column(2)) / size;
    const auto b = column(2).crossProduct(column(0)) / size;
    const auto c = column(0).crossProduct(column(1)) / size;
    const auto o = origin().asVector();
    return {{{a.x, a.y, a.z, -a.dotProduct(o)},
             {b.x, b.y, b.z, -b.dotProduct(o)},
             {c.x, c.y, c.z, -c.dotProduct(o)},
             {0, 0, 0, 1}}};
}

namespace Ks {

void BBox::add(const DrGePoint3d& p) {
    if (!p.isFinite())
        return;
    min_ = {std::min(min_.x, p.x), std::min(min_.y, p.y), std::min(min_.z, p.z)};
    max_ = {std::max(max_.x, p.x), std::max(max_.y, p.y), std::max(max_.z, p.z)};
}

void BBox::add(const BBox& other) {
    if (other.isEmpty())
        return;
    add(other.min_);
    add(other.max_);
}

BBox BBox::transformedBy(const DrGeMatrix3d& matrix) const {
    BBox box;
    if (isEmpty())
        return box;
    for (int corner = 0; corner < 8; ++corner)
        box.add(matrix * DrGePoint3d{(corner & 1 ? max_ : min_).x, (corner & 2 ? max_ : min_).y,
                                     (corner & 4 ? max_ : min_).z});
    return box;
}

void BBox::scale(double factor) {
    if (isEmpty())
        return;
    const auto middle = midPt();
    const auto half = size() * (0.5 * factor);
    *this = BBox(middle - half, middle + half);
}

std::string Color::toHex(bool withAlpha) const {
    std::string text = "#";
    const auto append = [&text](float part) {
        const auto value = std::size_t(std::lround(std::clamp(part, 0.0f, 1.0f) * 255));
        text += "0123456789abcdef"[value / 16];
        text += "0123456789abcdef"[value % 16];
    };
    if (withAlpha)
        append(alpha);
    for (const float part : {red, green, blue})
        append(part);
    return text;
}

}  // namespace Ks
