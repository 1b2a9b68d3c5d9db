#include "core/exporters/fbx/FBXNode.h"

#include "core/base/OutputFile.h"
#include "core/exporters/ByteText.h"
#include "core/exporters/Deflate.h"

#include <limits>
#include <stdexcept>

namespace {
template <class T>
std::string bytesOfValue(T value) {
    std::string bytes;
    appendBytes(bytes, value);
    return bytes;
}

void appendProperty(std::string& file, const FBXProperty& property) {
    file += property.type;
    if (property.type == 'S' || property.type == 'R') {
        appendBytes(file, uint32_t(property.data.size()));
    } else if (std::string_view("bilfd").find(property.type) != std::string_view::npos) {
        if (property.data.size() > 128) {
            std::string packed = zlibCompressed(property.data);
            if (packed.size() <= property.data.size()) {
                appendBytes(file, property.elements, uint32_t(1), uint32_t(packed.size()));
                file += packed;
                return;
            }
        }
        appendBytes(file, property.elements, uint32_t(0), uint32_t(property.data.size()));
    }
    file += property.data;
}

/// A list of nodes that is being written.
struct Frame {
    const std::vector<std::unique_ptr<FBXNode>>* nodes;
    size_t next = 0;
    size_t open = 0;  ///< where the node before `next` began; its end isn't known until its children are written
};

void appendNodes(std::string& file, const FBXNode& root) {
    std::vector<Frame> frames;
    if (!root.children.empty()) frames.push_back({&root.children});
    while (!frames.empty()) {
        Frame& frame = frames.back();
        if (frame.open) putBytes(file, frame.open, uint32_t(file.size()));
        if (frame.next == frame.nodes->size()) {
            file.append(13, '\0');
            frames.pop_back();
            continue;
        }
        const FBXNode& node = *(*frame.nodes)[frame.next++];
        frame.open = file.size();
        appendBytes(file, uint32_t(0), uint32_t(node.properties.size()), uint32_t(0), uint8_t(node.name.size()));
        file += node.name;
        const size_t properties = file.size();
        for (const FBXProperty& property : node.properties) appendProperty(file, property);
        putBytes(file, frame.open + 8, uint32_t(file.size() - properties));
        if (!node.children.empty()) frames.push_back({&node.children});
    }
}
}

FBXProperty::FBXProperty(bool value) : type('C'), data(1, char(value)) {}
FBXProperty::FBXProperty(int32_t value) : type('I'), data(bytesOfValue(value)) {}
FBXProperty::FBXProperty(int64_t value) : type('L'), data(bytesOfValue(value)) {}
FBXProperty::FBXProperty(double value) : type('D'), data(bytesOfValue(value)) {}
FBXProperty::FBXProperty(const std::vector<int32_t>& values) : type('i'), data(bytesOf(values)), elements(uint32_t(values.size())) {}
FBXProperty::FBXProperty(const std::vector<double>& values) : type('d'), data(bytesOf(values)), elements(uint32_t(values.size())) {}
FBXProperty FBXProperty::raw(std::string bytes) { return {'R', std::move(bytes)}; }

FBXNode& FBXNode::addNode(std::string_view childName) {
    if (childName.size() > 255) throw std::runtime_error("Exceeded record name length limit: " + std::to_string(childName.size()));
    children.push_back(std::make_unique<FBXNode>());
    children.back()->name = childName;
    return *children.back();
}

Result<void> WriteFBXBinary(const FBXNode& root, const std::filesystem::path& path, uint32_t version) {
    OutputFile out(path);
    if (!out.ok()) return out.commit();
    std::string file("Kaydara FBX Binary  \0\x1a\0", 23);
    appendBytes(file, version);
    appendNodes(file, root);
    file.append("\xfa\xbc\xab\x09\xd0\xc8\xd4\x66\xb1\x76\xfb\x83\x1c\xf7\x26\x7e\0\0\0\0", 20);
    file.append(16 - file.size() % 16, '\0');
    appendBytes(file, version);
    file.append(120, '\0');
    file.append("\xf8\x5a\x8c\x6a\xde\xf5\xd9\x7e\xec\xe9\x0c\xe3\x75\x8f\x29\x0b");
    if (file.size() > std::numeric_limits<uint32_t>::max()) return Failure{"The model is too large for FBX, which holds 4 GiB"};
    out.write(file);
    return out.commit();
}
