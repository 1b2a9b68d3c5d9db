#pragma once

#include "core/Fusion/IFusion.h"
#include "core/Fusion/Raycast.h"

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <thread>

constexpr float depthOffset = 0.035f;  ///< metres that the sensor reads too far

/// Runs tasks one after the other on a thread of its own.
class SerialWorker {
public:
    SerialWorker();
    ~SerialWorker();
    void run(std::function<void()> task);
    /// Returns when all tasks given so far are done.
    void finish();

private:
    void work();

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<std::function<void()>> tasks_;  ///< the first one is running
    uint64_t given_ = 0, done_ = 0;
    bool ending_ = false;
    std::thread thread_;
};

/// What both live engines share: the order of the work, and the pictures.
/// A derived engine calls `finish` in its destructor, before its volume goes.
class LiveEngine : public IFusion {
public:
    void setup(const FusionSetupArgs& args) override;
    void surfacePrediction(const Eigen::Matrix4f& worldFromCamera) override;
    FusionSetupArgs fusionParams() const override { return setup_; }
    void finish() override { worker_.finish(); }

protected:
    /// Takes the turn of a frame, which ends with the task of `runFrame`. False while another frame has it,
    /// and for a pose that is none. A picture in the works is no reason: slow pictures must not cost surface.
    bool beginFrame(const Eigen::Matrix4f& worldFromCamera);
    void runFrame(std::function<void()> task);
    /// Runs on the engine's thread and waits for it.
    void runAndWait(std::function<void()> task);

    virtual const VoxelVolume& volume() const = 0;
    virtual CameraParameters camera() const = 0;
    /// From an AR pose to the volume, in image axes.
    virtual Eigen::Matrix4f volumeFromCamera(const Eigen::Matrix4f& worldFromCamera) const = 0;
    /// What a surface needs to be saved.
    virtual int leastWeight() const = 0;
    /// Fills the colour buffer.
    virtual void show(const std::vector<Eigen::Array4f>& colors) = 0;

    FusionSetupArgs setup_;
    std::mutex picture_;

private:
    std::vector<SurfacePoint> seen_;
    std::vector<Eigen::Array4f> colors_;
    std::atomic<bool> integrating_ = false, rendering_ = false;
    SerialWorker worker_;
};
