// Marches a ray through a band of noise, lit from one side.
precision highp float;

uniform vec2 uResolution;
uniform float uTime;
uniform float uStrength;
uniform vec2 uDrift;

float hash(vec3 p) {
  vec3 q = fract(p * vec3(443.8975, 397.2973, 491.1871));
  q += dot(q, q.yxz + 19.19);
  return fract((q.x + q.y) * q.z);
}

float noise(vec3 x) {
  vec3 cell = floor(x);
  vec3 f = fract(x);
  f = f * f * (3.0 - 2.0 * f);
  vec2 o = vec2(0.0, 1.0);
  float near = mix(mix(hash(cell), hash(cell + o.yxx), f.x), mix(hash(cell + o.xyx), hash(cell + o.yyx), f.x), f.y);
  float far = mix(mix(hash(cell + o.xxy), hash(cell + o.yxy), f.x), mix(hash(cell + o.xyy), hash(cell + o.yyy), f.x), f.y);
  return mix(near, far, f.z);
}

float fbm(vec3 p) {
  float sum = 0.0;
  float weight = 0.54;
  for (int octave = 0; octave < 3; octave++) {
    sum += weight * noise(p);
    p *= 2.03;
    weight *= 0.48;
  }
  return sum;
}

// Stronger weather lowers the threshold, so that more of the sky fills.
float densityAt(vec3 p) {
  vec3 drift = vec3(uDrift.x, 0.0, uDrift.y);
  float warp = fbm(0.42 * (p + 0.42 * drift));
  float field = fbm(0.5 * (p + drift + vec3(1.25 * warp, 0.0, 0.82 * warp)));
  float band = smoothstep(0.45, 1.25, p.y) * (1.0 - smoothstep(3.8, 5.1, p.y));
  float edge = mix(0.60, 0.42, uStrength);
  return smoothstep(edge, edge + 0.13, field) * band;
}

void main() {
  vec2 uv = (gl_FragCoord.xy - 0.5 * uResolution) / uResolution.y;
  vec3 origin = vec3(0.0, 0.72, 0.035 * uTime);
  vec3 direction = normalize(vec3(uv.x, 0.92 * uv.y + 0.18, 1.28));
  vec3 sun = normalize(vec3(0.45, 0.28, 0.84));
  float travelled = 0.15 + 0.06 * hash(direction + uTime); // jitter against banding
  vec3 color = vec3(0.0);
  float alpha = 0.0;

  for (int i = 0; i < 24; i++) {
    vec3 p = origin + direction * travelled;
    float density = densityAt(p);
    if (density > 0.012) {
      float absorption = exp(-3.8 * densityAt(p + 0.38 * sun));
      float powder = 1.0 - exp(-2.2 * density);
      float share = (1.0 - alpha) * density * (0.16 + 0.13 * uStrength);
      color += mix(vec3(0.31, 0.36, 0.43), vec3(0.96, 0.96, 0.93), 0.22 + 0.78 * absorption * powder) * share;
      alpha += share;
      if (alpha > 0.92) break;
    }
    travelled += 0.29;
  }

  // The lower part of the view stays clearer. The strength only fades the clouds in and out: it thins them already.
  alpha *= smoothstep(-0.82, -0.28, uv.y) * smoothstep(0.035, 0.15, uStrength) * 0.78;
  gl_FragColor = vec4(alpha > 0.001 ? color / alpha : vec3(0.0), clamp(alpha, 0.0, 0.82));
}
