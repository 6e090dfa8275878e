#pragma once

#include "Platform/Scene/ViewFragment.h"

#include <QtGui/QImage>

namespace Ks::Scene {

/// Draws views. A canvas keeps one: it calls `draw` whenever the view has changed, and while nothing changes
/// it calls `refine` from the event loop until that answers false. After that there is nothing to do.
class Renderer {
public:
    Renderer();
    ~Renderer();

    /// The picture at once, for a view that moves. The size is in pixels of the screen, of which `scale` make
    /// one of the window.
    QImage draw(ViewNode& view, QSize size, double scale = 1);
    /// Works for a moment on making the last picture smoother, and now and then replaces it. False, and the
    /// picture stays, when it is as good as it gets.
    bool refine(QImage& picture);

    /// A finished picture, for files.
    struct Picture {
        bool transparentBackground = false;
        bool antiAliasing = true;
        /// Looks through each pixel, at most 16. Shadows need many, edges few.
        int samples = 16;
        /// With one, the picture is refined as long work of this title, and is null when that is cancelled.
        IString title;
    };
    static QImage picture(ViewNode& view, QSize size, const Picture& options);
    static QImage picture(ViewNode& view, QSize size) { return picture(view, size, {}); }
    /// Paints what a view has besides its model, such as a reticle, over a picture of that.
    static QImage withOverlays(ViewNode& view, QSize size, const QImage& model, double scale = 1);

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace Ks::Scene
