#include "Platform/Scene/Renderer.h"

#include "Platform/Scene/Layer.h"

namespace Ks::Scene {

namespace {

/// After so many looks through each pixel nobody sees a difference any more.
constexpr int finished = 64;
/// Shadows of fewer looks are grainy: until then the first picture stays.
constexpr int presentable = 16;
constexpr int largestSide = 16384;

}  // namespace

struct Renderer::State {
    std::vector<Layer> layers;
    Size2 size;
    int samples = 0;

    void begin(ViewNode& view, Size2 picture) {
        size = picture;
        samples = 0;
        const auto& fragments = view.viewFragments();
        layers.resize(fragments.size());
        for (std::size_t i = 0; i < fragments.size(); ++i)
            layers[i].begin(*fragments[i], view.colors(), size, i == 0);
    }
    void trace(int sample) {
        for (auto& layer : layers)
            layer.trace(sample);
    }
    void paint(QImage& picture) const {
        for (const auto& layer : layers)
            layer.paint(picture);
    }
};

Renderer::Renderer() : state_(std::make_unique<State>()) {}
Renderer::~Renderer() = default;

QImage Renderer::draw(ViewNode& view, QSize size) {
    size = size.boundedTo({largestSide, largestSide});
    if (size.isEmpty())
        return {};
    state_->begin(view, {size.width(), size.height()});
    state_->trace(0);
    QImage picture(size, QImage::Format_ARGB32_Premultiplied);
    if (state_->layers.empty())
        picture.fill(
            QColor::fromRgbF(view.colors().top.red, view.colors().top.green, view.colors().top.blue));
    state_->paint(picture);
    return picture;
}

bool Renderer::refine(QImage& picture) {
    auto& state = *state_;
    if (state.layers.empty() || state.samples >= finished ||
        picture.size() != QSize(state.size.width, state.size.height))
        return false;
    state.trace(++state.samples);
    if (state.samples % presentable == 0)
        state.paint(picture);
    return state.samples < finished;
}

QImage Renderer::picture(ViewNode& view, QSize size, const Picture& options) {
    const auto colors = view.colors();
    auto background = colors;
    if (options.transparentBackground)
        background.top.alpha = background.bottom.alpha = 0;
    Renderer renderer;
    auto& state = *renderer.state_;
    size = size.boundedTo({largestSide, largestSide});
    if (size.isEmpty())
        return {};
    state.size = {size.width(), size.height()};
    const auto& fragments = view.viewFragments();
    state.layers.resize(fragments.size());
    for (std::size_t i = 0; i < fragments.size(); ++i)
        state.layers[i].begin(*fragments[i], background, state.size, i == 0);
    QImage picture(size, QImage::Format_ARGB32_Premultiplied);
    picture.fill(0);
    state.trace(0);
    if (options.antiAliasing)
        for (int sample = 1; sample <= std::clamp(options.samples, 1, finished); ++sample)
            state.trace(sample);
    state.paint(picture);
    return picture;
}

}  // namespace Ks::Scene
