#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/tex/texture_atlas.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <stdexcept>

namespace tex {
namespace {

constexpr int firstSize = 1024, growth = 1024, largestSize = 32768;

int64_t area(const TexturePatch& patch) { return int64_t(patch.image.width) * patch.image.height; }

Eigen::Vector3f meanColour(const TexturePatch& patch) {
    Eigen::Vector3d sum(0, 0, 0);
    double count = 0;
    for (size_t i = 0; i < patch.validity_mask.data.size(); ++i)
        if (patch.validity_mask.data[i]) sum += Eigen::Vector3f::Map(&patch.image.data[3 * i]).cast<double>(), ++count;
    return count ? Eigen::Vector3f((sum / count).cast<float>()) : Eigen::Vector3f(0.5f, 0.5f, 0.5f);
}

// The patch with its padding, where colours spread from the valid pixels outwards; what they don't reach gets `rest`.
PixelsF paddedImage(const TexturePatch& patch, const Eigen::Vector3f& rest) {
    PixelsF image(patch.image.width + 2 * padding, patch.image.height + 2 * padding, 3);
    Pixels8 valid(image.width, image.height);
    for (int y = 0; y < patch.image.height; ++y) {
        std::copy_n(patch.image.row(y), 3 * patch.image.width, &image.at(padding, y + padding));
        std::copy_n(patch.validity_mask.row(y), patch.image.width, &valid.at(padding, y + padding));
    }
    spreadPixels(image, valid, padding + 1);
    for (size_t i = 0; i < valid.data.size(); ++i)
        if (valid.data[i] != 255) Eigen::Vector3f::Map(&image.data[3 * i]) = rest;
    return image;
}

// The blocks that the valid pixels and their padding need.
BlockShape shapeOf(const TexturePatch& patch) {
    const Pixels8& valid = patch.validity_mask;
    BlockShape shape(valid.width + 2 * padding, valid.height + 2 * padding);
    for (int y = 0; y < valid.height; ++y)
        for (int x = 0; x < valid.width; ++x) {
            if (!valid.at(x, y)) continue;
            const int first = x;
            while (x < valid.width && valid.at(x, y)) ++x;
            shape.add(first, y, x + 2 * padding, y + 1 + 2 * padding);
        }
    return shape;
}

uint8_t toByte(float light, bool gamma) {
    light = std::clamp(light, 0.f, 1.f);
    return uint8_t((gamma ? std::pow(light, 1 / 2.2f) : light) * 255 + 0.5f);
}

}

TextureAtlas generate_texture_atlas(std::vector<TexturePatch> patches, const Settings& settings, const Job& job) {
    if (patches.empty()) throw std::runtime_error("no face could be textured");
    std::stable_sort(patches.begin(), patches.end(), [](auto& a, auto& b) { return area(a) > area(b); });
    logFormat("  Packing %zu texture patches --------", patches.size());
    std::vector<BlockShape> shapes(patches.size(), BlockShape(0, 0));
    parallelFor(patches.size(), [&](size_t i) { shapes[i] = shapeOf(patches[i]); }, 16);
    double needed = 0;
    for (const BlockShape& shape : shapes) needed += double(shape.count()) * BlockShape::block * BlockShape::block;
    int size = firstSize;
    while (size < largestSize && double(size) * size < needed) size += growth;
    std::optional<std::vector<Eigen::Vector2i>> places;
    for (; !(places = pack(shapes, size, job)); size += growth) {
        if (!job.report(0)) throw std::runtime_error(Failure::cancelled().reason);
        if (size >= largestSize) throw std::runtime_error("The texture is too large for one image; simplify the mesh");
        logFormat(" Could not pack into %i", size);
    }
    logFormat(" Succesfully packed atlas with size: %4i", size);

    std::vector<Eigen::Vector3f> means(patches.size());
    parallelFor(patches.size(), [&](size_t i) { means[i] = meanColour(patches[i]); });
    Eigen::Vector3f background(0, 0, 0);  // shows where a distant view takes a few texels together
    double total = 0;
    for (size_t i = 0; i < patches.size(); ++i) total += double(area(patches[i]));
    for (size_t i = 0; i < patches.size(); ++i) background += means[i] * float(double(area(patches[i])) / total);

    TextureAtlas atlas;
    std::vector<size_t> firstFace;
    for (const TexturePatch& patch : patches) {
        firstFace.push_back(atlas.faces.size());
        atlas.faces.insert(atlas.faces.end(), patch.faces.begin(), patch.faces.end());
    }
    atlas.texcoords.resize(3 * atlas.faces.size());
    atlas.image.width = atlas.image.height = size, atlas.image.channels = 3;
    parallelResize(atlas.image.data, size_t(size) * size_t(size) * 3);
    auto put = [&](uint8_t* to, const Eigen::Vector3f& colour) {
        for (int c = 0; c < 3; ++c) to[c] = toByte(colour[c], settings.gamma_correction);
    };
    parallelFor(size_t(size), [&](size_t y) {
        uint8_t* row = atlas.image.row(int(y));
        put(row, background);
        for (size_t i = 3; i < 3 * size_t(size); ++i) row[i] = row[i - 3];
    }, 64);
    parallelFor(patches.size(), [&](size_t i) {
        const Eigen::Vector2i place = (*places)[i];
        PixelsF image = paddedImage(patches[i], means[i]);
        for (int y = 0; y < image.height; ++y)
            for (int x = 0; x < image.width; ++x)   // other blocks may be another patch's
                if (shapes[i].takes(x, y)) put(&atlas.image.at(place.x() + x, place.y() + y), Eigen::Vector3f::Map(&image.at(x, y)));
        // Whole numbers are pixel centres in a patch; in a texture they are at halves.
        Eigen::Vector2f origin = place.cast<float>().array() + (padding + 0.5f);
        for (size_t k = 0; k < patches[i].texcoords.size(); ++k)
            atlas.texcoords[3 * firstFace[i] + k] = (patches[i].texcoords[k] + origin) / float(size);
        patches[i] = TexturePatch(0, {}, {}, {});
    });
    return atlas;
}

}
