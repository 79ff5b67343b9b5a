// A CRT monitor: curved glass, coarse pixels, few colours and an unsteady beam.
// CRT_CURVATURE comes from overlay/styleLens.ts, where labels and picking read it too.
uniform float intensity;
uniform float time;
uniform float pixelation;
uniform float distortion;
uniform float instability;

const int BAYER[64] = int[64](
   0, 32,  8, 40,  2, 34, 10, 42,
  48, 16, 56, 24, 50, 18, 58, 26,
  12, 44,  4, 36, 14, 46,  6, 38,
  60, 28, 52, 20, 62, 30, 54, 22,
   3, 35, 11, 43,  1, 33,  9, 41,
  51, 19, 59, 27, 49, 17, 57, 25,
  15, 47,  7, 39, 13, 45,  5, 37,
  63, 31, 55, 23, 61, 29, 53, 21
);

float bayer(vec2 p) {
  ivec2 cell = ivec2(mod(floor(p), 8.0));
  return float(BAYER[cell.y * 8 + cell.x]) / 64.0;
}

vec2 curve(vec2 uv) {
  vec2 c = 2.0 * uv - 1.0;
  c *= 1.0 + CRT_CURVATURE * distortion * intensity * dot(c, c);
  return (c + 1.0) / 2.0;
}

// Now and then a line slips sideways.
vec2 jitter(vec2 p) {
  float row = floor(p.y * colorTextureDimensions.y);
  float slips = step(0.97 - 0.04 * instability, hash(vec2(row, floor(8.0 * time))));
  float shift = (hash(vec2(7.0 * row, floor(12.0 * time))) - 0.5) * 0.008 * instability * intensity;
  return p + vec2(slips * shift, 0.0);
}

// The three beams drift apart towards the edge.
vec3 sceneWithFringes(vec2 p) {
  vec2 outward = p - 0.5;
  vec2 offset = outward * 0.008 * intensity * length(outward);
  return vec3(scene(p + offset).r, scene(p).g, scene(p - offset).b);
}

vec3 shadowMask(float xPx) {
  return smoothstep(0.0, 0.8, 1.0 - abs(mod(xPx, 3.0) - vec3(0.5, 1.5, 2.5)));
}

float glitchBar(float y) {
  float beat = floor(2.0 * time);
  float shows = step(0.92 - 0.08 * instability, hash(vec2(beat, 0.0)));
  return shows * falloff(0.0, 0.003, abs(y - hash(vec2(beat, 1.0))));
}

void main() {
  vec2 uv = v_textureCoordinates;
  vec2 size = colorTextureDimensions;
  vec2 glass = curve(uv);
  if (isOffScreen(glass)) {
    out_FragColor = BLACK;
    return;
  }
  vec2 beam = jitter(glass);
  float unrest = instability * intensity;

  // Coarse pixels, dithered down to ten levels.
  float blockPx = mix(1.0, pixelation, intensity);
  vec3 blocks = scene(mix(beam, snapToBlock(beam, blockPx), intensity));
  vec3 color = mix(sceneWithFringes(beam), blocks, 0.7 * intensity);
  color += (bayer(beam * size / blockPx) - 0.5) * 0.12 * intensity;
  float levels = mix(256.0, 10.0, intensity);
  color = floor(color * levels + 0.5) / levels;
  color = mix(vec3(luma(color)), color, 1.0 + 0.3 * intensity);

  // The structure of the screen: stripes, block edges and rolling scanlines.
  float stripes = smoothstep(2.0, 6.0, blockPx) * 0.3 * intensity;
  color = mix(color, color * (0.7 * shadowMask(glass.x * size.x) + 0.3), stripes);
  vec2 inBlock = fract(glass * size / blockPx);
  vec2 toEdge = min(inBlock, 1.0 - inBlock);
  color *= mix(1.0, 0.85 + 0.15 * smoothstep(0.0, 0.08, min(toEdge.x, toEdge.y)), intensity);
  float scanline = pow(max(0.0, 0.5 + 0.5 * sin(glass.y * size.y + 2.5 * time)), 1.5);
  float depth = 0.35 * intensity;
  color *= mix(1.0, depth * scanline + 1.0 - depth, intensity);

  // A poor signal: a ghost, mains flicker and a bright bar.
  color += 0.08 * luma(scene(beam - vec2(2.0 / size.x, 0.0))) * unrest;
  color *= 1.0 - 0.03 * unrest * (0.5 + 0.5 * sin(188.5 * time));
  color += 0.3 * unrest * glitchBar(glass.y);

  color = mix(color, color * vec3(1.02, 1.0, 0.94), 0.4 * intensity);
  vec2 middle = glass * (1.0 - glass);
  float vignette = clamp(pow(20.0 * middle.x * middle.y, 0.25 + 0.15 * intensity), 0.0, 1.0);
  color *= mix(1.0, vignette, 0.6 * intensity);

  out_FragColor = vec4(mix(scene(uv), color, intensity), 1.0);
}
