import type { DecoderFeedPoller } from '../../layers/aircraft/local/decoderFeeds.ts';
import { element } from '../../lib/element.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import type { SdrReceiver } from '../../sdr/sdrReceiver.ts';
import { SDR_GAIN_STEPS_DB } from '../../sdr/tunerSettings.ts';
import {
  isLocalFmStreaming,
  renderPart,
  SDR_CARD_ELEMENT_IDS,
  type SdrCardPart,
  sdrCardViewModel,
} from './receiverCardView.ts';
import { decoderFeedStatusLine, gainSelectValue } from './receiverTexts.ts';

/** What the card needs of the internet radio, so that the two never play together. */
export interface InternetRadio {
  subscribe(listener: (state: { readonly audioState: string }) => void): () => void;
  stopPlayback(options: { origin: 'user' }): unknown;
}

export interface LocalSdrControlsOptions {
  receiver: SdrReceiver;
  feeds?: DecoderFeedPoller | null;
  radio?: InternetRadio | null;
  actions: {
    isLocalAdsbEnabled(): boolean;
    setLocalAdsbEnabled(on: boolean): unknown;
    /** The card's height has changed. */
    scheduleLayout(): void;
  };
}

/** The card of the user's own dongle. The receiver belongs to the Local ADS-B layer, and outlives the card. */
export class LocalSdrControls {
  readonly #lifetime = new Lifetime();
  readonly #options: LocalSdrControlsOptions;
  #isFmAudible = false;
  #isRadioAudible = false;
  /** The frequency field holds what the user typed and has not tuned yet. */
  #isFrequencyEdited = false;
  #pendingFrame: number | null = null;
  #layoutKey = '';

  constructor(options: LocalSdrControlsOptions) {
    this.#options = options;
    if (!partOf('card')) return;
    const { receiver, radio, feeds } = options;
    partOf('gain')?.replaceChildren(
      element('option', { value: 'auto' }, 'AUTO'),
      ...SDR_GAIN_STEPS_DB.map(gainSelectValue).map((value) => element('option', { value }, `${value} dB`)),
    );
    this.#bindControls();
    this.#lifetime.add(
      receiver.subscribe((state) => {
        const wasAudible = this.#isFmAudible;
        this.#isFmAudible = isLocalFmStreaming(state);
        if (this.#isFmAudible && !wasAudible) this.#stopRadio();
        this.#scheduleRender();
      }),
    );
    if (radio) this.#lifetime.add(radio.subscribe(({ audioState }) => this.#onRadioState(audioState)));
    if (feeds) this.#lifetime.add(feeds.subscribe(() => this.#scheduleRender()));
    void feeds?.probe();
    this.#render();
  }

  isActive(): boolean {
    return this.#options.receiver.getState().connected;
  }

  destroy(): void {
    this.#lifetime.destroy();
  }

  #bindControls(): void {
    const { receiver, actions } = this.#options;
    const on = (part: SdrCardPart, type: string, handler: () => unknown) =>
      this.#lifetime.listen(partOf(part), type, handler);
    const value = (part: SdrCardPart) => partOf(part)?.value ?? '';
    const tune = () => {
      const megahertz = Number.parseFloat(value('frequency'));
      if (!Number.isFinite(megahertz)) return;
      this.#takeOverFm();
      void receiver.tuneFm(megahertz * 1e6);
    };
    const seek = (direction: number) => {
      this.#takeOverFm();
      void receiver.seekFm(direction);
    };

    on('connect', 'click', () => (this.isActive() ? receiver.stop() : this.#open(() => receiver.connect())));
    on('changeDevice', 'click', () => this.#open(() => receiver.changeDevice()));
    on('locate', 'click', () => receiver.requestReceiverLocation());
    on('modeAdsb', 'click', async () => (await receiver.setMode('adsb')) && this.#showAircraft());
    on('modeFm', 'click', async () => {
      this.#takeOverFm();
      if (actions.isLocalAdsbEnabled()) await actions.setLocalAdsbEnabled(false);
      await receiver.setMode('fm');
    });
    on('gain', 'change', () => receiver.setGain(value('gain')));
    on('tune', 'click', tune);
    on('seekBack', 'click', () => seek(-1));
    on('seekForward', 'click', () => seek(1));
    on('volume', 'input', () => receiver.setVolume(Number(value('volume')) / 100));
    on('frequency', 'input', () => {
      this.#isFrequencyEdited = true;
    });
    this.#lifetime.listen(partOf('frequency'), 'keydown', (event) => {
      if (event.key !== 'Enter') return;
      event.preventDefault();
      tune();
    });
  }

  async #open(connect: () => Promise<boolean>): Promise<void> {
    if (this.#options.receiver.getState().mode === 'fm') this.#stopRadio();
    if (await connect()) await this.#showAircraft();
  }

  async #showAircraft(): Promise<void> {
    const { connected, mode } = this.#options.receiver.getState();
    if (connected && mode === 'adsb' && !this.#lifetime.destroyed)
      await this.#options.actions.setLocalAdsbEnabled(true);
  }

  #takeOverFm(): void {
    this.#isFrequencyEdited = false;
    this.#stopRadio();
  }

  #stopRadio(): void {
    if (this.#isRadioAudible) this.#options.radio?.stopPlayback({ origin: 'user' });
  }

  #onRadioState(audioState: string): void {
    const wasAudible = this.#isRadioAudible;
    this.#isRadioAudible = ['loading', 'buffering', 'playing'].includes(audioState);
    if (this.#isRadioAudible && !wasAudible && this.#isFmAudible) {
      void this.#options.receiver.stop({ message: 'Local FM stopped: internet radio started' });
    }
  }

  #scheduleRender(): void {
    this.#pendingFrame ??= this.#lifetime.frame(() => {
      this.#pendingFrame = null;
      this.#render();
    });
  }

  #render(): void {
    const { receiver, feeds, actions } = this.#options;
    const state = receiver.getState();
    const view = sdrCardViewModel(state, decoderFeedStatusLine(feeds?.getState()));
    // The field loses the focus before TUNE is clicked, and a frame in between would put the old frequency back.
    if (this.#isFrequencyEdited) view.frequency.value = undefined;
    for (const [part, partView] of Object.entries(view)) {
      const node = partOf(part as SdrCardPart);
      if (node) renderPart(node, partView);
    }
    document.getElementById('radio-panel')?.classList.toggle('sdr-connected', state.connected);
    const layoutKey = [view.stats.hidden, state.connected, view.feedStatus.hidden].join('|');
    if (layoutKey !== this.#layoutKey) actions.scheduleLayout();
    this.#layoutKey = layoutKey;
  }
}

const partOf = (part: SdrCardPart) => document.getElementById(SDR_CARD_ELEMENT_IDS[part]) as HTMLInputElement | null;
