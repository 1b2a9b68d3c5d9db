#include "platform/scene/Renderer.h"

#include "core/base/Log.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <algorithm>
#include <atomic>
#include <chrono>
#include <climits>
#include <condition_variable>
#include <epoxy/egl.h>
#include <epoxy/gl.h>
#include <future>
#include <malloc.h>
#include <map>
#include <mutex>
#include <stdexcept>
#include <thread>

namespace view3d {

using Eigen::Matrix4f;
using Eigen::Vector3f;

bool Material::transparent() const {
    return color.alpha < 1 || translucent || blend != Blend::Alpha || shader == Shader::Grid || shader == Shader::Ground ||
           shader == Shader::SphereRim || shader == Shader::Bands || shader == Shader::Wires || shader == Shader::Squares;
}

Pixels8 Picture::rgb() const {
    Pixels8 image(width, height, 3);
    for (size_t i = 0; i < size_t(width) * height; ++i)
        for (int c = 0; c < 3; ++c) image.data[i * 3 + c] = bgra[i * 4 + 2 - c];
    return image;
}

namespace {

const char* shaderText(const std::string& name) {
    // Never destroyed: the renderer's thread draws until the very end.
    static const auto& texts = *new std::map<std::string, const char*>{
#include "ShaderTexts.inc"
    };
    return texts.at(name);
}

/// Puts the defined names in front, so that each kind of surface gets a program without branches.
GLuint makeProgram(const std::string& vertex, const std::string& fragment, const std::string& defines = {}) {
    const GLuint program = glCreateProgram();
    for (const std::string& name : {vertex, fragment}) {
        if (name.empty()) continue;
        const std::string text = "#version 450 core\n" + defines + shaderText(name);
        const char* source = text.c_str();
        const GLuint shader = glCreateShader(name.ends_with(".vert") ? GL_VERTEX_SHADER : GL_FRAGMENT_SHADER);
        glShaderSource(shader, 1, &source, nullptr);
        glCompileShader(shader);
        GLint fine;
        glGetShaderiv(shader, GL_COMPILE_STATUS, &fine);
        if (!fine) {
            char log[2000];
            glGetShaderInfoLog(shader, sizeof log, nullptr, log);
            throw std::runtime_error(name + ": " + log);
        }
        glAttachShader(program, shader);
        glDeleteShader(shader);
    }
    glLinkProgram(program);
    return program;
}

const EGLint version[] = {EGL_CONTEXT_MAJOR_VERSION, 4, EGL_CONTEXT_MINOR_VERSION, 5, EGL_CONTEXT_OPENGL_PROFILE_MASK, EGL_CONTEXT_OPENGL_CORE_PROFILE_BIT, EGL_NONE};

}

/// The context of the whole process, used by the renderer's thread only.
class Gl {
public:
    Gl();
    ~Gl();
    Picture draw(const Frame& frame);
    std::string description;

    // For `Renderer::prepare`: a texture is made by a worker, as the memory for a large one takes longer than a picture.
    EGLContext shareContext();
    GLuint makeTexture(EGLContext shared, const Texture& texture) const;   ///< on any thread; ends the context
    void takeIn(const DrawItem& item, GLuint texture);

private:
    struct Buffers {
        std::weak_ptr<const Geometry> alive;
        GLuint array = 0, positions = 0, normals = 0, colors = 0, texcoords = 0, indices = 0;
        std::future<CoarseGeometry> coarsening;   ///< for moving pictures without a graphics card
        CoarseGeometry coarse{};
    };
    struct Image {
        std::weak_ptr<const Texture> alive;
        GLuint name = 0;
    };
    /// Where frames are drawn; one for moving and one for resting pictures.
    struct Target {
        int width = 0, height = 0;
        GLuint drawing = 0, color = 0, depth = 0;             ///< with several samples when resting
        GLuint result = 0, resultColor = 0;                   ///< resting only: one sample
        GLuint plain = 0, plainDepth = 0;                     ///< resting only: depth alone
        GLuint occlusion[2]{}, occlusionImage[2]{}, mask = 0, maskImage = 0;
    };

    Target& target(int width, int height, bool resting);
    void release(Target& target);
    Buffers& upload(const GeometryPtr& geometry);
    GLuint upload(const TexturePtr& texture);
    static GLuint makeTexture(const Texture& texture);
    void forgetUnused();
    const GeometryPtr& movingGeometry(const Frame& frame, const DrawItem& item);
    GLuint surfaceProgram(const DrawItem& item, bool occlusion);
    void drawElements(const Buffers& buffers, const Geometry& geometry);
    void setMatrices(const Frame& frame, const DrawItem& item) const;
    void drawOcclusion(const Frame& frame, Target& target, const std::vector<const DrawItem*>& items);
    void drawItem(const Frame& frame, const DrawItem& item, bool occlusion);
    void drawOutlines(const Frame& frame, Target& target, const std::vector<const DrawItem*>& items);
    void fillScreen(GLuint program);

    EGLDisplay display_ = EGL_NO_DISPLAY;
    EGLContext context_ = EGL_NO_CONTEXT;
    EGLConfig config_{};
    bool software_ = false;   ///< no graphics card
    size_t faces_ = 0;        ///< in the picture at hand
    size_t pointStep_ = 1;    ///< without a graphics card only each so many-th point of large clouds is drawn
    GLuint background_ = 0, veil_ = 0, depthOnly_ = 0, occlusion_ = 0, blur_ = 0, mask_ = 0, outline_ = 0, noArray_ = 0;
    std::map<std::string, GLuint> surfaces_;
    std::map<const Geometry*, Buffers> geometries_;
    std::map<const Texture*, Image> textures_;
    Target targets_[2];
};

Gl::Gl() {
    // Surfaceless needs no device and no server; some drivers only offer devices.
    auto start = [this](EGLDisplay display) {
        if (display == EGL_NO_DISPLAY || !eglInitialize(display, nullptr, nullptr)) return false;
        eglBindAPI(EGL_OPENGL_API);
        const EGLint wanted[] = {EGL_SURFACE_TYPE, EGL_PBUFFER_BIT, EGL_RENDERABLE_TYPE, EGL_OPENGL_BIT, EGL_NONE};
        EGLConfig config{};
        EGLint count = 0;
        if (eglChooseConfig(display, wanted, &config, 1, &count) && count)
            if (EGLContext context = eglCreateContext(display, config, EGL_NO_CONTEXT, version)) {
                if (eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, context)) {
                    display_ = display, context_ = context, config_ = config;
                    return true;
                }
                eglDestroyContext(display, context);
            }
        eglTerminate(display);
        return false;
    };
    bool started = false;
    if (epoxy_has_egl_extension(EGL_NO_DISPLAY, "EGL_MESA_platform_surfaceless"))
        started = start(eglGetPlatformDisplayEXT(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr));
    if (!started && epoxy_has_egl_extension(EGL_NO_DISPLAY, "EGL_EXT_platform_device")) {
        EGLDeviceEXT devices[8];
        EGLint count = 0;
        eglQueryDevicesEXT(8, devices, &count);
        for (int i = 0; i < count && !started; ++i) started = start(eglGetPlatformDisplayEXT(EGL_PLATFORM_DEVICE_EXT, devices[i], nullptr));
    }
    if (!started) throw std::runtime_error("This computer has no OpenGL 4.5");

    description = std::string(reinterpret_cast<const char*>(glGetString(GL_RENDERER))) + ", OpenGL " +
                  reinterpret_cast<const char*>(glGetString(GL_VERSION));
    software_ = description.find("llvmpipe") != description.npos || description.find("softpipe") != description.npos;
    background_ = makeProgram("screen.vert", "background.frag");
    depthOnly_ = makeProgram("surface.vert", "");
    glGenVertexArrays(1, &noArray_);
    glClipControl(GL_UPPER_LEFT, GL_ZERO_TO_ONE);   // rows come back top first
    glDepthFunc(GL_GEQUAL);                         // 1 near, 0 far: even steps with a float depth buffer
    glClearDepth(0);
    glEnable(GL_PROGRAM_POINT_SIZE);
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
}

Gl::~Gl() {
    eglMakeCurrent(display_, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    eglDestroyContext(display_, context_);
    eglTerminate(display_);
}

void Gl::release(Target& t) {
    const GLuint frames[] = {t.drawing, t.result, t.plain, t.occlusion[0], t.occlusion[1], t.mask};
    const GLuint images[] = {t.plainDepth, t.occlusionImage[0], t.occlusionImage[1], t.maskImage};
    const GLuint buffers[] = {t.color, t.depth, t.resultColor};
    glDeleteFramebuffers(6, frames);
    glDeleteTextures(4, images);
    glDeleteRenderbuffers(3, buffers);
    t = {};
}

Gl::Target& Gl::target(int width, int height, bool resting) {
    Target& t = targets_[resting];
    if (t.width == width && t.height == height) return t;
    release(t);
    t.width = width, t.height = height;
    auto frame = [](GLuint color, GLenum colorKind, GLuint depth, GLenum depthKind) {
        GLuint name;
        glCreateFramebuffers(1, &name);
        auto attach = [&](GLenum where, GLuint image, GLenum kind) {
            if (!image) return;
            if (kind == GL_TEXTURE_2D) glNamedFramebufferTexture(name, where, image, 0);
            else glNamedFramebufferRenderbuffer(name, where, kind, image);
        };
        attach(GL_COLOR_ATTACHMENT0, color, colorKind);
        attach(GL_DEPTH_ATTACHMENT, depth, depthKind);
        if (glCheckNamedFramebufferStatus(name, GL_DRAW_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE)
            throw std::runtime_error("The graphics driver refuses a picture of this size");
        return name;
    };
    auto buffer = [&](GLenum format, int samples) {
        GLuint name;
        glCreateRenderbuffers(1, &name);
        glNamedRenderbufferStorageMultisample(name, samples, format, width, height);
        return name;
    };
    auto image = [&](GLenum format) {
        GLuint name;
        glCreateTextures(GL_TEXTURE_2D, 1, &name);
        glTextureStorage2D(name, 1, format, width, height);
        glTextureParameteri(name, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        glTextureParameteri(name, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
        return name;
    };
    t.color = buffer(GL_RGBA8, resting ? 4 : 0);
    t.depth = buffer(GL_DEPTH_COMPONENT32F, resting ? 4 : 0);
    t.drawing = frame(t.color, GL_RENDERBUFFER, t.depth, GL_RENDERBUFFER);
    if (resting) {
        t.resultColor = buffer(GL_RGBA8, 0);
        t.result = frame(t.resultColor, GL_RENDERBUFFER, 0, 0);
        t.plainDepth = image(GL_DEPTH_COMPONENT32F);
        t.plain = frame(0, 0, t.plainDepth, GL_TEXTURE_2D);
        for (int i = 0; i < 2; ++i) {
            t.occlusionImage[i] = image(GL_R8);
            t.occlusion[i] = frame(t.occlusionImage[i], GL_TEXTURE_2D, 0, 0);
        }
    }
    t.maskImage = image(GL_R8);
    t.mask = frame(t.maskImage, GL_TEXTURE_2D, 0, 0);
    return t;
}

void Gl::forgetUnused() {
    std::erase_if(geometries_, [](const auto& entry) {
        const Buffers& b = entry.second;
        if (!b.alive.expired()) return false;
        const GLuint buffers[] = {b.positions, b.normals, b.colors, b.texcoords, b.indices};
        glDeleteVertexArrays(1, &b.array);
        glDeleteBuffers(5, buffers);
        return true;
    });
    std::erase_if(textures_, [](const auto& entry) {
        if (!entry.second.alive.expired()) return false;
        glDeleteTextures(1, &entry.second.name);
        return true;
    });
}

Gl::Buffers& Gl::upload(const GeometryPtr& geometry) {
    Buffers& b = geometries_[geometry.get()];
    if (b.array) return b;
    b.alive = geometry;
    glCreateVertexArrays(1, &b.array);
    auto buffer = [](const auto& values) {
        GLuint name = 0;
        if (values.empty()) return name;
        glCreateBuffers(1, &name);
        glNamedBufferStorage(name, GLsizeiptr(values.size() * sizeof values[0]), values.data(), 0);
        return name;
    };
    auto attribute = [&](GLuint location, GLuint name, int parts, GLenum type, bool normalized, int stride) {
        if (!name) return;
        glVertexArrayVertexBuffer(b.array, location, name, 0, stride);
        glVertexArrayAttribFormat(b.array, location, parts, type, normalized, 0);
        glVertexArrayAttribBinding(b.array, location, location);
        glEnableVertexArrayAttrib(b.array, location);
    };
    const GeometryView& data = geometry->data();
    attribute(0, b.positions = buffer(data.positions), 3, GL_FLOAT, false, 12);
    attribute(1, b.normals = buffer(data.normals), 4, GL_INT_2_10_10_10_REV, true, 4);
    attribute(2, b.colors = buffer(data.colors), 4, GL_UNSIGNED_BYTE, true, 4);
    attribute(3, b.texcoords = buffer(data.texcoords), 2, GL_FLOAT, false, 8);
    b.indices = buffer(data.indices);
    if (b.indices) glVertexArrayElementBuffer(b.array, b.indices);
    return b;
}

/// Without a graphics card a million faces don't turn smoothly. While the camera moves, a draft stands for them
/// where nobody sees the difference. It is made aside, when first asked for.
const GeometryPtr& Gl::movingGeometry(const Frame& frame, const DrawItem& item) {
    if (frame.resting || !software_ || item.geometry->data().primitive == Primitive::Points || faces_ < 900'000 || item.geometry->numElements() < 20'000) return item.geometry;
    Buffers& b = upload(item.geometry);
    if (!b.coarse.geometry) {
        if (!b.coarsening.valid()) b.coarsening = std::async(std::launch::async, [geometry = item.geometry, share = 450'000. / double(faces_)] {
            return coarser(*geometry, size_t(share * double(geometry->numElements())));
        });
        if (b.coarsening.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return item.geometry;
        b.coarse = b.coarsening.get();
    }
    // How large its detail shows in the model's middle, with the camera outside.
    const Matrix4f clipFromModel = frame.clipFromView * frame.viewFromWorld * item.worldFromModel;
    const Box& box = item.geometry->bounds();
    float nearest = INFINITY;
    for (int i = 0; i < 8; ++i) {
        nearest = std::min(nearest, (clipFromModel * box.corner(i).homogeneous()).w());
    }
    const float scale = item.worldFromModel.col(0).head<3>().norm(), away = (clipFromModel * box.center().homogeneous()).w();
    const float pixels = b.coarse.detail * scale * frame.clipFromView(1, 1) * float(frame.height) / 2 / away;
    return nearest > 0 && pixels < 4 ? b.coarse.geometry : item.geometry;
}

GLuint Gl::upload(const TexturePtr& texture) {
    Image& image = textures_[texture.get()];
    if (!image.name) image = {texture, makeTexture(*texture)};
    return image.name;
}

GLuint Gl::makeTexture(const Texture& texture) {
    const std::vector<Pixels8> levels = std::move(texture.levels_);
    GLint most;
    glGetIntegerv(GL_MAX_TEXTURE_SIZE, &most);
    size_t first = 0;   // larger than the card takes: start with a smaller level
    while (first + 1 < levels.size() && std::max(levels[first].width, levels[first].height) > most) ++first;
    GLuint name;
    glCreateTextures(GL_TEXTURE_2D, 1, &name);
    glTextureStorage2D(name, GLsizei(levels.size() - first), GL_RGBA8, levels[first].width, levels[first].height);
    for (size_t i = first; i < levels.size(); ++i)
        glTextureSubImage2D(name, GLint(i - first), 0, 0, levels[i].width, levels[i].height, GL_RGBA, GL_UNSIGNED_BYTE, levels[i].data.data());
    // Few mipmaps are for pictures that must come quickly: a quarter of the time goes into blending two of them.
    glTextureParameteri(name, GL_TEXTURE_MIN_FILTER, levels.size() == 1 ? GL_LINEAR : levels.size() < 6 ? GL_LINEAR_MIPMAP_NEAREST : GL_LINEAR_MIPMAP_LINEAR);
    glTextureParameteri(name, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glTextureParameteri(name, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    return name;
}

EGLContext Gl::shareContext() { return eglCreateContext(display_, config_, context_, version); }

GLuint Gl::makeTexture(EGLContext shared, const Texture& texture) const {
    GLuint name = 0;
    eglBindAPI(EGL_OPENGL_API);
    if (eglMakeCurrent(display_, EGL_NO_SURFACE, EGL_NO_SURFACE, shared)) {
        glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
        name = makeTexture(texture);
        glFinish();
        eglMakeCurrent(display_, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    }
    eglDestroyContext(display_, shared);
    return name;
}

void Gl::takeIn(const DrawItem& item, GLuint texture) {
    upload(item.geometry);
    if (texture) textures_[item.material.texture.get()] = {item.material.texture, texture};
}

GLuint Gl::surfaceProgram(const DrawItem& item, bool occlusion) {
    static constexpr std::pair<Shader, const char*> names[]{
        {Shader::Normals, "NORMALS"}, {Shader::CloudTint, "CLOUD_TINT"}, {Shader::Grid, "GRID"}, {Shader::Ground, "GROUND"},
        {Shader::SphereCrop, "SPHERE_CROP"}, {Shader::SphereRim, "SPHERE_RIM"}, {Shader::PlaneCrop, "PLANE_CROP"},
        {Shader::BoxCrop, "BOX_CROP"}, {Shader::Bands, "BANDS"}, {Shader::Wires, "WIRES"}, {Shader::Squares, "SQUARES"}};
    const Material& material = item.material;
    const GeometryView& data = item.geometry->data();
    const Shader shader = material.shader;
    std::string defines;
    auto define = [&](const char* name, bool on = true) { defines += std::string("#define ") + name + (on ? " 1\n" : " 0\n"); };
    for (auto& [kind, name] : names) define(name, kind == shader);
    const bool normals = !data.normals.empty();
    define("LIT", material.lit && normals && (shader == Shader::Surface || shader == Shader::SphereCrop ||
                                                        shader == Shader::PlaneCrop || shader == Shader::BoxCrop));
    define("OCCLUSION", occlusion);
    define("POINTS", data.primitive == Primitive::Points);
    define("COLORS", !data.colors.empty() && material.vertexColors);
    define("TEXTURE", material.texture && !data.texcoords.empty());
    define("FROM_BOTTOM", data.texcoordsFromBottom);
    define("NEEDS_NORMAL", shader == Shader::Normals || shader == Shader::CloudTint || shader == Shader::SphereRim || shader == Shader::Wires || shader == Shader::Squares);
    define("NEEDS_PLACE", shader != Shader::Surface && shader != Shader::Normals && shader != Shader::CloudTint && shader != Shader::Wires);
    GLuint& program = surfaces_[defines];
    if (!program) program = makeProgram("surface.vert", "surface.frag", defines);
    return program;
}

void Gl::drawElements(const Buffers& buffers, const Geometry& geometry) {
    glBindVertexArray(buffers.array);
    if (geometry.data().primitive == Primitive::Points) {
        const std::pair<GLuint, int> parts[] = {{buffers.positions, 12}, {buffers.normals, 4}, {buffers.colors, 4}};
        for (GLuint i = 0; i < 3; ++i)
            if (parts[i].first) glVertexArrayVertexBuffer(buffers.array, i, parts[i].first, 0, parts[i].second * GLsizei(pointStep_));
        glDrawArrays(GL_POINTS, 0, GLsizei((geometry.numVertices() + pointStep_ - 1) / pointStep_));
    } else glDrawElements(GL_TRIANGLES, GLsizei(geometry.data().indices.size()), GL_UNSIGNED_INT, nullptr);
}

void Gl::fillScreen(GLuint program) {
    glUseProgram(program);
    glBindVertexArray(noArray_);
    glDrawArrays(GL_TRIANGLES, 0, 3);
}

void Gl::setMatrices(const Frame& frame, const DrawItem& item) const {
    const Matrix4f viewFromModel = frame.viewFromWorld * item.worldFromModel, clipFromModel = frame.clipFromView * viewFromModel;
    glUniformMatrix4fv(0, 1, false, clipFromModel.data());
    glUniformMatrix4fv(1, 1, false, viewFromModel.data());
    glUniformMatrix4fv(2, 1, false, item.worldFromModel.data());
    glFrontFace(item.worldFromModel.topLeftCorner<3, 3>().determinant() < 0 ? GL_CW : GL_CCW);   // a mirror turns every face round
    const float scale = item.worldFromModel.col(0).head<3>().norm();
    // The fewer points, the larger: a cloud keeps its look.
    glUniform3f(3, item.geometry->data().pointSize * std::sqrt(float(pointStep_)) * scale * frame.clipFromView(1, 1) * float(frame.height) / 2, 1.5f, pointStep_ > 1 ? 5.f : 7.f);
}

void Gl::drawOcclusion(const Frame& frame, Target& t, const std::vector<const DrawItem*>& items) {
    if (!occlusion_) occlusion_ = makeProgram("screen.vert", "occlusion.frag"), blur_ = makeProgram("screen.vert", "blur.frag");
    glBindFramebuffer(GL_FRAMEBUFFER, t.plain);
    glDisable(GL_BLEND);   // what the last picture left
    glDepthFunc(GL_GEQUAL);
    glDepthMask(true);
    glEnable(GL_DEPTH_TEST);
    glClear(GL_DEPTH_BUFFER_BIT);
    glUseProgram(depthOnly_);
    Box box;
    for (const DrawItem* item : items) {
        if (item->material.transparent() || item->opacity < 1 || !item->material.writesDepth || !item->material.readsDepth) continue;
        if (item->geometry->data().primitive == Primitive::Points) continue;
        (item->material.doubleSided ? glDisable : glEnable)(GL_CULL_FACE);
        setMatrices(frame, *item);
        drawElements(upload(item->geometry), *item->geometry);
        const Box& own = item->geometry->bounds();
        for (int i = 0; i < 8 && !own.empty(); ++i) {
            box.add((item->worldFromModel * own.corner(i).homogeneous()).head<3>());
        }
    }
    glDisable(GL_DEPTH_TEST);
    glDisable(GL_CULL_FACE);
    glBindFramebuffer(GL_FRAMEBUFFER, t.occlusion[0]);
    glBindTextureUnit(0, t.plainDepth);
    glUseProgram(occlusion_);
    const Matrix4f viewFromClip = frame.clipFromView.inverse();
    const bool perspective = frame.clipFromView(3, 3) == 0;
    glUniformMatrix4fv(0, 1, false, viewFromClip.data());
    // Corners of a shoe are smaller than those of a room.
    glUniform4f(1, float(t.width), float(t.height), std::min(frame.occlusionRadius, box.radius() * 0.35f), frame.occlusion);
    glUniform2f(2, frame.clipFromView(1, 1) * float(frame.height) / 2, perspective ? 0 : 1);
    fillScreen(occlusion_);
    glBindFramebuffer(GL_FRAMEBUFFER, t.occlusion[1]);
    glBindTextureUnit(0, t.occlusionImage[0]);
    glBindTextureUnit(1, t.plainDepth);
    fillScreen(blur_);
}

void Gl::drawItem(const Frame& frame, const DrawItem& item, bool occlusion) {
    const Material& m = item.material;
    const GLuint program = surfaceProgram(item, occlusion);
    const GeometryPtr& geometry = movingGeometry(frame, item);
    Buffers& b = upload(geometry);
    glUseProgram(program);
    setMatrices(frame, item);
    glUniform4f(4, m.color.red, m.color.green, m.color.blue, m.color.alpha * item.opacity);
    glUniform4fv(5, 1, m.parameters.data());
    glUniformMatrix4fv(6, 1, false, m.parameterMatrix.data());
    glUniform1f(7, m.direction);
    glUniform2f(8, frame.ambientLight / 1000, frame.headLight / 1000);
    glUniform1i(9, frame.clipFromView(3, 3) == 0);
    if (m.texture) glBindTextureUnit(0, upload(m.texture));
    (m.transparent() || item.opacity < 1 || m.shader == Shader::PlaneCrop || m.shader == Shader::BoxCrop ? glEnable : glDisable)(GL_BLEND);
    glBlendEquationSeparate(m.blend == Blend::Subtract ? GL_FUNC_REVERSE_SUBTRACT : GL_FUNC_ADD, GL_FUNC_ADD);
    glBlendFuncSeparate(GL_SRC_ALPHA, m.blend == Blend::Alpha ? GL_ONE_MINUS_SRC_ALPHA : GL_ONE, GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    (m.readsDepth || m.writesDepth ? glEnable : glDisable)(GL_DEPTH_TEST);
    glDepthFunc(m.readsDepth ? GL_GEQUAL : GL_ALWAYS);
    glDepthMask(m.writesDepth);
    (m.doubleSided ? glDisable : glEnable)(GL_CULL_FACE);
    glPolygonMode(GL_FRONT_AND_BACK, m.lines ? GL_LINE : GL_FILL);
    const GLboolean seen = m.shader != Shader::Surface || (m.color.alpha > 0 && item.opacity > 0);   // else it only hides what lies behind
    glColorMask(seen, seen, seen, seen);
    drawElements(b, *geometry);
    glColorMask(true, true, true, true);
    glPolygonMode(GL_FRONT_AND_BACK, GL_FILL);
}

void Gl::drawOutlines(const Frame& frame, Target& t, const std::vector<const DrawItem*>& items) {
    if (std::none_of(items.begin(), items.end(), [](auto* item) { return item->outlined; })) return;
    if (!mask_) mask_ = makeProgram("surface.vert", "mask.frag"), outline_ = makeProgram("screen.vert", "outline.frag");
    GLint into;
    glGetIntegerv(GL_DRAW_FRAMEBUFFER_BINDING, &into);
    glBindFramebuffer(GL_FRAMEBUFFER, t.mask);
    glDisable(GL_DEPTH_TEST);
    glDisable(GL_BLEND);
    glDisable(GL_CULL_FACE);
    const float nothing[4]{};
    glClearBufferfv(GL_COLOR, 0, nothing);
    glUseProgram(mask_);
    for (const DrawItem* item : items) {
        if (!item->outlined) continue;
        setMatrices(frame, *item);
        drawElements(upload(item->geometry), *item->geometry);
    }
    glBindFramebuffer(GL_FRAMEBUFFER, GLuint(into));
    glEnable(GL_BLEND);
    glBlendEquation(GL_FUNC_ADD);
    glBlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    glBindTextureUnit(0, t.maskImage);
    glUseProgram(outline_);
    glUniform4f(0, frame.outline.red, frame.outline.green, frame.outline.blue, frame.outline.alpha);
    glUniform1f(1, std::clamp(float(frame.height) / 320, 1.5f, 4.f));
    fillScreen(outline_);
}

/// Whether all of the item lies beside the picture, above or below it.
static bool isOutside(const Frame& frame, const DrawItem& item) {
    const Matrix4f clipFromModel = frame.clipFromView * frame.viewFromWorld * item.worldFromModel;
    int beyond[4]{};
    for (int i = 0; i < 8; ++i) {
        const Eigen::Vector4f corner = clipFromModel * item.geometry->bounds().corner(i).homogeneous();
        for (int axis = 0; axis < 2; ++axis) beyond[axis * 2] += corner[axis] > corner.w(), beyond[axis * 2 + 1] += corner[axis] < -corner.w();
    }
    return std::any_of(std::begin(beyond), std::end(beyond), [](int corners) { return corners == 8; });
}

/// What is drawn first: by rendering order, solid things before transparent ones, those from far to near.
static std::vector<const DrawItem*> drawingOrder(const Frame& frame) {
    struct Entry { const DrawItem* item; bool transparent; float away; };
    std::vector<Entry> entries;
    for (const DrawItem& item : frame.items) {
        if (!item.geometry || !item.geometry->numElements() || item.opacity <= 0 || isOutside(frame, item)) continue;
        const Eigen::Vector4f center = frame.viewFromWorld * item.worldFromModel * item.geometry->bounds().center().homogeneous();
        entries.push_back({&item, item.material.transparent() || item.opacity < 1, -center.z()});
    }
    std::stable_sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) {
        if (a.item->renderingOrder != b.item->renderingOrder) return a.item->renderingOrder < b.item->renderingOrder;
        if (a.transparent != b.transparent) return b.transparent;
        return a.transparent && a.away > b.away;
    });
    std::vector<const DrawItem*> items;
    for (const Entry& entry : entries) items.push_back(entry.item);
    return items;
}

Picture Gl::draw(const Frame& frame) {
    const auto start = std::chrono::steady_clock::now();
    forgetUnused();
    Picture picture;
    if (frame.width < 1 || frame.height < 1) return picture;
    Target& t = target(frame.width, frame.height, frame.resting);
    glViewport(0, 0, frame.width, frame.height);
    const auto items = drawingOrder(frame);
    size_t points = 0;
    faces_ = 0;
    for (const DrawItem* item : items) (item->geometry->data().primitive == Primitive::Points ? points : faces_) += item->geometry->numElements();
    pointStep_ = software_ ? std::clamp<size_t>(points / (frame.resting ? 1'500'000 : 50'000), 1, 100) : 1;

    const bool occlusion = frame.resting && frame.occlusion > 0 &&
                           std::any_of(items.begin(), items.end(), [](auto* item) { return item->material.lit; });
    if (occlusion) drawOcclusion(frame, t, items);

    glBindFramebuffer(GL_FRAMEBUFFER, t.drawing);
    glDepthMask(true);
    glClear(GL_DEPTH_BUFFER_BIT);
    glDisable(GL_BLEND);
    glDisable(GL_DEPTH_TEST);
    glDisable(GL_CULL_FACE);
    if (frame.clearBackground) {
        const float nothing[4]{};
        glClearBufferfv(GL_COLOR, 0, nothing);
    } else {
        glUseProgram(background_);
        glUniform4fv(0, 1, &frame.top.red);
        glUniform4fv(1, 1, &frame.bottom.red);
        fillScreen(background_);
    }
    if (!frame.backdrop.empty()) {
        for (const DrawItem& item : frame.backdrop) drawItem(frame, item, false);
        glDepthMask(true);
        glClear(GL_DEPTH_BUFFER_BIT);
    }
    if (occlusion) glBindTextureUnit(1, t.occlusionImage[1]);
    for (const DrawItem* item : items) drawItem(frame, *item, occlusion);
    if (frame.veil.alpha > 0) {   // lies at the far end of the depth
        if (!veil_) veil_ = makeProgram("screen.vert", "veil.frag");
        glUseProgram(veil_);
        glUniform4fv(0, 1, &frame.veil.red);
        glEnable(GL_BLEND);
        glBlendEquation(GL_FUNC_ADD);
        glBlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
        glEnable(GL_DEPTH_TEST);
        glDepthFunc(GL_GEQUAL);
        glDepthMask(false);
        glDisable(GL_CULL_FACE);
        fillScreen(veil_);
    }

    if (frame.resting) {
        glBlitNamedFramebuffer(t.drawing, t.result, 0, 0, t.width, t.height, 0, 0, t.width, t.height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        glBindFramebuffer(GL_FRAMEBUFFER, t.result);
    }
    drawOutlines(frame, t, items);
    picture.width = t.width, picture.height = t.height;
    picture.bgra.resize(size_t(t.width) * t.height * 4);
    glReadPixels(0, 0, t.width, t.height, GL_BGRA, GL_UNSIGNED_BYTE, picture.bgra.data());
    picture.milliseconds = std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
    return picture;
}

struct Renderer::State {
    struct Job {
        const void* client;
        Frame frame;
        std::function<void(Picture)> done;
        std::function<void(Gl&)> work;   ///< instead of a frame
    };
    std::mutex mutex, drawing;   ///< `drawing` is held while a job runs
    std::mutex preparing;        ///< while another thread uses the driver
    std::condition_variable changed;
    std::vector<Job> jobs;
    bool ending = false, ready = false, works = false;
    std::string description;
    std::thread thread;

    void post(Job job);
    void work(std::function<void(Gl&)> work);   ///< on the renderer's thread, between two pictures; waits for it
    void run() {
        // Without a graphics card each picture takes and returns 100 MB. Let malloc keep them on this thread:
        // fresh pages cost more than the drawing.
        mallopt(M_MMAP_THRESHOLD, 1 << 30);
        mallopt(M_TRIM_THRESHOLD, INT_MAX);
        mallopt(M_TOP_PAD, 64 << 20);
        std::unique_ptr<Gl> gl;
        std::string text;
        try {
            gl = std::make_unique<Gl>();
            text = gl->description;
        } catch (const std::exception& error) {
            text = error.what();
            logLine("[scene] " + text);
        }
        std::unique_lock lock(mutex);
        description = text, works = gl != nullptr, ready = true;
        changed.notify_all();
        for (;;) {
            changed.wait(lock, [this] { return ending || !jobs.empty(); });
            if (ending) return;
            Job job = std::move(jobs.front());
            jobs.erase(jobs.begin());
            std::unique_lock busy(drawing);   // taken before `mutex` is given up, so that cancel() can rely on it
            lock.unlock();
            Picture picture;
            try {
                if (gl && job.work) job.work(*gl);
                else if (gl) picture = gl->draw(job.frame);
            } catch (const std::exception& error) {
                logLine(std::string("[scene] ") + error.what());
            }
            job.done(std::move(picture));
            job = {};
            busy.unlock();   // who waits for `drawing` may hold `mutex`
            lock.lock();
        }
    }
};

static std::atomic<Renderer*> started = nullptr;

Renderer& Renderer::shared() {
    static Renderer renderer;
    started = &renderer;
    return renderer;
}

void Renderer::endIfStarted() {
    if (Renderer* renderer = started) renderer->end();
}

Renderer::Renderer() : state_(std::make_unique<State>()) {
    state_->thread = std::thread([this] { state_->run(); });
}

Renderer::~Renderer() { end(); }

void Renderer::end() {
    std::vector<State::Job> dropped;
    {
        std::scoped_lock lock(state_->preparing, state_->mutex);
        state_->ending = true;
        dropped.swap(state_->jobs);
    }
    state_->changed.notify_all();
    if (state_->thread.joinable()) state_->thread.join();
    for (State::Job& job : dropped) job.done({});
}

void Renderer::post(const void* client, Frame frame, std::function<void(Picture)> done) { state_->post({client, std::move(frame), std::move(done), {}}); }

void Renderer::State::post(Job job) {
    {
        std::unique_lock lock(mutex);
        if (ending) {
            lock.unlock();
            return job.done({});
        }
        auto earlier = std::find_if(jobs.begin(), jobs.end(), [&](const Job& other) { return job.client && other.client == job.client; });
        if (earlier != jobs.end()) *earlier = std::move(job);
        else jobs.push_back(std::move(job));
    }
    changed.notify_all();
}

void Renderer::State::work(std::function<void(Gl&)> work) {
    std::promise<void> done;
    post({nullptr, {}, [&](Picture) { done.set_value(); }, std::move(work)});
    done.get_future().wait();
}

void Renderer::prepare(const DrawItem& item) {
    const TexturePtr& texture = item.material.texture;
    std::lock_guard lock(state_->preparing);
    Gl* gl = nullptr;
    EGLContext shared = EGL_NO_CONTEXT;
    state_->work([&](Gl& own) { gl = &own, shared = texture ? own.shareContext() : EGL_NO_CONTEXT; });
    const GLuint name = shared != EGL_NO_CONTEXT ? gl->makeTexture(shared, *texture) : 0;
    state_->work([&](Gl& own) { own.takeIn(item, name); });
}

void Renderer::cancel(const void* client) {
    {
        std::lock_guard lock(state_->mutex);
        std::erase_if(state_->jobs, [&](auto& job) { return job.client == client; });
    }
    std::lock_guard busy(state_->drawing);
}

Result<Picture> Renderer::draw(Frame frame) {
    std::promise<Picture> drawn;
    post(nullptr, std::move(frame), [&](Picture picture) { drawn.set_value(std::move(picture)); });
    Picture picture = drawn.get_future().get();
    if (picture.empty()) return Failure{state_->works ? "The picture can't be drawn" : description()};
    return picture;
}

bool Renderer::works() {
    std::unique_lock lock(state_->mutex);
    state_->changed.wait(lock, [this] { return state_->ready; });
    return state_->works;
}

std::string Renderer::description() {
    std::unique_lock lock(state_->mutex);
    state_->changed.wait(lock, [this] { return state_->ready; });
    return state_->description;
}

}
