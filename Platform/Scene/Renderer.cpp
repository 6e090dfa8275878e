#include "Platform/Scene/Renderer.h"
namespace Ks::Scene {
// TODO(scene): draw the scene
struct Renderer::State {};
Renderer::Renderer() = default;
Renderer::~Renderer() = default;
QImage Renderer::draw(ViewNode&, QSize size) {
    QImage image(size, QImage::Format_RGB32);
    image.fill(0xFFDDE4EC);
    return image;
}
bool Renderer::refine(QImage&) { return false; }
QImage Renderer::picture(ViewNode& view, QSize size, const Picture&) { return Renderer().draw(view, size); }
}  // namespace Ks::Scene
