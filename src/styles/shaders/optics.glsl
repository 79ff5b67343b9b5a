// What the night-vision tube and the thermal camera share: a round field of view, noise, and marks on the glass.

// Distance from the centre of the screen, in halves of its height.
float lensRadius(vec2 uv) {
  return length((2.0 * uv - 1.0) * vec2(colorTextureDimensions.x / colorTextureDimensions.y, 1.0));
}

float lensMask(float radius) {
  return pow(falloff(0.6, 1.05, radius), 0.7);
}

float valueNoise(vec2 p) {
  vec2 cell = floor(p);
  vec2 f = fract(p);
  f = f * f * (3.0 - 2.0 * f);
  float low = mix(hash(cell), hash(cell + vec2(1.0, 0.0)), f.x);
  float high = mix(hash(cell + vec2(0.0, 1.0)), hash(cell + vec2(1.0, 1.0)), f.x);
  return mix(low, high, f.y);
}

// Four arms around an open centre. `reach` is where an arm starts and ends, `width` where it starts and ends to fade.
float crosshair(vec2 uv, vec2 reach, vec2 width) {
  vec2 c = abs(uv - 0.5);
  vec2 along = step(reach.x, c) * step(c, vec2(reach.y));
  return min(1.0, along.x * falloff(width.x, width.y, c.y) + along.y * falloff(width.x, width.y, c.x));
}

// Segments a to g, from bit 6 down.
const int DIGIT_SEGMENTS[10] = int[10](0x7E, 0x30, 0x6D, 0x79, 0x33, 0x5B, 0x5F, 0x70, 0x7F, 0x7B);
const vec4 SEGMENT_BOXES[7] = vec4[7](
  vec4(0.2, 0.85, 0.8, 1.0),
  vec4(0.7, 0.5, 0.9, 0.95),
  vec4(0.7, 0.05, 0.9, 0.5),
  vec4(0.2, 0.0, 0.8, 0.15),
  vec4(0.1, 0.05, 0.3, 0.5),
  vec4(0.1, 0.5, 0.3, 0.95),
  vec4(0.2, 0.42, 0.8, 0.58)
);

// A seven-segment digit that fills the unit cell.
float digit(vec2 p, int value) {
  if (value < 0 || value > 9 || isOffScreen(p)) return 0.0;
  int segments = DIGIT_SEGMENTS[value];
  float lit = 0.0;
  for (int i = 0; i < 7; i++) {
    lit += float((segments >> (6 - i)) & 1) * inBox(p, SEGMENT_BOXES[i].xy, SEGMENT_BOXES[i].zw);
  }
  return min(lit, 1.0);
}
