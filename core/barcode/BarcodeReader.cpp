#include "core/barcode/BarcodeReader.h"

#include "core/base/Parallel.h"
#include "core/base/PixelsMat.h"

#include <opencv2/imgproc.hpp>

#define ZX_USE_UTF8
#include <ZXing/ReadBarcode.h>

#include <algorithm>
#include <atomic>
#include <map>

namespace fs = std::filesystem;
using ZXing::BarcodeFormat;

namespace {
constexpr int smallest = 24;   // pixels a side that could hold a code

/// The next character, U+FFFD for bytes that are none.
char32_t next(std::string_view& text) {
    const auto first = uint8_t(text.front());
    text.remove_prefix(1);
    if (first < 0x80) return first;
    const size_t more = first >= 0xf0 ? 3 : first >= 0xe0 ? 2 : 1;
    if (first < 0xc2 || first > 0xf4 || text.size() < more) return 0xfffd;
    char32_t character = first & (0x3f >> more);
    for (size_t i = 0; i < more; ++i) {
        if ((uint8_t(text[i]) & 0xc0) != 0x80) return 0xfffd;
        character = character << 6 | (uint8_t(text[i]) & 0x3f);
    }
    const bool shorter = character < (more == 3 ? 0x10000u : more == 2 ? 0x800u : 0x80u);
    if (shorter || character > 0x10ffff || (character >= 0xd800 && character < 0xe000)) return 0xfffd;
    text.remove_prefix(more);
    return character;
}

/// What breaks lines, or turns the way in which text runs.
bool steers(char32_t c) {
    return c < 0x20 || (c >= 0x7f && c < 0xa0) || c == 0x061c || c == 0x200e || c == 0x200f || (c >= 0x2028 && c <= 0x202e) || (c >= 0x2066 && c <= 0x2069) || c == 0xfeff;
}

/// Turned by so many degrees, on a picture that holds all of it.
Pixels8 turned(const Pixels8& grey, double degrees) {
    const cv::Point2f middle(float(grey.width - 1) / 2, float(grey.height - 1) / 2);
    const cv::Rect2f size = cv::RotatedRect({}, {float(grey.width), float(grey.height)}, float(degrees)).boundingRect2f();
    cv::Mat way = cv::getRotationMatrix2D(middle, degrees, 1);
    way.at<double>(0, 2) += (double(size.width) - grey.width) / 2, way.at<double>(1, 2) += (double(size.height) - grey.height) / 2;
    Pixels8 result(int(size.width), int(size.height));
    cv::Mat target = matOf(result);
    cv::warpAffine(matOf(const_cast<Pixels8&>(grey)), target, way, target.size(), cv::INTER_LINEAR, cv::BORDER_CONSTANT, 128);
    return result;
}

/// So many pixels along its longer side, at most three times as many as it has.
Pixels8 sized(const Pixels8& grey, double side) {
    const double scale = std::min(side / std::max(grey.width, grey.height), 3.);
    return resized(grey, std::max(1, int(grey.width * scale)), std::max(1, int(grey.height * scale)));
}

/// `formats` none takes all.
std::optional<std::string> readCode(const Pixels8& grey, ZXing::BarcodeFormats formats) {
    if (std::min(grey.width, grey.height) < smallest) return {};
    std::optional<std::string> found;
    double nearest = 0;
    const auto hints = ZXing::DecodeHints().setTryDownscale(false).setFormats(formats);   // callers choose the sizes
    try {
        for (const ZXing::Result& code : ZXing::ReadBarcodes({grey.data.data(), grey.width, grey.height, ZXing::ImageFormat::Lum}, hints)) {
            const std::string text = plainCode(code.text());
            if (!code.isValid() || text.empty()) continue;
            double x = 0, y = 0;
            for (const auto& corner : code.position()) x += corner.x / 4., y += corner.y / 4.;
            const double away = std::hypot(x - grey.width / 2., y - grey.height / 2.);
            if (!found || away < nearest) found = text, nearest = away;
        }
    } catch (const std::exception&) {   // the library gave up on this picture
    }
    return found;
}

// One photograph of many: all of them are looked at in a few seconds.
using Looks = std::vector<std::optional<std::string>>;
Looks lookQuickly(const Pixels8& photograph) { return {readCode(sized(photograph, 1400), {})}; }
Looks lookAgain(const Pixels8& photograph) {
    // In the noise of the whole size, stacked bars would take longer than all others together.
    Looks looks{readCode(photograph, BarcodeFormat::LinearCodes | BarcodeFormat::QRCode | BarcodeFormat::DataMatrix | BarcodeFormat::Aztec | BarcodeFormat::MaxiCode),
                readCode(sized(photograph, 900), {})};
    const Pixels8 smaller = sized(photograph, 1400);
    for (double angle : {23., -23., 45.}) looks.push_back(readCode(turned(smaller, angle), BarcodeFormat::LinearCodes));   // squares are found at any angle
    return looks;
}

struct Votes {
    std::map<std::string, int> counts;
    std::string best;
    void add(const std::optional<std::string>& read) {
        if (read && ++counts[*read] > (best.empty() ? 0 : counts[best])) best = *read;
    }
    int most() const { return best.empty() ? 0 : counts.at(best); }
};
}

std::string plainCode(const std::string& text) {
    std::string plain;
    bool gap = false;
    for (std::string_view rest = text; !rest.empty();) {
        const size_t before = rest.size();
        const char* from = rest.data();
        const char32_t character = next(rest);
        if (character == ' ' || steers(character)) {
            gap = !plain.empty();
            continue;
        }
        if (std::exchange(gap, false)) plain += ' ';
        if (character == 0xfffd) plain += "\xef\xbf\xbd";
        else plain.append(from, before - rest.size());
    }
    return plain;
}

std::optional<std::string> readBarcode(const Pixels8& grey) { return readCode(grey, {}); }

std::optional<std::string> readBarcodeWell(const Pixels8& grey) {
    if (std::min(grey.width, grey.height) < smallest) return {};
    Votes votes;
    // Bars are found within some 12 degrees of level or upright.
    for (double angle : {0., 23., -23., 45.})
        for (double side : {2000., 1400., 900.}) {
            if (angle != 0 && side == 2000) continue;   // costs most
            const Pixels8 look = sized(grey, side);
            votes.add(readBarcode(angle == 0 ? look : turned(look, angle)));
            if (votes.most() > 1) return votes.best;
        }
    return {};
}

std::optional<std::string> BarcodeWatch::look(const Pixels8& grey) {
    // In changing sizes: a camera at rest shows the same picture again, and the same mistake. Half the size is for codes close by.
    constexpr double sizes[] = {1, 0.5, 0.85};
    const double scale = sizes[looks_++ % std::size(sizes)];
    auto read = readBarcode(scale == 1 ? grey : resized(grey, int(grey.width * scale), int(grey.height * scale)));
    if (!read || read == last_) return read;
    last_ = std::move(read);
    return {};
}

Result<std::string> findBarcode(const std::vector<fs::path>& photographs, const Job& job) {
    if (photographs.empty()) return Failure{"The scan has no photographs"};
    std::atomic<size_t> done = 0, damaged = 0;
    Votes votes;
    // A quick look at all first: a code that is there shows in several.
    for (auto [looks, job] : {std::pair{&lookQuickly, job.part(0, 0.2f)}, {&lookAgain, job.part(0.2f, 1)}}) {
        std::vector<Looks> codes(photographs.size());
        done = damaged = 0;
        parallelFor(photographs.size(), [&, looks = looks, job = job](size_t i) {
            if (job.cancelled()) return;
            if (auto photograph = readImage(photographs[i], 1)) codes[i] = looks(*photograph);
            else ++damaged;
            job.report(float(++done) / float(photographs.size()));
        });
        if (job.cancelled()) return Failure::cancelled();
        if (damaged == photographs.size()) return Failure{"None of the scan's photographs can be read"};
        for (const Looks& seen : codes) for (const auto& code : seen) votes.add(code);
        if (votes.most() > 1) return votes.best;
    }
    return Failure{"None of the scan's photographs shows a code that can be read"};
}
