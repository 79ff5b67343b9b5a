import type { Scene } from '@cesium/engine';
import { attempt } from '../../lib/attempt.ts';

/**
 * Some drivers compile the fog's shaders and then fail to link them, which ends all drawing. There the globe goes
 * without fog. True when it was turned off.
 */
export function applyFogRule(scene: Scene): boolean {
  if (!scene.fog) return false;
  const context = createOffscreenContext();
  const defective = context ? hasLinkDefect(context) : false;
  // The probe goes with the page at the latest.
  attempt(() => context?.getExtension('WEBGL_lose_context')?.loseContext());
  if (!defective && !isAppleTouchDevice(navigator)) return false;
  scene.fog.renderable = false;
  return true;
}

function createOffscreenContext(): WebGL2RenderingContext | null {
  try {
    const canvas =
      typeof OffscreenCanvas === 'undefined' ? document.createElement('canvas') : new OffscreenCanvas(1, 1);
    canvas.width = canvas.height = 1;
    return canvas.getContext('webgl2') as WebGL2RenderingContext | null;
  } catch {
    return null;
  }
}

const VERTEX_SHADER = `#version 300 es
precision highp float;
in vec3 position;
out vec3 colour;
void whiten(out vec3 target) { target = vec3(1.0); }
void main() {
  whiten(colour);
  gl_Position = vec4(position, 1.0);
}`;

const FRAGMENT_SHADER = `#version 300 es
precision highp float;
in vec3 colour;
out vec4 pixel;
void main() { pixel = vec4(colour, 1.0); }`;

/** The defect: a varying output, handed to a function as its out parameter, breaks the link. */
function hasLinkDefect(gl: WebGL2RenderingContext): boolean {
  const shaders: WebGLShader[] = [];
  let program: WebGLProgram | null = null;
  try {
    for (const [type, source] of [
      [gl.VERTEX_SHADER, VERTEX_SHADER],
      [gl.FRAGMENT_SHADER, FRAGMENT_SHADER],
    ] as const) {
      const shader = gl.createShader(type)!;
      shaders.push(shader);
      gl.shaderSource(shader, source);
      gl.compileShader(shader);
      if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS)) return false;
    }
    program = gl.createProgram();
    for (const shader of shaders) gl.attachShader(program, shader);
    gl.linkProgram(program);
    return !gl.getProgramParameter(program, gl.LINK_STATUS);
  } catch {
    return false;
  } finally {
    for (const shader of shaders) gl.deleteShader(shader);
    gl.deleteProgram(program);
  }
}

/** Tablets like to call themselves desktop computers; only their touch points give them away. */
function isAppleTouchDevice({ userAgent, platform, maxTouchPoints }: Navigator): boolean {
  if (/\b(iPad|iPhone|iPod)\b/.test(userAgent)) return true;
  return (/^Mac(Intel|ARM)$/.test(platform) || /Macintosh/.test(userAgent)) && maxTouchPoints > 1;
}
