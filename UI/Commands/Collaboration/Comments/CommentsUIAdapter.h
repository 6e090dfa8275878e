#pragma once

#include "Platform/Data/Comments/CommentRequest.h"

namespace Ku::Commands {

namespace Comments = Ks::CloudBrowser::Comments;

/// Gives the comments service access to the camera of the active view and to the design's unit of length.
class CommentsUIAdapter : public Comments::UIAdapter {
public:
    std::unique_ptr<Comments::CameraInfo> getActiveCamera() const override;
    /// If the view now has another aspect ratio, an orthographic camera still shows at least what it saw. A
    /// perspective camera keeps its angle, so a narrower view may show less.
    void setActiveCamera(const Comments::CameraInfo& camera) override;
    double toActiveUnit(double length) const override;
    DrGePoint3d toActiveUnit(const DrGePoint3d& point) const override;
    double fromActiveUnit(double length) const override;
    DrGePoint3d fromActiveUnit(const DrGePoint3d& point) const override;
    /// The factor that converts lengths to the design's own unit. They were stored when it had the unit with
    /// this abbreviation.
    double factorToActiveUnit(const Ks::IString& formerUnit) const;
};

}  // namespace Ku::Commands
