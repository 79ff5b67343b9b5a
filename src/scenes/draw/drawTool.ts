import { messageOf } from '../../../contract/messageOf.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { bindRadioGroup, renderRadioGroup } from '../../lib/radioGroup.ts';
import {
  claimPointer,
  pointerOwner,
  pointerOwnerName,
  releasePointer,
} from '../../overlay/picking/pointerOwnership.ts';
import type { AnnotateResult, MarkPoint } from '../annotations/annotation.ts';
import { annotationColorKey } from '../annotations/annotationRecord.ts';
import type { AnnotationsManager } from '../annotations/annotationsManager.ts';
import { bindDrawKeys, bindDrawPointer } from './drawInput.ts';
import { createDrawPreview } from './drawPreview.ts';
import {
  addDrawVertex,
  DRAW_MAX_VERTICES,
  DRAW_SHAPES,
  type DrawSession,
  type DrawShape,
  drawHint,
  drawSessionToSpec,
  drawShapeOf,
} from './drawSession.ts';

const DRAW_POINTER_OWNER = 'draw';

export interface DrawToolOptions {
  viewer: GlobeViewer;
  annotations: Pick<AnnotationsManager, 'annotate' | 'clear'>;
}

/** Null on a page without the draw controls. */
export function createDrawTool(options: DrawToolOptions): DrawTool | null {
  return control('toggle') ? new DrawTool(options) : null;
}

/** Lets the user sketch an area, a line or a pin, and hands the finished shape to the annotations. */
export class DrawTool {
  readonly shapes = DRAW_SHAPES;
  readonly #options: DrawToolOptions;
  readonly #lifetime = new Lifetime();
  readonly #preview: ReturnType<typeof createDrawPreview>;
  readonly #label = control<HTMLInputElement>('label-input');
  readonly #color = control<HTMLSelectElement>('color-select');
  /** Holds the pointer and the keys while the tool is on. */
  #drawing: Lifetime | null = null;
  #session: DrawSession | null = null;
  #shape: DrawShape = 'area';

  constructor(options: DrawToolOptions) {
    this.#options = options;
    this.#preview = createDrawPreview(options.viewer);
    const lifetime = this.#lifetime;
    lifetime.listen(control('toggle'), 'click', () => this.setActive(!this.active));
    lifetime.listen(control('clear'), 'click', () => this.clearAll());
    lifetime.listen(this.#color, 'change', () => this.#redraw());
    bindRadioGroup(control('mode-row'), (shape) => this.setShape(shape), lifetime.signal);
  }

  get active(): boolean {
    return this.#drawing !== null;
  }

  get shape(): DrawShape {
    return this.#shape;
  }

  get session(): DrawSession | null {
    return this.#session;
  }

  /** Returns whether the tool is on now: another tool may hold the pointer. */
  setActive(on: boolean): boolean {
    if (this.#lifetime.destroyed || on === this.active) return this.active;
    this.#drawing?.destroy();
    this.#drawing = on ? this.#takeInput() : null;
    const { active } = this;
    control('toggle').classList.toggle('active', active);
    control('toggle').ariaPressed = String(active);
    for (const row of ['mode-row', 'label-row']) control(row).classList.toggle('visible', active);
    document.body.classList.toggle('zlm-drawing', active);
    this.cancel();
    if (on && !active) showHint(`${pointerOwnerName()} is using the pointer — close it first.`, { isRefusal: true });
    return active;
  }

  setShape(word: string | undefined): void {
    this.#shape = drawShapeOf(word);
    renderRadioGroup(control('mode-row'), this.#shape, 'active');
    this.cancel();
  }

  addVertex(lon: number, lat: number, height = 0): boolean {
    if (!this.#session) return false;
    const { added, reason } = addDrawVertex(this.#session, { lon, lat, height });
    if (added) this.#redraw();
    if (reason === 'full')
      showHint(`That shape already has ${DRAW_MAX_VERTICES} points — finish it or press Backspace.`);
    if (reason === 'invalid') showHint('That point is off the globe — click on the world.');
    return added;
  }

  /** Null when there is no valid shape. The next one can be drawn at once. */
  async finish(): Promise<AnnotateResult | null> {
    const spec =
      this.#session && drawSessionToSpec(this.#session, { label: this.#label.value, color: this.#color.value });
    if (!spec) return null;
    this.cancel();
    this.#label.value = '';
    const next = this.#session;
    const complain = (text: string) => next === this.#session && showHint(text);
    try {
      const result = await this.#options.annotations.annotate([spec], { persist: true, keepCamera: true });
      if (result.drawn === 0) complain('That shape could not be placed.');
      return result;
    } catch (error) {
      complain(`Could not place the shape: ${messageOf(error)}`);
      return null;
    }
  }

  /** Drops the shape in progress. */
  cancel(): void {
    this.#session = this.active ? { shape: this.#shape, vertices: [] } : null;
    this.#redraw();
  }

  clearAll(): void {
    this.cancel();
    this.#options.annotations.clear();
    if (!this.active) showHint('Board cleared.');
  }

  diagnostics() {
    return {
      active: this.active,
      destroyed: this.#lifetime.destroyed,
      previewEntities: this.#preview.entityCount(),
      pointerOwner: pointerOwner(),
    };
  }

  /** The preview has been added to the globe or, after `destroy`, taken from it. */
  whenSettled(): Promise<unknown> {
    return this.#preview.whenSettled();
  }

  destroy(): Promise<unknown> {
    if (!this.#lifetime.destroyed) {
      this.setActive(false);
      this.#lifetime.destroy();
      this.#preview.destroy();
      showHint('');
    }
    return this.whenSettled();
  }

  #takeInput(): Lifetime | null {
    const lease = claimPointer(DRAW_POINTER_OWNER, 'Draw');
    if (!lease) return null;
    const drawing = new Lifetime();
    drawing.add(() => releasePointer(lease));
    const hasVertices = () => Boolean(this.#session?.vertices.length);
    bindDrawPointer(this.#options.viewer, drawing, {
      add: (point) => this.#addClicked(point),
      move: (pick) => hasVertices() && this.#shape !== 'pin' && this.#preview.reachTo(pick()),
      finish: () => void this.finish(),
    });
    bindDrawKeys(this.#label, drawing, {
      finish: () => hasVertices() && Boolean(this.finish()),
      cancel: () => (hasVertices() ? this.cancel() : this.setActive(false)),
      undo: () => {
        const removed = this.#session?.vertices.pop();
        this.#redraw();
        return removed !== undefined;
      },
    });
    return drawing;
  }

  #addClicked({ lon, lat, height }: MarkPoint): void {
    // A click on the globe leaves the focus on the last button, which would then take the Enter that is meant to finish.
    if (document.activeElement instanceof HTMLElement && document.activeElement !== this.#label)
      document.activeElement.blur();
    this.addVertex(lon, lat, height);
  }

  #redraw(): void {
    this.#preview.show(this.#session, annotationColorKey(this.#color.value));
    showHint(drawHint(this.#session, { isTouch: matchMedia('(pointer: coarse)').matches }));
  }
}

function control<Kind extends HTMLElement = HTMLElement>(name: string): Kind {
  return document.getElementById(`draw-${name}`) as Kind;
}

/** A refusal is shown although the tool is off and its rows are hidden. */
function showHint(text: string, { isRefusal = false } = {}): void {
  for (const name of ['hint', 'status-hint']) control(name).textContent = text;
  control('hint').classList.toggle('refusal', isRefusal);
}
