import { element } from '../../lib/element.ts';
import { isActiveStatus, type PointerChip, type VoiceSessionEvent } from '../session/sessionEvents.ts';

const RETICLE_SHOW_MS = 10_000;
const RETICLE_LINGER_MS = 1500;

/** After these the ring would stand over another spot. */
// biome-ignore format: a table
const CAMERA_MOVING_TOOLS = new Set([
  'fly_to_location', 'track_entity', 'zoom_to_globe', 'adjust_camera_zoom', 'move_camera', 'fly_route',
  'frame_overhead', 'select_nearest_aircraft', 'control_cockpit',
]);

/** A ring on the spot that the user meant by "this" or "here". */
export class PointerReticle {
  readonly #canvas: HTMLElement;
  readonly #ring = element('div', { class: 'zlm-pointer-reticle', 'aria-hidden': 'true' });
  readonly #runningCalls = new Set<string>();
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(canvas: HTMLElement) {
    this.#canvas = canvas;
  }

  handle(event: VoiceSessionEvent): void {
    switch (event.type) {
      case 'pointer':
        if (event.pointer) this.#show(event.pointer);
        else this.hide();
        break;
      case 'state':
        if (!isActiveStatus(event.state)) this.hide();
        break;
      case 'action-call':
        if (CAMERA_MOVING_TOOLS.has(event.name)) this.hide();
        else this.#runningCalls.add(event.callId ?? event.name);
        break;
      case 'action-result':
      case 'action-cancelled':
        this.#runningCalls.delete(event.callId ?? event.name);
        break;
      case 'completion':
        if (this.#ring.isConnected && this.#runningCalls.size === 0) this.#hideAfter(RETICLE_LINGER_MS);
    }
  }

  hide(): void {
    clearTimeout(this.#timer);
    this.#runningCalls.clear();
    this.#ring.remove();
  }

  #show({ kind, screenPx }: PointerChip): void {
    if (!screenPx) return;
    const { left, top } = this.#canvas.getBoundingClientRect();
    this.#ring.style.left = `${Math.round(left + screenPx.x)}px`;
    this.#ring.style.top = `${Math.round(top + screenPx.y)}px`;
    this.#ring.dataset.target = kind === 'this' ? 'entity' : 'ground';
    document.body.append(this.#ring);
    this.#runningCalls.clear();
    this.#hideAfter(RETICLE_SHOW_MS);
  }

  #hideAfter(delayMs: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.hide(), delayMs);
  }
}
