#pragma once

#include "Platform/Base/Geometry.h"
#include "Platform/Data/Documents/Mesh.h"

#include <cmath>

namespace Tests {

/// Makes solids of triangles for tests and benchmarks. They have faces and normals, like those of a CAD
/// program.
class SolidMaker {
public:
    using Profile = std::vector<std::pair<double, double>>;

    /// Adds a face with a grid of points. `at(u, v)` returns a point for values from 0 to 1. The normals are
    /// the cross product of the directions in which u and v grow.
    template <class Surface>
    SolidMaker& face(const Surface& at, int columns, int rows) {
        const auto first = std::uint32_t(mesh_->points.size());
        constexpr double step = 1e-4;
        for (int row = 0; row <= rows; ++row)
            for (int column = 0; column <= columns; ++column) {
                const double u = double(column) / columns, v = double(row) / rows;
                const DrGePoint3d p = at(u, v);
                const auto along = at(std::min(1.0, u + step), v) - at(std::max(0.0, u - step), v);
                const auto across = at(u, std::min(1.0, v + step)) - at(u, std::max(0.0, v - step));
                const auto normal = along.crossProduct(across).normal({1e-16});
                mesh_->points.push_back({float(p.x), float(p.y), float(p.z)});
                mesh_->normals.push_back({float(normal.x), float(normal.y), float(normal.z)});
            }
        const auto width = std::uint32_t(columns + 1);
        for (std::uint32_t row = 0; row < std::uint32_t(rows); ++row)
            for (std::uint32_t column = 0; column < std::uint32_t(columns); ++column) {
                const auto corner = first + row * width + column;
                mesh_->triangles.push_back({corner, corner + 1, corner + width + 1});
                mesh_->triangles.push_back({corner, corner + width + 1, corner + width});
            }
        const auto triangles = std::uint32_t(2 * rows * columns);
        mesh_->faces.push_back({L"Face", std::uint32_t(mesh_->triangles.size()) - triangles, triangles});
        return *this;
    }

    SolidMaker& box(const DrGePoint3d& a, const DrGePoint3d& b) {
        const auto s = b - a;
        const auto side = [&](DrGePoint3d corner, DrGeVector3d u, DrGeVector3d v) {
            face([=](double x, double y) { return corner + u * x + v * y; }, 1, 1);
        };
        const DrGeVector3d x{s.x, 0, 0}, y{0, s.y, 0}, z{0, 0, s.z};
        side(a, y, x);
        side(a, x, z);
        side(a, z, y);
        side(b, -y, -x);
        side(b, -x, -z);
        side(b, -z, -y);
        return *this;
    }

    /// Rotates a closed outline of (radius, height) around the y axis. Each line of the outline becomes a
    /// face, except for lines on the axis.
    SolidMaker& turned(const Profile& profile, int steps = 96, DrGePoint3d centre = {}) {
        for (std::size_t i = 0; i < profile.size(); ++i) {
            const auto [r0, y0] = profile[i];
            const auto [r1, y1] = profile[(i + 1) % profile.size()];
            if (r0 == 0 && r1 == 0)
                continue;
            face(
                [=, r0 = r0, y0 = y0, r1 = r1, y1 = y1](double u, double v) {
                    const double angle = 6.283185307179586 * u, r = r0 + (r1 - r0) * v;
                    return centre +
                           DrGeVector3d{r * std::cos(angle), y0 + (y1 - y0) * v, r * std::sin(angle)};
                },
                steps, 1);
        }
        return *this;
    }

    SolidMaker& ring(double radius, double thickness, int steps, int around) {
        return face(
            [=](double u, double v) {
                const double a = 6.283185307179586 * u, b = 6.283185307179586 * v;
                const double r = radius + thickness * std::cos(b);
                return DrGePoint3d{r * std::cos(a), thickness * std::sin(b), r * std::sin(a)};
            },
            steps, around);
    }

    std::shared_ptr<const Ks::Mesh> mesh() const { return mesh_; }

private:
    std::shared_ptr<Ks::Mesh> mesh_ = std::make_shared<Ks::Mesh>();
};

}  // namespace Tests
