// One triangle that covers the picture.
out gl_PerVertex { vec4 gl_Position; };
out vec2 place;   // 0 to 1 from the lower left
void main() {
    place = vec2(gl_VertexID & 1, gl_VertexID >> 1) * 2;
    gl_Position = vec4(place * 2 - 1, 0, 1);
}
