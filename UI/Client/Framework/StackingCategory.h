#pragma once

namespace Ku {

/// A command that pauses others takes the place of a running one of its own category: Zoom replaces Pan.
enum class StackingCategory {
    noCategory,
    cameraStackingCategory,
    viewStackingCategory,
    adaptiveSnapCategory
};

/// A second base of the commands that have a category.
class IStackingCategory {
public:
    virtual StackingCategory onStackingCategory() const = 0;

protected:
    ~IStackingCategory() = default;
};

}  // namespace Ku
