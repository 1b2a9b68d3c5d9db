in vec2 place;
layout(location = 0) uniform vec4 top;
layout(location = 1) uniform vec4 bottom;
out vec4 result;
void main() {
    float noise = fract(sin(dot(gl_FragCoord.xy, vec2(12.9898, 78.233))) * 43758.5453) - 0.5;   // no bands
    result = vec4(mix(bottom, top, place.y).rgb + noise / 255, 1);
}
