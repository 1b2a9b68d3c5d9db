#pragma once

#include "app/shell/SceneMark.h"
#include "app/shell/ToolBottomBar.h"
#include "platform/scene/OVSCNView.h"

class GeneralTool;

/// The screen that lends its 3D view to a modal tool.
class GeneralToolDelegate {
public:
    virtual void toolClosed(GeneralTool& tool) = 0;

protected:
    ~GeneralToolDelegate() = default;
};

/// A tool that takes over a 3D view until the user is done: measuring, adjusting the box, levelling.
/// The scan viewer runs it with `startTool`, shows its bar, and gives it the gestures first.
class GeneralTool {
public:
    virtual ~GeneralTool() = default;
    virtual void start(OVSCNView& view) = 0;
    /// True when the tool took the gesture; else the camera gets it.
    virtual bool gesture(const view3d::Gesture& gesture) = 0;
    /// Ends the tool and tells the delegate.
    virtual void finish() = 0;
    /// Escape: ends the innermost thing open in the tool, at last the tool.
    virtual void back() { finish(); }
    virtual ToolBottomBar* toolbar() const = 0;
    /// What the tool draws over the next picture.
    virtual std::vector<SceneMark> marks() const { return {}; }
    /// A QML file for controls of the tool's own over the 3D view, which gets `model()` as `tool`; mostly none.
    virtual QString view() const { return ""; }
    virtual QObject* model() { return nullptr; }
    /// The screen's own controls make way.
    virtual bool hidesMainUI() const { return true; }

    GeneralToolDelegate* delegate = nullptr;
};
