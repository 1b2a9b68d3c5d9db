#include "core/mvicp/CaptureVideo.h"

namespace mvicp {

Result<std::filesystem::path> convert_video(const std::filesystem::path&, const std::vector<std::string>&, const std::filesystem::path&, const Job&) {
    return Failure{"Not yet"};
}
Result<void> render_tracks_video(const std::vector<FrameData>&, const Tracks&, const std::filesystem::path&, double, const Job&) {
    return Failure{"Not yet"};
}

}
