/*
 * Answers which kinds a MIME type belongs to and which extension goes with it, all from one
 * constant table. The yes-or-no questions pass a mask to `is`, which tests it against the row that
 * `find` returns, and the extension is read from the same row. A type without a row is of no kind
 * and has no extension.
 */
#include "Platform/Data/Cloud/FileKinds.h"

#include <algorithm>

namespace Ks {

namespace {

// Each value is a separate bit, so that a row can combine kinds. A row with 0 only supplies an
// extension.
enum Kind { design = 1, native = 2, electronics = 4, foreign = 8, image = 16 };

struct Type {
    const char* name;
    const char* extension;
    int kind;
};

// Names have to be unique, since the search stops at the first match. Extensions may repeat: both
// schematic types give "vsch", but one has 2 | 4 = 6 and is native, the other only 4.
constexpr Type types[] = {
    {"application/vnd.varnholt.veltra", "v3d", design | native},
    {"application/vnd.varnholt.v3d", "v3d", design | native},
    {"application/vnd.varnholt.veltradoc", "v2d", native},
    {"application/vnd.varnholt.veltradrawingtemplate", "v2t", native},
    {"application/vnd.varnholt.veltrasch", "vsch", native | electronics},
    {"application/vnd.varnholt.veltrabrd", "vbrd", native | electronics},
    {"application/vnd.varnholt.veltraprj", "vprj", native | electronics},
    {"application/vnd.varnholt.veltralbr", "vlbr", native | electronics},
    {"application/vnd.varnholt.vsch", "vsch", electronics},
    {"application/vnd.varnholt.vbrd", "vbrd", electronics},
    {"application/vnd.varnholt.vprj", "vprj", electronics},
    {"application/vnd.varnholt.vlbr", "vlbr", electronics},
    {"application/vnd.varnholt.vcam", "vcam", 0},
    {"application/vnd.varnholt.vsim", "vsim", 0},
    {"application/vnd.varnholt.solidworks.part", "sldprt", foreign},
    {"application/vnd.varnholt.solidworks.assembly", "sldasm", foreign},
    {"application/vnd.varnholt.solidedge.part", "par", foreign},
    {"application/vnd.varnholt.step", "step", foreign},
    {"application/vnd.varnholt.artifex.assembly", "", foreign},
    {"application/vnd.varnholt.artifex.part", "", foreign},
    {"application/vnd.varnholt.siemens", "", foreign},
    {"application/vnd.varnholt.cad", "", foreign},
    {"application/vnd.varnholt.ProE", "", foreign},
    {"application/image", "", image},
    {"application/pdf", "pdf", 0},
    {"application/xls", "xls", 0},
    {"application/doc", "doc", 0},
};

// The whole name has to match, including upper and lower case.
const Type* find(std::string_view mimeType) {
    const auto found = std::find_if(std::begin(types), std::end(types),
                                    [&](const Type& type) { return mimeType == type.name; });
    return found != std::end(types) ? found : nullptr;
}

// One common bit is enough: for the mask 1 | 8 = 9, a STEP file with 8 passes.
bool is(std::string_view mimeType, int kind) {
    const Type* type = find(mimeType);
    return type && (type->kind & kind);
}

}  // namespace

namespace CloudFileUtility {

bool isDesignFile(std::string_view mimeType) {
    return is(mimeType, design);
}
bool isNativeFile(std::string_view mimeType) {
    return is(mimeType, native);
}
bool isECADFile(std::string_view mimeType) {
    return is(mimeType, electronics);
}
bool isMechanicalDesignFile(std::string_view mimeType) {
    return is(mimeType, design | foreign);
}
bool isFilePlusItem(std::string_view mimeType) {
    return is(mimeType, foreign);
}
bool isImage(std::string_view mimeType) {
    return is(mimeType, image);
}

}  // namespace CloudFileUtility

HString LoquoUtilities::mapMimeTypeToExtension(std::string_view mimeType) {
    const Type* type = find(mimeType);
    // An unknown type and a row without an extension look the same to the caller.
    return type ? type->extension : "";
}

}  // namespace Ks
