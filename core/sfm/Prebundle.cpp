/*
 * Stores feature positions, colours and matched pairs in a binary file and reads them back, and
 * reads surveyed points from a text file. Writer and Reader mirror each other: both handle 32-bit
 * numbers and lists copied byte for byte after their length, so the order of calls in saving and
 * loading must stay the same. The loaders fill local lists, check them and hand them over at the
 * very end, so an exception leaves the caller's lists alone.
 */
#include "core/sfm/Prebundle.h"

#include "core/base/OutputFile.h"
#include "core/scene/Files.h"

#include <cstring>
#include <sstream>

namespace sfm {
namespace {
constexpr std::string_view signature = "ZOL_PREBUNDLE\n", surveySignature = "ZOL_SURVEY\n";

/// Lists as they lie in memory, after their length.
class Writer {
public:
    explicit Writer(OutputFile& file) : file_(file) {}
    void number(size_t value) {
        // Lengths and ids alike take 32 bits with a sign, so they must stay below 2³¹.
        const int32_t written = int32_t(value);
        file_.write(&written, sizeof written);
    }
    template <class T>
    void list(const std::vector<T>& items) {
        number(items.size());
        file_.write(items.data(), items.size() * sizeof(T));
    }

private:
    OutputFile& file_;
};

class Reader {
public:
    explicit Reader(std::string_view bytes) : rest_(bytes) {}
    int32_t number() {
        int32_t value;
        take(&value, sizeof value);
        return value;
    }
    /// A number of things that take at least `size` bytes each.
    size_t count(size_t size) {
        const int32_t value = number();
        // Dividing what is left, rather than multiplying the count, can't overflow. With 100 bytes
        // left and 8 for each, 12 pass and 13 are refused, before any memory is asked for.
        if (value < 0 || size_t(value) > rest_.size() / size) throw util::Exception("Premature EOF");
        return size_t(value);
    }
    template <class T>
    void list(std::vector<T>& items) {
        // The count has been held against the bytes left, so a damaged length can't ask for more
        // memory than the file could fill.
        items.resize(count(sizeof(T)));
        take(items.data(), items.size() * sizeof(T));
    }

private:
    void take(void* to, size_t size) {
        if (size > rest_.size()) throw util::Exception("Premature EOF");
        // An empty list may have a null pointer, which memcpy must not get even for no bytes.
        if (size) std::memcpy(to, rest_.data(), size);
        rest_.remove_prefix(size);
    }
    std::string_view rest_;
};

MappedFile open(const std::string& path) {
    auto file = MappedFile::open(path);
    if (!file) throw util::FileException(path, file.reason());
    return std::move(*file);
}

// These are written as they lie in memory, so another size would change the file's format.
static_assert(sizeof(Eigen::Vector2f) == 8 && sizeof(CorrespondenceIndex) == 8);
}

void save_prebundle_to_file(const ViewportList& viewports, const PairwiseMatching& matching, const std::string& path) {
    OutputFile file(path);
    Writer writer(file);
    file.write(signature);
    writer.number(viewports.size());
    for (const Viewport& viewport : viewports) {
        writer.list(viewport.features.positions);
        writer.list(viewport.features.colors);
    }
    writer.number(matching.size());
    for (const TwoViewMatching& pair : matching) {
        writer.number(size_t(pair.view_1_id)), writer.number(size_t(pair.view_2_id));
        writer.list(pair.matches);
    }
    if (auto written = file.commit(); !written) throw util::FileException(path, written.reason());
}

void load_prebundle_from_file(const std::string& path, ViewportList& viewports, PairwiseMatching& matching) {
    const MappedFile file = open(path);
    if (!file.text().starts_with(signature)) throw std::invalid_argument("Invalid prebundle file signature");
    Reader reader(file.text().substr(signature.size()));
    // A view takes at least 8 bytes: the lengths of its two lists, 4 each.
    ViewportList views(reader.count(8));
    for (Viewport& view : views) {
        reader.list(view.features.positions);
        reader.list(view.features.colors);
        if (view.features.colors.size() != view.features.positions.size()) throw util::Exception("Invalid prebundle: a feature lacks its colour");
        for (const Eigen::Vector2f& position : view.features.positions)
            if (!position.allFinite()) throw util::Exception("Invalid prebundle: a feature has no place");
    }
    // A pair takes at least 12 bytes: two view ids and the length of its matches.
    PairwiseMatching pairs(reader.count(12));
    for (auto& [first, second, matches] : pairs) {
        first = reader.number(), second = reader.number();
        reader.list(matches);
        auto known = [](int id, size_t count) { return id >= 0 && size_t(id) < count; };
        // Has to come before the matches are checked, as that uses both ids as indices into the
        // views.
        if (!known(first, views.size()) || !known(second, views.size()) || first == second) throw util::Exception("Invalid prebundle: unknown view");
        for (const auto& [feature_1, feature_2] : matches)
            if (!known(feature_1, views[size_t(first)].features.positions.size()) || !known(feature_2, views[size_t(second)].features.positions.size()))
                throw util::Exception("Invalid prebundle: unknown feature");
    }
    // Nothing can fail any more, so both lists change together.
    viewports = std::move(views), matching = std::move(pairs);
}

void load_survey_from_file(const std::string& path, std::vector<SurveyPoint>& points) {
    const MappedFile file = open(path);
    if (!file.text().starts_with(surveySignature)) throw std::invalid_argument("Invalid survey file signature");
    std::istringstream text(std::string(file.text().substr(surveySignature.size())));
    size_t count = 0, observations = 0;
    if (!(text >> count >> observations)) throw util::Exception("Invalid survey file header");
    // The shortest point is "0 0 0" and a line break, 6 characters; the shortest observation has
    // one number more, 8.
    if (count > file.text().size() / 6 || observations > file.text().size() / 8) throw util::Exception("Parsing error");   // more than the file holds
    std::vector<SurveyPoint> read(count);
    for (SurveyPoint& point : read) text >> point.pos.x() >> point.pos.y() >> point.pos.z();
    for (size_t i = 0; i < observations && text; ++i) {
        int point = 0;
        // The view id is taken as it stands, since the number of views isn't known here;
        // `reconstruct` checks it.
        SurveyObservation observation{};
        if (!(text >> point >> observation.view_id >> observation.pos.x() >> observation.pos.y())) break;
        if (point < 0 || size_t(point) >= count) throw util::Exception("Invalid survey point id");
        read[size_t(point)].observations.push_back(observation);
    }
    // True after a number that couldn't be read or was absent, in the points as well as the
    // observations. Reaching the end of the file right after the last number is no failure.
    if (!text) throw util::Exception("Parsing error");
    points = std::move(read);
}

}
