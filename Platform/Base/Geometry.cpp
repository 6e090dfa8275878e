#include "Platform/Base/Geometry.h"

DrGeVector3d& DrGeVector3d::transformBy(const DrGeMatrix3d& matrix) {
    return *this = matrix * *this;
}

DrGePoint3d& DrGePoint3d::transformBy(const DrGeMatrix3d& matrix) {
    return *this = matrix * *this;
}

DrGeMatrix3d DrGeMatrix3d::translation(const DrGeVector3d& v) {
    DrGeMatrix3d m;
    m(0, 3) = v.x;
    m(1, 3) = v.y;
    m(2, 3) = v.z;
    return m;
}

DrGeMatrix3d DrGeMatrix3d::rotation(double angle, const DrGeVector3d& axis, const DrGePoint3d& center) {
    const DrGeVector3d u = axis.normal();
    const double c = std::cos(angle), s = std::sin(angle), t = 1 - c;
    DrGeMatrix3d m;
    m.entry = {{{t * u.x * u.x + c, t * u.x * u.y - s * u.z, t * u.x * u.z + s * u.y, 0},
                {t * u.x * u.y + s * u.z, t * u.y * u.y + c, t * u.y * u.z - s * u.x, 0},
                {t * u.x * u.z - s * u.y, t * u.y * u.z + s * u.x, t * u.z * u.z + c, 0},
                {0, 0, 0, 1}}};
    return translation(center.asVector()) * m * translation(-center.asVector());
}

DrGeMatrix3d DrGeMatrix3d::scaling(double factor, const DrGePoint3d& center) {
    DrGeMatrix3d m = translation(center.asVector() * (1 - factor));
    m(0, 0) = m(1, 1) = m(2, 2) = factor;
    return m;
}

DrGeMatrix3d DrGeMatrix3d::coordSystem(const DrGePoint3d& origin, const DrGeVector3d& x, const DrGeVector3d& y,
                                       const DrGeVector3d& z) {
    DrGeMatrix3d m;
    m.entry = {{{x.x, y.x, z.x, origin.x}, {x.y, y.y, z.y, origin.y}, {x.z, y.z, z.z, origin.z}, {0, 0, 0, 1}}};
    return m;
}

DrGeMatrix3d DrGeMatrix3d::alignCoordSys(const DrGePoint3d& fromOrigin, const DrGeVector3d& fromX,
                                         const DrGeVector3d& fromY, const DrGeVector3d& fromZ,
                                         const DrGePoint3d& toOrigin, const DrGeVector3d& toX,
                                         const DrGeVector3d& toY, const DrGeVector3d& toZ) {
    return coordSystem(toOrigin, toX, toY, toZ) * coordSystem(fromOrigin, fromX, fromY, fromZ).inverse();
}

DrGeMatrix3d DrGeMatrix3d::operator*(const DrGeMatrix3d& m) const {
    DrGeMatrix3d product;
    for (int row = 0; row < 4; ++row) {
        for (int column = 0; column < 4; ++column) {
            double sum = 0;
            for (int i = 0; i < 4; ++i)
                sum += (*this)(row, i) * m(i, column);
            product(row, column) = sum;
        }
    }
    return product;
}

DrGePoint3d DrGeMatrix3d::operator*(const DrGePoint3d& p) const {
    const auto along = [&](std::size_t row) {
        return entry[row][0] * p.x + entry[row][1] * p.y + entry[row][2] * p.z + entry[row][3];
    };
    const double w = along(3);
    return w != 0 && w != 1 ? DrGePoint3d(along(0) / w, along(1) / w, along(2) / w)
                            : DrGePoint3d(along(0), along(1), along(2));
}

DrGeVector3d DrGeMatrix3d::operator*(const DrGeVector3d& v) const {
    const auto along = [&](std::size_t row) {
        return entry[row][0] * v.x + entry[row][1] * v.y + entry[row][2] * v.z;
    };
    return {along(0), along(1), along(2)};
}

namespace {

/// Gauss-Jordan elimination with the matrix on the left. Answers the determinant; 0 when there is no inverse.
double eliminate(DrGeMatrix3d left, DrGeMatrix3d& inverse) {
    inverse = DrGeMatrix3d::kIdentity;
    double determinant = 1;
    for (std::size_t column = 0; column < 4; ++column) {
        std::size_t pivot = column;
        for (std::size_t row = column + 1; row < 4; ++row) {
            if (std::abs(left.entry[row][column]) > std::abs(left.entry[pivot][column]))
                pivot = row;
        }
        const double value = left.entry[pivot][column];
        if (value == 0)
            return 0;
        determinant *= pivot == column ? value : -value;
        std::swap(left.entry[pivot], left.entry[column]);
        std::swap(inverse.entry[pivot], inverse.entry[column]);
        for (std::size_t i = 0; i < 4; ++i) {
            left.entry[column][i] /= value;
            inverse.entry[column][i] /= value;
        }
        for (std::size_t row = 0; row < 4; ++row) {
            const double factor = left.entry[row][column];
            if (row == column || factor == 0)
                continue;
            for (std::size_t i = 0; i < 4; ++i) {
                left.entry[row][i] -= factor * left.entry[column][i];
                inverse.entry[row][i] -= factor * inverse.entry[column][i];
            }
        }
    }
    return determinant;
}

}  // namespace

double DrGeMatrix3d::det() const {
    DrGeMatrix3d ignored;
    return eliminate(*this, ignored);
}

DrGeMatrix3d DrGeMatrix3d::inverse() const {
    DrGeMatrix3d result;
    return eliminate(*this, result) != 0 ? result : *this;
}

DrGePoint3d DrGeLine3d::closestPointTo(const DrGePoint3d& p) const {
    const double length = direction_.lengthSqrd();
    return length > 0 ? point_ + direction_ * ((p - point_).dotProduct(direction_) / length) : point_;
}

bool DrGeLine3d::intersectWith(const DrGePlane& plane, DrGePoint3d& point, const DrGeTol& tolerance) const {
    const double slope = direction_.normal(tolerance).dotProduct(plane.normal());
    if (std::abs(slope) <= tolerance.equalVector)
        return false;
    point = point_ - direction_.normal(tolerance) * (plane.signedDistanceTo(point_) / slope);
    return true;
}

namespace Ks {

void BBox::add(const DrGePoint3d& p) {
    min_ = {std::min(min_.x, p.x), std::min(min_.y, p.y), std::min(min_.z, p.z)};
    max_ = {std::max(max_.x, p.x), std::max(max_.y, p.y), std::max(max_.z, p.z)};
}

void BBox::add(const BBox& box) {
    if (box.isEmpty())
        return;
    add(box.min_);
    add(box.max_);
}

void BBox::scale(double factor) {
    if (isEmpty())
        return;
    const DrGePoint3d middle = midPt();
    const DrGeVector3d half = diagonal() * (std::abs(factor) / 2);
    min_ = middle - half;
    max_ = middle + half;
}

BBox BBox::transformedBy(const DrGeMatrix3d& matrix) const {
    BBox box;
    if (isEmpty())
        return box;
    for (int corner = 0; corner < 8; ++corner) {
        box.add(matrix * DrGePoint3d(corner & 1 ? max_.x : min_.x, corner & 2 ? max_.y : min_.y,
                                     corner & 4 ? max_.z : min_.z));
    }
    return box;
}

std::string Color::toHex(bool withAlpha) const {
    std::string text = "#";
    const auto append = [&text](double part) {
        const int value = int(std::lround(std::clamp(part, 0.0, 1.0) * 255));
        text += "0123456789abcdef"[value / 16];
        text += "0123456789abcdef"[value % 16];
    };
    if (withAlpha)
        append(alpha);
    append(red);
    append(green);
    append(blue);
    return text;
}

}  // namespace Ks
