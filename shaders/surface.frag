#if LIT || NEEDS_NORMAL
centroid in vec3 viewNormal;
centroid in vec3 viewPosition;
#endif
#if NEEDS_NORMAL
centroid in vec3 modelNormal;
#endif
#if NEEDS_PLACE
in vec3 modelPosition;
in vec3 worldPosition;
#endif
#if COLORS
centroid in vec4 vertexColor;
#endif
#if TEXTURE
centroid in vec2 uv;
layout(binding = 0) uniform sampler2D image;
#endif

layout(location = 4) uniform vec4 color;
layout(location = 5) uniform vec4 parameters;
layout(location = 6) uniform mat4 parameterMatrix;
layout(location = 7) uniform float direction;
layout(location = 8) uniform vec2 light;        // ambient, from the camera; 1 is full
layout(location = 9) uniform bool perspective;
#if OCCLUSION
layout(binding = 1) uniform sampler2D occlusion;
#endif

out vec4 result;

void main() {
#if POINTS
    vec2 off = gl_PointCoord * 2 - 1;
    if (dot(off, off) > 1) discard;
#endif
    vec4 base = color;
#if COLORS && !WIRES
    base *= vertexColor;
#endif
#if TEXTURE && !GROUND
    base *= texture(image, uv);
#endif

#if NORMALS
    vec3 n = abs(normalize(modelNormal));
    base.rgb = pow(n.xzy, vec3(1 / 2.2));
    if (direction != 0) base.rgb = max(normalize(viewNormal), 0);   // as the camera sees it
#elif CLOUD_TINT
    float d = abs(normalize(viewNormal).z);
    base.rgb = color.rgb * (0.5 * pow(d, 10) + 0.1 + 0.25 * d);
#elif GRID
    vec2 p = abs(modelPosition.xy), w = max(fwidth(modelPosition.xy), 1e-6);
    vec2 m = mod(p, 1.0), wide = clamp(w * 3, 0.008, 0.05);   // three pixels, at most 5 cm
    vec2 line = clamp((wide - m) / w + 0.5, 0, 1) + clamp((m - 1) / w + 0.5, 0, 1);
    line = mix(line, vec2(0.05), clamp(w * 2 - 0.6, 0, 1)) * 0.5;
    vec3 tone = vec3(0.6);
    vec2 axis = clamp((wide - p) / w + 0.5, 0, 1);
    if (axis.y > 0) { tone = vec3(1, 0, 0); line.y = axis.y; }
    if (axis.x > 0) { tone = vec3(0, 0, 1); line.x = axis.x; }
    base = vec4(tone, max(line.x, line.y) * 0.3 * color.a);
#elif GROUND
    vec2 g = modelPosition.xz / parameters.x, w = fwidth(g) * 0.75;
    vec2 l = clamp(1 - abs(fract(g - 0.5) - 0.5) / w, 0, 1) * clamp(0.35 / w, 0, 1);
    float line = max(l.x, l.y) * 0.30 * smoothstep(1.0, 0.2, length(modelPosition.xz) / parameters.y);
    float shadow = texture(image, uv).a * float(gl_FrontFacing);   // from below it would hide the model
    base = vec4(color.rgb * line / max(line + shadow, 1e-4), max(line, shadow) * color.a);
#elif SPHERE_CROP
    float away = distance(worldPosition, parameters.xyz);
    if (direction > 0.5 ? away > parameters.w : away < parameters.w) base.rgb = mix(base.rgb, vec3(1, 0.15, 0.1), 0.7);
    if (abs(away - parameters.w) < 0.01) base = vec4(1, 1, 0, 0.9);
#elif SPHERE_RIM
    if (acos(clamp(dot(normalize(viewNormal), perspective ? normalize(-viewPosition) : vec3(0, 0, 1)), -1, 1)) < 1.4) discard;
    base = vec4(1, 1, 0.5, 0.75) * vec4(1, 1, 1, color.a);
#elif PLANE_CROP
    float at = worldPosition[int(parameters.y)];
    if (direction == 0 ? at < parameters.x : at > parameters.x) base.rgb = mix(base.rgb, vec3(1, 0.15, 0.1), 0.7);
#elif BOX_CROP
    vec3 inBox = abs((parameterMatrix * vec4(worldPosition, 1)).xyz);
    if ((max(inBox.x, max(inBox.y, inBox.z)) > 0.5) == (direction == 0)) base = vec4(mix(base.rgb, vec3(1, 0.15, 0.1), 0.5), base.a * 0.5);
#elif WIRES
    // Pixels to the nearest edge. Thin triangles have faint edges, or they would run together.
    vec3 step = fwidth(vertexColor.rgb), away = vertexColor.rgb / max(step, 1e-6);
    float near = min(away.x, min(away.y, away.z)), thin = 1 / max(step.x, max(step.y, step.z));
    float line = clamp(1.2 - near, 0, 1) * smoothstep(3.0, 12.0, thin) * color.a;
    float facing = 0.55 + 0.45 * abs(normalize(viewNormal).z);
    float alpha = line + parameters.a * (1 - line);
    base = vec4((color.rgb * line + parameters.rgb * facing * parameters.a * (1 - line)) / max(alpha, 1e-4), alpha);
#elif SQUARES
    vec3 facing = abs(normalize(modelNormal)), at = worldPosition / parameters.x, step = max(fwidth(at), 1e-5);
    vec3 lines = clamp(1.2 - abs(fract(at - 0.5) - 0.5) / step, 0, 1) * clamp(0.5 / step - 1, 0, 1) * smoothstep(0.9, 0.75, facing);
    float line = max(lines.x, max(lines.y, lines.z)) * parameters.y, tint = color.a * (1 - line);
    float shade = 0.35 + 0.75 * pow(abs(normalize(viewNormal).z), 1.5);
    base = vec4((vec3(line) + color.rgb * shade * tint) / max(line + tint, 1e-4), line + tint);
#elif BANDS
    base.a *= pow((1 + sin(0.4 + 3.7 * parameters.x + 15 * modelPosition.z)) / 2, 8);
#endif

#if LIT
    vec3 n = normalize(viewNormal), v = perspective ? normalize(-viewPosition) : vec3(0, 0, 1);
    if (dot(n, v) < 0) n = -n;      // the inside of a scan is lit like its outside
    float open = 1;
#if OCCLUSION
    open = texelFetch(occlusion, ivec2(gl_FragCoord.xy), 0).r;
#endif
    // A soft key from the upper left, the rest from the camera, and a sky that is lighter above.
    vec3 key = normalize(vec3(-0.45, 0.62, 0.64));
    vec3 sky = mix(vec3(0.21, 0.20, 0.205), vec3(0.40, 0.425, 0.47), n.y * 0.5 + 0.5) * light.x * 10;
    float lamp = light.y / 0.8;
    float shine = 0.06 * pow(max(dot(n, normalize(key + v)), 0), 28) + 0.05 * pow(1 - max(dot(n, v), 0), 3);
    vec3 linear = pow(base.rgb, vec3(2.2));
    vec3 lit = linear * (sky * open + lamp * (0.45 * max(dot(n, key), 0) + 0.17 * max(dot(n, v), 0)) * mix(open, 1, 0.35)) + shine * lamp * open;
    vec3 bright = max(lit - 0.5, 0);                          // white keeps its shape in full light
    lit = min(lit, 0.5) + 0.5 * (1 - exp(-bright / 0.5));
    base.rgb = pow(lit, vec3(1 / 2.2));
#endif
    result = base;
}
