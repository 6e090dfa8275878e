// veltra-cad-reader FILE FOLDER
//
// Reads a STEP or IGES file and writes a mesh file for each solid into the folder, named by its number from
// 0. The file "solids" has a line for each: the place from which its points are measured, in centimetres, its
// colour from 0 to 1, or -1 -1 -1, and its name. A file "incomplete" says that parts could not be read.
// Prints its progress in percent, a line each. Ends with status 3 when there is no room for the mesh files.
// Any other end than status 0 means that the file is damaged, or that reading it took more memory or
// processor time than is allowed.

#include "Platform/CadFiles/Tessellation.h"
#include "Platform/Data/Documents/MeshFile.h"
#include "Platform/Data/Documents/Triangles.h"

#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <IGESCAFControl_Reader.hxx>
#include <Interface_CheckIterator.hxx>
#include <Interface_Static.hxx>
#include <Message.hxx>
#include <Message_Messenger.hxx>
#include <Message_ProgressIndicator.hxx>
#include <Message_ProgressScope.hxx>
#include <STEPCAFControl_Reader.hxx>
#include <StepRepr_RepresentationItem.hxx>
#include <TCollection_HAsciiString.hxx>
#include <TDataStd_Name.hxx>
#include <TDocStd_Document.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TransferBRep.hxx>
#include <Transfer_TransientProcess.hxx>
#include <XCAFDoc_ColorTool.hxx>
#include <XCAFDoc_DocumentTool.hxx>
#include <XCAFDoc_ShapeTool.hxx>
#include <XCAFPrs.hxx>
#include <XCAFPrs_DocumentExplorer.hxx>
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

struct Solid {
    TopoDS_Shape shape;
    std::string name;
    std::optional<Quantity_Color> color = {};
};

/// The names that a file gives to its solids themselves, beside those of the parts that contain them.
using OwnNames = std::unordered_map<const Standard_Transient*, std::string>;

OwnNames namesOfSolids(const XSControl_Reader& reader) {
    OwnNames names;
    const auto& process = reader.WS()->TransferReader()->TransientProcess();
    for (int i = 1; i <= process->NbMapped(); ++i) {
        const auto item = Handle(StepRepr_RepresentationItem)::DownCast(process->Mapped(i));
        if (item.IsNull() || item->Name().IsNull() || item->Name()->IsEmpty())
            continue;
        const TopoDS_Shape shape = TransferBRep::ShapeResult(process->MapItem(i));
        if (!shape.IsNull() && shape.ShapeType() == TopAbs_SOLID)
            names.emplace(shape.TShape().get(), item->Name()->ToCString());
    }
    return names;
}

/// Finds the solids of a document, with their names and colours. The surfaces of a part that belong to no
/// solid form another one for each colour.
class SolidFinder {
public:
    SolidFinder(const Handle(TDocStd_Document) & document, OwnNames names) : names_(std::move(names)) {
        for (XCAFPrs_DocumentExplorer part(document, XCAFPrs_DocumentExplorerFlags_OnlyLeafNodes);
             part.More(); part.Next())
            add(part.Current());
        for (Solid& each : loose_)
            solids_.push_back(std::move(each));
    }
    std::vector<Solid> take() { return std::move(solids_); }

private:
    void add(const XCAFPrs_DocumentNode& part) {
        const TopoDS_Shape shape = XCAFDoc_ShapeTool::GetShape(part.RefLabel);
        if (shape.IsNull())
            return;
        styles_.Clear();
        XCAFPrs::CollectStyleSettings(part.RefLabel, {}, styles_);
        std::string name;
        if (Handle(TDataStd_Name) known; part.RefLabel.FindAttribute(TDataStd_Name::GetID(), known)) {
            name.resize(std::size_t(known->Get().LengthOfCString()));
            Standard_PCharacter bytes = name.data();
            known->Get().ToUTF8CString(bytes);
        }
        std::optional<Quantity_Color> color;
        if (part.Style.IsSetColorSurf())
            color = part.Style.GetColorSurf();
        // A colour of this instance alone counts more than those of the part, which all instances share.
        Quantity_Color ofInstance;
        const bool isColored =
            part.Label != part.RefLabel &&
            XCAFDoc_DocumentTool::ColorTool(part.Label)->GetColor(part.Label, XCAFDoc_ColorSurf, ofInstance);
        const auto colorHere = [&](const TopoDS_Shape& solid) {
            return isColored ? ofInstance : colorOf(solid, color);
        };
        for (TopExp_Explorer found(shape, TopAbs_SOLID); found.More(); found.Next()) {
            const auto own = names_.find(found.Current().TShape().get());
            solids_.push_back({found.Current().Moved(part.Location), own == names_.end() ? name : own->second,
                               colorHere(found.Current())});
        }
        // Some files list each surface of a body by itself, as if it was a part.
        std::vector<Solid> ofPart;
        std::vector<Solid>& bodies = shape.ShapeType() == TopAbs_FACE ? loose_ : ofPart;
        const BRep_Builder builder;
        for (TopExp_Explorer found(shape, TopAbs_FACE, TopAbs_SOLID); found.More(); found.Next()) {
            const auto colorOfFace = colorHere(found.Current());
            auto alike = std::ranges::find(bodies, colorOfFace, &Solid::color);
            if (alike == bodies.end()) {
                TopoDS_Compound surfaces;
                builder.MakeCompound(surfaces);
                alike = bodies.insert(alike, {surfaces, name, colorOfFace});
            }
            builder.Add(alike->shape, found.Current().Moved(part.Location));
        }
        std::ranges::move(ofPart, std::back_inserter(solids_));
    }

    /// The colour of a solid: its own, or that of most of its faces, or that of its part.
    std::optional<Quantity_Color> colorOf(const TopoDS_Shape& solid,
                                          const std::optional<Quantity_Color>& ofPart) const {
        const auto own = [this](const TopoDS_Shape& shape) {
            const auto* const style = styles_.Seek(shape);
            return style && style->IsSetColorSurf() ? std::optional(style->GetColorSurf()) : std::nullopt;
        };
        std::vector<std::pair<std::optional<Quantity_Color>, int>> counted;
        for (TopExp_Explorer found(solid, TopAbs_FACE); found.More(); found.Next()) {
            const auto color = own(found.Current());
            const auto known = std::ranges::find(counted, color, &decltype(counted)::value_type::first);
            if (known == counted.end())
                counted.emplace_back(color, 1);
            else
                ++known->second;
        }
        const auto most = std::ranges::max_element(counted, {}, &decltype(counted)::value_type::second);
        if (most != counted.end() && most->first)
            return most->first;
        const auto whole = own(solid);
        return whole ? whole : ofPart;
    }

    const OwnNames names_;
    XCAFPrs_IndexedDataMapOfShapeStyle styles_;
    std::vector<Solid> solids_, loose_;
};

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

/// The places from which the points of each solid are measured.
std::vector<DrGePoint3d> originsOf(const std::vector<Solid>& solids) {
    constexpr double millimetre = 0.1;
    Ks::Origins origins;
    std::vector<DrGePoint3d> found;
    for (const Solid& solid : solids) {
        gp_XYZ at;
        if (const TopExp_Explorer corner(solid.shape, TopAbs_VERTEX); corner.More())
            at = BRep_Tool::Pnt(TopoDS::Vertex(corner.Current())).XYZ() * millimetre;
        found.push_back(origins.near({at.X(), at.Y(), at.Z()}));
    }
    return found;
}

TopoDS_Shape movedBy(const TopoDS_Shape& shape, const DrGePoint3d& origin) {
    constexpr double centimetre = 10;
    gp_Trsf shift;
    shift.SetTranslation(gp_Vec(-origin.x, -origin.y, -origin.z) * centimetre);
    return shape.Moved(shift);
}

void describe(const Solid& solid, const DrGePoint3d& origin, std::ostream& lines) {
    double red = -1, green = -1, blue = -1;
    if (solid.color)
        solid.color->Values(red, green, blue, Quantity_TOC_sRGB);
    std::string name = solid.name;
    std::ranges::replace_if(
        name, [](char each) { return each == '\n' || each == '\r'; }, ' ');
    lines << origin.x << ' ' << origin.y << ' ' << origin.z << ' ' << red << ' ' << green << ' ' << blue
          << ' ' << name << '\n';
}

/// Writes the mesh files and the file "solids". Returns the number of solids.
std::size_t writeAll(const std::vector<Solid>& solids, const fs::path& folder) {
    const auto fileOf = [&folder](std::size_t number) { return folder / std::to_string(number); };
    std::vector<char> isWritten(solids.size());
    const std::vector<DrGePoint3d> origins = originsOf(solids);
    tbb::parallel_for(std::size_t(0), solids.size(), [&](std::size_t i) {
        const Ks::Mesh mesh = Ks::meshOf(movedBy(solids[i].shape, origins[i]));
        if (mesh.triangles.empty())
            return;
        std::ofstream target(fileOf(i), std::ios::binary);
        if (!(target << Ks::MeshFile::write(mesh) << std::flush))
            ::_exit(noRoom);
        isWritten[i] = true;
    });
    std::size_t written = 0;
    std::ofstream lines(folder / "solids");
    lines.precision(15);
    for (std::size_t i = 0; i < solids.size(); ++i) {
        if (!isWritten[i])
            continue;
        fs::rename(fileOf(i), fileOf(written++));
        describe(solids[i], origins[i], lines);
    }
    if (!lines.flush())
        ::_exit(noRoom);
    return written;
}

/// Whether names in the file can be read as UTF-8. Older programs write Latin-1.
bool isUtf8(const fs::path& file) {
    std::ifstream lines(file, std::ios::binary);
    for (std::string line; std::getline(lines, line);) {
        if (!QUtf8StringView(line.data(), qsizetype(line.size())).isValidUtf8())
            return false;
    }
    return true;
}

bool hasFailures(const XSControl_Reader& reader) {
    return !reader.WS()->ModelCheckList(false).IsEmpty(true) ||
           !reader.WS()->TransferReader()->TransientProcess()->CheckList(true).IsEmpty(true);
}

const XSControl_Reader& basis(STEPCAFControl_Reader& reader) {
    // Only names and colours are needed.
    reader.SetLayerMode(false);
    reader.SetPropsMode(false);
    reader.SetSHUOMode(false);
    reader.SetGDTMode(false);
    reader.SetMatMode(false);
    reader.SetViewMode(false);
    return reader.Reader();
}

const XSControl_Reader& basis(IGESCAFControl_Reader& reader) {
    reader.SetLayerMode(false);
    return reader;
}

template <class Reader>
bool translate(Reader&& reader, const fs::path& file, const fs::path& folder) {
    const XSControl_Reader& basic = basis(reader);
    if (!isUtf8(file))
        Interface_Static::SetCVal("read.step.codepage", "iso8859-1");
    if (reader.ReadFile(file.c_str()) != IFSelect_RetDone)
        return false;
    const Handle(PrintedProgress) progress = new PrintedProgress;
    Message_ProgressScope whole(progress->Start(), nullptr, 2);
    Handle(TDocStd_Document) document = new TDocStd_Document("XmlXCAF");
    reader.Transfer(document, whole.Next());
    const auto solids = SolidFinder(document, namesOfSolids(basic)).take();
    std::vector<TopoDS_Shape> shapes;
    std::ranges::transform(solids, std::back_inserter(shapes), &Solid::shape);
    triangulateAll(shapes, whole.Next());
    const std::size_t written = writeAll(solids, folder);
    return (written == solids.size() && !hasFailures(basic)) || std::ofstream(folder / "incomplete");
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
        translated = isIges ? translate(IGESCAFControl_Reader(), file, folder)
                            : translate(STEPCAFControl_Reader(), file, folder);
    } catch (...) {
        // The library's exceptions are not derived from the standard ones.
        translated = false;
    }
    // Exits without destroying the model, which takes long for a large one.
    ::_exit(translated ? 0 : 1);
}
