#include "Platform/Base/StringTable.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/Translator.h"

#include <QtCore/QLibrary>

#include <dlfcn.h>

namespace Ks {

namespace {

/// The module for exact geometry lies beside this one. It is large, so only those who open such a file load
/// it.
QString module() {
    Dl_info own{};
    dladdr(reinterpret_cast<void*>(&module), &own);
    return QString::fromStdString(std::filesystem::path(own.dli_fname).parent_path() / "libKsCadFiles.so");
}

/// Turns the solids of a file into bodies, with surfaces as fine as the eye wants them.
class CadTranslator : public Translator {
public:
    using Translator::Translator;

protected:
    bool read(const IString& path, Asset* into, Status& status) const override {
        using Read = void (*)(const IString&, std::vector<Mesh>&, Status&);
        const auto read = reinterpret_cast<Read>(QLibrary::resolve(module(), "readCadFile"));
        if (!read) {
            status.addError(StringTable::getLocalizedString("Platform", "NoCadFiles",
                                                            "Files of this kind can't be read here: ") +
                            path);
            return false;
        }
        std::vector<Mesh> solids;
        read(path, solids, status);
        std::erase_if(solids, [](const Mesh& mesh) { return mesh.triangles.empty(); });
        auto* const root = query<Comp::ComponentAssetAdapter>(into->adapter())->rootComponent();
        for (Mesh& mesh : solids)
            into->create<Geometry::Body>(root, L"Body")->mesh(std::make_shared<const Mesh>(std::move(mesh)));
        return !solids.empty() && status.isOk();
    }
};

/// Offered where the module is there.
std::unique_ptr<CadTranslator> offer(const char* identifier, const wchar_t* name, const wchar_t* extensions) {
    return QFile::exists(module()) ? std::make_unique<CadTranslator>(identifier, name, extensions) : nullptr;
}

const auto step = offer("STEPTranslator", L"STEP Files", L"*.step;*.stp");
const auto iges = offer("IGESTranslator", L"IGES Files", L"*.iges;*.igs");

}  // namespace
}  // namespace Ks
