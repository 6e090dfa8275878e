#include "Platform/Data/Documents/DesignLimits.h"

#include "Platform/Base/StringTable.h"
#include "Platform/Data/Documents/Asset.h"
#include "Platform/Data/Documents/Components.h"

#include <tbb/parallel_for.h>

#include <cmath>
#include <mutex>
#include <unordered_map>

namespace Ks::DesignLimits {

namespace {

/// A component takes two levels: its instance and itself.
constexpr int mostLevels = 200;
/// An object counts as often as it is shown.
constexpr std::size_t mostObjects = 1'000'000;

struct Breach {
    const char *key, *english, *code = "LIMIT";
};
constexpr Breach endless{"DesignDamaged", "The file is damaged or no design: ", "DAMAGED"};
constexpr Breach tooDeep{"DesignTooDeep",
                         "The design can't be opened, since its components are nested too deeply: "};
constexpr Breach tooMany{"DesignTooLarge",
                         "The design can't be opened, since it shows more than a million objects: "};
constexpr Breach tooFar{
    "DesignTooFar",
    "The design can't be opened, since parts of it lie more than 10,000 km from its origin: "};

constexpr Breach noNumber{"DesignNumber",
                          "The design can't be opened, since it holds a number beyond all measure: "};

/// False also for a value that is not a number.
bool isMeasurable(double number) {
    return std::abs(number) <= largestNumber;
}

bool isMeasurable(const Property& property) {
    const auto* const number = std::get_if<double>(&property);
    const auto* const whole = std::get_if<std::int64_t>(&property);
    const auto* const list = std::get_if<std::vector<double>>(&property);
    return (!number || isMeasurable(*number)) && (!whole || isMeasurable(double(*whole))) &&
           (!list || std::ranges::all_of(*list, [](double each) { return isMeasurable(each); }));
}

/// The size of an object with everything inside it.
struct Size {
    int levels = 1;
    std::size_t objects = 1;
    double radius = 0;

    void add(const Size& inner) {
        levels = std::max(levels, inner.levels + 1);
        objects += inner.objects;
        radius = std::max(radius, inner.radius);
    }
};

/// An upper limit for the factor by which the matrix stretches a length. For rotations it is 1, so that a
/// design doesn't seem larger with each nested rotation.
double stretchOf(const DrGeMatrix3d& matrix) {
    const auto& m = matrix.entry;
    double largest = 0;
    for (int i = 0; i < 3; ++i) {
        double sum = 0;
        for (int j = 0; j < 3; ++j)
            sum += std::abs(m[0][i] * m[0][j] + m[1][i] * m[1][j] + m[2][i] * m[2][j]);
        largest = std::max(largest, sum);
    }
    return std::sqrt(largest);
}

double radiusOf(const BBox& box) {
    return box.isEmpty() ? 0 : box.midPt().asVector().length() + box.diameter() / 2;
}

/// Measures each object once, even if it is shown many times.
class Survey {
public:
    Size measure(const Entity& entity, int level) {
        const auto [known, isNew] = sizes_.try_emplace(&entity);
        std::optional<Size>& result = known->second;
        if (!isNew && !result)
            throw endless;
        if (level + (result ? result->levels : 1) > mostLevels)
            throw tooDeep;
        if (!isNew)
            return *result;

        Size size;
        for (const Entity* child : entity.children())
            size.add(measure(*child, level + 1));
        if (const auto* instance = dynamic_cast<const Comp::ComponentInstance*>(&entity))
            size.add(placed(*instance, level + 1));
        else if (const auto* object = dynamic_cast<const DesignObject*>(&entity); object && size.objects == 1)
            size.radius = radiusOf(object->bounds());
        if (size.objects > mostObjects)
            throw tooMany;
        if (!(size.radius <= farthest))
            throw tooFar;
        return *(result = size);
    }

    /// Measures the components in other documents together, since their data are spread over the memory.
    /// Those that can't be measured are left to `measure`.
    void measureLinked(const Asset& asset) {
        std::vector<const Comp::ComponentInstance*> instances;
        for (const auto& [id, entity] : asset.entities()) {
            if (const auto* instance = dynamic_cast<const Comp::ComponentInstance*>(entity.get()))
                instances.push_back(instance);
        }
        std::mutex mutex;
        tbb::parallel_for(tbb::blocked_range(instances.begin(), instances.end(), 256), [&](const auto& some) {
            Survey survey;
            try {
                for (const auto* instance : some) {
                    if (instance->isXDocumentRef())
                        survey.measure(*instance, 0);
                }
            } catch (const Breach&) {
                return;
            }
            const std::lock_guard lock(mutex);
            sizes_.merge(survey.sizes_);
        });
    }

private:
    Size placed(const Comp::ComponentInstance& instance, int level) {
        const Comp::Component* target = instance.targetComponent();
        const auto known = sizes_.find(target);
        // Designs may refer to each other in a circle, which is only followed once.
        if (!target || (instance.isXDocumentRef() && known != sizes_.end() && !known->second))
            return {};
        Size size = measure(*target, level);
        const DrGeMatrix3d transform = instance.transform();
        size.radius = size.radius * stretchOf(transform) + transform.origin().asVector().length();
        return size;
    }

    /// Empty while the object is being measured.
    std::unordered_map<const Entity*, std::optional<Size>> sizes_;
};

}  // namespace

Status check(const Asset& asset, const IString& path) {
    try {
        Survey survey;
        survey.measureLinked(asset);
        for (const auto& [id, entity] : asset.entities()) {
            survey.measure(*entity, 0);
            for (const auto& [key, property] : entity->properties()) {
                if (!isMeasurable(property))
                    throw noNumber;
            }
        }
        return {};
    } catch (const Breach& breach) {
        return StatusCode::makeError(
            StringTable::getLocalizedString("Platform", breach.key, breach.english) + path, breach.code);
    }
}

}  // namespace Ks::DesignLimits
