// An unsharp mask over the 3 x 3 neighbourhood. The sky stays as it is: its picture is compressed, and would turn to grain.
uniform sampler2D depthTexture;
uniform float amount;

void main() {
  vec2 uv = v_textureCoordinates;
  vec4 source = sceneWithAlpha(uv);
  out_FragColor = source;
  if (textureLod(depthTexture, uv, 0.0).r == 1.0) return;
  vec3 sum = source.rgb;
  for (int y = -1; y <= 1; y++) {
    for (int x = -1; x <= 1; x++) {
      if (x != 0 || y != 0) sum += scene(uv + vec2(x, y) / colorTextureDimensions);
    }
  }
  out_FragColor.rgb = clamp(source.rgb + (source.rgb - sum / 9.0) * amount, 0.0, 1.0);
}
