// How open the surroundings of each pixel are, from the depth alone. Depth is 1 near and 0 far.
layout(binding = 0) uniform sampler2D depth;
layout(location = 0) uniform mat4 viewFromClip;
layout(location = 1) uniform vec4 size;       // pixels; radius in metres; intensity
layout(location = 2) uniform vec2 pixels;     // per metre at distance 1, or at any distance if the second isn't 0
out float result;

vec3 place(ivec2 p) {
    vec4 v = viewFromClip * vec4(((vec2(p) + 0.5) / size.xy * 2 - 1) * vec2(1, -1), texelFetch(depth, p, 0).r, 1);
    return v.xyz / v.w;
}

void main() {
    ivec2 p = ivec2(gl_FragCoord.xy), last = ivec2(size.xy) - 1;
    if (texelFetch(depth, p, 0).r <= 0) { result = 1; return; }
    vec3 c = place(p);
    // The nearer neighbour on each side belongs to the same surface.
    vec3 l = c - place(max(p - ivec2(1, 0), ivec2(0))), r = place(min(p + ivec2(1, 0), last)) - c;
    vec3 u = c - place(max(p - ivec2(0, 1), ivec2(0))), d = place(min(p + ivec2(0, 1), last)) - c;
    vec3 n = normalize(cross(abs(l.z) < abs(r.z) && p.x > 0 ? l : r, abs(u.z) < abs(d.z) && p.y > 0 ? u : d));
    if (dot(n, c) > 0) n = -n;

    float away = pixels.y > 0 ? 1 : -c.z;
    float reach = min(size.z * pixels.x / away, size.y * 0.12);   // pixels
    float radius = reach * away / pixels.x;
    if (reach < 1.5) { result = 1; return; }
    ivec2 cell = p & 3;                        // 16 turns of the spiral; the blur joins them
    float turn = float((cell.x * 5 + cell.y * 11) & 15) / 16;
    const int count = 14;
    float sum = 0;
    for (int i = 0; i < count; ++i) {
        float f = (float(i) + turn) / float(count), a = (float(i) * 2.3999632 + turn * 6.2831853);
        ivec2 q = p + ivec2(vec2(cos(a), sin(a)) * (1.5 + sqrt(f) * f * reach));
        if (any(lessThan(q, ivec2(0))) || any(greaterThan(q, last))) continue;
        vec3 v = place(q) - c;
        float vv = dot(v, v), near = max(0, 1 - vv / (radius * radius));
        sum += near * near * max(0, dot(v, n) * inversesqrt(vv + 1e-12) - 0.12);
    }
    result = clamp(1 - sum * size.w / float(count) * 0.5, 0, 1);
}
