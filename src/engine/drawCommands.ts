import { type BoundingSphere, CullingVolume, Intersect, type Occluder, type Scene } from '@cesium/engine';

/** The engine's draw commands and shader programs, which its published types leave out. They fit one build only. */

/** Defined by our build, because the bundler drops the engine's own constant. */
declare const CESIUM_VERSION: string | undefined;

export function engineVersion(): string | undefined {
  return typeof CESIUM_VERSION === 'undefined' ? undefined : CESIUM_VERSION;
}

interface ShaderSource {
  sources: string[];
  readonly defines: readonly string[];
  clone(): ShaderSource;
}

export interface ShaderProgram {
  readonly vertexShaderSource: ShaderSource;
  readonly fragmentShaderSource: ShaderSource;
  /** Reading them links the program, and throws when that fails. */
  readonly allUniforms: unknown;
  readonly _attributeLocations: Record<string, number>;
  destroy(): void;
}

export type UniformMap = Record<string, () => unknown>;

export interface DrawCommand {
  owner?: unknown;
  shaderProgram?: ShaderProgram | undefined;
  uniformMap?: UniformMap | undefined;
  boundingVolume?: BoundingSphere;
  cull: boolean;
  occlude: boolean;
  /** Has the commands that the engine derives from this one made again. */
  dirty: boolean;
}

export interface FrameState {
  readonly commandList: DrawCommand[];
  readonly passes: { readonly render: boolean; readonly pick: boolean };
  readonly cullingVolume: CullingVolume;
  /** Only the 3D mode has one. */
  readonly occluder?: Occluder;
  readonly context: {
    readonly drawingBufferWidth: number;
    readonly drawingBufferHeight: number;
    readonly shaderCache: { getShaderProgram(options: object): ShaderProgram };
  };
}

/** All that can be set on a command, apart from its program and its uniforms. */
const DRAW_COMMAND_COPY_PROPERTIES = [
  ...['boundingVolume', 'orientedBoundingBox', 'cull', 'occlude', 'modelMatrix', 'primitiveType', 'vertexArray'],
  ...['count', 'offset', 'instanceCount', 'castShadows', 'receiveShadows', 'renderState', 'framebuffer', 'pass'],
  ...['executeInClosestFrustum', 'owner', 'debugShowBoundingVolume', 'debugOverlappingFrustums', 'pickId'],
  ...['pickedMetadataInfo', 'pickOnly', 'depthForTranslucentClassification'],
];

export function createCommandLike(command: DrawCommand): DrawCommand {
  return new (command.constructor as new () => DrawCommand)();
}

/** Through the setters, which mark the copy dirty only when something differs. */
export function copyCommand(from: DrawCommand, to: DrawCommand): void {
  for (const name of DRAW_COMMAND_COPY_PROPERTIES) Reflect.set(to, name, Reflect.get(from, name));
}

/** The program with another text for its vertex shader, linked. Throws when it doesn't link. */
export function withVertexShader({ context }: FrameState, native: ShaderProgram, text: string): ShaderProgram {
  const vertexShaderSource = native.vertexShaderSource.clone();
  vertexShaderSource.sources = [text];
  const { fragmentShaderSource, _attributeLocations: attributeLocations } = native;
  const program = context.shaderCache.getShaderProgram({
    vertexShaderSource,
    fragmentShaderSource,
    attributeLocations,
  });
  try {
    void program.allUniforms;
  } catch (error) {
    program.destroy();
    throw error;
  }
  return program;
}

/** The frame's own volume without its far plane, as the engine culls. */
const nearVolume = new CullingVolume();

export function wouldBeDrawn({ cullingVolume, occluder }: FrameState, command: DrawCommand): boolean {
  const { boundingVolume, cull, occlude } = command;
  if (!boundingVolume || !cull) return true;
  for (let plane = 0; plane < 5; plane += 1) nearVolume.planes[plane] = cullingVolume.planes[plane]!;
  if (nearVolume.computeVisibility(boundingVolume) === Intersect.OUTSIDE) return false;
  return !(occluder && occlude && boundingVolume.isOccluded(occluder));
}

/**
 * Calls back in every pass, after the scene's primitives have added their commands from `first` on. Returns a function
 * that unsubscribes.
 */
export function afterPrimitivesUpdate(scene: Scene, listener: (frame: FrameState, first: number) => void): () => void {
  const root = scene.primitives as unknown as { update(frame: FrameState): void };
  const native = root.update;
  const wrapper = (frame: FrameState) => {
    const first = frame.commandList.length;
    native.call(root, frame);
    listener(frame, first);
  };
  root.update = wrapper;
  return () => {
    if (root.update === wrapper) root.update = native;
  };
}
