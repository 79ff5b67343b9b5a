// Follows the engine's vertex shader for points or billboards, whose entry is renamed zlm_sonar_main.
// The same field as overlay/sonar/sonarField.ts, in pixels of the drawing buffer.

// The sweep's angle in degrees, its reach, the floor, and 1 while it turns.
uniform vec4 u_zlmSonar;
uniform vec2 u_zlmSonarViewport;
uniform float u_zlmSonarSector;
uniform float u_zlmSonarLabelBackground;

float zlm_sonar_factor(vec2 fromCenter) {
  float floorLevel = u_zlmSonar.z;
  if (u_zlmSonar.w < 0.5) return mix(floorLevel, 1.0, 0.46);
  float squared = dot(fromCenter, fromCenter);
  float reachSquared = u_zlmSonar.y * u_zlmSonar.y;
  if (squared < 0.000625 * reachSquared) return 1.0;
  float pastSweep = mod(degrees(atan(fromCenter.x, fromCenter.y)) - u_zlmSonar.x + 360.0, 360.0);
  if (pastSweep > 359.9999) pastSweep = 0.0;
  if (squared > reachSquared || pastSweep > u_zlmSonarSector) return floorLevel;
  return mix(floorLevel, 1.0, min(1.0, (u_zlmSonarSector - pastSweep) / min(10.0, 0.42 * u_zlmSonarSector)));
}

void main() {
  zlm_sonar_main();

  // Every corner of a billboard and every glyph of a label shares this anchor.
  vec4 anchor = czm_modelViewProjectionRelativeToEye * czm_translateRelativeToEye(ZLM_HIGH.xyz, ZLM_LOW.xyz);
  if (anchor.w <= 0.0) return;
  float factor = zlm_sonar_factor(anchor.xy / anchor.w * u_zlmSonarViewport * 0.5);

  bool isBackground = u_zlmSonarLabelBackground > 0.5;
  bool isText = isBackground;
#ifdef SDF
  isText = true;
#endif
  if (isText) factor = (1.0 + factor) / 2.0;

  float floorLevel = u_zlmSonar.z;
  float lit = floorLevel >= 0.9999 ? 1.0 : clamp((factor - floorLevel) / (1.0 - floorLevel), 0.0, 1.0);
  if (!isBackground) v_color.rgb = v_color.rgb * 0.28 + (vec3(0.62, 0.68, 0.72) + vec3(0.38, 0.16, 0.12) * lit) * 0.72;
  v_color.a *= factor;
#if defined(SDF) || defined(ZLM_POINT)
  v_outlineColor.a *= factor;
#endif
}
