#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Documents/Triangles.h"

#include <BRepBndLib.hxx>
#include <BRepMesh_IncrementalMesh.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <IGESControl_Reader.hxx>
#include <Message.hxx>
#include <Message_Messenger.hxx>
#include <Message_PrinterOStream.hxx>
#include <Poly_Triangulation.hxx>
#include <STEPControl_Reader.hxx>
#include <Standard_Failure.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Face.hxx>

namespace {

/// The readers convert every unit to millimetres; designs are kept in centimetres.
constexpr double millimetre = 0.1;
/// How far a triangle may lie from the surface, as a part of the solid's size, and how sharply two may meet.
constexpr double deviation = 0.001, bend = 0.35;

TopoDS_Shape shapeIn(XSControl_Reader& reader, const Ks::HString& path) {
    if (reader.ReadFile(path.c_str()) != IFSelect_RetDone || reader.TransferRoots() == 0)
        return {};
    return reader.OneShape();
}

Ks::Triangles trianglesOf(const TopoDS_Shape& solid) {
    Bnd_Box box;
    BRepBndLib::Add(solid, box);
    if (box.IsVoid())
        return {};
    const double size = std::sqrt(box.SquareExtent());
    BRepMesh_IncrementalMesh(solid, std::max(size * deviation, 1e-6), false, bend);

    Ks::Triangles triangles;
    for (TopExp_Explorer faces(solid, TopAbs_FACE); faces.More(); faces.Next()) {
        const TopoDS_Face& face = TopoDS::Face(faces.Current());
        TopLoc_Location place;
        const auto mesh = BRep_Tool::Triangulation(face, place);
        if (mesh.IsNull())
            continue;
        const bool inverted = face.Orientation() == TopAbs_REVERSED;
        for (int i = 1; i <= mesh->NbTriangles(); ++i) {
            int corners[3];
            mesh->Triangle(i).Get(corners[0], corners[1], corners[2]);
            if (inverted)
                std::swap(corners[1], corners[2]);
            for (const int corner : corners) {
                const gp_Pnt point = mesh->Node(corner).Transformed(place.Transformation());
                triangles.corners.push_back({float(point.X() * millimetre), float(point.Y() * millimetre),
                                             float(point.Z() * millimetre)});
            }
        }
    }
    return triangles;
}

}  // namespace

/// The solids of a STEP or IGES file. What belongs to none makes one of its own.
extern "C" void readCadFile(const Ks::IString& path, std::vector<Ks::Triangles>& solids, Ks::Status& status) {
    // What is wrong with a file is said in the window, not on the console.
    Message::DefaultMessenger()->RemovePrinters(STANDARD_TYPE(Message_Printer));
    try {
        const Ks::IString extension = Ks::ToIString(Ks::toPath(path).extension());
        const bool isIges = Ks::Strings::equalIgnoringCase(extension, L".igs") ||
                            Ks::Strings::equalIgnoringCase(extension, L".iges");
        STEPControl_Reader step;
        IGESControl_Reader iges;
        const TopoDS_Shape shape =
            shapeIn(isIges ? static_cast<XSControl_Reader&>(iges) : step, Ks::ToHString(path));
        if (shape.IsNull())
            return;
        for (TopExp_Explorer found(shape, TopAbs_SOLID); found.More(); found.Next())
            solids.push_back(trianglesOf(found.Current()));
        if (solids.empty())
            solids.push_back(trianglesOf(shape));
    } catch (const Standard_Failure& failure) {
        status.addError(
            Ks::StringTable::getLocalizedString("Platform", "CadFileDamaged", "The file is damaged: ") +
            path + L" (" + Ks::ToIString(failure.GetMessageString()) + L")");
    }
}
