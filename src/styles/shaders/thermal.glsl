// A thermal camera: brightness read as temperature, in grey or in the ironbow ramp.
uniform float intensity;
uniform float time;
uniform float sensitivity;
uniform float bloom;
uniform float mode;
uniform float pixelation;
uniform float palette;

const vec3 IRONBOW[7] = vec3[7](
  vec3(0.0, 0.0, 0.0),
  vec3(0.13, 0.0, 0.30),
  vec3(0.49, 0.0, 0.45),
  vec3(0.86, 0.10, 0.18),
  vec3(1.0, 0.55, 0.0),
  vec3(1.0, 0.91, 0.32),
  vec3(1.0, 1.0, 1.0)
);
const vec2 CHARACTER = vec2(0.018, 0.035);

vec3 ironbow(float heat) {
  int stop = min(int(heat * 6.0), 5);
  return mix(IRONBOW[stop], IRONBOW[stop + 1], heat * 6.0 - float(stop));
}

float heatOf(vec3 color) {
  float range = mix(0.25, 1.0, sensitivity);
  return clamp((luma(color) - (0.5 - 0.5 * range)) / range, 0.0, 1.0);
}

// White-hot below a mode of 0.5, black-hot from there on.
float polarized(float heat) {
  return mode >= 0.5 ? 1.0 - heat : heat;
}

vec3 blurred(vec2 p) {
  vec2 stride = 1.5 / colorTextureDimensions;
  vec3 sum = vec3(0.0);
  float total = 0.0;
  for (int y = -2; y <= 2; y++) {
    for (int x = -2; x <= 2; x++) {
      vec2 offset = vec2(x, y);
      float weight = exp(-dot(offset, offset) / 4.0);
      sum += weight * scene(p + offset * stride);
      total += weight;
    }
  }
  return sum / total;
}

float hotSpotGlow(vec2 p) {
  vec2 stride = 3.0 / colorTextureDimensions;
  float glow = 0.0;
  float total = 0.0;
  for (int y = -4; y <= 4; y++) {
    for (int x = -4; x <= 4; x++) {
      vec2 offset = vec2(x, y);
      float weight = exp(-dot(offset, offset) / 16.0);
      glow += weight * smoothstep(0.6, 1.0, polarized(heatOf(scene(p + offset * stride))));
      total += weight;
    }
  }
  return glow / total;
}

float fractalNoise(vec2 p) {
  float sum = 0.0;
  float amplitude = 0.5;
  for (int octave = 0; octave < 4; octave++) {
    sum += amplitude * valueNoise(p);
    p = 2.0 * p + 100.0;
    amplitude *= 0.5;
  }
  return sum;
}

vec2 inCharacter(vec2 uv, float left, float bottom) {
  return (uv - vec2(left, bottom)) / CHARACTER;
}

// The temperature under the crosshair, as "36.5" and a degree sign.
float temperatureReadout(vec2 uv) {
  if (uv.x < 0.88 || uv.y < 0.92) return 0.0;
  float degrees = 20.0 + 30.0 * luma(scene(vec2(0.5)));
  int whole = int(degrees);
  float lit = digit(inCharacter(uv, 0.88, 0.92), whole / 10) + digit(inCharacter(uv, 0.90, 0.92), whole % 10);
  lit += falloff(0.0, 0.15, distance(inCharacter(uv, 0.92, 0.92), vec2(0.5, 0.08)));
  lit += digit(inCharacter(uv, 0.932, 0.92), int(10.0 * fract(degrees)));
  return lit + falloff(0.02, 0.04, abs(distance(inCharacter(uv, 0.95, 0.92), vec2(0.5, 0.82)) - 0.08));
}

float frameCounter(vec2 uv) {
  if (uv.x < 0.88 || uv.y > 0.04 + CHARACTER.y) return 0.0;
  int rest = int(mod(30.0 * time, 10000.0));
  float lit = 0.0;
  for (int place = 3; place >= 0; place--) {
    lit += digit(inCharacter(uv, 0.88 + 0.02 * float(place), 0.04), rest % 10);
    rest /= 10;
  }
  return lit;
}

float marks(vec2 uv) {
  float lit = 0.6 * inBox((uv - vec2(0.02, 0.92)) / vec2(0.08, 0.04), vec2(0.1, 0.3), vec2(0.9, 0.7));
  lit += 0.4 * inBox((uv - vec2(0.02, 0.88)) / vec2(0.06, 0.03), vec2(0.1, 0.2), vec2(0.9, 0.8));
  lit += 0.7 * crosshair(uv, vec2(0.015, 0.04), vec2(0.0005, 0.0015));
  return lit + 0.8 * temperatureReadout(uv) + 0.5 * frameCounter(uv);
}

void main() {
  vec2 uv = v_textureCoordinates;
  float radius = lensRadius(uv);
  float lens = lensMask(radius);
  if (lens < 0.001) {
    out_FragColor = BLACK;
    return;
  }
  vec2 p = mix(uv, snapToBlock(uv, mix(1.0, pixelation, intensity)), intensity);
  vec3 source = scene(p);

  // Twelve bands of temperature, with a dark contour in each.
  float heat = heatOf(mix(source, blurred(p), 0.6 * intensity));
  float fromContour = abs(fract(12.0 * heat) - 0.5);
  heat *= mix(1.0, 0.15 + 0.85 * smoothstep(0.04, 0.06, fromContour), 0.3 * intensity);

  vec3 color = mix(vec3(polarized(heat)), ironbow(heat), palette);
  color += 0.8 * bloom * hotSpotGlow(p);
  color += 0.08 * intensity * (fractalNoise(80.0 * p + vec2(0.3, 0.2) * time) - 0.5);

  float scaleBar = inBox(uv, vec2(0.94, 0.15), vec2(0.955, 0.85));
  color = mix(color, vec3(polarized((uv.y - 0.15) / 0.7)), 0.9 * scaleBar);
  color += 0.6 * intensity * marks(uv);

  color = clamp(color * max(1.0 - 0.25 * radius * radius, 0.0) * lens, 0.0, 1.0);
  out_FragColor = vec4(mix(source, color, intensity) * mix(1.0, lens, intensity), 1.0);
}
