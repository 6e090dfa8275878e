/*
 * Builds a set of sample designs in memory and writes each one to a file in the given folder.
 * `makeSampleDesigns` goes through the list from `plans()` in order: it creates a document, gives
 * it its identity, lets the plan's function draw into it through a `Draft`, and saves it. Finished
 * documents stay referenced until the function returns, because later plans insert them or link to
 * them.
 */
#include "Platform/Data/Documents/SampleDesigns.h"

#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/LinkedGeometry.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Documents/Shapes.h"

#include <numbers>

namespace Ks {

namespace {

struct Look {
    const wchar_t* appearance;
    std::vector<double> color;
};
const Look steel{L"Steel Satin", {0.62, 0.65, 0.69}}, brass{L"Brass Polished", {0.80, 0.62, 0.30}},
    red{L"Paint Gloss", {0.76, 0.24, 0.20}}, glass{L"Glass Clear", {0.95, 0.93, 0.80}},
    wood{L"Plastic Matte", {0.80, 0.62, 0.30}};

constexpr double degree = std::numbers::pi / 180;

/// A design under construction. Lengths are centimetres.
class Draft {
public:
    // Keeps plain pointers to the asset and its adapter, so the document has to outlive the draft.
    explicit Draft(Document* document)
        : asset_(document->activeAsset()), adapter_(query<Comp::ComponentAssetAdapter>(asset_->adapter())) {}

    Document& document() const { return *asset_->document(); }
    Comp::Component* root() const { return adapter_->rootComponent(); }

    void body(Comp::Component* into, std::wstring_view name, std::shared_ptr<const Mesh> mesh,
              const Look& look) const {
        auto* body = asset_->create<Geometry::Body>(into, name);
        body->mesh(std::move(mesh));
        body->appearance(look.appearance);
        body->color(look.color);
    }
    // Makes a component with a single body but doesn't place it. `insert` does that, and can be
    // called several times for the same component, as `lampArm` does with its knuckle.
    Comp::Component* component(const IString& name, std::shared_ptr<const Mesh> mesh,
                               const Look& look) const {
        auto* made = adapter_->newComponent(name);
        body(made, L"Body", std::move(mesh), look);
        return made;
    }
    Comp::ComponentInstance* insert(Comp::Component* component, const DrGeMatrix3d& place) const {
        return adapter_->insert(component, root(), place);
    }
    void insert(Document* other, const DrGeMatrix3d& place) const { adapter_->insert(other, root(), place); }
    void jointOrigin(std::wstring_view name, const DrGePoint3d& at) const {
        asset_->create<Comp::JointOrigin>(root(), name)->transform(DrGeMatrix3d::translation(at.asVector()));
    }
    void workPlane(std::wstring_view name, const DrGeMatrix3d& place, double size) const {
        auto* plane = asset_->create<Geometry::WorkPlane>(root(), name);
        plane->transform(place);
        plane->size(size);
    }
    // Flattens the outline to x, y, x, y and repeats the first point to close the curve, so a
    // triangle gives eight numbers. The outline must not be empty.
    void sketch(std::wstring_view name, const DrGeMatrix3d& place,
                const std::vector<std::array<double, 2>>& outline) const {
        std::vector<double> curve;
        for (const auto& [x, y] : outline)
            curve.insert(curve.end(), {x, y});
        curve.insert(curve.end(), {outline[0][0], outline[0][1]});
        auto* made = asset_->create<Geometry::Sketch>(root(), name);
        made->transform(place);
        made->curves({curve});
    }

private:
    Asset* const asset_;
    const Comp::ComponentAssetAdapter* const adapter_;
};

using Outline = std::vector<std::array<double, 2>>;
using Open = std::vector<StrongRef<Document>>;

/// Turns the xy plane upright, so that its y axis becomes z.
const DrGeMatrix3d upright = DrGeMatrix3d::rotation(90 * degree, DrGeVector3d::kXAxis);

void lampBase(const Draft& design, const Open&) {
    const Outline foot{{0, 0}, {8, 0}, {8, 1}, {7.2, 1.8}, {0, 1.8}};
    design.body(design.root(), L"Foot", Shapes::revolved(foot), steel);
    design.body(design.root(), L"Post", Shapes::revolved({{0, 1.8}, {0.8, 1.8}, {0.8, 6}, {0, 6}}), brass);
    design.sketch(L"Foot Outline", upright, foot);
    design.workPlane(L"Top of Post", DrGeMatrix3d::translation({0, 0, 6}), 4);
    design.jointOrigin(L"Arm Joint", {0, 0, 6});
}

void lampArm(const Draft& design, const Open&) {
    auto* rod = design.component(L"Rod", Shapes::cylinder(0.5, 22), brass);
    auto* knuckle = design.component(L"Knuckle", Shapes::cylinder(1.1, 1.6), steel);
    // The knuckle's cylinder goes along z from 0 to 1.6. The turn lays it along y from 0 to -1.6,
    // and the shift by 0.8, applied second, centres it on the arm's axis.
    const DrGeMatrix3d across =
        DrGeMatrix3d::translation({0, 0.8, 0}) * DrGeMatrix3d::rotation(90 * degree, DrGeVector3d::kXAxis);
    design.insert(rod, {});
    design.insert(knuckle, across);
    design.insert(knuckle, DrGeMatrix3d::translation({0, 0, 22}) * across);
    design.jointOrigin(L"Shade Joint", {0, 0, 22});
}

void lampShade(const Draft& design, const Open&) {
    const Outline shell{{6.8, 0}, {7, 0}, {2.7, 8}, {0, 8}, {0, 7.8}, {2.6, 7.8}};
    design.body(design.root(), L"Shell", Shapes::revolved(shell), red);
    Outline globe;
    // Half a circle of radius 1.8 from the lower pole to the upper one, in steps of 15 degrees.
    // The radius at both poles is set to exactly 0, since the computed sine of 180 degrees isn't
    // quite 0 and `Shapes::revolved` finds the axis by comparing with 0.
    for (int i = 0; i <= 12; ++i)
        globe.push_back({i % 12 ? 1.8 * std::sin(i * 15 * degree) : 0, -1.8 * std::cos(i * 15 * degree)});
    auto* bulb = design.component(L"Bulb", Shapes::revolved(globe), glass);
    design.insert(bulb, DrGeMatrix3d::translation({0, 0, 3.6}));
}

void deskLamp(const Draft& design, const Open& parts) {
    // The arm tilts about a point at height 7, one above the post. Its lower knuckle has a radius
    // of 1.1 and so reaches down to 5.9, just into the post.
    const DrGeMatrix3d lean =
        DrGeMatrix3d::translation({0, 0, 7}) * DrGeMatrix3d::rotation(25 * degree, DrGeVector3d::kYAxis);
    // Where the arm's upper end lands: x is 22 times the sine of 25 degrees, about 9.3, and z is 7
    // plus 22 times the cosine, about 26.9.
    const DrGePoint3d end = lean * DrGePoint3d{0, 0, 22};
    design.insert(parts[0].get(), {});
    design.insert(parts[1].get(), lean);
    // Works from right to left: the shade's top, at height 8, moves to the origin, the shade tilts
    // about it, and then the top goes to the arm's end.
    design.insert(parts[2].get(), DrGeMatrix3d::translation(end.asVector()) *
                                      DrGeMatrix3d::rotation(-30 * degree, DrGeVector3d::kYAxis) *
                                      DrGeMatrix3d::translation({0, 0, -8}));
}

void lampDrawing(const Draft& sheet, const Open& designs) {
    const auto link = sheet.document().linkMgr()->addLink(designs[0].get());
    // The assembly's own version comes first, then the documents below it, whose urls were set
    // when they were made earlier in the same run.
    std::vector<HString> drawn{ToHString(link->versionUrn())};
    for (const Document* const component : Utility::getTopologicallySortedChildren(designs[0].get()))
        drawn.push_back(ToHString(component->url()));
    link->keptVersions(std::move(drawn));
    LinkedGeometry::showViews(sheet.document(), link->name(), LinkedGeometry::drawViews(*designs[0]));
}

void wallBracket(const Draft& design, const Open&) {
    const Outline angle{{0, 0}, {6, 0}, {6, 0.4}, {1.4, 0.4}, {0.4, 1.4}, {0.4, 8}, {0, 8}};
    design.sketch(L"Profile", {}, angle);
    design.body(design.root(), L"Angle", Shapes::extruded(angle, 3), steel);
    auto* screw = design.component(
        L"Screw", Shapes::revolved({{0, 0}, {0.2, 0}, {0.2, 1.6}, {0.45, 1.9}, {0, 1.9}}, 24), brass);
    // The bracket is extruded along z, so 1.5 is the middle of its depth of 3. The turn points the
    // screw along x, from -1.4 to 0.5: it passes through the upright leg, which is 0.4 thick, and
    // its head ends 0.1 in front of it.
    for (const double height : {3.5, 6.5})
        design.insert(screw, DrGeMatrix3d::translation({-1.4, height, 1.5}) *
                                 DrGeMatrix3d::rotation(90 * degree, DrGeVector3d::kYAxis));
}

/// A configured design: with one shelf, two or three.
void shelfUnit(const Draft& design, const Open&) {
    auto* post = design.component(L"Post", Shapes::cylinder(0.8, 64), steel);
    auto* shelf = design.component(L"Shelf", Shapes::box({-2, -2, 0}, {42, 26, 1.5}), wood);
    for (const DrGeVector3d at : {DrGeVector3d{0, 0, 0}, {40, 0, 0}, {0, 24, 0}, {40, 24, 0}})
        design.insert(post, DrGeMatrix3d::translation(at));
    const auto shelfAt = [&](double height) {
        return design.insert(shelf, DrGeMatrix3d::translation({0, 0, height}));
    };
    // No row hides the top shelf, so its instance isn't kept.
    shelfAt(60);
    Comp::ComponentInstance* const lower = shelfAt(8);
    Comp::ComponentInstance* const middle = shelfAt(34);
    ConfigurationTable* const table = ConfigurationTable::make(&design.document());
    // This row hides nothing, the second hides the middle shelf, and the third hides the middle
    // and the lower one.
    table->addRow(L"Three Shelves");
    Entity* const two = table->addRow(L"Two Shelves");
    Entity* const one = table->addRow(L"One Shelf");
    table->show(two, middle, false);
    table->show(one, middle, false);
    table->show(one, lower, false);
    table->hasRules(true);
    ConfigurationTable::markConfigured(design.document(), true);
}

struct Plan {
    const wchar_t* name;
    const char* assetType;
    const char* id;
    void (*draw)(const Draft&, const Open& references);
    // Positions in `plans()`. They have to be smaller than this plan's own, since they index the
    // documents made so far.
    std::vector<std::size_t> references;
};

// A new entry belongs at the end: one put in between would shift the positions that `references`
// uses and the part numbers of the designs after it.
const std::vector<Plan>& plans() {
    static const std::vector<Plan> all{
        {L"Lamp Base", veltraAssetType, "5a3e0b6c-1c1f-4f6e-9d27-6d0f3a7b1e01", lampBase, {}},
        {L"Lamp Arm", veltraAssetType, "5a3e0b6c-1c1f-4f6e-9d27-6d0f3a7b1e02", lampArm, {}},
        {L"Lamp Shade", veltraAssetType, "5a3e0b6c-1c1f-4f6e-9d27-6d0f3a7b1e03", lampShade, {}},
        {L"Desk Lamp", veltraAssetType, "5a3e0b6c-1c1f-4f6e-9d27-6d0f3a7b1e04", deskLamp, {0, 1, 2}},
        {L"Desk Lamp Drawing", drawingAssetType, "5a3e0b6c-1c1f-4f6e-9d27-6d0f3a7b1e05", lampDrawing, {3}},
        {L"Wall Bracket", veltraAssetType, "5a3e0b6c-1c1f-4f6e-9d27-6d0f3a7b1e06", wallBracket, {}},
        {L"Shelf Unit", veltraAssetType, "5a3e0b6c-1c1f-4f6e-9d27-6d0f3a7b1e07", shelfUnit, {}},
    };
    return all;
}

}  // namespace

std::vector<SampleDesign> makeSampleDesigns(const std::filesystem::path& folder, Status& status,
                                            SampleLineages lineages) {
    std::vector<SampleDesign> samples;
    Open documents;
    for (const Plan& plan : plans()) {
        AssetType* assetType = AssetTypeMgr::get()->assetType(plan.assetType);
        const DocumentType* type = DocumentMgr::get()->documentType(assetType->defaultDocType());
        const StrongRef<Document> document = DesignFile::makeNew(type, assetType);
        // A new document already has a lineage of its own, which stays unless the known one is wanted.
        if (lineages == SampleLineages::known)
            document->lineageId(L"urn:varn.local:lineage:" + ToIString(HString(plan.id)));
        const HString lineage = ToHString(document->lineageId());
        const auto file = folder / toPath((plan.name + type->extension()));
        document->setDocumentNameSilently(plan.name);
        document->lineageUrl(ToIString(lineage));
        document->url(LinkUtility::lineageURItoVersionURI(ToIString(lineage), 1));
        document->path(ToIString(file));
        Open references;
        for (const std::size_t index : plan.references)
            references.push_back(documents[index]);
        // Has to come before the steps below, because drawing adds the links that are shortened
        // there and marks a configured design.
        plan.draw(Draft(document.get()), references);
        // The number follows the position in the list: the lamp base gets VS-1001, the shelf unit
        // VS-1007.
        PartNumbers::set(*document, L"VS-" + std::to_wstring(1001 + samples.size()));
        // The designs don't stay in this folder, so their links have only the names of the files.
        for (const auto& [name, link] : document->linkMgr()->allLinkInfos())
            link->toPath(ToIString(toPath(link->toPath()).filename()));
        // When a file can't be written, the caller gets an empty list, even if earlier designs are
        // already in the folder.
        if (!DesignFile::write(*document, ToIString(file), status))
            return {};
        documents.push_back(document);
        samples.push_back(
            {plan.name, file, lineage, plan.references,
             document->isConfiguredDesign() ? CloudFileUtility::ConfiguredDesignSubType : HString(),
             PartNumbers::versionProperties(*document)});
    }
    return samples;
}

}  // namespace Ks
