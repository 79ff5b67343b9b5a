// Night-vision goggles: a green intensifier tube with its glow, grain and marks.
// LENS_STRENGTH, LENS_SQUARE and LENS_FOURTH come from overlay/styleLens.ts, where picking reads them too.
uniform float intensity;
uniform float time;
uniform float gain;
uniform float bloom;
uniform float scanlineStr;
uniform float pixelation;

const vec3 PHOSPHOR = vec3(0.16, 1.0, 0.22);

vec2 throughLens(vec2 uv) {
  float k = LENS_STRENGTH * intensity;
  vec2 c = 2.0 * uv - 1.0;
  float r2 = dot(c, c);
  c *= 1.0 + LENS_SQUARE * k * r2 + LENS_FOURTH * k * r2 * r2;
  return (c + 1.0) / 2.0;
}

// How much of the neighbourhood is bright enough to flood the tube.
float glowAround(vec2 p, float amplification) {
  vec2 stride = 4.0 / colorTextureDimensions;
  float glow = 0.0;
  float total = 0.0;
  for (int y = -5; y <= 5; y++) {
    for (int x = -5; x <= 5; x++) {
      vec2 offset = vec2(x, y);
      float weight = exp(-dot(offset, offset) / 18.0);
      glow += weight * smoothstep(0.4, 0.9, amplification * luma(scene(p + offset * stride)));
      total += weight;
    }
  }
  return glow / total;
}

// The walls between the tube's fibres.
float honeycomb(vec2 p) {
  const vec2 CELL = vec2(1.0, 1.732);
  const vec2 HALF_CELL = CELL / 2.0;
  vec2 size = colorTextureDimensions;
  vec2 grid = p * size * 0.008 * min(size.x, size.y);
  vec2 even = mod(grid, CELL) - HALF_CELL;
  vec2 odd = mod(grid - HALF_CELL, CELL) - HALF_CELL;
  vec2 u = dot(even, even) < dot(odd, odd) ? even : odd;
  return smoothstep(0.4, 0.45, max(abs(u.x), abs(0.577 * u.y + 0.5 * abs(u.x))));
}

// HH:MM:SS since the page started.
float timestamp(vec2 uv) {
  vec2 q = (uv - vec2(0.02, 0.03)) / vec2(0.22, 0.035);
  if (isOffScreen(q)) return 0.0;
  int cell = int(floor(8.5 * q.x));
  vec2 p = vec2(fract(8.5 * q.x), q.y);
  if (cell > 7) return 0.0;
  if (cell == 2 || cell == 5) return inBox(p, vec2(0.3, 0.2), vec2(0.7, 0.4)) + inBox(p, vec2(0.3, 0.6), vec2(0.7, 0.8));
  int seconds = int(mod(time, 86400.0));
  int field = cell < 2 ? seconds / 3600 : cell < 5 ? (seconds % 3600) / 60 : seconds % 60;
  return digit(p, cell % 3 == 0 ? field / 10 : field % 10);
}

vec3 marks(vec2 uv) {
  const vec2 BAR_LOW = vec2(0.1, 0.2);
  const vec2 BAR_HIGH = vec2(0.9, 0.8);
  float lit = 0.3 * inBox((uv - vec2(0.03, 0.92)) / vec2(0.06, 0.03), BAR_LOW, BAR_HIGH);
  lit += 0.2 * inBox((uv - vec2(0.03, 0.88)) / vec2(0.05, 0.025), BAR_LOW, BAR_HIGH);
  lit += 0.4 * crosshair(uv, vec2(0.01, 0.025), vec2(0.0004, 0.001));
  lit += 0.6 * timestamp(uv);
  float recording = falloff(0.004, 0.008, distance(uv, vec2(0.95, 0.94))) * step(0.5, fract(0.8 * time));
  return PHOSPHOR * lit + vec3(0.3, 1.0, 0.2) * recording;
}

void main() {
  vec2 uv = v_textureCoordinates;
  vec2 size = colorTextureDimensions;
  vec2 p = throughLens(uv);
  float radius = lensRadius(uv);
  float tube = lensMask(radius);
  if (tube < 0.001 || isOffScreen(p)) {
    out_FragColor = BLACK;
    return;
  }
  p = mix(p, snapToBlock(p, mix(1.0, pixelation, intensity)), intensity);
  vec3 source = scene(p);

  float amplification = mix(0.8, 2.5, gain);
  float light = pow(clamp(luma(source) * amplification, 0.0, 1.0), mix(1.2, 0.7, gain));
  vec3 color = PHOSPHOR * (light + 1.5 * bloom * glowAround(p, amplification));

  // Grain everywhere, and sparkle where there is little light.
  color += PHOSPHOR * (valueNoise(120.0 * uv + vec2(0.5, 0.3) * time) - 0.5) * mix(0.06, 0.2, gain) * intensity;
  color += PHOSPHOR * 0.08 * gain * intensity * (1.0 - light) * hash(uv * size + vec2(200.0, 300.0) * time);

  color *= 1.0 - 0.04 * intensity * honeycomb(p);
  float scanline = pow(max(0.0, 0.5 + 0.5 * sin(1.2 * p.y * size.y + 2.0 * time)), 2.5);
  color *= 1.0 - 0.15 * scanlineStr * intensity * scanline;
  color *= max(1.0 - 0.3 * radius * radius, 0.0) * tube;

  color = clamp(color + marks(uv) * intensity, 0.0, 1.0);
  out_FragColor = vec4(mix(source, color * tube, intensity), 1.0);
}
