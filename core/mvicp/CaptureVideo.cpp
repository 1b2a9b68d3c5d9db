#include "core/mvicp/CaptureVideo.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/base/PixelsMat.h"
#include "core/mvicp/CaptureFolder.h"
#include "core/video/VideoFile.h"

#include <algorithm>
#include <numeric>
#include <opencv2/imgproc.hpp>
#include <random>
#include <set>

namespace fs = std::filesystem;

namespace mvicp {
namespace {
constexpr size_t atOnce = 16;   // pictures in memory

Pixels8 smallCopy(Pixels8& photograph, ImageSize size) {
    cv::Mat small;
    cv::resize(matOf(photograph), small, cv::Size(size.width, size.height), 0, 0, cv::INTER_LINEAR);
    return imageWithCVMat<uint8_t>(small);
}

/// Some cameras begin with a picture taken before there was light.
bool beginsBlack(const Pixels8& picture) {
    return std::accumulate(picture.data.begin(), picture.data.begin() + std::ptrdiff_t(std::min<size_t>(300, picture.data.size())), 0) == 0;
}

/// What lies in `from` and belongs to the capture appears in `to` as well.
void link(const fs::path& from, const fs::path& to) {
    fs::create_directories(to);
    std::error_code error;
    for (const fs::directory_entry& entry : fs::directory_iterator(fs::absolute(from), error)) {
        const std::string name = entry.path().filename();
        if (!name.starts_with("frame_") && !name.starts_with("depth_") && !name.starts_with("calib_")) continue;
        std::error_code noLinks;   // some disks have none
        fs::create_symlink(entry.path(), to / name, noLinks);
        if (noLinks) fs::copy_file(entry.path(), to / name);
    }
}
}

Result<fs::path> convert_video(const fs::path& scan, const std::vector<std::string>& calibrations, const fs::path& folder, const Job& job) try {
    auto video = video::VideoReader::open(scan / "frames.mp4");
    if (!video) return video.failure();
    ImageSize depth;
    // A frame that lost its calibration has its picture in the video all the same.
    std::set<std::string> numbers;
    for (const std::string& calibration : calibrations) numbers.insert(fs::path(calibration).stem().string().substr(std::string("calib_").size()));
    for (const std::string& image : list_capture_files(scan, ".png", "depth_")) numbers.insert(fs::path(image).stem().string().substr(std::string("depth_").size()));
    std::vector<std::string> names;   // of the photographs
    for (const std::string& number : numbers) {
        names.push_back("frame_" + number + ".jpg");
        if (const auto size = depth.width ? Result<ImageSize>(depth) : readImageSize(scan / ("depth_" + number + ".png"))) depth = *size;
    }
    if (!depth.width) return Failure{"None of the scan's depth images can be read"};
    // Only their order tells whose pictures they are: with one too few or too many, others would get a wrong one.
    const int count = int(names.size());
    int next = 0;
    if (video->count() == count + 1) {
        const auto first = video->picture(0);
        if (!first) return first.failure();
        if (beginsBlack(*first)) logLine(" ..skipping first frame "), next = 1;
    }
    if (video->count() - next != count) return Failure{"The video \"frames.mp4\" has " + std::to_string(video->count()) + " pictures for " + std::to_string(count) + " frames"};
    const fs::path small = folder / "images_resized";
    fs::create_directories(small);

    size_t done = 0;
    while (done < names.size()) {
        std::vector<Pixels8> pictures;
        while (pictures.size() < std::min(atOnce, names.size() - done)) {
            if (job.cancelled()) return Failure::cancelled();
            auto picture = video->picture(next++);
            if (!picture) return picture.failure();
            pictures.push_back(std::move(*picture));
        }
        std::vector<std::string> failures(pictures.size());
        parallelFor(pictures.size(), [&](size_t i) {
            const std::string& name = names[done + i];
            auto check = [&](const Result<void>& written) { if (!written) failures[i] = written.reason(); };
            // What the camera kept itself is never replaced.
            const bool kept = fs::exists(scan / name);
            if (kept) {
                if (auto photograph = readImage(scan / name)) pictures[i] = std::move(*photograph);
            } else {
                check(writeJpeg(folder / name, pictures[i], 95));
            }
            if (!fs::exists(scan / "images_resized" / name)) check(writeJpeg(small / name, smallCopy(pictures[i], depth), 95));
        });
        for (const std::string& failure : failures)
            if (!failure.empty()) return Failure{failure};
        done += pictures.size();
    }
    logFormat(" Saved %5zu frames from video", done);

    const fs::path all = folder / "capture";
    for (const fs::path& source : {scan, folder}) link(source, all), link(source / "images_resized", all / "images_resized");
    return all;
} catch (const fs::filesystem_error& error) {
    return Failure{"Can't keep the pictures of \"frames.mp4\": " + error.code().message()};
}

namespace {
using Colours = std::array<cv::Scalar, 100>;

Colours trackColours() {
    Colours colours;
    std::mt19937 random;
    for (int channel = 0; channel < 3; ++channel)
        for (cv::Scalar& colour : colours) colour[channel] = 255 * (2 * double(random()) / double(std::mt19937::max()) - 1);   // half of them are none
    return colours;
}

void draw(cv::Mat picture, int image, const Tracks& tracks, const Colours& colours) {
    for (size_t t = 0; t < tracks.tracks.size(); ++t) {
        const KeypointTrack& track = tracks.tracks[t];
        if (track.empty() || image < track.front().image || image > track.back().image) continue;
        auto place = [&](const TrackObservation& seen) {
            const Eigen::Vector2f& at = tracks.image_keypoints[size_t(seen.image)][size_t(seen.keypoint)];
            return cv::Point(cvRound(at.x()), cvRound(at.y()));
        };
        for (size_t l = 0; l < track.size() && track[l].image <= image; ++l) {
            if (l > 0) cv::line(picture, place(track[l]), place(track[l - 1]), colours[t % colours.size()], 2);
            if (track[l].image == image) cv::circle(picture, place(track[l]), 3, colours[t % colours.size()], cv::FILLED);
        }
    }
    const std::string label = "frame_" + std::to_string(image);
    for (const auto& [colour, thickness] : {std::pair{cv::Scalar(0, 0, 0), 4}, {cv::Scalar(255, 0, 128), 2}})
        cv::putText(picture, label, {50, 40}, cv::FONT_HERSHEY_SIMPLEX, 1, colour, thickness, cv::LINE_AA);
}
}

Result<void> render_tracks_video(const std::vector<FrameData>& frames, const Tracks& tracks, const fs::path& file, double picturesPerSecond, const Job& job) {
    if (frames.empty()) return Failure{"Without frames there is no video of their tracks"};
    const auto size = readImageSize(frames[0].sparePath);
    if (!size) return size.failure();
    auto video = video::VideoWriter::create(file, size->width, size->height, picturesPerSecond);
    if (!video) return video.failure();
    const Colours colours = trackColours();
    for (size_t begin = 0; begin < frames.size(); begin += atOnce) {
        if (job.cancelled()) return Failure::cancelled();
        std::vector<Result<Pixels8>> pictures(std::min(atOnce, frames.size() - begin), Failure{});
        parallelFor(pictures.size(), [&](size_t i) {
            pictures[i] = readImage(frames[begin + i].sparePath);
            if (pictures[i]) draw(matOf(*pictures[i]), int(begin + i), tracks, colours);
        });
        for (const auto& picture : pictures) {
            if (!picture) return picture.failure();
            if (auto added = video->add(*picture); !added) return added;
        }
    }
    logFormat(" Wrote %zu frames", frames.size());
    return video->finish();
}

}
