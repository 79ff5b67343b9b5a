import {
  BillboardCollection,
  Cartesian2,
  Cartesian4,
  Label,
  PointPrimitiveCollection,
  type Scene,
} from '@cesium/engine';
import { messageOf } from '../../../contract/messageOf.ts';
import {
  afterPrimitivesUpdate,
  copyCommand,
  createCommandLike,
  type DrawCommand,
  engineVersion,
  type FrameState,
  type ShaderProgram,
  type UniformMap,
  withVertexShader,
  wouldBeDrawn,
} from '../../engine/drawCommands.ts';
import { sonarReachPx } from '../../overlay/sonar/sonarField.ts';
import type { SonarSettings } from '../../overlay/sonar/sonarSettings.ts';
import sonarMain from './contactSonar.glsl?raw';

/** The patch depends on the inside of the engine's shaders, and was tried on this build alone. */
const CONTACT_SONAR_ENGINE_VERSION = '1.138.0';

type ContactKind = 'point' | 'billboard';

const POSITION_ATTRIBUTES = {
  point: ['positionHighAndSize', 'positionLowAndOutline'],
  billboard: ['positionHighAndScale', 'positionLowAndRotation'],
} as const;
const ENTRY = /void\s+main\s*\(\s*(?:void\s*)?\)/;

/** Null while contacts are to look as they are. */
export type SweepState = (SonarSettings & { active: boolean; angle: number }) | null;

interface Clone {
  readonly command: DrawCommand;
  readonly ownUniforms: UniformMap;
  isLabelBackground: boolean;
}

/** Null when the engine's shader is not of the expected form. */
function patchContactVertexShader(source: string, kind: ContactKind): string | null {
  const [high, low] = POSITION_ATTRIBUTES[kind];
  if (![high, low, 'v_color'].every((name) => source.includes(name)) || !ENTRY.test(source)) return null;
  return [
    source.replace(ENTRY, 'void zlm_sonar_main()'),
    `#define ZLM_${kind.toUpperCase()}`,
    `#define ZLM_HIGH ${high}`,
    `#define ZLM_LOW ${low}`,
    sonarMain,
  ].join('\n');
}

/**
 * Tints every point, billboard and label on the GPU: their draw commands are swapped for clones with a patched vertex
 * shader. Picking keeps the engine's own. After any failure the patch stays off until the page is loaded again.
 */
export function createContactShaderPatch(scene: Scene, readState: () => SweepState) {
  const stats = {
    commands: 0,
    visibleCommands: 0,
    programs: 0,
    supported: engineVersion() === CONTACT_SONAR_ENGINE_VERSION,
    error: null as string | null,
  };
  /** The engine's program to ours. */
  const programs = new Map<ShaderProgram, ShaderProgram>();
  const used = new Set<ShaderProgram>();
  let clones = new WeakMap<DrawCommand, Clone>();
  const replaced = new Map<number, DrawCommand>();
  const sweep = new Cartesian4();
  const viewport = new Cartesian2();
  let sectorDeg = 24;

  function onUpdate(frame: FrameState, first: number): void {
    if (!stats.supported || !frame.passes.render || frame.passes.pick) return;
    stats.commands = stats.visibleCommands = 0;
    used.clear();
    const state = readState();
    try {
      if (state) swapCommands(frame, first, state);
    } catch (error) {
      for (const [index, native] of replaced) frame.commandList[index] = native;
      Object.assign(stats, { supported: false, commands: 0, visibleCommands: 0, error: messageOf(error) });
      console.warn('[Sonar] Contacts are drawn without the sweep:', error);
      used.clear();
    }
    replaced.clear();
    dropUnusedPrograms();
  }

  function swapCommands(frame: FrameState, first: number, state: NonNullable<SweepState>): void {
    const { commandList, context } = frame;
    Cartesian2.fromElements(context.drawingBufferWidth, context.drawingBufferHeight, viewport);
    const reachPx = sonarReachPx(viewport.x, viewport.y, state.range);
    Cartesian4.fromElements(state.angle, reachPx, state.opacity / 100, state.active ? 1 : 0, sweep);
    sectorDeg = state.sector;

    for (let index = first; index < commandList.length; index += 1) {
      const native = commandList[index]!;
      const { owner, shaderProgram, uniformMap } = native;
      const kind = kindOf(owner);
      if (!kind || !shaderProgram || !uniformMap) continue;
      const clone = cloneOf(native);
      clone.isLabelBackground = drawsLabelBackgrounds(owner, shaderProgram);
      copyCommand(native, clone.command);
      clone.command.shaderProgram = patchedProgram(frame, shaderProgram, kind);
      syncUniforms(clone, uniformMap);
      replaced.set(index, native);
      commandList[index] = clone.command;
      stats.commands += 1;
      if (wouldBeDrawn(frame, native)) stats.visibleCommands += 1;
    }
  }

  function cloneOf(native: DrawCommand): Clone {
    const known = clones.get(native);
    if (known) return known;
    const clone: Clone = {
      command: createCommandLike(native),
      isLabelBackground: false,
      ownUniforms: {
        u_zlmSonar: () => sweep,
        u_zlmSonarViewport: () => viewport,
        u_zlmSonarSector: () => sectorDeg,
        u_zlmSonarLabelBackground: () => (clone.isLabelBackground ? 1 : 0),
      },
    };
    clones.set(native, clone);
    return clone;
  }

  function patchedProgram(frame: FrameState, native: ShaderProgram, kind: ContactKind): ShaderProgram {
    used.add(native);
    let program = programs.get(native);
    if (!program) {
      const text = patchContactVertexShader(native.vertexShaderSource.sources.join('\n'), kind);
      if (!text) throw new Error('Unsupported native contact shader');
      program = withVertexShader(frame, native, text);
      programs.set(native, program);
    }
    return program;
  }

  function dropUnusedPrograms(): void {
    for (const [native, program] of programs) {
      if (used.has(native)) continue;
      program.destroy();
      programs.delete(native);
      clones = new WeakMap();
    }
    stats.programs = programs.size;
  }

  const unhook = afterPrimitivesUpdate(scene, onUpdate);
  return {
    stats: stats as Readonly<typeof stats>,
    destroy(): void {
      unhook();
      used.clear();
      dropUnusedPrograms();
    },
  };
}

function kindOf(owner: unknown): ContactKind | null {
  return owner instanceof PointPrimitiveCollection
    ? 'point'
    : owner instanceof BillboardCollection
      ? 'billboard'
      : null;
}

/** A label collection has two billboard collections: the one with a distance field draws the glyphs. */
function drawsLabelBackgrounds(owner: unknown, program: ShaderProgram): boolean {
  if (!(owner instanceof BillboardCollection) || program.vertexShaderSource.defines.includes('SDF')) return false;
  return owner.length > 0 && Reflect.get(owner.get(0), 'pickPrimitive') instanceof Label;
}

/** A new map marks the command dirty, so one is made only when the engine's has changed. */
function syncUniforms({ command, ownUniforms }: Clone, native: UniformMap): void {
  const current = command.uniformMap;
  let isSame = current !== undefined;
  for (const name in native) isSame &&= current?.[name] === native[name];
  for (const name in current) isSame &&= name in native || name in ownUniforms;
  if (!isSame) command.uniformMap = { ...native, ...ownUniforms };
}
