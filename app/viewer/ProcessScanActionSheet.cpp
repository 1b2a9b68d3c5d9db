#include "app/viewer/ProcessScanActionSheet.h"

#include "app/shell/Shell.h"
#include "app/storage/AppSettings.h"
#include "app/storage/UnitsUtils.h"

#include <algorithm>
#include <cmath>

ProcessScanActionSheet::ProcessScanActionSheet(const ScanSize& scan, Start start)
    : scan_(scan), start_(std::move(start)), smoothing_(double(AppSettings::customPresetSmoothIters.get()) + 0.5),
      reduction_(1 - double(AppSettings::customPresetSimplifyFraction.get())) {
    for (const auto& tab : ScanProcessing::tabs)
        if (tab.type != ProcessScanPresetType::MediumQuality || scan.isRefineable()) types_.push_back(tab.type);
    tab_ = int(std::find(types_.begin(), types_.end(), ScanProcessing::firstChoice(scan)) - types_.begin());
    tuned();
}

void ProcessScanActionSheet::setSize(const ScanSize& scan) {
    scan_ = scan;
    ready_ = true;
    tuned();
}

QStringList ProcessScanActionSheet::tabs() const {
    QStringList titles;
    for (ProcessScanPresetType type : types_) titles << ScanProcessing::tabs[size_t(type)].title;
    return titles;
}

void ProcessScanActionSheet::selectTab(int tab) {
    if (tab < 0 || tab >= int(types_.size())) return;
    tab_ = tab;
    tuned();
}

void ProcessScanActionSheet::tuned() {
    preset_ = ScanProcessing::preset(types_[size_t(tab_)], scan_);
    Q_EMIT changed();
}

QString ProcessScanActionSheet::duration() const {
    if (!ready_) return "Estimated time: …";
    return "Estimated time: <b>" + QString::fromStdString(UnitsUtils::formatDuration(preset_->estimatedDuration(scan_))) + "</b>";
}

QString ProcessScanActionSheet::description() const {
    if (auto* process = dynamic_cast<const HighQualityProcess*>(preset_.get())) {
        if (process->isRefineEnabled) return QString("Refines to <b>%1 mm</b> with HD Texture").arg(std::lround(process->refineVoxelSizeMM));
        return QString(process->smoothingIterations > 0 ? "Smooths, " : "") + (process->simplificationFraction < 0.98f || process->autoSetSimplifySettings ? "Simplifies, " : "") + "HD Texturing";
    }
    if (dynamic_cast<const TextureScanProcess*>(preset_.get())) return "No refinement, HD Texture";
    return "Low quality texture · <font color='#DC3540'><b>Large file size</b></font>";
}

double ProcessScanActionSheet::voxelSize() const { return double(std::clamp(AppSettings::customPresetVoxelSize.get(), 0.007f, 0.021f)); }

void ProcessScanActionSheet::setVoxelSize(double metres) {
    AppSettings::customPresetVoxelSize.set(float(metres));
    tuned();
}

void ProcessScanActionSheet::setSmoothing(double value) {
    smoothing_ = value;
    AppSettings::customPresetSmoothIters.set(int64_t(value));
    tuned();
}

void ProcessScanActionSheet::setReduction(double share) {
    reduction_ = share;
    const double kept = 1 - share;
    AppSettings::customPresetSimplifyFraction.set(kept > 0.92 ? 1.f : float(std::max(kept, 0.1)));
    tuned();
}

QString ProcessScanActionSheet::voxelText() const { return QString("%1 mm").arg(std::lround(voxelSize() * 1000)); }

QString ProcessScanActionSheet::smoothingText() const {
    return smoothing_ < 1 ? "Off" : QString("%1×").arg(AppSettings::customPresetSmoothIters.get());
}

QString ProcessScanActionSheet::reductionText() const {
    return AppSettings::customPresetSimplifyFraction.get() > 0.99f ? "Off" : QString("%1%").arg(std::lround(reduction_ * 100));
}

void ProcessScanActionSheet::start() { if (ready_) start_(preset_, scan_); }
