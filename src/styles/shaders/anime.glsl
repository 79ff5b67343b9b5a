// A cel-shaded cartoon: four bands of light, strong colours and drawn outlines.
uniform float intensity;
uniform float saturation;
uniform float edgeThick;

vec3 rgbToHsv(vec3 c) {
  const vec4 K = vec4(0.0, -1.0 / 3.0, 2.0 / 3.0, -1.0);
  vec4 p = mix(vec4(c.bg, K.wz), vec4(c.gb, K.xy), step(c.b, c.g));
  vec4 q = mix(vec4(p.xyw, c.r), vec4(c.r, p.yzx), step(p.x, c.r));
  float chroma = q.x - min(q.w, q.y);
  return vec3(abs(q.z + (q.w - q.y) / (6.0 * chroma + 1e-10)), chroma / (q.x + 1e-10), q.x);
}

vec3 hsvToRgb(vec3 c) {
  vec3 ramps = abs(fract(c.x + vec3(1.0, 2.0 / 3.0, 1.0 / 3.0)) * 6.0 - 3.0);
  return c.z * mix(vec3(1.0), clamp(ramps - 1.0, 0.0, 1.0), c.y);
}

float edgeAt(vec2 uv) {
  vec2 across = vec2(1.0 / colorTextureDimensions.x, 0.0);
  vec2 up = vec2(0.0, 1.0 / colorTextureDimensions.y);
  return length(vec2(distance(scene(uv + across), scene(uv - across)), distance(scene(uv + up), scene(uv - up))));
}

void main() {
  vec2 uv = v_textureCoordinates;
  vec4 source = sceneWithAlpha(uv);

  float light = luma(source.rgb);
  float bands = mix(256.0, 4.0, intensity);
  vec3 color = light > 0.001 ? source.rgb * (floor(light * bands + 0.5) / bands) / light : source.rgb;

  vec3 hsv = rgbToHsv(color);
  hsv.y = min(hsv.y * (1.0 + 0.6 * intensity * saturation), 1.0);
  hsv.z = min(hsv.z * (1.0 + 0.1 * intensity), 1.0);

  float outline = 1.0 - 0.6 * intensity * smoothstep(0.05, mix(0.35, 0.1, edgeThick), edgeAt(uv));
  color = hsvToRgb(hsv) * vec3(1.02, 1.0, 0.95) * outline;
  out_FragColor = vec4(mix(source.rgb, color, intensity), source.a);
}
