#pragma once

#include "app/recording/Recording.h"
#include "core/meshing/ParticleFile.h"
#include "platform/queues/BackgroundQueue.h"

#include <span>

namespace capture {

/// In the journal's folder: the scan that the recording extends, as it was at the start. No other is taken in.
inline constexpr const char* earlierFolder = "earlier";

/// What a recording needs to become a scan after its program was killed: the hidden folder ".recording" in the scan's
/// folder. Its file "journal" holds the `Recording`, then a line for each kept frame, written when the frame's
/// images are; the program that records holds its lock. Depth that the scan itself doesn't keep lies beside it, and
/// so do points. Everything reaches the disk within seconds, and space for the lines is reserved: poses fit on a full disk.
/// Used by one thread at a time.
class Journal {
public:
    /// Depth as an engine took it, and where it was seen from.
    struct Depth {
        PixelsF metres;                ///< 0 where a limit or mask takes it out
        Eigen::Matrix4f worldFromCamera;
        Eigen::Matrix3f intrinsics;    ///< of the colour image
        ImageSize image;               ///< the colour image's size
    };
    /// Where `depth` lies until it is needed.
    struct DepthFile {
        std::filesystem::path path;
        Depth seen;
        Result<Depth> read() const;
    };
    /// What a journal tells.
    struct Content {
        Recording recording;           ///< without scan and surface
        bool earlierIsGone = false;    ///< the scan that was extended
        std::vector<DepthFile> depths;
        std::vector<ParticleUniforms> points;
    };

    /// Begins the journal of a new recording. One that can't be written does nothing, since the recording goes on.
    explicit Journal(const Recording& recording);
    /// Takes over the journal of a program that has ended; fails while it lives.
    static Result<std::shared_ptr<Journal>> takeOver(const std::filesystem::path& scanFolder);
    ~Journal();
    Journal(const Journal&) = delete;

    /// A journal that never reached the disk has no frames; one that holds something else fails.
    Result<Content> read() const;

    void add(const ar::WorldMap& map);
    void add(const CameraFrame& frame);
    Result<void> add(const Depth& depth);
    void add(std::span<const ParticleUniforms> points);

private:
    explicit Journal(std::filesystem::path folder) : folder_(std::move(folder)) {}
    void write(const std::string& line);
    void syncNowAndThen();

    std::filesystem::path folder_;
    int file_ = -1, points_ = -1;
    int64_t length_ = 0, reserved_ = 0;
    int depths_ = 0;
    double lastSync_ = -1e9;
    SerialQueue syncQueue_;   ///< ends first
};

}
