/*
 * Turns the faces of a CAD shape into one triangle mesh for display. `triangulate` stores the
 * triangles in the shape itself and `meshOf` reads them from there, so it has to run second: a
 * face without triangles adds nothing. `meshOf` lets one face after another append its points,
 * normals, triangles and edge lines to the same `Mesh`, while a shared set of edges keeps the
 * border between two faces from being drawn twice.
 */
#include "Platform/CadFiles/Tessellation.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepBndLib.hxx>
#include <BRepMesh_IncrementalMesh.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <Poly_PolygonOnTriangulation.hxx>
#include <Poly_Triangulation.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>

namespace Ks {

namespace {

/// The readers convert every unit to millimetres; designs are stored in centimetres.
constexpr double millimetre = 0.1;
/// How far triangles may differ from the surface, relative to the size of the solid, and the largest angle
/// between neighbouring triangles.
constexpr double deviation = 0.0004, bend = 0.25;

std::array<float, 3> inFloats(const gp_XYZ& values) {
    return {float(values.X()), float(values.Y()), float(values.Z())};
}

/// A face with its triangles, whose nodes are counted from 1.
class FaceTriangles {
public:
    explicit FaceTriangles(const TopoDS_Face& face)
        : face_(face), triangles_(BRep_Tool::Triangulation(face, place_)) {}

    void addTo(Mesh& mesh, TopTools_MapOfShape& drawnEdges) const {
        if (triangles_.IsNull() || triangles_->NbTriangles() == 0)
            return;
        // `first` is taken before this face adds its points. With 120 points in the mesh, node 1
        // becomes index 120.
        const auto indexOf = [first = mesh.points.size()](int node) {
            return std::uint32_t(first + std::size_t(node) - 1);
        };
        for (int node = 1; node <= triangles_->NbNodes(); ++node)
            mesh.points.push_back(inFloats(pointAt(node) * millimetre));
        for (const gp_XYZ& normal : normals())
            mesh.normals.push_back(inFloats(normal));
        // Has to come before the triangles are added, since the current count is the position of
        // the face's first triangle.
        mesh.faces.push_back({L"Face " + std::to_wstring(mesh.faces.size() + 1),
                              std::uint32_t(mesh.triangles.size()),
                              std::uint32_t(triangles_->NbTriangles())});
        for (int i = 1; i <= triangles_->NbTriangles(); ++i) {
            const auto [a, b, c] = cornersOf(i);
            mesh.triangles.push_back({indexOf(a), indexOf(b), indexOf(c)});
        }
        for (TopExp_Explorer edges(face_, TopAbs_EDGE); edges.More(); edges.Next()) {
            const TopoDS_Edge& edge = TopoDS::Edge(edges.Current());
            // Where a round face meets itself there is no visible edge.
            if (BRep_Tool::Degenerated(edge) || BRep_Tool::IsClosed(edge, face_) || !drawnEdges.Add(edge))
                continue;
            const auto line = BRep_Tool::PolygonOnTriangulation(edge, triangles_, place_);
            // A polygon of 5 nodes gives 4 lines, and an edge without a polygon gives none.
            for (int i = 1; !line.IsNull() && i < line->NbNodes(); ++i)
                mesh.edges.push_back({indexOf(line->Node(i)), indexOf(line->Node(i + 1))});
        }
    }

private:
    bool isReversed() const { return face_.Orientation() == TopAbs_REVERSED; }
    gp_XYZ pointAt(int node) const {
        return triangles_->Node(node).Transformed(place_.Transformation()).XYZ();
    }
    std::array<int, 3> cornersOf(int triangle) const {
        int a, b, c;
        triangles_->Triangle(triangle).Get(a, b, c);
        // Swapping two corners reverses the winding, so that the triangles of a reversed face also
        // point out of the solid.
        return isReversed() ? std::array{a, c, b} : std::array{a, b, c};
    }

    /// The normals at the nodes. At poles and tips the surface has none, so the mean of the triangles around
    /// the node is used.
    std::vector<gp_XYZ> normals() const {
        std::vector<gp_XYZ> normals(std::size_t(triangles_->NbNodes()));
        for (int i = 1; i <= triangles_->NbTriangles(); ++i) {
            const auto [a, b, c] = cornersOf(i);
            // The length of this product is twice the triangle's area, so large triangles weigh
            // more in the mean.
            const gp_XYZ normal = (pointAt(b) - pointAt(a)).Crossed(pointAt(c) - pointAt(a));
            for (const int node : {a, b, c})
                normals[std::size_t(node - 1)] += normal;
        }
        const BRepAdaptor_Surface surface(face_, false);
        const bool isExact = triangles_->HasUVNodes() && BRep_Tool::IsGeometric(face_);
        for (int node = 1; node <= triangles_->NbNodes(); ++node) {
            gp_Pnt point;
            gp_Vec u, v;
            if (isExact)
                surface.D1(triangles_->UVNode(node).X(), triangles_->UVNode(node).Y(), point, u, v);
            gp_XYZ& normal = normals[std::size_t(node - 1)];
            // The limit grows with the derivatives, so it doesn't depend on the scale of the
            // surface. Without exact data, `u` and `v` stay zero, 0 > 0 fails, and the mean
            // remains. Only the exact normal needs the sign, because `cornersOf` has already
            // turned the triangles.
            if (const gp_Vec exact = u.Crossed(v);
                exact.Magnitude() > 1e-6 * (u.SquareMagnitude() + v.SquareMagnitude()))
                normal = exact.XYZ() * (isReversed() ? -1 : 1);
            const double length = normal.Modulus();
            normal = length > 0 && std::isfinite(length) ? normal / length : gp_XYZ();
        }
        return normals;
    }

    const TopoDS_Face face_;
    // Has to be declared before `triangles_`, whose initializer fills it in.
    TopLoc_Location place_;
    const Handle(Poly_Triangulation) triangles_;
};

}  // namespace

void triangulate(const TopoDS_Shape& shape, bool inParallel) {
    Bnd_Box box;
    BRepBndLib::Add(shape, box);
    // The constructor does the meshing. The deviation is an absolute length: a box with a diagonal
    // of 100 mm allows 0.04 mm. The lower limit keeps it above zero for tiny shapes.
    if (!box.IsVoid())
        BRepMesh_IncrementalMesh(shape, std::max(std::sqrt(box.SquareExtent()) * deviation, 1e-6), false,
                                 bend, inParallel);
}

Mesh meshOf(const TopoDS_Shape& shape) {
    Mesh mesh;
    TopTools_MapOfShape drawnEdges;
    for (TopExp_Explorer faces(shape, TopAbs_FACE); faces.More(); faces.Next())
        FaceTriangles(TopoDS::Face(faces.Current())).addTo(mesh, drawnEdges);
    return mesh;
}

}  // namespace Ks
