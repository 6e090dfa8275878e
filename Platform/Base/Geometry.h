#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <string>

struct DrGeTol {
    double equalPoint = 1e-8;
    double equalVector = 1e-10;
};

struct DrGeContext {
    static inline const DrGeTol gTol{};
};

class DrGeMatrix3d;

class DrGeVector3d {
public:
    static const DrGeVector3d kIdentity, kXAxis, kYAxis, kZAxis;

    constexpr DrGeVector3d() = default;
    constexpr DrGeVector3d(double x, double y, double z) : x(x), y(y), z(z) {}

    constexpr DrGeVector3d operator+(const DrGeVector3d& v) const { return {x + v.x, y + v.y, z + v.z}; }
    constexpr DrGeVector3d operator-(const DrGeVector3d& v) const { return {x - v.x, y - v.y, z - v.z}; }
    constexpr DrGeVector3d operator-() const { return {-x, -y, -z}; }
    constexpr DrGeVector3d operator*(double f) const { return {x * f, y * f, z * f}; }
    constexpr DrGeVector3d operator/(double f) const { return {x / f, y / f, z / f}; }
    DrGeVector3d& operator+=(const DrGeVector3d& v) { return *this = *this + v; }
    DrGeVector3d& operator-=(const DrGeVector3d& v) { return *this = *this - v; }
    DrGeVector3d& operator*=(double f) { return *this = *this * f; }
    friend constexpr DrGeVector3d operator*(double f, const DrGeVector3d& v) { return v * f; }
    constexpr bool operator==(const DrGeVector3d&) const = default;

    constexpr double dotProduct(const DrGeVector3d& v) const { return x * v.x + y * v.y + z * v.z; }
    constexpr DrGeVector3d crossProduct(const DrGeVector3d& v) const {
        return {y * v.z - z * v.y, z * v.x - x * v.z, x * v.y - y * v.x};
    }
    constexpr double lengthSqrd() const { return dotProduct(*this); }
    double length() const { return std::sqrt(lengthSqrd()); }
    /// The unit vector of this direction. A vector without length stays as it is.
    DrGeVector3d normal(const DrGeTol& tolerance = DrGeContext::gTol) const {
        const double size = length();
        return size > tolerance.equalVector ? *this / size : *this;
    }
    DrGeVector3d& normalize(const DrGeTol& tolerance = DrGeContext::gTol) { return *this = normal(tolerance); }
    bool isZeroLength(const DrGeTol& tolerance = DrGeContext::gTol) const {
        return length() <= tolerance.equalVector;
    }
    /// From 0 to pi.
    double angleTo(const DrGeVector3d& v) const {
        return std::atan2(crossProduct(v).length(), dotProduct(v));
    }
    /// Any unit vector at a right angle to this one.
    DrGeVector3d perpVector() const {
        const bool alongZ = std::abs(x) < std::abs(z) / 64 && std::abs(y) < std::abs(z) / 64;
        return (alongZ ? DrGeVector3d(0, 1, 0) : DrGeVector3d(0, 0, 1)).crossProduct(*this).normal();
    }
    DrGeVector3d& transformBy(const DrGeMatrix3d& matrix);

    double x = 0, y = 0, z = 0;
};

inline constexpr DrGeVector3d DrGeVector3d::kIdentity{0, 0, 0};
inline constexpr DrGeVector3d DrGeVector3d::kXAxis{1, 0, 0};
inline constexpr DrGeVector3d DrGeVector3d::kYAxis{0, 1, 0};
inline constexpr DrGeVector3d DrGeVector3d::kZAxis{0, 0, 1};

class DrGePoint3d {
public:
    static const DrGePoint3d kOrigin;

    constexpr DrGePoint3d() = default;
    constexpr DrGePoint3d(double x, double y, double z) : x(x), y(y), z(z) {}

    constexpr DrGePoint3d operator+(const DrGeVector3d& v) const { return {x + v.x, y + v.y, z + v.z}; }
    constexpr DrGePoint3d operator-(const DrGeVector3d& v) const { return {x - v.x, y - v.y, z - v.z}; }
    constexpr DrGeVector3d operator-(const DrGePoint3d& p) const { return {x - p.x, y - p.y, z - p.z}; }
    DrGePoint3d& operator+=(const DrGeVector3d& v) { return *this = *this + v; }
    DrGePoint3d& operator-=(const DrGeVector3d& v) { return *this = *this - v; }
    constexpr bool operator==(const DrGePoint3d&) const = default;

    constexpr DrGeVector3d asVector() const { return {x, y, z}; }
    double distanceTo(const DrGePoint3d& p) const { return (*this - p).length(); }
    bool isEqualTo(const DrGePoint3d& p, const DrGeTol& tolerance = DrGeContext::gTol) const {
        return distanceTo(p) <= tolerance.equalPoint;
    }
    DrGePoint3d& transformBy(const DrGeMatrix3d& matrix);

    double x = 0, y = 0, z = 0;
};

inline constexpr DrGePoint3d DrGePoint3d::kOrigin{0, 0, 0};

/// Maps points and vectors: the product of the matrix with a column. Vectors are not moved.
class DrGeMatrix3d {
public:
    static const DrGeMatrix3d kIdentity;

    constexpr DrGeMatrix3d() = default;

    static DrGeMatrix3d translation(const DrGeVector3d& v);
    /// Counter-clockwise when the axis points at the viewer.
    static DrGeMatrix3d rotation(double angle, const DrGeVector3d& axis,
                                 const DrGePoint3d& center = DrGePoint3d::kOrigin);
    static DrGeMatrix3d scaling(double factor, const DrGePoint3d& center = DrGePoint3d::kOrigin);
    /// The frame with this origin and these axes, as seen from the world.
    static DrGeMatrix3d coordSystem(const DrGePoint3d& origin, const DrGeVector3d& x, const DrGeVector3d& y,
                                    const DrGeVector3d& z);
    /// Maps the first frame onto the second one.
    static DrGeMatrix3d alignCoordSys(const DrGePoint3d& fromOrigin, const DrGeVector3d& fromX,
                                      const DrGeVector3d& fromY, const DrGeVector3d& fromZ,
                                      const DrGePoint3d& toOrigin, const DrGeVector3d& toX,
                                      const DrGeVector3d& toY, const DrGeVector3d& toZ);

    double& operator()(int row, int column) { return entry[std::size_t(row)][std::size_t(column)]; }
    double operator()(int row, int column) const { return entry[std::size_t(row)][std::size_t(column)]; }
    DrGeMatrix3d operator*(const DrGeMatrix3d& m) const;
    DrGePoint3d operator*(const DrGePoint3d& p) const;
    DrGeVector3d operator*(const DrGeVector3d& v) const;
    bool operator==(const DrGeMatrix3d&) const = default;

    double det() const;
    /// A matrix that can't be inverted answers itself.
    DrGeMatrix3d inverse() const;
    DrGePoint3d origin() const { return {entry[0][3], entry[1][3], entry[2][3]}; }
    DrGeVector3d axis(int column) const {
        const auto c = std::size_t(column);
        return {entry[0][c], entry[1][c], entry[2][c]};
    }

    std::array<std::array<double, 4>, 4> entry{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
};

inline constexpr DrGeMatrix3d DrGeMatrix3d::kIdentity{};

class DrGePlane;

/// An endless line through a point.
class DrGeLine3d {
public:
    DrGeLine3d(const DrGePoint3d& point, const DrGeVector3d& direction) : point_(point), direction_(direction) {}
    DrGeLine3d(const DrGePoint3d& a, const DrGePoint3d& b) : point_(a), direction_(b - a) {}

    const DrGePoint3d& pointOnLine() const { return point_; }
    const DrGeVector3d& direction() const { return direction_; }
    DrGePoint3d closestPointTo(const DrGePoint3d& p) const;
    double distanceTo(const DrGePoint3d& p) const { return p.distanceTo(closestPointTo(p)); }
    /// False when the line runs along the plane.
    bool intersectWith(const DrGePlane& plane, DrGePoint3d& point,
                       const DrGeTol& tolerance = DrGeContext::gTol) const;

private:
    DrGePoint3d point_;
    DrGeVector3d direction_;
};

class DrGePlane {
public:
    DrGePlane(const DrGePoint3d& point, const DrGeVector3d& normal) : point_(point), normal_(normal.normal()) {}

    const DrGePoint3d& pointOnPlane() const { return point_; }
    const DrGeVector3d& normal() const { return normal_; }
    /// Positive on the side to which the normal points.
    double signedDistanceTo(const DrGePoint3d& p) const { return (p - point_).dotProduct(normal_); }
    DrGePoint3d closestPointTo(const DrGePoint3d& p) const { return p - normal_ * signedDistanceTo(p); }
    bool intersectWith(const DrGeLine3d& line, DrGePoint3d& point,
                       const DrGeTol& tolerance = DrGeContext::gTol) const {
        return line.intersectWith(*this, point, tolerance);
    }

private:
    DrGePoint3d point_;
    DrGeVector3d normal_;
};

namespace Ks {

/// Places and sizes in windows, in pixels; y grows downwards.
struct Point2 {
    int x = 0, y = 0;
    Point2 operator+(const Point2& p) const { return {x + p.x, y + p.y}; }
    Point2 operator-(const Point2& p) const { return {x - p.x, y - p.y}; }
    bool operator==(const Point2&) const = default;
};

struct Size2 {
    int width = 0, height = 0;
    bool isEmpty() const { return width <= 0 || height <= 0; }
    bool operator==(const Size2&) const = default;
};

class Rect2 {
public:
    Rect2() = default;
    Rect2(int left, int top, int right, int bottom) : left(left), top(top), right(right), bottom(bottom) {}
    Rect2(const Point2& corner, const Size2& size)
        : Rect2(corner.x, corner.y, corner.x + size.width, corner.y + size.height) {}
    /// Any two opposite corners.
    Rect2(const Point2& a, const Point2& b)
        : Rect2(std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)) {}

    Point2 topLeft() const { return {left, top}; }
    Point2 topRight() const { return {right, top}; }
    Point2 bottomLeft() const { return {left, bottom}; }
    Point2 bottomRight() const { return {right, bottom}; }
    Point2 center() const { return {left + width() / 2, top + height() / 2}; }
    int width() const { return right - left; }
    int height() const { return bottom - top; }
    Size2 size() const { return {width(), height()}; }
    bool isEmpty() const { return size().isEmpty(); }
    bool contains(const Point2& p) const { return p.x >= left && p.x < right && p.y >= top && p.y < bottom; }
    bool operator==(const Rect2&) const = default;

    int left = 0, top = 0, right = 0, bottom = 0;
};

/// A box along the axes. A new one is empty and grows with what is added.
class BBox {
public:
    BBox() = default;
    BBox(const DrGePoint3d& a, const DrGePoint3d& b) {
        add(a);
        add(b);
    }

    const DrGePoint3d& minPt() const { return min_; }
    const DrGePoint3d& maxPt() const { return max_; }
    DrGePoint3d midPt() const { return min_ + (max_ - min_) / 2; }
    DrGeVector3d diagonal() const { return isEmpty() ? DrGeVector3d() : max_ - min_; }
    bool isEmpty() const { return min_.x > max_.x; }

    void add(const DrGePoint3d& p);
    void add(const BBox& box);
    /// Grows or shrinks about the middle.
    void scale(double factor);
    BBox transformedBy(const DrGeMatrix3d& matrix) const;

private:
    DrGePoint3d min_{HUGE_VAL, HUGE_VAL, HUGE_VAL};
    DrGePoint3d max_{-HUGE_VAL, -HUGE_VAL, -HUGE_VAL};
};

/// Red, green, blue and opacity from 0 to 1.
struct Color {
    double red = 0, green = 0, blue = 0, alpha = 1;
    /// "#rrggbb", with the opacity "#aarrggbb".
    std::string toHex(bool withAlpha = false) const;
    bool operator==(const Color&) const = default;
};

}  // namespace Ks
