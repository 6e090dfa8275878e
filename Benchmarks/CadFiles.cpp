#include "Benchmarks/MeasuredProgram.h"

#include <QtCore/QElapsedTimer>
#include <QtCore/QTemporaryDir>

#include <benchmark/benchmark.h>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepMesh_IncrementalMesh.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRep_Builder.hxx>
#include <Bnd_Box.hxx>
#include <Message.hxx>
#include <Message_Messenger.hxx>
#include <STEPControl_Reader.hxx>
#include <STEPControl_Writer.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>

namespace {

/// Writes 1280 rounded plates with a hole as separate solids: 100 MB.
void writePlates(const QString& path) {
    const gp_Ax2 middle(gp_Pnt(20, 15, -1), gp_Dir(0, 0, 1));
    const TopoDS_Shape block = BRepAlgoAPI_Cut(BRepPrimAPI_MakeBox(40.0, 30.0, 10.0).Shape(),
                                               BRepPrimAPI_MakeCylinder(middle, 6, 20).Shape());
    BRepFilletAPI_MakeFillet rounded(block);
    for (TopExp_Explorer edges(block, TopAbs_EDGE); edges.More(); edges.Next())
        rounded.Add(1.5, TopoDS::Edge(edges.Current()));
    const BRep_Builder builder;
    TopoDS_Compound all;
    builder.MakeCompound(all);
    for (int i = 0; i < 1280; ++i) {
        const int column = i % 40, row = i / 40;
        gp_Trsf place;
        place.SetTranslation(gp_Vec(column * 50, row * 40, 0));
        builder.Add(all, BRepBuilderAPI_Transform(rounded.Shape(), place, true).Shape());
    }
    STEPControl_Writer writer;
    writer.Transfer(all, STEPControl_AsIs);
    writer.Write(path.toUtf8().constData());
}

/// The time that Open CASCADE needs to read the file and to triangulate its solids one by one.
double millisecondsToTriangulate(const QString& path) {
    QElapsedTimer clock;
    clock.start();
    STEPControl_Reader reader;
    reader.ReadFile(path.toUtf8().constData());
    reader.TransferRoots();
    for (TopExp_Explorer solids(reader.OneShape(), TopAbs_SOLID); solids.More(); solids.Next()) {
        Bnd_Box box;
        BRepBndLib::Add(solids.Current(), box);
        BRepMesh_IncrementalMesh(solids.Current(), std::sqrt(box.SquareExtent()) * 0.0004, false, 0.25);
    }
    return double(clock.elapsed());
}

/// Limit: the first picture of a STEP file of 100 MB in less time than Open CASCADE alone needs to read and
/// triangulate it.
void openingLargeStep(benchmark::State& state) {
    Message::DefaultMessenger()->RemovePrinters(STANDARD_TYPE(Message_Printer));
    const QTemporaryDir folder;
    const QString path = folder.filePath("Plates.step");
    writePlates(path);
    compare(state, {measured("Document.Open " + path)}, [&] { return millisecondsToTriangulate(path); });
}
BENCHMARK(openingLargeStep)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
