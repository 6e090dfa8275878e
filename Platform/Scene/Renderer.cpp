/*
 * Draws a view as a stack of layers, one for each view fragment, and smooths them round by round.
 * `draw` gives a first picture at once and leaves its layers in the state, where `refine` goes on
 * with them in short turns. `picture` does the same work in one go with a state of its own, so it
 * doesn't disturb a canvas.
 */
#include "Platform/Scene/Renderer.h"

#include "Platform/Base/LongWork.h"
#include "Platform/Scene/Layer.h"

namespace Ks::Scene {

namespace {

/// After each four rounds, the samples of a pixel lie evenly around its middle.
constexpr int roundsPerPicture = 4;
/// After this time `refine` returns, so that the window can react to the user.
constexpr int millisecondsPerCall = 10;

}  // namespace

struct Renderer::State {
    std::vector<Layer> layers;
    QSize size;
    double scale = 1;
    Color empty;

    // An empty size leaves no layers. `rounds` then reports the maximum, so that nobody calls
    // `State::refine`, which needs at least one layer.
    void begin(ViewNode& view, QSize wanted, const ViewColors& colors, bool isPaintedNow) {
        size = wanted.boundedTo({largestSide, largestSide});
        empty = colors.top;
        const auto& fragments = view.viewFragments();
        layers.resize(size.isEmpty() ? 0 : fragments.size());
        for (std::size_t i = 0; i < layers.size(); ++i)
            layers[i].begin(*fragments[i], colors, {size.width(), size.height()}, scale, i == 0,
                            isPaintedNow);
    }
    int rounds() const {
        return layers.empty() ? shadowRounds : std::ranges::min_element(layers, {}, &Layer::rounds)->rounds();
    }
    // The layer that is furthest behind goes next, which keeps the layers within about a round of
    // each other.
    void refine() { std::ranges::min_element(layers, {}, &Layer::rounds)->refine(); }
    QImage picture() const {
        QImage picture(size, QImage::Format_ARGB32_Premultiplied);
        if (picture.isNull())
            return picture;
        picture.setDevicePixelRatio(scale);
        if (layers.empty() || !layers.front().covers(picture))
            picture.fill(QColor::fromRgbF(empty.red, empty.green, empty.blue, empty.alpha));
        for (const auto& layer : layers)
            layer.paint(picture);
        return picture;
    }
};

Renderer::Renderer() : state_(std::make_unique<State>()) {}
Renderer::~Renderer() = default;

QImage Renderer::draw(ViewNode& view, QSize size, double scale) {
    state_->scale = scale;
    state_->begin(view, size, view.colors(), true);
    return state_->picture();
}

bool Renderer::refine(QImage& picture) {
    auto& state = *state_;
    if (state.rounds() == shadowRounds || picture.size() != state.size)
        return false;
    // The next multiple of four: 4 and 5 rounds both lead to 8.
    const int next = (state.rounds() / roundsPerPicture + 1) * roundsPerPicture;
    const QDeadlineTimer enough(millisecondsPerCall, Qt::PreciseTimer);
    do
        state.refine();
    while (state.rounds() < next && !enough.hasExpired());
    // When time runs out before that, the old picture stays and the next call continues. A picture
    // from an incomplete group of rounds would have its samples off centre.
    if (state.rounds() == next)
        picture = state.picture();
    return state.rounds() < shadowRounds;
}

QImage Renderer::picture(ViewNode& view, QSize size, const Picture& options) {
    auto colors = view.colors();
    if (options.transparentBackground)
        colors.top.alpha = colors.bottom.alpha = 0;
    if (!options.showsSelection)
        colors.selection.alpha = colors.highlight.alpha = 0;
    State state;
    state.scale = options.scale;
    // Zero rounds skip the loop below, so the layers are painted at once, as in `draw`.
    const int rounds = options.antiAliasing ? std::clamp(options.samples, 1, shadowRounds) : 0;
    state.begin(view, size, colors, rounds == 0);
    const auto refine = [&](Progress& progress) {
        while (state.rounds() < rounds && !progress.isCancelled()) {
            state.refine();
            progress.report(double(state.rounds()) / rounds);
        }
    };
    if (Progress unwatched; options.title.empty())
        refine(unwatched);
    else if (!LongWork::run(options.title, refine))
        return {};
    QImage picture = state.picture();
    // The scale was only needed while painting; callers get an image whose units are plain pixels.
    picture.setDevicePixelRatio(1);
    return picture;
}

QImage Renderer::withOverlays(ViewNode& view, QSize size, const QImage& model, double scale) {
    const auto& fragments = view.viewFragments();
    if (fragments.size() < 2)
        return model;
    // The copy gets the pixel format that layers are painted on elsewhere. Fragment 0 is the model
    // itself, so the loop starts at 1.
    QImage picture = model.scaled(size).convertToFormat(QImage::Format_ARGB32_Premultiplied);
    picture.setDevicePixelRatio(scale);
    for (std::size_t i = 1; i < fragments.size(); ++i) {
        Layer layer;
        layer.begin(*fragments[i], view.colors(), {size.width(), size.height()}, scale, false, true);
        layer.paint(picture);
    }
    return picture;
}

}  // namespace Ks::Scene
