/*
 * Reads a STEP or IGES file into one shape, then turns each solid in it into a mesh, or the whole
 * shape if it holds no solid. The extension alone picks the reader, and both readers are used
 * through their common base class. A Standard_Failure from the library ends up as an error in the
 * status.
 */
#include "Platform/Base/StringTable.h"
#include "Platform/CadFiles/Tessellation.h"

#include <IGESControl_Reader.hxx>
#include <Message.hxx>
#include <Message_Messenger.hxx>
#include <Message_PrinterOStream.hxx>
#include <STEPControl_Reader.hxx>
#include <Standard_Failure.hxx>
#include <TopExp_Explorer.hxx>

namespace {

// Gives a null shape if the file can't be read or none of its roots can be transferred. Several
// results come back as one compound.
TopoDS_Shape shapeIn(XSControl_Reader& reader, const Ks::HString& path) {
    if (reader.ReadFile(path.c_str()) != IFSelect_RetDone || reader.TransferRoots() == 0)
        return {};
    return reader.OneShape();
}

}  // namespace

/// The solids of a STEP or IGES file. What belongs to none makes one of its own.
extern "C" void readCadFile(const Ks::IString& path, std::vector<Ks::Mesh>& solids, Ks::Status& status) {
    // What is wrong with a file is said in the window, not on the console.
    Message::DefaultMessenger()->RemovePrinters(STANDARD_TYPE(Message_Printer));
    try {
        const Ks::IString extension = std::filesystem::path(path).extension().wstring();
        const bool isIges = Ks::Strings::equalIgnoringCase(extension, L".igs") ||
                            Ks::Strings::equalIgnoringCase(extension, L".iges");
        STEPControl_Reader step;
        IGESControl_Reader iges;
        // The cast gives both branches one type, a reference to the base, so neither reader is
        // copied.
        const TopoDS_Shape shape =
            shapeIn(isIges ? static_cast<XSControl_Reader&>(iges) : step, Ks::ToHString(path));
        if (shape.IsNull())
            return;
        for (TopExp_Explorer found(shape, TopAbs_SOLID); found.More(); found.Next())
            solids.push_back(Ks::tessellate(found.Current()));
        if (solids.empty())
            solids.push_back(Ks::tessellate(shape));
    } catch (const Standard_Failure& failure) {
        status.addError(
            Ks::StringTable::getLocalizedString("Platform", "CadFileDamaged", "The file is damaged: ") +
            path + L" (" + Ks::ToIString(failure.GetMessageString()) + L")");
    }
}
