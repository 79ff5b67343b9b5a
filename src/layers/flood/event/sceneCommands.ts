import type { SceneController } from '../../../data/sceneHooks.ts';
import type { StoryState } from './storyState.ts';

type Command = { readonly type: 'shot' | 'scene' | 'scene-seek' };

/** What the panel's buttons and slider ask of the director while the layer shows a scene. One command at a time. */
export class SceneCommands {
  /** Where the user holds the slider; shown in place of the scene clock. */
  pendingSeek: number | null = null;
  readonly #state: StoryState;
  readonly #director: () => SceneController | null;
  readonly #onChange: () => void;
  #command: Command | null = null;
  #seekFrame: number | null = null;

  constructor(state: StoryState, director: () => SceneController | null, onChange: () => void) {
    this.#state = state;
    this.#director = director;
    this.#onChange = onChange;
  }

  get running(): Command['type'] | null {
    return this.#command?.type ?? null;
  }

  get isAvailable(): boolean {
    return Boolean(this.#director() && this.#state.context.sceneId);
  }

  replayShot(): void {
    this.#start('shot', (director, sceneId, shotId) => director.replayShot(sceneId, shotId));
  }

  loadAdjacentShot(direction: number): void {
    this.#start('shot', (director, sceneId, shotId) => director.loadAdjacentShot(sceneId, shotId, direction));
  }

  continueScene(): void {
    this.#start('scene', (director, sceneId, shotId) => director.continueScene(sceneId, shotId));
  }

  /** While the slider is dragged, the scene follows once a frame. */
  previewSeek(value: number): void {
    this.pendingSeek = value;
    this.#seekFrame ??= requestAnimationFrame(() => void this.commitSeek(this.pendingSeek ?? value, { final: false }));
    this.#onChange();
  }

  async commitSeek(value: number, { final = true } = {}): Promise<void> {
    this.cancelSeekFrame();
    if (!this.isAvailable || this.running === 'shot') {
      this.pendingSeek = null;
      return this.#onChange();
    }
    this.pendingSeek = value;
    const isNewest = await this.#run('scene-seek', (director, sceneId) => director.seekScene(sceneId, value));
    if (isNewest && final) this.pendingSeek = null;
    this.#onChange();
  }

  cancelSeekFrame(): void {
    if (this.#seekFrame !== null) cancelAnimationFrame(this.#seekFrame);
    this.#seekFrame = null;
  }

  #start(type: Command['type'], ask: Ask): void {
    if (this.isAvailable && !this.#command) void this.#run(type, ask).then(this.#onChange);
  }

  /** False when a newer command has taken over meanwhile. */
  async #run(type: Command['type'], ask: Ask): Promise<boolean> {
    const { sceneId = '', shotId = '' } = this.#state.context;
    const command = { type };
    this.#command = command;
    this.#onChange();
    await ask(this.#director()!, sceneId, shotId).catch((error) =>
      console.warn(
        type === 'scene-seek' ? '[Bhote Koshi] Scene clock seek failed:' : '[Bhote Koshi] Scene playback failed:',
        error,
      ),
    );
    if (this.#command !== command) return false;
    this.#command = null;
    return true;
  }
}

type Ask = (director: SceneController, sceneId: string, shotId: string) => Promise<unknown>;
