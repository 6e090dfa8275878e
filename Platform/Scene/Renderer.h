#pragma once

#include "Platform/Scene/ViewFragment.h"

#include <QtGui/QImage>

namespace Ks::Scene {

/// Draws views. Each canvas has one: it calls `draw` when the view has changed. While nothing changes, it
/// calls `refine` from the event loop until that returns false.
class Renderer {
public:
    /// No picture is wider or higher, in pixels.
    static constexpr int largestSide = 16384;

    Renderer();
    ~Renderer();

    /// Draws a picture at once, for a view that moves. `size` is in pixels of the screen. `scale` says how
    /// many of them are as wide as a pixel of the window.
    QImage draw(ViewNode& view, QSize size, double scale = 1);
    /// Works for a moment on a smoother picture, and replaces `picture` after every few rounds of rays.
    /// Returns false when the picture can't get better.
    bool refine(QImage& picture);

    /// The options for a finished picture, such as one for a file.
    struct Picture {
        bool transparentBackground = false;
        bool antiAliasing = true;
        /// The number of rays through each pixel, at most 16. Shadows need many, edges few. Without
        /// `antiAliasing` it is always one, and solids have no shadows.
        int samples = 16;
        /// How wide lines are, compared with those on the screen.
        double scale = 1;
        /// Whether selected objects look selected.
        bool showsSelection = true;
        /// With a title, the user sees the progress under it. If he cancels, the picture is null.
        IString title;
    };
    static QImage picture(ViewNode& view, QSize size, const Picture& options);
    static QImage picture(ViewNode& view, QSize size) { return picture(view, size, {}); }
    /// Returns `model`, a picture of the view's model, with the rest of the view over it, such as a reticle.
    static QImage withOverlays(ViewNode& view, QSize size, const QImage& model, double scale = 1);

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace Ks::Scene
