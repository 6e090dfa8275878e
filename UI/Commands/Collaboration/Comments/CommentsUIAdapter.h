#pragma once

#include "Platform/Data/Comments/CommentRequest.h"

namespace Ku::Commands {

namespace Comments = Ks::CloudBrowser::Comments;

/// The active view and its design's unit of length, as comments keep them.
class CommentsUIAdapter : public Comments::UIAdapter {
public:
    std::unique_ptr<Comments::CameraInfo> getActiveCamera() const override;
    /// Shows at least what the camera saw, whatever the shape of the view is now.
    void setActiveCamera(const Comments::CameraInfo& camera) override;
    double toActiveUnit(double length) const override;
    DrGePoint3d toActiveUnit(const DrGePoint3d& point) const override;
    double fromActiveUnit(double length) const override;
    DrGePoint3d fromActiveUnit(const DrGePoint3d& point) const override;
};

}  // namespace Ku::Commands
