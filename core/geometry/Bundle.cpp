/*
 * Saves and loads reconstructions as text: a signature line, the two counts, 15 numbers per
 * camera, then each point with its colour and the views that see it. Loading goes through Reader,
 * which after the first line takes number by number from the mapped file and ignores how they are
 * spread over lines. Counts are checked against fixed limits or the bytes left before memory is
 * reserved for them. Problems while loading are thrown as exceptions, so a caller never gets half
 * a bundle.
 */
#include "core/geometry/Bundle.h"

#include "core/base/Exceptions.h"
#include "core/base/Log.h"
#include "core/base/NumberText.h"
#include "core/base/OutputFile.h"
#include "core/base/TextLines.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace bundle {
namespace {
constexpr std::string_view signature = "tarvo 1.0", bundlerSignature = "# Bundle file v0.3";

// Puts a space after each number and turns the last one into the line's end, so `numbers` must not
// be empty.
template <class Numbers>
void appendRow(std::string& text, const Numbers& numbers) {
    for (float number : numbers) appendNumber(text, number), text += ' ';
    text.back() = '\n';
}

/// The numbers of a bundle file, one after another.
class Reader {
public:
    explicit Reader(const std::string& path) : file_(open(path)), rest_(file_.text()) {}

    std::string_view line() {
        std::string_view line = rest_.substr(0, rest_.find('\n'));
        // The last line may lack its newline; the minimum then keeps the cut within the text.
        rest_.remove_prefix(std::min(line.size() + 1, rest_.size()));
        while (line.ends_with('\r') || line.ends_with(' ')) line.remove_suffix(1);
        return line;
    }

    double number() {
        // With nothing but blanks left, the search gives npos and the minimum empties the rest,
        // which ends in the EOF exception below.
        rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\r\n"), rest_.size()));
        std::string_view word = rest_.substr(0, rest_.find_first_of(" \t\r\n"));
        rest_.remove_prefix(word.size());
        // Each number is followed by something, so a last number without it has lost digits.
        if (rest_.empty()) throw util::Exception("Unexpected EOF in bundle file");
        if (word.starts_with('+')) word.remove_prefix(1);
        double value;
        if (!parseNumber(word, value)) throw util::Exception("Bundle file read error");
        return value;
    }
    int index() {
        double value = number();
        // The negated comparison rejects NaN as well and keeps the cast in range. 3.0 passes, 3.5
        // throws.
        if (!(std::abs(value) < 2147483647) || value != std::floor(value)) throw util::Exception("Bundle file read error");
        return int(value);
    }
    template <class Vector>
    void read(Vector& vector) {
        for (float& value : vector) value = float(number());
    }

    /// What is left bounds every count that the file tells.
    size_t bytesLeft() const { return rest_.size(); }

private:
    static MappedFile open(const std::string& path) {
        auto file = MappedFile::open(path);
        if (!file) throw util::FileException(path, file.reason());
        return std::move(*file);
    }

    // Must stay declared before rest_, which is initialised from its text and points into it.
    MappedFile file_;
    std::string_view rest_;
};

/// Reads the counts and the cameras; returns how many points follow.
size_t readCameras(Reader& reader, std::vector<zol::CameraInfo>& cameras) {
    const double count = reader.number(), features = reader.number();
    // Written as a negated whole so that NaN fails too. The limits also bound the resize below.
    if (!(count >= 0 && count <= 10000 && features >= 0 && features <= 100000000))
        throw util::Exception("Spurious amount of cameras or features");
    logFormat("Reading %.0f cameras, %.0f features)...", count, features);
    cameras.resize(size_t(count));
    for (zol::CameraInfo& camera : cameras) {
        camera.focal_length = float(reader.number());
        reader.read(camera.radial_distortion);
        for (int row = 0; row < 3; ++row)
            for (int column = 0; column < 3; ++column) camera.rotation(row, column) = float(reader.number());
        reader.read(camera.translation);
    }
    return size_t(features);
}
}

void save_zol_bundle(const zol::Bundle& bundle, const std::string& path) {
    logFormat("Writing bundle (%zu cameras, %zu features): %s", bundle.cameras.size(), bundle.features.size(), path.c_str());
    OutputFile file(path);
    file.write(std::string(signature) + '\n' + std::to_string(bundle.cameras.size()) + ' ' + std::to_string(bundle.features.size()) + '\n');
    std::string cameras;
    for (const zol::CameraInfo& camera : bundle.cameras) {
        // An unplaced camera still takes its five rows, so the cameras after it keep the indices
        // that view_id refers to. Its zero focal length makes is_placed() false after loading.
        if (!camera.is_placed()) {
            for (int row = 0; row < 5; ++row) cameras += "0 0 0\n";
            continue;
        }
        appendRow(cameras, Eigen::Vector3f(camera.focal_length, camera.radial_distortion.x(), camera.radial_distortion.y()));
        for (int row = 0; row < 3; ++row) appendRow(cameras, Eigen::Vector3f(camera.rotation.row(row)));
        appendRow(cameras, camera.translation);
    }
    file.write(cameras);
    // The lambda appends only to the text it is given and reads the bundle, so no range depends on
    // another.
    writeLines(file, bundle.features.size(), [&](std::string& text, size_t begin, size_t end) {
        for (size_t i = begin; i < end; ++i) {
            const auto& feature = bundle.features[i];
            appendRow(text, feature.pos);
            // Colours go from 0 to 1 into whole numbers from 0 to 255: 0.2 becomes 51, and 1.2 is
            // cut to 255. load_bundle divides by 255 again.
            appendRow(text, Eigen::Vector3f((feature.color * 255).array().round().max(0).min(255)));
            appendNumber(text, static_cast<long long>(feature.refs.size()));
            for (const auto& ref : feature.refs) {
                for (long long id : {ref.view_id, ref.feature_id}) text += ' ', appendNumber(text, id);
                for (float value : ref.pos) text += ' ', appendNumber(text, value);
            }
            text += '\n';
        }
    });
    if (auto written = file.commit(); !written) throw util::FileException(path, written.reason());
}

std::shared_ptr<zol::Bundle> load_bundle(const std::string& path, int format) {
    Reader reader(path);
    if (std::string_view line = reader.line(); line != (format ? bundlerSignature : signature))
        throw util::Exception("Invalid file signature: " + std::string(line.substr(0, 80)));
    auto bundle = std::make_shared<zol::Bundle>();
    const size_t features = readCameras(reader, bundle->cameras);
    // A number takes at least a digit and a separator, so a point needs 7 * 2 = 14 bytes. With
    // 1400 bytes left, a count above 100 is refused before the resize.
    if (features > reader.bytesLeft() / 14) throw util::Exception("Unexpected EOF in bundle file");   // seven numbers each
    bundle->features.resize(features);
    for (auto& feature : bundle->features) {
        reader.read(feature.pos);
        reader.read(feature.color);
        feature.color /= 255;
        const int refs = reader.index();
        // Four numbers per reference, at least two bytes each, hence 8.
        if (refs < 0 || size_t(refs) > reader.bytesLeft() / 8) throw util::Exception("Invalid feature reference amount");
        feature.refs.resize(size_t(refs));
        for (auto& ref : feature.refs) {
            ref.view_id = reader.index();
            ref.feature_id = reader.index();
            reader.read(ref.pos);
        }
    }
    return bundle;
}

std::vector<zol::CameraInfo> load_cameras(const std::string& path) {
    Reader reader(path);
    reader.line();
    std::vector<zol::CameraInfo> cameras;
    readCameras(reader, cameras);
    return cameras;
}

}
