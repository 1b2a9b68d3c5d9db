#pragma once

#include "app/refine/ScanProcess.h"
#include "app/shell/Screen.h"

#include <QStringList>

#include <functional>
#include <memory>

/// Lets the user choose how a scan is processed, and tunes the custom preset. It runs nothing itself.
class ProcessScanActionSheet : public Screen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QStringList tabs READ tabs CONSTANT)
    Q_PROPERTY(int tab READ tab WRITE selectTab NOTIFY changed)
    Q_PROPERTY(bool ready MEMBER ready_ NOTIFY changed)
    Q_PROPERTY(QString duration READ duration NOTIFY changed)
    Q_PROPERTY(QString description READ description NOTIFY changed)  ///< styled text
    Q_PROPERTY(QString cancelTitle MEMBER cancelTitle CONSTANT)
    Q_PROPERTY(bool custom READ custom NOTIFY changed)
    Q_PROPERTY(bool refineable READ refineable CONSTANT)
    Q_PROPERTY(double voxelSize READ voxelSize WRITE setVoxelSize NOTIFY changed)        ///< metres
    Q_PROPERTY(double smoothing READ smoothing WRITE setSmoothing NOTIFY changed)        ///< whole iterations lie between two values
    Q_PROPERTY(double reduction READ reduction WRITE setReduction NOTIFY changed)        ///< share of faces that goes
    Q_PROPERTY(QString voxelText READ voxelText NOTIFY changed)
    Q_PROPERTY(QString smoothingText READ smoothingText NOTIFY changed)
    Q_PROPERTY(QString reductionText READ reductionText NOTIFY changed)
public:
    using Start = std::function<void(const std::shared_ptr<const ScanProcess>& preset, const ScanSize& size)>;

    /// The surface may still be missing; `setSize` follows then. Nothing can start before.
    ProcessScanActionSheet(const ScanSize& scan, Start start);
    void setSize(const ScanSize& scan);
    QString view() const override { return "ProcessScanActionSheetView"; }

    QString cancelTitle = "Close";

    QStringList tabs() const;
    int tab() const { return tab_; }
    void selectTab(int tab);
    QString duration() const;
    QString description() const;
    bool custom() const { return types_[size_t(tab_)] == ProcessScanPresetType::CustomQuality; }
    bool refineable() const { return scan_.isRefineable(); }

    double voxelSize() const;
    double smoothing() const { return smoothing_; }
    double reduction() const { return reduction_; }
    void setVoxelSize(double metres);
    void setSmoothing(double value);
    void setReduction(double share);
    QString voxelText() const;
    QString smoothingText() const;
    QString reductionText() const;

    /// Hands over the chosen preset; the sheet stays until whoever runs it takes it away.
    Q_INVOKABLE void start();

Q_SIGNALS:
    void changed();

private:
    void tuned();

    ScanSize scan_;
    bool ready_ = false;
    const Start start_;
    std::vector<ProcessScanPresetType> types_;   ///< of the tabs
    int tab_ = 0;
    double smoothing_, reduction_;
    std::shared_ptr<const ScanProcess> preset_;
};
