#include "core/base/Pixels.h"

#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"

#include <algorithm>
#include <cmath>
#include <csetjmp>
#include <cstdio>
#include <cstring>
#include <memory>

#include <jpeglib.h>
#include <png.h>

namespace fs = std::filesystem;

namespace {
Failure unreadable(const fs::path& path, const char* why) {
    return {"Can't read the image \"" + path.string() + "\": " + why};
}

bool isPng(std::string_view bytes) {
    return bytes.size() > 8 && png_sig_cmp(reinterpret_cast<png_const_bytep>(bytes.data()), 0, 8) == 0;
}

// libjpeg reports errors by a call that must not return.
struct JpegErrors {
    jpeg_error_mgr manager;
    jmp_buf back;
    char text[JMSG_LENGTH_MAX] = "";

    jpeg_error_mgr* install() {
        jpeg_std_error(&manager);
        manager.error_exit = [](j_common_ptr info) {
            auto* self = reinterpret_cast<JpegErrors*>(info->err);
            info->err->format_message(info, self->text);
            longjmp(self->back, 1);
        };
        manager.output_message = [](j_common_ptr) {};
        return &manager;
    }
};

J_COLOR_SPACE jpegColours(int channels) {
    return channels == 1 ? JCS_GRAYSCALE : channels == 4 ? JCS_EXT_RGBA : JCS_RGB;
}

struct JpegReader {
    jpeg_decompress_struct info;
    JpegErrors errors;
    JpegReader() {
        info.err = errors.install();
        jpeg_create_decompress(&info);
    }
    ~JpegReader() { jpeg_destroy_decompress(&info); }
};

Result<Pixels8> decodeJpeg(std::string_view bytes, int channels, int reduce, uint64_t mostPixels, const fs::path& path, bool sizeOnly) {
    JpegReader reader;
    auto image = std::make_unique<Pixels8>();  // outlives the jump
    jpeg_decompress_struct& info = reader.info;
    if (setjmp(reader.errors.back)) return unreadable(path, reader.errors.text);
    jpeg_mem_src(&info, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
    jpeg_read_header(&info, TRUE);
    image->width = int(info.image_width), image->height = int(info.image_height);
    if (sizeOnly) return std::move(*image);
    if (uint64_t(info.image_width) * info.image_height > mostPixels) return unreadable(path, "it is too large");
    // What a file lacks would be filled up with grey, after a warning.
    info.err->emit_message = [](j_common_ptr info, int level) {
        if (level >= 0) return;
        auto* self = reinterpret_cast<JpegErrors*>(info->err);
        std::strcpy(self->text, "the file is damaged");
        longjmp(self->back, 1);
    };
    if (info.err->num_warnings) return unreadable(path, "the file is damaged");
    image->channels = channels ? channels : info.num_components == 1 ? 1 : 3;
    info.out_color_space = jpegColours(image->channels);
    info.scale_num = 1, info.scale_denom = unsigned(reduce);
    info.mem->max_memory_to_use = 1L << 30;   // a progressive file keeps all of its picture there
    jpeg_start_decompress(&info);
    image->width = int(info.output_width), image->height = int(info.output_height);
    // Memory is taken only as far as the file has pixels.
    const size_t line = size_t(image->width) * image->channels, lines = size_t(image->height), atOnce = std::max<size_t>(1, (size_t(1) << 20) / line);
    image->data.reserve(line * lines);
    while (info.output_scanline < info.output_height) {
        if (image->data.size() == line * info.output_scanline) image->data.resize(line * std::min(lines, info.output_scanline + atOnce));
        JSAMPROW row = image->row(int(info.output_scanline));
        jpeg_read_scanlines(&info, &row, 1);
    }
    jpeg_finish_decompress(&info);
    return std::move(*image);
}

struct PngReader {
    png_image info{};
    PngReader() { info.version = PNG_IMAGE_VERSION; }
    ~PngReader() { png_image_free(&info); }
};

Result<Pixels8> decodePng(std::string_view bytes, int channels, uint64_t mostPixels, const fs::path& path) {
    PngReader png;
    if (!png_image_begin_read_from_memory(&png.info, bytes.data(), bytes.size())) return unreadable(path, png.info.message);
    if (uint64_t(png.info.width) * png.info.height > mostPixels) return unreadable(path, "it is too large");
    if (!channels) channels = png.info.format & PNG_FORMAT_FLAG_ALPHA ? 4 : png.info.format & PNG_FORMAT_FLAG_COLOR ? 3 : 1;
    png.info.format = channels == 1 ? PNG_FORMAT_GRAY : channels == 4 ? PNG_FORMAT_RGBA : PNG_FORMAT_RGB;
    constexpr uint64_t mostPixelsInByte = 8 * 1032;   // of one bit each, packed as closely as the format can
    if (uint64_t(png.info.width) * png.info.height / mostPixelsInByte > bytes.size()) return unreadable(path, "the file is cut short");
    Pixels8 image(int(png.info.width), int(png.info.height), channels);
    png_color background{255, 255, 255};
    if (!png_image_finish_read(&png.info, &background, image.data.data(), 0, nullptr)) return unreadable(path, png.info.message);
    return image;
}

// The long interface: the short one converts 16-bit grey from and to linear light.
struct PngErrors {
    std::string text;
    static void fail(png_structp png, png_const_charp message) {
        static_cast<PngErrors*>(png_get_error_ptr(png))->text = message;
        png_longjmp(png, 1);
    }
    static void ignore(png_structp, png_const_charp) {}
};

template <class T>
std::string encode(const Pixels<T>& image) {
    std::string bytes;
    if (image.empty()) return bytes;
    PngErrors errors;
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, &errors, PngErrors::fail, PngErrors::ignore);
    png_infop info = png_create_info_struct(png);
    if (setjmp(png_jmpbuf(png))) {
        png_destroy_write_struct(&png, &info);
        return {};
    }
    png_set_write_fn(png, &bytes, [](png_structp png, png_bytep data, size_t size) {
        static_cast<std::string*>(png_get_io_ptr(png))->append(reinterpret_cast<char*>(data), size);
    }, nullptr);
    int colours = image.channels == 1 ? PNG_COLOR_TYPE_GRAY : image.channels == 4 ? PNG_COLOR_TYPE_RGBA : PNG_COLOR_TYPE_RGB;
    png_set_IHDR(png, info, png_uint_32(image.width), png_uint_32(image.height), sizeof(T) * 8, colours,
                 PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    png_set_compression_level(png, 2);  // a tenth larger than the default, three times as fast
    png_write_info(png, info);
    if (sizeof(T) == 2) png_set_swap(png);
    for (int y = 0; y < image.height; ++y) png_write_row(png, reinterpret_cast<png_const_bytep>(image.row(y)));
    png_write_end(png, info);
    png_destroy_write_struct(&png, &info);
    return bytes;
}

// Each target pixel's sources and weights along one axis.
struct Taps {
    std::vector<int> first;
    std::vector<std::vector<float>> weights;
    Taps(int from, int to) : first(size_t(to)), weights(size_t(to)) {
        double scale = double(from) / to, reach = std::max(scale, 1.0);
        for (int i = 0; i < to; ++i) {
            double centre = (i + 0.5) * scale;
            // Shrinking averages the covered stretch, growing blends the two nearest pixels.
            double begin = scale > 1 ? centre - reach / 2 : centre - 1, end = scale > 1 ? centre + reach / 2 : centre + 1;
            int low = std::max(0, int(std::floor(begin))), high = std::min(from, int(std::ceil(end)));
            first[size_t(i)] = low;
            auto& own = weights[size_t(i)];
            double sum = 0;
            for (int s = low; s < high; ++s) {
                double weight = scale > 1 ? std::min(end, s + 1.0) - std::max(begin, double(s))
                                          : std::max(0.0, 1 - std::abs(s + 0.5 - centre));
                own.push_back(float(weight)), sum += weight;
            }
            for (float& weight : own) weight /= float(sum);
        }
    }
};

template <int channels>
void mixRow(const Taps& across, const float* row, uint8_t* target) {
    for (size_t x = 0; x < across.first.size(); ++x, target += channels) {
        const float* source = row + size_t(across.first[x]) * channels;
        float sums[channels];
        std::fill_n(sums, channels, 0.5f);
        for (float weight : across.weights[x])
            for (int c = 0; c < channels; ++c) sums[c] += weight * *source++;
        for (int c = 0; c < channels; ++c) target[c] = uint8_t(std::min(sums[c], 255.f));
    }
}
}

Result<ImageSize> readImageSize(const fs::path& path) {
    auto file = MappedFile::open(path);
    if (!file) return file.failure();
    if (isPng(file->text())) {
        PngReader png;
        if (!png_image_begin_read_from_memory(&png.info, file->text().data(), file->text().size()))
            return unreadable(path, png.info.message);
        return ImageSize{int(png.info.width), int(png.info.height)};
    }
    auto image = decodeJpeg(file->text(), 0, 1, 0, path, true);
    if (!image) return image.failure();
    return ImageSize{image->width, image->height};
}

Result<Pixels8> readImage(const fs::path& path, int channels, int reduce, uint64_t mostPixels) try {
    auto file = MappedFile::open(path);
    if (!file) return file.failure();
    if (!isPng(file->text())) return decodeJpeg(file->text(), channels, reduce, mostPixels, path, false);
    auto image = decodePng(file->text(), channels, mostPixels, path);
    if (image && reduce > 1)
        return resized(*image, (image->width + reduce - 1) / reduce, (image->height + reduce - 1) / reduce);
    return image;
} catch (const std::bad_alloc&) {
    return unreadable(path, "there isn't enough memory");
}

Result<Pixels16> readImage16(const fs::path& path) {
    auto file = MappedFile::open(path);
    if (!file) return file.failure();
    if (!isPng(file->text())) return unreadable(path, "it is not a PNG file");
    PngErrors errors;
    auto image = std::make_unique<Pixels16>();
    std::string_view rest = file->text();
    png_structp png = png_create_read_struct(PNG_LIBPNG_VER_STRING, &errors, PngErrors::fail, PngErrors::ignore);
    png_infop info = png_create_info_struct(png);
    if (setjmp(png_jmpbuf(png))) {
        png_destroy_read_struct(&png, &info, nullptr);
        return unreadable(path, errors.text.c_str());
    }
    png_set_read_fn(png, &rest, [](png_structp png, png_bytep data, size_t size) {
        auto& rest = *static_cast<std::string_view*>(png_get_io_ptr(png));
        if (size > rest.size()) png_error(png, "the file is cut short");
        std::memcpy(data, rest.data(), size);
        rest.remove_prefix(size);
    });
    png_read_info(png, info);
    uint64_t width = png_get_image_width(png, info), height = png_get_image_height(png, info);
    if (png_get_bit_depth(png, info) != 16 || png_get_color_type(png, info) != PNG_COLOR_TYPE_GRAY)
        png_error(png, "it is not gray with 16 bits");
    if (width * height > limits::depthPixels) png_error(png, "it is too large");
    png_set_swap(png);
    int passes = png_set_interlace_handling(png);
    *image = Pixels16(int(width), int(height));
    for (int pass = 0; pass < passes; ++pass)
        for (int y = 0; y < image->height; ++y) png_read_row(png, reinterpret_cast<png_bytep>(image->row(y)), nullptr);
    png_read_end(png, nullptr);
    png_destroy_read_struct(&png, &info, nullptr);
    return std::move(*image);
}

std::string encodeJpeg(const Pixels8& image, int quality) {
    if (image.empty()) return {};
    jpeg_compress_struct info;
    JpegErrors errors;
    info.err = errors.install();
    unsigned char* volatile buffer = nullptr;
    unsigned long size = 0;
    if (setjmp(errors.back)) {
        jpeg_destroy_compress(&info);
        std::free(buffer);
        return {};
    }
    jpeg_create_compress(&info);
    jpeg_mem_dest(&info, const_cast<unsigned char**>(&buffer), &size);
    info.image_width = JDIMENSION(image.width), info.image_height = JDIMENSION(image.height);
    info.input_components = image.channels;
    info.in_color_space = jpegColours(image.channels);
    jpeg_set_defaults(&info);
    jpeg_set_quality(&info, quality, TRUE);
    if (quality >= 100) info.comp_info[0].h_samp_factor = info.comp_info[0].v_samp_factor = 1;
    jpeg_start_compress(&info, TRUE);
    while (info.next_scanline < info.image_height) {
        JSAMPROW row = const_cast<JSAMPROW>(image.row(int(info.next_scanline)));
        jpeg_write_scanlines(&info, &row, 1);
    }
    jpeg_finish_compress(&info);
    std::string bytes(reinterpret_cast<char*>(buffer), size);
    jpeg_destroy_compress(&info);
    std::free(buffer);
    return bytes;
}

std::string encodePng(const Pixels8& image) { return encode(image); }
std::string encodePng(const Pixels16& image) { return encode(image); }

namespace {
Result<void> writeEncoded(const fs::path& path, const std::string& bytes) {
    if (bytes.empty()) return Failure{"Can't encode the image \"" + path.string() + "\""};
    return writeFile(path, bytes);
}
}

Result<void> writeJpeg(const fs::path& path, const Pixels8& image, int quality) {
    return writeEncoded(path, encodeJpeg(image, quality));
}
Result<void> writePng(const fs::path& path, const Pixels8& image) { return writeEncoded(path, encodePng(image)); }
Result<void> writePng(const fs::path& path, const Pixels16& image) { return writeEncoded(path, encodePng(image)); }

Pixels8 resized(const Pixels8& image, int width, int height) {
    if (image.width == width && image.height == height) return image;
    if (image.empty() || width <= 0 || height <= 0) return {};
    Taps across(image.width, width), down(image.height, height);
    const int channels = image.channels;
    Pixels8 result(width, height, channels);
    parallelRanges(size_t(height), 16, [&](size_t begin, size_t end) {
        std::vector<float> row(size_t(image.width) * channels);
        for (size_t y = begin; y < end; ++y) {
            std::fill(row.begin(), row.end(), 0.f);
            for (size_t k = 0; k < down.weights[y].size(); ++k) {
                const uint8_t* source = image.row(down.first[y] + int(k));
                float weight = down.weights[y][k];
                for (size_t i = 0; i < row.size(); ++i) row[i] += weight * source[i];
            }
            // A known number of channels makes this twice as fast.
            if (channels == 4) mixRow<4>(across, row.data(), result.row(int(y)));
            else if (channels == 3) mixRow<3>(across, row.data(), result.row(int(y)));
            else if (channels == 2) mixRow<2>(across, row.data(), result.row(int(y)));
            else mixRow<1>(across, row.data(), result.row(int(y)));
        }
    });
    return result;
}

Pixels8 rotated(const Pixels8& image, int quarterTurns) {
    const int turns = (quarterTurns % 4 + 4) % 4, w = image.width, h = image.height;
    if (turns == 0) return image;
    Pixels8 result(turns % 2 ? h : w, turns % 2 ? w : h, image.channels);
    for (int y = 0; y < result.height; ++y)
        for (int x = 0; x < result.width; ++x) {
            const int fromX = turns == 1 ? y : turns == 2 ? w - 1 - x : w - 1 - y;
            const int fromY = turns == 1 ? h - 1 - x : turns == 2 ? h - 1 - y : x;
            std::copy_n(&image.at(fromX, fromY), image.channels, &result.at(x, y));
        }
    return result;
}
