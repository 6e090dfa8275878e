// veltra-cad-reader FILE FOLDER
//
// Reads a STEP or IGES file and writes a mesh file for each solid into the folder, named by its number from
// 0, and a file "incomplete" if parts could not be read. Prints its progress in percent, a line each. Ends
// with status 3 when there is no room for the mesh files. Any other end than status 0 means that the file is
// damaged, or that reading it took more memory or processor time than is allowed.

#include "Platform/CadFiles/Tessellation.h"
#include "Platform/Data/Documents/MeshFile.h"

#include <BRep_Builder.hxx>
#include <IGESControl_Reader.hxx>
#include <Interface_CheckIterator.hxx>
#include <Message.hxx>
#include <Message_Messenger.hxx>
#include <Message_ProgressIndicator.hxx>
#include <Message_ProgressScope.hxx>
#include <STEPControl_Reader.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS_Compound.hxx>
#include <Transfer_TransientProcess.hxx>
#include <XSControl_TransferReader.hxx>
#include <XSControl_WorkSession.hxx>

#include <sys/resource.h>
#include <tbb/parallel_for.h>
#include <tbb/parallel_for_each.h>
#include <tbb/task_arena.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <mutex>
#include <numeric>
#include <unordered_set>

namespace fs = std::filesystem;

namespace {

constexpr int noRoom = 3;

class PrintedProgress : public Message_ProgressIndicator {
    void Show(const Message_ProgressScope&, Standard_Boolean) override {
        if (const int percent = int(GetPosition() * 100); std::exchange(printed_, percent) != percent)
            std::cout << percent << std::endl;
    }
    int printed_ = 0;
};

/// Leaves half of the memory to the application. If memory runs out all the same, the system ends this
/// process first.
void limitMemory() {
    std::ofstream("/proc/self/oom_score_adj") << 1000;
    // Memory that is mapped already is not counted, since the sanitizers reserve terabytes.
    rlim_t mapped = 0;
    std::ifstream("/proc/self/statm") >> mapped;
    const rlim_t bytes = (mapped + rlim_t(::sysconf(_SC_PHYS_PAGES)) / 2) * rlim_t(::sysconf(_SC_PAGESIZE));
    const rlimit memory{bytes, bytes};
    ::setrlimit(RLIMIT_AS, &memory);
}

/// The solids of a shape. All surfaces that belong to no solid form another one.
std::vector<TopoDS_Shape> solidsOf(const TopoDS_Shape& shape) {
    std::vector<TopoDS_Shape> solids;
    for (TopExp_Explorer found(shape, TopAbs_SOLID); found.More(); found.Next())
        solids.push_back(found.Current());
    TopoDS_Compound surfaces;
    const BRep_Builder builder;
    builder.MakeCompound(surfaces);
    for (TopExp_Explorer found(shape, TopAbs_FACE, TopAbs_SOLID); found.More(); found.Next())
        builder.Add(surfaces, found.Current());
    if (surfaces.NbChildren() > 0)
        solids.push_back(surfaces);
    return solids;
}

int facesOf(const TopoDS_Shape& shape) {
    TopTools_IndexedMapOfShape faces;
    TopExp::MapShapes(shape, TopAbs_FACE, faces);
    return faces.Extent();
}

/// Triangulates several solids at the same time, one on each processor. Triangles are stored in faces and
/// edges, so solids that share some are done one after the other, each by all processors. The same goes for
/// solids that are too large for one processor.
void triangulateAll(std::vector<TopoDS_Shape> solids, const Message_ProgressRange& range) {
    std::unordered_set<const Standard_Transient*> seen;
    const auto isNew = [&seen](const TopoDS_Shape& shape) {
        return seen.insert(shape.TShape().get()).second;
    };
    // A solid that is used in several places is triangulated only once.
    std::erase_if(solids, [&](const TopoDS_Shape& solid) { return !isNew(solid); });
    const int share = std::transform_reduce(solids.begin(), solids.end(), 0, std::plus(), facesOf) /
                      tbb::this_task_arena::max_concurrency();
    const auto together = std::partition(solids.begin(), solids.end(), [&](const TopoDS_Shape& solid) {
        if (facesOf(solid) > share)
            return false;
        TopTools_IndexedMapOfShape edges;
        TopExp::MapShapes(solid, TopAbs_EDGE, edges);
        return std::count_if(edges.cbegin(), edges.cend(), isNew) == edges.Extent();
    });
    Message_ProgressScope progress(range, nullptr, double(solids.size()));
    std::mutex counting;
    const auto triangulate = [&](const TopoDS_Shape& solid, bool inParallel) {
        Ks::triangulate(solid, inParallel);
        const std::lock_guard lock(counting);
        progress.Next();
    };
    tbb::parallel_for_each(solids.begin(), together,
                           [&](const TopoDS_Shape& solid) { triangulate(solid, false); });
    std::for_each(together, solids.end(), [&](const TopoDS_Shape& solid) { triangulate(solid, true); });
}

/// Writes the mesh files and returns their number.
std::size_t writeAll(const std::vector<TopoDS_Shape>& solids, const fs::path& folder) {
    const auto fileOf = [&folder](std::size_t number) { return folder / std::to_string(number); };
    std::vector<char> isWritten(solids.size());
    tbb::parallel_for(std::size_t(0), solids.size(), [&](std::size_t i) {
        const Ks::Mesh mesh = Ks::meshOf(solids[i]);
        if (mesh.triangles.empty())
            return;
        std::ofstream target(fileOf(i), std::ios::binary);
        if (!(target << Ks::MeshFile::write(mesh) << std::flush))
            ::_exit(noRoom);
        isWritten[i] = true;
    });
    std::size_t written = 0;
    for (std::size_t i = 0; i < solids.size(); ++i) {
        if (isWritten[i])
            fs::rename(fileOf(i), fileOf(written++));
    }
    return written;
}

bool hasFailures(const XSControl_Reader& reader) {
    return !reader.WS()->ModelCheckList(false).IsEmpty(true) ||
           !reader.WS()->TransferReader()->TransientProcess()->CheckList(true).IsEmpty(true);
}

bool translate(XSControl_Reader&& reader, const fs::path& file, const fs::path& folder) {
    if (reader.ReadFile(file.c_str()) != IFSelect_RetDone)
        return false;
    const Handle(PrintedProgress) progress = new PrintedProgress;
    Message_ProgressScope whole(progress->Start(), nullptr, 2);
    reader.TransferRoots(whole.Next());
    const auto solids = solidsOf(reader.OneShape());
    triangulateAll(solids, whole.Next());
    const std::size_t written = writeAll(solids, folder);
    return (written == solids.size() && !hasFailures(reader)) || std::ofstream(folder / "incomplete");
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 3)
        return 2;
    limitMemory();
    Message::DefaultMessenger()->RemovePrinters(STANDARD_TYPE(Message_Printer));
    const fs::path file = arguments[1], folder = arguments[2];
    const bool isIges = ::strncasecmp(file.extension().c_str(), ".ig", 3) == 0;
    bool translated;
    try {
        translated = isIges ? translate(IGESControl_Reader(), file, folder)
                            : translate(STEPControl_Reader(), file, folder);
    } catch (...) {
        // The library's exceptions are not derived from the standard ones.
        translated = false;
    }
    // Exits without destroying the model, which takes long for a large one.
    ::_exit(translated ? 0 : 1);
}
