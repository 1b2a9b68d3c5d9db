#pragma once

#include "app/scene/Composition.h"
#include "app/shell/Rows.h"
#include "app/shell/SceneView.h"
#include "app/shell/Shell.h"
#include "platform/scene/DragGizmo.h"
#include "platform/scene/PointCloudGeometry.h"

#include <Eigen/Geometry>
#include <map>

/// An item of the scene's tree, as the side panel shows it.
struct SceneItemRow {
    Q_GADGET
    Q_PROPERTY(QString id MEMBER id)
    Q_PROPERTY(QString name MEMBER name)
    Q_PROPERTY(QString icon MEMBER icon)
    Q_PROPERTY(QColor color MEMBER color)
    Q_PROPERTY(int depth MEMBER depth)
    Q_PROPERTY(bool shown MEMBER shown)
    Q_PROPERTY(bool cloud MEMBER cloud)
    Q_PROPERTY(bool selectable MEMBER selectable)
    Q_PROPERTY(bool selected MEMBER selected)
    Q_PROPERTY(bool hidden MEMBER hidden)
    Q_PROPERTY(double opacity MEMBER opacity)
    Q_PROPERTY(int mode MEMBER mode)
public:
    QString id, name, icon;
    QColor color;
    int depth = 0;
    bool shown = false;      ///< something in the scene stands for it
    bool selectable = true;  ///< all but the reference
    bool cloud = false, selected = false, hidden = false;
    double opacity = 1;
    int mode = -1;           ///< visual mode of a cloud
    bool operator==(const SceneItemRow&) const = default;
};

/// The scene composer: all scans of a project in one scene, where they are selected, moved, aligned and compared, and from
/// where more are captured.
class SceneViewController : public SceneScreen, public SCNNodeTouchDelegate, public TransformableObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QString title READ title NOTIFY changed)
    Q_PROPERTY(QString selectionTitle READ selectionTitle NOTIFY changed)
    Q_PROPERTY(bool panelShown READ panelShown NOTIFY changed)
    Q_PROPERTY(bool empty MEMBER empty_ NOTIFY changed)
    Q_PROPERTY(QAbstractListModel* items READ items CONSTANT)
    Q_PROPERTY(QVariantList tasks READ tasks NOTIFY tasksChanged)
public:
    using NodePtr = view3d::NodePtr;
    explicit SceneViewController(const std::shared_ptr<Project>& project);
    ~SceneViewController() override;
    QString view() const override { return "SceneComposerView"; }
    void appear() override;
    void disappear() override;
    bool back() override;       ///< the selection, then the side panel
    Q_INVOKABLE void leave();   ///< at once, but for the question about placements
    bool mayLeave() override;   ///< asks about placements that aren't saved
    void gesture(const view3d::Gesture& gesture) override;

    QString title() const;

    const std::shared_ptr<Composition>& composition() const { return composition_; }
    const SceneItemPtr& currentScene() const { return composition_->root(); }

    // --- selection ---
    void select(const SceneItemPtr& item, bool selected);
    Q_INVOKABLE void clearSelection();
    std::vector<NodePtr> selectedNodes() const;
    // What the gizmo moves: all that is selected.
    Eigen::Vector3f position() const override;
    void setPosition(const Eigen::Vector3f& position) override;
    void rotateBy(const Eigen::Quaternionf& rotation, const Eigen::Vector3f& aroundTarget) override;

    // --- side panel ---
    bool panelShown() const { return panelShown_; }
    Q_INVOKABLE void showSceneEditor();
    QString selectionTitle() const;
    QAbstractListModel* items() { return &rows_; }
    Q_INVOKABLE void selectItem(const QString& id, bool selected);
    Q_INVOKABLE void setItemHidden(const QString& id, bool hidden);
    Q_INVOKABLE void setItemOpacity(const QString& id, double opacity);
    Q_INVOKABLE void setVisualMode(const QString& id, int mode);

    // --- camera ---
    void frameAll(bool animated);
    Q_INVOKABLE void showAll() { frameAll(true); }
    void cameraButtonTapped(int button) override;
    const view3d::Node& cameraTarget() const override;

    // --- menus ---
    Q_INVOKABLE void showActions(QPointF anchor);

    // --- what takes its time; each can be watched and most cancelled ---
    QVariantList tasks() const;
    Q_INVOKABLE void cancelTask(int number);

Q_SIGNALS:
    void changed();
    void tasksChanged();

private:
    struct Model;
    struct Task {
        int number;
        QString title;
        bool canBeCancelled, isCapture;
        Job job;
        float progress = -1;
    };
    /// `done` follows after a success, unless the screen is gone by then.
    void run(SceneTask task, std::function<void()> done = {});
    void showProgress(int number, float fraction);

    // SceneLoading.cpp
    void load(const SceneItemPtr& item);
    void loadScan(const SceneItemPtr& item);
    /// Reads the first scan with all cores and the others together after it, so that something shows soon.
    void readInTurn(std::function<void()> read);
    void scanWasRead();
    void loadCloud(const SceneItemPtr& item, bool isReference);
    static Model read(const ScanReference& reference, int pictureSide);
    int pictureSide() const;   ///< in pixels, at which the pictures of all scans fit the memory
    void sharePictures();
    void loadBegins();
    void loadEnds();
    void show(const SceneItemPtr& item, const NodePtr& node, const ScanInfo& record, const Eigen::Matrix4f& shownFromCaptured);
    void updateCloudColors();
    void placeCamera();
    std::shared_ptr<SCNSimpleCloud> mainCloud() const;   ///< of the reference, else of the alignment scan
    view3d::Box extent() const;   ///< of all that stands in the scene
    void refreshRows();

    void nodePanned(const view3d::Gesture&, SCNTouchableDelegateNode&) override {}
    void nodeTapped(const view3d::Gesture& tap, SCNTouchableDelegateNode& node) override;
    void updateDragGizmo();
    void moveSelection(const Eigen::Affine3f& move);
    void selectionChanged();
    SceneItemPtr item(const QString& id) const;
    SceneItemPtr itemOf(const view3d::Node* node) const;
    void cameraChanged();
    void storeView();

    // SceneCommands.cpp
    void showContextMenu(const Eigen::Vector2f& point);
    void spotlight(const NodePtr& node);
    void endSpotlight();
    void perform(Composition::Action action);
    void prepareScanPlayback();
    void playStep();
    void stopPlayback();

    std::shared_ptr<Composition> composition_;
    std::map<const SceneItem*, QString> names_;   ///< read from disk once
    std::map<const SceneItem*, int> newestLoad_;
    struct Picture {
        std::filesystem::path file;
        std::filesystem::file_time_type written;
        int side;                                 ///< at most, as it was read
        int least = 0;                            ///< smaller ones would look broken
    };
    std::map<const SceneItem*, Picture> pictures_;
    std::map<const SceneItem*, Eigen::Matrix4f> shownFromCaptured_;   ///< of the models in the scene
    Rows<SceneItemRow> rows_;
    std::shared_ptr<DragGizmoNode> dragGizmo_;
    std::map<NodePtr, float> spotlightState_;     ///< opacities, while the context menu is open
    QPointer<Dialog> contextMenu_;

    QList<Task> tasks_;
    int tasksMade_ = 0, loads_ = 0, loaded_ = 0;
    std::vector<std::function<void()>> waitingReads_;
    bool readsFirst_ = false, hasReadFirst_ = false;
    bool panelShown_ = false;
    bool empty_ = false;
    bool framed_ = false;       ///< the camera stands where the project or the first framing put it
    bool touched_ = false;      ///< by the user, who leads the camera from then on
    bool discards_ = false;     ///< the user gives up what isn't saved
    std::shared_ptr<void> cameraObserver_;
    QTimer viewTimer_, playTimer_;
    std::vector<std::pair<NodePtr, bool>> played_;   ///< and whether they were hidden before
    int playedSteps_ = 0;
};
