/*
 * Renders a project to RGB pixels in a hidden window; the composer is pushed, shown and settled
 * before the frame is drawn, since the picture needs the scans in place.
 */
#include "app/scene/SceneViewController.h"
#include "app/shell/Window.h"
#include "tools/Command.h"
#include "tools/ProjectArgument.h"

Pixels8 pictureOfProject(const std::shared_ptr<Project>& project, int width, int height) {
    const auto hidden = hiddenWindow();
    Window& window = *hidden;
    auto* composer = new SceneViewController(project);
    Shell::get().push(composer);
    window.show({width, height});
    window.settle();   // all scans are there
    composer->sceneView.setSize({float(width), float(height)});
    composer->sceneView.advance(0);
    return orThrow(view3d::Renderer::shared().draw(composer->sceneView.frame(width, height, true))).rgb();
}
