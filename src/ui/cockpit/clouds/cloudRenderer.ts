import { radians } from '../../../../contract/geo.ts';
import CLOUD_FRAGMENT_SHADER from './clouds.glsl?raw';
import type { CloudEffect } from './cloudWeather.ts';

const CLOUD_VERTEX_SHADER = 'attribute vec2 position; void main() { gl_Position = vec4(position, 0.0, 1.0); }';
const CLOUD_RENDER_MAX_WIDTH = 520;
const CLOUD_RENDER_MAX_HEIGHT = 320;
const MAX_RENDER_SCALE = 0.42;

export interface CloudRenderer {
  /** Moves the clouds on by so many seconds. */
  render(stepS: number, strength: number, effect: CloudEffect): void;
  clear(): void;
  destroy(): void;
}

/** Draws into a small buffer of its own, which the page stretches over the window. Throws when it can't be made. */
export function createCloudRenderer(canvas: HTMLCanvasElement): CloudRenderer {
  const gl = canvas.getContext('webgl', {
    alpha: true,
    antialias: false,
    depth: false,
    stencil: false,
    premultipliedAlpha: false,
    preserveDrawingBuffer: false,
    powerPreference: 'low-power',
  });
  if (!gl) throw new Error('WebGL unavailable');
  const program = gl.createProgram();
  const shaders = [
    compileShader(gl, gl.VERTEX_SHADER, CLOUD_VERTEX_SHADER),
    compileShader(gl, gl.FRAGMENT_SHADER, CLOUD_FRAGMENT_SHADER),
  ];
  for (const shader of shaders) gl.attachShader(program, shader);
  gl.bindAttribLocation(program, 0, 'position');
  gl.linkProgram(program);
  for (const shader of shaders) gl.deleteShader(shader);
  if (!gl.getProgramParameter(program, gl.LINK_STATUS))
    throw new Error(gl.getProgramInfoLog(program) || 'Cloud shader link failed');

  gl.useProgram(program);
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer());
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 1, -1, -1, 1, -1, 1, 1, -1, 1, 1]), gl.STATIC_DRAW);
  gl.enableVertexAttribArray(0);
  gl.vertexAttribPointer(0, 2, gl.FLOAT, false, 0, 0);
  const uniform = (name: string) => gl.getUniformLocation(program, name);
  const locations = {
    resolution: uniform('uResolution'),
    time: uniform('uTime'),
    strength: uniform('uStrength'),
    drift: uniform('uDrift'),
  };
  let timeS = 0;
  /** Added up, so that a change of wind moves no cloud that is there. */
  const drift = { x: 0, z: 0 };

  return {
    render(stepS, strength, { wind, windDirectionDeg }) {
      const { width, height } = cloudRenderSize(innerWidth, innerHeight);
      if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
      const direction = radians(windDirectionDeg);
      const way = (0.008 + 0.022 * wind) * stepS;
      timeS += stepS;
      drift.x += Math.sin(direction) * way;
      drift.z -= Math.cos(direction) * way;
      gl.viewport(0, 0, width, height);
      gl.uniform2f(locations.resolution, width, height);
      gl.uniform1f(locations.time, timeS);
      gl.uniform1f(locations.strength, strength);
      gl.uniform2f(locations.drift, drift.x, drift.z);
      gl.drawArrays(gl.TRIANGLES, 0, 6);
    },
    clear: () => gl.clear(gl.COLOR_BUFFER_BIT),
    destroy: () => gl.deleteProgram(program),
  };
}

function cloudRenderSize(width: number, height: number) {
  const scale = Math.min(MAX_RENDER_SCALE, CLOUD_RENDER_MAX_WIDTH / width, CLOUD_RENDER_MAX_HEIGHT / height);
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
}

function compileShader(gl: WebGLRenderingContext, type: number, source: string): WebGLShader {
  const shader = gl.createShader(type)!;
  gl.shaderSource(shader, source);
  gl.compileShader(shader);
  if (gl.getShaderParameter(shader, gl.COMPILE_STATUS)) return shader;
  const log = gl.getShaderInfoLog(shader);
  gl.deleteShader(shader);
  throw new Error(log || 'Unknown shader compilation error');
}
