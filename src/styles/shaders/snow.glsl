// A snow storm: frost on the ground, five layers of flakes and low fog.
uniform float intensity;
uniform float time;
uniform float density;
uniform float wind;

const float LAYER_WEIGHTS[5] = float[5](0.5, 0.6, 0.7, 0.8, 1.0);

float snowHash(vec2 p) {
  vec2 w = fract(p * vec2(123.34, 456.21));
  w += dot(w, w + 45.32);
  return fract(w.x * w.y);
}

// The flakes repeat after so many rows. Without that, rows far down look alike, as large numbers lose their last digits.
const float ROWS = 64.0;

// One flake in each cell of a falling grid that sways. `layer` runs from 0 to 1.
float flakeLayer(vec2 uv, float layer) {
  float speed = 0.4 + 0.3 * layer;
  float size = mix(0.01, 0.025, layer);
  float sway = cos(0.5 * time + 3.14 * layer) * (0.1 + 0.4 * wind);
  vec2 p = vec2(uv.x, 0.5 * uv.y) * (4.0 + 4.0 * layer) + vec2(sway, mod(speed * time, ROWS));
  vec2 cell = floor(p);
  vec2 inCell = fract(p);

  float flakes = 0.0;
  for (int y = -1; y <= 1; y++) {
    for (int x = -1; x <= 1; x++) {
      vec2 offset = vec2(x, y);
      vec2 place = vec2(cell.x + offset.x, mod(cell.y + offset.y, ROWS));
      vec2 flake = vec2(snowHash(place), snowHash(place + 100.0));
      flake = 0.5 + 0.4 * sin(0.3 * time + 6.2831 * flake);
      flakes += falloff(0.0, size, length(inCell - offset - flake));
    }
  }
  return flakes * (0.5 + 0.5 * layer);
}

vec3 frosted(vec3 source) {
  vec3 cool = source * vec3(0.85, 0.9, 1.1);
  float light = luma(cool);
  vec3 pale = mix(mix(cool, vec3(light), 0.4 * intensity), vec3(1.0), 0.15 * intensity);
  return mix(pale, vec3(0.95, 0.97, 1.0), 0.25 * intensity * smoothstep(0.3, 0.8, light));
}

void main() {
  vec2 uv = v_textureCoordinates;
  vec4 source = sceneWithAlpha(uv);

  float flakes = 0.0;
  for (int i = 0; i < 5; i++) flakes += LAYER_WEIGHTS[i] * flakeLayer(uv, float(i) / 4.0);
  vec3 color = frosted(source.rgb) + 0.8 * intensity * clamp(flakes * (0.4 + 1.2 * density), 0.0, 1.0);

  float fog = 0.1 * intensity * smoothstep(0.0, 0.4, 1.0 - uv.y);
  color = mix(color, vec3(0.85, 0.88, 0.95), fog);
  out_FragColor = vec4(mix(source.rgb, color, intensity), source.a);
}
