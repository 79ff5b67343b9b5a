import { HUD_SUMMARY_NOT_CONFIGURED } from '../../../contract/core.ts';
import type { RequestResult, RequestServices } from '../../app/serverClient/requestServices.ts';
import type { FeedProvenance } from '../../data/feedProvenance.ts';
import { NewestRequest } from '../../lib/newestRequest.ts';
import { AWAITING_TELEMETRY, troubleOf } from './localSummary.ts';

const REQUEST_TIMEOUT_MS = 5000;
const TYPING_INTERVAL_MS = 24;
const LETTERS_PER_STEP = 2;

export interface HudSummaryOptions {
  summaryService: RequestServices['summary'];
  /** May veto a request to the server, and hears of each. */
  summaryPolicy?: { canRequest?(): boolean; onRequest?(): void };
  /** Null before the camera was read. */
  composeLocal: () => string | null;
  readViewLabels: () => Promise<Record<'placeLabels' | 'streetLabels' | 'nearbyPlaceLabels', readonly string[]>>;
  /** Of the enabled layers. */
  readFeeds: () => FeedProvenance;
  /** Gets text, never markup: the line may hold strangers' words. */
  write: (text: string) => void;
}

/** The HUD's summary line: the page's own at first, then a sentence from the server when one answers. */
export class HudSummary {
  readonly #options: HudSummaryOptions;
  #dirty = true;
  /** Grows with every change of the view or the layers. An answer about an older one is dropped. */
  #revision = 0;
  #lastSignature = '';
  readonly #request = new NewestRequest();
  #typing: ReturnType<typeof setInterval> | undefined;

  constructor(options: HudSummaryOptions) {
    this.#options = options;
  }

  markDirty(): void {
    this.#dirty = true;
    this.#revision += 1;
  }

  showLocal({ typed = false } = {}): void {
    this.#show(this.#options.composeLocal() ?? AWAITING_TELEMETRY, typed);
  }

  /** Asks the server, unless nothing has changed. `force` asks anyway. */
  async update({ typed = false, force = false } = {}): Promise<void> {
    const { composeLocal, summaryPolicy } = this.#options;
    if (composeLocal() === null) return this.showLocal({ typed });
    if ((!force && !this.#dirty) || summaryPolicy?.canRequest?.() === false) return;

    const revision = this.#revision;
    const body = await this.#buildBody().catch((error) => console.warn('[HUD] summary context unavailable:', error));
    if (revision !== this.#revision) return;
    if (!body) return this.showLocal({ typed });
    const signature = JSON.stringify(body);
    if (!force && signature === this.#lastSignature) {
      this.#dirty = false;
      return;
    }
    if (this.#request.isRunning) return;
    if (force) this.showLocal();
    this.#dirty = false;
    this.#lastSignature = signature;

    const { signal: ended, finish } = this.#request.start();
    const signal = AbortSignal.any([ended, AbortSignal.timeout(REQUEST_TIMEOUT_MS)]);
    try {
      summaryPolicy?.onRequest?.();
      const reply = await this.#options.summaryService.summarize(body, { signal });
      if (revision !== this.#revision) return;
      const sentence = readSentence(reply);
      if (sentence && namesTheTrouble(sentence, body.feedProvenance)) this.#show(sentence, typed);
      else this.showLocal({ typed });
    } catch (error) {
      if (ended.aborted) return; // destroyed
      if (!signal.aborted) {
        console.warn('[HUD] AI summary unavailable:', error);
        this.#lastSignature = '';
        this.markDirty();
      }
      this.showLocal({ typed });
    } finally {
      finish();
    }
  }

  destroy(): void {
    this.markDirty();
    clearInterval(this.#typing);
    this.#request.cancel();
  }

  async #buildBody() {
    const { placeLabels, streetLabels, nearbyPlaceLabels } = await this.#options.readViewLabels();
    const feedProvenance = this.#options.readFeeds();
    const { layers } = feedProvenance;
    return {
      placeLabels,
      streetLabels,
      nearbyPlaceLabels,
      enabledLayerLabels: layers.map(({ name }) => name).filter(Boolean),
      enabledLayers: layers.map(({ id, name, feedState, source, count }) => ({ id, name, feedState, source, count })),
      feedProvenance,
    };
  }

  #show(text: string, typed: boolean): void {
    clearInterval(this.#typing);
    this.#options.write(typed ? '' : text);
    if (!typed) return;
    let length = 0;
    this.#typing = setInterval(() => {
      length += LETTERS_PER_STEP;
      this.#options.write(text.slice(0, length));
      if (length >= text.length) clearInterval(this.#typing);
    }, TYPING_INTERVAL_MS);
  }
}

/** Null when the server has no key for summaries, which is no failure. */
function readSentence({ ok, status, data }: RequestResult): string | null {
  const { code, summary, error } = (data ?? {}) as Record<string, unknown>;
  if (status === 200 && code === HUD_SUMMARY_NOT_CONFIGURED.code) return null;
  if (ok && typeof summary === 'string' && summary) return summary;
  throw new Error(typeof error === 'string' && error ? error : `HTTP ${status}`);
}

/** A sentence that hides a troubled feed gives way to the page's own line, which names it. */
function namesTheTrouble(sentence: string, feeds: FeedProvenance): boolean {
  const trouble = troubleOf(feeds);
  return trouble === null || sentence.toUpperCase().split(/\W+/).includes(trouble);
}
