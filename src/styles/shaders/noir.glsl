// Film noir: hard black and white with grain, a trace of sepia and dark corners.
uniform float intensity;
uniform float contrastAmt;
uniform float grainAmt;
uniform float vignetteAmt;

vec3 sepia(vec3 color) {
  return vec3(
    dot(color, vec3(0.393, 0.769, 0.189)),
    dot(color, vec3(0.349, 0.686, 0.168)),
    dot(color, vec3(0.272, 0.534, 0.131))
  );
}

void main() {
  vec2 uv = v_textureCoordinates;
  vec4 source = sceneWithAlpha(uv);

  vec3 color = mix(source.rgb, vec3(luma(source.rgb)), intensity);
  color = clamp((color - 0.5) * (1.0 + contrastAmt * intensity) + 0.5, 0.0, 1.0);

  float grain = fract(sin(dot(uv * colorTextureDimensions, vec2(12.9898, 78.233))) * 43758.5453);
  color += (grain - 0.5) * 0.08 * grainAmt * intensity;
  color = mix(color, sepia(color), 0.15 * intensity);

  vec2 middle = uv * (1.0 - uv);
  float vignette = pow(16.0 * middle.x * middle.y, 0.3 + 0.4 * vignetteAmt * intensity);
  out_FragColor = vec4(mix(source.rgb, color * vignette, intensity), source.a);
}
