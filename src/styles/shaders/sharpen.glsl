// An unsharp mask over the 3 x 3 neighbourhood.
uniform float amount;

void main() {
  vec2 uv = v_textureCoordinates;
  vec4 source = sceneWithAlpha(uv);
  vec3 sum = source.rgb;
  for (int y = -1; y <= 1; y++) {
    for (int x = -1; x <= 1; x++) {
      if (x != 0 || y != 0) sum += scene(uv + vec2(x, y) / colorTextureDimensions);
    }
  }
  out_FragColor = vec4(clamp(source.rgb + (source.rgb - sum / 9.0) * amount, 0.0, 1.0), source.a);
}
