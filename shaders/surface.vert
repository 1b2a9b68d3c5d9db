// Every surface, point and line of the scene.
layout(location = 0) in vec3 position;
layout(location = 1) in vec4 normal;
layout(location = 2) in vec4 color;
layout(location = 3) in vec2 texcoord;

layout(location = 0) uniform mat4 clipFromModel;
layout(location = 1) uniform mat4 viewFromModel;
layout(location = 2) uniform mat4 worldFromModel;
layout(location = 3) uniform vec3 pointScale;   // pixels per unit of size over w, least, most

out gl_PerVertex { vec4 gl_Position; float gl_PointSize; };
#if LIT || NEEDS_NORMAL
centroid out vec3 viewNormal;   // centroid: no speckles on multisampled outlines
centroid out vec3 viewPosition;
#endif
#if NEEDS_NORMAL
centroid out vec3 modelNormal;
#endif
#if NEEDS_PLACE
out vec3 modelPosition;
out vec3 worldPosition;
#endif
#if COLORS
centroid out vec4 vertexColor;
#endif
#if TEXTURE
centroid out vec2 uv;
#endif

void main() {
    gl_Position = clipFromModel * vec4(position, 1);
#if POINTS
    gl_PointSize = clamp(pointScale.x / gl_Position.w, pointScale.y, pointScale.z);
#endif
#if LIT || NEEDS_NORMAL
    viewNormal = mat3(viewFromModel) * normal.xyz;
    viewPosition = (viewFromModel * vec4(position, 1)).xyz;
#endif
#if NEEDS_NORMAL
    modelNormal = normal.xyz;
#endif
#if NEEDS_PLACE
    modelPosition = position;
    worldPosition = (worldFromModel * vec4(position, 1)).xyz;
#endif
#if COLORS
    vertexColor = color;
#endif
#if TEXTURE
    uv = texcoord;
#if FROM_BOTTOM
    uv.y = 1 - uv.y;
#endif
#endif
}
