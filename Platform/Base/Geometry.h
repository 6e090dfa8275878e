#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <string>

/// The largest difference between two values that count as equal.
struct DrGeTol {
    double equalVector = 1e-10;
};

struct DrGeContext {
    static inline const DrGeTol gTol{};
};

struct DrGeVector3d {
    double x = 0, y = 0, z = 0;

    static const DrGeVector3d kIdentity;
    static const DrGeVector3d kXAxis;
    static const DrGeVector3d kYAxis;
    static const DrGeVector3d kZAxis;

    friend bool operator==(const DrGeVector3d&, const DrGeVector3d&) = default;
    DrGeVector3d operator-() const { return {-x, -y, -z}; }
    DrGeVector3d operator+(const DrGeVector3d& b) const { return {x + b.x, y + b.y, z + b.z}; }
    DrGeVector3d operator-(const DrGeVector3d& b) const { return {x - b.x, y - b.y, z - b.z}; }
    DrGeVector3d operator*(double factor) const { return {x * factor, y * factor, z * factor}; }
    friend DrGeVector3d operator*(double factor, const DrGeVector3d& v) { return v * factor; }
    DrGeVector3d operator/(double divisor) const { return {x / divisor, y / divisor, z / divisor}; }
    DrGeVector3d& operator+=(const DrGeVector3d& b) { return *this = *this + b; }
    DrGeVector3d& operator*=(double factor) { return *this = *this * factor; }

    double dotProduct(const DrGeVector3d& b) const { return x * b.x + y * b.y + z * b.z; }
    DrGeVector3d crossProduct(const DrGeVector3d& b) const {
        return {y * b.z - z * b.y, z * b.x - x * b.z, x * b.y - y * b.x};
    }
    double length() const { return std::hypot(x, y, z); }
    bool isZeroLength(const DrGeTol& tol = DrGeContext::gTol) const { return !(length() > tol.equalVector); }
    bool isFinite() const { return std::isfinite(x) && std::isfinite(y) && std::isfinite(z); }
    /// The vector with length 1 in this direction. A vector without a length is returned unchanged.
    DrGeVector3d normal(const DrGeTol& tol = DrGeContext::gTol) const {
        return isZeroLength(tol) ? *this : *this / length();
    }
    DrGeVector3d& normalize(const DrGeTol& tol = DrGeContext::gTol) { return *this = normal(tol); }
    /// Returns any unit vector at a right angle to this one.
    DrGeVector3d perpVector() const {
        const DrGeVector3d other = std::abs(x) <= std::abs(y) && std::abs(x) <= std::abs(z)
                                       ? DrGeVector3d{1, 0, 0}
                                   : std::abs(y) <= std::abs(z) ? DrGeVector3d{0, 1, 0}
                                                                : DrGeVector3d{0, 0, 1};
        return crossProduct(other).normal();
    }
    double angleTo(const DrGeVector3d& b) const {
        return std::atan2(crossProduct(b).length(), dotProduct(b));
    }
};

inline const DrGeVector3d DrGeVector3d::kIdentity{0, 0, 0};
inline const DrGeVector3d DrGeVector3d::kXAxis{1, 0, 0};
inline const DrGeVector3d DrGeVector3d::kYAxis{0, 1, 0};
inline const DrGeVector3d DrGeVector3d::kZAxis{0, 0, 1};

struct DrGePoint3d {
    double x = 0, y = 0, z = 0;

    static const DrGePoint3d kOrigin;

    friend bool operator==(const DrGePoint3d&, const DrGePoint3d&) = default;
    DrGePoint3d operator+(const DrGeVector3d& v) const { return {x + v.x, y + v.y, z + v.z}; }
    DrGePoint3d operator-(const DrGeVector3d& v) const { return {x - v.x, y - v.y, z - v.z}; }
    DrGeVector3d operator-(const DrGePoint3d& b) const { return {x - b.x, y - b.y, z - b.z}; }
    DrGePoint3d& operator+=(const DrGeVector3d& v) { return *this = *this + v; }

    DrGeVector3d asVector() const { return {x, y, z}; }
    double distanceTo(const DrGePoint3d& b) const { return (*this - b).length(); }
    bool isFinite() const { return asVector().isFinite(); }
};

inline const DrGePoint3d DrGePoint3d::kOrigin{0, 0, 0};

/// A transformation of points, which are multiplied as columns. The last column is the translation.
struct DrGeMatrix3d {
    double entry[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};

    static const DrGeMatrix3d kIdentity;

    /// The transformation from the coordinate system with these axes and this origin to the world.
    static DrGeMatrix3d coordSystem(const DrGePoint3d& origin, const DrGeVector3d& x, const DrGeVector3d& y,
                                    const DrGeVector3d& z);
    static DrGeMatrix3d translation(const DrGeVector3d& by);
    static DrGeMatrix3d scaling(double factor, const DrGePoint3d& centre = DrGePoint3d::kOrigin);
    /// Rotates counter-clockwise, seen from the tip of the axis. Doesn't rotate if the axis has no length.
    static DrGeMatrix3d rotation(double angle, const DrGeVector3d& axis,
                                 const DrGePoint3d& centre = DrGePoint3d::kOrigin);
    /// The transformation that moves the first coordinate system onto the second one.
    static DrGeMatrix3d alignCoordSys(const DrGePoint3d& fromOrigin, const DrGeVector3d& fromX,
                                      const DrGeVector3d& fromY, const DrGeVector3d& fromZ,
                                      const DrGePoint3d& toOrigin, const DrGeVector3d& toX,
                                      const DrGeVector3d& toY, const DrGeVector3d& toZ);

    friend bool operator==(const DrGeMatrix3d&, const DrGeMatrix3d&) = default;
    DrGeMatrix3d operator*(const DrGeMatrix3d& b) const;
    DrGePoint3d operator*(const DrGePoint3d& p) const;
    DrGeVector3d operator*(const DrGeVector3d& v) const;

    double determinant() const;
    /// Returns the identity if the matrix has no inverse.
    DrGeMatrix3d inverse() const;
    DrGeVector3d column(int index) const { return {entry[0][index], entry[1][index], entry[2][index]}; }
    DrGePoint3d origin() const { return {entry[0][3], entry[1][3], entry[2][3]}; }
};

inline const DrGeMatrix3d DrGeMatrix3d::kIdentity{};

class DrGePlane {
public:
    DrGePlane(const DrGePoint3d& point, const DrGeVector3d& normal)
        : point_(point), normal_(normal.normal()) {}
    const DrGePoint3d& pointOnPlane() const { return point_; }
    const DrGeVector3d& normal() const { return normal_; }
    double signedDistanceTo(const DrGePoint3d& p) const { return normal_.dotProduct(p - point_); }

private:
    DrGePoint3d point_;
    DrGeVector3d normal_;
};

/// The infinite line through two points.
class DrGeLine3d {
public:
    DrGeLine3d(const DrGePoint3d& a, const DrGePoint3d& b) : point_(a), direction_((b - a).normal()) {}
    DrGeLine3d(const DrGePoint3d& a, const DrGeVector3d& direction)
        : point_(a), direction_(direction.normal()) {}
    const DrGeVector3d& direction() const { return direction_; }
    /// Returns false, and doesn't change `hit`, when the line is parallel to the plane.
    bool intersectWith(const DrGePlane& plane, DrGePoint3d& hit,
                       const DrGeTol& tol = DrGeContext::gTol) const {
        const double slope = direction_.dotProduct(plane.normal());
        if (!(std::abs(slope) > tol.equalVector))
            return false;
        hit = point_ - direction_ * (plane.signedDistanceTo(point_) / slope);
        return true;
    }

private:
    DrGePoint3d point_;
    DrGeVector3d direction_;
};

struct DrGeCircArc3d {
    DrGePoint3d centre;
    DrGeVector3d normal = DrGeVector3d::kZAxis;
    /// The direction in which the angle is zero.
    DrGeVector3d reference = DrGeVector3d::kXAxis;
    double radius = 1;
    double startAngle = 0;
    double endAngle = 6.283185307179586;

    DrGePoint3d at(double angle) const {
        const auto x = reference.normal(), y = normal.normal().crossProduct(x);
        return centre + x * (radius * std::cos(angle)) + y * (radius * std::sin(angle));
    }
};

namespace Ks {

/// A box whose edges are parallel to the axes. It is empty until a point is added, and may be flat.
class BBox {
public:
    BBox() = default;
    BBox(const DrGePoint3d& a, const DrGePoint3d& b) {
        add(a);
        add(b);
    }

    friend bool operator==(const BBox&, const BBox&) = default;
    bool isEmpty() const { return !(min_.x <= max_.x); }
    /// Ignores points with a coordinate that is infinite or no number.
    void add(const DrGePoint3d& p);
    void add(const BBox& other);
    BBox transformedBy(const DrGeMatrix3d& matrix) const;
    /// Changes the size. The middle of the box stays in its place.
    void scale(double factor);

    // For an empty box, these functions return the origin and zero.
    DrGePoint3d minPt() const { return isEmpty() ? DrGePoint3d::kOrigin : min_; }
    DrGePoint3d maxPt() const { return isEmpty() ? DrGePoint3d::kOrigin : max_; }
    DrGePoint3d midPt() const { return minPt() + size() * 0.5; }
    DrGeVector3d size() const { return maxPt() - minPt(); }
    double diameter() const { return size().length(); }

private:
    static constexpr double far = std::numeric_limits<double>::infinity();
    DrGePoint3d min_{far, far, far};
    DrGePoint3d max_{-far, -far, -far};
};

// Positions and sizes on the screen, in pixels. The y axis points down.

struct Point2 {
    int x = 0, y = 0;
    friend bool operator==(const Point2&, const Point2&) = default;
    Point2 operator+(const Point2& b) const { return {x + b.x, y + b.y}; }
    Point2 operator-(const Point2& b) const { return {x - b.x, y - b.y}; }
};

struct Size2 {
    int width = 0, height = 0;
    friend bool operator==(const Size2&, const Size2&) = default;
    bool isEmpty() const { return width <= 0 || height <= 0; }
};

/// A rectangle on the screen. Its corners may be given in any order.
class Rect2 {
public:
    Rect2() = default;
    Rect2(const Point2& a, const Point2& b)
        : min_{std::min(a.x, b.x), std::min(a.y, b.y)}, max_{std::max(a.x, b.x), std::max(a.y, b.y)} {}
    friend bool operator==(const Rect2&, const Rect2&) = default;
    Point2 topLeft() const { return min_; }
    Point2 topRight() const { return {max_.x, min_.y}; }
    Point2 bottomLeft() const { return {min_.x, max_.y}; }
    Point2 bottomRight() const { return max_; }
    int width() const { return max_.x - min_.x; }
    int height() const { return max_.y - min_.y; }
    Size2 size() const { return {width(), height()}; }
    bool isEmpty() const { return width() == 0 || height() == 0; }
    bool contains(const Point2& p) const {
        return p.x >= min_.x && p.x < max_.x && p.y >= min_.y && p.y < max_.y;
    }

private:
    Point2 min_, max_;
};

/// Red, green, blue and opacity, each from 0 to 1.
struct Color {
    float red = 0, green = 0, blue = 0, alpha = 1;
    friend bool operator==(const Color&, const Color&) = default;
    /// "#rrggbb", or "#aarrggbb" with the opacity.
    std::string toHex(bool withAlpha = false) const;
};

}  // namespace Ks
