layout(binding = 0) uniform sampler2D mask;
layout(location = 0) uniform vec4 color;
layout(location = 1) uniform float width;   // pixels
out vec4 result;
void main() {
    ivec2 p = ivec2(gl_FragCoord.xy), last = textureSize(mask, 0) - 1;
    if (texelFetch(mask, p, 0).r > 0.5) discard;
    int reach = int(ceil(width));
    float nearest = 1e9;
    for (int y = -reach; y <= reach; ++y)
        for (int x = -reach; x <= reach; ++x)
            if (texelFetch(mask, clamp(p + ivec2(x, y), ivec2(0), last), 0).r > 0.5) nearest = min(nearest, length(vec2(x, y)));
    float cover = clamp(width + 0.5 - nearest, 0, 1);
    if (cover <= 0) discard;
    result = vec4(color.rgb, color.a * cover);
}
