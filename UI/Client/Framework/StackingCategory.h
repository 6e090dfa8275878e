#pragma once

namespace Ku {

/// A command that pauses others replaces a running one of its own category: Zoom replaces Pan.
enum class StackingCategory {
    noCategory,
    cameraStackingCategory,
    viewStackingCategory,
    adaptiveSnapCategory
};

/// An additional base class for commands that have a category.
class IStackingCategory {
public:
    virtual StackingCategory onStackingCategory() const = 0;

protected:
    ~IStackingCategory() = default;
};

}  // namespace Ku
