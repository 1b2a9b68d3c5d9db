#pragma once

#include "app/storage/EditedModel.h"
#include "platform/scene/OVSCNView.h"

#include <QObject>
#include <QPointer>
#include <QQmlEngine>
#include <QVariant>

class BaseEditTool;

/// The screen that opened a tool.
class ObjToolDelegate {
public:
    virtual void toolDidModifyModel() = 0;   ///< the mesh, or the place of its node
    virtual void toolDidClose() = 0;
    virtual const EditedModel& editedModel() const = 0;
    /// Shows what `edit` makes of the model; it works on another thread. Tools wait until `done`, which is never called
    /// once the screen is gone.
    virtual void changeModel(std::function<EditedModel(const EditedModel&)> edit, std::function<void()> done) = 0;

protected:
    ~ObjToolDelegate() = default;
};

/// A choice of a few in a tool's panel.
struct ToolSegment {
    QStringList names;
    int current = 0;
    bool shown = true;
};

/// An editing tool: a panel with a jog wheel, and guides in the scene. EditToolPanel.qml shows every tool from what this
/// class tells. Cropping tools say what they cut by `crop`; backup, Reset, Done and Cancel are done here.
class BaseEditTool : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QVariantList segments READ segmentList NOTIFY changed)   ///< {names, current, shown}
    Q_PROPERTY(QStringList faces READ faces CONSTANT)                   ///< names of the image buttons; mostly none
    Q_PROPERTY(int face READ face NOTIFY changed)
    Q_PROPERTY(bool crops READ crops CONSTANT)
    Q_PROPERTY(bool hidesMainUI READ hidesMainUI CONSTANT)
public:
    /// View and delegate outlive the tool.
    void setup(OVSCNView& sceneView, view3d::NodePtr modelNode, ObjToolDelegate& delegate);

    QVariantList segmentList() const;
    virtual QStringList faces() const { return {}; }
    virtual int face() const { return -1; }
    virtual bool crops() const { return true; }
    /// The camera buttons and the ground make way.
    virtual bool hidesMainUI() const { return false; }

    /// Something is done that only `doneTapped` puts into the model.
    virtual bool pending() const { return false; }

    Q_INVOKABLE void select(int segment, int choice);
    Q_INVOKABLE virtual void faceTapped(int) {}
    Q_INVOKABLE virtual void wheelMoved(double delta) = 0;   ///< in points

    Q_INVOKABLE virtual void cropTapped();
    Q_INVOKABLE virtual void resetTapped();    ///< back to the model before the first crop
    Q_INVOKABLE virtual void doneTapped() { close(); }
    Q_INVOKABLE virtual void cancelTapped();   ///< Reset, then closes

Q_SIGNALS:
    void changed();

protected:
    explicit BaseEditTool(std::vector<ToolSegment> choices) : segments(std::move(choices)) {}

    virtual void setupTool() = 0;
    virtual void segmentChanged(int segment) = 0;
    virtual std::function<void(SimpleMesh&)> crop() const { return {}; }
    virtual const char* cropEvent() const { return ""; }
    /// Takes the guides from the scene.
    virtual void removeCropPreview() = 0;
    /// The model before the first crop shows again, then `done`.
    void restore(std::function<void()> done);
    void close();
    void pulse();

    std::vector<ToolSegment> segments;
    OVSCNView* sceneView = nullptr;
    view3d::NodePtr modelNode;
    ObjToolDelegate* delegate = nullptr;

private:
    std::optional<EditedModel> modelBackup_;
};

/// The model shrinks back from a little larger: something happened to it.
void pulseModel(view3d::Node& model);
