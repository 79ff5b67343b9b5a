// Stands before every style. The engine supplies the rendered scene, its size in pixels and the pixel's place.
uniform sampler2D colorTexture;
uniform vec2 colorTextureDimensions;
in vec2 v_textureCoordinates;

const vec4 BLACK = vec4(0.0, 0.0, 0.0, 1.0);

// The scene has no mipmaps, and a fixed level may be read after a branch.
vec4 sceneWithAlpha(vec2 p) {
  return textureLod(colorTexture, p, 0.0);
}

vec3 scene(vec2 p) {
  return sceneWithAlpha(p).rgb;
}

float luma(vec3 color) {
  return dot(color, vec3(0.299, 0.587, 0.114));
}

// 1 up to `from`, 0 beyond `to`. GLSL leaves smoothstep undefined for falling edges.
float falloff(float from, float to, float x) {
  return 1.0 - smoothstep(from, to, x);
}

// 1 inside the rectangle, edges included.
float inBox(vec2 p, vec2 low, vec2 high) {
  vec2 inside = step(low, p) * step(p, high);
  return inside.x * inside.y;
}

bool isOffScreen(vec2 p) {
  return inBox(p, vec2(0.0), vec2(1.0)) < 0.5;
}

// The corner of the block of pixels in which `p` lies.
vec2 snapToBlock(vec2 p, float blockPx) {
  return floor(p * colorTextureDimensions / blockPx) * blockPx / colorTextureDimensions;
}

float hash(vec2 p) {
  vec3 q = fract(p.xyx * 0.1031);
  q += dot(q, q.yzx + 33.33);
  return fract((q.x + q.y) * q.z);
}
