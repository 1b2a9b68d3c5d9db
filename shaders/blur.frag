// Joins the 4 x 4 pattern of the occlusion, across one surface only.
layout(binding = 0) uniform sampler2D occlusion;
layout(binding = 1) uniform sampler2D depth;
out float result;
void main() {
    ivec2 p = ivec2(gl_FragCoord.xy), last = textureSize(depth, 0) - 1;
    float own = texelFetch(depth, p, 0).r, sum = 0, weight = 0;
    if (own <= 0) {   // smooth edges of the model reach into pixels of the background: give them what is beside
        float most = 0;
        for (int i = 0; i < 9; ++i) {
            ivec2 q = clamp(p + ivec2(i % 3 - 1, i / 3 - 1), ivec2(0), last);
            float there = texelFetch(depth, q, 0).r;
            if (there > most) most = there, own = there, p = q;
        }
        if (most <= 0) { result = 1; return; }
    }
    for (int y = -2; y < 2; ++y)
        for (int x = -2; x < 2; ++x) {
            ivec2 q = clamp(p + ivec2(x, y), ivec2(0), last);
            float there = texelFetch(depth, q, 0).r;
            float w = abs(there - own) < own * 0.03 ? 1 : 0;
            sum += w * texelFetch(occlusion, q, 0).r, weight += w;
        }
    result = weight > 0 ? sum / weight : 1;
}
